#pragma once

#include <memory>
#include <string>
#include <vector>

#include "host/atoms/cdb_atom_terms.h"

class CDB_ATOM_BLACKBOX;
class CDB_ATOM_NETLIST;
class CDB_ATOM_PARAMETERS;
class CDB_LUTMASK;
class CDB_RAM_SLICE_INFO;
struct CDB_ATOM_KIND;
enum CDB_WYSIWYG_TYPE : int;
template <class TERM>
class CDB_ATOM_VALID_TERM_ITER;

// How a register was implemented; the host makes no other difference between the codes.
enum DEV_PHYS_IMPL_ENUM : int {
    DEV_PHYS_IMPL_ORDINARY = 0,
    DEV_PHYS_IMPL_EXPLICIT_CONTROLS = 392,
    DEV_PHYS_IMPL_TEPA = 401,  // may not move
};

// Types and basic types of atoms.
enum CDB_ATOM_TYPE : int {
    CDB_ATOM_TYPE_REGISTER = 59,
    CDB_ATOM_TYPE_LCELL = 306,
    CDB_ATOM_TYPE_BLACKBOX = 309,
    CDB_ATOM_TYPE_LUTRAM = 323,
    CDB_ATOM_TYPE_MAC = 400,
    CDB_ATOM_TYPE_RAM = 401,
    CDB_ATOM_TYPE_IO = 402,
    CDB_ATOM_TYPE_BOUNDARY = 403,
};
enum CDB_ATOM_BASIC_TYPE : int {
    CDB_ATOM_BASIC_LCELL = 1,
    CDB_ATOM_BASIC_REGISTER = 2,
    CDB_ATOM_BASIC_LUTRAM = 3,
    CDB_ATOM_BASIC_MAC = 4,
    CDB_ATOM_BASIC_BLACKBOX = 5,
    CDB_ATOM_BASIC_RAM = 6,
    CDB_ATOM_BASIC_IO = 7,
    CDB_ATOM_BASIC_BOUNDARY = 371,
};

enum CDB_ATOM_BITS : int {
    CDB_ATOM_BITS_OE_DISABLED = 4,  // an open output enable of a pin means "disabled"
    CDB_ATOM_BITS_SHARED_ARITH = 43,
    CDB_ATOM_BITS_EXTENDED_LUT = 44,
    CDB_ATOM_BITS_MADE_BY_PR = 55,  // by partial reconfiguration
};

// Scratch mark for callers.
inline constexpr int CDB_TEMP1_FLAG = 1;

// Element of a netlist's ring of atoms. The ring's anchor has no atom.
struct CDB_ATOM_LINK {
    CDB_ATOM_LINK* next = this;
    CDB_ATOM_LINK* previous = this;
    CDB_ATOM_NODE* atom = nullptr;
};

// One atom: a cell of the device with its terminals and its data. A kind has a fixed list of
// terminal slots; a terminal of a given port and index always sits in the same one.
class CDB_ATOM_NODE {
public:
    CDB_ATOM_NODE(const CDB_ATOM_NODE&) = delete;
    CDB_ATOM_NODE& operator=(const CDB_ATOM_NODE&) = delete;

    // Identity
    unsigned get_id() const { return m_id; }
    HDB_INSTANCE_NAME* get_instance_name() const { return m_name; }
    std::string get_string_hpath() const;
    CDB_ATOM_NETLIST* get_parent_netlist() const { return m_netlist; }
    int get_partition_id() const { return m_partition_id; }  // -1 = none
    void set_partition_id(int id) { m_partition_id = id; }
    bool is_modifiable() const;
    void set_modifiable(bool modifiable) { m_is_modifiable = modifiable; }
    bool is_excluded_from_taint() const { return false; }

    // Kind
    virtual int get_basic_type() const = 0;
    virtual int get_atom_type() const = 0;
    virtual bool is_lcell_comb() const { return false; }
    virtual bool is_ff() const { return false; }
    bool is_ble() const { return is_lcell_comb() || is_ff(); }  // a lookup table or a register
    virtual bool is_lutram() const { return false; }
    virtual bool is_mac() const { return false; }
    virtual bool is_ram() const { return false; }
    virtual bool is_pin() const { return false; }
    virtual bool is_io_pad() const { return false; }
    virtual bool is_box() const { return false; }
    virtual bool is_port() const { return false; }
    virtual bool is_modal() const { return false; }
    virtual bool is_lcell_hsadder() const { return false; }
    virtual CDB_ATOM_BLACKBOX* as_blackbox() { return nullptr; }
    int get_choke_kind() const { return 0; }

