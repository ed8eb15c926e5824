#pragma once

#include <source_location>

#include "host/common/msg.h"

// Every source file of the engine counts its memory under this tag.
static const MEM_INITIALIZER s_kora_memory("KORA");

// Ends the process, with the condition's text, when a promise inside the engine is broken.
inline void kora_require(bool holds, const char* condition,
                         const std::source_location& where = std::source_location::current()) {
    if (!holds) MSG_INTERNAL_ERROR::report(condition, "KORA", where.file_name(), int(where.line()));
}
