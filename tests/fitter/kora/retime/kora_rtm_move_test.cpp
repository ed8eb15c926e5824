// Single moves on designs made by hand.
#include <gmock/gmock.h>

#include <filesystem>
#include <random>

#include "fitter/kora/h/kora_grid_point.h"
#include "host/common/khd.h"
#include "host/fitter/fitcc_design.h"
#include "host/fitter/fitcc_env.h"
#include "tests/fitter/kora/retime/retiming.h"
#include "tests/fitter/kora/support/kora_snapshot.h"
#include "tests/restart_with_settings.h"
#include "tests/scratch_folder.h"

namespace {

using testing::Contains;
using testing::EndsWith;
using testing::HasSubstr;
using testing::SizeIs;

// A default signal is an unconnected input, which is not the same as one tied low.
const ATOM_SIGNAL OPEN, HIGH = ATOM_SIGNAL::vcc(), LOW = ATOM_SIGNAL::gnd();

// A design with a few pins, whose clock is not declared.
struct SCENE : ATOM_DESIGN {
    using ATOM_DESIGN::ATOM_DESIGN;

    // A table between registers with these controls and a pin, and one between pins and such registers.
    CDB_ATOM_NODE* behind(const char* equation, const ATOM_CONTROLS& first, const ATOM_CONTROLS& second) {
        // The register names are fixed because the cases look up "ra" and "rb" to rewire, confine
        // or place them. "ra" feeds A and "rb" feeds B.
        CDB_ATOM_NODE* cell = lut("f", equation, {reg("ra", a, first), reg("rb", b, second)});
        output("y", cell);
        return cell;
    }
    // One register for each set of controls, named "r0", "r1" and so on, all fed by the same
    // table. Its inputs come straight from pins, so a backward move has to make or find a register
    // for each.
    CDB_ATOM_NODE* before(const char* equation, const std::vector<ATOM_CONTROLS>& controls) {
        CDB_ATOM_NODE* cell = lut("f", equation, {a, b});
        for (size_t i = 0; i < controls.size(); ++i)
            output("y" + std::to_string(i), reg("r" + std::to_string(i), cell, controls[i]));
        return cell;
    }
    // A width of 3 gives nine registers. Forward, the six in front become three, which leaves 6
    // with "rs". Backward, the three of "rs" become six, which makes 12 with those in front. The
    // first cell is returned, and it stands for the whole chain.
    CDB_ATOM_NODE* registered_adder(int width) {
        const ATOM_BUS sum =
            adder("sum", regs("ra", inputs("p", width), {clk}), regs("rb", inputs("q", width), {clk}));
        outputs("y", regs("rs", sum, {clk}));
        return sum[0].atom();
    }
    // The name must exist, since the result of the search is dereferenced without a check.
    CDB_ATOM_NODE* find(const std::string& name) {
        return *std::ranges::find(netlist()->nodes(CDB_TRAVERSE::FLAT), "top|" + name,
                                  &CDB_ATOM_NODE::get_string_hpath);
    }

