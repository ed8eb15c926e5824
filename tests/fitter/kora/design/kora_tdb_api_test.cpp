/*
 * Checks the engine's timing interface on small designs whose delays can be added up by hand, and
 * on a larger one where the same edits must give the same timing however they are followed. A test
 * builds its design, begins the stage and then opens a session, through which edits and questions
 * go. Most of the questions share one row of registers with a short and a long way in it, and the
 * reports print the slacks of that same row. Settings outlive a session, so the tests that change
 * them put them back to empty.
 */
#include "fitter/kora/h/kora_tdb_api.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <climits>
#include <filesystem>

#include "fitter/kora/h/amm_atom_attr.h"
#include "host/common/cfg.h"
#include "host/common/hdb.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "host/timing/pti.h"
#include "tests/fitter/kora/support/debug_lines.h"
#include "tests/fitter/kora/support/kora_session.h"
#include "tests/scratch_folder.h"

namespace {

// Following edits

struct MODE {
    // Both strings go unchanged into settings of the engine. The pair "off", "off" gives the
    // reference answers, and "on" is tried with both values of the second.
    const char* taint;
    const char* without_incremental;
};

// Slacks and connection delays by name, after a fixed row of edits without a question in between.
std::map<std::string, std::string> edit_and_ask(const MODE& mode, KORA_STRATEGY_TYPE stage) {
    // Both settings stand before the design and the session are made, and are put back once the
    // answers are gathered.
    cfg_set_value("kora_use_tdc_taint", mode.taint);
    cfg_set_value("kora_disable_incr_timing_for_taint", mode.without_incremental);
    ATOM_DESIGN design(DEV_FAMILY_MORPA);
    make_atom_sample(design, 400, 5);
    design.begin_stage(stage);
    KORA_SESSION session(stage);
    KORA_AMU* amu = session.amu();
    std::vector<CDB_ATOM_NODE*> luts, ffs;
    // Both lists follow the order of the netlist. As the sample is made with the same arguments
    // for each mode, the same atoms are picked and the answers can be compared by name.
    for (CDB_ATOM_NODE* atom : design.netlist()->nodes(CDB_TRAVERSE::LOCAL)) {
        if (atom->is_ff()) ffs.push_back(atom);
        if (atom->is_lcell_comb() && !KORA_DESIGN::is_in_arithmetic_mode(atom)) luts.push_back(atom);
    }
    // Tracking alone is not enough: until the reset, the sets of changed registers may be null,
    // and the loops at the end dereference them.
    session.timing()->track_changed_flops(true);
    session.timing()->reset_changed_flops();
    // Each round has a window of four tables and four registers to itself, so rounds do not pick
    // the same atom twice. With 10 tables and enough registers, i takes 0 and 4, and stops at 8
    // because 8 + 3 is not below 10. Adding 3 to i, rather than taking it from the size, keeps
    // short lists from wrapping round.
    for (size_t i = 0; i + 3 < luts.size() && i + 3 < ffs.size(); i += 4) {
        // An input that is deleted before the graph hears of it.
        amu->disconnect_iterm(luts[i]->get_input_term_by_type(DB_DATAA), nullptr, true);
        if (stage == KORA_POST_APL_BLE) amu->set_ble_location(luts[i], 3, 4);

        CDB_ATOM_OTERM* driver = ffs[i]->get_own_oterm();
        // The copy takes over one load of the register, the first, and the other loads stay where
        // they were.
        CDB_ATOM_OTERM* copy = amu->dup_oterm(driver, {driver->get_first_fanout(CDB_TRAVERSE::LOCAL)});
        amu->set_location(copy->get_my_node(), -1, 7, 2, true);

        KORA_AMU_CONNECTION link;
        link.driver = copy;
        link.iterm = luts[i + 1]->get_input_term_by_type(DB_DATAB);
        // The last argument is false here, unlike for the deleted input above, because the same
        // input is connected again in the next step. It has to leave its old driver before it gets
        // the copy.
        amu->disconnect_iterm(link.iterm, nullptr, false);
        amu->connect_iterm(&link, true);

        // A copy of a table whose pins rolling has chosen.
        CDB_ATOM_OTERM* table = luts[i + 2]->get_own_oterm();
        amu->set_iport(luts[i + 2]->get_input_term_by_type(DB_DATAA), DB_DATAF);
        copy = amu->dup_oterm(table, {table->get_first_fanout(CDB_TRAVERSE::LOCAL)});
        amu->set_location(copy->get_my_node(), -1, 7, 2, true);

        // A copy without loads, deleted again.
        CDB_ATOM_OTERM* idle = amu->dup_oterm(ffs[i + 1]->get_own_oterm(), {});
        amu->delete_node(idle->get_my_node());
    }
    std::map<std::string, std::string> answers;
    // The first question after all rounds, so the whole row of edits has to be taken in at once.
    const KORA_TDB_API::WNS_MAP map = session.timing()->get_wns_map();
    TDB_NETLIST* graph = session.timing()->m_tdb_netlist;
    // Ids may have gaps, for which the graph returns null, so the count is a bound for ids and not
    // a number of live nodes.
    for (unsigned id = 0; id < graph->get_node_count(); ++id) {
        TDB_NODE* node = graph->get_node(id);
        if (!node) continue;
        // Names serve as keys because ids and pointers belong to one run. The text holds the
        // margin and then the source and largest delay of each incoming edge, in the order of the
        // graph, so that a different order of edges would show as a difference too.
        std::string& answer = answers[node->get_string_name(0)];
        answer = "margin " + std::to_string(session.timing()->get_node_min_margin(node, map, true));
        for (TDB_EDGE_ITER i = node->begin_fanin(); i; ++i) {
            answer +=
                ", " + (*i)->get_src_node()->get_string_name(0) + " " + std::to_string((*i)->get_max_delay());
        }
    }
    EXPECT_TRUE(session.timing()->check_slack());
    // Looking the atom up by its id shows that the set holds no pointer to an atom that is gone,
    // such as the idle copies of registers deleted above.
    for (const auto& [id, atom] : *session.timing()->get_changed_flops())
        EXPECT_EQ(design.netlist()->find_atom(id), atom);
    for (const auto& [id, atom] : *session.timing()->get_changed_req_flops())
        EXPECT_EQ(design.netlist()->find_atom(id), atom);
    cfg_set_value("kora_use_tdc_taint", "");
    cfg_set_value("kora_disable_incr_timing_for_taint", "");
    return answers;
}

// For each of the two stages there are three runs, one for reference and two to compare with it,
// each on a fresh design.
TEST(KORA_TDB_API_TEST, edits_end_in_the_same_timing_however_they_are_followed) {
    for (const KORA_STRATEGY_TYPE stage : {KORA_POST_APL_BLE, KORA_POST_QUENCH}) {
        const auto mirrored = edit_and_ask({"off", "off"}, stage);
        for (const char* without_incremental : {"off", "on"}) {
            const auto queued = edit_and_ask({"on", without_incremental}, stage);
            // This direction finds nodes that the queued run lacks or times differently; the
            // comparison of sizes below finds those that it has in excess.
            for (const auto& [name, answer] : mirrored) {
                const auto found = queued.find(name);
                ASSERT_NE(found, queued.end()) << name;
                ASSERT_EQ(found->second, answer) << name << " at stage " << stage;
            }
            EXPECT_EQ(queued.size(), mirrored.size());
        }
    }
}

// At the end of the call the host writes the delays of the cells that the engine made.
TEST(KORA_TDB_API_TEST, the_host_has_the_last_word_on_new_cells) {
    // The host's delay is expected only where both settings are on; with either one off, the delay
    // set by hand has to survive.
    const struct {
        const char* all_stages;
        const char* registers;
        bool is_written;
    } cases[] = {{"on", "on", true}, {"on", "off", false}, {"off", "on", false}};
    for (const auto& c : cases) {
        cfg_set_value("kora_u2b2_all_stage", c.all_stages);
        cfg_set_value("kora_u2b2_ff", c.registers);
        ATOM_DESIGN design;
        const ATOM_CONTROLS controls = {design.clock("clk", 2000)};
        CDB_ATOM_NODE* first = design.reg("first", design.input("in"), controls);
        CDB_ATOM_NODE* second = design.reg("second", first, controls);
        design.output("out", second);
        design.begin_stage(KORA_POST_QUENCH);
        // Declared outside the block because it is read after the session has closed, which is
        // when the host writes its delays.
        TDB_EDGE* edge = nullptr;
        {
            KORA_SESSION session(KORA_POST_QUENCH);
            CDB_ATOM_ITERM* data = second->get_input_term_by_type(DB_DATAIN);
            // The copy of the first register becomes the driver of the second, so the edge looked
            // at below starts at a cell that the engine made.
            CDB_ATOM_OTERM* copy = session.amu()->dup_oterm(first->get_own_oterm(), {data});
            session.amu()->set_location(copy->get_my_node(), -1, 5, 5, true);
            edge = session.timing()->get_input_ic_edge(session.timing()->get_tdb_node_from_iterm(data));
            // Four equal delays make the outcome easy to tell: if the largest is still 7
            // afterwards, nobody has written over them.
            edge->set_4_delays(7, 7, 7, 7);
        }
        EXPECT_EQ(edge->get_max_delay() != 7, c.is_written) << c.all_stages << " " << c.registers;
    }
    cfg_set_value("kora_u2b2_all_stage", "");
    cfg_set_value("kora_u2b2_ff", "");
}

// Questions

// Registers in a row; between the second and the third lie a short way and a long one.
class KORA_TDB_API_QUESTIONS : public testing::Test {
protected:
    // The first register also drives one on the slower clock, which gives a path from one clock to
    // the other. The long way comes from placement alone: both tables are the same, but the far
    // one and its register lie three rows away, at (2,5) instead of (2,2).
    KORA_TDB_API_QUESTIONS() {
        const ATOM_CONTROLS controls = {m_design.clock("clk", 1000)};
        const ATOM_CONTROLS other = {m_design.clock("other", 5000)};
        m_start = m_design.reg("start", m_design.input("in"), controls);
        m_mid = m_design.reg("mid", m_start, controls);
        m_near = m_design.lut("near", "!A", {m_mid});
        m_far = m_design.lut("far", "!A", {m_mid});
        m_near_end = m_design.reg("near_end", m_near, controls);
        m_far_end = m_design.reg("far_end", m_far, controls);
        m_other = m_design.reg("other_end", m_start, other);
        m_design.outputs("out", {m_near_end, m_far_end, m_other});
        for (CDB_ATOM_NODE* atom : {m_start, m_mid, m_near, m_near_end, m_other}) m_design.place(atom, 2, 2);
        for (CDB_ATOM_NODE* atom : {m_far, m_far_end}) m_design.place(atom, 2, 5);
    }

