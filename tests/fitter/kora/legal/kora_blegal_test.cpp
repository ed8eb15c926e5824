/*
 * Runs KORA_BLEGAL against small hand-built LABs and, at the end, against a random sample netlist.
 * A scene places cells, begin() opens the session, and legalize() then brings cells into the LAB
 * FULL without slots and asks for a legal arrangement. Success is judged by find_fault(), failure
 * by comparing snapshots, so a refused attempt must restore the state it was given. Captured debug
 * lines show which strategy ran: packing, repacking, bumping an occupant, or moving the newcomers
 * out again. Cells must be placed, locked and confined before begin(), while changes through
 * labs() come after it.
 */
#include "fitter/kora/h/kora_blegal.h"

#include <gmock/gmock.h>

#include <random>

#include "fitter/kora/h/amm_atom_attr.h"
#include "fitter/kora/h/kora_roller.h"
#include "fitter/kora/h/kora_trial.h"
#include "host/samples/atom_sample.h"
#include "tests/fitter/kora/support/debug_lines.h"
#include "tests/fitter/kora/support/kora_lab_scene.h"
#include "tests/fitter/kora/support/kora_snapshot.h"
#include "tests/restart_with_settings.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsSupersetOf;
using testing::Not;

namespace {

using POINT = KORA_GRID_POINT;
// FULL, NEXT and THIRD are neighbours in one row, while HOME lies 15 columns and 15 rows from
// FULL. A cell that goes from HOME to NEXT therefore saves 14 columns and 15 rows of wire, the
// figure behind the timing expectations below.
constexpr POINT FULL{10, 10}, NEXT{11, 10}, THIRD{12, 10}, HOME{25, 25};

// Carries the blacklist and move limit into each legalize() call and keeps the debug lines of the
// latest one. Tests set no_bump and max_moves before calling and read lines afterwards.
struct LEGAL_SCENE : KORA_LAB_SCENE {
    using KORA_LAB_SCENE::KORA_LAB_SCENE;

    // Brings the atoms into the full LAB and legalises it. With `crit`, what they gain there may be spent.
    // Expects all or nothing.
    bool legalize(const std::vector<CDB_ATOM_NODE*>& atoms, CDB_ATOM_ITERM* crit = nullptr, int depth = 1) {
        // The timing baseline has to be read before bring(): afterwards it would already contain
        // what the atoms gain by coming here, and nothing would be left to spend.
        const TDC_WNS_MAP orig = timing()->get_wns_map();
        const int orig_local = crit ? timing()->get_wns_cost(crit) : 0;
        for (CDB_ATOM_NODE* atom : atoms) bring(atom, FULL);
        // Taken after bring(), so a failed call is expected to leave the atoms in FULL without a
        // slot, not back where they came from. Several tests rely on this and legalise the same
        // atoms again with other means.
        const KORA_SNAPSHOT before = take_snapshot();
        DEBUG_LINES debug;
        KORA_BLEGAL legal(no_bump);
        legal.m_verbosity = 2;
        legal.m_max_moves = max_moves;
        const bool ok = legal.legalize(lab_at(FULL), depth, crit, crit ? &orig : nullptr, orig_local);
        lines = debug.take();
        EXPECT_EQ(ok ? find_fault() : compare_snapshots(before, take_snapshot()), "");
        return ok;
    }

    // Keeps the order of the list passed in, so ElementsAre can name the occupants that left by
    // their index.
    std::vector<CDB_ATOM_NODE*> get_absent(const std::vector<CDB_ATOM_NODE*>& atoms, POINT from = FULL) {
        std::vector<CDB_ATOM_NODE*> absent;
        std::ranges::copy_if(atoms, back_inserter(absent),
                             [&](auto* atom) { return point_of(atom) != from; });
        return absent;
    }

    // Null means no blacklist. The map stays owned by the test and has to outlive the legalize()
    // call.
    AMM_ATOM_ATTR_SPARSE<int>* no_bump = nullptr;
    int max_moves = 20;
    std::vector<std::string> lines;
};

// A LUT far from the two registers of its path. Their LAB takes 44 signals from pins, so the LUT's would be
// one too many, and has no ALE for it.
struct CROWDED_SCENE : LEGAL_SCENE {
    CROWDED_SCENE() {
        ATOM_BUS inputs = pins(0, 5);
        // The register in FULL drives the first input, and another register in FULL takes the
        // output, so the path leaves the LAB and returns. Pins 0 to 4 are also those of
        // occupants[0].
        inputs.insert(inputs.begin(), ff(FULL));
        far_lut = lut(HOME, inputs);
        crit = data_input(ff(FULL, far_lut));
        for (int ale = 0; ale < 10; ++ale) {
            // ALEs 0 to 3 take five pins each, 0 to 19, and ALEs 4 to 9 take four each, from 4 + 4
            // * 4 = 20 up to 43. That makes 44 different pins.
            occupants.push_back(lut(FULL, ale < 4 ? pins(5 * ale, 5) : pins(4 + 4 * ale, 4)));
            packed_ff(occupants.back());
        }
        begin();
    }
    CDB_ATOM_NODE* far_lut;
    CDB_ATOM_ITERM* crit;
    std::vector<CDB_ATOM_NODE*> occupants;
};

}  // namespace

