/*
 * Posts the engine's messages through msg_post, where the template argument sets the severity and
 * the stored text ends in a slash and the message's identifier.
 */
#include "host/fitter/fitapi_msgs_common.h"

#include "host/common/msg.h"

void FITAPI_MSGS_COMMON::FITAPI_FITTER_KORA_START() {
    msg_post<MSG_I>(170191, "Physical optimization of the placement started/FITAPI_FITTER_KORA_START");
}

void FITAPI_MSGS_COMMON::FITAPI_FITTER_KORA_END(int elapsed_seconds) {
    // The mark %1!d! reads an int, so the argument's type has to stay in step with it.
    msg_post<MSG_I>(170192,
                    "Physical optimization of the placement ended after %1!d! seconds/FITAPI_FITTER_KORA_END",
                    elapsed_seconds);
}

// An error, unlike the others here, so a step that posts it counts as failed.
void FITAPI_MSGS_COMMON::FITAPI_FITTER_KORA_ILLEGAL_ATOM_PLACEMENT(const char* path) {
    msg_post<MSG_E>(170193, "Atom \"%1!s!\" has no place/FITAPI_FITTER_KORA_ILLEGAL_ATOM_PLACEMENT", path);
}

void FITAPI_MSGS_COMMON::FITAPI_FITTER_KORA_RTM_DISABLED_FOR_PR() {
    msg_post<MSG_I>(170194,
                    "Registers in partial reconfiguration partitions are not "
                    "retimed/FITAPI_FITTER_KORA_RTM_DISABLED_FOR_PR");
}

void FITAPI_MSGS_COMMON::FITAPI_FITTER_KORA_CANT_WRITE_MIF(const char* file, const char* first_register) {
    msg_post<MSG_W>(
        170210,
        "Can't write the memory-initialization file \"%1!s!\", so the shift register at \"%2!s!\" "
        "stays in registers/FITAPI_FITTER_KORA_CANT_WRITE_MIF",
        file, first_register);
}
