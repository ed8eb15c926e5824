#pragma once

#include "host/common/acf.h"
#include "host/common/gen.h"
#include "ktl/ktl_hash_lite.h"

class CDB_ATOM_NETLIST;
class CDB_ATOM_NODE;
class CDB_ATOM_OTERM;
class CMP_FACADE;

// Kinds of assignments that users make for single instances.
enum KORA_INSTANCE_ASSIGNMENT_ENUM { KORA_INSTANCE_ASSIGNMENT_VELK = 0 };

// Names an output by value, so that it can outlive the terminal.
struct KORA_CANONICAL_OTERM {
    explicit KORA_CANONICAL_OTERM(const CDB_ATOM_OTERM* oterm);

    unsigned atom_id;
    unsigned port_type;
    unsigned port_index;
};

struct KORA_CANONICAL_OTERM_KTL_OPS {
    static unsigned hash(const KORA_CANONICAL_OTERM& key) {
        return key.atom_id * 4095 + key.port_type * 41 + key.port_index;
    }
    static bool equal(const KORA_CANONICAL_OTERM& a, const KORA_CANONICAL_OTERM& b) {
        return a.atom_id == b.atom_id && a.port_type == b.port_type && a.port_index == b.port_index;
    }
};

// Tells whether the user's assignments to instances permit an edit. Each output's assignments are read
// from the host once; while no instance differs from the design as a whole, everything is permitted
// without a look.
class KORA_INST_ASGN_MGR {
public:
    using FLAGS = GEN_ENUM_FLAG<KORA_INSTANCE_ASSIGNMENT_ENUM, unsigned>;
    static constexpr ACF_VARIABLE_TYPE_ENUM ACF_VARIABLE_FROM_VELK_INST_ASGN = ACF_VELK_INSTANCE_ASSIGNMENT;

    KORA_INST_ASGN_MGR();
    KORA_INST_ASGN_MGR(const KORA_INST_ASGN_MGR&) = delete;
    KORA_INST_ASGN_MGR& operator=(const KORA_INST_ASGN_MGR&) = delete;

    void init();                            // reads all assignments anew and clears the mask
    bool add_oterm(CDB_ATOM_OTERM* oterm);  // reads those of one output; true: they differ from the design's

    // An edit needs an assignment of the mask on each output that it concerns; an empty mask permits all.
    bool is_operation_allowed(CDB_ATOM_OTERM* oterm);
    bool is_operation_allowed(CDB_ATOM_NODE* node);
    void set_flag_mask(FLAGS mask) { m_flag_mask = mask; }
    FLAGS get_flag_mask() const { return m_flag_mask; }

    // Some instance has the assignment on while the design as a whole has it off.
    bool is_instance_assignment_on(KORA_INSTANCE_ASSIGNMENT_ENUM kind) const {
        return m_instance_assignment_on.test(kind);
    }
    bool get_csf_option_bool(ACF_VARIABLE_TYPE_ENUM id) const;  // for the design as a whole

private:
    CMP_FACADE* m_cmp;
    CDB_ATOM_NETLIST* m_atom_netlist;
    KTL_HASH_LITE<KORA_CANONICAL_OTERM, FLAGS, KORA_CANONICAL_OTERM_KTL_OPS> m_hash_map;
    FLAGS m_instance_assignment_on;
    FLAGS m_flag_mask;
    FLAGS m_default_flags;  // the design's
    bool m_enabled;
    bool m_has_instance_assignments = false;  // some instance differs from the design; else the map is empty
};
