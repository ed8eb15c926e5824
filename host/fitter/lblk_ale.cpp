/*
 * Holds the six fragments of one ALE and answers whether they may stand together and which
 * registers take their data directly from a LUT beside them. The rules themselves come from the
 * cell functions; the methods here supply the atoms and their positions.
 */
#include <algorithm>
#include <optional>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/fitter/lblk_cell.h"

LBLK_ALE::LBLK_ALE(CDB_ATOM_NODE* const* frags) {
    std::copy_n(frags, LBLK_FRAGS_PER_ALE, m_atoms.begin());
}

bool LBLK_ALE::apply(LBLK_TX_ON_ATOMS& tx, LBLK_OPTS) {
    *this = LBLK_ALE(tx.get_placed().data());
    return is_legal();
}

bool LBLK_ALE::is_legal() const {
    // Owns the cells that frags points to; empty fragments stay null.
    std::optional<LBLK_CELL> cells[LBLK_FRAGS_PER_ALE];
    const LBLK_CELL* frags[LBLK_FRAGS_PER_ALE] = {};
    for (int frag = 0; frag < LBLK_FRAGS_PER_ALE; ++frag) {
        if (m_atoms[frag]) frags[frag] = &cells[frag].emplace(m_atoms[frag]);
    }
    return lblk_check_ale(frags) == LBLK_NOT_ILLEGAL;
}

std::vector<CDB_ATOM_ITERM*> LBLK_ALE::get_dedicated_connections() const {
    std::vector<CDB_ATOM_ITERM*> connections;
    for (const CDB_ATOM_NODE* atom : m_atoms) {
        CDB_ATOM_ITERM* input = atom && atom->is_ff() ? atom->get_input_term_by_type(DB_DATAIN) : nullptr;
        if (input && is_dedicated(input)) connections.push_back(input);
    }
    return connections;
}

bool LBLK_ALE::is_dedicated(const CDB_ATOM_ITERM* iterm) const {
    const CDB_ATOM_OTERM* source = lblk_get_packing_source(iterm);
    if (!source) return false;
    const auto ff = std::find(m_atoms.begin(), m_atoms.end(), iterm->get_my_node());
    const auto lut = std::find(m_atoms.begin(), m_atoms.end(), source->get_my_node());
    if (ff == m_atoms.end() || lut == m_atoms.end()) return false;
    // A LUT in fragment 3 can pair with 4 and 5, or with just one position, which is then given
    // twice.
    const std::array<int, 2> paired = lblk_get_paired_frags(source, int(lut - m_atoms.begin()));
    const int frag = int(ff - m_atoms.begin());
    return frag == paired[0] || frag == paired[1];
}

bool LBLK_ALE::can_ff_use_wirelut(CDB_ATOM_ITERM* iterm) const {
    const auto ff = std::find(m_atoms.begin(), m_atoms.end(), iterm->get_my_node());
    const int frag = int(ff - m_atoms.begin());
    // An absent register gives frag = 6, so the first test must guard the index. For fragment 5,
    // the LUT position looked at is 3.
    return ff != m_atoms.end() && !m_atoms[frag - frag % LBLK_FRAGS_PER_HALF];
}
