#include <cmath>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/timing/pti.h"
#include "host/timing/tdb_builder.h"
#include "host/timing/tdc.h"

namespace {

constexpr int CHAIN_DELAY = 10;
constexpr int DEDICATED_DELAY = 60;
constexpr int UNPLACED_DELAY = 400;
constexpr int CLUSTER_DELAY = 180;
constexpr int ROUTING_DELAY = 300;  // out of one block and into another
constexpr int COLUMN_DELAY = 40;    // for each step on the way
constexpr int ROW_DELAY = 50;

PTI_PLACES* current_places;

struct PLACE {
    int x = -1;
    int y = -1;
    bool is_known() const { return x != -1 && y != -1; }
    bool operator==(const PLACE&) const = default;
};

template <class TERM>
PLACE get_place(TERM* term) {
    const CDB_ATOM_NODE& atom = *term->get_my_node();
    PLACE place;
    int lab, slot;
    if (current_places) {
        if (current_places->get_lab_slot(&atom, &lab, &slot) &&
            current_places->get_lab_location(lab, &place.x, &place.y)) {
            return place;
        }
        if (current_places->get_periphery_location(term, &place.x, &place.y)) return place;
    }
    if (atom.get_eplace_location(&place.x, &place.y)) return place;
    if (current_places && atom.get_location_index() != 0xFFFFFFFF) {
        current_places->get_index_location(atom.get_location_index(), &place.x, &place.y);
    }
    return place;
}

bool is_chain(int load_usage) {
    return load_usage == DB_CIN || load_usage == DB_SHAREIN;
}

int get_unplaced_delay(const CSU_IC_TIMING_ELEMENT& element) {
    if (is_chain(element.load_usage)) return CHAIN_DELAY;
    const bool is_from_lut = element.source_atom_type == CDB_ATOM_TYPE_LCELL &&
                             (element.source_usage == DB_SUM_OUT || element.source_usage == DB_COMB_OUT);
    const bool is_to_register =
        element.load_atom_type == CDB_ATOM_TYPE_REGISTER && element.load_usage == DB_DATAIN;
    return is_from_lut && is_to_register ? DEDICATED_DELAY : UNPLACED_DELAY;
}

CSU_IC_TIMING_ELEMENT get_element(const CDB_ATOM_OTERM* driver, const CDB_ATOM_ITERM* load) {
    return {driver ? driver->get_my_node()->get_atom_type() : 0, driver ? int(driver->get_port_type()) : -1,
            load->get_my_node()->get_atom_type(), load->get_port_type()};
}

// A lookup table and the register behind it, in one place.
bool is_dedicated(const CDB_ATOM_OTERM* driver, CDB_ATOM_ITERM* load) {
    const CDB_ATOM_NODE& atom = *load->get_my_node();
    int lab, slot;
    if (current_places && current_places->get_lab_slot(&atom, &lab, &slot))
        return current_places->is_dedicated(load);
    if (!driver || driver->get_port_type() != DB_COMB_OUT || load->get_port_type() != DB_DATAIN) return false;
    const CDB_ATOM_NODE& source = *driver->get_my_node();
    return atom.get_x() >= 0 && atom.get_y() >= 0 && source.get_x() == atom.get_x() &&
           source.get_y() == atom.get_y();
}

// The register will get a slot beside the cell of the chain, once there are LABs.
bool is_sum_to_be_packed(const CDB_ATOM_OTERM* driver, const CDB_ATOM_ITERM* load) {
    int lab, slot;
    return driver && driver->get_port_type() == DB_SUM_OUT && load->get_port_type() == DB_DATAIN &&
           load->get_my_node()->is_ff() &&
           !(current_places && current_places->get_lab_slot(load->get_my_node(), &lab, &slot));
}

bool is_clustered(const CDB_ATOM_NODE& atom) {
    return atom.is_lcell_comb() || atom.is_ff();
}

int get_delay(CDB_ATOM_OTERM* driver, CDB_ATOM_ITERM* load, PTI_DEM::CONNECTION_CALLBACKS& callbacks) {
    if (current_places && current_places->are_provisional())
        return get_unplaced_delay(get_element(driver, load));

    bool dedicated;
    if (!callbacks.get_dedicated(&dedicated, load, -1)) dedicated = is_dedicated(driver, load);
    if (dedicated) return DEDICATED_DELAY;

    short x1, y1, x2, y2;
    PLACE from, to;
    if (callbacks.get_pin_locations(&x1, &y1, &x2, &y2, load, -1)) {
        from = {x1, y1};
        to = {x2, y2};
    } else {
        if (driver) from = get_place(driver);
        to = get_place(load);
    }
    if (!from.is_known() || !to.is_known()) return get_unplaced_delay(get_element(driver, load));

    const int wire_delay = COLUMN_DELAY * std::abs(from.x - to.x) + ROW_DELAY * std::abs(from.y - to.y);
    if (is_chain(load->get_port_type())) return CHAIN_DELAY + wire_delay;
    if (from == to && is_sum_to_be_packed(driver, load)) return DEDICATED_DELAY;

    bool same_cluster;
    if (!callbacks.get_assume_same_cluster(&same_cluster, load, -1)) {
        same_cluster = from == to && driver && is_clustered(*driver->get_my_node()) &&
                       is_clustered(*load->get_my_node());
    }
    if (same_cluster) return CLUSTER_DELAY;
    return ROUTING_DELAY + wire_delay;
}

}  // namespace

