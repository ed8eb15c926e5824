/*
 * Builds small circuits around a memory, a ROM or a shift register, and lists them in a table with
 * what is expected of them: found, or a near miss. A builder meets its surroundings through a
 * GATE_SITE, whose widths it may change and whose pin functions can be replaced. Alone, a sample
 * gets pins of its own; FILLER replaces the functions, so that the same builder works amid random
 * logic. FILLER alternates logic and samples until the design is large enough, then gives outputs
 * to unread signals. Its choices come from one generator, so the order of the calls shapes the
 * result.
 */
#include "host/samples/gate_samples.h"

#include <algorithm>
#include <optional>
#include <random>

#include "host/common/hdb.h"
#include "host/synth/ssc_timing.h"
#include "host/synth/sutil_device.h"

// By default the functions make pins named after the sample. They hold the design by reference, so
// it must outlive the site, but they copy the name. This other_clock makes a pin at each call, so
// a builder should call it once.
GATE_SITE::GATE_SITE(GATE_DESIGN& design, const std::string& name, GATE_SIGNAL clock)
    : design(design),
      name(name),
      clock(clock),
      other_clock([&design, name] { return design.input(name + "_other_clock"); }),
      inputs([&design, name](const std::string& port, int width) {
          return design.inputs(name + "_" + port, width);
      }),
      outputs([&design, name](const std::string& port, const GATE_BUS& data) {
          design.outputs(name + "_" + port, data);
      }) {}

static std::string numbered(const std::string& stem, size_t number) {
    return stem + std::to_string(number);
}

