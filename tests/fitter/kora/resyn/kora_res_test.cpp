/*
 * Tests the trick that takes a cone of tables in front of a root and rebuilds it so that late
 * signals pass fewer levels, or in area mode so that fewer tables remain. propose() asks for a
 * solution and leaves the netlist alone, and rebuild() puts one in. Random cones are compared by
 * value for every input; small circuits are judged mainly by the number of tables that the trick
 * would replace, which is read from its verbose output. Proposals need the session that begin()
 * opens, so most wiring is done before it.
 */
#include "fitter/kora/h/kora_res.h"

#include <functional>
#include <set>
#include <span>

#include "fitter/kora/h/kora_trial.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/fitter_placement_check.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/fitter/snapbuild_op.h"
#include "host/simulate/atom_simulator.h"
#include "tests/fitter/kora/resyn/random_cones.h"
#include "tests/fitter/kora/support/debug_lines.h"
#include "tests/fitter/kora/support/kora_snapshot.h"
#include "tests/restart_with_settings.h"

using testing::Contains;
using testing::HasSubstr;
using testing::Not;

namespace {

// Hands the trick the current wns map and the output of the root, and takes the first solution, or
// null when there is none. The trick belongs to the caller, so what it remembers lasts from one
// call to the next.
std::unique_ptr<KORA_APPLY_SOLN> propose(KORA_RES& trick, CDB_ATOM_NODE* root) {
    KORA_APPLY apply;
    apply.m_wns_map = KORA_DESIGN::Get()->m_tdb_api->get_wns_map();
    KORA_APPLY_DRIVER driver;
    driver.m_oterm = root->get_own_oterm();
    KORA_APPLY_SOLNS solns;
    trick.generate_solutions(&apply, &driver, solns);
    return solns.empty() ? nullptr : std::move(solns.front());
}

// Makes a new trick for each call, so nothing is remembered from earlier roots. With the default
// of -1 the number of tables is not limited.
std::unique_ptr<KORA_APPLY_SOLN> propose(CDB_ATOM_NODE* root, int max_luts = -1) {
    KORA_RES trick(max_luts, /*area_mode=*/false);
    return propose(trick, root);
}

// Whatever timing says afterwards.
bool rebuild(std::unique_ptr<KORA_APPLY_SOLN> soln) {
    // Opened before anything is changed: the early return leaves without keep(), and the trial
    // then takes back what implement() may have done.
    KORA_TRIAL trial;
    if (!soln || !soln->implement()) return false;
    soln->commit();
    trial.keep();
    return true;
}

struct RANDOM_CASE {
    const char* name;
    DEV_FAMILY_ENUM family;
    KORA_STRATEGY_TYPE stage;
    const char* setting;  // to turn on
    bool area_mode = false;
};

class RANDOM_REBUILDS : public RANDOM_CONES, public testing::WithParamInterface<RANDOM_CASE> {
protected:
    // The name of the case is hashed into the seed, so each case gets cones of its own. Thirteen
    // inputs keep a full simulation at 8192 patterns.
    RANDOM_REBUILDS() : RANDOM_CONES(std::hash<std::string>()(GetParam().name), 13, GetParam().family) {}
};

TEST_P(RANDOM_REBUILDS, give_the_same_value_for_every_input) {
    std::vector<CDB_ATOM_NODE*> roots;
    const size_t cones = GetParam().stage == KORA_POST_QUENCH ? 200 : 500;  // legalising takes its time
    while (roots.size() < cones) roots.push_back(add_cone(2 + roots.size() % 3, /*shares_tables=*/true));
    if (GetParam().setting) cfg_set_value(GetParam().setting, "on");
    begin(GetParam().stage);
    const std::vector<uint64_t> before = simulate_all_inputs();
    const FITTER_PLACEMENT_CHECK placement;

    // One trick serves all roots, so what it remembers of earlier cones must not spoil later ones.
    KORA_RES trick(-1, GetParam().area_mode);
    size_t rebuilt = 0;
    for (CDB_ATOM_NODE* root : roots) {
        CDB_ATOM_OTERM* output = root->get_own_oterm();
        // After the quench a solution goes the whole way through apply_one(); at the other stages
        // it is put in directly, whatever it gains.
        rebuilt +=
            GetParam().stage == KORA_POST_QUENCH
                ? KORA_APPLY().apply_one(&trick, output, output->get_first_fanout(CDB_TRAVERSE::LOCAL), false)
                : rebuild(propose(trick, root));
    }
    // More than half must have changed, or equal values would prove little.
    EXPECT_GT(rebuilt, cones / 2);
    EXPECT_TRUE(simulate_all_inputs() == before);
    EXPECT_EQ(placement.find_fault(), "");
    get_wns();
    EXPECT_TRUE(timing()->check_slack());
}

INSTANTIATE_TEST_SUITE_P(
    , RANDOM_REBUILDS,
    testing::Values(RANDOM_CASE{"placed", DEV_FAMILY_ZANDOR, KORA_POST_APL_BLE, nullptr},
                    RANDOM_CASE{"unplaced", DEV_FAMILY_KELVO, KORA_PRE_APL_BLE, nullptr},
                    RANDOM_CASE{"in_labs", DEV_FAMILY_TESKA, KORA_POST_QUENCH, nullptr},
                    RANDOM_CASE{"in_other_labs", DEV_FAMILY_MORPA, KORA_POST_QUENCH, nullptr},
                    RANDOM_CASE{"taint_mode", DEV_FAMILY_ZANDOR, KORA_POST_APL_BLE, "kora_use_tdc_taint"},
                    RANDOM_CASE{"taint_mode_in_labs", DEV_FAMILY_ZANDOR, KORA_POST_QUENCH,
                                "kora_use_tdc_taint"},
                    RANDOM_CASE{"vemo", DEV_FAMILY_MORPA, KORA_POST_APL_BLE, "kora_resyn_vemo_compat"},
                    RANDOM_CASE{"area", DEV_FAMILY_ZANDOR, KORA_POST_APL_BLE, nullptr, true}),
    [](const auto& info) { return info.param.name; });

class SHARED_CONES : public RANDOM_CONES {
protected:
    SHARED_CONES() : RANDOM_CONES(/*seed=*/1, /*inputs=*/13) {}

