/*
 * Turns the question of which chains may share a group into a comparison of keys, so that no pair
 * needs a test of its own. Each chain gives keys under which it is filed and, as a main chain,
 * keys that it searches, and a match of one key is enough. A key holds shape, controls and user
 * options, plus a scope that says how far the hierarchy counts.
 */
#include "synth/infer/shift_reg/shift_reg_groups.h"

#include <tuple>

#include "host/common/cfg.h"
#include "synth/infer/infer_grouping.h"
#include "synth/infer/shift_reg/shift_reg_dffs.h"

namespace {

using CHAIN = OPT_SHIFT_REG_POTENTIAL_CANDIDATE;

// The rule is all in the keys: a chain joins a main chain when it is filed under a key that the main one searches.
class CHAIN_KEYS {
public:
    // Which of the chains of one kind a key stands for.
    enum SCOPE { EVERY_CHAIN, OF_HIERARCHY, WITHOUT_NAME, MAY_CROSS };
    using KEY = std::tuple<SCOPE, const HDB_INSTANCE_NAME*, int, int, ACF_ENUM_VALUE_ENUM, bool, bool,
                           INFER_SIGNALS_KEY>;

    explicit CHAIN_KEYS(bool merge_by_user_option) : m_merge_by_user_option(merge_by_user_option) {}

    std::vector<KEY> filed_under(const CHAIN& chain) const {
        if (!get_name(chain)) return {get_key(chain, EVERY_CHAIN), get_key(chain, WITHOUT_NAME)};
        std::vector<KEY> keys = {get_key(chain, EVERY_CHAIN), get_key(chain, OF_HIERARCHY)};
        // Both chains must allow it: one from hierarchy a and one from b, both with names, meet
        // only under this key, which one has to file and the other to search.
        if (may_cross_hierarchies(chain)) keys.push_back(get_key(chain, MAY_CROSS));
        return keys;
    }

    // A register without a name is in no hierarchy and goes with any.
    std::vector<KEY> searches(const CHAIN& main) const {
        if (!get_name(main)) return {get_key(main, EVERY_CHAIN)};
        std::vector<KEY> keys = {get_key(main, WITHOUT_NAME), get_key(main, OF_HIERARCHY)};
        if (may_cross_hierarchies(main)) keys.push_back(get_key(main, MAY_CROSS));
        return keys;
    }

private:
    static const HDB_INSTANCE_NAME* get_name(const CHAIN& chain) {
        return chain.get_first_dff()->get_instance_name();
    }

    static bool may_cross_hierarchies(const CHAIN& chain) {
        static const bool disable_across_hierarchies =
            cfg_is_on("opt_disable_shift_reg_across_hierarchies", false);
        static const int max_tap_distance_to_combine =
            cfg_get_int_value("opt_max_shift_reg_tap_distance_to_combine", -1);
        // With a limit of 64, a distance of 65 is exempt and 64 is not. INFER_OFF still keeps an
        // exempt chain from crossing.
        const bool is_exempt =
            max_tap_distance_to_combine != -1 && chain.get_tap_distance() > max_tap_distance_to_combine;
        return chain.get_merge_allowed() != INFER_OFF && (!disable_across_hierarchies || is_exempt);
    }

    KEY get_key(const CHAIN& chain, SCOPE scope) const {
        return {scope,
                scope == OF_HIERARCHY ? get_name(chain)->get_parent(0) : nullptr,
                chain.get_tap_distance(),
                chain.get_number_of_taps(),
                chain.m_ramstyle,
                chain.m_allow_any_size,
                m_merge_by_user_option && chain.m_is_auto,
                infer_get_key(shift_reg_get_controls(chain.get_first_dff()))};
    }

    bool m_merge_by_user_option;
};

}  // namespace

std::vector<OPT_SHIFT_REG_CHAINS> shift_reg_form_groups(OPT_SHIFT_REG_CHAINS chains,
                                                        bool merge_by_user_option) {
    const CHAIN_KEYS keys(merge_by_user_option);
    return infer_form_groups(
        std::move(chains), [&](const CHAIN& chain) { return keys.filed_under(chain); },
        [&](const CHAIN& main) { return keys.searches(main); },
        [](const CHAIN&, const CHAIN&) { return true; });
}
