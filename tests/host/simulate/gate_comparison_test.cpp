/*
 * Checks that comparing a design with its earlier self by simulation tells harmless edits from
 * harmful ones, above all when a memory block takes the place of gates. A comparison test builds a
 * GATE_DESIGN, constructs a GATE_SIMULATOR from its netlist, edits that same netlist and hands
 * both to find_difference(). The simulator has to come before the edit, because it stands for the
 * design as it was. An empty answer means no difference, and one that starts with
 * TOO_LITTLE_COMPARED refuses to judge.
 */
#include <gmock/gmock.h>

#include "host/gates/cdb_sgate_component.h"
#include "host/samples/gate_design.h"
#include "host/simulate/gate_simulator.h"
#include "host/simulate/gate_warnings.h"

namespace {

using testing::HasSubstr;
using testing::StartsWith;

TEST(find_difference, sees_what_an_edit_changed) {
    GATE_DESIGN d;
    const GATE_BUS a = d.inputs("a", 2);
    GATE_SIGNAL sum = d.xor_gate({a[0], a[1]});
    d.output("y", d.reg("q", sum, {d.input("clk")}));
    GATE_SIMULATOR before(d.netlist());
    EXPECT_EQ(find_difference(before, d.netlist()), "");

    // The same function in other gates, then another one.
    GATE_SIGNAL other = d.mux(a[0], a[1], !a[1]);
    // With a[0] as its select the mux gives a[1] or !a[1], which is the XOR again. Moving the
    // fanouts puts it in front of the register q.
    other.driver()->adopt_fanouts(sum.driver(), false);
    EXPECT_EQ(find_difference(before, d.netlist()), "");
    // Now both data inputs are a[1] and the select no longer matters. For a = 01 the earlier
    // design stores 1 and this one 0.
    d.connect(other, CDB_SGATE_MUX::DATA_1, a[1]);
    EXPECT_THAT(find_difference(before, d.netlist()),
                testing::MatchesRegex("y is . instead of . in cycle .*"));
}

TEST(find_difference, reaches_states_behind_enables_and_clears) {
    GATE_DESIGN d;
    GATE_CONTROLS controls = {d.input("clk"), d.input("en"), d.input("clr")};
    // The constant 1 reaches chain[5] after six enabled edges with no clear between them. A
    // comparison that never got that far would see 0 on both sides and miss the edit.
    const GATE_BUS chain = d.reg_chain("q", GATE_SIGNAL::vcc(), 6, controls);
    d.output("y", chain[5]);
    GATE_SIMULATOR before(d.netlist());
    d.connect(chain[5], CDB_SGATE_DFF::DATA, GATE_SIGNAL::gnd());
    EXPECT_THAT(find_difference(before, d.netlist()), HasSubstr("y is 0 instead of 1"));
}

// A memory block in place of a gate, fed by signals that are there already.
class MEMORY_BLOCK {
public:
    // The node goes into the netlist and is not deleted here, so the pointer from get_instance()
    // outlives this object, as convert() needs.
    MEMORY_BLOCK(GATE_DESIGN& d, const char* mode)
        : m_block(new CDB_SGATE_COMPONENT(CDB_SGATE_COMPONENT_ORVSYNCRAM)) {
        d.netlist()->add_node(m_block, true);
        set("OPERATION_MODE", mode);
    }

