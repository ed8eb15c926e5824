// Random RAMs through recognition and conversion, held against the simulator.

#include <gmock/gmock.h>

#include <random>

#include "host/gates/gate_functions.h"
#include "tests/synth/infer/support/ram_design.h"

namespace {

// Some designs hardly move, by chance. A test counts those that did.
bool expect_no_difference(RAM_DESIGN& d, bool sees_writes_at_once) {
    const std::string difference = d.difference(sees_writes_at_once);
    if (difference.starts_with(TOO_LITTLE_COMPARED)) return false;
    EXPECT_EQ(difference, "");
    return true;
}

class RandomRams : public testing::TestWithParam<std::tuple<DEV_FAMILY_ENUM, unsigned>> {};

TEST_P(RandomRams, SimulateAsBefore) {
    const auto [family, batch] = GetParam();
    constexpr unsigned SEEDS = 40;
    unsigned converted = 0;
    for (unsigned i = 0; i < SEEDS; ++i) {
        const unsigned seed = (family * 10 + batch) * SEEDS + i;
        RAM_DESIGN d(family);
        const RAM_PLAN plan = RAM_PLAN::random(seed);
        SCOPED_TRACE("seed " + std::to_string(seed) + ": " + plan.describe());
        plan.build(d);
        d.infer(/*with_vector=*/seed % 2);
        if (!d.instances().empty()) converted += expect_no_difference(d, plan.sees_writes_at_once());
    }
    EXPECT_GE(converted, SEEDS / 8);
}

INSTANTIATE_TEST_SUITE_P(, RandomRams,
                         testing::Combine(testing::Values(DEV_FAMILY_TESKA, DEV_FAMILY_ZANDOR, DEV_FAMILY_6,
                                                          DEV_FAMILY_14),
                                          testing::Range(0u, 4u)));

// The families have only two mixtures of what their blocks can do.
TEST(RandomRam, SimulatesAsBeforeWhateverTheBlocksCanDo) {
    std::mt19937 random;
    unsigned converted = 0;
    for (unsigned seed = 0; seed < 50; ++seed) {
        RAM_DESIGN d;
        RTL_FAMILY_INFO& f = d.family_info;
        for (bool* can : {&f.ram_can_do_single_port_old_data, &f.delayed_new_data_read_ok,
                          &f.ram_can_do_tdp_mixed_ports_old_data, &f.m_ram_can_do_tdp_same_port_old_data,
                          &f.tdp_dual_clock_ok, &f.tdp_mixed_width_ok, &f.read_address_ce_as_address_stall,
                          &f.m_can_use_read_enable}) {
            *can = random() % 4 != 0;
        }
        const RAM_PLAN plan = RAM_PLAN::random(seed);
        SCOPED_TRACE("seed " + std::to_string(seed) + ": " + plan.describe());
        plan.build(d);
        d.infer();
        if (!d.instances().empty()) converted += expect_no_difference(d, plan.sees_writes_at_once());
    }
    EXPECT_GE(converted, 20u);
}

// Behind address registers the logic showed a write at once; a block shows it when its own clock reads again.
TEST(RandomRam, WithTwoClocksShowsOlderValuesOnlyBehindAddressRegisters) {
    for (const bool by_address : {false, true}) {
        RAM_DESIGN d;
        RAM_PLAN plan;
        (by_address ? plan.a.address : plan.a.output) = {.exist = true, .clock = 1};
        plan.build(d);
        d.infer();
        ASSERT_TRUE(d.find_message(DUAL_CLOCK));
        EXPECT_THAT(d.difference(), testing::MatchesRegex(by_address ? ".* is [01] instead of .*" : ""));
    }
}

// Puts outputs of the first RAM in the place of some of the second's inputs.
void feed_second_from_first(RAM_DESIGN& d, bool data_only, std::mt19937& random) {
    std::vector<CDB_SGATE_OTERM*> outputs, pins;
    for (CDB_SGATE_NODE* node : d.netlist()->nodes()) {
        if (!opt_is_io(node)) continue;
        const std::string_view name = node->get_name();
        if (name.starts_with("first_q")) outputs.push_back(node->get_iterm(0)->get_source());
        const bool steers = name.starts_with("second_w") || name.starts_with("second_ra");
        if (name.starts_with("second_d") || (steers && !data_only)) pins.push_back(node->get_oterm(0));
    }
    for (CDB_SGATE_OTERM* output : outputs) {
        if (!pins.empty() && random() % 2) output->adopt_fanouts(pins[random() % pins.size()], false);
    }
}

TEST(RandomRam, FeedsAnotherAsBefore) {
    unsigned converted = 0;
    for (unsigned seed = 0; seed < 60; ++seed) {
        std::mt19937 random(seed);
        RAM_DESIGN d;
        RAM_PLAN first = RAM_PLAN::random(random()), second = RAM_PLAN::random(random());
        first.contents_wider = RAM_PLAN::NONE;  // else the second may store the 0 from before the first read
        if (!first.a.writes) continue;
        SCOPED_TRACE(first.describe() + " feeds " + second.describe());
        first.build(d, "first");
        second.build(d, "second");
        // At an unknown address simulated logic still knows the bits on which all words agree; a block knows none.
        const bool may_read_unknown = std::ranges::any_of(first.behavior, [](const auto& reader) {
            return std::ranges::count(reader, CDB_RAM_READ_DONT_CARE);
        });
        feed_second_from_first(d, /*data_only=*/may_read_unknown, random);
        d.recognize();
        if (seed % 2) std::ranges::reverse(d.candidates);
        d.convert();
        if (d.instances().size() == 2)
            converted += expect_no_difference(d, first.sees_writes_at_once() || second.sees_writes_at_once());
    }
    EXPECT_GE(converted, 8u);
}

TEST(RandomRam, IsTheSameCircuitWithAndWithoutTheVector) {
    for (unsigned seed = 0; seed < 60; ++seed) {
        std::string texts[2];
        for (const bool with_vector : {false, true}) {
            RAM_DESIGN d;
            const RAM_PLAN plan = RAM_PLAN::random(seed);
            plan.build(d);
            d.infer(with_vector);
            texts[with_vector] = d.text();
        }
        EXPECT_EQ(texts[0], texts[1]) << seed;
    }
}

}  // namespace
