#pragma once

#include <optional>

#include "synth/infer/infer_ram_contents.h"

class CDB_SGATE_NODE;
class OPT_RAM_CANDIDATE;

// Word 0 of a RAM's initial contents: what its outputs show before the first read. For ports of any width
// it is the same row of bits, longer or shorter.
class OPT_RAM_CONTENTS {
public:
    // Posts an error when the RAM has a file that is missing or fits none of its ports.
    explicit OPT_RAM_CONTENTS(const OPT_RAM_CANDIDATE& ram);

    bool has_init() const { return m_row && m_row->is_loaded(); }
    bool has_non_zero_init_in_the_first_word(int width) const;
    // Makes the register power up to that bit of word 0. Without contents it is left as it is.
    void add_init_state(CDB_SGATE_NODE* reg, int bit) const;

private:
    std::optional<INFER_RAM_CONTENTS> m_row;  // none without a file
};
