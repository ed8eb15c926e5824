#pragma once

#include <vector>

#include "fitter/kora/h/kora_soln_generator.h"

class CDB_ATOM_NODE;
class KORA_TDB_API;
class KORA_VERILOG;
class TDB_NODE;

// New lookup tables in place of a cone of old ones. They are described over numbered variables: first the
// signals that enter the cone, then the output of each new table. It is implemented at most once.
class KORA_SOLN : public KORA_APPLY_SOLN {
public:
    // The cone begins with its root, and each other table feeds an earlier one.
    KORA_SOLN(const std::vector<CDB_ATOM_NODE*>& expand_nodes, int area, int margin, int verbose);
    ~KORA_SOLN() override;
    KORA_SOLN(const KORA_SOLN&) = delete;
    KORA_SOLN& operator=(const KORA_SOLN&) = delete;

    // The next variable. `iterm` is an input of the old cone that it feeds; the delays are those of the wires
    // from there to the cone's output.
    void add_input(CDB_ATOM_OTERM* source, CDB_ATOM_ITERM* iterm, int boundary_port_id, int margin,
                   int ic_rise, int ic_fall);
    // A table of signals and earlier tables, with inputs[i] on input i of the mask. The last is the new root.
    void add_lut(const std::vector<int>& inputs, unsigned long long mask, int margin);

    const char* name() override { return "RESYN"; }
    int lab_to_legalize() override { return m_lab; }
    int get_area() override { return m_area; }
    int get_margin() override { return m_margin; }
    std::vector<int> get_aux_legalize_labs() override { return m_aux_labs; }

    // Builds the tables at the root's place, proves them, and gives them the root's loads. The old tables
    // only leave their LABs; `commit` deletes those that nothing needs any more.
    bool implement() override;
    void commit() override;

private:
    static constexpr int NO_LAB = -1;
    using LUTS = std::vector<CDB_ATOM_NODE*>;

    struct NEW_LUT {
        std::vector<int> m_vars;
        unsigned long long m_mask;
        int m_margin;
        bool m_is_used = false;  // the new root depends on it
    };
    struct INPUT {
        CDB_ATOM_ITERM* m_iterm = nullptr;  // null for a new table
        CDB_ATOM_OTERM* m_src = nullptr;    // null for one that is not built
        int m_margin = 0;
        int m_ic_rise = 0;
        int m_ic_fall = 0;
        int m_boundary_port_id = -1;
    };
    // An input of a new table's mask, in search of a port.
    struct ROT_INPUT {
        CDB_ATOM_OTERM* m_src;  // null for an unused one
        int m_margin;
        int m_index;

        bool operator<(const ROT_INPUT& other) const;  // from the slowest port to the fastest
    };

    // Building.
    LUTS create_luts();
    void mark_used_luts_recur(int idx);
    CDB_ATOM_NODE* create_node_for_var(int idx);
    std::vector<ROT_INPUT> assign_ports(const NEW_LUT& lut) const;
    void connect(const INPUT& input, CDB_ATOM_ITERM* iterm) const;
    TDB_NODE* infer_tdb_hookup_node(CDB_ATOM_ITERM* old_iterm, CDB_ATOM_OTERM* source) const;
    void tweak_iterm_deltas(CDB_ATOM_ITERM* iterm, int ic_rise, int ic_fall) const;
    void validate_resyn(const LUTS& new_luts) const;

    // Taking the cone's place.
    void sync_tdb_graph(const LUTS& new_luts);
    void remove_root_from_lab() const;
    void remove_expand_nodes_from_lab() const;
    void get_aux_labs(const LUTS& new_luts);

    KORA_TDB_API* m_tdb_api;
    CDB_ATOM_NODE* m_root_node = nullptr;
    KORA_VERILOG* m_verilog = nullptr;  // owned; null unless dumps are on
    std::vector<NEW_LUT> m_luts;
    std::vector<INPUT> m_inputs;  // by variable; `implement` appends one for each of m_luts
    LUTS m_expand_nodes;          // empty once committed
    std::vector<int> m_aux_labs;  // other LABs that drive the new tables
    int m_lab = NO_LAB;
    int m_margin;
    int m_area;
    int m_verbose;
};
