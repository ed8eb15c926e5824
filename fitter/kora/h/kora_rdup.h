#pragma once

#include "fitter/kora/h/kora_mdup.h"

// The trick "rdup": moves and copies registers only. A copy takes the loads of a wider area than with
// "mdup", RAM and DSP blocks among them, and a better margin of the critical input is gain enough.
class KORA_RDUP : public KORA_SOLN_GENERATOR {
public:
    explicit KORA_RDUP(int mode);  // a KORA_DUP_MODE

    bool always_mark() override { return false; }
    bool use_local_margin() override { return true; }
    std::unique_ptr<KORA_APPLY_DRIVER> visit_driver(KORA_APPLY* apply, CDB_ATOM_OTERM* oterm,
                                                    CDB_ATOM_ITERM* crit) override;
    void generate_solutions(KORA_APPLY* apply, KORA_APPLY_DRIVER* driver, KORA_APPLY_SOLNS& out) override;

    // Settings, as they were when the library was loaded.
    static bool get_dup_any();  // false: only registers that feed a RAM or LUTRAM
    static bool get_ignore_dont_touch();

private:
    static bool ok_rdup(CDB_ATOM_OTERM* oterm);

    KORA_MDUP m_mdup;
};
