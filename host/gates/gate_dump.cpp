// A netlist as text, one gate a line:
//   q[1]: dff data=!sum[1] clock=clk enable=en
// Names stand for the drivers, "#n" for the n-th gate when it has no name. "!" inverts, "-" is
// unconnected. Buses stand in brackets, bit 0 first. Inputs tied to their idle constants are left out.

#include <algorithm>
#include <fstream>
#include <unordered_map>

#include "host/common/msg.h"
#include "host/gates/cdb_sgate_hierarchy.h"
#include "host/gates/gate_functions.h"

namespace {

// Gives the name under which a port is written. RAM ports are looked up by their place in
// SGATE_RAM_PORTS, so that one list of names serves both ports: port B's write data is
// "b_write_data". A type that no table knows is written as its number.
std::string get_port_name(DB_INPUT_PORT_TYPE type, bool is_ram) {
    static const std::unordered_map<int, const char*> GATE_PORTS = {
        {DB_DATAIN, "data"},          {DB_CLOCK, "clock"},
        {DB_ACLR, "clear"},           {DB_ACLR2, "clear2"},
        {DB_ENA, "enable"},           {DB_RESERVED_0, "reserved0"},
        {DB_RESERVED_1, "reserved1"}, {DB_SCLR, "sync_clear"},
        {DB_SLOAD, "sync_load"},      {DB_LATCH_ENABLE, "enable"},
        {DB_DATAA, "data0"},          {DB_DATAB, "data1"},
        {DB_MUX_SELECT, "select"},    {DB_MAX_INPUT_PORT_TYPE, "in"}};
    static const std::pair<DB_INPUT_PORT_TYPE CDB_SGATE_RAM_PORTS::*, const char*> RAM_PORTS[] = {
        {&CDB_SGATE_RAM_PORTS::write_data, "write_data"},
        {&CDB_SGATE_RAM_PORTS::byte_enable, "byte_enable"},
        {&CDB_SGATE_RAM_PORTS::write_address, "write_address"},
        {&CDB_SGATE_RAM_PORTS::read_address, "read_address"},
        {&CDB_SGATE_RAM_PORTS::write_enable, "write_enable"},
        {&CDB_SGATE_RAM_PORTS::write_clock, "write_clock"},
        {&CDB_SGATE_RAM_PORTS::write_clear, "write_clear"},
        {&CDB_SGATE_RAM_PORTS::read_clock, "read_clock"},
        {&CDB_SGATE_RAM_PORTS::read_clock_enable, "read_clock_enable"},
        {&CDB_SGATE_RAM_PORTS::read_clear, "read_clear"}};
    if (is_ram) {
        for (int p = 0; p < 2; ++p) {
            for (const auto& [port, name] : RAM_PORTS) {
                if (SGATE_RAM_PORTS[p].*port == type) return std::string(p == 0 ? "" : "b_") + name;
            }
        }
    }
    auto found = GATE_PORTS.find(type);
    return found == GATE_PORTS.end() ? std::to_string(type) : found->second;
}

// Writes one netlist to one stream. The constructor numbers the gates without a name, and write()
// then goes through the netlist in the same order. Both stream and netlist are borrowed and must
// outlive the object.
class WRITER {
public:
    WRITER(std::ostream& out, CDB_SGATE_NETLIST* netlist) : m_out(out), m_netlist(netlist) {
        // All numbers are given before anything is written, because a gate may be driven by one
        // that comes later in the netlist. Only gates without a name count: in the order a,
        // unnamed, b, unnamed the two become #1 and #2.
        for (const CDB_SGATE_NODE* node : netlist->nodes()) {
            if (!node->get_name()[0]) m_numbers.emplace(node, m_numbers.size() + 1);
        }
    }

