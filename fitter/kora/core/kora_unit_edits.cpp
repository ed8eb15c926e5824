// The tester's commands that edit the netlist and the LABs.
#include "fitter/kora/core/kora_ble_placement.h"
#include "fitter/kora/core/kora_unit.h"
#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_profile_bin.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/atoms/cdb_lutmask.h"
#include "host/fitter/kora_labmgr_interface.h"

namespace {

int kora_unit_cpu_msg_cnt = 0;

constexpr int NONE = -1;  // LAB, ALE or fragment
constexpr int EDIT_PROFILE_LIMIT = 0x7FFFFEFF;

// Times a series of edits, and says at its end how long they took and how the netlist grew.
class TIMED_EDITS {
public:
    TIMED_EDITS(const char* command, const char* label)
        : m_bin(command, nullptr, EDIT_PROFILE_LIMIT), m_label(label), m_atoms_before(count_atoms()) {}
    // Runs when the command leaves its scope, so the line also comes after a series that broke
    // off.
    ~TIMED_EDITS() {
        kora_msg_debug("%s TIME %d: %.2f  Atoms: %d -> %d", m_label, ++kora_unit_cpu_msg_cnt, m_bin.seconds(),
                       m_atoms_before, count_atoms());
    }

private:
    static int count_atoms() { return KORA_DESIGN::Get()->m_atom_netlist->size(CDB_TRAVERSE::FLAT); }

    KORA_PROFILE_BIN m_bin;
    // Not copied, so it must outlast the object; the callers pass literals.
    const char* m_label;
    int m_atoms_before;
};

// Answers the condition, and says `fault` in the command when it does not hold.
bool expect(bool condition, const char* fault, const char* command) {
    if (!condition) kora_msg_debug("%s in %s", fault, command);
    return condition;
}

bool may_edit(const CDB_ATOM_NODE* atom, const char* command) {
    return expect(atom->get_parent_netlist()->is_modifiable(), "Atom is not modifiable", command);
}

// A link across a boundary needs pins on its way, which no command makes.
bool may_link(const CDB_ATOM_NODE* a, const CDB_ATOM_NODE* b, const char* command) {
    // After the first test both atoms share one netlist, so asking one of them whether it may be
    // edited covers the other. The && stops at the first fault, so at most one message is given.
    return expect(a->get_parent_netlist() == b->get_parent_netlist(), "Atoms are in different netlists",
                  command) &&
           may_edit(a, command);
}

bool has_location(const CDB_ATOM_NODE* atom) {
    return atom->get_x() >= 0 && atom->get_y() >= 0;
}

bool is_lab(std::optional<int> lab) {
    // A missing or out-of-range number gets no message here, as the callers add their own. With 10
    // LABs the valid numbers are 0 to 9.
    if (!lab) return false;
    const int count = KORA_DESIGN::Get()->m_lab_mgr->num_labs();
    if (*lab >= 0 && *lab < count) return true;
    kora_msg_debug("No LAB has the number %d, there are %d", *lab, count);
    return false;
}

void link(CDB_ATOM_OTERM* driver, CDB_ATOM_ITERM* load) {
    KORA_AMU_CONNECTION connection;
    connection.set(driver, nullptr);
    connection.iterm = load;
    KORA_AMU::Get()->connect_iterm(&connection, /*update_ale=*/true);
}

}  // namespace

// The marker is kept in m_marker from line to line, so that a script can get it, edit, and go
// back. goto leaves it held; free empties the member, so that the destructor does not free it a
// second time. A missing word counts as a bad one.
void KORA_UNIT::marker() {
    KORA_CTREE* tree = KORA_AMU::Get()->ctree();
    const std::string word = has_token() ? *nextToken() : "";
    if (word == "get") {
        if (expect(!m_marker, "A marker is held already", "marker get")) m_marker = tree->get_marker();
    } else if (word == "goto") {
        if (expect(m_marker, "No marker is held", "marker goto")) tree->goto_marker(m_marker);
        m_atom_names.clear();  // an atom that is back may be the first of its name
    } else if (word == "free") {
        if (expect(m_marker, "No marker is held", "marker free"))
            tree->free_marker(std::exchange(m_marker, nullptr));
    } else {
        kora_msg_debug("Bad word \"%s\" in marker, expected get, goto or free", word.c_str());
    }
}

// Both ends are found and tested before the netlist is touched, so a bad second name leaves it as
// it was.
void KORA_UNIT::connect() {
    CDB_ATOM_OTERM* source = nextTokenOterm();
    if (!expect(source, "Src oterm not found", "connect")) return;
    CDB_ATOM_ITERM* load = nextTokenIterm();
    if (!expect(load, "Dst iterm not found", "connect")) return;
    if (may_link(source->get_my_node(), load->get_my_node(), "connect")) link(source, load);
}