TEST(Legaliser, WithoutNewAtomsTheCheckerAnswers) {
    LEGAL_SCENE s;
    // Slots 0 and 3 are the two halves of ALE 0, and the LUTs there need ten different pins
    // between them. No atom waits for a slot, so the answer depends on what is already placed:
    // FULL fails and the empty NEXT passes.
    s.lut(FULL, s.pins(0, 5), 0);
    s.lut(FULL, s.pins(5, 5), 3);
    s.begin();
    EXPECT_FALSE(KORA_BLEGAL(nullptr).legalize(s.lab_at(FULL), 1, nullptr, nullptr, 0));
    EXPECT_TRUE(KORA_BLEGAL(nullptr).legalize(s.lab_at(NEXT), 1, nullptr, nullptr, 0));
}

TEST(Legaliser, PacksIntoFreeSlotsMostCriticalFirstAndRollsNewLuts) {
    LEGAL_SCENE s;
    CDB_ATOM_NODE* idle = s.lut(HOME, s.pins(0, 1));
    CDB_ATOM_NODE* urgent = s.lut(HOME, {s.ff(FULL)});
    s.ff(NEXT, urgent);
    s.begin();
    ASSERT_TRUE(s.legalize({idle, urgent}, nullptr, /*depth=*/0));
    // The urgent LUT sits between two registers, the idle one has no load. Though idle is listed
    // first, urgent gets the first LUT slot and idle the other half of the same ALE.
    EXPECT_EQ(s.slot_of(urgent), 0);
    EXPECT_EQ(s.slot_of(idle), 3);
    EXPECT_GT(data_input(urgent)->get_lut_pin(), DB_DATAB);
    // The unset value would also pass the comparison above, so this makes sure that the input
    // really has a LUT pin.
    EXPECT_NE(data_input(urgent)->get_lut_pin(), DB_MAX_INPUT_PORT_TYPE);
}

TEST(Legaliser, BumpsTheLeastCriticalOccupantToItsBestLab) {
    LEGAL_SCENE s;
    s.ff(HOME, s.ff({1, 1}));  // the worst path
    CDB_ATOM_NODE* source = s.ff(FULL);
    std::vector<CDB_ATOM_NODE*> occupants;
    // Twenty LUTs at slots 0, 3, ... 57 leave no half ALE free. Number 7 has its load two rows
    // away, the others ten rows away, so it has the most slack and is the one to go.
    for (int i = 0; i < 20; ++i) {
        occupants.push_back(s.lut(FULL, {source}, 3 * i));
        s.ff({10, i == 7 ? 12 : 20}, occupants.back());
    }
    CDB_ATOM_NODE* lut = s.lut(HOME, s.pins(0, 1));
    s.begin();
    ASSERT_TRUE(s.legalize({lut}));
    EXPECT_THAT(s.get_absent(occupants), ElementsAre(occupants[7]));
    EXPECT_EQ(s.point_of(occupants[7]), (POINT{10, 12})) << "into the LAB of its load";
    EXPECT_THAT(s.lines, IsSupersetOf({"  Bump succeeded (group 7 with 1 elements)",
                                       "Legalize to preserve timing succeeded"}));
}

TEST(Legaliser, BumpsBothLutsOfAnAleForAWideOne) {
    LEGAL_SCENE s;
    const auto occupants = s.fill_with_luts(FULL);
    // Six inputs need a whole ALE, so bumping one LUT would not be enough: both halves of ALE 0
    // have to leave together.
    CDB_ATOM_NODE* lut = s.lut(HOME, s.pins(0, 6));
    s.begin();
    ASSERT_TRUE(s.legalize({lut}));
    EXPECT_THAT(s.get_absent(occupants), ElementsAre(occupants[0], occupants[1]));
}

