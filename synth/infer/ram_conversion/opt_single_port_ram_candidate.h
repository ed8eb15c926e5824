#pragma once

#include "synth/infer/ram_conversion/opt_ram_candidate.h"

// A single-port RAM, which may share a block with another. One of such a pair, the representative,
// answers for both and passes decisions on to its partner. Each is converted on its own.
class OPT_SINGLE_PORT_RAM_CANDIDATE : public OPT_RAM_CANDIDATE {
public:
    OPT_SINGLE_PORT_RAM_CANDIDATE(CDB_SGATE_NODE* ram_node, const INFER_CONTEXT& context, OPT_RAM_AI* owner);

    bool is_single_port() const override { return true; }

    void pack_with_and_make_representative(OPT_RAM_BLOCK_CANDIDATE* other) override;
    void pack_with(OPT_RAM_BLOCK_CANDIDATE* other) override;
    void reset_packing() override;  // of this one only
    INFER_SOURCE_KEY get_clock_of_block() const override;
    bool is_packed_with_other_sp() const override { return m_packed_with != nullptr; }
    bool is_representative() const override { return m_is_representative; }
    bool is_represented() const override { return m_packed_with && !m_is_representative; }

    int get_n_bits() const override;
    std::vector<CDB_SGATE_NODE*> get_bank_registers() const override;
    std::string get_hier_name() const override;
    bool has_to_go_to_block_ram() const override;
    void set_implement_in_block_ram(bool on, const char* reason) override;
    void set_assigned_to_large_ram() override;
    void set_assigned_to_mlab() override;

    int get_n_blocks_used(int block_bits, int max_port_width) const override;
    using OPT_RAM_CANDIDATE::get_min_memory_utilization;
    double get_min_memory_utilization(int block_bits, int max_port_width, int& n_blocks,
                                      int& n_bits) const override;
    double get_min_memory_utilization() const override;

private:
    OPT_RAM_BLOCK_CANDIDATE* m_packed_with = nullptr;
    bool m_is_representative = false;  // only while there is a partner
    bool m_do_sanity_checks;
};
