/*
 * Asks a LAB whether it can take a set of atoms and checks the answer, the reason for a refusal
 * and the slots given. QUESTION builds atoms in a design and collects them in a transaction, which
 * LBLK_LAB::apply then judges. The table of rules asks each question twice, once at the limit and
 * once just past it. Further tests fix exact slots, printed refusals and the connections inside a
 * single ALE. The random test lets RECOUNT count the rules independently on what the LAB accepted.
 */
#include "host/fitter/lblk_lab.h"

#include <gtest/gtest.h>

#include <nlohmann/json.hpp>
#include <random>
#include <sstream>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/samples/atom_design.h"

namespace {

// Without the flag, a question whose atoms all have slots can still be accepted, but one with
// loose atoms or groups is refused, as PlacesGroupsAndLooseAtoms shows.
LBLK_OPTS get_options(bool may_place) {
    LBLK_OPTS opts{2, {}, 0xFFFF, 0xFFFF};
    opts.flag[LBLK_MAY_PLACE_FLAG] = may_place;
    return opts;
}

// Makes the atoms of one question, with as many pins to drive them as it takes.
class QUESTION {
public:
    explicit QUESTION(DEV_FAMILY_ENUM family = DEV_FAMILY_KELVO) : design(family) {}

    CDB_ATOM_NODE* pin() { return design.input(name()); }
    ATOM_BUS pins(int count) {
        ATOM_BUS bus;
        for (int i = 0; i < count; ++i) bus.push_back(pin());
        return bus;
    }
    CDB_ATOM_NODE* lut(const ATOM_BUS& inputs) { return design.lut(name(), 0x1234ull, inputs); }
    CDB_ATOM_NODE* lut(int inputs) { return lut(pins(inputs)); }
    CDB_ATOM_NODE* reg(const ATOM_CONTROLS& controls, ATOM_SIGNAL data = {}) {
        return design.reg(name(), data, controls);
    }
    // Registers that differ in one control; each sits in an ALE of its own.
    template <typename SET>
    void place_registers(int count, SET set_control) {
        // Slots 1, 7, 13 and so on are the first register position of successive ALEs, so the
        // limits of a single ALE stay out of the way and only the controls of the LAB count.
        for (int i = 0; i < count; ++i) {
            ATOM_CONTROLS controls;
            set_control(controls, i);
            tx.place(i * 6 + 1, reg(controls));
        }
    }

