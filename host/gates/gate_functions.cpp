/*
 * Answers questions about how gate terminals are connected, recognizes kinds of gates, and moves
 * connections and inversions between terminals. An input may have a driver, a constant, a link to
 * an input of the enclosing block, or none of these, and most helpers tell these cases apart
 * before they act. Polarity is a flag on the input, so the rewrites here flip flags instead of
 * adding inverter gates. Apart from constant tables, the only state kept is the flag for parallel
 * synthesis.
 */
#include "host/gates/gate_functions.h"

#include <algorithm>

// Signals

bool cdb_is_connected(const CDB_SGATE_ITERM* iterm) {
    while (iterm && !iterm->is_connected()) iterm = iterm->get_parent_input();
    // The climb stops at the first level that has a driver or constant. Running off the top means
    // that the terminal is open at every level.
    return iterm != nullptr;
}

bool cdb_is_parent_connected(const CDB_SGATE_ITERM* iterm) {
    // Starts one level up, so a driver or constant on the terminal itself does not count.
    return iterm && cdb_is_connected(iterm->get_parent_input());
}

CDB_SGATE_OTERM* rtl_get_iterm_source(CDB_SGATE_ITERM* iterm, CDB_SGATE_NODE** node, void*) {
    CDB_SGATE_OTERM* source = iterm ? iterm->get_source() : nullptr;
    // Written even when there is no driver, so that no old value survives in the caller's
    // variable. SUTIL_CONE_INFO passes in a variable that already holds a gate and relies on the
    // null.
    if (node) *node = source ? source->get_my_node() : nullptr;
    return source;
}

bool rtl_iterms_have_same_source(CDB_SGATE_ITERM* a, CDB_SGATE_ITERM* b) {
    if (!a || !b) return a == b;
    if (a->is_connected() != b->is_connected()) return false;
    // Neither has a driver or constant of its own, so the links to the enclosing block decide. Two
    // inputs without such a link both give null and count as the same.
    if (!a->is_connected()) return a->get_parent_input() == b->get_parent_input();
    return a->get_source() == b->get_source() && a->is_inverted() == b->is_inverted();
}

bool rtl_iterms_have_inverted_source(CDB_SGATE_ITERM* a, CDB_SGATE_ITERM* b) {
    // Open inputs are turned away first. Otherwise two of them would match through their null
    // sources.
    if (!a || !b || !a->is_connected() || !b->is_connected()) return false;
    return a->get_source() == b->get_source() && a->is_inverted() != b->is_inverted();
}

bool rtl_iterm_vectors_have_same_source(const std::vector<CDB_SGATE_ITERM*>& a,
                                        const std::vector<CDB_SGATE_ITERM*>& b) {
    // The form with four iterators also compares the lengths: vectors of different size differ,
    // and two empty ones are equal.
    return std::equal(a.begin(), a.end(), b.begin(), b.end(), rtl_iterms_have_same_source);
}

bool rtl_iterm_vector_is_gnd(const std::vector<CDB_SGATE_ITERM*>& iterms) {
    // all_of is true for an empty range, hence the separate test. A null entry makes the answer
    // false.
    return !iterms.empty() && std::all_of(iterms.begin(), iterms.end(), [](const CDB_SGATE_ITERM* iterm) {
        return iterm && iterm->is_gnd();
    });
}

bool opt_is_vec_connected(const std::vector<CDB_SGATE_OTERM*>& oterms) {
    return std::any_of(oterms.begin(), oterms.end(),
                       [](const CDB_SGATE_OTERM* oterm) { return oterm && oterm->get_fanout_count() > 0; });
}

bool opt_oterm_feeds_d_input(CDB_SGATE_OTERM* oterm, CDB_SGATE_NODE* dff) {
    // A null output must fail here, or it would match a register whose data input has no driver.
    // The kind test comes before sutil_get_dff_data, which dereferences its argument.
    return oterm && sutil_is_a_dff(dff) && rtl_get_iterm_source(sutil_get_dff_data(dff)) == oterm;
}

// Gates

static bool is_kind(const CDB_SGATE_NODE* node, CDB_SGATE_TYPE type) {
    return node && node->get_sgate_type() == type;
}

bool sutil_is_a_dff(const CDB_SGATE_NODE* node) {
    return is_kind(node, CDB_SGATE_DFF_ENUM);
}
bool sutil_is_a_mux(const CDB_SGATE_NODE* node) {
    return is_kind(node, CDB_SGATE_MUX_ENUM);
}
bool opt_is_io(const CDB_SGATE_NODE* node) {
    return is_kind(node, CDB_SGATE_IO_ENUM);
}