    // Terminals: those present in slot order, one by port, one by slot (null when absent).
    CDB_ATOM_RANGE<CDB_ATOM_VALID_TERM_ITER<CDB_ATOM_ITERM>> iterms() const;
    CDB_ATOM_RANGE<CDB_ATOM_VALID_TERM_ITER<CDB_ATOM_OTERM>> oterms() const;
    CDB_ATOM_ITERM* get_input_term_by_type(DB_INPUT_PORT_TYPE type, int index = 0) const;
    CDB_ATOM_OTERM* get_output_term_by_type(DB_OUTPUT_PORT_TYPE type, int index = 0) const;
    unsigned get_ordered_input_count() const { return m_input_slots; }
    unsigned get_ordered_output_count() const { return m_output_slots; }
    CDB_ATOM_ITERM* get_ordered_input_term(unsigned slot) const {
        return slot < m_input_slots ? m_inputs[slot] : nullptr;
    }
    CDB_ATOM_OTERM* get_ordered_output_term(unsigned slot) const {
        return slot < m_output_slots ? m_outputs[slot] : nullptr;
    }
    CDB_ATOM_OTERM* get_single_oterm() const;  // the only output, null when there are several
    virtual CDB_ATOM_OTERM* get_own_oterm() const { return nullptr; }  // what the whole cell works for
    int get_input_count() const;
    int get_number_of_fanin() const;  // connected inputs, constants included
    bool has_fanout() const;
    bool depends_on(const CDB_ATOM_OTERM* output, const CDB_ATOM_ITERM* input) const;
    bool stops_fanin_walk() const;   // this atom or one that drives it is a pin
    bool stops_fanout_walk() const;  // this atom or one that it drives is a pin

    // Finds or makes a terminal; null for a port that the kind does not have.
    CDB_ATOM_ITERM* add_input_term(DB_INPUT_PORT_TYPE type, int index = 0);
    CDB_ATOM_OTERM* add_output_term(DB_OUTPUT_PORT_TYPE type, int index = 0);
    // With null the atom forgets the terminal, which must be open; the caller then deletes it.
    void set_ordered_input_term(CDB_ATOM_ITERM* iterm, unsigned slot);

    // Cell data
    unsigned long long get_lutmask() const { return m_lutmask; }
    void set_lutmask(const CDB_LUTMASK& mask, int = 0);
    void set_parameter(int id, unsigned long long value);  // only 6, the mask of an arithmetic LUT
    bool test_bit(int bit) const { return m_bits >> bit & 1; }
    void set_bit(int bit, bool on) { m_bits = (m_bits & ~(1ull << bit)) | (unsigned long long)on << bit; }
    bool test_flags(int flags) const { return m_flags & flags; }
    void set_flags(int flags) { m_flags |= flags; }
    void clear_flags(int flags) { m_flags &= ~flags; }
    DEV_PHYS_IMPL_ENUM get_phys_impl() const { return m_phys_impl; }
    void set_phys_impl(DEV_PHYS_IMPL_ENUM impl) { m_phys_impl = impl; }
    const CDB_ATOM_PARAMETERS* get_parameters() const { return m_parameters.get(); }  // null = nothing set
    CDB_ATOM_PARAMETERS& get_or_make_parameters();
    void copy_cell_data(const CDB_ATOM_NODE& from);  // all of the above but the flags

    // Place, -1 when there is none. The atom only stores it.
    float get_x() const { return m_x; }
    float get_y() const { return m_y; }
    void set_placement(float x, float y) {
        m_x = x;
        m_y = y;
    }
    bool get_eplace_location(int* x, int* y) const;  // rounded; false and nothing written when unplaced
    unsigned get_location_index() const { return m_location_index; }  // 0xFFFFFFFF = none
    int get_location_element() const { return m_location_element; }
    void set_location_index(int element, unsigned id);

    // The cell as the catalogue describes it
    virtual bool can_invert_input(DB_INPUT_PORT_TYPE type) const = 0;  // the pin may carry an inversion
    CDB_WYSIWYG_TYPE get_wysiwyg_type() const;
    DB_INPUT_PORT_TYPE get_cell_port(DB_INPUT_PORT_TYPE usage) const;
    const char* get_input_port_name(DB_INPUT_PORT_TYPE type) const;  // null for a port that the cell lacks
    const char* get_output_port_name(DB_OUTPUT_PORT_TYPE type) const;
    virtual bool is_input_active_high(DB_INPUT_PORT_TYPE) const { return true; }
    bool is_output_hidden(DB_OUTPUT_PORT_TYPE) const { return false; }
    const CDB_ATOM_KIND& get_kind() const { return m_kind; }

protected:
    CDB_ATOM_NODE(const CDB_ATOM_KIND& kind, CDB_ATOM_ITERM** inputs, CDB_ATOM_OTERM** outputs);
    virtual ~CDB_ATOM_NODE();  // the netlist deletes atoms
    // For kinds whose slots grow with their pins.
    virtual void grow_inputs(unsigned) {}
    virtual void grow_outputs(unsigned) {}

    CDB_ATOM_ITERM** m_inputs;  // slot arrays, part of the derived object; absent terminals are null
    CDB_ATOM_OTERM** m_outputs;
    unsigned m_input_slots;
    unsigned m_output_slots;

private:
    friend class CDB_ATOM_NETLIST;