    // The tables in front of the root have other loads, so new ones come on top of them.
    CDB_ATOM_NODE* add_shared_cone() {
        CDB_ATOM_NODE* root = add_cone(3, /*shares_tables=*/false);
        // Each table that drives the root directly gets a register as another load, so it has to
        // stay when the root is rebuilt without it. Pins without a source, or with one that is no
        // table, are passed over.
        for (const CDB_ATOM_ITERM* iterm : root->iterms()) {
            CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::LOCAL);
            if (source && source->get_my_node()->is_lcell_comb())
                near(d.reg("z" + std::to_string(m_count++), source, {clk}));
        }
        return root;
    }

private:
    int m_count = 0;
};

// How many tables must still come is told before they are there.
TEST_F(SHARED_CONES, are_turned_away_exactly_when_they_need_more_tables_than_allowed) {
    std::vector<CDB_ATOM_NODE*> roots;
    while (roots.size() < 500) roots.push_back(add_shared_cone());
    begin();
    int limited = 0;
    for (CDB_ATOM_NODE* root : roots) {
        const std::unique_ptr<KORA_APPLY_SOLN> soln = propose(root);
        // With an area of 0 the second limit below would be -1, which stands for no limit, so such
        // cones cannot be used.
        if (!soln || soln->get_area() < 1) continue;
        // Nothing is put in here, so these proposals see the same netlist: a limit equal to the
        // area must be enough, and one table less must not.
        EXPECT_TRUE(propose(root, soln->get_area()));
        EXPECT_FALSE(propose(root, soln->get_area() - 1));
        ++limited;
    }
    EXPECT_GT(limited, 50);
}

// A collapsed table that stays keeps those that it reads.
TEST_F(SHARED_CONES, add_no_more_tables_than_they_said) {
    std::vector<CDB_ATOM_NODE*> roots;
    while (roots.size() < 500) roots.push_back(add_cone(4, /*shares_tables=*/true));
    begin();
    const auto count_tables = [this] {
        return std::ranges::count_if(d.netlist()->nodes(CDB_TRAVERSE::LOCAL),
                                     [](const CDB_ATOM_NODE* atom) { return atom->is_lcell_comb(); });
    };
    int rebuilt = 0;
    for (CDB_ATOM_NODE* root : roots) {
        std::unique_ptr<KORA_APPLY_SOLN> soln = propose(root);
        // Worked out before rebuild() takes the solution away. Without a solution the count must
        // not rise at all. Ending with fewer tables is fine, since the area is an upper bound.
        const long most = count_tables() + (soln ? soln->get_area() : 0);
        rebuilt += rebuild(std::move(soln));
        EXPECT_LE(count_tables(), most);
    }
    EXPECT_GT(rebuilt, 250);
}

