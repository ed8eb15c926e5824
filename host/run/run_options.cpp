/*
 * Reads a program's options into a map of texts and ends the program with one line when something
 * is wrong. The constructor only checks that names are known and have values; the getters check a
 * value when it is asked for, so a program should ask for all of them before its long work. Both
 * ways out, fail and finish, flush the report first.
 */
#include "host/run/run_options.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "host/common/cfg.h"
#include "host/common/msg.h"
#include "host/common/msg_errors.h"

namespace {

// Report and messages alike: what was lost earlier counts too.
void finish_output() {
    std::fflush(stdout);
    if (std::ferror(stdout)) RUN_OPTIONS::fail("can't write all of the output");
}

}  // namespace

RUN_OPTIONS::RUN_OPTIONS(int argc, char** argv, const std::string& usage) {
    for (int i = 1; i < argc; i += 2) {
        const std::string name = argv[i];
        if (name == "--help") {
            std::fputs(usage.c_str(), stdout);
            finish_output();
            std::exit(EXIT_SUCCESS);
        }
        // The space makes the whole name count: "--siz" is refused, since the usage text has
        // "--size " but not "--siz ".
        if (name.rfind("--", 0) != 0 || usage.find(name + " ") == std::string::npos)
            fail("unknown option '" + name + "'; --help shows the options");
        if (i + 1 == argc) fail("option " + name + " needs a value");
        // Stored without the dashes, as the getters ask for it. When an option is given twice, the
        // last value wins.
        m_values[name.substr(2)] = argv[i + 1];
    }
    MSG_D::debug_messages_enabled("HOST");  // a bad settings file ends the program now, not in mid-run
    if (cfg_has_bad_value()) std::exit(EXIT_FAILURE);
}

int RUN_OPTIONS::get_number(const std::string& name, int otherwise, int lowest, int highest) const {
    const auto found = m_values.find(name);
    if (found == m_values.end()) return otherwise;
    const std::string& text = found->second;
    int value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    // from_chars reports overflow as an error and stops at the first character that is no digit,
    // so "20000k" fails on the end position. The default is returned above without a range check.
    if (error != std::errc() || end != text.data() + text.size() || value < lowest || value > highest)
        fail("--" + name + " is '" + text + "', but must be a number from " + std::to_string(lowest) +
             " to " + std::to_string(highest));
    return value;
}

std::string RUN_OPTIONS::get_text(const std::string& name, const std::string& otherwise) const {
    const auto found = m_values.find(name);
    return found == m_values.end() ? otherwise : found->second;
}

std::string RUN_OPTIONS::get_output_file(const std::string& name) const {
    const std::string path = get_text(name, "");
    if (path.empty()) return "";
    // Opening with "w" is the test itself: it makes the file, or empties one that exists.
    std::FILE* file = std::fopen(path.c_str(), "w");
    if (!file) fail("can't write '" + path + "': " + std::strerror(errno));
    std::fclose(file);
    return path;
}

size_t RUN_OPTIONS::get_choice(const std::string& name, const std::vector<std::string>& choices) const {
    // Without the option the first choice is looked up and gives 0, so choices must not be empty.
    const std::string value = get_text(name, choices.front());
    const auto found = std::find(choices.begin(), choices.end(), value);
    if (found != choices.end()) return found - choices.begin();
    std::string list;
    for (const std::string& choice : choices) list += (list.empty() ? "" : ", ") + choice;
    fail("--" + name + " is '" + value + "', but must be one of " + list);
}

void RUN_OPTIONS::fail(const std::string& message) {
    // The report comes out before the error line when both streams go to the same place.
    std::fflush(stdout);
    std::fprintf(stderr, "Error: %s\n", message.c_str());
    std::exit(EXIT_FAILURE);
}

int RUN_OPTIONS::finish(const std::string& verdict) {
    // Asked again although the constructor did, since a bad value can also come to light during
    // the run.
    const bool has_failed = msg_get_error_count() > 0 || cfg_has_bad_value();
    if (!has_failed) std::printf("\n%s\n", verdict.c_str());
    finish_output();
    // Comes last, when the run has read the settings it is going to read.
    for (const std::string& name : cfg_get_unread_names())
        std::fprintf(stderr,
                     "Warning: nothing read the setting '%s': it is misspelt, or has no effect in this run\n",
                     name.c_str());
    if (has_failed) fail("this run has failed; the errors above say why");
    return EXIT_SUCCESS;
}