    // Kept apart from the constructor so that a test can change settings or the host's graph
    // before a session opens, or open a second one on the same design.
    void begin() {
        m_design.begin_stage(KORA_POST_APL_BLE);
        m_session = std::make_unique<KORA_SESSION>(KORA_POST_APL_BLE);
    }
    // Valid only once a session exists, as the pointer is null until then.
    KORA_TDB_API* timing() { return m_session->timing(); }
    static CDB_ATOM_ITERM* in(CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port) {
        return atom->get_input_term_by_type(port);
    }

    // Has to stay ahead of the session in this list, because members are destroyed in reverse
    // order.
    ATOM_DESIGN m_design;
    std::unique_ptr<KORA_SESSION> m_session;  // goes before the design
    CDB_ATOM_NODE *m_start, *m_mid, *m_near, *m_far, *m_near_end, *m_far_end, *m_other;
};

TEST_F(KORA_TDB_API_QUESTIONS, margins_count_from_the_worst_path_of_their_clocks) {
    begin();
    const KORA_TDB_API::WNS_MAP map = timing()->get_wns_map();
    // One entry is for paths within the first clock, the other for the path from the first
    // register to the one on the other clock.
    ASSERT_EQ(map.size(), 2u);
    // Register 120, connection 300 + 3 * 50, table 245, packed register 60, set-up 50.
    const int worst = 1000 - (120 + 450 + 245 + 60 + 50);
    // The connection to the near table takes 180 instead of 450, which leaves 1000 - 655 = 345.
    // Its margin over the worst path is therefore 345 - 75 = 270.
    const int near = 1000 - (120 + 180 + 245 + 60 + 50);
    EXPECT_EQ(map.begin()->second.slack, worst);
    EXPECT_EQ(timing()->get_min_margin(in(m_far, DB_DATAA), map), 0);
    EXPECT_EQ(timing()->get_min_margin(in(m_near, DB_DATAA), map), near - worst);
    EXPECT_EQ(timing()->get_min_slack(in(m_near, DB_DATAA)), near);
    EXPECT_EQ(timing()->get_min_slack(m_mid), worst);
    // The path from the first register into this one leaves 1000 - 350 = 650, so the margin at the
    // input is 650 - 75 = 575.
    EXPECT_EQ(timing()->get_ff_input_margin(m_mid, map), 1000 - (120 + 180 + 50) - worst);
    // An atom answers with its tightest side: 575 at the input of this register, but 0 at its
    // output, where the worst path starts.
    EXPECT_EQ(timing()->get_atom_min_margin(m_mid, map), 0);
    EXPECT_EQ(timing()->get_atom_min_margin(m_far_end, map), 0);  // by its input; pins require nothing
    // INT_MAX means that nothing limits the node, as here, where the register drives just an
    // output pin.
    EXPECT_EQ(timing()->get_min_margin(m_far_end->get_own_oterm(), map), INT_MAX);
    EXPECT_EQ(timing()->get_min_margin(in(m_mid, DB_CLOCK), map), INT_MAX);

    TDB_NODE* node = nullptr;
    // Of the two loads, with margins 270 and 0, the one with the smaller margin is returned, along
    // with its node. Asking by terminal and asking by node have to agree.
    EXPECT_EQ(timing()->get_critical_iterm(m_mid->get_own_oterm(), &node, map), in(m_far, DB_DATAA));
    EXPECT_EQ(node, timing()->get_tdb_node_from_iterm(in(m_far, DB_DATAA)));
    TDB_NODE* driver = timing()->get_tdb_node_from_oterm(m_mid->get_own_oterm());
    EXPECT_EQ(timing()->get_critical_iterm(driver, &node, map), in(m_far, DB_DATAA));
}

TEST_F(KORA_TDB_API_QUESTIONS, registers_belong_to_the_clocks_of_their_paths) {
    begin();
    // The first two fields are the clocks where a path starts and ends, numbered here in the order
    // in which the design made them. A start of -1 leaves that clock open, so the first domain
    // takes any path that ends at the second clock.
    TDC_INCR_WNS_DOMAIN into_other = {-1, 1, -1, -1}, within_first = {0, 0, -1, -1};
    EXPECT_TRUE(timing()->ff_in_domain(m_start, &into_other, true));
    EXPECT_TRUE(timing()->ff_in_domain(m_other, &into_other, true));  // by its input
    // Paths into and out of this register stay within the first clock, so it is outside the domain
    // that ends at the other one.
    EXPECT_FALSE(timing()->ff_in_domain(m_mid, &into_other, true));
    EXPECT_TRUE(timing()->ff_in_domain(m_mid, &within_first, true));
    EXPECT_FALSE(timing()->ff_in_domain(m_near, &within_first, true));  // no register
}

TEST_F(KORA_TDB_API_QUESTIONS, costs_add_negative_slacks) {
    begin();
    // Each value is a slack followed by a real slack. The cost adds -100 and -20 to give -120, and
    // the real sum is just -7; the positive 50 and 3 do not make up for any of it.
    const KORA_TDB_API::WNS_MAP map = {
        {{0, 0, 0, -1}, {-100, -7}}, {{0, 1, 0, -1}, {50, 50}}, {{1, 1, 1, -1}, {-20, 3}}};
    EXPECT_EQ(timing()->get_wns_cost(map), -120);
    EXPECT_EQ(timing()->get_real_wns_sum(map), -7);
    KORA_TDB_API::WNS_MAP other = map;
    // A changed real slack leaves the maps equal, whereas a slack that differs by 1, or a missing
    // entry, does not.
    other.begin()->second.real_slack = 9;
    EXPECT_TRUE(timing()->compare_wns_map(map, other));
    other.begin()->second.slack = -99;
    EXPECT_FALSE(timing()->compare_wns_map(map, other));
    EXPECT_FALSE(timing()->compare_wns_map(map, {}));
}

TEST_F(KORA_TDB_API_QUESTIONS, clocks_are_told_from_data) {
    begin();
    TDB_NODE* data = timing()->get_tdb_node_from_iterm(in(m_mid, DB_DATAIN));
    TDB_NODE* clock = timing()->get_tdb_node_from_iterm(in(m_mid, DB_CLOCK));
    EXPECT_TRUE(timing()->iterm_is_clock(m_mid, DB_CLOCK));
    EXPECT_FALSE(timing()->iterm_is_clock(m_mid, DB_DATAIN));
    EXPECT_FALSE(timing()->iterm_is_clock(m_mid, DB_SLOAD));  // has none
    EXPECT_FALSE(timing()->is_clock_path(m_mid));
    EXPECT_TRUE(timing()->is_driven_by_clock_network(clock));
    // The plain question gives null for a clock input; the variant with clk_ok returns the edge
    // there as well, so a caller has to choose between them.
    EXPECT_EQ(timing()->get_input_ic_edge(clock), nullptr);
    EXPECT_EQ(timing()->get_input_ic_edge_clk_ok(clock)->get_dst_node(), clock);
    EXPECT_EQ(timing()->get_input_ic_edge(data)->get_src_oterm(), m_start->get_own_oterm());
}

// The registers that launch paths through what an edit touched.
TEST_F(KORA_TDB_API_QUESTIONS, changed_registers_are_those_behind_an_edit) {
    begin();
    EXPECT_EQ(timing()->get_changed_req_flops(), nullptr);
    timing()->track_changed_flops(true);
    EXPECT_EQ(timing()->get_changed_req_flops(), nullptr);  // any may have changed
    timing()->reset_changed_flops();
    // An empty set and a null pointer differ: empty means that no register changed, null that
    // nothing can be said.
    EXPECT_TRUE(timing()->get_changed_req_flops()->empty());
    // The last register of the near way now listens to the far table. Paths through that table
    // start at the middle register, which is thus the one expected in the set of launching
    // registers.
    m_session->amu()->change_iterms_source({in(m_near_end, DB_DATAIN)}, m_far->get_own_oterm());
    const std::map<int, CDB_ATOM_NODE*> behind = {{m_mid->get_id(), m_mid}};
    EXPECT_EQ(*timing()->get_changed_req_flops(), behind);
    // The other set holds the register whose input was moved. The far register shares the driver
    // now, but its own input did not change, so it stays out.
    EXPECT_TRUE(timing()->get_changed_flops()->count(m_near_end->get_id()));
    EXPECT_FALSE(timing()->get_changed_flops()->count(m_far_end->get_id()));
}

TEST_F(KORA_TDB_API_QUESTIONS, atoms_at_flagged_or_constrained_nodes_are_not_touched) {
    // The stage is begun by hand instead of through begin(), since flags and constraints have to
    // be on the host's graph before the session opens.
    m_design.begin_stage(KORA_POST_APL_BLE);
    TDC_ACCESSORIES* accessories = tdc_get_accessories();
    TDB_NETLIST* graph = accessories->get_tdb_netlist();
    graph->get_tdb_node_from_oterm(m_mid->get_own_oterm())
        ->set_flags(TDB_NODE_DONT_TOUCH | TDB_NODE_FOR_SOURCE_ONLY);
    (*graph->get_tdb_node_from_iterm(in(m_far_end, DB_DATAIN))->begin_fanin())->set_flags(2);
    accessories->set_node_constraint(graph->get_tdb_node_from_oterm(m_start->get_own_oterm()), true, true);
    accessories->set_node_constraint(graph->get_tdb_node_from_oterm(m_other->get_own_oterm()), false, false);
    m_session = std::make_unique<KORA_SESSION>(KORA_POST_APL_BLE);
    // The far table carries no flag itself: it is listed because the flagged edge into its
    // register starts there, so both ends of such an edge count. The near table is a load of the
    // flagged middle register and still free, which shows that a flagged node does not pass this
    // on to its loads.
    const std::pair<CDB_ATOM_NODE*, int> expected[] = {
        {m_mid, KORA_TDB_API::TIMING_DT_FLAGGED_NODE},     {m_far, KORA_TDB_API::TIMING_DT_FLAGGED_NODE},
        {m_far_end, KORA_TDB_API::TIMING_DT_FLAGGED_NODE}, {m_start, KORA_TDB_API::TIMING_DT_MAX_SKEW},
        {m_other, KORA_TDB_API::TIMING_DT_ENGINE_VETO},    {m_near, KORA_TDB_API::TIMING_DT_NONE},
    };
    for (const auto& [atom, reason] : expected) {
        KORA_TDB_API::TIMING_DONT_TOUCH_REASON found = KORA_TDB_API::TIMING_DT_NONE;
        timing()->m_dont_touch->get(atom, &found);
        EXPECT_EQ(found, reason) << atom->get_instance_name()->get_unit_name();
    }
}

// A node at the output of the LAB may stand between a driver and its loads.
TEST_F(KORA_TDB_API_QUESTIONS, loads_are_found_behind_the_node_at_the_lab_output) {
    begin();
    TDB_NETLIST* graph = timing()->m_tdb_netlist;
    TDB_NODE* driver = timing()->get_tdb_node_from_oterm(m_near->get_own_oterm());
    TDB_NODE* load = timing()->get_tdb_node_from_iterm(in(m_near_end, DB_DATAIN));
    // Without a node in between there is no such edge, and loads hook up to the driver itself.
    EXPECT_EQ(timing()->get_labout_edge(driver), nullptr);
    EXPECT_EQ(timing()->get_hookup_node_from_oterm(m_near->get_own_oterm()), driver);
    // The direct edge has to go first, or the load would be reached both directly and through the
    // new node.
    graph->delete_edge(timing()->get_input_ic_edge_clk_ok(load));
    TDB_NODE* labout = graph->create_node(nullptr, nullptr, nullptr);
    TDB_EDGE* out = graph->create_edge(driver, labout, TDB_EDGE_FANIN_TYPE_DATA);
    const std::vector<TDB_EDGE*> to_load = {graph->create_edge(labout, load, TDB_EDGE_FANIN_TYPE_DATA)};
    EXPECT_EQ(timing()->get_labout_edge(driver), out);
    EXPECT_EQ(timing()->get_hookup_node_from_oterm(m_near->get_own_oterm()), labout);
    std::vector<TDB_EDGE*> edges, all_edges;
    // Both questions look through the node in between: they return the edge from it to the load
    // and not the one from the driver to it.
    timing()->get_fanout_ic_edges(driver, edges);
    timing()->get_all_fanout_ic_edges(driver, all_edges);
    EXPECT_EQ(edges, to_load);
    EXPECT_EQ(all_edges, to_load);
}

// A lookup table and the register behind it, each in a slot of one LAB.
TEST(KORA_TDB_API_TEST, a_register_is_packed_with_its_table_in_the_right_place_of_one_ale) {
    // The two results belong to the two values of the flag passed to is_regpack_connection, false
    // and then true. They differ just for tables in a chain, which count as packed only when the
    // flag is set.
    const struct {
        DEV_FAMILY_ENUM family;
        bool is_chain;
        int lut_slot, ff_slot;
        bool is_packed, is_packed_in_chain;
    } cases[] = {
        {DEV_FAMILY_ZANDOR, false, 0, 2, true, true},   {DEV_FAMILY_ZANDOR, false, 0, 1, false, false},
        {DEV_FAMILY_ZANDOR, false, 3, 5, true, true},   {DEV_FAMILY_ZANDOR, false, 3, 2, false, false},
        {DEV_FAMILY_ZANDOR, false, 0, 8, false, false},  // the next ALE
        {DEV_FAMILY_MORPA, false, 0, 1, true, true},    {DEV_FAMILY_MORPA, false, 0, 2, true, true},
        {DEV_FAMILY_MORPA, false, 0, 4, false, false},  {DEV_FAMILY_ZANDOR, true, 0, 1, false, true},
        {DEV_FAMILY_ZANDOR, true, 0, 2, false, false},  {DEV_FAMILY_MORPA, true, 3, 5, false, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "family " << c.family << (c.is_chain ? ", chain" : "")
                                        << ", slots " << c.lut_slot << " and " << c.ff_slot);
        ATOM_DESIGN design(c.family);
        CDB_ATOM_NODE* in = design.input("in");
        // The chain case uses a table in arithmetic mode, for which other slots are right: on
        // ZANDOR, slot 0 goes with slot 1 in a chain but with slot 2 otherwise.
        CDB_ATOM_NODE* lut = c.is_chain ? design.arith("lut", 0x11116666, {in, in}, ATOM_SIGNAL::gnd())
                                        : design.lut("lut", "!A", {in});
        CDB_ATOM_NODE* ff = design.reg("ff", lut, {design.clock("clk", 1000)});
        design.output("out", ff);
        design.put(lut, 2, 2, c.lut_slot);
        design.put(ff, 2, 2, c.ff_slot);
        design.begin_stage(KORA_POST_QUENCH);
        KORA_SESSION session(KORA_POST_QUENCH);
        CDB_ATOM_ITERM* data = ff->get_input_term_by_type(DB_DATAIN);
        EXPECT_EQ(session.timing()->is_regpack_connection(data, false), c.is_packed);
        EXPECT_EQ(session.timing()->is_regpack_connection(data, true), c.is_packed_in_chain);
        CDB_ATOM_OTERM* lut_out = nullptr;
        CDB_ATOM_ITERM* ff_in = nullptr;
        // The output parameter starts as null and has to stay so when the pair is not packed; the
        // last parameter may be null when its answer is not wanted.
        EXPECT_EQ(session.timing()->is_ff_regpacked(ff, &lut_out, nullptr), c.is_packed);
        EXPECT_EQ(lut_out, c.is_packed ? lut->get_own_oterm() : nullptr);
        EXPECT_EQ(session.timing()->is_lut_regpacked(lut, &ff_in, nullptr), c.is_packed);
        EXPECT_EQ(ff_in, c.is_packed ? data : nullptr);
        // The estimate agrees with the host's own delay.
        EXPECT_EQ(session.timing()->get_annotated_delay(data), c.is_packed_in_chain ? 60 : 180);
        EXPECT_EQ(PTI_DEM::get_instance(nullptr, 0)->get_connection_delay(lut->get_own_oterm(), data),
                  c.is_packed_in_chain ? 60 : 180);
    }
}

// Reports

class KORA_TDB_API_REPORTS : public KORA_TDB_API_QUESTIONS {
protected:
    template <class REPORT>
    std::string text_of(const REPORT& report) {
        // Has to exist before the report runs, as it collects the lines printed in the meantime.
        // Each line gets its line break back, so an empty result means that nothing was printed.
        DEBUG_LINES lines;
        report();
        std::string text;
        for (const std::string& line : lines.take()) text += line + "\n";
        return text;
    }
};

TEST_F(KORA_TDB_API_REPORTS, frequencies_carry_their_label) {
    begin();
    EXPECT_THAT(text_of([this] { timing()->show_fmax("After it"); }), testing::HasSubstr("After it"));
    // Without a label the engine's own name takes its place.
    EXPECT_THAT(text_of([this] { timing()->show_fmax(nullptr); }), testing::HasSubstr("KORA"));
    EXPECT_EQ(text_of([this] { timing()->show_fmax_crit_path("Phase"); }), "");  // not asked for
    EXPECT_THAT(text_of([this] { timing()->run_sta_tcl_cmd("report_timing"); }),
                testing::HasSubstr("slack 75 ps"));
    // The first session is closed before the setting changes, so that the next one starts with it.
    m_session.reset();
    cfg_set_value("kora_no_show_fmax", "on");
    begin();
    EXPECT_EQ(text_of([this] { timing()->show_fmax("After it"); }), "");
    cfg_set_value("kora_no_show_fmax", "");
}

TEST_F(KORA_TDB_API_REPORTS, graph_and_path_show_delays_and_slacks) {
    begin();
    // Nothing limits a clock input, so the edge into this one is expected with the margin INF.
    TDB_NODE* clock = timing()->get_tdb_node_from_iterm(in(m_mid, DB_CLOCK));
    TDB_NODE* far = timing()->get_tdb_node_from_iterm(in(m_far, DB_DATAA));
    TDB_NODE* driver = timing()->get_tdb_node_from_oterm(m_mid->get_own_oterm());
    const std::string graph = text_of([this] { timing()->show_graph(); });
    EXPECT_THAT(graph,
                testing::ContainsRegex("margin: INF    \\([0-9]+ -> [0-9]+\\)  \\(clk\\|[^ ]* -> mid\\|"));
    // The delay is 300 + 3 * 50 = 450, and the margin is 0 because the edge lies on the worst
    // path.
    EXPECT_THAT(graph,
                testing::HasSubstr("delay: 450   margin: 0      (" + std::to_string(driver->get_id()) +
                                   " -> " + std::to_string(far->get_id()) + ")  (" +
                                   driver->get_string_name(0) + " -> " + far->get_string_name(0) + ")\n"));
    // The path is printed from its end backwards. Both nodes show 75, being on the same worst
    // path, and the clock node handed over with them does not appear in the text.
    EXPECT_EQ(text_of([&] {
                  timing()->show_path(far, {{driver, 1}, {clock, 1}});
              }),
              "Path:\nNode: " + far->get_string_name(0) + "\nSlack:\nDomain: 0-0  Slack: 75\nNode: " +
                  driver->get_string_name(0) + "\nSlack:\nDomain: 0-0  Slack: 75\n");
}

TEST_F(KORA_TDB_API_REPORTS, delay_dumps_are_numbered_and_may_fail) {
    begin();
    const SCRATCH_FOLDER folder;
    // A folder under the name of the second dump keeps that file from being opened, so the second
    // call must not claim to have written it.
    std::filesystem::create_directory(folder / "kora_dump_edge_delays_2.txt");  // in the way
    // Dumps go to the working directory, which therefore has to be the scratch folder before the
    // first of them.
    std::filesystem::current_path(folder.path());
    EXPECT_EQ(text_of([this] { timing()->show_ic_graph(); }), "Wrote file kora_dump_edge_delays_1.txt\n");
    EXPECT_THAT(text_of([this] { timing()->show_ic_graph(); }), testing::Not(testing::HasSubstr("Wrote")));
    EXPECT_THAT(folder.read("kora_dump_edge_delays_1.txt"),
                testing::HasSubstr(std::to_string(m_mid->get_id()) + " -> " +
                                   std::to_string(m_far->get_id()) + "  (2,2) -> (2,5)  450 (450)\n"));
    // The working directory belongs to the whole process, so later tests would otherwise start in
    // the scratch folder.
    std::filesystem::current_path("/");
}

}  // namespace