    ATOM_DESIGN design;
    LBLK_TX_ON_ATOMS tx;

private:
    // The counter gives every atom made through this object a name of its own within the design.
    std::string name() { return "a" + std::to_string(m_names++); }
    int m_names = 0;
};

struct RULE {
    const char* name;
    LBLK_ILLEGALITY_REASON reason;
    DEV_FAMILY_ENUM family;
    void (*ask)(QUESTION&, bool too_much);  // a LAB that just obeys the rule, or just breaks it
};

// GoogleTest finds this function by argument lookup when it prints a parameter. Without it, a
// failure would show the bytes of the struct.
void PrintTo(const RULE& rule, std::ostream* out) {
    *out << rule.name;
}

class LblkRules : public testing::TestWithParam<RULE> {};

TEST_P(LblkRules, HoldUpToTheLimitAndNoFurther) {
    for (const bool too_much : {false, true}) {
        QUESTION question(GetParam().family);
        GetParam().ask(question, too_much);
        LBLK_LAB lab;
        EXPECT_EQ(lab.apply(question.tx, get_options(true)), !too_much);
        // The bool serves as the element count: no reason when the rule is obeyed, exactly one
        // when it is broken. A question must therefore not break a second rule by accident.
        const std::vector<LBLK_ILLEGALITY_REASON> expected(too_much, GetParam().reason);
        EXPECT_EQ(lab.get_illegality_reasons(), expected);
    }
}

// A slot is six times the ALE plus a position from 0 to 5. Positions 0 and 3 take LUTs, the others
// registers, and positions 0 to 2 and 3 to 5 form the two halves. The two variants of a question
// differ only in what the rule is about.
const RULE rules[] = {
    {"LutAtRegisterPosition", LBLK_WRONG_POSITION, DEV_FAMILY_KELVO,
     [](QUESTION& q, bool bad) { q.tx.place(bad ? 4 : 3, q.lut(2)); }},
    {"RegisterAtLutPosition", LBLK_WRONG_POSITION, DEV_FAMILY_KELVO,
     [](QUESTION& q, bool bad) { q.tx.place(bad ? 3 : 5, q.reg({q.pin()})); }},
    {"PinInLab", LBLK_WRONG_POSITION, DEV_FAMILY_KELVO,
     [](QUESTION& q, bool bad) { q.tx.place(0, bad ? q.pin() : q.lut(1)); }},
    {"SixInputs", LBLK_LUT_NEEDS_WHOLE_ALE, DEV_FAMILY_KELVO,
     [](QUESTION& q, bool bad) {
         // The second LUT reads a signal that the first one reads too, so the ALE has six distinct
         // inputs at most and stays below the limit for two LUTs. Only the size of the first LUT
         // decides.
         const ATOM_BUS shared = q.pins(bad ? 6 : 5);
         q.tx.place(0, q.lut(shared));
         q.tx.place(3, q.lut({shared[0]}));
     }},
    {"ExtendedMode", LBLK_LUT_NEEDS_WHOLE_ALE, DEV_FAMILY_KELVO,
     [](QUESTION& q, bool bad) {
         // Two inputs would leave plenty of room for a neighbour, so it is the mode bit alone that
         // claims the ALE. Slot 3 lies in the same ALE, slot 6 in the next.
         CDB_ATOM_NODE* lut = q.lut(2);
         lut->set_bit(CDB_ATOM_BITS_EXTENDED_LUT, true);
         q.tx.place(0, lut);
         q.tx.place(bad ? 3 : 6, q.lut(2));
     }},
    {"InputsOfTwoLuts", LBLK_TOO_MANY_LUT_INPUTS, DEV_FAMILY_MORPA,
     [](QUESTION& q, bool bad) {
         // Four and four distinct inputs make 8, which fits; four and five make 9.
         q.tx.place(0, q.lut(4));
         q.tx.place(3, q.lut(bad ? 5 : 4));
     }},
    {"InputsOfTwoLutsZandor", LBLK_TOO_MANY_LUT_INPUTS, DEV_FAMILY_ZANDOR,
     [](QUESTION& q, bool bad) {
         // Shared inputs count once. With one input replaced the two LUTs read 6 distinct signals,
         // with two replaced 7, which is one too many for this family.
         ATOM_BUS inputs = q.pins(5);
         q.tx.place(0, q.lut(inputs));
         inputs[4] = q.pin();
         if (bad) inputs[3] = q.pin();
         q.tx.place(3, q.lut(inputs));
     }},
    {"InputsOfTwoChainLutsTeska", LBLK_TOO_MANY_LUT_INPUTS, DEV_FAMILY_TESKA,
     [](QUESTION& q, bool bad) {
         // Both variants read 8 distinct pins. They fit when both LUTs are cells of a chain, but
         // not when the second is a plain LUT, so the limit depends on the kind of both.
         CDB_ATOM_NODE* first = q.design.arith("c0", 0, q.pins(4), ATOM_SIGNAL::gnd());
         q.tx.place(0, first);
         ATOM_SIGNAL carry = first->get_output_term_by_type(DB_COUT);
         q.tx.place(3, bad ? q.lut(4) : q.design.arith("c1", 0, q.pins(4), carry));
     }},
    {"InputsOfAnAle", LBLK_TOO_MANY_ALE_INPUTS, DEV_FAMILY_KELVO,
     [](QUESTION& q, bool bad) {
         const ATOM_SIGNAL clock = q.pin();
         // The two LUTs already bring in 8 signals, so a register whose data counts as an input
         // needs a ninth.
         q.tx.place(0, q.lut(4));
         CDB_ATOM_NODE* lut = q.lut(4);
         q.tx.place(3, lut);
         // From its own half the LUT's output costs no input; from the other half it does.
         q.tx.place(bad ? 1 : 4, q.reg({clock}, lut));
     }},
    {"LutramBesideRegister", LBLK_LUTRAM_WITH_LOGIC, DEV_FAMILY_ZANDOR,
     [](QUESTION& q, bool bad) {
         const ATOM_SIGNAL clock = q.pin();
         // The cells fill all 20 LUT positions, 0 to 57 in steps of 3. Slot 58 is a free register
         // position beside the last one, so the register breaks no rule of position.
         for (int i = 0; i < 20; ++i) {
             q.tx.place(i * 3,
                        q.design.lutram("m" + std::to_string(i), clock, q.pin(), q.pins(5), q.pins(5)));
         }
         if (bad) q.tx.place(58, q.reg({clock}));
     }},
    {"ClockEnables", LBLK_TOO_MANY_CLOCK_ENABLES, DEV_FAMILY_KELVO,
     [](QUESTION& q, bool bad) {
         // What counts is the pair of clock and enable. Three registers make three pairs, one of
         // them without an enable; the fourth register adds a pair too many.
         const ATOM_SIGNAL clock = q.pin();
         q.place_registers(bad ? 4 : 3, [&](ATOM_CONTROLS& controls, int i) {
             controls.clock = clock;
             if (i > 0) controls.enable = q.pin();  // no enable is a value of its own
         });
     }},
    {"Clocks", LBLK_TOO_MANY_CLOCKS, DEV_FAMILY_KELVO,
     [](QUESTION& q, bool bad) {
         const ATOM_SIGNAL clock = q.pin();
         // A clock and its inverse count as two. The third register either repeats the first clock
         // or brings a third.
         const ATOM_SIGNAL clocks[] = {clock, !clock, bad ? ATOM_SIGNAL(q.pin()) : clock};
         q.place_registers(3, [&](ATOM_CONTROLS& controls, int i) { controls.clock = clocks[i]; });
     }},
    {"AsyncClears", LBLK_TOO_MANY_ASYNC_CLEARS, DEV_FAMILY_KELVO,
     [](QUESTION& q, bool bad) {
         const ATOM_SIGNAL clock = q.pin();
         // The first register has no clear, so three registers use two clears, which is the limit,
         // and four use three.
         q.place_registers(bad ? 4 : 3, [&](ATOM_CONTROLS& controls, int i) {
             controls.clock = clock;
             if (i > 0) controls.clear = q.pin();  // no clear costs nothing
         });
     }},
    {"SyncClears", LBLK_TOO_MANY_SYNC_CLEARS, DEV_FAMILY_KELVO,
     [](QUESTION& q, bool bad) {
         const ATOM_SIGNAL clock = q.pin();
         const ATOM_SIGNAL clear = q.pin();
         q.place_registers(3, [&](ATOM_CONTROLS& controls, int i) {
             controls.clock = clock;
             // The inverse of a signal is a second clear, though it comes from the same pin, and a
             // LAB has just one.
             if (i > 0) controls.sync_clear = bad && i == 2 ? !clear : clear;
         });
     }},
    {"SyncLoads", LBLK_TOO_MANY_SYNC_LOADS, DEV_FAMILY_KELVO,
     [](QUESTION& q, bool bad) {
         const ATOM_SIGNAL clock = q.pin();
         const ATOM_SIGNAL load = q.pin();
         q.place_registers(3, [&](ATOM_CONTROLS& controls, int i) {
             controls.clock = clock;
             // Here the second signal comes from another pin. The register without a load doesn't
             // count.
             if (i > 0) controls.sync_load = bad && i == 2 ? ATOM_SIGNAL(q.pin()) : load;
         });
     }},
    {"ChainWithGap", LBLK_CHAIN_BROKEN, DEV_FAMILY_KELVO,
     [](QUESTION& q, bool bad) {
         const ATOM_BUS sum = q.design.adder("sum", q.pins(3), q.pins(3));
         // A chain may begin in the upper half of an ALE and go on into the next. Its cells must
         // take successive LUT positions, so 3, 6, 9 is legal, while 12 leaves position 9 empty.
         q.tx.place(3, sum[0].atom());
         q.tx.place(6, sum[1].atom());
         q.tx.place(bad ? 12 : 9, sum[2].atom());
     }},
    {"LabLines", LBLK_TOO_MANY_LAB_LINES, DEV_FAMILY_KELVO,
     [](QUESTION& q, bool bad) {
         CDB_ATOM_NODE* inside = nullptr;
         for (int i = 0; i < 10; ++i) {
             // Four LUTs with five pins and six with four give 4 * 5 + 6 * 4 = 44 lines, the
             // limit. From the fifth LUT on, the extra input comes from the LUT before it, which
             // is inside the LAB and costs no line. In the bad variant the last LUT reads a new
             // pin instead, the 45th line.
             ATOM_BUS inputs = q.pins(i < 4 ? 5 : 4);  // 44 in all
             if (inside && i >= 4)
                 inputs.push_back(bad && i == 9 ? ATOM_SIGNAL(q.pin()) : ATOM_SIGNAL(inside));
             inside = q.lut(inputs);
             q.tx.place(i * 6, inside);
         }
     }},
    {"Room", LBLK_NO_FREE_SLOT, DEV_FAMILY_KELVO,
     [](QUESTION& q, bool bad) {
         const ATOM_SIGNAL clock = q.pin();
         // Ten ALEs with four register positions each hold 40 registers. All share one clock, so
         // nothing but room can run out.
         for (int i = 0; i < (bad ? 41 : 40); ++i) q.tx.add_loose(q.reg({clock}));
     }},
};

// The name of a rule becomes the last part of its test's name, so it has to be unique and may hold
// no spaces or punctuation.
INSTANTIATE_TEST_SUITE_P(All, LblkRules, testing::ValuesIn(rules),
                         [](const auto& info) { return info.param.name; });

TEST(LblkLab, PlacesGroupsAndLooseAtoms) {
    QUESTION q(DEV_FAMILY_KELVO);
    const ATOM_SIGNAL clock = q.pin();
    CDB_ATOM_NODE* big = q.lut(6);
    CDB_ATOM_NODE* lut = q.lut(3);
    CDB_ATOM_NODE* ff = q.reg({clock}, lut);
    CDB_ATOM_NODE* loose_lut = q.lut(3);
    CDB_ATOM_NODE* loose_ff = q.reg({clock}, loose_lut);
    CDB_ATOM_NODE* other_ff = q.reg({clock});
    q.tx.place(0, big);
    // The members are a LUT and the registers for the two positions behind it. The empty middle
    // entry keeps ff at the second position, so the LUT in slot 6 puts it in slot 8, not 7.
    q.tx.add_group({lut, nullptr, ff});
    q.tx.add_loose(loose_lut);
    q.tx.add_loose(loose_ff);
    q.tx.add_loose(other_ff);

    LBLK_LAB lab;
    ASSERT_TRUE(lab.apply(q.tx, get_options(true))) << lab;
    std::map<int, CDB_ATOM_NODE*> placed;
    for (int slot = 0; slot < 60; ++slot) {
        if (lab.get_atoms()[slot]) placed[slot] = lab.get_atoms()[slot];
    }
    // The six-input LUT takes both LUT positions of ALE 0, so the other LUTs go to ALE 1. A loose
    // register lands beside the LUT that feeds it, 10 next to 9, and the unrelated one uses the
    // register position left in ALE 0.
    const std::map<int, CDB_ATOM_NODE*> expected = {{0, big},       {6, lut},       {8, ff},
                                                    {9, loose_lut}, {10, loose_ff}, {1, other_ff}};
    EXPECT_EQ(placed, expected);
    EXPECT_EQ(lab.toJson(q.design.netlist())["slots"].size(), 6u);

    LBLK_LAB refusing;
    EXPECT_FALSE(refusing.apply(q.tx, get_options(false)));
}

TEST(LblkLab, SeesOneSignalBehindThePinsOfBoxes) {
    QUESTION question;
    CDB_ATOM_NODE* clear = question.pin();
    for (int box = 0; box < 2; ++box) {
        question.design.enter("box" + std::to_string(box));
        // A LAB has one synchronous clear. The two registers fit together only if the clear is
        // followed through the pins of both boxes to its common source.
        question.tx.place(box * 6 + 1, question.reg({.sync_clear = clear}));
        question.design.leave();
    }
    EXPECT_TRUE(LBLK_LAB().apply(question.tx, get_options(false)));
}

TEST(LblkLab, RefusalsArePrinted) {
    QUESTION q;
    // Slot 1 is a register position, so this LUT is refused. The stream and the JSON must give the
    // same text for it.
    q.tx.place(1, q.lut(2));
    LBLK_LAB lab;
    EXPECT_FALSE(lab.apply(q.tx, get_options(true)));
    std::ostringstream text;
    text << lab;
    EXPECT_NE(text.str().find("atom at a wrong position"), std::string::npos);
    EXPECT_EQ(lab.toJson(q.design.netlist())["illegality_reasons"][0], "atom at a wrong position");
}

// Which register position becomes a dedicated connection, for each family, kind of LUT and its position.
TEST(LblkAle, DedicatedConnections) {
    struct ROW {
        DEV_FAMILY_ENUM family;
        int inputs;  // 0: a cell of a carry chain
        int lut_frag;
        std::set<int> paired;
    };
    // With up to five inputs, or in a chain, the paired registers lie in the LUT's own half: both
    // of them for some families, one for others. With six inputs on ZANDOR it is position 4,
    // whether the LUT sits at 0 or at 3.
    const ROW rows[] = {
        {DEV_FAMILY_KELVO, 5, 0, {1, 2}}, {DEV_FAMILY_MORPA, 6, 3, {4, 5}}, {DEV_FAMILY_KELVO, 0, 3, {4, 5}},
        {DEV_FAMILY_ZANDOR, 5, 0, {2}},   {DEV_FAMILY_TESKA, 5, 3, {5}},    {DEV_FAMILY_ZANDOR, 6, 0, {4}},
        {DEV_FAMILY_ZANDOR, 6, 3, {4}},   {DEV_FAMILY_TESKA, 0, 0, {1}},    {DEV_FAMILY_ZANDOR, 0, 3, {4}},
    };
    for (const ROW& row : rows) {
        QUESTION q(row.family);
        CDB_ATOM_NODE* lut =
            row.inputs > 0 ? q.lut(row.inputs) : q.design.arith("c", 0, q.pins(2), ATOM_SIGNAL::gnd());
        CDB_ATOM_NODE* ff = q.reg({q.pin()}, lut);
        std::set<int> paired;
        // Tries the register alone at each register position, so a connection found can only be
        // the one from this LUT to its data input.
        for (const int frag : {1, 2, 4, 5}) {
            CDB_ATOM_NODE* frags[6] = {};
            frags[row.lut_frag] = lut;
            frags[frag] = ff;
            const std::vector<CDB_ATOM_ITERM*> dedicated = LBLK_ALE(frags).get_dedicated_connections();
            if (dedicated.empty()) continue;
            EXPECT_EQ(dedicated, std::vector{ff->get_input_term_by_type(DB_DATAIN)});
            paired.insert(frag);
        }
        EXPECT_EQ(paired, row.paired) << "family " << row.family << ", inputs " << row.inputs;
    }
}

TEST(LblkAle, WireLut) {
    QUESTION q;
    CDB_ATOM_NODE* ff = q.reg({q.pin()}, q.pin());
    // The register at position 4 has the LUT position of its own half, 3, empty, and the LUT at 0
    // doesn't matter. After the swap position 3 is taken and the answer changes.
    CDB_ATOM_NODE* frags[6] = {q.lut(1), nullptr, nullptr, nullptr, ff, nullptr};
    EXPECT_TRUE(LBLK_ALE(frags).can_ff_use_wirelut(ff->get_input_term_by_type(DB_DATAIN)));
    std::swap(frags[0], frags[3]);
    EXPECT_FALSE(LBLK_ALE(frags).can_ff_use_wirelut(ff->get_input_term_by_type(DB_DATAIN)));
}

// Counts all rules again in the plainest way.
class RECOUNT {
public:
    RECOUNT(const std::vector<CDB_ATOM_NODE*>& slots, bool is_zandor)
        : m_slots(slots), m_is_zandor(is_zandor) {}

