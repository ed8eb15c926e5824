#include "host/common/msg.h"

#include <algorithm>
#include <atomic>
#include <cctype>
#include <cstdio>
#include <cstring>
#include <mutex>

#include "host/common/cfg.h"
#include "host/common/gen.h"
#include "host/common/msg_errors.h"

namespace {

struct RECEIVER {
    std::mutex mutex;  // keeps the lines of several threads apart
    std::function<void(const MSG_SINK::ENTRY&)> call;
};

std::atomic<unsigned> s_error_count = 0;

RECEIVER& get_receiver() {
    static RECEIVER* receiver = new RECEIVER;
    return *receiver;
}

void show_message(const MSG_SINK::ENTRY& message, int indent) {
    static const char* const type_names[] = {"Error", "Info", "Warning"};
    std::printf("%*s%s (%u): %s", indent, "", type_names[message.type], message.id, message.text.c_str());
    if (!message.file.empty()) std::printf(" (%s", message.file.c_str());
    if (!message.file.empty() && message.line > 0) std::printf(":%d", message.line);
    std::puts(message.file.empty() ? "" : ")");
    for (const MSG_SINK::ENTRY& sub_message : message.sub_messages) show_message(sub_message, indent + 4);
}

void deliver(const MSG_SINK::ENTRY& entry) {
    RECEIVER& receiver = get_receiver();
    std::lock_guard lock(receiver.mutex);
    if (receiver.call) {
        receiver.call(entry);
    } else {
        MSG_SINK::show(entry);
    }
}

int get_debug_level(const char* tag) {
    const int level = cfg_get_int_value("msg_debug_level", -1);
    if (!cfg_is_on("msg_debug_per_subsystem", false)) return level;
    std::string name(tag);
    name = name.substr(0, name.find("::")) + "_debug_msg_level";
    std::transform(name.begin(), name.end(), name.begin(), [](unsigned char c) { return std::tolower(c); });
    return cfg_get_int_value(name.c_str(), level);
}

// An argument's place in a stored text, "%n!s!" or "%n!d!".
struct PLACEHOLDER {
    size_t number = 0;  // from 1; 0 when there is no placeholder
    char type = 0;
    size_t length = 0;
};

PLACEHOLDER parse_placeholder(const char* text) {
    if (*text != '%') return {};
    size_t number = 0;
    const char* end = text + 1;
    for (; std::isdigit(static_cast<unsigned char>(*end)); ++end) number = number * 10 + (*end - '0');
    if (end[0] != '!' || (end[1] != 's' && end[1] != 'd') || end[2] != '!') return {};
    return {number, end[1], static_cast<size_t>(end + 3 - text)};
}

}  // namespace

bool msg_local_vdebug(const char* tag, MSG_D_LEVEL level, const char* format, va_list args) {
    if (get_debug_level(tag) < level) return false;
    if (std::strcmp(format, "LevelDbg") == 0) return true;
    MSG_SINK::ENTRY line;
    line.tag = tag;
    line.level = level;
    line.text = stl_vsprintf(format, args);
    if (line.text.ends_with('\n')) line.text.pop_back();
    deliver(line);
    return true;
}

bool MSG_D::debug_messages_enabled(const char* tag) {
    return get_debug_level(tag) >= 0;
}

void MSG_SINK::set(std::function<void(const ENTRY&)> receiver) {
    std::lock_guard lock(get_receiver().mutex);
    get_receiver().call = std::move(receiver);
}

void MSG_SINK::show(const ENTRY& entry) {
    if (entry.tag.empty()) return show_message(entry, 0);
    std::puts(entry.text.c_str());
}

void MSG_BASE::fill_args(const char* stored, ...) {
    const char* slash = std::strrchr(stored, '/');
    const std::string text = slash ? std::string(stored, slash) : std::string(stored);
    m_entry.identifier = slash ? slash + 1 : "";

    // Arguments can only be read in order, so their types are needed first.
    std::string types;
    for (size_t i = 0; i < text.size(); ++i) {
        const PLACEHOLDER place = parse_placeholder(&text[i]);
        if (place.number > types.size()) types.resize(place.number, 's');
        if (place.number) types[place.number - 1] = place.type;
    }
    std::vector<std::string> values;
    va_list args;
    va_start(args, stored);
    for (const char type : types) {
        values.push_back(type == 'd' ? std::to_string(va_arg(args, int)) : va_arg(args, const char*));
    }
    va_end(args);

    m_entry.text.clear();
    for (size_t i = 0; i < text.size();) {
        const PLACEHOLDER place = parse_placeholder(&text[i]);
        m_entry.text += place.number ? values[place.number - 1] : std::string(1, text[i]);
        i += place.number ? place.length : 1;
    }
}

void MSG_POST::set_location(const std::string& source_text, const MSG_LOCATION_SCHEMA* location,
                            const std::string&, const std::string&) {
    m_entry.file = source_text;
    const auto* text_location = dynamic_cast<const MSG_TEXT_LOCATION_SCHEMA*>(location);
    m_entry.line = text_location ? text_location->get_line() : 0;
}

void MSG_POST::add_sub_message(const MSG_POST* message) {
    if (message->m_is_shown) m_entry.sub_messages.push_back(message->m_entry);
}

void MSG_POST::post() const {
    if (!m_is_shown) return;
    if (m_entry.type == MSG_POST_ERROR) ++s_error_count;
    deliver(m_entry);
}

unsigned msg_get_error_count() {
    return s_error_count;
}

MSG_INDEX* MSG_INDEX::get_default_index() {
    static MSG_INDEX* index = new MSG_INDEX;
    return index;
}

bool MSG_INDEX::is_suppressed(unsigned id) const {
    if (!m_suppressed.contains(id)) return false;
    const auto type = m_types.find(id);
    return type == m_types.end() || type->second != MSG_POST_ERROR;
}

void MSG_INDEX::suppress(unsigned id, bool is_suppressed) {
    if (is_suppressed) {
        m_suppressed.insert(id);
    } else {
        m_suppressed.erase(id);
    }
}

MSG_ID_REGISTRAR::MSG_ID_REGISTRAR(const unsigned* ids, const MSG_POST_TYPE* types, int count)
    : m_ids(ids), m_count(count) {
    for (int i = 0; i < count; ++i) MSG_INDEX::get_default_index()->m_types[ids[i]] = types[i];
}

MSG_ID_REGISTRAR::~MSG_ID_REGISTRAR() {
    for (int i = 0; i < m_count; ++i) MSG_INDEX::get_default_index()->m_types.erase(m_ids[i]);
}
