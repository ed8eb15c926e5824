#include "fitter/kora/h/kora_netlist.h"

#include <gtest/gtest.h>

#include "host/atoms/amm.h"
#include "host/common/hdb.h"
#include "host/samples/atom_design.h"

namespace {

std::string name_of(const CDB_ATOM_NODE* atom) {
    return atom->get_instance_name()->get_short_hpath(0);
}

// Each entering signal as "driver>load", each leaving one by its atom, then the enclosed atoms.
std::string describe(const KORA_NETLIST& region) {
    std::string text;
    for (CDB_ATOM_ITERM* iterm : region.m_boundary_iterms) {
        text += name_of(iterm->get_source(CDB_TRAVERSE::FLAT)->get_my_node()) + ">" +
                name_of(iterm->get_my_node()) + " ";
    }
    text += "|";
    for (CDB_ATOM_OTERM* oterm : region.m_boundary_oterms) text += " " + name_of(oterm->get_my_node());
    text += " |";
    for (CDB_ATOM_NODE* node : region.get_enclosed_nodes()) text += " " + name_of(node);
    return text;
}

//   i > q0 > f1 > f2 > f3 > q4 > y     t > f3     f2 > idle     f1 > side > z
struct CHAIN {
    CHAIN() {
        ATOM_SIGNAL clk = design.clock("clk", 1000);
        q0 = design.reg("q0", design.input("i"), {clk});
        f1 = design.lut("f1", "!A", {q0});
        f2 = design.lut("f2", "!A", {f1});
        CDB_ATOM_NODE* t = design.reg("t", design.input("j"), {clk});
        f3 = design.lut("f3", "A & B", {f2, t});
        q4 = design.reg("q4", f3, {clk});
        design.output("y", q4);
        design.lut("idle", "!A", {f2});
        design.output("z", design.lut("side", "!A", {f1}));
    }

    ATOM_DESIGN design;
    CDB_ATOM_NODE *q0, *f1, *f2, *f3, *q4;
};

TEST(KORA_NETLIST, region_grows_with_the_levels_and_stops_before_pins) {
    CHAIN chain;
    const struct {
        std::vector<CDB_ATOM_NODE*> seeds;
        unsigned levels;
        const char* expected;
    } rows[] = {
        {{}, 1, "| |"},
        {{chain.f2}, 0, "f1>f2 | f2 | f2"},
        // f1 is reached backwards only, so its other load stays outside; idle feeds nothing.
        {{chain.f2}, 1, "q0>f1 t>f3 | f1 f3 | f1 f2 f3"},
        {{chain.f3, chain.f2, chain.f3}, 1, "q0>f1 clk>t j>t clk>q4 | f1 q4 | f1 f2 t f3 q4"},
        {{chain.f2}, 9, "clk>q0 i>q0 t>f3 clk>q4 | f1 q4 | q0 f1 f2 f3 q4"},
    };
    KORA_NETLIST region;  // each row replaces the boundary before it
    for (const auto& row : rows) {
        region.compute_boundary(row.seeds, row.levels);
        EXPECT_EQ(describe(region), row.expected);
    }
}

TEST(KORA_NETLIST, boundary_stays_while_the_inside_is_edited) {
    CHAIN chain;
    KORA_NETLIST region;
    region.compute_boundary(chain.f2, 1);

    // A new cell takes the place of f2.
    AMM_ATOM_MOD_UTILITY* utility = chain.design.utility();
    CDB_ATOM_NODE* cell = utility->create_atom(CDB_ATOM_TYPE_LCELL, DB_COMB_OUT, chain.f2, "NEW");
    cell->get_input_term_by_type(DB_DATAA)->link(chain.f1->get_single_oterm());
    utility->change_source({chain.f3->get_input_term_by_type(DB_DATAA)}, cell->get_single_oterm(), nullptr);

    EXPECT_EQ(describe(region), "q0>f1 t>f3 | f1 f3 | f1 f3 f2~NEW");
}

TEST(KORA_NETLIST, broken_promises_end_the_process) {
    CHAIN chain;
    KORA_NETLIST region;
    EXPECT_DEATH(region.get_enclosed_nodes(), "m_boundary_set");
    EXPECT_DEATH(region.compute_boundary(chain.design.input("pin"), 1), "!node->is_io_pad");
}

}  // namespace
