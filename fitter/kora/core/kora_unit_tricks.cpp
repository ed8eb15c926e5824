// The tester's commands that run tricks and retiming, and those that report.
#include "fitter/kora/core/kora_unit.h"
#include "fitter/kora/h/kora_apply.h"
#include "fitter/kora/h/kora_bdup.h"
#include "fitter/kora/h/kora_debug.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_hfs.h"
#include "fitter/kora/h/kora_mdup.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_rdup.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_res.h"
#include "fitter/kora/h/kora_retime.h"
#include "fitter/kora/h/kora_roller.h"
#include "fitter/kora/h/kora_strategy.h"
#include "fitter/kora/h/kora_tdb_api.h"

namespace {

// Reads tester commands from the rest of the line and runs optimisation tricks, retiming or timing
// reports with them. Passes over the whole design load clusters and update timing through
// prepare_pass, then build a trick and hand it to KORA_APPLY or KORA_HFS. The commands for one
// atom take that atom from the line and go straight to unit_apply. Tokens are consumed in order,
// so the sequence of nextToken calls is the syntax of a command. The methods share the timing
// graph behind m_tdb and the design that KORA_DESIGN::Get() returns.
constexpr int ANY_LUT_COUNT = -1;
constexpr int RDUP_CRIT_RANGE = 200;

// The default, move or dup, has no word of its own. An empty result means only that the word is
// unknown, and the caller decides what to do then.
std::optional<int> mode_of(const std::string& word) {
    if (word == "only_dup") return KORA_DUP_ONLY;
    if (word == "only_move") return KORA_MOVE_ONLY;
    return std::nullopt;
}

// The dup trick is fixed to duplication here, while run_dup takes its mode from the line. Any
// other word, the empty one included, gives null, which run_khd_test reports.
std::unique_ptr<KORA_SOLN_GENERATOR> make_tested_trick(const std::string& word) {
    if (word == "dup") return std::make_unique<KORA_MDUP>(KORA_DUP_ONLY, /*verbose=*/true);
    if (word == "resyn") return std::make_unique<KORA_RES>(ANY_LUT_COUNT, /*area=*/false);
    if (word == "roll") return std::make_unique<KORA_ROLLER>();
    return nullptr;
}

// What a cell has at this stage, unless a command took it away or made the cell without it; else null.
const char* find_lack(CDB_ATOM_NODE* cell) {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    if (design->m_strategy == KORA_PRE_APL_BLE) return nullptr;
    if (!cell->get_eplace_location(nullptr, nullptr)) return "location";
    // A cell needs a LAB only at the KORA_POST_QUENCH stage, and only if it drives something; one
    // without fanout passes without.
    const bool needs_lab = design->m_strategy == KORA_POST_QUENCH && cell->has_fanout();
    return needs_lab && design->GetAtomClusterID(cell, nullptr, nullptr) == -1 ? "LAB" : nullptr;
}

// Retiming puts new cells where old ones are, and can't do without. False: it has named one that is nowhere.
bool are_cells_placed(const std::vector<CDB_ATOM_NODE*>& atoms) {
    for (CDB_ATOM_NODE* atom : atoms) {
        // Atoms that are not BLEs are passed over, whatever they lack.
        const char* lack = atom->is_ble() ? find_lack(atom) : nullptr;
        if (!lack) continue;
        kora_msg_debug("Atom %s has no %s in run_retime", KORA_DESIGN::get_name(atom).c_str(), lack);
        return false;
    }
    return true;
}

}  // namespace

// A missing word and an unknown one both give move or dup, so a typing error does not stop the
// command: "only_dup" gives KORA_DUP_ONLY, but "dup" goes to ignore() and gives KORA_MOVE_OR_DUP.
int KORA_UNIT::nextTokenMode() {
    const std::string* word = nextToken();
    const std::optional<int> mode = word ? mode_of(*word) : KORA_MOVE_OR_DUP;
    if (!mode) ignore(*word);
    return mode.value_or(KORA_MOVE_OR_DUP);
}

// The rest of the line: "domain N", and with `mode` also "only_dup" and "only_move". False: N is no good.
bool KORA_UNIT::read_pass_options(int* mode, std::optional<TDC_INCR_WNS_DOMAIN>& domain) {
    while (const std::string* word = nextToken()) {
        if (*word == "domain") {
            const std::optional<int> clock = nextTokenInt();
            if (!clock) {
                kora_msg_debug("Bad domain in %s", m_tokens[0].c_str());
                return false;
            }
            // A negative number is accepted but sets nothing, so "domain -1" alone leaves the
            // optional empty and the callers pass a null domain.
            if (*clock >= 0) domain = TDC_INCR_WNS_DOMAIN{.id2 = *clock};
        } else if (mode && mode_of(*word)) {
            *mode = *mode_of(*word);
        } else {
            // With a null mode, as from run_bdup, "only_dup" and "only_move" end up here too.
            ignore(*word);
        }
    }
    return true;
}

// run_dup and run_bdup call this only after their options are read, so a bad domain ends them
// before clusters are loaded or timing is touched.
void KORA_UNIT::prepare_pass() {
    load_clusters();
    m_tdb->full_update_timing(/*reannotate=*/true);
}

void KORA_UNIT::run_dup() {
    int mode = KORA_MOVE_OR_DUP;
    std::optional<TDC_INCR_WNS_DOMAIN> domain;
    if (!read_pass_options(&mode, domain)) return;
    prepare_pass();
    KORA_MDUP trick(mode, /*verbose=*/true);
    // The pointer leads into the local optional, which outlives the call; null stands for no
    // domain given.
    KORA_APPLY().apply_crit_paths(&trick, domain ? &*domain : nullptr);
}

