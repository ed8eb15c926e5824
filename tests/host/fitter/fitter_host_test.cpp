/*
 * Checks the fitter host on small netlists built by hand: that it sets up and removes the global
 * environments, that coordinates, block ids and LAB slots translate into each other, and that
 * cells get points, then legal LABs, with matching delays. Many tests fill an ATOM_DESIGN, build a
 * FITTER_HOST on its facade and utility, and read results through FITCC_ENV, FMAIN_ENV or
 * PTI_PLACES. Others let begin_stage bring the design to a stage and then look at points or graph
 * delays. The environments are global, so a second host may only be built once the first is gone.
 */
#include "host/fitter/fitter_host.h"

#include <gmock/gmock.h>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/common/cmp.h"
#include "host/common/khd.h"
#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_design.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/fitter_labmgr.h"
#include "host/fitter/fitter_placement_check.h"
#include "host/fitter/vpr_facade.h"
#include "host/samples/atom_design.h"
#include "host/timing/pti.h"
#include "host/timing/tdc.h"
#include "tests/posted_messages.h"

namespace {

std::pair<float, float> get_point(const CDB_ATOM_NODE* atom) {
    return {atom->get_x(), atom->get_y()};
}

TEST(FitterHost, EnvironmentLivesWithIt) {
    ATOM_DESIGN design;
    EXPECT_EQ(FMAIN_ENV::get_vpr_facade(), nullptr);
    EXPECT_EQ(FITAPI_FITCC::get_ptr_to_fitcc_env(), nullptr);
    {
        FITTER_HOST host(design.facade(), design.utility(), 8, 8);
        FITCC_ENV* env = FITAPI_FITCC::get_ptr_to_fitcc_env();
        EXPECT_EQ(env->get_chip_db_entry()->get_atom_netlist(), design.netlist());
        EXPECT_EQ(FMAIN_ENV::get_vpr_facade()->get_lab_mgr(), host.get_lab_mgr());
        // This design has no partitions, so there is no manager; the next test adds one and gets
        // it.
        EXPECT_EQ(env->get_boundary_port_manager(), nullptr);
        // A death test runs its statement in a child process, so the host of this process lives on
        // and the checks after the scope still see its normal end.
        EXPECT_DEATH(FITTER_HOST(design.facade(), design.utility(), 8, 8), "Internal Error");
    }
    EXPECT_EQ(FMAIN_ENV::get_vpr_facade(), nullptr);
    // A host after the first one's end shows that its destructor left nothing behind that would
    // trip the check for a second host.
    FITTER_HOST next(design.facade(), design.utility(), 8, 8);
    EXPECT_NE(FMAIN_ENV::get_vpr_facade(), nullptr);
}

TEST(FitterHost, BoundaryPortsWithPartitions) {
    ATOM_DESIGN design;
    CDB_ATOM_NODE* atom = design.reg("r", {}, {});
    // The partition is in the model before the host is built, and that is the one difference from
    // a host without a boundary port manager.
    KHD_ROOT::get()->get_partition_model("")->add_partition(atom->get_instance_name(), false);
    FITTER_HOST host(design.facade(), design.utility(), 8, 8);
    FITCC_BOUNDARY_PORT_MANAGER* ports = FITCC_ENV::s_env->get_boundary_port_manager();
    ASSERT_NE(ports, nullptr);
    EXPECT_EQ(ports->get_partition_id(atom->get_id()), -1);
    ports->set_partition_id(atom->get_id(), 3);
    // This id lies far beyond the design's single atom. The write must be dropped without harm, so
    // that reading it back still gives -1, the answer for an atom without a partition.
    ports->set_partition_id(atom->get_id() + 1000, 3);
    EXPECT_EQ(ports->get_partition_id(atom->get_id()), 3);
    EXPECT_EQ(ports->get_partition_id(atom->get_id() + 1000), -1);
}

TEST(FitccDevice, HasSeveralKindsOfLocations) {
    FITCC_DEVICE device(20, 10);
    std::map<int, int> kinds;
    for (int x = 0; x < 20; ++x) {
        for (int y = 0; y < 10; ++y) ++kinds[device.get_physical_location_type(x, y, 0)];
    }
    EXPECT_EQ(kinds.size(), 5u);
    EXPECT_EQ(device.get_physical_location_type(0, 5, 0), DEV_LOCATION_PIN);
    // Outside the grid the answer is 0xFFFF, for negative numbers as well as for x = 20, one past
    // the last column 19.
    EXPECT_EQ(device.get_physical_location_type(-1, -1, -1), 0xFFFF);
    EXPECT_EQ(device.get_physical_location_type(20, 5, 0), 0xFFFF);
}

TEST(FitccDevice, GlobalIdsLeadBackToTheirPlace) {
    FITCC_DEVICE device(7, 5);
    // Both places lie in row 2, so that get_element below needs only a column and a slot to
    // compare the two kinds.
    device.set_location_type(2, 2, DEV_LOCATION_LAB);
    device.set_location_type(3, 2, DEV_LOCATION_RAM);
    const DYGR_PLACE_INFO& info = device.get_place_info();
    std::set<unsigned> ids;
    for (int x = 0; x < 7; ++x) {
        for (int y = 0; y < 5; ++y) {
            for (int slot = 0; slot < 60; ++slot) {
                const unsigned id = info.get_global_id(0, x, y, slot);
                // Collecting the ids in a set makes duplicates visible: 7 * 5 places with 60 slots
                // each must give 2100 different ids.
                ids.insert(id);
                ASSERT_EQ(info.get_blocks()[id].x, x);
                ASSERT_EQ(info.get_blocks()[id].y, y);
            }
        }
    }
    // As many different ids as there are blocks means that no two slots share a block and that no
    // block is left over.
    EXPECT_EQ(ids.size(), info.get_block_count());
    const auto get_element = [&](int x, int slot) {
        return int(info.get_blocks()[info.get_global_id(0, x, 2, slot)].get_element_enum());
    };
    // The element depends on the slot and on the kind of location: slots 9 and 11 of the LAB
    // differ, while slot 9 of the RAM place gives 0.
    EXPECT_EQ(get_element(2, 9), 557);
    EXPECT_EQ(get_element(2, 11), 558);
    EXPECT_EQ(get_element(3, 9), 0);
    // One past the end in x (0 to 6) and in the slot (0 to 59) both give the invalid id, not the
    // id of some neighbouring place.
    EXPECT_EQ(info.get_global_id(0, 7, 0, 0), 0xFFFFFFFF);
    EXPECT_EQ(info.get_global_id(0, 0, 0, 60), 0xFFFFFFFF);
}

// The facade returns seconds as floats, while the model counts whole picoseconds. A caller that
// truncates would turn 59.99 into 59, so each returned value must lie at or slightly above the
// whole number.
TEST(VprFacade, DelaysSurviveTheCallersRounding) {
    ATOM_DESIGN design;
    FITTER_HOST host(design.facade(), design.utility(), 8, 8);
    FMAIN_VPR_FACADE* facade = FMAIN_ENV::get_vpr_facade();
    const PTI_DEM* model = PTI_DEM::get_instance(design.facade(), 0);
    for (int input = 0; input < 6; ++input) {
        const int expected = model->get_pin_delay(DB_INPUT_PORT_TYPE(DB_DATAA + input));
        EXPECT_EQ(int(facade->get_max_comb_delay(input) * 1e12f), expected);
        // All eight entries are compared afterwards, so an entry that the facade doesn't write
        // stays 0 and shows up against a delay that isn't 0.
        float delays[8] = {};
        facade->get_cell_delays(FDI_CELL_DELAY_TYPE(input), FDI_INPUT_TO_COMB_OUT, delays);
        for (const float delay : delays) EXPECT_EQ(int(delay * 1e12f), expected);
    }
    // This delay is rounded, not truncated, so it may also lie slightly below the whole number.
    EXPECT_EQ(std::lround(facade->get_intra_lab_delay() * 1e12f), model->get_intra_lab_delay());
}

TEST(FitterPlaces, TellTheTimingLayer) {
    ATOM_DESIGN design(DEV_FAMILY_KELVO);
    CDB_ATOM_NODE* pin = design.input("a");
    CDB_ATOM_NODE* lut = design.lut("lut", "A", {pin});
    CDB_ATOM_NODE* ff = design.reg("ff", lut, {design.input("clk")});
    FITTER_HOST host(design.facade(), design.utility(), 8, 8);
    PTI_PLACES* places = PTI_PLACES::get();
    ASSERT_NE(places, nullptr);
    // Pins lose their fraction: 2.9 becomes row 2 below, where rounding would give 3.
    pin->set_placement(0, 2.9f);
    lut->set_placement(3, 3);

    // -7 can't come from a lookup on this device, so it shows that a failed one leaves its outputs
    // alone.
    int x = -7, y = -7;
    EXPECT_FALSE(places->get_periphery_location(lut->get_input_term_by_type(DB_DATAA), &x, &y));
    EXPECT_EQ(x, -7);
    EXPECT_TRUE(places->get_periphery_location(pin->get_single_oterm(), &x, &y));
    EXPECT_EQ(std::pair(x, y), std::pair(0, 2));
    EXPECT_FALSE(places->get_index_location(0xFFFFFFFF, &x, &y));
    // Ids count slots first, then rows, then columns. On a device 8 high, column 5 and row 4 make
    // place 8 * 5 + 4 = 44, and its last slot is 60 * 44 + 59 = 2699.
    EXPECT_TRUE(places->get_index_location(60 * (8 * 5 + 4) + 59, &x, &y));
    EXPECT_EQ(std::pair(x, y), std::pair(5, 4));

    FITTER_LABMGR* labs = host.get_lab_mgr();
    CDB_ATOM_ITERM* data = ff->get_input_term_by_type(DB_DATAIN);
    int lab, slot;
    EXPECT_FALSE(places->get_lab_slot(lut, &lab, &slot));
    labs->create_lab_database(2);
    EXPECT_FALSE(places->get_lab_location(1, &x, &y));
    // Unlike a pin's point, a LAB's is rounded to the nearest place: 2.5 becomes 3 and 3.4 becomes
    // 3.
    labs->set_lab_location(1, 2.5f, 3.4f, 0);
    EXPECT_TRUE(places->get_lab_location(1, &x, &y));
    EXPECT_EQ(std::pair(x, y), std::pair(3, 3));
    // With -1 for ALE and fragment the atom belongs to the LAB but waits for a slot, so
    // get_lab_slot succeeds and reports slot -1.
    labs->add_atom_to_slot(lut, 1, -1, -1);
    EXPECT_TRUE(places->get_lab_slot(lut, &lab, &slot));
    EXPECT_EQ(std::pair(lab, slot), std::pair(1, -1));
    labs->add_atom_to_slot(ff, 1, -1, -1);
    // While both cells wait in the same LAB, the connection counts as dedicated; nothing speaks
    // against it yet.
    EXPECT_TRUE(places->is_dedicated(data));
    // Now only the LUT has a slot, fragment 3 of ALE 2, and the register still waits. That is no
    // longer enough for a dedicated connection.
    labs->add_atom_to_slot(lut, 1, 2, 3);
    EXPECT_FALSE(places->is_dedicated(data));
    // Sharing an ALE isn't enough either: from the LUT in fragment 3 the register is reached
    // directly in fragment 4, but not in fragment 1 of the same ALE.
    labs->add_atom_to_slot(ff, 1, 2, 4);
    EXPECT_TRUE(places->is_dedicated(data));
    labs->add_atom_to_slot(ff, 1, 2, 1);
    EXPECT_FALSE(places->is_dedicated(data));
}

TEST(PlaceBle, GivesCellsTheirPointsBack) {
    ATOM_DESIGN design;
    CDB_ATOM_NODE* pin = design.input("a");
    CDB_ATOM_NODE* old_cell = design.lut("old", "A", {pin});
    FITTER_HOST host(design.facade(), design.utility(), 20, 20);
    pin->set_placement(0, 4);
    old_cell->set_placement(3.5f, 7.25f);
    // From here on the host remembers the point of old_cell, so place_ble can return it exactly
    // after it is cleared below.
    host.save_ble_points();

    old_cell->set_placement(-1, -1);
    // Each new cell knows its place only when the one behind it in the list has got one.
    CDB_ATOM_NODE* far = design.lut("far", "A", {});
    CDB_ATOM_NODE* middle = design.lut("middle", "A", {old_cell});
    // far was created before middle but is fed by it, so a single pass in creation order would
    // find no placed neighbour for far. Points have to spread over several passes: old_cell, then
    // middle, then far.
    design.connect(far, DB_DATAA, middle);
    CDB_ATOM_NODE* between = design.lut("between", "A & B", {pin, old_cell});
    CDB_ATOM_NODE* alone = design.lut("alone", "A", {});
    host.place_ble();
    EXPECT_EQ(get_point(old_cell), std::pair(3.5f, 7.25f));
    EXPECT_EQ(get_point(middle), std::pair(3.5f, 7.25f));
    EXPECT_EQ(get_point(far), std::pair(3.5f, 7.25f));
    // The mean of its two sources: (0 + 3.5) / 2 = 1.75 and (4 + 7.25) / 2 = 5.625.
    EXPECT_EQ(get_point(between), std::pair(1.75f, 5.625f));
    // Without a neighbour there is nothing to average, so the cell goes to the middle of the 20 by
    // 20 device.
    EXPECT_EQ(get_point(alone), std::pair(10.f, 10.f));
    EXPECT_EQ(get_point(pin), std::pair(0.f, 4.f));
}

// Runs each of its tests once per device family. expect_good judges the finished LABs from
// outside, through the LAB manager, the device and the netlist. Its ASSERTs leave only the helper
// itself, so callers wrap it in ASSERT_NO_FATAL_FAILURE to stop as well.
class BuildLabs : public testing::TestWithParam<DEV_FAMILY_ENUM> {
protected:
    static LBLK_OPTS get_options() { return {2, {}, 0xFFFF, 0xFFFF}; }

