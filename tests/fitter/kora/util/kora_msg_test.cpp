/*
 * Checks that a channel keeps the message level it finds when it is made, for host levels from -1
 * to 4. A sink checks tag and text and counts what arrives.
 */
#include "fitter/kora/h/kora_msg.h"

#include <gtest/gtest.h>

#include "host/common/cfg.h"

namespace {

TEST(KORA_MSG, prints_up_to_the_level_found_at_first) {
    int shown = 0;
    MSG_SINK::set([&shown](const MSG_SINK::ENTRY& entry) {
        EXPECT_EQ(entry.tag, "KORA::Retime");
        EXPECT_EQ(entry.text, "move 7 of ff");
        shown++;
    });
    for (int host_level = -1; host_level <= 4; host_level++) {
        cfg_set_value("msg_debug_level", std::to_string(host_level).c_str());
        KORA_MSG channel("Retime");
        cfg_set_value("msg_debug_level", "4");  // too late for this channel
        shown = 0;
        for (int level = 0; level <= 4; level++) {
            SCOPED_TRACE("host " + std::to_string(host_level) + ", level " + std::to_string(level));
            const auto msg_level = static_cast<MSG_D_LEVEL>(level);
            EXPECT_EQ(channel.is_enabled(msg_level), level <= host_level);
            EXPECT_EQ(channel.printf(msg_level, "move %d of %s", 7, "ff"), level <= host_level);
        }
        EXPECT_EQ(channel.printf("move %d of %s", 7, "ff"), host_level >= 2);
        // Levels 0 to host_level print once each, and the call without a level adds one from 2 on:
        // host level 3 gives 4 + 1 = 5, and -1 gives none.
        EXPECT_EQ(shown, host_level + 1 + (host_level >= 2));
    }
    // The sink refers to the local `shown`, so it must go first.
    MSG_SINK::set(nullptr);
}

}  // namespace
