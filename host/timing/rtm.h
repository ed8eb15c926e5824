#pragma once

#include <string>
#include <vector>

#include "ktl/ktl_hash_lite.h"

class TDB_EDGE;
class TDB_NETLIST;
class TDC_TIMES;

// Computes clock skews that give a register's paths what retiming would give them.
class RTM_UTILITY {
public:
    RTM_UTILITY(TDB_NETLIST& graph, TDC_TIMES& times) : m_graph(graph), m_times(times) {}

    void prepare();        // sets every clock edge back to 0
    void compute_skews();  // leaves them on the clock edges of registers; positive = a later clock
    void finish(bool, int);

private:
    TDB_NETLIST& m_graph;
    TDC_TIMES& m_times;
};

// What retiming notes about a design for later compilations.
struct RTM_GENERIC_DATABASE {
    KTL_HASH_LITE<std::string, int> c_cycle_counts;  // by clock name
    KTL_HASH_LITE<std::string, int> spare;
};

RTM_GENERIC_DATABASE* rtm_get_generic_rtm_db();              // the host's record; null before the first write
void rtm_write_to_generic_rtm_db(RTM_GENERIC_DATABASE* db);  // copies it; may be the host's own record
