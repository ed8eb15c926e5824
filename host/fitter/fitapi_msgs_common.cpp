#include "host/fitter/fitapi_msgs_common.h"

#include "host/common/msg.h"

namespace {

template <typename MESSAGE, typename... ARGS>
void post(unsigned id, const char* text, ARGS... args) {
    MESSAGE message(nullptr);
    message.set_id(id);
    message.fill_args(text, args...);
    message.post();
}

}  // namespace

void FITAPI_MSGS_COMMON::FITAPI_FITTER_KORA_START() {
    post<MSG_I>(170191, "Physical optimization of the placement started/FITAPI_FITTER_KORA_START");
}

void FITAPI_MSGS_COMMON::FITAPI_FITTER_KORA_END(int elapsed_seconds) {
    post<MSG_I>(170192,
                "Physical optimization of the placement ended after %1!d! seconds/FITAPI_FITTER_KORA_END",
                elapsed_seconds);
}

void FITAPI_MSGS_COMMON::FITAPI_FITTER_KORA_ILLEGAL_ATOM_PLACEMENT(const char* path) {
    post<MSG_E>(170193, "Atom \"%1!s!\" has no place/FITAPI_FITTER_KORA_ILLEGAL_ATOM_PLACEMENT", path);
}

void FITAPI_MSGS_COMMON::FITAPI_FITTER_KORA_RTM_DISABLED_FOR_PR() {
    post<MSG_I>(170194,
                "Registers in partial reconfiguration partitions are not "
                "retimed/FITAPI_FITTER_KORA_RTM_DISABLED_FOR_PR");
}
