// Which drivers the passes offer, in which order, and when they stop.
#include <gmock/gmock.h>

#include "host/common/hdb.h"
#include "tests/fitter/kora/apply/scripted_trick.h"
#include "tests/fitter/kora/support/debug_lines.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Named by path and not by amount, so that `tried` shows which path a try was for. A negative `ps`
// makes the path slower: gain(0, -5) takes a slack of -100 to -105.
PROPOSAL gain(int path, int ps) {
    return {.name = "p" + std::to_string(path), .gains = {{path, ps}}};
}

int lab_of(const PATHS& paths, CDB_ATOM_NODE* atom) {
    return paths.session->design()->GetAtomClusterID(atom, nullptr, nullptr);
}

// Gives the path's end a copy of its table, which waits for a slot in the same LAB.
CDB_ATOM_NODE* copy_table(PATHS& paths, int path) {
    KORA_AMU* amu = paths.session->amu();
    CDB_ATOM_OTERM* table = paths.end(path)->get_source(CDB_TRAVERSE::FLAT);
    // The copy is made for this one load, so afterwards the path's end has the copy as its source
    // and no longer the table.
    CDB_ATOM_NODE* copy = amu->dup_oterm(table, {paths.end(path)})->get_my_node();
    const CDB_ATOM_NODE* atom = table->get_my_node();
    // The copy gets the LAB and the position of the table but no slot. A proposal that makes one
    // therefore names this LAB in `lab`, so that the engine legalises it.
    amu->set_location(copy, lab_of(paths, table->get_my_node()), atom->get_x(), atom->get_y(), /*anno=*/true);
    return copy;
}

// An accepted try leaves a plus behind its name, so the pluses count acceptances as long as no
// proposal has a plus in its own name.
int count_accepted(const SCRIPTED_TRICK& trick) {
    return int(std::ranges::count(trick.tried, '+'));
}

TEST(KORA_APPLY_CRIT_PATHS, offers_the_drivers_of_the_worst_path_of_each_pair_of_clocks) {
    // Paths 0 and 1 share a clock. Path 0 fails too, but path 1 is worse, so a0, q0 and f0 must
    // not appear. Path 2 is the mildest of the three and still gets its turn, as the worst on its
    // own clock.
    PATHS paths({-100, -200, -50}, /*on_other_clock=*/{2});
    SCRIPTED_TRICK trick(paths);
    KORA_APPLY().apply_crit_paths(&trick, nullptr);
    EXPECT_EQ(std::exchange(trick.visited, ""), "a1 q1 f1 a2 q2 f2 ");

    std::vector<TDC_INCR_WNS_DOMAIN> domains;
    paths.session->timing()->get_wns_domains(domains);
    // Given one domain, the engine leaves the other alone even though its worst path fails by
    // more.
    KORA_APPLY().apply_crit_paths(&trick, &domains.back());
    EXPECT_EQ(std::exchange(trick.visited, ""), "a2 q2 f2 ");

    // While the netlist is locked no driver may be offered at all, not even to a trick that would
    // propose nothing.
    paths.design.netlist()->set_modifiable(false);
    KORA_APPLY().apply_crit_paths(&trick, nullptr);
    EXPECT_EQ(trick.visited, "");
    paths.design.netlist()->set_modifiable(true);
}

TEST(KORA_APPLY_CRIT_PATHS, follows_the_worst_path_until_nothing_is_accepted) {
    PATHS paths({-100, -150});
    SCRIPTED_TRICK trick(paths);
    // The slacks start at -100 and -150. The first p1 makes them -100 and -50, p0 makes them 0 and
    // -50, and the second p1 makes them 0 and 50. Path 0 is now the worst but meets its clock, so
    // p0 is refused, once in the second sweep and once in a third, which accepts nothing and ends
    // the call.
    trick.proposals = {{"f0", {gain(0, 100)}}, {"f1", {gain(1, 100)}}};
    KORA_APPLY().apply_crit_paths(&trick, nullptr);
    // The second turn of f1 waits for the second sweep, as it is marked in the first.
    EXPECT_EQ(trick.tried, "p1+ p0+ p1+ p0 p0 ");
}

