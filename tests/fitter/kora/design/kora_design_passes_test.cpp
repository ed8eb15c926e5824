/*
 * Checks the passes that go over the whole design and change it: agreeing on places, dropping
 * pulse widths, giving out location ids, bounding the loads of a clock, merging register copies
 * and marking dedicated connections. A table row sets a configuration value or a netlist, a
 * session is opened on it, one pass runs, and the result is read back from the atoms, the LAB
 * manager or the routing vetoes. Two tests set up the LABs by hand instead of taking them from the
 * slots of the cells. Settings made with cfg_set_value last beyond a test, so the tests set them
 * back at their end.
 */
#include <gtest/gtest.h>

#include <functional>

#include "host/common/cfg.h"
#include "host/fitter/a2c.h"
#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_design.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/fitter_labmgr.h"
#include "host/fitter/snapbuild_op.h"
#include "host/samples/atom_design.h"
#include "host/simulate/atom_simulator.h"
#include "tests/fitter/kora/support/debug_lines.h"
#include "tests/fitter/kora/support/kora_session.h"
#include "tests/fitter/kora/support/kora_snapshot.h"

namespace {

using PLACE = std::pair<float, float>;

PLACE place_of(const CDB_ATOM_NODE* atom) {
    return {atom->get_x(), atom->get_y()};
}

// Counts the requests to load instead of carrying them out, so that a test can see whether
// load_clusters made one.
class COUNTING_LABMGR : public FITTER_LABMGR {
public:
    using FITTER_LABMGR::FITTER_LABMGR;
    void load_lchip() override { ++m_lchip_loads; }

