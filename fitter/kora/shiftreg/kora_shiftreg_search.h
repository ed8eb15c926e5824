#pragma once

#include <functional>
#include <map>
#include <vector>

#include "fitter/kora/shiftreg/kora_shiftreg_candidate.h"

class CDB_ATOM_ITERM;
class CDB_ATOM_NODE;
class CDB_ATOM_OTERM;

// Finds the shift registers of the top netlist: registers in a row that share their controls and whose values
// are used elsewhere only at equal distances, the taps. A quick estimate ranks each register as the start of
// one; the best is then followed in earnest, and what it covers starts no other. It changes nothing.
class KORA_SHIFTREG_SEARCH {
public:
    explicit KORA_SHIFTREG_SEARCH(const KORA_SHIFTREG::SETTINGS& settings);  // makes the estimates

    bool has_prospects() const { return !m_metric_map.empty(); }
    std::vector<CDB_ATOM_NODE*> get_valid_dffs() const;
    std::vector<KORA_SHIFTREG_CANDIDATE> find_best_shift_registers();  // best first; once

    static bool is_valid_dff(CDB_ATOM_NODE* node);  // a LUTRAM can do its work

private:
    static constexpr int NONE = -1;

    // A valid register. Others are named by their index in m_dffs.
    struct DFF {
        CDB_ATOM_NODE* atom;
        CDB_ATOM_OTERM* q;
        int controls;     // equal for equal clock, enable, clear, region and partition
        int next = NONE;  // the register that shifts on from this one and is its only load
        bool is_used = false;
    };
    // What a shift register that starts at a register is expected to be.
    struct ESTIMATE {
        int tap_size = NONE;  // registers to the first tap
        int tap = NONE;       // the last of them; later the last of all taps of that size
        int tap_count = NONE;
    };

    void collect_dffs();
    int get_index(const CDB_ATOM_NODE* atom) const;
    int get_follower(int dff, const CDB_ATOM_ITERM* load) const;  // shifts on through the load, or NONE
    void show(const char* format, int dff) const;                 // with the register's path
    void show_loop(const char* format, int dff) const;            // with its name and its path

    void find_single_taps();
    void find_multi_taps_of_one_size();
    void find_multi_taps();
    ESTIMATE join_mixed_sizes(int start, std::vector<int>& path_marker) const;

    bool find_shift_register(int start, std::vector<int>& chain, int& tap_distance) const;
    bool find_next_tap(std::vector<int>& chain, int& tap_distance) const;
    void show_verdict(const KORA_SHIFTREG_CANDIDATE& candidate, int stored_metric) const;
    void mark_used_registers(const std::vector<int>& chain);

    const KORA_SHIFTREG::SETTINGS& m_settings;
    std::vector<DFF> m_dffs;                               // in netlist order
    std::vector<int> m_index;                              // by atom id
    std::vector<ESTIMATE> m_estimates;                     // by index
    std::multimap<int, int, std::greater<>> m_metric_map;  // the starts that wait, by expected metric
};
