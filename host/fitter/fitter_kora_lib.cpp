/*
 * Loads the engine's library at run time and forwards calls to two functions in it, looked up by
 * their mangled C++ names. open must have returned true before kora or run_cmd is called, as both
 * go straight through the pointers that it fills.
 */
#include <dlfcn.h>

#include "host/common/msg.h"
#include "host/fitter/fitter_host.h"

bool FITTER_KORA_LIB::open(const std::string& path) {
    close();
    m_library = dlopen(path.c_str(), RTLD_NOW);
    if (find_function("_Z4kora18KORA_STRATEGY_TYPE", m_kora) &&
        find_function("_Z17kora_unit_run_cmdPKc", m_run_cmd)) {
        return true;
    }
    // The message is built before close, because dlclose may replace the text that dlerror
    // returns.
    msg_post<MSG_E>(170195, "Can't load the physical optimization library: %1!s!/FITTER_KORA_LIB_NOT_LOADED",
                    dlerror());
    close();
    return false;
}

template <typename FUNCTION>
bool FITTER_KORA_LIB::find_function(const char* symbol, FUNCTION& function) {
    // Without a library the pointer stays null, as close left it, and counts as not found.
    if (m_library) function = reinterpret_cast<FUNCTION>(dlsym(m_library, symbol));
    return function;
}

void FITTER_KORA_LIB::close() {
    if (m_library) dlclose(m_library);
    m_library = nullptr;
    m_kora = nullptr;
    m_run_cmd = nullptr;
}

int FITTER_KORA_LIB::kora(KORA_STRATEGY_TYPE stage) {
    // This stage ends with all cells unplaced, and the placer starts again from where they were.
    if (stage == KORA_PRE_APL_BLE && FITTER_HOST::get()) FITTER_HOST::get()->save_ble_points();
    return m_kora(stage);
}

void FITTER_KORA_LIB::run_cmd(const char* line) {
    m_run_cmd(line);
}
