#pragma once

#include <optional>

#include "fitter/kora/h/kora_loc_eval.h"

// Moves a driver to a better place, with its packing partner if it has one.
class KORA_MOVE_SOLN : public KORA_APPLY_SOLN {
public:
    // `partner` may be null. A `verbose` move of one atom prints how well the evaluator has predicted it.
    KORA_MOVE_SOLN(CDB_ATOM_OTERM* driver, CDB_ATOM_OTERM* partner, const KORA_LOC_SOLN& loc,
                   const KORA_LOC_EVAL& eval, bool verbose);

    const char* name() override { return m_atoms.size() > 1 ? "HALF-ALE MOVE" : "MOVE"; }
    int lab_to_legalize() override { return m_loc.lab; }
    int get_margin() override { return m_loc.margin; }
    bool implement() override;
    void commit() override;

private:
    std::vector<CDB_ATOM_NODE*> m_atoms;  // the driver's first
    KORA_LOC_SOLN m_loc;
    std::optional<KORA_LOC_EVAL> m_eval;
};
