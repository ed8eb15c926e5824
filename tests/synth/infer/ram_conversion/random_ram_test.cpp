// Random RAMs through recognition and conversion, held against the simulator.

#include <gmock/gmock.h>

#include <random>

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
        RAM_PLAN plan = RAM_PLAN::random(seed);
        if (d.family_info.ram_powers_up_uninitialized && plan.contents_wider == RAM_PLAN::NONE) {
            if (plan.is_register_bank) continue;
            plan.contents_wider = plan.a.read_wider;
        }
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
