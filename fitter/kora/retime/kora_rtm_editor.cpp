#include "fitter/kora/retime/kora_rtm_editor.h"

#include <algorithm>
#include <map>

#include "fitter/kora/h/kora_grid_point.h"
#include "host/atoms/cdb_lutmask.h"

namespace {

// Null for a table that is no buffer. The design view's test trusts that the mask ignores open pins.
CDB_ATOM_OTERM* GetBufferedSignal(const CDB_ATOM_NODE* lut) {
    DB_INPUT_PORT_TYPE port;
    if (!KORA_DESIGN::is_buffer(lut) || !KORA_DESIGN::is_single_input_comb(lut, &port)) return nullptr;
    const CDB_LUTMASK mask(CDB_LUTMASK::max_num_inputs, lut->get_lutmask());
    for (int input = 0; input < CDB_LUTMASK::max_num_inputs; ++input) {
        if (input != port - DB_DATAA && !mask.is_independent_of(input)) return nullptr;
    }
    return GetItermSource(lut->get_input_term_by_type(port));
}

}  // namespace

KORA_AMU_CONNECTION KORA_RTM_EDITOR::Describe(CDB_ATOM_ITERM* iterm) const {
    KORA_AMU_CONNECTION link;
    m_amu.describe_iterm(iterm, &link);
    return link;
}

void KORA_RTM_EDITOR::Connect(KORA_AMU_CONNECTION link, CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port) {
    m_rewired_atoms.insert(atom);
    if (!link.driver && !link.is_vcc && !link.is_gnd) {
        if (CDB_ATOM_ITERM* iterm = atom->get_input_term_by_type(port))
            m_amu.disconnect_iterm(iterm, nullptr, /*delete_iterm=*/false);
        return;
    }
    link.iterm = nullptr;
    link.dst_atom = atom;
    link.dst_port_type = link.dst_port_usage = port;
    link.dst_port_index = 0;
    m_amu.connect_iterm(&link, /*update_ale=*/true);
}

void KORA_RTM_EDITOR::Connect(CDB_ATOM_OTERM* driver, CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port) {
    KORA_AMU_CONNECTION link;
    link.set(driver, nullptr);
    Connect(link, atom, port);
}

void KORA_RTM_EDITOR::ExchangeLinks(CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE a, DB_INPUT_PORT_TYPE b) {
    const KORA_AMU_CONNECTION link_a = Describe(atom->get_input_term_by_type(a));
    const KORA_AMU_CONNECTION link_b = Describe(atom->get_input_term_by_type(b));
    Connect(link_b, atom, a);
    Connect(link_a, atom, b);
}

void KORA_RTM_EDITOR::MoveLoads(const KORA_RTM_ITERMS& loads, CDB_ATOM_OTERM* driver) {
    m_amu.change_iterms_source(loads, driver);
    for (CDB_ATOM_ITERM* load : loads) NoteRewired(load);
}

void KORA_RTM_EDITOR::NoteRewired(CDB_ATOM_ITERM* load) {
    if (m_context.stage != KORA_POST_QUENCH) return;
    KORA_RTM_ITERMS real_loads;
    KORA_DESIGN::get_real_loads(load, real_loads);
    for (const CDB_ATOM_ITERM* real_load : real_loads) m_rewired_atoms.insert(real_load->get_my_node());
}

CDB_ATOM_NODE* KORA_RTM_EDITOR::CreateRegister(CDB_ATOM_NODE* tmpl) {
    const char* name = m_context.stage == KORA_POST_QUENCH ? "LRTM" : "RTM";
    return m_new_atoms.emplace_back(m_amu.create_ff_node(tmpl, name));
}

void KORA_RTM_EDITOR::MergeFlops(CDB_ATOM_NODE* keep, CDB_ATOM_NODE* remove) {
    MoveLoads(GetLoads(GetRegOut(remove)), GetRegOut(keep));
    DeleteAtom(remove);
}

void KORA_RTM_EDITOR::DeleteAtom(CDB_ATOM_NODE* atom) {
    TakeOutOfLab(atom);
    m_amu.delete_node(atom);
}

void KORA_RTM_EDITOR::TakeOutOfLab(CDB_ATOM_NODE* atom) {
    if (m_context.GetLab(atom) == KORA_RTM_CONTEXT::NO_LAB) return;
    m_amu.annotate_atom(atom, /*in=*/true, /*out=*/true, /*undo_only=*/true);
    m_amu.remove_atom_from_lab(atom);
}

KORA_RTM_EDITOR::PLACE KORA_RTM_EDITOR::GetPlace(CDB_ATOM_NODE* atom) const {
    PLACE place;
    if (m_context.stage == KORA_PRE_APL_BLE) return place;
    kora_require(atom->get_eplace_location(&place.x, &place.y), "found");
    place.lab = m_context.GetLab(atom);
    return place;
}

void KORA_RTM_EDITOR::PlaceTable(CDB_ATOM_NODE* lut, const PLACE& place) {
    if (place.lab == KORA_RTM_CONTEXT::NO_LAB) return SetPoint(lut, place);
    m_amu.set_location(lut, KORA_RTM_CONTEXT::NO_LAB, float(place.x), float(place.y), /*anno=*/false);
    m_amu.add_atom_to_lab(lut, place.lab, /*ale=*/-1, /*frag=*/-1);
    m_amu.annotate_atom(lut, /*in=*/true, /*out=*/true, /*undo_only=*/false);
}

void KORA_RTM_EDITOR::SetPoint(CDB_ATOM_NODE* atom, PLACE place) {
    const KORA_GRID_POINT point = kora_get_nearest_allowed(atom, {place.x, place.y});
    m_context.design->set_atom_location(atom, point.x, point.y, /*force=*/false);
}

CDB_ATOM_NODE* KORA_RTM_EDITOR::CreateTable(CDB_ATOM_NODE* tmpl, const char* name, const CDB_LUTMASK& mask) {
    return m_new_atoms.emplace_back(m_amu.create_comb_node(tmpl, name, mask));
}

void KORA_RTM_EDITOR::InvertIterms(const KORA_RTM_ITERMS& iterms) {
    std::map<CDB_ATOM_OTERM*, KORA_RTM_ITERMS, OTERM_LT> by_source;
    for (CDB_ATOM_ITERM* iterm : iterms) by_source[GetItermSource(iterm)].push_back(iterm);
    CDB_LUTMASK mask;
    mask.set_equation("!F", true);
    for (const auto& [source, loads] : by_source) {
        CDB_ATOM_NODE* inverter = CreateTable(source->get_my_node(), "RTINV", mask);
        CDB_ATOM_NODE* first_load = loads[0]->get_my_node();
        // A hierarchy boundary has no place.
        PlaceTable(inverter, GetPlace(cdb_is_hierarchical(first_load) ? source->get_my_node() : first_load));
        Connect(Describe(loads[0]), inverter, DB_DATAF);
        MoveLoads(loads, GetCombOut(inverter));
    }
}

void KORA_RTM_EDITOR::GobbleBuffers(const KORA_RTM_ATOM_SET& luts) {
    int count = 0;
    for (CDB_ATOM_NODE* lut : luts) {
        CDB_ATOM_OTERM* source = GetBufferedSignal(lut);
        if (!source) continue;
        MoveLoads(GetLoads(GetCombOut(lut)), source);
        DeleteAtom(lut);
        ++count;
    }
    if (count > 0) kora_rtm_printf(MSG_D_LEVEL_1, "GobbleBuffers: Cleaned %d buffers.", count);
}
