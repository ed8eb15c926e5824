#pragma once

#include <map>
#include <memory>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "fitter/kora/h/kora_ctree.h"
#include "host/atoms/amm.h"

class CDB_LUTMASK;
class KORA_TDB_API;
class KSYM;
class KTL_BOOL_VECTOR;
class PTI_DEM;
class TDB_EDGE;
class TDB_NODE;
struct KORA_TDB_CELL_DELAY;

// The description of one input link, with the timing node that drove it and its global-signal type,
// so that a reconnection finds the same again.
class KORA_AMU_CONNECTION : public AMM_CONNECTION {
public:
    // Describes a link from `driver`. Without a timing node, that of the driver's first load's
    // source is taken. The load's fields are left as they are.
    void set(CDB_ATOM_OTERM* driver, TDB_NODE* src);

    TDB_NODE* src_tdb_node = nullptr;
    int global_type = -1;  // -1: the one last seen on a link from the driver
};

// The one editor of the placed netlist. Each edit changes the netlist, keeps the timing graph in
// step and, while a marker of the change tree lives, leaves a record there by which it can be
// undone, redone or made final.
//
// Most edits have an untracked twin of the same name with the suffix _nt, which records nothing;
// undo and redo run only twins. Atoms and terminals deleted while a marker lives stay in the
// netlist, disconnected, until their record becomes final; so do new atoms whose creation was undone.
// Who walks the netlist meanwhile must pass over them (is_deleted_node): they may be freed before an
// edit of theirs is undone.
class KORA_AMU {
public:
    // One edit layer lives from Init, after that of the design view, to Delete.
    static void Init();
    static KORA_AMU* Get() { return s_instance; }
    static void Delete();

    KORA_CTREE* ctree();  // made on first use
    bool is_tracking_enabled() const;

    // Links. Connecting an input disconnects it first. `update_ale` re-estimates the delays around the load.
    void connect_iterm(KORA_AMU_CONNECTION* conn, bool update_ale);
    void connect_nt(KORA_AMU_CONNECTION* conn, bool update_ale, CDB_ATOM_ITERM** out_iterm);
    void disconnect_iterm(CDB_ATOM_ITERM* iterm, KORA_AMU_CONNECTION* out_conn, bool delete_iterm);
    void disconnect_nt(CDB_ATOM_ITERM* iterm, KORA_AMU_CONNECTION* out_conn);
    void disconnect_all_iterms(CDB_ATOM_NODE* atom, bool keep_clock, bool tracked);
    void describe_iterm(CDB_ATOM_ITERM* iterm, KORA_AMU_CONNECTION* out);

    // Sources. Without loads nothing happens. The old driver must keep a load, unless it is its
    // atom's own output.
    void change_iterms_source(const std::vector<CDB_ATOM_ITERM*>& iterms, CDB_ATOM_OTERM* driver);
    void change_iterms_source_nt(const std::vector<CDB_ATOM_ITERM*>& iterms, CDB_ATOM_OTERM* driver,
                                 const std::vector<TDB_NODE*>* new_src_nodes);
    bool is_lonely_oterm(CDB_ATOM_OTERM* oterm, size_t num_loads) const;
    void roll_connect(CDB_ATOM_OTERM* src, int boundary_port_id, CDB_ATOM_ITERM* iterm, bool a2c,
                      bool update_a2c, int verbose);
    void roll_connect_nt(CDB_ATOM_OTERM* src, int boundary_port_id, CDB_ATOM_ITERM* iterm, bool a2c,
                         bool update_a2c, int verbose);
    // False: the input can't invert and is no constant. Timing is not told.
    bool invert_iterm(CDB_ATOM_ITERM* iterm);

