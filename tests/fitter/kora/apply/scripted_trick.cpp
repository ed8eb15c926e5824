/*
 * Gives tests a design with exact slacks and a trick whose solutions they write themselves.
 * `PATHS` builds chains of register, table and register, opens a session and then shifts the table
 * delays until each slack is as asked. `SCRIPTED_TRICK` hands out drivers by name and wraps each
 * proposal for such a driver in a `SOLN`. When implemented, a `SOLN` changes delays through
 * `PATHS::speed_up`, and it leaves its trace in the `tried` string of the trick.
 */
#include "tests/fitter/kora/apply/scripted_trick.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "host/common/hdb.h"

namespace {

std::string name_of(const CDB_ATOM_OTERM* oterm) {
    return oterm->get_instance_name()->get_unit_name();
}

struct RANKED_DRIVER : KORA_APPLY_DRIVER {
    explicit RANKED_DRIVER(int rank) : rank(rank) {}
    int get_rank() override { return rank; }
    int rank;
};

}  // namespace

PATHS::PATHS(const std::vector<int>& slacks, const std::vector<int>& on_other_clock) {
    CDB_ATOM_NODE* const clocks[] = {design.clock("clk", 5000), design.clock("other", 5000)};
    for (int i = 0; i < int(slacks.size()); ++i) {
        const std::string n = std::to_string(i);
        // The count serves as an index, 0 for "clk" and 1 for "other", so a path may be listed at
        // most once in `on_other_clock`.
        const ATOM_CONTROLS controls = {clocks[std::ranges::count(on_other_clock, i)]};
        CDB_ATOM_NODE* a = design.reg("a" + n, design.input("in" + n), controls);
        CDB_ATOM_NODE* f = design.lut("f" + n, "!A", {a});
        CDB_ATOM_NODE* q = design.reg("q" + n, f, controls);
        design.output("out" + n, q);
        // Ids are kept instead of pointers, so a deleted atom can be looked up without touching
        // freed memory.
        for (CDB_ATOM_NODE* cell : {a, f, q}) m_ids[name_of(cell->get_own_oterm())] = cell->get_id();
    }
    design.begin_stage(KORA_POST_QUENCH);
    m_placement.emplace();
    cfg_set_value("kora_apply_use_racad", "off");
    session = std::make_unique<KORA_SESSION>(KORA_POST_QUENCH);
    // Corrects by the difference. With a slack of 120 and -50 wanted, the gain is -170, which adds
    // 170 ps of delay. Paths share no table, so one correction leaves the others alone.
    for (int i = 0; i < int(slacks.size()); ++i) speed_up(i, slacks[i] - slack(i));
}

PATHS::~PATHS() {
    EXPECT_EQ(m_placement->find_fault(), "");
}

CDB_ATOM_NODE* PATHS::atom(const std::string& name) const {
    return session->design()->m_atom_netlist->find_atom(m_ids.at(name));
}

CDB_ATOM_ITERM* PATHS::end(int path) const {
    return atom("q" + std::to_string(path))->get_input_term_by_type(DB_DATAIN);
}

int PATHS::slack(int path) const {
    return session->timing()->get_min_slack(end(path));
}

void PATHS::speed_up(int path, int ps) {
    const KORA_TDB_API* timing = session->timing();
    CDB_ATOM_ITERM* input = atom("f" + std::to_string(path))->get_input_term_by_type(DB_DATAA);
    TDB_EDGE* edge = timing->get_fwd_cell_edge(timing->get_tdb_node_from_iterm(input));
    KORA_TDB_CELL_DELAY delays = get_cell_delays(edge);
    // All entries shift alike, so the slack moves by `ps` whichever of them decides it.
    for (int& delay : delays.delay) delay -= ps;
    session->amu()->annotate_cell_edge(edge, delays);
}

void PATHS::remove(int path) {
    const std::string n = std::to_string(path);
    KORA_AMU* amu = session->amu();
    // The loads move to the first register before anything is deleted. The second register then
    // goes before the table that feeds it.
    amu->move_all_loads(output("q" + n), output("a" + n));
    amu->delete_node(atom("q" + n));
    amu->delete_node(atom("f" + n));
}

// Holds its own copy of the proposal but only a reference to the trick, which must outlive it.
class SCRIPTED_TRICK::SOLN : public KORA_APPLY_SOLN {
public:
    SOLN(SCRIPTED_TRICK& trick, const PROPOSAL& proposal) : m_trick(trick), m_proposal(proposal) {}

    const char* name() override { return m_proposal.name.c_str(); }
    int lab_to_legalize() override { return m_proposal.lab; }
    int get_area() override { return m_proposal.area; }
    int get_margin() override { return m_proposal.margin; }
    std::vector<int> get_aux_legalize_labs() override { return m_proposal.aux_labs; }

    bool implement() override {
        m_trick.tried += m_proposal.name + " ";
        for (const auto& [path, ps] : m_proposal.gains) m_trick.m_paths.speed_up(path, ps);
        return m_proposal.also();
    }
    void commit() override {
        // Marks the last name, turning "A B " into "A B+ ". This is right only if no other
        // solution was implemented since this one.
        m_trick.tried.insert(m_trick.tried.size() - 1, "+");
        m_proposal.on_commit();
    }

private:
    SCRIPTED_TRICK& m_trick;
    PROPOSAL m_proposal;
};

std::unique_ptr<KORA_APPLY_DRIVER> SCRIPTED_TRICK::visit_driver(KORA_APPLY*, CDB_ATOM_OTERM* oterm,
                                                                CDB_ATOM_ITERM*) {
    visited += name_of(oterm) + " ";
    // A rank alone is enough to get a driver, but `generate_solutions` throws for a name that has
    // no entry in `proposals`.
    if (ranks.contains(name_of(oterm))) return std::make_unique<RANKED_DRIVER>(ranks[name_of(oterm)]);
    return proposals.contains(name_of(oterm)) ? std::make_unique<KORA_APPLY_DRIVER>() : nullptr;
}

void SCRIPTED_TRICK::generate_solutions(KORA_APPLY*, KORA_APPLY_DRIVER* driver, KORA_APPLY_SOLNS& out) {
    for (const PROPOSAL& proposal : proposals.at(name_of(driver->m_oterm)))
        out.push_back(std::make_unique<SOLN>(*this, proposal));
}
