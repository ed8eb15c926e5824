/*
 * Finds clock crossings by spreading small sets along the links of the netlist: clocks heard
 * travel forward, listeners and samplers travel back, and registers, RAMs and pins stop them. The
 * first question scans all atoms, numbers the clocks and attaches the object to change notices;
 * later, the callbacks note new links. An atom that passes signals and whose sets changed waits in
 * m_news until pass_on has told its neighbours. The questions then only compare sets, so each must
 * call look_at_netlist first.
 */
#include "host/fitter/fitcc_crossings.h"

namespace {

bool is_clock(const CDB_ATOM_ITERM* input) {
    const DB_INPUT_PORT_TYPE port = input->get_port_type();
    return port == DB_CLOCK || port == DB_CLK0 || port == DB_CLK1;
}

bool acts_at_once(const CDB_ATOM_ITERM* input) {
    return is_clock(input) || input->get_port_type() == DB_ACLR;
}

bool is_register_control(const CDB_ATOM_ITERM* input) {
    return input->get_my_node()->is_ff() && input->get_port_type() != DB_DATAIN &&
           input->get_port_type() != DB_SDATA;
}

// Tables do, and DSP blocks, LUTRAM and closed boxes may.
bool passes_signals(const CDB_ATOM_NODE* atom) {
    return !atom->is_ff() && !atom->is_ram() && !atom->is_pin();
}

}  // namespace

const CDB_ATOM_ITERM* fitcc_get_only_input(const CDB_ATOM_NODE* atom) {
    // Without a DB_COMB_OUT terminal, or with two connected inputs or none, the answer is null.
    if (!atom->is_lcell_comb() || !atom->get_output_term_by_type(DB_COMB_OUT)) return nullptr;
    const CDB_ATOM_ITERM* only = nullptr;
    for (const CDB_ATOM_ITERM* input : atom->iterms()) {
        if (!input->is_connected()) continue;
        if (only) return nullptr;
        only = input;
    }
    return only;
}

const CDB_ATOM_OTERM* fitcc_get_signal(const CDB_ATOM_ITERM* input) {
    const CDB_ATOM_OTERM* source = input->get_source(CDB_TRAVERSE::FLAT);
    const CDB_ATOM_ITERM* inverted = source ? fitcc_get_only_input(source->get_my_node()) : nullptr;
    // Looks through one table only: behind two inverters in a row, the signal is the output of the
    // one nearer the origin.
    return inverted ? inverted->get_source(CDB_TRAVERSE::FLAT) : source;
}

FITCC_CROSSINGS::SET FITCC_CROSSINGS::unite(SET a, SET b) {
    // Clocks 2 and 2 give 2, NONE and 2 give 2, but 2 and 3 give SEVERAL, which nothing brings
    // back to a single number.
    if (a == NONE || a == b) return b;
    return b == NONE ? a : SEVERAL;
}

bool FITCC_CROSSINGS::differ(SET a, SET b) {
    // SEVERAL differs even from itself, since its members are unknown and may be different clocks.
    // NONE differs from nothing.
    return a != NONE && b != NONE && (a != b || a == SEVERAL);
}

bool FITCC_CROSSINGS::hears_other_clock(const CDB_ATOM_NODE* ff) {
    look_at_netlist();
    return differ(get_ends(ff).heard, get_own_clocks(ff));
}

bool FITCC_CROSSINGS::is_heard_by_other_clock(const CDB_ATOM_NODE* ff) {
    look_at_netlist();
    return differ(get_own_clocks(ff), get_ends(ff).listeners);
}

bool FITCC_CROSSINGS::has_data_from_pin(const CDB_ATOM_NODE* atom) {
    look_at_netlist();
    return get_ends(atom).hears_pin;
}

bool FITCC_CROSSINGS::is_alone_in_hearing_some_pin(const CDB_ATOM_NODE* ff) {
    look_at_netlist();
    return get_ends(ff).is_alone_in_hearing_some_pin;
}

bool FITCC_CROSSINGS::is_foreign_to_listeners(const CDB_ATOM_OTERM* signal, const CDB_ATOM_NODE* atom) {
    look_at_netlist();
    const CDB_ATOM_NODE* source = signal->get_my_node();
    return differ(get_clocks(source, get_ends(source).heard), get_ends(atom).listeners);
}

void FITCC_CROSSINGS::look_at_netlist() {
    if (m_has_looked) return;
    m_clocks.clear();
    m_ends = {};
    std::vector<const CDB_ATOM_NODE*> pins, clocked;
    for (const CDB_ATOM_NODE* atom : m_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (atom->is_pin()) pins.push_back(atom);
        for (const CDB_ATOM_ITERM* input : atom->iterms()) {
            const CDB_ATOM_OTERM* clock = is_clock(input) ? fitcc_get_signal(input) : nullptr;
            if (!clock) continue;
            number_clock(clock);
            clocked.push_back(atom);
        }
    }
    m_has_looked = true;
    for (const auto notice : {AMM_ATOM_MOD_UTILITY::ATOM_CREATED, AMM_ATOM_MOD_UTILITY::ATOM_DELETED,
                              AMM_ATOM_MOD_UTILITY::INPUT_LINKED})
        m_amu->attach_or_detach(notice, this, true);
    // Pins are noted even with a single clock, because has_data_from_pin and the samplers don't
    // depend on clocks.
    for (const CDB_ATOM_NODE* pin : pins) note_links_of(pin);
    // With fewer than two clocks nothing can cross, so this work is saved; link_callback makes up
    // for it when a second clock appears.
    if (m_clocks.size() > 1) {
        for (const CDB_ATOM_NODE* atom : clocked) note_links_of(atom);
    }
    pass_on();
    for (const CDB_ATOM_NODE* pin : pins) {
        const SET samplers = get_ends(pin).samplers;
        // Samplers hold atom ids plus 1, as 0 means NONE: the register with id 7 is stored as 8.
        if (samplers != NONE && samplers != SEVERAL) m_ends[samplers - 1].is_alone_in_hearing_some_pin = true;
    }
}

