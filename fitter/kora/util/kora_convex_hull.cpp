#include "fitter/kora/h/kora_convex_hull.h"

#include <boost/algorithm/string/predicate.hpp>

#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_grid_point.h"
#include "fitter/kora/h/kora_log_file.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/common/cfg.h"

namespace {

constexpr int UNPACKING_PENALTY = 200;  // ps that a connection loses with its dedicated path
constexpr int MAX_REAL_SLACK = 999'999'999;

KORA_LOG_FILE s_dump;  // open only during a pass over the design

bool is_constrained(int slack) {
    return slack >= -MAX_REAL_SLACK && slack <= MAX_REAL_SLACK;
}

bool has_chain_port(const CDB_ATOM_NODE* atom) {
    return atom->get_output_term_by_type(DB_COUT) || atom->get_output_term_by_type(DB_SHAREOUT) ||
           atom->get_input_term_by_type(DB_CIN) || atom->get_input_term_by_type(DB_SHAREIN);
}

// Only the point would change, and an atom in a LAB must stay at the LAB's.
bool is_movable(CDB_ATOM_NODE* atom) {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    return kora_get_placement(atom) && design->GetAtomClusterID(atom, nullptr, nullptr) == -1 &&
           !design->is_atom_dont_touch(atom, AMM_OP_MOVE, /*slm_is_dont_touch=*/true, nullptr);
}

// Adds the far end of a connection and answers its budget: the slack that it would have without its wire.
int add_point(FUTIL_CONVEX_HULL& hull, FUTIL_CONVEX_HULL_SPINE_DATA& spine, KORA_GRID_POINT end,
              const CDB_ATOM_NODE* atom, int slack) {
    const KORA_GRID_POINT here = kora_get_grid_point(atom).value_or(end);
    const int budget = slack + hull.routing_delay(end.x, end.y, here.x, here.y);
    spine.add_node(end.x * hull.x_delay, end.y * hull.y_delay, -budget);
    return budget;
}

void add_fanin(FUTIL_CONVEX_HULL& hull, CDB_ATOM_NODE* atom, const CDB_ATOM_NODE* partner, bool alone) {
    for (CDB_ATOM_ITERM* input : atom->iterms()) {
        const CDB_ATOM_OTERM* source = input->get_source(CDB_TRAVERSE::FLAT);
        if (!source || KORA_DESIGN::is_global_signal(input) || input->is_used_as(KORA_UNROUTED_PORT))
            continue;
        const auto end = kora_get_grid_point(source->get_my_node());
        if (!end) continue;
        const bool is_partner = source->get_my_node() == partner;
        int value = KORA_DESIGN::Get()->m_tdb_api->get_min_slack(input);
        if (!is_partner || alone) {
            if (!is_constrained(value)) continue;
            value = add_point(hull, hull.first, *end, atom, is_partner ? value - UNPACKING_PENALTY : value);
        }
        s_dump.printf(" %d:(%d,%d)", value, end->x, end->y);
    }
}

// A register ends its paths, so only its worst connection counts. Through any other atom a path runs from
// the worst input to the worst load.
void add_fanout(FUTIL_CONVEX_HULL& hull, CDB_ATOM_NODE* atom, const CDB_ATOM_NODE* partner, bool alone) {
    FUTIL_CONVEX_HULL_SPINE_DATA& spine = atom->is_ff() ? hull.first : hull.second;
    for (const CDB_ATOM_OTERM* output : atom->oterms()) {
        for (CDB_ATOM_ITERM* load : output->fanout(CDB_TRAVERSE::FLAT)) {
            const bool is_partner = load->get_my_node() == partner;
            const auto end = kora_get_grid_point(load->get_my_node());
            if (!end || (is_partner && !alone)) continue;
            const int slack = KORA_DESIGN::Get()->m_tdb_api->get_min_slack(load);
            if (!is_constrained(slack)) continue;
            add_point(hull, spine, *end, atom, is_partner ? slack - UNPACKING_PENALTY : slack);
        }
    }
}

void move_atom(CDB_ATOM_NODE* atom, KORA_GRID_POINT from, KORA_GRID_POINT to) {
    KORA_AMU::Get()->set_location(atom, /*lab=*/-1, float(to.x), float(to.y), /*anno=*/true);
    if (!s_dump.is_open()) return;
    s_dump.printf("Moved (%d, %d) '%s'\n", to.x - from.x, to.y - from.y, KORA_DESIGN::get_name(atom).c_str());
}

}  // namespace

KORA_CONVEX_HULL::KORA_CONVEX_HULL(KORA_STRATEGY* strategy, TDC_INCR_WNS_DOMAIN domain)
    : KORA_ALGORITHM_BASE("Flow Convex Hull", strategy, domain) {}

int KORA_CONVEX_HULL::type() const {
    return KORA_ALGORITHM_PLACEMENT;
}

int KORA_CONVEX_HULL::Run() {
    if (cfg_is_on("kora_convex_hull_placement", false)) kora_convex_hull_placement();
    return 1;
}

