#pragma once

#include "fitter/kora/h/kora_soln_generator.h"

// The trick "bdup", for a LUT that is fed by registers only: moves or copies it towards its critical load,
// and when that alone gains nothing, pulls the registers after it.
class KORA_BDUP : public KORA_SOLN_GENERATOR {
public:
    KORA_BDUP();

    std::unique_ptr<KORA_APPLY_DRIVER> visit_driver(KORA_APPLY* apply, CDB_ATOM_OTERM* oterm,
                                                    CDB_ATOM_ITERM* iterm) override;
    void generate_solutions(KORA_APPLY* apply, KORA_APPLY_DRIVER* driver, KORA_APPLY_SOLNS& out) override;

private:
    static bool ok_bdup(CDB_ATOM_OTERM* oterm, CDB_ATOM_ITERM* iterm);
};
