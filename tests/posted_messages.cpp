/*
 * Registers a callback that copies each entry into this object, and removes it on destruction
 * because the callback holds a pointer to the object.
 */
#include "tests/posted_messages.h"

POSTED_MESSAGES::POSTED_MESSAGES() {
    MSG_SINK::set([this](const MSG_SINK::ENTRY& entry) { m_entries.push_back(entry); });
}

POSTED_MESSAGES::~POSTED_MESSAGES() {
    MSG_SINK::set(nullptr);
}

std::vector<std::string> POSTED_MESSAGES::take_texts() {
    std::vector<std::string> texts;
    for (const MSG_SINK::ENTRY& entry : m_entries) texts.push_back(entry.text);
    m_entries.clear();
    return texts;
}
