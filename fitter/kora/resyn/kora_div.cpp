/*
 * Rewrites a function with don't-cares, held as a lower and an upper BDD bound, in terms of a new
 * variable that stands for a divisor. A recursive, cached cover computation picks a function
 * between the bounds and counts its cubes and literals. Divisors are rated by the literals they
 * save against the current cover, so that cover must be up to date before any rating. Rating
 * leaves the function as it is; only a division replaces its cover and bounds.
 */
#include "fitter/kora/resyn/kora_div.h"

#include <algorithm>
#include <functional>

namespace {

constexpr unsigned CACHE_SLOTS = 9973;
constexpr int MAX_BOUND_NODES = 256;  // from here on the freedom costs more than it gives

BDD_KBDD get_low(const BDD_KBDD& fn, int level) {
    return fn.level() == level ? fn.low_child() : fn;
}

BDD_KBDD get_high(const BDD_KBDD& fn, int level) {
    return fn.level() == level ? fn.high_child() : fn;
}

}  // namespace

KORA_DIV::KORA_DIV(BDD_KBDD_MGR* bdd_mgr)
    : m_bdd_mgr(bdd_mgr),
      m_false(bdd_mgr->false_bdd()),
      m_true(bdd_mgr->true_bdd()),
      m_slots(CACHE_SLOTS),
      m_cache(1) {}

std::uint16_t& KORA_DIV::div_cover_cache_find(const BDD_KBDD& lower, const BDD_KBDD& upper) {
    constexpr unsigned SCATTER = 97;  // a prime, as the number of slots
    return m_slots[(SCATTER * lower.node_number() ^ upper.node_number()) % CACHE_SLOTS];
}

KORA_DIV_COVER KORA_DIV::div_cover(const BDD_KBDD& lower, const BDD_KBDD& upper) {
    // The lower bound must imply the upper one. An empty cover is tried first, as it is cheaper
    // than the one cube without literals. Past both tests neither bound is constant, so there is a
    // variable to split at.
    if (lower == m_false) return {m_false, 0, 0};
    if (upper == m_true) return {m_true, 1, 0};
    // The slot holds an index into m_cache, which may grow during the recursion; 0 means
    // unclaimed. A nested call may claim this same slot, so it is tested again afterwards.
    // Colliding pairs overwrite each other.
    std::uint16_t& slot = div_cover_cache_find(lower, upper);
    if (m_cache[slot].m_lower == lower && m_cache[slot].m_upper == upper) return m_cache[slot].m_result;

    KORA_DIV_COVER result = div_cover_icof(lower, upper);
    if (slot == 0) {
        slot = std::uint16_t(m_cache.size());
        m_cache.emplace_back();
    }
    m_cache[slot] = {lower, upper, result};
    return result;
}

// Splits at the top variable, unless one cover serves both of its values.
KORA_DIV_COVER KORA_DIV::div_cover_icof(const BDD_KBDD& lower, const BDD_KBDD& upper) {
    const BDD_KBDD& top = lower.level() <= upper.level() ? lower : upper;
    const BOUNDS low{get_low(lower, top.level()), get_low(upper, top.level())};
    const BOUNDS high{get_high(lower, top.level()), get_high(upper, top.level())};
    // Each half already has its lower bound within its own upper one, so these two cross tests
    // suffice for the merged bounds to be valid.
    if (low.lower.implies(high.upper) && high.lower.implies(low.upper))
        return div_cover(low.lower | high.lower, low.upper & high.upper);

    const KORA_DIV_COVER when_0 = div_cover(low.lower, low.upper);
    const KORA_DIV_COVER when_1 = div_cover(high.lower, high.upper);
    // Cubes that hold on both sides can do without the literal.
    const int cubes = when_0.m_cubes + when_1.m_cubes;
    // If the cover is a | b for 0 and a for 1, the cube of a needs no literal of the top variable.
    // Only the two cubes of the 0 side get one: 2 + 1 + 2 = 5 literals.
    const int new_literals = when_1.m_cover.implies(when_0.m_cover)   ? when_0.m_cubes
                             : when_0.m_cover.implies(when_1.m_cover) ? when_1.m_cubes
                                                                      : cubes;
    return {m_bdd_mgr->ithvar(top.variable()).Ite(when_1.m_cover, when_0.m_cover), cubes,
            when_0.m_literals + when_1.m_literals + new_literals};
}

