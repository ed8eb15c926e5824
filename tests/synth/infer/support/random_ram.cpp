/*
 * Draws a random but repeatable description of a memory from a seed and builds it as gates in a
 * design, either around one RAM gate or as a bank of registers with a decoder and multiplexers.
 * The drawing functions fill the plan in a fixed order, since later choices depend on earlier ones
 * and each draw moves the random sequence on. The builder then makes the write sides, the read
 * addresses, the memory and the outputs, each step using signals left by the ones before. The plan
 * can also be printed, to tell which memory a seed gave.
 */
#include "tests/synth/infer/support/random_ram.h"

#include <algorithm>
#include <map>
#include <random>

#include "host/common/gen.h"
#include "host/synth/mif.h"

namespace {

using PORT = RAM_PLAN::PORT;
using REGISTERS = RAM_PLAN::REGISTERS;
constexpr int NONE = RAM_PLAN::NONE;

// The same seed gives the same draws. An added or dropped draw shifts those after it and so
// changes the plans of existing seeds. The bound n must be above zero.
class DICE {
public:
    explicit DICE(unsigned seed) : m_random(seed) {}
    int below(int n) { return m_random() % n; }
    bool chance(int percent) { return below(100) < percent; }

private:
    std::mt19937 m_random;
};

// Mostly what a block can take, so that most designs are converted; now and then anything.
REGISTERS draw_registers(DICE& dice, int clock, int percent_cleared) {
    // Braced initializers are evaluated in order, so these draws are repeatable too. In 8 of 100
    // cases the register gets the other clock: 1 - clock swaps 0 and 1.
    return {.exist = true,
            .clock = dice.chance(8) ? 1 - clock : clock,
            .enable = dice.chance(30) ? dice.below(3) : NONE,
            .clear = dice.chance(percent_cleared)};
}

void draw_read_side(DICE& dice, PORT& port, bool by_address, int percent_cleared) {
    // One of the two registers is certain whichever way by_address goes, so no port reads without
    // a register. The port's clock, widths and writes must be set before the call.
    if (by_address || dice.chance(10)) port.address = draw_registers(dice, port.write_clock, percent_cleared);
    if (!by_address || dice.chance(25)) port.output = draw_registers(dice, port.write_clock, percent_cleared);
    port.address_in_gate = port.address.exist && dice.chance(30);
    // The bypass swaps read data for write data bit by bit, so both must be equally wide.
    port.own_pass_through =
        port.output.exist && port.writes && port.read_wider == port.write_wider && dice.chance(20);
    if (dice.chance(10)) port.unused_bit = dice.below(2);
}

void draw_one_port(DICE& dice, RAM_PLAN& plan) {
    plan.is_register_bank = dice.chance(12);
    // Makes one side 2 or 4 times as wide as the other. Sharing the write address is left to the
    // other branches, because sides of different width need addresses of different length.
    if (!plan.is_register_bank && dice.chance(30)) {
        (dice.chance(50) ? plan.a.read_wider : plan.a.write_wider) = 1 + dice.below(2);
    } else if (dice.chance(50)) {
        plan.a.reads_at = 0;
    } else if (!plan.is_register_bank && dice.chance(8)) {
        plan.idle_read_bits = 1;
    }
    // A bank is filled by its writes alone, so it must have them. A gate without writes gets a
    // contents file in random().
    plan.a.writes = plan.is_register_bank || !dice.chance(3);
    draw_read_side(dice, plan.a, dice.chance(50), 25);
}

void draw_two_ports(DICE& dice, RAM_PLAN& plan) {
    plan.b = {.write_clock = dice.chance(12)};
    if (dice.chance(30)) {
        PORT& wide = dice.chance(50) ? plan.a : plan.b;
        // Both directions of the port widen together, so its write address has the right length
        // for its reads as well.
        wide.read_wider = wide.write_wider = 1 + dice.below(2);
    }
    const bool by_address = dice.chance(50);
    // When crossed, each port reads at the other's write address, which fits only if both
    // addresses are equally long.
    const bool is_crossed = plan.a.write_wider == plan.b.write_wider && dice.chance(10);
    for (int index : {0, 1}) {
        PORT& port = index ? plan.b : plan.a;
        port.writes = !dice.chance(15);
        // B has to read if A does not, so at least one port has outputs.
        port.reads = !dice.chance(15) || (index == 1 && !plan.a.reads);
        port.reads_at = dice.chance(10) ? NONE : index ^ is_crossed;
        draw_read_side(dice, port, by_address != dice.chance(5), 3);
    }
    // A port B that did neither would not count as a port in build().
    plan.b.reads |= !plan.b.writes;
    for (PORT* port : {&plan.a, &plan.b}) {
        if (dice.chance(80)) port->address.enable = NONE;
        if (dice.chance(50)) port->own_pass_through = false;
    }
}

void draw_behavior(DICE& dice, RAM_PLAN& plan) {
    // Few families let a port of a true dual port read old data while it writes.
    const int lowest = plan.b.writes && dice.chance(60) ? CDB_RAM_READ_NEW_DATA : CDB_RAM_READ_OLD_DATA;
    // Gives a value from lowest to 3. One value serves both ports' reads of their own writes,
    // another the reads across ports, and each of the four pairs has a 10 percent chance to depart
    // from that.
    const int same = lowest + dice.below(4 - lowest);
    const int mixed = dice.chance(40) ? same : dice.below(4);
    for (int read : {0, 1}) {
        for (int write : {0, 1}) {
            const int value = dice.chance(10) ? dice.below(4) : read == write ? same : mixed;
            plan.behavior[read][write] = static_cast<CDB_RAM_READ_DURING_WRITE_BEHAVIOR>(value);
        }
    }
    // No front end lets a port see what B is writing, but not what A is.
    for (auto& reader : plan.behavior) {
        // Runs after all pairs are drawn, as a single departure could break the rule. A pair with
        // DONT_CARE promises nothing and may stay.
        if (reader[1] == CDB_RAM_READ_NEW_DATA && reader[0] != CDB_RAM_READ_DONT_CARE)
            reader[0] = CDB_RAM_READ_NEW_DATA;
    }
}

std::string describe(const char* title, const REGISTERS& registers) {
    if (!registers.exist) return "";
    return stl_sprintf(" %s(clk%d en%d%s)", title, registers.clock, registers.enable,
                       registers.clear ? " clear" : "");
}

std::string describe(const char* title, const PORT& port) {
    // The same test by which build() counts ports, so a plan with one port prints nothing for B.
    if (!port.writes && !port.reads) return "";
    std::string text = title;
    if (port.writes)
        text +=
            stl_sprintf(" write(clk%d x%d be%d)", port.write_clock, 1 << port.write_wider, port.byte_enables);
    if (!port.reads) return text;
    return text +
           stl_sprintf(" read(x%d at%d unused%d)", 1 << port.read_wider, port.reads_at, port.unused_bit) +
           describe(port.address_in_gate ? "gate-address" : "address", port.address) +
           describe("output", port.output) + (port.own_pass_through ? " own-pass-through" : "");
}

class RAM_BUILDER {
public:
    // The name "mem" gives pins without a prefix. Another name puts itself in front, so several
    // memories in one design keep separate pins, clocks included.
    RAM_BUILDER(const RAM_PLAN& plan, GATE_DESIGN& design, const std::string& name)
        : m_plan(plan), m_design(design), m_name(name), m_prefix(name == "mem" ? "" : name + "_") {}

