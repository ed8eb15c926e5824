/*
 * Turns the atoms of a netlist into truth tables with up to six inputs, registers, memories and
 * named edges, all joined by net numbers. Every output terminal is numbered first, so that an atom
 * can refer to a net whose driver is translated later. Each atom then adds its part, with fresh
 * nets for values in between and constants folded on the spot. Only when all tables exist are they
 * sorted, drivers before readers; the split of clocks from data and the final grouping of control
 * tables rely on that order.
 */
#include "host/simulate/atom_circuit.h"

#include <algorithm>
#include <unordered_map>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/atoms/cga.h"
#include "host/atoms/cut.h"
#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "ktl/ktl_bool_vector.h"

namespace {

using PIN = ATOM_CIRCUIT::PIN;
using PINS = std::vector<PIN>;
using TABLE = ATOM_CIRCUIT::TABLE;
// A pin is twice its net plus 1 if inverted, so net 13 inverted is 27. The constants take the two
// pins of net 0, so no real net may have that number.
constexpr PIN ZERO = ATOM_CIRCUIT::ZERO;
constexpr PIN ONE = ATOM_CIRCUIT::ONE;
constexpr unsigned NONE = ~0u;

constexpr int MULTIPLIER_WIDTH = 18;

// An open enable reads 1, any other open port 0. The bool serves as a pin, since false and true
// are the two constants.
bool reads_one_when_open(DB_INPUT_PORT_TYPE port) {
    return port == DB_ENA || port == DB_OE || port == DB_ENA0 || port == DB_ENA1;
}

// Masks are addressed by the complements of their inputs; here the inputs themselves count, A in bit 0.
bool look_up(uint64_t mask, unsigned inputs, int input_count) {
    // For two inputs at 01 the complement is 10, so bit 2 of the mask answers. Higher bits of
    // `inputs` are cut off, which lets callers pass patterns with further pins.
    return mask >> (~inputs & ((1u << input_count) - 1)) & 1;
}

// Leaves input `k` out of a table of `count` inputs and keeps the half where it has this value.
uint64_t restrict_table(uint64_t values, unsigned count, unsigned k, bool value) {
    // The kept rows are packed, so inputs above `k` move down one place. The AND of two inputs,
    // 1000, becomes 10 where input 0 is 1 and 00 where it is 0.
    uint64_t half = 0;
    unsigned size = 0;
    for (unsigned i = 0; i < 1u << count; ++i)
        if (bool(i >> k & 1) == value) half |= (values >> i & 1) << size++;
    return half;
}

class BUILDER {
public:
    BUILDER(ATOM_CIRCUIT& circuit, CDB_ATOM_NETLIST* netlist) : m_circuit(circuit), m_netlist(netlist) {
        const DEV_FAMILY_ENUM family = KCU_FRAMEWORK::get_kcu_instance()->get_facade()->get_family();
        m_has_operands_apart = !dev_is_zandor_group(family);
        m_has_physical_masks = cfg_is_on("zandor_arith_physical_lutmask", true);
    }

    void build() {
        for (CDB_ATOM_NODE* atom : m_netlist->nodes(CDB_TRAVERSE::FLAT))
            for (CDB_ATOM_OTERM* oterm : atom->oterms()) m_nets[oterm] = m_circuit.net_count++;
        for (CDB_ATOM_NODE* atom : m_netlist->nodes(CDB_TRAVERSE::FLAT)) add_atom(atom);
        // The split copies tables in one forward pass and so needs them sorted; the grouping
        // starts from the final clock nets and the clock tables, so it comes last.
        sort_tables();
        separate_clocks();
        put_control_tables_first();
    }

private:
    void add_atom(CDB_ATOM_NODE* atom) {
        if (atom->is_lcell_comb()) return add_lut(atom);
        if (atom->is_ff()) return add_register(atom);
        if (atom->is_lutram()) return add_lutram(atom);
        if (atom->is_mac()) return add_dsp(atom);
        add_edge(atom);
    }

    // Pins

    PIN pin(const CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port, int index = 0) const {
        const CDB_ATOM_ITERM* iterm = atom->get_input_term_by_type(port, index);
        return iterm ? pin(iterm) : reads_one_when_open(port);
    }

