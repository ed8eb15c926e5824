/*
 * Fixes which ports each kind of atom has and which slot each pin takes, and makes the atoms. The
 * port tables are laid out at compile time and used twice: they size the pointer arrays inside the
 * atom classes here, and they go into the CDB_ATOM_KIND objects that the constructors pass to
 * CDB_ATOM_NODE, so both sides count slots alike. The classes themselves add little more than
 * answers about their type and about inverted inputs. Most of them are local, and callers get them
 * through cdb_make_atom.
 */
#include "host/atoms/cdb_atom_kind.h"

#include <array>

#include "host/atoms/cdb_atom_node.h"

namespace {

// Gives each port its first slot, in the order listed.
template <class TYPE, std::size_t N>
constexpr std::array<CDB_ATOM_PORT<TYPE>, N> lay_out(const CDB_ATOM_PORT<TYPE> (&ports)[N]) {
    std::array<CDB_ATOM_PORT<TYPE>, N> result = std::to_array(ports);
    unsigned slot = 0;
    for (CDB_ATOM_PORT<TYPE>& port : result) {
        // The sum of all widths before this port. In LUTRAM_INPUTS six single pins come first, so
        // waddr starts at slot 6 and, being 8 wide, puts raddr at 14.
        port.first_slot = slot;
        slot += port.width;
    }
    return result;
}
using INPUT = CDB_ATOM_PORT<DB_INPUT_PORT_TYPE>;
using OUTPUT = CDB_ATOM_PORT<DB_OUTPUT_PORT_TYPE>;

constexpr unsigned MAX_PINS = 65536;  // what a port index can name

// The order of lines is the order of slots: dataa to datah take 0 to 7, cin 8 and sharein 9.
// Moving a line renumbers the pins after it and changes the order of a walk by slot.
constexpr auto LCELL_INPUTS = lay_out<DB_INPUT_PORT_TYPE>({{DB_DATAA, 1, "dataa"},
                                                           {DB_DATAB, 1, "datab"},
                                                           {DB_DATAC, 1, "datac"},
                                                           {DB_DATAD, 1, "datad"},
                                                           {DB_DATAE, 1, "datae"},
                                                           {DB_DATAF, 1, "dataf"},
                                                           {DB_DATAG, 1, "datag"},
                                                           {DB_DATAH, 1, "datah"},
                                                           {DB_CIN, 1, "cin"},
                                                           {DB_SHAREIN, 1, "sharein"}});
// Slot order is no ranking: combout comes first here, yet get_own_oterm prefers sumout.
constexpr auto LCELL_OUTPUTS = lay_out<DB_OUTPUT_PORT_TYPE>({{DB_COMB_OUT, 1, "combout"},
                                                             {DB_SUM_OUT, 1, "sumout"},
                                                             {DB_COUT, 1, "cout"},
                                                             {DB_SHAREOUT, 1, "shareout"}});

constexpr auto REGISTER_INPUTS = lay_out<DB_INPUT_PORT_TYPE>({{DB_DATAIN, 1, "d"},
                                                              {DB_CLOCK, 1, "clk"},
                                                              {DB_ENA, 1, "ena"},
                                                              {DB_ACLR, 1, "clrn"},
                                                              {DB_SCLR, 1, "sclr"},
                                                              {DB_SDATA, 1, "asdata", DB_RESERVED_0},
                                                              {DB_SLOAD, 1, "sload"}});
constexpr auto REGISTER_OUTPUTS = lay_out<DB_OUTPUT_PORT_TYPE>({{DB_REG_OUT, 1, "q"}});

constexpr auto LUTRAM_INPUTS = lay_out<DB_INPUT_PORT_TYPE>({{DB_CLK0, 1, "clk0"},
                                                            {DB_CLK1, 1, "clk1"},
                                                            {DB_ENA0, 1, "ena0"},
                                                            {DB_ENA1, 1, "ena1"},
                                                            {DB_PORTA_DATAIN, 1, "datain"},
                                                            {DB_WRITE_ENABLE, 1, "we"},
                                                            {DB_WRITE_ADDRESS, 8, "waddr"},
                                                            {DB_READ_ADDRESS, 8, "raddr"}});
constexpr auto LUTRAM_OUTPUTS = lay_out<DB_OUTPUT_PORT_TYPE>({{DB_PORT_B_DATA_OUT, 1, "dataout"}});

// Widths count pins, so the three clocks take slots 0 to 2, the enables 3 to 5, the clears 6 and
// 7, and the five 18-bit buses follow from 8.
constexpr auto MAC_INPUTS = lay_out<DB_INPUT_PORT_TYPE>({{DB_CLOCK, 3, "clk"},
                                                         {DB_ENA, 3, "ena"},
                                                         {DB_ACLR, 2, "clr"},
                                                         {DB_AX, 18, "ax"},
                                                         {DB_AY, 18, "ay"},
                                                         {DB_BX, 18, "bx"},
                                                         {DB_BY, 18, "by"},
                                                         {DB_SCANIN, 18, "scanin"}});
constexpr auto MAC_OUTPUTS = lay_out<DB_OUTPUT_PORT_TYPE>(
    {{DB_RESULTA, 36, "resulta"}, {DB_RESULTB, 36, "resultb"}, {DB_SCANOUT, 18, "scanout"}});

// The single pins take slots 0 to 2, waddr 3 to 16, raddr 17 to 30 and datain 31 to 70.
constexpr auto RAM_INPUTS = lay_out<DB_INPUT_PORT_TYPE>({{DB_CLOCK, 1, "clk"},
                                                         {DB_ENA, 1, "ena"},
                                                         {DB_WRITE_ENABLE, 1, "we"},
                                                         {DB_WRITE_ADDRESS, 14, "waddr"},
                                                         {DB_READ_ADDRESS, 14, "raddr"},
                                                         {DB_DATAIN, 40, "datain"}});
constexpr auto RAM_OUTPUTS = lay_out<DB_OUTPUT_PORT_TYPE>({{DB_PORT_B_DATA_OUT, 40, "dataout"}});

constexpr auto IO_INPUTS = lay_out<DB_INPUT_PORT_TYPE>({{DB_PIN_IN, 1, "i"}, {DB_OE, 1, "oe"}});
constexpr auto IO_OUTPUTS = lay_out<DB_OUTPUT_PORT_TYPE>({{DB_PIN_OUT, 1, "o"}});

// One port spans all 65536 values of an unsigned short, so a pin's slot equals its port index.
// SLOTS must not be used with these two tables: each atom would then carry 65536 pointers per
// direction.
constexpr auto HIERARCHICAL_INPUTS = lay_out<DB_INPUT_PORT_TYPE>({{DB_PIN_IN, MAX_PINS, "in"}});
constexpr auto HIERARCHICAL_OUTPUTS = lay_out<DB_OUTPUT_PORT_TYPE>({{DB_PIN_OUT, MAX_PINS, "out"}});

// Slots of a kind, which lie inside the atom.
template <const auto& INPUTS, const auto& OUTPUTS>
struct SLOTS {
    // The end of the last port is the total only because lay_out leaves no gaps. For MAC_INPUTS,
    // scanin starts at 80 and is 18 wide, which gives 98 slots.
    static constexpr unsigned INPUT_SLOTS = INPUTS.back().first_slot + INPUTS.back().width;
    static constexpr unsigned OUTPUT_SLOTS = OUTPUTS.back().first_slot + OUTPUTS.back().width;
    CDB_ATOM_ITERM* inputs[INPUT_SLOTS] = {};
    CDB_ATOM_OTERM* outputs[OUTPUT_SLOTS] = {};
};

// A lookup table, alone or as an adder bit.
class CDB_ATOM_LCELL final : public CDB_ATOM_NODE {
public:
    // The base is constructed before m_slots, so it is handed arrays that are not initialized yet.
    // It may keep where they are, but terminals stored there during its constructor would be lost
    // when SLOTS then sets all pointers to null. The same holds for the other classes here with
    // m_slots.
    CDB_ATOM_LCELL() : CDB_ATOM_NODE(CDB_ATOM_KIND::LCELL, m_slots.inputs, m_slots.outputs) {}
    int get_basic_type() const override { return CDB_ATOM_BASIC_LCELL; }
    int get_atom_type() const override { return CDB_ATOM_TYPE_LCELL; }
    bool is_lcell_comb() const override { return true; }
    bool can_invert_input(DB_INPUT_PORT_TYPE) const override { return false; }
    bool is_input_active_high(DB_INPUT_PORT_TYPE type) const override {
        // Goes by enum order: a type from DB_DATAA to DB_DATAH gives false, any other gives true.
        // An enum value added between these two would count as a data input.
        return type < DB_DATAA || type > DB_DATAH;
    }
    CDB_ATOM_OTERM* get_own_oterm() const override {
        CDB_ATOM_OTERM* sum = get_output_term_by_type(DB_SUM_OUT);
        // An adder bit goes by its sum, even if it has a combout as well. Carry and share outputs
        // are not considered, so an atom with only those gives null.
        return sum ? sum : get_output_term_by_type(DB_COMB_OUT);
    }

private:
    SLOTS<LCELL_INPUTS, LCELL_OUTPUTS> m_slots;
};

// A flip-flop. With q as its single output, get_own_oterm has no choice to make, unlike in a
// lookup table.
class CDB_ATOM_REGISTER final : public CDB_ATOM_NODE {
public:
    CDB_ATOM_REGISTER() : CDB_ATOM_NODE(CDB_ATOM_KIND::REGISTER, m_slots.inputs, m_slots.outputs) {}
    int get_basic_type() const override { return CDB_ATOM_BASIC_REGISTER; }
    int get_atom_type() const override { return CDB_ATOM_TYPE_REGISTER; }
    bool is_ff() const override { return true; }
    bool can_invert_input(DB_INPUT_PORT_TYPE type) const override {
        // Only the two data inputs, d and asdata, refuse an inversion; clock, enable, clears and
        // sload take one. A type that a register does not have gives true too, so this does not
        // tell whether the port exists.
        return type != DB_DATAIN && type != DB_SDATA;
    }
    CDB_ATOM_OTERM* get_own_oterm() const override { return get_output_term_by_type(DB_REG_OUT); }

private:
    SLOTS<REGISTER_INPUTS, REGISTER_OUTPUTS> m_slots;
};

// A DSP block: two multipliers with register stages.
class CDB_ATOM_MAC final : public CDB_ATOM_NODE {
public:
    CDB_ATOM_MAC() : CDB_ATOM_NODE(CDB_ATOM_KIND::MAC, m_slots.inputs, m_slots.outputs) {}
    int get_basic_type() const override { return CDB_ATOM_BASIC_MAC; }
    int get_atom_type() const override { return CDB_ATOM_TYPE_MAC; }
    bool is_mac() const override { return true; }
    // Holds for the data buses too, where a register would refuse.
    bool can_invert_input(DB_INPUT_PORT_TYPE) const override { return true; }

private:
    SLOTS<MAC_INPUTS, MAC_OUTPUTS> m_slots;
};

class CDB_ATOM_RAM final : public CDB_ATOM_NODE {
public:
    CDB_ATOM_RAM() : CDB_ATOM_NODE(CDB_ATOM_KIND::RAM, m_slots.inputs, m_slots.outputs) {}
    int get_basic_type() const override { return CDB_ATOM_BASIC_RAM; }
    int get_atom_type() const override { return CDB_ATOM_TYPE_RAM; }
    bool is_ram() const override { return true; }
    bool can_invert_input(DB_INPUT_PORT_TYPE) const override { return true; }

private:
    SLOTS<RAM_INPUTS, RAM_OUTPUTS> m_slots;
};

// A pin of the chip.
class CDB_ATOM_IO final : public CDB_ATOM_NODE {
public:
    CDB_ATOM_IO() : CDB_ATOM_NODE(CDB_ATOM_KIND::IO, m_slots.inputs, m_slots.outputs) {}
    int get_basic_type() const override { return CDB_ATOM_BASIC_IO; }
    int get_atom_type() const override { return CDB_ATOM_TYPE_IO; }
    bool is_pin() const override { return true; }
    bool is_io_pad() const override { return true; }
    bool can_invert_input(DB_INPUT_PORT_TYPE) const override { return true; }

private:
    SLOTS<IO_INPUTS, IO_OUTPUTS> m_slots;
};

// Stands inside a netlist for pins of the blackbox around it.
class CDB_ATOM_BOUNDARY final : public CDB_ATOM_HIERARCHICAL {
public:
    int get_basic_type() const override { return CDB_ATOM_BASIC_BOUNDARY; }
    int get_atom_type() const override { return CDB_ATOM_TYPE_BOUNDARY; }
    // CDB_ATOM_ITERATOR relies on this in a FLAT walk: inside a blackbox it passes over atoms that
    // answer true.
    bool is_port() const override { return true; }
};

}  // namespace

