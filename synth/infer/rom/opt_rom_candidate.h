#pragma once

#include "synth/infer/infer_context.h"
#include "synth/infer/opt_ram_block_candidate.h"
#include "synth/infer/rom/opt_rom_potential_candidate.h"

class OPT_ROM_INFERENCE;

// A legal ROM on its way to an `orvsyncram`. It can't be broken and is never timing-critical: the choice gives
// it blocks or leaves it as logic.
class OPT_ROM_CANDIDATE : public OPT_RAM_BLOCK_CANDIDATE {
public:
    // The inferencer numbers the memory files and counts the conversions; it must outlive the candidate.
    OPT_ROM_CANDIDATE(OPT_ROM_SLICES slices, const INFER_CONTEXT& context, OPT_ROM_INFERENCE* inference);

    // The ROM stays logic when another memory has taken one of its registers, or its file can't be written.
    void convert_to_megafunction() override;
    bool are_all_registers_in_netlist() const;

    const char* get_string_name() const override { return get_main().get_name_node()->get_name(); }
    std::string get_hier_name() const override { return get_main().get_name_node()->get_string_hpath(); }

    int get_address_width() const override { return get_main().get_address_width(); }
    int get_data_width() const override { return m_rom_slice_vec.size(); }
    int get_ram_depth() const override { return get_main().get_depth(); }
    int get_actual_depth() const override { return get_ram_depth(); }
    int get_n_bits() const override { return infer_saturate(int64_t{get_data_width()} * get_ram_depth()); }
    int get_n_regs_in_netlist() const override { return 0; }

    bool is_rom() const override { return true; }
    bool has_mif() const override { return true; }
    int get_ram_block_type() const override { return get_main().get_ram_block_type(); }
    const CDB_SGATE_NODE* get_ram_gate() const override { return get_main().m_ram; }

    int get_n_blocks_used(int block_bits, int max_port_width) const override;
    using OPT_RAM_BLOCK_CANDIDATE::get_min_memory_utilization;
    double get_min_memory_utilization(int block_bits, int max_port_width, int& n_blocks,
                                      int& n_bits) const override;
    bool is_more_timing_critical_than_other(const OPT_RAM_BLOCK_CANDIDATE* other) const override;

private:
    const OPT_ROM_POTENTIAL_CANDIDATE& get_main() const { return *m_rom_slice_vec[0]; }
    void do_conversion(const std::string& mif_filename);

    OPT_ROM_SLICES m_rom_slice_vec;
    OPT_ROM_INFERENCE* m_rom_inference;
};
