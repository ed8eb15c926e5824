#pragma once

#include "synth/infer/shift_reg/shift_reg_registers.h"

// Follows the chain that begins at one register. Its first run without a tap gives the distance; further taps
// are added while the runs behind are as long, and a shorter run that divides the distance subdivides all others.
class SHIFT_REG_TAP_SEARCH {
public:
    SHIFT_REG_TAP_SEARCH(const SHIFT_REG_REGISTERS& registers, CDB_SGATE_NODE* first);

    // Call once. With `allow_adjust` the chain may begin a few registers later, so that its second run divides
    // the first.
    bool find_shift_register(bool skip_middle_check, bool allow_adjust);

    // What was found.
    int get_tap_distance() const { return m_tap_distance; }
    int get_number_of_taps() const { return m_tap_oterm_vec.size(); }
    const CDB_SGATE_NODE* get_last_dff() const { return m_tap_oterm_vec.back()->get_my_node(); }
    ACF_ENUM_VALUE_ENUM get_ramstyle() const { return m_walk.get_ramstyle(); }
    std::unique_ptr<OPT_SHIFT_REG_POTENTIAL_CANDIDATE> make_chain() const;  // without the ramstyle

private:
    struct RUN {
        CDB_SGATE_NODE* last;
        int length;
    };

    bool refuse(const char* reason) const;
    bool middle_of_shift_register() const;
    bool can_take_clear() const;
    RUN follow_run(SHIFT_REG_WALK& walk, CDB_SGATE_NODE* first, int max_length) const;
    bool find_first_tap();
    void find_other_taps(bool allow_adjust);
    bool find_next_tap(bool allow_adjust);
    void adjust_first_dff(int steps);
    void add_missing_tap_oterms(int distance);

    const SHIFT_REG_REGISTERS& m_registers;
    SHIFT_REG_WALK m_walk;
    CDB_SGATE_NODE* m_first_dff;
    int m_tap_distance = 0;
    std::vector<CDB_SGATE_OTERM*> m_tap_oterm_vec;
};