// With constinit the kinds are complete before any dynamic initialization runs, so even an atom
// made by a static object in another source file finds its kind ready. The CDB_ATOM_KIND
// constructor must therefore stay usable at compile time, or the build stops here.
constinit const CDB_ATOM_KIND CDB_ATOM_KIND::LCELL{CDB_WYSIWYG_LCELL, LCELL_INPUTS, LCELL_OUTPUTS};
constinit const CDB_ATOM_KIND CDB_ATOM_KIND::REGISTER{CDB_WYSIWYG_FF, REGISTER_INPUTS, REGISTER_OUTPUTS};
constinit const CDB_ATOM_KIND CDB_ATOM_KIND::LUTRAM{CDB_WYSIWYG_LUTRAM, LUTRAM_INPUTS, LUTRAM_OUTPUTS};
constinit const CDB_ATOM_KIND CDB_ATOM_KIND::MAC{CDB_WYSIWYG_MAC, MAC_INPUTS, MAC_OUTPUTS};
constinit const CDB_ATOM_KIND CDB_ATOM_KIND::RAM{CDB_WYSIWYG_RAM, RAM_INPUTS, RAM_OUTPUTS};
constinit const CDB_ATOM_KIND CDB_ATOM_KIND::IO{CDB_WYSIWYG_IO, IO_INPUTS, IO_OUTPUTS};
constinit const CDB_ATOM_KIND CDB_ATOM_KIND::HIERARCHICAL{CDB_WYSIWYG_BOX, HIERARCHICAL_INPUTS,
                                                          HIERARCHICAL_OUTPUTS, false};

