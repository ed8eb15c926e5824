/*
 * Exercises KORA_PACKER, which finds slots for one or two new atoms in a LAB and, where no place
 * is free, rearranges the LUTs already there. A scene fills the LAB HERE, pack() calls pack3(),
 * and the proposed arrangement arrives in a separate list while the LAB itself stays unchanged.
 * pack_one_atom() is called directly where the repacking step alone is wanted. The last tests
 * cover pack_ff_with_driver(), which does move the register, into the LAB of the LUT that drives
 * it. Expected slot numbers follow from 60 slots per LAB, six to an ALE, with LUTs at multiples of
 * three.
 */
#include "fitter/kora/h/kora_packer.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "host/fitter/a2c.h"
#include "host/fitter/snapbuild_op.h"
#include "tests/fitter/kora/support/debug_lines.h"
#include "tests/fitter/kora/support/kora_lab_scene.h"
#include "tests/fitter/kora/support/kora_snapshot.h"
#include "tests/restart_with_settings.h"
#include "tests/scratch_folder.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr KORA_GRID_POINT HERE{10, 10}, ELSEWHERE{20, 20};

// Returns -1 when the atom has no slot, which is also the answer for the empty list left by a
// failed pack.
int index_of(const KORA_SLOTS& slots, const CDB_ATOM_NODE* atom) {
    const auto found = std::ranges::find(slots, atom);
    return found == slots.end() ? -1 : int(found - slots.begin());
}

void give_port_map(CDB_ATOM_NODE* cell) {
    A2C_INTERFACE::get_or_create_instance()->set_atom_mapping(data_input(cell), A2C_MAPPING{{0}});
}

struct PACKER_SCENE : KORA_LAB_SCENE {
    using KORA_LAB_SCENE::KORA_LAB_SCENE;

    // Refers to the LAB manager's own list, not to the packer's result.
    const KORA_SLOTS& slots() { return labs()->get_lab_slots(lab_at(HERE)); }
    bool pack(CDB_ATOM_NODE* a1, CDB_ATOM_NODE* a2 = nullptr, int debug = 0) {
        KORA_PACKER packer;
        packer.m_debug = debug;
        return packer.pack3(lab_at(HERE), slots(), a1, a2, &packed, &too_many_lines);
    }

    KORA_SLOTS packed;
    bool too_many_lines = false;
};

// No ALE is free, but the LUTs of the last two could share one.
struct REPACK_SCENE : PACKER_SCENE {
    // Six-input LUTs fill ALEs 0 to 7, and the two five-input LUTs land at slots 48 and 54. By
    // default they use pins 0 to 4 and 1 to 5, four in common, so they fit in one ALE and free the
    // other for new_lut. A higher first pin reduces the overlap.
    explicit REPACK_SCENE(int first_pin_of_last = 1) {
        for (int ale = 0; ale < 8; ++ale) lut(HERE, pins(0, 6));
        stays = lut(HERE, pins(0, 5));
        moves = lut(HERE, pins(first_pin_of_last, 5));
        stays_ff = packed_ff(stays);
        moves_ff = packed_ff(moves);
        // Slot 17 is away from the ALEs being rearranged, so this register shows whether
        // uninvolved atoms stay put.
        lone_ff = ff(HERE, {}, 17);
        new_lut = lut(ELSEWHERE, pins(0, 6));
    }
    CDB_ATOM_NODE *stays, *moves, *stays_ff, *moves_ff, *lone_ff, *new_lut;
};

}  // namespace

TEST(Packer, KeepsAPairOnItsDedicatedPath) {
    for (const int inputs : {2, 6}) {
        PACKER_SCENE s;
        s.lut(HERE, s.pins(0, 6));
        CDB_ATOM_NODE* lut = s.lut(ELSEWHERE, s.pins(0, inputs));
        CDB_ATOM_NODE* ff = s.ff(ELSEWHERE, lut);
        s.begin();
        ASSERT_TRUE(s.pack(ff, lut));
        // A LUT of six inputs reaches only the first register of the second half.
        EXPECT_EQ(index_of(s.packed, lut), inputs == 2 ? 6 : 9);
        EXPECT_EQ(index_of(s.packed, ff), inputs == 2 ? 8 : 10);
        // The result lists the whole LAB, with old occupants as well as the new pair.
        EXPECT_EQ(s.packed[0], s.slots()[0]);
        EXPECT_EQ(s.slots()[6], nullptr) << "the LAB itself is the caller's to change";
    }
}

