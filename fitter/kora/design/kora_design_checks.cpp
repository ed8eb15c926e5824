// Counters for each atom, the grid of LUTRAM, the legality of whole LABs, and debug views.
#include <fstream>
#include <iostream>
#include <memory>
#include <nlohmann/json.hpp>

#include "fitter/kora/h/amm_atom_attr.h"
#include "fitter/kora/h/kora_debug.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "host/atoms/cut.h"
#include "host/common/fio.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/fitter/lblk_lab.h"
#include "host/fitter/vpr_facade.h"
#include "host/timing/rtm.h"
#include "host/timing/tdc.h"

namespace {

// The verbosities of check_legal. Any other prints just the verdict.
enum { SILENT = 0, DUMP_IF_ILLEGAL = 2, DUMP_ALWAYS = 3 };

int kora_design_check_legal_cnt = 0;  // numbers the JSON dumps of the process

// Gives -1 both for a missing terminal and for one without a source, so show_tbff can print the
// result without testing it.
int source_atom_id(const CDB_ATOM_ITERM* iterm) {
    const CDB_ATOM_OTERM* source = iterm ? iterm->get_source(CDB_TRAVERSE::FLAT) : nullptr;
    return source ? int(source->get_my_node()->get_id()) : -1;
}

void write_json(const LBLK_LAB& lab, CDB_ATOM_NETLIST* netlist) {
    // The counter is raised before use, so the first dump of the process is lab1.json. The number
    // is that of the dump, not of the LAB, and a file left by an earlier run under the same name
    // is overwritten.
    const std::string name = "lab" + std::to_string(++kora_design_check_legal_cnt) + ".json";
    std::ofstream file(name, std::ios::out | std::ios::trunc);
    // Names may hold bytes that are no UTF-8.
    file << lab.toJson(netlist).dump(4, ' ', false, nlohmann::json::error_handler_t::replace) << std::flush;
    // The flush just above pushes the buffered text out first, so this one test covers a failure
    // to open as well as a failure to write.
    if (file) {
        kora_msg_debug("Wrote JSON file %s", name.c_str());
    } else {
        kora_msg_debug("Cannot write JSON file %s", name.c_str());
    }
}

}  // namespace

// Returns the count after the increment, so the first call for an atom gives 1. The attribute is
// made on the first call, and count is preset to 0 for an atom that has no value yet.
int KORA_DESIGN::incr_hf_cnt(CDB_ATOM_NODE* atom) {
    if (!m_hf_cnt_attr) m_hf_cnt_attr = std::make_unique<AMM_ATOM_ATTR_SPARSE<int>>("kora_hf_cnt", m_amm);
    int count = 0;
    m_hf_cnt_attr->get(atom, &count);
    m_hf_cnt_attr->set(atom, ++count);
    return count;
}

// The 0 is the starting value for an atom not counted before in this domain; update_ccycle_cnt
// adds one to it.
void KORA_DESIGN::incr_ccycle_cnt(CDB_ATOM_NODE* atom, int domain) {
    update_ccycle_cnt(atom, domain, 0, true);
}

void KORA_DESIGN::set_ccycle_cnt(CDB_ATOM_NODE* atom, int domain, int value) {
    update_ccycle_cnt(atom, domain, value, false);
}

