/*
 * Checks what the design view of a session tells about logic cells and their LABs: who shares an
 * ALE, where registers must stand to be fed by a LUT, which place a terminal has and what bounds
 * it, and when a change reaches timing, the LAB manager or routing preservation. A test builds a
 * small netlist with ATOM_DESIGN, puts or places its cells, calls begin_stage, and then opens a
 * KORA_SESSION whose design() is the object under test, so netlist and places must be ready before
 * the session. Most tests run through a table and build a new design for a row. Configuration
 * values, the place fixup switch and routing vetoes outlive a design; tests that touch them put
 * them back or use fresh values per pass.
 */
#include <gtest/gtest.h>

#include "host/common/cfg.h"
#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_design.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/fitter_labmgr.h"
#include "host/fitter/lblk_lab.h"
#include "host/fitter/snapbuild_op.h"
#include "host/samples/atom_design.h"
#include "host/timing/tdb.h"
#include "tests/fitter/kora/support/kora_session.h"

namespace {

// The LAB that SLOTTED_DESIGN fills; slots count through its ALEs, six to an ALE.
constexpr int LAB_X = 3, LAB_Y = 4;

// A LUT or a register, as the slot takes it, at each of these slots of one LAB.
struct SLOTTED_DESIGN {
    // begin_stage comes last, when the cells have their slots, so that a session can be opened as
    // soon as the constructor returns.
    explicit SLOTTED_DESIGN(const std::vector<int>& slots) {
        const ATOM_SIGNAL clk = design.clock("clk", 1000), x = design.input("x");
        for (const int slot : slots) {
            const std::string name = "s" + std::to_string(slot);
            // Slots divisible by three belong to LUTs, the rest to registers: in the first ALE 0
            // and 3 hold LUTs and 1, 2, 4 and 5 registers, which makes two halves of one LUT and
            // two registers.
            cells[slot] = slot % 3 == 0 ? design.lut(name, "!A", {x}) : design.reg(name, x, {clk});
            design.output("y" + name, cells[slot]);
            design.put(cells[slot], LAB_X, LAB_Y, slot);
        }
        design.begin_stage(KORA_POST_QUENCH);
    }

    ATOM_DESIGN design;
    std::map<int, CDB_ATOM_NODE*> cells;  // by slot
};

TEST(KORA_DESIGN_LABS, partners_share_an_ale) {
    // Slots 0 to 5 fill the first ALE. 6 and 8 are a LUT and a register in the same half of the
    // second, and 15 is a lone LUT in the upper half of the third.
    SLOTTED_DESIGN d({0, 1, 2, 3, 4, 5, 6, 8, 15});
    KORA_SESSION session(KORA_POST_QUENCH);
    const KORA_DESIGN* view = session.design();
    const struct {
        // A LUT's partner is the LUT of the other half, a register's partner is the other register
        // of its own half, and other_lut is the LUT of the opposite half for both kinds. Slot 4
        // thus has no partner LUT, the register at 5 and the LUT at 0.
        int slot, partner_lut, partner_ff, other_lut;  // -1: none
    } rows[] = {
        {0, 3, -1, 3}, {1, -1, 2, 3},   {2, -1, 1, 3},   {3, 0, -1, 0},    {4, -1, 5, 0},
        {5, -1, 4, 0}, {6, -1, -1, -1}, {8, -1, -1, -1}, {15, -1, -1, -1},  // their partners' slots are empty
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.slot);
        CDB_ATOM_NODE* cell = d.cells[row.slot];
        // The slots that the table names besides -1 are all filled, so this lookup adds no empty
        // entries to the map.
        const auto at = [&](int slot) { return slot == -1 ? nullptr : d.cells[slot]; };
        EXPECT_EQ(view->get_partner_lut(cell), at(row.partner_lut));
        EXPECT_EQ(view->get_partner_ff(cell), at(row.partner_ff));
        EXPECT_EQ(view->get_other_lut(cell), at(row.other_lut));
        int ale = -1, frag = -1;
        EXPECT_EQ(view->get_real_lab_id(cell, &ale, &frag), view->GetAtomClusterID(cell, nullptr, nullptr));
        // Slot 15 must come back as ALE 2 and fragment 3, since 2 * 6 + 3 = 15.
        EXPECT_EQ(ale * 6 + frag, row.slot);
    }

