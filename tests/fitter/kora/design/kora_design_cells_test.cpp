/*
 * Checks what the design view says about single atoms: what kind of cell one is, which of its
 * outputs are in use, which input of another atom matches a given one, and whether it may be moved
 * or changed. Most tests are tables whose rows give an atom and the expected answers. Questions
 * asked through static functions need just the built netlist, while those asked of the view need
 * the stage begun and a session opened for that same stage, in this order. The tests about
 * permissions build a new design and session for each row, so that a reason given in one row
 * doesn't reach the next.
 */
#include <gtest/gtest.h>

#include <functional>

#include "fitter/kora/h/amm_atom_attr.h"
#include "fitter/kora/h/kora_inst_asgn_mgr.h"
#include "host/common/cfg.h"
#include "host/common/hdb.h"
#include "host/common/khd.h"
#include "host/fitter/a2c.h"
#include "host/fitter/fitcc_drc.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/fitter_labmgr.h"
#include "host/samples/atom_design.h"
#include "tests/fitter/kora/support/kora_session.h"

namespace {

// All that the view says about what a cell is.
std::string describe(const KORA_DESIGN* view, CDB_ATOM_NODE* cell) {
    // The words are added in a fixed order, so a row can compare the whole text and also notices
    // an answer that should not be there.
    std::string text;
    // The port and the value below are read only after the call has returned true. Port 12 is
    // input A, so port 17 is written as F.
    DB_INPUT_PORT_TYPE port;
    if (KORA_DESIGN::is_single_input_comb(cell, &port))
        text += std::string("input ") + char('A' + port - 12) + " ";
    if (KORA_DESIGN::is_buffer(cell)) text += "buffer ";
    if (KORA_DESIGN::is_inverter(cell)) text += "inverter ";
    bool value;
    if (KORA_DESIGN::is_constant(cell, &value)) text += value ? "vcc " : "gnd ";
    if (view->is_gnd_lcell(cell)) text += "ground ";
    if (view->is_lcell_part_of_a_chain(cell)) text += "chain ";
    if (KORA_DESIGN::is_in_extended_mode(cell)) text += "extended ";
    return text;
}

TEST(KORA_DESIGN_CELLS, kinds_of_cells) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL clk = d.clock("clk", 1000), x = d.input("x"), y = d.input("y"), open;
    const ATOM_BUS sum = d.adder("sum", {x, y}, {y, x});
    // With one input in use, two bits of a raw mask decide. For input C these are bits 0 and 4:
    // bit 0 set and bit 4 clear makes a buffer, while 0x11 sets both and gives neither a buffer
    // nor an inverter. An input tied to ground still counts as an input, so "two" is no
    // single-input cell. Without inputs the mask must be uniform to be a constant, which 1 is not.
    const std::pair<CDB_ATOM_NODE*, std::string> rows[] = {
        {d.lut("a", "A", {x}), "input A buffer "},
        {d.lut("f", "!F", {open, open, open, open, open, x}), "input F inverter "},
        {d.lut("c", ~(1ull << 4), {open, open, x}), "input C buffer "},  // only these two bits count
        {d.lut("both", 0x11, {open, open, x}), "input C "},
        {d.lut("neither", 0ull, {x}), "input A "},
        {d.lut("two", "A", {x, ATOM_SIGNAL::gnd()}), ""},
        {d.extended_lut("e", 1, {x}), "input A extended "},
        {d.extended_lut("e!", 2, {x}), "input A inverter extended "},
        {d.lut("zero", 0ull, {}), "gnd ground "},
        {d.lut("one", ~0ull, {}), "vcc "},
        {d.lut("some", 1ull, {}), ""},
        {sum[0].atom(), "chain "},
        {sum[1].atom(), "chain "},
        {d.reg("q", x, {clk}), ""},
        {x.atom(), ""},
    };
    // The cells have to exist before the stage begins, and the session is opened for the stage
    // that was begun.
    d.begin_stage(KORA_POST_APL_BLE);
    KORA_SESSION session(KORA_POST_APL_BLE);
    for (const auto& [cell, expected] : rows) {
        EXPECT_EQ(describe(session.design(), cell), expected) << cell->get_string_hpath();
    }
}