TEST(Legaliser, APairBumpsAPairAndBothStayPacked) {
    LEGAL_SCENE s;
    std::vector<CDB_ATOM_NODE*> ffs;
    for (CDB_ATOM_NODE* lut : s.fill_with_luts(FULL)) ffs.push_back(s.packed_ff(lut));
    CDB_ATOM_NODE* alone = s.lut(HOME, s.pins(0, 1));
    CDB_ATOM_NODE* lut = s.lut(HOME, s.pins(0, 1));
    CDB_ATOM_NODE* ff = s.packed_ff(lut);
    s.begin();
    // One pair leaves and one comes, so FULL again holds nothing but LUTs with packed registers
    // when the lone LUT is tried below.
    ASSERT_TRUE(s.legalize({lut, ff}));
    EXPECT_THAT(s.get_absent(ffs), ElementsAre(ffs[0]));
    EXPECT_TRUE(s.timing()->is_atom_regpacked(ffs[0]));
    EXPECT_TRUE(s.timing()->is_atom_regpacked(ff));
    EXPECT_FALSE(s.legalize({alone})) << "a single atom breaks up no pair";
}

// Leaves a wide LUT no direct path to a register in any ALE of that LAB.
static void block_direct_paths(LEGAL_SCENE& s) {
    // Offset 4 is the first register of an ALE's second half, giving slots 4, 10, ... 58. The lock
    // matters as much as the position, since an unlocked register could be bumped to free the
    // path.
    for (int ale = 0; ale < LBLK_ALES_PER_LAB; ++ale) s.d.lock(s.ff(FULL, {}, ale * LBLK_FRAGS_PER_ALE + 4));
}

TEST(Legaliser, RefusesSlotsThatCostAnExtendedLutItsDirectPath) {
    LEGAL_SCENE s;
    ATOM_BUS inputs = s.pins(0, 6);
    inputs.push_back(s.ff(NEXT));
    CDB_ATOM_NODE* lut = s.d.extended_lut("wide", 0x6996966996696996, inputs);
    s.d.put(lut, HOME.x, HOME.y, 0);
    // At HOME the LUT in slot 0 feeds slot 4 directly. In FULL every such slot is held by a locked
    // register, so the pair would have to give up that path and the call must refuse.
    CDB_ATOM_NODE* ff = s.ff(HOME, lut, 4);
    block_direct_paths(s);
    s.begin();
    EXPECT_FALSE(s.legalize({lut, ff}));
}

// The same loss, while only the register's enable gains: the relaxed rule has nothing to spend on the worst path.
TEST(Legaliser, AGainAtTheCriticalInputDoesNotPayForTheWorstPath) {
    LEGAL_SCENE s;
    ATOM_BUS inputs = s.pins(0, 6);
    inputs.push_back(s.ff({18, 17}));
    CDB_ATOM_NODE* lut = s.d.extended_lut("wide", 0x6996966996696996, inputs);
    s.d.put(lut, HOME.x, HOME.y, 0);
    // Moving to FULL brings the enable closer to its source at {17, 17}: from 8 columns and 8 rows
    // to 7 and 7. The wide LUT's register input is about as far away as before, so losing the
    // direct path is not made up for.
    CDB_ATOM_NODE* ff = s.ff(HOME, lut, 4, {.enable = s.ff({17, 17})});
    block_direct_paths(s);
    s.begin(KORA_POST_QUENCH, {FULL, HOME});
    EXPECT_FALSE(s.legalize({lut, ff}, ff->get_input_term_by_type(DB_ENA)));
    EXPECT_THAT(s.lines, Contains(HasSubstr("bump-legalize failed")));
}

TEST(Legaliser, NeverBumpsWhatMustStay) {
    LEGAL_SCENE s;
    CDB_ATOM_NODE* gate = s.lut(FULL, {s.clock}, 0);
    s.ff(HOME, {}, s.ANY_SLOT, {.clock = gate});
    // The gate already holds slot 0, so these LUTs take the remaining places and occupants[0] sits
    // at slot 3.
    std::vector<CDB_ATOM_NODE*> occupants = s.fill_with_luts(FULL);
    s.d.lock(occupants[0]);
    s.d.confine({occupants[1]}, FULL.x, FULL.y, FULL.x, FULL.y);
    CDB_ATOM_NODE* first = s.lut(HOME, s.pins(0, 1));
    CDB_ATOM_NODE* second = s.lut(HOME, s.pins(0, 1));
    s.begin();
    s.labs()->restore_slm_data(occupants[2], {});
    AMM_ATOM_ATTR_SPARSE<int> blacklist("no_bump", s.d.utility());
    // Starts at 3 because the first three are protected by lock, region and shared LUT mask alone.
    // Occupant 11 gets an entry of 0, which must count as permission, just like having no entry.
    for (size_t i = 3; i < occupants.size(); ++i) blacklist.set(occupants[i], i != 11);
    // The blacklist does not stop this LUT from being placed, but once it is in, it cannot be
    // bumped. That leaves the second LUT without any occupant to displace.
    blacklist.set(first, 1);
    s.no_bump = &blacklist;
    occupants.push_back(gate);

    ASSERT_TRUE(s.legalize({first}));
    EXPECT_THAT(s.get_absent(occupants), ElementsAre(occupants[11]));
    EXPECT_FALSE(s.legalize({second}));
}

