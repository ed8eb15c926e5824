#pragma once

#include <string>
#include <vector>

#include "host/common/msg.h"

// Collects the messages and debug lines that are posted while it lives, instead of showing them.
class POSTED_MESSAGES {
public:
    POSTED_MESSAGES();
    ~POSTED_MESSAGES();
    POSTED_MESSAGES(const POSTED_MESSAGES&) = delete;
    POSTED_MESSAGES& operator=(const POSTED_MESSAGES&) = delete;

    const std::vector<MSG_SINK::ENTRY>& entries() const { return m_entries; }
    std::vector<std::string> take_texts();  // of all that came since the last call

private:
    std::vector<MSG_SINK::ENTRY> m_entries;
};