TEST(KORA_APPLY_CRIT_PATHS, greedy_tricks_go_driver_by_driver_and_others_best_first) {
    const struct {
        bool greedy;
        const char* max_batch;
        const char* tried;
    } rows[] = {{true, "", "a10 a30 q50 q20 f40 "},
                {false, "", "q50 f40 a30 q20 a10 "},
                {false, "2", "q50 a30 q20 a10 "}};
    PATHS paths({-100});
    for (const auto& row : rows) {
        cfg_set_value("kora_apply_max_bob", row.max_batch);
        SCRIPTED_TRICK trick(paths);
        trick.m_greedy = row.greedy;
        // None of these changes any delay, so all are refused and `tried` shows the pure order. A
        // greedy trick keeps the order in which its solutions were made, and others are sorted by
        // margin over all drivers of the batch. With a limit of 2, the two from a0 don't close the
        // batch yet, but those from q0 make it four, so f40 is not gathered.
        trick.proposals = {{"a0", {{.name = "a10", .margin = 10}, {.name = "a30", .margin = 30}}},
                           {"q0", {{.name = "q50", .margin = 50}, {.name = "q20", .margin = 20}}},
                           {"f0", {{.name = "f40", .margin = 40}}}};
        KORA_APPLY().apply_crit_paths(&trick, nullptr);
        EXPECT_EQ(trick.tried, row.tried);
    }
}

TEST(KORA_APPLY_CRIT_PATHS, drivers_go_by_their_own_rank_and_then_by_atom) {
    PATHS paths({-100});
    SCRIPTED_TRICK trick(paths);
    trick.proposals = {{"a0", {{.name = "a0"}}}, {"f0", {{.name = "f0"}}}, {"q0", {{.name = "q0"}}}};
    // The lower rank goes first, so -3 comes before 7. f0 and q0 tie and are told apart by their
    // atoms, which puts f0 first here, although the visits on a path elsewhere go from q to f.
    trick.ranks = {{"a0", 7}, {"f0", -3}, {"q0", -3}};
    KORA_APPLY().apply_crit_paths(&trick, nullptr);
    EXPECT_EQ(trick.tried, "f0 q0 a0 ");
}

TEST(KORA_APPLY_CRIT_PATHS, after_routing_a_batch_ends_with_its_ninth_solution) {
    PATHS paths({-100});
    paths.session->design()->m_is_place_fixup = true;
    SCRIPTED_TRICK trick(paths);
    trick.m_greedy = false;
    // Eight solutions from a0 still leave the batch open, so q0 is asked as well. Its single one
    // makes nine and closes the batch before f0 has its turn.
    trick.proposals = {
        {"a0", std::vector<PROPOSAL>(8)}, {"q0", {{.name = "ninth"}}}, {"f0", {{.name = "tenth"}}}};
    KORA_APPLY().apply_crit_paths(&trick, nullptr);
    EXPECT_THAT(trick.tried, testing::AllOf(HasSubstr("ninth"), Not(HasSubstr("tenth"))));
}

TEST(KORA_APPLY_CRIT_PATHS, a_rejected_driver_waits_for_the_next_sweep_even_where_accepted_ones_dont) {
    PATHS paths({-30});
    SCRIPTED_TRICK trick(paths);
    trick.marks_always = false;
    // Each p0 adds 10 ps, so three of them take the path from -30 to 0, where the fourth is
    // refused. The refused "idle" is not repeated between them, although accepted drivers come
    // back at once here. It returns in the second sweep, which accepts nothing and is the last.
    trick.proposals = {{"a0", {{.name = "idle"}}}, {"f0", {gain(0, 10)}}};
    KORA_APPLY().apply_crit_paths(&trick, nullptr);
    EXPECT_EQ(trick.tried, "idle p0+ p0+ p0+ p0 idle p0 ");
}

