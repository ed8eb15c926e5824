/*
 * Checks that find_difference notices when an edited netlist no longer behaves as it did. A
 * GATE_SIMULATOR is built before the edit and serves as the reference; afterwards it is compared
 * with the changed netlist. An empty string means that no difference was found, and other text
 * names the output and the two values, or says that nothing could be compared.
 */
#include "host/gates/gate_functions.h"
#include "host/samples/gate_design.h"
#include "host/simulate/gate_simulator.h"

namespace {

using testing::HasSubstr;

TEST(find_difference, sees_what_an_edit_changed) {
    GATE_DESIGN d;
    const GATE_BUS a = d.inputs("a", 2);
    GATE_SIGNAL sum = d.xor_gate({a[0], a[1]});
    d.output("y", d.reg("q", sum, {d.input("clk")}));
    // The simulator must be built before any edit, as it stands for the old behaviour even after
    // the gates of the netlist have changed.
    GATE_SIMULATOR before(d.netlist());
    EXPECT_EQ(find_difference(before, d.netlist()), "");

    // The same function in other gates, then another one.
    GATE_SIGNAL other = d.mux(a[0], a[1], !a[1]);
    // With a[0] low the multiplexer gives a[1], with a[0] high it gives !a[1], which is the XOR
    // again.
    other.driver()->adopt_fanouts(sum.driver(), false);
    EXPECT_EQ(find_difference(before, d.netlist()), "");
    // Now both data inputs are a[1], so the result is wrong whenever a[0] is high.
    d.connect(other, CDB_SGATE_MUX::DATA_1, a[1]);
    EXPECT_THAT(find_difference(before, d.netlist()),
                testing::MatchesRegex("y is . instead of . in cycle .*"));
}

TEST(find_difference, reaches_states_behind_enables_and_clears) {
    GATE_DESIGN d;
    GATE_CONTROLS controls = {d.input("clk"), d.input("en"), d.input("clr")};
    const GATE_BUS chain = d.reg_chain("q", GATE_SIGNAL::vcc(), 6, controls);
    d.output("y", chain[5]);
    GATE_SIMULATOR before(d.netlist());
    // The constant 1 needs six enabled clock edges without a clear to reach y. Grounding the last
    // register shows only after that, so a comparison that ends early or clears too often would
    // miss it.
    d.connect(chain[5], CDB_SGATE_DFF::DATA, GATE_SIGNAL::gnd());
    EXPECT_THAT(find_difference(before, d.netlist()), HasSubstr("y is 0 instead of 1"));
}

// A RAM with registered outputs as a gate, and as the memory block that may take its place.
class MEMORY_BLOCK {
public:
    MEMORY_BLOCK() {
        const GATE_RAM_PORT port = {d.inputs("waddr", 3), d.inputs("data", 2),  d.input("we"),
                                    d.input("clk"),       d.inputs("raddr", 3), 2};
        ram = d.ram("ram", port);
        q = d.regs("q", d.read_data(ram), {port.write_clock});
        d.outputs("y", q);
    }

