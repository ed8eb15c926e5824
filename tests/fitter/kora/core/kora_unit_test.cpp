// Every command of the tester, through the function that the host calls.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "fitter/kora/h/kora.h"
#include "host/common/hdb.h"
#include "host/fitter/fitter_labmgr.h"
#include "host/fitter/fitter_placement_check.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "host/simulate/atom_simulator.h"
#include "tests/fitter/kora/support/debug_lines.h"
#include "tests/fitter/kora/support/kora_session.h"
#include "tests/fitter/kora/support/kora_snapshot.h"
#include "tests/fitter/kora/support/temporary_settings.h"
#include "tests/scratch_folder.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::Not;
using testing::StartsWith;
using LINES = std::vector<std::string>;

// Runs commands as the host does. The tester behind `kora_unit_run_cmd` is shared state that
// outlasts a call, so the destructor ends it with the postlude while `m_design` still exists.
class TESTER : public testing::Test {
protected:
    TESTER() { std::filesystem::current_path(m_folder.path()); }
    ~TESTER() override { kora_unit_run_cmd("vpr_postlude"); }

    // What the command says, its echo left out.
    LINES run(const std::string& line) {
        // Drops what earlier calls have left, so that the result belongs to this command.
        m_lines.take();
        kora_unit_run_cmd(line.c_str());
        LINES lines = m_lines.take();
        // The first command also starts the tester, and what that prints comes before the echo.
        // Without an echo the test fails and all lines are returned.
        const auto echo = std::ranges::find(lines, "CMD: " + line);
        EXPECT_NE(echo, lines.end());
        return echo == lines.end() ? lines : LINES(echo + 1, lines.end());
    }

    // Works only between the first command and the postlude, as there is no design object outside
    // that span.
    static KORA_TDB_API* timing() { return KORA_DESIGN::Get()->m_tdb_api; }

    SCRATCH_FOLDER m_folder;
    ATOM_DESIGN m_design;
    DEBUG_LINES m_lines;
};

// r and its twin r2 feed f and g, which feed registers. There is a box that may not be changed.
class KORA_UNIT_COMMANDS : public TESTER {
protected:
    // r and r2 share their input and clock, so either can replace the other without a change in
    // function. The table "idle" has no loads and can be removed freely.
    KORA_UNIT_COMMANDS() {
        const ATOM_CONTROLS controls = {m_design.clock("clk", 1000)};
        CDB_ATOM_NODE* pin = m_design.input("a");
        r = m_design.reg("r", pin, controls);
        r2 = m_design.reg("r2", pin, controls);
        f = m_design.lut("f", "!A", {r});
        g = m_design.lut("g", "A & B", {r, r2});
        m_design.lut("idle", "A", {r2});
        qf = m_design.reg("qf", f, controls);
        m_design.output("y", qf);
        m_design.output("z", m_design.reg("qg", g, controls));
        m_design.enter("box");
        CDB_ATOM_NODE* inner = m_design.reg("inner", m_design.lut("table", "!A", {pin}), controls);
        m_design.leave();
        m_design.output("w", inner);
        // Coordinates run from 0 to 11, the limits named in the messages about the grid.
        m_design.set_grid(12, 12);
        m_design.begin_stage(KORA_POST_QUENCH);
        // Closes the netlist of the box to edits, which is why commands on "box|inner" and
        // "box|table" are refused.
        inner->get_parent_netlist()->set_modifiable(false);
    }

    static CDB_ATOM_ITERM* input(CDB_ATOM_NODE* atom) {
        return atom->get_input_term_by_type(atom->is_ff() ? DB_DATAIN : DB_DATAA);
    }
    // Gives null for an input that nothing drives.
    static CDB_ATOM_NODE* source(CDB_ATOM_NODE* atom) {
        const CDB_ATOM_OTERM* oterm = input(atom)->get_source(CDB_TRAVERSE::LOCAL);
        return oterm ? oterm->get_my_node() : nullptr;
    }
    int size() { return m_design.netlist()->size(CDB_TRAVERSE::FLAT); }
    FITTER_LABMGR* labs() { return m_design.fitter()->get_lab_mgr(); }
    // Returns the LAB, the ALE and the fragment. An atom that is in a LAB but has no seat there
    // yet gives -1 for the last two.
    std::tuple<int, int, int> seat(CDB_ATOM_NODE* atom) {
        int ale = 0, frag = 0;
        const int lab = labs()->get_atom_lab(atom, &ale, &frag);
        return {lab, ale, frag};
    }

    CDB_ATOM_NODE *r, *r2, *f, *g, *qf;
};

