// Masks, parameters, pins and symbols of cells.
#include "fitter/kora/design/kora_amu_records.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/atoms/cdb_lutmask.h"
#include "host/common/gen.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/timing/pti.h"
#include "host/timing/tdb.h"
#include "ktl/ktl_enum_type.h"

namespace {

// Changes what cells hold, as opposed to how they are linked: masks, enum values, pin choices, the
// terminals of timing nodes and SLM symbols. A tracked method makes a record with the old and new
// state and applies the change through an _nt method or a direct call. Undo and redo use these
// same untracked routes, so replaying an edit adds no history. Records that read the old state
// from the cell must be made before the change, while the one for SLM data is made after it, from
// the symbols taken out.
class KORA_CTREE_LUTMASK_RECORD : public KORA_CTREE_CHANGE {
public:
    KORA_CTREE_LUTMASK_RECORD(CDB_ATOM_NODE* lut, unsigned long long new_mask)
        : m_lut(lut), m_old(lut->get_lutmask()), m_new(new_mask), m_current(new_mask) {}

    void undo() override { set(m_old); }
    void redo() override { set(m_new); }
    void show() override {
        kora_msg_debug("Atom %d has its mask set to %s\n", m_lut->get_id(),
                       CDB_LUTMASK::get_string_value(m_current, CDB_LUTMASK::max_num_inputs).c_str());
    }

private:
    void set(unsigned long long mask) {
        m_current = mask;
        KORA_AMU::Get()->set_lutmask_nt(m_lut, mask);
    }

    CDB_ATOM_NODE* m_lut;
    unsigned long long m_old, m_new, m_current;
};

class KORA_CTREE_SET_ENUM_DATA_RECORD : public KORA_CTREE_CHANGE {
public:
    KORA_CTREE_SET_ENUM_DATA_RECORD(AMM_ATOM_MOD_UTILITY* amu, CDB_ATOM_NODE* atom, CGA_ENUM_DATA_ENUM id,
                                    int old_value, int new_value)
        : m_amu(amu), m_atom(atom), m_id(id), m_old(old_value), m_new(new_value) {}

    // The old value comes from the caller, which has read it before writing the new one; here it
    // is only written back.
    void undo() override { m_amu->set_enum_data(m_atom, m_id, m_old); }
    void redo() override { m_amu->set_enum_data(m_atom, m_id, m_new); }
    void show() override {
        kora_msg_debug("Defparam %d.%d changed from %d to %d.\n", m_atom->get_id(), m_id, m_old, m_new);
    }

private:
    AMM_ATOM_MOD_UTILITY* m_amu;
    CDB_ATOM_NODE* m_atom;
    CGA_ENUM_DATA_ENUM m_id;
    int m_old, m_new;
};

class KORA_CTREE_SET_IPORT_RECORD : public KORA_CTREE_CHANGE {
public:
    // Reads the present pin and delays from the live cell, so it must be built before set_iport_nt
    // runs.
    KORA_CTREE_SET_IPORT_RECORD(CDB_ATOM_ITERM* iterm, DB_INPUT_PORT_TYPE new_port)
        : m_iterm(iterm), m_old(PTI_DEM_MISC::get_saved_pin_rotation(iterm)), m_new(new_port) {
        for_each_cell_edge([this](TDB_EDGE* edge) { m_old_delays.push_back(get_cell_delays(edge)); });
    }

