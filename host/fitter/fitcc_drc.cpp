#include "host/fitter/fitcc_drc.h"

#include <algorithm>

#include "host/fitter/fitcc_env.h"

namespace {

// Refusal reasons.
constexpr int NOT_MODIFIABLE = 0;
constexpr int GUARDED = 1;

// What guarded registers are kept from.
constexpr e_AMM_ATOM_MOD_OPS GUARDED_OPS[] = {AMM_OP_RETIME, AMM_OP_MERGE_REGISTERS, AMM_OP_DSP_REGPACK};

constexpr DB_INPUT_PORT_TYPE DATA_PORTS[] = {DB_DATAIN, DB_SDATA};

// The input of a table that has no other, else null. An inverter counts as a wire, since a register can't invert
// its data.
const CDB_ATOM_ITERM* get_only_input(const CDB_ATOM_NODE* atom) {
    if (!atom->is_lcell_comb() || !atom->get_output_term_by_type(DB_COMB_OUT)) return nullptr;
    const CDB_ATOM_ITERM* only = nullptr;
    for (const CDB_ATOM_ITERM* input : atom->iterms()) {
        if (!input->is_connected()) continue;
        if (only) return nullptr;
        only = input;
    }
    return only;
}

const CDB_ATOM_OTERM* get_source(const CDB_ATOM_NODE* ff, DB_INPUT_PORT_TYPE port) {
    const CDB_ATOM_ITERM* input = ff->get_input_term_by_type(port);
    const CDB_ATOM_OTERM* source = input ? input->get_source(CDB_TRAVERSE::FLAT) : nullptr;
    const CDB_ATOM_ITERM* inverted = source ? get_only_input(source->get_my_node()) : nullptr;
    return inverted ? inverted->get_source(CDB_TRAVERSE::FLAT) : source;
}

bool have_one_clock(const CDB_ATOM_NODE* a, const CDB_ATOM_NODE* b) {
    return get_source(a, DB_CLOCK) == get_source(b, DB_CLOCK);
}

// A constant that is cleared at once and comes back with the clock: so a reset ends in step with it.
bool ends_reset(const CDB_ATOM_NODE* ff) {
    const CDB_ATOM_ITERM* data = ff->get_input_term_by_type(DB_DATAIN);
    return data && data->is_vcc_or_gnd() && get_source(ff, DB_ACLR);
}

bool is_first_stage(const CDB_ATOM_NODE* ff) {
    if (ends_reset(ff)) return true;
    return std::ranges::any_of(DATA_PORTS, [ff](DB_INPUT_PORT_TYPE port) {
        const CDB_ATOM_OTERM* source = get_source(ff, port);
        const CDB_ATOM_NODE* driver = source ? source->get_my_node() : nullptr;
        return driver && (driver->is_pin() || (driver->is_ff() && !have_one_clock(driver, ff)));
    });
}

bool is_second_stage(const CDB_ATOM_NODE* ff) {
    return std::ranges::any_of(DATA_PORTS, [ff](DB_INPUT_PORT_TYPE port) {
        const CDB_ATOM_OTERM* source = get_source(ff, port);
        return source && source->get_my_node()->is_ff() && source->has_fanout_exactly(1) &&
               is_first_stage(source->get_my_node());
    });
}

// Does it feed an output pin, or the data of a register of another clock?
bool leaves_its_clock(const CDB_ATOM_NODE* ff) {
    const auto is_outside = [ff](const CDB_ATOM_ITERM* load) {
        const CDB_ATOM_NODE* reader = load->get_my_node();
        return reader->is_pin() ||
               (reader->is_ff() && std::ranges::count(DATA_PORTS, load->get_port_type()) &&
                !have_one_clock(reader, ff));
    };
    const auto leads_outside = [&](const CDB_ATOM_ITERM* load) {
        if (!get_only_input(load->get_my_node())) return is_outside(load);
        const CDB_ATOM_OTERM* inverse = load->get_my_node()->get_output_term_by_type(DB_COMB_OUT);
        return std::ranges::any_of(inverse->fanout(CDB_TRAVERSE::FLAT), is_outside);
    };
    return std::ranges::any_of(ff->get_own_oterm()->fanout(CDB_TRAVERSE::FLAT), leads_outside);
}

}  // namespace

bool FITCC_ATOM_MOD_DRC::atom_mod_allowed_for_operation(CDB_ATOM_OTERM* oterm, e_AMM_ATOM_MOD_OPS op,
                                                        std::string* text,
                                                        GEN_BITSET<unsigned long long>* reasons,
                                                        std::vector<std::string>* messages, bool) const {
    const CDB_ATOM_NODE* atom = oterm->get_my_node();
    const auto found = m_forbidden.find({atom->get_id(), op});
    unsigned long long refusal = found == m_forbidden.end() ? 0 : found->second;
    if (!atom->is_modifiable()) refusal |= 1ull << NOT_MODIFIABLE;
    if (std::ranges::count(GUARDED_OPS, op) && is_guarded(atom)) refusal |= 1ull << GUARDED;
    if (refusal == 0) return true;

    if (reasons) reasons->bits() |= refusal;
    if (text || messages) {
        const std::string why =
            stl_sprintf("Operation %d may not touch \"%s\"", op, atom->get_string_hpath().c_str());
        if (text) *text = why;
        if (messages) messages->push_back(why);
    }
    return false;
}

void FITCC_ATOM_MOD_DRC::forbid(CDB_ATOM_NODE* atom, e_AMM_ATOM_MOD_OPS op, int reason) {
    m_forbidden[{atom->get_id(), op}] |= 1ull << reason;
}

bool FITCC_ATOM_MOD_DRC::is_guarded_stage(const CDB_ATOM_NODE* atom) const {
    return m_is_guarding && atom->is_ff() && (is_first_stage(atom) || is_second_stage(atom));
}

bool FITCC_ATOM_MOD_DRC::is_guarded(const CDB_ATOM_NODE* atom) const {
    return is_guarded_stage(atom) || (m_is_guarding && atom->is_ff() && leaves_its_clock(atom));
}

bool FITCC_ATOM_DUP_UTIL::can_duplicate(CDB_ATOM_NODE* atom, DB_OUTPUT_PORT_TYPE port) {
    if (!atom->is_modifiable() || FITCC_ENV::s_env->get_atom_mod_drc()->is_guarded_stage(atom)) return false;
    return (atom->is_lcell_comb() && port == DB_COMB_OUT) || (atom->is_ff() && port == DB_REG_OUT);
}

FITCC_KHD_PR_UTILITY* FITCC_KHD_PR_UTILITY::get_existing_instance() {
    static FITCC_KHD_PR_UTILITY instance;
    return &instance;
}
