#include "fitter/kora/retime/kora_rtm_settings.h"

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_require.h"

static const bool s_kora_rtm_ignore_initial_state = cfg_is_on("kora_rtm_ignore_initial_state", false);

KORA_RTM_SETTINGS::KORA_RTM_SETTINGS(KORA_STRATEGY_TYPE stage)
    : ignore_initial_state(s_kora_rtm_ignore_initial_state) {
    if (stage != KORA_POST_APL_BLE) convex_hull_place_flops = false;
    if (stage != KORA_POST_APL_BLE && stage != KORA_PRE_APL_BLE) create_inv_luts = false;
    if (KORA_DESIGN::Get()->m_ccycle_hybrid_retiming) demux_all = true;
}
