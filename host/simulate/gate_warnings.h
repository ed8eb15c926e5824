#pragma once

#include <set>
#include <string>

#include "host/common/msg.h"
#include "host/simulate/gate_simulator.h"

// The memory blocks of which the engine warned that they don't always do what the design did: what a
// comparison has to excuse.
class GATE_WARNINGS {
public:
    void note(const MSG_SINK::ENTRY& message);  // any message

    GATE_BLOCKS find_changed(CDB_SGATE_NETLIST* netlist) const;  // may read other values
    GATE_BLOCKS find_unsure(CDB_SGATE_NETLIST* netlist) const;   // may read unknown ones

private:
    std::set<std::string> m_changed, m_unsure;  // names
};
