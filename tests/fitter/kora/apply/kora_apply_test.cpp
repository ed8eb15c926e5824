// One try: what is accepted, what it prints, and that a rejected one leaves no trace.
#include <gmock/gmock.h>

#include "fitter/kora/h/kora_mdup.h"
#include "fitter/kora/h/kora_trial.h"
#include "host/fitter/fitter_placement_check.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/samples/atom_sample.h"
#include "host/simulate/atom_simulator.h"
#include "tests/fitter/kora/apply/scripted_trick.h"
#include "tests/fitter/kora/support/debug_lines.h"
#include "tests/fitter/kora/support/kora_lab_scene.h"
#include "tests/fitter/kora/support/kora_snapshot.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

bool try_on(PATHS& paths, int path, SCRIPTED_TRICK& trick, const PROPOSAL& proposal, bool no_check = false) {
    const std::string lut = "f" + std::to_string(path);
    // Replaces what an earlier call has left for this table, so the trick has exactly one solution
    // to try.
    trick.proposals[lut] = {proposal};
    // A new engine for each try, so no marks or blacklist carry over. The path's end is the input
    // whose slack has to gain.
    return KORA_APPLY().apply_one(&trick, paths.output(lut), paths.end(path), no_check);
}

bool try_on(PATHS& paths, int path, const PROPOSAL& proposal, bool no_check = false) {
    SCRIPTED_TRICK trick(paths);
    return try_on(paths, path, trick, proposal, no_check);
}

TEST(KORA_APPLY, accepts_a_change_when_its_input_gains_and_the_worst_slacks_dont_lose) {
    enum { NEUTRAL = 1, MARGIN = 2, NO_CHECK = 4 };
    const struct {
        const char* what;
        int path;
        PROPOSAL proposal;
        int flags;
        int min_gain;
        bool accepted;
    } rows[] = {
        {"the worst path gains", 0, {.gains = {{0, 1}}}, 0, 0, true},
        {"another failing path gains", 1, {.gains = {{1, 1}}}, 0, 0, true},
        {"the worst path pays 1 ps", 1, {.gains = {{1, 40}, {0, -1}}}, 0, 0, false},
        {"another clock pays less", 0, {.gains = {{0, 10}, {3, -10}}}, 0, 0, true},
        {"another clock pays more", 0, {.gains = {{0, 10}, {3, -11}}}, 0, 0, false},
        {"only another input gains", 1, {.gains = {{0, 10}}}, 0, 0, false},
        {"nothing changes", 0, {}, 0, 0, false},
        {"nothing changes, neutral trick", 0, {}, NEUTRAL, 0, true},
        {"the input loses, neutral trick", 1, {.gains = {{1, -1}}}, NEUTRAL, 0, false},
        {"the input loses, area shrinks", 1, {.gains = {{1, -1}}, .area = -1}, 0, 0, true},
        {"the worst path loses, area shrinks", 0, {.gains = {{0, -1}}, .area = -1}, 0, 0, false},
        {"a path that meets its clock gains", 2, {.gains = {{2, 5}}}, 0, 0, false},
        {"the same, trick goes by margins", 2, {.gains = {{2, 5}}}, MARGIN, 0, true},
        {"the margin stays", 2, {}, MARGIN, 0, false},
        {"gain below the minimum", 0, {.gains = {{0, 29}}}, 0, 30, false},
        {"gain at the minimum", 0, {.gains = {{0, 30}}}, 0, 30, true},
        {"the largest minimum", 2, {.gains = {{2, 5}}}, MARGIN, INT_MAX, false},
        {"the change fails half way", 0, {.gains = {{0, 30}}, .also = [] { return false; }}, 0, 0, false},
        {"timing does not judge", 0, {.gains = {{0, -50}}}, NO_CHECK, 0, true},
    };
    // Path 0 is the worst of its clock, path 1 fails by less, path 2 meets its clock and path 3 is
    // the worst of another one. A gain of 10 on path 0 covers a loss of 10 on path 3 but not one
    // of 11, while a loss of 1 on path 0 is not covered by 40 on path 1, as that leaves the worst
    // slack lower.
    PATHS paths({-200, -100, 50, -70}, /*on_other_clock=*/{3});
    const KORA_SNAPSHOT before = take_snapshot();
    for (const auto& row : rows) {
        // Takes back what the row changed, even when it was accepted, so each row starts from the
        // same slacks and can be compared with the one snapshot.
        const KORA_TRIAL row_only;
        SCRIPTED_TRICK trick(paths);
        trick.is_neutral_ok = row.flags & NEUTRAL;
        trick.uses_margin = row.flags & MARGIN;
        trick.m_min_gain = row.min_gain;
        EXPECT_EQ(try_on(paths, row.path, trick, row.proposal, row.flags & NO_CHECK), row.accepted)
            << row.what;
        EXPECT_EQ(trick.tried, row.accepted ? "S+ " : "S ") << row.what;
        // An accepted neutral change without gains leaves the netlist and the timing as they were,
        // so a snapshot can't show it.
        const bool has_changed = row.accepted && !row.proposal.gains.empty();
        EXPECT_EQ(compare_snapshots(before, take_snapshot()).empty(), !has_changed) << row.what;
    }
}

