/*
 * Checks the model of a tapped shift register by counting clock edges until a bit shows at a tap.
 * The output text has the first taps of both chains on the right and the second taps on the left,
 * with chain 0 as the right one of each pair. Further tests cover enable, clear, feedback and
 * unknown values.
 */
#include <gtest/gtest.h>

#include "tests/host/synth/model_bench.h"

namespace {

// Two chains of six registers, with taps behind the third and the sixth.
MODEL_BENCH make(const MODEL_BENCH::PARAMETERS& more = {}) {
    return MODEL_BENCH(CDB_SGATE_COMPONENT_ORVSHIFT_TAPS,
                       {{"WIDTH", 2}, {"NUMBER_OF_TAPS", 2}, {"TAP_DISTANCE", 3}}, more);
}

// The input stays the same for all the edges, so a single 1 needs a call of its own.
void shift(MODEL_BENCH& taps, const std::string& in, int edges = 1) {
    taps.set("shiftin", in);
    for (int i = 0; i < edges; ++i) taps.clock({"clock"});
}

TEST(orvshift_taps_model, bits_come_to_each_tap_in_turn) {
    MODEL_BENCH taps = make();
    shift(taps, "01");
    shift(taps, "10");
    EXPECT_EQ(taps.get("taps"), "0000");
    shift(taps, "00");
    EXPECT_EQ(taps.get("taps"), "0001") << "first tap of chain 0";
    shift(taps, "00");
    EXPECT_EQ(taps.get("taps"), "0010") << "first tap of chain 1";
    // The 1 of chain 0 went in at edge 1, so it is at the third register after edge 3 and at the
    // sixth after edge 6.
    shift(taps, "00", 2);
    EXPECT_EQ(taps.get("taps"), "0100") << "second tap of chain 0";
    shift(taps, "00");
    EXPECT_EQ(taps.get("taps"), "1000");
}

TEST(orvshift_taps_model, enable_holds_and_clear_empties) {
    MODEL_BENCH taps = make();
    shift(taps, "11", 3);
    taps.set("clken", "0");
    shift(taps, "00", 3);
    EXPECT_EQ(taps.get("taps"), "0011");
    EXPECT_EQ(taps.set("aclr", "1").get("taps"), "0000");
    taps.set("clken", "1");
    // Six edges would fill both taps if the clear didn't win over the enable.
    shift(taps, "11", 6);
    EXPECT_EQ(taps.set("aclr", "0").get("taps"), "0000") << "nothing is stored during a clear";
}

TEST(orvshift_taps_model, a_tap_may_feed_the_next_chain) {
    MODEL_BENCH taps = make();
    shift(taps, "01");
    for (int edge = 1; edge < 9; ++edge) {
        // Character 1 of the text is bit 2, the second tap of chain 0. It goes into chain 1 at the
        // next edge: 6 + 3 = 9 edges in all.
        const char end_of_chain_0 = taps.get("taps")[1];
        shift(taps, {end_of_chain_0, '0'});
    }
    EXPECT_EQ(taps.get("taps"), "0010") << "six registers of chain 0 and three of chain 1";
}

TEST(orvshift_taps_model, unknown_power_up_and_enable) {
    for (const MODEL_BENCH::PARAMETER& parameter :
         {MODEL_BENCH::PARAMETER("POWER_UP_STATE", "DONT_CARE"),
          MODEL_BENCH::PARAMETER("power_up_uninitialized", "true")}) {
        MODEL_BENCH taps = make({parameter});
        EXPECT_EQ(taps.get("taps"), "XXXX");
        shift(taps, "10", 3);
        // Three edges replace only the first three registers, so the second taps remain unknown.
        EXPECT_EQ(taps.get("taps"), "XX10");
    }
    MODEL_BENCH taps = make();
    shift(taps, "01", 2);
    taps.set("clken", "X");
    // Chain 0 holds 1, 1, 0 in its first registers. The third becomes 1 with a shift and stays 0
    // without, hence X. The other taps are 0 either way.
    shift(taps, "01");
    EXPECT_EQ(taps.get("taps"), "000X");
}

}  // namespace
