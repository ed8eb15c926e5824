/*
 * Drives the ROM and shift-register inferencers over one design and compares the result with the
 * design as it was. Both finders add to one list of candidates, which choose() may thin out and
 * convert() turns into instances. The first finding or converting step takes a simulator snapshot
 * of the netlist, and find_difference() later runs against it. Messages gather in a list until
 * convert() posts them.
 */
#include "tests/synth/infer/support/inference_run.h"

#include "host/common/cfg.h"
#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "synth/infer/choice/opt_ram_choice.h"
#include "synth/infer/rom/opt_rom_inference.h"
#include "synth/infer/shift_reg/opt_shift_reg_inference.h"

// The family info is copied, so changes to it stay within this run. Both inferencers keep the
// address of the same candidate list, which is declared before them and so outlives them.
INFERENCE_RUN::INFERENCE_RUN(GATE_DESIGN& design)
    : family(*rtl_get_family_info(design.facade()->get_family())),
      roms(infer_create_rom_inferencer()),
      shift_registers(infer_create_shift_reg_inferencer()),
      m_design(design) {
    // This setting belongs to no single run: the destructor of one run resets it for another that
    // is still alive.
    cfg_set_value("msg_debug_level", "2");
    roms->set_vec_of_block_ram_candidates(&candidates);
    shift_registers->set_vec_of_block_ram_candidates(&candidates);
}

INFERENCE_RUN::~INFERENCE_RUN() {
    for (OPT_RAM_BLOCK_CANDIDATE* candidate : candidates) delete candidate;
    for (MSG_POST* message : m_messages) delete message;
    cfg_set_value("msg_debug_level", "");
}

void INFERENCE_RUN::set_option(const std::string& name, ACF_VARIABLE_TYPE_ENUM option, int value) {
    m_design.facade()->get_namespace()->get_name(name)->set_option(option, value);
}

INFER_CONTEXT INFERENCE_RUN::get_context() {
    return {m_design.elaborate_info(),
            m_design.netlist(),
            m_design.facade(),
            m_design.hierarchy(),
            &family,
            &m_messages};
}

void INFERENCE_RUN::remember_design() {
    // Later steps keep the first snapshot, so the comparison spans all steps and not just the last
    // one.
    if (!m_before) m_before.emplace(m_design.netlist());
}

void INFERENCE_RUN::find_roms() {
    remember_design();
    roms->infer_rom(m_design.elaborate_info(), m_design.netlist(), m_design.facade(), m_design.hierarchy(),
                    &family, &m_messages);
}

void INFERENCE_RUN::find_shift_registers() {
    remember_design();
    shift_registers->recognize_shift_registers(m_design.elaborate_info(), m_design.netlist(),
                                               m_design.facade(), m_design.hierarchy(), &family, &m_messages,
                                               /*honour_critical_clock=*/true, /*no_timing=*/false);
}

void INFERENCE_RUN::choose() {
    opt_decide_candidates_to_infer_resource_aware(candidates, m_design.netlist(), &family, m_design.facade(),
                                                  nullptr, false, nullptr, m_design.hierarchy());
}

void INFERENCE_RUN::convert() {
    remember_design();
    opt_convert_candidates(candidates);
    candidates.clear();
    // Comes after the candidates are converted, so that it meets just the ROM gates that none of
    // them took.
    roms->convert_uninferred_rom(m_design.elaborate_info(), m_design.netlist(), m_design.facade(),
                                 m_design.hierarchy(), &family);
    m_design.netlist()->prepare_for_use();
    m_design.netlist()->sweep();
    // Each message is freed once posted and its pointer then leaves the list, so the destructor
    // deletes just those that were never posted.
    for (; !m_messages.empty(); m_messages.pop_front()) std::unique_ptr<MSG_POST>(m_messages.front())->post();
}

std::string INFERENCE_RUN::find_difference(int cycles, int settling_cycles) {
    // Needs a snapshot, so a finding step or convert() must have run; choose() alone takes none.
    // The "::" reaches the free function, which this method's name hides.
    return ::find_difference(*m_before, m_design.netlist(), cycles, settling_cycles);
}

GATE_BLOCKS INFERENCE_RUN::get_instances() const {
    GATE_BLOCKS instances;
    for (const CDB_SGATE_NODE* node : m_design.netlist()->nodes()) {
        if (const auto* instance = dynamic_cast<const CDB_SGATE_COMPONENT*>(node))
            instances.push_back(instance);
    }
    return instances;
}

std::vector<std::string> INFERENCE_RUN::get_values(const std::vector<std::string>& parameters) const {
    std::vector<std::string> lines;
    for (const CDB_SGATE_COMPONENT* instance : get_instances()) {
        std::string& line = lines.emplace_back();
        for (const std::string& name : parameters) {
            const CDB_SGATE_PARAMETER* parameter = instance->find_parameter(name);
            // With the values 8 and 3 around a missing parameter the line reads "8 - 3".
            line += (line.empty() ? "" : " ") + (parameter ? parameter->get_text() : "-");
        }
    }
    return lines;
}

int INFERENCE_RUN::count_gates(CDB_SGATE_TYPE type) const {
    int count = 0;
    for (const CDB_SGATE_NODE* node : m_design.netlist()->nodes()) count += node->get_sgate_type() == type;
    return count;
}

int INFERENCE_RUN::count_said(const std::string& text) const {
    // Counts entries, not occurrences: an entry that holds the text twice adds 1.
    return std::ranges::count_if(said.entries(), [&](const MSG_SINK::ENTRY& entry) {
        return entry.text.find(text) != std::string::npos;
    });
}
