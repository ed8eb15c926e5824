#include "fitter/kora/roll/kora_roll2.h"

#include <algorithm>
#include <boost/container/small_vector.hpp>
#include <climits>
#include <string>
#include <tuple>

#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/fitter/a2c.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/timing/pti.h"
#include "host/timing/tdc_time.h"

namespace {

const bool s_kora_roll_at_boundary = cfg_is_on("kora_roll_at_boundary", true);

constexpr DB_INPUT_PORT_TYPE NO_PIN = DB_MAX_INPUT_PORT_TYPE;
constexpr int NEVER_ROLLED = -1;  // as a rotation mode
constexpr int NO_DELAY = -INT_MAX;
constexpr int MAX_INPUTS_WITH_FEEDBACK = 5;  // a larger table leaves no pin to its register

// Different signals that the two tables of an ALE may read between them.
constexpr int ZANDOR_LUT_SOURCES = 6;
constexpr int OTHER_LUT_SOURCES = 8;

// What timing says of one input.
struct INPUT_TIMING {
    int delay = NO_DELAY;  // from its pin through the table
    int margin = INT_MAX;

    int get_adjusted_margin() const {
        return margin == INT_MAX || delay == NO_DELAY ? INT_MAX : tdc_clamp(std::int64_t(margin) + delay);
    }
};

void show_input(const CDB_ATOM_ITERM* iterm, const CDB_ATOM_OTERM* source, const INPUT_TIMING& timing) {
    const auto text = [](int value, int none) { return value == none ? "inf" : std::to_string(value); };
    std::string port = "  -  ";
    if (iterm) iterm->get_wysiwyg_port_name(port);
    kora_msg_debug("  iterm: %s  delay: %-6s src: %-6d adj-margin: %-6s margin: %-6s", port.c_str(),
                   text(timing.delay, NO_DELAY).c_str(), source ? int(source->get_my_node()->get_id()) : -1,
                   text(timing.get_adjusted_margin(), INT_MAX).c_str(), text(timing.margin, INT_MAX).c_str());
}

// Clocks and the controls of registers have lines of their own.
bool takes_ale_input(const CDB_ATOM_ITERM* iterm) {
    if (iterm->get_my_node()->is_ff()) return iterm->is_used_as(DB_DATAIN) || iterm->is_used_as(DB_SDATA);
    return !iterm->is_used_as(DB_CLOCK);
}

// The few signals around one ALE.
class SOURCE_SET {
public:
    void insert(const CDB_ATOM_OTERM* source) {
        if (std::ranges::find(m_sources, source) == m_sources.end()) m_sources.push_back(source);
    }
    int size() const { return int(m_sources.size()); }

private:
    boost::container::small_vector<const CDB_ATOM_OTERM*, 16> m_sources;
};

}  // namespace

bool KORA_ROLL2::KORA_ROLL2_SRC::operator<(const KORA_ROLL2_SRC& other) const {
    return std::tie(adj_margin, port_index) < std::tie(other.adj_margin, other.port_index);
}

KORA_ROLL2::KORA_ROLL2(int verbose)
    : m_lab_mgr(KORA_DESIGN::Get()->m_lab_mgr),
      m_tdb_api(KORA_DESIGN::Get()->m_tdb_api),
      m_port_mask_unit(m_lab_mgr->get_port_mask_unit()),
      m_ale_input_limit(m_lab_mgr->get_ale_input_limit()),
      m_frags_per_ale(m_lab_mgr->num_frags_per_ale()),
      m_half_ale(m_frags_per_ale / 2),
      m_max_data_ports(KORA_DESIGN::Get()->get_lut_max_data_ports()),
      m_max_lut_sources(dev_is_zandor_group(KORA_DESIGN::Get()->get_internal_family_enum())
                            ? ZANDOR_LUT_SOURCES
                            : OTHER_LUT_SOURCES),
      m_roll_at_boundary(s_kora_roll_at_boundary),
      m_verbose(verbose) {}

bool KORA_ROLL2::do_roll(CDB_ATOM_NODE* lut, const TDC_WNS_MAP& wns) {
    if (!lut) return false;
    if (m_verbose) kora_msg_debug("ROLL LUT: %d", lut->get_id());
    SOURCES sources;
    if (!get_roll_iterm_vector(lut, sources, wns)) return false;
    std::sort(sources.begin(), sources.end());
    if (!annotate_roll(lut, sources)) return false;
    if (m_verbose) get_roll_iterm_vector(lut, sources, wns);  // shows the new delays
    return true;
}