TEST(Packer, SplitsOnlyAPairWhoseLutHasOtherLoads) {
    for (const bool has_other_load : {false, true}) {
        PACKER_SCENE s;
        // Slots 0 to 54 are taken, so the only LUT place is 57, and its neighbours 58 and 59 hold
        // registers. The pair fits only if the register goes to another ALE.
        for (int slot = 0; slot < 57; slot += 3) s.lut(HERE, s.pins(0, 1), slot);
        s.d.lock(s.ff(HERE, {}, 58));  // no repack either
        s.ff(HERE, {}, 59);
        CDB_ATOM_NODE* lut = s.lut(ELSEWHERE, s.pins(0, 1));
        CDB_ATOM_NODE* ff = s.packed_ff(lut);
        if (has_other_load) s.ff(ELSEWHERE, lut);
        s.begin();
        EXPECT_EQ(s.pack(ff, lut), has_other_load);
        EXPECT_EQ(s.packed.empty(), !has_other_load);
    }
}

TEST(Packer, RepackJoinsLutsThatShareInputsAndTakesTheirRegistersAlong) {
    REPACK_SCENE s;
    s.begin();
    ASSERT_TRUE(s.pack(s.new_lut));
    EXPECT_EQ(index_of(s.packed, s.new_lut), 54);
    EXPECT_EQ(index_of(s.packed, s.stays), 48);
    EXPECT_EQ(index_of(s.packed, s.stays_ff), 50);
    EXPECT_EQ(index_of(s.packed, s.moves), 51);
    EXPECT_EQ(index_of(s.packed, s.moves_ff), 53);
    EXPECT_EQ(index_of(s.packed, s.lone_ff), 17);
    // Exactly one slot more is filled than before, so the rearrangement neither dropped nor
    // doubled an atom.
    EXPECT_EQ(std::ranges::count(s.packed, nullptr), std::ranges::count(s.slots(), nullptr) - 1);
}

TEST(Packer, RepackFailsWhereLutsShareTooLittle) {
    // One input in common is not worth a question; two are, but an ALE has not the pins for the rest.
    for (const int first_pin : {4, 3}) {
        // Starting at pin 4 leaves pin 4 as the only common input; starting at pin 3 leaves pins 3
        // and 4, for eight different ones.
        REPACK_SCENE s(first_pin);
        s.begin();
        EXPECT_FALSE(s.pack(s.new_lut));
        EXPECT_TRUE(s.packed.empty());
    }
}

TEST(Packer, RepackLosesNoLutInAnAttemptThatFails) {
    PACKER_SCENE s;
    for (int ale = 0; ale < 7; ++ale) s.lut(HERE, s.pins(0, 6));
    CDB_ATOM_NODE* moves = s.lut(HERE, s.pins(1, 5));
    // Pins 4 to 8 share two with the LUT at slot 42, enough for a try that then fails. That LUT
    // must survive the attempt and go on to slot 57, beside pins 0 to 4, with which it shares
    // four.
    CDB_ATOM_NODE* tried_first = s.lut(HERE, s.pins(4, 5));
    CDB_ATOM_NODE* stays = s.lut(HERE, s.pins(0, 5));
    CDB_ATOM_NODE* lut = s.lut(ELSEWHERE, s.pins(0, 6));
    s.begin();
    ASSERT_TRUE(s.pack(lut));
    EXPECT_THAT(KORA_SLOTS({s.packed[42], s.packed[48], s.packed[54], s.packed[57]}),
                ElementsAre(lut, tried_first, stays, moves));
}

