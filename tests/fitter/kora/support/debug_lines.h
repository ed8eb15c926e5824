#pragma once

#include "host/common/cfg.h"
#include "tests/posted_messages.h"

// Turns the engine's debug lines on and collects them while it lives.
class DEBUG_LINES {
public:
    DEBUG_LINES() { cfg_set_value("msg_debug_level", "2"); }
    ~DEBUG_LINES() { cfg_set_value("msg_debug_level", ""); }
    DEBUG_LINES(const DEBUG_LINES&) = delete;

    std::vector<std::string> take() { return m_messages.take_texts(); }

private:
    POSTED_MESSAGES m_messages;
};
