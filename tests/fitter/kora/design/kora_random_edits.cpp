/*
 * Makes random but repeatable edits to a netlist through KORA_AMU, to exercise the code that keeps
 * timing and LAB data in step with it. The constructor fills a table of edits that suit the
 * session, and edit() draws from it until one succeeds and returns its name. The edits pick atoms,
 * drivers and loads with the any_ helpers, which draw from the same random stream, so the order of
 * draws is part of what a seed means. Drivers for new data connections are register outputs, which
 * keeps loops of logic from arising.
 */
#include "tests/fitter/kora/design/kora_random_edits.h"

#include <algorithm>

#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/atoms/cdb_lutmask.h"
#include "host/common/gen.h"
#include "host/common/hdb.h"
#include "host/common/khd.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/samples/atom_design.h"
#include "host/timing/tdb.h"

namespace {

using R = KORA_RANDOM_EDITS;

bool is_plain_lut(const CDB_ATOM_NODE* atom) {
    return atom->is_lcell_comb() && !KORA_DESIGN::is_in_arithmetic_mode(atom) &&
           !KORA_DESIGN::is_in_extended_mode(atom);
}

bool is_ff(const CDB_ATOM_NODE* atom) {
    return atom->is_ff();
}

bool is_cell(const CDB_ATOM_NODE* atom) {
    return is_plain_lut(atom) || atom->is_ff();
}

// A register offers just its data pin and a plain lookup table its inputs A to F. Clocks, enables
// and the pins of other atoms fail the test, so the data edits leave them alone.
bool is_data_input(const CDB_ATOM_ITERM* iterm) {
    const int port = iterm->get_port_type();
    if (iterm->get_my_node()->is_ff()) return port == DB_DATAIN;
    return is_plain_lut(iterm->get_my_node()) && port >= DB_DATAA && port <= DB_DATAF;
}

// Boundaries that drive each other would make a loop without any driver.
bool may_drive(const CDB_ATOM_OTERM* driver, const std::vector<CDB_ATOM_ITERM*>& loads) {
    const auto is_at_boundary = [](const auto* term) { return cdb_is_hierarchical(term->get_my_node()); };
    return !is_at_boundary(driver) || std::ranges::none_of(loads, is_at_boundary);
}

}  // namespace

// Copies the pointers of the current KORA_AMU and KORA_DESIGN, so both must exist before this
// object is made and outlive its use.
KORA_RANDOM_EDITS::KORA_RANDOM_EDITS(unsigned seed)
    : m_amu(KORA_AMU::Get()),
      m_design(KORA_DESIGN::Get()),
      m_timing(KORA_DESIGN::Get()->m_tdb_api),
      m_random(seed) {
    // An edit is drawn by its index here, so adding, removing or reordering entries changes what a
    // seed produces.
    m_edits = {
        {"relink an input", &R::relink_input},
        {"relink a clock", &R::relink_clock},
        {"disconnect and delete an input", &R::delete_input},
        {"give loads another source", &R::change_source},
        {"give a register another clock", &R::change_clock},
        {"move all loads", &R::move_all_loads},
        {"duplicate a driver", &R::duplicate},
        {"create a lookup table", &R::create_lut},
        {"create a register", &R::create_register},
        {"delete an atom", &R::delete_atom},
        {"invert an input", &R::invert_input},
        {"change a mask", &R::change_mask},
        {"change a pulse width", &R::change_pulse_width},
        {"rotate a pin", &R::rotate_pin},
        {"move a cell", &R::move_cell},
        {"set a cell delay", &R::set_cell_delay},
        {"set a delay delta", &R::set_delta},
    };
    // Timing that mirrors each edit can't follow one that it is not told of.
    if (m_timing->m_use_tdc_taint) m_edits.emplace_back("roll an input", &R::roll_input);
    // These edits need slots to work on, so they are left out when no LABs are loaded.
    if (m_design->m_lab_mgr->is_loaded()) {
        m_edits.emplace_back("break up a pair of lookup tables", &R::break_up_pair);
        m_edits.emplace_back("take a cell out of its LAB", &R::leave_lab);
        m_edits.emplace_back("put a cell back into a LAB", &R::enter_lab);
        make_pairs();
    }
}