TEST(KORA_APPLY, numbers_its_tries_and_says_what_they_brought_except_for_rolls) {
    PATHS paths({-200, -190});
    DEBUG_LINES lines;
    const std::string atom = "Atom: " + std::to_string(paths.atom("f0")->get_id());
    try_on(paths, 0, {.name = "A", .gains = {{0, 30}}, .margin = 25, .area = 1});
    // Prints nothing and takes no number, so B is try 2. Its gain stays all the same: path 0 goes
    // from -170 to -169, and B's loss of 40 ends at -209. The global worst was -190 from path 1,
    // hence -19 there.
    try_on(paths, 0, {.name = "ROLL", .gains = {{0, 1}}});
    try_on(paths, 0, {.name = "B", .gains = {{0, -40}}, .margin = -5});
    EXPECT_THAT(lines.take(),
                ElementsAre("---", "TRY A 1 (margin +25  area +1) " + atom,
                            "ACCEPT A  Local wns: -170 (+30)  Global wns: -190 (+10)  area: +1", "---",
                            "TRY B 2 (margin -5  area +0) " + atom,
                            "REJECT B  Local wns: -209 (-40)  Global wns: -209 (-19)  area: +0"));
}

TEST(KORA_APPLY, legalises_the_lab_that_a_solution_names_and_demands_that_the_others_are_legal) {
    PATHS paths({-200, 500, 500, 500, 500, 500, 500, 500, 500, 500, 500, 500, 500, 500, 500, 500});
    KORA_DESIGN* design = paths.session->design();
    const auto lab_of = [&](CDB_ATOM_NODE* atom) { return design->GetAtomClusterID(atom, nullptr, nullptr); };
    const int home = lab_of(paths.atom("f0"));
    CDB_ATOM_NODE* stranger = nullptr;
    // The placement decides which tables share a LAB, so the search takes the first one that lies
    // outside the LAB of f0.
    for (int i = 1; !stranger || lab_of(stranger) == home; ++i)
        stranger = paths.atom("f" + std::to_string(i));
    const int away = lab_of(stranger);

    const auto seat = [&](CDB_ATOM_NODE* lut, int ale, int frag) {
        // The returned function runs when the engine makes the change, long after this call has
        // ended, so it keeps copies of the table and the slot.
        return
            [=, &paths] { return paths.session->amu()->add_atom_to_lab(lut, lab_of(lut), ale, frag), true; };
    };
    constexpr int REGISTER_FRAG = 1;
    const auto accepts = [&](const PROPOSAL& proposal) {
        // Timing has no say here, so a refusal can come from nothing but the LABs.
        return try_on(paths, 0, proposal, /*no_check=*/true);
    };
    // A table on a register's place is illegal. The engine finds that in the LAB of the driver
    // itself and, in the next case, in one that is merely listed in aux_labs. In the last case the
    // table has no slot at first, but its LAB is named for legalising and gets it one.
    EXPECT_FALSE(accepts({.also = seat(paths.atom("f0"), 9, REGISTER_FRAG)}));
    EXPECT_FALSE(accepts({.aux_labs = {away}, .also = seat(stranger, 9, REGISTER_FRAG)}));
    EXPECT_TRUE(accepts({.lab = away, .aux_labs = {away}, .also = seat(stranger, -1, -1)}));
}