    // A member without a slot has no partners, nor has an atom outside of LABs.
    const int lab = view->GetAtomClusterID(d.cells[0], nullptr, nullptr);
    // With -1 for ALE and fragment the atom stays a member of the LAB but gives up its slot, which
    // is why its cluster id below is unchanged while its partners are gone.
    session.amu()->move_to_lab(d.cells[0], lab, -1, -1);
    session.amu()->remove_atom_from_lab(d.cells[1]);
    EXPECT_EQ(view->GetAtomClusterID(d.cells[0], nullptr, nullptr), lab);
    EXPECT_EQ(view->GetAtomClusterID(d.cells[1], nullptr, nullptr), -1);
    EXPECT_EQ(view->get_partner_lut(d.cells[0]), nullptr);
    EXPECT_EQ(view->get_partner_ff(d.cells[1]), nullptr);
    EXPECT_EQ(view->get_other_lut(d.cells[0]), nullptr);
    // The loss is mutual: slot 0 is empty now, so the LUT at slot 3 no longer finds the partner
    // that the table gave it.
    EXPECT_EQ(view->get_partner_lut(d.cells[3]), nullptr);
}

// Both what the view tells of register positions, and that the host's checker wires them so.
TEST(KORA_DESIGN_LABS, registers_stand_where_their_lut_reaches_them) {
    // SMALL has five inputs, FULL six, FULL_WITH_CONSTANT six of which the last is tied to VCC,
    // and ARITHMETIC is a cell of an adder.
    enum KIND { SMALL, FULL, FULL_WITH_CONSTANT, ARITHMETIC };
    // In the first two families a LUT reaches both registers of its own half, 7 and 8 from slot 6,
    // 10 and 11 from slot 9. In the other two it reaches one: the second register of its half if
    // it is small (6 to 8, 9 to 11), but slot 10 if it is full or arithmetic, and for the full one
    // that holds even from slot 6 in the other half.
    const struct {
        std::vector<DEV_FAMILY_ENUM> families;
        KIND lut;
        int lut_slot;
        // The slots where a register can take the LUT's output directly; both are the same when
        // there is just one.
        int slot1, slot2;
    } rows[] = {
        {{DEV_FAMILY_KELVO, DEV_FAMILY_MORPA}, SMALL, 6, 7, 8},
        {{DEV_FAMILY_KELVO, DEV_FAMILY_MORPA}, SMALL, 9, 10, 11},
        {{DEV_FAMILY_KELVO, DEV_FAMILY_MORPA}, FULL, 9, 10, 11},
        {{DEV_FAMILY_KELVO, DEV_FAMILY_MORPA}, ARITHMETIC, 6, 7, 8},
        {{DEV_FAMILY_TESKA, DEV_FAMILY_ZANDOR}, SMALL, 6, 8, 8},
        {{DEV_FAMILY_TESKA, DEV_FAMILY_ZANDOR}, SMALL, 9, 11, 11},
        {{DEV_FAMILY_TESKA, DEV_FAMILY_ZANDOR}, FULL, 6, 10, 10},
        {{DEV_FAMILY_TESKA, DEV_FAMILY_ZANDOR}, FULL_WITH_CONSTANT, 9, 10, 10},
        {{DEV_FAMILY_TESKA, DEV_FAMILY_ZANDOR}, ARITHMETIC, 9, 10, 10},
    };
    for (const auto& row : rows) {
        for (const DEV_FAMILY_ENUM family : row.families) {
            SCOPED_TRACE("row " + std::to_string(&row - rows) + ", family " + std::to_string(family));
            ATOM_DESIGN design(family);
            ATOM_BUS in = design.inputs("x", 6);
            if (row.lut == SMALL) in.resize(5);
            // A constant on the sixth input does not make the LUT small: its row expects slot 10
            // from slot 9, where a small LUT would give 11.
            if (row.lut == FULL_WITH_CONSTANT) in[5] = ATOM_SIGNAL::vcc();
            CDB_ATOM_NODE* lut = row.lut == ARITHMETIC ? design.adder("f", {in[0]}, {in[1]})[0].atom()
                                                       : design.lut("f", "A & B", in);
            const ATOM_SIGNAL clk = design.clock("clk", 1000);
            CDB_ATOM_NODE* reg = design.reg("q", lut, {clk});
            // This LUT is fed by the register and does not feed it, so it must count no dedicated
            // connection wherever the register stands.
            CDB_ATOM_NODE* other_lut = design.lut("g", "!A", {reg});
            design.output("y", other_lut);
            design.begin_stage(KORA_POST_APL_BLE);
            KORA_SESSION session(KORA_POST_APL_BLE);
            const KORA_DESIGN* view = session.design();

            int slot1 = -1, slot2 = -1;
            // Taking the driver from the register's data input serves for the plain LUT and the
            // adder cell alike.
            CDB_ATOM_OTERM* lut_out = reg->get_input_term_by_type(DB_DATAIN)->get_source(CDB_TRAVERSE::FLAT);
            view->get_ff_lab_slots(lut_out, row.lut_slot, &slot1, &slot2);
            EXPECT_EQ(slot1, row.slot1);
            EXPECT_EQ(slot2, row.slot2);
            // These are the four register slots of the ALE that holds slots 6 to 11, so the slots
            // that must not connect are tried as well.
            for (const int slot : {7, 8, 10, 11}) {
                LBLK_TX_ON_ATOMS tx;
                tx.place(row.lut_slot, lut);
                tx.place(slot, reg);
                LBLK_LAB lab;
                // Each slot is tried on an empty LAB of its own. The -1 says that it stands for
                // none of the manager's LABs, so the manager is not asked for its consent.
                EXPECT_TRUE(view->apply_tx_to_lab(lab, tx, -1));
                // The count is compared with a truth value: exactly one connection at a slot that
                // get_ff_lab_slots named, and zero elsewhere.
                EXPECT_EQ(view->numLutFFDedicatedConnections(lab, reg, lut), slot == slot1 || slot == slot2);
                EXPECT_EQ(view->numLutFFDedicatedConnections(lab, reg, other_lut), 0);
                EXPECT_EQ(view->numLutFFDedicatedConnections(lab, nullptr, lut), 0);
            }
        }
    }
}

