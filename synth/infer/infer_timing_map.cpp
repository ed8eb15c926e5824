/*
 * Gives the slack that a memory block input needs in each family, and keeps track of who must
 * delete the shared slack map. m_made_here holds a map only while it was made here and not yet
 * given away; m_map points to the current one either way.
 */
#include "synth/infer/infer_timing_map.h"

#include "synth/infer/infer_report.h"

int infer_get_block_input_slack(DEV_FAMILY_ENUM family) {
    switch (family) {
        case DEV_FAMILY_6:
        case DEV_FAMILY_ULVIN_34:
            return 500;
        case DEV_FAMILY_7:
        case DEV_FAMILY_8:
        case DEV_FAMILY_ZANDOR:
        case DEV_FAMILY_ULVIN_36:
        case DEV_FAMILY_TESKA:
        case DEV_FAMILY_MORPA:
        case DEV_FAMILY_56:
        case DEV_FAMILY_59:
            return 325;
        case DEV_FAMILY_14:
        case DEV_FAMILY_52:
            return 800;
        case DEV_FAMILY_17:
            return 900;
        case DEV_FAMILY_ULVIN_35:
        case DEV_FAMILY_50:
        case DEV_FAMILY_60:
            return 410;
        default:
            INFER_FAIL("Unexpected family");
    }
}

void INFER_TIMING_MAP::hand_in(INFER_SLACKS* map, int value) {
    // Deletes a map made here that nobody took; one handed in earlier is only forgotten.
    m_made_here.reset();
    m_map = map;
    m_timing_info_value = value;
    m_is_handed_out = false;
}

INFER_SLACKS* INFER_TIMING_MAP::hand_out(int* value) const {
    *value = m_timing_info_value;
    m_is_handed_out = true;
    // m_map keeps pointing at the released map, so a second call returns it again.
    return m_made_here ? m_made_here.release() : m_map;
}

void INFER_TIMING_MAP::forget_if_handed_out() {
    if (m_is_handed_out) hand_in(nullptr, 0);
}

INFER_SLACKS* INFER_TIMING_MAP::make_empty() {
    discard();
    m_made_here = std::make_unique<INFER_SLACKS>();
    return m_map = m_made_here.get();
}

void INFER_TIMING_MAP::discard() {
    // A map made here is left to the reset in hand_in; deleting it here as well would free it
    // twice.
    if (!m_made_here) delete m_map;
    hand_in(nullptr, m_timing_info_value);
}
