#pragma once

class AMM_ATOM_MOD_UTILITY;
class CDB_ATOM_ITERM;
class CDB_ATOM_NETLIST;
class CDB_ATOM_OTERM;
class CDB_CHIP_DB_ENTRY;
class CMP_FACADE;
class FITCC_ATOM_DUP_UTIL;
class FITCC_ATOM_MOD_DRC;
class FITCC_BOUNDARY_PORT_MANAGER;
class FITCC_CROSSINGS;
class FITCC_DESIGN;
class FITCC_DEVICE;
class FMAIN_SNIPA_REGION_LIST;
class FMAIN_VPR_FACADE;

class FMAIN_ENV {
public:
    static FMAIN_VPR_FACADE* get_vpr_facade();  // null without a FITTER_HOST
};

// Where everything of the fitter is found. FITTER_HOST makes one and owns what it leads to.
class FITCC_ENV {
public:
    static FITCC_ENV* s_env;  // null without a FITTER_HOST

    CMP_FACADE* get_cmp() const { return m_cmp; }
    CDB_CHIP_DB_ENTRY* get_chip_db_entry() const { return m_chip_db_entry; }
    FITCC_CROSSINGS* get_crossings() const { return m_crossings; }
    FITCC_DESIGN* get_design() const { return m_design; }
    FITCC_DEVICE* get_device() const { return m_device; }
    AMM_ATOM_MOD_UTILITY* get_algorithm_independent_amu() const { return m_amu; }
    FITCC_ATOM_DUP_UTIL* get_atom_dup_util() const { return m_atom_dup_util; }
    FITCC_ATOM_MOD_DRC* get_atom_mod_drc() const { return m_atom_mod_drc; }
    FMAIN_SNIPA_REGION_LIST* get_snipa_region_list() const { return m_snipa_region_list; }
    // Null when the design has the top partition alone.
    FITCC_BOUNDARY_PORT_MANAGER* get_boundary_port_manager() const { return m_boundary_port_manager; }

    // Brings the timing graph in line with the atoms reported as changed since the last call.
    void incremental_taint_rebuild();

private:
    friend class FITTER_HOST;
    friend class FMAIN_ENV;

    CMP_FACADE* m_cmp = nullptr;
    CDB_CHIP_DB_ENTRY* m_chip_db_entry = nullptr;
    FITCC_CROSSINGS* m_crossings = nullptr;
    FITCC_DESIGN* m_design = nullptr;
    FITCC_DEVICE* m_device = nullptr;
    AMM_ATOM_MOD_UTILITY* m_amu = nullptr;
    FITCC_ATOM_DUP_UTIL* m_atom_dup_util = nullptr;
    FITCC_ATOM_MOD_DRC* m_atom_mod_drc = nullptr;
    FMAIN_SNIPA_REGION_LIST* m_snipa_region_list = nullptr;
    FITCC_BOUNDARY_PORT_MANAGER* m_boundary_port_manager = nullptr;
    FMAIN_VPR_FACADE* m_vpr_facade = nullptr;
};

class FITAPI_FITCC {
public:
    static FITCC_ENV* get_ptr_to_fitcc_env() { return FITCC_ENV::s_env; }
};

// The partition and boundary-port ids that atoms and terminals carry; -1 is none.
class FITCC_BOUNDARY_PORT_MANAGER {
public:
    explicit FITCC_BOUNDARY_PORT_MANAGER(CDB_ATOM_NETLIST* netlist) : m_netlist(netlist) {}

    int get_boundary_port_id(const CDB_ATOM_ITERM* iterm) const;
    int get_boundary_port_id(const CDB_ATOM_OTERM* oterm) const;
    void set_boundary_port_id(CDB_ATOM_ITERM* iterm, int id);
    void set_boundary_port_id(CDB_ATOM_OTERM* oterm, int id);

    int get_partition_id(unsigned atom_id) const;  // -1 for an unknown atom
    void set_partition_id(unsigned atom_id, int id);

    void check(int) {}

private:
    CDB_ATOM_NETLIST* m_netlist;
};