void KORA_UNIT::disconnect() {
    CDB_ATOM_ITERM* load = nextTokenIterm();
    if (!expect(load, "Iterm not found", "disconnect") || !may_edit(load->get_my_node(), "disconnect"))
        return;
    KORA_AMU::Get()->disconnect_iterm(load, nullptr, /*delete_iterm=*/false);
}

void KORA_UNIT::undup() {
    CDB_ATOM_NODE* atom = nextTokenAtom("undup");
    CDB_ATOM_NODE* heir = atom ? nextTokenAtom("undup") : nullptr;
    if (!heir || !expect(atom != heir, "Atoms are the same", "undup") || !may_link(atom, heir, "undup"))
        return;

    // The output must be the atom's only one and its own: the whole atom is deleted afterwards,
    // and the loads of another output would lose their driver.
    CDB_ATOM_OTERM* from = atom->get_single_oterm();
    if (!expect(from && from == atom->get_own_oterm(), "Atom is no LUT or register with one oterm", "undup"))
        return;
    // The port type must match, so a register's loads, for example, need an heir with a register
    // output.
    CDB_ATOM_OTERM* to = heir->get_output_term_by_type(from->get_port_type());
    if (expect(to, "Second atom has no such oterm", "undup")) undup(from, to);
}

// The order matters. The loads move to the heir first, so that they don't hang on the atom when it
// goes. If the atom feeds itself, its own input is among them; it leaves the list before the
// deletion, while get_my_node can still be asked, as the annotation at the end would otherwise be
// given an input of a deleted atom.
void KORA_UNIT::undup(CDB_ATOM_OTERM* from, CDB_ATOM_OTERM* to) {
    CDB_ATOM_NODE* atom = from->get_my_node();
    std::vector<CDB_ATOM_ITERM*> loads;
    KORA_DESIGN::get_local_loads(from, loads);
    KORA_AMU::Get()->change_iterms_source(loads, to);
    std::erase_if(loads, [&](const CDB_ATOM_ITERM* load) { return load->get_my_node() == atom; });
    KORA_AMU::Get()->delete_node(atom);
    m_tdb->annotate_output_edge_delays(to->get_my_node(), nullptr, &loads);
}

void KORA_UNIT::dup_undup() {
    const char* const command = "dup_undup";
    CDB_ATOM_NODE* atom = nextTokenAtom(command);
    if (!atom || !expect(has_location(atom), "Atom has no location", command)) return;
    CDB_ATOM_OTERM* oterm = KORA_DESIGN::single_oterm(atom);
    if (!expect(oterm, "Oterm not found", command)) return;
    // One load serves for all rounds: each gives it to a fresh copy and then back to the original,
    // so the next starts from the same connection. The list may hold a null until the test below.
    const std::vector loads = {oterm->get_first_fanout(CDB_TRAVERSE::LOCAL)};
    if (!expect(loads[0], "Oterm has no fanout", command) || !may_edit(atom, command)) return;
    const std::optional<int> count = nextTokenIntOr(1);
    if (!expect(count.has_value(), "Bad count", command)) return;

    KORA_AMU* amu = KORA_AMU::Get();
    const TIMED_EDITS timed(command, "DUP_UNDUP");
    for (int i = 0; i < *count; ++i) {
        CDB_ATOM_OTERM* copy = amu->dup_oterm(oterm, loads);
        if (!expect(copy, "Dup failed", command)) break;
        amu->set_location(copy->get_my_node(), NONE, atom->get_x(), atom->get_y(), /*anno=*/true);
        amu->change_iterms_source(loads, oterm);
    }
}

void KORA_UNIT::reg_chain() {
    const char* const command = "reg_chain";
    CDB_ATOM_NODE* atom = nextTokenAtom(command);
    if (!atom) return;
    CDB_ATOM_OTERM* oterm = KORA_DESIGN::single_oterm(atom);
    if (!expect(oterm, "Oterm not found", command)) return;
    // The new registers take their clock and controls from the atom.
    if (!expect(atom->is_ff(), "Atom is no register", command) || !may_edit(atom, command)) return;
    const std::optional<int> count = nextTokenIntOr(1);
    if (!expect(count.has_value(), "Bad count", command)) return;

    const TIMED_EDITS timed(command, "REG_CHAIN");
    // Each register goes in right behind the atom, ahead of those made before: a count of 2 gives
    // atom, second register, first register, loads. Without a location or a fanout add_reg makes
    // nothing.
    for (int i = 0; i < *count; ++i) add_reg(oterm);
}