namespace {

// What sample memories hold at first.
bool content_bit(unsigned word, unsigned bit) {
    // The sum wraps at 32 bits and its bit 16 is the content. Word 1, bit 0 gives 2654435761 >> 16
    // = 40503, which is odd, so a 1; word 0, bit 1 gives 40503 >> 16 = 0. Memory files and
    // constant multiplexers both use this function, so the two kinds of ROM hold equal data at
    // equal sizes.
    return (word * 2654435761u + bit * 40503u) >> 16 & 1;
}

// The signal must come from a register, since the cast is unchecked. A start at 0 is the known
// flag without the value flag, which is not the same as saying nothing.
void state_power_up(GATE_SIGNAL reg, bool value) {
    static_cast<CDB_SGATE_DFF*>(reg.gate())
        ->set_power_up_flags(CDB_SGATE_DFF::POWER_UP_KNOWN | (value ? CDB_SGATE_DFF::POWER_UP_VALUE : 0));
}

// RAM gates

GATE_RAM_PORT write_port(GATE_SITE& s, const std::string& prefix = "") {
    // The read side stays empty, for the caller to fill in or to leave idle.
    GATE_RAM_PORT port;
    port.write_address = s.inputs(prefix + "write_address", s.address_width);
    // FILLER tells data from addresses and controls by the word "data" in the port's name, so
    // these names matter beyond the pins.
    port.write_data = s.inputs(prefix + "data", s.data_width);
    port.write_enable = s.input(prefix + "write_enable");
    port.write_clock = s.clock;
    return port;
}

// Reads at an address of its own, so a write and a read can go to different words in the same
// clock.
GATE_RAM_PORT read_write_port(GATE_SITE& s, const std::string& prefix = "") {
    GATE_RAM_PORT port = write_port(s, prefix);
    port.read_address = s.inputs(prefix + "read_address", s.address_width);
    port.read_width = s.data_width;
    return port;
}

// The read address is made of the same signals as the write address, not of a second set of pins.
// That is what makes this a single port.
GATE_RAM_PORT one_address_port(GATE_SITE& s, const std::string& prefix = "") {
    GATE_RAM_PORT port = write_port(s, prefix);
    port.read_address = port.write_address;
    port.read_width = s.data_width;
    return port;
}

// The registers stand outside the RAM gate, and so do the enable or clear that a sample wants.
// Callers leave the clock open, as it is overwritten here.
void register_outputs(GATE_SITE& s, CDB_SGATE_RAM* ram, GATE_CONTROLS controls = {}) {
    controls.clock = s.clock;
    s.outputs("q", s.design.regs(s.name + "_q", GATE_DESIGN::read_data(ram), controls));
}

void simple_dual_port(GATE_SITE& s) {
    register_outputs(s, s.design.ram(s.name, read_write_port(s)));
}

void single_port(GATE_SITE& s) {
    CDB_SGATE_RAM* ram = s.design.ram(s.name, one_address_port(s));
    ram->set_read_during_write(CDB_RAM_PORT_A, CDB_RAM_PORT_A, CDB_RAM_READ_DONT_CARE);
    register_outputs(s, ram);
}

// The register is on the read address, inside the gate, and the outputs have none. A read still
// takes one clock, but the register is in another place than in simple_dual_port().
void registered_address(GATE_SITE& s) {
    GATE_RAM_PORT port = read_write_port(s);
    port.read_controls = {s.clock};
    s.outputs("q", GATE_DESIGN::read_data(s.design.ram(s.name, port)));
}

void read_enable(GATE_SITE& s) {
    register_outputs(s, s.design.ram(s.name, read_write_port(s)), {{}, s.input("read_enable")});
}

void output_clear(GATE_SITE& s) {
    register_outputs(s, s.design.ram(s.name, read_write_port(s)), {{}, {}, s.input("clear")});
}

// Like output_clear(), but the clear waits for the clock. The table lists it as a miss, with the
// same reason as a read that has no register.
void output_sync_clear(GATE_SITE& s) {
    register_outputs(s, s.design.ram(s.name, read_write_port(s)), {{}, {}, {}, s.input("clear")});
}

// Writes follow the other clock while the output registers stay on the site's own, so the two
// sides of the memory are in different clock domains.
void two_clocks(GATE_SITE& s) {
    GATE_RAM_PORT port = read_write_port(s);
    port.write_clock = s.other_clock();
    register_outputs(s, s.design.ram(s.name, port));
}

void odd_depth(GATE_SITE& s) {
    CDB_SGATE_RAM* ram = s.design.ram(s.name, read_write_port(s));
    // Not a power of two: six address bits give 64 - 3 = 61 words, and the last three addresses
    // have none.
    const unsigned depth = (1u << s.address_width) - 3;
    ram->set_actual_read_depth(depth);
    ram->set_actual_write_depth(depth);
    register_outputs(s, ram);
}

// As front ends build it: a copy of the memory for each reader.
void two_read_ports(GATE_SITE& s) {
    GATE_RAM_PORT port = write_port(s);
    port.read_width = s.data_width;
    for (const std::string reader : {"a", "b"}) {
        // Only the read address changes between the rounds. Both copies keep the same write side,
        // and so the same contents.
        port.read_address = s.inputs(reader + "_read_address", s.address_width);
        const GATE_BUS data = GATE_DESIGN::read_data(s.design.ram(s.name + "_" + reader, port));
        s.outputs("q" + reader, s.design.regs(s.name + "_q" + reader, data, {s.clock}));
    }
}

void byte_enables(GATE_SITE& s) {
    // Fixed, whatever the site asks for, since the two enables below stand for one byte each.
    s.data_width = 16;
    GATE_RAM_PORT port = read_write_port(s);
    port.byte_enables = s.inputs("byte_enable", 2);
    register_outputs(s, s.design.ram(s.name, port));
}

void mixed_widths(GATE_SITE& s) {
    GATE_RAM_PORT port = write_port(s);
    // One address bit less and twice the width keep the number of bits: 32 words of 8 are read as
    // 16 words of 16.
    port.read_address = s.inputs("read_address", s.address_width - 1);
    port.read_width = 2 * s.data_width;
    register_outputs(s, s.design.ram(s.name, port));
}

void initial_contents(GATE_SITE& s) {
    s.address_width = std::min(s.address_width, 6);  // old families make registers of it
    CDB_SGATE_RAM* ram = s.design.ram(s.name, read_write_port(s));
    s.design.set_contents(ram, content_bit);
    register_outputs(s, ram);
}

// The word that is being written goes past the memory.
void bypass(GATE_SITE& s) {
    // With one address, a write goes to the very word that is being read. The write enable alone
    // can therefore choose the new data, and no addresses have to be compared.
    const GATE_RAM_PORT port = one_address_port(s);
    GATE_BUS data = GATE_DESIGN::read_data(s.design.ram(s.name, port));
    for (size_t i = 0; i < data.size(); ++i)
        data[i] = s.design.mux(port.write_enable, data[i], port.write_data[i]);
    s.outputs("q", s.design.regs(s.name + "_q", data, {s.clock}));
}

// Write registers in front of a gate that has none.
void asynchronous_gate(GATE_SITE& s) {
    GATE_RAM_PORT port = read_write_port(s);
    // Address, data and enable are delayed together by one clock. If one were left out, a write
    // would pair values from different clocks.
    port.write_address = s.design.regs(s.name + "_write_address", port.write_address, {s.clock});
    port.write_data = s.design.regs(s.name + "_data", port.write_data, {s.clock});
    port.write_enable = s.design.reg(s.name + "_write_enable", port.write_enable, {s.clock});
    // Takes out the clock that write_port() put in: here it belongs to the registers and not to
    // the gate.
    port.write_clock = {};
    register_outputs(s, s.design.asynchronous_ram(s.name, port));
}

void small_in_logic_cells(GATE_SITE& s) {
    // At most 32 words, also when the site is larger. The outputs have no registers, yet the table
    // expects this memory to be found; unlike unregistered_read(), it asks for the MLAB style and
    // doesn't care about reads during writes.
    s.address_width = std::min(s.address_width, 5);
    CDB_SGATE_RAM* ram = s.design.ram(s.name, read_write_port(s));
    ram->set_read_during_write(CDB_RAM_PORT_A, CDB_RAM_PORT_A, CDB_RAM_READ_DONT_CARE);
    ram->get_instance_name()->set_option(ACF_RAMSTYLE, ACF_VALUE_MLAB);
    s.outputs("q", GATE_DESIGN::read_data(ram));
}

// What a port reads while it writes is the caller's choice; what it reads while the other port
// writes is left open. The outputs of both ports are registered on the site's clock, as qa and qb.
void add_true_dual_port(GATE_SITE& s, const GATE_RAM_PORT& a, const GATE_RAM_PORT& b,
                        CDB_RAM_READ_DURING_WRITE_BEHAVIOR own_port) {
    CDB_SGATE_RAM* ram = s.design.ram(s.name, a, b);
    for (CDB_RAM_PORT_ENUM port : {CDB_RAM_PORT_A, CDB_RAM_PORT_B}) {
        const CDB_RAM_PORT_ENUM other = port == CDB_RAM_PORT_A ? CDB_RAM_PORT_B : CDB_RAM_PORT_A;
        ram->set_read_during_write(port, port, own_port);
        ram->set_read_during_write(port, other, CDB_RAM_READ_DONT_CARE);
        const std::string name = port == CDB_RAM_PORT_A ? "qa" : "qb";
        s.outputs(name, s.design.regs(s.name + "_" + name, GATE_DESIGN::read_data(ram, port), {s.clock}));
    }
}

void true_dual_port(GATE_SITE& s) {
    add_true_dual_port(s, one_address_port(s, "a_"), one_address_port(s, "b_"), CDB_RAM_READ_NEW_DATA);
}

// Near misses.
void old_data_at_both_ports(GATE_SITE& s) {
    add_true_dual_port(s, one_address_port(s, "a_"), one_address_port(s, "b_"), CDB_RAM_READ_OLD_DATA);
}

// Separate read and write addresses at both ports make four, against two in true_dual_port().
void four_addresses(GATE_SITE& s) {
    add_true_dual_port(s, read_write_port(s, "a_"), read_write_port(s, "b_"), CDB_RAM_READ_NEW_DATA);
}

// Neither the address nor the output is registered, so the read takes no clock at all.
void unregistered_read(GATE_SITE& s) {
    s.outputs("q", GATE_DESIGN::read_data(s.design.ram(s.name, read_write_port(s))));
}

void contents_clear(GATE_SITE& s) {
    CDB_SGATE_RAM* ram = s.design.ram(s.name, read_write_port(s));
    ram->set_clear_mode(RAM_CONTENTS_HAVE_CLEAR);
    // This clear goes to the memory itself, not to the output registers as in output_clear().
    s.input("clear").connect(ram->get_iterm_by_type(DB_PORT_A_WRITE_CLEAR, 0));
    register_outputs(s, ram);
}

// Four words of four bits, 16 bits in all. The widths have to be set before simple_dual_port()
// reads them.
void too_small(GATE_SITE& s) {
    s.address_width = 2;
    s.data_width = 4;
    simple_dual_port(s);
}

void kept_in_logic(GATE_SITE& s) {
    CDB_SGATE_RAM* ram = s.design.ram(s.name, read_write_port(s));
    // Apart from this option the circuit is that of simple_dual_port(), so the option alone makes
    // it a miss.
    ram->get_instance_name()->set_option(ACF_RAMSTYLE, ACF_VALUE_LOGIC);
    register_outputs(s, ram);
}

// Register banks

// One register for each bit, a decoder that chooses the word to be written, and a multiplexer for each output.
// A register that is not written has its clock disabled, or holds its value through a multiplexer.
struct BANK {
    // Makes the write side only. The read side comes with read(), so a near miss can alter the
    // bank in between: a change to the words vector reaches just the multiplexers, while connect()
    // changes the registers themselves.
    explicit BANK(GATE_SITE& s, bool has_hold_multiplexers = false) : port(read_write_port(s)) {
        const GATE_BUS chosen = s.design.decoder(s.name + "_decoder", port.write_address);
        for (size_t w = 0; w < chosen.size(); ++w) {
            GATE_SIGNAL enable = port.write_enable;
            // Without hold multiplexers, a word is enabled when the address chooses it and the
            // write enable is up. With them, the write enable goes to the words alike and the
            // multiplexers below tell them apart.
            if (!has_hold_multiplexers) enable = s.design.and_gate({chosen[w], enable});
            words.push_back(s.design.regs(numbered(s.name + "_word", w), port.write_data, {s.clock, enable}));
            for (int i = 0; i < s.data_width && has_hold_multiplexers; ++i) {
                const GATE_SIGNAL bit = words[w][i];
                // A register must exist before its output can feed its own multiplexer, so it was
                // made with the plain write data, and that input is replaced here. A word that
                // isn't chosen gets its own bit back through data_0.
                GATE_DESIGN::connect(bit, CDB_SGATE_DFF::DATA,
                                     s.design.mux(chosen[w], bit, port.write_data[i]));
            }
        }
    }

