/*
 * Turns the timing layer's questions about positions into lookups in the LAB database, the placer
 * facade and the place information. LAB atoms are found by LAB and slot, periphery terminals
 * through the facade, and other places by location index. The location lookups write their outputs
 * only when they return true, so a caller must test the answer before it uses a coordinate.
 */
#include "host/fitter/fitter_places.h"

#include <cmath>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/fitter/dev_device.h"
#include "host/fitter/fitter_labmgr.h"
#include "host/fitter/lblk_cell.h"

bool FITTER_PLACES::get_lab_slot(const CDB_ATOM_NODE* atom, int* lab, int* slot) {
    int found_slot;
    const int found = m_lab_mgr.find_atom(atom, &found_slot);
    // A LAB alone is enough for success: a member that still waits for its slot is answered with
    // slot -1.
    if (found == -1) return false;
    *lab = found;
    *slot = found_slot;
    return true;
}

bool FITTER_PLACES::get_lab_location(int lab, int* x, int* y) {
    float lab_x, lab_y;
    if (!m_lab_mgr.get_lab_location(lab, &lab_x, &lab_y, nullptr)) return false;
    *x = int(std::lround(lab_x));
    *y = int(std::lround(lab_y));
    return true;
}

bool FITTER_PLACES::get_periphery_location(CDB_ATOM_ITERM* iterm, int* x, int* y) {
    float exact_x, exact_y;
    // Periphery points are cut down, not rounded as LAB points are: 12.75 becomes 12 here but 13
    // for a LAB.
    if (!m_facade.get_periphery_iterm_location(iterm, &exact_x, &exact_y)) return false;
    *x = int(exact_x);
    *y = int(exact_y);
    return true;
}

bool FITTER_PLACES::get_periphery_location(CDB_ATOM_OTERM* oterm, int* x, int* y) {
    float exact_x, exact_y;
    if (!m_facade.get_periphery_oterm_location(oterm, &exact_x, &exact_y)) return false;
    *x = int(exact_x);
    *y = int(exact_y);
    return true;
}

bool FITTER_PLACES::get_index_location(unsigned location_index, int* x, int* y) {
    return m_place_info.find_point(location_index, x, y);
}

bool FITTER_PLACES::is_dedicated(CDB_ATOM_ITERM* load) {
    int slot, source_slot;
    const int lab = m_lab_mgr.find_atom(load->get_my_node(), &slot);
    if (lab == -1) return false;
    if (slot != -1) {
        // Slot 17 lies in ALE 2, whose fragments begin at slot 12.
        const int ale = slot / LBLK_FRAGS_PER_ALE;
        return LBLK_ALE(&m_lab_mgr.get_lab_slots(lab)[ale * LBLK_FRAGS_PER_ALE]).is_dedicated(load);
    }
    // Two members that wait for their slots count as packed.
    const CDB_ATOM_OTERM* source = lblk_get_packing_source(load);
    // Both must be in the same LAB and both without a slot; a source that already has its slot
    // doesn't count.
    return source && m_lab_mgr.find_atom(source->get_my_node(), &source_slot) == lab && source_slot == -1;
}
