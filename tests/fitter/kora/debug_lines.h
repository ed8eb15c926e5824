/*
 * Routes debug messages into a list for the object's lifetime, so a test can compare them as
 * strings.
 */
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "host/common/cfg.h"
#include "host/common/msg.h"

// Collects the debug lines that are printed while it lives.
class DEBUG_LINES {
public:
    DEBUG_LINES() {
        cfg_set_value("msg_debug_level", "2");
        MSG_SINK::set([this](const MSG_SINK::ENTRY& entry) { m_lines.push_back(entry.text); });
    }
    ~DEBUG_LINES() {
        MSG_SINK::set(nullptr);
        cfg_set_value("msg_debug_level", "");
    }
    // The sink holds `this`; a copy's destructor would switch capture off early.
    DEBUG_LINES(const DEBUG_LINES&) = delete;

    std::vector<std::string> take() { return std::exchange(m_lines, {}); }

private:
    std::vector<std::string> m_lines;
};
