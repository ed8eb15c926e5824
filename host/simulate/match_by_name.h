#pragma once

#include <string>
#include <unordered_map>
#include <vector>

// Terminals of one name in two circuits. `after` is null when only the first circuit has it.
template <class TERMINAL>
struct TERMINAL_MATCH {
    const TERMINAL* before;
    const TERMINAL* after;
};

// In the order of the first circuit.
template <class TERMINAL>
std::vector<TERMINAL_MATCH<TERMINAL>> match_by_name(const std::vector<TERMINAL>& before,
                                                    const std::vector<TERMINAL>& after) {
    std::unordered_map<std::string, const TERMINAL*> by_name;
    for (const TERMINAL& terminal : after) by_name[terminal.name] = &terminal;
    std::vector<TERMINAL_MATCH<TERMINAL>> matches;
    for (const TERMINAL& terminal : before) {
        const auto match = by_name.find(terminal.name);
        matches.push_back({&terminal, match == by_name.end() ? nullptr : match->second});
    }
    return matches;
}