    // These pins are made with the scene, before a case builds anything. Cases that need timing
    // declare a clock of their own.
    const ATOM_SIGNAL clk = input("clk"), a = input("a"), b = input("b"), c = input("c"), e = input("e");
};

using BUILD = std::function<CDB_ATOM_NODE*(SCENE&)>;
constexpr bool FORWARD = true, BACKWARD = false;

// Null means that nothing drives the port.
CDB_ATOM_NODE* get_driver(const CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port) {
    const CDB_ATOM_OTERM* source = GetItermSource(atom->get_input_term_by_type(port));
    return source ? source->get_my_node() : nullptr;
}

TEST(Moves, MakeJustTheAtomsThatTheyNeed) {
    // Registers are counted over the whole design, so a row includes those that the move leaves
    // behind.
    const struct {
        const char* name;
        bool forward;
        BUILD build;
        int registers, folding_tables, inverters;  // afterwards
    } rows[] = {
        {"plain", FORWARD, [](SCENE& d) { return d.behind("A & B", {d.clk}, {d.clk}); }, 1, 0, 0},
        {"common controls go along", FORWARD,
         [](SCENE& d) {
             // Both registers have equal controls, down to the inverted enable, so one register
             // can take them over and nothing is folded.
             return d.behind("A | B", {d.clk, !d.e, d.c, d.a}, {d.clk, !d.e, d.c, d.a});
         },
         1, 0, 0},
        {"a pin takes the inversion", FORWARD, [](SCENE& d) { return d.behind("!A | B", {d.clk}, {d.clk}); },
         1, 0, 0},
        {"a register's data input takes none", FORWARD,
         [](SCENE& d) {
             // At power-up both registers are 0 and !0 | 0 is 1. A register that starts at 0 must
             // therefore hold the inverse, and its loads have to undo it. The data input of "next"
             // cannot, so an inverter goes in between.
             CDB_ATOM_NODE* cell = d.behind("!A | B", {d.clk}, {d.clk});
             d.output("z", d.reg("next", cell, {d.clk}));
             return cell;
         },
         2, 0, 1},
        {"a carry input takes none", FORWARD,
         [](SCENE& d) {
             // The same inverse reaches a carry input here, which has no table of its own to
             // absorb it.
             CDB_ATOM_NODE* cell = d.behind("!A | B", {d.clk}, {d.clk});
             d.output("z", d.arith("bit", 0x11116666, {d.c, d.e}, cell));
             return cell;
         },
         1, 0, 1},
        {"an input tied high counts as high", FORWARD,
         [](SCENE& d) {
             // The start value is !0 & 1 = 1. Were the tied input taken for 0, it would come out
             // as 0 and the wrong polarity would be stored.
             CDB_ATOM_NODE* cell = d.lut("f", "!A & B", {d.reg("r", d.a, {d.clk}), HIGH});
             d.output("y", cell);
             return cell;
         },
         1, 0, 0},
        {"an enable is folded, and its register stays", FORWARD,
         [](SCENE& d) {
             // Only "ra" has an enable, so it becomes a table that chooses between the new data
             // and the old value. "ra" stays to supply that old value, which makes two registers
             // with the new one.
             return d.behind("A & B", {d.clk, d.e}, {d.clk});
         },
         2, 1, 0},
        {"an enable that is also the data", FORWARD,
         [](SCENE& d) {
             // The signal that selects is also the data that is chosen, so the folding table gets
             // the same source twice.
             return d.behind("A & B", {d.clk, !d.a}, {d.clk});
         },
         2, 1, 0},
        {"a common load is folded too", FORWARD,
         [](SCENE& d) {
             // A load sets both registers to 1, yet the table then gives 1 & !1 = 0, so the
             // controls cannot just go along. Each register gets its own folding table, and no old
             // value is needed, so no register stays.
             const ATOM_CONTROLS controls{.clock = d.clk, .sync_load = d.e, .sync_data = HIGH};
             return d.behind("A & !B", controls, controls);
         },
         1, 2, 0},
        {"a load of a table without inputs", FORWARD,
         [](SCENE& d) {
             // The loaded value comes from a table that has no sources to look at, and must still
             // be treated as an ordinary signal.
             return d.behind(
                 "A & B", {.clock = d.clk, .sync_load = d.e, .sync_data = d.lut("one", ~0ull, {})}, {d.clk});
         },
         1, 1, 0},
        {"a load tied on, without a data terminal", FORWARD,
         [](SCENE& d) {
             CDB_ATOM_NODE* cell =
                 d.behind("A | B", {.clock = d.clk, .sync_load = HIGH, .sync_data = d.c}, {d.clk});
             // The load is always on, so the data input is never used and the register must work
             // without it. The slot is emptied before the terminal is deleted, or the register
             // would keep a pointer to freed memory.
             CDB_ATOM_ITERM* data = GetDataIn(d.find("ra"));
             data->unlink();
             d.find("ra")->set_ordered_input_term(nullptr, data->get_slot());
             delete data;
             return cell;
         },
         1, 0, 0},
        {"a load tied on, of a constant, under an enable", FORWARD,
         [](SCENE& d) {
             // The load is constant but the enable is not: the register takes 1 when enabled and
             // else keeps its value. So one table is needed, and the old register stays.
             return d.behind("A & B", {d.clk, d.e, OPEN, OPEN, HIGH, HIGH}, {d.clk});
         },
         2, 1, 0},
        {"an adder", FORWARD, [](SCENE& d) { return d.registered_adder(3); }, 6, 0, 0},

        {"equal registers are merged", BACKWARD,
         [](SCENE& d) {
             // The three registers hold the same value at all times, so they count as one, and one
             // register at each of the two inputs replaces them.
             return d.before("A & B", {{d.clk}, {d.clk}, {d.clk}});
         },
         2, 0, 0},
        {"as few inverters as can be", BACKWARD, [](SCENE& d) { return d.before("!B", {{d.clk}}); }, 2, 0, 1},
        {"different enables", BACKWARD,
         [](SCENE& d) {
             // Only "r0" has an enable. Registers for a, b and the enable, and one that keeps the
             // old value of "r0", make four, with one table that chooses between old and new.
             return d.before("A & B", {{d.clk, d.e}, {d.clk}});
         },
         4, 1, 0},
        {"a register that is there is used", BACKWARD,
         [](SCENE& d) {
             // "there" already holds a on the same clock, so only b needs a new register.
             d.output("z", d.reg("there", d.a, {d.clk}));
             return d.before("A & B", {{d.clk}});
         },
         2, 0, 0},
        {"but not one that may not be touched", BACKWARD,
         [](SCENE& d) {
             d.output("z", d.reg("there", d.a, {d.clk}));
             // Its controls and data would fit, so the implementation alone rules it out: it
             // stays, and both inputs get new registers.
             d.find("there")->set_phys_impl(DEV_PHYS_IMPL_TEPA);
             return d.before("A & B", {{d.clk}});
         },
         3, 0, 0},
        {"nor one that another signal clears", BACKWARD,
         [](SCENE& d) {
             // "there" is cleared by c and "r0" by e, so sharing it would clear the moved value at
             // the wrong time.
             d.output("z", d.reg("there", d.a, {d.clk, OPEN, d.c}));
             return d.before("A & B", {{d.clk, OPEN, d.e}});
         },
         3, 0, 0},
        {"nor one of another region", BACKWARD,
         [](SCENE& d) {
             CDB_ATOM_NODE* there = d.reg("there", d.a, {d.clk});
             d.output("z", there);
             // Sharing would tie the moved register to a region that "r0" was never confined to.
             d.confine({there}, 1, 1, 3, 3);
             return d.before("A & B", {{d.clk}});
         },
         3, 0, 0},
        {"nor one of the clock's other edge", BACKWARD,
         [](SCENE& d) {
             // Data and clock pin are the same, so a comparison that missed the inversion of the
             // clock would share it wrongly.
             d.output("z", d.reg("there", d.a, {!d.clk}));
             return d.before("A & B", {{d.clk}});
         },
         3, 0, 0},
        {"a driver is inverted rather than given an inverter", BACKWARD,
         [](SCENE& d) {
             // !0 & !0 is 1, but "r0" starts at 0. Storing B inverted gives !0 & !1 = 0. B comes
             // from a table whose function can be inverted in place, so no inverter is needed.
             CDB_ATOM_NODE* cell = d.before("!A & !B", {{d.clk}});
             d.connect(cell, DB_DATAB, d.lut("g", "A & B", {d.c, d.e}));
             return cell;
         },
         2, 0, 0},
        {"one signal, inverted at one input only", BACKWARD,
         [](SCENE& d) {
             // Both inputs carry a. !A | B is 0 only for A = 1 and B = 0, so one register has to
             // hold the inverse of a and the other a itself: two registers and one inverter.
             CDB_ATOM_NODE* cell = d.before("!A | B", {{d.clk}});
             d.connect(cell, DB_DATAB, d.a);
             return cell;
         },
         2, 0, 1},
        {"a register in a loop", BACKWARD,
         [](SCENE& d) {
             // "r0" feeds its own table. After the move the table's output goes back through a new
             // register, so that rewiring must follow the loop and not the register that went
             // away.
             CDB_ATOM_NODE* cell = d.before("(A & !B) | (!A & B)", {{d.clk}});
             d.connect(cell, DB_DATAB, d.find("r0"));
             return cell;
         },
         2, 0, 0},
        {"an adder", BACKWARD, [](SCENE& d) { return d.registered_adder(3); }, 12, 0, 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        SCENE d;
        CDB_ATOM_NODE* cell = row.build(d);
        // Built only now, since it works on the netlist that the row has finished.
        RETIMING_MOVES r(d);
        // The checks below have no meaning after a refused move, so this ends the whole test.
        ASSERT_TRUE(r.move(cell, row.forward));
        EXPECT_EQ(r.find_fault(), "");
        EXPECT_EQ(r.count_registers(), row.registers);
        EXPECT_THAT(r.atoms_named("~RTMUX"), SizeIs(row.folding_tables));
        EXPECT_THAT(r.atoms_named("~RTINV"), SizeIs(row.inverters));
    }
}

TEST(Moves, SayWhyTheyAreRefusedAndLeaveNoTrace) {
    RETIMING_LINES lines;
    const BUILD adder = [](SCENE& d) { return d.registered_adder(3); };
    // Builds the plain adder, then spoils one thing in it. The inner function copies what it uses,
    // because `change` is gone by the time a row is run.
    const auto changed_adder = [&](std::function<void(SCENE&)> change) -> BUILD {
        return [=](SCENE& d) {
            CDB_ATOM_NODE* cell = adder(d);
            change(d);
            return cell;
        };
    };
    const struct {
        const char* message;
        bool forward;
        BUILD build;
        // Rows that need no setting get a harmless name, so that the loop can set and clear one
        // for each row alike.
        std::pair<const char*, const char*> setting = {"unused", ""};
    } rows[] = {
        {"Flops at fanin are not compatible.", FORWARD,
         [](SCENE& d) { return d.behind("A & B", {d.clk}, {!d.clk}); }},
        {"Flops at fanin are not compatible.", FORWARD,
         [](SCENE& d) {
             // One register is cleared by c and the other is not, and a single register behind the
             // table could not do both.
             return d.behind("A & B", {d.clk, OPEN, d.c}, {d.clk});
         }},
        {"Flops at fanin are not compatible.",
         FORWARD,
         [](SCENE& d) {
             // This design is accepted when folding is allowed, as the test above shows, so the
             // refusal comes from the setting.
             return d.behind("A & B", {d.clk, d.e}, {d.clk});
         },
         {"kora_rtm_disable_demux", "on"}},
        {"Flops at fanin are not compatible.", FORWARD,
         [](SCENE& d) {
             CDB_ATOM_NODE* cell = d.behind("A | !B", {d.clk}, {d.clk});
             // "ra" now takes its data from the very table that it feeds.
             d.connect(d.find("ra"), DB_DATAIN, cell);
             return cell;
         }},
        {"Flops at fanin are not compatible.", FORWARD,  // one would leave its region
         [](SCENE& d) {
             CDB_ATOM_NODE* cell = d.behind("A & B", {d.clk}, {d.clk});
             d.confine({d.find("rb")}, 1, 1, 3, 3);
             return cell;
         }},
        {"LUT is not retimeable.", FORWARD,
         [](SCENE& d) {
             // An inverter gives 1 for 0, so the crossing would need a new inverter, which could
             // be crossed in turn.
             CDB_ATOM_NODE* cell = d.lut("f", "!A", {d.reg("r", d.a, {d.clk})});
             d.output("y", cell);
             return cell;
         }},
        {"LUT is not retimeable.", FORWARD,
         [](SCENE& d) {
             // Here the partition holds the table itself, not its registers.
             CDB_ATOM_NODE* cell = d.behind("A & B", {d.clk}, {d.clk});
             KHD_ROOT::get()->get_partition_model("")->add_partition(cell->get_instance_name(),
                                                                     /*is_pr=*/true);
             return cell;
         }},
        {"Demux failed.",
         FORWARD,
         [](SCENE& d) {
             // Folding the enable needs a new table, which a frozen count forbids. The failure
             // comes later than with folding switched off, hence the other message.
             return d.behind("A & B", {d.clk, d.e}, {d.clk});
         },
         {"kora_rtm_freeze_lut_count", "on"}},
        {"Could not move the flop forward.",
         FORWARD,
         [](SCENE& d) {
             // The data input of "next" needs an inverter, as in the test above, and here none may
             // be made.
             CDB_ATOM_NODE* cell = d.behind("!A | B", {d.clk}, {d.clk});
             d.output("z", d.reg("next", cell, {d.clk}));
             return cell;
         },
         {"kora_rtm_create_inv_luts", "off"}},
        {"This is not a retimeable carry-chain.", FORWARD, adder, {"kora_rtm_disable_carry_chain", "on"}},
        {"This is not a retimeable carry-chain.", FORWARD,
         changed_adder([](SCENE& d) { d.connect(d.find("sum[0]"), DB_CIN, d.c); })},
        {"This is not a retimeable carry-chain.", FORWARD,
         changed_adder([](SCENE& d) { d.output("z", d.find("sum[1]")->get_output_term_by_type(DB_COUT)); })},
        {"This is not a retimeable carry-chain.", FORWARD, changed_adder([](SCENE& d) {
             // A cell that only passes the carry on.
             CDB_ATOM_NODE* link =
                 d.utility()->create_atom(CDB_ATOM_TYPE_LCELL, DB_COUT, d.find("sum[0]"), "link");
             // The link is spliced in between the first two cells: it takes the carry of the first
             // and hands its own to the second.
             d.connect(link, DB_CIN, d.find("sum[0]")->get_output_term_by_type(DB_COUT));
             d.connect(d.find("sum[1]"), DB_CIN, link->get_output_term_by_type(DB_COUT));
         })},

        {"Flops at fanout of LUT cannot be merged", BACKWARD,
         [](SCENE& d) {
             // The registers have different clocks, so no single register in front of the table
             // can stand for both.
             return d.before("A & B", {{d.clk}, {d.c}});
         }},
        {"Too many fanouts need demuxing (2/1).",
         BACKWARD,
         [](SCENE& d) {
             // The same pair of registers is crossed in the test above, under the default
             // threshold.
             return d.before("A & B", {{d.clk}, {d.clk, d.e}});
         },
         {"kora_retime_fanout_threshold", "1"}},
        {"Flop in a loop with comb.", BACKWARD,
         [](SCENE& d) {
             CDB_ATOM_NODE* cell = d.lut("f", "A | B", {d.a});
             // B is connected only now because the register needs the table to exist first. Unlike
             // the loop that can be crossed, nothing outside ever reads this register.
             d.connect(cell, DB_DATAB, d.reg("r", cell, {d.clk}));
             return cell;
         }},
        {"Demux failed.",
         BACKWARD,
         [](SCENE& d) {
             // "r0" has a load of its own signal, which has to be folded before its data can move
             // back, and folding is off.
             return d.before("A & B", {{d.clk, OPEN, OPEN, OPEN, d.e, d.c}});
         },
         {"kora_rtm_disable_demux", "on"}},
        {"Could not move the flop backwards.",
         BACKWARD,
         [](SCENE& d) { return d.before("!A", {{d.clk}}); },
         {"kora_rtm_create_inv_luts", "off"}},
        {"Could not move the flop backwards.", BACKWARD,  // the register never takes its data
         [](SCENE& d) {
             return d.before("A & B", {{d.clk, OPEN, OPEN, OPEN, HIGH, d.c}});
         }},
        {"Could not move the flop backwards.", BACKWARD,  // the table's glitches would be clock edges
         [](SCENE& d) {
             // "r0" is the clock of "slow". After a move the table itself would drive that clock.
             CDB_ATOM_NODE* cell = d.before("A & B", {{d.clk}});
             d.output("z", d.reg("slow", d.c, {d.find("r0")}));
             return cell;
         }},
        {"Could not move the flop backwards.", BACKWARD,  // or would clear a register
         [](SCENE& d) {
             CDB_ATOM_NODE* cell = d.before("A & B", {{d.clk}});
             // The danger passes through one more table here, so looking only at the direct loads
             // of "r0" would miss it.
             const ATOM_SIGNAL reset = d.lut("reset", "A | B", {d.find("r0"), d.e});
             d.output("z", d.reg("cleared", d.c, {d.clk, OPEN, reset}));
             return cell;
         }},
        {"Flops at fanout of carry-chain cannot be merged", BACKWARD,
         changed_adder([](SCENE& d) { d.connect(d.find("rs[1]"), DB_ACLR, d.c); })},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "row " << &row - rows);
        set({row.setting});
        SCENE d;
        CDB_ATOM_NODE* cell = row.build(d);
        RETIMING_MOVES r(d);
        // Taken after `r` is built, so that only the move itself can make a difference.
        const KORA_SNAPSHOT snapshot = take_snapshot();
        EXPECT_FALSE(r.move(cell, row.forward));
        const bool is_chain = KORA_DESIGN::is_in_arithmetic_mode(cell);
        // The start of the line is put together from the direction and the kind of cell, such as
        // "FwdFailedCC" for a chain. The cell's number follows, padded to eight places.
        EXPECT_THAT(lines.take(), Contains(stl_sprintf("%sFailed%s[%8d]: %s", row.forward ? "Fwd" : "Bwd",
                                                       is_chain ? "CC" : "", cell->get_id(), row.message)));
        EXPECT_EQ(compare_snapshots(snapshot, take_snapshot()), "");
        // A refused cell is closed for this direction, so that a pass does not try it again.
        EXPECT_TRUE(r.history.IsClosed(cell, row.forward));
        set({{row.setting.first, ""}});
    }
}

TEST(Moves, LeaveUntimedInputsAloneWhenToldToBeforeThePlacement) {
    RETIMING_LINES lines;
    set({{"kora_rtm_check_lut_inputs", "on"}});
    const struct {
        KORA_STRATEGY_TYPE stage;
        // An input without timing is refused only before the placement. The second row differs
        // from the first in the timed input, and the third in the stage.
        bool is_timed, is_refused;
    } rows[] = {
        {KORA_PRE_APL_BLE, false, true}, {KORA_PRE_APL_BLE, true, false}, {KORA_POST_APL_BLE, false, false}};
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "row " << &row - rows);
        SCENE d;
        const ATOM_CONTROLS controls{d.clock("timed", 200)};
        CDB_ATOM_NODE* cell = d.before("A & B", {controls});
        d.connect(cell, DB_DATAA, add_logic(d, "deep", d.reg("ra", d.a, controls), 3));
        // B comes from the plain pin b unless it gets a register on the timed clock. A is timed in
        // every row.
        if (row.is_timed) d.connect(cell, DB_DATAB, d.reg("rb", d.b, controls));
        RETIMING_MOVES r(d, row.stage);
        EXPECT_EQ(r.backward(cell), !row.is_refused);
        // The flag serves as the number of lines: exactly one if refused, none otherwise.
        EXPECT_THAT(lines.take(), Contains(EndsWith("LUT failed CheckLutInputs")).Times(row.is_refused));
        EXPECT_EQ(r.find_fault(), "");
    }
}

