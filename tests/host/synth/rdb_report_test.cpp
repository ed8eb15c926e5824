/*
 * Exercises report folders and tables, the messages and rows that describe a generated instance,
 * and the records kept for formal verification. The getters look a name up in the given parent and
 * can make it, so the tests repeat calls and compare pointers. Parameters stored on an instance
 * are read back from a posted message, while packed registers go to the report that has been set
 * on the facade. The hint manager is one shared object, so its hints stay visible across calls to
 * get_instance().
 */
#include "host/synth/rdb_report.h"

#include <gmock/gmock.h>

#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "host/gates/gate_functions.h"
#include "host/samples/gate_design.h"
#include "host/synth/fv_hints.h"
#include "tests/posted_messages.h"

namespace {

TEST(rdb_report, folders_and_tables_are_found_or_made) {
    RDB_REPORT report;
    RDB_FOLDER_OBJECT* folder = rdb_get_folder_by_name(report.get_current_folder(), "folder", true);
    EXPECT_EQ(rdb_get_folder_by_name(report.get_current_folder(), "folder", true), folder);
    // A folder is not found inside itself: the search covers what the given folder holds, and
    // false keeps a miss from creating anything.
    EXPECT_FALSE(rdb_get_folder_by_name(folder, "folder", false));

    RDB_TABLE_OBJECT* table = kcu_get_table_object(folder, "table", {"a", "b"});
    kcu_add_data_row_to_report_table({"1"}, table);
    // Titles count only when the table is made. This call finds the existing one, so "c" is
    // dropped.
    EXPECT_EQ(kcu_get_table_object(folder, "table", {"c"}), table);
    EXPECT_THAT(table->get_titles(), testing::ElementsAre("a", "b"));
    // The row added above keeps the table and the pointer. Without a row, as below, the table
    // leaves its folder and the caller's pointer becomes null, which the function accepts on the
    // next call.
    kcu_check_and_remove_empty_table(&table);
    EXPECT_EQ(find_table(folder, "table"), table);

    RDB_TABLE_OBJECT* empty = kcu_get_table_object(folder, "empty", {"a"});
    kcu_check_and_remove_empty_table(&empty);
    EXPECT_FALSE(empty);
    EXPECT_FALSE(find_table(folder, "empty"));
    kcu_check_and_remove_empty_table(&empty);
}

TEST(rdb_report, tells_what_went_into_an_instance) {
    GATE_DESIGN d;
    const GATE_SIGNAL clock = d.input("clk");
    CDB_SGATE_NODE* reg = d.reg("r[0]", clock, {clock}).gate();
    CDB_SGATE_COMPONENT* instance = rtl_create_component_instance(d.elaborate_info(), d.facade(), reg,
                                                                  CDB_SGATE_COMPONENT_ORVSYNCRAM, false);
    d.netlist()->add_node(instance, true);
    rtl_set_component_int_parameter(instance, d.elaborate_info(), "WIDTH_A", 4);
    rtl_set_component_string_parameter(instance, d.elaborate_info(), "OPERATION_MODE", "ROM");
    // Setting a parameter again replaces its value but keeps its place: WIDTH_A goes from 4 to 8
    // and is still listed first, on a single line.
    rtl_set_component_int_parameter(instance, d.elaborate_info(), "WIDTH_A", 8);

    const POSTED_MESSAGES messages;
    MSG_I message(nullptr);
    opt_add_parameter_messages(&message, instance);
    message.post();
    std::vector<std::string> lines;
    for (const MSG_SINK::ENTRY& line : messages.entries().at(0).sub_messages) lines.push_back(line.text);
    EXPECT_THAT(lines,
                testing::ElementsAre("Parameter WIDTH_A set to 8", "Parameter OPERATION_MODE set to ROM"));

    opt_update_packed_registers_report(instance, {reg}, "ROM", d.facade());  // without a report
    RDB_REPORT report;
    d.facade()->set_report(&report);
    // With no registers the results folder is still made, but no table is put in it.
    opt_update_packed_registers_report(instance, {}, "ROM", d.facade());
    RDB_FOLDER_OBJECT* results =
        rdb_get_folder_by_name(report.get_current_folder(), "Synthesis Optimization Results", false);
    ASSERT_TRUE(results);
    EXPECT_TRUE(results->get_tables().empty());
    opt_update_packed_registers_report(instance, {reg}, "ROM", d.facade());
    ASSERT_EQ(results->get_tables().size(), 1);
    EXPECT_THAT(results->get_tables()[0]->get_rows(),
                testing::ElementsAre(
                    testing::ElementsAre(reg->get_string_hpath(), instance->get_string_hpath(), "ROM")));
}

TEST(fv_hints, a_multiplexer_has_one_hint_until_it_is_removed) {
    const auto manager = SYNTH::SUTIL::MUX2RAM_FV_HINT_MANAGER::get_instance();
    EXPECT_FALSE(manager->is_enabled());
    GATE_DESIGN d;
    CDB_SGATE_NODE* mux = d.and_gate({}).gate();
    EXPECT_FALSE(manager->get_hint(mux, false));
    const auto hint = manager->get_hint(mux, true);
    EXPECT_EQ(SYNTH::SUTIL::MUX2RAM_FV_HINT_MANAGER::get_instance()->get_hint(mux, false), hint);
    manager->remove_hint(mux);
    EXPECT_FALSE(manager->get_hint(mux, false));
}

TEST(fv_hints, a_black_box_holds_what_is_in_it) {
    CMP_FACADE facade(DEV_FAMILY_TESKA, "AUTO");
    HDB_INSTANCE_NAME* inner = facade.get_namespace()->get_name("outer|box|inner");
    HDB_INSTANCE_NAME* outer = facade.get_namespace()->get_name("outer");
    // Starts non-null so that a failed query can be seen to leave it alone.
    HDB_INSTANCE_NAME* box = outer;
    EXPECT_FALSE(sutil_is_hier_formal_verification_blackbox(inner, &box));
    EXPECT_EQ(box, outer);
    facade.create_assignment(
        {39, 0, ACF_FORMAL_VERIFICATION_BLACKBOX, inner->get_parent(0), "BLACKBOX", {}, true, true});
    // The assignment sits on the parent of inner and covers what lies below it, but not outer,
    // which lies above.
    EXPECT_TRUE(sutil_is_hier_formal_verification_blackbox(inner, &box));
    EXPECT_EQ(box, inner->get_parent(0));
    EXPECT_FALSE(sutil_is_hier_formal_verification_blackbox(outer, &box));
}

}  // namespace