    CDB_SGATE_SYNCHRONOUS_RAM* build() {
        const int n_ports = m_plan.b.writes || m_plan.b.reads ? 2 : 1;
        // All write sides come first: a port may read at the other's write address, and B's write
        // enable looks at A's. The gate takes both ports whole, so the read addresses must be
        // ready before it.
        for (int p = 0; p < n_ports; ++p) add_write_side(p);
        for (int p = 0; p < n_ports; ++p) add_read_address(p);
        CDB_SGATE_SYNCHRONOUS_RAM* gate = m_plan.is_register_bank ? nullptr : add_gate();
        for (int p = 0; p < n_ports; ++p) {
            if (port(p).reads)
                add_outputs(p, gate ? GATE_DESIGN::read_data(gate, CDB_RAM_PORT_ENUM(p)) : add_bank());
        }
        // Runs last to catch the output registers too. It goes through the whole netlist, so
        // registers that were in the design before are marked as well.
        for (CDB_SGATE_NODE* node : m_design.netlist()->nodes()) {
            if (auto* dff = dynamic_cast<CDB_SGATE_DFF*>(node); dff && m_plan.is_zeroed)
                dff->set_power_up_flags(CDB_SGATE_DFF::POWER_UP_KNOWN);
        }
        return gate;
    }

private:
    const PORT& port(int p) const { return p ? m_plan.b : m_plan.a; }
    std::string name(const char* base, int p) const { return m_prefix + base + (p ? "_b" : "_a"); }
    GATE_SIGNAL invert(GATE_SIGNAL signal) const { return m_plan.inverts_inputs ? !signal : signal; }

