#pragma once

#include <functional>
#include <set>
#include <string>
#include <vector>

#include "host/common/msg.h"
#include "host/synth/rdb_report.h"

class HDB_INSTANCE_NAME;

// Formal verification is on. It can't be while synthesis runs in parallel.
bool infer_formal_verification_is_on();

// The report's folder for formal verification; never null.
RDB_FOLDER_OBJECT* infer_get_fv_folder(CMP_FACADE* facade);
// Adds a row that ends with file and line, if there is a location.
void infer_add_located_row(RDB_TABLE_OBJECT* table, std::vector<std::string> row,
                           const MSG_LOCATION_SCHEMA* location);

// A verification tool can't follow registers into a memory block, so ROMs and shift registers are inferred
// inside its black boxes only. Keeps the two report tables that tell the user what became of each.
class INFER_FV_REPORT {
public:
    explicit INFER_FV_REPORT(CMP_FACADE* facade) : m_facade(facade) {}

    void clean_up();  // removes the tables that stayed empty

protected:
    // Finds or makes both tables. The titles are those before "File" and "Line".
    void open_tables(const char* refusals_name, std::vector<std::string> titles);

    // Lists the black box, if there is one, as the home of a memory of that kind.
    bool check_black_box(HDB_INSTANCE_NAME* instance, const char* kind);
    // Warns and adds a row of the instance's path and `cells`, unless `reported` has the instance already.
    void report_refusal(const HDB_INSTANCE_NAME* instance, std::set<unsigned>& reported,
                        const std::function<MSG_W*(const std::string& path)>& make_warning,
                        std::vector<std::string> cells);

private:
    CMP_FACADE* m_facade;
    RDB_TABLE_OBJECT* m_refusals_table = nullptr;  // both belong to the report
    RDB_TABLE_OBJECT* m_black_box_table = nullptr;
};