    int m_lchip_loads = 0;
};

// LAB 0 stands at (5, 6) and has a cell at (2, 2), one at (3, 5) and one, without a slot, that has no place.
// LAB 1 has neither a place nor a placed cell, LAB 2 no place.
TEST(KORA_DESIGN_PASSES, labs_and_cells_agree_on_their_place) {
    // The mean is taken over the placed cells of LAB 0, (2, 2) and (3, 5), which gives (2.5, 3.5).
    // The cell without a place does not count but receives the mean too.
    const PLACE none(-1, -1), mean(2.5f, 3.5f);
    const struct {
        // Up to KORA_POST_APL_BLE nothing moves. At KORA_POST_CLUSTER the cells decide: their mean
        // replaces even the place that LAB 0 had. In the last two rows the LAB decides, and cells
        // whose LAB has no place keep their own.
        KORA_STRATEGY_TYPE stage;
        const char* use_lchip;
        int lchip_loads;
        std::vector<PLACE> cells;
        std::vector<PLACE> labs;
    } rows[] = {
        {KORA_PRE_APL_BLE, "", 0, {{2, 2}, {3, 5}, none, none, {7, 7}}, {{5, 6}, none, none}},
        {KORA_POST_APL_BLE, "", 0, {{2, 2}, {3, 5}, none, none, {7, 7}}, {{5, 6}, none, none}},
        {KORA_POST_CLUSTER, "", 0, {mean, mean, mean, none, {7, 7}}, {mean, none, {7, 7}}},
        {KORA_POST_LEGALISER, "", 1, {{5, 6}, {5, 6}, {5, 6}, none, {7, 7}}, {{5, 6}, none, none}},
        {KORA_POST_QUENCH, "off", 0, {{5, 6}, {5, 6}, {5, 6}, none, {7, 7}}, {{5, 6}, none, none}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        cfg_set_value("kora_use_lchip", row.use_lchip);
        ATOM_DESIGN d;
        const ATOM_SIGNAL x = d.input("x");
        std::vector<CDB_ATOM_NODE*> cells;
        for (const char* name : {"a", "b", "c", "d", "e"}) cells.push_back(d.lut(name, "A", {x}));
        // The netlist is prepared alike in all rows; the row's stage goes to the session and to
        // load_clusters.
        d.begin_stage(KORA_POST_APL_BLE);
        KORA_SESSION session(row.stage);
        COUNTING_LABMGR labs(d.utility());
        // The counting manager is destroyed before the session is, so the host's manager has to
        // return to the view at the end of the row.
        KORA_LABMGR_INTERFACE* host_labs = std::exchange(session.design()->m_lab_mgr, &labs);
        labs.create_lab_database(3);
        labs.set_lab_location(0, 5, 6, 0);
        const std::vector<PLACE> places = {{2, 2}, {3, 5}, none, none, {7, 7}};
        const int labs_of_cells[] = {0, 0, 0, 1, 2};
        for (int i = 0; i < 5; ++i) {
            cells[i]->set_placement(places[i].first, places[i].second);
            // The third cell joins LAB 0 without a slot; the others take fragment 0 of an ALE of
            // their own.
            labs.add_atom_to_slot(cells[i], labs_of_cells[i], i == 2 ? -1 : i, i == 2 ? -1 : 0);
        }

        session.design()->load_clusters(row.stage);
        EXPECT_EQ(labs.m_lchip_loads, row.lchip_loads);
        for (int i = 0; i < 5; ++i) EXPECT_EQ(place_of(cells[i]), row.cells[i]) << i;
        for (int lab = 0; lab < 3; ++lab) {
            // A LAB without a place has to give (-1, -1) here, which is also what the table calls
            // none.
            PLACE place = none;
            labs.get_lab_location(lab, &place.first, &place.second, nullptr);
            EXPECT_EQ(place, row.labs[lab]) << lab;
        }
        session.design()->m_lab_mgr = host_labs;
    }
    cfg_set_value("kora_use_lchip", "");
}

// Registers by pair of clock and enable with their pulse widths, in slot order. Pairs a and b, c and d, ...
// have a clock in common; that of y and z is not global.
TEST(KORA_DESIGN_PASSES, pulse_widths_that_a_lab_can_hold) {
    const struct {
        // When set, the registers on the clock that is not global lose their widths, and the
        // others are left as they are, even c3 and c2, which differ within one pair.
        bool local_clocks;
        // An entry is a letter for the pair and a digit for the width, 0 being none. In the second
        // row six pairs ask for a width and three, a, b and d, keep it.
        std::string before, after;
    } rows[] = {
        {false, "a2 c2 e3 b0", "a2 c2 e3 b0"},
        {false, "a2 b2 c2 d3 e3 f2", "a2 b2 c0 d3 e0 f0"},
        {false, "a2 c3 a3 a2", "a0 c3 a0 a0"},  // two widths for one pair: all lose it
        {false, "a0 a2 c2 e2", "a0 a0 c2 e2"},
        {false, "y2 z2", "y2 z2"},
        {true, "a2 y0 y2 z0 c3 c2", "a2 y0 y0 z0 c3 c2"},
        {true, "a2 z0", "a2 z0"},
    };
    // Any value but 0 would do: it must be seen to go to 0 together with the width.
    constexpr int COMPANION = 7;
    for (const auto& row : rows) {
        SCOPED_TRACE(row.before);
        ATOM_DESIGN d;
        const ATOM_SIGNAL x = d.input("x"), local = d.input("local");
        d.output("first load", local);  // an ordinary signal from now on
        std::map<char, ATOM_SIGNAL> clocks;
        std::vector<CDB_ATOM_NODE*> regs;
        // An entry takes three characters with its blank, so i is the start of an entry and i + 1
        // its digit.
        for (size_t i = 0; i < row.before.size(); i += 3) {
            const char pair = row.before[i];
            // Rounds down to the first letter of a pair of letters: b gives a, d gives c, and z
            // gives y. A register whose letter changes by this has x as its enable, the other has
            // none.
            const char clock_name = char(pair - (pair - 'a') % 2);
            if (!clocks.count(clock_name))
                clocks[clock_name] = pair >= 'y' ? local : d.clock({clock_name}, 1000);
            const bool has_enable = clock_name != pair;
            regs.push_back(
                d.reg("q" + std::to_string(i), x, {clocks[clock_name], has_enable ? x : ATOM_SIGNAL()}));
            cga_current_interface()->set_enum_data(regs.back(), CGA_FF_PULSE_WIDTH, row.before[i + 1] - '0');
            cga_current_interface()->set_int_data(regs.back(), CGA_FF_PULSE_WIDTH_COMPANION, COMPANION);
            // Entries go to slots 1, 4, 7 and so on, one register to a half ALE, which keeps the
            // slot order equal to the order in the text.
            d.put(regs.back(), 3, 4, int(i) / 3 * 3 + 1);
        }
        d.begin_stage(KORA_POST_QUENCH);
        KORA_SESSION session(KORA_POST_QUENCH);
        const int lab = session.design()->GetAtomClusterID(regs[0], nullptr, nullptr);
        FITTER_LABMGR* labs = d.fitter()->get_lab_mgr();

        // Runs the pass and returns the lines that it wrote meanwhile.
        const auto reset = [&] {
            DEBUG_LINES lines;
            session.design()->reset_pulse_width(row.local_clocks);
            return lines.take();
        };
        // A LAB that may not be modified is passed over without a message. The same LAB is then
        // released, so that the second run shows the real effect.
        labs->set_lab_modifiable(lab, false);
        EXPECT_EQ(reset().size(), 0u);
        labs->set_lab_modifiable(lab, true);
        const std::vector<std::string> message = {"Reset pulse widths for lab " + std::to_string(lab)};
        // The message appears only if a width was really changed.
        EXPECT_EQ(reset(), row.before == row.after ? std::vector<std::string>() : message);

        // Starts from the text before and overwrites the digits with the widths read back, so the
        // result compares directly with the table.
        std::string after = row.before;
        for (size_t i = 0; i < regs.size(); ++i) {
            const int width = KORA_DESIGN::get_pulse_width(regs[i]).get();
            after[i * 3 + 1] = char('0' + width);
            int companion = -1;
            cga_current_interface()->get_int_data(regs[i], CGA_FF_PULSE_WIDTH_COMPANION, &companion);
            // A width of 0 may have been reset too.
            if (width != 0 || row.before[i * 3 + 1] != '0') {
                EXPECT_EQ(companion, width == 0 ? 0 : COMPANION);
            }
        }
        EXPECT_EQ(after, row.after);
    }
}

TEST(KORA_DESIGN_PASSES, cells_get_the_ids_of_their_slots) {
    const struct {
        // A full reroute vetoes also the cell that keeps its id. Cells that may not change are
        // vetoed only if both settings are on; the first row shows that the second setting alone
        // is not enough.
        const char *full_reroute, *invalidate;
        bool stays_vetoed, frozen_vetoed;  // a cell that has its id already, cells that may not change
    } rows[] = {{"off", "on", false, false}, {"on", "off", true, false}, {"on", "on", true, true}};
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        cfg_set_value("kora_post_route_full_reroute", row.full_reroute);
        cfg_set_value("kora_invalidate_unmodifiable_labs", row.invalidate);
        // Each row works in a row of the grid of its own, 4, 5 or 6, so that it does not meet the
        // vetoes of an earlier one.
        const int y = 4 + int(&row - rows);  // vetoes stay until the process ends
        ATOM_DESIGN d;
        const ATOM_SIGNAL clk = d.clock("clk", 1000), x = d.input("x");
        CDB_ATOM_NODE* lut = d.lut("f", "A", {x});
        CDB_ATOM_NODE* stays = d.lut("stays", "A", {x});
        CDB_ATOM_NODE* reg = d.reg("q", lut, {clk});
        CDB_ATOM_NODE* frozen = d.reg("frozen", lut, {clk});
        CDB_ATOM_NODE* lutram = d.lutram("m", clk, x, {x}, {x});
        CDB_ATOM_NODE* beside_grid = d.lut("far", "A", {x});
        d.put(lut, 3, y, 6);
        d.put(stays, 3, y, 9);
        d.put(reg, 3, y, 8);
        d.put(frozen, 4, y, 1);
        d.freeze_lab_of(frozen);
        d.put(lutram, 5, y, 0);
        d.put(beside_grid, 7, y, 0);
        d.begin_stage(KORA_POST_QUENCH);
        KORA_SESSION session(KORA_POST_QUENCH);
        KORA_DESIGN* view = session.design();
        const auto id_at = [&](int slot) { return view->m_place_info->get_global_id(0, 3, y, slot); };
        // An id elsewhere on the grid, from which the register will move to slot 8. Both the id it
        // leaves and the one it takes must be vetoed afterwards.
        const unsigned old_id = view->m_place_info->get_global_id(0, 12, y, 0);
        reg->set_location_index(DEV_LE_FF, old_id);
        // This cell already has the id that its slot will give it, so the pass has nothing to
        // change.
        stays->set_location_index(DEV_LE_COMB, id_at(9));
        // An id that does not fit the cell's slot. Because its LAB is frozen, the cell must keep
        // it.
        frozen->set_location_index(DEV_LE_FF, old_id + 1);
        const unsigned lutram_id = lutram->get_location_index();
        // Moves the LAB off the grid, where no slot has an id; its cell must end with NO_GID.
        view->m_lab_mgr->set_lab_location(view->GetAtomClusterID(beside_grid, nullptr, nullptr), 300, 300, 0);

        view->assign_gid();
        EXPECT_EQ(lut->get_location_index(), id_at(6));
        EXPECT_EQ(lut->get_location_element(), DEV_LE_COMB);
        EXPECT_EQ(reg->get_location_index(), id_at(8));
        EXPECT_EQ(reg->get_location_element(), DEV_LE_FF);
        EXPECT_EQ(frozen->get_location_index(), old_id + 1);
        // The LUTRAM's id is left alone, and its veto follows the rule of the cells that may not
        // change.
        EXPECT_EQ(lutram->get_location_index(), lutram_id);
        EXPECT_EQ(beside_grid->get_location_index(), KORA_DESIGN::NO_GID);
        const auto is_vetoed = [](unsigned id) {
            return !SNAPBUILD_OP::is_candidate_for_routing_preservation(id);
        };
        EXPECT_TRUE(is_vetoed(id_at(6)) && is_vetoed(id_at(8)) && is_vetoed(old_id));
        // NO_GID stands for no position, so it must not be vetoed along with the real ids.
        EXPECT_FALSE(is_vetoed(KORA_DESIGN::NO_GID));
        EXPECT_EQ(is_vetoed(id_at(9)), row.stays_vetoed);
        EXPECT_EQ(is_vetoed(old_id + 1), row.frozen_vetoed);
        EXPECT_EQ(is_vetoed(lutram_id), row.frozen_vetoed);
    }
    cfg_set_value("kora_post_route_full_reroute", "");
    cfg_set_value("kora_invalidate_unmodifiable_labs", "");
}

TEST(KORA_DESIGN_PASSES, loads_of_a_clock_stay_where_the_clock_goes) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL clk = d.clock("clk", 1000), x = d.input("x");
    const ATOM_BUS regs = d.reg_chain("q", x, 3, {clk});
    CDB_ATOM_NODE* lut = d.lut("f", "A", {regs[2]});
    d.output("y", lut);
    d.begin_stage(KORA_POST_APL_BLE);
    // The LABs are made by hand below, three of them, so that one can be left without a place.
    KORA_SESSION session(KORA_POST_QUENCH);
    KORA_LABMGR_INTERFACE* labs = session.design()->m_lab_mgr;
    labs->create_lab_database(3);
    // The bounds enclose the placed LABs after rounding: x from 2.6, taken as 3, to 8, and y from
    // 4 to 9.
    labs->set_lab_location(0, 2.6f, 9, 0);
    labs->set_lab_location(1, 8, 4, 0);  // LAB 2 has none
    // One register to a LAB. The one in LAB 2 adds nothing to the bounds but must obey them like
    // the rest.
    for (int i = 0; i < 3; ++i) labs->add_atom_to_slot(regs[i].atom(), i, 0, 1);
    // Shares LAB 0 with a register but is no load of the clock, so it must stay without bounds.
    labs->add_atom_to_slot(lut, 0, 1, 0);

