#pragma once

#include <list>

class BASEX_ELABORATE_INFO;
class CDB_SGATE_HIERARCHY;
class CDB_SGATE_NETLIST;
class CMP_FACADE;
class MSG_POST;
struct RTL_FAMILY_INFO;

// What the host hands to an inferencer with each call. All of it is the host's and outlives the candidates.
struct INFER_CONTEXT {
    BASEX_ELABORATE_INFO* elab_info = nullptr;
    CDB_SGATE_NETLIST* netlist = nullptr;
    CMP_FACADE* facade = nullptr;
    CDB_SGATE_HIERARCHY* hierarchy = nullptr;
    RTL_FAMILY_INFO* family_info = nullptr;
    std::list<MSG_POST*>* messages = nullptr;  // takes over the infos about new instances
};