// Takes its driver into a LAB, and leaves it to the engine to find a slot there.
class MOVER : public KORA_SOLN_GENERATOR {
public:
    explicit MOVER(int lab) : m_lab(lab) {}
    void generate_solutions(KORA_APPLY*, KORA_APPLY_DRIVER*, KORA_APPLY_SOLNS& out) override {
        out.push_back(std::make_unique<SOLN>(m_lab));
    }

private:
    struct SOLN : KORA_APPLY_SOLN {
        explicit SOLN(int lab) : lab(lab) {}
        const char* name() override { return "MOVER"; }
        int lab_to_legalize() override { return lab; }
        bool implement() override {
            // The two -1 leave the slot open. The move is complete when the engine has legalised
            // the LAB that lab_to_legalize() returns.
            KORA_AMU::Get()->move_to_lab(m_oterm->get_my_node(), lab, -1, -1);
            return true;
        }
        int lab;
    };

    int m_lab;
};

TEST(KORA_APPLY, a_change_into_a_full_lab_bumps_or_settles_for_less_or_is_undone) {
    constexpr KORA_GRID_POINT FULL = {10, 10}, NEXT = {11, 10}, HOME = {25, 25};
    const struct {
        bool occupants_are_blacklisted;
        KORA_GRID_POINT open_lab;
        KORA_GRID_POINT result;
    } rows[] = {{false, HOME, FULL}, {true, NEXT, NEXT}, {true, HOME, HOME}};
    for (const auto& row : rows) {
        KORA_LAB_SCENE s;
        // The table's source and its load both sit in the full LAB, so moving there shortens both
        // wires and passes the timing check.
        CDB_ATOM_NODE* lut = s.lut(HOME, {s.ff(FULL)});
        s.ff(FULL, lut);
        const std::vector<CDB_ATOM_NODE*> occupants = s.fill_with_luts(FULL);
        // No LABs but these may take atoms. With HOME as the open one there is no third, so a
        // table that finds no place in FULL has nowhere else to go.
        s.begin(KORA_POST_QUENCH, {FULL, HOME, row.open_lab});
        const KORA_SNAPSHOT before = take_snapshot();

        KORA_APPLY engine;
        // Blacklisted occupants may not be pushed out. Without the list one of them makes room and
        // the table lands in FULL. With it the table goes to NEXT when that is open, and otherwise
        // the change is undone and it stays at HOME.
        for (CDB_ATOM_NODE* occupant : occupants) {
            if (row.occupants_are_blacklisted) engine.add_to_bump_blacklist(occupant);
        }
        MOVER mover(s.lab_at(FULL));
        const bool accepted = engine.apply_one_trick(&mover, lut->get_own_oterm(), /*nested=*/false);
        EXPECT_EQ(s.point_of(lut), row.result);
        EXPECT_EQ(accepted, row.result != HOME);
        EXPECT_EQ(compare_snapshots(before, take_snapshot()).empty(), !accepted);
        EXPECT_EQ(s.find_fault(), "");
    }
}