// A postlude without a tester is silent. With a blank behind it the word is no postlude but an
// unknown command, which starts a tester all the same. The loop uses this to see which stage each
// setting selects.
TEST_F(KORA_UNIT_COMMANDS, a_tester_lives_from_the_first_line_to_the_postlude) {
    kora_unit_run_cmd("vpr_postlude");
    EXPECT_THAT(m_lines.take(), IsEmpty());
    const std::pair<const char*, KORA_STRATEGY_TYPE> stages[] = {
        {"", KORA_POST_QUENCH}, {"kora_apl_ble", KORA_POST_APL_BLE}, {"kora_pre_apl", KORA_PRE_APL_BLE}};
    for (const auto& [name, stage] : stages) {
        cfg_set_value("kora_stgy", name);
        EXPECT_THAT(run("vpr_postlude "), ElementsAre("Unrecognized command: vpr_postlude"));
        EXPECT_EQ(KORA_DESIGN::Get()->m_strategy, stage);
        kora_unit_run_cmd("vpr_postlude");
        EXPECT_EQ(KORA_DESIGN::Get(), nullptr);
    }
}

// Each row pairs a line with its full answer. Some numbers lie just past a limit: 4294967297 is
// 2^32 + 1, which would turn into a valid count of 1 if cut to 32 bits, and 0x10000000000000000 is
// 2^64, one more than a mask can hold. The design is compared after each row, so a command that
// fails halfway must not leave a partial edit.
TEST_F(KORA_UNIT_COMMANDS, a_bad_command_is_named_and_changes_nothing) {
    const std::pair<const char*, LINES> rows[] = {
        {"", {}},
        {"%s%n", {"Unrecognized command: %s%n"}},
        {"DUMP_LOCS", {"Unrecognized command: DUMP_LOCS"}},
        {"marker", {"Bad word \"\" in marker, expected get, goto or free"}},
        {"marker goto", {"No marker is held in marker goto"}},
        {"marker free", {"No marker is held in marker free"}},
        {"tim_connect", {"Src oterm not found in connect"}},
        {"tim_connect f|dataa g|dataa", {"Src oterm not found in connect"}},
        {"tim_connect r|q %n", {"No timing node is named %n", "Dst iterm not found in connect"}},
        {"tim_connect box|inner|q f|dataa", {"Atoms are in different netlists in connect"}},
        {"tim_disconnect r|q", {"Iterm not found in disconnect"}},
        {"tim_disconnect box|inner|d", {"Atom is not modifiable in disconnect"}},
        {"undup r", {"Atom not found in undup"}},
        {"undup r %s", {"No atom is named %s", "Atom not found in undup"}},
        {"undup r r", {"Atoms are the same in undup"}},
        {"undup r f", {"Second atom has no such oterm in undup"}},
        {"undup a clk", {"Atom is no LUT or register with one oterm in undup"}},
        {"dup_undup", {"Atom not found in dup_undup"}},
        {"dup_undup idle", {"Atom has no location in dup_undup"}},
        {"dup_undup y", {"Oterm not found in dup_undup"}},
        {"dup_undup f 4294967297",
         {"Number 4294967297 is out of range, expected -1000000 to 1000000", "Bad count in dup_undup"}},
        {"reg_chain y", {"Oterm not found in reg_chain"}},
        {"reg_chain f", {"Atom is no register in reg_chain"}},
        {"reg_chain box|inner", {"Atom is not modifiable in reg_chain"}},
        {"set_lutmask", {"Bad mask in set_lutmask"}},
        {"set_lutmask 0x10000000000000000 f",
         {"Number 0x10000000000000000 is out of range, expected 64 bits", "Bad mask in set_lutmask"}},
        {"set_lutmask 1", {"Atom not found in set_lutmask"}},
        {"set_lutmask 1 box|table", {"Atom is not modifiable in set_lutmask"}},
        {"set_lutmask 1 r", {"Atom is no LUT in set_lutmask"}},
        {"add_atom_to_lab", {"Atom not found in add_atom_to_lab"}},
        {"add_atom_to_lab f", {"Bad lab_id in add_atom_to_lab"}},
        {"add_atom_to_lab f 0 10 0",
         {"Bad ALE 10 and fragment 0 in add_atom_to_lab, expected 0 to 9 and 0 to 5"}},
        {"add_atom_to_lab f 0 3",
         {"Bad ALE 3 and fragment -1 in add_atom_to_lab, expected 0 to 9 and 0 to 5"}},
        {"add_atom_to_lab f 0 0 6",
         {"Bad ALE 0 and fragment 6 in add_atom_to_lab, expected 0 to 9 and 0 to 5"}},
        {"add_atom_to_lab_loc", {"Atom not found in add_atom_to_lab_loc"}},
        {"add_atom_to_lab_loc f 1", {"Bad x,y in add_atom_to_lab_loc"}},
        {"add_atom_to_lab_loc f 99 99", {"Lab not found at x,y in add_atom_to_lab_loc"}},
        {"create_lab_database many", {"Bad size in create_lab_database"}},
        {"check_legal_lab", {"Bad lab_id in check_legal_lab"}},
        {"set_loc 1", {"Bad x,y in set_loc"}},
        {"set_loc nan 1 f",
         {"Number nan is out of range, expected -1000000 to 1000000", "Bad x,y in set_loc"}},
        {"set_loc 1 2", {"Atom not found in set_loc"}},
        {"set_loc 12 1 f", {"Location 12 1 is beyond the grid, which ends at 11 11"}},
        {"set_loc 1 11.5 f", {"Location 1 11.5 is beyond the grid, which ends at 11 11"}},
        {"load_locs", {"Bad filename in load_locs"}},
        {"load_locs /", {"Cannot read file /", "Cannot open file in load_locs"}},
        {"load_fdi", {"Bad filename in load_fdi"}},
        {"load_fdi none", {"Cannot read file none", "Cannot open file in load_fdi"}},
        {"anno_ff", {"Bad delay in anno_ff"}},
        {"anno_ff 5", {"Node not found in anno_ff"}},
        {"annotate_ic_delays", {"Atom not found in annotate_ic_delays"}},
        {"tim_dup", {"Atom not found in dup_one"}},
        {"resyn_one", {"Atom not found in resyn_one"}},
        {"roll_one", {"Atom not found in roll_one"}},
        {"run_dup only_dup domain", {"Bad domain in run_dup"}},
        {"run_retime", {"Atom top|idle has no location in run_retime"}},
        {"run_khd_test move", {"Bad trick \"move\" in run_khd_test, expected dup, resyn or roll"}},
    };
    // The rows that expect an atom without a location rely on this. As the first command it also
    // starts the tester, which has to be there before the snapshot.
    run("set_loc -1 -1 idle");
    run("pre_report");
    const KORA_SNAPSHOT before = take_snapshot();
    for (const auto& [line, answer] : rows) {
        EXPECT_EQ(run(line), answer) << line;
        EXPECT_EQ(compare_snapshots(before, take_snapshot()), "") << line;
    }
    // These answers go on after the part that is checked, so only their beginnings are compared.
    for (const char* line : {"add_atom_to_lab f -1", "add_atom_to_lab f 99999", "check_legal_lab 99999"})
        EXPECT_THAT(run(line),
                    ElementsAre(StartsWith("No LAB has the number"), StartsWith("Bad lab_id in ")));
}

