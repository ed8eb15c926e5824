#pragma once

#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_racad_mgr.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/fitter/fitcc_env.h"

// The engine's process-wide objects for one stage, as a call makes and deletes them. Registers at pins are not
// guarded, since small designs have few others.
class KORA_SESSION {
public:
    explicit KORA_SESSION(KORA_STRATEGY_TYPE stage) {
        FITCC_ENV::s_env->get_atom_mod_drc()->set_guarding(false);
        KORA_DESIGN::Init(stage);
        KORA_RACAD_MGR::Init(stage);
        KORA_AMU::Init();
    }
    ~KORA_SESSION() {
        KORA_AMU::Delete();
        KORA_RACAD_MGR::Delete();
        KORA_DESIGN::Delete();
    }
    KORA_SESSION(const KORA_SESSION&) = delete;

    KORA_DESIGN* design() const { return KORA_DESIGN::Get(); }
    KORA_AMU* amu() const { return KORA_AMU::Get(); }
    KORA_TDB_API* timing() const { return KORA_DESIGN::Get()->m_tdb_api; }
};