TEST(Legaliser, DoesNotEvenTryToBumpACellOfACarryChain) {
    LEGAL_SCENE s;
    for (int slot = 0; const ATOM_SIGNAL& bit : s.d.adder("sum", s.pins(0, 2), s.pins(2, 2))) {
        // std::exchange returns the old value and advances by half an ALE, so the chain's cells
        // land at slots 0, 3 and so on.
        s.put(bit.atom(), FULL, std::exchange(slot, slot + 3));
    }
    // With the other occupants locked, the chain's cells are the only candidates left, and the log
    // must show that no attempt was made on them.
    for (CDB_ATOM_NODE* occupant : s.fill_with_luts(FULL)) s.d.lock(occupant);
    CDB_ATOM_NODE* lut = s.lut(HOME, s.pins(0, 1));
    s.begin();
    EXPECT_FALSE(s.legalize({lut}));
    EXPECT_THAT(s.lines, Not(Contains(HasSubstr("Try bump group"))));
}

// No ALE is free and nothing may be bumped, but the last two LUTs share an ALE if they share enough inputs.
TEST(Legaliser, RepacksAFullLabOrLeavesItAsItIs) {
    for (const bool can_share : {true, false}) {
        LEGAL_SCENE s;
        for (int ale = 0; ale < 8; ++ale) s.lut(FULL, s.pins(0, 6));
        s.lut(FULL, s.pins(0, 5));
        // With pins 1 to 5 this LUT shares four inputs with pins 0 to 4 of its partner, six
        // different ones in all. With pins 3 to 7 it shares two, and eight would be needed.
        CDB_ATOM_NODE* ff = s.packed_ff(s.lut(FULL, s.pins(can_share ? 1 : 3, 5)));
        CDB_ATOM_NODE* lut = s.lut(HOME, s.pins(0, 6));
        s.begin();
        EXPECT_EQ(s.legalize({lut}, nullptr, /*depth=*/0), can_share);
        // A packed register sits two slots after its LUT. Slot 53 means the LUT moved from 54 into
        // the second half of ALE 8 and took its register along; 56 is where it began.
        EXPECT_EQ(s.slot_of(ff), can_share ? 53 : 56);
    }
}

TEST(Legaliser, BumpsAsDeepAsAllowedAndAllOfItCanBeUndone) {
    LEGAL_SCENE s;
    const auto first = s.fill_with_luts(FULL);
    const auto second = s.fill_with_luts(NEXT);
    // The LUTs of FULL can go no further than NEXT, which is full as well. Room appears only if an
    // occupant of NEXT first goes on to THIRD, and that takes a second level of bumping.
    s.d.confine(first, FULL.x, FULL.y, NEXT.x, NEXT.y);
    CDB_ATOM_NODE* lut = s.lut(HOME, {s.ff(HOME)});
    s.ff(HOME, lut);
    s.begin(KORA_POST_QUENCH, {FULL, NEXT, THIRD, HOME});
    const KORA_SNAPSHOT before = take_snapshot();
    {
        const KORA_TRIAL undone;
        EXPECT_FALSE(s.legalize({lut}, nullptr, /*depth=*/1));
        // No atoms are passed because the refused call above left the LUT waiting in FULL.
        // Bringing it again would be redundant.
        ASSERT_TRUE(s.legalize({}, nullptr, /*depth=*/2));
        EXPECT_EQ(s.point_of(first[0]), NEXT);
        EXPECT_EQ(s.point_of(second[0]), THIRD);
    }
    // The trial ended with its scope and was not kept, so the LUT is back at HOME and both levels
    // of bumps are reversed.
    EXPECT_EQ(compare_snapshots(before, take_snapshot()), "");
}