// Roots come back many times, mostly with the same problem, so a trick remembers what failed.
TEST_F(SHARED_CONES, get_another_chance_when_other_signals_are_late) {
    std::vector<CDB_ATOM_NODE*> roots;
    while (roots.size() < 500) roots.push_back(add_shared_cone());
    begin();
    constexpr int MAX_LUTS = 1;
    KORA_RES trick(MAX_LUTS, /*area_mode=*/false);
    std::set<CDB_ATOM_NODE*> failed;
    int second_chances = 0;
    for (int round = 0; round < 4; ++round) {
        for (CDB_ATOM_NODE* root : roots) {
            // A new trick has no memory and so gives the right answer to compare with. The old one
            // must agree, in the first round and after the signals have moved.
            const bool has_solution = bool(propose(root, MAX_LUTS));  // for a new trick
            EXPECT_EQ(bool(propose(trick, root)), has_solution);
            if (!has_solution) failed.insert(root);
            // Counts roots that failed in an earlier round and can be solved now, which is where a
            // remembered failure would be wrong.
            second_chances += has_solution && failed.contains(root);
        }
        for (int i = 0; i < int(m_inputs.size()); ++i) {
            // Spreads the inputs over columns 1 to 30, differently after each round: input 2 goes
            // to 1 + 14 % 30 = 15 after round 0 and to 1 + 25 % 30 = 26 after round 1. This
            // changes which signals are late while the tables stay the same.
            const int x = 1 + (7 * i + 11 * round) % 30;
            KORA_AMU::Get()->set_location(m_inputs[i].atom(), /*lab=*/-1, x, 1, /*anno=*/true);
        }
    }
    EXPECT_GT(second_chances, 10);
}

// Cones with a word from another clock among their signals.
class CROSSED_CONES : public RANDOM_CONES {
protected:
    CROSSED_CONES() : RANDOM_CONES(/*seed=*/1, /*inputs=*/10) {
        const ATOM_SIGNAL other_clk = d.clock("other_clk", 300);
        // The first four inputs go over to the other clock and form the word; the rest keep the
        // clock they had.
        for (const ATOM_SIGNAL& bit : word()) d.connect(bit.atom(), DB_CLOCK, other_clk);
    }
    std::span<const ATOM_SIGNAL> word() const { return std::span(m_inputs).first(4); }

    // Counts the different paths between two atoms by walking back from the second: 1 on arrival,
    // 0 at another atom that is no table, otherwise the sum over the inputs. A bit that feeds two
    // tables which both feed the root has two ways. The walk would not end in a loop of tables, so
    // the cones must have none.
    static int count_ways(const CDB_ATOM_NODE* from, const CDB_ATOM_NODE* to) {
        if (from == to || !to->is_lcell_comb()) return from == to;
        int ways = 0;
        for (const CDB_ATOM_ITERM* iterm : to->iterms()) {
            if (const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT))
                ways += count_ways(from, source->get_my_node());
        }
        return ways;
    }
    // The ways beyond the first that its bits have to the root.
    int count_second_ways(const CDB_ATOM_NODE* root) const {
        int count = 0;
        // A bit that does not reach the root has 0 ways. Without the max it would count as -1 and
        // hide a second way of another bit.
        for (const ATOM_SIGNAL& bit : word()) count += std::max(count_ways(bit.atom(), root) - 1, 0);
        return count;
    }
};

// On a second way a bit could get through while a flag holds the word back.
TEST_F(CROSSED_CONES, get_no_second_way_for_the_word) {
    std::vector<CDB_ATOM_NODE*> ends;
    while (ends.size() < 500) {
        if (ends.size() == 250) d.enter("box");  // whose boundary the word must cross
        const ATOM_SIGNAL root = add_cone(3, /*shares_tables=*/false);
        // Keeps the register behind the root instead of the root, because a rebuild replaces the
        // root. The data pin of the register leads to whichever table is there now.
        ends.push_back(root.driver()->get_first_fanout(CDB_TRAVERSE::LOCAL)->get_my_node());
    }
    d.leave();
    begin();
    KORA_RES trick(-1, /*area_mode=*/false);
    int rebuilt = 0;
    for (const CDB_ATOM_NODE* end : ends) {
        // Measured on the cone as it stands just before its own rebuild. Ways that were there
        // already may stay; new ones may not come.
        const int before = count_second_ways(driver(end, DB_DATAIN));
        rebuilt += rebuild(propose(trick, driver(end, DB_DATAIN)));
        EXPECT_LE(count_second_ways(driver(end, DB_DATAIN)), before) << end->get_string_hpath();
    }
    EXPECT_GT(rebuilt, 100);
}

// A late signal and eight early ones through two tables, the late one through both.
class KORA_RES_TEST : public TRICK_FIXTURE {
protected:
    KORA_RES_TEST() {
        // late goes through the A pins of both tables. Together the two read nine signals, which
        // is more than one table of six inputs can hold, and inner is already full.
        for (int i = 0; i < 8; ++i) x.push_back(launch("x" + std::to_string(i)));
        inner = near(d.lut("g", "(A | B) & (C | D | E | F)", {late, x[0], x[1], x[2], x[3], x[4]}));
        root = near(d.lut("f", "A & (B | C | D)", {inner, x[5], x[6], x[7]}));
        y = latch("y", root);
    }

