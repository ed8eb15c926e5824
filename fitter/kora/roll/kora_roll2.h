#pragma once

#include <optional>
#include <vector>

#include "fitter/kora/roll/kora_roll_api.h"
#include "host/common/db_ports.h"

class KORA_LABMGR_INTERFACE;
class KORA_TDB_API;

// Rolls a lookup table: its inputs choose their pins in turn, the latest first, and each takes the fastest
// one that is free and that the ALE allows. Higher pins are faster. An input keeps its source and its
// logical port, and so the mask stays.
//
// Keeps no state between rolls. It must not outlive the design view.
class KORA_ROLL2 : public KORA_ROLL_API {
public:
    explicit KORA_ROLL2(int verbose);

    bool do_roll(CDB_ATOM_NODE* lut, const TDC_WNS_MAP& wns) override;

private:
    // An input that takes part.
    struct KORA_ROLL2_SRC {
        CDB_ATOM_ITERM* iterm;
        int adj_margin;  // the margin that it would have if its pin cost nothing
        int port_index;  // of its logical port, 0 for A

        bool operator<(const KORA_ROLL2_SRC& other) const;  // the latest first
    };
    using SOURCES = std::vector<KORA_ROLL2_SRC>;

    // What the ALE leaves to the inputs that have not chosen yet. Masks have a bit for each pin.
    struct ROOM {
        int rotation_mode;
        unsigned allowed = 0;
        unsigned used = 0;
        int free_inputs = 0;    // of the ALE
        bool a_shared = false;  // both tables of the ALE have the same source on A
        bool b_shared = false;
    };

    struct SLOT {
        int lab;
        int ale;
        int frag;
    };

    // False refuses the whole table.
    bool get_roll_iterm_vector(CDB_ATOM_NODE* lut, SOURCES& sources, const TDC_WNS_MAP& wns) const;
    bool ok_input(CDB_ATOM_OTERM* source, CDB_ATOM_ITERM* iterm, int partition, TDB_NODE** node,
                  TDB_EDGE** cell_edge) const;
    bool annotate_roll(CDB_ATOM_NODE* lut, const SOURCES& sources) const;

    int get_free_leim_num(CDB_ATOM_NODE* lut, bool& a_shared, bool& b_shared, bool count_lut_sources) const;
    unsigned atom_ckeck_unmask_inputs(CDB_ATOM_NODE* lut) const;  // the pins that are not reserved
    bool atom_ckeck_feedback(CDB_ATOM_NODE* lut) const;
    std::optional<SLOT> find_slot(CDB_ATOM_NODE* atom) const;
    bool is_in_half(CDB_ATOM_NODE* atom, const SLOT& slot) const;

    // DB_MAX_INPUT_PORT_TYPE: the input keeps its pin.
    DB_INPUT_PORT_TYPE get_best_rotate_input(const KORA_ROLL2_SRC& source, DB_INPUT_PORT_TYPE current,
                                             ROOM& room) const;
    unsigned modify_mask_for_sharing(DB_INPUT_PORT_TYPE current, unsigned mask, ROOM& room) const;
    unsigned get_bit(int pin) const { return m_port_mask_unit << (pin - DB_DATAA); }

    KORA_LABMGR_INTERFACE* m_lab_mgr;
    KORA_TDB_API* m_tdb_api;
    unsigned m_port_mask_unit;  // the bit of pin A
    int m_ale_input_limit;      // sources from outside an ALE
    int m_frags_per_ale;
    int m_half_ale;  // the first fragment of the second half
    int m_max_data_ports;
    int m_max_lut_sources;  // of both tables of an ALE together
    bool m_roll_at_boundary;
    int m_verbose;
};