    // The multiplexer for output i gathers bit i of the words in their order, so the read address
    // is an index into words.
    GATE_BUS read(GATE_SITE& s) const {
        GATE_BUS data;
        for (int i = 0; i < s.data_width; ++i) {
            GATE_BUS bits;
            for (const GATE_BUS& word : words) bits.push_back(word[i]);
            data.push_back(s.design.wide_mux(numbered(s.name + "_mux", i), port.read_address, bits));
        }
        return data;
    }

    void register_outputs(GATE_SITE& s) const {
        s.outputs("q", s.design.regs(s.name + "_q", read(s), {s.clock}));
    }

    GATE_RAM_PORT port;
    std::vector<GATE_BUS> words;
};

void register_bank(GATE_SITE& s) {
    BANK(s).register_outputs(s);
}

// Declared to start at 0, which the blocks of some families can't promise.
void register_bank_with_hold(GATE_SITE& s) {
    const BANK bank(s, true);
    for (const GATE_BUS& word : bank.words) {
        for (GATE_SIGNAL bit : word) state_power_up(bit, false);
    }
    bank.register_outputs(s);
}

// Near misses.
void bank_with_unregistered_read(GATE_SITE& s) {
    // The bank is a temporary and may go at once: its gates are in the design, and read() returns
    // copies of the signals.
    s.outputs("q", BANK(s).read(s));
}

void bank_with_swapped_words(GATE_SITE& s) {
    BANK bank(s);
    // The registers are written as before and only the multiplexers see the new order: what is
    // written at address 1 is read at address 2.
    std::swap(bank.words[1], bank.words[2]);
    bank.register_outputs(s);
}

void bank_with_cleared_word(GATE_SITE& s) {
    BANK bank(s);
    const GATE_SIGNAL clear = s.input("clear");
    // One word gets a clear that the others lack, so the bank can't be treated as uniform. Word 3
    // exists only with two address bits or more.
    for (GATE_SIGNAL bit : bank.words[3]) GATE_DESIGN::connect(bit, CDB_SGATE_DFF::CLEAR, clear);
    bank.register_outputs(s);
}

void bank_with_inverted_word(GATE_SITE& s) {
    BANK bank(s);
    // Taken by reference, so that the vector changes. The registers store the plain value and the
    // multiplexers read it inverted.
    for (GATE_SIGNAL& bit : bank.words[3]) bit = !bit;
    bank.register_outputs(s);
}

// ROMs

GATE_BUS constant_multiplexers(GATE_SITE& s) {
    // A ROM without storage: for each data bit a multiplexer over constants, one for each address.
    // Three address bits make eight constants a bit.
    const GATE_BUS address = s.inputs("address", s.address_width);
    GATE_BUS data;
    for (int i = 0; i < s.data_width; ++i) {
        GATE_BUS words;
        for (int w = 0; w < 1 << s.address_width; ++w) {
            words.push_back(GATE_SIGNAL::constant(content_bit(w, i)));
        }
        data.push_back(s.design.wide_mux(numbered(s.name + "_rom", i), address, words));
    }
    return data;
}

void rom_of_multiplexers(GATE_SITE& s) {
    s.outputs("q", s.design.regs(s.name + "_q", constant_multiplexers(s), {s.clock}));
}

void rom_gate(GATE_SITE& s) {
    // The write side stays empty, so the contents set below are what the gate reads for good.
    GATE_RAM_PORT port;
    port.read_address = s.inputs("address", s.address_width);
    port.read_width = s.data_width;
    CDB_SGATE_RAM* ram = s.design.ram(s.name, port);
    s.design.set_contents(ram, content_bit);
    register_outputs(s, ram);
}

// Near misses.
void rom_without_register(GATE_SITE& s) {
    s.outputs("q", constant_multiplexers(s));
}

void rom_with_cleared_register(GATE_SITE& s) {
    s.outputs("q", s.design.regs(s.name + "_q", constant_multiplexers(s), {s.clock, {}, s.input("clear")}));
}

void small_rom(GATE_SITE& s) {
    // Four words of four bits; otherwise the circuit is the one that is found as
    // rom_of_multiplexers.
    s.address_width = 2;
    s.data_width = 4;
    rom_of_multiplexers(s);
}

// Shift registers

// Registers near pins and logic stay outside, so a chain has some to spare at both ends and at its taps.
constexpr int SPARE = 4;

void add_chains(GATE_SITE& s, int taps, int distance, GATE_CONTROLS controls,
                std::optional<bool> power_up = {}) {
    // Callers leave the clock open and give the other controls only, as with register_outputs().
    controls.clock = s.clock;
    const GATE_BUS data = s.inputs("data", s.data_width);
    const GATE_SIGNAL enable = s.input("gate");
    std::vector<GATE_BUS> results(taps);
    for (int i = 0; i < s.data_width; ++i) {
        const std::string name = numbered(s.name + "_chain", i);
        // The first register takes a gated bit and not a pin. Three taps at a distance of 40 make
        // a chain of 4 + 3 * 40 = 124 registers.
        const GATE_BUS chain =
            s.design.reg_chain(name, s.design.and_gate({data[i], enable}), SPARE + taps * distance, controls);
        for (GATE_SIGNAL reg : chain) {
            // Without a value nothing is stated about the start, which is a third case beside 0
            // and 1. The registers behind the taps are left unstated in any case.
            if (power_up) state_power_up(reg, *power_up);
        }
        for (int t = 0; t < taps; ++t) {
            // The index of the last register in stretch t: three taps at a distance of 40 are at
            // 43, 83 and 123, so the last tap is the end of the chain.
            const GATE_SIGNAL tap = chain[SPARE + (t + 1) * distance - 1];
            const std::string tap_name = numbered(name + "_tap", t);
            // Only the last of these registers is used. They have the controls of the chain, so an
            // enable stops them together with it.
            results[t].push_back(s.design.reg_chain(tap_name, tap, SPARE, controls).back());
        }
    }
    for (int t = 0; t < taps; ++t) s.outputs(numbered("tap", t), results[t]);
}

// Declared to start at 0, like the bank with hold.
void plain_shift_register(GATE_SITE& s) {
    add_chains(s, 1, 40, {}, /*power_up=*/false);
}
void tapped_shift_register(GATE_SITE& s) {
    add_chains(s, 3, 40, {{}, s.input("enable")});
}
// If the six signals are independent and even, their AND is 1 in one clock of 64. Data needs 24
// clocks to get through: 4 + 16 in the chain and 4 behind the tap.
void cleared_shift_register(GATE_SITE& s) {
    // Seldom cleared, or nothing would ever reach the end.
    add_chains(s, 1, 16, {{}, {}, s.design.and_gate(s.inputs("clear", 6))});
}

// Near misses.
void short_shift_register(GATE_SITE& s) {
    // Differs from plain_shift_register() in the missing start value and in the length: 12
    // registers besides the spare ones, against 40.
    add_chains(s, 1, 12, {});
}
void shift_register_of_ones(GATE_SITE& s) {
    // Only the start value differs from plain_shift_register().
    add_chains(s, 1, 40, {}, /*power_up=*/true);
}
void sync_cleared_shift_register(GATE_SITE& s) {
    // The clear is a single input and not an AND of several, so it can come often; the way from
    // data to output is 4 + 6 + 4 = 14 registers.
    add_chains(s, 1, 6, {{}, {}, {}, s.input("clear")});
}
void tapped_everywhere(GATE_SITE& s) {
    // The taps are at 8, 13, 18, 23, 28 and 33, so no stretch without a reader is longer than five
    // registers, apart from the start.
    add_chains(s, 6, 5, {});
}

// Amid ordinary logic

class FILLER {
public:
    // The registered inputs become the first INPUTS entries of m_signals. pick_signal() and
    // pick_lively_bus() count on that place, and on the list not being empty.
    FILLER(GATE_DESIGN& design, unsigned seed)
        : m_design(design), m_random(seed), m_clock(design.input("clk")) {
        sutil_set_clock_period(m_clock.driver(), CLOCK_PERIOD);
        for (GATE_SIGNAL pin : design.inputs("in", INPUTS)) {
            m_signals.push_back(design.reg(numbered("r", m_count++), pin, {m_clock}));
        }
    }