// Adds a hierarchical instance with its own partition, so that edits also meet signals that cross
// a boundary. Twelve registers inside are fed from outside, and the last six of them drive logic
// outside again.
void KORA_RANDOM_EDITS::add_box(ATOM_DESIGN& design) {
    std::vector<CDB_ATOM_NODE*> outer;
    // The design must already hold six registers on this level, as the indices below reach
    // outer[5].
    for (CDB_ATOM_NODE* atom : design.netlist()->nodes(CDB_TRAVERSE::LOCAL)) {
        if (atom->is_ff() && outer.size() < 6) outer.push_back(atom);
    }
    // One clock is shared with the registers outside, one is the box's own, and one comes from a
    // register's output.
    const ATOM_SIGNAL clocks[] = {
        outer[0]->get_input_term_by_type(DB_CLOCK)->get_source(CDB_TRAVERSE::LOCAL),
        design.clock("box_clock", 3000),
        design.reg("divided_clock", outer[1], {design.clock("fast_clock", 1500)}),
    };
    ATOM_BUS inner;
    design.enter("box");
    for (int i = 0; i < 12; ++i) {
        const std::string number = std::to_string(i);
        const ATOM_SIGNAL a = outer[i % 6];
        // From i = 6 on, b is a register made six rounds earlier. For i = 8, lookup table l8
        // combines outer[2] with inner[2] and feeds r8, which gets the divided clock and, as 8 is
        // a multiple of 4, inner[2] as second control. For i = 6, data is outer[0] itself without
        // a lookup table.
        const ATOM_SIGNAL b = i < 6 ? ATOM_SIGNAL(outer[(i + 1) % 6]) : inner[i - 6];
        const ATOM_SIGNAL data = i % 3 ? ATOM_SIGNAL(design.lut("l" + number, "A & !B", {a, b})) : a;
        inner.push_back(design.reg("r" + number, data, {clocks[i % 3], i % 4 ? ATOM_SIGNAL() : b}));
    }
    design.leave();
    HDB_INSTANCE_NAME* box = inner[0].atom()->get_instance_name()->get_parent(0);
    KHD_ROOT::get()->get_partition_model("")->add_partition(box, false);
    // The first six inner registers already have loads inside the box, so the other six are led
    // out.
    for (int i = 6; i < 12; ++i) {
        const std::string number = std::to_string(i);
        const ATOM_SIGNAL f = design.lut("f" + number, "A & B", {inner[i], outer[i - 6]});
        design.output("box_out" + number, design.reg("q" + number, f, {clocks[i % 3]}));
    }
}

// An edit that finds nothing suitable returns false and another one is drawn. The loop therefore
// ends only if the netlist allows at least one edit of the table.
std::string KORA_RANDOM_EDITS::edit() {
    for (;;) {
        const auto& [name, make_edit] = m_edits[below(m_edits.size())];
        if ((this->*make_edit)()) return name;
    }
}

// Nothing is taken out of m_rolled, so a call reports the earlier rolled atoms again along with
// the new ones.
void KORA_RANDOM_EDITS::tell_timing_of_rolled_inputs() {
    for (const unsigned id : m_rolled) m_timing->add_new_atom(m_design->m_atom_netlist->find_atom(id));
}

CDB_ATOM_NODE* KORA_RANDOM_EDITS::any(const WANTED& is_wanted) {
    std::vector<CDB_ATOM_NODE*> found;
    for (CDB_ATOM_NODE* atom : m_design->m_atom_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        // Deleted atoms can still be listed in the netlist, so they have to be skipped here.
        if (!m_amu->is_deleted_node(atom) && is_wanted(atom)) found.push_back(atom);
    }
    // Null means that no atom fits. Callers that use the result unchecked count on a netlist with
    // such an atom, for example a register for is_ff.
    return found.empty() ? nullptr : found[below(found.size())];
}

