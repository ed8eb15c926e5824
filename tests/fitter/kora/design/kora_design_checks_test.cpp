/*
 * Checks the counters that the design view keeps for atoms and the way it judges, prints and dumps
 * LABs. Counts are entered during a session and reach the report when the session ends, so that
 * test closes one session per row before it reads the total. The LAB tests share a fixture with
 * four prepared LABs and ask for verdicts through check, which gathers debug messages and standard
 * output separately. JSON files land in the fixture's own folder, which is the current directory
 * while a test runs.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <nlohmann/json.hpp>

#include "host/atoms/amm.h"
#include "host/common/cfg.h"
#include "host/fitter/fitter_labmgr.h"
#include "host/samples/atom_design.h"
#include "host/timing/rtm.h"
#include "tests/fitter/kora/support/debug_lines.h"
#include "tests/fitter/kora/support/kora_session.h"
#include "tests/scratch_folder.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

TEST(KORA_DESIGN_CHECKS, counters_belong_to_an_atom_and_end_with_it) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL clk = d.clock("clk", 1000), x = d.input("x");
    CDB_ATOM_NODE* a = d.reg("a", x, {clk});
    CDB_ATOM_NODE* b = d.reg("b", x, {clk});
    d.begin_stage(KORA_POST_APL_BLE);
    KORA_SESSION session(KORA_POST_APL_BLE);
    KORA_DESIGN* view = session.design();
    EXPECT_EQ(view->incr_hf_cnt(a), 1);
    EXPECT_EQ(view->incr_hf_cnt(a), 2);
    EXPECT_EQ(view->incr_hf_cnt(b), 1);
    // Counts are kept per atom and clock: a goes from 5 to 6 on clock 3, b starts there at 0 and
    // reaches 1, and clock 4 reads 0 because nothing was entered for it.
    view->set_ccycle_cnt(a, 3, 5);
    view->incr_ccycle_cnt(a, 3);
    view->incr_ccycle_cnt(b, 3);
    EXPECT_EQ(view->get_ccycle_cnt(a, 3), 6);
    EXPECT_EQ(view->get_ccycle_cnt(b, 3), 1);
    EXPECT_EQ(view->get_ccycle_cnt(a, 4), 0);
    d.utility()->delete_atom(a);
    EXPECT_EQ(view->get_ccycle_cnt(a, 3), 0);  // only its address counts
    EXPECT_EQ(view->incr_hf_cnt(a), 1);
}

TEST(KORA_DESIGN_CHECKS, largest_counts_are_added_up_over_calls) {
    // The order of the rows matters, because the total is carried on from one session to the next.
    // The larger of the two counts on clk, 4, is reported in the third row, and the fourth adds
    // another 4 to make 8.
    const struct {
        const char* setting;
        DEV_FAMILY_ENUM family;
        int reported;
    } rows[] = {{"off", DEV_FAMILY_ZANDOR, 0},
                {"", DEV_FAMILY_8, 0},  // can't report
                {"", DEV_FAMILY_ZANDOR, 4},
                {"on", DEV_FAMILY_KELVO, 8}};
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        cfg_set_value("kora_rtm_enable_ccycle_report", row.setting);
        ATOM_DESIGN d(row.family);
        d.clock("idle", 1000);
        const ATOM_SIGNAL clk = d.clock("clk", 1000), x = d.input("x");
        CDB_ATOM_NODE* a = d.reg("a", x, {clk});
        CDB_ATOM_NODE* b = d.reg("b", x, {clk});
        d.begin_stage(KORA_POST_APL_BLE);
        {
            // The inner block ends the session before the report is read. Clock 0 is idle and has
            // a count of 0, so it gets no entry, and clock 7 doesn't exist and must be passed
            // over.
            KORA_SESSION session(KORA_POST_APL_BLE);
            session.design()->set_ccycle_cnt(a, 0, 0);
            session.design()->set_ccycle_cnt(a, 1, 4);
            session.design()->set_ccycle_cnt(b, 1, 2);
            session.design()->set_ccycle_cnt(b, 7, 2);  // a clock that is gone
        }
        // The database may be null when nothing was reported, and then the total counts as 0.
        const RTM_GENERIC_DATABASE* db = rtm_get_generic_rtm_db();
        const auto* entry = db ? db->c_cycle_counts.find("clk") : nullptr;
        EXPECT_EQ(entry ? entry->value : 0, row.reported);
        EXPECT_FALSE(db && db->c_cycle_counts.find("idle"));
    }
    cfg_set_value("kora_rtm_enable_ccycle_report", "");
}

// Works in an empty directory of its own, on a LAB with too many clocks, a good one, a frozen one and one
// with LUTRAM.
class KORA_DESIGN_LAB_CHECK : public testing::Test {
protected:
    KORA_DESIGN_LAB_CHECK() {
        std::filesystem::current_path(m_folder.path());
        const ATOM_SIGNAL x = m_design.input("x");
        const ATOM_SIGNAL clocks[] = {m_design.clock("c1", 1000), m_design.clock("c2", 1000),
                                      m_design.clock("c3", 1000)};
        // Both LABs get three registers on three clocks, in slots 1, 4 and 7. That is one clock
        // too many, but the frozen LAB is not judged by it. The byte \xe9 before a digit is not
        // valid UTF-8, so a name with it also tests the JSON dump.
        for (int i = 0; i < 3; ++i) {
            // Names come as the user wrote them, in any encoding.
            m_bad.push_back(m_design.reg("b\xe9" + std::to_string(i), x, {clocks[i], x}));
            m_design.put(m_bad[i], 3, 4, 1 + 3 * i);
            CDB_ATOM_NODE* frozen = m_design.reg("f" + std::to_string(i), x, {clocks[i]});
            m_design.put(frozen, 4, 5, 1 + 3 * i);
            m_design.freeze_lab_of(frozen);
        }
        m_good = m_design.lut("g", "A", {x});
        m_design.put(m_good, 3, 6, 0);
        m_lutram = m_design.lutram("m", clocks[0], x, {x}, {x});
        m_design.put(m_lutram, 5, 4, 0);
        m_design.begin_stage(KORA_POST_QUENCH);
        m_session = std::make_unique<KORA_SESSION>(KORA_POST_QUENCH);
    }
    // The session ends while the folder is still the current one, and the process leaves the
    // folder before the member that owns it is destroyed.
    ~KORA_DESIGN_LAB_CHECK() override {
        m_session.reset();
        std::filesystem::current_path("/");
    }

    int lab_at(int x, int y) {
        return m_session->design()->m_lab_mgr->fetch_lab_id_at_location(float(x), float(y), 0);
    }
    // Collects both channels for one call: messages go to m_lines, and what is printed to standard
    // output goes to m_output. The tests take non-empty output as the sign of a dump.
    bool check(int lab, int verbosity) {
        testing::internal::CaptureStdout();
        DEBUG_LINES lines;
        const bool is_legal = m_session->design()->check_legal(lab, verbosity);
        m_lines = lines.take();
        m_output = testing::internal::GetCapturedStdout();
        return is_legal;
    }

    SCRATCH_FOLDER m_folder;
    ATOM_DESIGN m_design;
    std::vector<CDB_ATOM_NODE*> m_bad;
    CDB_ATOM_NODE *m_good, *m_lutram;
    std::unique_ptr<KORA_SESSION> m_session;
    std::vector<std::string> m_lines;
    std::string m_output;
};

TEST_F(KORA_DESIGN_LAB_CHECK, verdicts_and_dumps) {
    const int bad = lab_at(3, 4), good = lab_at(3, 6), frozen = lab_at(4, 5), lutram = lab_at(5, 4);
    // LAB ids run from 0, so the number of LABs is the first id that doesn't exist.
    const int none = m_session->design()->m_lab_mgr->num_labs();
    const auto text = [](const char* before, int lab, const char* after) {
        return before + std::to_string(lab) + after;
    };
    // An illegal LAB is named from verbosity 1 and dumped from 2, a legal one named by 2 and
    // dumped at 3. The frozen LAB passes without a word, and one with LUTRAM passes and is not
    // dumped even at 3. An id without a LAB is answered with false and a message even at 0.
    const struct {
        int lab, verbosity;
        bool is_legal;
        std::string message;
        bool is_dumped;
    } rows[] = {
        {bad, 0, false, "", false},
        {bad, 1, false, text("LAB ", bad, " ILLEGAL"), false},
        {bad, 2, false, text("LAB ", bad, " ILLEGAL"), true},
        {good, 0, true, "", false},
        {good, 2, true, text("LAB ", good, " LEGAL"), false},
        {good, 3, true, text("LAB ", good, " LEGAL"), true},
        {frozen, 3, true, "", false},
        {lutram, 0, true, "", false},
        {lutram, 3, true, text("LAB ", lutram, " LEGAL (has lutram)"), false},
        {-1, 0, false, "There is no LAB -1", false},
        {none, 0, false, text("There is no LAB ", none, ""), false},
    };
    int dumps = 0;
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        EXPECT_EQ(check(row.lab, row.verbosity), row.is_legal);
        EXPECT_EQ(m_lines.empty() ? "" : m_lines[0], row.message);
        EXPECT_EQ(m_output.empty(), !row.is_dumped);
        if (!row.is_dumped) {
            EXPECT_LE(m_lines.size(), 1u);
            continue;
        }
        // Dumps are numbered from 1 in the order they are made, and rows without a dump use up no
        // number.
        const std::string file = "lab" + std::to_string(++dumps) + ".json";
        EXPECT_EQ(m_lines.back(), "Wrote JSON file " + file);
        // Empty slots are left out of the file: three registers give three entries and the single
        // LUT gives one.
        EXPECT_EQ(nlohmann::json::parse(std::ifstream(file))["slots"].size(), row.lab == bad ? 3u : 1u);
    }
    EXPECT_FALSE(std::filesystem::exists("lab" + std::to_string(dumps + 1) + ".json"));

    testing::internal::CaptureStdout();
    EXPECT_FALSE(m_session->design()->check_legal_labs());
    // With one register gone the LAB is down to two clocks, which is legal. The frozen LAB still
    // has three and doesn't spoil the overall verdict.
    m_session->amu()->remove_atom_from_lab(m_bad[0]);
    EXPECT_TRUE(m_session->design()->check_legal_labs());
    EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr("Illegal: too many clocks"));
}

TEST_F(KORA_DESIGN_LAB_CHECK, a_dump_that_fails_is_reported) {
    // The folder is still empty and so can be removed while it is the current directory. The
    // verdict must come out the same although its dump fails.
    std::filesystem::remove(m_folder.path());  // nothing can be written here any more
    EXPECT_FALSE(check(lab_at(3, 4), 2));
    EXPECT_THAT(m_lines.back(), testing::MatchesRegex("Cannot write JSON file lab[0-9]+.json"));
}

TEST_F(KORA_DESIGN_LAB_CHECK, views_of_registers_and_slots) {
    // Cuts the LUT's own name off its path, leaving the prefix that the listing puts before g.
    const std::string root =
        KORA_DESIGN::get_name(m_good).substr(0, KORA_DESIGN::get_name(m_good).rfind('|'));
    const auto id = [](const CDB_ATOM_NODE* atom) { return std::to_string(atom->get_id()); };
    const CDB_ATOM_NODE* x =
        m_good->get_input_term_by_type(DB_DATAA)->get_source(CDB_TRAVERSE::FLAT)->get_my_node();
    const CDB_ATOM_NODE* clock =
        m_lutram->get_input_term_by_type(DB_CLK0)->get_source(CDB_TRAVERSE::FLAT)->get_my_node();
    EXPECT_TRUE(check(lab_at(3, 6), 3));
    ASSERT_GT(m_lines.size(), 60u);
    EXPECT_EQ(m_lines[1], "SLOT 0  : Atom " + id(m_good) + " (LUT)");
    EXPECT_EQ(m_lines[2], "  Atom " + root + "|g");
    EXPECT_EQ(m_lines[3], "    dataa  src: " + id(x));
    EXPECT_EQ(m_lines[4], "    datab  src: -1");
    EXPECT_EQ(m_lines[9], "SLOT 1  : EMPTY");
    EXPECT_EQ(m_lines[67], "SLOT 59 : EMPTY");

    cga_current_interface()->set_enum_data(m_bad[0], CGA_FF_PULSE_WIDTH, TDC_PULSE_WIDTH_WIDE);
    DEBUG_LINES lines;
    m_session->design()->show_tbff(lab_at(3, 4));
    char expected[200];
    // The clear input is not connected and shows -1. Clock and enable show the ids of the atoms
    // that drive them, and the wide pulse set above shows as 2.
    std::snprintf(expected, sizeof expected, "  FF: %-8d  CLR: %-8d CLK: %-8d  CLKEN: %-8d  Pulse: 2",
                  m_bad[0]->get_id(), -1, clock->get_id(), x->get_id());
    const std::vector<std::string> registers = lines.take();
    ASSERT_EQ(registers.size(), 3u);
    EXPECT_EQ(registers[0], expected);
    m_session->design()->show_tbff(lab_at(4, 5));
    EXPECT_THAT(lines.take(), ElementsAre("Lab " + std::to_string(lab_at(4, 5)) + " not modifiable"));

    m_session->design()->DumpAtomNetlist("atoms.txt");
    EXPECT_THAT(lines.take(), ElementsAre("Dumping atom netlist to file - atoms.txt"));
    m_design.dump("expected.txt");
    EXPECT_EQ(m_folder.read("atoms.txt"), m_folder.read("expected.txt"));
    // Comparing two dumps would also succeed if both were empty, so one known line is looked for
    // as well.
    EXPECT_THAT(m_folder.read("atoms.txt"), HasSubstr("LUT g"));
}

}  // namespace