    std::vector<GATE_SAMPLE_PLACE> fill(size_t gate_count) {
        std::vector<GATE_SAMPLE_PLACE> places;
        // The size is checked only between pieces, so a design ends somewhat above the count. In
        // an empty design the clock, 64 pins and 64 registers already make 129 gates; a count up
        // to that gives no logic and no samples.
        while (m_design.gate_count() < gate_count) {
            // From 100 to 499 rounds, each with a gate and perhaps a register. Logic comes before
            // the first sample, so that it has more than the inputs to draw on.
            add_logic(pick(400) + 100);
            if (m_design.gate_count() < gate_count) places.push_back(add_sample());
        }
        // Has to be last, when it is known which signals have found no reader.
        add_outputs();
        return places;
    }

private:
    static constexpr int INPUTS = 64;
    static constexpr int CLOCK_PERIOD = 25000;  // in ps; the longest path takes about 15000

    // Gives 0 to count - 1, so count must be above 0. The choices share this one generator: a call
    // that is added, dropped or moved changes what follows for the same seed.
    int pick(int count) { return m_random() % count; }

    // Mostly one of the latest signals, since designs are local, but often enough one of the first, so that
    // the inputs keep everything moving.
    GATE_SIGNAL pick_signal() {
        constexpr int WINDOW = 1000;
        const int last = m_signals.size();
        // While there are few signals the window shrinks to their number, which keeps the index
        // from falling below 0. With 1500 signals it covers 500 to 1499.
        const int index = pick(8) == 0 ? pick(INPUTS) : last - 1 - pick(std::min(last, WINDOW));
        // Signals may have been added since the last call; their marks start as false.
        m_is_read.resize(last);
        m_is_read[index] = true;
        return pick(4) == 0 ? !m_signals[index] : m_signals[index];
    }

