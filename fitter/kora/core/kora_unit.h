#pragma once

#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "fitter/kora/h/kora_algorithm_base.h"

class CDB_ATOM_ITERM;
class CDB_ATOM_NODE;
class CDB_ATOM_OTERM;
class KORA_TDB_API;
class TDB_NODE;
struct KORA_CTREE_MARKER;

// The tester: runs the commands of scripts, which edit the design, run single tricks and report timing.
// A command that can't be carried out says why in a debug line and changes nothing. There is one tester at
// most; while it lives, unknown coordinates of trial connections count as 0.
class KORA_UNIT : public KORA_ALGORITHM_BASE {
public:
    // Without a strategy it makes the design view and the edit layer itself, and deletes them at its end.
    KORA_UNIT(KORA_STRATEGY* strategy, const std::string& script_file);
    ~KORA_UNIT() override;

    static bool IsEnabled() { return s_is_enabled; }

    int type() const override { return KORA_ALGORITHM_UNIT; }
    int Run() override;  // the lines of the script file; always 1
    void run_cmd(const std::string& line);

private:
    struct COMMAND;
    using ATOM_NAMES = std::unordered_map<std::string, unsigned>;  // atom ids

    // No count, coordinate or delay in a script or its files may be larger.
    static constexpr int MAX_NUMBER = 1'000'000;

    static const COMMAND* find_command(const std::string& word);

    // The next word of the line. Null or none when it is missing, or names nothing, or is too large.
    // Letters where a number belongs read as 0.
    bool has_token() const { return m_token_idx < m_tokens.size(); }
    const std::string* nextToken();
    bool nextTokenIs(const char* word);  // another one is ignored
    std::optional<int> nextTokenInt();
    std::optional<int> nextTokenIntOr(int if_missing);
    std::optional<unsigned long> nextTokenLong();
    std::optional<float> nextTokenFloat();
    CDB_ATOM_NODE* nextTokenAtom(const char* command);  // says that the command stops for it
    TDB_NODE* nextTokenNode();
    CDB_ATOM_ITERM* nextTokenIterm();
    CDB_ATOM_OTERM* nextTokenOterm();
    static bool is_in_range(double number);      // says so when it is not
    void ignore(const std::string& word) const;  // says that it is no option of the command

    static std::vector<CDB_ATOM_NODE*> get_atoms();  // but for those deleted under the marker

    // Of several that match, the first.
    CDB_ATOM_NODE* find_atom(const std::string& name);
    CDB_ATOM_NODE* find_mapped_atom(const std::string& name) const;
    static ATOM_NAMES get_atom_name_map();
    TDB_NODE* find_node(const std::string& name) const;
    static int find_lab_at_loc(int x, int y);

    // Commands that edit the netlist and the LABs.
    void marker();
    void connect();
    void disconnect();
    void undup();
    void undup(CDB_ATOM_OTERM* from, CDB_ATOM_OTERM* to);
    void dup_undup();
    void reg_chain();
    CDB_ATOM_OTERM* add_reg(CDB_ATOM_OTERM* driver);
    void set_lutmask();
    void add_atom_to_lab();
    void add_atom_to_lab_loc();
    void add_to_slot(CDB_ATOM_NODE* atom, int lab, const char* command);
    void create_lab_database();
    void check_legal_lab();
    void check_ble_placement_cmd();
    void assign_gid();
    void load_clusters();

    // Commands that run tricks and retiming.
    void run_dup();
    void run_bdup();
    void run_resyn();
    void run_rdup();
    void run_hfs_rdup();
    void run_khd_test();
    void dup_one();
    void resyn_one();
    void roll_one();
    void run_retime();
    void prepare_pass();
    bool read_pass_options(int* mode, std::optional<TDC_INCR_WNS_DOMAIN>& domain);
    int nextTokenMode();
    static void count_atom_types(int& combs, int& ffs);

    // Commands that report.
    void pre_report();
    void post_report();
    void show_graph();
    void dump_labs();
    void run_sta_tcl_cmd();

    // Commands for places and delays; a marker does not undo them.
    void set_loc();
    void dump_locs();
    void load_locs();
    void load_fdi();
    void anno_ff();
    void annotate_ic_delays();

    static bool s_is_enabled;

    std::string m_script_file;
    std::string m_line;  // the one being run
    std::vector<std::string> m_tokens;
    unsigned m_token_idx = 0;
    ATOM_NAMES m_atom_names;  // may lag behind edits: it is made anew when it fails
    KORA_TDB_API* m_tdb = nullptr;
    KORA_CTREE_MARKER* m_marker = nullptr;  // held from "marker get" to "marker free"
};