    bool is_legal() const {
        for (int ale = 0; ale < 10; ++ale) {
            if (!is_ale_legal(ale)) return false;
        }
        // A register without an enable still adds a pair, since the missing signal is a value
        // here. The sets in controls below skip missing signals instead, so a register without
        // such a control costs nothing there.
        std::set<std::pair<SIGNAL, SIGNAL>> clock_enables;
        std::map<int, std::set<SIGNAL>> controls;
        std::set<const void*> lines;
        for (CDB_ATOM_NODE* atom : m_slots) {
            if (!atom) continue;
            for (const CDB_ATOM_OTERM* source : get_sources(atom)) {
                // A source inside the LAB needs no line, and an outside one counts once however
                // many atoms read it.
                if (find(source->get_my_node()) == -1) lines.insert(source);
            }
            if (!atom->is_ff()) continue;
            clock_enables.insert({get_signal(atom, 7), get_signal(atom, 8)});
            for (const int port : {7, 6, 30, 33}) {
                if (get_signal(atom, port).first) controls[port].insert(get_signal(atom, port));
            }
        }
        return clock_enables.size() <= 3 && controls[7].size() <= 2 && controls[6].size() <= 2 &&
               controls[30].size() <= 1 && controls[33].size() <= 1 && lines.size() <= 44 && is_chain_legal();
    }

private:
    using SIGNAL = std::pair<const void*, bool>;