TEST(Legaliser, TriesNoMoreTargetsThanItsLimitAndGivesUpOnThoseThatKeepFailing) {
    LEGAL_SCENE s;
    const auto occupants = s.fill_with_luts(FULL);
    s.fill_with_luts(NEXT);
    CDB_ATOM_NODE* lut = s.lut(HOME, s.pins(0, 1));
    s.begin(KORA_POST_QUENCH, {FULL, NEXT, THIRD, HOME});
    // A group may try one target LAB. NEXT keeps being that target although it is full, until it
    // has failed often enough to be ruled out and THIRD gets its turn.
    s.max_moves = 1;
    ASSERT_TRUE(s.legalize({lut}));
    // The full LAB itself and 19 tries at the next one are tolerated; the 20th try rules that out.
    EXPECT_THAT(s.get_absent(occupants), ElementsAre(occupants[0], occupants[1]));
    EXPECT_EQ(s.point_of(occupants[0]), THIRD);
    // One failure in FULL itself plus twenty at NEXT give 21.
    EXPECT_EQ(std::ranges::count(s.lines, "Immediate pack3 fails"), 21);
}

TEST(Legaliser, MovesOutWhatFindsNoRoomWhileItStillGains) {
    for (const bool has_near_lab : {true, false}) {
        LEGAL_SCENE s;
        CDB_ATOM_NODE* lut = s.lut(HOME, {s.ff(FULL)});
        CDB_ATOM_ITERM* crit = data_input(s.ff(FULL, lut));
        for (CDB_ATOM_NODE* occupant : s.fill_with_luts(FULL)) s.d.lock(occupant);
        // Without a near LAB the list repeats HOME, so the only place outside FULL is the one the
        // LUT came from.
        s.begin(KORA_POST_QUENCH, {FULL, HOME, has_near_lab ? NEXT : HOME});
        const int wns = s.wns();
        EXPECT_EQ(s.legalize({lut}, crit), has_near_lab) << "going home is no gain";
        EXPECT_THAT(s.lines, Contains("Skip bump-legalize because no previous timing failure."));
        if (!has_near_lab) continue;
        EXPECT_EQ(s.point_of(lut), NEXT);
        // The path runs from FULL to the LUT and back, so the saving of 14 columns and 15 rows
        // counts twice: 2 * (560 + 750) = 2620 at least.
        EXPECT_GE(s.wns() - wns, 2 * (14 * 40 + 15 * 50));
    }
}

TEST(Legaliser, MovesOutAllThatFindNoRoomOrNone) {
    for (const int free_slots : {2, 1}) {
        LEGAL_SCENE s;
        const std::vector luts = {s.lut(HOME, {s.ff(FULL)}), s.lut(HOME, {s.ff(FULL)})};
        CDB_ATOM_ITERM* crit = data_input(s.ff(FULL, luts[0]));
        s.ff(FULL, luts[1]);
        for (CDB_ATOM_NODE* occupant : s.fill_with_luts(FULL)) s.d.lock(occupant);
        // Half an ALE is 3 slots. Two free places give 60 - 6 = 54, leaving 54 and 57 open; one
        // gives 57. The locked LUTs fill every half below that.
        const int first_free = LBLK_SLOTS_PER_LAB - free_slots * LBLK_FRAGS_PER_ALE / 2;
        for (int slot = 0; slot < first_free; slot += LBLK_FRAGS_PER_ALE / 2)
            s.d.lock(s.lut(NEXT, s.pins(0, 1), slot));
        s.begin(KORA_POST_QUENCH, {FULL, NEXT, HOME});
        s.labs()->set_lab_modifiable(s.lab_at(HOME), false);  // no way back
        ASSERT_EQ(s.legalize(luts, crit), free_slots == 2);
        // A slot of -1 marks an atom still waiting. With a single place the LUT that would fit
        // must not go either.
        for (CDB_ATOM_NODE* lut : luts) EXPECT_EQ(s.slot_of(lut) != -1, free_slots == 2);
    }
}

TEST(Legaliser, NeverMovesOutACellOfACarryChain) {
    LEGAL_SCENE s;
    CDB_ATOM_NODE* sum = s.d.adder("sum", {s.ff(FULL)}, s.pins(1, 1))[0].atom();
    s.d.put(sum, HOME.x, HOME.y, 0);
    // Source and load are both in FULL, so moving the adder cell to a nearby LAB would gain
    // timing. It is refused for being part of a chain, not for lack of gain.
    CDB_ATOM_ITERM* crit = data_input(s.ff(FULL, sum));
    for (CDB_ATOM_NODE* occupant : s.fill_with_luts(FULL)) s.d.lock(occupant);
    s.begin();
    EXPECT_FALSE(s.legalize({sum}, crit));
    EXPECT_THAT(s.lines, Contains(HasSubstr("move-out failed")));
}

