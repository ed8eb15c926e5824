#pragma once

#include <string>
#include <vector>

#include "host/common/msg.h"
#include "host/gates/gate_functions.h"
#include "synth/infer/infer_context.h"

// Which of the two forms of `orvsyncram` the family has.
CDB_SGATE_COMPONENT_TYPE infer_get_sync_ram_component_type(const RTL_FAMILY_INFO* family_info);
// A CDB_RAM_BLOCK_TYPE as the parameter RAM_BLOCK_TYPE spells it.
const char* infer_get_ram_block_type_name(int block_type);

// A new megafunction instance while it is being wired. It is in the netlist from the start.
// Connect all inputs before the first output: an output may drive an input of the same instance, and taking
// over its loads disconnects the gates that they came from.
class INFER_MEGAFUNCTION {
public:
    INFER_MEGAFUNCTION(const INFER_CONTEXT& context, CDB_SGATE_NODE* name_node,
                       CDB_SGATE_COMPONENT_TYPE type);

    CDB_SGATE_COMPONENT* get() const { return m_instance; }
    std::string get_message_name() const;

    void set(const char* parameter, int value);
    void set(const char* parameter, const std::string& value);

    // The port gets what `like` sees; for null it keeps its default.
    void connect(const char* port, CDB_SGATE_ITERM* like, RTL_IGNORE_CODE ignore = IGNORE_NOTHING);
    void connect_bus(const char* port, const std::vector<CDB_SGATE_ITERM*>& like);
    // The port's bit takes over the loads of `old`, and what only served them goes out of use.
    void replace_output(const char* port, int bit, CDB_SGATE_OTERM* old);
    const std::vector<CDB_SGATE_NODE*>& get_replaced_registers() const { return m_recorded_dff_vec; }

    // Hands the info to the host's list, with the instance's place in the source and its parameters.
    void add_to_infer_msg_list(MSG_I* info) const;

private:
    INFER_CONTEXT m_context;
    CDB_SGATE_COMPONENT* m_instance;
    std::vector<CDB_SGATE_NODE*> m_recorded_dff_vec;
};
