#pragma once

#include <span>
#include <string>
#include <vector>

#include "fitter/kora/h/kora_grid_point.h"
#include "fitter/kora/shiftreg/kora_shiftreg_room.h"
#include "host/common/db_ports.h"
#include "ktl/ktl_bool_vector.h"

class CDB_ATOM_OTERM;
class KORA_CHANGED_ATOMS;

// Registers in a row, of which only the last has other loads than the next one.
using KORA_DFF_CHAIN = std::span<CDB_ATOM_NODE* const>;

// The LUTRAM for a bus: chains of one length and one set of controls that have no register in common. Each
// chain keeps its first register, and a column does the work of the others. All columns take their addresses
// from columns that are never written: what they read there is where to write and read in the next cycle.
class KORA_SHIFTREG_LUTRAM {
public:
    KORA_SHIFTREG_LUTRAM(const std::vector<KORA_DFF_CHAIN>& chains, KORA_GRID_POINT location);

    KORA_SHIFTREG_ROOM::CELLS count_new_cells() const;  // less those that it replaces

    // These change nothing in the design; each says why when it answers false.
    bool is_possible(const KORA_SHIFTREG_ROOM& room) const;
    bool write_counter_file(int number);

    // Needs the file. No marker may live. `changed` is told of the atoms whose timing is left to build.
    void build(bool lock_datain_regs, KORA_CHANGED_ATOMS& changed);

private:
    int count_counter_columns() const { return 2 * m_address_bits; }
    int count_columns() const { return count_counter_columns() + int(m_chains.size()); }
    CDB_ATOM_OTERM* get_control(DB_INPUT_PORT_TYPE port) const;  // its driver, or null

    void create_columns();
    CDB_ATOM_NODE* create_datain_reg(int column, bool locked) const;
    void connect_column(int column, CDB_ATOM_NODE* datain_reg, CDB_ATOM_NODE* gnd_cell) const;
    void connect_control(CDB_ATOM_NODE* lutram, DB_INPUT_PORT_TYPE port, DB_INPUT_PORT_TYPE like) const;
    void describe_slice(CDB_ATOM_NODE* lutram) const;

    const std::vector<KORA_DFF_CHAIN>& m_chains;
    CDB_ATOM_NODE* m_template;  // the first register of all: new atoms take name, controls and region from it
    KORA_GRID_POINT m_location;
    int m_depth;  // registers that a column stands for
    int m_address_bits;
    std::string m_file;
    std::vector<KTL_BOOL_VECTOR> m_contents;  // by column, those of the counter first
    std::vector<CDB_ATOM_NODE*> m_columns;
};