// Puts a register between a driver and its loads, and answers its output. Null: nothing was made.
CDB_ATOM_OTERM* KORA_UNIT::add_reg(CDB_ATOM_OTERM* driver) {
    CDB_ATOM_NODE* atom = driver->get_my_node();
    if (!has_location(atom) || !driver->has_fanout(CDB_TRAVERSE::LOCAL)) return nullptr;
    CDB_ATOM_NODE* reg = KORA_AMU::Get()->create_ff_node(atom, "dude");
    CDB_ATOM_OTERM* output = reg->get_output_term_by_type(DB_REG_OUT);
    // The loads must move before the register's input is linked. The other way round, that input
    // would be one of the driver's loads and move too, leaving the register to feed itself.
    KORA_AMU::Get()->move_all_loads(driver, output);
    link(driver, reg->get_input_term_by_type(DB_DATAIN));
    reg->set_placement(atom->get_x(), atom->get_y());
    m_tdb->annotate_edge_delays(reg);
    return output;
}

void KORA_UNIT::set_lutmask() {
    const char* const command = "set_lutmask";
    const std::optional<unsigned long> mask = nextTokenLong();
    CDB_ATOM_NODE* atom = expect(mask.has_value(), "Bad mask", command) ? nextTokenAtom(command) : nullptr;
    if (!atom || !expect(atom->is_lcell_comb(), "Atom is no LUT", command) || !may_edit(atom, command))
        return;

    atom->set_lutmask(CDB_LUTMASK(CDB_LUTMASK::max_num_inputs, *mask));
    kora_msg_debug("NEW LUTMASK: %s",
                   CDB_LUTMASK::get_string_value(atom->get_lutmask(), CDB_LUTMASK::max_num_inputs).c_str());
}

void KORA_UNIT::add_atom_to_lab() {
    const char* const command = "add_atom_to_lab";
    CDB_ATOM_NODE* atom = nextTokenAtom(command);
    if (!atom) return;
    const std::optional<int> lab = nextTokenInt();
    if (expect(is_lab(lab), "Bad lab_id", command)) add_to_slot(atom, *lab, command);
}

void KORA_UNIT::add_atom_to_lab_loc() {
    const char* const command = "add_atom_to_lab_loc";
    CDB_ATOM_NODE* atom = nextTokenAtom(command);
    if (!atom) return;
    // The declarators run from left to right, so X is read before Y; as two arguments of one call
    // their order would not be fixed.
    const std::optional<int> x = nextTokenInt(), y = nextTokenInt();
    if (!expect(x && y, "Bad x,y", command)) return;
    const int lab = find_lab_at_loc(*x, *y);
    if (expect(lab != NONE, "Lab not found at x,y", command)) add_to_slot(atom, lab, command);
}

// Reads the ALE and the fragment: both, or neither for a member without a slot.
void KORA_UNIT::add_to_slot(CDB_ATOM_NODE* atom, int lab, const char* command) {
    KORA_LABMGR_INTERFACE* labs = KORA_DESIGN::Get()->m_lab_mgr;
    // A missing word becomes NONE, while a number out of range leaves the optional empty. An empty
    // optional compares less than a number and is not equal to one, so it fails both the slot test
    // and the NONE test. "3" alone gives ALE 3 and fragment -1, which is refused as well.
    const std::optional<int> ale = nextTokenIntOr(NONE), frag = nextTokenIntOr(NONE);
    const bool is_slot =
        ale >= 0 && ale < labs->num_ales_per_lab() && frag >= 0 && frag < labs->num_frags_per_ale();
    if (is_slot || (ale == NONE && frag == NONE)) return labs->add_atom_to_slot(atom, lab, *ale, *frag);
    kora_msg_debug("Bad ALE %d and fragment %d in %s, expected 0 to %d and 0 to %d", ale.value_or(NONE),
                   frag.value_or(NONE), command, labs->num_ales_per_lab() - 1, labs->num_frags_per_ale() - 1);
}

void KORA_UNIT::create_lab_database() {
    const std::optional<int> size = nextTokenInt();
    // An empty optional compares less than 0, so a missing size is refused along with 0 and
    // negative ones.
    if (expect(size > 0, "Bad size", "create_lab_database"))
        KORA_DESIGN::Get()->m_lab_mgr->create_lab_database(*size);
}

void KORA_UNIT::check_legal_lab() {
    const std::optional<int> lab = nextTokenInt();
    if (expect(is_lab(lab), "Bad lab_id", "check_legal_lab"))
        KORA_DESIGN::Get()->check_legal(*lab, /*verbosity=*/2);
}

void KORA_UNIT::check_ble_placement_cmd() {
    // The check itself names the first unplaced atom in a message; this line adds the verdict.
    kora_msg_debug(check_ble_placement() ? "Valid BLE placement"
                                         : "Invalid BLE placement: at least one atom has not been placed");
}

void KORA_UNIT::assign_gid() {
    KORA_DESIGN::Get()->assign_gid();
}

void KORA_UNIT::load_clusters() {
    // The stage is fixed here and does not follow the one that the design view was made for.
    KORA_DESIGN::Get()->load_clusters(KORA_POST_CLUSTER);
}
