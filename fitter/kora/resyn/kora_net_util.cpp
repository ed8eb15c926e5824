#include "fitter/kora/resyn/kora_net_util.h"

#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/atoms/cdb_lutmask.h"

CDB_ATOM_NODE* KORA_NET_UTIL::create_charz_lut(CDB_ATOM_NODE* tmpl) {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    const int inputs = design->get_lut_max_data_ports();
    CDB_ATOM_NODE* lut =
        KORA_AMU::Get()->create_comb_node_nt(tmpl, "RESYN_CHARZ", CDB_LUTMASK(inputs, tmpl->get_lutmask()));
    AMM_CONNECTION link;
    link.driver = KORA_DESIGN::single_comb_out(lut);
    for (int i = 0; i < inputs; ++i) {
        link.iterm = lut->get_input_term_by_type(DB_INPUT_PORT_TYPE(DB_DATAA + i));
        kora_require(link.iterm, "iterm");
        design->m_amm->connect(&link, nullptr);
    }
    design->m_tdb_api->install_timing_graph(link.driver);
    return lut;
}

void KORA_NET_UTIL::delete_charz_lut(CDB_ATOM_NODE* lut) {
    for (CDB_ATOM_ITERM* iterm : lut->iterms()) KORA_DESIGN::Get()->m_amm->disconnect(iterm, nullptr);
    KORA_AMU::Get()->delete_node_nt(lut);
}
