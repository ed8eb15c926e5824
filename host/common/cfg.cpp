#include "host/common/cfg.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <map>
#include <mutex>
#include <optional>
#include <sstream>
#include <string_view>
#include <unordered_map>

namespace {

struct NAME_HASH {
    using is_transparent = void;
    size_t operator()(std::string_view name) const { return std::hash<std::string_view>()(name); }
};

std::string_view trimmed(std::string_view text) {
    const char* blanks = " \t\r";
    const size_t first = text.find_first_not_of(blanks);
    if (first == std::string_view::npos) return {};
    return text.substr(first, text.find_last_not_of(blanks) - first + 1);
}

// Ends the process without destructors: threads may be at work, or a library half loaded.
[[noreturn]] void fail(const std::string& message) {
    std::fflush(nullptr);
    std::fprintf(stderr, "Error: %s\n", message.c_str());
    std::_Exit(EXIT_FAILURE);
}

[[noreturn]] void refuse_settings_file(const std::string& path, const std::string& why) {
    fail("settings file \"" + path + "\": " + why);
}

// Calls take(name, text) for each line that is no comment.
template <typename TAKE>
void for_each_setting(std::istream& lines, const std::string& path, TAKE take) {
    std::string line;
    for (int number = 1; std::getline(lines, line); ++number) {
        const std::string_view text = trimmed(line);
        if (text.empty() || text.front() == '#') continue;
        const size_t equals = text.find('=');
        const std::string_view name = trimmed(text.substr(0, equals));
        if (equals == std::string_view::npos || name.empty()) {
            refuse_settings_file(path, "line " + std::to_string(number) + " is not \"name = value\"");
        }
        take(name, trimmed(text.substr(equals + 1)));
    }
}

struct SETTING {
    std::string text;
    bool is_from_file = false;
    bool is_complained_of = false;
};

// The one store. Made on first use, also by static initialisers, and never destroyed.
class SETTINGS {
public:
    static SETTINGS& get() {
        static SETTINGS* settings = new SETTINGS;
        return *settings;
    }

    // Empty when the setting is not set.
    std::optional<SETTING> find(std::string_view name) {
        std::lock_guard lock(m_mutex);
        if (const auto named = m_file_names.find(name); named != m_file_names.end()) named->second = true;
        const auto found = m_settings.find(name);
        return found == m_settings.end() ? std::nullopt : std::optional(found->second);
    }

    void set(std::string_view name, std::string_view text, bool is_from_file) {
        std::lock_guard lock(m_mutex);
        if (text.empty()) {
            m_settings.erase(std::string(name));
        } else {
            m_settings[std::string(name)] = {std::string(text), is_from_file};
        }
    }

    // A user's slip must not go unnoticed, but an engine in its fifth hour must not end for it either.
    void complain_once(const char* name, const char* expected) {
        std::lock_guard lock(m_mutex);
        const auto found = m_settings.find(name);
        if (found == m_settings.end() || !found->second.is_from_file || found->second.is_complained_of)
            return;
        found->second.is_complained_of = m_has_bad_value = true;
        std::fflush(stdout);
        std::fprintf(stderr, "Error: setting '%s' is '%s', but must be %s: its default holds\n", name,
                     found->second.text.c_str(), expected);
    }

    void set_unless_in_file(std::string_view name, std::string_view text) {
        if (!m_file_names.contains(name)) set(name, text, false);
    }

    std::vector<std::string> get_unread_names() {
        std::lock_guard lock(m_mutex);
        std::vector<std::string> names;
        for (const auto& [name, is_read] : m_file_names) {
            if (!is_read) names.push_back(name);
        }
        return names;
    }

    bool has_bad_value() {
        std::lock_guard lock(m_mutex);
        return m_has_bad_value;
    }

private:
    SETTINGS() {
        const char* path = std::getenv("HOST_SETTINGS_FILE");
        if (path && *path) read_file(path);
    }

    void read_file(const std::string& path) {
        std::ifstream file(path);
        if (!file) refuse_settings_file(path, "can't be read");
        for_each_setting(file, path, [this](std::string_view name, std::string_view text) {
            set(name, text, true);
            m_file_names.emplace(name, false);
        });
        if (file.bad()) refuse_settings_file(path, "can't be read");
    }

    std::mutex m_mutex;
    std::unordered_map<std::string, SETTING, NAME_HASH, std::equal_to<>> m_settings;
    std::map<std::string, bool, std::less<>> m_file_names;  // those of the user's file: was it read?
    bool m_has_bad_value = false;
};

template <typename NUMBER>
NUMBER get_number(const char* name, NUMBER def, const char* expected) {
    const std::optional<SETTING> setting = SETTINGS::get().find(name);
    if (!setting) return def;
    std::string_view digits = trimmed(setting->text);
    if (!digits.empty() && digits.front() == '+') digits.remove_prefix(1);
    NUMBER value = def;
    const auto result = std::from_chars(digits.data(), digits.data() + digits.size(), value);
    if (result.ec == std::errc() && std::isfinite(value)) return value;
    SETTINGS::get().complain_once(name, expected);
    return def;
}

}  // namespace

bool cfg_is_on(const char* name, bool def) {
    const std::optional<SETTING> setting = SETTINGS::get().find(name);
    if (!setting) return def;
    std::string text = setting->text;
    std::transform(text.begin(), text.end(), text.begin(), [](unsigned char c) { return std::tolower(c); });
    if (text == "on" || text == "true" || text == "1") return true;
    if (text == "off" || text == "false" || text == "0") return false;
    SETTINGS::get().complain_once(name, "on or off");
    return def;
}

int cfg_get_int_value(const char* name, int def) {
    return get_number(name, def, "a number from -2147483648 to 2147483647");
}

double cfg_get_double_value(const char* name, double def) {
    return get_number(name, def, "a number");
}

std::string cfg_get_value(const char* name, const char* def) {
    const std::optional<SETTING> setting = SETTINGS::get().find(name);
    return setting ? setting->text : def;
}

bool cfg_has_bad_value() {
    return SETTINGS::get().has_bad_value();
}

void cfg_set_value(const char* name, const char* text) {
    SETTINGS::get().set(name, text, false);
}

void cfg_set_program_values(const char* lines) {
    std::istringstream stream(lines);
    for_each_setting(stream, "of the program", [](std::string_view name, std::string_view text) {
        SETTINGS::get().set_unless_in_file(name, text);
    });
}

std::vector<std::string> cfg_get_unread_names() {
    return SETTINGS::get().get_unread_names();
}