    void set(const std::string& parameter, const char* value) {
        m_block->set_parameter(parameter, std::string(value));
    }
    // The port is the upper case letter of the parameter names, "A" giving WIDTH_A and WIDTHAD_A,
    // whereas connect() takes whole port names in lower case.
    void set_shape(const std::string& port, int width, int address_width) {
        m_block->set_parameter("WIDTH_" + port, width);
        m_block->set_parameter("WIDTHAD_" + port, address_width);
    }
    void connect(const std::string& port, const GATE_BUS& bus) {
        for (size_t i = 0; i < bus.size(); ++i) bus[i].connect(m_block->make_port_iterm(port.c_str(), i));
    }
    const CDB_SGATE_COMPONENT* get_instance() const { return m_block; }
    // Hands the readers of each data bit to the same bit of an output port. The old driver is left
    // with nothing to drive.
    void replace(const GATE_BUS& data, const std::string& port) {
        for (size_t i = 0; i < data.size(); ++i) {
            m_block->make_port_oterm(port.c_str(), i)->adopt_fanouts(data[i].driver(), false);
        }
    }

private:
    CDB_SGATE_COMPONENT* m_block;
};

// Where the clocked part of a read sits: behind the data, behind the data of an asynchronous RAM
// with a registered write side, before the address, or in the gate's own read controls. The forms
// differ in what they show when a word is read and written at one edge.
enum READ_REGISTERS { BEHIND_DATA, BEHIND_DATA_OF_LATCHES, BEFORE_ADDRESS, IN_GATE };

// A RAM with one write and one read port as a gate, and as the memory block that may take its place.
class MEMORY {
public:
    MEMORY(READ_REGISTERS registers, CDB_RAM_READ_DURING_WRITE_BEHAVIOR behavior)
        : port{d.inputs("waddr", 3), d.inputs("data", 2),  d.input("we"),
               d.input("clk"),       d.inputs("raddr", 3), 2} {
        // The copy gets the registers, while port keeps the plain inputs for convert(). A block
        // fed from the registers would lag a cycle behind.
        GATE_RAM_PORT gate_port = port;
        if (registers == IN_GATE) gate_port.read_controls = {port.write_clock};
        if (registers == BEFORE_ADDRESS)
            gate_port.read_address = d.regs("a", port.read_address, {port.write_clock});
        if (registers == BEHIND_DATA_OF_LATCHES) {
            // Without a write clock the RAM writes while its enable is high. Registers on the
            // write signals let that begin just after the edge, so the read registers still catch
            // the old word.
            gate_port.write_address = d.regs("wa", port.write_address, {port.write_clock});
            gate_port.write_data = d.regs("wd", port.write_data, {port.write_clock});
            gate_port.write_enable = d.reg("we_q", port.write_enable, {port.write_clock});
            gate_port.write_clock = {};
            ram = d.asynchronous_ram("ram", gate_port);
        } else {
            ram = d.ram("ram", gate_port);
        }
        ram->set_read_during_write(CDB_RAM_PORT_A, CDB_RAM_PORT_A, behavior);
        q = d.read_data(ram);
        if (registers == BEHIND_DATA || registers == BEHIND_DATA_OF_LATCHES)
            q = d.regs("q", q, {port.write_clock});
        d.outputs("y", q);
    }

    // Puts a block of 8 words of 2 bits in place of the gate and its registers. This works once
    // per object, because the readers of q move to the block.
    GATE_BLOCKS convert(const char* mixed_port_mode, bool is_uninitialized = false) {
        MEMORY_BLOCK block(d, "DUAL_PORT");
        if (is_uninitialized) block.set("power_up_uninitialized", "true");
        block.set("READ_DURING_WRITE_MODE_MIXED_PORTS", mixed_port_mode);
        for (const char* name : {"A", "B"}) block.set_shape(name, 2, 3);
        block.connect("clock0", {port.write_clock});
        block.connect("wren_a", {port.write_enable});
        block.connect("address_a", port.write_address);
        block.connect("data_a", port.write_data);
        block.connect("address_b", port.read_address);
        block.replace(q, "q_b");
        // Nothing reads the old path any more, so the sweep can remove it. Work on ram belongs
        // before this call.
        d.netlist()->sweep();
        return {block.get_instance()};
    }