// Going back to the marker doesn't release it, so one marker serves all five edits, and each
// starts from the state in `before`. An edit must first show a difference, or the comparison after
// the undo would prove nothing.
TEST_F(KORA_UNIT_COMMANDS, a_marker_undoes_edits_and_keeps_tricks_away) {
    for (const char* taint_mode : {"off", "on"}) {
        cfg_set_value("kora_use_tdc_taint", taint_mode);
        run("marker get");
        EXPECT_THAT(run("marker get"), ElementsAre("A marker is held already in marker get"));
        const KORA_SNAPSHOT before = take_snapshot();
        for (const char* edit : {"tim_disconnect f|dataa", "tim_connect r2|q f|dataa", "undup r r2",
                                 "dup_undup f 2", "reg_chain r 3"}) {
            run(edit);
            run("post_report");
            EXPECT_NE(compare_snapshots(before, take_snapshot()), "") << edit;
            run("marker goto");
            run("post_report");
            EXPECT_EQ(compare_snapshots(before, take_snapshot()), "") << edit;
        }
        // The refusal has to be the whole answer, so the trick may not start its work and then
        // stop.
        for (const std::string trick : {"run_dup", "run_bdup", "run_resyn", "run_rdup", "run_khd_test",
                                        "dup_one", "tim_dup", "resyn_one", "roll_one"})
            EXPECT_THAT(run(trick + " f"), ElementsAre("Cannot run " + trick + " while a marker is held"));
        run("marker free");
        // Ends the tester, so that the next round starts a new one under the other setting.
        kora_unit_run_cmd("vpr_postlude");
    }
}