void KORA_UNIT::run_bdup() {
    std::optional<TDC_INCR_WNS_DOMAIN> domain;
    if (!read_pass_options(nullptr, domain)) return;
    prepare_pass();
    KORA_BDUP trick;
    KORA_APPLY().apply_crit_paths(&trick, domain ? &*domain : nullptr);
}

void KORA_UNIT::run_resyn() {
    prepare_pass();
    KORA_RES trick(ANY_LUT_COUNT, /*area=*/false);
    KORA_APPLY().apply_crit_paths(&trick, nullptr);
}

void KORA_UNIT::run_rdup() {
    prepare_pass();
    KORA_RDUP trick(nextTokenMode());
    KORA_APPLY().apply_tns(&trick, RDUP_CRIT_RANGE, /*max_iter=*/1, /*use_new=*/true);
}

void KORA_UNIT::run_hfs_rdup() {
    prepare_pass();
    m_tdb->show_fmax_crit_path("Before early rdup");
    KORA_HFS().run_hfs_rdup(/*strict=*/true);
    m_tdb->show_fmax_crit_path("After early rdup");
}

void KORA_UNIT::run_khd_test() {
    const std::string word = has_token() ? *nextToken() : "";
    // Timing is updated for an unknown word too, before the trick is looked up; only an empty or
    // absent word skips it.
    if (!word.empty()) m_tdb->full_update_timing(/*reannotate=*/true);
    if (const auto trick = make_tested_trick(word)) {
        KORA_APPLY().apply_khd_test(trick.get(), nextTokenIs("all"));
    } else {
        kora_msg_debug("Bad trick \"%s\" in run_khd_test, expected dup, resyn or roll", word.c_str());
    }
}

void KORA_UNIT::dup_one() {
    CDB_ATOM_NODE* atom = nextTokenAtom("dup_one");
    if (!atom) return;
    KORA_MDUP trick(nextTokenMode(), /*verbose=*/true);
    // For the zandor group no_check is true; resyn_one and roll_one pass false on every device.
    const bool no_check = dev_is_zandor_group(KORA_DESIGN::Get()->get_internal_family_enum());
    KORA_APPLY().unit_apply(&trick, atom, no_check);
}

void KORA_UNIT::resyn_one() {
    CDB_ATOM_NODE* atom = nextTokenAtom("resyn_one");
    if (!atom) return;
    // The word "area" directly after the atom turns on the flag that run_resyn leaves off.
    KORA_RES trick(ANY_LUT_COUNT, nextTokenIs("area"));
    KORA_APPLY().unit_apply(&trick, atom, /*no_check=*/false);
}

void KORA_UNIT::roll_one() {
    CDB_ATOM_NODE* atom = nextTokenAtom("roll_one");
    if (!atom) return;
    KORA_ROLLER trick;
    KORA_APPLY().unit_apply(&trick, atom, /*no_check=*/false);
}

void KORA_UNIT::run_retime() {
    if (!are_cells_placed(get_atoms())) return;
    // This does more than report: count_atom_types deletes the flagged nodes, so they are gone
    // before retiming starts.
    const auto show_counts = [this] {
        int combs = 0, ffs = 0;
        count_atom_types(combs, ffs);
        kora_msg_debug("COMBS: %-5d  FFS: %-5d", combs, ffs);
        m_tdb->show_endpoint_depth_histogram();
    };
    m_tdb->full_update_timing(/*reannotate=*/true);
    m_tdb->show_fmax_crit_path("Before retime");
    show_counts();

    // Retiming only asks it for the stage. With algorithms of its own it could make a second tester.
    KORA_STRATEGY strategy(KORA_DESIGN::Get()->m_strategy, KORA_STRATEGY::EMPTY);
    KORA_RETIME(&strategy, KORA_ALL_DOMAINS).Execute();

    show_counts();
    m_tdb->show_fmax_crit_path("After retime");
}

// Flagged nodes are deleted first so that they are not counted. Pointers to such atoms must not be
// used after this call. An atom that is neither kind adds to neither sum.
void KORA_UNIT::count_atom_types(int& combs, int& ffs) {
    KORA_DESIGN::Get()->m_atom_netlist->delete_flagged_nodes();
    combs = ffs = 0;
    for (const CDB_ATOM_NODE* atom : get_atoms()) {
        combs += atom->is_lcell_comb();
        ffs += atom->is_ff();
    }
}

// Belongs before the operation, with post_report after it. Only this half asks for a full update
// with reannotation.
void KORA_UNIT::pre_report() {
    m_tdb->full_update_timing(/*reannotate=*/true);
    m_tdb->show_fmax_crit_path("Pre unit operation");
    m_tdb->get_wns_map();
}

void KORA_UNIT::post_report() {
    m_tdb->show_fmax_crit_path("Post unit operation");
    m_tdb->get_wns_map();  // brings the timing graph up to date
}

void KORA_UNIT::show_graph() {
    m_tdb->full_update_timing(/*reannotate=*/true);
    m_tdb->show_graph();
}

void KORA_UNIT::dump_labs() {
    kora_dump_labs(/*with_slots=*/true);
}

void KORA_UNIT::run_sta_tcl_cmd() {
    m_tdb->run_sta_tcl_cmd(m_line);
}