// Inverting E makes C and G trade places.
TEST(Moves, InvertBothTheSelectAndAChosenInputOfAnExtendedLoad) {
    // The two inversions depend on each other: once E has been inverted, the other input is found
    // on the opposite port. Both orders are tried, so that neither can pass by luck.
    for (const auto& [first, second] :
         {std::pair{DB_DATAE, DB_DATAG}, {DB_DATAE, DB_DATAC}, {DB_DATAC, DB_DATAE}, {DB_DATAG, DB_DATAE}}) {
        SCENE d(DEV_FAMILY_KELVO);
        // !0 | 0 is 1, so the register stores the inverse, and each input of the load that reads
        // it has to be inverted.
        CDB_ATOM_NODE* cell = d.behind("!A | B", {d.clk}, {d.clk});
        CDB_ATOM_NODE* load = d.extended_lut("load", 0x96E13C5A69C3D278, d.inputs("p", 7));
        // These replace two of the seven pins, so one table drives both the select and one of the
        // inputs it chooses between.
        d.connect(load, first, cell);
        d.connect(load, second, cell);
        d.output("z", load);
        RETIMING_MOVES r(d);
        ASSERT_TRUE(r.forward(cell));
        EXPECT_EQ(r.find_fault(), "") << first << ", " << second;
    }
}

