#pragma once

#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "host/atoms/amm.h"
#include "host/common/cmp.h"
#include "host/fitter/fitter_host.h"
#include "ktl/ktl_bbox_2d.h"

// What an input is connected to: an atom's output, a constant or, by default, nothing.
class ATOM_SIGNAL {
public:
    ATOM_SIGNAL() = default;
    ATOM_SIGNAL(CDB_ATOM_NODE* atom);  // its own output, or its only one
    ATOM_SIGNAL(CDB_ATOM_OTERM* driver) : m_kind(DRIVEN), m_driver(driver) {}

    static ATOM_SIGNAL gnd() { return ATOM_SIGNAL(GND); }
    static ATOM_SIGNAL vcc() { return ATOM_SIGNAL(VCC); }
    ATOM_SIGNAL operator!() const;  // only for inputs that can invert, never a LUT's

    bool is_open() const { return m_kind == OPEN; }
    CDB_ATOM_OTERM* driver() const { return m_driver; }  // null when open or constant
    CDB_ATOM_NODE* atom() const;

private:
    friend class ATOM_DESIGN;
    enum KIND { OPEN, GND, VCC, DRIVEN };
    explicit ATOM_SIGNAL(KIND kind) : m_kind(kind) {}

    KIND m_kind = OPEN;
    bool m_is_inverted = false;
    CDB_ATOM_OTERM* m_driver = nullptr;
};

using ATOM_BUS = std::vector<ATOM_SIGNAL>;  // lowest bit first

// What a register listens to besides its data; the clock alone is enough: {clk}.
struct ATOM_CONTROLS {
    ATOM_SIGNAL clock = {};
    ATOM_SIGNAL enable = {};
    ATOM_SIGNAL clear = {};  // at once, clock or not
    ATOM_SIGNAL sync_clear = {};
    ATOM_SIGNAL sync_load = {};
    ATOM_SIGNAL sync_data = {};
};

// A placed design with all that a host process sets up around it: compilation, names, netlist, edit
// utility, fitter and timing, made in the order that they need and taken down in reverse. One at a time.
//
//     ATOM_DESIGN d;
//     auto clk = d.clock("clk", 2000);
//     auto q = d.reg("q", d.lut("f", "A & !B", {d.input("a"), d.input("b")}), {clk});
//     d.output("y", q);
//     d.begin_stage(KORA_POST_QUENCH);
class ATOM_DESIGN {
public:
    explicit ATOM_DESIGN(DEV_FAMILY_ENUM family = DEV_FAMILY_ZANDOR);
    ~ATOM_DESIGN();
    ATOM_DESIGN(const ATOM_DESIGN&) = delete;

    CMP_FACADE* facade() { return m_facade.get(); }
    CDB_ATOM_NETLIST* netlist() { return m_netlist.get(); }
    AMM_ATOM_MOD_UTILITY* utility() { return m_utility.get(); }
    FITTER_HOST* fitter() { return m_fitter.get(); }  // null before the first stage
    int atom_count() const { return m_atom_count; }   // made here, boxes left out
    // Equal designs give equal files. False, with an error message, when the file can't be written.
    bool dump(const std::string& path);

    // Pins; a bus has name[0], name[1], ...
    CDB_ATOM_NODE* clock(const std::string& name, int period);  // ps
    CDB_ATOM_NODE* input(const std::string& name);
    CDB_ATOM_NODE* output(const std::string& name, ATOM_SIGNAL data);
    ATOM_BUS inputs(const std::string& name, int width);
    void outputs(const std::string& name, const ATOM_BUS& data);

    // Lookup tables. The inputs are A, B, ... in order. An equation reads as in C, with A to F, !, &, | and
    // brackets: "A & (!B | C)". Bit i of a mask for `lut` is the output when the inputs that are 0 add up to
    // i, where A counts 1, B 2, C 4, ... F 32: the mask of A & B is 0x1111111111111111.
    CDB_ATOM_NODE* lut(const std::string& name, const char* equation, const ATOM_BUS& inputs);
    CDB_ATOM_NODE* lut(const std::string& name, unsigned long long mask, const ATOM_BUS& inputs);
    CDB_ATOM_NODE* extended_lut(const std::string& name, unsigned long long mask, const ATOM_BUS& inputs);

    // A cell of a carry chain, in shared mode when `share_in` is connected, and the sum of two numbers.
    CDB_ATOM_NODE* arith(const std::string& name, unsigned long long mask, const ATOM_BUS& inputs,
                         ATOM_SIGNAL carry_in, ATOM_SIGNAL share_in = {});
    ATOM_BUS adder(const std::string& name, const ATOM_BUS& a, const ATOM_BUS& b);

