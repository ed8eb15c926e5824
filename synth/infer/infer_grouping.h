#pragma once

#include <algorithm>
#include <array>
#include <compare>
#include <map>
#include <memory>
#include <vector>

#include "synth/infer/ram_secondary_signals.h"

// What an input sees, as a key: equal for inputs with the same source. Its order is for look-ups only.
struct INFER_SOURCE_KEY {
    INFER_SOURCE_KEY() = default;
    explicit INFER_SOURCE_KEY(const CDB_SGATE_ITERM* iterm) {
        if (!iterm) return;
        state = !iterm->is_connected() ? OPEN : iterm->is_inverted() ? INVERTED : PLAIN;
        source = state == OPEN ? static_cast<const void*>(iterm->get_parent_input()) : iterm->get_source();
    }
    auto operator<=>(const INFER_SOURCE_KEY&) const = default;

    enum { ABSENT, OPEN, PLAIN, INVERTED } state = ABSENT;
    const void* source = nullptr;
};

using INFER_SIGNALS_KEY = std::array<INFER_SOURCE_KEY, 3>;

inline INFER_SIGNALS_KEY infer_get_key(const RAM_SECONDARY_SIGNALS& signals) {
    return {INFER_SOURCE_KEY(signals.clock_iterm), INFER_SOURCE_KEY(signals.clock_enable_iterm),
            INFER_SOURCE_KEY(signals.clear_iterm)};
}

// Gathers one-bit memories into wide ones: the first item that is left leads a group and takes all later ones
// that `can_join(leader, item)`, in their order.
//
// So as not to try every pair, an item is filed under the keys `filed_under(item)`, and a leader tries only
// what is filed under `searches(leader)`, which must reach every item that can join it.
template <class ITEM, class FILED_UNDER, class SEARCHES, class CAN_JOIN>
std::vector<std::vector<std::unique_ptr<ITEM>>> infer_form_groups(std::vector<std::unique_ptr<ITEM>> items,
                                                                  FILED_UNDER filed_under, SEARCHES searches,
                                                                  CAN_JOIN can_join) {
    using KEY = typename std::invoke_result_t<FILED_UNDER, const ITEM&>::value_type;
    std::map<KEY, std::vector<size_t>> files;
    for (size_t i = 0; i < items.size(); ++i) {
        for (const KEY& key : filed_under(*items[i])) files[key].push_back(i);
    }

    std::vector<std::vector<std::unique_ptr<ITEM>>> groups;
    std::vector<size_t> tried;
    for (std::unique_ptr<ITEM>& first_left : items) {
        if (!first_left) continue;
        auto& group = groups.emplace_back();
        const ITEM& leader = *group.emplace_back(std::move(first_left));
        tried.clear();
        for (const KEY& key : searches(leader)) {
            const auto file = files.find(key);
            if (file == files.end()) continue;
            std::erase_if(file->second, [&](size_t i) { return !items[i]; });
            tried.insert(tried.end(), file->second.begin(), file->second.end());
        }
        std::sort(tried.begin(), tried.end());
        for (size_t i : tried) {
            if (items[i] && can_join(leader, *items[i])) group.push_back(std::move(items[i]));
        }
    }
    return groups;
}