    int find(const CDB_ATOM_NODE* atom) const {
        const auto found = std::find(m_slots.begin(), m_slots.end(), atom);
        return found == m_slots.end() ? -1 : int(found - m_slots.begin());
    }
    // Inversion is part of the signal, so a clock and its inverse count as two. A missing port and
    // an unconnected one both give the null signal.
    static SIGNAL get_signal(const CDB_ATOM_NODE* atom, int port) {
        const CDB_ATOM_ITERM* iterm = atom->get_input_term_by_type(DB_INPUT_PORT_TYPE(port));
        if (!iterm || !iterm->get_source(CDB_TRAVERSE::FLAT)) return {nullptr, false};
        return {iterm->get_source(CDB_TRAVERSE::FLAT), iterm->is_inverted()};
    }
    static std::set<const CDB_ATOM_OTERM*> get_sources(const CDB_ATOM_NODE* atom) {
        std::set<const CDB_ATOM_OTERM*> sources;
        // The control ports that is_legal counts by itself are in neither list, so they add
        // nothing to the lines or the ALE inputs.
        const std::vector<int> ports =
            atom->is_ff() ? std::vector{20, 32} : std::vector{12, 13, 14, 15, 16, 17, 18, 19};
        for (const int port : ports) {
            const CDB_ATOM_ITERM* iterm = atom->get_input_term_by_type(DB_INPUT_PORT_TYPE(port));
            if (iterm && iterm->get_source(CDB_TRAVERSE::FLAT))
                sources.insert(iterm->get_source(CDB_TRAVERSE::FLAT));
        }
        return sources;
    }
    bool is_ale_legal(int ale) const {
        std::set<const CDB_ATOM_OTERM*> entering, lut_inputs;
        int luts = 0, big_luts = 0, chain_luts = 0;
        for (int frag = 0; frag < 6; ++frag) {
            const CDB_ATOM_NODE* atom = m_slots[ale * 6 + frag];
            if (!atom) continue;
            if (frag % 3 == 0 ? !atom->is_lcell_comb() : !atom->is_ff()) return false;
            for (const CDB_ATOM_OTERM* source : get_sources(atom)) {
                const int slot = find(source->get_my_node());
                // Dividing a slot by 3 gives its half of an ALE. A LUT at slot 3 reaches a
                // register at slot 4 for free, as both give 1; a register at slot 1 gives 0, so
                // there the signal counts as entering.
                if (slot == -1 || slot / 3 != (ale * 6 + frag) / 3) entering.insert(source);
                if (frag % 3 == 0) lut_inputs.insert(source);
            }
            if (frag % 3 != 0) continue;
            ++luts;
            big_luts += get_sources(atom).size() == 6;
            chain_luts += atom->get_input_term_by_type(DB_CIN) != nullptr;
        }
        // On ZANDOR two LUTs may read 8 distinct signals only if both are chain cells, otherwise
        // 6. This limit and the ban on six-input LUTs apply only when the ALE holds two LUTs.
        const size_t max_lut_inputs = m_is_zandor && chain_luts < 2 ? 6 : 8;
        return entering.size() <= 8 && (luts < 2 || (big_luts == 0 && lut_inputs.size() <= max_lut_inputs));
    }
    bool is_chain_legal() const {
        for (int slot = 0; slot < 60; slot += 3) {
            const CDB_ATOM_ITERM* carry =
                m_slots[slot] ? m_slots[slot]->get_input_term_by_type(DB_CIN) : nullptr;
            const CDB_ATOM_OTERM* source = carry ? carry->get_source(CDB_TRAVERSE::FLAT) : nullptr;
            const int from = source ? find(source->get_my_node()) : -1;
            // A carry from outside the LAB is accepted at any slot. One from inside must come from
            // the LUT position just before: the cell at slot 9 needs its source at slot 6.
            if (from != -1 && from != slot - 3) return false;
        }
        return true;
    }

