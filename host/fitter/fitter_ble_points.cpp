#include "host/fitter/fitter_ble_points.h"

#include <cmath>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_design.h"
#include "host/fitter/fitcc_env.h"

namespace {

bool is_ble(const CDB_ATOM_NODE* atom) {
    return atom->is_lcell_comb() || atom->is_ff();
}

bool is_placed(const CDB_ATOM_NODE* atom) {
    return atom->get_x() >= 0 && atom->get_y() >= 0;
}

// Calls call(CDB_ATOM_NODE*) for each atom at the other end of a connection. Global signals reach
// everywhere alike and pull nothing.
template <typename CALL>
void for_each_neighbour(CDB_ATOM_NODE* atom, CALL call) {
    for (const CDB_ATOM_ITERM* iterm : atom->iterms()) {
        const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
        if (source && iterm->get_global_type() == 0) call(source->get_my_node());
    }
    for (CDB_ATOM_OTERM* oterm : atom->oterms()) {
        for (const CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::FLAT)) {
            if (load->get_global_type() == 0) call(load->get_my_node());
        }
    }
}

bool place_amid_neighbours(CDB_ATOM_NODE* atom) {
    double x = 0, y = 0;
    int count = 0;
    for_each_neighbour(atom, [&](const CDB_ATOM_NODE* neighbour) {
        if (!is_placed(neighbour)) return;
        x += neighbour->get_x();
        y += neighbour->get_y();
        ++count;
    });
    if (count > 0) atom->set_placement(float(x / count), float(y / count));
    return count > 0;
}

// Moves a cell that its constraints don't allow where it is to the nearest grid point that they do.
void keep_in_region(CDB_ATOM_NODE* atom, const FITCC_DEVICE& device) {
    const int x = int(std::lround(atom->get_x())), y = int(std::lround(atom->get_y()));
    const auto is_allowed = [&](int to_x, int to_y) {
        return device.is_on_grid(to_x, to_y) &&
               FITCC_ENV::s_env->get_design()->may_be_at(int(atom->get_id()), to_x, to_y);
    };
    if (is_allowed(x, y)) return;
    for (int distance = 1; distance < device.get_nx() + device.get_ny(); ++distance) {
        for (int dx = -distance; dx <= distance; ++dx) {
            const int dy = distance - std::abs(dx);
            for (const int to_y : {y - dy, y + dy})
                if (is_allowed(x + dx, to_y)) return atom->set_placement(float(x + dx), float(to_y));
        }
    }
}

}  // namespace

void FITTER_BLE_POINTS::save(CDB_ATOM_NETLIST* netlist) {
    m_points.clear();
    for (const CDB_ATOM_NODE* atom : netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (!is_ble(atom) || !is_placed(atom)) continue;
        if (atom->get_id() >= m_points.size()) m_points.resize(atom->get_id() + 1, {-1, -1});
        m_points[atom->get_id()] = {atom->get_x(), atom->get_y()};
    }
}

void FITTER_BLE_POINTS::restore(CDB_ATOM_NETLIST* netlist, const FITCC_DEVICE& device) const {
    std::vector<CDB_ATOM_NODE*> new_cells;
    for (CDB_ATOM_NODE* atom : netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (!is_ble(atom) || is_placed(atom)) continue;
        if (atom->get_id() < m_points.size() && m_points[atom->get_id()].first >= 0) {
            atom->set_placement(m_points[atom->get_id()].first, m_points[atom->get_id()].second);
        } else {
            new_cells.push_back(atom);
        }
    }
    // A cell that is placed may be the first placed neighbour of others: these get another turn.
    std::vector<CDB_ATOM_NODE*> turns = new_cells;
    for (size_t turn = 0; turn < turns.size(); ++turn) {
        if (is_placed(turns[turn]) || !place_amid_neighbours(turns[turn])) continue;
        for_each_neighbour(turns[turn], [&](CDB_ATOM_NODE* neighbour) {
            if (is_ble(neighbour) && !is_placed(neighbour)) turns.push_back(neighbour);
        });
    }
    for (CDB_ATOM_NODE* atom : new_cells) {
        if (!is_placed(atom)) atom->set_placement(float(device.get_nx() / 2), float(device.get_ny() / 2));
        keep_in_region(atom, device);
    }
}