// "tim_undup" removes the atom named first and gives its loads to the second. Here r and then idle
// go, which leaves the tables f, g and box|table and the registers r2, qf, qg and box|inner: the 3
// and 4 in the answer. The marker is never freed, yet the design stays two atoms smaller after the
// postlude.
TEST_F(KORA_UNIT_COMMANDS, the_postlude_keeps_the_edits_of_a_marker_that_is_still_held) {
    const int size_before = size();
    run("marker get");
    run("tim_undup r r2");
    EXPECT_THAT(run("reg_chain r"), Contains("Atom not found in reg_chain"));
    EXPECT_THAT(run("tim_connect r|q f|dataa"), Contains("Src oterm not found in connect"));
    run("tim_undup idle f");
    EXPECT_THAT(run("run_retime"), Contains("COMBS: 3      FFS: 4    "));
    kora_unit_run_cmd("vpr_postlude");
    EXPECT_EQ(size(), size_before - 2);
}

TEST_F(KORA_UNIT_COMMANDS, between_two_lines_the_timing_graph_is_that_of_the_netlist) {
    cfg_set_value("kora_use_tdc_taint", "on");
    // Read beforehand, as r no longer exists after the command.
    const unsigned id = r->get_id();
    run("tim_undup r r2");
    EXPECT_EQ(timing()->m_tdb_netlist->get_cell_from_atom_node_id(id), nullptr);
}

// The first twin is removed, so "twin" means the second one when 7 7 is set. After the undo the
// name means the first again, which gets 9 9. The second keeps its 7, so going back to a marker
// doesn't take back a location.
TEST_F(TESTER, of_two_atoms_with_one_name_the_first_is_meant) {
    CDB_ATOM_NODE* pin = m_design.input("a");
    CDB_ATOM_NODE* first = m_design.lut("twin", "A", {pin});
    CDB_ATOM_NODE* second = m_design.lut("twin", "A", {pin});
    m_design.output("y", m_design.lut("f", "A & B", {first, second}));
    m_design.set_grid(12, 12);
    m_design.begin_stage(KORA_POST_QUENCH);
    for (const char* line :
         {"marker get", "tim_undup twin f", "set_loc 7 7 twin", "marker goto", "set_loc 9 9 twin"})
        run(line);
    EXPECT_EQ(first->get_x(), 9);
    EXPECT_EQ(second->get_x(), 7);
}

TEST_F(KORA_UNIT_COMMANDS, connecting_a_driven_input_moves_its_timing_link_too) {
    run("tim_connect r2|q f|dataa");
    EXPECT_EQ(source(f), r2);
    const TDB_NODE* node = timing()->get_tdb_node_from_iterm(input(f));
    // Exactly one link may remain. The one from r has to go when that from r2 is made, or the
    // input would be timed from both.
    EXPECT_EQ(node->fanin_edges_size(), 1);
    EXPECT_EQ((*node->begin_fanin())->get_src_oterm(), r2->get_own_oterm());
    run("tim_disconnect f|dataa");
    EXPECT_EQ(source(f), nullptr);
    EXPECT_EQ(node->fanin_edges_size(), 0);
}

// The sources lie at different distances from f, so a delay left over from the previous source
// would show. After each edit the delay is noted, overwritten with 5 and worked out anew by the
// report. Both values must agree, which shows that the edit itself has already set the right
// delay.
TEST_F(KORA_UNIT_COMMANDS, a_new_link_gets_the_delay_of_its_length) {
    cfg_set_value("kora_stgy", "kora_apl_ble");
    run("create_lab_database 1");
    run("set_loc 1 1 f");
    run("set_loc 11 11 r2");
    run("set_loc 6 6 r");
    for (const char* edit : {"reg_chain r", "tim_connect r2|q f|dataa", "tim_undup r2 r"}) {
        run(edit);
        const int delay = timing()->get_annotated_delay(input(f));
        run("anno_ff 5 f|dataa");
        run("pre_report");
        EXPECT_EQ(delay, timing()->get_annotated_delay(input(f))) << edit;
    }
}

TEST_F(KORA_UNIT_COMMANDS, copies_and_their_removal_keep_the_function) {
    ATOM_SIMULATOR before(m_design.netlist());
    const int n = size();
    // The five copies stay in the design at the location of f, with names that begin with "f~",
    // while qf is fed by f itself again.
    EXPECT_THAT(run("dup_undup f 5"),
                ElementsAre(testing::AllOf(StartsWith("DUP_UNDUP TIME 1: "),
                                           EndsWith(stl_sprintf("Atoms: %d -> %d", n, n + 5)))));
    EXPECT_EQ(source(qf), f);
    EXPECT_THAT(run("dump_locs"),
                Contains(StartsWith(stl_sprintf("DUMPLOC: %.2f %.2f f~", f->get_x(), f->get_y()))).Times(5));
    // A failed attempt still counts as a run, hence the 2.
    EXPECT_THAT(run("dup_undup a"), ElementsAre("Dup failed in dup_undup", StartsWith("DUP_UNDUP TIME 2: ")));
    // r now feeds itself, so its own input is among the loads that the next command has to deal
    // with. The function survives because r2 still reads the pin and takes over the rest.
    run("tim_connect r|q r|d");  // one of its loads goes with it
    run("undup r r2");
    run("tim_undup idle f");  // has no loads
    EXPECT_EQ(source(f), r2);
    // Five copies were added, and r and idle were removed.
    EXPECT_EQ(size(), n + 3);
    EXPECT_EQ(find_difference(before, m_design.netlist()), "");
}

