#pragma once

#include <memory>

#include "fitter/kora/h/kora_soln_generator.h"

class KORA_RESYN;

// The trick "resyn": rebuilds the cone of lookup tables in front of a critical one, so that late signals
// pass fewer tables. Gains where a late signal enters a cone at its far end.
class KORA_RES : public KORA_SOLN_GENERATOR {
public:
    // A rebuilt cone may have `max_luts` tables more than the old one; -1: any number. In area mode the
    // aim is a cone with fewer tables that is no more critical than the worst path.
    KORA_RES(int max_luts, bool area_mode);
    ~KORA_RES() override;

    // At most one solution.
    void generate_solutions(KORA_APPLY* apply, KORA_APPLY_DRIVER* driver, KORA_APPLY_SOLNS& out) override;

private:
    static bool supported_family();
    static bool ok_resyn(CDB_ATOM_OTERM* oterm, CDB_ATOM_ITERM* iterm);

    int m_verbose;
    std::unique_ptr<KORA_RESYN> m_resyn;
};