// An adder's second table reads F or D, by its mode; here they differ at power-up.
TEST(Moves, CrossAddersWithInputsTiedHigh) {
    // The generator has its default seed, so each run gets the same functions and a failing round
    // can be repeated.
    std::mt19937_64 random;
    for (int round = 0; round < 24; ++round) {
        SCENE d(DEV_FAMILY_KELVO);
        // Even rounds leave the share input open and odd ones tie it high, so both modes get
        // twelve rounds.
        ATOM_SIGNAL carry = LOW, share = round % 2 ? HIGH : OPEN;
        for (const std::string name : {"first", "second"}) {
            const ATOM_BUS q = d.regs(name + "_in", {d.a, d.b}, {d.clk});
            // F comes from a register, which starts at 0, while D is tied high. A mix-up of the
            // two would therefore give a wrong start value.
            CDB_ATOM_NODE* cell = d.arith(name, random(), {q[0], OPEN, OPEN, HIGH, OPEN, q[1]}, carry, share);
            d.output(name + "_y", cell);
            // Carry, and share where it is used, run from the first cell to the second, so the two
            // form one chain and moving "first" moves both.
            carry = cell->get_output_term_by_type(DB_COUT);
            if (!share.is_open()) share = cell->get_output_term_by_type(DB_SHAREOUT);
        }
        RETIMING_MOVES r(d);
        ASSERT_TRUE(r.forward(d.find("first")));
        EXPECT_EQ(r.find_fault(), "") << "round " << round;
    }
}

