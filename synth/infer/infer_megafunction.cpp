/*
 * Puts one megafunction into the netlist where inferred logic was. The constructor creates the
 * instance and adds it, the setters and connect calls pass parameters and inputs to the host's
 * component functions, and replace_output moves the loads of an old output over. The registers
 * that this leaves without use pile up in the object for the caller to fetch.
 */
#include "synth/infer/infer_megafunction.h"

#include "host/gates/cdb_sgate_netlist.h"
#include "host/gates/gate_functions.h"
#include "host/synth/rdb_report.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/infer_report.h"

CDB_SGATE_COMPONENT_TYPE infer_get_sync_ram_component_type(const RTL_FAMILY_INFO* family_info) {
    // The second form is taken only if the family has it and lacks the first. A family with both,
    // or with neither, gets CDB_SGATE_COMPONENT_ORVSYNCRAM.
    const bool has_second_only = family_info->supports_second_sync_ram && !family_info->supports_orvsyncram;
    return has_second_only ? CDB_SGATE_COMPONENT_ORVSYNCRAM_2 : CDB_SGATE_COMPONENT_ORVSYNCRAM;
}

const char* infer_get_ram_block_type_name(int block_type) {
    // Some spellings differ from the enumerator: CDB_RAM_BLOCK_MRAM is MEGARAM and
    // CDB_RAM_BLOCK_LUTRAM is MLAB. A type without an entry ends in INFER_FAIL.
    static constexpr std::pair<CDB_RAM_BLOCK_TYPE, const char*> NAMES[] = {
        {CDB_RAM_BLOCK_AUTO, "AUTO"},    {CDB_RAM_BLOCK_M512, "M512"},   {CDB_RAM_BLOCK_M4K, "M4K"},
        {CDB_RAM_BLOCK_MRAM, "MEGARAM"}, {CDB_RAM_BLOCK_LUTRAM, "MLAB"}, {CDB_RAM_BLOCK_M9K, "M9K"},
        {CDB_RAM_BLOCK_M144K, "M144K"},  {CDB_RAM_BLOCK_M20K, "M20K"},   {CDB_RAM_BLOCK_M10K, "M10K"}};
    for (const auto& [type, name] : NAMES) {
        if (type == block_type) return name;
    }
    INFER_FAIL("unrecognized ram block type");
}

INFER_MEGAFUNCTION::INFER_MEGAFUNCTION(const INFER_CONTEXT& context, CDB_SGATE_NODE* name_node,
                                       CDB_SGATE_COMPONENT_TYPE type)
    : m_context(context),
      m_instance(rtl_create_component_instance(context.elab_info, context.facade, name_node, type,
                                               /*shared=*/false)) {
    context.netlist->add_node(m_instance, true);
}

std::string INFER_MEGAFUNCTION::get_message_name() const {
    return infer_get_message_name(m_instance, m_context.facade, m_context.hierarchy);
}

void INFER_MEGAFUNCTION::set(const char* parameter, int value) {
    rtl_set_component_int_parameter(m_instance, m_context.elab_info, parameter, value);
}

void INFER_MEGAFUNCTION::set(const char* parameter, const std::string& value) {
    rtl_set_component_string_parameter(m_instance, m_context.elab_info, parameter, value.c_str());
}

void INFER_MEGAFUNCTION::connect(const char* port, CDB_SGATE_ITERM* like, RTL_IGNORE_CODE ignore) {
    rtl_connect_iterm_source_to_component(m_context.elab_info, like, m_instance, port, ignore, /*is_bus=*/0,
                                          0);
}

void INFER_MEGAFUNCTION::connect_bus(const char* port, const std::vector<CDB_SGATE_ITERM*>& like) {
    // The position in `like` is the bit of the port, so the lowest bit comes first. An empty
    // vector connects nothing.
    for (size_t bit = 0; bit < like.size(); ++bit) {
        rtl_connect_iterm_source_to_component(m_context.elab_info, like[bit], m_instance, port,
                                              IGNORE_NOTHING,
                                              /*is_bus=*/1, bit);
    }
}

void INFER_MEGAFUNCTION::replace_output(const char* port, int bit, CDB_SGATE_OTERM* old) {
    // The loads move first, because what drives `old` is orphaned only once nothing listens to it.
    rtl_component_output_adopt_fanouts(m_context.elab_info, old, m_instance, port, /*is_bus=*/1, bit);
    std::vector<CDB_SGATE_NODE*> registers;
    opt_isolate_orphaned_gates_and_record_dffs(old, &registers);
    opt_mark_orphaned_dffs(registers);
    // Appended, so the list covers all outputs replaced so far, while the marking above sees only
    // the registers of this call.
    m_recorded_dff_vec.insert(m_recorded_dff_vec.end(), registers.begin(), registers.end());
}

// Call it after the last set(), so that the message shows the final parameters.
void INFER_MEGAFUNCTION::add_to_infer_msg_list(MSG_I* info) const {
    infer_set_location(info, m_instance);
    opt_add_parameter_messages(info, m_instance);
    m_context.messages->push_back(info);
}
