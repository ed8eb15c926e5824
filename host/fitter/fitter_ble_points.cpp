#include "host/fitter/fitter_ble_points.h"

#include <cmath>

#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_design.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/fitter_cells.h"

namespace {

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
        if (!fitter_has_point(neighbour)) return;
        x += neighbour->get_x();
        y += neighbour->get_y();
        ++count;
    });
    if (count > 0) atom->set_placement(float(x / count), float(y / count));
    return count > 0;
}

// Moves a cell that its constraints don't allow where it is to the nearest grid point that they do.
void keep_in_region(CDB_ATOM_NODE* atom, const FITCC_DEVICE& device) {
    const FITCC_DESIGN& design = *FITCC_ENV::s_env->get_design();
    const int x = int(std::lround(atom->get_x())), y = int(std::lround(atom->get_y()));
    fitter_find_point_around(x, y, device.get_nx() + device.get_ny(), [&](int to_x, int to_y) {
        if (!device.is_on_grid(to_x, to_y) || !design.may_be_at(int(atom->get_id()), to_x, to_y))
            return false;
        if (to_x != x || to_y != y) atom->set_placement(float(to_x), float(to_y));
        return true;
    });
}

}  // namespace

void FITTER_BLE_POINTS::save(CDB_ATOM_NETLIST* netlist) {
    m_points.clear();
    for (const CDB_ATOM_NODE* atom : netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (!atom->is_ble() || !fitter_has_point(atom)) continue;
        if (atom->get_id() >= m_points.size()) m_points.resize(atom->get_id() + 1, {-1, -1});
        m_points[atom->get_id()] = {atom->get_x(), atom->get_y()};
    }
}

std::pair<float, float> FITTER_BLE_POINTS::get(const CDB_ATOM_NODE* atom) const {
    return atom->get_id() < m_points.size() ? m_points[atom->get_id()] : std::pair(-1.f, -1.f);
}

void FITTER_BLE_POINTS::restore(CDB_ATOM_NETLIST* netlist, const FITCC_DEVICE& device) const {
    std::vector<CDB_ATOM_NODE*> new_cells;
    for (CDB_ATOM_NODE* atom : netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (!atom->is_ble() || fitter_has_point(atom)) continue;
        if (const auto [x, y] = get(atom); x >= 0) {
            atom->set_placement(x, y);
        } else {
            new_cells.push_back(atom);
        }
    }
    // A cell that is placed may be the first placed neighbour of others: these get another turn.
    std::vector<CDB_ATOM_NODE*> turns = new_cells;
    for (size_t turn = 0; turn < turns.size(); ++turn) {
        if (fitter_has_point(turns[turn]) || !place_amid_neighbours(turns[turn])) continue;
        for_each_neighbour(turns[turn], [&](CDB_ATOM_NODE* neighbour) {
            if (neighbour->is_ble() && !fitter_has_point(neighbour)) turns.push_back(neighbour);
        });
    }
    for (CDB_ATOM_NODE* atom : new_cells) {
        if (!fitter_has_point(atom))
            atom->set_placement(float(device.get_nx() / 2), float(device.get_ny() / 2));
        keep_in_region(atom, device);
    }
}
