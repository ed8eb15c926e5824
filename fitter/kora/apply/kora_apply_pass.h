#pragma once

#include "fitter/kora/h/kora_apply.h"

// Makes a trick the engine's running one for the life of the object.
class KORA_APPLY::PASS {
public:
    enum KIND {
        RUN,     // over the design: tried drivers are marked; marks and bump blacklist end with it
        SINGLE,  // on chosen drivers: nothing is marked
    };

    PASS(KORA_APPLY& engine, KORA_SOLN_GENERATOR* gen, KIND kind) : m_engine(engine) {
        engine.m_gen = gen;
        if (kind == RUN) engine.m_marked = std::make_unique<ATOM_FLAGS>("marked", engine.m_amu);
    }
    ~PASS() {
        if (m_engine.m_marked) m_engine.clear_bump_blacklist();
        m_engine.m_marked.reset();
        m_engine.m_gen = nullptr;
    }
    PASS(const PASS&) = delete;
    PASS& operator=(const PASS&) = delete;

private:
    KORA_APPLY& m_engine;
};