// A register's output, also one seen through the hierarchy: it closes no loop of logic.
CDB_ATOM_OTERM* KORA_RANDOM_EDITS::any_driver(CDB_ATOM_NETLIST* netlist) {
    std::vector<CDB_ATOM_OTERM*> found;
    for (CDB_ATOM_NODE* atom : netlist->nodes(CDB_TRAVERSE::LOCAL)) {
        if (m_amu->is_deleted_node(atom)) continue;
        for (CDB_ATOM_OTERM* oterm : atom->oterms()) {
            // The real driver decides, but the local output is what gets listed, because a new
            // link has to stay within this netlist.
            const CDB_ATOM_OTERM* driver = KORA_DESIGN::get_real_driver(oterm);
            if (driver && driver->get_my_node()->is_ff()) found.push_back(oterm);
        }
    }
    // There is no answer for an empty list: the netlist must have at least one output that leads
    // back to a register.
    return found[below(found.size())];
}

// Draws the cell first and one of its pins second. Null means that this one cell has no matching
// pin, not that the netlist has none.
CDB_ATOM_ITERM* KORA_RANDOM_EDITS::any_data_input(bool is_connected) {
    std::vector<CDB_ATOM_ITERM*> found;
    for (CDB_ATOM_ITERM* iterm : any(is_cell)->iterms()) {
        if (is_data_input(iterm) && iterm->is_connected() == is_connected) found.push_back(iterm);
    }
    return found.empty() ? nullptr : found[below(found.size())];
}

CDB_ATOM_ITERM* KORA_RANDOM_EDITS::any_constant_input() {
    // Serves twice: as the test for any(), where a pin that was found counts as true, and then to
    // fetch that pin from the chosen atom.
    const auto find = [](CDB_ATOM_NODE* atom) -> CDB_ATOM_ITERM* {
        for (CDB_ATOM_ITERM* iterm : atom->iterms()) {
            if (is_data_input(iterm) && iterm->is_vcc_or_gnd()) return iterm;
        }
        return nullptr;
    };
    CDB_ATOM_NODE* atom = any(find);
    return atom ? find(atom) : nullptr;
}

std::vector<CDB_ATOM_ITERM*> KORA_RANDOM_EDITS::some_data_loads(CDB_ATOM_OTERM* driver) {
    std::vector<CDB_ATOM_ITERM*> loads;
    for (CDB_ATOM_ITERM* load : driver->fanout(CDB_TRAVERSE::LOCAL)) {
        // A separate draw decides about each suitable load, so the result may be empty. Boundary
        // pins count too, which is why callers that move loads to another driver check may_drive.
        if ((is_data_input(load) || cdb_is_hierarchical(load->get_my_node())) && below(2))
            loads.push_back(load);
    }
    return loads;
}

// The pin should have no source at this point: relink_input disconnects it first, and give_load_to
// picks among unconnected ones.
void KORA_RANDOM_EDITS::connect(CDB_ATOM_OTERM* driver, CDB_ATOM_ITERM* iterm) {
    KORA_AMU_CONNECTION link;
    link.set(driver, nullptr);
    link.iterm = iterm;
    m_amu->connect_iterm(&link, true);
}

bool KORA_RANDOM_EDITS::relink_input() {
    // A draw of 0 asks for an unconnected pin and 1 to 3 for a connected one, so empty pins get
    // filled now and then.
    CDB_ATOM_ITERM* iterm = any_data_input(below(4) != 0);
    if (!iterm) return false;
    m_amu->disconnect_iterm(iterm, nullptr, false);
    if (below(3) != 0) {
        connect(any_driver(iterm->get_my_node()->get_parent_netlist()), iterm);
        return true;
    }
    KORA_AMU_CONNECTION constant;
    (below(2) ? constant.is_gnd : constant.is_vcc) = true;
    constant.iterm = iterm;
    m_amu->connect_iterm(&constant, true);
    return true;
}

