#include "fitter/kora/h/kora_glitch.h"

#include <unordered_set>
#include <vector>

#include "host/atoms/cdb_atom_netlist.h"

bool kora_reaches_async_input(const CDB_ATOM_OTERM* oterm) {
    std::unordered_set<const CDB_ATOM_NODE*> seen;
    std::vector<const CDB_ATOM_OTERM*> outputs = {oterm};
    while (!outputs.empty()) {
        const CDB_ATOM_OTERM* output = outputs.back();
        outputs.pop_back();
        for (const CDB_ATOM_ITERM* load : output->fanout(CDB_TRAVERSE::FLAT)) {
            const DB_INPUT_PORT_TYPE port = load->get_port_type();
            if (port == DB_CLOCK || port == DB_CLK0 || port == DB_CLK1 || port == DB_ACLR) return true;
            const CDB_ATOM_NODE* atom = load->get_my_node();
            if (!atom->is_lcell_comb() || !seen.insert(atom).second) continue;
            for (const CDB_ATOM_OTERM* next : atom->oterms()) outputs.push_back(next);
        }
    }
    return false;
}