TEST(Moves, DontCrossAChainWhoseShareInputIsASignal) {
    SCENE d(DEV_FAMILY_KELVO);
    // Unlike the constants in the test above, c can change and has no register to take across.
    CDB_ATOM_NODE* cell = d.arith("bit", 0x6666, {d.reg("r", d.a, {d.clk})}, LOW, d.c);
    d.output("y", cell);
    EXPECT_FALSE(RETIMING_MOVES(d).forward(cell));
}

// The register "ra" keeps another load, and its data is the ninth signal into an ALE that takes eight.
TEST(Moves, FindAnotherSlotForABypassedRegisterInAnIllegalLab) {
    RETIMING_LINES lines;
    const struct {
        // Recovery decides whether the move is kept. Deferring the check must not change the
        // outcome.
        const char *recover, *defer;
        bool is_kept;
    } rows[] = {{"on", "on", true}, {"on", "off", true}, {"off", "on", false}};
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "row " << &row - rows);
        set({{"kora_rtm_bypass_recover", row.recover}, {"kora_rtm_defer_legal", row.defer}});
        SCENE d(DEV_FAMILY_KELVO);
        d.set_grid(10, 10);
        CDB_ATOM_NODE* cell = d.behind("A & B", {d.clk}, {d.clk});
        // The extra pin keeps "ra" alive after the move. In its ALE, g and h bring four signals
        // each and the data of "ra" is one more: 4 + 4 + 1 = 9.
        d.outputs("z", {d.find("ra"), d.lut("g", "A & B & C & D", d.inputs("p", 4)),
                        d.lut("h", "A | B | C | D", d.inputs("q", 4))});
        d.put(cell, 2, 2, 0);
        d.put(d.find("rb"), 2, 2, 1);
        d.put(d.find("g"), 2, 3, 0);
        d.put(d.find("ra"), 2, 3, 1);
        d.put(d.find("h"), 2, 3, 3);
        RETIMING_MOVES r(d, KORA_POST_QUENCH);
        const KORA_SNAPSHOT snapshot = take_snapshot();
        EXPECT_EQ(r.forward(cell), row.is_kept);
        EXPECT_THAT(lines.take(), Contains("Orig lab illegal after forward bypass"));
        // A kept move must leave a correct design, and a refused one exactly the design from
        // before.
        EXPECT_EQ(row.is_kept ? r.find_fault() : compare_snapshots(snapshot, take_snapshot()), "");
    }
}

// The register "load" gets a new source, and its data is the eighth or ninth signal into an ALE that takes eight.
TEST(Moves, TakeNoFrozenLabOnTrustWhoseSourcesChange) {
    // g brings four signals, and the data of "load" is one more. With three for h the sum is 8 and
    // fits, and with four it is 9. The fourth input of h counts although its equation does not use
    // it.
    for (const int h_inputs : {3, 4}) {
        SCOPED_TRACE(h_inputs);
        SCENE d(DEV_FAMILY_KELVO);
        d.set_grid(10, 10);
        CDB_ATOM_NODE* cell = d.behind("A & B", {d.clk}, {d.clk});
        d.outputs("z", {d.reg("load", cell, {d.clk}), d.lut("g", "A & B & C & D", d.inputs("p", 4)),
                        d.lut("h", "A | B | C", d.inputs("q", h_inputs))});
        d.put(cell, 2, 2, 0);
        d.put(d.find("ra"), 2, 2, 1);
        d.put(d.find("rb"), 2, 2, 2);
        d.put(d.find("g"), 2, 3, 0);
        d.put(d.find("load"), 2, 3, 1);
        d.put(d.find("h"), 2, 3, 3);
        // Being frozen must not exempt the LAB from the check: "load" stays in its place, but its
        // data now comes from another source.
        d.freeze_lab_of(d.find("load"));
        RETIMING_MOVES r(d, KORA_POST_QUENCH);
        const KORA_SNAPSHOT snapshot = take_snapshot();
        const bool is_kept = r.forward(cell);
        EXPECT_EQ(is_kept, h_inputs == 3);
        EXPECT_EQ(is_kept ? r.find_fault() : compare_snapshots(snapshot, take_snapshot()), "");
    }
}

TEST(Moves, StayWithinAPartition) {
    RETIMING_LINES lines;
    for (const bool forward : {FORWARD, BACKWARD}) {
        SCENE d;
        CDB_ATOM_NODE* cell = d.registered_adder(3);
        // Forward, the odd one out is a register in front of the chain. Backward, it is one of the
        // chain's own cells.
        CDB_ATOM_NODE* outsider = d.find(forward ? "rb[2]" : "sum[2]");
        KHD_ROOT::get()->get_partition_model("")->add_partition(outsider->get_instance_name(), false);
        RETIMING_MOVES r(d);
        // The number only has to differ from that of the other atoms. It is set after `r` is
        // built, as it is stored in the design that `r` holds.
        r.context.design->set_partition_id(outsider, 7);
        EXPECT_FALSE(r.move(cell, forward));
        EXPECT_THAT(lines.take(), Contains(HasSubstr("not in the same partition")));
    }
}

