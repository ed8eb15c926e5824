/*
 * Builds register paths by hand or from a seeded sample, and measures what a pass does to their
 * worst slack. Cells are added first, then begin opens the engine's session, and gain_of reads the
 * slack before and after the pass. End registers wait in m_fixed until begin, because a move can
 * be forbidden only once the stage has begun.
 */
#include "tests/fitter/kora/support/kora_pass_fixture.h"

#include <climits>

#include "host/common/fio.h"
#include "host/fitter/fitcc_env.h"
#include "host/samples/atom_sample.h"

namespace {

// Of each input that has one, by atom id and slot.
std::map<std::pair<unsigned, unsigned>, int> get_slacks() {
    // Pending changes are brought into the timing graph before any slack is read. Inputs at
    // INT_MAX have no slack and are left out, so they cannot affect the minimum or the comparison
    // in gain_of.
    KORA_TDB_API* timing = KORA_DESIGN::Get()->m_tdb_api;
    timing->update_timing_graph();
    std::map<std::pair<unsigned, unsigned>, int> slacks;
    for (const CDB_ATOM_NODE* atom : KORA_DESIGN::Get()->m_atom_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        for (CDB_ATOM_ITERM* input : atom->iterms()) {
            const int slack = timing->get_min_slack(input);
            if (slack != INT_MAX) slacks[{atom->get_id(), input->get_slot()}] = slack;
        }
    }
    return slacks;
}

int get_worst_slack() {
    const auto slacks = get_slacks();
    return slacks.empty() ? 0 : std::ranges::min(slacks | std::views::values);
}

}  // namespace

KORA_PASS_FIXTURE::KORA_PASS_FIXTURE() {
    std::filesystem::current_path(folder.path());
    gen_set_project_dir_path(folder.path());
    new_design();
}

// Steps out of the scratch folder before the member that owns it is destroyed. The old path was
// read by its initializer, ahead of the constructor's change of folder.
KORA_PASS_FIXTURE::~KORA_PASS_FIXTURE() {
    std::filesystem::current_path(m_old_folder);
}

void KORA_PASS_FIXTURE::make_empty_design(DEV_FAMILY_ENUM family) {
    m_session.reset();
    m_fixed.clear();
    // Destroys the old design before the next is constructed; assignment alone would have both
    // alive for a moment. The session and the atom pointers in m_fixed refer to the old one, so
    // they go first.
    d.reset();
    d = std::make_unique<ATOM_DESIGN>(family);
}

void KORA_PASS_FIXTURE::new_design(DEV_FAMILY_ENUM family, int period) {
    make_empty_design(family);
    d->set_grid(60, 60);
    clk = d->clock("clk", period);
}

void KORA_PASS_FIXTURE::new_sample(int atoms, unsigned seed) {
    make_empty_design(DEV_FAMILY_ZANDOR);
    make_atom_sample(*d, atoms, seed);
}

CDB_ATOM_NODE* KORA_PASS_FIXTURE::at(POINT point, CDB_ATOM_NODE* atom) {
    d->place(atom, float(point.x), float(point.y));
    return atom;
}

CDB_ATOM_NODE* KORA_PASS_FIXTURE::reg(POINT point, ATOM_SIGNAL data) {
    return at(point, d->reg(next_name("r"), data, {clk}));
}

CDB_ATOM_NODE* KORA_PASS_FIXTURE::inverter(POINT point, ATOM_SIGNAL data) {
    return at(point, d->lut(next_name("not"), "!A", {data}));
}

CDB_ATOM_NODE* KORA_PASS_FIXTURE::source(POINT point) {
    return m_fixed.emplace_back(reg(point, d->input(next_name("in"))));
}

CDB_ATOM_NODE* KORA_PASS_FIXTURE::sink(POINT point, ATOM_SIGNAL data) {
    CDB_ATOM_NODE* ff = m_fixed.emplace_back(reg(point, data));
    d->output(next_name("out"), ff);
    return ff;
}

KORA_PASS_FIXTURE::ATOMS KORA_PASS_FIXTURE::sinks(POINT point, ATOM_SIGNAL data, int count) {
    ATOMS made;
    while (int(made.size()) < count) made.push_back(sink(point, data));
    return made;
}

void KORA_PASS_FIXTURE::begin(KORA_STRATEGY_TYPE stage) {
    m_session.reset();
    d->begin_stage(stage);
    // The exchange empties the list, so a later begin forbids only end registers that were added
    // since.
    for (CDB_ATOM_NODE* atom : std::exchange(m_fixed, {})) forbid(atom);
    m_placement.emplace();
    m_session.emplace(stage);
    KORA_DESIGN::Get()->load_clusters(stage);
}

void KORA_PASS_FIXTURE::begin_with_clock_from(CDB_ATOM_NODE* ff) {
    d->output("slow", d->reg("divided", d->input("slow_in"), {ff}));
    begin();
    tdc_get_clock_util()->create_clock("slow", 2000, ff->get_single_oterm());
}

void KORA_PASS_FIXTURE::forbid(CDB_ATOM_NODE* atom, e_AMM_ATOM_MOD_OPS op, int reason) {
    FITCC_ENV::s_env->get_atom_mod_drc()->forbid(atom, op, reason);
}

// A positive answer is an improvement: a worst slack of -300 before and -120 after gives 180. A
// session that is already open is kept, so a second call measures from where the first pass left
// the design.
int KORA_PASS_FIXTURE::gain_of(const std::function<void()>& pass) {
    if (!m_session) begin();
    ATOM_SIMULATOR before(d->netlist());
    const int old_slack = get_worst_slack();
    pass();
    EXPECT_EQ(find_difference(before, d->netlist()), "");
    EXPECT_EQ(m_placement->find_fault(), "");

    // The engine's own slacks must be saved before the delays are annotated anew, or the fresh
    // timing would be compared with itself. The final worst slack is then read from the fresh
    // timing too.
    const auto engine_slacks = get_slacks();
    d->fitter()->annotate_delays();
    m_session->timing()->full_update_timing(/*reannotate=*/false);
    EXPECT_EQ(engine_slacks, get_slacks());
    return get_worst_slack() - old_slack;
}

CDB_ATOM_NODE* KORA_PASS_FIXTURE::driver_of(const CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port) {
    return atom->get_input_term_by_type(port)->get_source(CDB_TRAVERSE::FLAT)->get_my_node();
}

int KORA_PASS_FIXTURE::count(bool (CDB_ATOM_NODE::*is_kind)() const) {
    return int(std::ranges::count_if(d->netlist()->nodes(CDB_TRAVERSE::FLAT), is_kind));
}
