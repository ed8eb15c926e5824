#pragma once

#include <cstdint>
#include <random>
#include <vector>

#include "tests/fitter/kora/support/trick_fixture.h"

// Many random cones of lookup tables in one design, all over the same few registers, so that the simulator can
// try every input. They have constants, inverters, shared tables and repeated inputs, on any ports.
class RANDOM_CONES : public TRICK_FIXTURE {
protected:
    RANDOM_CONES(unsigned seed, int inputs, DEV_FAMILY_ENUM family = DEV_FAMILY_ZANDOR);

    CDB_ATOM_NODE* add_cone(int levels, bool shares_tables);  // its root, which has a register behind it
    std::vector<uint64_t> simulate_all_inputs();

    ATOM_BUS m_inputs;

private:
    CDB_ATOM_NODE* add_lut(int levels, bool shares_tables);
    ATOM_SIGNAL pick_signal(int levels, bool shares_tables);
    unsigned long long pick_function(const std::vector<int>& ports);
    int pick(int count) { return int(m_random() % count); }

    std::mt19937_64 m_random;
    ATOM_BUS m_luts;  // of the cone that is being made
    int m_lut_count = 0;
    int m_cone_count = 0;
};