    session.design()->infer_clock_region_constraints();
    std::vector<int> b(4);
    for (const ATOM_SIGNAL& reg : regs) {
        EXPECT_TRUE(session.design()->get_atom_location_constraint(reg.atom(), &b[0], &b[1], &b[2], &b[3]));
        EXPECT_EQ(b, (std::vector<int>{3, 4, 8, 9}));
    }
    EXPECT_FALSE(session.design()->get_atom_location_constraint(lut, &b[0], &b[1], &b[2], &b[3]));
}

TEST(KORA_DESIGN_PASSES, copies_of_registers_that_the_router_made_are_merged) {
    // What a row's change is given: the design, the copy to be altered, and a signal y to connect.
    // The fields are filled by position at the call, so their order matters.
    struct DUPLICATE {
        void connect(DB_INPUT_PORT_TYPE port, ATOM_SIGNAL signal) { design.connect(copy, port, signal); }

        ATOM_DESIGN& design;
        CDB_ATOM_NODE* copy;
        ATOM_SIGNAL y;
    };
    const ATOM_SIGNAL gnd = ATOM_SIGNAL::gnd(), vcc = ATOM_SIGNAL::vcc(), open;
    const struct {
        const char* difference;
        // The copy is known by the exact ending of its name; one letter more makes it a register
        // of the user's.
        const char* name;
        // Makes the copy differ from the original in one respect; empty where they should be
        // alike.
        std::function<void(DUPLICATE)> change;
        // Whether the pair would merge if no obstacle stood in the way.
        bool is_merged;
    } rows[] = {
        {"none", "r_DUPLICATE", {}, true},
        {"a name of the user's", "r_DUPLICATED", {}, false},
        {"data", "r_DUPLICATE", [](DUPLICATE d) { d.connect(DB_DATAIN, d.y); }, false},
        {"constant", "r_DUPLICATE", [&](DUPLICATE d) { d.connect(DB_SLOAD, gnd); }, false},
        {"inversion", "r_DUPLICATE", [](DUPLICATE d) { d.connect(DB_ENA, !d.y); }, false},
        {"one more input", "r_DUPLICATE", [](DUPLICATE d) { d.connect(DB_ACLR, d.y); }, false},
        {"another constant input", "r_DUPLICATE",
         [&](DUPLICATE d) {
             // The constant goes from one port to another, so the copy has as many connected
             // inputs as the original, but not the same ones.
             d.connect(DB_SLOAD, open);
             d.connect(DB_SCLR, vcc);
         },
         false},
    };
    for (const auto& row : rows) {
        // Each difference is combined with each obstacle, and a single combination, no difference
        // and no obstacle, may merge.
        for (const std::string obstacle :
             {"none", "a locked copy", "a copy in a region", "an original not to be merged"}) {
            SCOPED_TRACE(std::string("difference: ") + row.difference + ", obstacle: " + obstacle);
            ATOM_DESIGN d;
            const ATOM_SIGNAL clk = d.clock("clk", 1000), x = d.input("x"), y = d.input("y");
            const ATOM_CONTROLS controls{.clock = clk, .enable = y, .sync_load = vcc, .sync_data = y};
            CDB_ATOM_NODE* original = d.reg("r", x, controls);
            CDB_ATOM_NODE* copy = d.reg(row.name, x, controls);
            for (CDB_ATOM_NODE* reg : {original, copy}) d.connect(reg, DB_SCLR, open);
            // An empty function must not be called; it would throw.
            if (row.change) row.change({d, copy, y});
            d.output("a", original);
            d.output("b", copy);
            d.output("c", copy);
            d.put(original, 3, 4, 10);
            d.put(copy, 3, 4, 11);
            if (obstacle == "a locked copy") d.lock(copy);
            if (obstacle == "a copy in a region") d.confine({copy}, 1, 1, 9, 9);
            d.begin_stage(KORA_POST_QUENCH);
            if (obstacle == "an original not to be merged")
                FITCC_ENV::s_env->get_atom_mod_drc()->forbid(original, AMM_OP_MERGE_REGISTERS, 1);
            // Taken before the pass, to show afterwards that the outputs still behave the same,
            // whether or not the copy was merged.
            ATOM_SIMULATOR before(d.netlist());
            KORA_SESSION session(KORA_POST_QUENCH);
            copy->set_placement(9, 9);  // which counts only while it has no LAB
            // Snapshot and marker belong to the same state, before the pass: going back to the
            // marker must restore what the snapshot holds.
            const KORA_SNAPSHOT snapshot = take_snapshot();
            KORA_CTREE_MARKER* marker = session.amu()->ctree()->get_marker();

            DEBUG_LINES lines;
            session.design()->merge_router_duplicates();
            const bool is_merged = row.is_merged && obstacle == "none";
            // The truth value prints as 1 or 0, which is the number of merged registers.
            EXPECT_EQ(lines.take().back(),
                      "Merged " + std::to_string(is_merged) + " router duplicated registers");
            // The original starts with one load and the copy with two, so a merge leaves the
            // original with three.
            EXPECT_EQ(original->get_own_oterm()->get_number_of_fanout(CDB_TRAVERSE::FLAT), is_merged ? 3 : 1);
            EXPECT_EQ(find_difference(before, d.netlist()), "");
            session.amu()->ctree()->goto_marker(marker);
            EXPECT_EQ(compare_snapshots(snapshot, take_snapshot()), "");
            session.amu()->ctree()->free_marker(marker);
        }
    }
}