    GATE_SIGNAL shared_pin(const std::string& base) {
        // The pin is made at the first request and found again later, so registers with the same
        // clock or enable number share one input.
        GATE_SIGNAL& pin = m_shared_pins[base];
        if (pin.is_open()) pin = m_design.input(m_prefix + base);
        return pin;
    }

    GATE_BUS pins(const char* base, int p, int width) {
        GATE_BUS bus = m_design.inputs(name(base, p), width);
        // Just bit 0 is inverted, which leaves a bus with mixed polarity. A port without byte
        // enables has an empty bus here.
        if (!bus.empty()) bus[0] = invert(bus[0]);
        return bus;
    }

    GATE_BUS address_pins(const char* base, int p, int wider) {
        // A side twice as wide has half as many words and so one address bit less.
        GATE_BUS bus = pins(base, p, m_plan.address_bits - wider);
        // Clears the second highest bit whenever the highest is set, so the top quarter is never
        // addressed: 13 (1101) becomes 9 (1001). The bus needs at least two bits.
        if (m_plan.lacks_top_quarter) bus.end()[-2] = m_design.and_gate({bus.end()[-2], !bus.back()});
        return bus;
    }

    GATE_CONTROLS controls(const REGISTERS& registers, int p) {
        GATE_CONTROLS result = {shared_pin("clk" + std::to_string(registers.clock))};
        if (registers.enable == RAM_PLAN::NOT_WRITING) {
            // A port that does not write has no write enable to invert, so its register goes
            // without an enable.
            if (port(p).writes) result.enable = !m_ports[p].write_enable;
        } else if (registers.enable != NONE) {
            result.enable = invert(shared_pin("en" + std::to_string(registers.enable)));
        }
        if (registers.clear) result.clear = invert(shared_pin("clear"));
        return result;
    }

    void add_write_side(int p) {
        GATE_RAM_PORT& side = m_ports[p];
        side.write_address = address_pins("wa", p, port(p).write_wider);
        if (!port(p).writes) {
            // An idle write side is tied to ground at full width. It has its address nonetheless,
            // because a read may use it.
            side.write_data.assign(m_plan.width << port(p).write_wider, GATE_SIGNAL::gnd());
            side.write_enable = GATE_SIGNAL::gnd();
            return;
        }
        side.write_data = pins("d", p, m_plan.width << port(p).write_wider);
        // XOR with ground passes the bit unchanged. It holds a place in the data path whose second
        // input add_outputs() can connect to an output that does not exist yet.
        if (p == 0 && m_plan.feeds_back)
            side.write_data[0] = m_feedback = m_design.xor_gate({side.write_data[0], GATE_SIGNAL::gnd()});
        side.byte_enables = pins("be", p, port(p).byte_enables);
        side.write_clock = shared_pin("clk" + std::to_string(port(p).write_clock));
        side.write_enable = m_design.input(name("we", p));
        if (!m_plan.is_register_bank) side.write_enable = invert(side.write_enable);
        // B is held back while A writes the same word, so the two never compete for it.
        if (p == 1 && m_plan.a.writes)
            side.write_enable = m_design.and_gate({side.write_enable, !both_write_one_word()});
    }

    GATE_SIGNAL both_write_one_word() {
        GATE_BUS terms = {m_ports[0].write_enable};
        const GATE_BUS &a = m_ports[0].write_address, &b = m_ports[1].write_address;
        // Compares from the top bit down, over the shorter length. With 4 bits for A and 3 for B,
        // A's bit 0 is ignored, so B's wide word matches both of A's words inside it.
        for (long i = 1; i <= std::min(std::ssize(a), std::ssize(b)); ++i) {
            terms.push_back(!m_design.xor_gate({a.end()[-i], b.end()[-i]}));
        }
        return m_design.and_gate(terms);
    }

    void add_read_address(int p) {
        GATE_RAM_PORT& side = m_ports[p];
        side.read_width = m_plan.width << port(p).read_wider;
        side.read_address = port(p).reads_at == NONE ? address_pins("ra", p, port(p).read_wider)
                                                     : m_ports[port(p).reads_at].write_address;
        // The register either becomes part of the RAM gate or stands in front of it as flip-flops.
        // A bank has no gate, so it takes the second way.
        if (port(p).address.exist && port(p).address_in_gate && !m_plan.is_register_bank) {
            side.read_controls = controls(port(p).address, p);
        } else if (port(p).address.exist) {
            side.read_address =
                m_design.regs(name("address", p), side.read_address, controls(port(p).address, p));
        }
        // The idle bits go on top, behind the address register, and are constant 0.
        side.read_address.insert(side.read_address.end(), m_plan.idle_read_bits, GATE_SIGNAL::gnd());
    }

