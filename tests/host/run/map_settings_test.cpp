/*
 * Builds a delay line of 100 registers behind a clock crossing, runs memory inference over it with
 * the map program's settings, and checks which registers stay. The settings and the engine library
 * have to be in place before the inference runs, so the test sets both up first.
 */
#include <gmock/gmock.h>

#include "host/common/cfg.h"
#include "host/gates/gate_functions.h"
#include "host/run/engine_file.h"
#include "host/run/program_settings.h"
#include "host/samples/gate_design.h"
#include "host/synth/infer_driver.h"
#include "host/synth/rtl_family_info.h"

namespace {

// The registers of a delay line of 100 that the engine leaves, by their place in it.
std::vector<std::string> infer_delay_line_between_clocks() {
    GATE_DESIGN d(DEV_FAMILY_ZANDOR);
    GATE_SIGNAL data = d.reg("sender", d.input("d"), {d.input("clk0")});
    const GATE_SIGNAL clock = d.input("clk1");
    for (int i = 0; i < 100; ++i) data = d.reg(std::to_string(i), data, {clock});
    d.output("q", data);
    synth_infer_memories(d.elaborate_info(), d.netlist(), d.facade(), d.hierarchy(),
                         rtl_get_family_info(DEV_FAMILY_ZANDOR));
    std::vector<std::string> left;
    for (const CDB_SGATE_NODE* node : d.netlist()->nodes()) {
        if (sutil_is_a_dff(node)) left.push_back(node->get_name());
    }
    return left;
}

TEST(MAP_SETTINGS, keep_synchronisers_out_of_shift_registers) {
    cfg_set_program_values(MAP_SETTINGS);
    ASSERT_TRUE(SYNTH_INFER_LIB::open(get_engine_path("libmemfold.so")));
    // sender runs on clk0, so 0 and 1 are the two clk1 registers that catch its signal; 2 to 98
    // are gone and 99 still drives the output.
    EXPECT_THAT(infer_delay_line_between_clocks(), testing::ElementsAre("sender", "0", "1", "99"));
    SYNTH_INFER_LIB::close();
}

}  // namespace