    void write() {
        for (CDB_SGATE_NODE* node : m_netlist->nodes()) {
            write_name(node);
            m_out << ": ";
            write_kind(node);
            write_inputs(node);
            m_out << '\n';
        }
    }

private:
    void write_name(const CDB_SGATE_NODE* node) {
        if (node->get_name()[0]) {
            m_out << node->get_name();
            return;
        }
        auto found = m_numbers.find(node);
        m_out << '#';
        // A question mark stands for a nameless gate that wasn't among the netlist's nodes when
        // the numbers were given, such as a driver outside it.
        found == m_numbers.end() ? m_out << '?' : m_out << found->second;
    }

    // The kind with what else decides the gate's function.
    void write_kind(const CDB_SGATE_NODE* node) {
        // Indexed by the comb type, so the order must follow the values of that enum from 0.
        static const char* const COMB_NAMES[] = {"and", "or", "xor"};
        switch (node->get_sgate_type()) {
            case CDB_SGATE_COMB_ENUM:
                m_out << COMB_NAMES[static_cast<const CDB_SGATE_COMB*>(node)->get_comb_type()];
                return;
            case CDB_SGATE_IO_ENUM:
                // Seen from the netlist: an IO gate with an output terminal drives it and is an
                // input.
                m_out << (node->get_oterm_count() > 0 ? "input" : "output");
                return;
            default:
                m_out << node->get_string_type_name();
        }
        if (const auto* dff = dynamic_cast<const CDB_SGATE_DFF*>(node)) {
            if (dff->get_power_up_flags()) m_out << " power_up=" << dff->get_power_up_flags();
        } else if (const auto* op = dynamic_cast<const CDB_SGATE_OPERATOR*>(node)) {
            m_out << ' ' << op->get_operator_type();
        } else if (const auto* ram = dynamic_cast<const CDB_SGATE_RAM*>(node)) {
            m_out << ' ' << ram->get_actual_read_depth() << 'x' << ram->get_read_data_width();
            if (ram->is_true_dual_port()) m_out << " true_dual_port";
            const std::string& file = ram->get_mif_filename();
            // Only the file's own name is kept, so "a/b/rom.mif" becomes "rom.mif". Without a
            // slash rfind gives npos, and npos + 1 is 0, which keeps the whole name.
            if (!file.empty()) m_out << " mif=" << file.substr(file.rfind('/') + 1);
        } else if (const auto* component = dynamic_cast<const CDB_SGATE_COMPONENT*>(node)) {
            m_out << ' ' << component->get_component_type();
            for (const CDB_SGATE_PARAMETER& parameter : component->get_parameters()) {
                m_out << ' ' << parameter.name << '=' << parameter.get_text();
            }
        }
    }

    // Operators and components keep their inputs by port, so each port is written as it stands,
    // constants included. All other gates have a plain row of terminals, from which the buses are
    // put together by port type.
    void write_inputs(CDB_SGATE_NODE* node) {
        if (node->get_sgate_type() == CDB_SGATE_OPERATOR_ENUM) {
            auto* op = static_cast<CDB_SGATE_OPERATOR*>(node);
            for (const int p : {OPERATOR_SELECT_PORT, OPERATOR_DATA_PORT}) {
                std::vector<CDB_SGATE_ITERM*> bus;
                for (int i = 0; i < op->get_width(p); ++i) bus.push_back(op->get_port(p)->get_iterm(i));
                write_bus(p == OPERATOR_SELECT_PORT ? "a" : "b", bus);
            }
            return;
        }
        if (node->get_sgate_type() == CDB_SGATE_COMPONENT_ENUM) {
            for (const CDB_SGATE_COMPONENT_PORT& port :
                 static_cast<CDB_SGATE_COMPONENT*>(node)->get_ports()) {
                write_bus(port.name, port.iterms);
            }
            return;
        }
        // Neighbours with one port type are a bus.
        std::vector<CDB_SGATE_ITERM*> bus;
        for (unsigned i = 0; i < node->get_iterm_count(); ++i) {
            CDB_SGATE_ITERM* iterm = node->get_iterm(i);
            if (!iterm) continue;
            // A change of type ends the bus. Terminals of types data, data, clock give one bus of
            // two and a single clock. Equal types with another type between them stay two buses.
            if (!bus.empty() && bus[0]->get_port_type() != iterm->get_port_type()) {
                write_port(bus);
                bus.clear();
            }
            bus.push_back(iterm);
        }
        // The last bus has no change of type after it to end it.
        if (!bus.empty()) write_port(bus);
    }