TEST(KORA_DESIGN_PASSES, old_directives_disable_dedicated_connections) {
    const struct {
        const char *condition, *setting;
        int width;
        bool has_mapping, has_interface;
        // The register stands at slot 2. Slot 1 is in the same half of the ALE, slot 4 in the
        // other half, from where no connection is to be disabled.
        int driver_slot;
        bool is_disabled;
    } rows[] = {
        {"all", "", 2, true, true, 1, true},
        {"not wanted", "off", 2, true, true, 1, false},
        {"no pulse width", "", 0, true, true, 1, false},
        {"no directive", "", 2, false, true, 1, false},
        {"no directives at all", "", 2, true, false, 1, false},
        {"driver in the other half", "", 2, true, true, 4, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.condition);
        cfg_set_value("kora_infer_dedicated_disable", row.setting);
        ATOM_DESIGN d;
        const ATOM_SIGNAL clk = d.clock("clk", 1000), x = d.input("x");
        CDB_ATOM_NODE* driver = d.reg("driver", x, {clk});
        CDB_ATOM_NODE* reg = d.reg("q", driver, {clk});
        d.output("y", reg);
        d.put(driver, 3, 4, row.driver_slot);
        d.put(reg, 3, 4, 2);
        cga_current_interface()->set_enum_data(reg, CGA_FF_PULSE_WIDTH, row.width);
        d.begin_stage(KORA_POST_QUENCH);
        KORA_SESSION session(KORA_POST_QUENCH);
        CDB_ATOM_ITERM* data = reg->get_input_term_by_type(DB_DATAIN);
        A2C_DIRECTIVES directives;
        // The mapping is recorded for the register's data input, the terminal that the pass may
        // mark.
        if (row.has_mapping) directives.set_atom_mapping(data, {{1}});
        if (row.has_interface) A2C_INTERFACE::get_or_create_instance();
        SNAPBUILD_OP::set_previous_a2c_directives(&directives);
        session.design()->infer_dedicated_disable();
        // The directives live in this scope, so the pointer to them must be withdrawn before it
        // ends.
        SNAPBUILD_OP::set_previous_a2c_directives(nullptr);
        EXPECT_EQ(session.design()->has_a2c_metadata(data), row.is_disabled);
        // Takes the mark away, so that the second run, which finds no directives, would show any
        // mark that it made itself.
        session.design()->delete_a2c_metadata(data);
        session.design()->infer_dedicated_disable();  // without an earlier compile
        EXPECT_FALSE(session.design()->has_a2c_metadata(data));
    }
    cfg_set_value("kora_infer_dedicated_disable", "");
}

