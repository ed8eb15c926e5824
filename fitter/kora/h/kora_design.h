#pragma once

#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "host/atoms/cga.h"
#include "host/common/db_ports.h"
#include "host/common/dev.h"
#include "host/fitter/fitcc_drc.h"
#include "host/fitter/fitter_host.h"
#include "ktl/ktl_enum_type.h"

class AMM_ATOM_MOD_UTILITY;
class CDB_ATOM_ITERM;
class CDB_ATOM_NETLIST;
class CDB_ATOM_NODE;
class CDB_ATOM_OTERM;
class CDB_CHIP_DB_ENTRY;
class DYGR_PLACE_INFO;
class FITCC_DESIGN;
class FITCC_ENV;
class FMAIN_VPR_FACADE;
class KORA_INST_ASGN_MGR;
class KORA_LABMGR_INTERFACE;
class KORA_TDB_API;
class LBLK_LAB;
class LBLK_TX_ON_ATOMS;
struct LBLK_OPTS;
template <typename T>
class AMM_ATOM_ATTR_SPARSE;

// The engine's view of the placed design during one call: where atoms sit, what they are, what
// may be done to them. A read side over the host's objects, which it only points at.
//
// LABs are numbered from 0; a slot is ALE * 6 + fragment. Fragments 0 and 3 are the LUT positions
// of an ALE's halves, 1 and 2 the register positions of the first half, 4 and 5 of the second.
// Queries answer null, -1 or false when there is nothing to tell; those that fill a caller's
// vector append to it.
class KORA_DESIGN {
public:
    // One view lives from Init to Delete; a second Init keeps the first view and its stage.
    static void Init(KORA_STRATEGY_TYPE stage);
    static KORA_DESIGN* Get() { return s_instance; }
    static void Delete();

    DEV_FAMILY_ENUM get_internal_family_enum() const;
    int get_lut_max_data_ports() const { return m_lut_max_data_ports; }
    static bool debug_messages_enabled();

    // Where an atom sits. The out-pointers may be null; -1 stands for no LAB, ALE or fragment.
    int GetAtomClusterID(CDB_ATOM_NODE* atom, int* ale, int* frag) const;
    int get_real_lab_id(CDB_ATOM_NODE* atom, int* ale, int* frag) const;
    CDB_ATOM_NODE* get_partner_lut(CDB_ATOM_NODE* atom) const;
    CDB_ATOM_NODE* get_partner_ff(CDB_ATOM_NODE* atom) const;
    CDB_ATOM_NODE* get_other_lut(CDB_ATOM_NODE* atom) const;

    // The register positions that can take the register driven by a LUT; the second may be null.
    void get_ff_ale_frags(CDB_ATOM_OTERM* lut_out, int lut_frag, int* ff1, int* ff2) const;
    void get_ff_lab_slots(CDB_ATOM_OTERM* lut_out, int lut_slot, int* slot1, int* slot2) const;
    int num_connected_data_ports(CDB_ATOM_NODE* atom) const;
    bool has_connected_data_port(CDB_ATOM_NODE* atom) const;
    int numLutFFDedicatedConnections(const LBLK_LAB& lab, CDB_ATOM_NODE* flop, CDB_ATOM_NODE* lut) const;
    bool has_lutram(int lab) const;

    // Locations in grid steps. Outputs are untouched when the answer is false.
    bool get_lab_location(int lab, int* x, int* y) const;
    bool get_iterm_location(CDB_ATOM_ITERM* iterm, int* x, int* y) const;
    bool get_oterm_location(CDB_ATOM_OTERM* oterm, int* x, int* y) const;
    bool GetPeripheryItermLocation(CDB_ATOM_ITERM* iterm, float* x, float* y) const;
    bool GetPeripheryOtermLocation(CDB_ATOM_OTERM* oterm, float* x, float* y) const;
    static constexpr unsigned NO_GID = 0xFFFFFFFF;              // location index of an atom that has no slot
    void MapGidToLocation(unsigned gid, int* x, int* y) const;  // -1, -1 for NO_GID
    void get_nx_and_ny(int* nx, int* ny) const;
    void set_atom_location(CDB_ATOM_NODE* atom, int x, int y, bool force);  // not undone by anyone
    bool get_atom_location_constraint(CDB_ATOM_NODE* atom, int* x_min, int* y_min, int* x_max,
                                      int* y_max) const;  // writes -1 four times when false
    int get_pavrel_id(CDB_ATOM_NODE* atom) const;
    bool can_lcell_go_to_location(int x, int y);

    // LAB legality. The answer leaves the LAB as the host's checker built it in `lab`.
    bool apply_tx_to_lab(LBLK_LAB& lab, LBLK_TX_ON_ATOMS& tx, int lab_id) const;
    LBLK_OPTS get_lblk_opts() const;  // those of a full check
    // Frozen LABs and those of LUTRAM pass unseen. Verbosity 1 prints the verdict, 2 also dumps an illegal
    // LAB, 3 any.
    bool check_legal(int lab, int verbosity);
    bool check_legal_labs();
    void mark_ale_dirty(const std::pair<int, int>& lab_ale);