// The register's own signals are too many for the ALE of its LUT, and the LUT finds no other.
TEST(Packer, RepackLosesNoLutThatItCannotPair) {
    PACKER_SCENE s(500, DEV_FAMILY_MORPA);
    for (int ale = 0; ale < 8; ++ale) s.lut(HERE, s.pins(0, 6));
    CDB_ATOM_NODE* driver = s.lut(HERE, s.pins(0, 4), 48);
    // The two LUTs of ALE 8 already use eight different pins, 0 to 7. The register would add pins
    // 8 and 9, so it cannot join its driver there.
    s.lut(HERE, s.pins(4, 4), 51);
    CDB_ATOM_NODE* ff =
        s.ff(ELSEWHERE, driver, s.ANY_SLOT, {.sync_load = s.pins(8, 1)[0], .sync_data = s.pins(9, 1)[0]});
    CDB_ATOM_NODE* lut = s.lut(ELSEWHERE, s.pins(0, 6));
    s.begin();
    ASSERT_TRUE(KORA_PACKER().pack_one_atom(s.lab_at(HERE), s.slots(), lut, ff, &s.packed));
    EXPECT_EQ(index_of(s.packed, driver), 48);
    // Slot 1 belongs to ALE 0: the register goes in apart from its driver, which keeps its slot.
    EXPECT_EQ(index_of(s.packed, ff), 1);
}

TEST(Packer, RepackClearsAWholeAleForAWideLut) {
    PACKER_SCENE s;
    for (int ale = 0; ale < 7; ++ale) s.lut(HERE, s.pins(0, 6));
    s.lut(HERE, s.pins(0, 5), 42);
    // To empty ALE 8 both LUTs have to find other halves. This one fits at 45, sharing pins 1 to 4
    // with the LUT at 42, and its sibling goes to 57.
    CDB_ATOM_NODE* moves = s.lut(HERE, s.pins(1, 5), 48);
    CDB_ATOM_NODE* sibling = s.lut(HERE, s.pins(1, 1), 51);
    s.lut(HERE, s.pins(0, 2), 54);
    CDB_ATOM_NODE* lut = s.lut(ELSEWHERE, s.pins(0, 6));
    s.begin();
    ASSERT_TRUE(s.pack(lut));
    // Slot 51 must be empty because the six-input LUT at 48 takes up the whole ALE.
    EXPECT_THAT(KORA_SLOTS({s.packed[45], s.packed[48], s.packed[51], s.packed[57]}),
                ElementsAre(moves, lut, nullptr, sibling));
}

TEST(Packer, NoRepackOfACarryChain) {
    PACKER_SCENE s;
    s.d.put(s.d.adder("sum", s.pins(0, 1), s.pins(1, 1))[0].atom(), HERE.x, HERE.y, 0);
    CDB_ATOM_NODE* lut = s.lut(ELSEWHERE, s.pins(0, 1));
    s.begin();
    // Nearly every slot is free, so the refusal comes from the chain alone. pack_one_atom() does
    // not fall back to plain filling.
    EXPECT_FALSE(KORA_PACKER().pack_one_atom(s.lab_at(HERE), s.slots(), lut, nullptr, nullptr));
}

TEST(Packer, BySettingRepacksAroundChainsAndSharedMasks) {
    if (!restart_with_settings("kora_packer_allow_carry_repack = 1\nkora_packer_allow_slm_repack = 1"))
        return;
    for (const bool is_chain : {false, true}) {
        PACKER_SCENE s;
        CDB_ATOM_NODE* cell =
            is_chain ? s.d.adder("sum", s.pins(0, 1), s.pins(1, 1))[0].atom() : s.lut(HERE, s.pins(0, 1), 57);
        if (is_chain) s.d.put(cell, HERE.x, HERE.y, 57);
        CDB_ATOM_NODE* ff = s.ff(ELSEWHERE, cell);
        CDB_ATOM_NODE* lut = s.lut(ELSEWHERE, s.pins(0, 1));
        s.begin();
        if (!is_chain) s.labs()->restore_slm_data(cell, {});
        ASSERT_TRUE(KORA_PACKER().pack_one_atom(s.lab_at(HERE), s.slots(), lut, ff, &s.packed));
        // The chain cell and the LUT with a shared mask must both keep slot 57, while the new
        // atoms are arranged around them.
        EXPECT_EQ(index_of(s.packed, cell), 57) << is_chain;
    }
    REPACK_SCENE s;
    s.begin();
    // The shared mask pins this LUT to slot 54, which reverses the usual roles: the other LUT now
    // comes over from 48 to 57 and ALE 8 becomes free.
    s.labs()->restore_slm_data(s.moves, {});
    ASSERT_TRUE(s.pack(s.new_lut));
    EXPECT_EQ(index_of(s.packed, s.moves), 54);
    EXPECT_EQ(index_of(s.packed, s.stays), 57);
}