    CDB_ATOM_LINK m_link;
    CDB_ATOM_NETLIST* m_netlist = nullptr;
    HDB_INSTANCE_NAME* m_name = nullptr;
    const CDB_ATOM_KIND& m_kind;
    std::unique_ptr<CDB_ATOM_PARAMETERS> m_parameters;
    unsigned long long m_lutmask = 0;
    unsigned long long m_bits = 0;
    unsigned m_id = 0;
    int m_partition_id = -1;
    float m_x = -1;
    float m_y = -1;
    unsigned m_location_index = 0xFFFFFFFF;
    DEV_PHYS_IMPL_ENUM m_phys_impl = DEV_PHYS_IMPL_ORDINARY;
    short m_location_element = -1;
    unsigned char m_flags = 0;
    bool m_is_modifiable = true;
};

inline bool cdb_is_hierarchical(const CDB_ATOM_NODE* atom) {
    const int basic_type = atom->get_basic_type();
    return basic_type == CDB_ATOM_BASIC_BLACKBOX || basic_type == CDB_ATOM_BASIC_BOUNDARY;
}

// Atoms whose pins lead across a hierarchy boundary: blackboxes and boundary atoms.
// They have one port in each direction, whose slots grow with the pins.
class CDB_ATOM_HIERARCHICAL : public CDB_ATOM_NODE {
public:
    bool can_invert_input(DB_INPUT_PORT_TYPE) const override { return false; }

    // Two pins that are one signal, one on each side of a boundary. Null = not paired.
    static void pair(CDB_ATOM_ITERM* iterm, CDB_ATOM_OTERM* oterm);
    static void unpair(CDB_ATOM_ITERM* iterm);
    static void unpair(CDB_ATOM_OTERM* oterm);
    static CDB_ATOM_OTERM* get_pair(const CDB_ATOM_ITERM* iterm);
    static CDB_ATOM_ITERM* get_pair(const CDB_ATOM_OTERM* oterm);

protected:
    CDB_ATOM_HIERARCHICAL();
    void grow_inputs(unsigned slots) override;
    void grow_outputs(unsigned slots) override;

private:
    std::vector<CDB_ATOM_ITERM*> m_input_store;
    std::vector<CDB_ATOM_OTERM*> m_output_store;
    std::vector<CDB_ATOM_OTERM*> m_input_pairs;  // by slot
    std::vector<CDB_ATOM_ITERM*> m_output_pairs;
};

inline bool cdb_is_hierarchy_pin(const CDB_ATOM_ITERM* iterm) {
    return iterm->get_port_type() == DB_PIN_IN && cdb_is_hierarchical(iterm->get_my_node());
}
inline bool cdb_is_hierarchy_pin(const CDB_ATOM_OTERM* oterm) {
    return oterm->get_port_type() == DB_PIN_OUT && cdb_is_hierarchical(oterm->get_my_node());
}
// The same signal beyond the hierarchy boundary; null for a terminal that is not at one.
inline CDB_ATOM_OTERM* cdb_hier_get_equivalent_oterm(const CDB_ATOM_ITERM* iterm) {
    return cdb_is_hierarchy_pin(iterm) ? CDB_ATOM_HIERARCHICAL::get_pair(iterm) : nullptr;
}
inline CDB_ATOM_ITERM* cdb_hier_get_equivalent_iterm(CDB_ATOM_OTERM* oterm) {
    return cdb_is_hierarchy_pin(oterm) ? CDB_ATOM_HIERARCHICAL::get_pair(oterm) : nullptr;
}
inline void cdb_hier_pair(CDB_ATOM_ITERM* iterm, CDB_ATOM_OTERM* oterm) {
    CDB_ATOM_HIERARCHICAL::pair(iterm, oterm);
}

// An atom that may have a netlist of its own inside.
class CDB_ATOM_BLACKBOX final : public CDB_ATOM_HIERARCHICAL {
public:
    CDB_ATOM_BLACKBOX();
    ~CDB_ATOM_BLACKBOX() override;
    int get_basic_type() const override { return CDB_ATOM_BASIC_BLACKBOX; }
    int get_atom_type() const override { return CDB_ATOM_TYPE_BLACKBOX; }
    bool is_box() const override { return true; }
    CDB_ATOM_BLACKBOX* as_blackbox() override { return this; }

    CDB_ATOM_NETLIST* get_child_netlist() const { return m_child.get(); }  // or null
    CDB_ATOM_NETLIST* create_child_netlist();

private:
    std::unique_ptr<CDB_ATOM_NETLIST> m_child;
};

// A memory of one column, built from lookup tables.
class CDB_ATOM_ZANDOR_LUTRAM final : public CDB_ATOM_NODE {
public:
    CDB_ATOM_ZANDOR_LUTRAM();
    int get_basic_type() const override { return CDB_ATOM_BASIC_LUTRAM; }
    int get_atom_type() const override { return CDB_ATOM_TYPE_LUTRAM; }
    bool is_lutram() const override { return true; }
    bool can_invert_input(DB_INPUT_PORT_TYPE) const override { return true; }

    // Which part of the user's memory this column holds; for dumps.
    void set_slice_info(CDB_ATOM_OTERM* output, const CDB_RAM_SLICE_INFO& info);

private:
    CDB_ATOM_ITERM* m_input_store[22] = {};
    CDB_ATOM_OTERM* m_output_store[1] = {};
};
