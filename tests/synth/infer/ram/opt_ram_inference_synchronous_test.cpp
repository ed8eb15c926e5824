/*
 * Checks when an asynchronous RAM gate, or a LUTRAM cell, can take over the registers in front of
 * its write inputs without a change in behavior. A table of cases drives most tests: a fresh
 * fixture builds registers and port descriptions, the case's function alters them, and only then
 * is the gate made from what the ports hold. The netlist is simulated as it was before the search
 * and compared with what the search leaves, and again once the remaining RAM gates are turned into
 * logic. The retiming tests first run without their setting and then switch it on, so the order of
 * their statements matters.
 */
#include <gmock/gmock.h>

#include "host/common/cfg.h"
#include "host/gates/cdb_sgate_wysiwyg.h"
#include "synth/infer/infer_utility.h"
#include "tests/synth/infer/ram/ram_outcome.h"

namespace {

using DFF = CDB_SGATE_DFF;

// Runs this one search directly instead of the whole inference, so what a test sees in the netlist
// afterwards is the work of this step alone.
void find_sync_ram(RAM_DESIGN& d) {
    d.inferencer.find_sync_ram(d.elaborate_info(), d.netlist(), d.facade(), d.hierarchy(), &d.family_info);
}

// An asynchronous gate with registers at its write inputs; its parts can be changed before `run`.
struct LATCH_RAM {
    // Port A has 8 words of 4 bits and port B has 4 words of 8 bits, so both cover the same 32
    // bits at different widths.
    explicit LATCH_RAM(bool has_port_b = false) {
        a = make_port("a", 3, 4);
        if (has_port_b) b = make_port("b", 2, 8);
    }

    // Only the write side and the byte enables get registers. The read address comes straight from
    // pins, which keeps the read asynchronous.
    GATE_RAM_PORT make_port(const std::string& p, int address_bits, int width) {
        auto registered = [&](const std::string& name, int bits) {
            GATE_BUS pins = d.inputs(name + p, bits);
            // The first bit of each bus is inverted in front of its register, so an inversion at a
            // register's input has to survive the absorption.
            pins[0] = !pins[0];
            const GATE_BUS bus = d.regs("r" + name + p, pins, {clock});
            // Keeps every register within reach of connect_all, even after a case has put another
            // signal in its place at the port.
            registers.insert(registers.end(), bus.begin(), bus.end());
            return bus;
        };
        return {registered("wa", address_bits),
                registered("d", width),
                registered("we", 1)[0],
                {},
                d.inputs("ra" + p, address_bits),
                width,
                registered("be", 2)};
    }

    // Reaches the registers of both ports, whether or not a port still uses them.
    void connect_all(DFF::POSITION position, GATE_SIGNAL signal) {
        for (GATE_SIGNAL reg : registers) GATE_DESIGN::connect(reg, position, signal);
    }

    void clear_contents() {
        // Active only while all three pins are high, so the memory also gets time to hold data
        // between clears.
        const GATE_SIGNAL clear = d.and_gate(d.inputs("clear", 3));
        connect_all(DFF::CLEAR, clear);
        // The write enable registers get the clear at their second clear input and GND at the
        // first, so the search has to recognize it in either place. Without port B its write
        // enable is open and is skipped.
        for (GATE_SIGNAL we : {a.write_enable, b.write_enable}) {
            if (we.is_open()) continue;
            GATE_DESIGN::connect(we, DFF::CLEAR, GATE_SIGNAL::gnd());
            GATE_DESIGN::connect(we, DFF::CLEAR_2, clear);
        }
        clear_mode = 1;
    }

