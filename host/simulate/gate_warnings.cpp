#include "host/simulate/gate_warnings.h"

#include "host/common/hdb.h"
#include "host/gates/cdb_sgate_component.h"
#include "host/gates/cdb_sgate_hierarchy.h"

namespace {

const std::set<unsigned> WARNINGS_OF_OTHER_VALUES = {276022, 276024};
// Two clocks can also give known, older values: behind address registers, or with new data, the logic followed
// the write clock at once. That is not excused here, since it would hide every fault of such a block.
const std::set<unsigned> WARNINGS_OF_UNKNOWN_VALUES = {276023, 276025, 276026, 276027};

// A warning begins with the name of its memory, in quotes.
std::string get_quoted_name(const std::string& text) {
    const size_t begin = text.find('"') + 1;
    return text.substr(begin, text.find('"', begin) - begin);
}

// A block without a path of its own goes by that of its hierarchy block.
std::string get_name_in_messages(const CDB_SGATE_NODE* block) {
    if (block->get_instance_name()) return block->get_instance_name()->get_short_hpath(0);
    const HDB_INSTANCE_NAME* around = block->get_netlist()->get_hierarchy()->get_instance_name();
    return around->get_short_hpath(0) + "|" + block->get_name();
}

GATE_BLOCKS find_blocks(CDB_SGATE_NETLIST* netlist, const std::set<std::string>& names) {
    GATE_BLOCKS blocks;
    for (const CDB_SGATE_NODE* node : netlist->nodes()) {
        const auto* block = dynamic_cast<const CDB_SGATE_COMPONENT*>(node);
        if (block && names.contains(get_name_in_messages(block))) blocks.push_back(block);
    }
    return blocks;
}

}  // namespace

void GATE_WARNINGS::note(const MSG_SINK::ENTRY& message) {
    if (WARNINGS_OF_OTHER_VALUES.contains(message.id)) m_changed.insert(get_quoted_name(message.text));
    if (WARNINGS_OF_UNKNOWN_VALUES.contains(message.id)) m_unsure.insert(get_quoted_name(message.text));
}

GATE_BLOCKS GATE_WARNINGS::find_changed(CDB_SGATE_NETLIST* netlist) const {
    return find_blocks(netlist, m_changed);
}

GATE_BLOCKS GATE_WARNINGS::find_unsure(CDB_SGATE_NETLIST* netlist) const {
    return find_blocks(netlist, m_unsure);
}
