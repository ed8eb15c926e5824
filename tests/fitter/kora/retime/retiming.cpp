/*
 * Puts a design and the retiming objects around it into a state in which tests can make moves and
 * judge them. RETIMING_STAGE brings the design to a stage and keeps a simulator of it from that
 * moment, against which find_fault later holds the changed netlist. RETIMING_MOVES adds a
 * registry, a ranking and a history, finds the registers next to a cell and tries a move without
 * going through a queue. Both work on the caller's design, and the ranking is renewed after a move
 * whether it was kept or not.
 */
#include "tests/fitter/kora/retime/retiming.h"

#include "fitter/kora/retime/kora_rtm_rules.h"

namespace {

constexpr int CYCLES = 40;

// Lets the stage begin inside the initialiser of the simulator, which then reads the netlist as
// the stage left it.
CDB_ATOM_NETLIST* bring_to(ATOM_DESIGN& design, KORA_STRATEGY_TYPE stage) {
    design.begin_stage(stage);
    return design.netlist();
}

// A cell with a sum output stands for its whole chain, so callers look at the registers of the
// chain and not just of this cell.
KORA_RTM_CHAIN get_outputs(CDB_ATOM_NODE* cell) {
    CDB_ATOM_OTERM* out = cell->get_own_oterm();
    return out->is_used_as(DB_SUM_OUT) ? GetChain(out) : KORA_RTM_CHAIN{out};
}

}  // namespace

void set(SETTINGS settings) {
    for (const auto& [name, value] : settings) cfg_set_value(name, value);
}

// The members are built in the order of their declaration in the class: the stage begins first,
// the strategy exists before the algorithm that points to it, and the algorithm before the
// context.
RETIMING_STAGE::RETIMING_STAGE(ATOM_DESIGN& design, KORA_STRATEGY_TYPE stage)
    : design(design),
      before(bring_to(design, stage)),
      session(stage),
      strategy(stage, KORA_STRATEGY::EMPTY),
      algorithm(&strategy, KORA_ALL_DOMAINS),
      context(algorithm, stage, 1) {}

std::string RETIMING_STAGE::find_fault(int first_cycle) {
    return find_difference(before, design.netlist(), CYCLES, first_cycle) + placement.find_fault();
}

// INT_MAX when there are no timing pairs, so a caller that wants a limit has to clamp it.
int RETIMING_STAGE::worst_slack() {
    int slack = INT_MAX;
    for (const auto& [pair, values] : session.timing()->get_wns_map()) slack = std::min(slack, values.slack);
    return slack;
}

// Matches parts of names: "r1" finds "r10" too.
KORA_RTM_ATOMS RETIMING_STAGE::atoms_named(const std::string& part) {
    KORA_RTM_ATOMS atoms;
    for (CDB_ATOM_NODE* atom : design.netlist()->nodes(CDB_TRAVERSE::FLAT)) {
        if (atom->get_string_hpath().find(part) != std::string::npos) atoms.push_back(atom);
    }
    return atoms;
}

int RETIMING_STAGE::count_registers() {
    return int(std::ranges::count_if(design.netlist()->nodes(CDB_TRAVERSE::FLAT), &CDB_ATOM_NODE::is_ff));
}

RETIMING_MOVES::RETIMING_MOVES(ATOM_DESIGN& design, KORA_STRATEGY_TYPE stage)
    : RETIMING_STAGE(design, stage),
      registry(context),
      ranking(context, registry),
      history(context.design->m_amm) {
    registry.CollectFlops();
    context.tdb_api->track_changed_flops(true);
    refresh();
}

void RETIMING_MOVES::refresh() {
    ranking.GetRetimeFlops(context.wns.Update(), true);
    context.tdb_api->reset_changed_flops();
}

// Gives one register to stand for the move, and null if a single neighbour on that side is missing
// from the registry or there is none. A cell fed by a register and a pin therefore has no forward
// move.
KORA_RTM_FLOP* RETIMING_MOVES::find_flop(CDB_ATOM_NODE* cell, bool forward) {
    KORA_RTM_FLOP* first = nullptr;
    for (const CDB_ATOM_OTERM* out : get_outputs(cell)) {
        for (const CDB_ATOM_ITERM* iterm : forward ? GetDrivenInputs(out->get_my_node()) : GetLoads(out)) {
            KORA_RTM_FLOP* flop =
                registry.GetFlop(forward ? GetItermSource(iterm)->get_my_node() : iterm->get_my_node());
            if (!flop) return nullptr;
            if (!first) first = flop;
        }
    }
    return first;
}

// Backward needs no check for fanout, since find_flop has then already found a load.
bool RETIMING_MOVES::can_try(CDB_ATOM_NODE* cell, bool forward) {
    return find_flop(cell, forward) && (!forward || cell->has_fanout());
}

bool RETIMING_MOVES::move(CDB_ATOM_NODE* cell, bool forward) {
    kora_require(can_try(cell, forward), "can_try(cell, forward)");
    const RTM_PAIR pair{get_outputs(cell)[0], find_flop(cell, forward), 0, 0, forward};
    const bool is_kept = KORA_RTM_MOVE(context, registry, history, pair).Try();
    refresh();
    return is_kept;
}

ATOM_SIGNAL add_logic(ATOM_DESIGN& design, const std::string& name, ATOM_SIGNAL input, int depth,
                      ATOM_SIGNAL side) {
    // With a side input the tables are exclusive ors, so a change at either input passes through.
    // Two levels cancel the side again: (x ^ s) ^ s = x. A depth of 0 returns the input itself.
    for (int level = 0; level < depth; ++level) {
        const char* equation = side.is_open() ? "A" : "(A & !B) | (!A & B)";
        input = design.lut(name + std::to_string(level), equation, {input, side});
    }
    return input;
}
