/*
 * Looks at the gates around a register to tell whether it may go into a chain. The member
 * functions walk from register to register, back through the data input or forward through the
 * loads, and stop at a gate of another kind or once deep enough; true means that no neighbour
 * stands against it. How a gate is judged depends on the level at which it is met, compared with
 * the preserved depth. The free functions look at direct neighbours only.
 */
#include "synth/infer/shift_reg/shift_reg_neighbours.h"

#include <algorithm>
#include <climits>

#include "host/common/gen.h"
#include "host/gates/cdb_sgate_wysiwyg.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/shift_reg/shift_reg_dffs.h"

namespace {

const CDB_SGATE_WYSIWYG* as_cell(const CDB_SGATE_NODE* node) {
    return dynamic_cast<const CDB_SGATE_WYSIWYG*>(node);
}

bool is_instance_of(const CDB_SGATE_NODE* node, CDB_SGATE_COMPONENT_TYPE a, CDB_SGATE_COMPONENT_TYPE b) {
    // The type must be checked before the static_cast, which does no check itself.
    if (node->get_sgate_type() != CDB_SGATE_COMPONENT_ENUM) return false;
    const CDB_SGATE_COMPONENT_TYPE type = static_cast<const CDB_SGATE_COMPONENT*>(node)->get_component_type();
    return type == a || type == b;
}

bool is_register(const CDB_SGATE_NODE* node) {
    return sutil_is_a_dff(node) || (as_cell(node) && as_cell(node)->is_ff());
}

bool is_arithmetic_operator(CDB_SGATE_NODE* node) {
    return infer_as_operator(node, CDB_SGATE_OPERATOR::ADDER) ||
           infer_as_operator(node, CDB_SGATE_OPERATOR::SUBTRACTOR) ||
           infer_as_operator(node, CDB_SGATE_OPERATOR::MULTIPLIER);
}

bool is_multiplier_instance(const CDB_SGATE_NODE* node) {
    return is_instance_of(node, CDB_SGATE_COMPONENT_MULT, CDB_SGATE_COMPONENT_MULT_ADD);
}

bool is_multiplier_block(const CDB_SGATE_NODE* node) {
    return is_multiplier_instance(node) || (as_cell(node) && as_cell(node)->is_mac());
}

// What debug lines call the gate if it is a RAM, else null.
const char* get_ram_kind(const CDB_SGATE_NODE* node) {
    if (node->get_sgate_type() == CDB_SGATE_SYNCHRONOUS_RAM_ENUM) return "cdb sgate sync ram";
    if (as_cell(node) && as_cell(node)->is_ram()) return "ram wysiwyg";
    if (is_instance_of(node, CDB_SGATE_COMPONENT_ORVSYNCRAM, CDB_SGATE_COMPONENT_ORVSYNCRAM_2)) {
        return "ram component";
    }
    return nullptr;
}

bool is_clock_input(const CDB_SGATE_ITERM* load) {
    const DB_INPUT_PORT_TYPE type = load->get_port_type();
    return type == DB_CLOCK || type == DB_PORT_A_WRITE_CLOCK || type == DB_PORT_A_READ_CLOCK;
}

bool is_pin_with(const CDB_SGATE_NODE* node, CDB_SGATE_IO::IO_TYPE type, ACF_VARIABLE_TYPE_ENUM option) {
    // opt_is_io() guards the cast. An option that is not set counts as off.
    return opt_is_io(node) && static_cast<const CDB_SGATE_IO*>(node)->get_io_type() == type &&
           infer_get_bool_option(node->get_instance_name(), option).value_or(false);
}

template <class TEST>
bool any_load(const CDB_SGATE_OTERM* q, TEST test) {
    for (unsigned i = 0; const CDB_SGATE_ITERM* load = q->get_fanout(i); ++i) {
        if (test(load)) return true;
    }
    return false;
}

}  // namespace

int SHIFT_REG_NEIGHBOURS::get_preserved_depth(int extra_registers) const {
    // The cap keeps the sum from overflowing: 3 extra registers give 5, and INT_MAX gives INT_MAX.
    // Extra registers count only if registers are left out at all.
    return 2 + (m_settings.leave_out_registers ? std::min(extra_registers, INT_MAX - 2) : 0);
}

