// Links of single inputs.
#include "fitter/kora/design/kora_amu_records.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"

namespace {

// An input that was connected or disconnected.
class KORA_CTREE_CONNECT_RECORD : public KORA_CTREE_CHANGE {
public:
    KORA_CTREE_CONNECT_RECORD(const KORA_AMU_CONNECTION& link, bool update_ale, bool is_connected)
        : m_link(link),
          m_update_ale(update_ale),
          m_makes_connection(is_connected),
          m_is_connected(is_connected),
          m_veto_atom(KORA_DESIGN::Get()->m_is_place_fixup && link.driver ? link.driver->get_my_node()
                                                                          : nullptr) {
        m_link.dst_atom = nullptr;  // the terminal itself
    }

    // If the record goes away while the link it made still stands, the driver's atom loses its
    // preserved routing. When that atom has been deleted meanwhile, find() gives null and there is
    // nothing to veto.
    ~KORA_CTREE_CONNECT_RECORD() override {
        if (!m_makes_connection || !m_is_connected) return;
        CDB_ATOM_NODE* atom = m_veto_atom.find();
        if (atom) KORA_DESIGN::Get()->veto_route_preservation(atom);
    }

    // One class serves both edits: for a record of a cut, undo connects the terminal and redo cuts
    // it again.
    void undo() override { set_connected(!m_makes_connection); }
    void redo() override { set_connected(m_makes_connection); }

    void show() override {
        std::string driver_port = m_link.is_vcc ? "VCC" : m_link.is_gnd ? "GND" : "Unknown";
        if (m_link.driver) m_link.driver->get_wysiwyg_port_name(driver_port);
        std::string load_port;
        m_link.iterm->get_wysiwyg_port_name(load_port);
        kora_msg_debug("Driver pin %s (ATOM %d) is %s load pin %s (ATOM %d)\n", driver_port.c_str(),
                       m_link.driver ? int(m_link.driver->get_my_node()->get_id()) : -1,
                       m_is_connected ? "connected to" : "disconnected from", load_port.c_str(),
                       m_link.iterm->get_my_node()->get_id());
    }

private:
    void set_connected(bool connected) {
        m_is_connected = connected;
        if (connected) {
            // connect_nt takes a pointer it may write through, so it gets a copy and m_link stays
            // as recorded for later rounds of undo and redo.
            KORA_AMU_CONNECTION link = m_link;
            KORA_AMU::Get()->connect_nt(&link, m_update_ale, nullptr);
        } else {
            KORA_AMU::Get()->disconnect_nt(m_link.iterm, nullptr);
        }
    }

    KORA_AMU_CONNECTION m_link;
    // Matters only when connecting, since disconnect_nt takes no such choice.
    bool m_update_ale;
    bool m_makes_connection;
    bool m_is_connected;
    KORA_AMU_ATOM_REF m_veto_atom;  // place-fixup only: its old routing can't be kept
};

}  // namespace

// The tracked form of connect_nt. Moving an input gives two records, the cut of the old link and
// the new link, so undoing them in reverse order frees the input and then restores its old source.
void KORA_AMU::connect_iterm(KORA_AMU_CONNECTION* conn, bool update_ale) {
    // The target is named by atom and port or, when dst_atom is null, by the terminal itself. The
    // terminal that was really linked comes back from connect_nt below.
    CDB_ATOM_ITERM* iterm =
        conn->dst_atom ? conn->dst_atom->get_input_term_by_type(conn->dst_port_type, conn->dst_port_index)
                       : conn->iterm;
    if (iterm)
        disconnect_iterm(iterm, nullptr, false);  // an edit of its own, so that undo finds the old link
    connect_nt(conn, update_ale, &iterm);
    kora_require(iterm, "iterm != nullptr");
    if (!is_tracking_enabled()) return;
    // Recorded as the netlist has it now, not as the caller asked for it.
    KORA_AMU_CONNECTION bcnct;
    describe_iterm(iterm, &bcnct);
    kora_require(bcnct.iterm, "bcnct.iterm != nullptr");
    record<KORA_CTREE_CONNECT_RECORD>(bcnct, update_ale, true);
}