TEST(KORA_DESIGN_CELLS, outputs_in_use) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL x = d.input("x");
    CDB_ATOM_NODE* idle = d.lut("idle", "A", {x});
    CDB_ATOM_NODE* used = d.lut("used", "A", {x});
    d.output("y", used);
    const ATOM_BUS sum = d.adder("sum", {x, x}, {x, x});
    d.outputs("s", sum);
    // The two functions differ on outputs without loads. For the idle LUT single_oterm gives null
    // but single_comb_out still gives its output. The upper adder bit is the reverse case: with
    // its carry unused the sum is its single output, yet it is not a single combinational one.
    const struct {
        CDB_ATOM_NODE* atom;
        CDB_ATOM_OTERM *single, *comb_out;
    } rows[] = {
        {idle, nullptr, idle->get_own_oterm()},
        {used, used->get_own_oterm(), used->get_own_oterm()},
        {sum[0].atom(), nullptr, nullptr},         // sum and carry
        {sum[1].atom(), sum[1].driver(), nullptr}  // its carry goes nowhere
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.atom->get_string_hpath());
        EXPECT_EQ(KORA_DESIGN::single_oterm(row.atom), row.single);
        EXPECT_EQ(KORA_DESIGN::single_comb_out(row.atom), row.comb_out);
    }
    // The output of a plain LUT can be duplicated, but that of an adder bit can't, even when it is
    // the only one in use.
    EXPECT_TRUE(KORA_DESIGN::is_duplicable_oterm(used->get_own_oterm()));
    EXPECT_FALSE(KORA_DESIGN::is_duplicable_oterm(sum[1].driver()));
}

TEST(KORA_DESIGN_CELLS, feedback_through_a_register) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL clk = d.clock("clk", 1000), x = d.input("x");
    CDB_ATOM_NODE* toggle = d.lut("toggle", "!A", {x});
    CDB_ATOM_NODE* state = d.reg("state", toggle, {clk});
    CDB_ATOM_NODE* next = d.lut("next", "!A", {state});
    EXPECT_FALSE(KORA_DESIGN::is_qfbk_lut(toggle));
    // Closes the loop: the LUT feeds the register and now also reads it. The LUT named next reads
    // the same register without feeding it, so it doesn't count.
    d.connect(toggle, DB_DATAB, state);
    EXPECT_TRUE(KORA_DESIGN::is_qfbk_lut(toggle));
    EXPECT_FALSE(KORA_DESIGN::is_qfbk_lut(next));
}

TEST(KORA_DESIGN_CELLS, equivalent_inputs) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL clk = d.clock("clk", 1000), x = d.input("x");
    CDB_ATOM_NODE* plain = d.reg("plain", x, {clk});
    CDB_ATOM_NODE* enabled = d.reg("enabled", x, {clk, x});
    CDB_ATOM_NODE* lut = d.lut("f", "A", {x});
    d.begin_stage(KORA_POST_APL_BLE);
    KORA_SESSION session(KORA_POST_APL_BLE);
    CDB_ATOM_ITERM* enable = enabled->get_input_term_by_type(DB_ENA);
    const KORA_DESIGN* view = session.design();
    // The terminal given belongs to one register and the answer to the other: the clock input of
    // plain leads to the clock input of enabled.
    EXPECT_EQ(view->get_equiv_iterm(enabled, plain->get_input_term_by_type(DB_CLOCK)),
              enabled->get_input_term_by_type(DB_CLOCK));
    // The find function may come back empty for a register, while the get function below insists
    // on a match as long as the given terminal is connected.
    EXPECT_EQ(view->find_equiv_iterm(plain, enable), nullptr);
    EXPECT_EQ(view->get_equiv_iterm(lut, enable), nullptr);  // only a register must have an equal
    // The death test runs the call in a child process, so the session can still be used
    // afterwards.
    EXPECT_DEATH(view->get_equiv_iterm(plain, enable), "cdb_is_connected\\(old_iterm\\)");
    // Once the enable is disconnected there is nothing to match, and the same call returns null
    // instead of ending the process.
    session.amu()->disconnect_iterm(enable, nullptr, false);
    EXPECT_EQ(view->get_equiv_iterm(plain, enable), nullptr);
}