    // What the gate is afterwards, provided that the design works as before, also when rebuilt as logic.
    std::string run() {
        // The gate is made here and not in the constructor, because a case changes the ports, the
        // clear mode and the behavior in between.
        CDB_SGATE_RAM* gate = d.asynchronous_ram("mem", a, b);
        gate->set_clear_mode(clear_mode);
        gate->set_read_during_write(CDB_RAM_PORT_A, CDB_RAM_PORT_A, behavior);
        // The pattern differs from word to word, so a wrong address shows: word 0 has bits 0 and 3
        // set, word 1 has bit 2.
        if (has_contents)
            d.set_contents(gate, [](unsigned word, unsigned bit) { return (word + bit) % 3 == 0; });
        d.outputs("qa", GATE_DESIGN::read_data(gate));
        d.outputs("qb", GATE_DESIGN::read_data(gate, CDB_RAM_PORT_B));
        // Has to be set up before the search, since the search rewrites the netlist that this is
        // compared with.
        GATE_SIMULATOR before(d.netlist());
        find_sync_ram(d);
        const bool is_left = count_gates(d, CDB_SGATE_ASYNCHRONOUS_RAM_ENUM) > 0;
        if (!is_left) {
            EXPECT_EQ(find_difference(before, d.netlist(), 800), "");
        }
        // Conversion to logic is expected to be incomplete in just one situation: the gate is
        // still asynchronous and has initial contents.
        EXPECT_EQ(convert_to_logic(d), !is_left || !has_contents);
        // A difference is appended to the word, so the caller's comparison with the bare word
        // fails and shows the difference as well.
        return (is_left ? "asynchronous" : "synchronous") + find_difference(before, d.netlist(), 800);
    }

