/*
 * Runs the debugging helpers on a small placed design and compares the lines they print and the
 * files they write with the expected text. The fixture moves into a scratch folder, builds and
 * places the atoms, starts the stage and only then opens the session, after which the tests call
 * free functions that find the design by themselves. Printed lines are collected in m_lines, and
 * taking them empties the collection, so each check sees what was printed since the one before.
 * One test works without the fixture to see how the helpers answer when there is no design.
 */
#include "fitter/kora/h/kora_debug.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "host/fitter/fitter_labmgr.h"
#include "host/samples/atom_design.h"
#include "tests/fitter/kora/support/debug_lines.h"
#include "tests/fitter/kora/support/kora_session.h"
#include "tests/scratch_folder.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;
using testing::Not;
using testing::StartsWith;

// Atoms 3 to 5: a register, a LUT with two tied inputs, and in a frozen LAB a register of another clock.
class KORA_DEBUG_VIEWS : public testing::Test {
protected:
    KORA_DEBUG_VIEWS() {
        // The dumps are written under relative names, so the folder must be the current one before
        // a test asks for them.
        std::filesystem::current_path(m_folder.path());
        CDB_ATOM_NODE* clock = m_design.clock("clk", 2000);
        reg = m_design.reg("r~rtinv", m_design.input("a"), {clock});
        lut = m_design.lut("f~RTM", "A & B & !C", {reg, ATOM_SIGNAL::vcc(), ATOM_SIGNAL::gnd()});
        far = m_design.reg("far", lut, {});
        m_design.connect(far, DB_CLOCK, m_design.clock("other", 3000));
        m_design.output("y", far);
        m_design.set_grid(12, 12);
        m_design.put(lut, 1, 2, 0);
        m_design.put(reg, 1, 2, 10);
        m_design.put(far, 2, 2, 1);
        m_design.freeze_lab_of(far);
        m_design.begin_stage(KORA_POST_QUENCH);
        m_session = std::make_unique<KORA_SESSION>(KORA_POST_QUENCH);
        // Throws away what the set-up printed, so that the tests can compare whole outputs.
        m_lines.take();
    }

    int lab_of(CDB_ATOM_NODE* atom) { return m_session->design()->GetAtomClusterID(atom, nullptr, nullptr); }
    // Takes input ports only. From such a node the fan-in leads to the wire that arrives at the
    // atom, and the fan-out to the edges inside it.
    TDB_NODE* node_of(CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port) {
        return m_session->timing()->get_tdb_node_from_iterm(atom->get_input_term_by_type(port));
    }

    // Members are destroyed in reverse order: the session goes before the design it looks at, and
    // the folder goes last.
    SCRATCH_FOLDER m_folder;
    ATOM_DESIGN m_design;
    DEBUG_LINES m_lines;
    std::unique_ptr<KORA_SESSION> m_session;
    CDB_ATOM_NODE *reg, *lut, *far;
};

TEST(KORA_DEBUG, without_a_design_says_what_is_missing) {
    DEBUG_LINES lines;
    EXPECT_EQ(kora_get_atom_netlist(), nullptr);
    EXPECT_EQ(kora_get_tdb_node_by_id(0), nullptr);
    EXPECT_FALSE(kora_is_ble_netlist_legal());
    kora_show_atom_by_id(1);
    kora_show_lab_by_id(0);
    kora_dump_labs(true);
    kora_dump_atom_netlist("file");
    // ElementsAre fixes the number and order of the lines, so a helper that printed more than its
    // one message would fail here.
    EXPECT_THAT(lines.take(),
                ElementsAre("No facade", "Not Found", "No facade", "No facade", "Cannot get CHIP_DB"));
}