    CDB_SGATE_SYNCHRONOUS_RAM* add_gate() {
        CDB_SGATE_SYNCHRONOUS_RAM* gate = m_design.ram(m_name, m_ports[0], m_ports[1]);
        // With 4 address bits this is 4 << 4 >> 2 = 16 words, or 3 << 4 >> 2 = 12 without the top
        // quarter. A side twice as wide then has a depth of 8 or 6.
        const int words = (m_plan.lacks_top_quarter ? 3 : 4) << m_plan.address_bits >> 2;
        gate->set_actual_read_depth(words >> m_plan.a.read_wider);
        gate->set_actual_write_depth(words >> m_plan.a.write_wider);
        gate->set_ram_block_type(m_plan.block_type);
        for (CDB_RAM_PORT_ENUM read : {CDB_RAM_PORT_A, CDB_RAM_PORT_B}) {
            for (CDB_RAM_PORT_ENUM write : {CDB_RAM_PORT_A, CDB_RAM_PORT_B}) {
                gate->set_read_during_write(read, write, m_plan.behavior[read][write]);
            }
        }
        if (m_plan.contents_wider != NONE)
            add_contents(gate, m_plan.width << m_plan.contents_wider, words >> m_plan.contents_wider);
        return gate;
    }

    void add_contents(CDB_SGATE_RAM* gate, unsigned width, unsigned depth) {
        // A block shows 0 until its first read, and registers behind it would take that in.
        const bool has_both_registers = (m_plan.a.address.exist && m_plan.a.output.exist) ||
                                        (m_plan.b.address.exist && m_plan.b.output.exist);
        // Blanks the first word of the widest read side: a width of 4 read twice as wide gives 8
        // zero bits.
        const unsigned zeros =
            has_both_registers ? m_plan.width << std::max(m_plan.a.read_wider, m_plan.b.read_wider) : 0;
        KTL_BOOL_VECTOR bits(width * depth);
        for (unsigned n = 0; n < width * depth; ++n) {
            // The vector holds column after column, while n counts along the words. With width 4
            // and depth 8, n = 13 is bit 1 of word 3 and goes to 1 * 8 + 3 = 11. The value depends
            // on n and not on the file's shape, so the memory holds the same bits whatever width
            // the file has.
            const unsigned place = n % width * depth + n / width;
            bits.assign(place, place, n >= zeros && (n * 0x9E3779B1u + 0x80000000u) >> 31);
        }
        const std::string file = std::to_string(m_design.gate_count()) + ".mif";
        sutil_write_mif(file, width, depth, bits);
        gate->set_mif_filename(file);
    }

    GATE_BUS add_bank() {
        const GATE_RAM_PORT& side = m_ports[0];
        std::vector<GATE_BUS> columns(m_plan.width);
        for (GATE_SIGNAL is_addressed : m_design.decoder(m_name + "_decoder", side.write_address)) {
            // A word keeps its value in one of two ways: its enable includes the decoder output,
            // or it loads at each write and a multiplexer feeds back its own output unless it is
            // addressed.
            const GATE_SIGNAL enable = m_plan.holds_by_mux
                                           ? side.write_enable
                                           : m_design.and_gate({is_addressed, side.write_enable});
            const GATE_BUS word = m_design.regs(m_name + std::to_string(columns[0].size()), side.write_data,
                                                {side.write_clock, enable});
            for (int bit = 0; bit < m_plan.width; ++bit) {
                if (m_plan.holds_by_mux)
                    GATE_DESIGN::connect(word[bit], CDB_SGATE_DFF::DATA,
                                         m_design.mux(is_addressed, word[bit], side.write_data[bit]));
                // Collects bit by bit over all words, as each output bit has a multiplexer of its
                // own that picks the word.
                columns[bit].push_back(word[bit]);
            }
        }
        GATE_BUS data;
        for (const GATE_BUS& column : columns) {
            data.push_back(
                m_design.wide_mux(m_name + "_mux" + std::to_string(data.size()), side.read_address, column));
        }
        return data;
    }