bool KORA_ROLL2::get_roll_iterm_vector(CDB_ATOM_NODE* lut, SOURCES& sources, const TDC_WNS_MAP& wns) const {
    const int partition = KORA_DESIGN::Get()->get_partition_id(lut);
    for (int i = 0; i < m_max_data_ports; ++i) {
        CDB_ATOM_ITERM* iterm = lut->get_input_term_by_type(DB_INPUT_PORT_TYPE(DB_DATAA + i));
        CDB_ATOM_OTERM* source = iterm ? iterm->get_source(CDB_TRAVERSE::LOCAL) : nullptr;
        INPUT_TIMING timing;
        if (source) {
            TDB_NODE* node = nullptr;
            TDB_EDGE* cell_edge = nullptr;
            if (!ok_input(source, iterm, partition, &node, &cell_edge)) return false;
            timing = {cell_edge->get_max_delay(), m_tdb_api->get_node_min_margin(node, wns, /*update=*/true)};
        }
        const int adj_margin = timing.get_adjusted_margin();
        if (adj_margin != INT_MAX) sources.push_back({iterm, adj_margin, i});
        if (m_verbose) show_input(iterm, source, timing);
    }
    return true;
}

bool KORA_ROLL2::ok_input(CDB_ATOM_OTERM* source, CDB_ATOM_ITERM* iterm, int partition, TDB_NODE** node,
                          TDB_EDGE** cell_edge) const {
    CDB_ATOM_NODE* driver = source->get_my_node();
    if (!m_roll_at_boundary && !cdb_is_hierarchical(driver) &&
        KORA_DESIGN::Get()->get_partition_id(driver) != partition) {
        return false;
    }
    *node = m_tdb_api->get_tdb_node_from_iterm(iterm);
    if (!*node || ((*node)->get_flags() & TDB_NODE_DONT_ROLL)) return false;
    *cell_edge = m_tdb_api->get_fwd_cell_edge(*node);
    return *cell_edge && m_tdb_api->get_input_ic_edge(*node);
}

bool KORA_ROLL2::annotate_roll(CDB_ATOM_NODE* lut, const SOURCES& sources) const {
    bool count_lut_sources = false;
    ROOM room{m_lab_mgr->get_rotation_mode(lut, count_lut_sources)};
    if (room.rotation_mode == NEVER_ROLLED) return false;
    room.free_inputs = get_free_leim_num(lut, room.a_shared, room.b_shared, count_lut_sources);
    room.allowed = atom_ckeck_unmask_inputs(lut);

    bool is_changed = false;
    for (const KORA_ROLL2_SRC& source : sources) {
        DB_INPUT_PORT_TYPE current = PTI_DEM_MISC::get_saved_pin_rotation(source.iterm);
        if (current == NO_PIN) current = DB_INPUT_PORT_TYPE(DB_DATAA + source.port_index);
        const DB_INPUT_PORT_TYPE best = get_best_rotate_input(source, current, room);
        if (best != NO_PIN && KORA_AMU::Get()->set_iport(source.iterm, best)) is_changed = true;
        if (m_verbose) {
            kora_msg_debug("input:%s rolled to input:%s", KORA_MSG::get_pin_index_string(source.port_index),
                           KORA_MSG::get_pin_index_string((best == NO_PIN ? current : best) - DB_DATAA));
        }
    }
    if (is_changed) m_tdb_api->annotate_input_edge_delays(lut, nullptr, /*no_notify=*/false);
    return is_changed;
}

// How many more signals could enter the table's ALE; may be negative, and is -1 for a table without a slot.
int KORA_ROLL2::get_free_leim_num(CDB_ATOM_NODE* lut, bool& a_shared, bool& b_shared,
                                  bool count_lut_sources) const {
    const std::optional<SLOT> slot = find_slot(lut);
    if (!slot) return -1;

    SOURCE_SET lut_sources, outside_sources;
    const CDB_ATOM_OTERM* first_a = nullptr;  // what comes from outside to A and B of the first table
    const CDB_ATOM_OTERM* first_b = nullptr;
    for (int frag = 0; frag < m_frags_per_ale; ++frag) {
        const CDB_ATOM_NODE* atom = m_lab_mgr->get_lab_slots(slot->lab)[slot->ale * m_frags_per_ale + frag];
        if (!atom) continue;
        for (const CDB_ATOM_ITERM* iterm : atom->iterms()) {
            const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::LOCAL);
            if (!source || !takes_ale_input(iterm)) continue;
            if (count_lut_sources && frag % m_half_ale == 0) lut_sources.insert(source);
            if (is_in_half(source->get_my_node(), {slot->lab, slot->ale, frag})) continue;
            outside_sources.insert(source);
            if (frag == 0) {
                if (iterm->is_used_as(DB_DATAA)) first_a = source;
                if (iterm->is_used_as(DB_DATAB) && source != first_a) first_b = source;
            } else if (frag == m_half_ale) {
                a_shared |= iterm->is_used_as(DB_DATAA) && source == first_a;
                b_shared |= iterm->is_used_as(DB_DATAB) && source == first_b;
            }
        }
    }
    return std::min(m_max_lut_sources - lut_sources.size(), m_ale_input_limit - outside_sources.size());
}

