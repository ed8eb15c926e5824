// Taking gates out of use once nothing reads them.

#include <algorithm>

#include "host/gates/cdb_sgate_netlist.h"
#include "host/gates/gate_functions.h"

static bool may_be_isolated(const CDB_SGATE_NODE* node) {
    switch (node->get_sgate_type()) {
        case CDB_SGATE_IO_ENUM:
        case CDB_SGATE_COMPONENT_ENUM:
        case CDB_SGATE_WYSIWYG_ENUM:
        case CDB_SGATE_WYSIWYG_RAM_BLOCK_ENUM:
        case CDB_SGATE_WYSIWYG_LUTRAM_ENUM:
            return false;
        case CDB_SGATE_DFF_ENUM:
            return !static_cast<const CDB_SGATE_DFF*>(node)->is_preserved();
        default:
            return true;
    }
}

static bool is_multiplexer(CDB_SGATE_NODE* node) {
    if (node->get_sgate_type() != CDB_SGATE_OPERATOR_ENUM) return sutil_is_a_mux(node);
    return static_cast<CDB_SGATE_OPERATOR*>(node)->get_operator_type() == CDB_SGATE_OPERATOR::MULTIPLEXER;
}

// The gates that go when this one does: the gate itself and, for a register, the multiplexers through which
// it only holds its own value. Empty while something else reads it. Follows each load to its end before it
// looks at the next one, so that a register with many readers costs no more than one with few.
static std::vector<CDB_SGATE_NODE*> collect_unread(CDB_SGATE_NODE* node) {
    if (!node->has_fanout()) return {node};
    if (!sutil_is_a_dff(node)) return {};
    struct PLACE {
        const CDB_SGATE_OTERM* oterm;
        unsigned next_load;
    };
    std::vector<CDB_SGATE_NODE*> gates = {node};
    std::vector<PLACE> path = {{node->get_oterm(0), 0}};
    while (!path.empty()) {
        const CDB_SGATE_ITERM* load = path.back().oterm->get_fanout(path.back().next_load++);
        if (!load) {
            path.pop_back();
            continue;
        }
        if (load == sutil_get_dff_data(node)) continue;
        CDB_SGATE_NODE* reader = load->get_my_node();
        if (!is_multiplexer(reader)) return {};
        if (std::find(gates.begin(), gates.end(), reader) != gates.end()) continue;
        gates.push_back(reader);
        path.push_back({reader->get_oterm(0), 0});
    }
    return gates;
}

void opt_isolate_orphaned_gates_and_record_dffs(CDB_SGATE_OTERM* oterm, std::vector<CDB_SGATE_NODE*>* dffs) {
    std::vector<CDB_SGATE_NODE*> to_check = {oterm->get_my_node()};
    while (!to_check.empty()) {
        CDB_SGATE_NODE* node = to_check.back();
        to_check.pop_back();
        if (!may_be_isolated(node)) continue;
        for (CDB_SGATE_NODE* gate : collect_unread(node)) {
            bool was_in_use = false;
            for (unsigned i = 0; i < gate->get_iterm_count(); ++i) {
                CDB_SGATE_OTERM* source = rtl_get_iterm_source(gate->get_iterm(i));
                if (!source) continue;
                gate->get_iterm(i)->disconnect_from_source(/*reason=*/2);
                was_in_use = true;
                CDB_SGATE_NODE* driver = source->get_my_node();
                if (source->has_fanout_exactly(0) || sutil_is_a_dff(driver)) to_check.push_back(driver);
            }
            if (was_in_use && dffs && sutil_is_a_dff(gate)) dffs->push_back(gate);
        }
    }
}

void sutil_kill_orphaned_gates(CDB_SGATE_OTERM* oterm, CDB_SGATE_NETLIST*, bool) {
    opt_isolate_orphaned_gates_and_record_dffs(oterm, nullptr);
}

void opt_mark_orphaned_dffs(std::vector<CDB_SGATE_NODE*>& dffs) {
    for (CDB_SGATE_NODE* node : dffs) {
        if (sutil_is_a_dff(node)) static_cast<CDB_SGATE_DFF*>(node)->set_orphaned(true);
    }
}

void sutil_invalidate_d_iterm_vec_for_llis(CDB_SGATE_NETLIST*, std::vector<CDB_SGATE_ITERM*>&) {}
void sutil_invalidate_d_iterm_for_llis(CDB_SGATE_ITERM*) {}