// Two tricks in one script show where a run of passes ends.
TEST(KORA_APPLY_CRIT_PATHS, a_run_of_passes_ends_by_marks_or_by_its_limit) {
    const struct {
        bool marks_always;
        int max_passes;
        int accepted_in_first_run;
    } rows[] = {{true, 0, 1}, {false, 0, 5}, {false, 2, 2}};
    for (const auto& row : rows) {
        PATHS paths({-50});
        SCRIPTED_TRICK first(paths), second(paths);
        first.marks_always = row.marks_always;
        first.m_max_passes = row.max_passes;
        first.proposals["f0"] = {gain(0, 10)};
        std::vector<int> accepted;
        // Reached for the first time when the passes of the first trick are over, so the first
        // entry is what that run accepted. Returning false keeps this trick from changing anything
        // itself. Without marks or a limit, five gains of 10 ps take the path from -50 to 0. With
        // marks there is one, and with a limit of two passes there are two.
        second.proposals["f0"] = {{.also = [&] {
            accepted.push_back(count_accepted(first));
            return false;
        }}};
        KORA_APPLY().apply_crit_paths({&first, &second}, nullptr);
        EXPECT_EQ(accepted.at(0), row.accepted_in_first_run);
    }
}

// With timing met, the sum of negative slacks can't tell that one path pays for the other's gain.
TEST(KORA_APPLY_CRIT_PATHS, ends_although_two_paths_take_slack_from_each_other) {
    constexpr int PATIENCE = 5000;
    PATHS paths({100, 110});
    SCRIPTED_TRICK trick(paths);
    trick.marks_always = false;
    trick.uses_margin = true;
    int tries = 0;
    const auto is_patient = [&] { return ++tries < PATIENCE; };
    // The first change turns slacks of 100 and 110 into 110 and 100, and the second turns them
    // back. Each one gains at its own input and leaves the worst slack at 100, so both would be
    // accepted for ever. After PATIENCE tries the changes fail by themselves, so an engine that
    // doesn't stop makes the test fail and not hang.
    trick.proposals = {{"f0", {{.gains = {{0, 10}, {1, -10}}, .also = is_patient}}},
                       {"f1", {{.gains = {{0, -10}, {1, 10}}, .also = is_patient}}}};
    KORA_APPLY().apply_crit_paths(&trick, nullptr);
    EXPECT_GT(count_accepted(trick), 2);
    EXPECT_LT(tries, PATIENCE);
}

TEST(KORA_APPLY_CRIT_PATHS, ends_although_each_change_puts_a_new_atom_in_its_drivers_place) {
    constexpr int PATIENCE = 1000;
    PATHS paths({500});  // to spare, as a copy has no dedicated wire
    SCRIPTED_TRICK trick(paths);
    trick.is_neutral_ok = true;
    int tries = 0;
    // Names the LAB because each copy arrives there without a slot.
    PROPOSAL replacement = {.lab = lab_of(paths, paths.atom("f0"))};
    replacement.also = [&] {
        // Has to be looked up before the copy is made, because from then on the end's source is
        // the copy.
        CDB_ATOM_NODE* old = paths.end(0)->get_source(CDB_TRAVERSE::FLAT)->get_my_node();
        // The copy has a name of its own, so it needs its own entry to be replaced in its turn. A
        // mark on the old atom says nothing about the new one, and this chain of fresh drivers
        // could go on without end.
        trick.proposals[copy_table(paths, 0)->get_instance_name()->get_unit_name()] = {replacement};
        paths.session->amu()->delete_node(old);
        return ++tries < PATIENCE;
    };
    trick.proposals["f0"] = {replacement};
    KORA_APPLY().apply_crit_paths(&trick, nullptr);
    EXPECT_GT(count_accepted(trick), 1);
    EXPECT_LT(tries, PATIENCE);
}

