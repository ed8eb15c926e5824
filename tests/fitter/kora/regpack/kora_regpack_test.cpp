/*
 * Checks the pass that shifts registers between the stages of a DSP block and moves them out into
 * ordinary registers in front of it or behind it. BLOCK builds such a block from a string of
 * stages and reads the string back after the pass. The fixture's run() opens the stage, runs the
 * pass and compares simulation, placement and timing with the state before, so blocks and settings
 * must be ready by then. The table of refusals takes another way: it asks the rules directly and
 * compares the debug lines that explain the answers.
 */
#include "fitter/kora/h/kora_regpack.h"

#include <functional>

#include "fitter/kora/h/kora_strategy.h"
#include "fitter/kora/regpack/kora_mac.h"
#include "host/common/hdb.h"
#include "host/fitter/fitter_placement_check.h"
#include "host/samples/atom_sample.h"
#include "host/simulate/atom_simulator.h"
#include "tests/fitter/kora/support/debug_lines.h"
#include "tests/fitter/kora/support/trick_fixture.h"

using testing::Contains;
using testing::HasSubstr;

namespace {

constexpr int WIDTH = 3;
constexpr int DSP_COLUMN = 14;

// Turns the setting on by itself, so a test of the pass while it is off has to call KORA_REGPACK
// directly. A true from Run() does not mean that anything changed: the KELVO test gets it too.
void run_pass() {
    cfg_set_value("kora_regpack", "on");
    KORA_STRATEGY strategy(KORA_POST_APL_BLE, KORA_STRATEGY::EMPTY);
    EXPECT_TRUE(KORA_REGPACK(&strategy, KORA_ALL_DOMAINS).Run());
}

// A DSP block whose three clocks are one signal with three enables. Its stages are written from the inputs to
// the outputs, each as the number of its clock or "-".
class BLOCK {
public:
    // Position 0 of the string is for the input registers, 1 and 2 are for the pipeline and 3 is
    // for the output registers, so "0-12" leaves stage 1 empty. The LUT counts lengthen the path
    // of operand a or of the result; operand b comes straight from its registers.
    BLOCK(ATOM_DESIGN& design, CDB_ATOM_NODE* clock, const std::string& name, const std::string& stages,
          int input_luts = 0, int output_luts = 0)
        : d(design), clk(clock), m_name(name) {
        mac = d.dsp(name, make_operand("a", input_luts), make_operand("b", 0));
        clear = d.input(name + "_clear");
        // One clock signal on three pins, but an enable for each. Registers with different digits
        // load under different conditions, so swapping two of them changes what the block does.
        for (int i = 0; i < 3; ++i) {
            d.connect(mac, DB_CLOCK, clk, i);
            d.connect(mac, DB_ENA, d.input(name + "_enable" + std::to_string(i)), i);
        }
        // Both clears get the same signal, since a register that goes from stage 1 to the inputs
        // changes from the second clear to the first.
        for (int i = 0; i < 2; ++i) d.connect(mac, DB_ACLR, clear, i);
        ATOM_BUS result = d.outputs_of(mac, DB_RESULTA, 2 * WIDTH);
        d.outputs(name + "_y", d.regs(name + "_q", add_luts("out", result, output_luts), {clk}));

        // 0 means no register, so digits are shifted by one: '-' gives 0, '0' gives 1 and '2'
        // gives 3. get_stages() undoes this.
        const auto code = [&](int stage) {
            return CDB_MAC_CLK_ENUM(stages[stage] == '-' ? 0 : stages[stage] - '0' + 1);
        };
        for (int stage = 0; stage < 3; ++stage) util.set_input_port_clock(mac, DB_AX, code(stage), stage);
        util.set_input_port_clock(mac, DB_AY, code(0), 0);
        util.set_output_port_clock(mac, DB_RESULTA, code(3));
    }

    // Looks at AX for stage 0 and at RESULTA for stage 3. The clocks of AY, BX, BY and RESULTB do
    // not show in the string, so rows that change those rely on the simulation and the register
    // counts.
    std::string get_stages() const {
        const KORA_MAC view(mac);
        std::string stages;
        for (const int code : {view.get_port_clock(DB_AX), view.get_clock(1), view.get_clock(2),
                               view.get_port_clock(DB_RESULTA)})
            stages += code ? char('0' + code - 1) : '-';
        return stages;
    }