    // Loads. dup_oterm copies the driver's atom and gives the copy the loads; null: refused.
    void move_all_loads(CDB_ATOM_OTERM* from, CDB_ATOM_OTERM* to);
    void move_all_loads_nt(CDB_ATOM_OTERM* from, CDB_ATOM_OTERM* to);
    void move_load_nt(CDB_ATOM_OTERM* to, CDB_ATOM_ITERM* load);
    void move_loads_nt(CDB_ATOM_OTERM* to, const std::vector<CDB_ATOM_ITERM*>& loads, bool annotate);
    CDB_ATOM_OTERM* dup_oterm(CDB_ATOM_OTERM* oterm, const std::vector<CDB_ATOM_ITERM*>& loads);
    CDB_ATOM_OTERM* dup_oterm_nt(CDB_ATOM_OTERM* oterm, const std::vector<CDB_ATOM_ITERM*>& loads);
    void dup_oterm_commit(CDB_ATOM_OTERM* oterm, CDB_ATOM_OTERM* copy, bool keep);

    // Deletion. A terminal must be disconnected and no clock; an atom must drive nothing. Deleting an
    // atom again does nothing.
    void delete_iterm(CDB_ATOM_ITERM* iterm);
    void delete_iterm_nt(CDB_ATOM_ITERM* iterm);
    void delete_node(CDB_ATOM_NODE* atom);
    void delete_node_nt(CDB_ATOM_NODE* atom);
    bool is_deleted_node(CDB_ATOM_NODE* atom) const;  // its deletion is pending

    // Creation. New atoms take name and location constraints from the template; a LUT's inputs and
    // a register's data input exist, unconnected.
    CDB_ATOM_NODE* create_comb_node(CDB_ATOM_NODE* tmpl, const char* name, const CDB_LUTMASK& mask);
    CDB_ATOM_NODE* create_comb_node_nt(CDB_ATOM_NODE* tmpl, const char* name, const CDB_LUTMASK& mask);
    CDB_ATOM_NODE* create_ff_node(CDB_ATOM_NODE* tmpl, const char* name);  // with the template's controls
    // With the controls of these inputs: `in6` gives the asynchronous clear, `in30` the synchronous one.
    CDB_ATOM_NODE* create_ff_node(CDB_ATOM_NODE* tmpl, CDB_ATOM_ITERM* clk, CDB_ATOM_ITERM* ena,
                                  CDB_ATOM_ITERM* in6, CDB_ATOM_ITERM* in30, const char* name);
    CDB_ATOM_NODE* create_ff_node_nt(
        CDB_ATOM_NODE* tmpl, DEV_PHYS_IMPL_ENUM impl,
        std::map<DB_INPUT_PORT_TYPE, std::pair<CDB_ATOM_ITERM*, CDB_ATOM_ITERM*>>& ports, const char* name);
    // A LUTRAM atom: address bits, words, columns of the memory, this column. Not while a marker lives.
    CDB_ATOM_NODE* create_mlab_node(unsigned address_bits, unsigned words, unsigned columns, unsigned column,
                                    CDB_ATOM_NODE* tmpl, const char* name, const char* init_file,
                                    KTL_BOOL_VECTOR& contents);
    CDB_ATOM_NODE* create_mlab_node_nt(unsigned address_bits, unsigned words, unsigned columns,
                                       unsigned column, CDB_ATOM_NODE* tmpl, const char* name,
                                       const char* init_file, KTL_BOOL_VECTOR& contents);

    // Cell data.
    void set_lutmask(CDB_ATOM_NODE* lut, unsigned long long mask);
    void set_lutmask_nt(CDB_ATOM_NODE* lut, unsigned long long mask);
    void set_enum_data(CDB_ATOM_NODE* atom, CGA_ENUM_DATA_ENUM id, int value);
    bool set_iport(CDB_ATOM_ITERM* iterm, DB_INPUT_PORT_TYPE port);  // the LUT pin that serves the input
    void set_iport_nt(CDB_ATOM_ITERM* iterm, DB_INPUT_PORT_TYPE port);
    bool set_iterm(TDB_NODE* node, CDB_ATOM_ITERM* iterm);
    void delete_slm_data(CDB_ATOM_NODE* lut);
    void delete_slm_data_nt(CDB_ATOM_NODE* lut, std::vector<KSYM>* out);
    void restore_slm_data_nt(CDB_ATOM_NODE* lut, const std::vector<KSYM>& data);
    void clear_slm_deltas(CDB_ATOM_NODE* lut);
    void break_up_slm(CDB_ATOM_NODE* lut, bool fix_this, bool fix_partner);

