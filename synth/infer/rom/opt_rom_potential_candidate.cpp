/*
 * Builds a slice from a multiplexer or from one bit of a RAM gate and brings both to the same
 * form, with address inputs and one output, so that later steps seldom need to ask which it was.
 */
#include "synth/infer/rom/opt_rom_potential_candidate.h"

#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"

OPT_ROM_POTENTIAL_CANDIDATE::OPT_ROM_POTENTIAL_CANDIDATE(CDB_SGATE_OPERATOR* mux)
    : m_mux(mux), m_address_width(mux->get_width(OPERATOR_SELECT_PORT)), m_output_oterm(mux->get_oterm(0)) {
    const int rom_depth = mux->get_width(OPERATOR_DATA_PORT);
    // The table must be complete, with one data input for each select value: 3 selects need 8
    // inputs.
    INFER_ASSERT(1 << m_address_width == rom_depth);
    for (int i = 0; i < m_address_width; ++i) {
        m_address_iterm_vec.push_back(mux->get_port(OPERATOR_SELECT_PORT)->get_iterm(i));
    }
}

OPT_ROM_POTENTIAL_CANDIDATE::OPT_ROM_POTENTIAL_CANDIDATE(CDB_SGATE_SYNCHRONOUS_RAM* ram, unsigned bit)
    : m_ram(ram),
      m_ram_bit(bit),
      m_address_width(ram->get_read_address_width()),
      m_output_oterm(ram->get_oterm_by_type(DB_PORT_A_DATA_OUT, bit)) {
    opt_get_iterms_from_sync_ram_input_port(ram, DB_PORT_A_READ_ADDRESS, m_address_width,
                                            &m_address_iterm_vec);
}

CDB_SGATE_NODE* OPT_ROM_POTENTIAL_CANDIDATE::get_name_node() const {
    if (has_mux()) return m_mux;
    return m_ram;
}

int OPT_ROM_POTENTIAL_CANDIDATE::get_ram_block_type() const {
    return has_mux() ? get_ram_type(m_ramstyle) : m_ram->get_ram_block_type();
}

void OPT_ROM_POTENTIAL_CANDIDATE::set_dff_q_from_oterm_and_data_out_signals(
    const RAM_SECONDARY_SIGNALS& signals) {
    // The caller must know that the first load is the register, since nothing here checks it.
    m_output_reg_q_oterm = m_output_oterm->get_fanout(0)->get_my_node()->get_oterm(0);
    m_output_reg_signals = signals;
}