TEST(Moves, RemoveInvertersThatBecomeBuffers) {
    RETIMING_LINES lines;
    SCENE d;
    CDB_ATOM_NODE* cell = d.behind("!A | B", {d.clk}, {d.clk});
    // The register will hold the inverse, as !0 | 0 is 1. This table takes up that inversion and
    // turns from !A into A, so it does nothing any more and can go.
    d.output("z", d.lut("inverter", "!A", {cell}));
    RETIMING_MOVES r(d);
    ASSERT_TRUE(r.forward(cell));
    EXPECT_EQ(r.find_fault(), "");
    EXPECT_THAT(r.atoms_named("inverter"), SizeIs(0));
    EXPECT_THAT(lines.take(), Contains("GobbleBuffers: Cleaned 1 buffers."));
}

TEST(Moves, MergeFoldedControlsIntoTheDataTableWithTheLatestSignalOnAFastPin) {
    SCENE d;
    const ATOM_SIGNAL clk = d.clock("timed", 100000);
    const ATOM_SIGNAL late = add_logic(d, "slow", d.reg("r1", d.a, {clk}), 3, d.b);
    // A second load, so that the last table of the slow logic has to stay a separate signal.
    d.output("keeps_it", late);
    const ATOM_SIGNAL data = d.lut("data", "A & !B", {late, d.reg("r2", d.b, {clk})});
    // Folding the enable gives a function of four signals: the late one, "r2", the enable and the
    // old value of "ff". They fit into one table, so no second table is needed.
    CDB_ATOM_NODE* ff = d.reg("ff", data, {clk, d.e});
    d.output("y", ff);
    RETIMING_MOVES r(d);

    KORA_TRIAL trial;
    KORA_RTM_EDITOR editor(r.context);
    // The folding step is called on its own, without a move around it, so the result can be
    // checked pin by pin.
    const auto [lut, merged] = KORA_RTM_DEMUX(r.context, editor, *r.registry.GetFlop(ff)).DeMux(ENABLE);
    trial.keep();

    EXPECT_TRUE(merged);
    EXPECT_EQ(r.find_fault(), "");
    EXPECT_THAT(lut->get_string_hpath(), EndsWith("~ROT"));
    EXPECT_EQ(get_driver(ff, DB_DATAIN), lut);
    // The enable is now part of the data, so leaving the terminal in place would apply it twice.
    EXPECT_EQ(ff->get_input_term_by_type(DB_ENA), nullptr);
    // With four signals F stays free. The latest arrival is on E, and "r2" on D.
    EXPECT_EQ(get_driver(lut, DB_DATAF), nullptr);
    EXPECT_EQ(get_driver(lut, DB_DATAE), late.atom());
    EXPECT_EQ(get_driver(lut, DB_DATAD), d.find("r2"));
}

void set_dont_care(CDB_ATOM_NODE* ff) {
    cga_current_interface()->set_bool_data(ff, CGA_FF_POWER_UP_DONT_CARE, true);
}

TEST(Moves, HandOnPowerUpDontCareOnlyWhenAllRegistersHaveIt) {
    for (const bool all : {true, false}) {
        SCENE d;
        CDB_ATOM_NODE* there = d.reg("there", d.a, {d.clk});
        d.output("z", there);
        CDB_ATOM_NODE* cell = d.before("A & B", {{d.clk}, {d.clk}});
        // If not all are marked, "there" is simply marked twice and "r1" stays unmarked.
        for (CDB_ATOM_NODE* ff : {there, d.find("r0"), all ? d.find("r1") : there}) set_dont_care(ff);
        RETIMING_MOVES r(d);
        ASSERT_TRUE(r.backward(cell));
        // Even "there", which was marked itself, must lose the mark once it also stands for a
        // register whose start value matters.
        for (const DB_INPUT_PORT_TYPE port : {DB_DATAA, DB_DATAB})
            EXPECT_EQ(r.registry.GetFlop(get_driver(cell, port))->IsPowerUpDontCare(), all);
    }
}

TEST(Moves, CountACycleForwardOfRegistersWhosePowerUpDoesNotMatter) {
    for (const bool dont_care : {true, false}) {
        SCENE d;
        const ATOM_CONTROLS controls{d.clock("timed", 200)};
        CDB_ATOM_NODE* cell = d.behind("A & B", controls, controls);
        d.output("z", d.reg("end", add_logic(d, "deep", cell, 3), controls));
        set_dont_care(d.find("ra"));
        // One register with a start value that matters is enough to keep the count at 0.
        if (dont_care) set_dont_care(d.find("rb"));
        RETIMING_MOVES r(d, KORA_PRE_APL_BLE);
        // Looked up before the move, because "ra" has no other load and may be gone afterwards.
        const int domain = r.registry.GetFlop(d.find("ra"))->get_domain_id();
        ASSERT_TRUE(r.forward(cell));
        EXPECT_EQ(r.context.design->get_ccycle_cnt(cell, domain), dont_care ? 1 : 0);
    }
}