void kora_convex_hull_placement() {
    static const bool move_packed = cfg_is_on("kora_convex_hull_move_packed_ffs", true);
    static const bool break_packed = cfg_is_on("kora_convex_hull_break_packed_ffs", false);
    static const bool skip_packed = cfg_is_on("kora_convex_hull_skip_packed_ffs", false);
    static const bool only_retimed = cfg_is_on("kora_convex_hull_only_move_retimed_ffs", false);
    static const bool dump = cfg_is_on("kora_convex_hull_dump", false);
    kora_msg_debug("kora_convex_hull_move_packed_ffs = %d", move_packed);
    kora_msg_debug("kora_convex_hull_break_packed_ffs = %d", break_packed);
    kora_msg_debug("kora_convex_hull_only_move_retimed_ffs = %d", only_retimed);
    kora_msg_debug("kora_convex_hull_dump = %d", dump);

    if (dump) s_dump.open("kora_convex_hull.dmp");
    const KORA_PACKED_ACTION_ENUM action = break_packed  ? KORA_PACKED_MOVE_ALONE
                                           : skip_packed ? KORA_PACKED_MOVE_NOTHING
                                                         : KORA_PACKED_MOVE_BOTH;
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    design->m_tdb_api->update_timing_graph();
    for (CDB_ATOM_NODE* atom : design->m_atom_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (only_retimed ? kora_ff_was_retimed(atom) : atom->is_ff())
            kora_convex_hull_place_atom(atom, action);
    }
    s_dump.close();
}

void kora_convex_hull_place_atoms(const std::vector<CDB_ATOM_NODE*>& atoms, KORA_PACKED_ACTION_ENUM action) {
    for (CDB_ATOM_NODE* atom : atoms) kora_convex_hull_place_atom(atom, action);
}

void kora_convex_hull_place_atom(CDB_ATOM_NODE* atom, KORA_PACKED_ACTION_ENUM action) {
    if (!is_movable(atom)) return;
    CDB_ATOM_NODE* packed = kora_get_packed_atom(atom);
    if (action == KORA_PACKED_MOVE_BOTH && packed && !is_movable(packed)) action = KORA_PACKED_MOVE_ALONE;

    const KORA_GRID_POINT here = *kora_get_placement(atom);
    KORA_GRID_POINT centre;
    CDB_ATOM_NODE* partner = kora_convex_hull_get_new_location(atom, centre.x, centre.y, action);
    if (action == KORA_PACKED_MOVE_NOTHING || centre.x < 0 || centre.y < 0 || centre == here) return;
    if (!kora_may_be_at(atom, centre) || (partner && !kora_may_be_at(partner, centre))) return;
    move_atom(atom, here, centre);
    if (partner) move_atom(partner, here, centre);
}

CDB_ATOM_NODE* kora_convex_hull_get_new_location(CDB_ATOM_NODE* atom, int& x, int& y,
                                                 KORA_PACKED_ACTION_ENUM action) {
    FUTIL_CONVEX_HULL hull(KORA_HULL_X_DELAY, KORA_HULL_Y_DELAY);
    CDB_ATOM_NODE* partner = kora_convex_hull_init(hull, atom, action);
    x = y = -1;
    hull.get_centroid(&x, &y);
    s_dump.printf(" -> (%d,%d)\n", x, y);
    return partner;
}

CDB_ATOM_NODE* kora_convex_hull_init(FUTIL_CONVEX_HULL& hull, CDB_ATOM_NODE* atom,
                                     KORA_PACKED_ACTION_ENUM action) {
    CDB_ATOM_NODE* partner = kora_get_packed_atom(atom);
    const bool alone = action != KORA_PACKED_MOVE_BOTH || !partner || has_chain_port(partner);
    kora_convex_hull_init(hull, atom, partner, alone);
    if (partner) kora_convex_hull_init(hull, partner, atom, alone);
    return alone ? nullptr : partner;
}

void kora_convex_hull_init(FUTIL_CONVEX_HULL& hull, CDB_ATOM_NODE* atom, CDB_ATOM_NODE* partner, bool alone) {
    if (!KORA_DESIGN::Get()->m_tdb_api->m_tdb_netlist->get_cell_from_atom_node_id(atom->get_id())) return;
    add_fanin(hull, atom, partner, alone);
    add_fanout(hull, atom, partner, alone);
}

CDB_ATOM_NODE* kora_get_lut_atom(const CDB_ATOM_NODE* ff) {
    const CDB_ATOM_ITERM* data = ff->get_input_term_by_type(DB_DATAIN);
    const CDB_ATOM_OTERM* source = data ? data->get_source(CDB_TRAVERSE::FLAT) : nullptr;
    return source && source->get_my_node()->is_lcell_comb() ? source->get_my_node() : nullptr;
}

CDB_ATOM_NODE* kora_get_packed_atom(CDB_ATOM_NODE* atom) {
    const auto here = kora_get_grid_point(atom);
    if (atom->is_ff()) {
        CDB_ATOM_NODE* lut = kora_get_lut_atom(atom);
        return lut && kora_get_grid_point(lut) == here ? lut : nullptr;
    }
    if (!atom->is_lcell_comb()) return nullptr;
    CDB_ATOM_NODE* last = nullptr;
    for (const CDB_ATOM_OTERM* output : atom->oterms()) {
        for (const CDB_ATOM_ITERM* load : output->fanout(CDB_TRAVERSE::FLAT)) {
            CDB_ATOM_NODE* ff = load->get_my_node();
            if (load->is_used_as(DB_DATAIN) && ff->is_ff() && kora_get_grid_point(ff) == here) last = ff;
        }
    }
    return last;
}

bool kora_ff_was_retimed(CDB_ATOM_NODE* atom) {
    return atom && atom->is_ff() && boost::icontains(KORA_DESIGN::get_name(atom), "~RTM");
}
