// Other sources for existing inputs.
#include "fitter/kora/design/kora_amu_records.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"

namespace {

// Ties an open input to the constant that its old link describes, if it was one.
void reconnect_undriven(KORA_AMU_CONNECTION old_link) {
    // Does nothing if the old link had a driver, which the caller has restored, or if the input
    // was simply open. An old link with no driver and is_gnd set goes on to be tied again.
    if (old_link.driver || (!old_link.is_vcc && !old_link.is_gnd)) return;
    old_link.dst_atom = nullptr;  // the terminal itself
    KORA_AMU::Get()->connect_nt(&old_link, true, nullptr);
}

// Loads that got another driver. Each keeps its old link, since they may have had different ones.
class KORA_CTREE_CHANGE_ITERMS_SRC_RECORD : public KORA_CTREE_CHANGE {
public:
    KORA_CTREE_CHANGE_ITERMS_SRC_RECORD(const std::vector<CDB_ATOM_ITERM*>& iterms,
                                        CDB_ATOM_OTERM* new_driver)
        : m_iterms(iterms),
          m_old_links(iterms.size()),
          m_new_driver(new_driver),
          m_current_driver(new_driver) {
        // Read from the loads themselves, so the record must be made before they get the new
        // driver.
        for (size_t i = 0; i < iterms.size(); ++i)
            KORA_AMU::Get()->describe_iterm(iterms[i], &m_old_links[i]);
    }

    void undo() override {
        // Index 0 exists, because change_iterms_source returns on an empty list before it records.
        m_current_driver = m_old_links[0].driver;
        // Taken while the loads still hang on the new driver, for redo. One is enough, since they
        // were all given the same type.
        m_new_type = m_iterms[0]->get_global_type();
        // Loads next to each other with one old driver go back together.
        for (size_t begin = 0; begin < m_iterms.size();) {
            // Old drivers A, A, B and none lead to one call for the first two loads, one for the
            // third, and a disconnect for the last. A, B, A would take three calls, as just
            // neighbours are grouped.
            CDB_ATOM_OTERM* driver = m_old_links[begin].driver;
            if (!driver) {
                // No driver to go back to: the input is opened, then tied to its old constant if
                // it had one.
                KORA_AMU::Get()->disconnect_nt(m_iterms[begin], nullptr);
                reconnect_undriven(m_old_links[begin]);
                ++begin;
                continue;
            }
            std::vector<CDB_ATOM_ITERM*> iterms;
            std::vector<TDB_NODE*> src_nodes;
            // The first pass matches by construction, so the outer loop moves on by at least one
            // load. Both lists grow together, as the call below needs one source node for each
            // load.
            for (; begin < m_iterms.size() && m_old_links[begin].driver == driver; ++begin) {
                iterms.push_back(m_iterms[begin]);
                src_nodes.push_back(m_old_links[begin].src_tdb_node);
            }
            KORA_AMU::Get()->change_iterms_source_nt(iterms, driver, &src_nodes);
        }
        // Comes last, because change_iterms_source_nt gives its loads the driver's present type,
        // and the old types may have differed from it.
        for (size_t i = 0; i < m_iterms.size(); ++i) m_iterms[i]->set_global_type(m_old_links[i].global_type);
    }

    void redo() override {
        m_current_driver = m_new_driver;
        KORA_AMU::Get()->change_iterms_source_nt(m_iterms, m_new_driver, nullptr);
        // Puts back the type that undo saw, over the one that the call above has just set.
        for (CDB_ATOM_ITERM* iterm : m_iterms) iterm->set_global_type(m_new_type);
    }

    void show() override {
        // Printed as it is when the first load had no driver before the edit and the edit is
        // undone.
        std::string port = "Unknown";
        if (m_current_driver) m_current_driver->get_wysiwyg_port_name(port);
        kora_msg_debug("Current driver set to %s for the following iterms:", port.c_str());
        for (const CDB_ATOM_ITERM* iterm : m_iterms) {
            iterm->get_wysiwyg_port_name(port);
            kora_msg_debug("%s", port.c_str());
        }
    }

private:
    std::vector<CDB_ATOM_ITERM*> m_iterms;
    std::vector<KORA_AMU_CONNECTION> m_old_links;  // for each of them
    CDB_ATOM_OTERM* m_new_driver;
    CDB_ATOM_OTERM* m_current_driver;  // for show()
    int m_new_type = 0;                // global-signal type that all got from the new driver
};

// An input that was rolled to another source.
class KORA_CTREE_ROLL_CONNECT_RECORD : public KORA_CTREE_CHANGE {
public:
    KORA_CTREE_ROLL_CONNECT_RECORD(CDB_ATOM_OTERM* src, int boundary_port_id, CDB_ATOM_ITERM* iterm, bool a2c,
                                   bool update_a2c, int verbose)
        : m_iterm(iterm),
          m_atom(iterm->get_my_node()),
          m_new_a2c(a2c),
          m_old_a2c(KORA_DESIGN::Get()->has_a2c_metadata(iterm)),
          m_update_a2c(update_a2c),
          m_verbose(verbose) {
        m_new_link.driver = src;
        m_new_link.boundary_port_id = boundary_port_id;
        // Must see the input before it is rolled, or undo would lead back to the new source.
        KORA_AMU::Get()->describe_iterm(iterm, &m_old_link);
    }

