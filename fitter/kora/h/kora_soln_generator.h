#pragma once

#include <memory>
#include <vector>

// What a trick implements so that the apply engine can drive it: a generator says which drivers
// interest it and proposes solutions for them; a solution makes one change. The engine does the rest.

class CDB_ATOM_ITERM;
class CDB_ATOM_OTERM;
class KORA_APPLY;

// A critical driver that a trick agreed to work on. The engine fills the fields once it has the record.
class KORA_APPLY_DRIVER {
public:
    virtual ~KORA_APPLY_DRIVER() = default;
    virtual int get_rank() { return m_rank; }  // drivers of lower rank come first

    CDB_ATOM_OTERM* m_oterm = nullptr;
    CDB_ATOM_ITERM* m_iterm = nullptr;  // the critical input; null in a post-DFS pass
    int m_rank = 0;                     // in the order of visits
};

// One proposed change. The engine fills the fields once it has the solution, and destroys it when it
// was tried or another one was accepted; the driver's record may be gone before that.
class KORA_APPLY_SOLN {
public:
    virtual ~KORA_APPLY_SOLN() = default;

    virtual const char* name() = 0;  // for the trial lines; "ROLL" gets none
    virtual int lab_to_legalize() { return -1; }
    virtual int get_area() { return 0; }    // negative: the design shrinks, which counts as a gain
    virtual int get_margin() { return 0; }  // expected, in ps; in a batch the largest is tried first
    virtual int get_rank() { return 0; }
    virtual std::vector<int> get_aux_legalize_labs() { return {}; }  // must be legal as they are

    // Makes the change through the edit layer. False: it failed, and the engine undoes what was done.
    virtual bool implement() = 0;
    virtual void commit() {}  // the change is accepted; the engine's marker still lives

    CDB_ATOM_OTERM* m_oterm = nullptr;  // the driver
    CDB_ATOM_ITERM* m_iterm = nullptr;  // the critical input, whose timing judges the change
    KORA_APPLY* m_apply = nullptr;
    int m_gen_lab = -1;  // the driver's LAB before the change
};

using KORA_APPLY_SOLNS = std::vector<std::unique_ptr<KORA_APPLY_SOLN>>;

// A trick. It belongs to whoever made it, and may serve several passes in turn.
class KORA_SOLN_GENERATOR {
public:
    virtual ~KORA_SOLN_GENERATOR() = default;

    virtual bool neutral_ok() { return false; }        // an unchanged cost of the critical input is a gain
    virtual bool always_mark() { return true; }        // false: a driver that gained may be visited again
    virtual bool use_local_margin() { return false; }  // a higher margin of the critical input is a gain

    // Appends the solutions for a driver that visit_driver gave.
    virtual void generate_solutions(KORA_APPLY* apply, KORA_APPLY_DRIVER* driver, KORA_APPLY_SOLNS& out) = 0;
    // Null: the driver is of no interest.
    virtual std::unique_ptr<KORA_APPLY_DRIVER> visit_driver(KORA_APPLY*, CDB_ATOM_OTERM*, CDB_ATOM_ITERM*) {
        return std::make_unique<KORA_APPLY_DRIVER>();
    }

    int m_min_gain = 0;    // ps that the critical input's margin must rise; 0: no demand
    bool m_greedy = true;  // false: the solutions of all drivers are gathered, and tried best first
    int m_max_passes = 0;  // changes accepted in one run of passes; 0: no limit
};
