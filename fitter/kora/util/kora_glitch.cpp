#include "fitter/kora/h/kora_glitch.h"

#include <algorithm>
#include <unordered_set>

#include "fitter/kora/h/kora_design.h"
#include "host/atoms/cdb_atom_netlist.h"
#include "host/atoms/cut.h"

namespace {

bool is_async_input(const CDB_ATOM_ITERM* load) {
    const DB_INPUT_PORT_TYPE port = load->get_port_type();
    return port == DB_CLOCK || port == DB_CLK0 || port == DB_CLK1 || port == DB_ACLR;
}

}  // namespace

std::vector<bool> kora_find_async_cones() {
    std::vector<bool> cones;
    std::vector<const CDB_ATOM_NODE*> tables;
    const auto add = [&](const CDB_ATOM_NODE* atom) {
        if (!atom->is_lcell_comb() || cones[atom->get_id()]) return;
        cones[atom->get_id()] = true;
        tables.push_back(atom);
    };
    const auto add_source = [&](const CDB_ATOM_ITERM* input) {
        if (const CDB_ATOM_OTERM* source = input->get_source(CDB_TRAVERSE::FLAT)) add(source->get_my_node());
    };
    const auto atoms = KORA_DESIGN::Get()->m_atom_netlist->nodes(CDB_TRAVERSE::FLAT);
    for (const CDB_ATOM_NODE* atom : atoms) cones.resize(std::max<size_t>(cones.size(), atom->get_id() + 1));
    for (const CDB_ATOM_NODE* atom : atoms) {
        if (cut_get_atom_latch_info(atom)) add(atom);
        for (const CDB_ATOM_ITERM* input : atom->iterms()) {
            if (is_async_input(input)) add_source(input);
        }
    }
    while (!tables.empty()) {
        const CDB_ATOM_NODE* table = tables.back();
        tables.pop_back();
        for (const CDB_ATOM_ITERM* input : table->iterms()) add_source(input);
    }
    return cones;
}

bool kora_reaches_async_input(const CDB_ATOM_OTERM* oterm, const std::vector<bool>& old_cones) {
    std::unordered_set<const CDB_ATOM_NODE*> seen;
    std::vector<const CDB_ATOM_OTERM*> outputs = {oterm};
    while (!outputs.empty()) {
        const CDB_ATOM_OTERM* output = outputs.back();
        outputs.pop_back();
        for (const CDB_ATOM_ITERM* load : output->fanout(CDB_TRAVERSE::FLAT)) {
            const CDB_ATOM_NODE* atom = load->get_my_node();
            const bool is_old = atom->get_id() < old_cones.size();
            if (is_async_input(load) || (is_old && old_cones[atom->get_id()])) return true;
            if (is_old || !atom->is_lcell_comb() || !seen.insert(atom).second) continue;
            if (cut_get_atom_latch_info(atom)) return true;
            for (const CDB_ATOM_OTERM* next : atom->oterms()) outputs.push_back(next);
        }
    }
    return false;
}