// The only occupant that may go lies on the critical path too, so either way some of the gain is spent: 120 ps
// for the LUT that is nearer to the end outside the LAB, 320 ps for the other.
TEST(Legaliser, KeepsTheBetterOfBumpAndMoveOut) {
    for (const bool bump_is_better : {true, false}) {
        constexpr POINT OUTSIDE{16, 10};
        LEGAL_SCENE s;
        s.ff({28, 28}, s.ff({1, 1}));  // the worst path once the LUT has come
        CDB_ATOM_NODE* lut = s.lut(HOME, {s.ff(bump_is_better ? FULL : OUTSIDE)});
        // Slot 57 is the last half ALE. The LUTs added below fill the other 19 and are locked,
        // which leaves this occupant as the sole candidate for a bump.
        CDB_ATOM_NODE* occupant = s.lut(FULL, {lut}, 57);
        CDB_ATOM_ITERM* crit = data_input(s.ff(bump_is_better ? OUTSIDE : FULL, occupant));
        for (CDB_ATOM_NODE* other : s.fill_with_luts(FULL)) s.d.lock(other);
        s.begin(KORA_POST_QUENCH, {FULL, HOME, NEXT});
        for (CDB_ATOM_NODE* cell : {lut, occupant})
            KORA_ROLLER::do_roll(cell);  // nothing to gain by that later
        const KORA_SNAPSHOT before = take_snapshot();

        KORA_TRIAL trial;
        ASSERT_TRUE(s.legalize({lut}, crit));
        EXPECT_THAT(s.lines, Contains(HasSubstr("bump-legalize succeeded")));
        EXPECT_THAT(s.lines, Contains(HasSubstr("move-out succeeded")));
        // Take the first variant, whose path runs from FULL over both LUTs to column 16. Bumping
        // the occupant to column 11 keeps it at 1 + 5 = 6 columns, while moving the new LUT out
        // makes it 1 + 1 + 6 = 8. The second variant is the mirror image.
        EXPECT_EQ(s.point_of(lut), bump_is_better ? FULL : NEXT);
        EXPECT_EQ(s.point_of(occupant), bump_is_better ? NEXT : FULL);
        // Both variants end at 500 - 1286 = -786, since the better choice costs the same in either
        // direction.
        EXPECT_EQ(s.timing()->get_wns_cost(crit), 500 - (170 + 2 * 48 + 180 + 340 + 500));
        trial.drop();
        EXPECT_EQ(compare_snapshots(before, take_snapshot()), "");
    }
}

TEST(Legaliser, AMoveOutMustLeaveItsLabLegal) {
    CROWDED_SCENE s;
    // Moving the LUT out does not relieve FULL: pins 0 to 4 still enter for occupants[0], and the
    // LUT's output comes in as the 45th signal.
    EXPECT_FALSE(s.legalize({s.far_lut}, s.crit));
    EXPECT_THAT(s.lines, Contains("Orig lab became illegal after move-out"));
}

TEST(Legaliser, BySettingHalfAlesLeaveUntilItIs) {
    if (!restart_with_settings("kora_legal_recover_orig = on")) return;
    CROWDED_SCENE s;
    EXPECT_TRUE(s.legalize({s.far_lut}, s.crit));
    // Once occupants[0] leaves, pins 0 to 4 are no longer needed by the remaining occupants, which
    // brings their demand down from 44 pins to 39.
    EXPECT_THAT(s.get_absent(s.occupants), ElementsAre(s.occupants[0]));
}

TEST(Legaliser, RefusesAtOnceARegisterWhoseControlsNoBumpCanFree) {
    // Each inner list holds the slots of registers sharing one control signal. A signal can be
    // freed by a bump if its registers lie in one ALE: slots 1 and 4 do, 1 and 7 do not. In the
    // last case all three enables span two ALEs, so none can be freed.
    const struct {
        DB_INPUT_PORT_TYPE port;
        std::vector<std::vector<int>> slots_by_signal;
        const char* refusal;
    } cases[] = {
        {DB_SCLR, {{1, 4}}, nullptr},
        {DB_SCLR, {{1, 7}}, "infeasible SCLR"},
        {DB_ENA, {{1, 7}, {13, 16}, {19, 25}}, nullptr},
        {DB_ENA, {{1, 7}, {13, 22}, {19, 25}}, "infeasible CLK/CLK-EN"},
    };
    for (const auto& [port, slots_by_signal, refusal] : cases) {
        LEGAL_SCENE s(500, DEV_FAMILY_MORPA);
        int pin = 0;
        for (const std::vector<int>& slots : slots_by_signal) {
            ++pin;
            for (const int slot : slots) s.d.connect(s.ff(FULL, {}, slot), port, s.pins(pin, 1)[0]);
        }
        CDB_ATOM_NODE* ff = s.ff(HOME);
        // Pin 9 differs from pins 1 to 3 used above, so the newcomer always adds a control signal
        // of its own.
        s.d.connect(ff, port, s.pins(9, 1)[0]);
        s.begin();
        EXPECT_EQ(s.legalize({ff}), !refusal);
        if (!refusal) continue;
        EXPECT_THAT(s.lines, Contains(HasSubstr(refusal)));
        EXPECT_THAT(s.lines, Not(Contains(HasSubstr("Try bump group"))));
    }
}