    GATE_BUS pick_bus(int width) {
        GATE_BUS bus;
        for (int i = 0; i < width; ++i) bus.push_back(pick_signal());
        return bus;
    }

    // Different signals that follow the inputs.
    GATE_BUS pick_lively_bus(int width) {
        // An odd step and a power of two for INPUTS have no common factor, so 64 steps pass before
        // a signal comes again. From 60 with step 3 the walk takes 60, 63, 2, 5. Keep INPUTS a
        // power of two, or bits of a bus may be the same signal.
        const int first = pick(INPUTS), step = 2 * pick(INPUTS / 2) + 1;
        GATE_BUS bus;
        for (int i = 0; i < width; ++i) bus.push_back(m_signals[(first + i * step) % INPUTS]);
        return bus;
    }

    void add_logic(int count) {
        for (int i = 0; i < count; ++i) {
            GATE_SIGNAL gate;
            switch (pick(5)) {
                case 0:
                    gate = m_design.and_gate(pick_bus(2 + pick(3)));
                    break;
                case 1:
                    gate = m_design.or_gate(pick_bus(2 + pick(3)));
                    break;
                case 2:
                    gate = m_design.xor_gate(pick_bus(2));
                    break;
                // Takes two of the five values, so multiplexers are twice as frequent as each
                // other kind of gate.
                default:
                    gate = m_design.mux(pick_signal(), pick_signal(), pick_signal());
            }
            // Samples take their numbers from the same counter, and a number is used up even if
            // the gate gets no register, so names don't repeat.
            const std::string name = numbered("r", m_count++);
            // Two in three go through a register, which keeps most paths between registers short.
            m_signals.push_back(pick(3) == 0 ? gate : add_register(name, gate));
        }
    }