TEST(KORA_APPLY, the_next_try_is_judged_against_what_a_commit_has_left) {
    PATHS paths({-200, -100});
    SCRIPTED_TRICK trick(paths);
    // The commit deletes the path that was the worst. If the engine kept the map from its own
    // check it would still hold -190, and the next try would be measured against a path that is
    // gone.
    trick.proposals["f0"] = {{.gains = {{0, 10}}, .on_commit = [&] { paths.remove(0); }}};
    KORA_APPLY engine;
    EXPECT_TRUE(engine.apply_one_trick(&trick, paths.output("f0"), /*nested=*/false));
    EXPECT_EQ(paths.session->timing()->get_wns_cost(engine.m_wns_map), -100);
}

TEST(KORA_APPLY, stops_trying_at_the_limit_of_acceptances) {
    PATHS paths({-200});
    // A slack of -200 leaves room for many more gains of 10, so it is the limit that ends this.
    cfg_set_value("kora_apply_max_accept", "2");
    SCRIPTED_TRICK trick(paths);
    trick.proposals["f0"] = {{.gains = {{0, 10}}}};
    KORA_APPLY().apply_crit_paths(&trick, nullptr);
    EXPECT_EQ(trick.tried, "S+ S+ ");
}

// Changes a delay behind the edit layer's back, so that no undo brings it back.
bool spoil_path_0(PATHS& paths) {
    const KORA_TDB_API* timing = paths.session->timing();
    TDB_EDGE* edge = timing->get_input_ic_edge(timing->get_tdb_node_from_iterm(paths.end(0)));
    int d[4];
    edge->get_4_delays(d[0], d[1], d[2], d[3]);
    // The slack of the path drops by 7, and returning false makes the engine undo a change that it
    // has no record of.
    edge->set_4_delays(d[0] + 7, d[1], d[2] + 7, d[3]);
    return false;
}

TEST(KORA_APPLY, can_check_that_an_undo_brought_the_timing_back) {
    PATHS paths({-200, -205});
    DEBUG_LINES lines;
    cfg_set_value("kora_apply_cfi_check", "1");
    // One refusal by timing and one by a failing change: both kinds of undo have to restore the
    // slacks. ROLL keeps the lines of the try itself out of the output, so what is left comes from
    // the check.
    try_on(paths, 0, {.name = "ROLL", .gains = {{0, -10}}});
    try_on(paths, 0, {.name = "ROLL", .also = [] { return false; }}, /*no_check=*/true);
    EXPECT_THAT(lines.take(), IsEmpty());

    const PROPOSAL spoiler = {.name = "ROLL", .also = [&] { return spoil_path_0(paths); }};
    // Path 0 goes from -200 to -207 and passes path 1 at -205 as the worst. Its margin was 5 and
    // is now 0, so the domain, the local slack and the margin each report a difference.
    try_on(paths, 0, spoiler);
    EXPECT_THAT(lines.take(),
                ElementsAre(testing::MatchesRegex(R"(\*\* Wns mismatch for domain .* \(-205 != -207\))"),
                            "** Local wns mismatch (-207 != -200)", "** Local margin mismatch (0 != 5)",
                            "** Undo cost check failed"));
    cfg_set_value("kora_apply_cfi_check", "2");
    // At level 2 a mismatch ends the program. The try runs in a child process, so the delays here
    // are not spoiled a second time.
    EXPECT_DEATH(try_on(paths, 0, spoiler), ": ok");
}

TEST(KORA_APPLY, can_check_the_slacks_around_chosen_tries) {
    PATHS paths({-200});
    DEBUG_LINES lines;
    const auto checks_of_one_try = [&] {
        // An empty proposal is refused but still counts as a try, which moves the number on by
        // one.
        try_on(paths, 0, {});
        std::vector<std::string> checks = lines.take();
        std::erase_if(checks, [](const std::string& line) { return !line.starts_with("Check-slack"); });
        return checks;
    };
    cfg_set_value("kora_apply_check_slack", "2");
    EXPECT_THAT(checks_of_one_try(),
                ElementsAre("Check-slack ok (try_cnt: 1)", "Check-slack ok (try_cnt: 1)"));
    cfg_set_value("kora_apply_check_slack", "1");
    cfg_set_value("kora_apply_check_slack_start", "3");
    cfg_set_value("kora_apply_check_slack_mod", "2");
    // These are tries 2, 3 and 4. The second comes before the start at 3, the third is not a
    // multiple of 2, and the fourth meets both conditions. At level 1 it is checked once and not
    // twice.
    EXPECT_THAT(checks_of_one_try(), IsEmpty());
    EXPECT_THAT(checks_of_one_try(), IsEmpty());
    EXPECT_THAT(checks_of_one_try(), ElementsAre("Check-slack ok (try_cnt: 4)"));
}