    // The block stands in column 14. A region of that column alone has no room for registers
    // outside the block, while one column more lets them in.
    void confine_to_columns(int first, int last) {
        d.place(mac, DSP_COLUMN, 2);
        d.confine({mac}, first, 1, last, 10);
    }

    void use_parameter(CGA_ENUM_DATA_ENUM id) {
        cga_current_interface()->set_enum_data(mac, id, CDB_MAC_CLK_0);
    }

    ATOM_DESIGN& d;
    CDB_ATOM_NODE* clk;
    CDB_ATOM_NODE* mac;
    CDB_ATOM_NODE* clear;
    CUT_MAC_UNIFIED_UTIL util;

private:
    ATOM_BUS make_operand(const std::string& name, int luts) {
        return add_luts(name, d.regs(m_name + name + "_q", d.inputs(m_name + name, WIDTH), {clk}), luts);
    }

    // Adds one inverter per bit and level; with 0 levels the bus comes back as it was. An odd
    // number inverts the value, which does no harm because a design is compared with itself before
    // the pass.
    ATOM_BUS add_luts(const std::string& name, ATOM_BUS bus, int levels) {
        for (int level = 0; level < levels; ++level) {
            for (size_t i = 0; i < bus.size(); ++i)
                bus[i] =
                    d.lut(stl_sprintf("%s%s_%d_%zu", m_name.c_str(), name.c_str(), level, i), "!A", {bus[i]});
        }
        return bus;
    }

    std::string m_name;
};

class KORA_REGPACK_TEST : public TRICK_FIXTURE {
protected:
    // Runs the pass, and sees to it that the design does what it did and that timing has followed.
    std::vector<std::string> run() {
        begin();
        // Made between begin() and the pass, as is the placement check, so that both hold the
        // state to compare with.
        ATOM_SIMULATOR before(d.netlist());
        const FITTER_PLACEMENT_CHECK placement;
        DEBUG_LINES lines;
        run_pass();
        EXPECT_EQ(find_difference(before, d.netlist()), "");
        EXPECT_EQ(placement.find_fault(), "");
        // The timing that the pass left must equal the timing after all delays are annotated
        // afresh. A delay on the worst path that was not updated shows up here.
        const int wns = get_wns();
        d.fitter()->annotate_delays();
        EXPECT_EQ(get_wns(), wns);
        return lines.take();
    }

