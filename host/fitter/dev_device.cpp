/*
 * Models the device as a grid of typed points and numbers the slots of each point for placement.
 * FITCC_DEVICE holds the type of each point and passes it on to DYGR_PLACE_INFO, which gives the
 * slots of a LAB their LUT or register element and other slots 0. Types must therefore change
 * through set_location_type, or the two tables drift apart. Placing an atom reads the element from
 * there and hands it to the atom with the slot's id.
 */
#include "host/fitter/dev_device.h"

#include "host/atoms/cdb_atom_netlist.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/lblk_lab.h"
#include "ktl/msg_internal_error.h"

namespace {

constexpr int C_CYCLE_COUNTS_TRAIT = 202;
constexpr int DFFEAS_REGISTERS_TRAIT = 121;

constexpr int OFF_THE_GRID = 0xFFFF;  // a location type

constexpr int SLOTS = LBLK_SLOTS_PER_LAB;

// What a column inside the ring of pins is made of.
int get_column_type(int x) {
    // Columns repeat every 16: x = 22 leaves 6 and is RAM, while x = 21 leaves 5, and 21 % 4 = 1
    // makes it a LUTRAM LAB.
    if (x % 16 == 6) return DEV_LOCATION_RAM;
    if (x % 16 == 14) return DEV_LOCATION_DSP;
    return x % 4 == 1 ? DEV_LOCATION_LUTRAM_LAB : DEV_LOCATION_LAB;
}

}  // namespace

bool DEV_FAMILY_MANAGER::test_trait_of(DEV_FAMILY_ENUM family, int trait) const {
    if (trait != C_CYCLE_COUNTS_TRAIT && trait != DFFEAS_REGISTERS_TRAIT) return false;
    return family == DEV_FAMILY_KELVO || family == DEV_FAMILY_ZANDOR || family == DEV_FAMILY_TESKA ||
           family == DEV_FAMILY_MORPA;
}

DYGR_PLACE_INFO::DYGR_PLACE_INFO(int nx, int ny) : m_nx(nx), m_ny(ny), m_blocks(size_t(nx) * ny * SLOTS) {
    for (size_t id = 0; id < m_blocks.size(); ++id) {
        // Inverts get_global_id: with ny = 10, point (3, 4) is number 34, and 34 / 10 and 34 % 10
        // give 3 and 4 back.
        m_blocks[id].x = short(id / SLOTS / ny);
        m_blocks[id].y = short(id / SLOTS % ny);
    }
}

unsigned DYGR_PLACE_INFO::get_global_id(int, int x, int y, int slot) const {
    if (x < 0 || x >= m_nx || y < 0 || y >= m_ny || slot < 0 || slot >= SLOTS) return -1;
    return unsigned((x * m_ny + y) * SLOTS + slot);
}

bool DYGR_PLACE_INFO::find_point(unsigned id, int* x, int* y) const {
    // The top bit is no part of the number. An id of -1 becomes 0x7FFFFFFF, past the end of a
    // table with fewer slots, and so yields false with x and y untouched.
    id &= 0x7FFFFFFF;
    if (id >= m_blocks.size()) return false;
    *x = m_blocks[id].x;
    *y = m_blocks[id].y;
    return true;
}

void DYGR_PLACE_INFO::place(CDB_ATOM_NODE* atom, int x, int y, int slot) const {
    // The point and slot must exist, as the id indexes m_blocks without a check.
    const unsigned id = get_global_id(0, x, y, slot);
    atom->set_placement(float(x), float(y));
    atom->set_location_index(m_blocks[id].get_element_enum(), id);
}

void DYGR_PLACE_INFO::set_lab(int x, int y, bool is_lab) {
    const unsigned first = get_global_id(0, x, y, 0);
    for (int slot = 0; slot < SLOTS; ++slot) {
        const DEV_ELEMENT_ENUM element = slot % LBLK_FRAGS_PER_HALF == 0 ? DEV_LE_COMB : DEV_LE_FF;
        m_blocks[first + slot].m_element = is_lab ? element : 0;
    }
}

DEV_DEVICE* DMGR_UTILITY::get_current_device() {
    if (!FITCC_ENV::s_env) MSG_INTERNAL_ERROR::report("FITCC_ENV::s_env", "DMGR");
    return FITCC_ENV::s_env->get_device()->get_dev_device();
}

FITCC_DEVICE::FITCC_DEVICE(int nx, int ny) : m_nx(nx), m_ny(ny), m_types(size_t(nx) * ny), m_device(nx, ny) {
    for (int x = 0; x < nx; ++x) {
        for (int y = 0; y < ny; ++y) {
            const bool is_edge = x == 0 || y == 0 || x == nx - 1 || y == ny - 1;
            set_location_type(x, y, is_edge ? DEV_LOCATION_PIN : get_column_type(x));
        }
    }
}

int FITCC_DEVICE::get_physical_location_type(int x, int y, int) const {
    return is_on_grid(x, y) ? m_types[x * m_ny + y] : OFF_THE_GRID;
}

void FITCC_DEVICE::set_location_type(int x, int y, int type) {
    if (!is_on_grid(x, y)) return;
    m_types[x * m_ny + y] = (unsigned short)type;
    // is_lab reads the type just stored, so this has to come second.
    m_device.get_die_info()->get_die()->get_place_info()->set_lab(x, y, is_lab(x, y));
}

bool FITCC_DEVICE::is_lab(int x, int y) const {
    switch (get_physical_location_type(x, y, 0)) {
        case DEV_LOCATION_LAB:
        case DEV_LOCATION_LUTRAM_LAB:
        case 0x7:  // kinds of LABs that only set_location_type makes
        case 0x22D:
        case 0x22E:
        case 0x252:
            return true;
        default:
            return false;
    }
}