    // Every LAB is legal and sits on a LAB's place; every cell has a slot and its LAB's point.
    static void expect_good(ATOM_DESIGN& design, FITTER_HOST& host) {
        FITTER_LABMGR* labs = host.get_lab_mgr();
        const FITCC_DEVICE* device = FITCC_ENV::s_env->get_device();
        std::set<std::pair<float, float>> points;
        for (int lab = 0; lab < labs->num_labs(); ++lab) {
            float x, y;
            ASSERT_TRUE(labs->get_lab_location(lab, &x, &y, nullptr));
            ASSERT_TRUE(device->is_lab(int(x), int(y)));
            // The insertion fails for a point that another LAB already has.
            ASSERT_TRUE(points.insert({x, y}).second);
            std::vector<CDB_ATOM_NODE*> waiting;
            labs->get_lab_new_atoms(lab, waiting);
            ASSERT_TRUE(waiting.empty());
            // The slots are replayed as one transaction on an empty LBLK_LAB, so the verdict
            // doesn't depend on any state that the builder kept while it worked.
            LBLK_TX_ON_ATOMS tx;
            for (int slot = 0; slot < 60; ++slot) {
                if (CDB_ATOM_NODE* atom = labs->get_lab_slots(lab)[slot]) {
                    tx.place(slot, atom);
                    ASSERT_EQ(get_point(atom), std::pair(x, y));
                }
            }
            LBLK_LAB checked;
            ASSERT_TRUE(checked.apply(tx, get_options())) << checked;
        }
        int lab_points = 0;
        for (int x = 0; x < device->get_nx(); ++x) {
            for (int y = 0; y < device->get_ny(); ++y) lab_points += device->is_lab(x, y);
        }
        // Together with the distinct points above, equal counts mean that every LAB place of the
        // device has exactly one LAB, even if it is empty.
        ASSERT_EQ(labs->num_labs(), lab_points);
        for (CDB_ATOM_NODE* atom : design.netlist()->nodes(CDB_TRAVERSE::FLAT)) {
            // Both directions matter: a BLE or LUT RAM cell without a LAB is an error, and so is a
            // pin that got one.
            const bool belongs = atom->is_ble() || atom->is_lutram();
            ASSERT_EQ(labs->get_atom_lab(atom, nullptr, nullptr) != -1, belongs);
        }
    }
};

TEST_P(BuildLabs, FillsLegalLabsNearby) {
    ATOM_DESIGN design(GetParam());
    const ATOM_SIGNAL clock = design.input("clk");
    const ATOM_BUS a = design.inputs("a", 50), b = design.inputs("b", 50);
    const ATOM_BUS sum = design.adder("sum", a, b);
    const ATOM_BUS sum_registers = design.regs("sum_r", sum, {clock});
    // Five control sets, dealt out by i % 5, give 180 registers each. Registers next to each other
    // in a crowd therefore differ in their enables, which limits who can share a LAB.
    const ATOM_CONTROLS enables[] = {{clock}, {clock, a[0]}, {clock, a[1]}, {clock, a[2]}, {clock, a[3]}};
    std::vector<std::pair<CDB_ATOM_NODE*, CDB_ATOM_NODE*>> pairs;
    for (int i = 0; i < 900; ++i) {
        const std::string name = "p" + std::to_string(i);
        const ATOM_BUS inputs = {a[i % 50], b[i / 7 % 50], a[i / 3 % 50], b[i * 13 % 50]};
        CDB_ATOM_NODE* lut = design.lut(name, "A & B & C & D", inputs);
        pairs.emplace_back(lut, design.reg(name + "r", lut, enables[i % 5]));
        // Crowded around one corner, so that many can't stay where they want to be.
        design.place(lut, 3 + float(i % 8) / 2, 3 + float(i / 8 % 10) / 2);
        design.place(pairs.back().second, lut->get_x(), lut->get_y());
    }
    for (const ATOM_BUS& bus : {sum, sum_registers}) {
        for (const ATOM_SIGNAL& bit : bus) design.place(bit.atom(), 12, 12);
    }
    CDB_ATOM_NODE* memory = design.lutram("m", clock, a[0], {a[1]}, {a[2]});
    design.place(memory, 8, 8);
    CDB_ATOM_NODE* lone = design.lut("lone", "A", {a[0]});
    design.place(lone, 17, 16);
    // Same logic and same point as lone; only the region given to it below makes the two end up
    // apart.
    CDB_ATOM_NODE* locked = design.lut("locked", "A", {a[0]});
    design.place(locked, 17, 16);

    FITTER_HOST host(design.facade(), design.utility(), 20, 20);
    // The region spans columns 3 to 4 and rows 15 to 17. It is the first one in the list, which is
    // why the constraint below names region 0.
    FITCC_ENV::s_env->get_snipa_region_list()->add_region(0, {{3, 15, 4, 17}}, false);
    FITCC_ENV::s_env->get_design()->add_atom_location_constraint(
        int(locked->get_id()), FMAIN_LOCATION_CONSTRAINT(FMAIN_FLOATING_CONSTRAINT(0), 0x100), 0x100);
    ASSERT_TRUE(host.build_labs());
    ASSERT_NO_FATAL_FAILURE(expect_good(design, host));

    // Nothing else wants this corner, so the cell must stay exactly where it was placed.
    EXPECT_EQ(get_point(lone), std::pair(17.f, 16.f));
    // From (17, 16) the nearest place inside the region is (4, 16): the column is pulled in to 4,
    // and row 16 already fits.
    EXPECT_EQ(get_point(locked), std::pair(4.f, 16.f));
    int slot;
    host.get_lab_mgr()->find_atom(memory, &slot);
    EXPECT_EQ(FITCC_ENV::s_env->get_device()->get_physical_location_type(int(memory->get_x()),
                                                                         int(memory->get_y()), 0),
              DEV_LOCATION_LUTRAM_LAB);
    // The memory's location index is the global id of its place and slot, whereas the plain LUT
    // keeps the invalid id.
    EXPECT_EQ(memory->get_location_index(), FITCC_ENV::s_env->get_device()->get_place_info().get_global_id(
                                                0, int(memory->get_x()), int(memory->get_y()), slot));
    EXPECT_EQ(lone->get_location_index(), 0xFFFFFFFF);
    // Pairs stay together.
    int dedicated = 0;
    for (const auto& [lut, ff] : pairs)
        dedicated += PTI_PLACES::get()->is_dedicated(ff->get_input_term_by_type(DB_DATAIN));
    // Crowding may part a few of the 900 pairs, but more than 850 must keep the direct connection
    // from LUT to register.
    EXPECT_GT(dedicated, 850);
    for (const ATOM_SIGNAL& ff : sum_registers) {
        dedicated += PTI_PLACES::get()->is_dedicated(ff.atom()->get_input_term_by_type(DB_DATAIN));
    }
    // The count carries on from the pairs, so this bound covers both groups together.
    EXPECT_GT(dedicated, 890);
}

// Each of the four LABs takes three enables, and the nearest registers have ten.
TEST_P(BuildLabs, GathersRegistersWithEqualControlsWhenRoomRunsOut) {
    ATOM_DESIGN design(GetParam());
    const ATOM_SIGNAL clock = design.input("clk");
    const ATOM_BUS data = design.inputs("data", 4), enables = design.inputs("enable", 10);
    std::vector<CDB_ATOM_NODE*> confined;
    for (int i = 0; i < 10; ++i) {
        const ATOM_BUS word = design.regs("word" + std::to_string(i), data, {clock, enables[i]});
        // The four bits of a word go to four different points, so each point attracts ten
        // registers with ten different enables. Four LABs with three enables each offer 12 places
        // for 10 enables, which is enough only if words are gathered instead of spread.
        for (int bit = 0; bit < 4; ++bit)
            design.place(word[bit].atom(), 1 + float(bit % 2), 1 + float(bit / 2));
        // Picks one register each from words 4 and 9. Both are tied to (1, 1) below, so gathering
        // must also respect a region of a single LAB.
        if (i % 5 == 4) confined.push_back(word[0].atom());
    }
    FITTER_HOST host(design.facade(), design.utility(), 4, 4);
    FITCC_ENV::s_env->get_snipa_region_list()->add_region(0, {{1, 1, 1, 1}}, false);
    for (const CDB_ATOM_NODE* cell : confined)
        FITCC_ENV::s_env->get_design()->add_atom_location_constraint(
            int(cell->get_id()), FMAIN_LOCATION_CONSTRAINT(FMAIN_FLOATING_CONSTRAINT(0), 0x100), 0x100);
    ASSERT_TRUE(host.build_labs());
    ASSERT_NO_FATAL_FAILURE(expect_good(design, host));
    for (const CDB_ATOM_NODE* cell : confined) EXPECT_EQ(get_point(cell), std::pair(1.f, 1.f));
}

INSTANTIATE_TEST_SUITE_P(Families, BuildLabs, testing::Values(DEV_FAMILY_KELVO, DEV_FAMILY_ZANDOR));

// Returns the largest delay of the first edge into the atom's terminal. The port must be
// connected, because begin_fanin is dereferenced without a test for an empty list.
int get_graph_delay(CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port) {
    const TDB_NETLIST* graph = tdc_get_accessories()->get_tdb_netlist();
    return (*graph->get_tdb_node_from_iterm(atom->get_input_term_by_type(port))->begin_fanin())
        ->get_max_delay();
}

TEST(FitterHost, EachStageHasTheDelaysThatItsEditsWillGet) {
    ATOM_DESIGN design;
    const ATOM_BUS sum = design.adder("sum", design.inputs("a", 22), design.inputs("b", 22));
    CDB_ATOM_NODE* clock = design.clock("clk", 2000);
    CDB_ATOM_NODE* packed = design.reg("packed", sum[0], {clock});
    CDB_ATOM_NODE* far = design.reg("far", packed, {clock});
    // Bits 0 to 19 sit at x = 2 and the last two at x = 12, so the carry into bit 20 is the one
    // that crosses between LABs.
    for (int i = 0; i < 22; ++i) design.place(sum[i].atom(), i < 20 ? 2 : 12, 2);
    design.place(packed, 2, 2);
    design.place(far, 2, 12);
    for (const KORA_STRATEGY_TYPE stage : {KORA_PRE_APL_BLE, KORA_POST_APL_BLE, KORA_POST_QUENCH}) {
        SCOPED_TRACE(stage);
        design.begin_stage(stage);
        // Before the first placement the points don't count: far gets 400 whatever its distance,
        // and the carry into bit 20 costs the same 10 as one inside a LAB. Afterwards the ten rows
        // and ten columns show, as 800 and 410.
        const bool is_placed = stage != KORA_PRE_APL_BLE;
        EXPECT_EQ(get_graph_delay(packed, DB_DATAIN), 60);
        EXPECT_EQ(get_graph_delay(far, DB_DATAIN), is_placed ? 800 : 400);
        EXPECT_EQ(get_graph_delay(sum[1].atom(), DB_CIN), 10);
        EXPECT_EQ(get_graph_delay(sum[20].atom(), DB_CIN), is_placed ? 410 : 10);
    }
}

TEST(FitterHost, ACellWithoutAPointIsPlacedWithinItsRegion) {
    ATOM_DESIGN design;
    CDB_ATOM_NODE* clock = design.clock("clk", 2000);
    CDB_ATOM_NODE* neighbour = design.reg("neighbour", design.input("a"), {clock});
    CDB_ATOM_NODE* confined = design.reg("confined", neighbour, {clock});
    design.place(neighbour, 2, 9);
    design.confine({confined}, 8, 8, 10, 10);
    design.begin_stage(KORA_POST_APL_BLE);
    // Clearing the point after the stage began leaves place_ble to derive a new one from the
    // neighbour.
    confined->set_placement(-1, -1);
    design.fitter()->place_ble();
    // The neighbour at (2, 9) attracts the cell, and the region moves it: x is raised from 2 to
    // the border at 8, while y = 9 already lies within 8 to 10.
    EXPECT_EQ(get_point(confined), std::pair(8.0f, 9.0f));
}

TEST(FitterHost, CriticalCellsKeepTheirPlaceInACrowdedLab) {
    ATOM_DESIGN design;
    CDB_ATOM_NODE* clock = design.clock("clk", 2000);
    CDB_ATOM_NODE* start = design.reg("start", design.input("a"), {clock});
    design.place(start, 3, 3);
    // Builds a chain of inverters from the shared start register to a register of its own, all at
    // (3, 3). More LUTs make a longer path and so less slack.
    const auto add_path = [&](const std::string& name, int length) {
        ATOM_BUS path = {start};
        for (int i = 0; i < length; ++i)
            path.push_back(design.lut(name + std::to_string(i), "!A", {path.back()}));
        path.push_back(design.reg(name, path.back(), {clock}));
        for (const ATOM_SIGNAL& cell : path) design.place(cell.atom(), 3, 3);
        return path;
    };
    for (int i = 0; i < 30; ++i) add_path("short" + std::to_string(i) + "_", 1);
    // The 30 short paths, this one and start make 38 LUTs and 32 registers, 70 cells for a LAB of
    // 60 slots, so some must leave. The critical path is created last, so serving cells in
    // creation order wouldn't favour it.
    const ATOM_BUS critical = add_path("long", 8);
    design.begin_stage(KORA_POST_QUENCH);
    for (const ATOM_SIGNAL& cell : critical) EXPECT_EQ(get_point(cell.atom()), std::pair(3.0f, 3.0f));
}

TEST(FitterHost, ConfinedCellsFindRoomInACrowdedRegion) {
    ATOM_DESIGN design;
    CDB_ATOM_NODE* clock = design.clock("clk", 2000);
    const ATOM_BUS a = design.inputs("a", 20);
    // Sends all cells to (2, 3) and returns them, so that the result can be passed on to confine.
    const auto at_one_point = [&](const ATOM_BUS& signals) {
        std::vector<CDB_ATOM_NODE*> cells;
        for (const ATOM_SIGNAL& signal : signals) design.place(cells.emplace_back(signal.atom()), 2, 3);
        return cells;
    };
    // In the order in which they would choose: a free chain, one that is confined by its last cell, critical
    // registers with two LABs to choose from, and idle ones with one, which can't share it with those.
    at_one_point(design.adder("free", a, a));
    const std::vector<CDB_ATOM_NODE*> held = at_one_point(design.adder("held", a, a));
    // Only the last cell is confined, but a carry chain moves as a whole, so all of it must end up
    // at (2, 3).
    design.confine({held.back()}, 2, 3, 2, 3);
    // The two groups of registers have different synchronous clears. With narrow bound to (2, 3),
    // the wide ones have to take (3, 3), although they would prefer (2, 3) and would choose
    // earlier.
    design.confine(at_one_point(design.reg_chain("wide", a[0], 5, {.clock = clock, .sync_clear = a[1]})), 2,
                   3, 3, 3);
    design.confine(at_one_point({design.reg("narrow", a[0], {.clock = clock, .sync_clear = a[2]})}), 2, 3, 2,
                   3);
    design.begin_stage(KORA_POST_QUENCH);
    EXPECT_EQ(FITTER_PLACEMENT_CHECK().find_fault(), "");
    for (const CDB_ATOM_NODE* cell : held) EXPECT_EQ(get_point(cell), std::pair(2.f, 3.f));
}

TEST(BuildLabsOnAFullDevice, SaysSo) {
    ATOM_DESIGN design;
    const ATOM_SIGNAL clock = design.input("clk");
    const ATOM_BUS registers = design.reg_chain("r", design.input("a"), 200, {clock});
    for (const ATOM_SIGNAL& ff : registers) design.place(ff.atom(), 1, 1);
    // Has to exist before build_labs, so that the message about the failure is caught.
    POSTED_MESSAGES messages;
    FITTER_HOST host(design.facade(), design.utility(), 4, 4);  // four LABs
    EXPECT_FALSE(host.build_labs());
    // 200 registers for four LABs, of which 40 find no room, so each LAB takes (200 - 40) / 4 =
    // 40.
    EXPECT_THAT(messages.take_texts(), testing::ElementsAre(testing::HasSubstr("no room for 40 of")));
}

TEST(FitterKoraLib, RunsStagesAndScripts) {
    ATOM_DESIGN design;
    CDB_ATOM_NODE* cell = design.lut("cell", "A", {design.input("a")});
    FITTER_HOST host(design.facade(), design.utility(), 8, 8);
    cell->set_placement(3.5f, 2);

    FITTER_KORA_LIB library;
    ASSERT_TRUE(library.open(FAKE_KORA));
    EXPECT_EQ(library.kora(KORA_PRE_APL_BLE), 1);
    // The engine's first stage leaves the cell without a point. The test never calls
    // save_ble_points itself, so place_ble can only bring (3.5, 2) back if the point was saved on
    // the way into that stage.
    EXPECT_EQ(get_point(cell), std::pair(-1.f, -1.f));
    host.place_ble();
    EXPECT_EQ(get_point(cell), std::pair(3.5f, 2.f));
    EXPECT_EQ(library.kora(KORA_POST_APL_BLE), 0);

    POSTED_MESSAGES messages;
    library.run_cmd("vpr_postlude");
    EXPECT_THAT(messages.take_texts(), testing::ElementsAre("vpr_postlude"));
}

TEST(FitterKoraLib, RefusesWhatIsNoEngine) {
    // The first path can't be opened at all. The second is a real shared library, the C math
    // library on Linux, which loads but doesn't offer what an engine must. Either way there is one
    // error that names the path.
    for (const char* path : {"/nowhere/libkora.so", "libm.so.6"}) {
        POSTED_MESSAGES messages;
        FITTER_KORA_LIB library;
        EXPECT_FALSE(library.open(path));
        ASSERT_EQ(messages.entries().size(), 1u);
        EXPECT_EQ(messages.entries()[0].type, MSG_POST_ERROR);
        EXPECT_THAT(messages.entries()[0].text, testing::HasSubstr(path));
    }
}

}  // namespace
