/*
 * Checks or resets the coordinates of the atoms that one shared test picks out as placed by point.
 * A negative coordinate stands for unplaced in both directions. The reset writes -1, -1, and the
 * check stops at the first atom with either coordinate below 0.
 */
#include "fitter/kora/core/kora_ble_placement.h"

#include "fitter/kora/h/kora_debug.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "host/atoms/cdb_atom_netlist.h"
#include "host/fitter/fitapi_msgs_common.h"

namespace {

bool is_placed_by_point(const CDB_ATOM_NODE* atom) {
    return !atom->is_box() && !atom->is_port() && atom->get_location_index() == KORA_DESIGN::NO_GID;
}

}  // namespace

bool check_ble_placement() {
    const CDB_ATOM_NETLIST* netlist = kora_get_atom_netlist();
    // Without a netlist there is nothing unplaced, so the check passes.
    if (!netlist) return true;
    for (const CDB_ATOM_NODE* atom : netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (!is_placed_by_point(atom) || !(atom->get_x() < 0 || atom->get_y() < 0)) continue;
        FITAPI_MSGS_COMMON::FITAPI_FITTER_KORA_ILLEGAL_ATOM_PLACEMENT(KORA_DESIGN::get_name(atom).c_str());
        return false;
    }
    return true;
}

void clear_ble_placement(CDB_ATOM_NETLIST* netlist) {
    if (!netlist) return;
    int count = 0;
    for (CDB_ATOM_NODE* atom : netlist->nodes(CDB_TRAVERSE::FLAT)) {
        // An atom at 5, 3 becomes -1, -1, which check_ble_placement then reports as unplaced.
        if (!is_placed_by_point(atom) || !(atom->get_x() > 0 && atom->get_y() > 0)) continue;
        atom->set_placement(-1, -1);
        ++count;
    }
    if (count != 0) kora_msg_debug("Cleared BLE placment on %d node", count);
}