TEST(Packer, TheLabManagerHasTheLastWord) {
    struct REFUSING_LABMGR : FITTER_LABMGR {
        using FITTER_LABMGR::FITTER_LABMGR;
        bool check_lab_lchip(int, LBLK_LAB&) override { return false; }
    };
    PACKER_SCENE s;
    CDB_ATOM_NODE* ff = s.ff(ELSEWHERE);
    s.begin();
    REFUSING_LABMGR manager(s.d.utility());
    // The manager is a local object, so the previous pointer has to go back before the test ends.
    // Otherwise the design would refer to a destroyed manager while the scene is torn down.
    KORA_LABMGR_INTERFACE* host_manager = std::exchange(KORA_DESIGN::Get()->m_lab_mgr, &manager);
    EXPECT_FALSE(s.pack(ff));
    KORA_DESIGN::Get()->m_lab_mgr = host_manager;
}

TEST(Packer, RepackLeavesProtectedLabsAlone) {
    // Each entry protects one atom in a scene that would otherwise repack, and names the log line
    // expected as the reason. The functions run after begin(), when the LAB manager is available.
    const std::pair<const char*, void (*)(REPACK_SCENE&)> cases[] = {
        {"Has unmoveable atom, skip", [](REPACK_SCENE& s) { s.labs()->set_locked_atom(s.lone_ff, true); }},
        {"Has slm, skip", [](REPACK_SCENE& s) { s.labs()->restore_slm_data(s.stays, {}); }},
    };
    for (const auto& [reason, protect] : cases) {
        REPACK_SCENE s;
        s.begin();
        protect(s);
        DEBUG_LINES lines;
        EXPECT_FALSE(s.pack(s.new_lut, nullptr, 1)) << reason;
        EXPECT_THAT(lines.take(), Contains(reason));
    }
}

TEST(Packer, NoRepackOfAClockPathOrAfterRouting) {
    {
        REPACK_SCENE s;
        // The LUT at slot 51 drives a register's clock and sits in the half that the rearrangement
        // would need.
        s.ff(ELSEWHERE, {}, KORA_LAB_SCENE::ANY_SLOT, {.clock = s.lut(HERE, {s.clock}, 51)});
        s.begin();
        DEBUG_LINES lines;
        KORA_PACKER packer;
        packer.m_debug = 1;
        EXPECT_FALSE(packer.pack_one_atom(s.lab_at(HERE), s.slots(), s.new_lut, nullptr, nullptr));
        EXPECT_THAT(lines.take(), ElementsAre("Has clock path, skip"));
    }
    // The same scene repacks successfully in an earlier test, so this flag is the only cause of
    // the refusal.
    SNAPBUILD_OP::set_place_fixup(true);
    REPACK_SCENE s;
    s.begin();
    EXPECT_FALSE(s.pack(s.new_lut));
}

TEST(Packer, APortMapClosesItsLab) {
    PACKER_SCENE s;
    CDB_ATOM_NODE* mapped = s.ff(HERE);
    CDB_ATOM_NODE* ff = s.ff(ELSEWHERE);
    s.begin();
    EXPECT_TRUE(s.pack(ff));
    // The first pack() wrote only to the result list, so the LAB is unchanged here and the port
    // map alone turns success into failure.
    give_port_map(mapped);
    EXPECT_FALSE(s.pack(ff));
}

