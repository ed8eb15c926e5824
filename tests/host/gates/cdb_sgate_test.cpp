/*
 * Exercises single terminals and gates of the netlist: what an input reports as its source, how an
 * output orders its loads, how a gate gets its name and which terminals a RAM is born with. The
 * tests build gates with GATE_DESIGN or construct them directly, then call the gate classes
 * without any optimizer in between. The load test keeps plain vectors beside the netlist as a
 * model and compares the two after each random step.
 */
#include "host/gates/cdb_sgate.h"

#include <gtest/gtest.h>

#include <random>

#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "host/samples/gate_design.h"

namespace {

TEST(CDB_SGATE_ITERM, is_unconnected_constant_or_driven) {
    GATE_DESIGN d;
    CDB_SGATE_OTERM* driver = d.input("a").driver();
    CDB_SGATE_ITERM* iterm = d.and_gate({GATE_SIGNAL()}).gate()->get_iterm(0);
    // Reads the terminal afresh on each call, so one comparison checks all four flags together. A
    // constant counts as connected although its source is not the driver.
    auto state = [&] {
        return std::vector<bool>{iterm->is_connected(), iterm->get_source() == driver, iterm->is_gnd(),
                                 iterm->is_vcc()};
    };
    const std::vector<bool> UNCONNECTED = {false, false, false, false};
    const std::vector<bool> DRIVEN = {true, true, false, false};
    const std::vector<bool> GND = {true, false, true, false};
    const std::vector<bool> VCC = {true, false, false, true};

    EXPECT_EQ(state(), UNCONNECTED);
    driver->insert_fanout(iterm);
    EXPECT_EQ(state(), DRIVEN);
    // Tying a driven terminal to ground must also take it off the driver's load list, so the count
    // below falls from 1 to 0.
    iterm->set_gnd();
    EXPECT_EQ(state(), GND);
    EXPECT_EQ(driver->get_fanout_count(), 0u);
    iterm->disconnect_from_source(2);
    EXPECT_EQ(state(), GND) << "a constant has no source to leave";
    driver->insert_fanout(iterm);
    EXPECT_EQ(state(), DRIVEN);
    EXPECT_TRUE(iterm->is_inverted()) << "left by GND, for the caller to clear";
    iterm->disconnect_from_source(2);
    EXPECT_EQ(state(), UNCONNECTED);
    iterm->set_vcc();
    EXPECT_EQ(state(), VCC);
}

// Loads come and go between outputs while they are read in every order.
TEST(CDB_SGATE_OTERM, keeps_loads_in_the_order_of_connecting) {
    GATE_DESIGN d;
    // The fixed seed gives the same sequence in each run, so the step number in a failure message
    // can be reached again.
    std::mt19937 random(1);
    const GATE_BUS drivers = d.inputs("a", 3);
    std::vector<CDB_SGATE_ITERM*> loads;
    for (int i = 0; i < 20; ++i) loads.push_back(d.and_gate({GATE_SIGNAL()}).gate()->get_iterm(0));

    std::vector<std::vector<CDB_SGATE_ITERM*>> expected(3);
    for (int step = 0; step < 20000; ++step) {
        CDB_SGATE_ITERM* load = loads[random() % loads.size()];
        const size_t to = random() % 3;
        const int action = random() % 50;
        // About one step in fifty moves a whole load list. Of the other values, 1 to 19 disconnect
        // one load and 20 to 49 connect it.
        if (action == 0) {
            // Source and target differ for all three values: 0 takes from 1, 1 from 2, and 2 from
            // 0.
            const size_t from = (to + 1) % 3;
            drivers[to].driver()->adopt_fanouts(drivers[from].driver(), false);
            expected[to].insert(expected[to].end(), expected[from].begin(), expected[from].end());
            expected[from].clear();
        } else {
            // insert_fanout takes a load away from its former driver, so the model erases it
            // everywhere first. Connecting x again to a driver with loads {x, y} therefore gives
            // {y, x}.
            for (auto& list : expected) std::erase(list, load);
            if (action < 20) {
                load->disconnect_from_source(2);
            } else {
                drivers[to].driver()->insert_fanout(load);
                expected[to].push_back(load);
            }
        }
        const CDB_SGATE_OTERM* oterm = drivers[random() % 3].driver();
        const auto& list = expected[oterm == drivers[0].driver() ? 0 : oterm == drivers[1].driver() ? 1 : 2];
        ASSERT_EQ(oterm->get_fanout_count(), list.size());
        // An index equal to the count must give null, which for an empty list means index 0.
        ASSERT_EQ(oterm->get_fanout(list.size()), nullptr);
        if (list.empty()) continue;
        // Reading at random places between edits makes the lookup jump back and forth, so a
        // position left over from an earlier read would show up as a wrong load.
        const size_t i = random() % list.size();
        ASSERT_EQ(oterm->get_fanout(i), list[i]) << "step " << step;
    }
}

TEST(CDB_SGATE_NODE, takes_its_own_name_from_the_instance_name_once) {
    GATE_DESIGN d;
    HDB_NAMESPACE* names = d.facade()->get_namespace();
    const std::string top = names->get_root()->get_hpath_to_root();

    CDB_SGATE_NODE* dff = d.reg("u1|r[3]", {}, {}).gate();
    EXPECT_STREQ(dff->get_name(), "r[3]");
    EXPECT_EQ(dff->get_string_hpath(), top + "|u1|r[3]");

    CDB_SGATE_NODE* mux = d.mux({}, {}, {}).gate();
    mux->set_name("m");
    EXPECT_EQ(mux->get_string_hpath(), top + "|m");
    // A gate that already has a name keeps it when an instance name arrives later, but its path
    // then follows the instance name.
    mux->set_instance_name(names->get_name("u2|other"));
    EXPECT_STREQ(mux->get_name(), "m");
    EXPECT_EQ(mux->get_string_hpath(), top + "|u2|other");
}

TEST(CDB_SGATE_RAM, has_all_terminals_idle_from_the_start) {
    // The first four numbers are port A's read address, write address, read data and write data
    // widths. Both shapes hold the same bits: 16 words of 8 and 8 words of 16 are 128 each. The
    // last two are the byte enable widths.
    const CDB_SGATE_SYNCHRONOUS_RAM ram("ram", 4, 3, 8, 16, 5, 5, 4, 4, 2, 1);
    struct {
        DB_INPUT_PORT_TYPE port;
        unsigned width;
        bool idle;
    } const INPUTS[] = {
        {DB_PORT_A_WRITE_DATA, 16, false},      {DB_PORT_B_WRITE_DATA, 4, false},
        {DB_PORT_A_BYTE_ENABLE, 2, true},       {DB_PORT_B_BYTE_ENABLE, 1, true},
        {DB_PORT_A_WRITE_ADDRESS, 3, false},    {DB_PORT_B_WRITE_ADDRESS, 5, false},
        {DB_PORT_A_READ_ADDRESS, 4, false},     {DB_PORT_B_READ_ADDRESS, 5, false},
        {DB_PORT_A_WRITE_ENABLE, 1, false},     {DB_PORT_B_WRITE_ENABLE, 1, false},
        {DB_PORT_A_WRITE_CLOCK, 1, false},      {DB_PORT_B_WRITE_CLOCK, 1, false},
        {DB_PORT_A_READ_CLOCK_ENABLE, 1, true}, {DB_PORT_B_READ_CLOCK_ENABLE, 1, true},
        {DB_PORT_A_READ_CLEAR, 1, false},       {DB_PORT_B_READ_CLEAR, 1, false},
    };
    for (const auto& input : INPUTS) {
        for (unsigned i = 0; i < input.width; ++i) {
            const CDB_SGATE_ITERM* iterm = ram.get_iterm_by_type(input.port, i);
            ASSERT_NE(iterm, nullptr) << input.port;
            EXPECT_EQ(iterm->get_port_type(), input.port);
            EXPECT_EQ(input.idle ? iterm->is_vcc() : iterm->is_gnd(), true) << input.port;
        }
        EXPECT_EQ(ram.get_iterm_by_type(input.port, input.width), nullptr) << input.port;
    }
    EXPECT_NE(ram.get_oterm_by_type(DB_PORT_A_DATA_OUT, 7), nullptr);
    EXPECT_EQ(ram.get_oterm_by_type(DB_PORT_A_DATA_OUT, 8), nullptr);
    // Outputs are numbered through port A first: its 8 bits take 0 to 7, so port B starts at 8.
    EXPECT_EQ(ram.get_oterm_by_type(DB_PORT_B_DATA_OUT, 0), ram.get_oterm(8));
    EXPECT_EQ(ram.get_actual_read_depth(), 16u);
    EXPECT_EQ(ram.get_actual_write_depth(), 8u);

    const CDB_SGATE_ASYNCHRONOUS_RAM latches("ram", 4, 4, 8, 8, 0, 0);
    EXPECT_EQ(latches.get_iterm_by_type(DB_PORT_A_WRITE_CLOCK, 0), nullptr);
    // The sum is 18: 8 data bits, two addresses of 4 bits and two write enables, with no terminal
    // for a clock.
    EXPECT_EQ(latches.get_iterm_count(), 8u + 4 + 4 + 1 + 1) << "each port has a write enable";
}

}  // namespace