TEST(KORA_DESIGN_CELLS, refusals_of_the_host) {
    // Each row lists the reasons for which the host refuses an operation and those the caller
    // accepts. A move is refused as soon as one reason is not accepted: {17, 18} with {17}
    // accepted still fails. Reasons 25 to 28 don't hold up a move, though 24 and 29 do, and 25
    // does stop a merge of registers. For retiming, accepting 17 changes nothing.
    const struct {
        e_AMM_ATOM_MOD_OPS op;
        std::vector<int> reasons;
        std::vector<int> accepted;
        bool is_dont_touch;
    } rows[] = {
        {AMM_OP_MOVE, {}, {}, false},         {AMM_OP_MOVE, {17}, {}, true},
        {AMM_OP_MOVE, {17}, {17}, false},     {AMM_OP_MOVE, {17, 18}, {17}, true},
        {AMM_OP_MOVE, {17}, {18}, true},      {AMM_OP_MOVE, {25, 26, 27, 28}, {}, false},
        {AMM_OP_MOVE, {24}, {}, true},        {AMM_OP_MOVE, {29}, {}, true},
        {AMM_OP_MOVE, {17, 25}, {17}, false}, {AMM_OP_MERGE_REGISTERS, {25}, {}, true},
        {AMM_OP_RETIME, {17}, {17}, true},  // others accept nothing
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        ATOM_DESIGN d;
        CDB_ATOM_NODE* lut = d.lut("f", "A", {d.input("x")});
        d.output("y", lut);
        d.begin_stage(KORA_POST_APL_BLE);
        KORA_SESSION session(KORA_POST_APL_BLE);
        GEN_BITSET<unsigned long long> accepted;
        for (const int reason : row.accepted) accepted.set(reason);
        for (const int reason : row.reasons)
            FITCC_ENV::s_env->get_atom_mod_drc()->forbid(lut, row.op, reason);
        EXPECT_EQ(session.design()->is_oterm_dont_touch(lut->get_own_oterm(), row.op, &accepted),
                  row.is_dont_touch);
        // Without a set of accepted reasons the answer can only get stricter. In the rows that
        // accept something, a reason that stops the operation then remains, so they are refused
        // here.
        EXPECT_EQ(session.design()->is_oterm_dont_touch(lut->get_own_oterm(), row.op, nullptr),
                  row.is_dont_touch || row.accepted.size());
    }
}

// One LUT and one register; each row gives one of them a reason to be left alone.
struct PERMISSION_DESIGN {
    PERMISSION_DESIGN() {
        lut = design.lut("f", "A", {design.input("x")});
        reg = design.reg("u|q", lut, {design.clock("clk", 1000)});
        design.output("y", reg);
        // The register u|q lies in its own partition, added with false, and inside u, added with
        // true. The LUT f lies in neither. Both partitions are added before the stage begins.
        KHD_PARTITION_MODEL* partitions = KHD_ROOT::get()->get_partition_model("");
        HDB_NAMESPACE* names = design.facade()->get_namespace();
        partitions->add_partition(names->get_name("u"), true);
        partitions->add_partition(names->get_name("u|q"), false);
        design.begin_stage(KORA_POST_QUENCH);
    }

    ATOM_DESIGN design;
    CDB_ATOM_NODE *lut, *reg;
};

