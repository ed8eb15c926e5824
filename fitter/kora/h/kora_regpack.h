#pragma once

#include <map>
#include <vector>

#include "fitter/kora/h/kora_algorithm_base.h"
#include "fitter/kora/h/kora_changed_atoms.h"

class CDB_ATOM_NODE;
class KORA_MAC;

// Rebalances the pipeline registers of DSP blocks. First each block's registers move to the stages where
// they help most, its inputs and outputs. Then, where lookup tables next to a block are critical, an inner
// stage leaves the block and becomes registers of the fabric, which later passes can move and retime.
//
// Works once in a process, and only with "kora_regpack" on. It decides before it edits; nothing is undone.
class KORA_REGPACK : public KORA_ALGORITHM_BASE {
public:
    enum DIRECTION { BACKWARD, FORWARD };  // to the block's inputs, to its outputs

    KORA_REGPACK(KORA_STRATEGY* strategy, TDC_INCR_WNS_DOMAIN domain);

    int type() const override { return KORA_ALGORITHM_REGPACK; }
    int Run() override;

    // The rules, for stages of KORA_MAC_STAGE. A refusal says why in a debug line. Timing can be checked
    // only within `Run`.
    static bool can_move_pipeline(const KORA_MAC& mac, int from, int to);
    bool can_unpack_registers(const KORA_MAC& mac, int stage, DIRECTION direction, bool check_timing) const;

private:
    // The steps.
    void read_settings();
    std::vector<CDB_ATOM_NODE*> balance_blocks();  // answers those that might be unpacked
    void balance(KORA_MAC& mac);
    bool is_unpack_candidate(const KORA_MAC& mac) const;
    void unpack_blocks(const std::vector<CDB_ATOM_NODE*>& candidates);
    void read_clocks();
    void unpack_critical_sides(KORA_MAC& mac);

    // Edits, each made only when its rules allow it.
    void move_pipeline(KORA_MAC& mac, int from, int to);
    bool unpack_registers(KORA_MAC& mac, int stage, DIRECTION direction);

    bool timing_allows_unpacking(const KORA_MAC& mac, int stage, DIRECTION direction) const;

    static bool s_done;

    KORA_CHANGED_ATOMS m_changed_atoms;
    std::map<int, int> m_clock_tmin;    // by clock id: the shortest period that its paths allow, ps
    std::map<int, int> m_clock_period;  // the one that the user asked for

    // Settings.
    int m_input_threshold = 0;  // ps; a side with a larger margin stays as it is
    int m_output_threshold = 0;
    int m_fmax_threshold_2_level = 0;  // MHz; a faster block must keep one inner stage
    int m_fmax_threshold_3_level = 0;  // a faster one both
};
