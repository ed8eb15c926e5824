#pragma once

#include <string>

// For settings that a library reads while it is loaded, which is before any test begins. Runs the current
// test once more in a process that finds these lines in its settings file. True in that process; false in
// the first, where the test has then passed or failed with it.
//
//     if (!restart_with_settings("kora_legal_recover_orig = on")) return;
[[nodiscard]] bool restart_with_settings(const std::string& lines);