// Common path of incr_ccycle_cnt and set_ccycle_cnt. It stores the count of the atom and keeps the
// highest count of the domain for report_ccycle_count_per_domain. That maximum just rises: setting
// an atom to 5 and later to 2 leaves it at 5.
void KORA_DESIGN::update_ccycle_cnt(CDB_ATOM_NODE* atom, int domain, int value, bool increment) {
    // The index operator adds an empty pointer for a new domain, which the next test then fills.
    // The reference lets the new attribute land directly in the map.
    std::unique_ptr<AMM_ATOM_ATTR_SPARSE<int>>& attribute = m_ccycle_attr_per_domain_map[domain];
    if (!attribute) {
        const std::string name = "kora_ccycle_cnt" + std::to_string(domain);
        attribute = std::make_unique<AMM_ATOM_ATTR_SPARSE<int>>(name.c_str(), m_amm);
        m_max_ccycle_per_domain_map.emplace(domain, 0);
    }
    // Here the value passed in serves as the default: get replaces it if the atom has a count, and
    // then one is added. A stored 3 becomes 4.
    if (increment) {
        attribute->get(atom, &value);
        ++value;
    }
    attribute->set(atom, value);
    const auto iter_max = m_max_ccycle_per_domain_map.find(domain);
    // Holds because a domain gets its attribute and its entry of 0 in the maximum map in the same
    // branch above. Code that adds a domain to one map must add it to the other.
    kora_require(iter_max != m_max_ccycle_per_domain_map.end(),
                 "iter_max != m_max_ccycle_per_domain_map.end()");
    iter_max->second = std::max(iter_max->second, value);
}

// Looks the domain up with find, so that asking about an unknown domain adds nothing to the map.
// Such a domain, like an atom without a count, gives 0.
int KORA_DESIGN::get_ccycle_cnt(CDB_ATOM_NODE* atom, int domain) const {
    const auto found = m_ccycle_attr_per_domain_map.find(domain);
    int count = 0;
    if (found != m_ccycle_attr_per_domain_map.end()) found->second->get(atom, &count);
    return count;
}

void KORA_DESIGN::report_ccycle_count_per_domain() {
    RTM_GENERIC_DATABASE* db = rtm_get_generic_rtm_db();
    std::unique_ptr<RTM_GENERIC_DATABASE> new_db;
    // With no database at hand a temporary one is used. new_db owns it until the method returns,
    // so the pointer is still valid for the write at the end.
    if (!db) {
        new_db = std::make_unique<RTM_GENERIC_DATABASE>();
        db = new_db.get();
    }
    for (const TDC_CLOCK_INFO& clock : tdc_get_clock_util()->get_clocks(false)) {
        const auto found = m_max_ccycle_per_domain_map.find(clock.id);
        // Skips clocks without an id, domains that were not counted, and those whose maximum
        // stayed 0, so the report holds positive counts.
        if (clock.id == -1 || found == m_max_ccycle_per_domain_map.end() || found->second == 0) continue;
        const std::string name = tdc_get_clock_util()->get_clock_name(clock.id);
        kora_msg_debug("c-cycle count of %s is %d", name.c_str(), found->second);
        // Adds instead of assigning, so domains whose clocks share a name are summed: maxima of 3
        // and 4 are stored as 7.
        db->c_cycle_counts[name] += found->second;
    }
    rtm_write_to_generic_rtm_db(db);
}

// Builds a snapshot of which locations hold a LUTRAM atom. can_lcell_go_to_location calls it
// before each lookup, and a filled grid makes the call return at once. Atoms that move later are
// not noticed until free_marel_lutram_locations empties the grid.
void KORA_DESIGN::init_marel_lutram_locations() {
    if (!m_lutram_grid.empty()) return;
    int nx = 0, ny = 0;
    get_nx_and_ny(&nx, &ny);
    m_lutram_grid.assign(nx, std::vector<unsigned char>(ny, 0));
    for (const CDB_ATOM_NODE* atom : m_atom_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        int x = 0, y = 0;
        // An atom without a placement occupies no location yet, so it marks nothing.
        if (!atom->is_lutram() || !atom->get_eplace_location(&x, &y)) continue;
        kora_require(x >= 0 && x < nx, "x >= 0 && x < nx");
        kora_require(y >= 0 && y < ny, "y >= 0 && y < ny");
        m_lutram_grid[x][y] = 1;
    }
}

// Emptying the outer vector is what makes the next init_marel_lutram_locations build the grid
// anew.
void KORA_DESIGN::free_marel_lutram_locations() {
    m_lutram_grid.clear();
}