    void add_outputs(int p, const GATE_BUS& data) {
        for (int bit = 0; bit < std::ssize(data); ++bit) {
            // The bit gets neither a register nor an output pin, so nothing uses this bit of the
            // read data.
            if (bit == port(p).unused_bit) continue;
            const std::string index = "[" + std::to_string(bit) + "]";
            GATE_SIGNAL q = data[bit];
            if (port(p).own_pass_through)
                q = m_design.mux(m_ports[p].write_enable, q, m_ports[p].write_data[bit]);
            if (port(p).output.exist)
                q = m_design.reg(name("out", p) + index, q, controls(port(p).output, p));
            m_design.output(name("q", p) + index, q);
            // Closes the loop from A's bit 1 to data bit 0. The plan asks for feedback only with
            // an output register, so the loop passes through a flip-flop. If bit 1 is unused, the
            // XOR keeps its ground.
            if (p == 0 && bit == 1 && !m_feedback.is_open()) GATE_DESIGN::connect(m_feedback, 1, q);
        }
    }

    const RAM_PLAN& m_plan;
    GATE_DESIGN& m_design;
    const std::string m_name;
    const std::string m_prefix;  // of all other names
    std::map<std::string, GATE_SIGNAL> m_shared_pins;
    GATE_RAM_PORT m_ports[2];
    GATE_SIGNAL m_feedback;
};

}  // namespace

RAM_PLAN RAM_PLAN::random(unsigned seed) {
    DICE dice(seed);
    RAM_PLAN plan;
    plan.address_bits = 3 + dice.below(2);
    plan.width = 2 + dice.below(3);
    dice.chance(55) ? draw_one_port(dice, plan) : draw_two_ports(dice, plan);
    plan.inverts_inputs = dice.chance(25);
    // Uses dice of its own, so this choice does not shift the main sequence and the rest of the
    // plan stays as the seed gives it.
    plan.is_zeroed = DICE(~seed).chance(50);
    // What follows concerns the RAM gate, which a bank does not have.
    if (plan.is_register_bank) return plan;

    draw_behavior(dice, plan);
    if (dice.chance(25)) {
        plan.width = 8 << dice.below(2);
        for (PORT* port : {&plan.a, &plan.b}) {
            // One enable per 8 bits of the port's own write width: 16 / 8 << 1 = 4 for a 16-bit
            // memory written twice as wide.
            if (dice.chance(80)) port->byte_enables = plan.width / 8 << port->write_wider;
        }
    }
    // The file is as wide as one of the sides in use; without reads at B, A's read width stands in
    // and is twice as likely.
    const int file_widths[] = {plan.a.read_wider, plan.a.write_wider,
                               plan.b.reads ? plan.b.read_wider : plan.a.read_wider};
    if (dice.chance(50) || !plan.a.writes) plan.contents_wider = file_widths[dice.below(3)];
    // With 3 address bits a side 4 times as wide would have one bit left, too few for
    // address_pins() to cut the top quarter.
    plan.lacks_top_quarter = plan.address_bits == 4 && dice.chance(20);
    if (dice.chance(12)) plan.block_type = CDB_RAM_BLOCK_LUTRAM;
    // What a block shows before its first read must not get into the memory.
    plan.feeds_back = plan.a.output.exist && !plan.a.address.exist && dice.chance(15);
    return plan;
}

bool RAM_PLAN::sees_writes_at_once() const {
    // An address register is enough by itself, as the memory is read behind it, after the clock
    // edge that also writes.
    return a.address.exist || b.address.exist || std::ranges::count(behavior[0], CDB_RAM_READ_NEW_DATA) ||
           std::ranges::count(behavior[1], CDB_RAM_READ_NEW_DATA);
}

std::string RAM_PLAN::describe() const {
    return stl_sprintf("%s %dx%d", is_register_bank ? "bank" : "gate", 1 << address_bits, width) +
           ::describe(" A:", a) + ::describe(" B:", b) +
           stl_sprintf(" aa%d ab%d ba%d bb%d file%d type%d", behavior[0][0], behavior[0][1], behavior[1][0],
                       behavior[1][1], contents_wider, block_type) +
           (lacks_top_quarter ? " short" : "") + (idle_read_bits ? " idle-bits" : "") +
           (is_zeroed ? " zeroed" : "") + (inverts_inputs ? " inverted" : "") +
           (feeds_back ? " feedback" : "");
}

// Returns null for a register bank, which has no RAM gate.
CDB_SGATE_SYNCHRONOUS_RAM* RAM_PLAN::build(GATE_DESIGN& design, const std::string& name) const {
    return RAM_BUILDER(*this, design, name).build();
}
