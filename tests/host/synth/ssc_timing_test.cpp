/*
 * Runs the timing analysis on small hand-built designs and compares the slack at chosen inputs
 * with sums worked out by hand. The fixture owns the design, its clock and the two maps that
 * analyse() fills; at() turns their entries for one input into text. Periods and connections must
 * be set before analyse(), and a changed design needs another call. The sums count 100 to leave a
 * register, 100 for a connection, 200 for an and gate, 400 for the mux and 50 to enter a register.
 */
#include "host/synth/ssc_timing.h"

#include <gtest/gtest.h>

#include <climits>

#include "host/samples/gate_design.h"

namespace {

class ssc_timing : public testing::Test {
protected:
    // The pin gets no period, so it can stand for a signal that no clock sends.
    ssc_timing() { sutil_set_clock_period(m_clock.driver(), 1000); }

    bool analyse(bool relaxed = false) {
        return sutil_ssc_perform_timing_analysis(m_design.facade(), m_design.hierarchy(), m_design.netlist(),
                                                 &m_slacks, nullptr, &m_worst, nullptr, true, &m_requirements,
                                                 relaxed);
    }

    // "slack/requirement" at an input, "-" without an entry.
    std::string at(const GATE_SIGNAL& gate, unsigned position) {
        return at(gate.gate()->get_iterm(position));
    }
    std::string at(CDB_SGATE_ITERM* iterm) {
        const auto found = m_slacks.find(iterm);
        // An input must be in both maps or in neither, so a missing slack can be read as
        // unconstrained.
        EXPECT_EQ(found == m_slacks.end(), !m_requirements.count(iterm));
        if (found == m_slacks.end()) return "-";
        const int requirement = m_requirements[iterm].requirement;
        EXPECT_FLOAT_EQ(found->second.slack_ratio, float(found->second.slack) / requirement);
        return std::to_string(found->second.slack) + "/" + std::to_string(requirement);
    }

