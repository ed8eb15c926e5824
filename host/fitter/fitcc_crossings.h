#pragma once

#include <unordered_map>
#include <vector>

#include "host/atoms/amm.h"
#include "ktl/ktl_id_table.h"

// Tells where signals pass from one clock to another, straight or through tables: which clocks an atom hears, and
// which ones hear it; and which registers hear an input pin. Inputs that act at once, such as clocks and asynchronous
// clears, don't count.
//
// Looks at the whole netlist at the first question, and from then on follows each new link. Links that went still
// count: an answer can find a crossing too many, never one too few.
class FITCC_CROSSINGS final : private AMM_CALLBACK_INTERFACE {
public:
    FITCC_CROSSINGS(const CDB_ATOM_NETLIST* netlist, AMM_ATOM_MOD_UTILITY* amu)
        : m_netlist(netlist), m_amu(amu) {}

    bool hears_other_clock(const CDB_ATOM_NODE* ff);
    bool is_heard_by_other_clock(const CDB_ATOM_NODE* ff);
    bool has_data_from_pin(const CDB_ATOM_NODE* atom);  // of a register, or of logic
    // Was it the only register to hear some input pin, at the first question?
    bool is_alone_in_hearing_some_pin(const CDB_ATOM_NODE* ff);

    // Does the signal stem from another clock than one that hears the outputs of this atom?
    bool is_foreign_to_listeners(const CDB_ATOM_OTERM* signal, const CDB_ATOM_NODE* atom);

private:
    // A set of clocks or registers: none, one by its number, or several. That is enough to tell whether two differ.
    enum SET : unsigned { NONE = 0, SEVERAL = ~0u };
    struct ENDS {
        SET heard = NONE;        // clocks that its inputs hear
        SET listeners = NONE;    // clocks that hear its outputs
        SET samplers = NONE;     // registers that hear its outputs, for input pins and tables that hear one
        bool hears_pin = false;  // but for the controls of a register
        bool is_alone_in_hearing_some_pin = false;
        bool operator==(const ENDS&) const = default;
    };

    static SET unite(SET a, SET b);
    static bool differ(SET a, SET b);

    void create_atom_callback(CDB_ATOM_NODE* atom) override;
    void delete_atom_callback(CDB_ATOM_NODE* atom) override;
    void link_callback(CDB_ATOM_ITERM* load) override;

    void look_at_netlist();                          // unless that is done
    bool number_clock(const CDB_ATOM_OTERM* clock);  // true: it is new
    void note_link(const CDB_ATOM_NODE* source, const CDB_ATOM_ITERM* load);
    void note_links_of(const CDB_ATOM_NODE* atom);
    void pass_on();  // what the last links brought to tables
    ENDS& get_ends(const CDB_ATOM_NODE* atom) { return m_ends.make(atom->get_id()); }

    // An atom's own clocks, none while the design has a single one; and with those that pass through it.
    SET get_own_clocks(const CDB_ATOM_NODE* atom) const;
    SET get_clocks(const CDB_ATOM_NODE* atom, SET passing) const;

    const CDB_ATOM_NETLIST* m_netlist;
    AMM_ATOM_MOD_UTILITY* m_amu;
    bool m_has_looked = false;
    std::unordered_map<const CDB_ATOM_OTERM*, SET> m_clocks;  // numbered from 1
    KTL_ID_TABLE<ENDS> m_ends;                                // by atom id
    std::vector<const CDB_ATOM_NODE*> m_news;                 // their neighbours are still to be told
};

// The input of a table that has no other, such as an inverter; else null.
const CDB_ATOM_ITERM* fitcc_get_only_input(const CDB_ATOM_NODE* atom);

// What drives an input, seen through a table that only inverts it; null when nothing does.
const CDB_ATOM_OTERM* fitcc_get_signal(const CDB_ATOM_ITERM* input);