    ~KORA_CTREE_ROLL_CONNECT_RECORD() override {
        // The veto on keeping routes waits until the edit is final, and is skipped if the edit
        // ended undone. The atom is found by id, since it may be gone by now.
        CDB_ATOM_NODE* atom = m_is_applied ? m_atom.find() : nullptr;
        if (atom) KORA_DESIGN::Get()->veto_route_preservation(atom);
    }

    void undo() override {
        // Has to be read before the old link replaces it. Redo then gives the input the same type
        // again.
        m_new_link.global_type = m_iterm->get_global_type();
        apply(m_old_link, m_old_a2c);
        // With no old driver, apply leaves the input open, so a constant has to be tied on
        // afterwards.
        reconnect_undriven(m_old_link);
        m_is_applied = false;
    }
    void redo() override {
        apply(m_new_link, m_new_a2c);
        m_is_applied = true;
    }

    void show() override {
        std::string port;
        m_iterm->get_wysiwyg_port_name(port);
        const CDB_ATOM_OTERM* source = m_new_link.driver;
        kora_msg_debug("Roll connect %s to source %d", port.c_str(),
                       source ? int(source->get_my_node()->get_id()) : -1);
    }

private:
    void apply(const KORA_AMU_CONNECTION& link, bool a2c) {
        KORA_AMU::Get()->roll_connect_nt(link.driver, link.boundary_port_id, m_iterm, a2c, m_update_a2c,
                                         m_verbose);
        // roll_connect_nt sets the type that the source has now, so the recorded one is written
        // over it.
        m_iterm->set_global_type(link.global_type);
    }

    CDB_ATOM_ITERM* m_iterm;
    KORA_AMU_ATOM_REF m_atom;
    KORA_AMU_CONNECTION m_new_link, m_old_link;
    bool m_new_a2c, m_old_a2c, m_update_a2c;
    int m_verbose;
    bool m_is_applied = true;
};

void toggle_inversion(CDB_ATOM_ITERM* iterm) {
    // Checked before the bit is changed, so that an input which must not be modified stays
    // untouched.
    iterm->check_is_modifiable_or_die_header();
    iterm->set_inverted(!iterm->is_inverted());
}

// An input that was inverted. Undoing and redoing are the same.
class KORA_CTREE_INVERT_ITERM_RECORD : public KORA_CTREE_CHANGE {
public:
    // Needs no old value: toggling twice ends where it began, as in false, true, false.
    explicit KORA_CTREE_INVERT_ITERM_RECORD(CDB_ATOM_ITERM* iterm) : m_iterm(iterm) {}
    void undo() override { toggle_inversion(m_iterm); }
    void redo() override { toggle_inversion(m_iterm); }

    void show() override {
        const CDB_ATOM_NODE* atom = m_iterm->get_my_node();
        // Reads the present bit, so the text tells the state at the time of the call, whether
        // applied or undone.
        kora_msg_debug("Inversion bit on iterm %s of ATOM %d has been %s\n",
                       atom->get_input_port_name(atom->get_cell_port(m_iterm->get_any_usage_as())),
                       atom->get_id(), m_iterm->is_inverted() ? "set" : "cleared");
    }

private:
    CDB_ATOM_ITERM* m_iterm;
};

}  // namespace

void KORA_AMU::change_iterms_source(const std::vector<CDB_ATOM_ITERM*>& iterms, CDB_ATOM_OTERM* driver) {
    // Also guards the uses of element 0, here and in the record's undo.
    if (iterms.empty()) return;
    if (is_tracking_enabled()) {
        // Undo needs the old driver to be there still, so it may not lose its last load through a
        // tracked edit, unless it is its atom's own output.
        kora_require(!is_lonely_oterm(iterms[0]->get_source(CDB_TRAVERSE::LOCAL), iterms.size()),
                     "!KORA_AMU::is_lonely_oterm(driver, iterms.size())");
        record<KORA_CTREE_CHANGE_ITERMS_SRC_RECORD>(iterms, driver);
    }
    change_iterms_source_nt(iterms, driver, nullptr);
}

