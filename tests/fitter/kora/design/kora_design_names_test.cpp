/*
 * Checks what KORA_DESIGN answers about single atoms and terminals: their names, ids and limits,
 * the nets that control a register, and what lies beyond a hierarchy boundary or next to a special
 * register. Questions that need timing, options or places go to the view of a session, which is
 * opened after the netlist is complete and begin_stage has run. The static ones work on the bare
 * netlist, so their tests open no session and may rewire the netlist between two calls.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "host/atoms/amm.h"
#include "host/common/hdb.h"
#include "host/common/khd.h"
#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_env.h"
#include "host/samples/atom_design.h"
#include "tests/fitter/kora/support/kora_session.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(KORA_DESIGN_NAMES, terminals_are_called_as_timing_calls_them) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL clk = d.clock("clk", 1000), x = d.input("x");
    // Puts the LUT into a box of its own, so that its input and output nets cross a hierarchy
    // boundary.
    d.enter("box");
    CDB_ATOM_NODE* lut = d.lut("f", "A", {x});
    d.leave();
    d.output("y", d.reg("q", lut, {clk}));
    d.begin_stage(KORA_POST_APL_BLE);
    KORA_SESSION session(KORA_POST_APL_BLE);
    const KORA_DESIGN* view = session.design();
    CDB_ATOM_ITERM* input = lut->get_input_term_by_type(DB_DATAA);
    const std::string root = d.facade()->get_namespace()->get_root()->get_hpath_to_root();

    // An atom's name starts at the root. The names that come from timing, below, leave the root
    // out and end with the port.
    EXPECT_EQ(KORA_DESIGN::get_name(lut), root + "|box|f");
    EXPECT_EQ(view->get_name(lut->get_own_oterm()), "box|f|combout");
    EXPECT_EQ(view->get_name(input), "box|f|dataa");
    EXPECT_EQ(view->get_name(static_cast<CDB_ATOM_OTERM*>(nullptr)), "NewLut");
    // Without a node in the timing graph: atom and port, and only the atom at a boundary.
    CDB_ATOM_NODE* unseen = d.utility()->create_atom(CDB_ATOM_TYPE_LCELL, DB_COMB_OUT, lut, "NEW");
    EXPECT_EQ(view->get_name(unseen->get_own_oterm()), root + "|box|f~NEW/combout");
    EXPECT_EQ(view->get_name(unseen->get_input_term_by_type(DB_DATAB)), root + "|box|f~NEW/datab");
    // A local source does not look beyond the box, so this is the boundary's terminal and not the
    // pin x. Its partner on the other side, below, is named after the box.
    CDB_ATOM_OTERM* pin = input->get_source(CDB_TRAVERSE::LOCAL);
    EXPECT_EQ(view->get_name(pin), KORA_DESIGN::get_name(pin->get_my_node()));
    EXPECT_EQ(view->get_name(cdb_hier_get_equivalent_iterm(pin)), root + "|box");
}

TEST(KORA_DESIGN_NAMES, partition_and_port_ids_need_partitions) {
    for (const bool has_partition : {false, true}) {
        SCOPED_TRACE(has_partition);
        ATOM_DESIGN d;
        CDB_ATOM_NODE* lut = d.lut("f", "A", {d.input("x")});
        d.output("y", lut);
        // Without a partition the ids set below are not kept and read back as -1; check_bp_info
        // has to pass in both cases.
        if (has_partition)
            KHD_ROOT::get()->get_partition_model("")->add_partition(lut->get_instance_name(), false);
        d.begin_stage(KORA_POST_APL_BLE);
        KORA_SESSION session(KORA_POST_APL_BLE);
        KORA_DESIGN* view = session.design();
        CDB_ATOM_ITERM* input = lut->get_input_term_by_type(DB_DATAA);
        view->set_partition_id(lut, 3);
        view->set_boundary_port_id(input, 4);
        view->set_boundary_port_id(lut->get_own_oterm(), 5);
        view->check_bp_info();
        EXPECT_EQ(view->get_partition_id(lut), has_partition ? 3 : -1);
        EXPECT_EQ(view->get_boundary_port_id(input), has_partition ? 4 : -1);
        EXPECT_EQ(view->get_boundary_port_id(lut->get_own_oterm()), has_partition ? 5 : -1);
        // An id alone does not make the atom's partition one of this kind.
        EXPECT_FALSE(view->is_atom_in_pr_partition(lut));
    }
}

TEST(KORA_DESIGN_NAMES, fanout_limits) {
    constexpr int UNSET = -1;
    const struct {
        // 0 is the answer for no limit. A set no_limit wins over a limit of 12, while one that is
        // set to false leaves the 12 in force; UNSET means that the option is not given at all.
        int no_limit, limit, expected;
    } rows[] = {{UNSET, UNSET, 0}, {UNSET, 12, 12}, {false, 12, 12}, {true, 12, 0}, {true, UNSET, 0}};
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        ATOM_DESIGN d;
        CDB_ATOM_NODE* lut = d.lut("f", "A", {d.input("x")});
        d.output("y", lut);
        if (row.no_limit != UNSET) lut->get_instance_name()->set_option(ACF_NO_FANOUT_LIMIT, row.no_limit);
        if (row.limit != UNSET) lut->get_instance_name()->set_option(ACF_MAX_FANOUT, row.limit);
        d.begin_stage(KORA_POST_APL_BLE);
        KORA_SESSION session(KORA_POST_APL_BLE);
        for (const bool with_node : {false, true})
            EXPECT_EQ(session.design()->get_max_fanout(lut->get_own_oterm(), with_node), row.expected);
    }
}

TEST(KORA_DESIGN_NAMES, clock_and_enable_of_registers) {
    ATOM_DESIGN d;
    // "open" is a signal without a driver, which leaves the port unconnected.
    const ATOM_SIGNAL clk = d.clock("clk", 1000), x = d.input("x"), open;
    const struct {
        CDB_ATOM_NODE* atom;
        bool is_clocked;
        // The enable is null when it is tied to VCC, and also for the register without a clock,
        // although x is connected there.
        CDB_ATOM_OTERM *clock, *enable;
    } rows[] = {
        {d.reg("plain", x, {clk}), true, clk.driver(), nullptr},
        {d.reg("enabled", x, {clk, x}), true, clk.driver(), x.driver()},
        {d.reg("always", x, {clk, ATOM_SIGNAL::vcc()}), true, clk.driver(), nullptr},
        {d.reg("unclocked", x, {open, x}), false, nullptr, nullptr},
        {d.lut("f", "A", {x}), false, nullptr, nullptr},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.atom->get_string_hpath());
        // Starts with a driver in both places, so that an expected null shows that the function
        // has cleared it.
        std::pair<CDB_ATOM_OTERM*, CDB_ATOM_OTERM*> found(x.driver(), x.driver());
        EXPECT_EQ(KORA_DESIGN::get_clken(row.atom, found), row.is_clocked);
        EXPECT_EQ(found, std::pair(row.clock, row.enable));
    }
    EXPECT_DEATH(KORA_DESIGN::get_pulse_width(rows[4].atom), "ff->is_ff\\(\\)");
}

//                 a1 > l1          in > A, a1 > ...
//   x > A - - < a2 > B - - > b1 > l2, b2 > A (a loop), b3 > l3
//                 a3 > l4
TEST(KORA_DESIGN_NAMES, walks_across_boundaries_end_in_loops) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL x = d.input("x");
    // Pairing the two terminals is what lets a walk pass from one side of the boundary to the
    // other.
    const auto make_boundary = [&](const char* name) {
        CDB_ATOM_NODE* atom =
            d.netlist()->create_atom(CDB_ATOM_TYPE_BOUNDARY, d.facade()->get_namespace()->get_name(name));
        cdb_hier_pair(atom->add_input_term(DB_PIN_IN), atom->add_output_term(DB_PIN_OUT));
        return atom;
    };
    CDB_ATOM_NODE* a = make_boundary("a");
    CDB_ATOM_NODE* b = make_boundary("b");
    CDB_ATOM_OTERM* a_out = a->get_single_oterm();
    CDB_ATOM_OTERM* b_out = b->get_single_oterm();
    std::vector<CDB_ATOM_ITERM*> loads;
    const auto add_load = [&](CDB_ATOM_OTERM* driver) {
        CDB_ATOM_NODE* lut = d.lut("l" + std::to_string(loads.size()), "A", {driver});
        loads.push_back(lut->get_input_term_by_type(DB_DATAA));
    };
    // The order of these calls is the fanout order that the walks follow. loads[0] and loads[3]
    // hang on a, loads[1] and loads[2] on b, with b's input and the way back to a in between.
    add_load(a_out);
    d.connect(b, DB_PIN_IN, a_out);
    add_load(b_out);
    d.connect(a, DB_PIN_IN, b_out);
    add_load(b_out);
    add_load(a_out);

    CDB_ATOM_ITERM* a_in = a->get_input_term_by_type(DB_PIN_IN);
    std::vector<CDB_ATOM_ITERM*> found;
    // The walk takes l1, enters b for l2, meets a again and goes no further there, then takes l3
    // and, back at a, l4.
    KORA_DESIGN::get_rightside_loads(a_in, found);
    EXPECT_EQ(found, loads);  // depth first, in fanout order
    // The loads are appended, so the entry put in before stays in front. This walk keeps to one
    // level and lists b's input instead of passing through it.
    found = {a_in};
    KORA_DESIGN::get_local_loads(a_out, found);
    EXPECT_THAT(found, ElementsAre(a_in, loads[0], b->get_input_term_by_type(DB_PIN_IN), loads[3]));

    // Driven from outside, there is a driver to the left.
    d.connect(a, DB_PIN_IN, x);
    EXPECT_EQ(KORA_DESIGN::get_leftside_driver(b_out), x.driver());
    d.connect(a, DB_PIN_IN, {});
    EXPECT_EQ(KORA_DESIGN::get_leftside_driver(a_out), nullptr);

    // Both walks must start at a hierarchy boundary; a plain pin or a LUT's input ends the
    // process.
    EXPECT_DEATH(KORA_DESIGN::get_leftside_driver(x.driver()), "cdb_is_hierarchical");
    EXPECT_DEATH(KORA_DESIGN::get_rightside_loads(loads[0], found), "cdb_is_hierarchical");
    found.clear();
    // The box's input is paired with no output, so there is nothing to walk to.
    CDB_ATOM_NODE* empty_box =
        d.netlist()->create_atom(CDB_ATOM_TYPE_BLACKBOX, x.atom()->get_instance_name());
    KORA_DESIGN::get_rightside_loads(empty_box->add_input_term(DB_PIN_IN), found);
    EXPECT_THAT(found, IsEmpty());
}

TEST(KORA_DESIGN_NAMES, special_neighbours) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL clk = d.clock("clk", 1000), x = d.input("x");
    CDB_ATOM_NODE* before = d.lut("before", "A", {x});
    CDB_ATOM_NODE* reg = d.reg("q", before, {clk});
    CDB_ATOM_NODE* after = d.lut("after", "A", {reg});
    CDB_ATOM_NODE* pin = d.output("y", d.lut("far", "A", {after}));
    d.connect(pin, DB_OE, before);
    // Packs three answers into one number: ones for the LUT before the register, tens for the LUT
    // after it, hundreds for the pin. 11 therefore means both neighbours of the register but not
    // the pin behind them.
    const auto count = [&](bool (*has_edge)(CDB_ATOM_NODE*)) {
        return has_edge(before) + 10 * has_edge(after) + 100 * has_edge(x.atom());
    };
    EXPECT_EQ(count(KORA_DESIGN::has_tepa_edge) + count(KORA_DESIGN::has_bypass_edge), 0);
    reg->set_phys_impl(DEV_PHYS_IMPL_TEPA);
    EXPECT_EQ(count(KORA_DESIGN::has_tepa_edge), 11);
    EXPECT_EQ(count(KORA_DESIGN::has_bypass_edge), 0);
    // The first check for bypass came out 0 with the implementation set, so this flag is what
    // makes the difference.
    cga_current_interface()->set_bool_data(reg, CGA_FF_BYPASS, true);
    EXPECT_EQ(count(KORA_DESIGN::has_bypass_edge), 11);

    EXPECT_TRUE(KORA_DESIGN::drives_oe_of_io(before->get_own_oterm()));
    EXPECT_FALSE(KORA_DESIGN::drives_oe_of_io(after->get_own_oterm()));
    CDB_ATOM_ITERM* input = before->get_input_term_by_type(DB_DATAA);
    EXPECT_TRUE(KORA_DESIGN::oterm_depends_on_iterm(before, before->get_own_oterm(), input));
}

// Only registers can meet one here, at their data input.
TEST(KORA_DESIGN_NAMES, routing_choke_points) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL clk = d.clock("clk", 1000), x = d.input("x"), enable = d.input("enable");
    CDB_ATOM_NODE* far = d.lut("far", "A", {x});
    CDB_ATOM_NODE* reg = d.reg("q", x, {clk, enable});
    d.output("y", far);
    d.output("z", reg);
    d.place(far, 7, 7);
    // 4.5 rounds to 5, so the register stands on (5, 6), the position whose type is changed below.
    d.place(reg, 4.5f, 6);
    d.begin_stage(KORA_POST_APL_BLE);
    KORA_SESSION session(KORA_POST_APL_BLE);
    const KORA_DESIGN* view = session.design();
    EXPECT_FALSE(view->drives_routing_choke_point(x.driver()));
    FITCC_ENV::s_env->get_device()->set_location_type(5, 6, 0x2AD);
    EXPECT_TRUE(view->drives_routing_choke_point(x.driver()));
    // The enable reaches the same register, but not at its data input.
    EXPECT_FALSE(view->drives_routing_choke_point(enable.driver()));
    // Without a place the register stands on no position that could be such a point.
    reg->set_placement(-1, -1);
    EXPECT_FALSE(view->drives_routing_choke_point(x.driver()));
}

}  // namespace
