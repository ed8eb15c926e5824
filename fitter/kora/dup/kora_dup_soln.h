#pragma once

#include <optional>

#include "fitter/kora/h/kora_loc_eval.h"

class KORA_VERILOG;

// Puts a copy of a driver at a better place and gives it some of the loads.
class KORA_DUP_SOLN : public KORA_APPLY_SOLN {
public:
    // There is at least one load. With `check` it prints how well the evaluator has predicted the copy;
    // `rdup` changes only the name.
    KORA_DUP_SOLN(CDB_ATOM_OTERM* oterm, const std::vector<CDB_ATOM_ITERM*>& loads, const KORA_LOC_SOLN& loc,
                  const KORA_LOC_EVAL& eval, bool check, bool rdup);
    ~KORA_DUP_SOLN() override;
    KORA_DUP_SOLN(const KORA_DUP_SOLN&) = delete;
    KORA_DUP_SOLN& operator=(const KORA_DUP_SOLN&) = delete;

    const char* name() override { return m_rdup ? "RDUP" : "DUP"; }
    int lab_to_legalize() override { return m_loc.lab; }
    int get_area() override { return 1; }
    int get_margin() override { return m_loc.margin; }
    std::vector<int> get_aux_legalize_labs() override;  // those of the loads, which get another signal
    bool implement() override;
    void commit() override { m_committed = true; }

private:
    static void move_partner(CDB_ATOM_NODE* node);

    CDB_ATOM_OTERM* m_dup_oterm;
    std::vector<CDB_ATOM_ITERM*> m_loads;
    KORA_LOC_SOLN m_loc;
    std::optional<KORA_LOC_EVAL> m_eval;
    KORA_VERILOG* m_writer = nullptr;  // owned; null unless changes are dumped
    bool m_rdup;
    bool m_committed = false;  // the dumps stay
};
