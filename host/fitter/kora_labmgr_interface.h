#pragma once

#include <vector>

class CDB_ATOM_ITERM;
class CDB_ATOM_NODE;
class KSYM;
class LBLK_ALE;
class LBLK_LAB;
struct LBLK_OPTS;

// The LAB database as the engine sees it: which atom sits in which slot of which LAB, and where the
// LABs are. LABs are numbered from 0; slot = ALE * 6 + fragment. A member of a LAB may be without a
// slot (ALE and fragment -1) while an edit is under way. The order of the operations is fixed.
class KORA_LABMGR_INTERFACE {
public:
    virtual int num_ales_per_lab() = 0;
    virtual int num_frags_per_ale() = 0;
    virtual int num_bles_per_lab() = 0;
    virtual int num_labs() const = 0;
    virtual bool is_loaded() const { return num_labs() != 0; }

    // The atom's LAB or -1. The pointers may be null; what they point at is always written.
    virtual int get_atom_lab(CDB_ATOM_NODE* atom, int* ale, int* frag) = 0;
    // Moves the atom, from wherever it is, without a test of legality. It takes an occupied slot; the
    // occupant stays in the LAB without a slot.
    virtual void add_atom_to_slot(CDB_ATOM_NODE* atom, int lab, int ale, int frag) = 0;
    virtual void remove_atom_from_lab(CDB_ATOM_NODE* atom) = 0;
    virtual bool is_locked_atom(CDB_ATOM_NODE* atom) = 0;

    // 60 entries, null = empty. Live: shows every later change, until `create_lab_database`.
    virtual const std::vector<CDB_ATOM_NODE*>& get_lab_slots(int lab) = 0;
    virtual void get_lab_new_atoms(int lab, std::vector<CDB_ATOM_NODE*>& out) = 0;  // appends, oldest first
    virtual bool is_lab_modifiable(int lab) = 0;
    virtual bool is_not_real_lab(int lab) = 0;

    // Grid coordinates; z is 0, its pointer null.
    virtual bool get_lab_location(int lab, float* x, float* y, float* z) = 0;
    virtual void set_lab_location(int lab, float x, float y, float z) = 0;
    virtual int fetch_lab_id_at_location(float x, float y, float z) = 0;  // -1: none at that grid point

    // `get_ale` answers what `update_ale` built last, or null.
    virtual void update_ale(int lab, int ale) = 0;
    virtual LBLK_ALE* get_ale(int lab, int ale) = 0;
    virtual bool needs_ale_update() = 0;
    virtual void mark_ale_dirty(int lab, int ale) = 0;

    virtual bool check_lab_lchip(int lab, LBLK_LAB& checked) = 0;
    virtual void load_lchip() = 0;
    virtual void create_lab_database(int count) = 0;  // drops all LABs and makes empty ones

    // The dedicated-disable mark of register inputs.
    virtual bool has_a2c_metadata(CDB_ATOM_NODE* atom) = 0;
    virtual bool has_a2c_metadata(CDB_ATOM_ITERM* iterm) = 0;
    virtual void set_a2c_metadata(CDB_ATOM_ITERM* iterm) = 0;
    virtual void delete_a2c_metadata(CDB_ATOM_ITERM* iterm) = 0;

    // Symbols of SLM LUTs.
    virtual bool lut_is_slm(CDB_ATOM_NODE* lut) = 0;
    virtual void take_slm_data(CDB_ATOM_NODE* lut, std::vector<KSYM>* out) = 0;  // `out` may be null
    virtual void restore_slm_data(CDB_ATOM_NODE* lut, const std::vector<KSYM>& data) = 0;

    // Which physical pins a LUT input may use: bit i for pin i.
    virtual unsigned get_rotation_mask(int port_index, int mode) = 0;
    virtual int get_rotation_mode(CDB_ATOM_NODE* lut, bool& count_lut_sources) = 0;  // -1: never rolled
    virtual unsigned get_port_mask_unit() = 0;
    virtual int get_ale_input_limit() = 0;

    virtual void adjust_lblk_opts(LBLK_OPTS& opts) = 0;

protected:
    ~KORA_LABMGR_INTERFACE() = default;
};