// This class brings its own arrays instead of SLOTS, so their sizes do not follow the tables by
// themselves. They need room for 22 inputs, which are six single pins and two addresses of 8, and
// for one output.
CDB_ATOM_ZANDOR_LUTRAM::CDB_ATOM_ZANDOR_LUTRAM()
    : CDB_ATOM_NODE(CDB_ATOM_KIND::LUTRAM, m_input_store, m_output_store) {}

// The atom comes from a plain new, and the caller has to take charge of it.
CDB_ATOM_NODE* cdb_make_atom(int atom_type) {
    switch (atom_type) {
        case CDB_ATOM_TYPE_REGISTER:
            return new CDB_ATOM_REGISTER;
        case CDB_ATOM_TYPE_LCELL:
            return new CDB_ATOM_LCELL;
        case CDB_ATOM_TYPE_BLACKBOX:
            return new CDB_ATOM_BLACKBOX;
        case CDB_ATOM_TYPE_LUTRAM:
            return new CDB_ATOM_ZANDOR_LUTRAM;
        case CDB_ATOM_TYPE_MAC:
            return new CDB_ATOM_MAC;
        case CDB_ATOM_TYPE_RAM:
            return new CDB_ATOM_RAM;
        case CDB_ATOM_TYPE_IO:
            return new CDB_ATOM_IO;
        case CDB_ATOM_TYPE_BOUNDARY:
            return new CDB_ATOM_BOUNDARY;
    }
    // Reached for a type without a case. As atom_type is an int, the compiler does not warn when a
    // new type is left out of the switch; callers get null.
    return nullptr;
}