    void undo() override {
        KORA_AMU::Get()->set_iport_nt(m_iterm, m_old);
        // The pin's own delays are back now; the cell may have had others.
        auto delays = m_old_delays.begin();
        // Relies on the edges being visited in the same order as in the constructor, since delays
        // are matched by position alone. If there are more edges than saved delays, the extra ones
        // keep what they have.
        for_each_cell_edge([&](TDB_EDGE* edge) {
            if (delays != m_old_delays.end())
                KORA_DESIGN::Get()->m_tdb_api->annotate_cell_edge(edge, *delays++);
        });
    }
    // Needs no saved delays: set_iport_nt annotates the input anew, as it did the first time.
    void redo() override { KORA_AMU::Get()->set_iport_nt(m_iterm, m_new); }
    void show() override {
        std::string port;
        m_iterm->get_wysiwyg_port_name(port);
        kora_msg_debug("iterm: %s,  org_pt: %s,  new_pt: %s", port.c_str(),
                       KORA_MSG::get_pin_index_string(m_old - DB_DATAA),
                       KORA_MSG::get_pin_index_string(m_new - DB_DATAA));
    }

private:
    template <typename CALL>
    void for_each_cell_edge(const CALL& call) const {
        const TDB_NODE* node = KORA_DESIGN::Get()->m_tdb_api->get_tdb_node_from_iterm(m_iterm);
        // Without a timing node nothing is saved, and undo restores only the pin.
        if (!node) return;
        for (TDB_EDGE_ITER i = node->begin_fanout(); i; ++i) call(*i);
    }

    CDB_ATOM_ITERM* m_iterm;
    DB_INPUT_PORT_TYPE m_old, m_new;
    std::vector<KORA_TDB_CELL_DELAY> m_old_delays;  // of the cell edges from the input
};

class KORA_CTREE_SET_ITERM_RECORD : public KORA_CTREE_CHANGE {
public:
    KORA_CTREE_SET_ITERM_RECORD(TDB_NODE* node, CDB_ATOM_ITERM* iterm)
        : m_node(node), m_new(iterm), m_old(node->get_iterm()) {}

    void undo() override { m_node->set_iterm(m_old); }
    void redo() override { m_node->set_iterm(m_new); }
    void show() override {
        std::string port;
        m_new->get_wysiwyg_port_name(port);
        kora_msg_debug("Node %d set iterm %s", m_node->get_id(), port.c_str());
    }

private:
    TDB_NODE* m_node;
    CDB_ATOM_ITERM* m_new;
    CDB_ATOM_ITERM* m_old;
};

class KORA_CTREE_DELETE_SLM_DATA_RECORD : public KORA_CTREE_CHANGE {
public:
    KORA_CTREE_DELETE_SLM_DATA_RECORD(CDB_ATOM_NODE* lut, std::vector<KSYM> data)
        : m_lut(lut), m_data(std::move(data)) {}

    void undo() override { KORA_AMU::Get()->restore_slm_data_nt(m_lut, m_data); }
    // The symbols are not collected again, because m_data still holds them for the next undo.
    void redo() override { KORA_AMU::Get()->delete_slm_data_nt(m_lut, nullptr); }
    void show() override { kora_msg_debug("Delete SLM data from atom %d", m_lut->get_id()); }

private:
    CDB_ATOM_NODE* m_lut;
    std::vector<KSYM> m_data;
};

}  // namespace

void KORA_AMU::set_lutmask(CDB_ATOM_NODE* lut, unsigned long long mask) {
    // The record takes the old mask from the cell, so it must come before the new mask is set;
    // otherwise undo would restore the new one.
    record<KORA_CTREE_LUTMASK_RECORD>(lut, mask);
    set_lutmask_nt(lut, mask);
}

void KORA_AMU::set_lutmask_nt(CDB_ATOM_NODE* lut, unsigned long long mask) {
    if (KORA_DESIGN::is_in_arithmetic_mode(lut)) {
        constexpr int ARITHMETIC_MASK = 6;
        // Writing the mask as a parameter must not add or drop inputs, so the count is compared
        // before and after.
        const int iterm_count = lut->get_input_count();
        lut->set_parameter(ARITHMETIC_MASK, mask);
        kora_require(iterm_count == lut->get_input_count(), "iterm_count == node->get_input_count()");
    } else {
        m_amu->set_lutmask(lut, mask, 0, !KORA_DESIGN::is_in_extended_mode(lut));
    }
    if (m_tdb_api->m_use_tdc_taint) m_tdb_api->add_new_atom(lut);
    // A new mask can change delays, so the ALE is marked dirty and its delays are refreshed in
    // either mode.
    m_tdb_api->update_ale_delays(mark_ale_dirty(lut));
}

