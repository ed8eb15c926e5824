#pragma once

#include <vector>

#include "host/common/dev.h"

class CDB_ATOM_NODE;

// What families can do.
class DEV_FAMILY_MANAGER {
public:
    bool test_trait_of(DEV_FAMILY_ENUM family, int trait) const;
};

// One slot of a grid point.
class DYGR_PLACE_BLOCK {
public:
    short x = -1;
    short y = -1;

    // 557 at the LUT positions of a LAB, 558 at its register positions, 0 elsewhere.
    DEV_ELEMENT_ENUM get_element_enum() const { return DEV_ELEMENT_ENUM(m_element); }

private:
    friend class DYGR_PLACE_INFO;
    unsigned short m_element = 0;
};

// The global placement ids: a number for every slot of every grid point. -1 is none.
class DYGR_PLACE_INFO {
public:
    DYGR_PLACE_INFO(int nx, int ny);

    unsigned get_global_id(int die, int x, int y, int slot) const;          // -1 off the grid
    const DYGR_PLACE_BLOCK* get_blocks() const { return m_blocks.data(); }  // by id without its top bit
    unsigned get_block_count() const { return unsigned(m_blocks.size()); }
    bool find_point(unsigned id, int* x, int* y) const;  // false for no id

    void place(CDB_ATOM_NODE* atom, int x, int y, int slot) const;  // sets its point and its id
    void set_lab(int x, int y, bool is_lab);  // gives the slots of a grid point their elements

private:
    int m_nx;
    int m_ny;
    std::vector<DYGR_PLACE_BLOCK> m_blocks;
};

class DYGR_DIE_INFO {
public:
    DYGR_DIE_INFO(int nx, int ny) : m_place_info(nx, ny) {}
    DYGR_PLACE_INFO* get_place_info() { return &m_place_info; }
    const DYGR_PLACE_INFO& get_place_info() const { return m_place_info; }

private:
    DYGR_PLACE_INFO m_place_info;
};

class DEV_DIE_INFO {
public:
    DEV_DIE_INFO(int nx, int ny) : m_die(nx, ny) {}
    DYGR_DIE_INFO* get_die() { return &m_die; }
    const DYGR_PLACE_INFO& get_place_info() const { return m_die.get_place_info(); }

private:
    DYGR_DIE_INFO m_die;
};

// One die on one grid; all devices are the same to the delay model.
class DEV_DEVICE {
public:
    DEV_DEVICE(int nx, int ny) : m_basic_info(1), m_die_info(nx, ny) {}
    DEV_BASIC_INFO* get_basic_info() { return &m_basic_info; }
    DEV_DIE_INFO* get_die_info() { return &m_die_info; }
    const DYGR_PLACE_INFO& get_place_info() const { return m_die_info.get_place_info(); }

private:
    DEV_BASIC_INFO m_basic_info;
    DEV_DIE_INFO m_die_info;
};

class DMGR_UTILITY {
public:
    static DEV_DEVICE* get_current_device();  // that of the current FITTER_HOST
};

// Kinds of grid points that this host builds. Other LAB numbers are known to `is_lab`.
enum DEV_LOCATION_TYPE {
    DEV_LOCATION_LAB = 0x284,
    DEV_LOCATION_LUTRAM_LAB = 0x285,  // holds logic, or LUTRAM instead
    DEV_LOCATION_PIN = 0x301,
    DEV_LOCATION_RAM = 0x302,
    DEV_LOCATION_DSP = 0x303,
};

// The device's grid. A new one has pins all around; inside, each column is of one kind: of every 16,
// one is for RAM, one for DSP blocks, four for LABs that may hold LUTRAM, and ten for other LABs.
class FITCC_DEVICE {
public:
    FITCC_DEVICE(int nx, int ny);

    int get_nx() const { return m_nx; }
    int get_ny() const { return m_ny; }
    // 0xFFFF off the grid; the last argument does not matter.
    int get_physical_location_type(int x, int y, int unused) const;
    void set_location_type(int x, int y, int type);
    bool is_on_grid(int x, int y) const { return x >= 0 && x < m_nx && y >= 0 && y < m_ny; }
    bool is_lab(int x, int y) const;

    DEV_DEVICE* get_dev_device() { return &m_device; }
    const DYGR_PLACE_INFO& get_place_info() const { return m_device.get_place_info(); }

private:
    int m_nx;
    int m_ny;
    std::vector<unsigned short> m_types;  // by x * ny + y
    DEV_DEVICE m_device;
};