    // Places and LAB slots.
    void set_location(CDB_ATOM_NODE* atom, int lab, float x, float y, bool anno);
    void set_location_nt(CDB_ATOM_NODE* atom, int lab, int ale, int frag, float x, float y, bool anno);
    void add_atom_to_lab(CDB_ATOM_NODE* atom, int lab, int ale, int frag);
    void remove_atom_from_lab(CDB_ATOM_NODE* atom);
    void add_to_lab_nt(CDB_ATOM_NODE* atom, int lab, int ale, int frag);
    void move_to_lab(CDB_ATOM_NODE* atom, int lab, int ale, int frag);
    void move_to_lab_nt(CDB_ATOM_NODE* atom, int x, int y, int lab, int ale, int frag);
    void set_ble_location(CDB_ATOM_NODE* atom, int x, int y);

    // Delays. With `undo_only` nothing happens now: the delays are estimated anew on undo.
    void annotate_atom(CDB_ATOM_NODE* atom, bool in, bool out, bool undo_only);
    void annotate_atom(CDB_ATOM_OTERM* oterm, bool in, bool out, bool undo_only);
    void annotate_atom_nt(CDB_ATOM_NODE* atom, CDB_ATOM_OTERM* oterm, bool in, bool out);
    void annotate_cell_edge(TDB_EDGE* edge, const KORA_TDB_CELL_DELAY& delays);
    // A node has one delta: both are written in turn, and `delta1` stays.
    void set_annotation_delta(CDB_ATOM_ITERM* iterm, int delta0, int delta1);
    void set_annotation_delta_nt(TDB_NODE* node, int delta0, int delta1);

    // The global-signal type last seen on a link from a driver, so that a new link gets it again.
    void save_global_type(CDB_ATOM_ITERM* iterm, CDB_ATOM_OTERM* src);
    void save_global_type(CDB_ATOM_OTERM* driver);
    int get_global_type(CDB_ATOM_OTERM* driver) const;

    // For the change records, which undo, redo and finish edits.
    void set_deletion_pending(CDB_ATOM_NODE* atom, bool pending);
    void move_some_loads_nt(const std::vector<CDB_ATOM_ITERM*>& loads, CDB_ATOM_OTERM* to);
    void restore_location_nt(CDB_ATOM_NODE* atom, float x, float y);  // exactly, fractions included

private:
    KORA_AMU();
    ~KORA_AMU();
    KORA_AMU(const KORA_AMU&) = delete;
    KORA_AMU& operator=(const KORA_AMU&) = delete;

    using LAB_ALE = std::pair<int, int>;  // -1, -1 for an atom in no LAB

    // Leaves a record of an edit in the change tree, if a marker lives. Defined with the records.
    template <typename RECORD, typename... ARGS>
    void record(ARGS&&... args);

    // The ALE that an edit is about to change.
    LAB_ALE mark_ale_dirty(CDB_ATOM_NODE* atom) const;
    void relink_timing(CDB_ATOM_OTERM* driver, TDB_NODE* src, CDB_ATOM_ITERM* load);
    void vacate_slot(CDB_ATOM_NODE* atom, int lab, int ale, int frag);
    void put_into_slot(CDB_ATOM_NODE* atom, int lab, int ale, int frag);

    static KORA_AMU* s_instance;

    KORA_TDB_API* m_tdb_api = nullptr;      // the design view's
    AMM_ATOM_MOD_UTILITY* m_amu = nullptr;  // the host's
    std::unique_ptr<KORA_CTREE> m_ctree;    // null until it is asked for
    PTI_DEM* m_dem = nullptr;               // the host's; null: no pin rotation
    std::unordered_set<CDB_ATOM_NODE*> m_deleted_nodes;
    std::unordered_map<CDB_ATOM_OTERM*, int> m_global_types;
};
