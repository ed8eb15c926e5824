#pragma once

#include "synth/infer/infer_gate_maker.h"
#include "synth/infer/infer_ram_contents.h"
#include "synth/infer/ram/opt_ram_potential_candidate.h"

// Rebuilds a RAM gate as logic: a register for each bit (a latch, if the gate has no clock), a decoder for
// each port that writes and a multiplexer for each bit that is read. All ports look at one row of bits,
// whatever their widths. The gate is left without loads.
class RAM_LOGIC_BUILDER {
public:
    // No logic can write one bit with two clocks; some mixtures of widths and behaviours are not built.
    static bool can_build(const OPT_RAM_POTENTIAL_CANDIDATE& ram);

    RAM_LOGIC_BUILDER(const OPT_RAM_POTENTIAL_CANDIDATE& ram, const INFER_RAM_CONTENTS& contents);
    void build();

private:
    using PORT = CDB_RAM_PORT_ENUM;
    struct WRITE {
        PORT port;
        INFER_SIGNAL enable;
        INFER_SIGNAL data;
    };

    void create_write_decoder(PORT port);
    void create_ram_bits();
    void trace_mixed_width() const;
    void collect_writes(int64_t row_bit);
    INFER_SIGNAL create_ram_bit_dff(int64_t row_bit);
    INFER_SIGNAL create_ram_bit_latch() const;
    INFER_BUS get_read_select(const RAM_READ_PORT& read) const;
    RAM_OTERMS create_read_address_muxes(PORT port) const;

    const OPT_RAM_POTENTIAL_CANDIDATE& m_ram;
    const INFER_RAM_CONTENTS& m_contents;
    const INFER_GATE_MAKER m_make;
    INFER_SIGNAL m_clock;  // open for latches
    INFER_SIGNAL m_clear;  // back to the initial contents

    RAM_OTERMS m_enables[2];      // by port: of each byte of each word; empty when it never writes
    INFER_BUS m_seen[2];          // by port: what it reads of each bit of the row
    std::vector<WRITE> m_writes;  // of the bit that is being built, the one that wins last
};
