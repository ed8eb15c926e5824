#pragma once

#include <string>

#include "host/common/cfg.h"
#include "host/common/db_ports.h"

class CDB_ATOM_NODE;
class CDB_ATOM_OTERM;
class HDB_INSTANCE_NAME;
template <class ITERATOR>
class CDB_ATOM_RANGE;
template <bool IS_CONST = false>
class CDB_ATOM_FANOUT_ITERATOR;

// How far a question or a walk goes: through one netlist, or through the hierarchy as if it
// were flat. Walks take any other value too: they look into everything and skip nothing.
enum class CDB_TRAVERSE { LOCAL = 0, FLAT = 1 };

// An input of an atom: open, driven by one output, or tied to a constant.
// It belongs to its atom until the atom forgets it; whoever detached it then deletes it.
class CDB_ATOM_ITERM {
public:
    CDB_ATOM_ITERM(CDB_ATOM_NODE* node, DB_INPUT_PORT_TYPE type, int index);
    CDB_ATOM_ITERM(const CDB_ATOM_ITERM&) = delete;
    CDB_ATOM_ITERM& operator=(const CDB_ATOM_ITERM&) = delete;

    CDB_ATOM_NODE* get_my_node() const { return m_node; }

    // The output that drives this input; null when it is open, tied, or not driven beyond the hierarchy.
    CDB_ATOM_OTERM* get_source(CDB_TRAVERSE mode) const {
        return mode == CDB_TRAVERSE::LOCAL || !m_source ? m_source : get_flat_source();
    }
    bool is_connected() const { return m_is_connected; }  // driven or tied
    bool is_logical_vcc() const { return is_vcc_or_gnd() && !m_is_inverted; }
    bool is_logical_gnd() const { return is_vcc_or_gnd() && m_is_inverted; }
    bool is_vcc_or_gnd() const { return m_is_connected && !m_source; }

    // Next load of the same driver in its own netlist, null at the end.
    CDB_ATOM_ITERM* get_next_fanout(CDB_TRAVERSE) const { return m_next; }

    // Port. A terminal has one usage, its port type.
    DB_INPUT_PORT_TYPE get_port_type() const { return DB_INPUT_PORT_TYPE(m_port_type); }
    unsigned short get_port_index() const { return m_port_index; }
    unsigned get_slot() const;
    DB_INPUT_PORT_TYPE get_any_usage_as() const { return get_port_type(); }
    bool is_used_as(DB_INPUT_PORT_TYPE type) const { return get_port_type() == type; }
    const DB_INPUT_PORT_TYPE* begin_usage() const;
    const DB_INPUT_PORT_TYPE* end_usage() const { return begin_usage() + 1; }
    void get_wysiwyg_port_name(std::string& out) const;

    // What the link carries besides its driver.
    bool is_inverted() const { return m_is_inverted; }
    void set_inverted(bool inverted) { m_is_inverted = inverted; }
    int get_global_type() const { return m_global_type; }  // 0 = not a global signal
    void set_global_type(int type) { m_global_type = type; }
    int get_boundary_port_id() const { return m_boundary_port_id; }  // -1 = none
    void set_boundary_port_id(int id) { m_boundary_port_id = id; }

    // The pin of a lookup table, DB_DATAA to DB_DATAH, that is to serve this input. DB_MAX_INPUT_PORT_TYPE
    // where none was chosen: the input's own. It stays over changes of the link.
    DB_INPUT_PORT_TYPE get_lut_pin() const {
        return m_lut_pin ? DB_INPUT_PORT_TYPE(DB_DATAA + m_lut_pin - 1) : DB_MAX_INPUT_PORT_TYPE;
    }
    void set_lut_pin(DB_INPUT_PORT_TYPE pin) {
        m_lut_pin = pin >= DB_DATAA && pin <= DB_DATAH ? pin - DB_DATAA + 1 : 0;
    }

    // The three changes of state; each forgets all that the former link carried.
    void link(CDB_ATOM_OTERM* driver);  // becomes the driver's last load
    void tie(bool vcc);
    void unlink();