TEST(Legaliser, OnlyInMultiModeMayATargetHaveNewAtoms) {
    LEGAL_SCENE s;
    s.fill_with_luts(FULL);
    CDB_ATOM_NODE* lut = s.lut(HOME, s.pins(0, 1));
    CDB_ATOM_NODE* waiting = s.ff(HOME);
    s.begin(KORA_POST_QUENCH, {FULL, NEXT});
    s.labs()->set_lab_modifiable(s.lab_at(HOME), false);
    // This register now waits in NEXT without a slot, which makes NEXT a LAB with new atoms, the
    // only one a bump from FULL could go to.
    s.bring(waiting, NEXT);
    EXPECT_FALSE(s.legalize({lut}));
    EXPECT_THAT(s.lines, Contains(HasSubstr("has new_atoms, bailout")));
    // Both LABs are listed, so NEXT may receive a bumped LUT although its own register is still
    // waiting. The LUT is still in FULL from the refused call.
    EXPECT_TRUE(KORA_BLEGAL(nullptr).legalize_multi({{s.lab_at(FULL), 1}, {s.lab_at(NEXT), 1}}, 1, nullptr));
    EXPECT_NE(s.slot_of(lut), -1);
    EXPECT_NE(s.slot_of(waiting), -1);
}

TEST(Legaliser, SeveralLabsGoMostCriticalFirstAndThoseBeforeAFailureStay) {
    LEGAL_SCENE s;
    for (CDB_ATOM_NODE* occupant : s.fill_with_luts(FULL)) s.d.lock(occupant);
    CDB_ATOM_NODE* hopeless = s.lut(HOME, s.pins(0, 1));
    s.d.confine({hopeless}, FULL.x, FULL.y, FULL.x, FULL.y);
    CDB_ATOM_NODE* urgent = s.ff(HOME, s.ff(HOME));
    s.begin();
    s.bring(hopeless, FULL);
    s.bring(urgent, NEXT);
    const TDC_WNS_MAP wns = s.timing()->get_wns_map();
    DEBUG_LINES lines;
    EXPECT_FALSE(KORA_BLEGAL(nullptr).legalize_multi({{s.lab_at(FULL), 1}, {s.lab_at(NEXT), 1}}, 1, &wns));
    // FULL comes first in the argument, yet NEXT must be logged first, because bringing the
    // register there stretched its path from HOME.
    EXPECT_EQ(lines.take()[1], stl_sprintf("Lab: %d  Margin: 0", s.lab_at(NEXT)));
    EXPECT_NE(s.slot_of(urgent), -1);
    // The failure at FULL does not undo NEXT, which was finished before it: all or nothing holds
    // for one LAB, not for the list.
    EXPECT_EQ(s.slot_of(hopeless), -1);
}

TEST(ImproveLoc, TakesTheBestLabWithRoomOrChangesNothing) {
    for (const int demand : {0, 900}) {
        KORA_LAB_SCENE s;
        CDB_ATOM_NODE* ff = s.ff(HOME, s.ff({4, 10}));
        s.ff({16, 10}, ff);
        // The LAB has plenty of free slots. What fills it is three different enable signals.
        for (int i = 0; i < 3; ++i) s.ff(FULL, {}, s.ANY_SLOT, {.enable = s.pins(i, 1)[0]});
        s.begin();
        const KORA_SNAPSHOT before = take_snapshot();
        const TDC_WNS_MAP wns = s.timing()->get_wns_map();
        const int old_wns = s.wns();
        // The middle is full, the next column is the caller's own, and 21 columns and 15 rows become 7 columns.
        const bool ok = KORA_BLEGAL(nullptr).improve_loc(ff, s.lab_at({9, 10}), wns, demand + 410);
        EXPECT_EQ(ok, demand == 0);
        EXPECT_EQ(ok ? s.find_fault() : compare_snapshots(before, take_snapshot()), "");
        EXPECT_EQ(s.point_of(ff), ok ? NEXT : HOME);
        // The move yields 560 + 750 = 1310. The last argument is 410 in the first round and 1310
        // in the second, so a demand equal to the gain is already refused.
        EXPECT_EQ(s.wns() - old_wns, ok ? 14 * 40 + 15 * 50 : 0);
    }
}