    // Builds the block beside the RAM, copies the RAM's input sources to it, and then hands it the
    // loads of the output registers. A reference simulator has to be made before this call, since
    // the old gates lose their readers here.
    void convert(const char* mixed_port_mode) {
        CDB_SGATE_COMPONENT* block =
            rtl_create_component_instance(nullptr, d.facade(), ram, CDB_SGATE_COMPONENT_ORVSYNCRAM, false);
        d.netlist()->add_node(block, true);
        // The sizes repeat those of the RAM in the constructor: 3 address bits give 8 words, each
        // of 2 bits.
        const std::pair<const char*, int> SIZES[] = {{"WIDTH_A", 2}, {"WIDTHAD_A", 3}, {"NUMWORDS_A", 8},
                                                     {"WIDTH_B", 2}, {"WIDTHAD_B", 3}, {"NUMWORDS_B", 8}};
        for (const auto& [name, value] : SIZES) rtl_set_component_int_parameter(block, nullptr, name, value);
        rtl_set_component_string_parameter(block, nullptr, "OPERATION_MODE", "DUAL_PORT");
        rtl_set_component_string_parameter(block, nullptr, "READ_DURING_WRITE_MODE_MIXED_PORTS",
                                           mixed_port_mode);
        auto connect = [&](DB_INPUT_PORT_TYPE from, const char* port, int bit) {
            rtl_connect_iterm_source_to_component(nullptr, ram->get_iterm_by_type(from, bit), block, port, 0,
                                                  1, bit);
        };
        connect(DB_PORT_A_WRITE_CLOCK, "clock0", 0);
        connect(DB_PORT_A_WRITE_ENABLE, "wren_a", 0);
        for (int i = 0; i < 3; ++i) connect(DB_PORT_A_WRITE_ADDRESS, "address_a", i);
        for (int i = 0; i < 3; ++i) connect(DB_PORT_A_READ_ADDRESS, "address_b", i);
        for (int i = 0; i < 2; ++i) connect(DB_PORT_A_WRITE_DATA, "data_a", i);
        for (int i = 0; i < 2; ++i) {
            // The block takes the loads of the register, not those of the RAM, because its own
            // output is to include that register stage.
            rtl_component_output_adopt_fanouts(nullptr, q[i].driver(), block, "q_b", 1, i);
            // Only after its loads have moved is the register an orphan. The null says that no
            // list of removed registers is wanted.
            opt_isolate_orphaned_gates_and_record_dffs(q[i].driver(), nullptr);
        }
        d.netlist()->sweep();
    }

    GATE_DESIGN d;
    CDB_SGATE_SYNCHRONOUS_RAM* ram;
    GATE_BUS q;
};

TEST(find_difference, counts_a_broken_promise_only_where_one_was_given) {
    // Old data promised and an undefined value delivered is a difference. The reverse is none:
    // where the RAM left the value open, a block that returns old data is as good as any.
    struct {
        CDB_RAM_READ_DURING_WRITE_BEHAVIOR behavior;
        const char* mode;
        const char* expected;
    } const CASES[] = {
        {CDB_RAM_READ_OLD_DATA, "OLD_DATA", ""},
        {CDB_RAM_READ_OLD_DATA, "DONT_CARE", " is x instead of "},
        {CDB_RAM_READ_DONT_CARE, "DONT_CARE", ""},
        {CDB_RAM_READ_DONT_CARE, "OLD_DATA", ""},
    };
    for (const auto& c : CASES) {
        MEMORY_BLOCK block;
        // The promise must be set before the simulator is built, for it belongs to the behaviour
        // that is taken as the reference.
        block.ram->set_read_during_write(CDB_RAM_PORT_A, CDB_RAM_PORT_A, c.behavior);
        GATE_SIMULATOR before(block.d.netlist());
        block.convert(c.mode);
        // If the old RAM still had readers, the comparison would partly check it against itself.
        ASSERT_EQ(block.ram->has_fanout(), false);
        const std::string difference = find_difference(before, block.d.netlist());
        // An empty expectation needs an exact comparison, since each string contains the empty
        // one.
        if (*c.expected) {
            EXPECT_THAT(difference, HasSubstr(c.expected)) << c.behavior << c.mode;
        } else {
            EXPECT_EQ(difference, "") << c.behavior << c.mode;
        }
    }
}

TEST(find_difference, says_when_there_was_nothing_to_compare) {
    GATE_DESIGN d;
    // The output has no definite value in either netlist. That must be reported in words, because
    // an empty result would pass for equality.
    auto* any = new CDB_SGATE_BUFFER(nullptr, CDB_SGATE_BUFFER::ANY_VALUE);
    d.netlist()->add_node(any, true);
    d.output("y", any);
    GATE_SIMULATOR before(d.netlist());
    EXPECT_THAT(find_difference(before, d.netlist()), HasSubstr("no output could be compared"));
}

}  // namespace