bool KORA_RANDOM_EDITS::relink_clock() {
    CDB_ATOM_ITERM* clock = any(is_ff)->get_input_term_by_type(DB_CLOCK);
    KORA_AMU_CONNECTION link;
    // Disconnecting fills link with the old connection, and the same link is used to restore it.
    // The clock thus passes through a cut and a reconnection.
    m_amu->disconnect_iterm(clock, &link, false);
    link.dst_atom = nullptr;
    m_amu->connect_iterm(&link, true);
    return true;
}

bool KORA_RANDOM_EDITS::delete_input() {
    CDB_ATOM_ITERM* iterm = any_data_input(true);
    if (!iterm || !iterm->get_my_node()->is_lcell_comb()) return false;
    // The last argument asks for the pin itself to go, unlike in relink_input, which needs it
    // again. Register pins were ruled out above.
    m_amu->disconnect_iterm(iterm, nullptr, true);
    return true;
}

// Loads of one driver, and one that is a constant or has another driver.
bool KORA_RANDOM_EDITS::change_source() {
    CDB_ATOM_ITERM* other = below(2) ? any_constant_input() : any_data_input(true);
    if (!other) return false;
    CDB_ATOM_NETLIST* netlist = other->get_my_node()->get_parent_netlist();
    CDB_ATOM_OTERM* from = any_driver(netlist);
    CDB_ATOM_OTERM* to = any_driver(netlist);
    std::vector<CDB_ATOM_ITERM*> loads = some_data_loads(from);
    // A pin that already hangs on from may have been drawn above, and adding it here could list it
    // twice.
    if (other->get_source(CDB_TRAVERSE::LOCAL) != from && below(2)) loads.push_back(other);
    if (from == to || loads.empty() || !may_drive(to, loads)) return false;
    // The first load belongs to from, unless none of its loads were drawn and other stands alone
    // in the list.
    if (m_amu->is_lonely_oterm(loads[0]->get_source(CDB_TRAVERSE::LOCAL), loads.size())) return false;
    m_amu->change_iterms_source(loads, to);
    return true;
}

bool KORA_RANDOM_EDITS::change_clock() {
    CDB_ATOM_NODE* ff = any(is_ff);
    // The register must share the netlist of ff, since its clock source is linked to ff directly.
    // ff itself qualifies, so other is not null; drawing it gives equal clocks and ends in false.
    CDB_ATOM_NODE* other = any(
        [&](CDB_ATOM_NODE* a) { return a->is_ff() && a->get_parent_netlist() == ff->get_parent_netlist(); });
    CDB_ATOM_ITERM* clock = ff->get_input_term_by_type(DB_CLOCK);
    CDB_ATOM_OTERM* new_clock = other->get_input_term_by_type(DB_CLOCK)->get_source(CDB_TRAVERSE::LOCAL);
    CDB_ATOM_OTERM* old_clock = clock->get_source(CDB_TRAVERSE::LOCAL);
    if (new_clock == old_clock || m_amu->is_lonely_oterm(old_clock, 1)) return false;
    m_amu->change_iterms_source({clock}, new_clock);
    return true;
}

bool KORA_RANDOM_EDITS::move_all_loads() {
    CDB_ATOM_NETLIST* netlist = any(is_ff)->get_parent_netlist();
    CDB_ATOM_OTERM* from = any_driver(netlist);
    CDB_ATOM_OTERM* to = any_driver(netlist);
    std::vector<CDB_ATOM_ITERM*> loads;
    KORA_DESIGN::get_local_loads(from, loads);
    if (from == to || !may_drive(to, loads)) return false;
    // The old driver is annotated before its loads leave and the new one after they arrive. Either
    // output may be a boundary, so the real drivers behind them are looked up.
    m_amu->annotate_atom(KORA_DESIGN::get_real_driver(from), false, true, true);
    m_amu->move_all_loads(from, to);
    m_amu->annotate_atom(KORA_DESIGN::get_real_driver(to), false, true, false);
    return true;
}

