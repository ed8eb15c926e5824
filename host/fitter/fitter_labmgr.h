#pragma once

#include <memory>
#include <set>
#include <tuple>
#include <unordered_map>

#include "host/atoms/amm.h"
#include "host/common/gen.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/fitter/lblk_lab.h"
#include "ktl/ktl_id_table.h"

// The host's LAB manager. Hears of deleted atoms itself and forgets them.
class FITTER_LABMGR : public KORA_LABMGR_INTERFACE, private AMM_CALLBACK_INTERFACE {
public:
    explicit FITTER_LABMGR(AMM_ATOM_MOD_UTILITY* amu);

    void set_lab_modifiable(int lab, bool modifiable);
    void set_locked_atom(CDB_ATOM_NODE* atom, bool locked);
    // The atom's LAB or -1, and its slot there, -1 for none.
    int find_atom(const CDB_ATOM_NODE* atom, int* slot) const;

    int num_ales_per_lab() override { return LBLK_ALES_PER_LAB; }
    int num_frags_per_ale() override { return LBLK_FRAGS_PER_ALE; }
    int num_bles_per_lab() override { return LBLK_SLOTS_PER_LAB; }
    int num_labs() const override { return int(m_labs.size()); }
    int get_atom_lab(CDB_ATOM_NODE* atom, int* ale, int* frag) override;
    void add_atom_to_slot(CDB_ATOM_NODE* atom, int lab, int ale, int frag) override;
    void remove_atom_from_lab(CDB_ATOM_NODE* atom) override;
    bool is_locked_atom(CDB_ATOM_NODE* atom) override;
    const std::vector<CDB_ATOM_NODE*>& get_lab_slots(int lab) override;
    void get_lab_new_atoms(int lab, std::vector<CDB_ATOM_NODE*>& out) override;
    bool is_lab_modifiable(int lab) override;
    bool is_not_real_lab(int) override { return false; }
    bool get_lab_location(int lab, float* x, float* y, float* z) override;
    void set_lab_location(int lab, float x, float y, float z) override;
    int fetch_lab_id_at_location(float x, float y, float z) override;
    void update_ale(int lab, int ale) override;
    LBLK_ALE* get_ale(int lab, int ale) override;
    bool needs_ale_update() override { return true; }
    void mark_ale_dirty(int, int) override {}
    bool check_lab_lchip(int, LBLK_LAB&) override { return true; }
    void load_lchip() override {}
    void create_lab_database(int count) override;
    bool has_a2c_metadata(CDB_ATOM_NODE*) override { return false; }
    bool has_a2c_metadata(CDB_ATOM_ITERM* iterm) override;
    void set_a2c_metadata(CDB_ATOM_ITERM* iterm) override;
    void delete_a2c_metadata(CDB_ATOM_ITERM* iterm) override;
    bool lut_is_slm(CDB_ATOM_NODE* lut) override;
    void take_slm_data(CDB_ATOM_NODE* lut, std::vector<KSYM>* out) override;
    void restore_slm_data(CDB_ATOM_NODE* lut, const std::vector<KSYM>& data) override;
    unsigned get_rotation_mask(int, int) override { return 0x3F; }
    int get_rotation_mode(CDB_ATOM_NODE* lut, bool& count_lut_sources) override;
    unsigned get_port_mask_unit() override { return 1; }
    int get_ale_input_limit() override { return 8; }
    void adjust_lblk_opts(LBLK_OPTS&) override {}

private:
    struct LAB {
        std::vector<CDB_ATOM_NODE*> slots = std::vector<CDB_ATOM_NODE*>(LBLK_SLOTS_PER_LAB);
        std::vector<CDB_ATOM_NODE*> new_atoms;  // members without a slot, oldest first
        std::array<std::unique_ptr<LBLK_ALE>, LBLK_ALES_PER_LAB> ales;
        float x = -1, y = -1;
        bool has_location = false;
        bool is_modifiable = true;
    };
    // Where an atom is. Agrees with the slots and the new atoms of the LABs at every moment.
    struct MEMBER {
        int lab = -1;
        short slot = -1;
        bool is_locked = false;
    };
    using INPUT_KEY = std::tuple<unsigned, int, int>;  // atom id, port type, port index

    void delete_atom_callback(CDB_ATOM_NODE* atom) override;
    bool is_lab(int lab) const { return lab >= 0 && lab < num_labs(); }
    MEMBER find_member(const CDB_ATOM_NODE* atom) const;  // what holds for an atom without an entry, too
    MEMBER& get_member(const CDB_ATOM_NODE* atom);        // makes room for it

    std::vector<LAB> m_labs;
    KTL_ID_TABLE<MEMBER> m_members;               // by atom id
    std::unordered_map<long long, int> m_lab_at;  // grid point to the LAB that was put there last
    std::set<INPUT_KEY> m_disabled_inputs;        // inputs with the dedicated-disable mark
    std::unordered_map<unsigned, std::vector<KSYM>> m_slm_data;  // by atom id
};