    PIN pin(const CDB_ATOM_ITERM* iterm) const {
        if (iterm->is_vcc_or_gnd()) return iterm->is_logical_vcc() ? ONE : ZERO;
        const auto net = m_nets.find(iterm->get_source(CDB_TRAVERSE::FLAT));
        if (net == m_nets.end()) return reads_one_when_open(iterm->get_port_type());
        return 2 * net->second + iterm->is_inverted();
    }

    unsigned net_of(const CDB_ATOM_NODE* atom, DB_OUTPUT_PORT_TYPE port, int index = 0) const {
        const auto net = m_nets.find(atom->get_output_term_by_type(port, index));
        return net == m_nets.end() ? NONE : net->second;
    }

    // Logic. `function` gets the values of the pins as bits, the first pin's lowest.

    // Leaves out constant pins, then those that make no difference.
    template <class FUNCTION>
    static TABLE make_table(const PINS& pins, FUNCTION function) {
        // At most six pins may have real nets: `places` holds no more, and 64 bits of `values`
        // cover no more rows.
        TABLE table{};
        unsigned at_zero = 0;  // what the pins read when all nets are 0
        unsigned places[6];
        unsigned count = 0;
        for (unsigned k = 0; k < pins.size(); ++k) {
            at_zero |= (pins[k] & 1) << k;
            if (pins[k] >> 1) places[count++] = k;
        }
        // Rows count the values of nets, but `function` wants those of pins. For {ONE, net 5
        // inverted} the start is 11, and row 1 toggles bit 1 to give 01. An AND thus gets the
        // values 01, an inverter of net 5.
        for (unsigned i = 0; i < 1u << count; ++i) {
            unsigned inputs = at_zero;
            for (unsigned k = 0; k < count; ++k) inputs ^= (i >> k & 1) << places[k];
            table.values |= uint64_t(bool(function(inputs))) << i;
        }
        // Kept inputs fill the low places, so the one under test is at `input_count`, while `left`
        // counts those still in the table. Two pins on the same net are not merged.
        for (unsigned k = 0, left = count; k < count; ++k) {
            const unsigned place = table.input_count;
            const uint64_t half = restrict_table(table.values, left, place, false);
            if (half == restrict_table(table.values, left, place, true)) {
                table.values = half;
                --left;
            } else {
                table.inputs[table.input_count++] = pins[places[k]] >> 1;
            }
        }
        return table;
    }

    // Other atoms may refer to this net already, so it gets a table even if the function is
    // constant or a mere copy.
    template <class FUNCTION>
    void drive(unsigned net, const PINS& pins, FUNCTION function) {
        if (net == NONE) return;
        m_circuit.tables.push_back(make_table(pins, function));
        m_circuit.tables.back().net = net;
    }

    // The same on a net of its own, if it takes one.
    template <class FUNCTION>
    PIN combine(const PINS& pins, FUNCTION function) {
        TABLE table = make_table(pins, function);
        if (table.input_count == 0) return table.values & 1 ? ONE : ZERO;
        // A single input that matters leaves 10, the net itself, or 01, its inverse, so the value
        // at 0 is the inversion bit and no table is needed.
        if (table.input_count == 1) return 2 * table.inputs[0] + (table.values & 1);
        table.net = m_circuit.net_count++;
        m_circuit.tables.push_back(table);
        return 2 * table.net;
    }

    // Lookup tables

    void add_lut(const CDB_ATOM_NODE* atom) {
        if (CUT_LCELL_UTIL::is_arithmetic(atom))
            return m_has_operands_apart ? add_sum_cell(atom) : add_carry_cell(atom);
        if (atom->test_bit(CDB_ATOM_BITS_EXTENDED_LUT)) return add_extended_lut(atom);
        const uint64_t mask = atom->get_lutmask();
        drive(net_of(atom, DB_COMB_OUT), data_pins(atom, "ABCDEF"),
              [mask](unsigned i) { return look_up(mask, i, 6); });
    }

    PINS data_pins(const CDB_ATOM_NODE* atom, const char* letters) const {
        PINS pins;
        for (; *letters; ++letters) pins.push_back(pin(atom, DB_INPUT_PORT_TYPE(DB_DATAA + *letters - 'A')));
        return pins;
    }