unsigned KORA_ROLL2::atom_ckeck_unmask_inputs(CDB_ATOM_NODE* lut) const {
    unsigned reserved = atom_ckeck_feedback(lut) ? get_bit(DB_DATAD) : 0;
    const A2C_INTERFACE* a2c = A2C_INTERFACE::get_instance();
    if (!a2c || !a2c->atom_has_a2c_constraints(lut->get_id())) return ~reserved;
    for (int pin = DB_DATAA; pin < DB_DATAA + m_max_data_ports; ++pin) {
        const CDB_ATOM_ITERM* iterm = lut->get_input_term_by_type(DB_INPUT_PORT_TYPE(pin));
        if (iterm && !a2c->get_atom_mapping(iterm).empty()) reserved |= get_bit(pin);
    }
    return ~reserved;
}

// Pin D is the way back from the table's own half of the ALE.
bool KORA_ROLL2::atom_ckeck_feedback(CDB_ATOM_NODE* lut) const {
    if (KORA_DESIGN::Get()->num_connected_data_ports(lut) > MAX_INPUTS_WITH_FEEDBACK) return false;
    const CDB_ATOM_ITERM* iterm = lut->get_input_term_by_type(DB_DATAD);
    const CDB_ATOM_OTERM* source = iterm ? iterm->get_source(CDB_TRAVERSE::LOCAL) : nullptr;
    const std::optional<SLOT> slot = find_slot(lut);
    return source && slot && is_in_half(source->get_my_node(), *slot);
}

std::optional<KORA_ROLL2::SLOT> KORA_ROLL2::find_slot(CDB_ATOM_NODE* atom) const {
    SLOT slot;
    slot.lab = m_lab_mgr->get_atom_lab(atom, &slot.ale, &slot.frag);
    if (slot.lab < 0 || slot.ale < 0 || slot.frag < 0) return std::nullopt;
    return slot;
}

// Whether the atom sits in the half of an ALE to which this slot belongs.
bool KORA_ROLL2::is_in_half(CDB_ATOM_NODE* atom, const SLOT& slot) const {
    const std::optional<SLOT> own = find_slot(atom);
    return own && own->lab == slot.lab && own->ale == slot.ale &&
           (own->frag < m_half_ale) == (slot.frag < m_half_ale);
}

DB_INPUT_PORT_TYPE KORA_ROLL2::get_best_rotate_input(const KORA_ROLL2_SRC& source, DB_INPUT_PORT_TYPE current,
                                                     ROOM& room) const {
    kora_require(source.iterm, "iterm");
    const unsigned possible = m_lab_mgr->get_rotation_mask(source.port_index, room.rotation_mode);
    const unsigned mask = modify_mask_for_sharing(current, possible, room) & room.allowed;
    if (mask == 0) return NO_PIN;

    // A slower pin is taken only when a later input has the current one.
    const bool may_stay = !(room.used & get_bit(current));
    const int slowest = may_stay ? current + 1 : DB_DATAA;
    for (int pin = DB_DATAA + m_max_data_ports - 1; pin >= slowest; --pin) {
        if (!(mask & ~room.used & get_bit(pin))) continue;
        room.used |= get_bit(pin);
        return DB_INPUT_PORT_TYPE(pin);
    }
    room.used |= get_bit(current);
    return NO_PIN;
}

// Both tables of an ALE read pins A and B from the same lines. A shared signal that leaves them takes
// another input of the ALE, and when there is none, A and B stay with those who have them.
unsigned KORA_ROLL2::modify_mask_for_sharing(DB_INPUT_PORT_TYPE current, unsigned mask, ROOM& room) const {
    if (room.free_inputs >= 2 || !(room.a_shared || room.b_shared)) return mask;
    if (room.free_inputs == 1) {
        room.free_inputs = 0;
        return mask;
    }
    const unsigned shared_pins = get_bit(DB_DATAA) | get_bit(DB_DATAB);
    return get_bit(current) & shared_pins ? shared_pins : mask & ~shared_pins;
}
