// Life of the edit layer, the memory of global signals, and pending deletions.
#include "fitter/kora/h/kora_amu.h"

#include "fitter/kora/design/kora_amu_records.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/fitter/fitcc_env.h"
#include "host/timing/pti.h"

// Owns the one KORA_AMU through which netlist and timing are edited together, and keeps what is
// needed to take edits back. Init and Delete bound its life, and the host's edit utility stays in
// the mode set by the constructor until the destructor changes it. Global types are remembered by
// driver, so that a signal which has lost its loads can still give its type to a new one. Atoms
// pending deletion are listed in m_deleted_nodes, and a record that ends in the deleted state
// removes its atom for good.
KORA_AMU* KORA_AMU::s_instance = nullptr;

// With a null src the timing node is taken from the driver's first load, so the driver must not be
// null then. A driver without loads leaves src_tdb_node null. The global type of -1 tells
// connect_nt to use the remembered one.
void KORA_AMU_CONNECTION::set(CDB_ATOM_OTERM* new_driver, TDB_NODE* src) {
    src_atom = nullptr;
    src_port_type = DB_MAX_OUTPUT_PORT_TYPE;
    src_port_index = 0;
    driver = new_driver;
    src_tdb_node = src;
    global_type = -1;
    if (src) return;
    CDB_ATOM_ITERM* first_load = driver->get_first_fanout(CDB_TRAVERSE::FLAT);
    if (first_load) src_tdb_node = KORA_DESIGN::Get()->m_tdb_api->get_iterm_source_tdb_node(first_load);
}

void KORA_AMU::Init() {
    if (!s_instance) s_instance = new KORA_AMU;
}

void KORA_AMU::Delete() {
    delete s_instance;
    s_instance = nullptr;
}

KORA_AMU::KORA_AMU() {
    FITCC_ENV* env = FITAPI_FITCC::get_ptr_to_fitcc_env();
    m_amu = env->get_algorithm_independent_amu();
    m_tdb_api = KORA_DESIGN::Get()->m_tdb_api;
    m_amu->set_mode(false);
    m_tdb_api->full_update_timing(true);
    // May be null, in which case set_iport refuses to move pins.
    m_dem = PTI_DEM::get_instance(env->get_cmp(), 0);
}

KORA_AMU::~KORA_AMU() {
    // The design view may be gone already: only host objects are used here.
    kora_require(!is_tracking_enabled(), "!is_tracking_enabled()");
    kora_require(m_deleted_nodes.empty(), "m_deleted_nodes.empty()");
    m_ctree.reset();
    m_amu->finish();
    m_amu->set_mode(true);
}

// Made on first use, so is_tracking_enabled can say no without making a tree. The callback looks
// up the design when it is called, not when the tree is made.
KORA_CTREE* KORA_AMU::ctree() {
    if (!m_ctree)
        m_ctree = std::make_unique<KORA_CTREE>([] { KORA_DESIGN::Get()->m_tdb_api->end_history(); });
    return m_ctree.get();
}

bool KORA_AMU::is_tracking_enabled() const {
    return m_ctree && m_ctree->is_tracking();
}

KORA_AMU::LAB_ALE KORA_AMU::mark_ale_dirty(CDB_ATOM_NODE* atom) const {
    int ale = -1;
    const int lab = KORA_DESIGN::Get()->get_real_lab_id(atom, &ale, nullptr);
    // Without a LAB the slot is dropped as well, so the pair is either (-1, -1) or has a real LAB.
    const LAB_ALE lab_ale = lab == -1 ? LAB_ALE(-1, -1) : LAB_ALE(lab, ale);
    KORA_DESIGN::Get()->mark_ale_dirty(lab_ale);
    return lab_ale;
}