// Each statement runs in a child process, so one death does not stop the next check. The patterns
// are pieces of the asserted conditions, with parentheses escaped for the regular expression, and
// must follow when those conditions are reworded.
TEST(KORA_DESIGN_LABS, impossible_positions_end_the_process) {
    SLOTTED_DESIGN d({0, 1});
    KORA_SESSION session(KORA_POST_QUENCH);
    const KORA_DESIGN* view = session.design();
    CDB_ATOM_OTERM* lut_out = d.cells[0]->get_own_oterm();
    int slot;
    // 60 fails the upper bound on slots. The next call passes 4, which is in range but no LUT
    // position, since 4 % 3 is 1.
    EXPECT_DEATH(view->get_ff_lab_slots(lut_out, 60, &slot, nullptr), "lut_slot < \\(int\\)m_lab_mgr");
    EXPECT_DEATH(view->get_ff_lab_slots(lut_out, 4, &slot, nullptr), "lut_slot % \\(frag_per_ale / 2\\)");
    // Within an ALE a LUT can stand at fragment 0 or 3, so 1 is refused.
    EXPECT_DEATH(view->get_ff_ale_frags(lut_out, 1, &slot, nullptr), "lut_frag == 3");
    // Here the driver is a register, and in the last call the LUT stands where the register is
    // expected; both are refused by kind, not by position.
    EXPECT_DEATH(view->get_ff_ale_frags(d.cells[1]->get_own_oterm(), 0, &slot, nullptr), "is_lcell_comb");
    EXPECT_DEATH(view->numLutFFDedicatedConnections(LBLK_LAB(), d.cells[0], d.cells[1]), "flop->is_ff");
}