bool KORA_RANDOM_EDITS::duplicate() {
    CDB_ATOM_OTERM* driver = any(is_cell)->get_own_oterm();
    // The list of loads may be empty, which makes a copy without fanout that delete_atom can pick
    // later.
    CDB_ATOM_OTERM* copy = m_amu->dup_oterm(driver, some_data_loads(driver));
    if (!copy) return false;
    place(copy->get_my_node());
    return true;
}

// A new lookup table gets two inputs and takes over a load.
bool KORA_RANDOM_EDITS::create_lut() {
    CDB_LUTMASK mask;
    // The mask uses A and B alone, matching the two ports connected below.
    mask.set_equation("A & !B", true);
    CDB_ATOM_NODE* lut = m_amu->create_comb_node(any(is_cell), "NEW", mask);
    place(lut);
    for (const DB_INPUT_PORT_TYPE port : {DB_DATAA, DB_DATAB})
        connect(any_driver(lut->get_parent_netlist()), lut->get_input_term_by_type(port));
    give_load_to(lut->get_output_term_by_type(DB_COMB_OUT));
    return true;
}

bool KORA_RANDOM_EDITS::create_register() {
    CDB_ATOM_NODE* tmpl = any(is_ff);
    // Both ways to create a register get their turn: one takes just the template, the other is
    // handed the clock, enable and clear pins one by one.
    CDB_ATOM_NODE* ff = below(2)
                            ? m_amu->create_ff_node(tmpl, "NEW")
                            : m_amu->create_ff_node(tmpl, tmpl->get_input_term_by_type(DB_CLOCK),
                                                    tmpl->get_input_term_by_type(DB_ENA),
                                                    tmpl->get_input_term_by_type(DB_ACLR), nullptr, "NEW");
    place(ff);
    connect(any_driver(ff->get_parent_netlist()), ff->get_input_term_by_type(DB_DATAIN));
    give_load_to(ff->get_output_term_by_type(DB_REG_OUT));
    return true;
}

void KORA_RANDOM_EDITS::give_load_to(CDB_ATOM_OTERM* driver) {
    CDB_ATOM_ITERM* load = any_data_input(false);
    // The load has to be a register's data pin, because a lookup table driving another one could
    // close a loop of logic. Without a fitting load the new atom simply stays without fanout.
    if (!load || !load->get_my_node()->is_ff() || load->get_my_node() == driver->get_my_node()) return;
    if (load->get_my_node()->get_parent_netlist() == driver->get_my_node()->get_parent_netlist())
        connect(driver, load);
}

bool KORA_RANDOM_EDITS::delete_atom() {
    // An atom that still has local loads is not eligible, since deleting it would leave them
    // without a source.
    CDB_ATOM_NODE* atom = any(
        [](CDB_ATOM_NODE* a) { return is_cell(a) && !a->get_own_oterm()->has_fanout(CDB_TRAVERSE::LOCAL); });
    if (!atom) return false;
    // A paired lookup table has to leave its pair before it disappears.
    m_amu->break_up_slm(atom, true, true);
    m_amu->delete_node(atom);
    return true;
}

bool KORA_RANDOM_EDITS::roll_input() {
    CDB_ATOM_ITERM* iterm = any_data_input(true);
    if (!iterm) return false;
    // A draw of 0 gives no driver, so the roll then leaves the input without one.
    CDB_ATOM_OTERM* driver = below(4) ? any_driver(iterm->get_my_node()->get_parent_netlist()) : nullptr;
    // Both ends are noted before the roll, because afterwards the old source can no longer be read
    // from the pin.
    for (const CDB_ATOM_OTERM* end : {driver, iterm->get_source(CDB_TRAVERSE::LOCAL)}) {
        if (end) m_rolled.insert(end->get_my_node()->get_id());
    }
    m_rolled.insert(iterm->get_my_node()->get_id());
    // The second argument ranges from -1 to 3.
    m_amu->roll_connect(driver, int(below(5)) - 1, iterm, below(2), below(2), 0);
    tell_timing_of_rolled_inputs();
    return true;
}

