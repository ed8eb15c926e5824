#include "host/fitter/fitcc_env.h"

#include "host/atoms/cdb_atom_netlist.h"
#include "host/timing/tdc.h"

FITCC_ENV* FITCC_ENV::s_env = nullptr;

FMAIN_VPR_FACADE* FMAIN_ENV::get_vpr_facade() {
    return FITCC_ENV::s_env ? FITCC_ENV::s_env->m_vpr_facade : nullptr;
}

void FITCC_ENV::incremental_taint_rebuild() {
    tdc_get_atom_netlist_taint_manager()->rebuild();
}

int FITCC_BOUNDARY_PORT_MANAGER::get_boundary_port_id(const CDB_ATOM_ITERM* iterm) const {
    return iterm->get_boundary_port_id();
}

int FITCC_BOUNDARY_PORT_MANAGER::get_boundary_port_id(const CDB_ATOM_OTERM* oterm) const {
    return oterm->get_boundary_port_id();
}

void FITCC_BOUNDARY_PORT_MANAGER::set_boundary_port_id(CDB_ATOM_ITERM* iterm, int id) {
    iterm->set_boundary_port_id(id);
}

void FITCC_BOUNDARY_PORT_MANAGER::set_boundary_port_id(CDB_ATOM_OTERM* oterm, int id) {
    oterm->set_boundary_port_id(id);
}

int FITCC_BOUNDARY_PORT_MANAGER::get_partition_id(unsigned atom_id) const {
    const CDB_ATOM_NODE* atom = m_netlist->find_atom(atom_id);
    return atom ? atom->get_partition_id() : -1;
}

void FITCC_BOUNDARY_PORT_MANAGER::set_partition_id(unsigned atom_id, int id) {
    if (CDB_ATOM_NODE* atom = m_netlist->find_atom(atom_id)) atom->set_partition_id(id);
}
