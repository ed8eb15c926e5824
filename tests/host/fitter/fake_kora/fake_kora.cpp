#include "host/atoms/cdb_atom_netlist.h"
#include "host/common/cmp.h"
#include "host/common/msg.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/fitter_host.h"

// Stands in for the library that the fitter loads. As the real one does, it ends its first stage with all
// cells unplaced.

int kora(KORA_STRATEGY_TYPE stage) {
    if (stage != KORA_PRE_APL_BLE) return 0;
    CDB_ATOM_NETLIST* netlist = FITCC_ENV::s_env->get_chip_db_entry()->get_atom_netlist();
    for (CDB_ATOM_NODE* atom : netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (atom->is_ble()) atom->set_placement(-1, -1);
    }
    return 1;
}

void kora_unit_run_cmd(const char* line) {
    MSG_I message(nullptr);
    message.fill_args("%1!s!/FAKE", line);
    message.post();
}