    // The tables that the proposal for the root would replace: 0 when there is none.
    int count_collapsed_luts() {
        // The EXPAND NODE lines need the verbose setting. They name the tables that are taken in
        // besides the root, hence the 1 that is added.
        cfg_set_value("kora_resyn_verbose", "1");
        DEBUG_LINES lines;
        if (!propose(root)) return 0;
        return 1 + std::ranges::count_if(
                       lines.take(), [](const std::string& line) { return line.starts_with("EXPAND NODE"); });
    }

    CDB_ATOM_NODE* late = launch("late", 30, 30);
    ATOM_BUS x;
    CDB_ATOM_NODE* inner;
    CDB_ATOM_NODE* root;
    CDB_ATOM_NODE* y;
};

TEST_F(KORA_RES_TEST, takes_a_level_off_the_path_of_a_late_signal) {
    begin(KORA_POST_QUENCH);
    ATOM_SIMULATOR before(d.netlist());
    const FITTER_PLACEMENT_CHECK placement;
    const int wns = get_wns();
    // A proposal alone changes nothing, so the margin can be read first and the same root rebuilt
    // afterwards.
    const int promised = propose(root)->get_margin();
    ASSERT_TRUE(apply(KORA_RES(-1, false), root));

    // The new root reads late itself, on its F pin, so one table and one wire are gone from the
    // path.
    EXPECT_EQ(driver(driver(y, DB_DATAIN), DB_DATAF), late);
    EXPECT_EQ(promised, 245 + 180 + 245 - 48);  // both slow pins and the wire between them, for a fast pin
    EXPECT_GE(get_wns() - wns, promised);
    EXPECT_EQ(find_difference(before, d.netlist()), "");
    EXPECT_EQ(placement.find_fault(), "");
    // The gain has been taken, so asking again must not bring another rebuild of the same cone.
    EXPECT_FALSE(propose(driver(y, DB_DATAIN)));
}

// All signals save the same number of literals, and the late one is the last to be met.
TEST_F(KORA_RES_TEST, lateness_decides_which_signals_stay_at_the_root_and_the_root_is_filled) {
    const char* const ALL = "A & B & C & D & E & F";
    // late passes three tables here. The cone has twelve signals and its root six pins, so the
    // trick has to choose. Every table is an AND, so the logic favours no signal and the choice
    // rests on lateness.
    CDB_ATOM_NODE* first = near(d.lut("first", "A & B", {launch("u"), late}));
    CDB_ATOM_NODE* second = near(d.lut("second", ALL, {x[5], x[6], x[7], launch("v"), launch("w"), first}));
    CDB_ATOM_NODE* third = near(d.lut("third", ALL, {x[0], x[1], x[2], x[3], x[4], second}));
    CDB_ATOM_NODE* z = latch("z", third);
    begin();
    ASSERT_TRUE(rebuild(propose(third)));
    EXPECT_EQ(driver(driver(z, DB_DATAIN), DB_DATAF), late);
    EXPECT_EQ(KORA_DESIGN::Get()->num_connected_data_ports(driver(z, DB_DATAIN)), 6);
}

TEST_F(KORA_RES_TEST, the_cone_ends_behind_a_table_with_other_loads) {
    // deeper now stands between late and inner. The count of 2 is for the root and inner: inner is
    // taken in although it has another load, but the search does not go on to deeper.
    d.connect(inner, DB_DATAA, near(d.lut("deeper", "!A", {late})));
    latch("other", inner);
    begin();
    EXPECT_EQ(count_collapsed_luts(), 2);
}

TEST_F(KORA_RES_TEST, area_mode_saves_a_table) {
    // Two tables with four signals between them, which fit into one, so the count of tables falls
    // from four to three. The cone of root has nine signals and needs its two tables, so area mode
    // must leave it alone.
    CDB_ATOM_NODE* small =
        near(d.lut("small", "A & !B", {near(d.lut("part", "A & B & C", {x[0], x[1], x[2]})), x[3]}));
    latch("z", small);
    begin(KORA_POST_QUENCH);
    ATOM_SIMULATOR before(d.netlist());
    EXPECT_FALSE(apply(KORA_RES(-1, /*area_mode=*/true), root));
    EXPECT_TRUE(apply(KORA_RES(-1, /*area_mode=*/true), small));
    EXPECT_EQ(count_luts(), 3);
    EXPECT_EQ(find_difference(before, d.netlist()), "");
}

