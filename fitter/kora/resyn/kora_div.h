#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "host/bdd/bdd_kbdd.h"

// A sum of products, as the function that it computes and its size.
struct KORA_DIV_COVER {
    BDD_KBDD m_cover;
    int m_cubes = 0;
    int m_literals = 0;
};

// A function that may be anything between two bounds, and a cover that lies between them.
struct KORA_DIV_FN : KORA_DIV_COVER {
    BDD_KBDD m_lower;
    BDD_KBDD m_upper;
    std::vector<int> m_support;  // of the cover, ascending
};

// A variable that may be knocked out of a function to make a divisor, and how much that is wanted.
struct KORA_DIV_CHOICE {
    int m_var;
    int m_weight;
};

struct KORA_DIV_KNOCK {
    BDD_KBDD m_divisor;
    int m_var = -1;         // the variable that was knocked out
    long long m_score = 0;  // its weight for each literal that the division would save
};

// Divides a function: writes it anew with a variable that stands for a divisor. Where that variable differs
// from the divisor any value will do, and this freedom makes the cover smaller. Size is counted in literals.
// It knows nothing of netlists or timing.
class KORA_DIV {
public:
    explicit KORA_DIV(BDD_KBDD_MGR* bdd_mgr);  // the manager outlives it

    // A small cover of anything from `lower` to `upper`, which contains it.
    KORA_DIV_COVER div_cover(const BDD_KBDD& lower, const BDD_KBDD& upper);

    void update_cover();  // after the bounds of m_fn were set

    // The literals that a division would save, and the variables that its cover would have. `var` is in no
    // function yet.
    int div_eval_divisor(const BDD_KBDD& divisor, int var, int* support_size = nullptr);
    void div_do_division(const BDD_KBDD& divisor, int var);

    // The function where the variable is 1, where it is 0, and the "or" and "and" of both.
    std::array<BDD_KBDD, 4> get_functions_without(const BDD_KBDD& fn, int var) const;
    // The best of these for all choices, which come by ascending variable. The first of equal scores wins,
    // and only a positive one.
    KORA_DIV_KNOCK div_find_knock(const BDD_KBDD& fn, std::vector<KORA_DIV_CHOICE> choices, int new_var);

    KORA_DIV_FN m_fn;

private:
    struct KORA_DIV_CACHE_ENTRY {
        BDD_KBDD m_lower;
        BDD_KBDD m_upper;
        KORA_DIV_COVER m_result;
    };
    struct BOUNDS {
        BDD_KBDD lower;
        BDD_KBDD upper;
    };

    KORA_DIV_COVER div_cover_icof(const BDD_KBDD& lower, const BDD_KBDD& upper);
    std::uint16_t& div_cover_cache_find(const BDD_KBDD& lower, const BDD_KBDD& upper);
    BOUNDS get_divided_bounds(const BDD_KBDD& divisor, int var) const;
    void set_cover(const BOUNDS& bounds);
    void knock_eval(const BDD_KBDD& candidate, const KORA_DIV_CHOICE& choice, int new_var,
                    KORA_DIV_KNOCK& best);

    BDD_KBDD_MGR* m_bdd_mgr;
    BDD_KBDD m_false;
    BDD_KBDD m_true;

    // Covers by their bounds, one for each slot. Most functions need few, so a slot gets an entry of its own
    // when it is first written; until then it has entry 0.
    std::vector<std::uint16_t> m_slots;
    std::vector<KORA_DIV_CACHE_ENTRY> m_cache;
};