TEST(KORA_APPLY, each_way_to_work_on_one_driver_has_its_order) {
    PATHS paths({-200});
    SCRIPTED_TRICK trick(paths);
    // apply_one sorts by margin and, where that is equal, puts the smaller area first. "small" and
    // "poor" gain nothing and are refused, 90 is accepted and 40 is not reached. apply_one_trick
    // keeps the order given here and stops at 40. unit_apply tries just the first solution.
    trick.proposals["f0"] = {{.name = "poor", .margin = 95, .area = 1},
                             {.name = "40", .gains = {{0, 5}}, .margin = 40},
                             {.name = "90", .gains = {{0, 5}}, .margin = 90},
                             {.name = "small", .margin = 95}};
    EXPECT_TRUE(KORA_APPLY().apply_one(&trick, paths.output("f0"), paths.end(0), false));
    EXPECT_EQ(std::exchange(trick.tried, ""), "small poor 90+ ");
    EXPECT_TRUE(KORA_APPLY().apply_one_trick(&trick, paths.output("f0"), false));
    EXPECT_EQ(std::exchange(trick.tried, ""), "poor 40+ ");
    KORA_APPLY().unit_apply(&trick, paths.atom("f0"), false);
    EXPECT_EQ(trick.tried, "poor ");

    DEBUG_LINES lines;
    EXPECT_FALSE(KORA_APPLY().apply_one_trick(&trick, paths.output("a0"), false));
    KORA_APPLY().unit_apply(&trick, paths.atom("a0"), false);
    // The load of q0 is an atom without an output, so there is no driver to work on.
    KORA_APPLY().unit_apply(&trick, paths.output("q0")->get_first_fanout(CDB_TRAVERSE::FLAT)->get_my_node(),
                            false);
    EXPECT_THAT(lines.take(), ElementsAre("No solutions found", "No oterm"));
}

TEST(KORA_APPLY, a_marker_of_the_caller_must_be_announced) {
    PATHS paths({-200});
    SCRIPTED_TRICK trick(paths);
    trick.proposals["f0"] = {{.gains = {{0, 5}}}};
    KORA_TRIAL outer;
    // The assertion ends a child process, so the outer marker is still in place for the nested
    // call.
    EXPECT_DEATH(KORA_APPLY().apply_one_trick(&trick, paths.output("f0"), /*nested=*/false), "is_empty");
    EXPECT_TRUE(KORA_APPLY().apply_one_trick(&trick, paths.output("f0"), /*nested=*/true));
    // Dropping the outer marker also takes back the change that the engine has accepted inside it.
    outer.drop();
    EXPECT_EQ(paths.slack(0), -200);
}

std::map<unsigned, int> get_labs(const KORA_DESIGN* design) {
    // Keyed by id and not by pointer, so that a map from before a change can be compared with one
    // from after it, even if atoms were deleted or added.
    std::map<unsigned, int> labs;
    for (CDB_ATOM_NODE* atom : design->m_atom_netlist->nodes(CDB_TRAVERSE::FLAT))
        labs[atom->get_id()] = design->GetAtomClusterID(atom, nullptr, nullptr);
    return labs;
}

// Lets the real trick make, legalise and accept its change, and then has all of it rejected.
class REGRETTING_TRICK : public KORA_SOLN_GENERATOR {
public:
    void generate_solutions(KORA_APPLY*, KORA_APPLY_DRIVER*, KORA_APPLY_SOLNS& out) override {
        out.push_back(std::make_unique<SOLN>(*this));
    }

