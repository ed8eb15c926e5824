#pragma once

#include <functional>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "host/common/db_ports.h"

class ATOM_DESIGN;
class CDB_ATOM_ITERM;
class CDB_ATOM_NETLIST;
class CDB_ATOM_NODE;
class CDB_ATOM_OTERM;
class KORA_AMU;
class KORA_DESIGN;
class KORA_TDB_API;

// Every tracked edit of the edit layer, with random arguments, as an optimisation may make it: no loop
// of logic arises, and delays are estimated anew where a cell moved.
class KORA_RANDOM_EDITS {
public:
    explicit KORA_RANDOM_EDITS(unsigned seed);  // the engine's process-wide objects stand

    // A box, a partition of its own, whose cells share clocks and signals with those outside. Before the first stage.
    static void add_box(ATOM_DESIGN& design);

    std::string edit();  // makes one edit that is possible now, and says which
    size_t below(size_t count) { return m_random() % count; }

    // Rolling an input leaves timing to its caller, and so does its undo.
    void tell_timing_of_rolled_inputs();

private:
    using WANTED = std::function<bool(CDB_ATOM_NODE*)>;

    CDB_ATOM_NODE* any(const WANTED& is_wanted);
    CDB_ATOM_OTERM* any_driver(CDB_ATOM_NETLIST* netlist);
    CDB_ATOM_ITERM* any_data_input(bool is_connected);
    CDB_ATOM_ITERM* any_constant_input();
    std::vector<CDB_ATOM_ITERM*> some_data_loads(CDB_ATOM_OTERM* driver);

    // False when the edit is not possible on what was picked.
    bool relink_input();
    bool relink_clock();
    bool delete_input();
    bool change_source();
    bool change_clock();
    bool move_all_loads();
    bool duplicate();
    bool create_lut();
    bool create_register();
    bool delete_atom();
    bool roll_input();
    bool invert_input();
    bool change_mask();
    bool change_pulse_width();
    bool rotate_pin();
    bool break_up_pair();
    bool move_cell();
    bool leave_lab();
    bool enter_lab();
    bool set_cell_delay();
    bool set_delta();

    void connect(CDB_ATOM_OTERM* driver, CDB_ATOM_ITERM* iterm);
    void give_load_to(CDB_ATOM_OTERM* driver);
    void make_pairs();
    bool is_in_lab(CDB_ATOM_NODE* atom) const;
    void place(CDB_ATOM_NODE* atom);
    void put_into_slot(CDB_ATOM_NODE* atom);
    // Estimates delays around the atom after the change, and again after its undo.
    void with_new_delays(CDB_ATOM_NODE* atom, const std::function<void()>& change);

    KORA_AMU* m_amu;
    KORA_DESIGN* m_design;
    KORA_TDB_API* m_timing;
    std::mt19937 m_random;
    std::vector<std::pair<std::string, bool (KORA_RANDOM_EDITS::*)()>> m_edits;
    std::set<unsigned> m_rolled;  // ids of the atoms at both ends
};