    // Place-fixup only: the host may not keep the old routing of what changed.
    void veto_route_preservation(CDB_ATOM_NODE* atom) const;
    void veto_fanin_route_preservation(CDB_ATOM_NODE* atom) const;

    // What an atom is.
    static bool is_tepa_reg(const CDB_ATOM_NODE* atom);
    static bool is_bypass_reg(const CDB_ATOM_NODE* atom);
    static bool is_in_arithmetic_mode(const CDB_ATOM_NODE* atom);
    bool is_lcell_part_of_a_chain(const CDB_ATOM_NODE* atom) const { return is_in_arithmetic_mode(atom); }
    static bool is_in_extended_mode(const CDB_ATOM_NODE* atom);
    static bool is_single_input_comb(const CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE* port);
    static bool is_inverter(const CDB_ATOM_NODE* atom);
    static bool is_buffer(const CDB_ATOM_NODE* atom);
    static bool is_constant(const CDB_ATOM_NODE* atom, bool* value);
    bool is_gnd_lcell(const CDB_ATOM_NODE* atom) const;
    static bool is_qfbk_lut(CDB_ATOM_NODE* lut);

    // Terminals.
    static bool is_duplicable_oterm(const CDB_ATOM_OTERM* oterm);
    static CDB_ATOM_OTERM* single_oterm(CDB_ATOM_NODE* atom);
    static CDB_ATOM_OTERM* single_comb_out(CDB_ATOM_NODE* atom);
    static DB_INPUT_PORT_TYPE get_iterm_single_usage(const CDB_ATOM_ITERM* iterm);
    CDB_ATOM_ITERM* get_equiv_iterm(CDB_ATOM_NODE* node, CDB_ATOM_ITERM* old_iterm) const;
    CDB_ATOM_ITERM* find_equiv_iterm(CDB_ATOM_NODE* node, CDB_ATOM_ITERM* old_iterm) const;
    static bool is_global_signal(const CDB_ATOM_ITERM* iterm);

    // What may be changed. `allowed` may be null: refusal reasons that the caller accepts.
    bool is_oterm_dont_touch(CDB_ATOM_OTERM* oterm, e_AMM_ATOM_MOD_OPS op,
                             GEN_BITSET<unsigned long long>* allowed) const;
    bool is_atom_dont_touch(CDB_ATOM_NODE* atom, e_AMM_ATOM_MOD_OPS op, bool slm_is_dont_touch,
                            GEN_BITSET<unsigned long long>* allowed) const;
    bool ok_move(CDB_ATOM_NODE* atom) const;
    bool can_duplicate(CDB_ATOM_OTERM* oterm) const;  // no trick may ignore this one
    bool is_pr_created_atom(CDB_ATOM_NODE* atom) const;
    bool is_locked_atom(CDB_ATOM_NODE* atom) const;
    bool lab_is_modifiable(CDB_ATOM_NODE* atom) const;
    bool is_atom_in_pr_partition(CDB_ATOM_NODE* atom) const;
    bool lut_is_slm(CDB_ATOM_NODE* lut) const;
    static bool is_slm_present(CDB_ATOM_NETLIST* netlist);
    static bool has_a2c_port_map(CDB_ATOM_NODE* atom);
    bool has_a2c_metadata(CDB_ATOM_NODE* atom) const;
    bool has_a2c_metadata(CDB_ATOM_ITERM* iterm) const;
    void set_a2c_metadata(CDB_ATOM_ITERM* iterm);
    void delete_a2c_metadata(CDB_ATOM_ITERM* iterm);

    // Names for messages.
    static std::string get_name(const CDB_ATOM_NODE* atom);
    std::string get_name(CDB_ATOM_OTERM* oterm) const;  // "NewLut" for null
    std::string get_name(CDB_ATOM_ITERM* iterm) const;

    // Partitions and boundary ports; -1 for none.
    int get_boundary_port_id(CDB_ATOM_ITERM* iterm) const;
    int get_boundary_port_id(CDB_ATOM_OTERM* oterm) const;
    void set_boundary_port_id(CDB_ATOM_ITERM* iterm, int id);
    void set_boundary_port_id(CDB_ATOM_OTERM* oterm, int id);
    int get_partition_id(CDB_ATOM_NODE* atom) const;
    void set_partition_id(CDB_ATOM_NODE* atom, int id);
    void check_bp_info();

    // Registers.
    static KTL_ENUM_TYPE<TDC_PULSE_WIDTH_ENUM> get_pulse_width(CDB_ATOM_NODE* ff);
    static void clear_pulse_width(CDB_ATOM_NODE* ff);
    static bool get_clken(CDB_ATOM_NODE* ff, std::pair<CDB_ATOM_OTERM*, CDB_ATOM_OTERM*>& clock_and_enable);
    int get_max_fanout(CDB_ATOM_OTERM* oterm, bool with_node) const;  // 0: no limit