// The table gives 1 for zeros. Its mask is left alone only where nothing but the first cycle can tell.
void expect_inversion_only_with_a_clear(bool are_dont_care) {
    for (const bool forward : {FORWARD, BACKWARD}) {
        // The last value is no port but stands for a design without a clear, which makes six cases
        // with the two directions.
        for (const DB_INPUT_PORT_TYPE clear : {DB_ACLR, DB_SCLR, DB_MAX_INPUT_PORT_TYPE}) {
            SCENE d;
            const ATOM_CONTROLS controls{d.clk, OPEN, clear == DB_ACLR ? d.c : OPEN,
                                         clear == DB_SCLR ? d.c : OPEN};
            CDB_ATOM_NODE* cell =
                forward ? d.behind("!A | B", controls, controls) : d.before("!A | B", {controls});
            for (CDB_ATOM_NODE* atom : d.netlist()->nodes(CDB_TRAVERSE::FLAT)) {
                if (are_dont_care && atom->is_ff()) set_dont_care(atom);
            }
            RETIMING_MOVES r(d);
            SCOPED_TRACE(testing::Message() << "forward " << forward << ", clear " << clear);
            ASSERT_TRUE(r.move(cell, forward));
            // Compared from the second cycle on, all cases must agree.
            EXPECT_EQ(r.find_fault(/*first_cycle=*/2), "");
            // A synchronous clear that is folded becomes ordinary logic, so the expectation about
            // the first cycle does not hold for it.
            const bool is_folded = clear == DB_SCLR && r.context.settings.demux_all;
            if (!is_folded) {
                // Without a clear the table stays as it is: its output was !0 | 0 = 1 at power-up,
                // and the moved register starts at 0. With a clear that difference would come back
                // at each clearing, so the inverse has to be stored and even the first cycle
                // agrees.
                EXPECT_EQ(r.find_fault() == "", clear != DB_MAX_INPUT_PORT_TYPE);
            }
        }
    }
}

TEST(Moves, IgnoreTheInitialStateWhenToldToButNeverAClear) {
    if (!restart_with_settings("kora_rtm_ignore_initial_state = on")) return;
    expect_inversion_only_with_a_clear(/*are_dont_care=*/false);
}

// Each crossing would make a new inverter to cross, for ever.
TEST(Moves, CrossAnInverterOnlyWithoutAClear) {
    if (!restart_with_settings("kora_rtm_ignore_initial_state = on")) return;
    for (const bool forward : {FORWARD, BACKWARD}) {
        for (const bool has_clear : {false, true}) {
            SCENE d;
            const ATOM_CONTROLS controls{d.clk, OPEN, has_clear ? d.c : OPEN};
            CDB_ATOM_NODE* cell = d.lut("f", "!A", {d.reg("in", d.a, controls)});
            d.output("y", d.reg("out", cell, controls));
            // Without a clear the start value is ignored and the inverter is crossed unchanged.
            // With one, the register would have to clear to 1, which takes a stored inverse and
            // thus a new inverter.
            EXPECT_EQ(RETIMING_MOVES(d).move(cell, forward), !has_clear);
        }
    }
}

TEST(Moves, IgnoreADontCareStateInHybridModeButNeverAClear) {
    set({{"kora_rtm_enable_ccycle_hybrid_retiming", "on"}});
    expect_inversion_only_with_a_clear(/*are_dont_care=*/true);
}

TEST(Moves, PutRegistersBetweenCellAndDriver) {
    const struct {
        // Switched off, the new register joins a driver that is a cell, but stays at the cell if
        // the driver is a pin. Switched on, it goes at most 9 columns towards the driver, as the
        // rows with 12 and 30 show.
        const char* along_wire;
        bool driver_is_cell;
        int distance, expected;  // from the cell
        const char* reach = "";
    } rows[] = {
        {"off", true, 30, 30}, {"off", false, 30, 0}, {"on", true, 5, 5},   {"on", true, 12, 9},
        {"on", true, 30, 9},   {"on", false, 12, 0},  {"on", false, 30, 9}, {"on", true, 30, 0, "-100"},
    };
    for (const auto& row : rows) {
        set({{"kora_retime_along_wire", row.along_wire}, {"kora_wire_retime_distant", row.reach}});
        SCENE d;
        d.set_grid(80, 20);
        CDB_ATOM_NODE* cell = d.before("A & B", {{d.clk}});
        CDB_ATOM_NODE* driver = row.driver_is_cell ? d.lut("driver", "A & B", {d.c, d.e}) : d.a.atom();
        d.connect(cell, DB_DATAA, driver);
        RETIMING_MOVES r(d);
        // Placed after `r` is built, so these are the positions that the move starts from.
        driver->set_placement(2, 4);
        cell->set_placement(float(2 + row.distance), 4);
        ASSERT_TRUE(r.backward(cell));
        // The distance may lie anywhere from `expected` to one more. For the fourth row the cell
        // is at 14 and the register must be between 4 and 5.
        EXPECT_NEAR(cell->get_x() - get_driver(cell, DB_DATAA)->get_x(), row.expected + 0.5, 0.5)
            << &row - rows;
    }
}

TEST(Moves, KeepNewRegistersInTheRegionOfTheOld) {
    for (const KORA_STRATEGY_TYPE stage : {KORA_POST_APL_BLE, KORA_POST_QUENCH}) {
        SCENE d;
        d.set_grid(30, 30);
        CDB_ATOM_NODE* cell = d.behind("A & B", {d.clk}, {d.clk});
        // The cell is far outside the region, so a new register cannot both join it and obey its
        // constraint.
        d.place(cell, 20, 20);
        d.confine({d.find("ra"), d.find("rb")}, 2, 2, 5, 5);
        RETIMING_MOVES r(d, stage);
        EXPECT_EQ(r.forward(cell), stage == KORA_POST_APL_BLE);  // later it would join the cell in its LAB
        EXPECT_EQ(r.find_fault(), "");
    }
}

TEST(Moves, KeepNewRegistersOutOfTheEmptyCornerOfARegion) {
    SCENE d;
    d.set_grid(30, 30);
    CDB_ATOM_NODE* cell = d.behind("A & B", {d.clk}, {d.clk});
    d.place(cell, 20, 20);
    RETIMING_MOVES r(d);
    // The first two boxes form an L. Pulling (20, 20) into the box around them would give (10,
    // 12), which belongs to neither.
    const KTL::BBOX_2D<int> beyond_grid = {20, 30, 25, 31};
    FITCC_ENV::s_env->get_snipa_region_list()->add_region(0, {{1, 1, 10, 2}, {1, 1, 2, 12}, beyond_grid},
                                                          /*floating=*/false);
    // Both registers get the same constraint, so the merged one inherits a single region.
    for (const char* name : {"ra", "rb"}) {
        FITCC_ENV::s_env->get_design()->add_atom_location_constraint(
            d.find(name)->get_id(), {FMAIN_FLOATING_CONSTRAINT(0), FMAIN_REGION_LOCK}, FMAIN_REGION_LOCK);
    }
    ASSERT_TRUE(r.forward(cell));
    // The nearest points of the two arms are (10, 2) and (2, 12). They are 10 + 18 = 28 and 18 + 8
    // = 26 steps from the cell, so the second wins.
    EXPECT_EQ(kora_get_placement(r.atoms_named("RTM").at(0)), (KORA_GRID_POINT{2, 12}));
    EXPECT_EQ(r.find_fault(), "");
}