    // Two functions of up to five inputs, and one more input that chooses between them.
    void add_extended_lut(const CDB_ATOM_NODE* atom) {
        const uint64_t mask = atom->get_lutmask();
        PIN when_one, when_zero, choice;
        if (m_has_operands_apart) {
            // F chooses the half of the mask, E the quarter.
            const auto quarter = [mask](int first) {
                // Masks count complements, so a 1 takes the lower part: F 1 and E 0 start at bit
                // 16, both 0 at bit 48. F is bit 4 of `i`, which `look_up` with 4 inputs drops.
                return [mask, first](unsigned i) {
                    return look_up(mask >> (i >> 4 & 1 ? first : first + 32), i, 4);
                };
            };
            when_one = combine(data_pins(atom, "ABCDF"), quarter(0));
            when_zero = combine(data_pins(atom, "ABGDF"), quarter(16));
            choice = pin(atom, DB_DATAE);
        } else {
            // H at 1 selects the low 32 bits of the mask, H at 0 the high ones, where F and G take
            // the places of C and D.
            when_one = combine(data_pins(atom, "ABCDE"), [mask](unsigned i) { return look_up(mask, i, 5); });
            when_zero =
                combine(data_pins(atom, "ABFGE"), [mask](unsigned i) { return look_up(mask >> 32, i, 5); });
            choice = pin(atom, DB_DATAH);
        }
        drive(net_of(atom, DB_COMB_OUT), {when_one, when_zero, choice},
              [](unsigned i) { return i & 4 ? i & 1 : i & 2; });
    }

    // Adds two operands, both looked up in the mask, or one of them from the shared input.
    void add_sum_cell(const CDB_ATOM_NODE* atom) {
        const uint64_t mask = atom->get_lutmask();
        const bool is_shared = atom->test_bit(CDB_ATOM_BITS_SHARED_ARITH);
        PINS pins = data_pins(atom, "ABCDF");
        if (is_shared) pins[4] = pin(atom, DB_SHAREIN);
        pins.push_back(pin(atom, DB_CIN));
        // The first operand comes from mask bits 0 to 15; the second from bits 32 to 47, with F in
        // the place of D, and inverted. With all inputs 1, mask bit 0 set and bit 32 clear, both
        // operands are 1 and the carry makes 3: sum 1, carry out 1.
        const auto add = [mask, is_shared](unsigned i) {
            const unsigned other = i >> 4 & 1, carry = i >> 5 & 1;
            const unsigned first = look_up(mask, i, 4);
            const unsigned second = is_shared ? other : !look_up(mask >> 32, (i & 7) | other << 3, 4);
            return first + second + carry;
        };
        drive(net_of(atom, DB_SUM_OUT), pins, [add](unsigned i) { return add(i) & 1; });
        drive(net_of(atom, DB_COUT), pins, [add](unsigned i) { return add(i) & 2; });
        // The upper function is handed on as looked up, without the inversion that a second
        // operand gets.
        if (is_shared)
            drive(net_of(atom, DB_SHAREOUT), data_pins(atom, "ABCD"),
                  [mask](unsigned i) { return look_up(mask >> 32, i, 4); });
    }

    // Passes its carry on or generates one; or adds both functions to it.
    void add_carry_cell(const CDB_ATOM_NODE* atom) {
        const uint64_t mask = atom->get_lutmask();
        const bool is_physical = m_has_physical_masks;
        PINS pins = data_pins(atom, "ABCD");
        pins.push_back(pin(atom, DB_CIN));
        // `p` comes from mask bits 0 to 15, `g` from 16 to 31. With physical masks `p` passes the
        // carry on and otherwise `g` replaces it: `p` 0, `g` 1, carry 0 give sum 0 and carry out
        // 1. Adding them gives sum 1 and carry out 0.
        const auto add = [mask, is_physical](unsigned i) -> unsigned {
            const unsigned carry = i >> 4 & 1;
            const unsigned p = look_up(mask, i, 4), g = look_up(mask >> 16, i, 4);
            if (!is_physical) return p + g + carry;
            return (p ^ carry) | (p ? carry : g) << 1;
        };
        drive(net_of(atom, DB_SUM_OUT), pins, [add](unsigned i) { return add(i) & 1; });
        drive(net_of(atom, DB_COUT), pins, [add](unsigned i) { return add(i) & 2; });
    }

    // Registers

    struct CONTROLS {
        PIN clock;
        PIN enable;
        PIN clear;
        bool clears_at_once;
    };

