#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "host/common/dev.h"
#include "host/gates/basex_elaborate_info.h"
#include "host/gates/cdb_sgate_hierarchy.h"
#include "host/gates/cdb_sgate_ram.h"
#include "host/samples/temporary_project_folder.h"

class CMP_FACADE;

// What an input is connected to: a gate's output, perhaps inverted, a constant or, by default, nothing.
class GATE_SIGNAL {
public:
    GATE_SIGNAL() = default;
    GATE_SIGNAL(CDB_SGATE_OTERM* driver) : m_kind(DRIVEN), m_driver(driver) {}
    GATE_SIGNAL(CDB_SGATE_NODE* gate) : GATE_SIGNAL(gate->get_oterm(0)) {}

    static GATE_SIGNAL gnd() { return !vcc(); }
    static GATE_SIGNAL vcc() { return GATE_SIGNAL(CONSTANT); }
    static GATE_SIGNAL constant(bool value) { return value ? vcc() : gnd(); }
    GATE_SIGNAL operator!() const;

    bool is_open() const { return m_kind == OPEN; }
    CDB_SGATE_OTERM* driver() const { return m_driver; }  // null when open or constant
    CDB_SGATE_NODE* gate() const { return m_driver ? m_driver->get_my_node() : nullptr; }

    void connect(CDB_SGATE_ITERM* load) const;

private:
    enum KIND { OPEN, CONSTANT, DRIVEN };
    explicit GATE_SIGNAL(KIND kind) : m_kind(kind) {}

    KIND m_kind = OPEN;
    bool m_is_inverted = false;
    CDB_SGATE_OTERM* m_driver = nullptr;
};

using GATE_BUS = std::vector<GATE_SIGNAL>;  // lowest bit first

// What a register listens to besides its data; the clock alone is enough: {clk}.
struct GATE_CONTROLS {
    GATE_SIGNAL clock = {};
    GATE_SIGNAL enable = {};
    GATE_SIGNAL clear = {};  // at once, clock or not
    GATE_SIGNAL sync_clear = {};
};

// One port of a RAM gate. What stays empty is idle; the lengths of the buses make its shape.
struct GATE_RAM_PORT {
    GATE_BUS write_address = {};
    GATE_BUS write_data = {};
    GATE_SIGNAL write_enable = {};
    GATE_SIGNAL write_clock = {};
    GATE_BUS read_address = {};
    int read_width = 0;
    GATE_BUS byte_enables = {};
    GATE_CONTROLS read_controls = {};  // with a clock, the gate registers its read address
};

// A synthesis netlist with all that a host process sets up around it: compilation, names, elaboration and
// hierarchy block, taken down in reverse. One at a time. While it lives, the project directory is a temporary
// one, for the memory files that the design has and those that an engine writes.
//
//     GATE_DESIGN d;
//     auto clk = d.input("clk");
//     auto q = d.reg("q", d.and_gate({d.input("a"), !d.input("b")}), {clk});
//     d.output("y", q);
class GATE_DESIGN {
public:
    explicit GATE_DESIGN(DEV_FAMILY_ENUM family = DEV_FAMILY_TESKA, const std::string& device = "AUTO");
    ~GATE_DESIGN();
    GATE_DESIGN(const GATE_DESIGN&) = delete;

    CMP_FACADE* facade() { return m_facade.get(); }
    BASEX_ELABORATE_INFO* elaborate_info() { return &m_elaborate_info; }
    CDB_SGATE_HIERARCHY* hierarchy() { return m_hierarchy.get(); }
    CDB_SGATE_NETLIST* netlist() { return m_hierarchy->get_netlist(); }
    size_t gate_count() const { return m_gate_count; }
    std::string text();  // the netlist, one gate a line; equal designs give equal texts

    // Pins; a bus has name[0], name[1], ...
    GATE_SIGNAL input(const std::string& name);
    GATE_BUS inputs(const std::string& name, int width);
    void output(const std::string& name, GATE_SIGNAL data);
    void outputs(const std::string& name, const GATE_BUS& data);

    // Logic. Such gates have no names.
    GATE_SIGNAL and_gate(const GATE_BUS& inputs) { return comb(CDB_SGATE_COMB::AND, inputs); }
    GATE_SIGNAL or_gate(const GATE_BUS& inputs) { return comb(CDB_SGATE_COMB::OR, inputs); }
    GATE_SIGNAL xor_gate(const GATE_BUS& inputs) { return comb(CDB_SGATE_COMB::XOR, inputs); }
    GATE_SIGNAL mux(GATE_SIGNAL select, GATE_SIGNAL data_0, GATE_SIGNAL data_1);

    // Operators: a multiplexer with 2^select data inputs, a decoder, and arithmetic.
    GATE_SIGNAL wide_mux(const std::string& name, const GATE_BUS& select, const GATE_BUS& data);
    GATE_BUS decoder(const std::string& name, const GATE_BUS& inputs);
    GATE_BUS arithmetic(const std::string& name, CDB_SGATE_OPERATOR::OPERATOR_TYPE type, const GATE_BUS& a,
                        const GATE_BUS& b, int width);

    // Registers, for one bit, for a bus, and in a row.
    GATE_SIGNAL reg(const std::string& name, GATE_SIGNAL data, const GATE_CONTROLS& controls);
    GATE_BUS regs(const std::string& name, const GATE_BUS& data, const GATE_CONTROLS& controls);
    GATE_BUS reg_chain(const std::string& name, GATE_SIGNAL data, int length, const GATE_CONTROLS& controls);
    GATE_SIGNAL latch(const std::string& name, GATE_SIGNAL data, GATE_SIGNAL enable, GATE_SIGNAL clear = {});

    // RAM gates; a port B with anything in it makes a true dual port.
    CDB_SGATE_SYNCHRONOUS_RAM* ram(const std::string& name, const GATE_RAM_PORT& port_a,
                                   const GATE_RAM_PORT& port_b = {});
    CDB_SGATE_ASYNCHRONOUS_RAM* asynchronous_ram(const std::string& name, const GATE_RAM_PORT& port_a,
                                                 const GATE_RAM_PORT& port_b = {});
    static GATE_BUS read_data(CDB_SGATE_RAM* ram, CDB_RAM_PORT_ENUM port = CDB_RAM_PORT_A);
    // Gives the memory initial contents, in a file that goes with the design.
    void set_contents(CDB_SGATE_RAM* ram, const std::function<bool(unsigned word, unsigned bit)>& contents);

    // Connects an input anew, for feedback.
    static void connect(GATE_SIGNAL gate, unsigned position, GATE_SIGNAL signal);

private:
    template <class GATE>
    GATE* add(GATE* gate);
    GATE_SIGNAL comb(int type, const GATE_BUS& inputs);
    CDB_SGATE_OPERATOR* add_operator(const std::string& name, int type, const GATE_BUS& a, const GATE_BUS& b,
                                     int output_width);
    template <class RAM>
    RAM* add_ram(const std::string& name, const GATE_RAM_PORT& port_a, const GATE_RAM_PORT& port_b);
    HDB_INSTANCE_NAME* instance_name(const std::string& name);

    std::unique_ptr<CMP_FACADE> m_facade;
    BASEX_ELABORATE_INFO m_elaborate_info;
    std::unique_ptr<CDB_SGATE_HIERARCHY> m_hierarchy;
    TEMPORARY_PROJECT_FOLDER m_project_folder;
    size_t m_gate_count = 0;
    int m_content_files = 0;
};