TEST_F(KORA_UNIT_COMMANDS, a_chain_of_registers_stands_between_a_register_and_its_loads) {
    const int n = size();
    EXPECT_THAT(run("reg_chain r 3"),
                ElementsAre(testing::AllOf(StartsWith("REG_CHAIN TIME 1: "),
                                           EndsWith(stl_sprintf("%d -> %d", n, n + 3)))));
    EXPECT_EQ(source(f), source(g));
    // From f it takes one step to the last new register, two more to the first, and a fourth to r.
    // The chain thus has exactly three registers, and g hangs on its end too.
    EXPECT_EQ(source(source(source(source(f)))), r);
    EXPECT_EQ(source(f)->get_x(), r->get_x());
    // The new registers have a location but no LAB, which retiming asks for at this stage.
    EXPECT_THAT(run("run_retime"), ElementsAre(EndsWith("has no LAB in run_retime")));
    // Without a location r2 can't be extended, so the size stays as it was.
    run("set_loc -1 -1 r2");
    run("reg_chain r2");
    EXPECT_EQ(size(), n + 3);

    // A new register is found by its name, though the names were looked up before it was made.
    run("set_loc 7 8 " + source(f)->get_instance_name()->get_short_hpath(0));
    EXPECT_EQ(source(f)->get_y(), 8);
}

TEST_F(KORA_UNIT_COMMANDS, a_mask_is_read_in_any_base) {
    EXPECT_THAT(run("set_lutmask 0xF0F0F0F0F0F0F0F0 f"),
                ElementsAre(testing::StrCaseEq("NEW LUTMASK: F0F0F0F0F0F0F0F0")));
    // The same mask in decimal. It is larger than 2^63 - 1, so it has to be read as an unsigned
    // number of 64 bits.
    run("set_lutmask 17361641481138401520 g");
    EXPECT_EQ(f->get_lutmask(), 0xF0F0F0F0F0F0F0F0);
    EXPECT_EQ(g->get_lutmask(), f->get_lutmask());
}

TEST_F(KORA_UNIT_COMMANDS, labs_can_be_built_by_hand) {
    run("create_lab_database 4");
    EXPECT_EQ(labs()->num_labs(), 4);
    // With no ALE given, g belongs to the LAB without a seat, while f gets ALE 1 and fragment 0.
    run("add_atom_to_lab g 2");
    run("add_atom_to_lab f 3 1 0");
    EXPECT_EQ(seat(g), std::tuple(2, -1, -1));
    EXPECT_EQ(seat(f), std::tuple(3, 1, 0));

    run("set_loc 4 5 f");
    run("load_clusters");
    // The next command finds this LAB at 4 5, so the fractions are cut off: rounding would turn
    // 4.7 into 5.
    labs()->set_lab_location(3, 4.7f, 5.2f, 0);
    run("add_atom_to_lab_loc r 4 5 2 1");
    EXPECT_EQ(seat(r), std::tuple(3, 2, 1));
    EXPECT_THAT(run("check_legal_lab 3"), ElementsAre("LAB 3 LEGAL"));

    run("set_loc 4 5 r");
    // Of the two atoms in LAB 3 only r now has a location, so f can get its x of 4 from nowhere
    // but the LAB. No path belongs to domain 77, so the pass has no trick to try.
    run("set_loc -1 -1 f");
    run("run_dup domain 77");  // a pass begins by taking each LAB to where its atoms are
    EXPECT_EQ(f->get_x(), 4);

    const unsigned index = f->get_location_index();
    run("assign_gid");
    EXPECT_NE(f->get_location_index(), index);
    run("dump_labs");
    EXPECT_THAT(m_folder.read("dump_labs_1.txt"), HasSubstr("LAB: 3  LOC: 4 5  MODIFIABLE: 1"));
    // LAB 3 was legal with f and r, and this seat for g makes it illegal.
    run("add_atom_to_lab g 3 4 1");
    EXPECT_THAT(run("check_legal_lab 3"), Contains("LAB 3 ILLEGAL"));
}

