#pragma once

#include <gmock/gmock.h>

#include <optional>

#include "fitter/kora/h/kora_apply.h"
#include "host/common/khd.h"
#include "host/samples/atom_design.h"
#include "tests/fitter/kora/support/kora_session.h"

// A small design of lookup tables between registers on a clock that is too fast, for tests of what is done to
// single tables. Build it in `d`, then call `begin`.
class TRICK_FIXTURE : public testing::Test {
protected:
    explicit TRICK_FIXTURE(DEV_FAMILY_ENUM family = DEV_FAMILY_ZANDOR) : d(family) { d.set_grid(40, 40); }

    // A register behind a pin, and one in front of a pin. The further from (2, 2), where `near` puts the rest,
    // the later a signal is.
    CDB_ATOM_NODE* launch(const std::string& name, float x = 2, float y = 2) {
        CDB_ATOM_NODE* ff = d.reg(name, d.input(name + "_pin"), {clk});
        d.place(ff, x, y);
        return ff;
    }
    CDB_ATOM_NODE* latch(const std::string& name, ATOM_SIGNAL data) {
        CDB_ATOM_NODE* ff = near(d.reg(name, data, {clk}));
        d.output(name + "_pin", ff);
        return ff;
    }
    CDB_ATOM_NODE* near(CDB_ATOM_NODE* atom) {
        d.place(atom, 2, 2);
        return atom;
    }

    // Partition and port ids count only in a design that has partitions.
    static void add_partition(CDB_ATOM_NODE* atom) {
        KHD_ROOT::get()->get_partition_model("")->add_partition(atom->get_instance_name(), false);
    }

    void begin(KORA_STRATEGY_TYPE stage = KORA_POST_APL_BLE) {
        d.begin_stage(stage);
        m_session.emplace(stage);
    }
    void end() { m_session.reset(); }

    static KORA_TDB_API* timing() { return KORA_DESIGN::Get()->m_tdb_api; }
    static int get_wns() { return timing()->get_wns_cost(timing()->get_wns_map()); }
    static CDB_ATOM_ITERM* input(const CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port) {
        return atom->get_input_term_by_type(port);
    }
    static CDB_ATOM_NODE* driver(const CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port) {
        const CDB_ATOM_OTERM* source = input(atom, port)->get_source(CDB_TRAVERSE::FLAT);
        return source ? source->get_my_node() : nullptr;
    }
    int count_luts() {
        int count = 0;
        for (const CDB_ATOM_NODE* atom : d.netlist()->nodes(CDB_TRAVERSE::FLAT))
            count += atom->is_lcell_comb();
        return count;
    }

    // Has the apply engine try the trick on one table, judged by its first load.
    static bool apply(KORA_SOLN_GENERATOR&& trick, CDB_ATOM_NODE* lut) {
        CDB_ATOM_OTERM* output = lut->get_own_oterm();
        return KORA_APPLY().apply_one(&trick, output, output->get_first_fanout(CDB_TRAVERSE::FLAT), false);
    }

    ATOM_DESIGN d;
    CDB_ATOM_NODE* clk = d.clock("clk", 300);

private:
    std::optional<KORA_SESSION> m_session;
};
