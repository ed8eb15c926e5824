/*
 * Checks which atoms KORA_INST_ASGN_MGR lets an edit touch when one option is set for the whole
 * design, for one instance, or for both. Options have to be set before the manager is built, and
 * without a flag mask it allows both atoms. Once the mask names the assignment, the answers depend
 * on whether the instance differs from the design.
 */
#include "fitter/kora/h/kora_inst_asgn_mgr.h"

#include <gtest/gtest.h>

#include "host/atoms/amm.h"
#include "host/common/cfg.h"
#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "host/samples/atom_design.h"

namespace {

enum VALUE { OFF, ON, UNSET };

// UNSET never reaches the target, so the option stays absent instead of being written as 2.
void set_option(HDB_OPTION_TARGET* target, VALUE value) {
    if (value == UNSET) return;
    target->set_option(KORA_INST_ASGN_MGR::ACF_VARIABLE_FROM_VELK_INST_ASGN, value);
}

TEST(KORA_INST_ASGN_MGR, edits_need_the_assignments_of_the_mask) {
    const struct {
        VALUE design, instance;  // as the user set them
        bool disabled;
        bool is_on;  // some instance alone has it on
        // With the design OFF and the instance ON, the mask admits the instance and refuses the
        // rest. With ON and OFF it is the reverse, and is_on is false because no instance has it
        // on alone.
        bool instance_is_allowed, others_are_allowed;
    } rows[] = {
        {UNSET, UNSET, false, false, true, true},  // nobody differs, so nobody is asked
        {UNSET, OFF, false, false, true, true},   {ON, ON, false, false, true, true},
        {UNSET, ON, false, true, true, false},    {OFF, ON, false, true, true, false},
        {ON, OFF, false, false, false, true},     {ON, OFF, true, false, true, true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        ATOM_DESIGN design;
        CDB_ATOM_NODE* instance = design.lut("instance", "A", {design.input("a")});
        CDB_ATOM_NODE* other = design.lut("other", "A", {design.input("b")});
        design.output("y", instance);
        design.output("z", other);
        design.begin_stage(KORA_PRE_APL_BLE);
        set_option(design.facade()->get_global_options(), row.design);
        set_option(instance->get_instance_name(), row.instance);
        cfg_set_value("velk_disable_velk_instance_assignments", row.disabled ? "on" : "off");

        KORA_INST_ASGN_MGR manager;
        EXPECT_EQ(manager.is_instance_assignment_on(KORA_INSTANCE_ASSIGNMENT_VELK), row.is_on);
        EXPECT_TRUE(manager.is_operation_allowed(instance));  // no mask, no conditions
        EXPECT_TRUE(manager.is_operation_allowed(other));

        KORA_INST_ASGN_MGR::FLAGS mask;
        mask.set(KORA_INSTANCE_ASSIGNMENT_VELK, true);
        manager.set_flag_mask(mask);
        EXPECT_EQ(manager.is_operation_allowed(instance), row.instance_is_allowed);
        EXPECT_EQ(manager.is_operation_allowed(other), row.others_are_allowed);

        // A later copy has the assignments of its own name.
        CDB_ATOM_NODE* copy = nullptr;
        design.utility()->duplicate_atom(instance, &copy);
        EXPECT_EQ(manager.is_operation_allowed(copy), row.others_are_allowed);
        HDB_OPTION_TARGET::duplicate_option(instance->get_instance_name(), copy->get_instance_name());
        // The copied option counts once the manager is told of the copy's output; until then the
        // copy is answered like the other atoms.
        manager.add_oterm(copy->get_single_oterm());
        EXPECT_EQ(manager.is_operation_allowed(copy), row.instance_is_allowed);
    }
}

}  // namespace
