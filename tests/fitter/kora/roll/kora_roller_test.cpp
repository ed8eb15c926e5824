/*
 * Checks how KORA_ROLLER spreads the signals of a table over its pins so that late signals get
 * fast ones. The fixture places source registers at growing distances from the table, which sets
 * the order of arrival, and puts a register behind the table to end the path. A test builds and
 * places its cells, calls begin, rolls, and compares a string with the pin of each input. Marks on
 * inputs, user assignments and pin changes by hand come after begin.
 */
#include "fitter/kora/h/kora_roller.h"

#include "fitter/kora/h/kora_trial.h"
#include "host/fitter/a2c.h"
#include "host/fitter/fitter_placement_check.h"
#include "host/simulate/atom_simulator.h"
#include "host/timing/pti.h"
#include "tests/fitter/kora/support/debug_lines.h"
#include "tests/fitter/kora/support/kora_snapshot.h"
#include "tests/fitter/kora/support/trick_fixture.h"
#include "tests/restart_with_settings.h"

namespace {

class KORA_ROLLER_TEST : public TRICK_FIXTURE {
protected:
    // A register in a LAB of its own; the higher its rank, the later its signal.
    CDB_ATOM_NODE* signal(int rank) {
        CDB_ATOM_NODE* ff = launch("x" + std::to_string(d.atom_count()));
        // Rank 0 stands at 4 and rank 5 at 29, while the table is at 2. The running count keeps
        // signals of equal rank from taking the same spot.
        d.put(ff, 2, 4 + 5 * rank, 1 + 3 * m_signals++);
        return ff;
    }

    // A table in the first ALE of a LAB, with a register behind it elsewhere.
    CDB_ATOM_NODE* add_lut(const ATOM_BUS& inputs, int frag = 0) {
        const std::string name = "f" + std::to_string(frag);
        CDB_ATOM_NODE* lut = d.lut(name, 0x6996966996696996, inputs);
        d.put(lut, 2, 2, frag);
        // The register gives the path through the table an end, without which its inputs would
        // have no constraint to be ranked by.
        d.put(latch(name + "_q", lut), 2, 1, frag + 1);
        return lut;
    }

    // For each of the inputs A to F, its pin, or "-".
    static std::string get_pins(const CDB_ATOM_NODE* lut) {
        // The position in the string is the logical input and the letter is the physical pin.
        // "F-E--D" says that input A is on pin F, C on E and F on D.
        std::string pins;
        for (int port = DB_DATAA; port <= DB_DATAF; ++port) {
            CDB_ATOM_ITERM* iterm = input(lut, DB_INPUT_PORT_TYPE(port));
            const bool is_used = iterm && iterm->is_connected();
            pins += is_used ? char('A' + PTI_DEM_MISC::get_rotated_lut_input(iterm, 0) - DB_DATAA) : '-';
        }
        return pins;
    }

