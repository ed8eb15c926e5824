// Each kind of edit as a trial makes it: marker, edit, undo, marker freed. The cost must be that of what the
// edit touches, whatever the size of the design.
#include <benchmark/benchmark.h>

#include <memory>
#include <random>

#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/atoms/cga.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "host/timing/tdb.h"

namespace {

// A placed design after packing. One at a time: a million atoms take gigabytes.
class DESIGN {
public:
    static DESIGN& get(int atoms) {
        static std::unique_ptr<DESIGN> design;
        static int size = 0;
        if (size != atoms) {
            design.reset();
            design = std::make_unique<DESIGN>(atoms);
            size = atoms;
        }
        return *design;
    }

    explicit DESIGN(int atoms) {
        make_atom_sample(m_design, atoms, 1);
        m_design.begin_stage(KORA_POST_QUENCH);
        KORA_DESIGN::Init(KORA_POST_QUENCH);
        KORA_AMU::Init();
        for (CDB_ATOM_NODE* atom : m_design.netlist()->nodes(CDB_TRAVERSE::LOCAL)) {
            if (atom->is_ff()) {
                m_ffs.push_back(atom);
            } else if (atom->is_lcell_comb() && !KORA_DESIGN::is_in_arithmetic_mode(atom)) {
                m_luts.push_back(atom);
            }
        }
    }
    ~DESIGN() {
        KORA_AMU::Delete();
        KORA_DESIGN::Delete();
    }

    CDB_ATOM_NODE* lut() { return m_luts[m_random() % m_luts.size()]; }
    CDB_ATOM_NODE* ff() { return m_ffs[m_random() % m_ffs.size()]; }
    int lab() { return int(m_random() % KORA_DESIGN::Get()->m_lab_mgr->num_labs()); }

private:
    ATOM_DESIGN m_design;
    std::vector<CDB_ATOM_NODE*> m_luts, m_ffs;
    std::mt19937 m_random;
};

CDB_ATOM_ITERM* data(CDB_ATOM_NODE* atom) {
    return atom->get_input_term_by_type(atom->is_ff() ? DB_DATAIN : DB_DATAA);
}

void relink(KORA_AMU* amu, CDB_ATOM_ITERM* iterm) {
    KORA_AMU_CONNECTION link;
    amu->disconnect_iterm(iterm, &link, false);
    link.dst_atom = nullptr;
    amu->connect_iterm(&link, true);
}

std::vector<CDB_ATOM_ITERM*> first_load(CDB_ATOM_OTERM* driver) {
    CDB_ATOM_ITERM* load = driver->get_first_fanout(CDB_TRAVERSE::LOCAL);
    if (!load) return {};
    return {load};
}

CDB_LUTMASK buffer() {
    CDB_LUTMASK mask;
    mask.set_equation("A", true);
    return mask;
}

struct EDIT {
    const char* name;
    void (*make)(KORA_AMU*, DESIGN&);
};

const EDIT EDITS[] = {
    {"nothing", [](KORA_AMU*, DESIGN&) {}},
    {"relink_input", [](KORA_AMU* amu, DESIGN& d) { relink(amu, data(d.lut())); }},
    {"relink_clock", [](KORA_AMU* amu, DESIGN& d) { relink(amu, d.ff()->get_input_term_by_type(DB_CLOCK)); }},
    {"delete_input", [](KORA_AMU* amu, DESIGN& d) { amu->disconnect_iterm(data(d.lut()), nullptr, true); }},
    {"change_source",
     [](KORA_AMU* amu, DESIGN& d) { amu->change_iterms_source({data(d.lut())}, d.ff()->get_own_oterm()); }},
    {"roll_input",
     [](KORA_AMU* amu, DESIGN& d) {
         CDB_ATOM_ITERM* iterm = data(d.lut());
         amu->roll_connect(iterm->get_source(CDB_TRAVERSE::LOCAL), -1, iterm, true, true, 0);
     }},
    {"invert_input",
     [](KORA_AMU* amu, DESIGN& d) { amu->invert_iterm(d.ff()->get_input_term_by_type(DB_CLOCK)); }},
    {"move_all_loads",
     [](KORA_AMU* amu, DESIGN& d) {
         amu->move_all_loads(d.lut()->get_own_oterm(), d.ff()->get_own_oterm());
     }},
    {"duplicate_lut",
     [](KORA_AMU* amu, DESIGN& d) {
         CDB_ATOM_OTERM* driver = d.lut()->get_own_oterm();
         amu->dup_oterm(driver, first_load(driver));
     }},
    {"duplicate_register",
     [](KORA_AMU* amu, DESIGN& d) {
         CDB_ATOM_OTERM* driver = d.ff()->get_own_oterm();
         amu->dup_oterm(driver, first_load(driver));
     }},
    {"create_lut", [](KORA_AMU* amu, DESIGN& d) { amu->create_comb_node(d.lut(), "NEW", buffer()); }},
    {"create_register", [](KORA_AMU* amu, DESIGN& d) { amu->create_ff_node(d.ff(), "NEW"); }},
    {"create_and_delete",
     [](KORA_AMU* amu, DESIGN& d) { amu->delete_node(amu->create_ff_node(d.ff(), "NEW")); }},
    {"set_mask", [](KORA_AMU* amu, DESIGN& d) { amu->set_lutmask(d.lut(), 5); }},
    {"set_parameter", [](KORA_AMU* amu, DESIGN& d) { amu->set_enum_data(d.ff(), CGA_FF_PULSE_WIDTH, 3); }},
    {"rotate_pin", [](KORA_AMU* amu, DESIGN& d) { amu->set_iport(data(d.lut()), DB_DATAF); }},
    {"set_location",
     [](KORA_AMU* amu, DESIGN& d) {
         const CDB_ATOM_NODE* other = d.ff();
         amu->set_location(d.lut(), -1, other->get_x(), other->get_y(), true);
     }},
    {"move_to_lab", [](KORA_AMU* amu, DESIGN& d) { amu->move_to_lab(d.lut(), d.lab(), -1, -1); }},
    {"leave_lab", [](KORA_AMU* amu, DESIGN& d) { amu->remove_atom_from_lab(d.ff()); }},
    {"annotate", [](KORA_AMU* amu, DESIGN& d) { amu->annotate_atom(d.lut(), true, true, false); }},
    {"set_cell_delay",
     [](KORA_AMU* amu, DESIGN& d) {
         KORA_TDB_API* timing = KORA_DESIGN::Get()->m_tdb_api;
         amu->annotate_cell_edge(timing->get_fwd_cell_edge(timing->get_tdb_node_from_iterm(data(d.lut()))),
                                 {});
     }},
};

void try_edit(benchmark::State& state, const EDIT& edit, int atoms) {
    DESIGN& design = DESIGN::get(atoms);
    KORA_AMU* amu = KORA_AMU::Get();
    for (auto _ : state) {
        KORA_CTREE_MARKER* marker = amu->ctree()->get_marker();
        edit.make(amu, design);
        amu->ctree()->goto_marker(marker);
        amu->ctree()->free_marker(marker);
    }
}

const bool s_are_registered = [] {
    for (const int atoms : {10'000, 1'000'000}) {
        for (const EDIT& edit : EDITS) {
            const std::string name = std::string(edit.name) + "/" + std::to_string(atoms);
            benchmark::RegisterBenchmark(name.c_str(), try_edit, edit, atoms);
        }
    }
    return true;
}();

}  // namespace