    // Must be declared before the clock, whose initializer already adds a pin to this design.
    RAM_DESIGN d;
    GATE_SIGNAL clock = d.input("clk");
    GATE_BUS registers;
    GATE_RAM_PORT a, b;
    int clear_mode = 0;
    CDB_RAM_READ_DURING_WRITE_BEHAVIOR behavior = OLD;
    bool has_contents = false;
};

// The change is a plain function pointer, so the lambdas in the tables cannot capture anything and
// work only on the fixture they are given.
struct CASE {
    const char* name;
    bool has_port_b;
    bool becomes_synchronous;
    void (*change)(LATCH_RAM&);
};

// Each case gets a fixture of its own, so no change carries over to the next, and the trace names
// the case that failed.
void expect_outcomes(const std::vector<CASE>& cases) {
    for (const CASE& c : cases) {
        SCOPED_TRACE(c.name);
        LATCH_RAM ram(c.has_port_b);
        c.change(ram);
        EXPECT_EQ(ram.run(), c.becomes_synchronous ? "synchronous" : "asynchronous");
    }
}

constexpr bool ONE_PORT = false, TWO_PORTS = true;

TEST(AsynchronousRam, AbsorbsItsWriteRegisters) {
    // The wider reads drop one of three address bits and double the width from 4 to 8, which still
    // covers 32 bits.
    expect_outcomes({
        {"plain", ONE_PORT, true, [](LATCH_RAM&) {}},
        {"two ports of two widths", TWO_PORTS, true, [](LATCH_RAM& r) { r.has_contents = true; }},
        {"new data", ONE_PORT, true, [](LATCH_RAM& r) { r.behavior = NEW; }},
        {"wider reads", ONE_PORT, true,
         [](LATCH_RAM& r) { r.a.read_address.pop_back(), r.a.read_width *= 2; }},
        {"a bit at GND", ONE_PORT, true, [](LATCH_RAM& r) { r.a.write_data[1] = GATE_SIGNAL::gnd(); }},
        {"clock enable", ONE_PORT, true, [](LATCH_RAM& r) { r.connect_all(DFF::ENABLE, !r.d.input("en")); }},
        {"contents clear", TWO_PORTS, true, [](LATCH_RAM& r) { r.clear_contents(), r.has_contents = true; }},
        {"register with another load", ONE_PORT, true,
         [](LATCH_RAM& r) { r.d.output("y", r.a.write_data[0]); }},
        {"never written", ONE_PORT, true,
         [](LATCH_RAM& r) {
             // Nothing is ever written, so write data without registers does no harm. The initial
             // contents matter here: the same idle port without them is expected to stay
             // asynchronous in the next test.
             r.a.write_enable = GATE_SIGNAL::gnd(), r.a.write_data = r.d.inputs("raw", 4),
             r.has_contents = true;
         }},
        {"only B writes", TWO_PORTS, true, [](LATCH_RAM& r) { r.a.write_enable = GATE_SIGNAL::gnd(); }},
    });
}

TEST(AsynchronousRam, StaysWhenItsRegistersWouldNotDoTheSameInside) {
    // Several cases are near twins of accepted ones. An enable on all registers is fine for one
    // port but not for two, and an enable on a single register is refused even for one port.
    expect_outcomes({
        {"raw write enable", ONE_PORT, false, [](LATCH_RAM& r) { r.a.write_enable = r.d.input("raw"); }},
        {"raw write enable at B", TWO_PORTS, false,
         [](LATCH_RAM& r) { r.b.write_enable = r.d.input("raw"); }},
        {"raw byte enable", ONE_PORT, false, [](LATCH_RAM& r) { r.a.byte_enables[1] = r.d.input("raw"); }},
        {"byte enables on another clock", ONE_PORT, false,
         [](LATCH_RAM& r) { r.a.byte_enables = r.d.regs("late", r.d.inputs("x", 2), {r.d.input("clk2")}); }},
        {"one register with an enable", ONE_PORT, false,
         [](LATCH_RAM& r) { GATE_DESIGN::connect(r.a.write_enable, DFF::ENABLE, r.d.input("en")); }},
        {"inverted data", ONE_PORT, false, [](LATCH_RAM& r) { r.a.write_data[2] = !r.a.write_data[2]; }},
        {"inverted write enable", ONE_PORT, false,
         [](LATCH_RAM& r) { r.a.write_enable = !r.a.write_enable; }},
        {"contents clear that B's registers lack", TWO_PORTS, false,
         [](LATCH_RAM& r) {
             // Gives the clear to the registers of both ports first; the lines below take it away
             // from B again, so only A's registers still follow the clear of the contents.
             r.clear_contents();
             // The write enable is handled apart from the buses because its clear sits at the
             // second clear input.
             GATE_DESIGN::connect(r.b.write_enable, DFF::CLEAR_2, GATE_SIGNAL::gnd());
             for (const GATE_BUS& bus : {r.b.write_address, r.b.write_data, r.b.byte_enables}) {
                 for (GATE_SIGNAL reg : bus) GATE_DESIGN::connect(reg, DFF::CLEAR, GATE_SIGNAL::gnd());
             }
         }},
        {"writes from power-up", ONE_PORT, false,
         [](LATCH_RAM& r) { set_power_up_one(r.a.write_enable.gate()); }},
        {"clear of the registers only", ONE_PORT, false,
         [](LATCH_RAM& r) { r.connect_all(DFF::CLEAR, r.d.input("clear")); }},
        {"contents clear, raw data", ONE_PORT, false,
         [](LATCH_RAM& r) { r.clear_contents(), r.a.write_data[0] = r.d.input("raw"); }},
        {"two ports that hold", TWO_PORTS, false,
         [](LATCH_RAM& r) { r.connect_all(DFF::ENABLE, r.d.input("en")); }},
        {"never written, no file", ONE_PORT, false,
         [](LATCH_RAM& r) { r.a.write_enable = GATE_SIGNAL::gnd(); }},
        {"file, only B writes, raw", TWO_PORTS, false,
         [](LATCH_RAM& r) {
             // Port A is idle, but B still writes, so B's one data bit without a register counts
             // and the gate has to stay.
             r.a.write_enable = GATE_SIGNAL::gnd(), r.b.write_data[0] = r.d.input("raw"),
             r.has_contents = true;
         }},
    });
}

TEST(AsynchronousRam, TakesTheContentsClearWhenForcedTo) {
    cfg_set_value("opt_force_ram_clear_content", "on");
    LATCH_RAM ram;
    // The fixture's clear mode is applied only in run, which is not used here, so the mode checked
    // below is not handed over by the test.
    ram.clear_contents();
    ram.d.outputs("q", GATE_DESIGN::read_data(ram.d.asynchronous_ram("mem", ram.a)));
    find_sync_ram(ram.d);
    const CDB_SGATE_SYNCHRONOUS_RAM* gate = infer_as_sync_ram(find_gate(ram.d, "mem"));
    // Stops the test here if no synchronous gate has the name, since the next lines dereference
    // the pointer.
    ASSERT_NE(gate, nullptr);
    EXPECT_EQ(gate->get_clear_mode(), 1);
    // The mode alone is not enough: the clear signal must also be connected to the new gate.
    EXPECT_NE(gate->get_iterm_by_type(DB_PORT_A_WRITE_CLEAR, 0)->get_source(), nullptr);
}

// Makes logic whose paths split and meet again, with inversions and a constant, and which feeds
// both data and address. With data bits 1, 0, 0 the shared gate gives 1 and the new bit 0 is 1 xor
// 1 = 0; while the shared gate gives 0, bit 0 equals bit 2.
void add_logic(LATCH_RAM& r) {
    GATE_BUS& data = r.a.write_data;
    // Reads bit 0 while it is still the register; the next line replaces it through the reference.
    const GATE_SIGNAL shared = r.d.and_gate({data[0], !data[1], GATE_SIGNAL::vcc()});
    data[0] = r.d.xor_gate({shared, r.d.or_gate({shared, data[2]})});
    r.a.write_address[0] = r.d.and_gate({r.a.write_address[0], !shared});
}

TEST(AsynchronousRam, RetimesRegistersThroughLogicWhenAskedTo) {
    // Must come before the setting is switched on, as it shows that the same logic is left alone
    // by default.
    expect_outcomes({{"not asked", ONE_PORT, false, add_logic}});
    cfg_set_value("opt_retime_mlab_inputs", "on");
    expect_outcomes({
        {"logic", ONE_PORT, true, add_logic},
        {"inversions on both sides", ONE_PORT, true,
         [](LATCH_RAM& r) {
             // Bit 0 is then inverted both before and after its register, bit 1 only after it.
             r.a.write_data[0] = !r.a.write_data[0], r.a.write_data[1] = !r.a.write_data[1];
         }},
        {"deep logic", ONE_PORT, true,
         [](LATCH_RAM& r) {
             GATE_SIGNAL& bit = r.a.write_data[0];
             // Each gate uses the previous one twice, so 100 gates make 2^100 paths. A search that
             // followed each path instead of visiting each gate once would not end.
             for (int i = 0; i < 100; ++i) bit = r.d.or_gate({bit, bit});
         }},
        {"with a file", ONE_PORT, false, [](LATCH_RAM& r) { add_logic(r), r.has_contents = true; }},
        {"pin in the logic", ONE_PORT, false,
         [](LATCH_RAM& r) {
             // The pin has no register that could move through the gate, so the logic cannot end
             // up in front of the registers.
             r.a.write_data[0] = r.d.and_gate({r.a.write_data[0], r.d.input("raw")});
         }},
        {"loop", ONE_PORT, false,
         [](LATCH_RAM& r) {
             GATE_SIGNAL& bit = r.a.write_data[0];
             // Names the same signal twice just to have a second input, which the next line
             // reconnects to close a loop through the OR gate. The search has to end on it and
             // refuse.
             bit = r.d.and_gate({bit, bit});
             GATE_DESIGN::connect(bit, 1, r.d.or_gate({bit, r.a.write_data[1]}));
         }},
        {"synchronous clear", ONE_PORT, false,
         [](LATCH_RAM& r) {
             // Only this data register has the synchronous clear, so the registers that feed the
             // logic do not agree in their controls.
             GATE_DESIGN::connect(r.a.write_data[1], DFF::SYNC_CLEAR, r.d.input("clear")), add_logic(r);
         }},
    });
}

// The write data of a LUTRAM cell is made of two registers. Answers whether it then comes straight from a
// register, provided that it is the same as before.
bool is_lutram_input_registered(GATE_SIGNAL (*make)(RAM_DESIGN&, GATE_SIGNAL, GATE_SIGNAL), bool has_clear) {
    RAM_DESIGN d;
    // Both registers share clock, enable and clear; a default signal stands for having no clear.
    const GATE_BUS r = d.regs("r", d.inputs("x", 2),
                              {d.input("clk"), d.input("en"), has_clear ? d.input("clear") : GATE_SIGNAL()});
    auto* cell = new CDB_SGATE_WYSIWYG_LUTRAM(nullptr);
    cell->set_name("cell");
    d.netlist()->add_node(cell, true);
    auto* input = new CDB_SGATE_ITERM(cell, DB_PORT_A_WRITE_DATA, 0);
    make(d, r[0], r[1]).connect(input);
    d.output("q", new CDB_SGATE_OTERM(cell));
    GATE_SIMULATOR before(d.netlist());
    find_sync_ram(d);
    EXPECT_EQ(find_difference(before, d.netlist(), 800), "");
    // An inversion between register and cell would still be logic, so it does not count as
    // registered.
    return sutil_is_a_dff(infer_get_driver(input)) && !input->is_inverted();
}

// The expectations follow from the first value of the new register, which is 0 after a clear.
// Where a clear or a stated power-up value fixes what the logic shows first, that value has to be
// 0 too.
TEST(LutramCell, GetsARegisterRightAtItsWriteInputsWhenAskedTo) {
    // Gives 0 and not 0 = 0 when both registers hold 0.
    const auto zero_at_first = [](RAM_DESIGN& d, GATE_SIGNAL a, GATE_SIGNAL b) {
        return d.and_gate({a, !b});
    };
    // Gives not (0 xor 0) = 1 when both registers hold 0.
    const auto one_at_first = [](RAM_DESIGN& d, GATE_SIGNAL a, GATE_SIGNAL b) { return !d.xor_gate({a, b}); };
    const auto stated_zero = [](RAM_DESIGN& d, GATE_SIGNAL a, GATE_SIGNAL b) {
        return set_power_up_zero(a.gate()), d.and_gate({a, b});
    };
    // The register powers up at 1, so the cell sees 0 at first.
    const auto inverted = [](RAM_DESIGN&, GATE_SIGNAL a, GATE_SIGNAL) {
        return set_power_up_one(a.gate()), !a;
    };
    const auto inverted_zero = [](RAM_DESIGN&, GATE_SIGNAL a, GATE_SIGNAL) {
        return set_power_up_zero(a.gate()), !a;
    };
    // No register feeds this gate, so there is nothing to move.
    const auto constant = [](RAM_DESIGN& d, GATE_SIGNAL, GATE_SIGNAL) {
        return d.and_gate({GATE_SIGNAL::vcc()});
    };
    EXPECT_FALSE(is_lutram_input_registered(zero_at_first, /*has_clear=*/false));

    cfg_set_value("opt_retime_mlab_inputs", "on");
    EXPECT_TRUE(is_lutram_input_registered(zero_at_first, /*has_clear=*/true));
    EXPECT_TRUE(is_lutram_input_registered(stated_zero, /*has_clear=*/false));
    // With no clear and no stated power-up value, nothing fixes the first value, so the 1 that two
    // zeros give is no obstacle.
    EXPECT_TRUE(is_lutram_input_registered(one_at_first, /*has_clear=*/false));
    // A clear now makes the logic show 1, while a single cleared register would show 0.
    EXPECT_FALSE(is_lutram_input_registered(one_at_first, /*has_clear=*/true));
    EXPECT_TRUE(is_lutram_input_registered(inverted, /*has_clear=*/false));
    // Power-up gives 0 but a clear gives 1, and one register cannot follow both when its clear
    // sets it to 0.
    EXPECT_FALSE(is_lutram_input_registered(inverted, /*has_clear=*/true));
    // The stated 0 becomes 1 behind the inversion, which fixes the first value at 1.
    EXPECT_FALSE(is_lutram_input_registered(inverted_zero, /*has_clear=*/false));
    EXPECT_FALSE(is_lutram_input_registered(constant, /*has_clear=*/false));
}

}  // namespace