bool KORA_RANDOM_EDITS::invert_input() {
    CDB_ATOM_ITERM* enable = any(is_ff)->get_input_term_by_type(DB_ENA);
    if (!enable || !enable->get_source(CDB_TRAVERSE::LOCAL)) return false;
    m_amu->invert_iterm(enable);
    return true;
}

bool KORA_RANDOM_EDITS::change_mask() {
    // Takes the raw random number as mask and, unlike the data edits, also picks lookup tables in
    // arithmetic or extended mode.
    m_amu->set_lutmask(any([](CDB_ATOM_NODE* a) { return a->is_lcell_comb(); }), m_random());
    return true;
}

bool KORA_RANDOM_EDITS::change_pulse_width() {
    m_amu->set_enum_data(any(is_ff), CGA_FF_PULSE_WIDTH, int(2 + below(2)));
    return true;
}

bool KORA_RANDOM_EDITS::rotate_pin() {
    CDB_ATOM_ITERM* iterm = any_data_input(true);
    if (!iterm || !iterm->get_my_node()->is_lcell_comb()) return false;
    // The port drawn is one of A to F and may be the present one or one in use, so set_iport
    // decides whether this counts as an edit.
    return m_amu->set_iport(iterm, DB_INPUT_PORT_TYPE(DB_DATAA + below(6)));
}

// Every second pair of lookup tables in one ALE is one that has to stay together.
void KORA_RANDOM_EDITS::make_pairs() {
    KORA_LABMGR_INTERFACE* lab_mgr = m_design->m_lab_mgr;
    for (int lab = 0; lab < lab_mgr->num_labs(); ++lab) {
        const std::vector<CDB_ATOM_NODE*>& slots = lab_mgr->get_lab_slots(lab);
        // An ALE takes six slots, with its lookup tables at offsets 0 and 3. The second ALE of a
        // LAB, for example, is checked at slots 6 and 9.
        for (size_t slot = 0; slot < slots.size(); slot += 6) {
            const auto is_lut = [](const CDB_ATOM_NODE* atom) { return atom && atom->is_lcell_comb(); };
            if (!is_lut(slots[slot]) || !is_lut(slots[slot + 3]) || below(2)) continue;
            lab_mgr->restore_slm_data(slots[slot], {KSYM::use("upper", 0), KSYM::use("pair", 0)});
            lab_mgr->restore_slm_data(slots[slot + 3], {KSYM::use("lower", 0)});
        }
    }
}

bool KORA_RANDOM_EDITS::break_up_pair() {
    CDB_ATOM_NODE* lut = any([this](CDB_ATOM_NODE* a) { return m_design->lut_is_slm(a); });
    if (!lut) return false;
    m_amu->break_up_slm(lut, below(2), below(2));
    return true;
}

bool KORA_RANDOM_EDITS::move_cell() {
    place(any(is_cell));
    return true;
}

bool KORA_RANDOM_EDITS::is_in_lab(CDB_ATOM_NODE* atom) const {
    return m_design->GetAtomClusterID(atom, nullptr, nullptr) != -1;
}

bool KORA_RANDOM_EDITS::leave_lab() {
    CDB_ATOM_NODE* atom = any([this](CDB_ATOM_NODE* a) { return is_cell(a) && is_in_lab(a); });
    // The pair is broken up first, because its two halves have to stay together while it exists.
    m_amu->break_up_slm(atom, true, true);
    with_new_delays(atom, [&] { m_amu->remove_atom_from_lab(atom); });
    return true;
}

bool KORA_RANDOM_EDITS::enter_lab() {
    CDB_ATOM_NODE* atom = any([this](CDB_ATOM_NODE* a) { return is_cell(a) && !is_in_lab(a); });
    if (!atom) return false;
    with_new_delays(atom, [&] { put_into_slot(atom); });
    return true;
}

