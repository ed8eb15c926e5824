#pragma once

#include <cstdarg>
#include <string>

#include "host/common/msg.h"

// The library's ordinary debug line: tag "KORA", level 2. The host decides whether it is shown.
bool kora_msg_debug(const char* format, ...) __attribute__((format(printf, 1, 2)));

// A named debug channel with the tag "KORA::<name>". It asks the host for its level once, so a line
// that is switched off costs a comparison. Keep one as a function-local static.
// Each print answers whether something was shown; without a level it is a line of level 2.
class KORA_MSG {
public:
    explicit KORA_MSG(const char* name);
    KORA_MSG(const KORA_MSG&) = delete;
    KORA_MSG& operator=(const KORA_MSG&) = delete;

    bool is_enabled(MSG_D_LEVEL level) const { return static_cast<int>(level) <= m_level; }

    bool printf(const char* format, ...) __attribute__((format(printf, 2, 3)));
    bool printf(MSG_D_LEVEL level, const char* format, ...) __attribute__((format(printf, 3, 4)));
    bool vprintf(const char* format, va_list args);
    bool vprintf(MSG_D_LEVEL level, const char* format, va_list args);

    // Name of a LUT's data input, "DATAA" to "DATAH" for 0 to 7.
    static const char* get_pin_index_string(int index);

private:
    std::string m_tag;
    int m_level = -1;  // highest level that the host prints, -1 for none
};
