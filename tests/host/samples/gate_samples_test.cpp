/*
 * Checks the gate samples by simulation and counts: samples that spell one memory in different
 * ways must behave alike, outputs and memory ports must matter to the outcome, and a design filled
 * from a seed must be repeatable, fast enough and free of useless gates. Two of the checks damage
 * the netlist, expect find_difference to notice, and repair it before the next step.
 */
#include "host/samples/gate_samples.h"

#include <gtest/gtest.h>

#include "host/common/fio.h"
#include "host/gates/gate_functions.h"
#include "host/simulate/gate_simulator.h"
#include "host/synth/ssc_timing.h"

namespace {

// The design ends with this function, so the simulator has to work without it.
GATE_SIMULATOR simulate_sample(const std::string& name) {
    GATE_DESIGN design;
    GATE_SITE site(design, "m", design.input("clk"));
    find_gate_sample(name)->build(site);
    return GATE_SIMULATOR(design.netlist());
}

TEST(gate_samples, spell_out_the_same_memory_in_several_ways) {
    struct {
        const char *a, *b;
        // The pairs with false are near misses; a comparison that found no difference anywhere
        // would fail on them.
        bool are_equal;
    } const CASES[] = {
        {"simple_dual_port", "register_bank", true},
        {"simple_dual_port", "register_bank_with_hold", true},
        {"simple_dual_port", "asynchronous_gate", true},
        {"simple_dual_port", "bank_with_swapped_words", false},
        {"simple_dual_port", "bank_with_inverted_word", false},
        {"simple_dual_port", "initial_contents", false},
        {"simple_dual_port", "registered_address", false},
        {"unregistered_read", "bank_with_unregistered_read", true},
        {"rom_of_multiplexers", "rom_gate", true},
    };
    for (const auto& c : CASES) {
        GATE_SIMULATOR a = simulate_sample(c.a), b = simulate_sample(c.b);
        EXPECT_EQ(find_difference(a, b) == "", c.are_equal)
            << c.a << " " << c.b << ": " << find_difference(a, b);
    }
}

// An output that random inputs never move would hide what a conversion breaks.
void expect_moving_outputs(GATE_DESIGN& design, const std::string& name) {
    GATE_SIMULATOR before(design.netlist());
    ASSERT_EQ(before.get_error(), "") << name;
    for (CDB_SGATE_NODE* pin : design.netlist()->nodes()) {
        // What is left are pins without an output terminal, which are the outputs of the design.
        if (!opt_is_io(pin) || pin->get_oterm_count() > 0) continue;
        const GATE_SIGNAL driver = pin->get_iterm(0)->get_source();
        // An output stuck at 0 would differ only from the constant 1 and one stuck at 1 only from
        // 0, so both are tried and both must show.
        for (const bool value : {false, true}) {
            GATE_SIGNAL::constant(value).connect(pin->get_iterm(0));
            EXPECT_NE(find_difference(before, design.netlist()), "")
                << name << " " << pin->get_string_hpath();
        }
        // Back to the old driver, so that the next output is tried on an undamaged design.
        driver.connect(pin->get_iterm(0));
    }
}

TEST(gate_samples, are_alive_at_every_output) {
    for (const GATE_SAMPLE& sample : gate_samples()) {
        GATE_DESIGN design;
        GATE_SITE site(design, "m", design.input("clk"));
        sample.build(site);
        expect_moving_outputs(design, sample.name);
    }
    GATE_DESIGN large;
    fill_with_samples(large, 4, 5000);
    expect_moving_outputs(large, "large");
}

// A conversion that breaks one memory among many must show.
TEST(gate_samples, keep_the_memories_of_a_large_design_at_work) {
    GATE_DESIGN design;
    fill_with_samples(design, 3, 10000);
    GATE_SIMULATOR before(design.netlist());
    const CDB_SGATE_RAM_PORTS& ports = SGATE_RAM_PORTS[CDB_RAM_PORT_A];
    int count = 0;
    for (CDB_SGATE_NODE* node : design.netlist()->nodes()) {
        const auto* ram = dynamic_cast<const CDB_SGATE_RAM*>(node);
        if (!ram) continue;
        for (const auto port :
             {ports.write_data, ports.write_enable, ports.write_address, ports.read_address}) {
            // Bit 0 stands for the whole port; a port without a source is passed over.
            CDB_SGATE_ITERM* iterm = ram->get_iterm_by_type(port, 0);
            if (!rtl_get_iterm_source(iterm)) continue;
            // Turning the inversion round damages one input of one memory; doing it again below
            // restores it.
            iterm->set_inverted(!iterm->is_inverted());
            EXPECT_NE(find_difference(before, design.netlist(), 1200), "")
                << ram->get_string_hpath() << " " << port;
            iterm->set_inverted(!iterm->is_inverted());
            ++count;
        }
    }
    // Counts ports, not memories; without it a design with no memory would pass.
    EXPECT_GT(count, 20);
}

TEST(gate_samples, fill_a_design_from_a_seed) {
    auto fill = [](unsigned seed, size_t gate_count, std::string* text) {
        GATE_DESIGN design;
        const size_t places = fill_with_samples(design, seed, gate_count).size();
        *text = design.text();
        EXPECT_EQ(text->find(gen_get_project_dir_path()), std::string::npos);  // it is another in each run
        return places;
    };
    std::string first, again, other;
    const size_t places = fill(1, 20000, &first);
    EXPECT_GT(places, 10u);
    EXPECT_EQ(fill(1, 20000, &again), places);
    fill(2, 20000, &other);
    EXPECT_TRUE(first == again);
    EXPECT_FALSE(first == other);
}

TEST(gate_samples, have_timing_that_no_path_fails) {
    GATE_DESIGN design;
    fill_with_samples(design, 1, 100000);
    std::map<CDB_SGATE_ITERM*, SSC_ITERM_TIMING_INFO> slacks;
    // Starts at 0, so the last check also fails if the analysis leaves it alone.
    int worst = 0;
    EXPECT_TRUE(sutil_ssc_perform_timing_analysis(design.facade(), design.hierarchy(), design.netlist(),
                                                  &slacks, nullptr, &worst, nullptr, true, nullptr, false));
    EXPECT_GT(worst, 5000);
}

TEST(gate_samples, leave_no_gate_without_a_way_to_an_output) {
    GATE_DESIGN design;
    fill_with_samples(design, 3, 20000);
    EXPECT_GE(design.gate_count(), 20000u);
    // The fill may overshoot its goal but has to stay below twice that number.
    EXPECT_LT(design.gate_count(), 40000u);
    // The sweep takes away gates that no output depends on, so an unchanged count means that there
    // were none.
    design.netlist()->sweep();
    size_t left = 0;
    for ([[maybe_unused]] CDB_SGATE_NODE* node : design.netlist()->nodes()) ++left;
    EXPECT_EQ(left, design.gate_count());
    GATE_SIMULATOR before(design.netlist());
    EXPECT_EQ(find_difference(before, design.netlist(), 20), "");
}

}  // namespace