    // Must be declared before port: members are constructed in order of declaration, and port
    // takes its inputs from d.
    GATE_DESIGN d;
    CDB_SGATE_RAM* ram;

private:
    GATE_RAM_PORT port;
    GATE_BUS q;
};

// A gate set to old data makes a promise that a DONT_CARE block breaks with x; a gate that leaves
// the case open accepts either block. For the address register, let word 3 hold 01 and be written
// with 10 while it is read: after the edge the gate shows 10, an OLD_DATA block 01.
TEST(find_difference, counts_a_broken_promise_only_where_one_was_given) {
    constexpr auto OLD = CDB_RAM_READ_OLD_DATA, ANY = CDB_RAM_READ_DONT_CARE;
    struct {
        READ_REGISTERS registers;
        CDB_RAM_READ_DURING_WRITE_BEHAVIOR behavior;
        const char* mode;
        const char* expected;
    } const CASES[] = {
        {BEHIND_DATA, OLD, "OLD_DATA", ""},
        {BEHIND_DATA, OLD, "DONT_CARE", "y.* is x instead of .*"},
        {BEHIND_DATA, ANY, "DONT_CARE", ""},
        {BEHIND_DATA, ANY, "OLD_DATA", ""},
        {BEHIND_DATA_OF_LATCHES, OLD, "OLD_DATA", ""},
        {BEHIND_DATA_OF_LATCHES, ANY, "DONT_CARE", ""},
        // With its address in a register, the gate shows the new word right after the edge.
        {BEFORE_ADDRESS, OLD, "OLD_DATA", "y.* is [01] instead of .*"},
        {BEFORE_ADDRESS, ANY, "DONT_CARE", ""},
        {IN_GATE, OLD, "DONT_CARE", "y.* is x instead of .*"},
        {IN_GATE, ANY, "DONT_CARE", ""},
    };
    for (const auto& c : CASES) {
        MEMORY memory(c.registers, c.behavior);
        GATE_SIMULATOR before(memory.d.netlist());
        memory.convert(c.mode);
        // MatchesRegex() must match the whole text, so an empty pattern demands an empty answer.
        EXPECT_THAT(find_difference(before, memory.d.netlist()), testing::MatchesRegex(c.expected))
            << c.registers << c.behavior << c.mode;
    }
}

TEST(find_difference, lets_an_unsure_memory_be_unknown_but_not_wrong) {
    const std::pair<READ_REGISTERS, const char*> CASES[] = {{BEHIND_DATA, ""},
                                                            {BEFORE_ADDRESS, "y.* is [01] .*"}};
    for (const auto& [registers, expected] : CASES) {
        MEMORY memory(registers, CDB_RAM_READ_OLD_DATA);
        GATE_SIMULATOR before(memory.d.netlist());
        const GATE_BLOCKS unsure = memory.convert(registers == BEHIND_DATA ? "DONT_CARE" : "OLD_DATA");
        // The last argument lists memories that may be unknown where a value was promised. That
        // excuses the x of the DONT_CARE block, but not the definite old word of the OLD_DATA
        // block.
        EXPECT_THAT(find_difference(before, memory.d.netlist(), 4000, 0, {}, unsure),
                    testing::MatchesRegex(expected));
    }
}

TEST(find_difference, lets_an_uninitialized_block_begin_as_it_likes_only_where_nothing_was_stated) {
    constexpr bool STATED = true, OPEN = false;
    const std::tuple<bool, const char*, const char*> CASES[] = {
        {OPEN, "OLD_DATA", ""},
        {OPEN, "DONT_CARE", "y.* is x .*"},
        {STATED, "OLD_DATA", "y.* is 1 instead of 0 .*"}};
    for (const auto& [start, mode, expected] : CASES) {
        MEMORY memory(BEHIND_DATA, CDB_RAM_READ_OLD_DATA);
        // Writing out zeros turns the start into a promise that the block must keep. This has to
        // happen before the simulator is built.
        if (start == STATED) memory.d.set_contents(memory.ram, [](unsigned, unsigned) { return false; });
        GATE_SIMULATOR before(memory.d.netlist());
        memory.convert(mode, /*is_uninitialized=*/true);
        EXPECT_THAT(find_difference(before, memory.d.netlist()), testing::MatchesRegex(expected)) << mode;
    }
}

TEST(GATE_WARNINGS, excuse_only_the_memory_that_is_named_and_only_as_far_as_warned) {
    GATE_DESIGN d;
    GATE_BLOCKS blocks;
    // "mem" is also the end of "dmem", so looking for a block's name anywhere in a text would
    // excuse the wrong one.
    for (const char* name : {"mem", "dmem", "rom", "mram"}) {
        auto* block = new CDB_SGATE_COMPONENT(CDB_SGATE_COMPONENT_ORVSYNCRAM);
        d.netlist()->add_node(block, true);
        block->set_name(name);
        blocks.push_back(block);
    }
    GATE_WARNINGS warnings;
    for (const auto& [id, text] :
         {std::pair(276027, "RAM \"|dmem\" has two clocks"), std::pair(276022, "RAM \"|rom\" differs"),
          std::pair(276025, "RAM \"|mram\" shows no old data")}) {
        MSG_SINK::ENTRY message;
        message.id = id;
        message.text = text;
        warnings.note(message);
    }
    EXPECT_THAT(warnings.find_unsure(d.netlist()), testing::ElementsAre(blocks[1], blocks[3]));
    EXPECT_THAT(warnings.find_changed(d.netlist()), testing::ElementsAre(blocks[2]));
}

// Random inputs never give the key that opens the way to the output, while another output moves all the time.
TEST(find_difference, does_not_vouch_for_a_memory_behind_a_handshake) {
    GATE_DESIGN d;
    const GATE_SIGNAL clk = d.input("clk"), a = d.input("a");
    const GATE_SIGNAL stored = d.reg("stored", a, {clk});
    // With random bits all 40 key inputs are 1 about once in 2^40 cycles, so data stays 0 on both
    // sides.
    d.output("data", d.and_gate({stored, d.and_gate(d.inputs("key", 40))}));
    d.output("busy", d.reg("busy_q", a, {clk}));
    GATE_SIMULATOR before(d.netlist());

    MEMORY_BLOCK block(d, "SINGLE_PORT");
    block.set_shape("A", 1, 1);
    block.connect("clock0", {clk});
    // The block stores the opposite of what the register did, so an empty answer would pass a
    // wrong memory.
    block.connect("data_a", {!a});
    block.connect("wren_a", {GATE_SIGNAL::vcc()});
    block.replace({stored}, "q_a");
    EXPECT_THAT(find_difference(before, d.netlist()), StartsWith(TOO_LITTLE_COMPARED));
}

TEST(GATE_SIMULATOR, gives_0_to_input_bits_beyond_the_number) {
    GATE_DESIGN d;
    d.outputs("y", d.inputs("a", 66));
    GATE_SIMULATOR simulator(d.netlist());
    // The bus is wider than a 64-bit number. Shifting by 64 or more is undefined in C++, and where
    // the count wraps round, bits 64 and 65 would repeat the two ones of the 3.
    simulator.set_input("a", 3);
    EXPECT_EQ(simulator.get_output("y"), std::string(64, '0') + "11");
}

// The gate lets port B win when both write one word; a block leaves that open.
TEST(find_difference, expects_nothing_of_a_word_that_two_ports_write) {
    GATE_DESIGN d;
    const GATE_SIGNAL clk = d.input("clk");
    GATE_RAM_PORT ports[2];
    for (const int p : {0, 1}) {
        const std::string name = p == 0 ? "a" : "b";
        const GATE_BUS address = d.inputs(name + "_address", 3);
        ports[p] = {address, d.inputs(name + "_data", 2), d.input(name + "_we"), clk, address, 2};
    }
    CDB_SGATE_RAM* ram = d.ram("ram", ports[0], ports[1]);
    GATE_BUS q[2];
    for (const CDB_RAM_PORT_ENUM p : {CDB_RAM_PORT_A, CDB_RAM_PORT_B}) {
        const std::string name = p == CDB_RAM_PORT_A ? "qa" : "qb";
        ram->set_read_during_write(p, p, CDB_RAM_READ_NEW_DATA);
        ram->set_read_during_write(p, p == CDB_RAM_PORT_A ? CDB_RAM_PORT_B : CDB_RAM_PORT_A,
                                   CDB_RAM_READ_DONT_CARE);
        // The port enumerators index the same arrays as 0 and 1 in the loop below, so they must
        // have these values.
        q[p] = d.regs(name, d.read_data(ram, p), {clk});
        d.outputs(name + "_out", q[p]);
    }
    GATE_SIMULATOR before(d.netlist());

    MEMORY_BLOCK block(d, "BIDIR_DUAL_PORT");
    block.connect("clock0", {clk});
    for (const int p : {0, 1}) {
        const std::string name = p == 0 ? "a" : "b";
        block.set_shape(p == 0 ? "A" : "B", 2, 3);
        block.connect("address_" + name, ports[p].write_address);
        block.connect("data_" + name, ports[p].write_data);
        block.connect("wren_" + name, {ports[p].write_enable});
        block.replace(q[p], "q_" + name);
    }
    // If port A writes 01 and port B 10 to word 5 at one edge, the gate keeps 10, but nothing the
    // block then shows for that word may be reported.
    EXPECT_EQ(find_difference(before, d.netlist()), "");
}

// A block that nobody reads shows 0 for ever. That must not hide the rest of the design.
TEST(find_difference, waits_only_for_memories_that_an_output_depends_on) {
    GATE_DESIGN d;
    const GATE_SIGNAL clk = d.input("clk"), a = d.input("a");
    const GATE_SIGNAL stored = d.reg("stored", a, {clk}), q = d.reg("q", a, {clk});
    d.output("behind", d.reg("behind_q", d.xor_gate({stored, a}), {clk}));
    d.output("y", q);
    GATE_SIMULATOR before(d.netlist());

    MEMORY_BLOCK block(d, "SINGLE_PORT");
    block.set_shape("A", 1, 1);
    block.connect("clock0", {clk});
    block.connect("rden_a", {GATE_SIGNAL::gnd()});
    block.replace({stored}, "q_a");
    // The XOR now gets 0 for the stored bit, so "behind" does differ. It is not reported while the
    // block has shown nothing.
    EXPECT_THAT(find_difference(before, d.netlist()), StartsWith(TOO_LITTLE_COMPARED));
    d.connect(q, CDB_SGATE_DFF::DATA, !a);
    EXPECT_THAT(find_difference(before, d.netlist()), HasSubstr("y is"));
}

TEST(find_difference, lets_a_memory_differ_that_is_known_to) {
    GATE_DESIGN d;
    const GATE_SIGNAL clk = d.input("clk"), a = d.input("a"), one = GATE_SIGNAL::vcc();
    const GATE_SIGNAL stored = d.reg("stored", a, {clk}), q = d.reg("q", a, {clk});
    d.output("memory", stored);
    d.output("y", q);
    GATE_SIMULATOR before(d.netlist());

    MEMORY_BLOCK block(d, "SINGLE_PORT");
    block.set_shape("A", 1, 1);
    block.connect("clock0", {clk});
    block.connect("data_a", {!a});
    block.connect("wren_a", {one});
    block.replace({stored}, "q_a");
    EXPECT_THAT(find_difference(before, d.netlist()), HasSubstr("memory is"));
    // The fifth argument lists memories whose effects are ignored altogether. An output that does
    // not depend on them, such as y, still counts.
    EXPECT_EQ(find_difference(before, d.netlist(), 1000, 0, {block.get_instance()}), "");
    d.connect(q, CDB_SGATE_DFF::DATA, !a);
    EXPECT_THAT(find_difference(before, d.netlist(), 1000, 0, {block.get_instance()}), HasSubstr("y is"));
}

TEST(find_difference, says_when_there_was_nothing_to_compare) {
    GATE_DESIGN d;
    // ANY_VALUE gives no definite value to hold the other side to, and an empty answer would look
    // like success.
    auto* any = new CDB_SGATE_BUFFER(nullptr, CDB_SGATE_BUFFER::ANY_VALUE);
    d.netlist()->add_node(any, true);
    d.output("y", any);
    GATE_SIMULATOR before(d.netlist());
    EXPECT_THAT(find_difference(before, d.netlist()), StartsWith(TOO_LITTLE_COMPARED));
}

}  // namespace
