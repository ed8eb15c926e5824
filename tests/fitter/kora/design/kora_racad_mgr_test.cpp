/*
 * Checks that skews on clock edges improve timing while applied and leave no delay changed once
 * removed. The large test makes the same edits on the same sample twice, once with skews applied
 * around the later ones, and compares the delays of both runs. The tests on a small chain of
 * registers check the slack gained, the return of the host's utility, and how one skew is read
 * from four delays. Skews live on edges of the timing graph, so a stage has to begin and a
 * KORA_SESSION has to exist before they are applied.
 */
#include "fitter/kora/h/kora_racad_mgr.h"

#include <gtest/gtest.h>

#include "host/common/cfg.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "tests/fitter/kora/support/kora_session.h"

namespace {

// Calls call(edge) for the clock edge of each register, memory and block.
template <class CALL>
void for_each_clock_edge(const CALL& call) {
    TDB_NETLIST* graph = tdc_get_accessories()->get_tdb_netlist();
    for (unsigned id = 0; id < graph->get_edge_count(); ++id) {
        // Ids may have gaps, where get_edge gives null.
        TDB_EDGE* edge = graph->get_edge(id);
        if (edge && edge->deprecated_get_edge_fanin_type() == TDB_EDGE_FANIN_TYPE_CLOCK) call(edge);
    }
}

// Follows the first edge that leaves the timing node of the clock pin, so the timing graph must be
// built already.
TDB_EDGE* get_clock_edge(CDB_ATOM_NODE* ff) {
    return *tdc_get_accessories()
                ->get_tdb_netlist()
                ->get_tdb_node_from_iterm(ff->get_input_term_by_type(DB_CLOCK))
                ->begin_fanout();
}

// All delays by the names of their ends, after edits that were made with or without skews applied.
std::map<std::string, std::vector<int>> edit(bool with_skews) {
    ATOM_DESIGN design;
    make_atom_sample(design, 500, 4);
    design.begin_stage(KORA_POST_APL_BLE);
    for_each_clock_edge([](TDB_EDGE* edge) {
        // The edge with id 10 gets 15, 14, 16 and 13, and the one with id 14 gets 0, -1, 1 and -2.
        // Starting from uneven delays, a removal that merely wrote zeros would not pass.
        const int delay = int(edge->get_id() % 7) * 5;
        edge->set_4_delays(delay, delay - 1, delay + 1, delay - 2);
    });
    KORA_SESSION session(KORA_POST_APL_BLE);
    KORA_AMU* amu = session.amu();
    std::vector<CDB_ATOM_NODE*> ffs;
    for (CDB_ATOM_NODE* atom : design.netlist()->nodes(CDB_TRAVERSE::LOCAL)) {
        if (atom->is_ff()) ffs.push_back(atom);
    }
    const auto share_loads = [amu](CDB_ATOM_NODE* ff) {
        CDB_ATOM_OTERM* driver = ff->get_own_oterm();
        return amu->dup_oterm(driver, {driver->get_first_fanout(CDB_TRAVERSE::LOCAL)});
    };
    for (CDB_ATOM_NODE* ff : ffs) share_loads(ff);  // in taint mode the copies are still queued
    if (with_skews) {
        KORA_RACAD_MGR::apply_racad(true);
        KORA_RACAD_MGR::apply_racad(true);  // nothing more to do
        int skewed = 0;
        for (CDB_ATOM_NODE* ff : ffs) skewed += KORA_RACAD_MGR::get_flop_racad_skew(ff) != 0;
        EXPECT_GT(skewed, 20);
    }
    // Of three registers, the first gets a copy of a copy, the second serves as template and has a
    // copy deleted at once, and the third goes if it has no loads left. With 8 registers i takes 0
    // and 3, and the last two are left alone.
    for (size_t i = 0; i + 2 < ffs.size(); i += 3) {
        if (ffs[i]->has_fanout()) amu->dup_oterm(share_loads(ffs[i]), {});
        amu->create_ff_node(ffs[i + 1], "NEW");
        if (!ffs[i + 2]->has_fanout()) amu->delete_node(ffs[i + 2]);
        amu->delete_node(amu->dup_oterm(ffs[i + 1]->get_own_oterm(), {})->get_my_node());
    }
    if (with_skews) KORA_RACAD_MGR::remove_racad();
    session.timing()->full_update_timing(false);

    std::map<std::string, std::vector<int>> delays;
    TDB_NETLIST* graph = session.timing()->m_tdb_netlist;
    for (unsigned id = 0; id < graph->get_edge_count(); ++id) {
        const TDB_EDGE* edge = graph->get_edge(id);
        if (!edge) continue;
        std::vector<int>& d = delays[edge->get_src_node()->get_string_name(0) + " -> " +
                                     edge->get_dst_node()->get_string_name(0)];
        d.resize(4);
        edge->get_4_delays(d[0], d[1], d[2], d[3]);
    }
    return delays;
}

TEST(KORA_RACAD_MGR_TEST, leaves_no_trace_over_edits) {
    for (const char* taint : {"off", "on"}) {
        cfg_set_value("kora_use_tdc_taint", taint);
        const auto expected = edit(false);
        const auto delays = edit(true);
        ASSERT_EQ(delays.size(), expected.size());
        for (const auto& [ends, delay] : delays) {
            const auto found = expected.find(ends);
            ASSERT_NE(found, expected.end()) << ends;
            ASSERT_EQ(delay, found->second) << ends << ", taint mode " << taint;
        }
    }
    cfg_set_value("kora_use_tdc_taint", "");
}

class KORA_RACAD_MGR_SMALL : public testing::Test {
protected:
    KORA_RACAD_MGR_SMALL() {
        const ATOM_CONTROLS controls = {m_design.clock("clk", 1000)};
        m_first = m_design.reg("first", m_design.input("in"), controls);
        // Two lookup tables lie before middle and none after it, so the path into it is long and
        // the path out of it short. A later clock at middle helps the first, and the second can
        // afford it.
        m_middle = m_design.reg("middle", m_design.lut("slow", "!A", {m_design.lut("lut", "!A", {m_first})}),
                                controls);
        m_last = m_design.reg("last", m_middle, controls);
        m_design.output("out", m_last);
        m_design.begin_stage(KORA_POST_APL_BLE);
    }
    ATOM_DESIGN m_design;
    CDB_ATOM_NODE *m_first, *m_middle, *m_last;
};

TEST_F(KORA_RACAD_MGR_SMALL, gives_a_late_path_what_the_next_one_can_spare) {
    KORA_SESSION session(KORA_POST_APL_BLE);
    // The session keeps the host's utility to itself while it lives.
    EXPECT_EQ(tdc_get_accessories()->get_rtm_utility(), nullptr);
    const int slack = session.timing()->get_wns_map().begin()->second.slack;
    KORA_RACAD_MGR::apply_racad(false);
    EXPECT_GT(KORA_RACAD_MGR::get_flop_racad_skew(m_middle), 0);
    EXPECT_GT(session.timing()->get_wns_map().begin()->second.slack, slack);

    // A register that takes another's place gets that one's old delays back.
    KORA_RACAD_MGR::set_flop_racad_skew(m_first, 33, m_middle);
    EXPECT_EQ(KORA_RACAD_MGR::get_flop_racad_skew(m_first), 33);
    // The second call finds no skews left and must not take them off again.
    KORA_RACAD_MGR::remove_racad();
    KORA_RACAD_MGR::remove_racad();
    EXPECT_EQ(get_clock_edge(m_first)->get_max_delay(), 0);
    EXPECT_EQ(session.timing()->get_wns_map().begin()->second.slack, slack);
    EXPECT_EQ(KORA_RACAD_MGR::get_flop_racad_skew(m_middle), 0);
}

TEST_F(KORA_RACAD_MGR_SMALL, gives_the_host_its_utility_back) {
    { KORA_SESSION session(KORA_POST_APL_BLE); }
    EXPECT_NE(tdc_get_accessories()->get_rtm_utility(), nullptr);
}

// Without the host's help skews are only read.
TEST_F(KORA_RACAD_MGR_SMALL, a_skew_is_the_delay_furthest_from_zero_unless_signs_differ) {
    tdc_get_accessories()->discard_rtm_utility();
    KORA_SESSION session(KORA_POST_APL_BLE);
    KORA_RACAD_MGR::apply_racad(true);
    // A zero has no sign: 0, -3, -3, -3 still gives -3, while 4, -2, 3, 1 mixes signs and gives 0.
    const struct {
        KORA_TDB_4_DELAY delays;
        int skew;
    } cases[] = {{{10, 12, 8, 9}, 12},  {{-5, -7, -3, -4}, -7}, {{4, -2, 3, 1}, 0},
                 {{0, -3, -3, -3}, -3}, {{6, -6, 0, 0}, 0},     {{0, 0, 0, 0}, 0}};
    TDB_EDGE* edge = get_clock_edge(m_middle);
    for (const auto& [d, skew] : cases) {
        edge->set_4_delays(d.max_rise, d.min_rise, d.max_fall, d.min_fall);
        EXPECT_EQ(KORA_RACAD_MGR::get_flop_racad_skew(m_middle), skew);
    }
    // No skew was applied, so removal has nothing to restore and the 9 set by hand stays.
    edge->set_4_delays(9, 9, 9, 9);
    KORA_RACAD_MGR::remove_racad();
    EXPECT_EQ(edge->get_max_delay(), 9);
    EXPECT_EQ(tdc_get_accessories()->get_rtm_utility(), nullptr);
}

}  // namespace
