#pragma once

#include <map>
#include <vector>

class CDB_ATOM_NODE;
class CDB_ATOM_OTERM;
class KORA_DESIGN;
class KORA_LABMGR_INTERFACE;
class KORA_TDB_API;
class LBLK_LAB;

// The contents of a LAB: an atom for each slot, null where it is empty.
using KORA_SLOTS = std::vector<CDB_ATOM_NODE*>;

// Finds slots in one LAB for new LUTs and registers, with the host's LAB checker as the judge. It works
// on a copy of the slots, which the caller applies, and is idle again after each request.
//
// A LAB has 10 ALEs of two halves; a half has a LUT position followed by two register positions.
class KORA_PACKER {
public:
    KORA_PACKER();

    // Slots for `a1`, or for the register `a1` and its LUT `a2`: among the free ones, else by a repack.
    // `out_slots` may be null and is written on success only.
    bool pack3(int lab, const KORA_SLOTS& slots, CDB_ATOM_NODE* a1, CDB_ATOM_NODE* a2, KORA_SLOTS* out_slots,
               bool* too_many_lab_lines);
    // Its two ways; LUT or register may be null. A `pair` must share half an ALE.
    bool add_one_atom(int lab, const KORA_SLOTS& slots, CDB_ATOM_NODE* lut, CDB_ATOM_NODE* ff,
                      KORA_SLOTS* out_slots, bool pair, bool* too_many_lab_lines);
    bool pack_one_atom(int lab, const KORA_SLOTS& slots, CDB_ATOM_NODE* lut, CDB_ATOM_NODE* ff,
                       KORA_SLOTS* out_slots);

    // The one request that edits the netlist: puts a register into the LAB of the LUT that drives it, beside
    // that LUT if it can. `ref` stands where the register would go otherwise. False: nothing has changed.
    bool pack_ff_with_driver(CDB_ATOM_OTERM* driver_out, CDB_ATOM_NODE* ff, CDB_ATOM_NODE* ref);

    // A request slot by slot, from init to cleanup. Of `atoms`, which may be null, ALEs that must stay
    // together are put at the beginning of the LAB, and the others remain to be placed.
    void init(const KORA_SLOTS* atoms, int lab);
    void cleanup();
    bool try_slot(CDB_ATOM_NODE* atom, int slot, int remaining_index);  // index -1: not a remaining atom
    void assign_slot(CDB_ATOM_NODE* atom, int slot, int remaining_index);
    bool check_legal(int expected_count);  // of atoms; 0: any
    const KORA_SLOTS& get_slots() const { return m_slots; }
    const std::vector<CDB_ATOM_NODE*>& get_remaining() const { return m_remaining; }  // null once placed

    // A quick test, which may accept what can't be packed. The atoms may be null.
    bool check_feasible(const KORA_SLOTS& slots, CDB_ATOM_NODE* a1, CDB_ATOM_NODE* a2) const;

    int get_sibling_lut_slot(int slot) const;  // the other LUT position of its ALE

    int m_debug = 0;  // for developers: not 0 prints each step, and dumps refused LABs

private:
    using ORIG_SLOTS = std::map<CDB_ATOM_NODE*, int>;  // where the atoms were before a repack

    // The slot model.
    bool is_lut_slot(int slot) const { return slot % m_half_ale == 0; }
    KORA_SLOTS get_ale_of(int slot) const;  // its six fragments
    void get_ff_slots(CDB_ATOM_OTERM* lut_out, int lut_slot, int* s1, int* s2) const;
    static CDB_ATOM_NODE* flop_get_paired_lut(CDB_ATOM_NODE* ff);

