/*
 * Checks how KORA_VARS turns tables into BDD functions over numbered variables, and back into
 * masks. expand_node() adds a variable for each new source it meets, and find_var() then shows
 * what was collected about it. The manager is made anew for each test and has to outlive the
 * KORA_VARS objects that use it.
 */
#include "fitter/kora/resyn/kora_vars.h"

#include "host/atoms/cdb_lutmask.h"
#include "tests/fitter/kora/support/trick_fixture.h"

namespace {

class KORA_VARS_TEST : public TRICK_FIXTURE {
protected:
    CDB_ATOM_NODE* a = launch("a", 12, 2);
    CDB_ATOM_NODE* b = launch("b");
    const std::unique_ptr<BDD_KBDD_MGR> mgr = kora_make_bdd_mgr();
};

TEST_F(KORA_VARS_TEST, a_mask_is_read_as_its_function_and_written_back) {
    // With A at 1, D at 0, a on both C and E, and b on F, this is (a & !b) | (!a & a) | 0, which
    // leaves a & !b. Two pins read a, hence its two uses but single variable.
    CDB_ATOM_NODE* lut =
        d.lut("f", "(C & !F & A) | (!C & E) | D", {ATOM_SIGNAL::vcc(), {}, a, ATOM_SIGNAL::gnd(), a, b});
    latch("y", lut);
    begin();
    KORA_VARS vars(mgr.get());
    const BDD_KBDD fn = vars.expand_node(lut);
    EXPECT_EQ(fn, mgr->ithvar(0) & mgr->nithvar(1));
    ASSERT_EQ(vars.m_var_list.size(), 2u);
    EXPECT_EQ(vars.find_var(a)->uses, 2);
    EXPECT_EQ(vars.find_var(lut), nullptr);

    CDB_LUTMASK expected;
    expected.set_equation("A & !B", true);
    EXPECT_EQ(vars.create_mask(fn, {0, 1}), expected.get_value());
    EXPECT_EQ(vars.create_mask(mgr->true_bdd(), {}), ~0ull);
}

TEST_F(KORA_VARS_TEST, a_table_of_constants_is_a_constant) {
    CDB_ATOM_NODE* lut = d.lut("f", "A & !B", {ATOM_SIGNAL::vcc(), ATOM_SIGNAL::gnd()});
    latch("y", lut);
    begin();
    EXPECT_EQ(KORA_VARS(mgr.get()).expand_node(lut), mgr->true_bdd());
}

TEST_F(KORA_VARS_TEST, a_source_through_two_boundary_ports_is_two_variables) {
    CDB_ATOM_NODE* lut = d.lut("f", "A & !B", {a, a});
    latch("y", lut);
    add_partition(lut);
    begin();
    // Without the port id both pins would be one variable and the function a & !a, constant 0.
    input(lut, DB_DATAB)->set_boundary_port_id(7);
    KORA_VARS vars(mgr.get());
    EXPECT_EQ(vars.expand_node(lut), mgr->ithvar(0) & mgr->nithvar(1));
    EXPECT_EQ(vars.find_var(a)->id, 0);
    EXPECT_EQ(vars.find_var(a->get_own_oterm(), input(lut, DB_DATAB))->boundary_port_id, 7);
}

TEST_F(KORA_VARS_TEST, delays_add_up_on_the_way_and_the_worst_use_counts) {
    CDB_ATOM_NODE* pin = d.input("unclocked");
    CDB_ATOM_NODE* inner = near(d.lut("g", "A & B", {a, pin}));
    CDB_ATOM_NODE* root = near(d.lut("f", "E & F", {{}, {}, {}, {}, a, inner}));
    latch("y", root);
    begin();
    const TDC_WNS_MAP wns = timing()->get_wns_map();
    const int far = timing()->get_annotated_delay(input(inner, DB_DATAA));
    const int close = timing()->get_annotated_delay(input(root, DB_DATAF));
    for (const bool vemo_compat : {false, true}) {
        KORA_VARS vars(&wns, mgr.get(), 0, vemo_compat);
        vars.expand_node(root);
        EXPECT_GT(vars.find_var(a)->margin, 0);
        // Expanding inner from its own variable adds the delay already gathered between inner and
        // root. The path of a through inner is worse than its direct pin on root, so the margin
        // drops to 0 and the delays are replaced, while iterm still names the direct pin.
        vars.expand_node(inner, *vars.find_var(inner));
        const KORA_RESYN_VAR& var = *vars.find_var(a);
        EXPECT_EQ(var.margin, 0);
        EXPECT_EQ(var.dtb, vemo_compat ? 2 * 86 : far + 245 + close + 48);
        EXPECT_EQ(var.ic_rise, vemo_compat ? 0 : far + close);
        EXPECT_EQ(var.iterm, input(root, DB_DATAE));
        EXPECT_EQ(vars.find_var(pin)->margin, KORA_VARS::LARGE_MARGIN);
        EXPECT_TRUE(vars.m_timing_complete);
    }
}

}  // namespace
