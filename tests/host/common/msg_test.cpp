/*
 * Checks how messages are filled, nested, suppressed and posted, and which debug lines are
 * printed. POSTED_MESSAGES in the fixture gathers what a test posts, and the test then reads the
 * entries or takes the texts. One test removes the sink to see what goes to standard output
 * instead. The debug tests set configuration values first, since these decide which levels print.
 */
#include "host/common/msg.h"

#include <gmock/gmock.h>

#include "host/common/cfg.h"
#include "tests/posted_messages.h"

namespace {

using testing::ElementsAre;

class MSG : public testing::Test {
protected:
    // Hands its arguments on as a va_list. The result is kept in a local because va_end has to run
    // before the return.
    static bool print(const char* tag, MSG_D_LEVEL level, const char* format, ...) {
        va_list args;
        va_start(args, format);
        const bool is_printed = msg_local_vdebug(tag, level, format, args);
        va_end(args);
        return is_printed;
    }

    POSTED_MESSAGES m_messages;
    const std::vector<MSG_SINK::ENTRY>& m_entries = m_messages.entries();
};

TEST_F(MSG, stored_text_with_arguments_in_any_order) {
    MSG_W message(nullptr);
    message.set_id(276030);
    // Placeholders pick arguments by position, so they may come in any order or twice. What
    // follows the slash becomes the identifier. The first argument has a slash and a placeholder
    // of its own, and both must come out untouched.
    message.fill_args("%3!d! of %1!s! (WIDTH_A=%2!d!, 100% of %1!s!)/WINFER_TEST", "rom/%2!d!", -8, 7);
    message.post();
    ASSERT_EQ(m_entries.size(), 1u);
    EXPECT_EQ(m_entries[0].text, "7 of rom/%2!d! (WIDTH_A=-8, 100% of rom/%2!d!)");
    EXPECT_EQ(m_entries[0].identifier, "WINFER_TEST");
    EXPECT_EQ(m_entries[0].id, 276030u);
    EXPECT_EQ(m_entries[0].type, MSG_POST_WARNING);
}

TEST_F(MSG, sub_messages_are_copies_and_suppressed_ones_stay_out) {
    MSG_I summary(nullptr);
    summary.fill_args("Found %1!d!/I", 1);
    {
        // The location and the detail end with this block, before the summary is posted, so the
        // summary has to hold copies.
        const MSG_TEXT_LOCATION_SCHEMA location("rtl/top.v", 12);
        MSG_I detail(nullptr);
        detail.fill_args("RAM %1!s!/I", "m");
        detail.set_location(location.get_unmodified_source()->get_string(), &location, "", "m");
        summary.add_sub_message(&detail);
    }
    MSG_I_NULL suppressed;
    suppressed.fill_args("never/I");
    suppressed.add_sub_message(&summary);
    suppressed.post();
    summary.add_sub_message(&suppressed);
    summary.post();
    ASSERT_EQ(m_entries.size(), 1u);
    ASSERT_EQ(m_entries[0].sub_messages.size(), 1u);
    EXPECT_EQ(m_entries[0].sub_messages[0].text, "RAM m");
    EXPECT_EQ(m_entries[0].sub_messages[0].file, "rtl/top.v");
    EXPECT_EQ(m_entries[0].sub_messages[0].line, 12);
}

TEST_F(MSG, text_on_standard_output) {
    MSG_SINK::set(nullptr);
    MSG_I summary(nullptr);
    summary.set_id(276014);
    summary.fill_args("Found 1/I");
    MSG_E detail(nullptr);
    detail.set_id(7);
    detail.fill_args("bad/E");
    const MSG_TEXT_LOCATION_SCHEMA location("a.v", 3);
    detail.set_location("a.v", &location, "", "");
    summary.add_sub_message(&detail);
    testing::internal::CaptureStdout();
    summary.post();
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Info (276014): Found 1\n    Error (7): bad (a.v:3)\n");
}

// While the registrar lives, id 5 counts as an error and its suppression has no effect. The
// request is kept, though, and holds again once the registrar is gone.
TEST_F(MSG, errors_cannot_be_suppressed_while_they_are_registered) {
    MSG_INDEX* index = MSG_INDEX::get_default_index();
    const unsigned ids[] = {5, 6};
    const MSG_POST_TYPE types[] = {MSG_POST_ERROR, MSG_POST_INFO};
    for (const unsigned id : ids) index->suppress(id, true);
    {
        const MSG_ID_REGISTRAR registrar(ids, types, 2);
        EXPECT_FALSE(index->is_suppressed(5));
        EXPECT_TRUE(index->is_suppressed(6));
    }
    EXPECT_TRUE(index->is_suppressed(5));
    index->suppress(6, false);
    EXPECT_FALSE(index->is_suppressed(6));
}

TEST_F(MSG, debug_level_of_a_tag) {
    const struct {
        const char* general;
        const char* per_subsystem;
        const char* kora;
        // The highest level that prints, or -1 for none. The level of the subsystem counts when
        // per_subsystem is on: with 2 and 4 the result is 2 without it and 4 with it. If it is
        // empty, the general level applies.
        int level;
    } rows[] = {
        {"", "", "", -1},      {"2", "", "", 2},   {"2", "", "4", 2},  {"2", "on", "4", 4},
        {"2", "on", "-1", -1}, {"2", "on", "", 2}, {"", "on", "0", 0}, {"", "on", "", -1},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.general << "/" << row.per_subsystem << "/" << row.kora);
        cfg_set_value("msg_debug_level", row.general);
        cfg_set_value("msg_debug_per_subsystem", row.per_subsystem);
        cfg_set_value("kora_debug_msg_level", row.kora);
        EXPECT_EQ(MSG_D::debug_messages_enabled("KORA::Retime"), row.level >= 0);
        for (int level = 0; level <= 4; ++level) {
            // The return value tells whether the level is on, yet these calls leave no entry, as
            // the check after the loops shows.
            EXPECT_EQ(print("KORA::Retime", static_cast<MSG_D_LEVEL>(level), "LevelDbg"), level <= row.level);
        }
    }
    EXPECT_TRUE(m_entries.empty());
}

TEST_F(MSG, one_debug_call_is_one_line) {
    cfg_set_value("msg_debug_level", "2");
    // Long enough to show that a line is not cut at some buffer size.
    const std::string long_text(5000, 'x');
    print("KORA", MSG_D_LEVEL_2, "%d of %s", 3, "u1");
    print("KORA", MSG_D_LEVEL_2, "end\n");
    print("KORA", MSG_D_LEVEL_2, "\n");
    print("KORA", MSG_D_LEVEL_2, "%s", long_text.c_str());
    print("KORA", MSG_D_LEVEL_3, "detail");
    EXPECT_THAT(m_messages.take_texts(), ElementsAre("3 of u1", "end", "", long_text));
}

TEST_F(MSG, internal_error_names_place_and_condition) {
    EXPECT_DEATH(MSG_INTERNAL_ERROR::report("n < m", "KORA", "a.cpp", 5),
                 "Internal Error: KORA, a.cpp, 5: n < m");
    // Without a place the report names its caller. The pattern leaves the line number open, so
    // edits above do not break it.
    EXPECT_DEATH(MSG_INTERNAL_ERROR::report("n < m", "KORA"),
                 "Internal Error: KORA, .*msg_test.cpp, [0-9]+: n < m");
}

}  // namespace