CDB_SGATE_ITERM* sutil_get_dff_data(CDB_SGATE_NODE* dff) {
    return dff->get_iterm(CDB_SGATE_DFF::DATA);
}
CDB_SGATE_ITERM* sutil_get_dff_enable(CDB_SGATE_NODE* dff) {
    return dff->get_iterm(CDB_SGATE_DFF::ENABLE);
}

// An open or null input passes. A constant passes only when it equals the idle value of its port
// type: where that value is 0, GND passes and VCC does not.
static bool is_idle(const CDB_SGATE_ITERM* iterm) {
    if (!cdb_is_connected(iterm)) return true;
    return iterm->is_vcc_or_gnd() && iterm->is_vcc() == cdb_sgate_idle_value(iterm->get_port_type());
}

bool opt_dff_can_be_used_to_infer(CDB_SGATE_NODE* node) {
    if (!sutil_is_a_dff(node)) return false;
    const auto* dff = static_cast<const CDB_SGATE_DFF*>(node);
    return !dff->is_preserved() && !dff->is_orphaned() &&
           is_idle(dff->get_iterm(CDB_SGATE_DFF::RESERVED_5)) &&
           is_idle(dff->get_iterm(CDB_SGATE_DFF::SYNC_CLEAR)) &&
           is_idle(dff->get_iterm(CDB_SGATE_DFF::SYNC_LOAD));
}

bool opt_is_marked_as_ram(CDB_SGATE_SYNCHRONOUS_RAM* ram) {
    return ram->get_ram_block_type() != CDB_RAM_BLOCK_AUTO &&
           ram->get_ram_block_type() != CDB_RAM_BLOCK_LOGIC;
}

// Full means that each select value picks a data input of its own: 3 select bits need exactly 8
// data bits. The limit keeps the shift within a 32-bit int: 1 << 30 is 1073741824, and one bit
// more would not fit.
static bool is_full_multiplexer(CDB_SGATE_OPERATOR* op) {
    return op->get_operator_type() == CDB_SGATE_OPERATOR::MULTIPLEXER &&
           op->get_width(OPERATOR_SELECT_PORT) < 31 &&
           op->get_width(OPERATOR_DATA_PORT) == 1 << op->get_width(OPERATOR_SELECT_PORT);
}

bool rtl_is_constant_data_mux(CDB_SGATE_OPERATOR* mux) {
    if (!is_full_multiplexer(mux)) return false;
    for (int i = 0; i < mux->get_width(OPERATOR_DATA_PORT); ++i) {
        const CDB_SGATE_ITERM* data = mux->get_port(OPERATOR_DATA_PORT)->get_iterm(i);
        if (!data || !data->is_vcc_or_gnd()) return false;
    }
    return true;
}

static bool s_is_parallel = false;
bool cdb_sgate_synthesis_is_running_in_parallel() {
    return s_is_parallel;
}
void set_synthesis_running_in_parallel(bool parallel) {
    s_is_parallel = parallel;
}

// Connections

void sutil_copy_fanin(CDB_SGATE_ITERM* from, CDB_SGATE_ITERM* to) {
    if (!from || from == to) return;
    // The order of the tests matters: once there is no driver, is_connected() can only mean a
    // constant.
    if (from->get_source()) {
        from->get_source()->insert_fanout(to);
    } else if (from->is_connected()) {
        from->is_vcc() ? to->set_vcc() : to->set_gnd();
    } else {
        // `from` has neither driver nor constant. `to` must give up its old driver, or it would
        // keep a signal that `from` does not have.
        to->leave_source();
        to->set_parent_input(from->get_parent_input());
    }
    // Applies to all three cases, so the polarity is copied even when only the link to the
    // enclosing block was.
    to->set_inverted(from->is_inverted());
}

CDB_SGATE_ITERM* rtl_insert_comb_fanin(CDB_SGATE_NODE* comb, CDB_SGATE_OTERM* source, bool) {
    // The input count serves as the position of the new input: with inputs at 0 to 2 it becomes
    // number 3.
    auto* iterm = new CDB_SGATE_ITERM(comb, DB_MAX_INPUT_PORT_TYPE, comb->get_iterm_count());
    if (source) source->insert_fanout(iterm);
    return iterm;
}

