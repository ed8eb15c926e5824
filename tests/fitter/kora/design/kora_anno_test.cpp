/*
 * Checks the engine's delay estimates for connections against the host's delay model, against the
 * delays stored on the timing edges, and against what edits do to those edges. Two parameterized
 * tests run over generated sample designs; the rest share a small netlist placed by hand, so that
 * expected delays can be worked out from coordinates. The design is built and placed first, then
 * its stage begins, and the session comes last, since the edges carry estimates as soon as it
 * exists. Configuration values and the place fixup switch outlive a session, so tests set them
 * before creating one and reset them afterwards.
 */
#include "fitter/kora/h/kora_anno.h"

#include <gtest/gtest.h>

#include <random>

#include "fitter/kora/h/kora_trial.h"
#include "host/common/cfg.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/fitter/snapbuild_op.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "tests/fitter/kora/support/kora_session.h"

namespace {

// Keeps a timing edge beside the two terminals it joins, so that the delay stored on the edge can
// be compared with one computed from the terminals.
struct CONNECTION {
    TDB_EDGE* edge;
    CDB_ATOM_OTERM* source;
    CDB_ATOM_ITERM* load;
};

// Walks all edge ids and drops those without an edge as well as edges that are not interconnect,
// so callers can use the edge pointer without a null check.
std::vector<CONNECTION> get_connections(const KORA_SESSION& session) {
    std::vector<CONNECTION> connections;
    TDB_NETLIST* graph = session.timing()->m_tdb_netlist;
    for (unsigned id = 0; id < graph->get_edge_count(); ++id) {
        TDB_EDGE* edge = graph->get_edge(id);
        if (edge && edge->is_interconnect())
            connections.push_back({edge, edge->get_src_oterm(), edge->get_dst_iterm()});
    }
    return connections;
}

// A lookup table's output to the data of a register, which may share its ALE.
bool may_be_packed(const CONNECTION& c) {
    return c.source->get_my_node()->is_lcell_comb() && c.load->get_my_node()->is_ff() &&
           c.load->is_used_as(DB_DATAIN);
}

struct CASE {
    const char* name;
    DEV_FAMILY_ENUM family;
    KORA_STRATEGY_TYPE stage;
};

class KORA_ANNO_ESTIMATES : public testing::TestWithParam<CASE> {};

// The host's delays are the true ones, for pins, blocks, carry chains and packed pairs alike.
TEST_P(KORA_ANNO_ESTIMATES, equal_the_true_delay_of_every_connection) {
    ATOM_DESIGN design(GetParam().family);
    make_atom_sample(design, 1500, 1);
    design.begin_stage(GetParam().stage);
    KORA_SESSION session(GetParam().stage);
    std::map<int, int> packed;  // by delay
    for (const CONNECTION& c : get_connections(session)) {
        const int true_delay = PTI_DEM::get_instance(nullptr, 0)->get_connection_delay(c.source, c.load);
        const KORA_DELAY_HINT hint = KORA_ANNO::describe_connection(c.source, c.load);
        // The hint must carry enough about both ends to reach the same number as the terminals
        // themselves.
        ASSERT_EQ(session.timing()->get_fdi_delay(hint), true_delay)
            << c.edge->get_dst_node()->get_string_name(0);
        // No annotation is requested here: the session must have put the estimate on the edge when
        // it was created.
        ASSERT_EQ(c.edge->get_max_delay(), true_delay) << c.edge->get_dst_node()->get_string_name(0);
        if (may_be_packed(c)) ++packed[true_delay];
    }
    // Guards against a sample that proves too little. More than 50 possible pairs must have the
    // delay 60, and at least three different delays must occur among such pairs. If 60 were
    // missing, the lookup would add it with a count of 0 and this first check would fail.
    EXPECT_GT(packed[60], 50);
    EXPECT_GT(packed.size(), 2u);
}

// Moves a cell, alone, to where its connections were estimated.
TEST_P(KORA_ANNO_ESTIMATES, hold_once_an_atom_stands_at_its_trial_place) {
    ATOM_DESIGN design(GetParam().family);
    make_atom_sample(design, 600, 2);
    design.begin_stage(GetParam().stage);
    KORA_SESSION session(GetParam().stage);
    KORA_LABMGR_INTERFACE* lab_mgr = session.design()->m_lab_mgr;
    std::mt19937 random(3);
    std::vector<CDB_ATOM_NODE*> cells;
    for (CDB_ATOM_NODE* atom : design.netlist()->nodes(CDB_TRAVERSE::FLAT)) {
        if (atom->is_ble() && !KORA_DESIGN::is_in_arithmetic_mode(atom)) cells.push_back(atom);
    }
    int compared = 0;
    for (int trial = 0; trial < 300; ++trial) {
        CDB_ATOM_NODE* atom = cells[random() % cells.size()];
        // Registers start at slot 1 and lookup tables at slot 0. The search below advances by 3,
        // so with six slots to an ALE a register lands on position 1 or 4 and a lookup table on 0
        // or 3. Slot 10, for instance, is ALE 1, position 4.
        int lab = -1, x = int(1 + random() % 15), y = int(1 + random() % 15), slot = atom->is_ff() ? 1 : 0;
        // With labs loaded, the target is a random lab and its location replaces the random point.
        // Otherwise lab stays -1 and the point itself is the target.
        if (lab_mgr->is_loaded()) {
            lab = int(random() % lab_mgr->num_labs());
            while (slot < lab_mgr->num_bles_per_lab() && lab_mgr->get_lab_slots(lab)[slot]) slot += 3;
            // No matching slot is free in this lab, so the trial is dropped; the total checked at
            // the end makes sure that enough trials remain.
            if (slot >= lab_mgr->num_bles_per_lab()) continue;
            ASSERT_TRUE(session.design()->get_lab_location(lab, &x, &y));
        }
        std::vector<std::pair<CONNECTION, int>> expected;
        for (const CONNECTION& c : get_connections(session)) {
            const bool is_source = c.source->get_my_node() == atom;
            const bool is_load = c.load->get_my_node() == atom;
            // Equal flags mean that the atom is at neither end, or at both. In the first case the
            // move doesn't concern the connection, in the second no end stays put.
            if (is_source == is_load || may_be_packed(c)) continue;  // pairs move together
            // Only the moving end of the hint is rewritten; the other keeps its real place. The
            // estimate has to be taken before the move, or it would merely repeat what the edge
            // then holds.
            KORA_DELAY_HINT hint = KORA_ANNO::describe_connection(c.source, c.load);
            (is_source ? hint.x1 : hint.x2) = x;
            (is_source ? hint.y1 : hint.y2) = y;
            (is_source ? hint.src_lab : hint.dst_lab) = lab;
            (is_source ? hint.src_ale : hint.dst_ale) = -1;
            expected.push_back({c, session.timing()->get_fdi_delay(hint)});
        }
        if (lab == -1) {
            session.amu()->set_ble_location(atom, x, y);
        } else {
            // The flat slot number splits into an ALE and a position inside it.
            session.amu()->move_to_lab(atom, lab, slot / 6, slot % 6);
        }
        for (const auto& [c, delay] : expected) {
            EXPECT_EQ(c.edge->get_max_delay(), delay) << c.edge->get_dst_node()->get_string_name(0);
        }
        compared += int(expected.size());
    }
    // Without this, the test would pass even if skipped trials and filtered connections left
    // nothing to compare.
    EXPECT_GT(compared, 500);
}

INSTANTIATE_TEST_SUITE_P(STAGES, KORA_ANNO_ESTIMATES,
                         testing::Values(CASE{"zandor_before_labs", DEV_FAMILY_ZANDOR, KORA_POST_APL_BLE},
                                         CASE{"zandor_in_labs", DEV_FAMILY_ZANDOR, KORA_POST_QUENCH},
                                         CASE{"kelvo_before_labs", DEV_FAMILY_KELVO, KORA_POST_APL_BLE},
                                         CASE{"morpa_in_labs", DEV_FAMILY_MORPA, KORA_POST_QUENCH}),
                         [](const testing::TestParamInfo<CASE>& info) {
                             // Gtest allows only letters, digits and underscores in these names
                             // and wants them unique within the suite.
                             return std::string(info.param.name);
                         });

// A lookup table with a register behind it, far from a register that drives it and one that it feeds.
class KORA_ANNO_TEST : public testing::Test {
protected:
    // Builds, places and starts everything in the order the session relies on. In the model used
    // by the tests below, a connection between two points costs 300 plus 40 per column and 50 per
    // row. From m_lut at (3, 2) to m_far at (5, 6) that is 300 + 80 + 200 = 580. A second call
    // within one test needs the old session destroyed first, because assigning m_design frees the
    // old design.
    void begin(KORA_STRATEGY_TYPE stage, DEV_FAMILY_ENUM family = DEV_FAMILY_KELVO) {
        m_design = std::make_unique<ATOM_DESIGN>(family);
        const ATOM_CONTROLS controls = {m_design->clock("clk", 2000)};
        CDB_ATOM_NODE* input = m_design->input("in");
        m_through = m_design->output("through", input);
        m_first = m_design->reg("first", input, controls);
        m_lut = m_design->lut("lut", "!A", {m_first});
        m_packed = m_design->reg("packed", m_lut, controls);
        m_far = m_design->reg("far", m_lut, controls);
        m_design->output("out", m_design->lut("last", "A & B", {m_packed, m_far}));
        m_design->place(m_first, 1, 1);
        m_design->place(m_lut, 3, 2);
        m_design->place(m_packed, 3, 2);
        m_design->place(m_far, 5, 6);
        m_design->begin_stage(stage);
        m_session = std::make_unique<KORA_SESSION>(stage);
    }
    void TearDown() override {
        // The session works on the design, so it goes first. Resetting empty pointers does
        // nothing, which lets a test call this by hand before gtest does.
        m_session.reset();
        m_design.reset();
        SNAPBUILD_OP::set_place_fixup(false);
    }

