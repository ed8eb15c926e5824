/*
 * Finds the outputs that reach a clock, an asynchronous clear or a latch enable and keeps the
 * answer as a mark on each output. infer_find_async_drivers wipes the old marks, marks the direct
 * drivers, then walks back from gate to gate until it meets no unmarked driver.
 * infer_must_not_glitch reads the mark, for callers as well as for the walk, which tells by it
 * where it has been.
 */
#include "synth/infer/infer_glitches.h"

#include <vector>

#include "host/gates/cdb_sgate_netlist.h"
#include "host/gates/cdb_sgate_wysiwyg.h"

// Among the user's numbers of an output; 0 counts the registers of chains.
static constexpr int ASYNC_SLOT = 1;

static bool is_async_input(const CDB_SGATE_ITERM* input) {
    switch (input->get_port_type()) {
        case DB_CLOCK:
        case DB_ACLR:
        case DB_ACLR2:
        case DB_LATCH_ENABLE:
        case DB_PORT_A_WRITE_CLOCK:
        case DB_PORT_A_WRITE_CLEAR:
        case DB_PORT_A_READ_CLOCK:
        case DB_PORT_A_READ_CLEAR:
        case DB_PORT_B_WRITE_CLOCK:
        case DB_PORT_B_WRITE_CLEAR:
        case DB_PORT_B_READ_CLOCK:
        case DB_PORT_B_READ_CLEAR:
            return true;
        default:
            return false;
    }
}

static bool is_logic(const CDB_SGATE_NODE* node) {
    switch (node->get_sgate_type()) {
        case CDB_SGATE_BUFFER_ENUM:
        case CDB_SGATE_COMB_ENUM:
        case CDB_SGATE_MUX_ENUM:
        case CDB_SGATE_OPERATOR_ENUM:
            return true;
        // Of these only combinational cells pass a change straight through; at the others the walk
        // stops.
        case CDB_SGATE_WYSIWYG_ENUM:
            return static_cast<const CDB_SGATE_WYSIWYG*>(node)->is_lcell_comb();
        default:
            return false;
    }
}

// Marks what drives the gate, and appends the drivers that are logic.
static void mark_drivers(const CDB_SGATE_NODE* node, bool of_async_inputs_only,
                         std::vector<const CDB_SGATE_NODE*>& logic) {
    for (unsigned i = 0; i < node->get_iterm_count(); ++i) {
        const CDB_SGATE_ITERM* input = node->get_iterm(i);
        CDB_SGATE_OTERM* driver = input ? input->get_source() : nullptr;
        // Skipping a marked driver lets the walk end when gates form a loop. A gate with two
        // outputs may be listed twice, but the second time its drivers are already marked.
        if (!driver || (of_async_inputs_only && !is_async_input(input)) || infer_must_not_glitch(driver))
            continue;
        // A register is marked too but not followed, as its data gets through only at its clock.
        driver->set_user_int(ASYNC_SLOT, true);
        if (is_logic(driver->get_my_node())) logic.push_back(driver->get_my_node());
    }
}

void infer_find_async_drivers(const CDB_SGATE_NETLIST* netlist) {
    // Every mark must go before the first is set: a stale one would stop the walk there.
    for (const CDB_SGATE_NODE* node : netlist->nodes()) {
        for (unsigned i = 0; i < node->get_oterm_count(); ++i) {
            if (CDB_SGATE_OTERM* output = node->get_oterm(i)) output->set_user_int(ASYNC_SLOT, false);
        }
    }
    std::vector<const CDB_SGATE_NODE*> logic;
    for (const CDB_SGATE_NODE* node : netlist->nodes())
        mark_drivers(node, /*of_async_inputs_only=*/true, logic);
    while (!logic.empty()) {
        const CDB_SGATE_NODE* gate = logic.back();
        logic.pop_back();
        mark_drivers(gate, /*of_async_inputs_only=*/false, logic);
    }
}

bool infer_must_not_glitch(const CDB_SGATE_OTERM* q) {
    return q->get_user_int(ASYNC_SLOT);
}
