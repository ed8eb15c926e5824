#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "host/common/db_ports.h"

class CDB_SGATE_HIERARCHY;
class CDB_SGATE_ITERM;
class CDB_SGATE_NETLIST;
class CDB_SGATE_NODE;
class CDB_SGATE_OTERM;
class HDB_INSTANCE_NAME;

enum CDB_SGATE_TYPE {
    CDB_SGATE_BUFFER_ENUM = 0,
    CDB_SGATE_COMB_ENUM = 1,
    CDB_SGATE_DFF_ENUM = 2,
    CDB_SGATE_IO_ENUM = 3,
    CDB_SGATE_LATCH_ENUM = 4,
    CDB_SGATE_MUX_ENUM = 23,
    CDB_SGATE_COMPONENT_ENUM = 43,
    CDB_SGATE_OPERATOR_ENUM = 44,
    CDB_SGATE_ASYNCHRONOUS_RAM_ENUM = 45,
    CDB_SGATE_SYNCHRONOUS_RAM_ENUM = 46,
    CDB_SGATE_WYSIWYG_ENUM = 57,
    CDB_SGATE_WYSIWYG_RAM_BLOCK_ENUM = 58,
    CDB_SGATE_WYSIWYG_LUTRAM_ENUM = 59,
};

// The value of an unconnected input with this port type, and of one that is not used.
bool cdb_sgate_idle_value(DB_INPUT_PORT_TYPE port_type);

// Input terminal of a gate: unconnected, tied to a constant, or driven by an output.
// Owned by its gate from the moment it is entered there.
class CDB_SGATE_ITERM {
public:
    // Enters itself into the owner, unconnected. The position must be free.
    CDB_SGATE_ITERM(CDB_SGATE_NODE* owner, DB_INPUT_PORT_TYPE port_type, unsigned position);
    // For operators: enter it with insert_unordered_fanin_term.
    CDB_SGATE_ITERM(CDB_SGATE_NODE* owner, DB_INPUT_PORT_TYPE port_type);
    ~CDB_SGATE_ITERM();
    CDB_SGATE_ITERM(const CDB_SGATE_ITERM&) = delete;
    CDB_SGATE_ITERM& operator=(const CDB_SGATE_ITERM&) = delete;

    CDB_SGATE_NODE* get_my_node() const { return m_node; }
    DB_INPUT_PORT_TYPE get_port_type() const { return m_port_type; }

    CDB_SGATE_OTERM* get_source() const { return m_source; }  // null when constant or unconnected
    bool is_connected() const { return m_is_connected; }      // driven or constant
    bool is_inverted() const { return m_is_inverted; }
    void set_inverted(bool inverted) { m_is_inverted = inverted; }

    // Constants: connected without a driver; the invert flag makes it GND.
    bool is_vcc_or_gnd() const { return m_is_connected && !m_source; }
    bool is_gnd() const { return is_vcc_or_gnd() && m_is_inverted; }
    bool is_vcc() const { return is_vcc_or_gnd() && !m_is_inverted; }
    void set_gnd() { set_constant(false); }
    void set_vcc() { set_constant(true); }

    // Makes a driven terminal unconnected; a constant stays. The reason has no effect.
    void disconnect_from_source(int reason);

    // Where an unconnected terminal continues on the boundary of the enclosing block;
    // null in a flat design, and forgotten once the terminal is connected.
    CDB_SGATE_ITERM* get_parent_input() const { return m_parent_input; }
    void set_parent_input(CDB_SGATE_ITERM* parent_input) { m_parent_input = parent_input; }

private:
    friend class CDB_SGATE_OTERM;
    friend void sutil_copy_fanin(CDB_SGATE_ITERM* from, CDB_SGATE_ITERM* to);
    void set_constant(bool value);
    void leave_source();  // becomes unconnected, whatever it was