TEST(KORA_APPLY, sweeps_end_after_five_without_gain_however_many_gained_between) {
    for (const bool tns : {false, true}) {
        PATHS paths({-100});
        SCRIPTED_TRICK trick(paths);
        trick.is_neutral_ok = true;
        int turn = 0;
        // Odd turns speed the path up by 1 and even turns by 0, and all are accepted as the trick
        // may be neutral. Turns 2, 4, 6, 8 and 10 bring nothing, so the fifth sweep without gain
        // is the tenth in all. If a gain reset the count, this would not end there.
        trick.proposals["f0"] = {{.also = [&] {
            paths.speed_up(0, ++turn % 2);
            return true;
        }}};
        trick.marks_always = !tns;  // there, marks last over all sweeps
        tns ? KORA_APPLY().apply_tns(&trick, 0, 1, /*use_new=*/true)
            : KORA_APPLY().apply_crit_paths(&trick, nullptr);
        EXPECT_EQ(count_accepted(trick), 10);
    }
}

TEST(KORA_APPLY, the_bump_blacklist_lasts_for_one_run_of_passes) {
    PATHS paths({-100});
    const auto is_listed = [&] {
        std::ostringstream attributes;
        AMM_ATOM_MOD_MANAGER::get(false)->dump(attributes, paths.atom("f0"));
        return attributes.str().find("bump_blacklist : 1") != std::string::npos;
    };
    for (const bool is_on : {true, false}) {
        cfg_set_value("kora_use_bump_blacklist", is_on ? "on" : "off");
        KORA_APPLY engine;
        bool was_listed = false;
        SCRIPTED_TRICK trick(paths);
        // a0 is tried before q0, so what a0 puts on the list is seen by q0 in the same run. Both
        // proposals return false, as the entry has to outlast a refused try and the undo that goes
        // with it.
        trick.proposals = {
            {"a0", {{.also = [&] { return engine.add_to_bump_blacklist(paths.atom("f0")), false; }}}},
            {"q0", {{.also = [&] { return was_listed = is_listed(), false; }}}}};
        engine.apply_crit_paths(&trick, nullptr);
        EXPECT_EQ(was_listed, is_on);
        EXPECT_FALSE(is_listed());
    }
}

// With skews the worst slack is better than without. The first try must not take that for its own gain.
TEST(KORA_APPLY_CRIT_PATHS, judges_by_timing_with_skews_from_the_first_try_on) {
    struct WATCHER : KORA_SOLN_GENERATOR {
        void generate_solutions(KORA_APPLY* apply, KORA_APPLY_DRIVER*, KORA_APPLY_SOLNS&) override {
            KORA_TDB_API* timing = KORA_DESIGN::Get()->m_tdb_api;
            // Asked before there is any solution to try: the map that the engine compares with
            // must already match the present timing, skews included.
            EXPECT_TRUE(timing->compare_wns_map(apply->m_wns_map, timing->get_wns_map()));
            cost = timing->get_wns_cost(apply->m_wns_map);
        }
        // Stays at the minimum if no driver is offered, which makes the comparison below fail.
        int cost = INT_MIN;
    };
    for (const auto& [family, has_skews] : {std::pair(DEV_FAMILY_ZANDOR, true), {DEV_FAMILY_KELVO, false}}) {
        ATOM_DESIGN design(family);
        CDB_ATOM_NODE* clock = design.clock("clk", 1000);
        ATOM_SIGNAL signal = design.reg("a", design.input("in"), {clock});
        // Eight tables in a row lie before the first register of q and none between the others, so
        // one stage is much tighter than its neighbours. Skews can even that out, and without such
        // a difference the two families could not be told apart.
        for (int i = 0; i < 8; ++i) signal = design.lut("f" + std::to_string(i), "!A", {signal});
        design.output("out", design.reg_chain("q", signal, 3, {clock}).back());
        design.begin_stage(KORA_POST_APL_BLE);
        const KORA_SESSION session(KORA_POST_APL_BLE);
        const auto cost = [&] { return session.timing()->get_wns_cost(session.timing()->get_wns_map()); };

        const int without_skews = cost();
        WATCHER watcher;
        KORA_APPLY().apply_crit_paths(&watcher, nullptr);
        EXPECT_GE(watcher.cost, without_skews);
        EXPECT_EQ(watcher.cost > without_skews, has_skews);
        // The skews belong to the call: after it, the timing reads as it did before.
        EXPECT_EQ(cost(), without_skews);
    }
}