void KORA_DIV::update_cover() {
    set_cover({m_fn.m_lower, m_fn.m_upper});
}

void KORA_DIV::set_cover(const BOUNDS& bounds) {
    static_cast<KORA_DIV_COVER&>(m_fn) = div_cover(bounds.lower, bounds.upper);
    m_fn.m_support.clear();
    m_fn.m_cover.build_support(&m_fn.m_support);
}

KORA_DIV::BOUNDS KORA_DIV::get_divided_bounds(const BDD_KBDD& divisor, int var) const {
    // True where the new variable differs from the divisor. That cannot happen, so the lower bound
    // drops these cases and the upper one admits them.
    const BDD_KBDD never = divisor.Ite(m_bdd_mgr->nithvar(var), m_bdd_mgr->ithvar(var));
    return {never.Ite(m_false, m_fn.m_lower), m_fn.m_upper | never};
}

// Can be zero or negative, and does not charge the literals of the divisor itself.
int KORA_DIV::div_eval_divisor(const BDD_KBDD& divisor, int var, int* support_size) {
    const BOUNDS bounds = get_divided_bounds(divisor, var);
    const KORA_DIV_COVER result = div_cover(bounds.lower, bounds.upper);
    if (support_size) *support_size = result.m_cover.support_size();
    return m_fn.m_literals - result.m_literals;
}

void KORA_DIV::div_do_division(const BDD_KBDD& divisor, int var) {
    BOUNDS bounds = get_divided_bounds(divisor, var);
    // Drops old variables greedily. Each drop narrows the bounds, so an earlier one can rule out a
    // later one.
    for (const int old_var : m_fn.m_support) {
        const BDD_KBDD variable = m_bdd_mgr->ithvar(old_var);
        BOUNDS without{bounds.lower.Exist(variable), bounds.upper.ForAll(variable)};
        if (without.lower.implies(without.upper)) bounds = std::move(without);
    }
    set_cover(bounds);
    // Large bounds collapse to the cover just chosen, which leaves later divisions no don't-cares
    // from here.
    const bool keeps_freedom = std::max(bounds.lower.size(), bounds.upper.size()) < MAX_BOUND_NODES;
    m_fn.m_lower = keeps_freedom ? bounds.lower : m_fn.m_cover;
    m_fn.m_upper = keeps_freedom ? bounds.upper : m_fn.m_cover;
}

std::array<BDD_KBDD, 4> KORA_DIV::get_functions_without(const BDD_KBDD& fn, int var) const {
    const BDD_KBDD when_1 = fn.Constrain(m_bdd_mgr->ithvar(var));
    const BDD_KBDD when_0 = fn.Constrain(m_bdd_mgr->nithvar(var));
    return {when_1, when_0, when_1 | when_0, when_1 & when_0};
}

// The heaviest first: many of the others can't win even if they saved every literal.
KORA_DIV_KNOCK KORA_DIV::div_find_knock(const BDD_KBDD& fn, std::vector<KORA_DIV_CHOICE> choices,
                                        int new_var) {
    std::ranges::stable_sort(choices, std::greater(), &KORA_DIV_CHOICE::m_weight);
    KORA_DIV_KNOCK best;
    for (const KORA_DIV_CHOICE& choice : choices) {
        // No divisor saves more than all literals: with 10 of them and a best score of 45, weight
        // 4 reaches 40 at most, and later choices weigh no more. Equal bounds go on, since a tie
        // can still win by a lower variable.
        if (static_cast<long long>(choice.m_weight) * m_fn.m_literals < best.m_score) break;
        for (const BDD_KBDD& divisor : get_functions_without(fn, choice.m_var))
            knock_eval(divisor, choice, new_var, best);
    }
    return best;
}

void KORA_DIV::knock_eval(const BDD_KBDD& candidate, const KORA_DIV_CHOICE& choice, int new_var,
                          KORA_DIV_KNOCK& best) {
    const long long score = static_cast<long long>(choice.m_weight) * div_eval_divisor(candidate, new_var);
    if (score > best.m_score || (score == best.m_score && choice.m_var < best.m_var))
        best = {candidate, choice.m_var, score};
}