bool FITCC_CROSSINGS::number_clock(const CDB_ATOM_OTERM* clock) {
    return m_clocks.try_emplace(clock, SET(m_clocks.size() + 1)).second;
}

void FITCC_CROSSINGS::create_atom_callback(CDB_ATOM_NODE* atom) {
    if (!m_has_looked) return;
    note_links_of(atom);
    pass_on();
}

void FITCC_CROSSINGS::delete_atom_callback(CDB_ATOM_NODE* atom) {
    m_ends.erase(atom->get_id());
}

void FITCC_CROSSINGS::link_callback(CDB_ATOM_ITERM* load) {
    const CDB_ATOM_OTERM* source =
        is_clock(load) ? fitcc_get_signal(load) : load->get_source(CDB_TRAVERSE::FLAT);
    if (!source) return;
    if (is_clock(load) && number_clock(source) && m_clocks.size() == 2)
        m_has_looked = false;  // a single clock was not noted
    if (!m_has_looked) return;
    if (is_clock(load)) {
        // A new clock changes what the atom tells its neighbours, so its other links have to be
        // noted again too.
        note_links_of(load->get_my_node());
    } else if (cdb_is_hierarchical(load->get_my_node())) {
        // The load is on a hierarchy boundary, so the real loads come from the flat fanout of the
        // source.
        note_links_of(source->get_my_node());
    } else if (!acts_at_once(load)) {
        note_link(source->get_my_node(), load);
    }
    pass_on();
}

void FITCC_CROSSINGS::note_links_of(const CDB_ATOM_NODE* atom) {
    for (const CDB_ATOM_OTERM* output : atom->oterms()) {
        for (const CDB_ATOM_ITERM* load : output->fanout(CDB_TRAVERSE::FLAT)) {
            if (!acts_at_once(load)) note_link(atom, load);
        }
    }
    for (const CDB_ATOM_ITERM* input : atom->iterms()) {
        const CDB_ATOM_OTERM* source = acts_at_once(input) ? nullptr : input->get_source(CDB_TRAVERSE::FLAT);
        if (source) note_link(source->get_my_node(), input);
    }
}

// Updates both ends of a link. Say register A on clock 1 feeds a table that feeds register B on
// clock 2: the table gets heard = 1 and listeners = 2, B then gets heard = 1, and A gets listeners
// = 2 once the table's news is passed on.
void FITCC_CROSSINGS::note_link(const CDB_ATOM_NODE* source, const CDB_ATOM_ITERM* load) {
    const CDB_ATOM_NODE* atom = load->get_my_node();
    ENDS& from = get_ends(source);
    ENDS& to = get_ends(atom);
    const ENDS old_from = from, old_to = to;
    from.listeners = unite(from.listeners, get_clocks(atom, to.listeners));
    to.heard = unite(to.heard, get_clocks(source, from.heard));
    if (source->is_pin() || (from.hears_pin && passes_signals(source))) {
        // A control input such as an enable brings no data from the pin, yet its register still
        // counts as a sampler below.
        to.hears_pin |= !is_register_control(load);
        from.samplers = unite(from.samplers, atom->is_ff() ? SET(atom->get_id() + 1) : to.samplers);
    }
    // Queuing only on a change lets pass_on end even where tables form a loop, as a set can change
    // just twice: from NONE to one number, then to SEVERAL.
    if (from != old_from && passes_signals(source)) m_news.push_back(source);
    if (to != old_to && passes_signals(atom)) m_news.push_back(atom);
}

void FITCC_CROSSINGS::pass_on() {
    while (!m_news.empty()) {
        const CDB_ATOM_NODE* atom = m_news.back();
        m_news.pop_back();
        note_links_of(atom);
    }
}

FITCC_CROSSINGS::SET FITCC_CROSSINGS::get_own_clocks(const CDB_ATOM_NODE* atom) const {
    SET clocks = NONE;
    if (atom->is_lcell_comb() || m_clocks.size() <= 1) return clocks;
    for (const CDB_ATOM_ITERM* input : atom->iterms()) {
        const CDB_ATOM_OTERM* clock = is_clock(input) ? fitcc_get_signal(input) : nullptr;
        if (!clock) continue;
        const auto number = m_clocks.find(clock);
        // An unnumbered clock counts as SEVERAL, which errs towards reporting a crossing.
        clocks = unite(clocks, number == m_clocks.end() ? SEVERAL : number->second);
    }
    return clocks;
}

FITCC_CROSSINGS::SET FITCC_CROSSINGS::get_clocks(const CDB_ATOM_NODE* atom, SET passing) const {
    const SET own = get_own_clocks(atom);
    // What a register hears stops at its inputs, so only its own clocks show at its outputs.
    return passes_signals(atom) ? unite(own, passing) : own;
}