    GATE_SIGNAL add_register(const std::string& name, GATE_SIGNAL data) {
        GATE_CONTROLS controls = {m_clock};
        if (pick(20) == 0) controls.sync_clear = pick_signal();
        const GATE_SIGNAL reg = m_design.reg(name, data, controls);
        if (pick(20) == 0) state_power_up(reg, true);
        return reg;
    }

    // Makes the pin at the first call and keeps it, so samples with two clocks share one pin and
    // its name isn't used twice.
    GATE_SIGNAL get_other_clock() {
        if (!m_other_clock.is_open()) return m_other_clock;
        m_other_clock = m_design.input("other_clk");
        sutil_set_clock_period(m_other_clock.driver(), CLOCK_PERIOD);
        return m_other_clock;
    }

    GATE_SAMPLE_PLACE add_sample() {
        const GATE_SAMPLE& sample = gate_samples()[pick(gate_samples().size())];
        const std::string name = numbered("u", m_count++) + "|" + sample.name;
        GATE_SITE site(m_design, name, m_clock);
        // This and the functions below replace the pins that the site would make. They refer to
        // this object, which is fine because the site lives no longer than this call.
        site.other_clock = [this] { return get_other_clock(); };
        if (!sample.is_near_miss) {  // those become registers
            const bool is_gate = sample.kind == GATE_SAMPLE::RAM_GATE;
            // A RAM gate gets 0 to 5 more address bits, the others 0 to 2, since each bit doubles
            // the registers of a bank or the constants of a ROM. Shift registers take only the
            // data width.
            site.address_width += pick(is_gate ? 6 : 3);
            site.data_width += pick(is_gate ? 24 : 8);
        }
        // What moves too seldom would leave a memory idle: data may come from anywhere, the rest follows the
        // inputs. A gate keeps registers away, which a memory could take for its own.
        site.inputs = [this](const std::string& port, int width) {
            // True for data, a_data and b_data; addresses, enables and clears go the other way.
            const bool is_data = port.find("data") != std::string::npos;
            GATE_BUS bus = is_data ? pick_bus(width) : pick_lively_bus(width);
            for (GATE_SIGNAL& signal : bus) signal = m_design.xor_gate({signal, pick_signal()});
            return bus;
        };
        // An output of its own, so that a broken memory can't hide behind another one; and bits that are let
        // through in turn, so that they can't change places unseen.
        site.outputs = [this, name](const std::string& port, GATE_BUS data) {
            const GATE_BUS turns = pick_lively_bus(data.size());
            // A parity doesn't notice two bits that change places: 10 and 01 both give 1. With
            // turns of 1 and 0 they give 1 and 0.
            for (size_t i = 0; i < data.size(); ++i) data[i] = m_design.and_gate({data[i], turns[i]});
            const GATE_SIGNAL sum = m_design.xor_gate({m_design.xor_gate(data), pick_signal()});
            m_design.output(name + "_" + port, m_design.reg(name + "_" + port + "_sum", sum, {m_clock}));
        };
        // The builder reads widths and functions during this call, so they have to be settled
        // before it.
        sample.build(site);
        // The pointer leads into the static table, so it stays valid when the filler is gone.
        return {name, &sample};
    }

