/*
 * Takes the RAMs of a design through recognition and conversion and describes what came out as
 * short strings that a test can compare. Recognition stores a simulator of the netlist as it
 * stood, conversion rewrites the netlist and posts the messages, and the comparison uses both. It
 * must therefore come last, since the posted warnings decide which differences are excused.
 */
#include "tests/synth/infer/support/ram_design.h"

#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "host/simulate/gate_warnings.h"

RAM_DESIGN::RAM_DESIGN(DEV_FAMILY_ENUM family)
    : GATE_DESIGN(family), family_info(*rtl_get_family_info(family)) {
    facade()->set_report(&m_report);
    facade()->get_global_options()->set_option(ACF_ANY_RAM_SIZE, 1);
    facade()->get_global_options()->set_option(ACF_ANY_ROM_SIZE, 1);
}

RAM_DESIGN::~RAM_DESIGN() {
    for (OPT_RAM_BLOCK_CANDIDATE* candidate : candidates) delete candidate;
    for (MSG_POST* message : m_inferred) delete message;
}

void RAM_DESIGN::recognize(bool with_vector) {
    // Has to precede inference, which may already change the netlist. A second call replaces the
    // snapshot.
    before.emplace(netlist());
    // Without the vector the candidate list stays empty, so convert() has no candidates to work on
    // and leaves the RAMs to convert_ram_nodes().
    inferencer.set_vec_of_block_ram_candidates(with_vector ? &candidates : nullptr);
    inferencer.infer_ram_blocks(elaborate_info(), netlist(), facade(), hierarchy(), &family_info, &m_inferred,
                                /*mux_only=*/false);
}

void RAM_DESIGN::convert() {
    opt_convert_candidates(candidates);
    if (!candidates.empty()) opt_report_uninferred_rams(*inferencer.get_uninferred_ram_msg_list());
    inferencer.convert_ram_nodes(elaborate_info(), netlist(), facade(), hierarchy(), &family_info,
                                 /*skip_device_limit=*/true);
    netlist()->prepare_for_use();
    netlist()->sweep();
    // The messages are posted but stay in the list, which owns them until the destructor.
    for (const MSG_POST* message : m_inferred) message->post();
}

void RAM_DESIGN::infer(bool with_vector) {
    recognize(with_vector);
    convert();
}

std::vector<const CDB_SGATE_COMPONENT*> RAM_DESIGN::instances() {
    std::vector<const CDB_SGATE_COMPONENT*> found;
    for (const CDB_SGATE_NODE* node : netlist()->nodes()) {
        if (const auto* instance = dynamic_cast<const CDB_SGATE_COMPONENT*>(node)) found.push_back(instance);
    }
    return found;
}

std::string RAM_DESIGN::parameters() {
    // Any count but one gives a text such as "2 instances", so a failed comparison shows the count
    // at once.
    if (instances().size() != 1) return std::to_string(instances().size()) + " instances";
    std::string text;
    for (const CDB_SGATE_PARAMETER& parameter : instances()[0]->get_parameters()) {
        text += (text.empty() ? "" : " ") + parameter.name + "=" + parameter.get_text();
    }
    return text;
}

std::string RAM_DESIGN::ports() {
    if (instances().size() != 1) return std::to_string(instances().size()) + " instances";
    std::string text;
    for (const CDB_SGATE_COMPONENT_PORT& port : instances()[0]->get_ports()) {
        // Ports without terminals are left out. Of the others the first terminal stands for the
        // whole port: an inverted input driven by node "we_a" gives "port=!we_a", and one without
        // a source shows as "1".
        if (port.iterms.empty()) continue;
        const CDB_SGATE_ITERM* input = port.iterms[0];
        text += (text.empty() ? "" : " ") + port.name + (input->is_inverted() ? "=!" : "=") +
                (input->get_source() ? input->get_source()->get_my_node()->get_name() : "1");
    }
    return text;
}

std::vector<unsigned> RAM_DESIGN::message_ids() const {
    std::vector<unsigned> ids;
    for (const MSG_SINK::ENTRY& entry : posted.entries()) {
        // Entries with a tag are left out of the ids, though find_message() searches them too.
        if (entry.tag.empty()) ids.push_back(entry.id);
    }
    return ids;
}

const MSG_SINK::ENTRY* RAM_DESIGN::find_message(unsigned id) const {
    const auto found = std::ranges::find(posted.entries(), id, &MSG_SINK::ENTRY::id);
    return found == posted.entries().end() ? nullptr : &*found;
}

std::vector<std::vector<std::string>> RAM_DESIGN::report_rows(const std::string& name) {
    // Searches the direct subfolders of the current folder and takes the first table of that name;
    // no match gives no rows.
    for (const auto& folder : m_report.get_current_folder()->get_folders()) {
        if (const RDB_TABLE_OBJECT* table = find_table(folder.get(), name)) return table->get_rows();
    }
    return {};
}

std::string RAM_DESIGN::difference(bool sees_writes_at_once) {
    GATE_WARNINGS warnings;
    for (const MSG_SINK::ENTRY& entry : posted.entries()) warnings.note(entry);
    GATE_BLOCKS changed = warnings.find_changed(netlist());
    const GATE_BLOCKS unsure = warnings.find_unsure(netlist());
    // Blocks marked unsure are passed on in any case. Here they also join the changed ones, which
    // excuses wrong values and not just unknown ones.
    if (sees_writes_at_once) changed.insert(changed.end(), unsure.begin(), unsure.end());
    return find_difference(*before, netlist(), cycles, /*settling_cycles=*/0, changed, unsure);
}