    // Ends the process when the atom's netlist is not modifiable.
    void check_is_modifiable_or_die() const;
    void check_is_modifiable_or_die_header() const {
        static const bool skip = cfg_is_on("cdb_skip_atom_is_modifiable_check_in_header", false);
        if (!skip) check_is_modifiable_or_die();
    }

private:
    friend class CDB_ATOM_OTERM;
    CDB_ATOM_OTERM* get_flat_source() const;

    // A large design has millions of these: keep them at 40 bytes.
    CDB_ATOM_NODE* m_node;
    CDB_ATOM_OTERM* m_source = nullptr;
    CDB_ATOM_ITERM* m_next = nullptr;  // neighbours in the fanout list of m_source
    CDB_ATOM_ITERM* m_previous = nullptr;
    unsigned short m_port_type;
    unsigned short m_port_index;
    int m_boundary_port_id : 21 = -1;
    int m_global_type : 5 = 0;
    unsigned m_is_inverted : 1 = 0;  // of a tied input: GND
    unsigned m_is_connected : 1 = 0;
    unsigned m_lut_pin : 4 = 0;  // counted from 1; 0 = none chosen
};

// An output of an atom with its loads, in the order in which they were connected.
class CDB_ATOM_OTERM {
public:
    CDB_ATOM_OTERM(CDB_ATOM_NODE* node, DB_OUTPUT_PORT_TYPE type, int index);
    CDB_ATOM_OTERM(const CDB_ATOM_OTERM&) = delete;
    CDB_ATOM_OTERM& operator=(const CDB_ATOM_OTERM&) = delete;

    CDB_ATOM_NODE* get_my_node() const { return m_node; }
    HDB_INSTANCE_NAME* get_instance_name() const;  // the atom's

    // Loads. Counting takes constant time unless hierarchical atoms are among the loads.
    CDB_ATOM_RANGE<CDB_ATOM_FANOUT_ITERATOR<>> fanout(CDB_TRAVERSE mode) const;
    CDB_ATOM_ITERM* get_first_fanout(CDB_TRAVERSE mode) const {
        return mode == CDB_TRAVERSE::LOCAL || !m_hierarchical_loads ? m_first : get_first_flat_fanout();
    }
    static CDB_ATOM_ITERM* end_raw_iterm_fanout() { return nullptr; }
    bool has_fanout(CDB_TRAVERSE mode) const { return get_first_fanout(mode); }
    bool has_fanout_greater_than(int count, CDB_TRAVERSE mode) const;
    bool has_fanout_exactly(int count) const;  // looks through the hierarchy
    int get_number_of_fanout(CDB_TRAVERSE mode) const;

    // Port. A terminal has one usage, its port type.
    DB_OUTPUT_PORT_TYPE get_port_type() const { return DB_OUTPUT_PORT_TYPE(m_port_type); }
    unsigned short get_port_index() const { return m_port_index; }
    DB_OUTPUT_PORT_TYPE get_any_usage_as() const { return get_port_type(); }
    bool is_used_as(DB_OUTPUT_PORT_TYPE type) const { return get_port_type() == type; }
    void get_wysiwyg_port_name(std::string& out) const;

    int get_boundary_port_id() const { return m_boundary_port_id; }  // -1 = none
    void set_boundary_port_id(int id) { m_boundary_port_id = id; }

    // Takes over every load of `from`, in order, with all that their links carry.
    void adopt_fanouts(CDB_ATOM_OTERM* from);

private:
    friend class CDB_ATOM_ITERM;
    void append(CDB_ATOM_ITERM* load);
    void remove(CDB_ATOM_ITERM* load);
    CDB_ATOM_ITERM* get_first_flat_fanout() const;
    int count_flat_loads(int limit) const;  // stops counting at the limit

    CDB_ATOM_NODE* m_node;
    CDB_ATOM_ITERM* m_first = nullptr;
    CDB_ATOM_ITERM* m_last = nullptr;
    int m_loads = 0;
    int m_hierarchical_loads = 0;  // those on hierarchical atoms
    int m_boundary_port_id = -1;
    unsigned short m_port_type;
    unsigned short m_port_index;
};

inline bool cdb_is_connected(const CDB_ATOM_ITERM* iterm) {
    return iterm->is_connected();
}