    // Has to be declared before the signals, whose initializers call it: members are built in
    // order of declaration.
    GATE_DESIGN m_design;
    GATE_SIGNAL m_clock = m_design.input("clock");
    GATE_SIGNAL m_pin = m_design.input("pin");
    std::map<CDB_SGATE_ITERM*, SSC_ITERM_TIMING_INFO> m_slacks;
    std::map<CDB_SGATE_ITERM*, SSC_ITERM_REQUIREMENT_INFO> m_requirements;
    int m_worst = 0;
};

TEST_F(ssc_timing, slack_is_the_least_over_all_paths) {
    GATE_DESIGN& d = m_design;
    const GATE_SIGNAL slow = d.input("slow"), free = d.input("free");
    // slow gives its ends a requirement of 2000 although the data leaves a register clocked at
    // 1000. free never gets a period, so free_end sets no requirement.
    sutil_set_clock_period(slow.driver(), 2000);
    const GATE_SIGNAL r = d.reg("r", m_pin, {m_clock});
    const GATE_SIGNAL gate = d.and_gate({r, m_pin});
    const GATE_SIGNAL mux = d.wide_mux("mux", {r}, {gate, m_pin});
    const GATE_SIGNAL fast_end = d.reg("fast_end", gate, {m_clock});
    const GATE_SIGNAL slow_end = d.reg("slow_end", mux, {slow, r});
    const GATE_SIGNAL free_end = d.reg("free_end", gate, {free});
    ASSERT_TRUE(analyse());

    EXPECT_EQ(at(fast_end, CDB_SGATE_DFF::DATA), "450/1000");     // 100 + 100 + 200 + 100 + 50
    EXPECT_EQ(at(slow_end, CDB_SGATE_DFF::DATA), "950/2000");     // 100 + 100 + 200 + 100 + 400 + 100 + 50
    EXPECT_EQ(at(slow_end, CDB_SGATE_DFF::ENABLE), "1750/2000");  // 100 + 100 + 50
    // Two constrained ends lie behind this input: 1000 - 550 = 450 at fast_end and 2000 - 1050 =
    // 950 at slow_end. The smaller slack is kept, together with the requirement of its own end.
    EXPECT_EQ(at(gate, 0), "450/1000") << "the worse of both ends";
    auto* op = static_cast<CDB_SGATE_OPERATOR*>(mux.gate());
    EXPECT_EQ(at(op->get_port(OPERATOR_SELECT_PORT)->get_iterm(0)),
              "1250/2000");  // 100 + 100 + 400 + 100 + 50
    EXPECT_EQ(m_worst, 450);
    for (const GATE_SIGNAL& reg : {r, free_end}) EXPECT_EQ(at(reg, CDB_SGATE_DFF::DATA), "-");
    EXPECT_EQ(at(gate, 1), "-") << "no clock sends what the pin carries";
    EXPECT_EQ(at(fast_end, CDB_SGATE_DFF::CLOCK), "-");

    ASSERT_TRUE(analyse(true));
    // Two connections of 100 drop out: 1000 - (100 + 200 + 50) = 650.
    EXPECT_EQ(at(fast_end, CDB_SGATE_DFF::DATA), "650/1000") << "without the delays of connections";
}

TEST_F(ssc_timing, memories_end_and_begin_paths) {
    GATE_DESIGN& d = m_design;
    const GATE_SIGNAL r = d.reg("r", m_pin, {m_clock});
    // Only a write clock is given: the write ports end paths, and the read data begins one as a
    // register output does.
    CDB_SGATE_RAM* ram = d.ram("ram", {.write_address = {r, r},
                                       .write_data = {d.and_gate({r})},
                                       .write_enable = m_pin,
                                       .write_clock = m_clock,
                                       .read_address = {r, r},
                                       .read_width = 1});
    const GATE_SIGNAL end = d.reg("end", GATE_DESIGN::read_data(ram)[0], {m_clock});
    ASSERT_TRUE(analyse());
    EXPECT_EQ(at(ram->get_iterm_by_type(DB_PORT_A_WRITE_DATA, 0)), "450/1000");
    EXPECT_EQ(at(ram->get_iterm_by_type(DB_PORT_A_WRITE_ADDRESS, 1)), "750/1000");
    EXPECT_EQ(at(ram->get_iterm_by_type(DB_PORT_A_READ_ADDRESS, 0)), "-") << "not registered";
    // Counted from the read data as from a register: 1000 - (100 + 100 + 50) = 750.
    EXPECT_EQ(at(end, CDB_SGATE_DFF::DATA), "750/1000");
}

TEST_F(ssc_timing, a_loop_matters_only_on_a_path) {
    GATE_DESIGN& d = m_design;
    const GATE_SIGNAL r = d.reg("r", m_pin, {m_clock});
    const GATE_SIGNAL loop = d.and_gate({m_pin, m_pin});
    // The gate now feeds itself, but its other input is the pin, so no clocked signal enters the
    // loop and the analysis still succeeds.
    GATE_DESIGN::connect(loop, 1, loop);
    const GATE_SIGNAL gate = d.and_gate({loop, r});
    const GATE_SIGNAL end = d.reg("end", gate, {m_clock});
    EXPECT_TRUE(analyse());
    EXPECT_EQ(at(end, CDB_SGATE_DFF::DATA), "450/1000");

    GATE_DESIGN::connect(loop, 0, r);
    EXPECT_FALSE(analyse());
    // The earlier success had filled both maps, so empty maps show that a failing analysis leaves
    // no old results behind.
    EXPECT_TRUE(m_slacks.empty());
    EXPECT_TRUE(m_requirements.empty());
}

TEST_F(ssc_timing, needs_a_clock_with_a_period_and_a_family_with_timing) {
    GATE_DESIGN& d = m_design;
    const auto can_run = [&] {
        bool unread = false;
        const bool can = sutil_ssc_can_run_timing_analysis_in_rom_inference(d.facade(), d.hierarchy());
        EXPECT_EQ(sutil_ssc_can_run_timing_analysis_in_sr_inference(d.facade(), d.hierarchy(), &unread), can);
        return can;
    };
    EXPECT_FALSE(can_run()) << "the clock drives nothing";
    d.reg("r", m_pin, {m_clock});
    EXPECT_TRUE(can_run());
    EXPECT_TRUE(analyse());
    // A period of 0 counts as having none, although the register is still clocked.
    sutil_set_clock_period(m_clock.driver(), 0);
    EXPECT_FALSE(can_run());
    EXPECT_FALSE(analyse());
}

TEST(ssc_timing_family, old_family_without_timing) {
    GATE_DESIGN d(DEV_FAMILY_65);
    const GATE_SIGNAL clock = d.input("clock");
    d.reg("r", clock, {clock});
    // With a register and a period in place, the family is what remains as the reason for the
    // refusal.
    sutil_set_clock_period(clock.driver(), 1000);
    EXPECT_FALSE(sutil_ssc_can_run_timing_analysis_in_rom_inference(d.facade(), d.hierarchy()));
}

TEST_F(ssc_timing, questions_about_one_terminal) {
    const GATE_SIGNAL r = m_design.reg("r", m_pin, {m_clock});
    const GATE_SIGNAL end = m_design.reg("end", r, {m_clock});
    ASSERT_TRUE(analyse());
    CDB_SGATE_ITERM* data = end.gate()->get_iterm(CDB_SGATE_DFF::DATA);  // slack 750
    EXPECT_TRUE(opt_timing_okay(data, m_slacks, 750));
    // The limit is inclusive: a slack of 750 satisfies 750 but not 751.
    EXPECT_FALSE(opt_timing_okay(data, m_slacks, 751));
    double ratio = 0;
    // The margin is taken from the slack, 750 - 800 = -50, but not from the ratio, which stays 750
    // / 1000.
    EXPECT_EQ(opt_get_slack(data, m_slacks, 800, &ratio), -50);
    EXPECT_FLOAT_EQ(ratio, 0.75);
    EXPECT_EQ(sutil_get_requirement(end.gate(), &m_requirements), 1000);

    CDB_SGATE_ITERM* unconstrained = r.gate()->get_iterm(CDB_SGATE_DFF::DATA);
    // An input without an entry has unlimited slack: it passes even INT_MAX, the 800 is not
    // subtracted from it, and its ratio of 1.01 lies above the 1.0 of a path with no delay.
    EXPECT_TRUE(opt_timing_okay(unconstrained, m_slacks, INT_MAX));
    EXPECT_EQ(opt_get_slack(unconstrained, m_slacks, 800, &ratio), INT_MAX);
    EXPECT_DOUBLE_EQ(ratio, 1.01);
    EXPECT_EQ(sutil_get_requirement(r.gate(), &m_requirements), INT_MAX);
    EXPECT_EQ(sutil_get_requirement(end.gate(), nullptr), INT_MAX);
}

}  // namespace
