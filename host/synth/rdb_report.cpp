/*
 * Keeps a tree of named folders and tables in which lookup by name comes first and a new entry is
 * made only after a miss, so repeated calls add to the same table. The reporting functions build
 * on this: they get or make a table, append rows and drop the table again if nothing went in. Gate
 * counts go to the debug log instead and leave the tree alone.
 */
#include "host/synth/rdb_report.h"

#include <algorithm>
#include <cstdarg>
#include <map>

#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "host/common/msg.h"
#include "host/gates/cdb_sgate_component.h"
#include "host/gates/cdb_sgate_netlist.h"

namespace {

// Linear search that gives the first match or end(), so callers compare with the end of the same
// vector.
template <class OBJECT>
auto find_by_name(const std::vector<std::unique_ptr<OBJECT>>& objects, const std::string& name) {
    return std::find_if(objects.begin(), objects.end(),
                        [&](const std::unique_ptr<OBJECT>& object) { return object->get_name() == name; });
}

void print_debug_line(const char* format, ...) {
    va_list args;
    va_start(args, format);
    msg_local_vdebug("SYNTH", MSG_D_LEVEL_2, format, args);
    va_end(args);
}

}  // namespace

RDB_REPORT::RDB_REPORT() : m_current_folder("Synthesis") {}

RDB_FOLDER_OBJECT* rdb_get_folder_by_name(RDB_FOLDER_OBJECT* parent, const std::string& name, bool create) {
    const auto found = find_by_name(parent->m_folders, name);
    if (found != parent->m_folders.end()) return found->get();
    if (!create) return nullptr;
    // The folder lives on the heap, so the pointer stays good when the vector grows and moves its
    // elements.
    return parent->m_folders.emplace_back(std::make_unique<RDB_FOLDER_OBJECT>(name)).get();
}

RDB_TABLE_OBJECT* find_table(RDB_FOLDER_OBJECT* folder, const std::string& name) {
    const auto found = find_by_name(folder->get_tables(), name);
    return found == folder->get_tables().end() ? nullptr : found->get();
}

// The titles count only when the table is new.
RDB_TABLE_OBJECT* kcu_get_table_object(RDB_FOLDER_OBJECT* folder, const std::string& name,
                                       const std::vector<std::string>& titles) {
    if (RDB_TABLE_OBJECT* table = find_table(folder, name)) return table;
    return folder->m_tables.emplace_back(new RDB_TABLE_OBJECT(folder, name, titles)).get();
}

void kcu_add_data_row_to_report_table(const std::vector<std::string>& row, RDB_TABLE_OBJECT* table) {
    table->m_rows.push_back(row);
}

void kcu_check_and_remove_empty_table(RDB_TABLE_OBJECT** table) {
    if (!*table || !(*table)->m_rows.empty()) return;
    std::vector<std::unique_ptr<RDB_TABLE_OBJECT>>& tables = (*table)->m_folder->m_tables;
    // Tables are made only after a failed lookup, so the name is unique in its folder and finds
    // this very table. Erasing destroys it, which is why the caller's pointer is cleared next.
    tables.erase(find_by_name(tables, (*table)->get_name()));
    *table = nullptr;
}

void opt_add_parameter_messages(MSG_I* message, CDB_SGATE_COMPONENT* instance) {
    for (const CDB_SGATE_PARAMETER& parameter : instance->get_parameters()) {
        MSG_I line(nullptr);
        line.set_id(277001);
        line.fill_args("Parameter %1!s! set to %2!s!/ISYNTH_PARAMETER", parameter.name.c_str(),
                       parameter.get_text().c_str());
        message->add_sub_message(&line);
    }
}

void opt_update_packed_registers_report(CDB_SGATE_COMPONENT* instance,
                                        const std::vector<CDB_SGATE_NODE*>& registers, const char* label,
                                        CMP_FACADE* facade) {
    if (!facade->get_report()) return;
    RDB_FOLDER_OBJECT* current = facade->get_report()->get_current_folder();
    RDB_FOLDER_OBJECT* results =
        rdb_get_folder_by_name(current, current->get_name() + " " + RDB_SYNTH_OPTIMIZATION_RESULTS, true);
    // An earlier call may have made this table; its rows stay and the new ones follow.
    RDB_TABLE_OBJECT* table =
        kcu_get_table_object(results, "Registers Packed Into Megafunctions",
                             {RDB_SYNTH_REGISTER_NAME, "Megafunction Instance", "Kind"});
    for (const CDB_SGATE_NODE* reg : registers) {
        // A register with neither an instance name nor a name of its own gets no row.
        if (reg->get_instance_name() || *reg->get_name()) {
            kcu_add_data_row_to_report_table({reg->get_string_hpath(), instance->get_string_hpath(), label},
                                             table);
        }
    }
    // Removes the table just made if every register was skipped; one with rows from earlier calls
    // stays.
    kcu_check_and_remove_empty_table(&table);
}

void SUTIL_STATS::report_on_netlist(CDB_SGATE_NETLIST* netlist, int, const char* title, bool) {
    // The map is ordered, so the lines come out sorted by type name.
    std::map<std::string, int> counts;
    for (const CDB_SGATE_NODE* node : netlist->nodes()) ++counts[node->get_string_type_name()];
    print_debug_line("%s", title);
    for (const auto& [type, count] : counts) print_debug_line("  %s: %d", type.c_str(), count);
}