TEST_F(KORA_RES_TEST, a_table_with_other_loads_stays_and_counts_against_the_limit) {
    latch("other", inner);
    begin();
    // inner has to stay for its register, so new tables come on top of it, and a limit of 0 leaves
    // no room for them.
    EXPECT_FALSE(propose(root, /*max_luts=*/0));
    const int area = propose(root)->get_area();
    EXPECT_GT(area, 0);
    ASSERT_TRUE(rebuild(propose(root, area)));
    // These are inner, a root and the new tables that were promised; the new root takes the place
    // of the old one.
    EXPECT_EQ(count_luts(), 2 + area);
    EXPECT_EQ(driver(inner, DB_DATAA), late);
}

// The same trick works on, sweep after sweep, while others copy tables.
TEST_F(KORA_RES_TEST, a_copy_must_not_glitch_either) {
    // root drives a clear through an inverter, so a glitch on root could clear this register.
    // other drives just data and may be rebuilt.
    CDB_ATOM_NODE* cleared = near(d.reg("cleared", x[0], {clk, {}, near(d.lut("not", "!A", {root}))}));
    d.output("cleared_pin", cleared);
    CDB_ATOM_NODE* other = near(d.lut("other", "A & (B | C | D)", {inner, x[5], x[6], x[7]}));
    latch("z", other);
    begin();
    KORA_RES trick(-1, /*area_mode=*/false);
    // Lets the trick look at the design before the copies exist. What it has learned by then must
    // not be used in place of a look at the new atoms.
    EXPECT_TRUE(propose(trick, other));
    // Moves a single load over to a copy of the table. The copy of root for y drives just data and
    // may be rebuilt; the copy in front of the inverter leads to the clear and may not.
    const auto copy = [this](CDB_ATOM_NODE* lut, CDB_ATOM_NODE* load, DB_INPUT_PORT_TYPE port) {
        return near(KORA_AMU::Get()->dup_oterm(lut->get_own_oterm(), {input(load, port)})->get_my_node());
    };
    EXPECT_TRUE(propose(trick, copy(root, y, DB_DATAIN)));
    CDB_ATOM_NODE* inverter = copy(driver(cleared, DB_ACLR), cleared, DB_ACLR);
    EXPECT_FALSE(propose(trick, copy(root, inverter, DB_DATAA)));
}

// What keeps a table out: with no root there is no solution, and without the inner table only the root is rebuilt.
struct OBSTACLE {
    const char* name;
    // The first function changes the design before begin(), the second changes the state within
    // the stage. Either may be empty.
    std::function<void(ATOM_DESIGN&, CDB_ATOM_NODE*)> before_stage, in_stage;
    // Collapsed tables with the obstacle at the root and at inner: 0 is no proposal, 1 is the root
    // alone and 2 is both.
    int when_at_root = 0, when_inside = 1;
};

void forbid(CDB_ATOM_NODE* atom, e_AMM_ATOM_MOD_OPS op) {
    FITCC_ENV::s_env->get_atom_mod_drc()->forbid(atom, op, 1);
}

// The names are fixed, so a design can take one such register.
void add_register(ATOM_DESIGN& d, const ATOM_CONTROLS& controls) {
    d.output("controlled_pin", d.reg("controlled", d.input("controlled_data"), controls));
}