void KORA_AMU::set_enum_data(CDB_ATOM_NODE* atom, CGA_ENUM_DATA_ENUM id, int value) {
    KTL_ENUM_BASE old_value;  // 0, which all readers take for it, when nothing was set
    cga_current_interface()->get_enum_data(atom, id, old_value);
    if (old_value.get() != value)
        record<KORA_CTREE_SET_ENUM_DATA_RECORD>(m_amu, atom, id, old_value.get(), value);
    // Written even when no record was made. An unset value reads as 0, so setting 0 for the first
    // time counts as no change but is still stored.
    m_amu->set_enum_data(atom, id, value);
}

// False means that there is no delay model; then nothing is recorded or moved.
bool KORA_AMU::set_iport(CDB_ATOM_ITERM* iterm, DB_INPUT_PORT_TYPE port) {
    if (!m_dem) return false;
    record<KORA_CTREE_SET_IPORT_RECORD>(iterm, port);
    set_iport_nt(iterm, port);
    return true;
}

void KORA_AMU::set_iport_nt(CDB_ATOM_ITERM* iterm, DB_INPUT_PORT_TYPE port) {
    // Saved first, so that the annotation below works with the new pin.
    PTI_DEM_MISC::save_pin_rotation(iterm, port);
    m_tdb_api->annotate_input_edge_delays(iterm->get_my_node(), iterm, false);
}

bool KORA_AMU::set_iterm(TDB_NODE* node, CDB_ATOM_ITERM* iterm) {
    record<KORA_CTREE_SET_ITERM_RECORD>(node, iterm);
    return node->set_iterm(iterm);
}

// Here the change comes before the record, because the symbols that undo needs are only known once
// they have been taken out. A cell that is not SLM is left alone and gets no record.
void KORA_AMU::delete_slm_data(CDB_ATOM_NODE* lut) {
    if (!KORA_DESIGN::Get()->lut_is_slm(lut)) return;
    std::vector<KSYM> data;
    delete_slm_data_nt(lut, &data);
    record<KORA_CTREE_DELETE_SLM_DATA_RECORD>(lut, std::move(data));
}

// A null `out` means that the caller has no use for the symbols, as on redo.
void KORA_AMU::delete_slm_data_nt(CDB_ATOM_NODE* lut, std::vector<KSYM>* out) {
    KORA_DESIGN::Get()->m_lab_mgr->take_slm_data(lut, out);
}

void KORA_AMU::restore_slm_data_nt(CDB_ATOM_NODE* lut, const std::vector<KSYM>& data) {
    KORA_DESIGN::Get()->m_lab_mgr->restore_slm_data(lut, data);
}

// The deltas of all inputs are zeroed before the atom is annotated, so that none of the old ones
// enters its new delays.
void KORA_AMU::clear_slm_deltas(CDB_ATOM_NODE* lut) {
    kora_msg_debug("Clear deltas and roll %d", lut->get_id());
    for (CDB_ATOM_ITERM* iterm : lut->iterms()) set_annotation_delta(iterm, 0, 0);
    annotate_atom(lut, true, false, false);
}

// Separates both halves of a pair, whichever one is passed in; a cell that is not SLM is left
// alone. The two flags choose which halves get their delays renewed, but the symbols go from both.
void KORA_AMU::break_up_slm(CDB_ATOM_NODE* lut, bool fix_this, bool fix_partner) {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    if (!design->lut_is_slm(lut)) return;
    CDB_ATOM_NODE* partner = design->get_partner_lut(lut);
    // A pair must be SLM on both sides, since one half alone could not be separated consistently.
    kora_require(partner && design->lut_is_slm(partner), "atom2 && KORA_DESIGN::Get()->lut_is_slm(atom2)");
    kora_msg_debug("Break up SLM pair %d and %d", lut->get_id(), partner->get_id());
    // Undone last, when the symbols are back.
    if (fix_this) annotate_atom(lut, true, false, true);
    if (fix_partner) annotate_atom(partner, true, false, true);
    delete_slm_data(lut);
    delete_slm_data(partner);
    // Follows both deletions, so each half is annotated as a cell on its own. The annotation
    // before them serves the way back: undo runs in reverse and reaches it after the symbols have
    // returned.
    if (fix_this) clear_slm_deltas(lut);
    if (fix_partner) clear_slm_deltas(partner);
}