// Terminals of pins have a place of their own when it is asked for; then atoms count with their point, and
// without one with the slot that their index names.
TEST(KORA_DESIGN_LABS, places_of_terminals) {
    const struct {
        const char* use_external_ports;
        KORA_STRATEGY_TYPE stage;
        // The setting does not decide alone: "1" gives pins their own place at KORA_POST_QUENCH
        // but not at KORA_POST_APL_BLE.
        bool at_periphery;
    } rows[] = {
        {"", KORA_POST_APL_BLE, true},  {"1", KORA_POST_APL_BLE, false}, {"1", KORA_POST_QUENCH, true},
        {"0", KORA_POST_QUENCH, false}, {"3", KORA_POST_QUENCH, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        cfg_set_value("kora_use_external_ports", row.use_external_ports);
        ATOM_DESIGN design;
        CDB_ATOM_NODE* pin = design.input("x");
        CDB_ATOM_NODE* lut = design.lut("f", "!A", {pin});
        CDB_ATOM_NODE* out_pin = design.output("y", lut);
        design.begin_stage(row.stage);
        KORA_SESSION session(row.stage);
        const KORA_DESIGN* view = session.design();
        // Gives the place as "x,y", or "-" if there is none and the outputs are untouched.
        // "written" would mean that a failed query changed them, which no expectation accepts. The
        // start value -9 differs from the -1 that marks a missing point.
        const auto place_of = [view](auto* term) {
            int x = -9, y = -9;
            bool is_known = false;
            if constexpr (std::is_same_v<decltype(term), CDB_ATOM_ITERM*>)
                is_known = view->get_iterm_location(term, &x, &y);
            else
                is_known = view->get_oterm_location(term, &x, &y);
            return is_known             ? std::to_string(x) + "," + std::to_string(y)
                   : x == -9 && y == -9 ? "-"
                                        : "written";
        };
        CDB_ATOM_OTERM* pin_out = pin->get_single_oterm();
        CDB_ATOM_ITERM* pin_in = out_pin->get_input_term_by_type(DB_PIN_IN);
        CDB_ATOM_ITERM* lut_in = lut->get_input_term_by_type(DB_DATAA);

        // The periphery's answer is cut, an atom's point rounded.
        pin->set_placement(3.9f, 0.5f);
        out_pin->set_placement(7.5f, 8.25f);
        lut->set_placement(4.5f, 6.49f);
        // The points are chosen so that the two answers differ: (3.9, 0.5) is cut to 3,0 but
        // rounded to 4,1, with halves going up.
        EXPECT_EQ(place_of(pin_out), row.at_periphery ? "3,0" : "4,1");
        EXPECT_EQ(place_of(pin_in), row.at_periphery ? "7,8" : "8,8");
        EXPECT_EQ(place_of(lut_in), "5,6");
        EXPECT_EQ(place_of(lut->get_own_oterm()), "5,6");

        // Without a point and without an index the terminal has no place. Then the index counts:
        // built for column 9, row 11 and slot 30, it reads back as 9,11.
        lut->set_placement(-1, -1);
        EXPECT_EQ(place_of(lut_in), "-");
        lut->set_location_index(DEV_LE_COMB, view->m_place_info->get_global_id(0, 9, 11, 30));
        EXPECT_EQ(place_of(lut_in), "9,11");
    }
    // The setting would otherwise carry over from the last row into later tests.
    cfg_set_value("kora_use_external_ports", "");
}

// Moving re-estimates delays; where nothing moves, only on demand.
TEST(KORA_DESIGN_LABS, moves_are_seen_by_timing) {
    // At KORA_POST_APL_BLE a move to 9 is written and estimated. A move to 4 does nothing, because
    // 4.25 already rounds to 4, unless it is forced, which snaps the atom to 4 exactly. At
    // KORA_PRE_APL_BLE the point stays at 4.25 whatever is asked, yet the delays are estimated
    // anew.
    const struct {
        KORA_STRATEGY_TYPE stage;
        int x;  // the atom is at 4
        bool force;
        float new_x;
        bool is_estimated;
    } rows[] = {
        {KORA_POST_APL_BLE, 9, false, 9, true},    {KORA_POST_APL_BLE, 4, false, 4.25f, false},
        {KORA_POST_APL_BLE, 4, true, 4, true},     {KORA_PRE_APL_BLE, 9, false, 4.25f, true},
        {KORA_PRE_APL_BLE, 4, false, 4.25f, true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        ATOM_DESIGN design;
        const ATOM_SIGNAL clk = design.clock("clk", 1000);
        CDB_ATOM_NODE* driver = design.reg("q", design.input("x"), {clk});
        CDB_ATOM_NODE* lut = design.lut("f", "!A", {driver});
        design.output("y", design.reg("r", lut, {clk}));
        design.place(driver, 1, 5);
        design.place(lut, 4.25f, 5);
        design.begin_stage(row.stage);
        KORA_SESSION session(row.stage);
        // The timing edge that enters the LUT's data input. Its driver stays at (1, 5), so the
        // LUT's place sets its length.
        TDB_EDGE* edge = session.timing()->get_input_ic_edge(
            session.timing()->get_tdb_node_from_iterm(lut->get_input_term_by_type(DB_DATAA)));
        // No estimate in this small design is expected to give this number, so any other value
        // afterwards shows that the edge was recomputed.
        constexpr int STALE = 99999;
        edge->set_4_delays(STALE, STALE, STALE, STALE);
        session.design()->set_atom_location(lut, row.x, 5, row.force);
        EXPECT_EQ(lut->get_x(), row.new_x);
        EXPECT_EQ(edge->get_max_delay() != STALE, row.is_estimated);
    }
}

TEST(KORA_DESIGN_LABS, constraints_on_places) {
    SLOTTED_DESIGN d({0});
    KORA_SESSION session(KORA_POST_QUENCH);
    FMAIN_SNIPA_REGION_LIST* regions = FITCC_ENV::s_env->get_snipa_region_list();
    // Boxes are given as low x, low y, high x, high y. A region may have several, and its bounds
    // are those of the smallest box around them.
    regions->add_region(5, {{2, 3, 4, 9}, {6, 1, 8, 2}}, false);
    regions->add_region(6, {{2, 2, 3, 3}}, true);
    const FMAIN_LOCATION_CONSTRAINT box(FMAIN_LOCKED_CONSTRAINT(1, 2, 7, 4), FMAIN_IN_FORCE);
    // The lock names the region by number; its boxes come from the region list above.
    const auto lock = [](int region) {
        return FMAIN_LOCATION_CONSTRAINT(FMAIN_FLOATING_CONSTRAINT(region), FMAIN_REGION_LOCK);
    };
    // Bounds of several constraints are intersected. Region 5 spans {2, 1, 8, 9}; with the box {1,
    // 2, 7, 4} the larger lows and smaller highs give {2, 2, 7, 4}. Region 6 adds no bounds of its
    // own but is still reported as the region.
    const struct {
        std::vector<FMAIN_LOCATION_CONSTRAINT> constraints;
        int region;
        bool is_bounded;
        std::vector<int> bounds;
    } rows[] = {
        {{}, -1, false, {-1, -1, -1, -1}},       {{box}, -1, true, {1, 2, 7, 4}},
        {{lock(5)}, 5, true, {2, 1, 8, 9}},      {{lock(6)}, 6, false, {-1, -1, -1, -1}},  // has no place yet
        {{lock(6), box}, 6, true, {1, 2, 7, 4}}, {{lock(5), box}, 5, true, {2, 2, 7, 4}},
    };
    FITCC_DESIGN* constraints = FITCC_ENV::s_env->get_design();
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        // Removes what the previous row has added, so that constraints do not pile up on the same
        // atom.
        constraints->delete_atom_no_free(d.cells[0], false);
        for (const FMAIN_LOCATION_CONSTRAINT& constraint : row.constraints)
            constraints->add_atom_location_constraint(int(d.cells[0]->get_id()), constraint, 0);
        // None of the rows expects {9, 9, 9, 9}: an unbounded atom must get -1 written to the four
        // outputs, unlike the place queries, which leave theirs alone.
        std::vector<int> b = {9, 9, 9, 9};
        EXPECT_EQ(session.design()->get_atom_location_constraint(d.cells[0], &b[0], &b[1], &b[2], &b[3]),
                  row.is_bounded);
        EXPECT_EQ(b, row.bounds);
        EXPECT_EQ(session.design()->get_pavrel_id(d.cells[0]), row.region);
    }
}

TEST(KORA_DESIGN_LABS, lookup_tables_go_where_no_lutram_stands) {
    ATOM_DESIGN design;
    const ATOM_SIGNAL clk = design.clock("clk", 1000), x = design.input("x");
    CDB_ATOM_NODE* lutram = design.lutram("m", clk, x, {x}, {x});
    design.output("y", lutram);
    design.begin_stage(KORA_POST_APL_BLE);
    KORA_SESSION session(KORA_POST_APL_BLE);
    int lutram_x, lutram_y, nx, ny;
    lutram->get_eplace_location(&lutram_x, &lutram_y);
    session.design()->get_nx_and_ny(&nx, &ny);
    // The LAB that holds the LUTRAM is refused, while the one directly above it is still open to
    // LUTs.
    EXPECT_FALSE(session.design()->can_lcell_go_to_location(lutram_x, lutram_y));
    EXPECT_TRUE(session.design()->can_lcell_go_to_location(lutram_x, lutram_y + 1));
    // Columns end below nx, so this is refused although the row ny - 1 is within the grid.
    EXPECT_FALSE(session.design()->can_lcell_go_to_location(nx, ny - 1));

    const std::pair<int, bool> types[] = {{0x7, true},   {0x22D, true},  {0x22E, true},  {0x252, true},
                                          {0x284, true}, {0x301, false}, {0x302, false}, {0x303, false}};
    for (const auto& [type, is_for_luts] : types) {
        // The same position is given one type after another, so the answer has to follow the
        // device's present type and not an earlier one.
        FITCC_ENV::s_env->get_device()->set_location_type(5, 5, type);
        EXPECT_EQ(session.design()->can_lcell_go_to_location(5, 5), is_for_luts) << type;
    }
}

// Says no where the host's own manager always says yes, and counts calls.
class STRICT_LABMGR : public FITTER_LABMGR {
public:
    using FITTER_LABMGR::FITTER_LABMGR;
    // LAB 1 is the one refused, both as a real LAB and by the final check; LAB 0 passes both.
    bool is_not_real_lab(int lab) override { return lab == 1; }
    bool check_lab_lchip(int lab, LBLK_LAB&) override { return lab != 1; }
    void mark_ale_dirty(int lab, int ale) override { m_dirty = {lab, ale}; }

    // LAB and ALE of the latest call, or -1 twice while there was none.
    std::pair<int, int> m_dirty{-1, -1};
};

TEST(KORA_DESIGN_LABS, the_lab_manager_has_the_last_word) {
    for (const KORA_STRATEGY_TYPE stage : {KORA_POST_APL_BLE, KORA_POST_QUENCH}) {
        SCOPED_TRACE(stage);
        SLOTTED_DESIGN d({0});
        KORA_SESSION session(stage);
        KORA_DESIGN* view = session.design();
        STRICT_LABMGR manager(d.design.utility());
        // The view works on the strict manager from here on. It is declared after the session and
        // so destroyed before it, which is why the host's manager must be put back before the
        // scope ends.
        KORA_LABMGR_INTERFACE* host_manager = std::exchange(view->m_lab_mgr, &manager);
        manager.create_lab_database(2);
        for (const int lab : {0, 1}) {
            manager.add_atom_to_slot(d.cells[0], lab, 0, 0);
            EXPECT_EQ(view->GetAtomClusterID(d.cells[0], nullptr, nullptr), lab);
            // LAB 1 keeps its cluster id, but the manager does not call it real, so this query
            // turns it into -1.
            EXPECT_EQ(view->get_real_lab_id(d.cells[0], nullptr, nullptr), lab == 1 ? -1 : lab);
        }

        LBLK_TX_ON_ATOMS good, bad;
        good.place(0, d.cells[0]);
        // Slot 1 is a register's slot, so the LUT is refused there even in LAB 0, where the
        // manager would agree.
        bad.place(1, d.cells[0]);
        EXPECT_TRUE(view->apply_tx_to_lab(*std::make_unique<LBLK_LAB>(), good, 0));
        EXPECT_FALSE(view->apply_tx_to_lab(*std::make_unique<LBLK_LAB>(), good, 1));
        EXPECT_TRUE(view->apply_tx_to_lab(*std::make_unique<LBLK_LAB>(), good, -1));  // no LAB, no last word
        EXPECT_FALSE(view->apply_tx_to_lab(*std::make_unique<LBLK_LAB>(), bad, 0));

        // LAB 1, ALE 7. Of the two stages just KORA_POST_QUENCH passes the mark on to the manager.
        view->mark_ale_dirty({1, 7});
        EXPECT_EQ(manager.m_dirty, stage == KORA_POST_QUENCH ? std::pair(1, 7) : std::pair(-1, -1));

        const std::pair<float, int> coordinates[] = {{3.49f, 3}, {3.5f, 4}, {0, 0}};
        // LAB 0 has no place yet, so the query must fail and leave these values alone. Afterwards
        // 3.49 becomes 3 and 3.5 becomes 4, and a 0 counts as a place.
        int x = -9, y = -9;
        EXPECT_FALSE(view->get_lab_location(0, &x, &y));
        EXPECT_EQ(x, -9);
        for (const auto& [place, rounded] : coordinates) {
            manager.set_lab_location(0, place, 2, 0);
            EXPECT_TRUE(view->get_lab_location(0, &x, &y));
            EXPECT_EQ(x, rounded);
        }
        view->m_lab_mgr = host_manager;
    }
}

TEST(KORA_DESIGN_LABS, changed_atoms_lose_their_old_routing_in_place_fixup) {
    for (const bool is_place_fixup : {false, true}) {
        SCOPED_TRACE(is_place_fixup);
        SNAPBUILD_OP::set_place_fixup(is_place_fixup);
        ATOM_DESIGN design;
        CDB_ATOM_NODE* pin = design.input("x");
        CDB_ATOM_NODE* lut = design.lut("f", "!A", {pin});
        CDB_ATOM_NODE* in_frozen_lab = design.lut("g", "!A", {pin});
        CDB_ATOM_NODE* without_index = design.lut("h", "!A", {pin});
        // Each fanin stands for one case: a pin, a LUT that may be vetoed, a LUT in a frozen LAB
        // and a LUT without an index. In place fixup the second alone is vetoed.
        CDB_ATOM_NODE* changed = design.lut("c", "A & B & C & D", {pin, lut, in_frozen_lab, without_index});
        design.output("y", changed);
        int slot = 0;
        // Gives slots 3, 6 and 9, which are LUT positions of one LAB. The frozen cell gets a LAB
        // of its own, so that freezing does not touch these.
        for (CDB_ATOM_NODE* atom : {lut, without_index, changed}) design.put(atom, 3, 4, slot += 3);
        design.put(in_frozen_lab, 3, 5, 0);
        design.freeze_lab_of(in_frozen_lab);
        design.begin_stage(KORA_POST_QUENCH);
        unsigned index = 1000 + is_place_fixup * 100;  // vetoes stay until the process ends
        // The passes use 1000 to 1003 and 1100 to 1103, so the second does not meet vetoes of the
        // first. The atom without an index is left out on purpose.
        for (CDB_ATOM_NODE* atom : {pin, lut, in_frozen_lab, changed}) atom->set_location_index(0, index++);
        KORA_SESSION session(KORA_POST_QUENCH);
        const auto is_vetoed = [](const CDB_ATOM_NODE* atom) {
            return !SNAPBUILD_OP::is_candidate_for_routing_preservation(atom->get_location_index());
        };

        // This call reaches the drivers of the atom and not the atom itself, which needs the
        // second call below.
        session.design()->veto_fanin_route_preservation(changed);
        EXPECT_EQ(is_vetoed(lut), is_place_fixup);
        EXPECT_FALSE(is_vetoed(pin) || is_vetoed(in_frozen_lab) || is_vetoed(without_index));
        EXPECT_FALSE(is_vetoed(changed));
        session.design()->veto_route_preservation(changed);
        session.design()->veto_route_preservation(without_index);
        EXPECT_EQ(is_vetoed(changed), is_place_fixup);
        EXPECT_FALSE(is_vetoed(without_index));
    }
    // The last pass leaves the switch on, which later tests would notice.
    SNAPBUILD_OP::set_place_fixup(false);
}

}  // namespace