    CDB_SGATE_NODE* m_node;
    CDB_SGATE_OTERM* m_source = nullptr;
    CDB_SGATE_ITERM* m_parent_input = nullptr;
    // Neighbours in the source's list of loads, and a number that rises along it.
    CDB_SGATE_ITERM* m_previous_load = nullptr;
    CDB_SGATE_ITERM* m_next_load = nullptr;
    uint64_t m_load_order = 0;
    DB_INPUT_PORT_TYPE m_port_type;
    bool m_is_connected = false;
    bool m_is_inverted = false;
};

// Output terminal of a gate with its loads, in the order of connecting.
class CDB_SGATE_OTERM {
public:
    // Enters itself into the owner, unless that is an operator: see insert_unordered_fanout_term.
    explicit CDB_SGATE_OTERM(CDB_SGATE_NODE* owner);
    ~CDB_SGATE_OTERM();
    CDB_SGATE_OTERM(const CDB_SGATE_OTERM&) = delete;
    CDB_SGATE_OTERM& operator=(const CDB_SGATE_OTERM&) = delete;

    CDB_SGATE_NODE* get_my_node() const { return m_node; }

    // Walking the loads by index takes constant time a step, also while loads come and go.
    unsigned get_fanout_count() const { return m_fanout_count; }
    bool has_fanout_exactly(unsigned count) const { return m_fanout_count == count; }
    CDB_SGATE_ITERM* get_fanout(unsigned index) const;  // null beyond the last

    // Drives the load, which leaves its old driver or constant but keeps its invert flag.
    void insert_fanout(CDB_SGATE_ITERM* load);
    // Takes over all loads of another output, in their order. The flag has no effect.
    void adopt_fanouts(CDB_SGATE_OTERM* old, bool);

    // Two numbers for whoever works on the netlist at the moment; `which` is 0 or 1.
    int get_user_int(int which) const { return m_user_int[which]; }
    void set_user_int(int which, int value) { m_user_int[which] = value; }

    bool is_critical_clock() const { return m_is_critical_clock; }

private:
    friend class CDB_SGATE_ITERM;
    friend void set_critical_clock(CDB_SGATE_OTERM* oterm);
    void append_load(CDB_SGATE_ITERM* load);
    void remove_load(CDB_SGATE_ITERM* load);

    CDB_SGATE_NODE* m_node;
    CDB_SGATE_ITERM* m_first_load = nullptr;
    CDB_SGATE_ITERM* m_last_load = nullptr;
    uint64_t m_next_order = 0;
    unsigned m_fanout_count = 0;
    // The load that get_fanout answered last, and its index; null when there is none.
    mutable unsigned m_cursor_index = 0;
    mutable CDB_SGATE_ITERM* m_cursor = nullptr;
    int m_user_int[2] = {0, 0};
    bool m_is_critical_clock = false;
};

// A gate with its terminals, which it owns. The netlist owns the gate from add_node on;
// before that it belongs to whoever made it.
class CDB_SGATE_NODE {
public:
    virtual ~CDB_SGATE_NODE();
    CDB_SGATE_NODE(const CDB_SGATE_NODE&) = delete;
    CDB_SGATE_NODE& operator=(const CDB_SGATE_NODE&) = delete;

    CDB_SGATE_TYPE get_sgate_type() const { return m_type; }
    std::string get_string_type_name() const;
    unsigned get_id() const { return m_id; }                      // rises in order of construction
    CDB_SGATE_NETLIST* get_netlist() const { return m_netlist; }  // null before add_node

    // Terminals by position; null where none is. The counts include such gaps.
    CDB_SGATE_ITERM* get_iterm(unsigned position) const {
        return position < m_iterms.size() ? m_iterms[position].get() : nullptr;
    }
    CDB_SGATE_OTERM* get_oterm(unsigned position) const {
        return position < m_oterms.size() ? m_oterms[position].get() : nullptr;
    }
    unsigned get_iterm_count() const { return static_cast<unsigned>(m_iterms.size()); }
    unsigned get_oterm_count() const { return static_cast<unsigned>(m_oterms.size()); }
    bool has_fanout() const;