    // Equal pins share an index; a net and its inverse are two clocks. Not to be called once
    // `separate_clocks` has rewritten the pins, as the map keeps the old ones.
    unsigned clock_of(PIN pin) {
        const auto [clock, is_new] = m_clocks.emplace(pin, unsigned(m_circuit.clocks.size()));
        if (is_new) m_circuit.clocks.push_back(pin);
        return clock->second;
    }

    void add_register(unsigned net, PIN data, const CONTROLS& controls) {
        const unsigned clock = clock_of(controls.clock);
        // A clear that waits for the clock is merged into the data, which is then 1 only for data
        // 1 and clear 0. A ZERO clear leaves the data pin as it was and adds no table.
        if (!controls.clears_at_once)
            data = combine({data, controls.clear}, [](unsigned i) { return i == 1; });
        const PIN clear = controls.clears_at_once ? controls.clear : ZERO;
        m_circuit.registers.push_back({net, clock, data, controls.enable, clear});
    }

    void add_register(const CDB_ATOM_NODE* atom) {
        const PINS pins = {pin(atom, DB_DATAIN), pin(atom, DB_SDATA), pin(atom, DB_SLOAD),
                           pin(atom, DB_SCLR)};
        // The clear beats the load, and the load beats DATAIN: with SLOAD 1 and SDATA 0, a DATAIN
        // of 1 is ignored and 0 is stored.
        const PIN data = combine(pins, [](unsigned i) { return i & 8 ? 0 : i & 4 ? i & 2 : i & 1; });
        const CONTROLS controls = {pin(atom, DB_CLOCK), pin(atom, DB_ENA), pin(atom, DB_ACLR), true};
        add_register(net_of(atom, DB_REG_OUT), data, controls);
    }

    // Blocks

    void add_lutram(const CDB_ATOM_NODE* atom) {
        const unsigned net = net_of(atom, DB_PORT_B_DATA_OUT);
        if (net == NONE) return;
        const auto both = [](unsigned i) { return i == 3; };
        const PIN enable = combine({pin(atom, DB_ENA0), pin(atom, DB_ENA1)}, both);
        const CONTROLS controls = {pin(atom, DB_CLK0), enable, ZERO, false};
        // Puts a register before each address bit, on a fresh net that the memory then reads. The
        // scan ends at the first index without a terminal.
        const auto register_address = [&](DB_INPUT_PORT_TYPE port) {
            PINS address;
            for (int i = 0; atom->get_input_term_by_type(port, i); ++i) {
                address.push_back(2 * m_circuit.net_count++);
                add_register(address.back() / 2, pin(atom, port, i), controls);
            }
            return address;
        };
        ATOM_CIRCUIT::MEMORY memory;
        memory.net = net;
        memory.clock = clock_of(controls.clock);
        memory.data = pin(atom, DB_PORTA_DATAIN);
        memory.write_enable = combine({enable, pin(atom, DB_WRITE_ENABLE)}, both);
        memory.write_address = register_address(DB_WRITE_ADDRESS);
        memory.read_address = register_address(DB_READ_ADDRESS);
        // With four address bits against five there are 32 words, and the narrower side, its top
        // bit 0, reaches the first 16. Words for which no contents are given stay 0.
        const size_t address_bits = std::max(memory.write_address.size(), memory.read_address.size());
        memory.write_address.resize(address_bits, ZERO);
        memory.read_address.resize(address_bits, ZERO);
        memory.contents.resize(size_t(1) << address_bits);
        if (const KTL_BOOL_VECTOR* contents =
                cga_current_interface()->get_content_bits(atom, CGA_LUTRAM_CONTENTS))
            for (unsigned word = 0; word < std::min<size_t>(memory.contents.size(), contents->size()); ++word)
                memory.contents[word] = contents->get(word);
        m_circuit.memories.push_back(std::move(memory));
    }

    void add_dsp(const CDB_ATOM_NODE* atom) {
        add_product(atom, DB_AX, DB_AY, DB_RESULTA);
        add_product(atom, DB_BX, DB_BY, DB_RESULTB);
    }