TEST(KORA_APPLY, a_source_is_found_inside_its_box_and_offered_once_for_all_its_loads) {
    ATOM_DESIGN design(DEV_FAMILY_KELVO);
    CDB_ATOM_NODE* clock = design.clock("clk", 100);
    const ATOM_BUS pins = design.inputs("in", 2);
    CDB_ATOM_NODE* ram = design.ram("ram", clock, pins[0], {pins[1]}, {pins[1]});
    design.enter("box");
    // The table reads the RAM across the wall of the box, so its source is found by a flat search
    // and not at the port of the box.
    CDB_ATOM_NODE* lut = design.lut("f", "!A", design.outputs_of(ram, DB_PORT_B_DATA_OUT, 1));
    design.leave();
    const ATOM_BUS ends = design.regs("q", {lut, lut}, {clock});
    // Both ends sit at the same place, so the table lies on two equally bad paths. It must still
    // be offered once and not once for each load.
    for (const ATOM_SIGNAL& end : ends) design.place(end.atom(), 5, 5);
    design.place(lut, 2, 2);
    design.begin_stage(KORA_POST_APL_BLE);
    const KORA_SESSION session(KORA_POST_APL_BLE);

    struct VISITOR : KORA_SOLN_GENERATOR {
        void generate_solutions(KORA_APPLY*, KORA_APPLY_DRIVER* driver, KORA_APPLY_SOLNS&) override {
            drivers.push_back(driver->m_oterm->get_my_node());
        }
        std::vector<CDB_ATOM_NODE*> drivers;
    } on_worst_paths, in_range;
    KORA_APPLY().apply_crit_paths(&on_worst_paths, nullptr);
    EXPECT_THAT(on_worst_paths.drivers, ElementsAre(ram, lut));
    KORA_APPLY().apply_tns(&in_range, 100, 1, /*use_new=*/true);
    EXPECT_THAT(in_range.drivers, ElementsAre(lut)) << "only tables and registers";
}

TEST(KORA_APPLY_TNS, offers_the_drivers_within_the_range) {
    const struct {
        bool use_new;
        int range;
        const char* only_negative;
        const char* visited;
    } rows[] = {
        {false, 0, "", "a0 q0 f0 "},     {false, 500, "", "a0 q0 f0 a1 q1 f1 "},
        {true, 59, "", "a0 f0 "},        {true, 60, "", "a0 f0 a1 f1 "},
        {true, 500, "", "a0 f0 a1 f1 "}, {true, 500, "0", "a0 f0 a1 f1 a2 f2 "},
    };
    // Path 1 is 60 ps better than the worst, so a range of 59 leaves it out and 60 takes it in.
    // Path 2 lies 130 ps off and meets its clock: a range of 500 reaches it, but it is offered
    // just in the row that sets the option to "0". The old way also offers the q registers, which
    // the new way leaves out here.
    PATHS paths({-100, -40, 30});
    for (const auto& row : rows) {
        cfg_set_value("kora_tns_only_neg", row.only_negative);
        SCRIPTED_TRICK trick(paths);
        KORA_APPLY().apply_tns(&trick, row.range, 1, row.use_new);
        EXPECT_EQ(trick.visited, row.visited) << row.use_new << " " << row.range;
    }
}

TEST(KORA_APPLY_TNS, a_source_is_offered_once_a_call_or_once_a_sweep) {
    const struct {
        bool use_new;
        int max_iter;
        int accepted;
    } rows[] = {{false, 0, 0}, {false, 1, 1}, {false, 3, 3}, {true, 1, 10}};
    // The old way accepts one change for each iteration, so the count follows max_iter. The new
    // way goes on by sweeps in spite of a max_iter of 1: ten gains of 10 ps take the path from
    // -100 to 0.
    for (const auto& row : rows) {
        PATHS paths({-100});
        SCRIPTED_TRICK trick(paths);
        trick.marks_always = false;
        trick.proposals["f0"] = {gain(0, 10)};
        KORA_APPLY().apply_tns(&trick, 100, row.max_iter, row.use_new);
        EXPECT_EQ(count_accepted(trick), row.accepted);
    }
}

