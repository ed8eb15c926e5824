#include "fitter/kora/h/kora_msg.h"

namespace {

constexpr MSG_D_LEVEL DEFAULT_LEVEL = MSG_D_LEVEL_2;

// Asks the host whether it prints at this level, without a text of our own.
bool probe(const char* tag, int level, ...) {
    va_list no_args;
    va_start(no_args, level);
    const bool on = msg_local_vdebug(tag, static_cast<MSG_D_LEVEL>(level), "LevelDbg", no_args);
    va_end(no_args);
    return on;
}

}  // namespace

bool kora_msg_debug(const char* format, ...) {
    va_list args;
    va_start(args, format);
    const bool shown = msg_local_vdebug("KORA", DEFAULT_LEVEL, format, args);
    va_end(args);
    return shown;
}

KORA_MSG::KORA_MSG(const char* name) : m_tag(std::string("KORA::") + name) {
    if (!MSG_D::debug_messages_enabled(m_tag.c_str())) return;
    m_level = MSG_D_LEVEL_4;
    while (m_level >= 0 && !probe(m_tag.c_str(), m_level)) m_level--;
}

bool KORA_MSG::printf(const char* format, ...) {
    va_list args;
    va_start(args, format);
    const bool shown = vprintf(format, args);
    va_end(args);
    return shown;
}

bool KORA_MSG::printf(MSG_D_LEVEL level, const char* format, ...) {
    va_list args;
    va_start(args, format);
    const bool shown = vprintf(level, format, args);
    va_end(args);
    return shown;
}

bool KORA_MSG::vprintf(const char* format, va_list args) {
    return vprintf(DEFAULT_LEVEL, format, args);
}

bool KORA_MSG::vprintf(MSG_D_LEVEL level, const char* format, va_list args) {
    return is_enabled(level) && msg_local_vdebug(m_tag.c_str(), level, format, args);
}

const char* KORA_MSG::get_pin_index_string(int index) {
    static constexpr const char* names[] = {"DATAA", "DATAB", "DATAC", "DATAD",
                                            "DATAE", "DATAF", "DATAG", "DATAH"};
    return index >= 0 && index < int(std::size(names)) ? names[index] : "UNKNOW";
}