TEST_F(KORA_DEBUG_VIEWS, shows_an_atom_with_its_terminals_and_loads) {
    const int node = int(node_of(lut, DB_DATAA)->get_id());
    EXPECT_EQ(kora_get_tdb_node_by_id(node), node_of(lut, DB_DATAA));
    EXPECT_EQ(kora_get_tdb_node_by_id(-1), nullptr);

    // Coordinates are rounded to the nearest integer: 3.4 becomes 3 and 7.6 becomes 8, where
    // cutting off the fraction would give 7.
    lut->set_placement(3.4f, 7.6f);
    kora_show_atom_by_id(kora_get_atom_id(lut));
    const std::vector<std::string> lines = m_lines.take();
    EXPECT_THAT(lines[0], MatchesRegex(R"(Atom: 4  \(LUT\)  .*f~RTM \[3, 8\] \{)"));
    EXPECT_EQ(lines[2], "    dataa  src: 3 tdb_node_id: " + std::to_string(node));
    // Tied inputs have no source atom with an id. The one tied to VCC shows -2 and the one tied to
    // ground -3, while an unconnected input shows -1.
    EXPECT_THAT(lines[3], StartsWith("    datab  src: -2 "));
    EXPECT_THAT(lines[4], StartsWith("    datac  src: -3 "));
    EXPECT_THAT(lines, Contains(StartsWith("    combout  num_fanout: 1 tdb_node_id: ")));

    // One negative coordinate is enough for the atom to count as unplaced, so both are shown as
    // -1.
    reg->set_placement(2, -1);
    kora_show_atom_fanout_by_id(3);
    EXPECT_THAT(m_lines.take(),
                ElementsAre(MatchesRegex(R"(Atom: 3  \(FF\)  .* \[-1, -1\] \{)"), "  Oterms {",
                            "    q  num_fanout: 1 {", "      4 (dataa)", "    }", "  }", "}"));
}

TEST_F(KORA_DEBUG_VIEWS, shows_the_timing_edges_within_an_atom) {
    TDB_EDGE* edge = *node_of(reg, DB_DATAIN)->begin_fanout();
    // The four delays differ so that their order can be checked. The listing prints the third one
    // before the second: 4, 1, 3, 2 appears as 4 3 1 2.
    edge->set_4_delays(4, 1, 3, 2);
    kora_show_atom_timing_by_id(3);
    EXPECT_THAT(
        m_lines.take(),
        testing::IsSupersetOf({stl_sprintf("    Node %d (d) {", edge->get_src_node_id()),
                               stl_sprintf("      Edge %10d: dst_node: %10d : [    4     3     1     2]",
                                           edge->get_id(), edge->get_dst_node_id()),
                               std::string("  Burried Nodes {"),
                               stl_sprintf("    Node %d {", edge->get_dst_node_id())}));

    // This atom is made after the session has been opened and has no timing cell, so its header is
    // followed by a message instead of nodes. It is deleted again to leave the design as it was.
    CDB_ATOM_NODE* untimed = m_design.utility()->create_atom(CDB_ATOM_TYPE_LCELL, DB_COMB_OUT, lut, "new");
    kora_show_atom_timing(untimed);
    EXPECT_THAT(m_lines.take(), ElementsAre(StartsWith("Atom: "), "No TDB_CELL found."));
    m_design.utility()->delete_atom(untimed);
}

TEST_F(KORA_DEBUG_VIEWS, shows_labs_and_tells_whether_they_are_legal) {
    // A LAB that can't be modified gets its header line and no slots.
    kora_show_lab_by_id(lab_of(far));
    EXPECT_THAT(m_lines.take(), ElementsAre(stl_sprintf("LAB: %d  LOC: 2 2  MODIFIABLE: 0", lab_of(far))));
    kora_show_lab_by_id(lab_of(lut));
    EXPECT_THAT(m_lines.take(), testing::IsSupersetOf({"SLOT 0  : Atom 4 (LUT)", "    datab  src: -1",
                                                       "SLOT 10 : Atom 3 (FF) ", "SLOT 59 : EMPTY"}));
    kora_show_lab_by_id(-1);
    EXPECT_THAT(m_lines.take(), IsEmpty());

    EXPECT_TRUE(kora_is_ble_netlist_legal());
    // Puts the LUT into its slot again under a fragment meant for a register. That makes its LAB
    // illegal, and one illegal LAB is enough to make the whole netlist illegal.
    m_design.fitter()->get_lab_mgr()->add_atom_to_slot(lut, lab_of(lut), 0, /*a register's fragment=*/1);
    EXPECT_FALSE(kora_is_lab_legal(lab_of(lut)));
    EXPECT_FALSE(kora_is_ble_netlist_legal());
}