// The numbers of a row say how far an obstacle reaches. A table that may not be collapsed counts 0
// and 1. One that must not be rebuilt but may be taken in counts 0 and 2. A partition or region of
// its own counts 1 and 1: either table may be rebuilt alone, but the two may not be joined. A
// clock on ordinary wires counts 0 and 0, so it spoils the cone from either place.
const OBSTACLE OBSTACLES[] = {
    {"extended",
     [](ATOM_DESIGN&, CDB_ATOM_NODE* lut) { lut->set_bit(CDB_ATOM_BITS_EXTENDED_LUT, true); },
     {}},
    {"open_pin", [](ATOM_DESIGN& d, CDB_ATOM_NODE* lut) { d.connect(lut, DB_DATAB, {}); }, {}},
    {"latch", [](ATOM_DESIGN& d, CDB_ATOM_NODE* lut) { d.connect(lut, DB_DATAB, lut); }, {}},
    {"locked", [](ATOM_DESIGN& d, CDB_ATOM_NODE* lut) { d.lock(lut); }, {}},
    {"frozen_lab",
     [](ATOM_DESIGN& d, CDB_ATOM_NODE* lut) {
         // The place comes first, as the lab to freeze is the one that the table is in.
         d.place(lut, 5, 5);
         d.freeze_lab_of(lut);
     },
     {}},
    {"clock_signal",
     {},
     [](ATOM_DESIGN&, CDB_ATOM_NODE* lut) { lut->get_input_term_by_type(DB_DATAB)->set_global_type(10); }},
    {"clock_on_ordinary_wires",
     [](ATOM_DESIGN& d, CDB_ATOM_NODE* lut) {
         CDB_ATOM_NODE* clock = d.clock("other_clock", 1000);
         d.output("clocked_pin", d.reg("clocked", d.input("data"), {d.lut("gate", "A", {lut})}));
         d.connect(lut, DB_DATAB, clock);
         // Has to follow the connection, so that the new pin of the table is among the loads that
         // are changed.
         for (CDB_ATOM_ITERM* load : ATOM_SIGNAL(clock).driver()->fanout(CDB_TRAVERSE::LOCAL))
             load->set_global_type(0);
     },
     {},
     0,
     0},
    // A rebuilt cone may glitch, but a collapsed table with other loads stays as it is for them.
    {"drives_clear",
     [](ATOM_DESIGN& d, CDB_ATOM_NODE* lut) {
         // The third control is the clear.
         add_register(d, {d.clock("c", 1000), {}, lut});
     },
     {},
     0,
     2},
    {"drives_clock_through_tables",
     [](ATOM_DESIGN& d, CDB_ATOM_NODE* lut) {
         // Two more tables lie before the clock pin, so a look at the direct loads alone would not
         // find it.
         add_register(d, {d.lut("second", "!A", {d.lut("first", "!A", {lut})})});
     },
     {},
     0,
     2},
    {"drives_latch",
     [](ATOM_DESIGN& d, CDB_ATOM_NODE* lut) {
         // A table that reads its own output on C and holds it while A is low is a latch, and the
         // obstacle is its gate. Its output exists only after it is made, hence the separate
         // connect.
         CDB_ATOM_NODE* latch = d.lut("latch", "(A & B) | (!A & C)", {lut, d.input("data")});
         d.connect(latch, DB_DATAC, latch);
         d.output("latched", latch);
     },
     {},
     0,
     2},
    {"no_collapsing", {}, [](ATOM_DESIGN&, CDB_ATOM_NODE* lut) { forbid(lut, AMM_OP_COLLAPSE_LUT); }},
    {"no_resynthesis", {}, [](ATOM_DESIGN&, CDB_ATOM_NODE* lut) { forbid(lut, AMM_OP_RESYNTHESISE); }, 0, 2},
    {"own_partition",
     [](ATOM_DESIGN&, CDB_ATOM_NODE* lut) {
         KHD_ROOT::get()->get_partition_model("")->add_partition(lut->get_instance_name(), false);
     },
     [](ATOM_DESIGN&, CDB_ATOM_NODE* lut) { lut->set_partition_id(1); }, 1, 1},
    {"own_region", [](ATOM_DESIGN& d, CDB_ATOM_NODE* lut) { d.confine({lut}, 1, 1, 9, 9); }, {}, 1, 1},
};

class KORA_RES_OBSTACLE : public KORA_RES_TEST, public testing::WithParamInterface<OBSTACLE> {
protected:
    // The wiring must be done when the stage begins and the state set after that; the proposal is
    // counted last and not put in.
    int count_with_obstacle_at(CDB_ATOM_NODE* lut) {
        if (GetParam().before_stage) GetParam().before_stage(d, lut);
        begin(KORA_POST_QUENCH);
        if (GetParam().in_stage) GetParam().in_stage(d, lut);
        return count_collapsed_luts();
    }
};

TEST_P(KORA_RES_OBSTACLE, at_the_root) {
    EXPECT_EQ(count_with_obstacle_at(root), GetParam().when_at_root);
}

TEST_P(KORA_RES_OBSTACLE, inside) {
    EXPECT_EQ(count_with_obstacle_at(inner), GetParam().when_inside);
}

INSTANTIATE_TEST_SUITE_P(, KORA_RES_OBSTACLE, testing::ValuesIn(OBSTACLES),
                         [](const auto& info) { return info.param.name; });

TEST_F(KORA_RES_TEST, a_table_that_shares_its_mask_is_collapsed_only_when_allowed) {
    begin(KORA_POST_QUENCH);
    // Marks the mask of inner as shared under a key. At first that does not keep inner out; with
    // the setting off the root is taken alone.
    KORA_DESIGN::Get()->m_lab_mgr->restore_slm_data(inner, {KSYM::use("shared", 0)});
    EXPECT_EQ(count_collapsed_luts(), 2);
    cfg_set_value("kora_resyn_allow_slm", "off");
    EXPECT_EQ(count_collapsed_luts(), 1);
}

// A long chain of tables in front of the root.
class KORA_RES_LIMITS : public KORA_RES_TEST {
protected:
    int count_collapsed_in_chain(bool each_adds_a_signal) {
        // The chain starts at late and takes the place of inner on the root, which leaves inner
        // out of the cone. With 25 tables it is longer than either limit allows.
        CDB_ATOM_NODE* last = late;
        for (int i = 0; i < 25; ++i) {
            const std::string name = "c" + std::to_string(i);
            last = near(each_adds_a_signal ? d.lut(name, "A & B", {last, launch(name + "_x")})
                                           : d.lut(name, "!A", {last}));
        }
        d.connect(root, DB_DATAA, last);
        begin();
        return count_collapsed_luts();
    }
};