TEST(Packer, BySettingAPortMapClosesItsAleAndPartialReconfigurationItsLab) {
    if (!restart_with_settings("kora_packer_a2c_lab_check = 0\nkora_packer_pr_lab_check = 1")) return;
    PACKER_SCENE s;
    CDB_ATOM_NODE* lut = s.lut(HERE, s.pins(0, 1), 3);
    CDB_ATOM_NODE* ff = s.ff(ELSEWHERE, lut);
    s.begin();
    lut->set_bit(CDB_ATOM_BITS_MADE_BY_PR, true);
    EXPECT_FALSE(s.pack(ff));
    give_port_map(lut);
    ASSERT_TRUE(KORA_PACKER().pack_ff_with_driver(lut->get_own_oterm(), ff, lut));
    // The port map closes ALE 0, where the driver sits, so slots 1 to 5 are skipped and the
    // register takes the first register slot of ALE 1.
    EXPECT_EQ(s.slot_of(ff), 7);
}

TEST(Packer, TellsOfTooManyLabLines) {
    if (!restart_with_settings("kora_packer_check_feasible = 0")) return;
    PACKER_SCENE s;
    // Seven LUTs with six pins each bring 42 signals. Two more make 44, which is still accepted;
    // three make 45.
    for (int ale = 0; ale < 7; ++ale) s.lut(HERE, s.pins(6 * ale, 6));
    CDB_ATOM_NODE* two_more = s.lut(ELSEWHERE, s.pins(42, 2));
    CDB_ATOM_NODE* three_more = s.lut(ELSEWHERE, s.pins(42, 3));
    s.begin();
    EXPECT_FALSE(s.pack(three_more));
    EXPECT_TRUE(s.too_many_lines);
    EXPECT_TRUE(s.pack(two_more));
    // The flag was set by the failed call before, so a successful call must also clear it.
    EXPECT_FALSE(s.too_many_lines);
}

TEST(Packer, FillsALabSlotBySlot) {
    const SCRATCH_FOLDER folder;
    // The packer writes lab.json to the current folder, so the test moves into a scratch folder
    // before reading it.
    std::filesystem::current_path(folder.path());
    PACKER_SCENE s;
    CDB_ATOM_NODE* lut = s.lut(HERE, s.pins(0, 1), 9);
    CDB_ATOM_NODE* ff = s.ff(HERE);
    s.begin();
    DEBUG_LINES lines;
    KORA_PACKER packer;
    packer.m_debug = 1;
    packer.init(&s.slots(), s.lab_at(HERE));
    EXPECT_THAT(packer.get_remaining(), ElementsAre(ff, lut));
    // init() may not run again before cleanup(). The death test runs in a child process, so the
    // packer here keeps its state for the steps below.
    EXPECT_DEATH(packer.init(nullptr, 0), "m_lab_id == -1");

    // Slot 1 is a register position. The last argument is the atom's index in the remaining list,
    // where the LUT is number 1.
    EXPECT_FALSE(packer.try_slot(lut, 1, 1));
    EXPECT_THAT(folder.read("lab.json"), HasSubstr("wrong position"));
    EXPECT_TRUE(packer.try_slot(lut, 0, 1));
    EXPECT_FALSE(packer.try_slot(ff, 0, 0));
    // A placed atom leaves a null in the remaining list, so the indices of the others stay valid.
    EXPECT_THAT(packer.get_remaining(), ElementsAre(ff, nullptr));
    EXPECT_TRUE(packer.check_legal(1));
    lines.take();
    EXPECT_FALSE(packer.check_legal(2));
    // Slots run from 0 to 59, so 60 lies one past the end. The next check_legal() has to report it
    // as overcapacity.
    packer.assign_slot(ff, 60, 0);
    EXPECT_FALSE(packer.check_legal(0));
    EXPECT_THAT(lines.take(), ElementsAre("Legal Group: 0 : COUNT MISMATCH", HasSubstr("<- OVERCAPACITY"),
                                          "Legal Group: 0 : Overcapacity"));
    packer.cleanup();
    EXPECT_TRUE(packer.pack3(s.lab_at(ELSEWHERE), KORA_SLOTS(60), ff, nullptr, nullptr, &s.too_many_lines));
}