    int with_bumps = 0;  // changes that took more than a LUT and its register to other LABs

private:
    struct SOLN : KORA_APPLY_SOLN {
        // The solution refers to its trick because the count has to outlive it.
        explicit SOLN(REGRETTING_TRICK& trick) : trick(trick) {}
        const char* name() override { return "REGRET"; }
        bool implement() override {
            const std::map<unsigned, int> before = get_labs(KORA_DESIGN::Get());
            KORA_MDUP mdup(KORA_MOVE_OR_DUP, /*verbose=*/false);
            // A whole engine runs inside the try of another one. What it accepts lies within the
            // outer try and goes when this function returns false.
            KORA_APPLY().apply_one(&mdup, m_oterm, m_iterm, /*no_check=*/false);
            // Atoms that are new, such as duplicates, count like those that changed their LAB. One
            // table with its register makes 2, so anything above that includes others that had to
            // move.
            int moved = 0;
            for (const auto& [id, lab] : get_labs(KORA_DESIGN::Get()))
                moved += !before.contains(id) || before.at(id) != lab;
            trick.with_bumps += moved > 2;
            return false;
        }
        REGRETTING_TRICK& trick;
    };
};

class KORA_APPLY_ON_SAMPLE : public testing::TestWithParam<bool> {
protected:
    KORA_APPLY_ON_SAMPLE() {
        cfg_set_value("kora_use_tdc_taint", GetParam() ? "on" : "off");
        // Ends the program at the first undo that doesn't restore the timing, so each refused try
        // on the sample is a check of its own.
        cfg_set_value("kora_apply_cfi_check", "2");
        make_atom_sample(m_design, 1000, 1);
        m_design.begin_stage(KORA_POST_QUENCH);
    }

    ATOM_DESIGN m_design;
};

TEST_P(KORA_APPLY_ON_SAMPLE, rejected_tries_leave_no_trace_also_after_bumps) {
    const KORA_SESSION session(KORA_POST_QUENCH);
    const KORA_SNAPSHOT before = take_snapshot();
    REGRETTING_TRICK trick;
    KORA_APPLY().apply_tns(&trick, /*crit_range=*/2000, /*max_iter=*/1, /*use_new=*/true);
    // Without this the comparison below could pass although no bump had ever to be undone.
    EXPECT_GT(trick.with_bumps, 0);
    EXPECT_EQ(compare_snapshots(before, take_snapshot()), "");
}

TEST_P(KORA_APPLY_ON_SAMPLE, accepted_tries_gain_and_keep_function_and_placement) {
    // The simulator and the placement check are set up before the first change, as the function of
    // the original netlist can't be recovered later.
    ATOM_SIMULATOR before(m_design.netlist());
    const FITTER_PLACEMENT_CHECK check;
    const KORA_SESSION session(KORA_POST_QUENCH);
    const auto cost = [&] { return session.timing()->get_wns_cost(session.timing()->get_wns_map()); };
    const int cost_before = cost();

    KORA_MDUP mdup(KORA_MOVE_OR_DUP, /*verbose=*/false);
    for (const bool use_new : {false, true}) KORA_APPLY().apply_tns(&mdup, 300, /*max_iter=*/2, use_new);
    // The gain is measured after the two runs by range. The run on the critical paths that follows
    // is held just to keeping the placement legal and the function the same.
    EXPECT_GT(cost(), cost_before);
    KORA_APPLY().apply_crit_paths(&mdup, nullptr);
    EXPECT_EQ(check.find_fault(), "");
    EXPECT_EQ(find_difference(before, m_design.netlist()), "");
}

// Runs both tests with the option off and on.
INSTANTIATE_TEST_SUITE_P(taint_mode, KORA_APPLY_ON_SAMPLE, testing::Bool());

}  // namespace