void PTI_PLACES::set(PTI_PLACES* places) {
    current_places = places;
}

PTI_PLACES* PTI_PLACES::get() {
    return current_places;
}

PTI_DEM* PTI_DEM::get_instance(CMP_FACADE*, int) {
    static PTI_DEM model;
    return &model;
}

PTI_CONNECTION_DELAY PTI_DEM::get_connection_delay(CDB_ATOM_ITERM* load, CONNECTION_CALLBACKS& callbacks,
                                                   int) const {
    const int delay = get_delay(load->get_source(CDB_TRAVERSE::FLAT), load, callbacks);
    const float seconds = float(delay * 1e-12);
    return {seconds, seconds, seconds, seconds};
}

int PTI_DEM::get_connection_delay(CDB_ATOM_OTERM* driver, CDB_ATOM_ITERM* load) const {
    CONNECTION_CALLBACKS callbacks;
    return get_delay(driver, load, callbacks);
}

int PTI_DEM::get_pin_delay(DB_INPUT_PORT_TYPE pin) const {
    static const int delays[] = {245, 238, 151, 145, 86, 48};
    return pin >= DB_DATAA && pin <= DB_DATAF ? delays[pin - DB_DATAA] : delays[0];
}

int PTI_DEM::get_intra_lab_delay() const {
    return CLUSTER_DELAY;
}

DB_INPUT_PORT_TYPE PTI_DEM_MISC::get_saved_pin_rotation(CDB_ATOM_ITERM* iterm) {
    return iterm->get_lut_pin();
}

void PTI_DEM_MISC::save_pin_rotation(CDB_ATOM_ITERM* iterm, DB_INPUT_PORT_TYPE pin) {
    iterm->set_lut_pin(pin);
    TDC_ACCESSORIES* accessories = tdc_get_accessories();
    if (!accessories) return;
    TDB_NETLIST& graph = *accessories->get_tdb_netlist();
    if (TDB_NODE* node = graph.get_tdb_node_from_iterm(iterm)) TDB_BUILDER(graph).set_pin_delay(*node);
}

DB_INPUT_PORT_TYPE PTI_DEM_MISC::get_rotated_lut_input(CDB_ATOM_ITERM* iterm, int) {
    const DB_INPUT_PORT_TYPE pin = get_saved_pin_rotation(iterm);
    return pin == DB_MAX_INPUT_PORT_TYPE ? iterm->get_port_type() : pin;
}

CSU_IC_DELAY csu_get_ic_delay(const CSU_IC_TIMING_ELEMENT& element) {
    return {{}, get_unplaced_delay(element)};
}