TEST(Moves, CopyARegisterThatIsTooFarAwayToBeShared) {
    for (const char* dup : {"off", "on"}) {
        set({{"kora_rtm_dup_bwd_flops", dup}});
        SCENE d;
        d.set_grid(80, 20);
        const ATOM_CONTROLS controls{d.clock("timed", 200)};
        // Three levels in front of the table and none behind "r" give the backward move something
        // to gain.
        const ATOM_SIGNAL deep = add_logic(d, "deep", d.reg("start", d.a, controls), 3, d.c);
        const ATOM_SIGNAL near = d.reg("near", d.b, controls);
        CDB_ATOM_NODE* cell = d.lut("f", "A & B", {deep, near});
        d.output("y", d.reg("end", d.reg("r", cell, controls), controls));
        for (CDB_ATOM_NODE* atom : d.netlist()->nodes(CDB_TRAVERSE::FLAT)) {
            if (!atom->is_pin()) d.place(atom, 5, 5);
        }
        // Made after the loop, so that it is not placed with the others. It already holds what the
        // move needs at B, but 65 columns away.
        CDB_ATOM_NODE* far = d.reg("far", near, controls);
        d.output("z", far);
        d.place(far, 70, 5);
        RETIMING_MOVES r(d);
        EXPECT_EQ(r.backward(cell), dup == std::string("on"));
        // This holds in both cases: a refused move leaves "near" at B, and a kept one puts a
        // nearer copy there.
        EXPECT_NE(get_driver(cell, DB_DATAB), far);
        EXPECT_EQ(r.find_fault(), "");
    }
}

TEST(Moves, LeaveVerilogOnlyOfThoseThatAreKept) {
    RETIMING_LINES lines;
    SCRATCH_FOLDER folder;
    // The dump goes to "vdump" below the current folder, so the process has to move into the
    // scratch folder first.
    std::filesystem::current_path(folder.path());
    set({{"kora_rtm_dump_verilog", "on"},
         {"kora_rtm_freeze_lut_count", "on"},
         {"kora_check_slack_discontinuity", "on"}});
    SCENE d;
    // The enable on "g1" would need a folding table, which the frozen count forbids. The other
    // table needs none and can be crossed.
    CDB_ATOM_NODE* refused = d.lut("g", "A & B", {d.reg("g1", d.c, {d.clk, d.e}), d.reg("g2", d.a, {d.clk})});
    d.output("z", refused);
    CDB_ATOM_NODE* kept = d.before("A & B", {{d.clk}});
    RETIMING_MOVES r(d);
    EXPECT_FALSE(r.forward(refused));
    EXPECT_TRUE(r.backward(kept));

    std::vector<std::string> files;
    for (const auto& file : std::filesystem::directory_iterator("vdump")) files.push_back(file.path());
    // One pair of files, from the kept move. The refused one came first and must have left nothing
    // behind.
    EXPECT_THAT(files, testing::UnorderedElementsAre(EndsWith("_orig.v"), EndsWith("_retimed.v")));
    EXPECT_THAT(lines.take(), Contains("Check-slack OK (try_cnt: 1)"));
}

// The register "there" and the table "load" are no neighbours of the cell, and a dump that passed them by
// would end at the pin "e".
TEST(Moves, DumpWhatTheyJoinToTheCell) {
    SCRATCH_FOLDER folder;
    std::filesystem::current_path(folder.path());
    set({{"kora_rtm_dump_verilog", "on"}});
    const std::pair<bool, BUILD> rows[] = {
        {BACKWARD,
         [](SCENE& d) {
             const ATOM_SIGNAL q = d.reg("q", d.c, {d.clk});
             // "there" holds the same signal as the register that the move needs at A, so it can
             // be shared. Its synchronous data comes from the pin e although it has no load
             // signal.
             d.output("z", d.reg("there", q, {.clock = d.clk, .sync_data = d.e}));
             CDB_ATOM_NODE* cell = d.lut("f", "A & B", {q, d.reg("p", d.b, {d.clk})});
             d.output("y", d.lut("next", "!A", {d.reg("r", cell, {d.clk})}));
             return cell;
         }},
        {FORWARD,
         [](SCENE& d) {
             // This table drives only the load control of "ra". Folding that control makes it a
             // source of the logic in front of the cell.
             const ATOM_SIGNAL load = d.lut("load", "A & B", {d.reg("q", d.e, {d.clk}), d.c});
             return d.behind("A & B", {.clock = d.clk, .sync_load = load, .sync_data = d.b}, {d.clk});
         }},
    };
    for (const auto& [forward, build] : rows) {
        SCOPED_TRACE(forward);
        SCENE d;
        CDB_ATOM_NODE* cell = build(d);
        RETIMING_MOVES r(d);
        EXPECT_TRUE(r.move(cell, forward));
        EXPECT_EQ(r.find_fault(), "");
    }
}

TEST(Snapshots, TheWorstSlacksDecideAndElseNeitherMarginMayFall) {
    const KORA_RTM_STATE_COST last{-100, 20, 30};
    EXPECT_TRUE(last.IsAtLeastAsGoodAs(last));
    // A gain of 1 in the worst slack outweighs the loss of both margins.
    EXPECT_TRUE((KORA_RTM_STATE_COST{-99, 0, 0}).IsAtLeastAsGoodAs(last));
    EXPECT_FALSE((KORA_RTM_STATE_COST{-101, 500, 500}).IsAtLeastAsGoodAs(last));
    // With equal worst slacks, 19 against 20 is enough to lose, however much the other margin
    // gains.
    EXPECT_FALSE((KORA_RTM_STATE_COST{-100, 19, 500}).IsAtLeastAsGoodAs(last));
    EXPECT_FALSE((KORA_RTM_STATE_COST{-100, 500, 29}).IsAtLeastAsGoodAs(last));
}

}  // namespace