void KORA_AMU::connect_nt(KORA_AMU_CONNECTION* conn, bool update_ale, CDB_ATOM_ITERM** out_iterm) {
    CDB_ATOM_OTERM* driver = conn->driver;
    // The type is read from the driver's first load before the new link exists; afterwards that
    // first load might be the new input, whose type is not set yet.
    if (driver) save_global_type(driver);
    CDB_ATOM_ITERM* iterm = nullptr;
    m_amu->connect(conn, &iterm);
    if (out_iterm) *out_iterm = iterm;
    if (!iterm) return;
    // Timing learns of the link in one of three ways: the terminals are handed over with
    // add_new_iterm and add_new_oterm, a hierarchical atom is relinked, or the edge is connected
    // and its delays are refreshed here.
    if (m_tdb_api->m_use_tdc_taint) {
        m_tdb_api->add_new_iterm(iterm);
        m_tdb_api->add_new_oterm(driver);
    } else if (cdb_is_hierarchical(iterm->get_my_node())) {
        if (driver) relink_timing(driver, conn->src_tdb_node, iterm);
    } else {
        CDB_ATOM_OTERM* real_driver = driver ? KORA_DESIGN::get_real_driver(driver) : nullptr;
        // A timing node given in the link wins over the one found through the driver. This is how
        // undo brings an input back to the node that disconnect_nt noted.
        if (driver && conn->src_tdb_node) {
            m_tdb_api->connect(conn->src_tdb_node, iterm);
        } else if (real_driver) {
            m_tdb_api->connect(real_driver, iterm);
        }
        if (update_ale) {  // constants too take room in an ALE, and with it change its delays
            const LAB_ALE lab_ale = mark_ale_dirty(iterm->get_my_node());
            m_tdb_api->annotate_input_edge_delays(iterm->get_my_node(), iterm, false);
            m_tdb_api->update_ale_delays(lab_ale);
        }
    }
    if (!driver) return;
    iterm->check_is_modifiable_or_die_header();
    // Only -1 asks for the remembered type. Any other value is used as it stands, so a stored 0
    // makes the input non-global even if the driver has a type on record.
    iterm->set_global_type(conn->global_type == -1 ? get_global_type(driver) : conn->global_type);
}

// An unconnected terminal is left as it is: no record is made, and it is not deleted even when
// delete_terminal is set.
void KORA_AMU::disconnect_iterm(CDB_ATOM_ITERM* iterm, KORA_AMU_CONNECTION* out_conn, bool delete_terminal) {
    if (!iterm->is_connected()) return;
    KORA_AMU_CONNECTION own_conn;
    // The record needs the old link even when the caller does not ask for it.
    if (!out_conn) out_conn = &own_conn;
    disconnect_nt(iterm, out_conn);
    record<KORA_CTREE_CONNECT_RECORD>(*out_conn, true, false);
    if (delete_terminal) delete_iterm(iterm);
}

void KORA_AMU::disconnect_nt(CDB_ATOM_ITERM* iterm, KORA_AMU_CONNECTION* out_conn) {
    // Source, global type and timing node are all read before the cut, because the terminal no
    // longer leads to them afterwards.
    CDB_ATOM_OTERM* src = iterm->get_source(CDB_TRAVERSE::FLAT);
    save_global_type(iterm, nullptr);
    if (out_conn) {
        out_conn->src_tdb_node = m_tdb_api->get_iterm_source_tdb_node(iterm);
        out_conn->global_type = iterm->get_global_type();
    }
    const LAB_ALE lab_ale = mark_ale_dirty(iterm->get_my_node());
    m_amu->disconnect(iterm, out_conn);
    if (m_tdb_api->m_use_tdc_taint) {
        m_tdb_api->add_new_iterm(iterm);
        if (src) m_tdb_api->add_new_oterm(src);
    } else {
        m_tdb_api->disconnect_alt(iterm);
        m_tdb_api->update_ale_delays(lab_ale);
    }
    iterm->check_is_modifiable_or_die_header();
    iterm->set_global_type(0);
}

// The untracked form cuts every driven input and does not look at keep_clock; only the tracked
// form can spare the clock.
void KORA_AMU::disconnect_all_iterms(CDB_ATOM_NODE* atom, bool keep_clock, bool tracked) {
    for (CDB_ATOM_ITERM* iterm : atom->iterms()) {
        if (!iterm->get_source(CDB_TRAVERSE::LOCAL)) continue;
        if (!tracked) {
            disconnect_nt(iterm, nullptr);
        } else if (!keep_clock || !iterm->is_used_as(DB_CLOCK)) {
            disconnect_iterm(iterm, nullptr, false);
        }
    }
}

// Adds timing node and global type to the host's description, so the result can be given back to
// connect_nt and restore the same link. A null terminal leaves `out` untouched.
void KORA_AMU::describe_iterm(CDB_ATOM_ITERM* iterm, KORA_AMU_CONNECTION* out) {
    if (!iterm) return;
    m_amu->describe(iterm, out);
    out->src_tdb_node = m_tdb_api->get_iterm_source_tdb_node(iterm);
    out->global_type = iterm->get_global_type();
}
