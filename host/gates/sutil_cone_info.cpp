// The logic around the ends of a register chain.

#include "host/gates/cdb_sgate_wysiwyg.h"
#include "host/gates/gate_functions.h"

namespace {

// What a gate is to someone who looks for logic next to a register chain.
enum class LOGIC { NONE, SIMPLE, COMPLICATED };

// NONE stands for neighbours that do not count as logic, such as registers, latches and pins.
// Kinds that are not listed fall to COMPLICATED, so a new gate type counts as heavy until it gets
// a case here.
LOGIC classify(const CDB_SGATE_NODE* node) {
    switch (node->get_sgate_type()) {
        case CDB_SGATE_DFF_ENUM:
        case CDB_SGATE_LATCH_ENUM:
        case CDB_SGATE_IO_ENUM:
            return LOGIC::NONE;
        case CDB_SGATE_BUFFER_ENUM: {
            const int type = static_cast<const CDB_SGATE_BUFFER*>(node)->get_buffer_type();
            return type == CDB_SGATE_BUFFER::ANY_VALUE ? LOGIC::NONE : LOGIC::SIMPLE;
        }
        case CDB_SGATE_COMB_ENUM:
        case CDB_SGATE_MUX_ENUM:
            return LOGIC::SIMPLE;
        case CDB_SGATE_WYSIWYG_ENUM:
            return static_cast<const CDB_SGATE_WYSIWYG*>(node)->is_ff() ? LOGIC::NONE : LOGIC::COMPLICATED;
        default:
            return LOGIC::COMPLICATED;
    }
}

bool is_fed_by_logic(const CDB_SGATE_NODE* node) {
    for (unsigned i = 0; i < node->get_iterm_count(); ++i) {
        // A constant or open input has no source and so does not count as logic.
        const CDB_SGATE_OTERM* source = rtl_get_iterm_source(node->get_iterm(i));
        if (source && classify(source->get_my_node()) != LOGIC::NONE) return true;
    }
    return false;
}

template <class TEST>
bool any_reader(const CDB_SGATE_OTERM* oterm, TEST test) {
    // Stops at the first reader that passes. An output without loads gives false.
    for (unsigned i = 0; i < oterm->get_fanout_count(); ++i) {
        if (test(oterm->get_fanout(i)->get_my_node())) return true;
    }
    return false;
}

bool feeds_logic(const CDB_SGATE_NODE* node) {
    return any_reader(node->get_oterm(0),
                      [](const CDB_SGATE_NODE* reader) { return classify(reader) != LOGIC::NONE; });
}

}  // namespace

bool SUTIL_CONE_INFO::has_complicated_two_level_fanin() const {
    CDB_SGATE_NODE* node = m_oterm->get_my_node();
    if (sutil_is_a_dff(node)) {
        // Steps from the register to the gate that drives its data input. `node` becomes null when
        // there is no such gate.
        rtl_get_iterm_source(sutil_get_dff_data(node), &node);
        if (!node) return false;
    }
    const LOGIC logic = classify(node);
    // One COMPLICATED gate is enough. A SIMPLE one needs more logic before it: a COMB fed by a MUX
    // gives true, a COMB fed only by registers gives false.
    return logic == LOGIC::COMPLICATED || (logic == LOGIC::SIMPLE && is_fed_by_logic(node));
}

bool SUTIL_CONE_INFO::has_complicated_two_level_fanout() const {
    const CDB_SGATE_OTERM* oterm = m_oterm;
    // Only a single load can be the next register of a chain. The view then moves behind that
    // register, provided the load is its data input and not, for instance, its enable. In all
    // other cases the loads of m_oterm itself are judged.
    if (oterm->has_fanout_exactly(1)) {
        CDB_SGATE_NODE* last = oterm->get_fanout(0)->get_my_node();
        if (opt_oterm_feeds_d_input(m_oterm, last)) oterm = last->get_oterm(0);
    }
    return any_reader(oterm, [](const CDB_SGATE_NODE* reader) {
        const LOGIC logic = classify(reader);
        return logic == LOGIC::COMPLICATED || (logic == LOGIC::SIMPLE && feeds_logic(reader));
    });
}