void KORA_AMU::change_iterms_source_nt(const std::vector<CDB_ATOM_ITERM*>& iterms, CDB_ATOM_OTERM* driver,
                                       const std::vector<TDB_NODE*>* new_src_nodes) {
    if (iterms.empty()) return;
    const bool taint = m_tdb_api->m_use_tdc_taint;
    // Global types are saved while the old links stand, before change_source replaces them.
    for (CDB_ATOM_ITERM* iterm : iterms) save_global_type(iterm, nullptr);
    save_global_type(driver);
    if (taint) {
        // Also done before change_source, since afterwards a load's source would be the new driver
        // and the old ones would go unreported.
        m_tdb_api->add_new_oterm(driver);
        // The loads may come from different drivers, each of which loses one.
        for (CDB_ATOM_ITERM* iterm : iterms) m_tdb_api->add_new_oterm(iterm->get_source(CDB_TRAVERSE::FLAT));
    }
    m_amu->change_source(iterms, driver, nullptr);
    // The nodes are matched to the loads by position, so a shorter list would be read past its end
    // below.
    kora_require(!new_src_nodes || new_src_nodes->size() == iterms.size(),
                 "new_src_nodes == nullptr || new_src_nodes->size() == iterms.size()");

    // Looked up once: the loads share the driver, so they share its type.
    const int global_type = get_global_type(driver);
    for (size_t i = 0; i < iterms.size(); ++i) {
        if (taint) {
            m_tdb_api->add_new_iterm(iterms[i]);
        } else {
            // Undo passes the source nodes from the old links; a plain edit or a redo passes null.
            relink_timing(driver, new_src_nodes ? (*new_src_nodes)[i] : nullptr, iterms[i]);
        }
        iterms[i]->check_is_modifiable_or_die_header();
        iterms[i]->set_global_type(global_type);
    }
}

// Gives a load another source in the timing graph: none when nothing drives the driver's boundary.
void KORA_AMU::relink_timing(CDB_ATOM_OTERM* driver, TDB_NODE* src, CDB_ATOM_ITERM* load) {
    // The old edge goes in either case, so a load whose new driver has no real source is not left
    // timed from the old one.
    m_tdb_api->disconnect_alt(load);
    CDB_ATOM_OTERM* real_driver = KORA_DESIGN::get_real_driver(driver);
    if (real_driver) m_tdb_api->connect(real_driver, src, load);
}

bool KORA_AMU::is_lonely_oterm(CDB_ATOM_OTERM* oterm, size_t num_loads) const {
    // A missing output cannot be lost, and the atom's own output does not count as lonely, however
    // few loads it has.
    if (!oterm || oterm == oterm->get_my_node()->get_own_oterm()) return false;
    // With num_loads of 3, an output with 3 loads is lonely, as none would remain, while one with
    // 4 is not.
    return !oterm->has_fanout_greater_than(int(num_loads), CDB_TRAVERSE::LOCAL);
}

void KORA_AMU::roll_connect(CDB_ATOM_OTERM* src, int boundary_port_id, CDB_ATOM_ITERM* iterm, bool a2c,
                            bool update_a2c, int verbose) {
    // Recorded first, as the record describes the input's old link and its a2c metadata.
    record<KORA_CTREE_ROLL_CONNECT_RECORD>(src, boundary_port_id, iterm, a2c, update_a2c, verbose);
    roll_connect_nt(src, boundary_port_id, iterm, a2c, update_a2c, verbose);
}

void KORA_AMU::roll_connect_nt(CDB_ATOM_OTERM* src, int boundary_port_id, CDB_ATOM_ITERM* iterm, bool a2c,
                               bool update_a2c, int verbose) {
    // Read before the disconnect so that the new link can carry it on. The inversion of a constant
    // input is not carried over.
    const bool is_inverted = iterm->is_inverted() && !iterm->is_vcc_or_gnd();
    // An input without a driver has no link to take off and no global type to save.
    if (iterm->get_source(CDB_TRAVERSE::LOCAL)) {
        save_global_type(iterm, nullptr);
        m_amu->disconnect(iterm, nullptr);
    }
    // Without a source the input stays open, which the record's undo relies on before it ties a
    // constant.
    if (src) {
        save_global_type(src);
        KORA_AMU_CONNECTION link;
        link.driver = src;
        link.boundary_port_id = boundary_port_id;
        link.iterm = iterm;
        link.is_inverted = is_inverted;
        m_amu->connect(&link, nullptr);
        // Follows the connect, so the input ends up with the type of its new source.
        iterm->set_global_type(get_global_type(src));
    }
    // When this is off, the metadata stays as it was, whatever a2c says.
    if (update_a2c) {
        if (a2c) {
            KORA_DESIGN::Get()->set_a2c_metadata(iterm);
        } else {
            KORA_DESIGN::Get()->delete_a2c_metadata(iterm);
        }
    }
    if (verbose != 0) {
        std::string port;
        iterm->get_wysiwyg_port_name(port);
        kora_msg_debug("  Move iterm: %s  to source: %d", port.c_str(),
                       src ? int(src->get_my_node()->get_id()) : -1);
    }
}

bool KORA_AMU::invert_iterm(CDB_ATOM_ITERM* iterm) {
    // An input tied to a constant can be inverted whatever its port allows. For others the atom
    // decides, and a refusal leaves no change and no record.
    if (!iterm->is_vcc_or_gnd() && !iterm->get_my_node()->can_invert_input(iterm->get_port_type()))
        return false;
    toggle_inversion(iterm);
    // Recording after the change is fine here, because this record keeps the terminal and no old
    // state.
    record<KORA_CTREE_INVERT_ITERM_RECORD>(iterm);
    return true;
}
