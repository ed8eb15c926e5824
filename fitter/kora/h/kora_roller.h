#pragma once

#include <memory>

#include "fitter/kora/h/kora_soln_generator.h"

class CDB_ATOM_NODE;
class KORA_ROLL_API;

// The trick "roll": gives the latest inputs of a lookup table its fastest pins. Neither links nor masks
// change, so it costs no area and needs no legalisation.
//
// Its solutions refer to it and to the apply engine's WNS map, and must not outlive either.
class KORA_ROLLER : public KORA_SOLN_GENERATOR {
public:
    KORA_ROLLER();
    ~KORA_ROLLER() override;

    bool neutral_ok() override { return true; }
    void generate_solutions(KORA_APPLY* apply, KORA_APPLY_DRIVER* driver, KORA_APPLY_SOLNS& out) override;

    // Rolls one lookup table by the timing as it is now, outside any pass. Other atoms are left alone.
    // Always 0.
    static int do_roll(CDB_ATOM_NODE* atom);

private:
    static bool ok_roll(const CDB_ATOM_NODE* atom);

    std::unique_ptr<KORA_ROLL_API> m_roll;
    bool m_verify;  // prove each roll
};
