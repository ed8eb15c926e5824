/*
 * Tells the user and other tools what became of one RAM after its conversion. Each step reads the
 * candidate and the finished instance, then posts a message, adds a row to a report table,
 * registers a hint or creates an assignment. The candidate and the megafunction are held as const
 * references and must outlive the object, and the instance must exist before construction because
 * its pointer is fetched there once. The bypass registers come from the caller and are named
 * before their names are written anywhere else.
 */
#include "synth/infer/ram_conversion/opt_ram_conversion_report.h"

#include "host/common/cmp.h"
#include "host/gates/cdb_sgate_hierarchy.h"
#include "synth/infer/infer_fv_report.h"
#include "synth/infer/infer_msgs.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"
#include "synth/infer/ram_conversion/opt_ram_contents.h"
#include "synth/infer/ram_conversion/opt_ram_register_check.h"

namespace {

using W = MSG_INFER::W;
using REGISTERS = std::vector<OPT_RAM_BYPASS_REGISTER>;

constexpr int ASSIGNMENT_FOR_OTHER_TOOLS = 39;
constexpr int ASSIGNMENT_MADE_BY_SYNTHESIS = 5;

}  // namespace

std::string OPT_RAM_CONVERSION_REPORT::get_message_name(const CDB_SGATE_NODE* node) const {
    return infer_get_message_name(node, m_ram.m_facade, m_ram.m_hierarchy);
}

std::string OPT_RAM_CONVERSION_REPORT::get_path(const HDB_INSTANCE_NAME* name) const {
    return infer_get_path(name, m_ram.m_facade);
}

// Takes the factory as a plain function pointer, so it fits only messages whose single argument is
// the name. Messages with more arguments, or about another node, call infer_post themselves.
void OPT_RAM_CONVERSION_REPORT::post_about_instance(MSG_W* (*make)(const std::string&)) const {
    infer_post(make(get_message_name(m_instance)), m_instance);
}

void OPT_RAM_CONVERSION_REPORT::add_to_infer_msg_list() const {
    const std::string name = get_message_name(m_instance);
    m_megafunction.add_to_infer_msg_list(m_ram.m_is_orvdpram ? MSG_INFER::I::ORVDPRAM_INFERRED(name)
                                                             : MSG_INFER::I::ORVSYNCRAM_INFERRED(name));
}

// What changed

void OPT_RAM_CONVERSION_REPORT::issue_powerup_warning_orvsyncram(const OPT_RAM_CONTENTS& contents) const {
    // Only a single-port orvsyncram that is not a register bank gets past this line.
    if (m_ram.m_is_orvdpram || m_ram.is_register_bank() || !m_ram.m_is_single_port) return;
    if (m_ram.m_use_data_out_dffs_as_read_address_dffs) return;
    if (!contents.has_non_zero_init_in_the_first_word(m_ram.m_read_data_width)) return;
    infer_post(W::RAM_SINGLE_PORT_WMIF_POWER_UP(get_message_name(m_ram.get_name_node())),
               m_ram.get_name_node());
}

void OPT_RAM_CONVERSION_REPORT::issue_any_applicable_changed_functionality_warning() const {
    // Comes before the early return below, so that an orvdpram gets its warning about changed
    // behaviour too.
    issue_changed_functionality_warning();
    // The rest is about read-address registers that vanish into a block.
    if (m_ram.m_is_orvdpram || m_ram.m_use_data_out_dffs_as_read_address_dffs) return;
    if (m_ram.m_is_rom) post_about_instance(W::ROM_FUNCTIONALITY_CHANGE_ORVSYNCRAM);
    // A ROM in LUTRAM has had its ROM message by now and skips only the check of the address
    // registers.
    if (m_ram.get_ram_block_type() == CDB_RAM_BLOCK_LUTRAM) return;
    // One register stands for all: even if several cannot be initialised, the user gets a single
    // message.
    if (CDB_SGATE_NODE* reg = get_first_uninitializable_addr_reg(m_ram)) issue_warning_address_reg_init(reg);
}

