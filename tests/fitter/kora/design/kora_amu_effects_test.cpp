// What holds right after each edit. That an edit can be undone does not show that it was the right one.
#include <gmock/gmock.h>

#include "fitter/kora/h/kora_anno.h"
#include "fitter/kora/h/kora_trial.h"
#include "host/atoms/cdb_lutmask.h"
#include "host/atoms/cga.h"
#include "host/common/cfg.h"
#include "host/common/hdb.h"
#include "host/fitter/fitcc_design.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/fitter/snapbuild_op.h"
#include "host/samples/atom_design.h"
#include "host/timing/pti.h"
#include "tests/fitter/kora/support/kora_session.h"
#include "tests/fitter/kora/support/kora_snapshot.h"

namespace {

// Register r, confined and with all controls, feeds table f, which is packed with register q; and a box.
struct DESIGN {
    // The atoms of the top level already exist here, made by the member initializers in
    // declaration order. The box register is made in the body because it needs enter() and leave()
    // around it. Places, region and option are set before begin_stage(), and the session opens
    // last, on the finished design.
    explicit DESIGN(KORA_STRATEGY_TYPE stage = KORA_POST_QUENCH) {
        design.enter("box");
        inner = design.reg("inner", r, {clock});
        design.leave();
        design.output("z", inner);
        design.output("y", q);
        design.put(r, 2, 2, 2);
        design.put(f, 4, 4, 0);
        design.put(q, 4, 4, 2);
        design.put(other, 9, 9, 2);
        design.put(inner, 3, 3, 2);
        design.confine({r}, 1, 1, 5, 5);
        r->get_instance_name()->set_option(ACF_RAMSTYLE, ACF_VALUE_LOGIC);
        design.begin_stage(stage);
        amu = session.emplace(stage).amu();
    }

    static CDB_ATOM_OTERM* out(CDB_ATOM_NODE* atom) { return ATOM_SIGNAL(atom).driver(); }
    static CDB_ATOM_ITERM* in(CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port) {
        return atom->get_input_term_by_type(port);
    }
    // Looks through box boundaries, so the driver of `inner` is the atom outside the box. Gives
    // null both when the atom has no such input and when the input is open.
    static CDB_ATOM_NODE* driver(CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port) {
        CDB_ATOM_OTERM* source = in(atom, port) ? in(atom, port)->get_source(CDB_TRAVERSE::FLAT) : nullptr;
        return source ? source->get_my_node() : nullptr;
    }
    // Seen from inside the box, the local source of `inner` is a port of the box. Its equivalent
    // is the terminal on the outer side, the one that an edit in the parent netlist can connect.
    CDB_ATOM_ITERM* boundary() {
        return cdb_hier_get_equivalent_iterm(in(inner, DB_DATAIN)->get_source(CDB_TRAVERSE::LOCAL));
    }
    void connect(CDB_ATOM_NODE* source, CDB_ATOM_ITERM* load) {
        KORA_AMU_CONNECTION link;
        link.set(out(source), nullptr);
        link.iterm = load;
        amu->connect_iterm(&link, true);
    }
    // The region of r was given as 1, 1, 5, 5, so (9, 9), where `other` is placed, lies outside
    // it. An atom that may not go there has taken over the region.
    bool is_confined(const CDB_ATOM_NODE* atom) {
        return !session->design()->m_fitcc_design->may_be_at(int(atom->get_id()), 9, 9);
    }