// Writes the dump back to a file among faulty lines and expects the same dump after loading it.
TEST_F(KORA_UNIT_COMMANDS, dumped_locations_can_be_loaded) {
    run("set_loc 1.5 2.25 f");
    // One negative coordinate is enough to leave g out of the dump.
    run("set_loc -1 3 g");
    const LINES dumped = run("dump_locs");
    EXPECT_THAT(dumped, Contains("DUMPLOC: 1.50 2.25 f"));
    EXPECT_THAT(dumped, Not(Contains(EndsWith(" g"))));
    {
        const std::string long_name(900, 'n');
        // Being local to the block, the stream is closed and its text written before the file is
        // loaded.
        std::ofstream file("locs");
        // Three lines that are skipped with a message each: an unknown name, repeated in full
        // despite its length, a number out of range and a place beyond the grid.
        file << "1 1 " << long_name << "\n1e9 1 f\n1 99 f\n";
        // Cuts off the leading "DUMPLOC:", which leaves x, y and the name.
        for (const std::string& line : dumped) file << line.substr(line.find(' ')) << "\n";
        // The "x" is no number and ends the reading without a message. Were the line behind it
        // still read, f would end up at 9 9 and the last dump would differ.
        file << "x 1 f\n9 9 f\n";
    }
    // Moves f away, so that only the file can bring it back.
    run("set_loc 5 5 f");
    EXPECT_THAT(run("load_locs locs"),
                ElementsAre("Atom not found in set_locs: " + std::string(900, 'n'),
                            StartsWith("Number 1000000000 is out"), StartsWith("Location 1 99 is beyond"),
                            stl_sprintf("Set %zu locations", dumped.size())));
    EXPECT_EQ(run("dump_locs"), dumped);
}

TEST_F(KORA_UNIT_COMMANDS, tells_whether_all_atoms_are_placed) {
    EXPECT_THAT(run("check_ble_placement"), ElementsAre("Valid BLE placement"));
    // Both the location index and the coordinates are taken from f, so nothing is left that could
    // pass for a placement.
    f->set_location_index(-1, KORA_DESIGN::NO_GID);
    run("set_loc -1 -1 f");
    EXPECT_THAT(run("check_ble_placement"),
                Contains("Invalid BLE placement: at least one atom has not been placed"));
}

TEST_F(KORA_UNIT_COMMANDS, delays_can_be_forced_and_loaded) {
    cfg_set_value("kora_stgy", "kora_apl_ble");
    run("anno_ff 250 f|dataa");
    EXPECT_EQ(timing()->get_annotated_delay(input(f)), 250);
    run("anno_ff 250 qf|d");  // behind a LUT
    EXPECT_NE(timing()->get_annotated_delay(f->get_own_oterm()->get_first_fanout(CDB_TRAVERSE::FLAT)), 250);

    run("create_lab_database 1");
    run("set_loc 3 4 r");
    run("set_loc 5 6 f");
    // A line holds the place of the source, that of the load and a delay. r and f stand at the two
    // places. The first line is refused for its number, and of the two good ones the earlier
    // counts, so 1234 is expected and not 150.
    std::ofstream("delays") << "3 4 5 6 4294967297\n3 4 5 6 1234\n3 4 5 6 150\n";
    EXPECT_THAT(run("load_fdi delays"), ElementsAre(StartsWith("Number 4294967297 is out of range")));
    // Loading only fills the table of delays. The link keeps its forced 250 until
    // "annotate_ic_delays" applies the table to f.
    EXPECT_EQ(timing()->get_annotated_delay(input(f)), 250);
    run("annotate_ic_delays f");
    EXPECT_EQ(timing()->get_annotated_delay(input(f)), 1234);
}

TEST_F(KORA_UNIT_COMMANDS, reports) {
    cfg_set_value("report_fmax_per_phase", "on");
    EXPECT_THAT(run("pre_report"), ElementsAre(StartsWith("Pre unit operation: clock clk")));
    EXPECT_THAT(run("post_report"), ElementsAre(StartsWith("Post unit operation: clock clk")));
    // These commands lack their argument and fail, but the closing report comes all the same.
    for (const char* line : {"undup", "dup_one", "resyn_one", "roll_one"})
        EXPECT_THAT(run(line).back(), StartsWith("Post unit operation")) << line;
    EXPECT_THAT(run("show_graph"), Contains(EndsWith("(r|q -> f|dataa)")));
    EXPECT_THAT(run("report_timing ; touch started"), Contains(HasSubstr("worst path from clock clk")));
    // The text behind the semicolon belongs to the argument. The current folder is the scratch
    // folder, so a command that had run would have left its file here.
    EXPECT_FALSE(std::filesystem::exists("started"));
}

