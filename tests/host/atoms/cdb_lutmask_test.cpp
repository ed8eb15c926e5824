/*
 * Compares operations on lookup tables with a direct evaluation of the logic they stand for, over
 * all pin values. A table bit is addressed by the complement of the pins, and look_up keeps that
 * rule for the rest. The two compute functions model the outputs of a cell in its modes; the
 * absorb test uses them to show that a changed mask with an inverted input gives the same result
 * as before.
 */
#include "host/atoms/cdb_lutmask.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>

#include "tests/host/atoms/small_netlist.h"

using MASK = unsigned long long;

namespace {

// Table bit for pin values given as bits, pin A lowest: index bits are complements.
bool look_up(MASK table, unsigned pins, unsigned inputs = 6) {
    // With two inputs, mask 0x1 is A&B: pins 3 gives index 0 and reads a 1, while pins 2 gives
    // index 1 and reads a 0.
    return table >> (~pins & ((1u << inputs) - 1)) & 1;
}

// The rotation test indexes this modulo 8, so there must be at least eight entries.
const MASK SOME_MASKS[] = {0,
                           ~0ull,
                           0x1111111111111111,
                           0xFFFFFFFF00000000,
                           0x0123456789ABCDEF,
                           0x8000000000000000,
                           1,
                           0xDEADBEEFCAFEF00D};

TEST(CDB_LUTMASK, equations) {
    const struct {
        const char* equation;
        std::function<bool(bool, bool, bool, bool, bool, bool)> function;
    } rows[] = {
        {"A", [](bool a, bool, bool, bool, bool, bool) { return a; }},
        {"A&B", [](bool a, bool b, bool, bool, bool, bool) { return a && b; }},
        {"!F", [](bool, bool, bool, bool, bool, bool f) { return !f; }},
        {"A|B&!C", [](bool a, bool b, bool c, bool, bool, bool) { return a || (b && !c); }},
        {"!(D | E) & !!A", [](bool a, bool, bool, bool d, bool e, bool) { return !(d || e) && a; }},
        {"((((C&B)|(!C&F))&!D)&E)|(!E&A)",
         [](bool a, bool b, bool c, bool d, bool e, bool f) { return e ? (c ? b : f) && !d : a; }},
    };
    for (const auto& row : rows) {
        CDB_LUTMASK mask;
        mask.set_equation(row.equation, true);
        for (unsigned pins = 0; pins < 64; ++pins) {
            const auto pin = [&](int i) -> bool { return pins >> i & 1; };
            EXPECT_EQ(look_up(mask.get_value(), pins),
                      row.function(pin(0), pin(1), pin(2), pin(3), pin(4), pin(5)))
                << row.equation << " at " << pins;
        }
    }
    CDB_LUTMASK mask;
    mask.set_equation("!F", true);
    // A low F sets index bit 5, so !F fills bits 32 to 63.
    EXPECT_EQ(mask.get_value(), 0xFFFFFFFF00000000);
    for (const std::string bad : {"", "A&", "(A", "A)", "G", "AB", "A ^ B"})
        EXPECT_DEATH(mask.set_equation(bad.c_str(), true), testing::HasSubstr("well formed: " + bad));
}

TEST(CDB_LUTMASK, operations_on_one_input) {
    for (MASK value : SOME_MASKS) {
        for (int input = 0; input < 6; ++input) {
            const auto type = CDB_LUTMASK_INPUT_TYPE(input);
            CDB_LUTMASK inverted(6, value), zero(6, value), one(6, value);
            inverted.invert_input(type);
            // The flag is the index bit, the complement of the pin, so true ties the pin low. For
            // the mask of !F, tying F with true gives all ones, since the table then reads as if F
            // were 0.
            zero.tie_input_to_constant(type, true);
            one.tie_input_to_constant(type, false);
            bool depends = false;
            for (unsigned pins = 0; pins < 64; ++pins) {
                const unsigned bit = 1u << input;
                EXPECT_EQ(look_up(inverted.get_value(), pins), look_up(value, pins ^ bit));
                EXPECT_EQ(look_up(zero.get_value(), pins), look_up(value, pins & ~bit));
                EXPECT_EQ(look_up(one.get_value(), pins), look_up(value, pins | bit));
                depends |= look_up(value, pins) != look_up(value, pins ^ bit);
            }
            EXPECT_EQ(CDB_LUTMASK(6, value).is_independent_of(input), !depends);
            EXPECT_TRUE(zero.is_independent_of(input) && one.is_independent_of(input));
        }
    }
}

TEST(CDB_LUTMASK, rotation) {
    std::mt19937 random(3);
    for (int inputs : {1, 3, 6}) {
        std::vector<int> p(inputs);
        std::iota(p.begin(), p.end(), 0);
        for (int round = 0; round < 20; ++round) {
            std::shuffle(p.begin(), p.end(), random);
            const CDB_LUTMASK before(inputs, SOME_MASKS[round % 8]);
            CDB_LUTMASK after = before;
            after.rotate_inputs(p);
            for (unsigned pins = 0; pins < 64; ++pins) {
                // Input i moves to position p[i], and pins above the rotated ones stay put. With
                // three inputs and p = {2, 0, 1}, pins 1 becomes 4. All 64 pin values can be
                // compared even for one input, because a smaller table is repeated over the full
                // mask.
                unsigned moved = pins >> inputs << inputs;
                for (int i = 0; i < inputs; ++i) moved |= (pins >> i & 1) << p[i];
                EXPECT_EQ(look_up(after.get_value(), moved), look_up(before.get_value(), pins));
            }
        }
    }
}

TEST(CDB_LUTMASK, fewer_inputs) {
    const CDB_LUTMASK and_gate(2, 0x1);
    // The four table bits are repeated 16 times, so the mask cannot depend on input 2 or above.
    EXPECT_EQ(and_gate.get_value(), 0x1111111111111111u);
    EXPECT_FALSE(and_gate.is_independent_of(1));
    EXPECT_TRUE(and_gate.is_independent_of(2));
    EXPECT_EQ(CDB_LUTMASK::get_string_value(0xAB, 6), "00000000000000AB");
    // Three inputs have 8 table bits and thus two digits; higher bits are dropped.
    EXPECT_EQ(CDB_LUTMASK::get_string_value(0xFFAB, 3), "AB");
}

// What a cell computes from its mask, for each mode and group of families: `pins` holds A to H.
enum MODE { NORMAL, EXTENDED, ARITHMETIC, SHARED };
using RESULT = std::vector<bool>;

// Packs the chosen pins into a table address, the first one lowest. With pins 65, that is A and G
// high, {A, B, G, D} gives 5.
unsigned pick(unsigned pins, const std::vector<int>& inputs) {
    unsigned picked = 0;
    for (unsigned i = 0; i < inputs.size(); ++i) picked |= (pins >> inputs[i] & 1) << i;
    return picked;
}
constexpr int A = 0, B = 1, C = 2, D = 3, E = 4, F = 5, G = 6, H = 7;

RESULT compute(MASK mask, MODE mode, unsigned pins) {
    const auto table = [&](int first, const std::vector<int>& inputs) {
        return look_up(mask >> first, pick(pins, inputs), inputs.size());
    };
    switch (mode) {
        case NORMAL:
            return {table(0, {A, B, C, D, E, F})};
        case EXTENDED: {
            // E and F choose one of four 16-bit tables, again by complement: both high reads bits
            // 0 to 15, both low bits 48 to 63. E also chooses between C and G as the third input,
            // so inverting E calls for a swap of those two.
            const bool e = pins >> E & 1, f = pins >> F & 1;
            return {table((f ? 0 : 32) + (e ? 0 : 16), {A, B, e ? C : G, D})};
        }
        case ARITHMETIC:
            return {table(0, {A, B, C, D}), !table(32, {A, B, C, F})};
        case SHARED:
            return {table(0, {A, B, C, D}), table(32, {A, B, C, D})};
    }
    return {};
}

RESULT compute_zd(MASK mask, MODE mode, unsigned pins) {
    const auto table = [&](int first, const std::vector<int>& inputs) {
        return look_up(mask >> first, pick(pins, inputs), inputs.size());
    };
    switch (mode) {
        case NORMAL:
            return {table(0, {A, B, C, D, E, F})};
        case EXTENDED:
            // H picks the half and with it the inputs: C and D address the lower half, F and G
            // take their places in the upper. Inverting H therefore exchanges C with F and D with
            // G.
            return {pins >> H & 1 ? table(0, {A, B, C, D, E}) : table(32, {A, B, F, G, E})};
        default:
            return {table(0, {A, B, C, D}), table(16, {A, B, C, D})};
    }
}

void exchange(unsigned& pins, int a, int b) {
    const unsigned rest = pins & ~(1u << a | 1u << b);
    pins = rest | (pins >> a & 1) << b | (pins >> b & 1) << a;
}

TEST(CDB_LUTMASK, absorbed_inversions_keep_the_function) {
    std::mt19937_64 random(5);
    for (bool is_zd : {false, true}) {
        for (MODE mode : {NORMAL, EXTENDED, ARITHMETIC, SHARED}) {
            SMALL_NETLIST n;
            CDB_ATOM_NODE* lut = n.lut("lut");
            lut->set_bit(CDB_ATOM_BITS_EXTENDED_LUT, mode == EXTENDED);
            lut->set_bit(CDB_ATOM_BITS_SHARED_ARITH, mode == SHARED);
            // Nothing but this connected carry-in sets the arithmetic case apart from the normal
            // one.
            if (mode == ARITHMETIC) lut->add_input_term(DB_CIN)->tie(false);
            if (mode == SHARED)
                n.lut("next")->add_input_term(DB_CIN)->link(lut->add_output_term(DB_SHAREOUT));
            for (int input = A; input <= H; ++input) {
                CDB_ATOM_ITERM* iterm = lut->add_input_term(DB_INPUT_PORT_TYPE(DB_DATAA + input));
                for (int round = 0; round < 4; ++round) {
                    const MASK before = random();
                    MASK after = before;
                    // Preset to true, so that a function which does not write it fails the check
                    // below.
                    bool swap = true;
                    EXPECT_TRUE((is_zd ? cdb_atom_absorb_iterm_inv_zd : cdb_atom_absorb_iterm_inv)(
                        iterm, &swap, after));
                    EXPECT_EQ(swap, mode == EXTENDED && input == (is_zd ? H : E));
                    for (unsigned pins = 0; pins < 256; ++pins) {
                        // Builds the pins the cell sees once the input is inverted and the
                        // requested pairs are swapped. In extended mode, pins 20 has C and E high;
                        // flipping E gives 4, and exchanging C and G gives 64, so with E low the
                        // table reads the old C from G.
                        unsigned changed = pins ^ 1u << input;
                        if (swap && is_zd) exchange(changed, D, G);
                        if (swap) exchange(changed, C, is_zd ? F : G);
                        const auto evaluate = is_zd ? compute_zd : compute;
                        ASSERT_EQ(evaluate(after, mode, changed), evaluate(before, mode, pins))
                            << (is_zd ? "zd " : "") << "mode " << mode << " input " << input << " pins "
                            << pins;
                    }
                }
            }
        }
    }
}

TEST(CDB_LUTMASK, other_terminals_absorb_nothing) {
    SMALL_NETLIST n;
    for (CDB_ATOM_ITERM* iterm :
         {n.lut("lut")->add_input_term(DB_CIN), n.make(59, "r")->add_input_term(DB_ENA)}) {
        MASK mask = 0x1234;
        // A refusal must still write false here and leave the mask as it was.
        bool swap = true;
        EXPECT_FALSE(cdb_atom_absorb_iterm_inv(iterm, &swap, mask));
        EXPECT_FALSE(cdb_atom_absorb_iterm_inv_zd(iterm, &swap, mask));
        EXPECT_EQ(mask, 0x1234u);
        EXPECT_FALSE(swap);
    }
}

}  // namespace