TEST(Packer, BySettingKeepsTheAlesOfChainsTogether) {
    if (!restart_with_settings("kora_packer_allow_carry_repack = 1")) return;
    PACKER_SCENE s;
    CDB_ATOM_NODE* sum = s.d.adder("sum", s.pins(0, 1), s.pins(1, 1))[0].atom();
    s.d.put(sum, HERE.x, HERE.y, 45);
    CDB_ATOM_NODE* beside = s.ff(HERE, {}, 43);
    CDB_ATOM_NODE* apart = s.ff(HERE, {}, 1);
    s.begin();
    KORA_PACKER packer;
    packer.init(&s.slots(), s.lab_at(HERE));
    // The chain cell was at 45 in ALE 7, which starts at 42. init() moves that ALE to the front as
    // a unit, so 43 becomes 1 and 45 becomes 3, while the register outside it is left to be
    // placed.
    EXPECT_EQ(packer.get_slots()[1], beside);
    EXPECT_EQ(packer.get_slots()[3], sum);
    EXPECT_THAT(packer.get_remaining(), ElementsAre(apart));
}

TEST(PackWithDriver, PrefersTheSlotsThatPairWithTheLut) {
    const struct {
        DEV_FAMILY_ENUM family;
        std::vector<int> taken;
        int slot;
    } cases[] = {
        {DEV_FAMILY_ZANDOR, {}, 8},
        {DEV_FAMILY_ZANDOR, {8, 1}, 2},
        {DEV_FAMILY_MORPA, {}, 7},
        {DEV_FAMILY_MORPA, {7}, 8},
    };
    for (const auto& [family, taken, slot] : cases) {
        KORA_LAB_SCENE s(500, family);
        CDB_ATOM_NODE* lut = s.lut(HERE, s.pins(0, 2), 6);
        for (const int other : taken) s.ff(HERE, {}, other);
        CDB_ATOM_NODE* ff = s.ff(ELSEWHERE, lut);
        CDB_ATOM_NODE* ref = s.lut(ELSEWHERE, {ff});
        s.begin();
        ASSERT_TRUE(KORA_PACKER().pack_ff_with_driver(lut->get_own_oterm(), ff, ref));
        EXPECT_EQ(s.slot_of(ff), slot);
        EXPECT_EQ(s.point_of(ff), HERE);
        EXPECT_EQ(s.find_fault(), "");
    }
}

TEST(PackWithDriver, RefusesWithoutATrace) {
    // Each reason breaks one condition in an otherwise identical scene. The loops below test the
    // reason in their condition, so their bodies run for that case alone.
    enum REASON { FROZEN, OTHER_LOAD, NO_ROOM, OUTSIDE_REGION, REF_LAB_OVERFLOWS };
    for (const REASON reason : {FROZEN, OTHER_LOAD, NO_ROOM, OUTSIDE_REGION, REF_LAB_OVERFLOWS}) {
        KORA_LAB_SCENE s;
        CDB_ATOM_NODE* lut = s.lut(HERE, s.pins(0, 1));
        CDB_ATOM_NODE* ff = s.ff({3, 3}, lut);
        CDB_ATOM_NODE* ref = s.lut(ELSEWHERE, {ff});
        if (reason == FROZEN) s.d.freeze_lab_of(lut);
        if (reason == OTHER_LOAD) s.ff(ELSEWHERE, lut);
        // Three registers with different enables use up the control signals, although most slots
        // of the LAB are empty.
        for (int i = 0; reason == NO_ROOM && i < 3; ++i)
            s.ff(HERE, {}, 4 + 3 * i, {.enable = s.pins(i, 1)[0]});
        if (reason == OUTSIDE_REGION) s.d.confine({ff}, 1, 1, 4, 4);
        // Nine LUTs with five pins each need 45 different pins in the LAB of the reference LUT,
        // one more than the 44 accepted elsewhere.
        for (int i = 0; reason == REF_LAB_OVERFLOWS && i < 9; ++i) s.lut(ELSEWHERE, s.pins(5 * i, 5));
        s.begin();
        const KORA_SNAPSHOT before = take_snapshot();
        EXPECT_FALSE(KORA_PACKER().pack_ff_with_driver(lut->get_own_oterm(), ff, ref)) << reason;
        EXPECT_EQ(compare_snapshots(before, take_snapshot()), "") << reason;
    }
}