    // Each connection of the netlist is in the graph, with the delay that the host would give it now.
    void expect_true_timing() {
        KORA_TDB_API* timing = session->timing();
        // The returned map is not used; the call is made for its effect on the timing graph before
        // nodes and delays are read.
        timing->get_wns_map();
        // Atoms that an edit creates are not in this list. They are covered only as sources of the
        // loads visited here.
        for (CDB_ATOM_NODE* atom : {r, f, q, other, inner}) {
            for (CDB_ATOM_ITERM* load : atom->iterms()) {
                SCOPED_TRACE(atom->get_string_hpath() + " port " + std::to_string(load->get_port_type()));
                CDB_ATOM_OTERM* source = load->get_source(CDB_TRAVERSE::FLAT);
                const TDB_NODE* node = timing->get_iterm_source_tdb_node(load);
                // For an open input both sides are null, which also has to match. A mismatch
                // leaves this function at once, but the caller still drops its trial.
                ASSERT_EQ(node ? node->get_oterm() : nullptr, source);
                if (!source) continue;
                EXPECT_EQ(timing->get_annotated_delay(load),
                          PTI_DEM::get_instance(nullptr, 0)->get_connection_delay(source, load));
            }
        }
    }

    ATOM_DESIGN design;
    CDB_ATOM_NODE* clock = design.clock("clk", 2000);
    CDB_ATOM_NODE* enable = design.input("enable");
    CDB_ATOM_NODE* clear = design.input("clear");
    CDB_ATOM_NODE* sync_clear = design.input("sync_clear");
    CDB_ATOM_NODE* r = design.reg("r", design.input("a"), {clock, enable, clear, sync_clear});
    CDB_ATOM_NODE* other = design.reg("other", design.input("b"), {clock});
    CDB_ATOM_NODE* f = design.lut("f", "A & B", {r, other});
    // The enable is r inverted. Several edits use this input to see whether the inversion stays
    // with the load or is taken over by a new register.
    CDB_ATOM_NODE* q = design.reg("q", f, {clock, !ATOM_SIGNAL(r)});
    CDB_ATOM_NODE* inner = nullptr;
    // Optional because it can open only after the constructor has placed the design. Declared
    // after `design`, it is destroyed before the netlist that it works on.
    std::optional<KORA_SESSION> session;
    KORA_AMU* amu = nullptr;
};

// The lambdas capture nothing, so they convert to plain function pointers. Each one edits the
// design and checks the direct result; timing and undo are checked by the loop that runs the
// table.
const struct {
    const char* name;
    void (*edit_and_check)(DESIGN&);
} EDITS[] = {
    {"connecting a connected input",
     [](DESIGN& d) {
         // Input A starts out driven by r and is not disconnected first, so connecting has to
         // replace the old driver.
         d.connect(d.other, d.in(d.f, DB_DATAA));
         EXPECT_EQ(d.driver(d.f, DB_DATAA), d.other);
     }},
    {"disconnecting the input of a box",
     [](DESIGN& d) {
         d.amu->disconnect_iterm(d.boundary(), nullptr, false);
         EXPECT_EQ(d.driver(d.inner, DB_DATAIN), nullptr);
     }},
    {"connecting the input of a box",
     [](DESIGN& d) {
         d.connect(d.other, d.boundary());
         EXPECT_EQ(d.driver(d.inner, DB_DATAIN), d.other);
     }},
    {"moving an inverted load",
     [](DESIGN& d) {
         // The new source is given without inversion, yet the input must stay inverted: the
         // inversion belongs to the load, not to the link.
         d.amu->change_iterms_source({d.in(d.q, DB_ENA)}, d.out(d.other));
         EXPECT_EQ(d.driver(d.q, DB_ENA), d.other);
         EXPECT_TRUE(d.in(d.q, DB_ENA)->is_inverted());
     }},
    {"moving a load to a global signal",
     [](DESIGN& d) {
         d.amu->change_iterms_source({d.in(d.f, DB_DATAA)}, d.out(d.clock));
         EXPECT_TRUE(KORA_DESIGN::is_global_signal(d.in(d.f, DB_DATAA)));
     }},
    {"copying a register",
     [](DESIGN& d) {
         d.amu->annotate_atom(d.q, /*in=*/true, /*out=*/false, /*undo_only=*/true);
         // Only the enable of q moves to the copy; the other loads of r stay where they are.
         CDB_ATOM_NODE* copy = d.amu->dup_oterm(d.out(d.r), {d.in(d.q, DB_ENA)})->get_my_node();
         d.amu->set_location(copy, -1, 5, 5, true);
         EXPECT_EQ(d.driver(d.q, DB_ENA), copy);
         EXPECT_TRUE(d.in(d.q, DB_ENA)->is_inverted());
         EXPECT_EQ(d.driver(copy, DB_SCLR), d.sync_clear);
         // Region, synchronous clear and the RAM style option were set on r alone, so finding them
         // here shows that the copy inherits them.
         EXPECT_TRUE(d.is_confined(copy));
         EXPECT_TRUE(
             HDB_DERIVED_OPTION<HDB_ENUM>::get_single_option(copy->get_instance_name(), ACF_RAMSTYLE, true));
     }},
    {"making a register of given controls",
     [](DESIGN& d) {
         // Controls are named by existing input terminals, and the new register takes both driver
         // and inversion from each. The enable of q therefore yields r, inverted. No terminal is
         // given for the synchronous load, which stays open.
         CDB_ATOM_NODE* made = d.amu->create_ff_node(d.r, d.in(d.r, DB_CLOCK), d.in(d.q, DB_ENA),
                                                     d.in(d.r, DB_ACLR), d.in(d.r, DB_SCLR), "NEW");
         EXPECT_EQ(d.driver(made, DB_CLOCK), d.clock);
         EXPECT_EQ(d.driver(made, DB_ENA), d.r);
         EXPECT_TRUE(d.in(made, DB_ENA)->is_inverted());
         EXPECT_EQ(d.driver(made, DB_ACLR), d.clear);
         EXPECT_EQ(d.driver(made, DB_SCLR), d.sync_clear);
         EXPECT_EQ(d.driver(made, DB_SLOAD), nullptr);
         EXPECT_TRUE(d.is_confined(made));
     }},
    {"making a table",
     [](DESIGN& d) { EXPECT_TRUE(d.is_confined(d.amu->create_comb_node(d.r, "NEW", CDB_LUTMASK()))); }},
    {"taking a table from its register",
     [](DESIGN& d) {
         KORA_TDB_API* timing = d.session->timing();
         // Read before the edit, while f still sits with q, as the value that the later delay must
         // exceed.
         const int packed = timing->get_annotated_delay(d.in(d.q, DB_DATAIN));
         // The LAB is the one that f is in already; only the place within it changes. That alone
         // has to end the packing and raise the delay to q.
         d.amu->add_atom_to_lab(d.f, d.session->design()->get_real_lab_id(d.f, nullptr, nullptr), 5, 0);
         EXPECT_GT(timing->get_annotated_delay(d.in(d.q, DB_DATAIN)), packed);
     }},
    {"moving a table away from its register",
     [](DESIGN& d) {
         KORA_TDB_API* timing = d.session->timing();
         const int packed = timing->get_annotated_delay(d.in(d.q, DB_DATAIN));
         d.amu->move_to_lab(d.f, d.session->design()->get_real_lab_id(d.f, nullptr, nullptr), 5, 0);
         EXPECT_GT(timing->get_annotated_delay(d.in(d.q, DB_DATAIN)), packed);
     }},
};

// Runs the whole table in both taint modes, with a fresh design for each edit so that none can
// lean on an earlier one. Timing is checked while the edit stands; dropping the trial must then
// bring back the snapshot taken before it.
TEST(KORA_AMU, each_edit_does_what_it_says_and_is_undone) {
    for (const char* taint : {"off", "on"}) {
        cfg_set_value("kora_use_tdc_taint", taint);
        for (const auto& [name, edit_and_check] : EDITS) {
            SCOPED_TRACE(std::string(name) + ", taint mode " + taint);
            DESIGN design;
            const KORA_SNAPSHOT before = take_snapshot();
            KORA_TRIAL trial;
            edit_and_check(design);
            design.expect_true_timing();
            trial.drop();
            EXPECT_EQ(compare_snapshots(before, take_snapshot()), "");
        }
    }
}

// Trials nest: one that is not kept undoes its edits when it ends, and an outer one also decides
// over edits that an inner one kept. Table f starts with A from r and B from `other`. A ends at
// `other` only if the outer trial keeps too; B returns to `other` in both rounds.
TEST(KORA_TRIAL, keeps_only_what_all_trials_around_an_edit_keep) {
    for (const bool outer_keeps : {false, true}) {
        DESIGN d;
        {
            KORA_TRIAL outer;
            {
                KORA_TRIAL kept;
                d.connect(d.other, d.in(d.f, DB_DATAA));
                kept.keep();
                // Declared after `kept`, so it ends first and takes back only the edit of input B.
                KORA_TRIAL dropped;
                d.connect(d.r, d.in(d.f, DB_DATAB));
            }
            if (outer_keeps) outer.keep();
        }
        EXPECT_EQ(d.driver(d.f, DB_DATAA), outer_keeps ? d.other : d.r);
        EXPECT_EQ(d.driver(d.f, DB_DATAB), d.other);
    }
}

TEST(KORA_TDB_API_TEST, a_packed_register_can_be_estimated_elsewhere) {
    for (const KORA_STRATEGY_TYPE stage : {KORA_POST_APL_BLE, KORA_POST_QUENCH}) {
        DESIGN d(stage);
        KORA_DELAY_HINT hint = KORA_ANNO::describe_connection(d.out(d.f), d.in(d.q, DB_DATAIN));
        // The hint no longer names a LAB or cell for the register, and its x is ten further on. It
        // still counts as a packed pair and gives 60.
        hint.dst_lab = hint.dst_ale = -1;
        hint.x2 += 10;
        EXPECT_EQ(d.session->timing()->get_fdi_delay(hint), 60) << stage;
        // The same hint with packing ruled out gives 700, so the low value above came from the
        // packing and not from the distance.
        hint.skip_regpack = true;
        EXPECT_EQ(d.session->timing()->get_fdi_delay(hint), 700) << stage;
    }
}

TEST(KORA_TDB_API_TEST, a_register_that_gains_a_load_loses_its_pulse_width_in_place_fixup) {
    cfg_set_value("kora_use_tdc_taint", "on");
    SNAPBUILD_OP::set_place_fixup(true);
    DESIGN d;
    // Both registers get the wide setting directly, without the edit layer. Only `other` gains a
    // load below; `inner` is the control that has to keep its setting.
    for (CDB_ATOM_NODE* reg : {d.other, d.inner})
        cga_current_interface()->set_enum_data(reg, CGA_FF_PULSE_WIDTH, TDC_PULSE_WIDTH_WIDE);
    d.connect(d.other, d.in(d.f, DB_DATAA));
    // The timing query comes between the edit and the checks, so what is tested is the state after
    // timing has dealt with the new load.
    d.session->timing()->get_wns_map();
    EXPECT_EQ(KORA_DESIGN::get_pulse_width(d.other).get(), TDC_PULSE_WIDTH_NONE);
    EXPECT_NE(KORA_DESIGN::get_pulse_width(d.inner).get(), TDC_PULSE_WIDTH_NONE);
    // Fixup mode and taint setting are global to the process and would otherwise carry over into
    // later tests.
    SNAPBUILD_OP::set_place_fixup(false);
    cfg_set_value("kora_use_tdc_taint", "");
}

TEST(KORA_TDB_API_TEST, delays_of_table_pins_are_picoseconds) {
    DESIGN d;
    KORA_TDB_CELL_DELAY delays;
    d.session->timing()->get_fdi_cell_delay(FDI_CELL_DELAY_TYPE(0), FDI_INPUT_TO_COMB_OUT, delays, false);
    // Each entry has to be 245, so a value left in another unit, or an entry not filled in, would
    // show.
    EXPECT_THAT(delays.delay, testing::Each(245));
}

}  // namespace
