#pragma once

#include "ktl/ktl_bool_vector.h"

class CDB_SGATE_NODE;
class OPT_RAM_CANDIDATE;

// Word 0 of a RAM's initial contents: what its outputs show before the first read. The file may have been
// written for the width of any port; word 0 of each port is the same row of bits, longer or shorter.
class OPT_RAM_CONTENTS {
public:
    // Posts an error when the RAM has a file that is missing or fits none of its ports.
    explicit OPT_RAM_CONTENTS(const OPT_RAM_CANDIDATE& ram);

    bool has_init() const { return m_width > 0; }
    bool has_non_zero_init_in_the_first_word(int width) const;
    // Makes the register power up to that bit of word 0. Without contents it is left as it is.
    void add_init_state(CDB_SGATE_NODE* reg, int bit) const;

private:
    bool check_for_init_state(const OPT_RAM_CANDIDATE& ram, int width, int widest_port);
    bool get_bit(int bit) const { return m_bits.get(bit % m_width * m_depth + bit / m_width); }

    KTL_BOOL_VECTOR m_bits;  // the first words of the file, bit by bit
    int m_width = 0;         // of the file's words; 0 without contents
    int m_depth = 0;         // words that were read
};