void OPT_RAM_CONVERSION_REPORT::issue_changed_functionality_warning() const {
    const bool is_lutram = m_ram.m_is_orvdpram;
    switch (m_ram.m_changed_functionality) {
        case RTL_RAM_UNCHANGED:
            return;
        case RTL_RAM_CHANGED_DUAL_CLOCK:
            post_about_instance(is_lutram ? W::RAM_FUNCTIONALITY_CHANGE_ORVDPRAM_DUAL_CLOCK
                                          : W::RAM_FUNCTIONALITY_CHANGE_ORVSYNCRAM_DUAL_CLOCK);
            // Comes on top of the dual-clock message, so one candidate can produce two warnings
            // here.
            if (m_ram.m_may_map_to_mram) post_about_instance(W::RAM_FUNCTIONALITY_CHANGE_ORVSYNCRAM_MRAM);
            return;
        case RTL_RAM_CHANGED_READ_DURING_WRITE:
            return post_about_instance(is_lutram ? W::RAM_FUNCTIONALITY_CHANGED_IN_MLAB
                                                 : W::RAM_FUNCTIONALITY_CHANGE_ORVSYNCRAM);
        case RTL_RAM_CHANGED_MRAM_POWER_UP:
            // This change is not expected for an orvdpram, so the combination leaves the switch
            // and ends in the failure below.
            if (is_lutram) break;
            post_about_instance(W::RAM_FUNCTIONALITY_CHANGE_ORVSYNCRAM_MRAM);
            // Losing old data between ports is a separate change from the power-up state, hence a
            // second message.
            if (m_ram.loses_mixed_port_old_data())
                post_about_instance(W::RAM_FUNCTIONALITY_CHANGE_ORVSYNCRAM);
            return;
    }
    // Reached through the break above and by a value that has no case, so a new kind of change
    // must get its own case.
    INFER_FAIL("unrecognized changed functionality type");
}

void OPT_RAM_CONVERSION_REPORT::issue_warning_address_reg_init(CDB_SGATE_NODE* reg) const {
    const CDB_SGATE_NODE* node = m_ram.get_name_node();
    infer_post(W::UNINITIALIZABLE_RAM_ADDR_REG(reg->get_name(), node->get_string_hpath(),
                                               infer_is_power_up_one(reg) ? "VCC" : "GND"),
               node);
}

// Pass-through logic

void OPT_RAM_CONVERSION_REPORT::issue_no_bypass_mux_message() const {
    infer_post(MSG_INFER::I::RAM_PASS_THROUGH_LOGIC_NOT_CREATED(get_message_name(m_instance)), m_instance);
}

void OPT_RAM_CONVERSION_REPORT::issue_bypass_mux_warning(const REGISTERS& registers) const {
    // An orvdpram gets the message only; its registers are neither renamed nor listed.
    if (m_ram.m_is_orvdpram) return post_about_instance(W::RAM_PASS_THROUGH_LOGIC_INSERTED_ORVDPRAM);
    if (registers.empty()) return;  // the block does it all by itself
    post_about_instance(W::RAM_PASS_THROUGH_LOGIC_INSERTED_ORVSYNCRAM);
    // Must run before the hint and the table, which both read the register names.
    process_bypass_dff_name(registers);
    add_pass_through_hint(registers);
    // The table is left alone while synthesis runs in parallel. The hint needs no such test here
    // because add_pass_through_hint makes its own.
    if (!cdb_sgate_synthesis_is_running_in_parallel()) update_pass_through_logic_report(registers);
}

void OPT_RAM_CONVERSION_REPORT::process_bypass_dff_name(const REGISTERS& registers) const {
    const HDB_INSTANCE_NAME* name = m_instance->get_instance_name();
    // Without an instance name there is no parent to ask, so the names go under the hierarchy of
    // the candidate.
    HDB_INSTANCE_NAME* scope = name ? name->get_parent(0) : m_ram.m_hierarchy->get_instance_name();
    // Matters only when the instance has no instance name; the candidate's own node is then
    // preferred to the new gate.
    const CDB_SGATE_NODE* named_after = m_ram.m_instance_node ? m_ram.m_instance_node : m_instance;
    std::string base = name ? name->get_unit_name() : named_after->get_name();
    opt_replace_string_punctuation(&base);

    std::vector<CDB_SGATE_NODE*> nodes;
    for (const OPT_RAM_BYPASS_REGISTER& entry : registers) nodes.push_back(entry.reg);
    // The suffix is added after the punctuation is replaced. A RAM with the unit name mem gives
    // its registers the base name mem_bypass.
    opt_process_bypass_dff_name(scope, base + "_bypass", nodes, m_ram.m_elab_info, m_ram.m_facade,
                                m_ram.m_is_single_hier_mode);
}

void OPT_RAM_CONVERSION_REPORT::add_pass_through_hint(const REGISTERS& registers) const {
    const auto manager = SYNTH::SUTIL::RAM_BYPASS_FF_HINT_MANAGER::get_instance();
    if (!manager->is_enabled()) return;
    if (cdb_sgate_synthesis_is_running_in_parallel()) {
        return infer_msg_debug(
            "Not collecting Formal Verification hints for RAM Bypass Logic because running in paraellel "
            "process");
    }
    const std::string ram_name = infer_get_short_name(m_instance);
    // The hint is filed under the RAM's short name, so without one the registers are dropped, with
    // nothing but a debug message.
    if (ram_name.empty()) {
        return infer_msg_debug(
            "There is something wrong and we could not find RAM name when collecting  formal verification "
            "hint for bypass logic");
    }
    // One hint covers the whole RAM and collects each register with its type before it is handed
    // over.
    const auto hint = std::make_shared<SYNTH::SUTIL::RAM_BYPASS_FF_HINT>(ram_name);
    for (const auto& [reg, type] : registers) hint->add_bypass_ff(infer_get_short_name(reg), type);
    manager->add_hint(hint);
}