TEST_F(KORA_UNIT_COMMANDS, a_stage_can_run_a_script_file) {
    const TEMPORARY_SETTINGS settings("kora_run_unit_script=script,kora_run_late_retime=on");
    // The carriage return stays part of the word and makes it an unknown command. The 1023 blanks
    // on the next line are dropped and don't split it, and the last line counts although no line
    // end follows. The script ends with the marker still held.
    std::ofstream("script") << "set_loc 3 4 idle\ndump_labs\r\n"
                            << std::string(1023, ' ') << "run_retime\nmarker get";
    EXPECT_EQ(kora(KORA_POST_QUENCH), 1);
    const LINES lines = m_lines.take();
    EXPECT_THAT(lines, IsSupersetOf({"Starting Unit Tester", "CMD: set_loc 3 4 idle",
                                     "Unrecognized command: dump_labs\r", "CMD: run_retime",
                                     "Starting kora_retime", "CMD: marker get"}));
    EXPECT_THAT(lines, Contains(StartsWith("Kora-Post: clock clk")));
}

TEST_F(KORA_UNIT_COMMANDS, a_script_file_that_cannot_be_read_is_told_without_debug_lines) {
    std::filesystem::create_directory("folder");
    // A folder exists but can't be read as a text, and it has to give the same message as a
    // missing file. The stage returns 1 in both cases.
    for (const char* file : {"missing", "folder"}) {
        const TEMPORARY_SETTINGS settings(std::string("msg_debug_level=,kora_run_unit_script=") + file);
        EXPECT_EQ(kora(KORA_POST_QUENCH), 1);
        EXPECT_THAT(m_lines.take(), Contains(StartsWith("Can't read the script " + std::string(file))));
    }
}

TEST_F(KORA_UNIT_COMMANDS, tricks_for_tables_behind_registers_and_for_high_fanout_are_reached) {
    cfg_set_value("report_fmax_per_phase", "on");
    EXPECT_THAT(run("run_bdup domain 77"), Not(Contains(StartsWith("TRY"))));
    // "only_dup" means nothing to this command: it is reported and the run goes on, while "domain"
    // is obeyed as above.
    EXPECT_THAT(run("run_bdup only_dup"),
                IsSupersetOf({StartsWith("Ignored word only_dup"), StartsWith("TRY BI-DUP")}));
    EXPECT_THAT(run("run_hfs_rdup"),
                IsSupersetOf({StartsWith("Before early rdup"), StartsWith("After early rdup")}));
}

TEST_F(KORA_UNIT_COMMANDS, rolling_gives_an_input_a_faster_pin) {
    // Starts the tester and its timing, which the next line reads.
    run("pre_report");
    const int slack = timing()->get_min_slack(f);
    run("roll_one f");
    EXPECT_GT(timing()->get_min_slack(f), slack);
}

// The only path between registers starts at the clock "launch" and ends at "latch". The table is
// put far from both registers, which makes the path slow enough for tricks to be tried. Only
// domain 1, the clock made second, leads to a try, so the end of the path decides.
TEST_F(TESTER, a_domain_is_named_by_the_clock_at_the_end_of_its_paths) {
    CDB_ATOM_NODE *launch = m_design.clock("launch", 500), *latch = m_design.clock("latch", 500);
    CDB_ATOM_NODE* from = m_design.reg("from", m_design.input("a"), {launch});
    CDB_ATOM_NODE* detour = m_design.lut("detour", "!A", {from});
    CDB_ATOM_NODE* to = m_design.reg("to", detour, {latch});
    m_design.output("y", to);
    m_design.set_grid(12, 12);
    m_design.put(from, 1, 1, 1);
    m_design.put(detour, 2, 10, 0);
    m_design.put(to, 2, 1, 1);
    m_design.begin_stage(KORA_POST_QUENCH);
    EXPECT_THAT(run("run_dup domain 0"), Not(Contains(StartsWith("TRY"))));
    EXPECT_THAT(run("run_dup domain 1"), Contains(StartsWith("TRY")));
}

TEST_F(TESTER, a_marker_undoes_retiming) {
    const TEMPORARY_SETTINGS settings("kora_run_late_retime=on");
    make_atom_sample(m_design, 300, 2);
    m_design.begin_stage(KORA_POST_QUENCH);
    run("pre_report");
    run("marker get");
    const KORA_SNAPSHOT before = take_snapshot();
    // Unlike the tricks that refuse to run while a marker is held, this command and retiming are
    // allowed, and going back must undo them both.
    EXPECT_THAT(run("run_hfs_rdup"), Not(Contains(StartsWith("Cannot run"))));
    run("run_retime");
    EXPECT_NE(compare_snapshots(before, take_snapshot()), "");
    run("marker goto");
    EXPECT_EQ(compare_snapshots(before, take_snapshot()), "");
}

