/*
 * Checks how a device object resolves the device named by the compilation, and which abilities the
 * family table grants. The device tests register sample devices first, then build a facade from a
 * family and a name, from which SUTIL_DEVICE works. The name can be a known device, AUTO, or one
 * that the family lacks, and the resource counts follow from that. The family tests need no facade
 * and read the table directly.
 */
#include "host/synth/sutil_device.h"

#include <gtest/gtest.h>

#include "host/common/cmp.h"
#include "host/synth/rtl_family_info.h"

namespace {

TEST(sutil_device, answers_for_the_device_that_the_compilation_names) {
    // Tests in one process repeat this call, so a second registration must do no harm.
    sutil_add_sample_devices();
    sutil_add_sample_devices();
    CMP_FACADE facade(DEV_FAMILY_TESKA, "S45");
    SUTIL_DEVICE device(&facade);
    EXPECT_TRUE(device.is_legal_family());
    EXPECT_TRUE(device.is_device_info_legal());
    EXPECT_FALSE(device.is_auto_device());
    EXPECT_STREQ(device.get_device_user_name(), "S45");
    EXPECT_EQ(device.get_resource_count(DEV_MLAB), 20);
    EXPECT_EQ(device.get_resource_count(DEV_MEDIUM_RAM_BLOCK), 4);
    // -1 means unknown and must not be used as a count; has_resource() answers false for it.
    EXPECT_EQ(device.get_resource_count(DEV_LARGE_RAM_BLOCK), -1) << "not reported";
    EXPECT_FALSE(device.has_resource(DEV_LARGE_RAM_BLOCK));
    EXPECT_FALSE(device.select_last_auto_device());
}

TEST(sutil_device, auto_stands_for_the_last_device_until_that_is_chosen) {
    sutil_add_sample_devices();
    CMP_FACADE facade(DEV_FAMILY_6, "AUTO");
    SUTIL_DEVICE device(&facade);
    EXPECT_TRUE(device.is_auto_device());
    EXPECT_TRUE(device.is_device_info_legal());
    // Already the count of L6, the device AUTO resolves to, so choosing it below changes the name
    // and the auto flag but not this number.
    EXPECT_EQ(device.get_resource_count(DEV_MEDIUM_RAM_BLOCK), 24);
    EXPECT_TRUE(device.select_last_auto_device());
    EXPECT_FALSE(device.is_auto_device());
    EXPECT_STREQ(device.get_device_user_name(), "L6");
    EXPECT_EQ(device.get_resource_count(DEV_MEDIUM_RAM_BLOCK), 24);
}

TEST(sutil_device, is_not_legal_when_the_family_lacks_it) {
    sutil_add_sample_devices();
    for (const char* name : {"S45", "AUTO"}) {
        // Pairs S45 with a family that lacks it, and AUTO with one that has no device to choose.
        // Both leave the family legal and the basic info present, but the count at -1.
        const DEV_FAMILY_ENUM family = name[0] == 'A' ? DEV_FAMILY_14 : DEV_FAMILY_6;
        CMP_FACADE facade(family, name);
        SUTIL_DEVICE device(&facade);
        EXPECT_TRUE(device.is_legal_family());
        EXPECT_FALSE(device.is_device_info_legal());
        EXPECT_FALSE(device.select_last_auto_device());
        EXPECT_EQ(device.get_resource_count(DEV_MEDIUM_RAM_BLOCK), -1);
        EXPECT_TRUE(device.get_basic_info());
    }
    EXPECT_TRUE(sutil_device_resources_can_be_used(DEV_FAMILY_6));
    EXPECT_FALSE(sutil_device_resources_can_be_used(DEV_FAMILY_14));
}

TEST(sutil_device, a_design_may_have_to_fit_a_companion) {
    sutil_add_sample_devices();
    CMP_FACADE facade(DEV_FAMILY_ULVIN_34, "S34");
    EXPECT_FALSE(sutil_ulvin_migration_enabled(&facade, DEV_FAMILY_6));
    EXPECT_FALSE(sutil_get_companion_device_for_ulvin(&facade));
    sutil_set_companion(&facade, DEV_FAMILY_6, "S6");
    EXPECT_TRUE(sutil_ulvin_migration_enabled(&facade, DEV_FAMILY_6));
    // The question concerns one target family: a companion in DEV_FAMILY_6 does not enable
    // DEV_FAMILY_60.
    EXPECT_FALSE(sutil_ulvin_migration_enabled(&facade, DEV_FAMILY_60));
    // The caller owns the returned device, hence the unique_ptr; with no companion set the result
    // is null.
    const std::unique_ptr<SUTIL_DEVICE> companion(sutil_get_companion_device_for_ulvin(&facade));
    ASSERT_TRUE(companion);
    EXPECT_EQ(companion->get_resource_count(DEV_LE_FF), 2000);
    sutil_set_companion(&facade, DEV_FAMILY_6, "");
    EXPECT_FALSE(sutil_ulvin_migration_enabled(&facade, DEV_FAMILY_6));
}

// Other mixtures leave inference without a way to build a RAM.
TEST(rtl_family_info, capabilities_of_each_family_go_together) {
    int families = 0;
    // Numbers without a family give null and are skipped. A family added to the table changes the
    // total of 22 below, and one numbered 100 or more would be missed here.
    for (int number = 0; number < 100; ++number) {
        const RTL_FAMILY_INFO* family = rtl_get_family_info(DEV_FAMILY_ENUM(number));
        if (!family) continue;
        ++families;
        EXPECT_EQ(family->family, number);
        EXPECT_TRUE(family->ram_can_do_single_port_old_data || family->ram_can_do_single_port_new_data);
        EXPECT_EQ(family->single_port_needs_no_bypass, family->ram_can_do_single_port_new_data);
        // An implication: where the first ability is present, the second must be too.
        EXPECT_TRUE(!family->ram_can_do_new_data_with_nbe_read(false) ||
                    family->ram_can_do_single_port_new_data);
    }
    EXPECT_EQ(families, 22);
}

TEST(rtl_family_info, sizes_that_are_worth_a_block) {
    const RTL_FAMILY_INFO& family = *rtl_get_family_info(DEV_FAMILY_TESKA);
    // 8 x 8 = 64 bits are enough for a RAM, 9 x 7 = 63 are too few for a ROM. The third size is
    // 2^32 bits, which a 32-bit product would wrap to 0.
    EXPECT_TRUE(family.can_infer_ram(8, 8));
    EXPECT_FALSE(family.can_infer_rom(9, 7));
    EXPECT_TRUE(family.can_infer_ram(1u << 31, 2)) << "4 gigabits";

    EXPECT_TRUE(family.can_use_orvshift_taps(false, 1, 32, 2));
    EXPECT_FALSE(family.can_use_orvshift_taps(false, 1, 32, 1));
    // With true in front, 3 suffices even when the last argument is 1, while 2 fails even with
    // 100.
    EXPECT_TRUE(family.can_use_orvshift_taps(true, 1, 3, 1));
    EXPECT_FALSE(family.can_use_orvshift_taps(true, 1, 2, 100));
    EXPECT_FALSE(family.can_use_orvshift_taps(true, 0, 3, 100));
}

}  // namespace