    // A gate may have an instance name, an own name, both or none. An instance name also
    // gives its last element as own name, unless the gate has one.
    HDB_INSTANCE_NAME* get_instance_name() const { return m_instance_name; }
    void set_instance_name(HDB_INSTANCE_NAME* name);
    const char* get_name() const { return m_name.c_str(); }
    void set_name(const std::string& name) { m_name = name; }
    std::string get_string_hpath() const;

protected:
    CDB_SGATE_NODE(CDB_SGATE_TYPE type, HDB_INSTANCE_NAME* name);

private:
    friend class CDB_SGATE_ITERM;
    friend class CDB_SGATE_OTERM;
    friend class CDB_SGATE_OPERATOR;
    friend class CDB_SGATE_NETLIST;
    void enter(CDB_SGATE_ITERM* iterm, unsigned position);
    void enter(CDB_SGATE_OTERM* oterm);

    CDB_SGATE_TYPE m_type;
    unsigned m_id;
    unsigned m_slot = 0;  // place in the netlist's storage
    CDB_SGATE_NETLIST* m_netlist = nullptr;
    HDB_INSTANCE_NAME* m_instance_name = nullptr;
    std::string m_name;
    std::vector<std::unique_ptr<CDB_SGATE_ITERM>> m_iterms;
    std::vector<std::unique_ptr<CDB_SGATE_OTERM>> m_oterms;
};

// Register. Whoever builds one fills every position; sutil_fill_idle_inputs ties the unused ones.
class CDB_SGATE_DFF : public CDB_SGATE_NODE {
public:
    enum POSITION { DATA, CLOCK, CLEAR, CLEAR_2, ENABLE, RESERVED_5, RESERVED_6, SYNC_CLEAR, SYNC_LOAD };
    enum POWER_UP { POWER_UP_VALUE = 1, POWER_UP_DONT_CARE = 2, POWER_UP_KNOWN = 4 };

    CDB_SGATE_DFF(HDB_INSTANCE_NAME* name, bool);

    unsigned get_power_up_flags() const { return m_power_up_flags; }
    void set_power_up_flags(unsigned flags) { m_power_up_flags = flags; }
    // The design counts on its first value.
    bool has_stated_power_up() const {
        return (m_power_up_flags & (POWER_UP_KNOWN | POWER_UP_DONT_CARE)) == POWER_UP_KNOWN;
    }

    bool is_preserved() const { return m_is_preserved; }  // the user wants it kept as it is
    void set_preserved(bool preserved) { m_is_preserved = preserved; }
    bool is_bound() const { return m_is_bound; }  // it changes only together with others
    void set_bound(bool bound) { m_is_bound = bound; }
    bool is_orphaned() const { return m_is_orphaned; }  // a memory has taken its place
    void set_orphaned(bool orphaned) { m_is_orphaned = orphaned; }

private:
    unsigned m_power_up_flags = 0;
    bool m_is_preserved = false;
    bool m_is_bound = false;
    bool m_is_orphaned = false;
};

// Level-sensitive register: passes data on while its enable is 1.
class CDB_SGATE_LATCH : public CDB_SGATE_NODE {
public:
    enum POSITION { DATA = 0, ENABLE = 1, CLEAR = 3, CLEAR_2 = 4 };
    CDB_SGATE_LATCH(HDB_INSTANCE_NAME* name, bool);
};

// Two-input multiplexer.
class CDB_SGATE_MUX : public CDB_SGATE_NODE {
public:
    enum POSITION { DATA_0, DATA_1, SELECT };
    CDB_SGATE_MUX(HDB_INSTANCE_NAME* name, bool);
};