TEST(KORA_APPLY_TNS, a_register_and_its_source_both_get_their_turn) {
    PATHS paths({-100});
    SCRIPTED_TRICK trick(paths);
    // Both proposals are called p0 after their path. With one iteration the two entries in `tried`
    // stand for one turn of q0 and one of f0, which take the slack to -90 and then to -80.
    trick.proposals = {{"q0", {gain(0, 10)}}, {"f0", {gain(0, 10)}}};
    KORA_APPLY().apply_tns(&trick, 100, 1, /*use_new=*/false);
    EXPECT_EQ(trick.tried, "p0+ p0+ ");
}

TEST(KORA_APPLY_TNS, passes_over_what_an_accepted_change_deleted_or_mended) {
    for (const bool use_new : {false, true}) {
        PATHS paths({-100, -90, -80, -70});
        SCRIPTED_TRICK trick(paths);
        // All four paths fail and are in range when the call begins. This first change deletes
        // path 1 and lifts path 2 from -80 to 120, so f1 must not be touched and f2 is no longer
        // worth a visit. Path 3 at -70 shows that the engine goes on behind them.
        trick.proposals["f0"] = {
            {.gains = {{0, 1}, {2, 200}}, .also = [&] { return paths.remove(1), true; }}};
        KORA_APPLY().apply_tns(&trick, 100, 1, use_new);
        EXPECT_EQ(paths.atom("f1"), nullptr);
        EXPECT_THAT(trick.visited,
                    testing::AllOf(HasSubstr("f3"), Not(HasSubstr("f1")), Not(HasSubstr("f2"))));
    }
}

TEST(KORA_APPLY_TNS, a_change_of_a_register_may_delete_it_and_its_source) {
    PATHS paths({-100, -90});
    SCRIPTED_TRICK trick(paths);
    // The smaller area gets this accepted without any gain. f0 would be next, as the source of q0,
    // but it is deleted along with q0, so its proposal must not be tried.
    trick.proposals = {{"q0", {{.area = -1, .also = [&] { return paths.remove(0), true; }}}},
                       {"f0", {{.name = "f0"}}}};
    KORA_APPLY().apply_tns(&trick, 100, 1, /*use_new=*/false);
    EXPECT_EQ(trick.tried, "S+ ");
}

TEST(KORA_APPLY_POST_DFS, accepts_one_change_for_each_driver_in_range_whatever_it_costs) {
    PATHS paths({-100, -90, -80, 500});
    cfg_set_value("kora_apply_dfs_cr", "100");
    SCRIPTED_TRICK trick(paths);
    const PROPOSAL failing = {.name = "failing", .also = [] { return false; }};
    const PROPOSAL remover = {.name = "remover", .also = [&] { return paths.remove(2), true; }};
    // The first one fails, the second is accepted although it costs 5 ps, and the third is not
    // tried, as f0 has had its change. The remover takes f2 away before its turn. f3 is 600 ps
    // better than the worst path, far outside the range of 100.
    trick.proposals = {{"f0", {failing, gain(0, -5), gain(0, -6)}},
                       {"f1", {remover}},
                       {"f2", {gain(2, 1)}},
                       {"f3", {gain(3, 1)}}};
    DEBUG_LINES lines;
    KORA_APPLY().apply_post_dfs(&trick);
    EXPECT_EQ(trick.tried, "failing p0+ remover+ ");
    EXPECT_EQ(paths.slack(0), -105);
    EXPECT_EQ(lines.take().back(), "Accepted 2 post-dfs tricks");
}

