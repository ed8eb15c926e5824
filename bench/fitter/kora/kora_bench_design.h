#pragma once

#include <memory>
#include <random>
#include <vector>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/common/cfg.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "tests/fitter/kora/support/kora_session.h"

// A large placed design at a stage, with the engine's objects. All benchmarks of this program share the one
// that was made last, since a process can have only one at a time.
class KORA_BENCH_DESIGN {
public:
    static KORA_BENCH_DESIGN& get(int atoms, KORA_STRATEGY_TYPE stage, bool taint_mode = false) {
        static std::unique_ptr<KORA_BENCH_DESIGN> last;
        if (!last || last->m_atoms != atoms || last->m_stage != stage || last->m_taint_mode != taint_mode) {
            last.reset();
            last.reset(new KORA_BENCH_DESIGN(atoms, stage, taint_mode));
        }
        return *last;
    }

    KORA_DESIGN* view() { return m_session->design(); }
    KORA_AMU* amu() { return m_session->amu(); }
    KORA_TDB_API* timing() { return m_session->timing(); }

    CDB_ATOM_NODE* any_lut() { return m_luts[m_random() % m_luts.size()]; }  // in no carry chain
    CDB_ATOM_NODE* any_ff() { return m_ffs[m_random() % m_ffs.size()]; }
    int any_lab() { return int(m_random() % view()->m_lab_mgr->num_labs()); }

private:
    KORA_BENCH_DESIGN(int atoms, KORA_STRATEGY_TYPE stage, bool taint_mode)
        : m_atoms(atoms), m_stage(stage), m_taint_mode(taint_mode) {
        cfg_set_value("kora_use_tdc_taint", taint_mode ? "on" : "off");
        make_atom_sample(m_design, atoms, 1);
        m_design.begin_stage(stage);
        m_session = std::make_unique<KORA_SESSION>(stage);
        for (CDB_ATOM_NODE* atom : m_design.netlist()->nodes(CDB_TRAVERSE::LOCAL)) {
            if (atom->is_ff()) m_ffs.push_back(atom);
            if (atom->is_lcell_comb() && !KORA_DESIGN::is_in_arithmetic_mode(atom)) m_luts.push_back(atom);
        }
    }

    int m_atoms;
    KORA_STRATEGY_TYPE m_stage;
    bool m_taint_mode;
    ATOM_DESIGN m_design;
    std::unique_ptr<KORA_SESSION> m_session;  // goes before the design
    std::mt19937 m_random;
    std::vector<CDB_ATOM_NODE*> m_luts, m_ffs;
};