TEST_F(KORA_DEBUG_VIEWS, shows_single_values) {
    // A null terminal prints nothing, so the four calls leave three lines. The mask shown is that
    // of A alone, because B is tied to 1 and C to 0 in A & B & !C.
    kora_show_oterm_name(nullptr);
    kora_show_oterm_name(far->get_own_oterm());
    kora_show_iterm_name(far->get_input_term_by_type(DB_DATAIN));
    kora_show_lutmask(lut);
    EXPECT_THAT(m_lines.take(),
                ElementsAre(MatchesRegex("oterm name: .*far.*"), MatchesRegex("iterm name: .*far.*"),
                            "LUTMASK: 1010101010101010"));

    // No clock of the design belongs to domain 77, so the first call prints nothing and both lines
    // come from the default domain, which takes in both registers.
    TDC_INCR_WNS_DOMAIN all, none = {77, 77};
    kora_show_netlist_clock_skew(&none);
    kora_show_netlist_clock_skew(&all);
    EXPECT_THAT(m_lines.take(), ElementsAre(HasSubstr("rtinv|clk: skew"), HasSubstr("far|clk: skew")));

    // The register with ~rtinv in its name counts as retimed. The LUT with ~RTM, the plain
    // register and a null pointer do not.
    EXPECT_TRUE(kora_atom_was_retimed(reg));
    for (CDB_ATOM_NODE* atom : {lut, far, static_cast<CDB_ATOM_NODE*>(nullptr)})
        EXPECT_FALSE(kora_atom_was_retimed(atom));
}

TEST_F(KORA_DEBUG_VIEWS, dumps_go_to_numbered_files) {
    // One edge is a wire between two atoms and the other lies inside an atom, behind its clock
    // pin. Their delays differ, so that each dump shows which edges it took in.
    TDB_EDGE* wire = *node_of(lut, DB_DATAA)->begin_fanin();
    TDB_EDGE* clock = *node_of(far, DB_CLOCK)->begin_fanout();
    wire->set_4_delays(40, 10, 30, 20);
    clock->set_4_delays(4, 1, 3, 2);
    kora_dump_tdb_graph();
    kora_dump_tdb_graph();
    kora_dump_clock_skews();
    kora_dump_ic_delays();
    kora_dump_labs(true);
    kora_dump_labs(false);
    kora_dump_atom_netlist("atoms");
    EXPECT_THAT(m_lines.take(), Contains("Wrote file kora_dump_tdb_graph_2.txt"));

    EXPECT_THAT(m_folder.read("kora_dump_tdb_graph_1.txt"),
                testing::AllOf(HasSubstr(stl_sprintf(
                                   "EDGE %-3d  delay: 40 30 10 20   (%d -> %d)  (r~rtinv|q -> f~RTM|dataa)\n",
                                   wire->get_id(), wire->get_src_node_id(), wire->get_dst_node_id())),
                               HasSubstr("((dangling) -> r~rtinv|d)")));
    // Skews are printed in the order in which they were set, 4 1 3 2, unlike the delays in the
    // other dumps.
    EXPECT_THAT(m_folder.read("kora_dump_clock_skews_1.txt"),
                HasSubstr(stl_sprintf("EDGE %d  Skews: 4 1 3 2  far|clk\n", clock->get_id())));
    // The clock edge would begin with 4 and 3 here. Its absence shows that edges inside an atom
    // are left out.
    EXPECT_THAT(m_folder.read("kora_dump_ic_delay_1.txt"),
                testing::AllOf(HasSubstr("delay: [   40    30    10    20] (3/10:0 -> 4/12:0)\n"),
                               Not(HasSubstr("[    4     3"))));
    // The frozen LAB's header is followed directly by the next LAB, so its slots are left out even
    // when slots are asked for.
    EXPECT_THAT(m_folder.read("dump_labs_1.txt"),
                testing::AllOf(HasSubstr("LOC: 1 2  MODIFIABLE: 1\nSLOT 0  : Atom 4 (LUT)\n"),
                               HasSubstr("LOC: 2 2  MODIFIABLE: 0\nLAB: ")));
    EXPECT_THAT(m_folder.read("dump_labs_2.txt"),
                testing::AllOf(HasSubstr("LOC: 1 2"), Not(HasSubstr("SLOT"))));
    EXPECT_THAT(m_folder.read("atoms"), HasSubstr("f~RTM"));
}

TEST_F(KORA_DEBUG_VIEWS, a_dump_that_cant_be_written_is_not_called_written) {
    // Two ways to fail: a directory of that name keeps the file from being opened, while /dev/full
    // can be opened but refuses the data, so that failure shows only on writing. The LAB listing
    // then goes to the debug lines instead.
    std::filesystem::create_directory("dump_labs_1.txt");
    std::filesystem::create_symlink("/dev/full", "kora_dump_ic_delay_1.txt");
    kora_dump_labs(true);
    kora_dump_ic_delays();
    const std::vector<std::string> lines = m_lines.take();
    EXPECT_THAT(lines, testing::IsSupersetOf({"SLOT 0  : Atom 4 (LUT)", "Cannot write file dump_labs_1.txt",
                                              "Cannot write file kora_dump_ic_delay_1.txt"}));
    EXPECT_THAT(lines, Not(Contains(StartsWith("Wrote"))));
}

}  // namespace