    // Nothing is left without a reader.
    void add_outputs() {
        // Signals added after the last pick have no marks yet; without this the loop would read
        // past the end.
        m_is_read.resize(m_signals.size());
        GATE_BUS unread;
        for (size_t i = 0; i < m_signals.size(); ++i) {
            // pick_lively_bus() sets no marks, so an input that is read only there counts as
            // unread and gets one more reader.
            if (!m_is_read[i]) unread.push_back(m_signals[i]);
        }
        constexpr size_t GROUP = 64;
        // One output serves up to 64 signals: 130 unread ones give out0 and out1 with 64 each, and
        // out2 with two.
        for (size_t first = 0; first < unread.size(); first += GROUP) {
            const size_t end = std::min(first + GROUP, unread.size());
            const GATE_BUS group(unread.begin() + first, unread.begin() + end);
            m_design.output(numbered("out", first / GROUP), m_design.xor_gate(group));
        }
    }

    GATE_DESIGN& m_design;
    std::mt19937 m_random;
    GATE_SIGNAL m_clock;
    GATE_SIGNAL m_other_clock;  // made when a sample wants it
    int m_count = 0;            // for names
    GATE_BUS m_signals;
    std::vector<bool> m_is_read;
};

}  // namespace

// Built at the first call and constant from then on, so pointers to its entries stay valid. FILLER
// picks by index: an entry that is added or moved changes the designs that a seed gives.
const std::vector<GATE_SAMPLE>& gate_samples() {
    using enum GATE_SAMPLE::KIND;
    // The column is is_near_miss, which is why FOUND is false.
    constexpr bool FOUND = false, MISS = true;
    // Only near misses among the RAM gates have a reason; those of the other kinds carry this
    // value although they are misses.
    constexpr auto NO_REASON = RTL_UNINFERRED_RAM_NONE;
    static const std::vector<GATE_SAMPLE> SAMPLES = {
        {"simple_dual_port", RAM_GATE, FOUND, NO_REASON, simple_dual_port},
        {"single_port", RAM_GATE, FOUND, NO_REASON, single_port},
        {"true_dual_port", RAM_GATE, FOUND, NO_REASON, true_dual_port},
        {"registered_address", RAM_GATE, FOUND, NO_REASON, registered_address},
        {"read_enable", RAM_GATE, FOUND, NO_REASON, read_enable},
        {"output_clear", RAM_GATE, FOUND, NO_REASON, output_clear},
        {"two_clocks", RAM_GATE, FOUND, NO_REASON, two_clocks},
        {"odd_depth", RAM_GATE, FOUND, NO_REASON, odd_depth},
        {"two_read_ports", RAM_GATE, FOUND, NO_REASON, two_read_ports},
        {"byte_enables", RAM_GATE, FOUND, NO_REASON, byte_enables},
        {"mixed_widths", RAM_GATE, FOUND, NO_REASON, mixed_widths},
        {"initial_contents", RAM_GATE, FOUND, NO_REASON, initial_contents},
        {"bypass", RAM_GATE, FOUND, NO_REASON, bypass},
        {"asynchronous_gate", RAM_GATE, FOUND, NO_REASON, asynchronous_gate},
        {"small_in_logic_cells", RAM_GATE, FOUND, NO_REASON, small_in_logic_cells},
        {"too_small", RAM_GATE, MISS, RTL_UNINFERRED_RAM_SIZE, too_small},
        {"kept_in_logic", RAM_GATE, MISS, RTL_UNINFERRED_RAM_LOGIC_RAMSTYLE, kept_in_logic},
        {"contents_clear", RAM_GATE, MISS, RTL_UNINFERRED_RAM_WRITE_CLEARS, contents_clear},
        {"unregistered_read", RAM_GATE, MISS, RTL_UNINFERRED_RAM_ASYNCHRONOUS_READ, unregistered_read},
        {"output_sync_clear", RAM_GATE, MISS, RTL_UNINFERRED_RAM_ASYNCHRONOUS_READ, output_sync_clear},
        {"old_data_at_both_ports", RAM_GATE, MISS, RTL_UNINFERRED_RAM_READ_DURING_WRITE,
         old_data_at_both_ports},
        {"four_addresses", RAM_GATE, MISS, RTL_UNINFERRED_RAM_TOO_MANY_PORTS, four_addresses},

        {"register_bank", REGISTER_BANK, FOUND, NO_REASON, register_bank},
        {"register_bank_with_hold", REGISTER_BANK, FOUND, NO_REASON, register_bank_with_hold},
        {"bank_with_unregistered_read", REGISTER_BANK, MISS, NO_REASON, bank_with_unregistered_read},
        {"bank_with_swapped_words", REGISTER_BANK, MISS, NO_REASON, bank_with_swapped_words},
        {"bank_with_cleared_word", REGISTER_BANK, MISS, NO_REASON, bank_with_cleared_word},
        {"bank_with_inverted_word", REGISTER_BANK, MISS, NO_REASON, bank_with_inverted_word},

        {"rom_of_multiplexers", ROM, FOUND, NO_REASON, rom_of_multiplexers},
        {"rom_gate", ROM, FOUND, NO_REASON, rom_gate},
        {"rom_without_register", ROM, MISS, NO_REASON, rom_without_register},
        {"rom_with_cleared_register", ROM, MISS, NO_REASON, rom_with_cleared_register},
        {"small_rom", ROM, MISS, NO_REASON, small_rom},

        {"plain_shift_register", SHIFT_REGISTER, FOUND, NO_REASON, plain_shift_register},
        {"tapped_shift_register", SHIFT_REGISTER, FOUND, NO_REASON, tapped_shift_register},
        {"cleared_shift_register", SHIFT_REGISTER, FOUND, NO_REASON, cleared_shift_register},
        {"short_shift_register", SHIFT_REGISTER, MISS, NO_REASON, short_shift_register},
        {"shift_register_of_ones", SHIFT_REGISTER, MISS, NO_REASON, shift_register_of_ones},
        {"sync_cleared_shift_register", SHIFT_REGISTER, MISS, NO_REASON, sync_cleared_shift_register},
        {"tapped_everywhere", SHIFT_REGISTER, MISS, NO_REASON, tapped_everywhere},
    };
    return SAMPLES;
}

// Compares whole names and returns null if there is no such sample. The result points into the
// static table and is not for the caller to delete.
const GATE_SAMPLE* find_gate_sample(const std::string& name) {
    for (const GATE_SAMPLE& sample : gate_samples()) {
        if (sample.name == name) return &sample;
    }
    return nullptr;
}

void add_device_for_samples(DEV_FAMILY_ENUM family, size_t gate_count) {
    constexpr size_t GATES_FOR_A_LARGE_DEVICE = 10000;
    sutil_add_sample_devices();
    // The division rounds down and the 1 keeps the result above zero: 9999 gates give 1, 25000
    // give 3.
    sutil_add_larger_device(family, int(gate_count / GATES_FOR_A_LARGE_DEVICE) + 1);
}

// Meant for a new design, since the filler makes pins with fixed names such as clk. The samples
// are returned in the order of their placing, and the list is empty if the count is too small for
// one.
std::vector<GATE_SAMPLE_PLACE> fill_with_samples(GATE_DESIGN& design, unsigned seed, size_t gate_count) {
    return FILLER(design, seed).fill(gate_count);
}
