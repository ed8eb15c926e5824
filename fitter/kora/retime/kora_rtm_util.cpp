#include "fitter/kora/retime/kora_rtm_util.h"

#include <tuple>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_require.h"

KORA_MSG* kora_rtm_msg() {
    static KORA_MSG channel("Retime");
    return &channel;
}

bool kora_rtm_msg_enabled(MSG_D_LEVEL level) {
    return kora_rtm_msg()->is_enabled(level);
}

bool kora_rtm_printf(MSG_D_LEVEL level, const char* format, ...) {
    va_list args;
    va_start(args, format);
    const bool is_shown = kora_rtm_msg()->vprintf(level, format, args);
    va_end(args);
    return is_shown;
}

bool IsDontTouch(CDB_ATOM_NODE* atom) {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    return design->is_atom_dont_touch(atom, AMM_OP_RETIME, /*slm_is_dont_touch=*/true, nullptr) ||
           !design->lab_is_modifiable(atom);
}

KORA_RTM_ITERMS GetLoads(const CDB_ATOM_OTERM* oterm) {
    const auto loads = oterm->fanout(CDB_TRAVERSE::LOCAL);
    return {loads.begin(), loads.end()};
}

KORA_RTM_ITERMS GetDrivenInputs(const CDB_ATOM_NODE* lut) {
    KORA_RTM_ITERMS inputs;
    for (CDB_ATOM_ITERM* iterm : lut->iterms()) {
        if (IsDataInput(iterm) && GetItermSource(iterm)) inputs.push_back(iterm);
    }
    return inputs;
}

bool OTERM_LT::operator()(const CDB_ATOM_OTERM* a, const CDB_ATOM_OTERM* b) const {
    const auto key = [](const CDB_ATOM_OTERM* oterm) {
        return std::tuple(oterm->get_my_node()->get_id(), oterm->get_any_usage_as(), oterm->get_port_index());
    };
    return key(a) < key(b);
}
