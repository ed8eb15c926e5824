/*
 * Describes by hand a two-table rewrite of a small cone and checks what KORA_SOLN does to the
 * netlist and the labs with it. Tests call begin() once the netlist is complete, open a
 * KORA_TRIAL, then call implement() and, where needed, commit(). A trial that isn't kept takes the
 * changes back when it ends, so several solutions can be tried on one netlist.
 */
#include "fitter/kora/resyn/kora_soln.h"

#include <filesystem>

#include "fitter/kora/h/kora_trial.h"
#include "fitter/kora/h/kora_verify.h"
#include "host/atoms/cdb_lutmask.h"
#include "host/fitter/fitter_labmgr.h"
#include "host/simulate/atom_simulator.h"
#include "tests/fitter/kora/support/kora_snapshot.h"
#include "tests/fitter/kora/support/trick_fixture.h"
#include "tests/restart_with_settings.h"
#include "tests/scratch_folder.h"

namespace {

unsigned long long get_mask(const char* equation) {
    CDB_LUTMASK mask;
    mask.set_equation(equation, true);
    return mask.get_value();
}

int get_lab(CDB_ATOM_NODE* atom) {
    return KORA_DESIGN::Get()->GetAtomClusterID(atom, nullptr, nullptr);
}

// (a & b) & !c, to become a & (b & !c).
class KORA_SOLN_TEST : public TRICK_FIXTURE {
protected:
    // Signals are numbered with the inputs first, a, b and c as 0 to 2, then the tables from 3 in
    // the order added. The last table's {0, 4} thus reads a and the second table. Bits set in
    // flipped_bits invert entries of that second table, to get a wrong solution on purpose.
    std::unique_ptr<KORA_SOLN> make_solution(unsigned long long flipped_bits = 0) {
        auto soln = std::make_unique<KORA_SOLN>(std::vector{root, inner}, 0, 0, 0);
        soln->add_input(a->get_own_oterm(), input(inner, DB_DATAA), -1, 10, 0, 0);
        soln->add_input(b->get_own_oterm(), input(inner, DB_DATAB), -1, 500, 0, 0);
        // The 4 has to match the boundary port id that begin() sets on this same pin of root.
        soln->add_input(c->get_own_oterm(), input(root, DB_DATAB), 4, 500, 0, 0);
        soln->add_lut({0, 1}, get_mask("A | B"), 0);  // nothing reads it
        soln->add_lut({1, 2}, get_mask("A & !B") ^ flipped_bits, 400);
        soln->add_lut({0, 4}, get_mask("A & B"), 0);
        return soln;
    }
    void begin(KORA_STRATEGY_TYPE stage = KORA_POST_APL_BLE) {
        add_partition(y);
        TRICK_FIXTURE::begin(stage);
        input(root, DB_DATAB)->set_boundary_port_id(4);
    }