    // The multiplier stands behind the input registers. Where it stands among them cannot be seen, as all
    // of them start at 0 and those behind it share one clear.
    void add_product(const CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE x, DB_INPUT_PORT_TYPE y,
                     DB_OUTPUT_PORT_TYPE result) {
        bool is_used = false;
        for (int i = 0; i < 2 * MULTIPLIER_WIDTH; ++i) is_used |= net_of(atom, result, i) != NONE;
        if (!is_used) return;
        const CUT_MAC_UNIFIED_UTIL util;
        const PINS x_bits = add_stage(atom, util.get_input_port_clock(atom, x, 0), 0, port_pins(atom, x));
        const PINS y_bits = add_stage(atom, util.get_input_port_clock(atom, y, 0), 0, port_pins(atom, y));
        PINS bits = multiply(x_bits, y_bits);
        // Behind the multiplier only the clocks of `x` are asked. A stage without a clock hands
        // its bits through.
        bits = add_stage(atom, util.get_input_port_clock(atom, x, 1), 1, bits);
        bits = add_stage(atom, util.get_input_port_clock(atom, x, 2), 1, bits);
        bits = add_stage(atom, util.get_output_port_clock(atom, result), 1, bits);
        for (int i = 0; i < 2 * MULTIPLIER_WIDTH; ++i)
            drive(net_of(atom, result, i), {bits[i]}, [](unsigned bit) { return bit; });
    }

    PINS port_pins(const CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port) const {
        PINS pins;
        // Missing terminals read 0, so a narrow operand is widened with zeros; the product is
        // unsigned.
        for (int i = 0; i < MULTIPLIER_WIDTH; ++i) pins.push_back(pin(atom, port, i));
        return pins;
    }

    PINS add_stage(const CDB_ATOM_NODE* atom, CDB_MAC_CLK_ENUM clock, int clear, const PINS& data) {
        if (clock == CDB_MAC_CLK_NONE) return data;
        const int index = clock - CDB_MAC_CLK_0;
        const CONTROLS controls = {
            pin(atom, DB_CLOCK, index), pin(atom, DB_ENA, index), pin(atom, DB_ACLR, clear),
            CUT_MAC_UNIFIED_UTIL().get_clear_type(atom) == CUT_MAC_UNIFIED_UTIL::ASYNC_CLEAR_TYPE};
        PINS stored;
        for (const PIN bit : data) {
            // A register for a constant 0 would start at 0 and stay there. A constant 1 does need
            // one, as its output is 0 until an edge loads it.
            if (bit != ZERO) {
                stored.push_back(2 * m_circuit.net_count++);
                add_register(stored.back() / 2, bit, controls);
            } else {
                stored.push_back(ZERO);
            }
        }
        return stored;
    }

    // Long multiplication: for each bit of `y`, `x` shifted by `i` is added with a rippling carry.
    // For 3 times 3 the first row leaves 0011, the second adds 0110 and leaves 1001. Rows go on
    // above `x` so that the carry can reach the top; 18 by 18 bits fit in 36.
    PINS multiply(const PINS& x, const PINS& y) {
        PINS sum(2 * MULTIPLIER_WIDTH, ZERO);
        for (size_t i = 0; i < y.size(); ++i) {
            PIN carry = ZERO;
            for (size_t j = 0; i + j < sum.size(); ++j) {
                // This copy lets both functions see the old carry, although `carry` is replaced
                // first. Where `y[i]` is ZERO they fold to the old sum without a table.
                const PINS pins = {sum[i + j], carry, j < x.size() ? x[j] : ZERO, y[i]};
                const auto add = [](unsigned k) { return (k & 1) + (k >> 1 & 1) + (k >> 2 & k >> 3 & 1); };
                carry = combine(pins, [add](unsigned k) { return add(k) & 2; });
                sum[i + j] = combine(pins, [add](unsigned k) { return add(k) & 1; });
            }
        }
        return sum;
    }

    // Pins, RAM blocks and boxes without content: where the logic begins and ends.
    void add_edge(CDB_ATOM_NODE* atom) {
        const std::string path = atom->get_instance_name()->get_short_hpath(0);
        const auto name = [&](const auto* term) {
            if (atom->is_pin() && int(term->get_port_type()) == DB_PIN_IN) return path;
            std::string port;
            term->get_wysiwyg_port_name(port);
            return path + "|" + port;
        };
        for (CDB_ATOM_OTERM* oterm : atom->oterms()) {
            if (cdb_hier_get_equivalent_iterm(oterm)) continue;
            // The last field is only a mark at first: `separate_clocks` replaces a nonzero one
            // with the number of a net for the clock.
            m_circuit.inputs.push_back({name(oterm), m_nets[oterm], is_clock(oterm)});
        }
        for (CDB_ATOM_ITERM* iterm : atom->iterms()) {
            if (cdb_hier_get_equivalent_oterm(iterm)) continue;
            const bool is_clock = iterm->get_port_type() == DB_CLOCK;
            const PIN source = pin(iterm);
            // Enters the pin among the clocks even if no register uses it, so that the logic
            // before it is treated as clock logic.
            if (is_clock) clock_of(source);
            m_circuit.outputs.push_back({name(iterm), source, is_clock});
        }
    }

