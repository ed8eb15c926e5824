// Where chains may touch other logic, the registers of a RAM are the ends of chains too: two candidates hold them,
// and the RAM comes first.

#include <gtest/gtest.h>

#include "host/common/cfg.h"
#include "host/gates/gate_functions.h"
#include "tests/synth/infer/support/inference_run.h"
#include "tests/synth/infer/support/ram_design.h"

namespace {

// Delays the read addresses, or the data that is read.
void put_chains_at_pins(GATE_DESIGN& d, const char* prefix) {
    CDB_SGATE_NODE* clock = nullptr;
    std::vector<CDB_SGATE_NODE*> pins;
    for (CDB_SGATE_NODE* node : d.netlist()->nodes()) {
        const std::string_view name = node->get_name();
        if (name == "clk0") clock = node;
        if (opt_is_io(node) && name.starts_with(prefix)) pins.push_back(node);
    }
    if (!clock) return;
    for (CDB_SGATE_NODE* pin : pins) {
        const GATE_BUS chain =
            d.reg_chain(std::string(pin->get_name()) + "_delay", GATE_SIGNAL::gnd(), 6, {clock});
        if (CDB_SGATE_ITERM* output = pin->get_iterm(0)) {
            sutil_copy_fanin(output, sutil_get_dff_data(chain[0].gate()));
            chain.back().connect(output);
        } else {
            chain.back().driver()->adopt_fanouts(pin->get_oterm(0), false);
            d.connect(chain[0], CDB_SGATE_DFF::DATA, pin);
        }
    }
}

TEST(ChainsAtRams, SimulateAsBefore) {
    constexpr int SEEDS = 80;
    cfg_set_value("infer_ignore_leave_reg_out_dsp_ram", "on");
    cfg_set_value("rtl_report_shift_registers_found", "on");
    int recovered = 0;
    for (int seed = 0; seed < SEEDS; ++seed) {
        RAM_DESIGN d(DEV_FAMILY_MORPA);
        const RAM_PLAN plan = RAM_PLAN::random(seed);
        plan.build(d);
        put_chains_at_pins(d, seed % 2 ? "ra_" : "q_");
        d.recognize();
        INFERENCE_RUN run(d);
        run.set_option("", ACF_ANY_SHIFT_REGISTER_SIZE, true);
        run.find_shift_registers();

        // What a RAM's conversion changes is not the point here: compare from behind it.
        opt_convert_candidates(d.candidates);
        GATE_SIMULATOR before(d.netlist());
        opt_convert_candidates(run.candidates);
        d.netlist()->sweep();
        const std::string difference = find_difference(before, d.netlist(), /*cycles=*/800);
        if (difference.starts_with(TOO_LITTLE_COMPARED)) continue;
        EXPECT_EQ(difference, "") << "seed " << seed << ": " << plan.describe();
        recovered += run.count_said("Removing invalid dff") && run.count_said("shift register inferred");
    }
    EXPECT_GT(recovered, SEEDS / 20);
}

}  // namespace