void KORA_AMU::save_global_type(CDB_ATOM_ITERM* iterm, CDB_ATOM_OTERM* src) {
    const int global_type = iterm->get_global_type();
    // Zero is what get_global_type answers for an unknown driver, so it need not be stored.
    if (global_type == 0) return;
    // With a null src the key is the terminal's present source, so this has to run before the link
    // is cut, as it does in disconnect_nt.
    const auto inserted =
        m_global_types.emplace(src ? src : iterm->get_source(CDB_TRAVERSE::LOCAL), global_type);
    // A driver may be saved repeatedly but must keep one type: with 2 stored, saving 2 again
    // passes and saving 3 stops here.
    kora_require(inserted.second || inserted.first->second == global_type,
                 "inserted.second || inserted.first->second == global_type");
}

void KORA_AMU::save_global_type(CDB_ATOM_OTERM* driver) {
    CDB_ATOM_ITERM* first_load = driver->get_first_fanout(CDB_TRAVERSE::LOCAL);
    if (first_load) save_global_type(first_load, driver);
}

int KORA_AMU::get_global_type(CDB_ATOM_OTERM* driver) const {
    const auto found = m_global_types.find(driver);
    return found == m_global_types.end() ? 0 : found->second;
}

bool KORA_AMU::is_deleted_node(CDB_ATOM_NODE* atom) const {
    return m_deleted_nodes.count(atom) != 0;
}

void KORA_AMU::set_deletion_pending(CDB_ATOM_NODE* atom, bool pending) {
    if (pending) {
        m_deleted_nodes.insert(atom);
    } else {
        m_deleted_nodes.erase(atom);
    }
}

// Holds the id, not the pointer, so find() asks the netlist afresh and cannot follow a pointer to
// an atom deleted in the meantime. Id 0 stands for no atom.
KORA_AMU_ATOM_REF::KORA_AMU_ATOM_REF(const CDB_ATOM_NODE* atom) : m_id(atom ? atom->get_id() : 0) {}

CDB_ATOM_NODE* KORA_AMU_ATOM_REF::find() const {
    return m_id == 0 ? nullptr : KORA_DESIGN::Get()->m_atom_netlist->find_atom(m_id);
}

void KORA_AMU_CUT_LINKS::cut(CDB_ATOM_NODE* atom) {
    for (CDB_ATOM_ITERM* iterm : atom->iterms()) {
        // Inputs without a local source are left alone, and restore() will not touch them either.
        if (!iterm->get_source(CDB_TRAVERSE::LOCAL)) continue;
        KORA_AMU_CONNECTION link;
        KORA_AMU::Get()->disconnect_nt(iterm, &link);
        link.dst_atom = nullptr;  // the terminal itself is connected again
        m_links.push_back(link);
    }
}

void KORA_AMU_CUT_LINKS::restore() {
    for (KORA_AMU_CONNECTION& link : m_links) KORA_AMU::Get()->connect_nt(&link, true, nullptr);
    m_links.clear();
}

KORA_CTREE_ATOM_RECORD::KORA_CTREE_ATOM_RECORD(CDB_ATOM_NODE* atom, bool is_deletion)
    : m_atom(atom), m_is_deletion(is_deletion), m_is_deleted(is_deletion) {}

// The atom is really deleted only here, when the record goes away in the deleted state; until then
// it can be brought back. This covers a deletion that stands as well as a creation that was
// undone. The pending mark goes first, while the pointer is still valid.
KORA_CTREE_ATOM_RECORD::~KORA_CTREE_ATOM_RECORD() {
    if (!m_is_deleted) return;
    KORA_AMU::Get()->set_deletion_pending(m_atom, false);
    KORA_AMU::Get()->delete_node_nt(m_atom);
}

void KORA_CTREE_ATOM_RECORD::set_deleted(bool deleted) {
    m_is_deleted = deleted;
    KORA_AMU::Get()->set_deletion_pending(m_atom, deleted);
    // The links of a deleted atom were cut by edits of their own; those of a new one were not.
    if (m_is_deletion) return;
    if (deleted) {
        m_links.cut(m_atom);
    } else {
        m_links.restore();
    }
}

void KORA_CTREE_ATOM_RECORD::show() {
    kora_msg_debug("Atom %d has been %s\n", m_atom->get_id(), m_is_deleted ? "deleted" : "created");
}