TEST(KORA_DESIGN_PASSES, both_registers_of_a_half_disable_synchronous_data) {
    const struct {
        const char* setting;
        bool have_same_source;
        // Marks of the two inputs before and after the pass. One mark spreads to the other
        // register in either direction if both take their data from one source; with different
        // sources or the setting off, it stays alone, and without a mark none is made.
        bool before1, before2, after1, after2;
    } rows[] = {
        {"", true, true, false, true, true},     {"", true, false, true, true, true},
        {"", true, false, false, false, false},  {"", false, true, false, true, false},
        {"off", true, true, false, true, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        cfg_set_value("kora_repair_sdata_dedicated_disable", row.setting);
        ATOM_DESIGN d;
        const ATOM_SIGNAL clk = d.clock("clk", 1000), x = d.input("x"), y = d.input("y");
        ATOM_CONTROLS controls{.clock = clk, .sync_load = y, .sync_data = x};
        CDB_ATOM_NODE* reg1 = d.reg("q1", x, controls);
        // Changed after the first register was made, so that just the second one takes y.
        if (!row.have_same_source) controls.sync_data = y;
        CDB_ATOM_NODE* reg2 = d.reg("q2", x, controls);
        // Slots 4 and 5 are the two registers of the upper half of one ALE.
        d.put(reg1, 3, 4, 4);
        d.put(reg2, 3, 4, 5);
        d.begin_stage(KORA_POST_QUENCH);
        KORA_SESSION session(KORA_POST_QUENCH);
        KORA_DESIGN* view = session.design();
        CDB_ATOM_ITERM* sdata1 = reg1->get_input_term_by_type(DB_SDATA);
        CDB_ATOM_ITERM* sdata2 = reg2->get_input_term_by_type(DB_SDATA);
        if (row.before1) view->set_a2c_metadata(sdata1);
        if (row.before2) view->set_a2c_metadata(sdata2);
        view->repair_sdata_dedicated_disable();
        EXPECT_EQ(view->has_a2c_metadata(sdata1), row.after1);
        EXPECT_EQ(view->has_a2c_metadata(sdata2), row.after2);
    }
    cfg_set_value("kora_repair_sdata_dedicated_disable", "");
}

}  // namespace
