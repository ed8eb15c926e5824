#include "fitter/kora/h/kora_merge.h"

#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_grid_point.h"
#include "fitter/kora/resyn/kora_vars.h"
#include "host/atoms/cdb_lutmask.h"

namespace {

CDB_ATOM_NODE* create_lut(CDB_ATOM_NODE* tmpl, const KORA_VARS& vars, const BDD_KBDD& fn) {
    KORA_AMU* amu = KORA_AMU::Get();
    const std::vector<int> support = kora_get_support(fn);
    const CDB_LUTMASK mask(KORA_DESIGN::Get()->get_lut_max_data_ports(), vars.create_mask(fn, support));
    CDB_ATOM_NODE* lut = amu->create_comb_node(tmpl, "MERGE", mask);
    for (size_t i = 0; i < support.size(); ++i) {
        const KORA_RESYN_VAR& var = vars.m_var_list[support[i]];
        KORA_AMU_CONNECTION link;
        link.set(var.oterm, nullptr);
        link.boundary_port_id = var.boundary_port_id;
        link.iterm = lut->get_input_term_by_type(DB_INPUT_PORT_TYPE(DB_DATAA + i));
        amu->connect_iterm(&link, /*update_ale=*/true);
    }
    return lut;
}

}  // namespace

KORA_MERGE::KORA_MERGE()
    : m_bdd_mgr(kora_make_bdd_mgr()), m_vars(std::make_unique<KORA_VARS>(m_bdd_mgr.get())) {}

KORA_MERGE::~KORA_MERGE() = default;

bool KORA_MERGE::is_valid(CDB_ATOM_NODE* consumer, CDB_ATOM_NODE* driver, CDB_ATOM_ITERM** link) {
    if (consumer == driver || !KORA_VARS::is_plain_lut(consumer) || !KORA_VARS::is_plain_lut(driver))
        return false;
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    if (design->get_partition_id(consumer) != design->get_partition_id(driver)) return false;
    if (!kora_have_same_region(consumer, driver)) return false;
    const CDB_ATOM_OTERM* output = KORA_DESIGN::single_comb_out(driver);
    if (!output || !KORA_DESIGN::single_comb_out(consumer)) return false;
    if (output->get_number_of_fanout(CDB_TRAVERSE::LOCAL) != 1) return false;
    CDB_ATOM_ITERM* load = output->get_first_fanout(CDB_TRAVERSE::LOCAL);
    if (load->get_my_node() != consumer) return false;
    if (link) *link = load;
    return true;
}

CDB_ATOM_NODE* KORA_MERGE::merge(CDB_ATOM_NODE* consumer, CDB_ATOM_NODE* driver) {
    CDB_ATOM_ITERM* link = nullptr;
    if (!is_valid(consumer, driver, &link)) return nullptr;
    const BDD_KBDD consumer_fn = m_vars->expand_node(consumer);
    const KORA_RESYN_VAR* between = m_vars->find_var(driver);
    const BDD_KBDD fn = consumer_fn.Compose(m_vars->expand_node(driver), between->id);
    if (fn.support_size() > KORA_DESIGN::Get()->get_lut_max_data_ports()) return nullptr;

    KORA_AMU* amu = KORA_AMU::Get();
    amu->annotate_atom(consumer, /*in=*/true, /*out=*/true, /*undo_only=*/true);
    amu->annotate_atom(driver, /*in=*/true, /*out=*/true, /*undo_only=*/true);
    CDB_ATOM_NODE* merged = create_lut(consumer, *m_vars, fn);
    std::vector<CDB_ATOM_ITERM*> loads;
    KORA_DESIGN::get_local_loads(KORA_DESIGN::single_comb_out(consumer), loads);
    amu->change_iterms_source(loads, KORA_DESIGN::single_comb_out(merged));
    amu->disconnect_iterm(link, nullptr, /*delete_iterm=*/false);
    amu->delete_node(consumer);
    amu->delete_node(driver);
    return merged;
}