// AND, OR or XOR with any number of inputs, which rtl_insert_comb_fanin adds.
class CDB_SGATE_COMB : public CDB_SGATE_NODE {
public:
    enum COMB_TYPE { AND, OR, XOR };
    CDB_SGATE_COMB(HDB_INSTANCE_NAME* name, int comb_type, bool);
    int get_comb_type() const { return m_comb_type; }

private:
    int m_comb_type;
};

// Passes input 0 on, or is a source whose value does not matter.
class CDB_SGATE_BUFFER : public CDB_SGATE_NODE {
public:
    static constexpr int ANY_VALUE = 10;
    CDB_SGATE_BUFFER(HDB_INSTANCE_NAME* name, int buffer_type);
    int get_buffer_type() const { return m_buffer_type; }

private:
    int m_buffer_type;
};

// Pin of the block, with its one terminal.
class CDB_SGATE_IO : public CDB_SGATE_NODE {
public:
    enum IO_TYPE { INPUT_PIN, OUTPUT_PIN };
    CDB_SGATE_IO(HDB_INSTANCE_NAME* name, int io_type);
    int get_io_type() const { return m_io_type; }

private:
    int m_io_type;
};

// One port of an operator: terminals of the operator by bit, the least significant first.
class CDB_SGATE_OPER_PORT_ENTRY {
public:
    CDB_SGATE_ITERM* get_iterm(int i) const { return get(m_iterms, i); }  // null when absent
    CDB_SGATE_OTERM* get_oterm(int i) const { return get(m_oterms, i); }
    // The terminal must also be entered into the operator, which owns it.
    void set_iterm(int i, CDB_SGATE_ITERM* iterm) { set(m_iterms, i, iterm); }
    void set_oterm(int i, CDB_SGATE_OTERM* oterm) { set(m_oterms, i, oterm); }

    int get_width() const { return static_cast<int>(m_iterms.size() + m_oterms.size()); }

private:
    template <class TERM>
    static TERM* get(const std::vector<TERM*>& terms, int i) {
        return i >= 0 && static_cast<size_t>(i) < terms.size() ? terms[i] : nullptr;
    }
    template <class TERM>
    static void set(std::vector<TERM*>& terms, int i, TERM* term) {
        if (static_cast<size_t>(i) >= terms.size()) terms.resize(i + 1);
        terms[i] = term;
    }

    std::vector<CDB_SGATE_ITERM*> m_iterms;
    std::vector<CDB_SGATE_OTERM*> m_oterms;
};

// Named for a multiplexer. A decoder has its inputs at the select port, arithmetic its two operands there and
// at the data port.
enum CDB_SGATE_OPERATOR_PORT { OPERATOR_SELECT_PORT = 1, OPERATOR_DATA_PORT = 2, OPERATOR_OUTPUT_PORT = 3 };

// Bus operator. Its terminals are entered into the gate and placed in its ports.
class CDB_SGATE_OPERATOR : public CDB_SGATE_NODE {
public:
    enum OPERATOR_TYPE { ADDER = 0, MULTIPLIER = 1, MULTIPLEXER = 9, DECODER = 11, SUBTRACTOR = 13 };
    CDB_SGATE_OPERATOR(const char* name, int operator_type);

    int get_operator_type() const { return m_operator_type; }
    int get_width(int port) const { return m_ports[port - 1].get_width(); }
    CDB_SGATE_OPER_PORT_ENTRY* get_port(int port) { return &m_ports[port - 1]; }

    void insert_unordered_fanin_term(CDB_SGATE_ITERM* iterm);
    void insert_unordered_fanout_term(CDB_SGATE_OTERM* oterm);

    bool is_signed() const { return m_is_signed; }  // operands of an arithmetic operator
    void set_signed(bool is_signed) { m_is_signed = is_signed; }

private:
    int m_operator_type;
    bool m_is_signed = false;
    CDB_SGATE_OPER_PORT_ENTRY m_ports[3];
};
