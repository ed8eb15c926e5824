/*
 * Checks the random designs of make_atom_sample: equal seeds repeat them, sizes are met exactly,
 * and they hold enough kinds of cells, late paths and LAB states to give an engine work. The last
 * test plants faults in LUT masks and counts how many the simulator notices, which tells how much
 * a comparison of two netlists is worth.
 */
#include "host/samples/atom_sample.h"

#include <gtest/gtest.h>

#include "host/fitter/fitter_labmgr.h"
#include "host/fitter/lblk_lab.h"
#include "host/samples/atom_design.h"
#include "host/simulate/atom_simulator.h"
#include "host/timing/tdc.h"
#include "tests/scratch_folder.h"

namespace {

class ATOM_SAMPLE : public testing::TestWithParam<DEV_FAMILY_ENUM> {};
INSTANTIATE_TEST_SUITE_P(BOTH_GROUPS, ATOM_SAMPLE, testing::Values(DEV_FAMILY_ZANDOR, DEV_FAMILY_KELVO),
                         [](const auto& info) {
                             return info.param == DEV_FAMILY_ZANDOR ? "ZANDOR" : "KELVO";
                         });

// Each call builds and places a design of its own; the text is read before the scratch folder
// goes.
std::string make_dump(DEV_FAMILY_ENUM family, int atoms, unsigned seed) {
    ATOM_DESIGN design(family);
    make_atom_sample(design, atoms, seed);
    design.begin_stage(KORA_POST_QUENCH);
    const SCRATCH_FOLDER folder;
    design.dump(folder / "dump");
    return folder.read("dump");
}

TEST_P(ATOM_SAMPLE, equal_seeds_give_equal_designs) {
    const std::string dump = make_dump(GetParam(), 3000, 5);
    // Guards the next line, which two empty dumps would pass.
    EXPECT_GT(dump.size(), 100000u);
    EXPECT_TRUE(make_dump(GetParam(), 3000, 5) == dump);
    EXPECT_FALSE(make_dump(GetParam(), 3000, 6) == dump);
}

TEST_P(ATOM_SAMPLE, has_its_size_and_uses_all_it_makes) {
    for (const int atoms : {100, 101, 345, 1000, 12345}) {
        SCOPED_TRACE(atoms);
        ATOM_DESIGN design(GetParam());
        make_atom_sample(design, atoms, unsigned(atoms));
        EXPECT_EQ(design.netlist()->size(CDB_TRAVERSE::FLAT), atoms);
        for (const CDB_ATOM_NODE* atom : design.netlist()->nodes(CDB_TRAVERSE::FLAT)) {
            // Output pins drive nothing by nature, so only atoms with is_ble() are held to this.
            const bool is_cell = atom->is_ble();
            ASSERT_TRUE(!is_cell || atom->has_fanout()) << atom->get_string_hpath();
        }
    }
}

TEST_P(ATOM_SAMPLE, gives_an_engine_work_at_every_stage) {
    ATOM_DESIGN design(GetParam());
    make_atom_sample(design, 20000, 1);
    int rams = 0, dsps = 0, lutrams = 0, boxes = 0, wide_drivers = 0;
    // LOCAL stays outside the boxes, so the counts below come from the top level alone.
    for (CDB_ATOM_NODE* atom : design.netlist()->nodes(CDB_TRAVERSE::LOCAL)) {
        rams += atom->is_ram();
        dsps += atom->is_mac();
        lutrams += atom->is_lutram();
        boxes += atom->is_box();
        if (atom->is_ff())
            wide_drivers += ATOM_SIGNAL(atom).driver()->has_fanout_greater_than(200, CDB_TRAVERSE::FLAT);
    }
    EXPECT_TRUE(rams && dsps && lutrams && boxes && wide_drivers);

    design.begin_stage(KORA_PRE_APL_BLE);
    {
        std::unique_ptr<TDC_INCR> timing(TDC_INCR::create_tdc_incr(
            design.netlist(), tdc_get_accessories()->get_tdb_netlist(), design.facade()));
        int late_clocks = 0, pairs = 0;
        for (const auto& [domain, values] : timing->get_wns_map()) {
            // Equal ids mean paths within one clock, and negative slack means that they come too
            // late.
            late_clocks += domain.id1 == domain.id2 && values.slack < 0;
            ++pairs;
        }
        EXPECT_GE(late_clocks, 2);
        EXPECT_GT(pairs, 3);
    }

    design.begin_stage(KORA_POST_QUENCH);
    FITTER_LABMGR* labs = design.fitter()->get_lab_mgr();
    int empty = 0, full = 0, frozen = 0, locked = 0;
    for (int lab = 0; lab < labs->num_labs(); ++lab) {
        // All cells of a LAB are gathered and put into an empty LAB in one step, so the check
        // covers the LAB as a whole and not the order of filling it.
        LBLK_TX_ON_ATOMS question;
        int cells = 0, luts = 0;
        for (int slot = 0; slot < LBLK_SLOTS_PER_LAB; ++slot) {
            CDB_ATOM_NODE* atom = labs->get_lab_slots(lab)[slot];
            if (!atom) continue;
            question.place(slot, atom);
            ++cells;
            luts += atom->is_lcell_comb();
            locked += labs->is_locked_atom(atom);
        }
        ASSERT_TRUE(LBLK_LAB().apply(question, {2, {}, 0xFFFF, 0xFFFF})) << "LAB " << lab;
        empty += cells == 0;
        full += luts >= 14;
        frozen += !labs->is_lab_modifiable(lab);
    }
    EXPECT_TRUE(empty && full) << empty << " empty, " << full << " full";
    EXPECT_EQ(frozen, 1);
    EXPECT_EQ(locked, 1);
}

// Else a comparison of outputs would prove little.
TEST_P(ATOM_SAMPLE, faults_show_outside) {
    ATOM_DESIGN design(GetParam());
    make_atom_sample(design, 1000, 1);
    ATOM_SIMULATOR before(design.netlist());
    int faults = 0, found = 0;
    for (CDB_ATOM_NODE* lut : design.netlist()->nodes(CDB_TRAVERSE::FLAT)) {
        // Cells with a carry input are left out, and of the rest only ids divisible by 4 are
        // tried, which keeps the number of simulations down.
        if (!lut->is_lcell_comb() || lut->get_input_term_by_type(DB_CIN) || lut->get_id() % 4) continue;
        const unsigned long long mask = lut->get_lutmask();
        // Inputs address the mask by their complements, so the entry for all zeros is the topmost
        // one.
        design.utility()->set_lutmask(lut, mask ^ 1ull << 63, 0, true);  // with all inputs at 0
        ++faults;
        found += !find_difference(before, design.netlist()).empty();
        // Each fault is taken back before the next, so none can hide or help another; the last
        // check shows that nothing stayed.
        design.utility()->set_lutmask(lut, mask, 0, true);
    }
    EXPECT_GT(faults, 20);
    // Nine in ten, rounded down: of 25 faults 22 have to show.
    EXPECT_GE(found, faults * 9 / 10);
    EXPECT_EQ(find_difference(before, design.netlist()), "");
}

}  // namespace
