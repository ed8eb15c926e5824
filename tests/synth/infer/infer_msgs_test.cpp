/*
 * Checks the messages of inference as a user would meet them: number, severity, text, source place
 * and debug level. Each test first creates a POSTED_MESSAGES, then posts, and reads back what
 * arrived through `entries` or `take_texts`. The gates in the naming test exist just to lend a
 * message their name and location.
 */
#include "synth/infer/infer_msgs.h"

#include <gmock/gmock.h>

#include "host/common/cfg.h"
#include "host/common/hdb.h"
#include "host/samples/gate_design.h"
#include "synth/infer/infer_msg_export.h"
#include "synth/infer/infer_report.h"
#include "tests/posted_messages.h"

namespace {

using testing::ElementsAre;
using testing::FieldsAre;

TEST(InferMessages, CarryTheirArgumentsInOrder) {
    POSTED_MESSAGES posted;
    // The percent sign inside the argument must come out unchanged, so an argument may not be
    // treated as a format of its own.
    infer_post(MSG_INFER::W::UNINITIALIZABLE_RAM_ADDR_REG("r", "100%s", "VCC"));
    infer_post(MSG_INFER::W::NO_ORVSHIFT_TAPS_INFERRED("s", 1, 2, 3));
    infer_post(MSG_INFER_EXPORT::I::UNINFERRED_RAM_SUMMARY(7));
    infer_post(MSG_INFER_EXPORT::E::CANT_SYNTHESIZE_DUAL_PORT_RAM("a/b"));

    std::vector<std::tuple<unsigned, MSG_POST_TYPE, std::string>> heads;
    for (const MSG_SINK::ENTRY& entry : posted.entries())
        heads.emplace_back(entry.id, entry.type, entry.identifier);
    // Number, severity and identifier are compared as one tuple, in the order of posting, so a
    // swapped pair fails as well.
    EXPECT_THAT(heads,
                ElementsAre(FieldsAre(20223, MSG_POST_WARNING, "WINFER_UNINITIALIZABLE_RAM_ADDR_REG"),
                            FieldsAre(276033, MSG_POST_WARNING, "WINFER_NO_ORVSHIFT_TAPS_INFERRED"),
                            FieldsAre(276014, MSG_POST_INFO, "IINFER_UNINFERRED_RAM_SUMMARY"),
                            FieldsAre(276001, MSG_POST_ERROR, "EINFER_CANT_SYNTHESIZE_DUAL_PORT_RAM")));
    EXPECT_THAT(posted.take_texts(),
                ElementsAre("Read address register 'r' has been absorbed into RAM '100%s' and its power up "
                            "value of VCC cannot be guaranteed.",
                            testing::HasSubstr("(NUMBER_OF_TAPS=1, TAP_DISTANCE=2, WIDTH=3)"),
                            "Found 7 instances of uninferred RAM logic",
                            "Cannot synthesize dual-port RAM logic \"a/b\""));
}

TEST(InferMessages, OnlyErrorsCannotBeSuppressed) {
    POSTED_MESSAGES posted;
    // The three numbers belong to a warning, an error and an info. Suppression is requested for
    // each, yet 276003, the error, is still posted.
    for (unsigned id : {276002, 276003, 276004}) MSG_INDEX::get_default_index()->suppress(id, true);
    infer_post(MSG_INFER::W::UNCONVERTED_LARGE_RAM());
    infer_post(MSG_INFER::E::UNCONVERTED_LARGE_RAMS());
    infer_post(MSG_INFER::I::RAM_UNINFERRED_DUE_TO_SIZE("mem"));
    EXPECT_THAT(posted.entries(), ElementsAre(testing::Field(&MSG_SINK::ENTRY::id, 276003)));
    EXPECT_FALSE(MSG_INDEX::get_default_index()->is_suppressed(276003));  // it is registered as an error
}

TEST(InferMessages, NameAGateAndItsPlace) {
    GATE_DESIGN d;
    POSTED_MESSAGES posted;
    CDB_SGATE_NODE* named = d.reg("u1|r", d.input("a"), {d.input("clk")}).gate();
    named->get_instance_name()->set_location(new MSG_TEXT_LOCATION_SCHEMA("top.v", 12));
    CDB_SGATE_NODE* unnamed = d.and_gate({named}).gate();
    // This gate gets a node name but no location. Its message name is expected to begin with a
    // bar, and its message to have an empty file.
    unnamed->set_name("mem");
    EXPECT_EQ(infer_get_message_name(named, d.facade(), d.hierarchy()), "u1|r");
    EXPECT_EQ(infer_get_message_name(unnamed, d.facade(), d.hierarchy()), "|mem");

    infer_post(MSG_INFER::W::UNCONVERTED_LARGE_RAM(), named);
    infer_post(MSG_INFER::W::UNCONVERTED_LARGE_RAM(), unnamed);
    EXPECT_EQ(posted.entries()[0].file, "top.v");
    EXPECT_EQ(posted.entries()[0].line, 12);
    EXPECT_EQ(posted.entries()[1].file, "");
}

TEST(InferMessages, DebugLinesHaveLevelTwoUnlessToldOtherwise) {
    POSTED_MESSAGES posted;
    // A line appears once the configured level reaches its own. Level 1 shows nothing, level 2 the
    // usual line, and level 3 both, which makes three texts in total.
    for (const char* level : {"1", "2", "3"}) {
        cfg_set_value("msg_debug_level", level);
        infer_msg_debug("usual at %s", level);
        infer_msg_debug(MSG_D_LEVEL_3, "detail at %s", level);
    }
    EXPECT_EQ(posted.entries().at(0).tag, "INFER");
    EXPECT_THAT(posted.take_texts(), ElementsAre("usual at 2", "usual at 3", "detail at 3"));
}

}  // namespace