    static bool is_clock(CDB_ATOM_OTERM* source) {
        // Looks at direct loads only. A clock that first passes a combinational cell is recognized
        // if that cell's input has a global type.
        for (const CDB_ATOM_ITERM* load : source->fanout(CDB_TRAVERSE::FLAT)) {
            const DB_INPUT_PORT_TYPE port = load->get_port_type();
            if (port == DB_CLOCK || port == DB_CLK0) return true;
            if (load->get_global_type() && load->get_my_node()->is_lcell_comb()) return true;
        }
        return false;
    }

    // Order

    void find_drivers() {
        // To be repeated when tables have moved or nets were added, as the indexes go stale and
        // new nets lie beyond the end.
        m_table_of.assign(m_circuit.net_count, NONE);
        for (size_t i = 0; i < m_circuit.tables.size(); ++i)
            m_table_of[m_circuit.tables[i].net] = unsigned(i);
    }

    // Depth first from each table; where a way leads back to itself, its last link is ignored.
    void sort_tables() {
        find_drivers();
        const std::vector<TABLE>& tables = m_circuit.tables;
        std::vector<TABLE> sorted;
        sorted.reserve(tables.size());
        enum STATE : char { NEW, OPEN, DONE };
        std::vector<STATE> states(tables.size(), NEW);
        struct STEP {
            unsigned table;
            unsigned next_input;
        };
        std::vector<STEP> way;
        for (unsigned start = 0; start < tables.size(); ++start) {
            if (states[start] == NEW) way.push_back({start, 0});
            while (!way.empty()) {
                STEP& step = way.back();
                const TABLE& table = tables[step.table];
                states[step.table] = OPEN;
                if (step.next_input == table.input_count) {
                    states[step.table] = DONE;
                    sorted.push_back(table);
                    way.pop_back();
                    continue;
                }
                // The input is counted before any push, since `push_back` may move the steps and
                // leave `step` dangling.
                const unsigned before = m_table_of[table.inputs[step.next_input++]];
                if (before == NONE) continue;
                // An open table is on the current way, so this input closes a loop. The order then
                // does not hold for this link, which later steps learn from the flag.
                if (states[before] == OPEN) m_circuit.has_loops = true;
                if (states[before] == NEW) way.push_back({before, 0});
            }
        }
        m_circuit.tables = std::move(sorted);
    }

    // By table: it lies on a way from a clock input, which has a twin, to what that clocks.
    std::vector<bool> find_clock_tables(const std::vector<unsigned>& twins) {
        const std::vector<TABLE>& tables = m_circuit.tables;
        std::vector<bool> hears_clock(tables.size());
        for (size_t i = 0; i < tables.size(); ++i)
            for (unsigned k = 0; k < tables[i].input_count; ++k) {
                const unsigned net = tables[i].inputs[k];
                const bool is_clock = twins[net] != NONE;
                // A gate in a clock's way counts too, since the original stays among the tables
                // beside its copy.
                m_circuit.has_clocks_as_data |= is_clock;
                // `NONE` is never less than `i`, so the comparison also keeps nets without a table
                // from serving as an index.
                if (is_clock || (m_table_of[net] < i && hears_clock[m_table_of[net]])) hears_clock[i] = true;
            }

        // Goes backwards from the clock pins and stops at tables that hear no clock: of a clock
        // gate the gate is marked, but not the logic that makes its enable. The marks also end
        // loops.
        std::vector<bool> serves_clock(tables.size());
        std::vector<unsigned> nets;
        for (const PIN clock : m_circuit.clocks) nets.push_back(clock / 2);
        while (!nets.empty()) {
            const unsigned table = m_table_of[nets.back()];
            nets.pop_back();
            if (table == NONE || !hears_clock[table] || serves_clock[table]) continue;
            serves_clock[table] = true;
            nets.insert(nets.end(), tables[table].inputs, tables[table].inputs + tables[table].input_count);
        }
        return serves_clock;
    }