TEST(KORA_APPLY_KHD_TEST, gives_a_verdict_on_the_first_solution_of_each_atom) {
    PATHS paths({-100, -90, -80});
    SCRIPTED_TRICK trick(paths);
    trick.proposals = {{"f0", {gain(0, 5), gain(0, 6)}},
                       {"a1", {}},
                       {"f1", {gain(1, -1)}},
                       {"f2", {{.name = "small", .gains = {{2, -1}}, .area = -1}}}};
    DEBUG_LINES lines;
    KORA_APPLY().apply_khd_test(&trick, /*all=*/false);
    // Without `all`, just atoms at a hierarchy boundary are tested, and this netlist has none.
    EXPECT_THAT(lines.take(), ElementsAre("Enter apply_khd_test (all = 0)"));

    KORA_APPLY().apply_khd_test(&trick, /*all=*/true);
    EXPECT_EQ(trick.visited, "a0 f0 q0 a1 f1 q1 a2 f2 q2 ");
    EXPECT_EQ(trick.tried, "p0+ p1 small+ ");
    // The margin is the distance from the worst slack. f0 lifts the worst from -100 to -95 and so
    // gains 5. f1 stands 5 above that at -90, and its loss is undone, hence 5 -> 5. f2 falls from
    // -80 to -81 and its margin from 15 to 14, which is reported as a failure even though the
    // smaller area gets the change accepted.
    EXPECT_THAT(lines.take(),
                testing::IsSupersetOf({"APPLY KHD: Visit driver returns empty",
                                       "APPLY KHD: Generate solutions returns empty",
                                       "KHD CHECK PASS (0 0)  wns -100 -> -95   local margin 0 -> 5",
                                       "KHD UNDO PASS (0 0)  wns -95 -> -95   local margin 5 -> 5",
                                       "KHD CHECK FAIL (0 0)  wns -95 -> -95   local margin 15 -> 14"}));
}

TEST(KORA_APPLY_KHD_TEST, goes_on_with_the_atoms_that_it_has_made) {
    PATHS paths({-100});
    SCRIPTED_TRICK trick(paths);
    // The gain of 500 more than pays for the wire that the copy loses. The copy's name has
    // something added to f0, so it finds no proposal under it and is visited without being copied
    // again.
    trick.proposals["f0"] = {{.gains = {{0, 500}}, .lab = lab_of(paths, paths.atom("f0")), .also = [&] {
                                  return copy_table(paths, 0) != nullptr;
                              }}};
    KORA_APPLY().apply_khd_test(&trick, /*all=*/true);
    EXPECT_THAT(trick.visited, testing::MatchesRegex("a0 f0 q0 f0[^ ]+ "));
}

TEST(KORA_APPLY_KHD_TEST, finds_the_atoms_at_boundaries) {
    ATOM_DESIGN design;
    CDB_ATOM_NODE* clock = design.clock("clk", 1000);
    CDB_ATOM_NODE* before = design.lut("before", "!A", {design.reg("a", design.input("in"), {clock})});
    design.enter("box");
    CDB_ATOM_NODE* first = design.lut("first", "!A", {before});
    // "middle" has both its neighbours inside the box and must not be listed. The four atoms that
    // are expected have a neighbour on the other side of the wall, as source or as load.
    CDB_ATOM_NODE* last = design.lut("last", "!A", {design.lut("middle", "!A", {first})});
    design.leave();
    CDB_ATOM_NODE* behind = design.reg("behind", last, {clock});
    design.output("out", behind);
    design.begin_stage(KORA_POST_QUENCH);
    const KORA_SESSION session(KORA_POST_QUENCH);

    struct IDLE : KORA_SOLN_GENERATOR {
        void generate_solutions(KORA_APPLY*, KORA_APPLY_DRIVER*, KORA_APPLY_SOLNS&) override {}
    } trick;
    DEBUG_LINES lines;
    KORA_APPLY().apply_khd_test(&trick, /*all=*/false);
    std::vector<std::string> tested = lines.take();
    std::erase_if(tested, [](const std::string& line) { return !line.starts_with("APPLY KHD Atom"); });
    const auto line = [](CDB_ATOM_NODE* atom, const char* kind, int in, int out) {
        return stl_sprintf("APPLY KHD Atom: %d (%s) (in_boundary = %d, out_boundary = %d)", atom->get_id(),
                           kind, in, out);
    };
    EXPECT_THAT(tested, ElementsAre(line(before, "lut", 0, 1), line(first, "lut", 1, 0),
                                    line(last, "lut", 0, 1), line(behind, "ff", 1, 0)));
}

}  // namespace
