#pragma once

#include <map>
#include <set>
#include <vector>

#include "host/timing/tdc.h"
#include "ktl/ktl_id_table.h"

class CDB_ATOM_NODE;
class CDB_ATOM_OTERM;
class KORA_TDB_API;
class TDB_NETLIST;
class TDB_NODE;

// Walks over the timing graph, each of which answers one question of the timing gateway. Built
// for one call. All walks append to what the caller passes, and stop at keepers.
class KORA_TRACER {
public:
    KORA_TRACER();

    // Output nodes in the cones of the end points, each behind all that it was reached through;
    // with a map and a limit above 0, cones are cut where the margin exceeds the limit.
    void get_post_dfs_nodes(std::vector<TDB_NODE*>& out, int limit, const TDC_WNS_MAP* map);

    // Registers, by atom id, that launch paths through the changed nodes.
    void get_changed_req_flops(const std::set<int>& changed, std::map<int, CDB_ATOM_NODE*>& registers);

    // Logic levels in front of a node. The table keeps those computed before, by node id.
    int get_comb_depth(TDB_NODE* node, KTL_ID_TABLE<int>& depths);
    void show_endpoint_depth_histogram();

    // LUTs and registers behind the atoms that drive other kinds, walking through registers.
    void get_dfs_nodes_acorss_flop(std::vector<CDB_ATOM_NODE*>& out, bool registers_only);
    void get_atom_based_dfs_endpoints(std::vector<CDB_ATOM_OTERM*>& endpoints,
                                      std::map<CDB_ATOM_NODE*, int>& cone);

private:
    TDB_NETLIST* m_tdb_netlist;
    KORA_TDB_API* m_tdb_api;
};