    // Gives clocks nets of their own, and copies of the tables through which they pass.
    void separate_clocks() {
        find_drivers();
        const std::vector<TABLE>& tables = m_circuit.tables;
        std::vector<unsigned> twins(m_circuit.net_count, NONE);  // by net: what clocks see of it
        for (ATOM_CIRCUIT::INPUT& input : m_circuit.inputs)
            if (input.clock_net) twins[input.net] = input.clock_net = m_circuit.net_count++;
        const std::vector<bool> serves_clock = find_clock_tables(twins);
        for (const ATOM_CIRCUIT::REGISTER& reg : m_circuit.registers)
            m_circuit.has_clocks_as_data |= twins[reg.clear / 2] != NONE;

        const auto as_clock = [&](unsigned net) { return twins[net] == NONE ? net : twins[net]; };
        // Going forward gives a driver its twin before its reader is copied, and leaves the copies
        // sorted as well.
        for (size_t i = 0; i < tables.size(); ++i) {
            if (!serves_clock[i]) continue;
            TABLE copy = tables[i];
            for (unsigned k = 0; k < copy.input_count; ++k) copy.inputs[k] = as_clock(copy.inputs[k]);
            twins[copy.net] = m_circuit.net_count++;
            copy.net = twins[copy.net];
            m_circuit.clock_tables.push_back(copy);
        }
        // The inversion stays: pin 15, net 7 inverted, becomes 81 if the twin is net 40. Registers
        // and memories hold indexes of clocks and need no change.
        for (PIN& clock : m_circuit.clocks) clock = 2 * as_clock(clock / 2) + clock % 2;
        for (ATOM_CIRCUIT::OUTPUT& output : m_circuit.outputs)
            if (output.is_clock) output.pin = 2 * as_clock(output.pin / 2) + output.pin % 2;
    }

    // Clocks and clears act on each other, so what they see is followed before the rest.
    void put_control_tables_first() {
        std::vector<bool> is_seen(m_circuit.net_count);
        const auto see_inputs = [&](const TABLE& table) {
            for (unsigned k = 0; k < table.input_count; ++k) is_seen[table.inputs[k]] = true;
        };
        for (const PIN clock : m_circuit.clocks) is_seen[clock / 2] = true;
        for (const TABLE& table : m_circuit.clock_tables) see_inputs(table);
        for (const ATOM_CIRCUIT::REGISTER& reg : m_circuit.registers) is_seen[reg.clear / 2] = true;
        const auto is_control = [&](const TABLE& table) { return m_circuit.has_loops || is_seen[table.net]; };
        std::vector<TABLE>& tables = m_circuit.tables;
        // Going backwards, a table is met after those that read it, so one pass marks all that
        // lies before a clock or clear. Loops break this, and then `is_control` takes every table.
        for (auto table = tables.rbegin(); table != tables.rend(); ++table) {
            if (is_control(*table)) see_inputs(*table);
        }
        // Stable, so that drivers stay before readers in both groups. If T2 of T0, T1, T2 drives a
        // clear and reads T0, the order becomes T0, T2, T1 and the count 2.
        m_circuit.control_tables =
            std::stable_partition(tables.begin(), tables.end(), is_control) - tables.begin();
    }

    ATOM_CIRCUIT& m_circuit;
    CDB_ATOM_NETLIST* m_netlist;
    bool m_has_operands_apart;  // arithmetic cells look up two operands and add them
    bool m_has_physical_masks;
    std::unordered_map<const CDB_ATOM_OTERM*, unsigned> m_nets;
    // By pin: its index in the circuit's clocks.
    std::unordered_map<PIN, unsigned> m_clocks;
    std::vector<unsigned> m_table_of;  // by net: the table that drives it
};

}  // namespace

// The builder counts `net_count` up, appends to the lists and only ever raises the flags, so the
// members need their start values before this body runs, with `net_count` above 0.
ATOM_CIRCUIT::ATOM_CIRCUIT(CDB_ATOM_NETLIST* netlist) {
    BUILDER(*this, netlist).build();
}
