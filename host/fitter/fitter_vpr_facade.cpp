/*
 * Answers the placer's questions about periphery positions and cell delays from the atoms, the
 * place information and the delay model. Both terminal lookups share one helper that works on the
 * terminal's atom, and delays go out in seconds.
 */
#include "host/fitter/fitter_vpr_facade.h"

#include <algorithm>

#include "host/fitter/dev_device.h"
#include "host/fitter/fitter_cells.h"
#include "host/timing/pti.h"

namespace {

bool get_periphery_location(const CDB_ATOM_NODE* atom, const DYGR_PLACE_INFO& place_info, float* x,
                            float* y) {
    if (!atom->is_pin() && !atom->is_ram() && !atom->is_mac()) return false;
    // The atom's own point comes before the one of its location index.
    if (fitter_has_point(atom)) {
        *x = atom->get_x();
        *y = atom->get_y();
        return true;
    }
    int slot_x, slot_y;
    if (!place_info.find_point(atom->get_location_index(), &slot_x, &slot_y)) return false;
    *x = float(slot_x);
    *y = float(slot_y);
    return true;
}

}  // namespace

bool FITTER_VPR_FACADE::get_periphery_iterm_location(CDB_ATOM_ITERM* iterm, float* x, float* y) {
    return get_periphery_location(iterm->get_my_node(), *m_place_info, x, y);
}

bool FITTER_VPR_FACADE::get_periphery_oterm_location(CDB_ATOM_OTERM* oterm, float* x, float* y) {
    return get_periphery_location(oterm->get_my_node(), *m_place_info, x, y);
}

float FITTER_VPR_FACADE::get_intra_lab_delay() {
    // Picoseconds to seconds.
    return float(m_delays->get_intra_lab_delay() * 1e-12);
}

void FITTER_VPR_FACADE::get_cell_delays(FDI_CELL_DELAY_TYPE type, FDI_CELL_DELAY_SUBTYPE, float delays[8]) {
    // All eight entries get the same delay. The type serves as the LUT input's number, with 0 for
    // DB_DATAA, and the subtype has no influence.
    std::fill_n(delays, 8, get_max_comb_delay(type));
}

float FITTER_VPR_FACADE::get_max_comb_delay(int lut_input) {
    // Callers cut the answer down to whole picoseconds, and 245e-12 as a float is a little less than 245 ps.
    return float((m_delays->get_pin_delay(DB_INPUT_PORT_TYPE(DB_DATAA + lut_input)) + 0.25) * 1e-12);
}