bool SHIFT_REG_NEIGHBOURS::check_dff_input_source(const CDB_SGATE_NODE* dff, int level) const {
    static const int s_depth = get_preserved_depth(m_settings.extra_input_registers);
    static bool s_is_tagged = false;
    const bool leaves_out = m_settings.leave_out_registers;
    if (leaves_out && shift_reg_is_first_to_tag(s_is_tagged)) tag_it(TAG_SHIFT_REGISTER_ENDS_LEFT_OUT);

    CDB_SGATE_NODE* source = shift_reg_get_previous(dff);
    if (!source) return true;
    // When registers are left out and the depth is 2, a register found at level 1 leads to a look
    // at its own source at level 2, where another register ends the walk with true.
    if (is_register(source))
        return !leaves_out || level >= s_depth || check_dff_input_source(source, level + 1);
    return check_source_gate(source, level, s_depth);
}

bool SHIFT_REG_NEIGHBOURS::check_source_gate(CDB_SGATE_NODE* source, int level, int depth) const {
    if (const char* ram = m_settings.leave_out_registers ? get_ram_kind(source) : nullptr) {
        if (m_settings.verbose) infer_msg_debug("checking dff input: found %s", ram);
        return false;
    }
    // With depth 5, any gate at level 3 or less is too close, at level 4 its kind decides, and at
    // level 5 only RAMs and multiplier blocks are refused.
    if (level < depth - 1 || is_multiplier_block(source)) return false;
    if (level > depth - 1) return true;
    return !is_arithmetic_operator(source) && (!opt_is_io(source) || m_settings.skip_io_check);
}

bool SHIFT_REG_NEIGHBOURS::check_dests(const CDB_SGATE_NODE* dff, int level) const {
    static const int s_depth = get_preserved_depth(m_settings.extra_output_registers);
    const CDB_SGATE_OTERM* q = shift_reg_get_q(dff);  // a register cell may have none
    // Every load must pass, so one bad branch in the tree of readers refuses the register.
    return !q || !any_load(q, [&](const CDB_SGATE_ITERM* load) { return !check_load(load, level, s_depth); });
}

bool SHIFT_REG_NEIGHBOURS::check_load(const CDB_SGATE_ITERM* load, int level, int depth) const {
    const bool leaves_out = m_settings.leave_out_registers;
    CDB_SGATE_NODE* reader = load->get_my_node();
    // This comes before the register test, so a register that is clocked by this output is refused
    // here and not walked through as a data reader.
    if (level == depth - 1) {
        if (is_clock_input(load) || infer_as_operator(reader, CDB_SGATE_OPERATOR::MULTIPLIER)) return false;
    }
    if (is_register(reader)) return !leaves_out || level >= depth || check_dests(reader, level + 1);
    if (is_multiplier_block(reader)) return false;
    if (!leaves_out) return true;
    // Other logic passes only from depth - 1 on: with depth 5 it is refused at level 3 and passes
    // at level 4. A RAM is refused at every level.
    if (!get_ram_kind(reader)) return level >= depth - 1;
    if (m_settings.verbose && reader->get_sgate_type() == CDB_SGATE_COMPONENT_ENUM) {
        infer_msg_debug("checking dff output: found ram component");
    }
    return false;
}

bool shift_reg_has_bad_destination(const CDB_SGATE_OTERM* q, bool also_cells) {
    return any_load(q, [&](const CDB_SGATE_ITERM* load) {
        CDB_SGATE_NODE* reader = load->get_my_node();
        // A WYSIWYG cell is settled here and never reaches the tests below; with also_cells off it
        // does not count as bad.
        if (const CDB_SGATE_WYSIWYG* cell = as_cell(reader))
            return also_cells && (cell->is_mac() || cell->is_ram());
        return is_arithmetic_operator(reader) || is_multiplier_instance(reader);
    });
}

bool shift_reg_is_heard_by_another_clock(const CDB_SGATE_NODE* dff) {
    const auto get_clock = [](const CDB_SGATE_NODE* reg) {
        return rtl_get_iterm_source(reg->get_iterm(CDB_SGATE_DFF::CLOCK));
    };
    // One register whose clock input has another source is enough. Loads other than registers do
    // not count.
    return any_load(shift_reg_get_q(dff), [&](const CDB_SGATE_ITERM* load) {
        return sutil_is_a_dff(load->get_my_node()) && get_clock(load->get_my_node()) != get_clock(dff);
    });
}

bool check_dff_input_assignment(const CDB_SGATE_NODE* dff) {
    return is_pin_with(shift_reg_get_previous(dff), CDB_SGATE_IO::INPUT_PIN, ACF_REGISTER_TEST_ON_INPUTS);
}

bool check_dff_output_assignment(const CDB_SGATE_NODE* dff) {
    // One such pin among the loads is enough, whatever else reads the register.
    return any_load(shift_reg_get_q(dff), [](const CDB_SGATE_ITERM* load) {
        return is_pin_with(load->get_my_node(), CDB_SGATE_IO::OUTPUT_PIN, ACF_REGISTER_TEST_ON_OUTPUTS);
    });
}
