/*
 * Checks how many RAM blocks, MLABs and registers OPT_RAM_RESOURCE_CONSTRAINTS allows a design.
 * All tests but the last go through count_all(), which registers a device with the given element
 * counts, builds the constraints on it and returns five limits to compare at once. The cases cover
 * elements that the device doesn't report, limits set by the user or on a partition, and a
 * companion device. The last test reads the dumped text instead.
 */
#include "synth/infer/choice/opt_ram_resource_constraints.h"

#include <gtest/gtest.h>

#include "host/common/cfg.h"
#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "host/common/khd.h"
#include "host/samples/gate_design.h"
#include "host/synth/rtl_family_info.h"
#include "tests/posted_messages.h"

namespace {

using COUNTS = std::map<DEV_ELEMENT_ENUM, int>;
constexpr int UNLIMITED = OPT_RAM_RESOURCE_CONSTRAINTS::UNLIMITED_NUMBER;
// The counts all differ, so a limit taken from the wrong element shows in the result.
const COUNTS FULL_DEVICE = {{DEV_SMALL_RAM_BLOCK, 7},
                            {DEV_MEDIUM_RAM_BLOCK, 8},
                            {DEV_LARGE_RAM_BLOCK, 9},
                            {DEV_MLAB, 500},
                            {DEV_FF, 9000}};

// Small, medium and large blocks, MLABs, registers.
std::vector<int> count_all(GATE_DESIGN& d, const COUNTS& counts, CDB_SGATE_HIERARCHY* hierarchy) {
    const DEV_FAMILY_ENUM family = d.facade()->get_family();
    SUTIL_DEVICE::add_device(family, "D", counts);
    SUTIL_DEVICE device(d.facade());
    const OPT_RAM_RESOURCE_CONSTRAINTS limits(&device, rtl_get_family_info(family), d.facade(), hierarchy);
    return {limits.get_device_small_rams(), limits.get_device_medium_rams(), limits.get_device_mega_rams(),
            limits.get_device_mlabs_stable(), limits.get_device_regs()};
}

TEST(RamResourceConstraints, FallsBackOnWhatTheDeviceReports) {
    // 410 LUTRAM cells give 20 MLABs, at 20 cells each with the rest dropped. Without DEV_FF the
    // registers come from DEV_LE_FF or DEV_LOGIC_ELEMENT, but a reported 0 isn't passed over for
    // the 70 or 90 and gives -1.
    const struct {
        DEV_FAMILY_ENUM family;
        COUNTS counts;
        int mlabs, registers;
    } CASES[] = {{DEV_FAMILY_TESKA, {{DEV_LUTRAM_CELL, 410}, {DEV_LE_FF, 70}}, 20, 70},
                 {DEV_FAMILY_TESKA, {{DEV_FF, 0}, {DEV_LE_FF, 70}, {DEV_LOGIC_ELEMENT, 90}}, 0, -1},
                 {DEV_FAMILY_65, {{DEV_LOGIC_ELEMENT, 90}}, 0, 90},
                 {DEV_FAMILY_ULVIN_35, {{DEV_FF, 5}}, UNLIMITED, UNLIMITED}};
    for (const auto& c : CASES) {
        GATE_DESIGN d(c.family);
        EXPECT_EQ(count_all(d, c.counts, d.hierarchy()), (std::vector{-1, -1, -1, c.mlabs, c.registers}));
    }
}

TEST(RamResourceConstraints, LimitsOfTheUserOnlyLower) {
    // 101 LABs give 50 MLABs, half of them rounded down, and 101 * 20 = 2020 registers; the next
    // two families have an MLAB per LAB and 10 or 16 registers. -1 sets no limit. 214748365 * 20
    // doesn't fit an int and would wrap to 4 in 32 bits, but must lower nothing.
    const struct {
        DEV_FAMILY_ENUM family;
        int labs, mlabs, registers;
    } CASES[] = {{DEV_FAMILY_59, 101, 50, 2020},
                 {DEV_FAMILY_61, 100, 100, 1000},
                 {DEV_FAMILY_14, 100, 100, 1600},
                 {DEV_FAMILY_59, -1, 500, 9000},
                 {DEV_FAMILY_59, 214748365, 500, 9000}};
    for (const auto& c : CASES) {
        GATE_DESIGN d(c.family);
        HDB_NAMESPACE* options = d.facade()->get_global_options();
        options->set_option(ACF_MAX_LABS, c.labs);
        // 0 is a real limit and leaves no small block, whereas the 80 below exceeds the 8 of the
        // device and changes nothing.
        options->set_option(ACF_MAX_SMALL_RAM_BLOCKS, 0);
        options->set_option(ACF_MAX_MEDIUM_RAM_BLOCKS, 80);
        options->set_option(ACF_MAX_LARGE_RAM_BLOCKS, 2);
        EXPECT_EQ(count_all(d, FULL_DEVICE, d.hierarchy()), (std::vector{0, 8, 2, c.mlabs, c.registers}));
        // Without a hierarchy no option of the user applies.
        EXPECT_EQ(count_all(d, FULL_DEVICE, nullptr), (std::vector{7, 8, 9, 500, 9000}));
    }
}

TEST(RamResourceConstraints, LimitsAreThoseOfThePartition) {
    GATE_DESIGN d;
    HDB_NAMESPACE* names = d.facade()->get_namespace();
    KHD_ROOT::get()->get_partition_model("")->add_partition(names->get_name("part"), false);
    names->get_name("part")->set_option(ACF_MAX_MEDIUM_RAM_BLOCKS, 3);
    // Has no effect, as the hierarchy lies within the partition "part", whose 3 counts.
    names->get_name("part|inner")->set_option(ACF_MAX_MEDIUM_RAM_BLOCKS, 1);
    CDB_SGATE_HIERARCHY inner(names->get_name("part|inner"));
    EXPECT_EQ(count_all(d, FULL_DEVICE, &inner)[1], 3);
    EXPECT_EQ(count_all(d, FULL_DEVICE, d.hierarchy())[1], 8);
}

TEST(RamResourceConstraints, TheDesignMustFitTheCompanionToo) {
    COUNTS smaller = FULL_DEVICE;
    smaller[DEV_MEDIUM_RAM_BLOCK] = 2;
    smaller[DEV_MLAB] = 30;
    SUTIL_DEVICE::add_device(DEV_FAMILY_7, "C", smaller);
    SUTIL_DEVICE::add_device(DEV_FAMILY_60, "C", smaller);

    GATE_DESIGN d(DEV_FAMILY_ULVIN_36);
    sutil_set_companion(d.facade(), DEV_FAMILY_7, "C");
    // Each limit is the smaller one of the two devices, hence 2 medium blocks and 30 MLABs.
    EXPECT_EQ(count_all(d, FULL_DEVICE, d.hierarchy()), (std::vector{7, 2, 9, 30, 9000}));
    sutil_set_companion(d.facade(), DEV_FAMILY_60, "C");  // goes with another family
    // The registers are unlimited again, so the 9000 above came from the companion.
    EXPECT_EQ(count_all(d, FULL_DEVICE, d.hierarchy()), (std::vector{7, 8, 9, 500, UNLIMITED}));
}

TEST(RamResourceConstraints, Dump) {
    cfg_set_value("msg_debug_level", "2");
    SUTIL_DEVICE::add_device(DEV_FAMILY_TESKA, "D", FULL_DEVICE);
    GATE_DESIGN d;
    SUTIL_DEVICE device(d.facade());
    POSTED_MESSAGES posted;
    OPT_RAM_RESOURCE_CONSTRAINTS(&device, rtl_get_family_info(DEV_FAMILY_TESKA), d.facade(), nullptr)
        .dump_constraints();
    const std::vector<std::string> lines = posted.take_texts();
    ASSERT_EQ(lines.size(), 9u);
    // FULL_DEVICE has no DEV_LOGIC_ELEMENT, hence -1.
    EXPECT_EQ(lines[0], "Device: The number of LEs in the device is -1.");
    EXPECT_EQ(lines[6], "Device: The number of mega RAMs in the device is 9.");
}

}  // namespace
