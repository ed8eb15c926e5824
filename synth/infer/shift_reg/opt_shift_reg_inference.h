#pragma once

#include "host/synth/infer_driver.h"
#include "synth/infer/infer_timing_map.h"
#include "synth/infer/opt_ram_block_candidate.h"
#include "synth/infer/shift_reg/shift_reg_registers.h"

// Finds long chains of registers that a memory block can replace. It picks the best chains, gathers those of one
// shape into shift registers, and offers the ones that the family, timing and formal verification allow as
// candidates for `orvshift_taps`. Serves the families ZANDOR, TESKA and MORPA only.
class OPT_SHIFT_REG_INFERENCE : public OPT_SHIFT_REG_AI {
public:
    void recognize_shift_registers(BASEX_ELABORATE_INFO* elab_info, CDB_SGATE_NETLIST* netlist,
                                   CMP_FACADE* facade, CDB_SGATE_HIERARCHY* hierarchy,
                                   RTL_FAMILY_INFO* family_info, std::list<MSG_POST*>* messages,
                                   bool honour_critical_clock, bool no_timing) override;

    int get_shift_registers_created() const override { return m_shift_registers_created; }
    void reset_number_of_created_sh_regs(int count) override { m_shift_registers_created = count; }
    void count_shift_register_created() { ++m_shift_registers_created; }
    // Without a vector each candidate is converted at once.
    void set_vec_of_block_ram_candidates(OPT_CANDIDATES* candidates) override { m_candidates = candidates; }
    void set_timing_info(INFER_SLACKS* map, int value) override { m_timing_map.hand_in(map, value); }
    INFER_SLACKS* get_timing_info(int* value) const override { return m_timing_map.hand_out(value); }

private:
    void create_shift_registers(OPT_SHIFT_REG_CHAINS chains, const SHIFT_REG_REGISTERS& registers);
    void create_shift_reg_candidate(OPT_SHIFT_REG_CHAINS group, const INFER_CONTEXT& context);

    SHIFT_REG_SETTINGS m_settings;
    OPT_CANDIDATES* m_candidates = nullptr;
    INFER_TIMING_MAP m_timing_map;
    int m_shift_registers_created = 0;
};

OPT_SHIFT_REG_AI* infer_create_shift_reg_inferencer();  // the caller deletes it
