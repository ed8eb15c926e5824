#pragma once

#include <map>
#include <vector>

#include "fitter/kora/h/kora_tdb_delay.h"
#include "host/fitter/fitter_host.h"
#include "host/timing/tdb.h"

class CDB_ATOM_NODE;

// Puts the clock skews that retiming would give onto the timing graph for a while, so that other
// algorithms don't spend effort on paths that retiming will mend, and takes them off again.
// Without a manager every operation but Init does nothing.
class KORA_RACAD_MGR : public TDB_CALLBACK_INTERFACE {
public:
    static void Init(KORA_STRATEGY_TYPE stage);
    static void Delete();

    // Brackets a caller's work; edits in between are fine.
    static void apply_racad(bool prepare);
    static void remove_racad();

    static int get_flop_racad_skew(CDB_ATOM_NODE* flop);
    static void set_flop_racad_skew(CDB_ATOM_NODE* flop, int skew, CDB_ATOM_NODE* reference);  // may be null
    static void show_flop_racad_skew(CDB_ATOM_NODE* flop);

    static bool s_racad_is_enabled;

    void tdb_callback_deprecated_edge_delete(TDB_EDGE* edge) override;
    void tdb_callback_edge_delete(TDB_EDGE* edge, TDB_NETLIST* netlist) override;
    void tdb_callback_edge_was_marked_as_duplicate(const TDB_EDGE* existing, TDB_EDGE* target) override;
    ~KORA_RACAD_MGR() override;

private:
    using SKEWS = std::map<int, KORA_TDB_4_DELAY>;  // by edge id

    KORA_RACAD_MGR();

    void apply_racad_skews(bool prepare);
    void remove_racad_skews();
    void save_clock_skews(SKEWS& skews, const char* label);
    void restore_clock_skews(const SKEWS& skews, const char* label);
    void attach_or_detach_tdb_observers(bool attach);
    void enable_incr_timing(bool on);
    void copy_saved_delays(const TDB_EDGE* from, const TDB_EDGE* to);
    int get_clock_skew_delay(KORA_TDB_4_DELAY delays) const;
    void get_clock_edge(CDB_ATOM_NODE* flop, std::vector<TDB_EDGE*>& out);
    void set_edge_delays(TDB_EDGE* edge, const KORA_TDB_4_DELAY& delays);
    int get_flop_skew(CDB_ATOM_NODE* flop);
    void show_flop_skew(CDB_ATOM_NODE* flop);
    void set_flop_skew(CDB_ATOM_NODE* flop, int skew, CDB_ATOM_NODE* reference);

    TDB_NETLIST* m_tdb_netlist = nullptr;  // the host's
    SKEWS m_orig_clock_skews;              // filled only while skews are applied
    bool m_had_rtm_utility = false;        // skews are applied only when the host offers retiming
    bool m_disengage_incremental = false;
    bool m_debug = false;
};