    void write_port(const std::vector<CDB_SGATE_ITERM*>& bus) {
        const DB_INPUT_PORT_TYPE type = bus[0]->get_port_type();
        // A bus is left out only if each bit is at the idle value; a single other bit brings back
        // the whole bus, so that positions stay readable. DB_MAX_INPUT_PORT_TYPE is exempt: a
        // constant on such an input is always written.
        const bool is_idle =
            type != DB_MAX_INPUT_PORT_TYPE && std::all_of(bus.begin(), bus.end(), [type](const auto* iterm) {
                return iterm->is_vcc_or_gnd() && iterm->is_vcc() == cdb_sgate_idle_value(type);
            });
        const bool is_ram = dynamic_cast<CDB_SGATE_RAM*>(bus[0]->get_my_node()) != nullptr;
        if (!is_idle) write_bus(get_port_name(type, is_ram), bus);
    }

    // Writes " data=a" for one bit and " data=[a b]" for more. An empty bus leaves no trace.
    void write_bus(const std::string& name, const std::vector<CDB_SGATE_ITERM*>& bus) {
        if (bus.empty()) return;
        m_out << ' ' << name << '=';
        if (bus.size() > 1) m_out << '[';
        for (size_t i = 0; i < bus.size(); ++i) {
            if (i > 0) m_out << ' ';
            write_signal(bus[i]);
        }
        if (bus.size() > 1) m_out << ']';
    }

    void write_signal(const CDB_SGATE_ITERM* iterm) {
        // The order of the tests matters: a driver is asked for only once the terminal is known to
        // be connected and not constant. Null entries, possible in a component's port, count as
        // unconnected.
        if (!iterm || !iterm->is_connected()) {
            m_out << '-';
        } else if (iterm->is_vcc_or_gnd()) {
            // A bool goes to the stream as 0 or 1.
            m_out << iterm->is_vcc();
        } else {
            if (iterm->is_inverted()) m_out << '!';
            write_driver(iterm->get_source());
        }
    }

    // Adds the output's position only where the driver has several: bit 3 of a RAM named m is
    // "m.3", while a gate with one output is just its name.
    void write_driver(const CDB_SGATE_OTERM* source) {
        const CDB_SGATE_NODE* driver = source->get_my_node();
        write_name(driver);
        if (driver->get_oterm_count() < 2) return;
        // Nothing else ends the search, so source must be among the outputs of its own driver.
        unsigned bit = 0;
        while (driver->get_oterm(bit) != source) ++bit;
        m_out << '.' << bit;
    }

    std::ostream& m_out;
    CDB_SGATE_NETLIST* m_netlist;
    std::unordered_map<const CDB_SGATE_NODE*, size_t> m_numbers;  // of gates without a name
};

}  // namespace

// Numbers are given afresh on each call, so "#3" may be another gate once the netlist has changed.
void rtl_write_sgate_netlist(std::ostream& out, CDB_SGATE_NETLIST* netlist) {
    WRITER(out, netlist).write();
}

void rtl_dump_sgate_netlist(CDB_SGATE_HIERARCHY*, CDB_SGATE_NETLIST* netlist, const char* name) {
    std::ofstream file(name);
    rtl_write_sgate_netlist(file, netlist);
    // Closed before the test, since closing flushes the buffer and may be what fails. The stream
    // also keeps an earlier failure to open or write, so one test covers all three. A failure
    // gives just a warning.
    file.close();
    if (!file) msg_post<MSG_W>(277004, "Can't write the netlist to %1!s!/SGATE_DUMP_NOT_WRITTEN", name);
}