    // Registers, for one bit, for a bus, and in a row.
    CDB_ATOM_NODE* reg(const std::string& name, ATOM_SIGNAL data, const ATOM_CONTROLS& controls);
    ATOM_BUS regs(const std::string& name, const ATOM_BUS& data, const ATOM_CONTROLS& controls);
    ATOM_BUS reg_chain(const std::string& name, ATOM_SIGNAL data, int length, const ATOM_CONTROLS& controls);

    // Blocks. A DSP block is made without registers: CUT_MAC_UNIFIED_UTIL sets them, `connect` their clocks.
    CDB_ATOM_NODE* dsp(const std::string& name, const ATOM_BUS& ax, const ATOM_BUS& ay);
    CDB_ATOM_NODE* ram(const std::string& name, ATOM_SIGNAL clock, ATOM_SIGNAL write_enable,
                       const ATOM_BUS& address, const ATOM_BUS& data);
    CDB_ATOM_NODE* lutram(const std::string& name, ATOM_SIGNAL clock, ATOM_SIGNAL data,
                          const ATOM_BUS& write_address, const ATOM_BUS& read_address,
                          unsigned long long contents = 0);
    ATOM_BUS outputs_of(CDB_ATOM_NODE* atom, DB_OUTPUT_PORT_TYPE port, int width);

    // What is made between the two belongs to a box of that name. Signals may be used across its boundary:
    // the pins on their way are made.
    void enter(const std::string& name);
    void leave();

    // Connects any input anew: for feedback, and for ports without a builder of their own.
    void connect(CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port, ATOM_SIGNAL signal, int index = 0);

    // Places, in grid points; cells keep off row and column 0. What has none gets one when the first stage
    // begins, and pins and blocks then move to the nearest free site of their kind.
    void set_grid(int nx, int ny);
    void place(CDB_ATOM_NODE* atom, float x, float y);
    // The LAB slot in which stage 8 finds the cell. Either no cell is given one or all that drive a load.
    // Only for designs that begin with stage 8: cells that an earlier stage makes would have no slot.
    void put(CDB_ATOM_NODE* cell, int x, int y, int slot);

    // What an engine has to respect: cells that stay in a rectangle (both corners included), and at stage 8
    // a cell that keeps its slot and one whose whole LAB stays as it is.
    void confine(const std::vector<CDB_ATOM_NODE*>& cells, int x1, int y1, int x2, int y2);
    void lock(CDB_ATOM_NODE* cell);
    void freeze_lab_of(CDB_ATOM_NODE* cell);

    // Brings the design into the state in which the stage finds it, from the beginning or from an earlier
    // stage. From the first call on, only the edit utility may change the netlist.
    void begin_stage(KORA_STRATEGY_TYPE stage);

private:
    struct CLOCK {
        std::string name;
        int period;
        CDB_ATOM_OTERM* source;
    };
    // Atoms may be gone when these are needed, so they are known by their ids.
    struct SLOT {
        unsigned cell;
        int x, y, slot;
    };
    struct REGION {
        std::vector<unsigned> cells;
        KTL::BBOX_2D<int> box;
    };

    CDB_ATOM_NODE* create(int atom_type, const std::string& name);
    void connect_bus(CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port, const ATOM_BUS& signals);
    int get_global_type(CDB_ATOM_OTERM* driver, DB_INPUT_PORT_TYPE port) const;
    CDB_ATOM_OTERM* bring_into(CDB_ATOM_NETLIST* netlist, CDB_ATOM_OTERM* driver, int global_type);
    void set_up_fitter_and_timing();
    int find_grid_side() const;
    void place_cells();
    void place_pins_and_blocks();
    void apply_regions();
    void fill_labs();
    void restrict_labs();

    std::unique_ptr<CMP_FACADE> m_facade;
    std::unique_ptr<CDB_ATOM_NETLIST> m_netlist;
    std::unique_ptr<CDB_CHIP_DB_ENTRY> m_chip_entry;
    std::unique_ptr<AMM_ATOM_MOD_UTILITY> m_utility;
    std::unique_ptr<FITTER_HOST> m_fitter;

    int m_atom_count = 0;
    std::vector<CLOCK> m_clocks;
    std::vector<SLOT> m_slots;
    std::vector<REGION> m_regions;
    std::vector<unsigned> m_locked_cells;
    std::vector<unsigned> m_cells_in_frozen_labs;
    int m_nx = 0;  // 0: large enough for what is there
    int m_ny = 0;

    // Hierarchy: the open boxes, outermost first; the box around each inner netlist; and what a driver is
    // called in another netlist.
    std::vector<CDB_ATOM_BLACKBOX*> m_open_boxes;
    std::unordered_map<const CDB_ATOM_NETLIST*, CDB_ATOM_BLACKBOX*> m_boxes;
    std::map<std::pair<const CDB_ATOM_OTERM*, const CDB_ATOM_NETLIST*>, CDB_ATOM_OTERM*> m_crossings;
};