TEST_F(KORA_RES_LIMITS, twenty_tables_besides_the_root) {
    // Inverters add no signals, so the limit on tables is the one that is met: 20 of the 25, and
    // the root.
    EXPECT_EQ(count_collapsed_in_chain(false), 1 + 20);
}

TEST_F(KORA_RES_LIMITS, fifteen_signals) {
    // Each table of the chain replaces one signal by two and so adds one. Going from 4 signals to
    // 15 takes 11 tables, which makes 12 with the root.
    EXPECT_EQ(count_collapsed_in_chain(true), 1 + 15 - 4);  // the root has four
}

TEST_F(KORA_RES_TEST, a_packed_register_that_must_stay_keeps_its_table) {
    begin(KORA_POST_QUENCH);
    // The test means something only if the register is packed with the root, so that is made sure
    // of first.
    ASSERT_TRUE(timing()->is_atom_regpacked(root));
    forbid(y, AMM_OP_RESYNTHESISE);
    EXPECT_FALSE(propose(root));
}

TEST_F(KORA_RES_TEST, a_table_that_feeds_its_own_register_is_no_root) {
    // y is now both a load of root and one of its inputs.
    d.connect(root, DB_DATAB, y);
    begin();
    EXPECT_FALSE(propose(root));
}

TEST_F(KORA_RES_TEST, unless_that_is_allowed) {
    // The rest runs only where this call returns true; otherwise the test ends here without a
    // check.
    if (!restart_with_settings("kora_resyn_skip_qfbk = off")) return;
    d.connect(root, DB_DATAB, y);
    begin();
    EXPECT_TRUE(propose(root));
}

TEST_F(KORA_RES_TEST, a_loop_does_not_bring_the_root_in_again) {
    // root and inner now read each other. The root must not be expanded a second time when it
    // turns up as an input of inner, so the count stays at 2.
    d.connect(inner, DB_DATAF, root);
    begin();
    EXPECT_EQ(count_collapsed_luts(), 2);
    EXPECT_TRUE(rebuild(propose(root)));
}

// The second port is on the slower pin, and so the more critical.
TEST_F(KORA_RES_TEST, a_table_behind_two_boundary_ports_is_collapsed_once) {
    // inner reaches the root twice: through outer, and straight on pin D. Root, outer and inner
    // make 3; taking inner in on both ways would give 4.
    CDB_ATOM_NODE* outer = near(d.lut("outer", "A | F", {inner, {}, {}, {}, {}, x[5]}));
    d.connect(root, DB_DATAA, outer);
    d.connect(root, DB_DATAD, inner);
    add_partition(y);
    begin();
    input(outer, DB_DATAA)->set_boundary_port_id(1);
    ATOM_SIMULATOR before(d.netlist());
    EXPECT_EQ(count_collapsed_luts(), 3);
    EXPECT_TRUE(rebuild(propose(root)));
    EXPECT_EQ(find_difference(before, d.netlist()), "");
}

TEST_F(KORA_RES_TEST, signals_may_come_from_beyond_a_boundary) {
    d.enter("box");
    // Both tables lie inside the box, while late, inner and the other signals come in through its
    // boundary.
    CDB_ATOM_NODE* first = near(d.lut("first", "A & B & C & D", {late, x[0], x[1], x[2]}));
    CDB_ATOM_NODE* second = near(d.lut("second", "A | B | C | D", {first, x[3], x[4], inner}));
    d.leave();
    CDB_ATOM_NODE* z = latch("z", second);
    begin();
    ATOM_SIMULATOR before(d.netlist());
    ASSERT_TRUE(rebuild(propose(second)));
    // The new table stays inside the box and takes the name of the old one with a suffix.
    EXPECT_THAT(driver(z, DB_DATAIN)->get_string_hpath(), HasSubstr("box|second~_RESYN"));
    EXPECT_EQ(find_difference(before, d.netlist()), "");
    EXPECT_TRUE(timing()->check_slack());
}

TEST_F(KORA_RES_TEST, a_boundary_that_brings_a_constant_has_no_timing_and_leaves_the_cone_alone) {
    d.enter("box");
    CDB_ATOM_NODE* first = near(d.lut("first", "A & B", {late, x[0]}));
    CDB_ATOM_NODE* second = near(d.lut("second", "A | B", {first, x[1]}));
    d.leave();
    latch("z", second);
    // Follows pin B of first back to the port of the box and ties the other side of that port to a
    // constant.
    cdb_hier_get_equivalent_iterm(input(first, DB_DATAB)->get_source(CDB_TRAVERSE::LOCAL))->tie(true);
    begin();
    EXPECT_FALSE(propose(second));
}