// Rebuilds the LAB from nothing: the atoms now in its slots go into one transaction, which is
// applied to an empty LBLK_LAB. The LAB is legal if that succeeds. A LAB that may not be modified
// counts as legal without a check, and an index out of range as illegal.
bool KORA_DESIGN::check_legal(int lab, int verbosity) {
    if (lab < 0 || lab >= m_lab_mgr->num_labs()) {
        kora_msg_debug("There is no LAB %d", lab);
        return false;
    }
    if (!m_lab_mgr->is_lab_modifiable(lab)) return true;
    LBLK_TX_ON_ATOMS tx;
    const std::vector<CDB_ATOM_NODE*>& slots = m_lab_mgr->get_lab_slots(lab);
    for (size_t slot = 0; slot < slots.size(); ++slot) {
        if (!slots[slot]) continue;
        // The slot number is the position in the LAB, so empty slots are skipped but still
        // counted.
        tx.place(int(slot), slots[slot]);
        // One LUTRAM atom settles the matter: the LAB is taken as legal and the transaction
        // collected so far is dropped unapplied.
        if (!slots[slot]->is_lutram()) continue;
        if (verbosity != SILENT) kora_msg_debug("LAB %d LEGAL (has lutram)", lab);
        return true;
    }
    LBLK_LAB checked;
    // Passing the id of the LAB makes apply_tx_to_lab ask the LAB manager as well, beyond the
    // check of the blocks themselves.
    const bool is_legal = apply_tx_to_lab(checked, tx, lab);
    if (verbosity != SILENT) kora_msg_debug(is_legal ? "LAB %d LEGAL" : "LAB %d ILLEGAL", lab);
    if (verbosity == DUMP_ALWAYS || (verbosity == DUMP_IF_ILLEGAL && !is_legal)) {
        kora_show_lab_slots(slots);
        std::cout << checked;
        write_json(checked, m_atom_netlist);
    }
    return is_legal;
}

bool KORA_DESIGN::check_legal_labs() {
    bool all_are_legal = true;
    for (int lab = 0; lab < m_lab_mgr->num_labs(); ++lab) {
        // Goes on after an illegal LAB, so that one run reports and dumps all of them.
        if (!check_legal(lab, DUMP_IF_ILLEGAL)) all_are_legal = false;
    }
    return all_are_legal;
}

void KORA_DESIGN::show_tbff(int lab) {
    if (!m_lab_mgr->is_lab_modifiable(lab)) {
        kora_msg_debug("Lab %d not modifiable", lab);
        return;
    }
    for (CDB_ATOM_NODE* atom : m_lab_mgr->get_lab_slots(lab)) {
        std::pair<CDB_ATOM_OTERM*, CDB_ATOM_OTERM*> clken;
        // get_clken is true just for a register whose clock has a source, so clken.first can be
        // used below without a test. The enable may be absent and is printed as -1.
        if (!atom || !get_clken(atom, clken)) continue;
        kora_msg_debug(
            "  FF: %-8d  CLR: %-8d CLK: %-8d  CLKEN: %-8d  Pulse: %d", atom->get_id(),
            source_atom_id(atom->get_input_term_by_type(DB_ACLR)), clken.first->get_my_node()->get_id(),
            clken.second ? int(clken.second->get_my_node()->get_id()) : -1, get_pulse_width(atom).get());
    }
}

void KORA_DESIGN::DumpAtomNetlist(const char* file) {
    kora_msg_debug("Dumping atom netlist to file - %s", file);
    CUT_ATOM_DUMPER(m_chip_db_entry).dump_atom_netlist(FIO_PATH(file), m_atom_netlist, true);
}

bool KORA_DESIGN::is_slm_present(CDB_ATOM_NETLIST* netlist) {
    // Asked while the design view is being made, so the placer must tell.
    KORA_LABMGR_INTERFACE* lab_mgr = FMAIN_ENV::get_vpr_facade()->get_lab_mgr();
    for (CDB_ATOM_NODE* atom : netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (atom->is_lcell_comb() && lab_mgr->lut_is_slm(atom)) return true;
    }
    return false;
}