bool KORA_RANDOM_EDITS::set_cell_delay() {
    CDB_ATOM_ITERM* iterm = any_data_input(true);
    if (!iterm || !iterm->get_my_node()->is_lcell_comb()) return false;
    TDB_NODE* node = m_timing->get_tdb_node_from_iterm(iterm);
    // The pin may have no timing node, and the node no cell edge; both cases end without an edit.
    TDB_EDGE* edge = node ? m_timing->get_fwd_cell_edge(node) : nullptr;
    if (!edge) return false;
    KORA_TDB_CELL_DELAY delays;
    // Gives delays from 50 to 449.
    for (int& delay : delays.delay) delay = int(50 + below(400));
    m_amu->annotate_cell_edge(edge, delays);
    return true;
}

bool KORA_RANDOM_EDITS::set_delta() {
    CDB_ATOM_ITERM* iterm = any_data_input(true);
    if (!iterm) return false;
    with_new_delays(iterm->get_my_node(),
                    [&] { m_amu->set_annotation_delta(iterm, int(below(200)), int(below(200))); });
    return true;
}

// The change must run between the two annotations, which differ in their last argument: true while
// the atom is still in its old state, false once it has its new one. What is changed outside this
// pair is not covered by it.
void KORA_RANDOM_EDITS::with_new_delays(CDB_ATOM_NODE* atom, const std::function<void()>& change) {
    m_amu->annotate_atom(atom, true, true, true);
    change();
    m_amu->annotate_atom(atom, true, true, false);
}

void KORA_RANDOM_EDITS::place(CDB_ATOM_NODE* atom) {
    m_amu->break_up_slm(atom, true, true);
    with_new_delays(atom, [&] {
        if (below(4) == 0) {
            // Coordinates come in quarters from 0.25 to 10, so a draw of 6 gives 1.75. The -1
            // stands for no LAB.
            m_amu->set_location(atom, -1, float(1 + below(40)) / 4, float(1 + below(40)) / 4, below(2));
        } else if (m_design->m_lab_mgr->is_loaded()) {
            put_into_slot(atom);
        } else {
            m_amu->set_ble_location(atom, int(1 + below(10)), int(1 + below(10)));
        }
    });
}

// Any slot, or that of another cell, which then stays in the LAB without one.
void KORA_RANDOM_EDITS::put_into_slot(CDB_ATOM_NODE* atom) {
    // The row is chosen by is_ff: lookup tables go to offsets 0 and 3, registers to 1, 2, 4 and 5.
    // The first row repeats its values so that one draw of four serves both kinds.
    const int frags[2][4] = {{0, 3, 0, 3}, {1, 2, 4, 5}};
    int lab = -1, ale = -1, frag = -1;
    if (below(3) == 0) {
        CDB_ATOM_NODE* other =
            any([&](CDB_ATOM_NODE* a) { return is_cell(a) && a->is_ff() == atom->is_ff(); });
        lab = m_design->GetAtomClusterID(other, &ale, &frag);
    }
    // Still -1 if no cell was asked for or the one asked has no slot, so a slot is drawn instead.
    if (ale == -1) {
        lab = int(below(m_design->m_lab_mgr->num_labs()));
        ale = int(below(10));
        frag = frags[atom->is_ff()][below(4)];
    }
    // ALE 2 with offset 4 is slot 16. An occupant that belongs to a pair must leave it before it
    // loses the slot.
    if (CDB_ATOM_NODE* occupant = m_design->m_lab_mgr->get_lab_slots(lab)[ale * 6 + frag])
        m_amu->break_up_slm(occupant, true, true);

    // A direct move needs an atom that has both a LAB and a location. The draw sends some of these
    // through the separate steps below as well.
    if (is_in_lab(atom) && atom->get_x() >= 0 && below(2)) {
        m_amu->move_to_lab(atom, lab, ale, frag);
        return;
    }
    int x = 0, y = 0;
    // The location is taken from the LAB itself, so that the atom's coordinates and its LAB agree
    // when it is added.
    m_design->get_lab_location(lab, &x, &y);
    m_amu->set_location(atom, lab, float(x), float(y), false);
    m_amu->add_atom_to_lab(atom, lab, ale, frag);
}