    // Refers to the caller's vector, so a RECOUNT must not outlive it.
    const std::vector<CDB_ATOM_NODE*>& m_slots;
    bool m_is_zandor;
};

class LblkRandom : public testing::TestWithParam<DEV_FAMILY_ENUM> {};

// Random questions over one netlist. What is accepted obeys every rule, and so do the slots given.
TEST_P(LblkRandom, AcceptsOnlyLegalLabs) {
    QUESTION q(GetParam());
    std::mt19937 random(7);
    const auto below = [&](size_t limit) { return random() % limit; };
    const ATOM_BUS clocks = q.pins(2), enables = q.pins(2), clears = q.pins(2);
    // The outputs of new LUTs and registers join this list, so later atoms can read earlier ones
    // and some signals stay inside a LAB.
    ATOM_BUS signals = q.pins(25);
    std::vector<CDB_ATOM_NODE*> luts, registers;
    for (int i = 0; i < 60; ++i) {
        ATOM_BUS inputs;
        // Every fifth LUT gets 2 to 6 inputs, the others 2 to 5. Sampling picks different entries,
        // so no LUT reads a signal twice.
        std::sample(signals.begin(), signals.end(), std::back_inserter(inputs), 2 + below(i % 5 == 0 ? 5 : 4),
                    random);
        luts.push_back(q.lut(inputs));
        signals.push_back(luts.back());
        ATOM_CONTROLS controls = {clocks[below(8) == 0]};
        if (below(3) == 0) controls.enable = enables[below(2)];
        if (below(3) == 0) controls.clear = clears[below(2)];
        if (below(9) == 0) controls.sync_clear = clears[below(5) == 0];
        registers.push_back(q.reg(controls, signals[below(signals.size())]));
        signals.push_back(registers.back());
    }
    for (const ATOM_SIGNAL& cell : q.design.adder("sum", q.pins(12), q.pins(12))) luts.push_back(cell.atom());

    const bool is_zandor = GetParam() == DEV_FAMILY_ZANDOR;
    int accepted = 0;
    for (int round = 0; round < 4000; ++round) {
        std::shuffle(luts.begin(), luts.end(), random);
        std::shuffle(registers.begin(), registers.end(), random);
        LBLK_TX_ON_ATOMS tx;
        std::map<CDB_ATOM_NODE*, int> asked;  // slot, or -1
        const auto add = [&](CDB_ATOM_NODE* atom, int slot) {
            asked[atom] = slot;
            slot == -1 ? tx.add_loose(atom) : tx.place(slot, atom);
        };
        // At most 15 LUTs and 29 registers are added one by one. LUT 20 and registers 31 and 32,
        // used for the group below, are therefore never asked for twice.
        const size_t lut_count = below(16), register_count = below(30);
        for (size_t i = 0; i < lut_count; ++i) add(luts[i], below(3) == 0 ? int(i) * 3 : -1);
        // Registers 0, 1, 2, 3 go to slots 1, 2, 4, 5, and so on. No two fixed atoms meet in a
        // slot, and each has a position of its kind.
        for (size_t i = 0; i < register_count; ++i)
            add(registers[i], below(3) == 0 ? int(i / 2 * 3 + 1 + i % 2) : -1);
        tx.add_group({luts[20], registers[31], below(2) ? registers[32] : nullptr});
        asked[luts[20]] = asked[registers[31]] = -1;
        if (tx.get_groups()[0].ff2) asked[registers[32]] = -1;

        LBLK_LAB lab;
        LBLK_ILLEGALITY_REASON reason;
        const bool is_feasible = LBLK_LAB().check_only(tx, get_options(true), reason);
        EXPECT_EQ(is_feasible, reason == LBLK_NOT_ILLEGAL);
        const bool is_accepted = lab.apply(tx, get_options(true));
        // A second LAB must answer the same question alike, down to the slots, so a placement can
        // be repeated.
        LBLK_LAB again;
        ASSERT_EQ(again.apply(tx, get_options(true)), is_accepted);
        ASSERT_EQ(again.get_atoms(), lab.get_atoms());
        if (!is_accepted) continue;

        ++accepted;
        // An accepted question must have passed check_only. The reverse isn't demanded: a question
        // may look feasible and still find no placement.
        ASSERT_TRUE(is_feasible) << LBLK_ILLEGALITY_REASON_NAMES[reason];
        ASSERT_TRUE(RECOUNT(lab.get_atoms(), is_zandor).is_legal()) << lab;
        for (int slot = 0; slot < 60; ++slot) {
            CDB_ATOM_NODE* atom = lab.get_atoms()[slot];
            if (!atom) continue;
            ASSERT_TRUE(asked.contains(atom));
            ASSERT_TRUE(asked[atom] == -1 || asked[atom] == slot);
            // Erasing an atom once it is seen makes a second copy fail the lookup above, and an
            // atom left over at the end is one that the LAB lost.
            asked.erase(atom);
        }
        ASSERT_TRUE(asked.empty());
        int lut_slot = int(std::find(lab.get_atoms().begin(), lab.get_atoms().end(), luts[20]) -
                           lab.get_atoms().begin());
        ASSERT_EQ(lab.get_atoms()[lut_slot + 1], registers[31]);
    }
    // Both answers must come up often enough; if nearly all questions were accepted or refused,
    // the checks above would prove little.
    EXPECT_GT(accepted, 200);
    EXPECT_LT(accepted, 3800);
}

INSTANTIATE_TEST_SUITE_P(Families, LblkRandom, testing::Values(DEV_FAMILY_KELVO, DEV_FAMILY_ZANDOR));

}  // namespace
