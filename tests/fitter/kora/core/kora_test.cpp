// A call of a stage, apart from what its algorithms do.
#include "fitter/kora/h/kora.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "fitter/kora/h/kora_design.h"
#include "host/samples/atom_design.h"
#include "tests/fitter/kora/support/checked_stage.h"
#include "tests/fitter/kora/support/temporary_settings.h"
#include "tests/scratch_folder.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Builds a path from register r through the table f to register q. The table sits in a box of its
// own, so messages and dumps call it "box|f".
class KORA_STAGE : public testing::Test {
protected:
    KORA_STAGE() {
        // The stage writes its netlist dumps to the current folder, and the tests look for them in
        // this one.
        std::filesystem::current_path(m_folder.path());
        const ATOM_CONTROLS controls = {m_design.clock("clk", 2000)};
        m_reg = m_design.reg("r", m_design.input("a"), controls);
        m_design.enter("box");
        m_lut = m_design.lut("f", "!A", {m_reg});
        m_design.leave();
        m_design.output("y", m_design.reg("q", m_lut, controls));
    }

    SCRATCH_FOLDER m_folder;
    ATOM_DESIGN m_design;
    CDB_ATOM_NODE *m_reg, *m_lut;
};

TEST_F(KORA_STAGE, an_unplaced_atom_stops_the_stage_after_placement) {
    const TEMPORARY_SETTINGS settings("kora_dump_netlist=on,pti_debug_msg_level=3");
    m_design.begin_stage(KORA_POST_APL_BLE);
    // One negative coordinate is enough to make the atom count as unplaced, although x is 2.
    m_lut->set_placement(2, -1);
    POSTED_MESSAGES messages;
    EXPECT_EQ(kora(KORA_POST_APL_BLE), 0);
    EXPECT_THAT(messages.take_texts(),
                ElementsAre(HasSubstr("started"), HasSubstr("box|f"), HasSubstr("ended")));
    EXPECT_EQ(m_folder.read("Early_kora.pre.atom"), "");
    // The stage leaves the debug settings as it found them, even when it stops early: one keeps
    // its value and the other stays unset.
    EXPECT_EQ(cfg_get_value("pti_debug_msg_level", "unset"), "3");
    EXPECT_EQ(cfg_get_value("msg_debug_per_subsystem", "unset"), "unset");

    // With the table placed, the same stage runs and writes both dumps, so it was only the
    // placement that stopped it.
    m_lut->set_placement(0, 0);
    run_checked_stage(m_design, KORA_POST_APL_BLE);
    EXPECT_THAT(m_folder.read("Early_kora.pre.atom"), HasSubstr("box|f"));
    EXPECT_THAT(m_folder.read("Early_kora.post.atom"), HasSubstr("box|f"));
    // The design object of the stage is gone once the call returns.
    EXPECT_EQ(KORA_DESIGN::Get(), nullptr);
}

TEST_F(KORA_STAGE, the_stage_before_placement_ends_with_the_cells_unplaced) {
    m_design.begin_stage(KORA_PRE_APL_BLE);
    m_reg->set_placement(0, 2);
    m_lut->set_placement(1, 2);
    {
        // With clearing turned off, the table keeps its place for the next run to clear.
        const TEMPORARY_SETTINGS settings("kora_pre_apl_ble_clear_placement=off");
        run_checked_stage(m_design, KORA_PRE_APL_BLE);
        EXPECT_EQ(m_lut->get_x(), 1);
    }
    EXPECT_THAT(run_checked_stage(m_design, KORA_PRE_APL_BLE), Contains("Cleared BLE placment on 2 node"));
    EXPECT_EQ(std::pair(m_lut->get_x(), m_lut->get_y()), std::pair(-1.f, -1.f));
    EXPECT_EQ(m_reg->get_y(), 2);
    // The run before has cleared the cells, so there is nothing left to report.
    EXPECT_THAT(run_checked_stage(m_design, KORA_PRE_APL_BLE), Not(Contains(StartsWith("Cleared"))));
}

TEST_F(KORA_STAGE, reports_fmax_around_the_stage_when_asked) {
    // `kora_no_op` leaves out the algorithms, so the list below holds the whole output of the
    // stage, in order.
    const TEMPORARY_SETTINGS settings(
        "kora_no_op=on,report_fmax_per_phase=on,report_fmax_post_ble_racad_fmax=on");
    POSTED_MESSAGES messages;
    m_design.begin_stage(KORA_POST_APL_BLE);
    kora(KORA_POST_APL_BLE);
    EXPECT_THAT(messages.take_texts(),
                ElementsAre(HasSubstr("started"), StartsWith("KORA::Post APL BLE Begin: clock clk"),
                            StartsWith("KORA::Post APL BLE End: "), StartsWith("After Kora Post-BLE RACAD: "),
                            HasSubstr("ended")));
    // The settings still hold, but the RACAD report belongs to the earlier stage alone.
    m_design.begin_stage(KORA_POST_QUENCH);
    EXPECT_THAT(run_checked_stage(m_design, KORA_POST_QUENCH), Not(Contains(HasSubstr("RACAD"))));
}

}  // namespace