    KORA_TDB_API* timing() { return m_session->timing(); }
    static CDB_ATOM_ITERM* in(CDB_ATOM_NODE* atom) {
        return atom->get_input_term_by_type(atom->is_pin()  ? DB_PIN_IN
                                            : atom->is_ff() ? DB_DATAIN
                                                            : DB_DATAA);
    }
    TDB_NODE* node(CDB_ATOM_NODE* atom) { return timing()->get_tdb_node_from_iterm(in(atom)); }
    TDB_EDGE* edge(CDB_ATOM_NODE* load) { return timing()->get_input_ic_edge(node(load)); }
    KORA_TDB_4_DELAY delays(CDB_ATOM_NODE* load) {
        KORA_TDB_4_DELAY d;
        edge(load)->get_4_delays(d.max_rise, d.min_rise, d.max_fall, d.min_fall);
        return d;
    }
    // Writes straight to the edge, past the estimates, so a test can plant a value such as 77 and
    // see whether a later update overwrites it.
    void write(CDB_ATOM_NODE* load, const KORA_TDB_4_DELAY& d) {
        edge(load)->set_4_delays(d.max_rise, d.min_rise, d.max_fall, d.min_fall);
    }
    // Describes the ends by coordinates alone; lab and ALE stay at -1, meaning none.
    static KORA_DELAY_HINT hint(int x1, int y1, int x2, int y2, CDB_ATOM_NODE* load) {
        return {x1, y1, x2, y2, -1, -1, -1, -1, in(load), false};
    }

