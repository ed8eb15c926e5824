#pragma once

#include <memory>
#include <string>
#include <vector>

class CDB_SGATE_COMPONENT;
class CDB_SGATE_NETLIST;
class CDB_SGATE_NODE;
class CMP_FACADE;
class MSG_I;

// The synthesis report: a tree of folders that hold tables of texts. A folder owns what is in it.

class RDB_OBJECT {
public:
    const std::string& get_name() const { return m_name; }

protected:
    explicit RDB_OBJECT(const std::string& name) : m_name(name) {}

private:
    std::string m_name;
};

class RDB_FOLDER_OBJECT;

class RDB_TABLE_OBJECT : public RDB_OBJECT {
public:
    const std::vector<std::string>& get_titles() const { return m_titles; }
    const std::vector<std::vector<std::string>>& get_rows() const { return m_rows; }

private:
    friend RDB_TABLE_OBJECT* kcu_get_table_object(RDB_FOLDER_OBJECT*, const std::string&,
                                                  const std::vector<std::string>&);
    friend void kcu_add_data_row_to_report_table(const std::vector<std::string>&, RDB_TABLE_OBJECT*);
    friend void kcu_check_and_remove_empty_table(RDB_TABLE_OBJECT**);

    RDB_TABLE_OBJECT(RDB_FOLDER_OBJECT* folder, const std::string& name,
                     const std::vector<std::string>& titles)
        : RDB_OBJECT(name), m_folder(folder), m_titles(titles) {}

    RDB_FOLDER_OBJECT* m_folder;  // owns this table
    std::vector<std::string> m_titles;
    std::vector<std::vector<std::string>> m_rows;
};

class RDB_FOLDER_OBJECT : public RDB_OBJECT {
public:
    explicit RDB_FOLDER_OBJECT(const std::string& name) : RDB_OBJECT(name) {}

    const std::vector<std::unique_ptr<RDB_FOLDER_OBJECT>>& get_folders() const { return m_folders; }
    const std::vector<std::unique_ptr<RDB_TABLE_OBJECT>>& get_tables() const { return m_tables; }

private:
    friend RDB_FOLDER_OBJECT* rdb_get_folder_by_name(RDB_FOLDER_OBJECT*, const std::string&, bool);
    friend RDB_TABLE_OBJECT* kcu_get_table_object(RDB_FOLDER_OBJECT*, const std::string&,
                                                  const std::vector<std::string>&);
    friend void kcu_check_and_remove_empty_table(RDB_TABLE_OBJECT**);

    std::vector<std::unique_ptr<RDB_FOLDER_OBJECT>> m_folders;
    std::vector<std::unique_ptr<RDB_TABLE_OBJECT>> m_tables;
};

class RDB_REPORT {
public:
    RDB_REPORT();
    RDB_FOLDER_OBJECT* get_current_folder() { return &m_current_folder; }

private:
    RDB_FOLDER_OBJECT m_current_folder;
};

// Finds the folder or table, or makes it. A table that is found keeps its titles and rows.
RDB_FOLDER_OBJECT* rdb_get_folder_by_name(RDB_FOLDER_OBJECT* parent, const std::string& name, bool create);
RDB_TABLE_OBJECT* kcu_get_table_object(RDB_FOLDER_OBJECT*, const std::string& name,
                                       const std::vector<std::string>& titles);
RDB_TABLE_OBJECT* find_table(RDB_FOLDER_OBJECT*, const std::string& name);  // null when there is none

void kcu_add_data_row_to_report_table(const std::vector<std::string>& row, RDB_TABLE_OBJECT*);
// Deletes a table without rows and makes the pointer null.
void kcu_check_and_remove_empty_table(RDB_TABLE_OBJECT**);

// What the user reads about a megafunction instance: its parameters as sub-messages of `message`,
// and the registers that went into it as rows of a table.
void opt_add_parameter_messages(MSG_I* message, CDB_SGATE_COMPONENT*);
void opt_update_packed_registers_report(CDB_SGATE_COMPONENT*, const std::vector<CDB_SGATE_NODE*>& registers,
                                        const char* label, CMP_FACADE*);

class SUTIL_STATS {
public:
    // Debug lines with the number of gates of each kind.
    static void report_on_netlist(CDB_SGATE_NETLIST*, int, const char* title, bool);
};

// Names of folders, tables and column titles. A folder's name follows that of the folder around it:
// "Synthesis Optimization Results".
inline constexpr const char* RDB_SYNTH_FORMAL_VERIFICATION_SUB_FOLDER = "Formal Verification";
inline constexpr const char* RDB_SYNTH_OPTIMIZATION_RESULTS = "Optimization Results";

inline constexpr const char* RDB_SYNTH_FV_SUGGESTED_RAM_INST = "Suggested RAM Instances";
inline constexpr const char* RDB_SYNTH_FV_SUGGESTED_ROM_INST = "Suggested ROM Instances";
inline constexpr const char* RDB_SYNTH_FV_SUGGESTED_SR_INST = "Suggested Shift Register Instances";
inline constexpr const char* RDB_SYNTH_FV_AUTO_BLACKBOX = "Entities Made Black Boxes";
inline constexpr const char* RDB_SYNTH_FV_BLACKBOX = "Black Boxes";
inline constexpr const char* RDB_SYNTH_REGISTERS_ADDED_FOR_PASS_THROUGH_LOGIC =
    "Registers Added for RAM Pass-Through Logic";

inline constexpr const char* RDB_SYNTH_FV_RAM_DESIGN_LOGIC = "RAM Design Logic";
inline constexpr const char* RDB_SYNTH_FV_RAM_TYPE = "Megafunction";
inline constexpr const char* RDB_SYNTH_FV_ROM_DESIGN_LOGIC = "ROM Design Logic";
inline constexpr const char* RDB_SYNTH_FV_ROM_NUMWORDS_A = "NUMWORDS_A";
inline constexpr const char* RDB_SYNTH_FV_ROM_WIDTH_A = "WIDTH_A";
inline constexpr const char* RDB_SYNTH_FV_FIRST_REG_NAME = "First Register";
inline constexpr const char* RDB_SYNTH_FV_SR_NUM_TAPS = "NUMBER_OF_TAPS";
inline constexpr const char* RDB_SYNTH_FV_SR_TAP_DIST = "TAP_DISTANCE";
inline constexpr const char* RDB_SYNTH_FV_SR_WIDTH = "WIDTH";
inline constexpr const char* RDB_SYNTH_FV_BLACKBOXED_ENTITY = "Entity";
inline constexpr const char* RDB_SYNTH_FV_BLACKBOX_TYPE = "Black Box Type";
inline constexpr const char* RDB_SYNTH_REGISTER_NAME = "Register Name";
inline constexpr const char* RDB_SYNTH_RAM_NAME = "RAM Name";