// The data inputs of a multiplexer of either kind; none for other gates and when one is missing.
static std::vector<CDB_SGATE_ITERM*> get_mux_data(CDB_SGATE_NODE* node) {
    std::vector<CDB_SGATE_ITERM*> data;
    if (sutil_is_a_mux(node)) {
        // The select input is left out, because inverting it would swap the data inputs instead of
        // complementing the output.
        data = {node->get_iterm(CDB_SGATE_MUX::DATA_0), node->get_iterm(CDB_SGATE_MUX::DATA_1)};
    } else if (is_kind(node, CDB_SGATE_OPERATOR_ENUM)) {
        auto* op = static_cast<CDB_SGATE_OPERATOR*>(node);
        if (!is_full_multiplexer(op)) return {};
        for (int i = 0; i < op->get_width(OPERATOR_DATA_PORT); ++i)
            data.push_back(op->get_port(OPERATOR_DATA_PORT)->get_iterm(i));
    }
    // All or nothing: a single open data input empties the result, so that callers never invert
    // just a part of the inputs.
    const bool is_complete = std::all_of(data.begin(), data.end(), cdb_is_connected);
    return is_complete ? data : std::vector<CDB_SGATE_ITERM*>();
}

void rtl_push_invert_to_inputs(CDB_SGATE_ITERM* iterm) {
    CDB_SGATE_NODE* mux = nullptr;
    CDB_SGATE_OTERM* source = rtl_get_iterm_source(iterm, &mux);
    // The multiplexer's output is about to change its polarity, so this input must be its only
    // load. Any other reader would see the complement.
    if (!source || !iterm->is_inverted() || !source->has_fanout_exactly(1)) return;
    const std::vector<CDB_SGATE_ITERM*> data = get_mux_data(mux);
    if (data.empty()) return;
    // The inverse of a multiplexer equals the multiplexer of the inverted data, so flipping these
    // flags and clearing the one on the load leaves the function as it was.
    for (CDB_SGATE_ITERM* input : data) input->set_inverted(!input->is_inverted());
    iterm->set_inverted(false);
}

// The two inversions cancel out: a 1 at the data input is stored as 0, and each load turns it back
// into 1. When Q feeds the register's own data input, that flag is flipped twice and ends as it
// was, so the register still holds its value.
void sutil_not_gate_push(CDB_SGATE_NODE* dff, CDB_SGATE_NETLIST*) {
    CDB_SGATE_ITERM* data = sutil_get_dff_data(dff);
    data->set_inverted(!data->is_inverted());
    CDB_SGATE_OTERM* q = dff->get_oterm(0);
    for (unsigned i = 0; i < q->get_fanout_count(); ++i) {
        CDB_SGATE_ITERM* load = q->get_fanout(i);
        load->set_inverted(!load->is_inverted());
    }
}

void sutil_fill_idle_inputs(CDB_SGATE_NODE* node) {
    struct INPUT {
        unsigned position;
        DB_INPUT_PORT_TYPE port_type;
    };
    // Pairs each position with its port type, from which the idle constant follows. DATA is not
    // listed, so a missing data input stays missing.
    static const std::vector<INPUT> DFF_INPUTS = {{CDB_SGATE_DFF::CLEAR, DB_ACLR},
                                                  {CDB_SGATE_DFF::CLEAR_2, DB_ACLR2},
                                                  {CDB_SGATE_DFF::ENABLE, DB_ENA},
                                                  {CDB_SGATE_DFF::RESERVED_5, DB_RESERVED_0},
                                                  {CDB_SGATE_DFF::RESERVED_6, DB_RESERVED_1},
                                                  {CDB_SGATE_DFF::SYNC_CLEAR, DB_SCLR},
                                                  {CDB_SGATE_DFF::SYNC_LOAD, DB_SLOAD}};
    static const std::vector<INPUT> LATCH_INPUTS = {{CDB_SGATE_LATCH::CLEAR, DB_ACLR},
                                                    {CDB_SGATE_LATCH::CLEAR_2, DB_ACLR2}};
    // Whatever is not a register is handled as a latch, so the caller must pass one of the two.
    for (const INPUT& input : sutil_is_a_dff(node) ? DFF_INPUTS : LATCH_INPUTS) {
        // An existing terminal is left alone, even when nothing drives it.
        if (node->get_iterm(input.position)) continue;
        auto* iterm = new CDB_SGATE_ITERM(node, input.port_type, input.position);
        cdb_sgate_idle_value(input.port_type) ? iterm->set_vcc() : iterm->set_gnd();
    }
}