    std::unique_ptr<ATOM_DESIGN> m_design;
    std::unique_ptr<KORA_SESSION> m_session;
    CDB_ATOM_NODE *m_through, *m_first, *m_lut, *m_packed, *m_far;
};

TEST_F(KORA_ANNO_TEST, noted_delays_between_two_points_win_over_the_model) {
    begin(KORA_POST_APL_BLE);
    EXPECT_EQ(timing()->get_fdi_delay(hint(1, 2, 3, 4, m_far)), 300 + 2 * 40 + 2 * 50);
    EXPECT_EQ(timing()->get_intra_lab_delay(), 180);
    timing()->set_fdi(1, 2, 3, 4, 250);
    timing()->set_fdi(1, 2, 3, 4, 99);  // the first one stays
    // A delay noted from a point to itself at the origin is what get_intra_lab_delay returns from
    // now on, 170 in place of 180.
    timing()->set_fdi(0, 0, 0, 0, 170);
    int rise = 0, fall = 0;
    EXPECT_EQ(timing()->get_fdi_delay_rf(hint(1, 2, 3, 4, m_far), rise, fall), 250);
    EXPECT_EQ(rise, 250);
    EXPECT_EQ(fall, 250);
    EXPECT_EQ(timing()->get_intra_lab_delay(), 170);
    // In this stage a missing coordinate without a lab to supply it stops the program with an
    // assertion.
    EXPECT_DEATH(timing()->get_fdi_delay(hint(1, 2, -1, 4, m_far)), "x2 != -1");
}

TEST_F(KORA_ANNO_TEST, a_lab_stands_for_its_point) {
    begin(KORA_POST_QUENCH);
    // Here -1 is allowed for the load's coordinates because the lab set on the next line provides
    // them.
    KORA_DELAY_HINT in_lab = hint(1, 1, -1, -1, m_far);
    in_lab.dst_lab = 7;
    int x = 0, y = 0;
    ASSERT_TRUE(m_session->design()->get_lab_location(7, &x, &y));
    EXPECT_EQ(timing()->get_fdi_delay(in_lab), timing()->get_fdi_delay(hint(1, 1, x, y, m_far)));
}

TEST_F(KORA_ANNO_TEST, without_a_model_nothing_is_written) {
    cfg_set_value("kora_pti_dem", "off");
    cfg_set_value("kora_use_current_anno", "off");
    begin(KORA_POST_APL_BLE);
    EXPECT_EQ(timing()->get_fdi_delay(hint(1, 1, 5, 5, m_far)), 0);
    // Neither a full update nor an explicit annotation may replace this value with the 0 that the
    // estimate yields.
    write(m_far, {77, 77, 77, 77});
    timing()->full_update_timing(true);
    timing()->annotate_edge_delays(m_far);
    EXPECT_EQ(delays(m_far), (KORA_TDB_4_DELAY{77, 77, 77, 77}));
    cfg_set_value("kora_pti_dem", "");
    cfg_set_value("kora_use_current_anno", "");
}

TEST_F(KORA_ANNO_TEST, before_placement_only_the_kind_of_connection_counts) {
    begin(KORA_PRE_APL_BLE);
    EXPECT_EQ(timing()->get_fdi_delay(hint(-1, -1, -1, -1, m_far)), 60);  // a packer may join the two
    // A register that drives a lookup table is not a pair that can share an ALE in this way, so
    // the longer delay applies.
    EXPECT_EQ(timing()->get_fdi_delay(hint(-1, -1, -1, -1, m_lut)), 400);
    EXPECT_EQ(edge(m_far)->get_max_delay(), 60);
}

// Only connections with an end that the engine may move follow the estimates.
TEST_F(KORA_ANNO_TEST, connections_between_placed_atoms_keep_their_delays) {
    begin(KORA_POST_APL_BLE);
    // A location index marks an atom as placed. With both ends marked, the connection from m_lut
    // to m_far is fixed, while m_first has none and leaves the input of m_lut open to estimates.
    m_lut->set_location_index(0, 5);
    m_far->set_location_index(0, 6);
    for (CDB_ATOM_NODE* load : {m_far, m_lut}) write(load, {77, 77, 77, 77});
    // One call covers the connections on both sides of the atom. The input changes to 300 + 80 +
    // 50 = 430, and the output keeps 77.
    timing()->annotate_edge_delays(m_lut);
    EXPECT_EQ(delays(m_far).max_rise, 77);
    EXPECT_EQ(delays(m_lut).max_rise, 300 + 2 * 40 + 50);
}

TEST_F(KORA_ANNO_TEST, connections_of_pipelining_registers_keep_their_delays) {
    begin(KORA_POST_QUENCH, DEV_FAMILY_ZANDOR);
    m_far->set_phys_impl(DEV_PHYS_IMPL_TEPA);
    write(m_far, {77, 77, 77, 77});
    // Approaches the connection from its load, from its source and through a full update, as each
    // could overwrite the delay.
    timing()->annotate_edge_delays(m_far);
    timing()->annotate_edge_delays(m_lut);
    timing()->full_update_timing(true);
    EXPECT_EQ(delays(m_far).max_rise, 77);
}

// The real delays of a routed design differ from the estimates. An edit then changes a delay by as much as
// it changes the estimate.
TEST_F(KORA_ANNO_TEST, edits_of_a_routed_design_start_from_its_real_delays) {
    SNAPBUILD_OP::set_place_fixup(true);
    begin(KORA_POST_APL_BLE);
    const KORA_TDB_4_DELAY real = {700, 500, 650, 450};
    write(m_far, real);
    timing()->full_update_timing(true);  // notes how far they differ
    EXPECT_EQ(delays(m_far), real);
    const int estimate = 300 + 2 * 40 + 4 * 50;
    // The difference is the real delay minus the estimate, here 700 - 580 = 120.
    EXPECT_EQ(timing()->get_annotation_delta(node(m_far), false), 700 - estimate);
    EXPECT_EQ(timing()->get_fdi_delay2(hint(3, 2, 5, 6, m_far), node(m_far)), (700 + 650) / 2);

    timing()->annotate_edge_delays(m_far);
    EXPECT_EQ(delays(m_far), real);
    m_session->amu()->set_ble_location(m_far, 5, 5);
    // One row less lowers the estimate from 580 to 530, so all four delays drop by 50 and their
    // differences from the estimate stay as they were.
    EXPECT_EQ(delays(m_far), (KORA_TDB_4_DELAY{650, 450, 600, 400}));

    // A copy starts from the same differences.
    CDB_ATOM_OTERM* copy = m_session->amu()->dup_oterm(m_far->get_own_oterm(), {});
    EXPECT_EQ(timing()->get_full_annotation_delta(node(copy->get_my_node())),
              timing()->get_full_annotation_delta(node(m_far)));
    // With false, the two values replace the differences of the maximum delays; those of the
    // minimum delays remain 500 - 580 = -80 and 450 - 580 = -130.
    timing()->set_annotation_delta(node(m_far), 30, 40, false);
    EXPECT_EQ(timing()->get_full_annotation_delta(node(m_far)),
              (KORA_TDB_4_DELAY{30, 500 - estimate, 40, 450 - estimate}));
}

TEST_F(KORA_ANNO_TEST, a_routed_design_keeps_rise_and_fall_apart_without_a_model_too) {
    cfg_set_value("kora_pti_dem", "off");
    SNAPBUILD_OP::set_place_fixup(true);
    begin(KORA_POST_APL_BLE);
    // The local variable hides the fixture's method of the same name, hence the direct lookup.
    TDB_NODE* node = timing()->get_tdb_node_from_iterm(in(m_far));
    timing()->set_annotation_delta(node, 30, 20, false);
    EXPECT_EQ(timing()->get_full_annotation_delta(node), (KORA_TDB_4_DELAY{30, 0, 20, 0}));
    cfg_set_value("kora_pti_dem", "");
}

TEST_F(KORA_ANNO_TEST, what_a_routed_design_cannot_estimate_keeps_its_delay) {
    const KORA_TDB_4_DELAY real = {77, 77, 77, 77};
    SNAPBUILD_OP::set_place_fixup(true);
    begin(KORA_POST_QUENCH);
    write(m_through, real);
    timing()->annotate_edge_delays(m_through);  // no cell at either end
    EXPECT_EQ(delays(m_through), real);
    // The old session must be gone before begin replaces the design. TearDown would also switch
    // place fixup off, which the second half still needs.
    m_session.reset();
    m_design.reset();

    begin(KORA_PRE_APL_BLE);  // estimates know no places
    for (CDB_ATOM_NODE* atom : {m_lut, m_far}) atom->set_location_index(0, atom->get_id());
    write(m_far, real);
    timing()->full_update_timing(true);
    timing()->annotate_edge_delays(m_far);
    EXPECT_EQ(delays(m_far), real);
}

// Else an edit that is undone would leave other delays than it found.
TEST_F(KORA_ANNO_TEST, before_placement_a_stage_begins_with_the_estimates_in_place_fixup_too) {
    SNAPBUILD_OP::set_place_fixup(true);
    begin(KORA_PRE_APL_BLE);
    const KORA_TDB_4_DELAY at_first = delays(m_far);
    timing()->annotate_edge_delays(m_far);
    EXPECT_EQ(delays(m_far), at_first);
}

// In taint mode timing hears of a new driver only when the load has moved as well.
TEST_F(KORA_ANNO_TEST, a_load_that_was_relinked_and_moved_on_trial_gets_its_real_delay_back) {
    const std::pair<const char*, const char*> settings[] = {{"kora_pti_dem", "off"},
                                                            {"kora_disable_incr_timing_for_taint", "on"}};
    const KORA_TDB_4_DELAY real = {700, 500, 650, 450};
    // Stays on for both rounds, while the settings in the table are applied one at a time.
    cfg_set_value("kora_use_tdc_taint", "on");
    for (const auto& [name, value] : settings) {
        cfg_set_value(name, value);
        SNAPBUILD_OP::set_place_fixup(true);
        begin(KORA_POST_APL_BLE);
        write(m_far, real);
        timing()->full_update_timing(true);
        {
            // The edits last as long as this object; leaving the block undoes them.
            const KORA_TRIAL trial;
            KORA_AMU_CONNECTION link;
            link.driver = m_first->get_own_oterm();
            link.iterm = in(m_far);
            m_session->amu()->connect_iterm(&link, true);
            m_session->amu()->set_ble_location(m_far, 2, 2);
            // Makes timing take in the edits while the trial is open. The check that follows
            // proves that they reached the edge, so that getting the old delays back means
            // something.
            timing()->update_timing_graph();
            EXPECT_NE(delays(m_far), real) << name;
        }
        timing()->update_timing_graph();
        EXPECT_EQ(delays(m_far), real) << name;
        // Ends this round's session and design before the setting changes and the next begin runs.
        TearDown();
        cfg_set_value(name, "");
    }
    cfg_set_value("kora_use_tdc_taint", "");
}

TEST_F(KORA_ANNO_TEST, an_ordinary_run_keeps_no_differences) {
    begin(KORA_POST_APL_BLE);
    // Outside place fixup the difference is dropped, so it reads back as 0 and annotation yields
    // the plain estimate of 580.
    timing()->set_annotation_delta(node(m_far), 30, false);
    EXPECT_EQ(timing()->get_annotation_delta(node(m_far), false), 0);
    timing()->annotate_edge_delays(m_far);
    EXPECT_EQ(delays(m_far).max_rise, 300 + 2 * 40 + 4 * 50);
}

}  // namespace