// With margins near 2^30 the weights are no longer within 32 bits.
TEST_F(KORA_RES_TEST, signals_without_constraints_are_divided_like_any) {
    const ATOM_BUS pins = d.inputs("p", 8);
    CDB_ATOM_NODE* first =
        near(d.lut("first", "A & B & C & D & E", {pins[0], pins[1], pins[2], pins[3], pins[4]}));
    CDB_ATOM_NODE* second = near(d.lut("second", "A & B & C & D", {first, pins[5], pins[6], pins[7]}));
    d.output("z", second);
    begin();
    cfg_set_value("kora_resyn_verbose", "1");
    DEBUG_LINES lines;
    // There is no proposal to look at, so the verbose line is the proof that the division was
    // carried out.
    EXPECT_FALSE(propose(second));
    EXPECT_THAT(lines.take(), Contains("AFTER DIVISION"));
}

TEST_F(KORA_RES_TEST, in_a_routed_design_the_new_wires_get_the_delays_of_the_old) {
    // Set through a static call and not through the fixture, so it has to be set back at the end
    // or later tests would run with it.
    SNAPBUILD_OP::set_place_fixup(true);
    begin(KORA_POST_QUENCH);
    // late passes two wires before the rebuild. The new root has one wire in their place, which
    // must get the sum of both delays.
    const int wires = timing()->get_annotated_delay(input(inner, DB_DATAA)) +
                      timing()->get_annotated_delay(input(root, DB_DATAA));
    ASSERT_TRUE(apply(KORA_RES(-1, false), root));
    EXPECT_EQ(timing()->get_annotated_delay(input(driver(y, DB_DATAIN), DB_DATAF)), wires);
    end();
    SNAPBUILD_OP::set_place_fixup(false);
}

TEST_F(KORA_RES_TEST, in_place_fixup_a_cone_needs_no_place_before_the_placement) {
    SNAPBUILD_OP::set_place_fixup(true);
    begin(KORA_PRE_APL_BLE);
    root->set_placement(-1, -1);  // as a table that retiming has made
    EXPECT_TRUE(apply(KORA_RES(-1, false), root));
    end();
    SNAPBUILD_OP::set_place_fixup(false);
}

struct DELAY_SOURCE {
    const char* name;
    std::vector<std::pair<const char*, const char*>> settings;
    const char* line;  // of the second input; null: none
    // 622 is 245 + 180 + 245 - 48, as for the late signal above. In built_in inner has to stay, so
    // late just changes from the slow pin of the root to the fast one: 245 - 48 = 197.
    int margin;
};

class KORA_RES_DELAYS : public KORA_RES_TEST, public testing::WithParamInterface<DELAY_SOURCE> {};

TEST_P(KORA_RES_DELAYS, are_found_once_and_leave_no_trace) {
    for (const auto& [setting, value] : GetParam().settings) cfg_set_value(setting, value);
    begin();
    // One side is made a string, because comparing two plain names would compare pointers and not
    // their text.
    if (GetParam().name == std::string("built_in"))
        forbid(inner, AMM_OP_COLLAPSE_LUT);  // the only full table
    // Taken after forbid(), so that a difference at the end can come only from the two proposals.
    const KORA_SNAPSHOT before = take_snapshot();
    DEBUG_LINES lines;
    // One trick makes both proposals. The first finds the delays, and the second must use them
    // again, so it may write no LUT_DELAY line.
    KORA_RES trick(-1, false);
    EXPECT_EQ(propose(trick, root)->get_margin(), GetParam().margin);
    if (GetParam().line) {
        EXPECT_THAT(lines.take(), Contains(GetParam().line));
    }
    propose(trick, root);
    EXPECT_THAT(lines.take(), Not(Contains(HasSubstr("LUT_DELAY"))));
    EXPECT_EQ(compare_snapshots(before, take_snapshot()), "");
}

INSTANTIATE_TEST_SUITE_P(
    , KORA_RES_DELAYS,
    testing::Values(DELAY_SOURCE{"model", {}, "FDI LUT_DELAY 1: 238", 622},
                    DELAY_SOURCE{"measured", {{"kora_resyn_charz_use_fdi", "off"}}, "LUT_DELAY 1: 238", 622},
                    DELAY_SOURCE{"taint_mode",
                                 {{"kora_resyn_charz_use_fdi", "off"}, {"kora_use_tdc_taint", "on"}},
                                 "FDI LUT_DELAY 1: 238",
                                 622},
                    DELAY_SOURCE{"built_in", {{"kora_resyn_charz_use_fdi", "off"}}, nullptr, 245 - 48},
                    DELAY_SOURCE{"vemo", {{"kora_resyn_vemo_compat", "on"}}, nullptr, 86}),
    [](const auto& info) { return info.param.name; });

}  // namespace