    int count_registers(const char* name) {
        int count = 0;
        for (const CDB_ATOM_NODE* atom : d.netlist()->nodes(CDB_TRAVERSE::FLAT))
            count += atom->is_ff() && atom->get_string_hpath().find(name) != std::string::npos;
        return count;
    }
};

TEST_F(KORA_REGPACK_TEST, registers_move_to_the_edges_and_keep_their_order) {
    // These are all sixteen ways to fill four stages. One register stays where it is, and two end
    // up at the inputs and the outputs. With three, the middle one may sit in stage 1 or 2: "-012"
    // becomes "01-2", but "01-2" becomes "0-12".
    const std::pair<const char*, const char*> cases[] = {
        {"----", "----"}, {"---0", "---0"}, {"--0-", "--0-"}, {"--01", "0--1"},
        {"-0--", "-0--"}, {"-0-1", "0--1"}, {"-01-", "0--1"}, {"-012", "01-2"},
        {"0---", "0---"}, {"0--1", "0--1"}, {"0-1-", "0--1"}, {"0-12", "0-12"},
        {"01--", "0--1"}, {"01-2", "0-12"}, {"012-", "01-2"}, {"0120", "0120"},
    };
    std::vector<BLOCK> blocks;
    for (const auto& [before, after] : cases)
        blocks.emplace_back(d, clk, stl_sprintf("m%zu", blocks.size()), before);
    run();
    for (size_t i = 0; i < blocks.size(); ++i)
        EXPECT_EQ(blocks[i].get_stages(), cases[i].second) << cases[i].first;
}

// The first clear can be absent in two ways: a pin without a signal, or no pin at all. In both,
// the move from stage 1 to stage 0 must bring the block's clear to that pin, or the moved register
// would no longer be cleared.
TEST_F(KORA_REGPACK_TEST, registers_that_move_to_the_inputs_take_their_clear_along) {
    const BLOCK open(d, clk, "open", "-0-1"), missing(d, clk, "missing", "-0-1");
    d.connect(open.mac, DB_ACLR, {}, 0);
    CDB_ATOM_ITERM* clr0 = input(missing.mac, DB_ACLR);
    clr0->unlink();
    // The slot is emptied before the delete, or the node would keep a pointer to freed memory.
    missing.mac->set_ordered_input_term(nullptr, clr0->get_slot());
    delete clr0;
    run();
    for (const BLOCK* block : {&open, &missing}) {
        EXPECT_EQ(block->get_stages(), "0--1");
        EXPECT_EQ(driver(block->mac, DB_ACLR), block->clear);
    }
}

// One block and what must come of it. In "forward", "0-12" with six LUTs behind it loses its
// output registers to ordinary ones, and the register of stage 2 takes their place, which gives
// "0--1".
struct UNPACKING {
    const char* name;
    const char* before;
    // The side with the long chain is the one that gets registers: 1 level against 20 sends two
    // stages forward, 6 against 6 sends one each way.
    int input_luts, output_luts;
    const char* after;
    // The result has 2 * WIDTH bits, and so have the two operands together, hence 6 for each stage
    // that leaves. The open bit of AX adds one and makes 7, a bit tied to 0 adds none, and RESULTB
    // brings its own WIDTH, which makes 9.
    int input_registers, output_registers;
    std::function<void(BLOCK&)> prepare = {};
};

const UNPACKING UNPACKINGS[] = {
    {"forward", "0-12", 0, 6, "0--1", 0, 2 * WIDTH},
    {"forward_twice", "0120", 0, 6, "0--1", 0, 4 * WIDTH},
    {"backward", "0-12", 6, 0, "1--2", 2 * WIDTH, 0},
    {"backward_twice", "0120", 6, 0, "2--0", 4 * WIDTH, 0},
    {"both_ways", "0120", 6, 6, "1--2", 2 * WIDTH, 2 * WIDTH},
    {"only_the_critical_side", "0120", 1, 20, "0--1", 0, 4 * WIDTH},
    {"clear_at_once", "0120", 6, 6, "1--2", 2 * WIDTH, 2 * WIDTH,
     [](BLOCK& b) { b.util.set_clear_type(b.mac, CUT_MAC_UNIFIED_UTIL::ASYNC_CLEAR_TYPE); }},
    {"ports_with_different_enables", "0-12", 6, 0, "1--2", 2 * WIDTH, 0,
     [](BLOCK& b) { b.util.set_input_port_clock(b.mac, DB_AY, CDB_MAC_CLK_2, 0); }},
    {"inverted_controls", "0120", 6, 6, "1--2", 2 * WIDTH, 2 * WIDTH,
     [](BLOCK& b) {
         // The new registers must take over the inversion of clear and enable, which the
         // simulation in run() checks.
         for (int i = 0; i < 2; ++i) b.d.connect(b.mac, DB_ACLR, !ATOM_SIGNAL(b.clear), i);
         b.mac->get_input_term_by_type(DB_ENA)->set_inverted(true);
     }},
    {"never_enabled", "0-12", 0, 6, "0--1", 0, 2 * WIDTH,
     [](BLOCK& b) { b.d.connect(b.mac, DB_ENA, ATOM_SIGNAL::gnd(), 2); }},
    {"always_cleared", "0-12", 0, 6, "0--1", 0, 2 * WIDTH,
     [](BLOCK& b) { b.d.connect(b.mac, DB_ACLR, ATOM_SIGNAL::vcc(), 1); }},
    {"inputs_with_another_clear", "0-12", 0, 6, "0--1", 0, 2 * WIDTH,
     [](BLOCK& b) { b.d.connect(b.mac, DB_ACLR, b.d.input("other_clear"), 0); }},
    {"falling_edge", "0120", 6, 6, "1--2", 2 * WIDTH, 2 * WIDTH,
     [](BLOCK& b) {
         // All three are inverted, since the rules take a single inverted pin for a second clock.
         for (int i = 0; i < 3; ++i) b.d.connect(b.mac, DB_CLOCK, !ATOM_SIGNAL(b.clk), i);
     }},
    {"second_product", "0-12", 0, 6, "0--1", 0, 3 * WIDTH,
     [](BLOCK& b) {
         // RESULTB is registered under clock 0 and RESULTA under clock 2, so each unpacked
         // register must follow the enable of its own port.
         for (const DB_INPUT_PORT_TYPE port : {DB_BX, DB_BY}) {
             b.d.connect(b.mac, port, b.d.input("p" + std::to_string(port)));
             b.util.set_input_port_clock(b.mac, port, CDB_MAC_CLK_1, 0);
         }
         b.d.outputs("second", b.d.outputs_of(b.mac, DB_RESULTB, WIDTH));
         b.util.set_output_port_clock(b.mac, DB_RESULTB, CDB_MAC_CLK_0);
     }},
    {"open_bit", "0-12", 6, 0, "1--2", 2 * WIDTH + 1, 0,
     [](BLOCK& b) { b.d.connect(b.mac, DB_AX, {}, WIDTH); }},
    {"held_in_its_column", "0-12", 0, 6, "0-12", 0, 0,
     [](BLOCK& b) { b.confine_to_columns(DSP_COLUMN, DSP_COLUMN); }},
    {"in_a_region_with_labs", "0-12", 0, 6, "0--1", 0, 2 * WIDTH,
     [](BLOCK& b) { b.confine_to_columns(DSP_COLUMN, DSP_COLUMN + 1); }},
    {"bit_tied_to_0", "0-12", 6, 0, "1--2", 2 * WIDTH, 0,
     [](BLOCK& b) { b.d.connect(b.mac, DB_AX, ATOM_SIGNAL::gnd(), WIDTH); }},
    {"taint_mode", "0120", 6, 6, "1--2", 2 * WIDTH, 2 * WIDTH,
     [](BLOCK&) { cfg_set_value("kora_use_tdc_taint", "on"); }},
    {"margin_at_the_threshold", "0-12", 0, 6, "0-12", 0, 0,
     [](BLOCK&) { cfg_set_value("kora_regpack_output_threshold", "0"); }},
    {"fast_block_keeps_one", "0120", 0, 6, "01-2", 0, 2 * WIDTH,
     [](BLOCK&) { cfg_set_value("kora_regpack_fmax_threshold_2_level", "10"); }},
    {"very_fast_block_keeps_both", "0120", 0, 6, "0120", 0, 0,
     [](BLOCK&) { cfg_set_value("kora_regpack_fmax_threshold_3_level", "10"); }},
};

class KORA_REGPACK_UNPACKING : public KORA_REGPACK_TEST, public testing::WithParamInterface<UNPACKING> {};

TEST_P(KORA_REGPACK_UNPACKING, keeps_the_function) {
    const UNPACKING& c = GetParam();
    BLOCK block(d, clk, "m", c.before, c.input_luts, c.output_luts);
    cfg_set_value("kora_regpack_input_threshold", "3000");
    // Comes after the block and the common threshold, so a row has the last word on wiring and
    // settings.
    if (c.prepare) c.prepare(block);
    run();
    EXPECT_EQ(block.get_stages(), c.after);
    EXPECT_EQ(count_registers("DSP_UNPACK"), c.input_registers);
    EXPECT_EQ(count_registers("REG_UNPACK"), c.output_registers);
    end();
    // The new registers must also go into legal labs once the stage has ended.
    EXPECT_TRUE(d.fitter()->build_labs());
}

INSTANTIATE_TEST_SUITE_P(, KORA_REGPACK_UNPACKING, testing::ValuesIn(UNPACKINGS),
                         [](const auto& info) { return info.param.name; });

TEST_F(KORA_REGPACK_TEST, a_clock_that_is_in_time_needs_no_unpacking) {
    // With a period of 20000 the margin behind the block lies between 10000 and 19999, which is
    // what the pattern accepts.
    const BLOCK block(d, d.clock("slow", 20000), "m", "0-12", 0, 2);
    EXPECT_THAT(run(), Contains(testing::ContainsRegex("^Rejected: output margin 1[0-9]{4} is too large")));
    EXPECT_EQ(block.get_stages(), "0-12");
}

TEST_F(KORA_REGPACK_TEST, works_once_and_only_when_asked) {
    const BLOCK block(d, clk, "m", "01--");
    begin();
    KORA_REGPACK(nullptr, KORA_ALL_DOMAINS).Run();
    EXPECT_EQ(block.get_stages(), "01--");
    run_pass();
    EXPECT_EQ(block.get_stages(), "0--1");
    // Listens from after the first pass: the second must find nothing to try, not even something
    // to reject.
    DEBUG_LINES lines;
    run_pass();
    EXPECT_THAT(lines.take(), testing::IsEmpty());
}

// Works without the fixture, so it opens the stage and the session itself. In the fixture's design
// "01--" becomes "0--1"; here it must stay.
TEST(KORA_REGPACK_FAMILIES, only_those_with_such_blocks) {
    ATOM_DESIGN d(DEV_FAMILY_KELVO);
    const BLOCK block(d, d.clock("clk", 1000), "m", "01--");
    d.begin_stage(KORA_POST_APL_BLE);
    const KORA_SESSION session(KORA_POST_APL_BLE);
    run_pass();
    EXPECT_EQ(block.get_stages(), "01--");
}

TEST(KORA_REGPACK_SAMPLE, is_changed_and_simulates_the_same) {
    ATOM_DESIGN d;
    make_atom_sample(d, 3000, 1);
    d.begin_stage(KORA_POST_APL_BLE);
    ATOM_SIMULATOR before(d.netlist());
    const KORA_SESSION session(KORA_POST_APL_BLE);
    DEBUG_LINES lines;
    run_pass();
    // The comparison below would also succeed if nothing had been changed; this line proves that
    // something was.
    EXPECT_THAT(lines.take(), Contains(HasSubstr("is accepted!")));
    EXPECT_EQ(find_difference(before, d.netlist()), "");
}

// One question to the rules: a move from stage to stage, or where `to` is a direction, an unpacking.
struct REFUSAL {
    const char* stages;
    int from, to;
    const char* line;  // null: none
    std::function<void(BLOCK&)> prepare = {};
};
// Negative, so that they cannot be mistaken for a stage; the test tells the two kinds of question
// apart by that.
constexpr int BACKWARD = -1, FORWARD = -2;

// The new input is a signal of its own, so two pins that shared one signal now differ. The atom
// count keeps the names apart.
void connect_new_pin(BLOCK& b, DB_INPUT_PORT_TYPE port, int index) {
    b.d.connect(b.mac, port, b.d.input("pin" + std::to_string(b.d.atom_count())), index);
}

// Each row expects exactly its own line, so the first refusal must end the questioning. An
// inverted signal counts as a different one: inverting the third clock gives "multiple clocks",
// inverting one clear gives "CLR0 != CLR1".
const REFUSAL REFUSALS[] = {
    {"0--1", 1, 2, "Move Rejected: stage 1 is not enabled"},
    {"-0-1", 1, 0, "Move Rejected: stage 0 is enabled",
     [](BLOCK& b) { b.util.set_input_port_clock(b.mac, DB_AY, CDB_MAC_CLK_0, 0); }},
    {"-0-1", 1, 0, "Move Rejected: clock source is NULL", [](BLOCK& b) { b.d.connect(b.mac, DB_CLOCK, {}); }},
    {"-0-1", 1, 0, "Move Rejected: multiple clocks", [](BLOCK& b) { connect_new_pin(b, DB_CLOCK, 2); }},
    {"-0-1", 1, 0, "Move Rejected: CLR0 != CLR1", [](BLOCK& b) { connect_new_pin(b, DB_ACLR, 0); }},
    {"-0-1", 1, 0, "Move Rejected: accum_pipeline_clock is used",
     [](BLOCK& b) { b.use_parameter(CGA_MAC_FIRST_ACCUMULATE); }},
    {"01-2", 1, FORWARD, "Move Rejected: load_const_pipeline_clock is used",
     [](BLOCK& b) { b.use_parameter(CGA_MAC_FIRST_LOAD_CONST); }},
    {"0-12", 2, FORWARD, "Move Rejected: accum_2nd_pipeline_clock is used",
     [](BLOCK& b) { b.use_parameter(CGA_MAC_SECOND_ACCUMULATE); }},
    {"--01", 2, 0, "Move Rejected: load_const_2nd_pipeline_clock is used",
     [](BLOCK& b) { b.use_parameter(CGA_MAC_SECOND_LOAD_CONST); }},
    {"01-2", 1, 2, "Move Rejected: systolic and 2nd pipeline",
     [](BLOCK& b) { b.util.set_basic_mode(b.mac, 5); }},
    {"-0-1", 1, 0, "Move Rejected: 18x18_plus_36 and to_stage=0",
     [](BLOCK& b) { b.util.set_basic_mode(b.mac, 4); }},
    {"01--", 1, 3, "Move Rejected: chainout adder is used",
     [](BLOCK& b) { b.util.set_chainout(b.mac, true, false); }},
    {"01--", 1, 3, "Rejected: MAC cannot be modified", [](BLOCK& b) { b.mac->set_modifiable(false); }},
    {"01--", 1, 3, nullptr,
     [](BLOCK& b) { b.mac->get_instance_name()->set_option(ACF_DSP_DONT_TOUCH, ACF_VALUE_ALWAYS); }},
    {"0120", 3, FORWARD, "Rejected: stage is 3"},
    {"0--1", 2, FORWARD, "Rejected: stage 2 is not enabled"},
    {"--01", 2, FORWARD, "Rejected: 0 and 1 stages are not registered"},
    {"0-1-", 2, FORWARD, "Rejected: stage 3 is not registered"},
    {"0120", 2, BACKWARD, "Rejected: stage 1 is registered. Cannot unpack stage 2 backward"},
    {"01--", 1, BACKWARD, "Rejected: stage 2 or 3 are not registered"},
    {"01-2", 1, BACKWARD, "Rejected: stage 0 are not registered",
     [](BLOCK& b) { b.util.set_input_port_clock(b.mac, DB_AY, CDB_MAC_CLK_NONE, 0); }},
    {"0120", 1, FORWARD, "Rejected: stage 2 is registered. Cannot unpack stage 1 forward"},
    {"0-12", 2, FORWARD, "Rejected: multiple clocks",
     [](BLOCK& b) { b.d.connect(b.mac, DB_CLOCK, !ATOM_SIGNAL(b.clk), 2); }},
    {"0-12", 2, FORWARD, "Rejected: chainout accum is used",
     [](BLOCK& b) { b.util.set_chainout(b.mac, false, true); }},
    {"01-2", 1, BACKWARD, "Rejected: scanin is used", [](BLOCK& b) { connect_new_pin(b, DB_SCANIN, 1); }},
    {"01-2", 1, BACKWARD, "Rejected: scanout is used",
     [](BLOCK& b) { b.d.outputs("scan", b.d.outputs_of(b.mac, DB_SCANOUT, 1)); }},
    {"01-2", 1, BACKWARD, "Rejected: CLR0 != CLR1",
     [](BLOCK& b) { b.d.connect(b.mac, DB_ACLR, !ATOM_SIGNAL(b.clear)); }},
    {"01-2", 1, BACKWARD, "Rejected: DSP iterm is VCC",
     [](BLOCK& b) { b.d.connect(b.mac, DB_AY, ATOM_SIGNAL::vcc()); }},
    {"01-2", 1, BACKWARD, "Rejected: DSP iterm is inverted",
     [](BLOCK& b) { b.mac->get_input_term_by_type(DB_AX)->set_inverted(true); }},
};

TEST_F(KORA_REGPACK_TEST, each_rule_says_why_it_refuses) {
    std::vector<BLOCK> blocks;
    for (const REFUSAL& c : REFUSALS) {
        // The reference holds until the next emplace_back, which may move the blocks.
        BLOCK& block = blocks.emplace_back(d, clk, stl_sprintf("m%zu", blocks.size()), c.stages);
        if (c.prepare) c.prepare(block);
    }
    begin();
    const KORA_REGPACK pass(nullptr, KORA_ALL_DOMAINS);
    DEBUG_LINES lines;
    for (size_t i = 0; i < blocks.size(); ++i) {
        const REFUSAL& c = REFUSALS[i];
        const KORA_MAC mac(blocks[i].mac);
        const auto direction = c.to == FORWARD ? KORA_REGPACK::FORWARD : KORA_REGPACK::BACKWARD;
        // Timing is left out, so that the margins cannot refuse before the rule in question does.
        // For a move the direction is not used.
        EXPECT_FALSE(c.to >= 0 ? pass.can_move_pipeline(mac, c.from, c.to)
                               : pass.can_unpack_registers(mac, c.from, direction, /*check_timing=*/false));
        EXPECT_EQ(lines.take(), c.line ? std::vector<std::string>{c.line} : std::vector<std::string>()) << i;
    }
}

}  // namespace
