#include "host/common/cfg.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <mutex>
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

[[noreturn]] void refuse_settings_file(const std::string& path, const std::string& why) {
    std::fprintf(stderr, "Error: settings file \"%s\": %s\n", path.c_str(), why.c_str());
    std::exit(EXIT_FAILURE);
}

// The one store. Made on first use, also by static initialisers, and never destroyed.
class SETTINGS {
public:
    static SETTINGS& get() {
        static SETTINGS* settings = new SETTINGS;
        return *settings;
    }

    // False when the setting is not set.
    bool find(std::string_view name, std::string* text) {
        std::lock_guard lock(m_mutex);
        const auto found = m_texts.find(name);
        if (found == m_texts.end()) return false;
        *text = found->second;
        return true;
    }

    void set(std::string_view name, std::string_view text) {
        std::lock_guard lock(m_mutex);
        if (text.empty()) {
            m_texts.erase(std::string(name));
        } else {
            m_texts[std::string(name)] = text;
        }
    }

private:
    SETTINGS() {
        if (const char* path = std::getenv("HOST_SETTINGS_FILE")) read_file(path);
    }

    void read_file(const std::string& path) {
        std::ifstream file(path);
        if (!file) refuse_settings_file(path, "cannot be read");
        std::string line;
        for (int number = 1; std::getline(file, line); ++number) {
            const std::string_view text = trimmed(line);
            if (text.empty() || text.front() == '#') continue;
            const size_t equals = text.find('=');
            const std::string_view name = trimmed(text.substr(0, equals));
            if (equals == std::string_view::npos || name.empty()) {
                refuse_settings_file(path, "line " + std::to_string(number) + " is not \"name = value\"");
            }
            set(name, trimmed(text.substr(equals + 1)));
        }
        if (file.bad()) refuse_settings_file(path, "cannot be read");
    }

    std::mutex m_mutex;
    std::unordered_map<std::string, std::string, NAME_HASH, std::equal_to<>> m_texts;
};

template <typename NUMBER>
NUMBER get_number(const char* name, NUMBER def) {
    std::string text;
    if (!SETTINGS::get().find(name, &text)) return def;
    std::string_view digits = trimmed(text);
    if (!digits.empty() && digits.front() == '+') digits.remove_prefix(1);
    NUMBER value = def;
    const auto result = std::from_chars(digits.data(), digits.data() + digits.size(), value);
    return result.ec == std::errc() && std::isfinite(value) ? value : def;
}

}  // namespace

bool cfg_is_on(const char* name, bool def) {
    std::string text;
    if (!SETTINGS::get().find(name, &text)) return def;
    std::transform(text.begin(), text.end(), text.begin(), [](unsigned char c) { return std::tolower(c); });
    if (text == "on" || text == "true" || text == "1") return true;
    if (text == "off" || text == "false" || text == "0") return false;
    return def;
}

int cfg_get_int_value(const char* name, int def) {
    return get_number(name, def);
}

double cfg_get_double_value(const char* name, double def) {
    return get_number(name, def);
}

std::string cfg_get_value(const char* name, const char* def) {
    std::string text;
    return SETTINGS::get().find(name, &text) ? text : std::string(def);
}

void cfg_set_value(const char* name, const char* text) {
    SETTINGS::get().set(name, text);
}