    // What forbids to touch a LAB or an ALE.
    bool has_carry(const KORA_SLOTS& atoms) const;
    bool has_slm(const KORA_SLOTS& atoms) const;
    bool has_unmoveable_atom(const KORA_SLOTS& atoms) const;
    bool has_pr_created_atom(const KORA_SLOTS& atoms) const;
    bool has_a2c_port_map(const KORA_SLOTS& atoms) const;
    bool has_clock_path(const KORA_SLOTS& atoms) const;
    bool ale_has_pr_lut(int slot) const;
    bool ale_has_a2c_port_map(int slot) const;
    bool preserve_alm(const KORA_SLOTS& atoms, int first_slot) const;

    // Questions to the checker.
    static bool check_half_ale(CDB_ATOM_NODE* atom1, CDB_ATOM_NODE* atom2, CDB_ATOM_NODE** lut,
                               CDB_ATOM_NODE** ff, bool& paired);
    bool pack_lut_ff_pair(int lab, const KORA_SLOTS& slots, CDB_ATOM_NODE* lut, CDB_ATOM_NODE* ff,
                          bool try_loose);
    bool add_loose(int lab, CDB_ATOM_NODE* atom1, CDB_ATOM_NODE* atom2);
    bool add_one_lut_ff_core(const KORA_SLOTS& slots, CDB_ATOM_NODE* lut, CDB_ATOM_NODE* ff,
                             const std::vector<CDB_ATOM_NODE*>* others, int lab, bool group, bool ff_second,
                             bool dedicated);
    void show_verdict(const LBLK_LAB& lab, bool is_legal) const;
    bool finish(bool ok, KORA_SLOTS* out_slots);

    // The repack.
    bool pack_atom_sanity_check(const KORA_SLOTS& atoms, CDB_ATOM_NODE* lut) const;
    bool pack_ale_lut(int lab, CDB_ATOM_NODE* lut);
    void find_lut5_small_sibling(const KORA_SLOTS& slots, std::vector<int>& out, int max_small) const;
    int find_best_share_lut(const KORA_SLOTS& slots, CDB_ATOM_NODE* lut5, int max_sibling_inputs,
                            CDB_ATOM_NODE* exclude) const;
    bool pack_lab_flops(int lab, const KORA_SLOTS& slots, CDB_ATOM_NODE* ff, const ORIG_SLOTS& orig);
    bool pack_flop_with_lut(int lab, const KORA_SLOTS& slots, const ORIG_SLOTS& orig, CDB_ATOM_NODE* ff);
    bool pack_flop_where_it_was(const KORA_SLOTS& slots, const ORIG_SLOTS& orig, CDB_ATOM_NODE* ff);
    int flop_lut_in_orig_location(const KORA_SLOTS& slots, const ORIG_SLOTS& orig, CDB_ATOM_NODE* ff) const;
    bool is_anchored(CDB_ATOM_NODE* lut) const;
    int count_inputs(CDB_ATOM_NODE* atom) const;  // 0 for an empty slot

    int find_ff_slot(int lab, CDB_ATOM_OTERM* driver_out, int lut_slot, CDB_ATOM_NODE* ff);

    KORA_DESIGN* m_design;
    KORA_TDB_API* m_tdb_api;
    KORA_LABMGR_INTERFACE* m_lab_mgr;

    // The request under way; these values are those of an idle packer.
    std::vector<CDB_ATOM_NODE*> m_remaining;
    KORA_SLOTS m_slots;
    int m_lab_id = -1;
    int m_slot = 0;       // the next one for ALEs that stay together
    bool m_fail = false;  // nothing more will be legal
    bool m_too_many_lab_lines = false;

    // Settings and dimensions.
    int m_allow_carry_repack;
    int m_allow_slm_repack;
    int m_check_feasible;
    bool m_a2c_lab_check;  // an atom with a port map closes its whole LAB, not only its ALE
    bool m_pr_lab_check;   // likewise for LUTs of partial reconfiguration
    int m_use_repack;
    int m_lut_max_data_ports;
    int m_bles_per_lab;
    int m_ales_per_lab;
    int m_frag_per_ale;
    int m_half_ale;
};