TEST(KORA_DESIGN_CELLS, each_reason_to_leave_an_atom_alone) {
    const auto none = [](PERMISSION_DESIGN&, KORA_SESSION&) {};
    const A2C_MAPPING mapping{{1}};
    // Moving and touching are separate questions, so each row has two answers. A refusal by the
    // host, an instance assignment or a timing reason forbids touching but leaves ok_move true,
    // while a lock, a directive or a special register forbids both. The mark of partial
    // reconfiguration counts for the LUT and not for the register. The first two rows show that
    // both atoms are free without a reason.
    const struct {
        const char* reason;
        std::function<void(PERMISSION_DESIGN&, KORA_SESSION&)> give;
        bool is_reg;
        bool may_move;
        bool may_be_touched;
    } rows[] = {
        {"none, LUT", none, false, true, true},
        {"none, register", none, true, true, true},
        {"host",
         [](PERMISSION_DESIGN& d, KORA_SESSION&) {
             FITCC_ENV::s_env->get_atom_mod_drc()->forbid(d.lut, AMM_OP_MOVE, 1);
         },
         false, true, false},
        {"instance assignment",
         [](PERMISSION_DESIGN& d, KORA_SESSION& s) {
             d.reg->get_instance_name()->set_option(ACF_VELK_INSTANCE_ASSIGNMENT, true);
             s.design()->m_inst_asgn_mgr->init();
             KORA_INST_ASGN_MGR::FLAGS mask;
             mask.set(KORA_INSTANCE_ASSIGNMENT_VELK, true);
             s.design()->m_inst_asgn_mgr->set_flag_mask(mask);
         },
         false, true, false},
        {"timing",
         [](PERMISSION_DESIGN& d, KORA_SESSION& s) {
             s.timing()->m_dont_touch->set(d.reg, KORA_TDB_API::TIMING_DT_MAX_SKEW);
         },
         true, true, false},
        {"made by partial reconfiguration",
         [](PERMISSION_DESIGN& d, KORA_SESSION&) { d.lut->set_bit(CDB_ATOM_BITS_MADE_BY_PR, true); }, false,
         false, false},
        {"made by partial reconfiguration, register",
         [](PERMISSION_DESIGN& d, KORA_SESSION&) { d.reg->set_bit(CDB_ATOM_BITS_MADE_BY_PR, true); }, true,
         true, true},
        {"lock in the LAB",
         [](PERMISSION_DESIGN& d, KORA_SESSION&) {
             d.design.fitter()->get_lab_mgr()->set_locked_atom(d.lut, true);
         },
         false, false, false},
        {"directive for an input",
         [&](PERMISSION_DESIGN& d, KORA_SESSION&) {
             A2C_INTERFACE::get_or_create_instance()->set_atom_mapping(
                 d.lut->get_input_term_by_type(DB_DATAA), mapping);
         },
         false, false, false},
        {"directive for an output",
         [&](PERMISSION_DESIGN& d, KORA_SESSION&) {
             A2C_INTERFACE::get_or_create_instance()->set_atom_mapping(d.lut->get_own_oterm(), mapping);
         },
         false, false, false},
        {"a mere text",
         [&](PERMISSION_DESIGN& d, KORA_SESSION&) {
             A2C_INTERFACE::get_or_create_instance()->set_atom_metadata(d.lut->get_id(), KSYM::use("A", 0),
                                                                        KSYM::use("B", 0));
         },
         false, true, true},
        {"tepa register",
         [](PERMISSION_DESIGN& d, KORA_SESSION&) { d.reg->set_phys_impl(DEV_PHYS_IMPL_TEPA); }, true, false,
         false},
        {"bypass register",
         [](PERMISSION_DESIGN& d, KORA_SESSION&) {
             cga_current_interface()->set_bool_data(d.reg, CGA_FF_BYPASS, true);
         },
         true, false, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.reason);
        PERMISSION_DESIGN d;
        KORA_SESSION session(KORA_POST_QUENCH);
        // The reason is given after the session has been opened. A row that needs the session to
        // notice must see to that itself, as the one for instance assignment does by calling init
        // after setting the option.
        row.give(d, session);
        CDB_ATOM_NODE* atom = row.is_reg ? d.reg : d.lut;
        EXPECT_EQ(session.design()->ok_move(atom), row.may_move);
        EXPECT_EQ(!session.design()->is_atom_dont_touch(atom, AMM_OP_MOVE, true, nullptr),
                  row.may_be_touched);
        // One row sets this option on the register's name. It is cleared after every row so that
        // it can't carry over to the next.
        d.reg->get_instance_name()->unset_option(ACF_VELK_INSTANCE_ASSIGNMENT);
    }
}

// SLM tables and atoms in a partition for reconfiguration may still be touched by some.
TEST(KORA_DESIGN_CELLS, reasons_that_count_for_some_operations) {
    for (const char* disable : {"on", "off"}) {
        SCOPED_TRACE(disable);
        // Set before the design and the session are made, so that both are built under the setting
        // being tried.
        cfg_set_value("kora_disable_retime_in_pr", disable);
        PERMISSION_DESIGN d;
        KORA_SESSION session(KORA_POST_QUENCH);
        const KORA_DESIGN* view = session.design();
        EXPECT_TRUE(view->is_atom_in_pr_partition(d.reg));  // by the partition around its own
        EXPECT_FALSE(view->is_atom_in_pr_partition(d.lut));
        // Retiming the register in the reconfigurable partition is refused only while the setting
        // is on. Moving it is allowed either way, and the LUT outside may be retimed either way.
        EXPECT_EQ(view->is_atom_dont_touch(d.reg, AMM_OP_RETIME, true, nullptr),
                  disable == std::string("on"));
        EXPECT_FALSE(view->is_atom_dont_touch(d.reg, AMM_OP_MOVE, true, nullptr));
        EXPECT_FALSE(view->is_atom_dont_touch(d.lut, AMM_OP_RETIME, true, nullptr));

        // From here on the LUT holds table data. The third argument decides whether that counts:
        // with true the move is refused, with false it is allowed.
        d.design.fitter()->get_lab_mgr()->restore_slm_data(d.lut, {KSYM::use("slm", 0)});
        EXPECT_TRUE(view->is_atom_dont_touch(d.lut, AMM_OP_MOVE, true, nullptr));
        EXPECT_FALSE(view->is_atom_dont_touch(d.lut, AMM_OP_MOVE, false, nullptr));
        EXPECT_TRUE(KORA_DESIGN::is_slm_present(d.design.netlist()));
    }
    // The setting outlives the loop, so it is put back for the tests that follow.
    cfg_set_value("kora_disable_retime_in_pr", "");
}

}  // namespace