    // Connections across hierarchy boundaries. The real driver and loads of a terminal that is at none
    // are the terminal itself.
    static CDB_ATOM_OTERM* get_leftside_driver(CDB_ATOM_OTERM* oterm);
    static void get_rightside_loads(CDB_ATOM_ITERM* iterm, std::vector<CDB_ATOM_ITERM*>& out);
    static CDB_ATOM_OTERM* get_real_driver(CDB_ATOM_OTERM* oterm);
    static void get_real_loads(CDB_ATOM_ITERM* load, std::vector<CDB_ATOM_ITERM*>& out);
    static void get_local_loads(CDB_ATOM_OTERM* oterm, std::vector<CDB_ATOM_ITERM*>& out);
    static bool has_tepa_edge(CDB_ATOM_NODE* atom);
    static bool has_bypass_edge(CDB_ATOM_NODE* atom);
    static bool drives_oe_of_io(CDB_ATOM_OTERM* oterm);
    bool drives_routing_choke_point(CDB_ATOM_OTERM* oterm) const;
    static bool oterm_depends_on_iterm(CDB_ATOM_NODE* atom, CDB_ATOM_OTERM* oterm, CDB_ATOM_ITERM* iterm);

    // Passes over all LABs. Only merging registers goes through the edit layer and can be undone.
    void load_clusters(KORA_STRATEGY_TYPE stage);
    void assign_gid();
    void reset_pulse_width(bool local_clocks);
    void infer_clock_region_constraints();
    void merge_router_duplicates();
    bool merge_ale_registers(CDB_ATOM_NODE* ff);
    void infer_dedicated_disable();
    void repair_sdata_dedicated_disable();

    // Counters for each atom, which die with the atom.
    int incr_hf_cnt(CDB_ATOM_NODE* atom);
    void incr_ccycle_cnt(CDB_ATOM_NODE* atom, int domain);
    void set_ccycle_cnt(CDB_ATOM_NODE* atom, int domain, int value);
    void update_ccycle_cnt(CDB_ATOM_NODE* atom, int domain, int value, bool increment);
    int get_ccycle_cnt(CDB_ATOM_NODE* atom, int domain) const;
    void report_ccycle_count_per_domain();

    // The grid points where LUTRAM atoms stand; made on first use.
    void init_marel_lutram_locations();
    void free_marel_lutram_locations();

    void show_tbff(int lab);
    void DumpAtomNetlist(const char* file);

    // The host's objects, set at construction: read by the whole engine, never reassigned.
    AMM_ATOM_MOD_UTILITY* m_amm = nullptr;
    KORA_TDB_API* m_tdb_api = nullptr;  // owned
    KORA_LABMGR_INTERFACE* m_lab_mgr = nullptr;
    CDB_CHIP_DB_ENTRY* m_chip_db_entry = nullptr;
    CDB_ATOM_NETLIST* m_atom_netlist = nullptr;
    FMAIN_VPR_FACADE* m_vpr_facade = nullptr;
    FITCC_ENV* m_fitcc_env = nullptr;
    FITCC_DESIGN* m_fitcc_design = nullptr;
    KORA_INST_ASGN_MGR* m_inst_asgn_mgr = nullptr;  // owned
    const DYGR_PLACE_INFO* m_place_info = nullptr;

    // Facts of this call, fixed at construction.
    KORA_STRATEGY_TYPE m_strategy;
    bool m_is_place_fixup = false;
    bool m_post_route_full_reroute = false;
    bool m_has_pr_partition = false;
    bool m_use_external_ports = false;
    bool m_disable_retime_in_pr = false;
    bool m_ccycle_hybrid_retiming = false;
    bool m_ccycle_report = false;

private:
    explicit KORA_DESIGN(KORA_STRATEGY_TYPE stage);
    ~KORA_DESIGN();
    KORA_DESIGN(const KORA_DESIGN&) = delete;
    KORA_DESIGN& operator=(const KORA_DESIGN&) = delete;

    void reset_pulse_widths_that_lab_cannot_hold(int lab);

    static KORA_DESIGN* s_instance;

    int m_lut_max_data_ports = 0;
    std::unique_ptr<AMM_ATOM_ATTR_SPARSE<int>> m_hf_cnt_attr;  // made on first use
    std::map<int, std::unique_ptr<AMM_ATOM_ATTR_SPARSE<int>>> m_ccycle_attr_per_domain_map;
    std::map<int, int> m_max_ccycle_per_domain_map;         // a key for each attribute
    std::vector<std::vector<unsigned char>> m_lutram_grid;  // [x][y], 1 = LUTRAM; made on first use
};