void OPT_RAM_CONVERSION_REPORT::update_pass_through_logic_report(const REGISTERS& registers) const {
    RDB_REPORT* report = m_ram.m_facade->get_report();
    if (!report) return;
    RDB_FOLDER_OBJECT* current = report->get_current_folder();
    // The folder sits inside the current one and takes its name as a prefix; it is created on
    // first use.
    RDB_FOLDER_OBJECT* results = rdb_get_folder_by_name(
        current, current->get_name() + " " + RDB_SYNTH_OPTIMIZATION_RESULTS, /*create=*/true);
    RDB_TABLE_OBJECT* table = kcu_get_table_object(results, RDB_SYNTH_REGISTERS_ADDED_FOR_PASS_THROUGH_LOGIC,
                                                   {RDB_SYNTH_REGISTER_NAME, RDB_SYNTH_RAM_NAME});
    // The instance decides the style for both columns: full paths if it has an instance name,
    // plain gate names otherwise. A row therefore never mixes the two.
    const auto get_name = [this](const CDB_SGATE_NODE* node) -> std::string {
        return m_instance->get_instance_name() ? get_path(node->get_instance_name()) : node->get_name();
    };
    // One row for each register, with the RAM name repeated: three registers give three rows.
    for (const OPT_RAM_BYPASS_REGISTER& entry : registers) {
        kcu_add_data_row_to_report_table({get_name(entry.reg), get_name(m_instance)}, table);
    }
}

// Formal verification

void OPT_RAM_CONVERSION_REPORT::issue_formal_verification_warning() const {
    const HDB_INSTANCE_NAME* name = m_instance->get_instance_name();
    if (!name) return;
    RDB_TABLE_OBJECT* table =
        kcu_get_table_object(infer_get_fv_folder(m_ram.m_facade), RDB_SYNTH_FV_SUGGESTED_RAM_INST,
                             {RDB_SYNTH_FV_RAM_DESIGN_LOGIC, RDB_SYNTH_FV_RAM_TYPE, "File", "Line"});
    // Written before the entity is looked up, so a RAM that sits directly in the top level is
    // still listed although nothing can be boxed.
    infer_add_located_row(table, {get_path(name), m_ram.m_is_orvdpram ? "ORVDPRAM" : "ORVSYNCRAM"},
                          name->get_location());

    HDB_INSTANCE_NAME* entity = name->get_parent(0);
    const std::string path = entity ? get_path(entity) : "";
    // No parent, or a parent with an empty path, counts as the top level. The error is posted and
    // no black box is made.
    if (path.empty()) return infer_post(MSG_INFER::E::CANNOT_BLACK_BOX_TOP_LEVEL_ENTITY());

    MSG_W* warning =
        m_ram.m_is_orvdpram ? W::ORVDPRAM_INFERRED_IN_FV_MODE(path) : W::ORVSYNCRAM_INFERRED_IN_FV_MODE(path);
    infer_set_location(warning, entity->get_location(), name);
    infer_post(warning);
    make_black_box(entity);
}

void OPT_RAM_CONVERSION_REPORT::make_black_box(HDB_INSTANCE_NAME* entity) const {
    // The target is the entity around the RAM, so other logic in that entity falls under the black
    // box as well.
    HDB_ASSIGNMENT* assignment =
        m_ram.m_facade->create_assignment({.kind = ASSIGNMENT_FOR_OTHER_TOOLS,
                                           .variable = ACF_FORMAL_VERIFICATION_BLACKBOX,
                                           .target = entity,
                                           .value = "BLACKBOX",
                                           .arguments = {},
                                           .is_enabled = true,
                                           .is_saved = true});
    assignment->set_flag(ASSIGNMENT_MADE_BY_SYNTHESIS, nullptr);
    RDB_TABLE_OBJECT* table =
        kcu_get_table_object(infer_get_fv_folder(m_ram.m_facade), RDB_SYNTH_FV_AUTO_BLACKBOX,
                             {RDB_SYNTH_FV_BLACKBOXED_ENTITY, "File", "Line"});
    infer_add_located_row(table, {get_path(entity)}, entity->get_location());
}
