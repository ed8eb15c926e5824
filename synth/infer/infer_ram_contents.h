#pragma once

#include <cstdint>

#include "ktl/ktl_bool_vector.h"

class CDB_SGATE_RAM;
class CMP_FACADE;

// What a RAM gate holds at first, as the one row of bits that all its ports look at: bit b of word w at a
// port of width W is bit w * W + b. The file may have been written for any side of any port.
class INFER_RAM_CONTENTS {
public:
    // Posts nothing. `verbose` traces the attempts for a gate whose sides differ.
    INFER_RAM_CONTENTS(const CDB_SGATE_RAM* gate, CMP_FACADE* facade, bool verbose = false);

    bool is_loaded() const { return m_width > 0; }  // false without a file, and when it fits no side
    bool get(int64_t row_bit) const;                // 0 where the file says nothing
    bool has_nonzero_power_up() const;

    unsigned get_width() const { return m_width; }  // of the file's words
    int64_t get_index(int64_t row_bit) const;       // among the bits that were loaded

private:
    KTL_BOOL_VECTOR m_bits;
    unsigned m_width = 0;  // these two of the side that the file fits
    unsigned m_depth = 0;
};
