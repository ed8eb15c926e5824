#pragma once

#include "host/common/acf.h"
#include "host/synth/infer_driver.h"
#include "synth/infer/infer_context.h"
#include "synth/infer/infer_timing_map.h"
#include "synth/infer/opt_ram_block_candidate.h"
#include "synth/infer/rom/opt_rom_potential_candidate.h"

// Finds constant tables that are worth a memory block. It makes a slice of each data bit, gathers the slices
// that share an address, and keeps the ROMs that are large enough, have registers that the block can take, and
// can spare the time. They become `orvsyncram` candidates or, in a family without those, `lpm_rom` at once.
//
// Settings: "opt_timing_driven_rom_inference" (on), "opt_rom_inference_verbose" (off).
class OPT_ROM_INFERENCE : public OPT_ROM_AI {
public:
    void infer_rom(BASEX_ELABORATE_INFO* elab_info, CDB_SGATE_NETLIST* netlist, CMP_FACADE* facade,
                   CDB_SGATE_HIERARCHY* hierarchy, RTL_FAMILY_INFO* family_info,
                   std::list<MSG_POST*>* messages) override;
    // Rebuilds as multiplexers every never-written RAM gate that is still in use.
    void convert_uninferred_rom(BASEX_ELABORATE_INFO* elab_info, CDB_SGATE_NETLIST* netlist,
                                CMP_FACADE* facade, CDB_SGATE_HIERARCHY* hierarchy,
                                RTL_FAMILY_INFO* family_info) override;

    void reset_number_rom_blocks_created(int count) override { m_rom_blocks_created = count; }
    int get_rom_blocks_created() const override { return m_rom_blocks_created; }
    // Without a vector each candidate is converted at once.
    void set_vec_of_block_ram_candidates(OPT_CANDIDATES* candidates) override {
        m_vec_of_block_ram_candidates = candidates;
    }
    void set_timing_info(INFER_SLACKS* map, int value) override { m_timing_info_map.hand_in(map, value); }
    INFER_SLACKS* get_timing_info(int* value) const override { return m_timing_info_map.hand_out(value); }

private:
    friend class OPT_ROM_CANDIDATE;  // keeps the two counts

    OPT_ROM_SLICES find_slices() const;
    void process_multiplexer(CDB_SGATE_OPERATOR* mux, OPT_ROM_SLICES& slices) const;
    bool is_allowed(CDB_SGATE_OPERATOR* mux) const;
    void process_synchronous_ram_sgate(CDB_SGATE_SYNCHRONOUS_RAM* ram, OPT_ROM_SLICES& slices) const;
    bool get_bool_acf_value(CDB_SGATE_NODE* node, ACF_VARIABLE_TYPE_ENUM option, bool unset) const;

    void create_rom_blocks(OPT_ROM_SLICES slices);
    void create_rom_candidate(OPT_ROM_SLICES rom);

    INFER_CONTEXT m_context;  // of the current call
    OPT_CANDIDATES* m_vec_of_block_ram_candidates = nullptr;
    INFER_TIMING_MAP m_timing_info_map;
    int m_mif_file_count = 0;      // only grows, so that file names differ
    int m_rom_blocks_created = 0;  // without `lpm_rom`
};

OPT_ROM_AI* infer_create_rom_inferencer();  // the caller deletes it
