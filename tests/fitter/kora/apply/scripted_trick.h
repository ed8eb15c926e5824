#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "fitter/kora/h/kora_apply.h"
#include "host/fitter/fitter_placement_check.h"
#include "host/samples/atom_design.h"
#include "tests/fitter/kora/support/kora_session.h"

// Paths whose slacks a test chooses to the picosecond. Path i leads from the register "a<i>" through the
// lookup table "f<i>" to the register "q<i>". All have one clock, except those given as `on_other_clock`.
class PATHS {
public:
    explicit PATHS(const std::vector<int>& slacks, const std::vector<int>& on_other_clock = {});
    ~PATHS();  // fails the test when the placement is broken

    CDB_ATOM_NODE* atom(const std::string& name) const;  // null once it is deleted
    CDB_ATOM_OTERM* output(const std::string& name) const { return atom(name)->get_own_oterm(); }
    CDB_ATOM_ITERM* end(int path) const;
    int slack(int path) const;
    void speed_up(int path, int ps);  // an edit that can be undone
    void remove(int path);            // likewise: deletes the table and the register behind it

    ATOM_DESIGN design;
    std::unique_ptr<KORA_SESSION> session;

private:
    std::map<std::string, unsigned> m_ids;
    std::optional<FITTER_PLACEMENT_CHECK> m_placement;
};

// What a scripted solution does and claims.
struct PROPOSAL {
    std::string name = "S";
    std::map<int, int> gains = {};  // ps by path
    int margin = 0;
    int area = 0;
    int lab = -1;
    std::vector<int> aux_labs = {};
    std::function<bool()> also = [] { return true; };  // after the gains; its answer is that of `implement`
    std::function<void()> on_commit = [] {};
};

// A trick that makes the proposals it is given for each driver, and notes what the engine asks of it.
class SCRIPTED_TRICK : public KORA_SOLN_GENERATOR {
public:
    explicit SCRIPTED_TRICK(PATHS& paths) : m_paths(paths) {}

    bool neutral_ok() override { return is_neutral_ok; }
    bool always_mark() override { return marks_always; }
    bool use_local_margin() override { return uses_margin; }
    std::unique_ptr<KORA_APPLY_DRIVER> visit_driver(KORA_APPLY*, CDB_ATOM_OTERM* oterm,
                                                    CDB_ATOM_ITERM*) override;
    void generate_solutions(KORA_APPLY*, KORA_APPLY_DRIVER* driver, KORA_APPLY_SOLNS& out) override;

    std::map<std::string, std::vector<PROPOSAL>> proposals;  // by the driver's name
    std::map<std::string, int> ranks;  // of drivers that don't go by the order of visits
    bool is_neutral_ok = false;
    bool marks_always = true;
    bool uses_margin = false;

    // Names, each followed by a blank; a solution that was committed has a "+" before the blank.
    std::string visited;
    std::string tried;

private:
    class SOLN;

    PATHS& m_paths;
};