    static std::string roll(CDB_ATOM_NODE* lut) {
        KORA_ROLLER::do_roll(lut);
        return get_pins(lut);
    }

private:
    int m_signals = 0;
};

// By falling rank the inputs are A, D, F, B, E, C, and they take the pins F, E, D, C, B, A in that
// order, which reads FCAEBD.
TEST_F(KORA_ROLLER_TEST, the_later_a_signal_the_faster_its_pin) {
    CDB_ATOM_NODE* lut = add_lut({signal(5), signal(2), signal(0), signal(4), signal(1), signal(3)});
    begin(KORA_POST_QUENCH);
    ATOM_SIMULATOR before(d.netlist());
    const FITTER_PLACEMENT_CHECK placement;
    const int wns = get_wns();
    ASSERT_TRUE(apply(KORA_ROLLER(), lut));
    EXPECT_EQ(get_pins(lut), "FCAEBD");
    // The worst path enters at input A. Its delay falls from 245 on pin A to 48 on pin F, and the
    // slack grows by the difference of 197.
    EXPECT_EQ(get_wns(), wns + 245 - 48);
    EXPECT_EQ(find_difference(before, d.netlist()), "");
    EXPECT_EQ(placement.find_fault(), "");
    // The pins are already in the best order, so a second roll must report no gain; otherwise a
    // pass could repeat it for ever.
    EXPECT_FALSE(apply(KORA_ROLLER(), lut));
}

TEST_F(KORA_ROLLER_TEST, of_equals_the_lower_port_chooses_first_and_undo_restores_the_pins) {
    CDB_ATOM_NODE* lut = add_lut({signal(1), {}, signal(1), {}, {}, signal(0)});
    begin(KORA_POST_QUENCH);
    const KORA_SNAPSHOT before = take_snapshot();
    {
        // The trial ends with this block without being kept, and that takes the pins back to where
        // they were.
        KORA_TRIAL trial;
        EXPECT_EQ(roll(lut), "F-E--D");
    }
    EXPECT_EQ(get_pins(lut), "A-C--F");
    EXPECT_EQ(compare_snapshots(before, take_snapshot()), "");
}

TEST_F(KORA_ROLLER_TEST, a_signal_can_return_to_its_own_pin) {
    CDB_ATOM_NODE* lut = add_lut({{}, {}, {}, {}, signal(0), signal(1)});
    begin(KORA_POST_QUENCH);
    // Leaves the later signal, on input F, on pin A and the earlier one on pin F. The roll has to
    // give F back to the later signal although another holds it.
    KORA_AMU::Get()->set_iport(input(lut, DB_DATAE), DB_DATAF);
    KORA_AMU::Get()->set_iport(input(lut, DB_DATAF), DB_DATAA);
    EXPECT_EQ(roll(lut), "----EF");
}

// The two design inputs stay where they are, and pin F counts as free although q is on it. The
// result therefore names F twice.
TEST_F(KORA_ROLLER_TEST, a_signal_without_a_constraint_neither_moves_nor_holds_its_pin) {
    CDB_ATOM_NODE* lut = add_lut({signal(0), d.input("p"), {}, {}, {}, d.input("q")});
    begin(KORA_POST_QUENCH);
    EXPECT_EQ(roll(lut), "FB---F");
}

TEST_F(KORA_ROLLER_TEST, pin_d_is_kept_for_feedback_from_the_same_half) {
    CDB_ATOM_NODE* neighbour = launch("neighbour");
    d.put(neighbour, 2, 2, 1);
    CDB_ATOM_NODE* lut = add_lut({signal(3), signal(2), signal(1), neighbour});
    begin(KORA_POST_QUENCH);
    // C is next in line after A and B and would get D, but has to stay on C. Once the neighbour is
    // moved within the LAB, D is open to C, and the neighbour takes what is left.
    EXPECT_EQ(roll(lut), "FECD--");
    KORA_AMU::Get()->move_to_lab(neighbour, KORA_DESIGN::Get()->GetAtomClusterID(lut, nullptr, nullptr), 0,
                                 4);
    EXPECT_EQ(roll(lut), "FEDC--");
}

TEST_F(KORA_ROLLER_TEST, a_pin_that_the_user_assigned_is_offered_to_nobody) {
    CDB_ATOM_NODE* lut = add_lut({signal(1), {}, {}, {}, {}, signal(0)});
    begin(KORA_POST_QUENCH);
    // The assigned signal is the earlier one, so by arrival alone it would lose F. The later
    // signal has to be content with E.
    A2C_INTERFACE::get_or_create_instance()->set_atom_mapping(input(lut, DB_DATAF), {{5}});
    EXPECT_EQ(roll(lut), "E----F");
}

// The two tables of an ALE share the signal on A or B, and have 6 inputs between them.
struct SHARING {
    int other_signals;  // of the second table
    const char* pins;
    bool is_on_b = false;
};

class KORA_ROLLER_SHARING : public KORA_ROLLER_TEST, public testing::WithParamInterface<SHARING> {};

// The ALE sees 3 + other_signals different signals. With 4 or 5 the shared one reaches F; with 6
// it can do no better than B.
TEST_P(KORA_ROLLER_SHARING, a_shared_signal_leaves_a_and_b_only_while_the_ale_has_inputs_to_spare) {
    CDB_ATOM_NODE* shared = signal(3);
    ATOM_BUS inputs{shared, signal(2), signal(1)}, others{shared};
    for (int i = 0; i < GetParam().other_signals; ++i) others.push_back(signal(0));
    if (GetParam().is_on_b) {
        std::swap(inputs[0], inputs[1]);
        // Needs at least one other signal, or there would be no second element to swap.
        std::swap(others[0], others[1]);
    }
    CDB_ATOM_NODE* lut = add_lut(inputs);
    add_lut(others, 3);
    begin(KORA_POST_QUENCH);
    EXPECT_EQ(roll(lut), GetParam().pins);
}

INSTANTIATE_TEST_SUITE_P(, KORA_ROLLER_SHARING,
                         testing::Values(SHARING{1, "FED---"}, SHARING{2, "FBE---"}, SHARING{3, "BAF---"},
                                         SHARING{3, "ABF---", true}));

TEST_F(KORA_ROLLER_TEST, some_tables_are_never_rolled) {
    CDB_ATOM_NODE* lut = add_lut({signal(0)});
    CDB_ATOM_NODE* extended = d.extended_lut("e", 0x1234, {signal(1)});
    d.put(extended, 2, 2, 6);
    d.put(latch("e_q", extended), 2, 1, 7);
    begin(KORA_POST_QUENCH);
    // The mark is on one input of the table and not on the table, yet the signal stays on A
    // although F is free.
    timing()->get_tdb_node_from_iterm(input(lut, DB_DATAA))->set_flags(TDB_NODE_DONT_ROLL);
    EXPECT_EQ(roll(lut), "A-----");
    EXPECT_EQ(roll(extended), "A-----");
    EXPECT_FALSE(apply(KORA_ROLLER(), driver(lut, DB_DATAA)));
}

class KORA_ROLLER_AT_BOUNDARY : public KORA_ROLLER_TEST {
protected:
    std::string roll_behind_boundary() {
        CDB_ATOM_NODE* foreign = signal(0);
        CDB_ATOM_NODE* lut = add_lut({foreign});
        // The partition is declared before the stage begins, and the register is put into it
        // afterwards, so source and table lie on different sides of a boundary.
        add_partition(foreign);
        begin(KORA_POST_QUENCH);
        foreign->set_partition_id(1);
        return roll(lut);
    }
};

TEST_F(KORA_ROLLER_AT_BOUNDARY, rolls) {
    EXPECT_EQ(roll_behind_boundary(), "F-----");
}

TEST_F(KORA_ROLLER_AT_BOUNDARY, unless_told_not_to) {
    if (!restart_with_settings("kora_roll_at_boundary = off")) return;
    EXPECT_EQ(roll_behind_boundary(), "A-----");
}

TEST_F(KORA_ROLLER_TEST, a_proven_and_verbose_roll_leaves_only_its_lines) {
    if (!restart_with_settings("kora_roll_verify = on\nkora_roll_verbose = 1")) return;
    CDB_ATOM_NODE* source = signal(0);
    CDB_ATOM_NODE* lut = add_lut({source});
    begin(KORA_POST_QUENCH);
    DEBUG_LINES lines;
    ASSERT_TRUE(apply(KORA_ROLLER(), lut));
    // The proof must not leave a table of its own in the netlist.
    EXPECT_EQ(count_luts(), 1);
    // The margin is the adjusted margin less the delay: 245 - 245 = 0 on pin A and 245 - 48 = 197
    // on pin F. Other lines are allowed.
    EXPECT_THAT(lines.take(),
                testing::IsSupersetOf<std::string>({
                    stl_sprintf("ROLL LUT: %d", lut->get_id()),
                    stl_sprintf("  iterm: dataa  delay: 245    src: %-6d adj-margin: 245    margin: 0     ",
                                source->get_id()),
                    "input:DATAA rolled to input:DATAF",
                    stl_sprintf("  iterm: dataa  delay: 48     src: %-6d adj-margin: 245    margin: 197   ",
                                source->get_id()),
                }));
}

}  // namespace