    CDB_ATOM_NODE* a = launch("a", 12, 12);
    CDB_ATOM_NODE* b = launch("b");
    CDB_ATOM_NODE* c = launch("c");
    CDB_ATOM_NODE* inner = near(d.lut("g", "A & B", {a, b}));
    CDB_ATOM_NODE* root = near(d.lut("f", "A & !B", {inner, c}));
    CDB_ATOM_NODE* y = latch("y", root);
};

TEST_F(KORA_SOLN_TEST, the_latest_signals_get_the_last_ports) {
    begin();
    ATOM_SIMULATOR before(d.netlist());
    const auto soln = make_solution();
    KORA_TRIAL trial;
    ASSERT_TRUE(soln->implement());
    soln->commit();
    trial.keep();

    EXPECT_EQ(count_luts(), 2);
    CDB_ATOM_NODE* new_root = driver(y, DB_DATAIN);
    // The smaller number gets the later port: a was added with 10 and the inner table with 400, so
    // a takes DB_DATAF.
    EXPECT_EQ(driver(new_root, DB_DATAF), a);
    CDB_ATOM_NODE* new_inner = driver(new_root, DB_DATAE);
    EXPECT_EQ(driver(new_inner, DB_DATAE), b);
    EXPECT_EQ(driver(new_inner, DB_DATAF), c);
    // c now enters at the inner table, so its boundary port id has to move to that pin.
    EXPECT_EQ(input(new_inner, DB_DATAF)->get_boundary_port_id(), 4);
    EXPECT_EQ(new_inner->get_x(), 2);
    EXPECT_EQ(soln->lab_to_legalize(), -1);
    EXPECT_EQ(find_difference(before, d.netlist()), "");
}

TEST_F(KORA_SOLN_TEST, names_its_labs_frees_the_old_slots_and_can_be_undone) {
    // A second reader keeps inner in use, so it must hold its slot and survive commit(), while
    // root gives up its own.
    latch("other", inner);
    begin(KORA_POST_QUENCH);
    const int lab = get_lab(root);
    const KORA_SNAPSHOT before = take_snapshot();
    {
        // The trial ends with this block without keep(), so even a committed solution has to be
        // undone completely.
        const auto soln = make_solution();
        KORA_TRIAL trial;
        ASSERT_TRUE(soln->implement());
        EXPECT_EQ(soln->lab_to_legalize(), lab);
        EXPECT_THAT(soln->get_aux_legalize_labs(), testing::ElementsAre(get_lab(a)));
        EXPECT_EQ(get_lab(root), -1);
        EXPECT_EQ(get_lab(inner), lab);
        soln->commit();
        EXPECT_FALSE(KORA_AMU::Get()->is_deleted_node(inner));
    }
    EXPECT_EQ(compare_snapshots(before, take_snapshot()), "");
}

TEST_F(KORA_SOLN_TEST, a_table_that_will_be_deleted_makes_room_at_once) {
    begin(KORA_POST_QUENCH);
    const auto soln = make_solution();
    KORA_TRIAL trial;
    ASSERT_TRUE(soln->implement());
    // Without a second reader inner leaves its lab in implement() already, not only in commit().
    EXPECT_EQ(get_lab(inner), -1);
}

TEST_F(KORA_SOLN_TEST, the_partners_of_replaced_tables_lose_their_symbols) {
    CDB_ATOM_NODE* partners[] = {d.lut("p", "!A", {a}), d.lut("q", "!A", {b})};
    d.outputs("z", {partners[0], partners[1]});
    int ale = 0;
    // Each pair shares one ALE, the replaced cell in the first half and its partner in the second,
    // so ale moves on only after the second put().
    for (const auto& [cell, partner] : {std::pair{inner, partners[0]}, {root, partners[1]}}) {
        d.put(cell, 2, 2, LBLK_FRAGS_PER_ALE * ale);
        d.put(partner, 2, 2, LBLK_FRAGS_PER_ALE * ale++ + LBLK_FRAGS_PER_ALE / 2);
    }
    for (CDB_ATOM_NODE* ff : {a, b, c, y}) d.put(ff, 2, 2, LBLK_FRAGS_PER_ALE * ale++ + 1);
    begin(KORA_POST_QUENCH);
    for (CDB_ATOM_NODE* lut : {inner, root, partners[0], partners[1]})
        d.fitter()->get_lab_mgr()->restore_slm_data(lut, {});

    const auto soln = make_solution();
    KORA_TRIAL trial;
    ASSERT_TRUE(soln->implement());
    for (CDB_ATOM_NODE* partner : partners) EXPECT_FALSE(KORA_DESIGN::Get()->lut_is_slm(partner));
}

TEST_F(KORA_SOLN_TEST, one_wrong_entry_of_a_table_ends_the_process) {
    begin();
    // Each entry inverts 16 of the 64 mask bits. "A & B" turns the table A & !B into plain A, and
    // "A & !B" turns it into constant 0.
    for (const char* entry : {"A & B", "A & !B", "!A & B", "!A & !B"}) {
        const auto soln = make_solution(get_mask(entry));
        EXPECT_DEATH(soln->implement(), "kora_verify.cpp, [0-9]+: ret") << entry;
    }
    // Single bits too, of which the table's open pins choose one.
    for (const int bit : {0, 1, 2, 3, 60, 61, 62, 63})
        EXPECT_DEATH(make_solution(1ull << bit)->implement(), ": ret") << bit;
    EXPECT_FALSE(KORA_VERIFY(0).verify({}, {root}));
}

class KORA_SOLN_FEEDBACK : public KORA_SOLN_TEST {
protected:
    // Root drives a's data input, and the rewrite lets a feed root directly, where it went through
    // inner before. That is a new direct loop through a register.
    bool implement_with_feedback() {
        d.connect(a, DB_DATAIN, root);
        begin();
        KORA_TRIAL trial;
        return make_solution()->implement();
    }
};

TEST_F(KORA_SOLN_FEEDBACK, is_refused) {
    EXPECT_FALSE(implement_with_feedback());
}

TEST_F(KORA_SOLN_FEEDBACK, can_be_allowed) {
    if (!restart_with_settings("kora_resyn_reject_new_qfbk = off")) return;
    EXPECT_TRUE(implement_with_feedback());
}

TEST_F(KORA_SOLN_TEST, only_the_dumps_of_a_committed_solution_stay) {
    if (!restart_with_settings("kora_verify_write_verilog = on")) return;
    const SCRATCH_FOLDER folder;
    std::filesystem::current_path(folder.path());
    begin();
    const unsigned id = root->get_id();
    // The dropped solution comes first and its trial is undone, so the second one meets the same
    // root. The expected names start with 002 because the first used up a number, though its files
    // are gone.
    for (const bool is_accepted : {false, true}) {
        const auto soln = make_solution();
        KORA_TRIAL trial;
        soln->implement();
        if (is_accepted) soln->commit();
    }
    std::vector<std::string> files;
    for (const auto& file : std::filesystem::directory_iterator("vdump"))
        files.push_back(file.path().filename());
    EXPECT_THAT(files, testing::UnorderedElementsAre(stl_sprintf("002_%010d_orig.v", id),
                                                     stl_sprintf("002_%010d_kora.v", id)));
    EXPECT_THAT(folder.read(stl_sprintf("vdump/002_%010d_kora.v", id)), testing::HasSubstr("module kora"));
}

}  // namespace