TEST(ImproveLoc, LeavesNoLabWithTooManySignalsBehind) {
    KORA_LAB_SCENE s;
    CDB_ATOM_NODE* source = s.ff(FULL);
    CDB_ATOM_NODE* ff = s.ff(HOME, source);
    s.ff(FULL, ff);
    s.lut(HOME, {ff, source});
    for (int ale = 1; ale < 9; ++ale) s.lut(HOME, s.pins(5 * ale, 5));
    // HOME takes pins 5 to 44 and 0 to 2, 43 in all, and the source makes 44. If the register
    // left, its output would have to come in from outside as the 45th, while the source is still
    // needed by the LUT.
    s.lut(HOME, s.pins(0, 3));
    s.begin();
    const TDC_WNS_MAP wns = s.timing()->get_wns_map();
    EXPECT_FALSE(KORA_BLEGAL(nullptr).improve_loc(ff, -1, wns, 0));
    EXPECT_EQ(s.find_fault(), "");
}

class LegaliserOnASample : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(Taint, LegaliserOnASample, testing::Bool());

// Random cells are thrown into the LABs of a few others, until these and their neighbours are full.
TEST_P(LegaliserOnASample, IsAllOrNothingAndNeverCostsTiming) {
    cfg_set_value("kora_use_tdc_taint", GetParam() ? "on" : "off");
    ATOM_DESIGN d;
    make_atom_sample(d, 600, 3);
    d.begin_stage(KORA_POST_QUENCH);
    ATOM_SIMULATOR circuit(d.netlist());
    const FITTER_PLACEMENT_CHECK placement;
    const KORA_SESSION session(KORA_POST_QUENCH);
    KORA_DESIGN* view = session.design();
    std::vector<CDB_ATOM_NODE*> cells;
    for (CDB_ATOM_NODE* atom : d.netlist()->nodes(CDB_TRAVERSE::FLAT)) {
        const bool is_cell = atom->is_ble();
        const bool is_free =
            view->ok_move(atom) && view->lab_is_modifiable(atom) && view->get_pavrel_id(atom) == -1;
        if (is_cell && is_free && !view->is_lcell_part_of_a_chain(atom)) cells.push_back(atom);
    }

    // The seed is fixed and the generator's sequence is set by the C++ standard, so using it with
    // a plain modulo repeats the same choices on every run.
    std::mt19937 random(1);
    int bumps = 0, failures = 0;
    DEBUG_LINES lines;
    for (int round = 0; round < 250; ++round) {
        CDB_ATOM_NODE* cell = cells[random() % cells.size()];
        const int from = view->GetAtomClusterID(cell, nullptr, nullptr);
        // Targets come from the first four cells only, so the same few LABs fill up over the
        // rounds and force bumps.
        const int to = view->GetAtomClusterID(cells[random() % 4], nullptr, nullptr);
        KORA_TRIAL trial;
        session.amu()->move_to_lab(cell, to, -1, -1);
        const int wns = session.timing()->get_wns_cost(session.timing()->get_wns_map());
        // Rounds 0, 5, 10 and so on take a snapshot. In the others it stays empty, and a failure
        // is then not compared.
        const KORA_SNAPSHOT before = round % 5 ? KORA_SNAPSHOT() : take_snapshot();
        if (!KORA_BLEGAL(nullptr).legalize(to, 1 + round % 2, nullptr, nullptr, 0)) {
            ++failures;
            ASSERT_EQ(before.empty() ? "" : compare_snapshots(before, take_snapshot()), "");
            continue;
        }
        ASSERT_GE(session.timing()->get_wns_cost(session.timing()->get_wns_map()), wns);
        // The target is legal, but the LAB that lost the cell may not be. Leaving here without
        // keep() undoes the whole round, including the move.
        if (!view->check_legal(from, 0)) continue;
        trial.keep();
        ASSERT_EQ(placement.find_fault(), "") << "round " << round;
    }
    for (const std::string& line : lines.take()) bumps += line.starts_with("  Bump succeeded");
    EXPECT_GT(bumps, 3);
    EXPECT_GT(failures, 3);
    // The simulator was built before the first move, so this compares the circuit's behaviour
    // before and after all kept rounds.
    EXPECT_EQ(find_difference(circuit, d.netlist(), 50), "");
}