// One command for the sample design. Each text in `said` must occur in at least one line of the
// output, and those in `not_said` in none.
struct TRICK_COMMAND {
    const char* line;  // "@" stands for each fifth atom in turn
    LINES said;        // in some line
    LINES not_said = {};
};

class KORA_UNIT_TRICKS : public TESTER, public testing::WithParamInterface<TRICK_COMMAND> {};

TEST_P(KORA_UNIT_TRICKS, change_the_design_but_not_its_function) {
    cfg_set_value("kora_run_late_retime", "on");
    make_atom_sample(m_design, 400, 2);
    m_design.begin_stage(KORA_POST_QUENCH);
    // The simulator and the placement check are set up before the commands run, so both have the
    // untouched design to compare with.
    ATOM_SIMULATOR before(m_design.netlist());
    const FITTER_PLACEMENT_CHECK check;

    const std::string command = GetParam().line;
    LINES commands;
    if (const size_t at = command.find('@'); at == std::string::npos) {
        commands = {command};
    } else {
        // All commands are made before the first one runs, because a trick may add or delete atoms
        // while the loop would still be walking the netlist.
        for (const CDB_ATOM_NODE* atom : m_design.netlist()->nodes(CDB_TRAVERSE::FLAT)) {
            if (atom->get_id() % 5 == 0)
                commands.push_back(
                    std::string(command).replace(at, 1, atom->get_instance_name()->get_short_hpath(0)));
        }
    }
    // A set is enough, since the test asks only whether a text occurs and not how often or in
    // which order.
    std::set<std::string> lines;
    for (const std::string& line : commands) std::ranges::copy(run(line), std::inserter(lines, lines.end()));

    const auto says = [&](const std::string& text) {
        return std::ranges::any_of(
            lines, [&](const std::string& line) { return line.find(text) != std::string::npos; });
    };
    for (const std::string& text : GetParam().said) EXPECT_TRUE(says(text)) << text;
    for (const std::string& text : GetParam().not_said) EXPECT_FALSE(says(text)) << text;
    EXPECT_EQ(check.find_fault(), "");
    EXPECT_EQ(find_difference(before, m_design.netlist()), "");
}

// Of "only_move" and "only_dup" the later one wins. A negative domain sets no limit, whereas 77
// matches no path and leaves nothing to try. Words are matched by case: "AREA" is ignored with a
// message, while "area" keeps out solutions that add no area.
const TRICK_COMMAND TRICK_COMMANDS[] = {
    {"run_dup", {"ACCEPT MOVE"}},
    {"run_dup only_move fast only_dup", {"TRY DUP", "Ignored word fast"}, {"TRY MOVE"}},
    {"run_dup domain -3 only_move", {"TRY MOVE"}, {"TRY DUP"}},
    {"run_dup domain 77", {}, {"TRY"}},
    {"run_resyn", {"ACCEPT RESYN"}},
    {"run_rdup only_dup", {"TRY RDUP"}, {"TRY MOVE"}},
    {"run_retime", {"COMBS: ", "Done running kora_retime"}},
    {"run_khd_test dup all", {"KHD CHECK PASS", "KHD UNDO PASS"}, {"KHD CHECK FAIL", "KHD UNDO FAIL"}},
    {"run_khd_test resyn all", {"KHD UNDO PASS"}, {"KHD UNDO FAIL"}},
    {"run_khd_test roll all", {"KHD CHECK PASS"}, {"KHD UNDO FAIL"}},
    {"dup_one @ only_move", {"TRY MOVE"}, {"TRY DUP", "ACCEPT", "REJECT"}},  // no timing test in this family
    {"tim_dup @ only_dup", {"TRY DUP"}, {"TRY MOVE"}},
    {"tim_dup @ fast", {"TRY MOVE", "Ignored word fast"}},
    {"resyn_one @ AREA", {"TRY RESYN", "area +0) Atom", "Ignored word AREA"}},
    {"resyn_one @ area", {"TRY RESYN"}, {"area +0) Atom"}},
};

INSTANTIATE_TEST_SUITE_P(commands, KORA_UNIT_TRICKS, testing::ValuesIn(TRICK_COMMANDS), [](const auto& info) {
    std::string name = info.param.line;
    // GoogleTest allows only letters, digits and underscores in these names, and they must differ
    // from each other. The two "resyn_one" rows still do, by the case of their last word.
    // `isalnum` needs the unsigned type, as a negative char is outside its range.
    std::ranges::replace_if(
        name, [](unsigned char c) { return !std::isalnum(c); }, '_');
    return name;
});

}  // namespace
