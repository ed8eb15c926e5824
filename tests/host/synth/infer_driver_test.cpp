/*
 * Runs the memory inference on small designs with the fake library loaded, and compares the posted
 * messages with the expected sequence of calls. The fixture collects messages and closes the
 * library after each test. Settings of the fake provoke a RAM that is left over or an error, and
 * the last test tries libraries that can't be used.
 */
#include "host/synth/infer_driver.h"

#include <gmock/gmock.h>

#include "host/common/cfg.h"
#include "host/samples/gate_design.h"
#include "host/synth/rtl_family_info.h"
#include "tests/posted_messages.h"

namespace {

class infer_driver : public testing::Test {
protected:
    // A library left open would still be loaded when the next test starts.
    ~infer_driver() override { SYNTH_INFER_LIB::close(); }

    bool infer(GATE_DESIGN& d, RTL_FAMILY_INFO* family) {
        return synth_infer_memories(d.elaborate_info(), d.netlist(), d.facade(), d.hierarchy(), family);
    }

    POSTED_MESSAGES m_messages;
};

TEST_F(infer_driver, calls_the_library_in_its_order) {
    std::string error;
    ASSERT_TRUE(SYNTH_INFER_LIB::open(FAKE_MEMFOLD, &error)) << error;
    GATE_DESIGN d(DEV_FAMILY_TESKA);
    // The check of the node types at the end passes only if the run has removed this gate.
    d.and_gate({d.input("a")});  // nobody needs it

    EXPECT_TRUE(infer(d, rtl_get_family_info(DEV_FAMILY_TESKA)));
    // "recognize_shift_registers" and "decide" also prove the handover, because the fake posts
    // other texts when slacks or candidate are missing. "inferred ROM" is queued in infer_rom()
    // but posted last.
    EXPECT_THAT(m_messages.take_texts(),
                testing::ElementsAre("find_sync_ram", "infer_rom", "infer_ram_blocks",
                                     "recognize_shift_registers", "decide", "convert", "refused RAM",
                                     "convert_uninferred_rom", "convert_ram_nodes", "inferred ROM"));
    for (const CDB_SGATE_NODE* node : d.netlist()->nodes())
        EXPECT_EQ(node->get_sgate_type(), CDB_SGATE_IO_ENUM);
}

TEST_F(infer_driver, leaves_out_what_the_family_lacks) {
    ASSERT_TRUE(SYNTH_INFER_LIB::open(FAKE_MEMFOLD));
    GATE_DESIGN d(DEV_FAMILY_6);
    RTL_FAMILY_INFO without_blocks = *rtl_get_family_info(DEV_FAMILY_6);
    // The flag is cleared in a copy, so the family's shared entry stays as it is for other tests.
    without_blocks.supports_orvsyncram = false;
    cfg_set_value("fake_memfold_leaves_ram", "on");

    EXPECT_FALSE(infer(d, &without_blocks)) << "a RAM is left";
    EXPECT_THAT(m_messages.take_texts(),
                testing::ElementsAre("find_sync_ram", "infer_rom", "decide", "convert",
                                     "convert_uninferred_rom", "convert_ram_nodes", "inferred ROM"));
}

TEST_F(infer_driver, fails_after_an_error_of_its_own_run) {
    ASSERT_TRUE(SYNTH_INFER_LIB::open(FAKE_MEMFOLD));
    GATE_DESIGN d;
    // The failing run comes first, so the second one shows that an earlier error doesn't count.
    for (const bool posts_error : {true, false}) {
        cfg_set_value("fake_memfold_posts_error", posts_error ? "on" : "off");
        EXPECT_EQ(infer(d, rtl_get_family_info(DEV_FAMILY_TESKA)), !posts_error);
    }
}

TEST_F(infer_driver, says_why_a_library_cant_be_used) {
    std::string error;
    EXPECT_FALSE(SYNTH_INFER_LIB::open("no_such_library.so", &error));
    EXPECT_THAT(error, testing::HasSubstr("no_such_library.so"));
    EXPECT_FALSE(SYNTH_INFER_LIB::open("libc.so.6", &error)) << "a library without the functions";
    // The file loads, so the complaint is about a function that it lacks.
    EXPECT_THAT(error, testing::HasSubstr("infer_create_ram_inferencer"));
    EXPECT_FALSE(sutil_in_hybrid_flow());
}

}  // namespace
