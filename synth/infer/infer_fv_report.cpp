#include "synth/infer/infer_fv_report.h"

#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "host/gates/cdb_sgate_netlist.h"
#include "host/gates/gate_functions.h"
#include "host/synth/fv_hints.h"
#include "synth/infer/infer_report.h"

bool infer_formal_verification_is_on() {
    const bool fv_mode = CDB_SGATE_NETLIST::formal_verification_is_on();
    if (cdb_sgate_synthesis_is_running_in_parallel()) INFER_ASSERT(!fv_mode);
    return fv_mode;
}

RDB_FOLDER_OBJECT* infer_get_fv_folder(CMP_FACADE* facade) {
    RDB_REPORT* report = facade->get_report();
    INFER_ASSERT(report != NULL);
    RDB_FOLDER_OBJECT* current = report->get_current_folder();
    const std::string name = current->get_name() + " " + RDB_SYNTH_FORMAL_VERIFICATION_SUB_FOLDER;
    return rdb_get_folder_by_name(current, name, /*create=*/true);
}

void infer_add_located_row(RDB_TABLE_OBJECT* table, std::vector<std::string> row,
                           const MSG_LOCATION_SCHEMA* location) {
    if (location) {
        const auto* in_text = dynamic_cast<const MSG_TEXT_LOCATION_SCHEMA*>(location);
        row.push_back(location->get_unmodified_source()->get_string());
        row.push_back(in_text ? std::to_string(in_text->get_line()) : "");
    }
    kcu_add_data_row_to_report_table(row, table);
}

void INFER_FV_REPORT::open_tables(const char* refusals_name, std::vector<std::string> titles) {
    RDB_FOLDER_OBJECT* folder = infer_get_fv_folder(m_facade);
    titles.insert(titles.end(), {"File", "Line"});
    m_refusals_table = kcu_get_table_object(folder, refusals_name, titles);
    m_black_box_table = kcu_get_table_object(folder, RDB_SYNTH_FV_BLACKBOX,
                                             {RDB_SYNTH_FV_BLACKBOXED_ENTITY, RDB_SYNTH_FV_BLACKBOX_TYPE});
}

void INFER_FV_REPORT::clean_up() {
    kcu_check_and_remove_empty_table(&m_refusals_table);
    kcu_check_and_remove_empty_table(&m_black_box_table);
}

bool INFER_FV_REPORT::check_black_box(HDB_INSTANCE_NAME* instance, const char* kind) {
    INFER_ASSERT(!cdb_sgate_synthesis_is_running_in_parallel());
    HDB_INSTANCE_NAME* black_box_instance = nullptr;
    if (!sutil_is_hier_formal_verification_blackbox(instance, &black_box_instance)) return false;
    if (black_box_instance)
        kcu_add_data_row_to_report_table({black_box_instance->get_hpath_to_root(), kind}, m_black_box_table);
    return true;
}

void INFER_FV_REPORT::report_refusal(const HDB_INSTANCE_NAME* instance, std::set<unsigned>& reported,
                                     const std::function<MSG_W*(const std::string&)>& make_warning,
                                     std::vector<std::string> cells) {
    if (!reported.insert(HDB_NAME_MGR::get_iname_id(instance)).second) return;
    const std::string path = infer_get_path(instance, m_facade);
    const MSG_LOCATION_SCHEMA* location = instance->get_location();
    if (!location && instance->get_parent(0)) location = instance->get_parent(0)->get_location();

    MSG_W* warning = make_warning(path);
    infer_set_location(warning, location, instance);
    infer_post(warning);
    cells.insert(cells.begin(), path);
    infer_add_located_row(m_refusals_table, std::move(cells), location);
}
