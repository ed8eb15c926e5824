/*
 * Switches formal verification on for a scope and lends the design's facade a report, in which
 * tables can be looked up while the session lives. The switch is static, so sessions must not
 * overlap: the end of one turns it off for the other.
 */
#pragma once

#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "host/samples/gate_design.h"
#include "host/synth/rdb_report.h"
#include "synth/infer/infer_fv_report.h"

// Formal verification is on while it lives, and the design has a report.
class FV_SESSION {
public:
    using ROWS = std::vector<std::vector<std::string>>;

    explicit FV_SESSION(GATE_DESIGN& design) : m_facade(design.facade()) {
        m_facade->set_report(&m_report);
        CDB_SGATE_NETLIST::set_formal_verification(true);
    }
    ~FV_SESSION() {
        CDB_SGATE_NETLIST::set_formal_verification(false);
        // The report dies with the session, so the facade, which must still exist here, has to let
        // go of it first.
        m_facade->set_report(nullptr);
    }

    void make_black_box(const std::string& name) {
        HDB_CREATE_ASGN_INFO info;
        info.variable = ACF_FORMAL_VERIFICATION_BLACKBOX;
        info.target = m_facade->get_namespace()->get_name(name);
        m_facade->create_assignment(info);
    }
    RDB_TABLE_OBJECT* find(const char* table) { return find_table(infer_get_fv_folder(m_facade), table); }

private:
    CMP_FACADE* m_facade;
    RDB_REPORT m_report;
};
