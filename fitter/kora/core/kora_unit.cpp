// Life of the tester, its commands, and the words of a line.
#include "fitter/kora/core/kora_unit.h"

#include <cerrno>
#include <cmath>
#include <cstdlib>

#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/h/kora_words.h"
#include "host/common/cfg.h"
#include "host/common/fio.h"
#include "host/common/hdb.h"
#include "host/fitter/kora_labmgr_interface.h"

namespace {

// Bits, so that one command can carry several: dup_one has NO_MARKER and THEN_REPORT, 2 | 1 = 3.
enum COMMAND_FLAGS {
    PLAIN = 0,
    THEN_REPORT = 1,
    NO_MARKER = 2,  // it needs the change tree to itself
};

KORA_STRATEGY_TYPE read_stage() {
    const std::string name = cfg_get_value("kora_stgy", "");
    if (name == "kora_pre_apl") return KORA_PRE_APL_BLE;
    return name == "kora_apl_ble" ? KORA_POST_APL_BLE : KORA_POST_QUENCH;
}

// Under a marker, deleted atoms stay in the netlist for a while.
bool is_there(CDB_ATOM_NODE* atom) {
    return atom && !KORA_AMU::Get()->is_deleted_node(atom);
}

// The script takes the place of the whole flow, so its user must hear that nothing was done.
void warn_unreadable(const std::string& script_file) {
    MSG_W message(nullptr);
    message.fill_args("Can't read the script %1!s!, and nothing runs in its place/KORA_UNREADABLE_SCRIPT",
                      script_file.c_str());
    message.post();
}

}  // namespace

struct KORA_UNIT::COMMAND {
    const char* word;
    void (KORA_UNIT::*run)();
    int flags = PLAIN;
};

// Each with its arguments. A NODE is one of the timing graph, such as "f|dataa".
const KORA_UNIT::COMMAND* KORA_UNIT::find_command(const std::string& word) {
    // The table is built once and lives to the end of the program, so the pointer handed out stays
    // valid. The word must match a row exactly.
    static const COMMAND COMMANDS[] = {
        {"run_dup", &KORA_UNIT::run_dup, NO_MARKER},    // [only_dup|only_move] [domain CLOCK]
        {"run_bdup", &KORA_UNIT::run_bdup, NO_MARKER},  // [domain CLOCK]
        {"run_resyn", &KORA_UNIT::run_resyn, NO_MARKER},
        {"run_rdup", &KORA_UNIT::run_rdup, NO_MARKER},  // [only_dup|only_move]
        {"run_hfs_rdup", &KORA_UNIT::run_hfs_rdup},
        {"run_khd_test", &KORA_UNIT::run_khd_test, NO_MARKER},      // dup|resyn|roll [all]
        {"dup_one", &KORA_UNIT::dup_one, NO_MARKER | THEN_REPORT},  // ATOM [only_dup|only_move]
        {"undup", &KORA_UNIT::undup, THEN_REPORT},                  // ATOM HEIR_OF_ITS_LOADS
        {"dup_undup", &KORA_UNIT::dup_undup},                       // ATOM [COUNT]
        {"run_retime", &KORA_UNIT::run_retime},
        {"tim_dup", &KORA_UNIT::dup_one, NO_MARKER},                    // as dup_one
        {"tim_undup", &KORA_UNIT::undup},                               // as undup
        {"tim_connect", &KORA_UNIT::connect},                           // OUTPUT_NODE INPUT_NODE
        {"tim_disconnect", &KORA_UNIT::disconnect},                     // INPUT_NODE
        {"resyn_one", &KORA_UNIT::resyn_one, NO_MARKER | THEN_REPORT},  // ATOM [area]
        {"roll_one", &KORA_UNIT::roll_one, NO_MARKER | THEN_REPORT},    // ATOM
        {"reg_chain", &KORA_UNIT::reg_chain},                           // REGISTER [COUNT]
        {"marker", &KORA_UNIT::marker},                                 // get|goto|free
        {"check_legal_lab", &KORA_UNIT::check_legal_lab},               // LAB
        {"set_loc", &KORA_UNIT::set_loc},                               // X Y ATOM
        {"assign_gid", &KORA_UNIT::assign_gid},
        {"anno_ff", &KORA_UNIT::anno_ff},                          // DELAY NODE
        {"create_lab_database", &KORA_UNIT::create_lab_database},  // COUNT
        {"add_atom_to_lab", &KORA_UNIT::add_atom_to_lab},          // ATOM LAB [ALE FRAGMENT]
        {"add_atom_to_lab_loc", &KORA_UNIT::add_atom_to_lab_loc},  // ATOM X Y [ALE FRAGMENT]
        {"load_clusters", &KORA_UNIT::load_clusters},
        {"load_fdi", &KORA_UNIT::load_fdi},  // FILE of X1 Y1 X2 Y2 DELAY
        {"dump_locs", &KORA_UNIT::dump_locs},
        {"load_locs", &KORA_UNIT::load_locs},      // FILE of X Y ATOM
        {"set_lutmask", &KORA_UNIT::set_lutmask},  // MASK ATOM
        {"show_graph", &KORA_UNIT::show_graph},
        {"dump_labs", &KORA_UNIT::dump_labs},
        {"pre_report", &KORA_UNIT::pre_report},
        {"post_report", &KORA_UNIT::post_report},
        {"annotate_ic_delays", &KORA_UNIT::annotate_ic_delays},  // ATOM
        {"report_timing", &KORA_UNIT::run_sta_tcl_cmd},
        {"check_ble_placement", &KORA_UNIT::check_ble_placement_cmd},
    };
    for (const COMMAND& command : COMMANDS) {
        if (word == command.word) return &command;
    }
    return nullptr;
}

bool KORA_UNIT::s_is_enabled = false;

KORA_UNIT::KORA_UNIT(KORA_STRATEGY* strategy, const std::string& script_file)
    : KORA_ALGORITHM_BASE("Unit Tester", strategy, KORA_ALL_DOMAINS), m_script_file(script_file) {
    kora_require(!s_is_enabled, "!s_is_enabled");
    s_is_enabled = true;  // before the first delays are estimated
    // With a strategy the design view and the edit layer exist already and are not the tester's to
    // delete. m_tdb can be read only after this step, as it comes from the design view.
    if (!strategy) {
        KORA_DESIGN::Init(read_stage());
        KORA_AMU::Init();
    }
    m_tdb = KORA_DESIGN::Get()->m_tdb_api;
}

KORA_UNIT::~KORA_UNIT() {
    // A marker that the script left held is freed first, since its change tree is reached through
    // KORA_AMU, which may be deleted below.
    if (m_marker) KORA_AMU::Get()->ctree()->free_marker(m_marker);
    kora_require(s_is_enabled, "s_is_enabled");
    s_is_enabled = false;
    if (m_stgy) return;
    KORA_DESIGN::Delete();
    KORA_AMU::Delete();
}

int KORA_UNIT::Run() {
    if (m_script_file.empty()) return 1;
    std::FILE* file = FIO_FILE_SYSTEM::fopen(m_script_file, "r");
    if (!file) {
        warn_unreadable(m_script_file);
        return 1;
    }
    // fgets takes at most 1023 characters at a time, so a line of 1500 runs as two commands, of
    // 1023 and 477 characters.
    char piece[1024];  // what a line has beyond this is the next command
    while (std::fgets(piece, sizeof piece, file)) {
        std::string line = piece;
        if (line.ends_with('\n')) line.pop_back();
        run_cmd(line);
    }
    // fgets answers null at the end of the file and on a read error alike; ferror tells them
    // apart. Lines read before an error have already run.
    if (std::ferror(file)) warn_unreadable(m_script_file);
    std::fclose(file);
    m_tdb->show_fmax("Kora-Post");
    return 1;
}

// Sets up the state that the commands share: m_tokens holds the words and m_token_idx the next one
// to read. The command's method then reads its own arguments through the nextToken family, so the
// order of those calls is the order of the words in the script.
void KORA_UNIT::run_cmd(const std::string& line) {
    kora_msg_debug("CMD: %s", line.c_str());
    m_line = line;
    m_tokens = kora_split(line, " ");
    m_token_idx = 0;
    const std::string* word = nextToken();
    if (!word) return;

    const COMMAND* command = find_command(*word);
    if (!command) {
        kora_msg_debug("Unrecognized command: %s", word->c_str());
    } else if (m_marker && (command->flags & NO_MARKER)) {
        kora_msg_debug("Cannot run %s while a marker is held", command->word);
    } else {
        (this->*command->run)();
        m_tdb->update_timing_graph();  // in taint mode it still holds nodes of atoms that are gone
        // The commands return nothing, so the report also follows one that stopped at a bad
        // argument.
        if (command->flags & THEN_REPORT) post_report();
    }
}

const std::string* KORA_UNIT::nextToken() {
    // The pointer leads into m_tokens and lasts until the next line replaces them.
    return has_token() ? &m_tokens[m_token_idx++] : nullptr;
}

// The word is used up even when it is another one, so the following read starts behind it. A
// missing word answers false without a message.
bool KORA_UNIT::nextTokenIs(const char* word) {
    const std::string* token = nextToken();
    if (token && *token != word) ignore(*token);
    return token && *token == word;
}

void KORA_UNIT::ignore(const std::string& word) const {
    kora_msg_debug("Ignored word %s in %s", word.c_str(), m_tokens[0].c_str());
}

bool KORA_UNIT::is_in_range(double number) {
    // Asked this way round, a NaN, which strtod makes of "nan", fails the comparison and is
    // refused too.
    if (std::abs(number) <= MAX_NUMBER) return true;
    kora_msg_debug("Number %.10g is out of range, expected -%d to %d", number, MAX_NUMBER, MAX_NUMBER);
    return false;
}

std::optional<int> KORA_UNIT::nextTokenInt() {
    const std::string* token = nextToken();
    if (!token) return std::nullopt;
    // On overflow strtol gives the largest or smallest long, which is still far beyond MAX_NUMBER,
    // so the range test catches it. The test must come before the cast to int, which could cut a
    // large value down to a plausible one.
    const long value = std::strtol(token->c_str(), nullptr, 10);
    return is_in_range(double(value)) ? std::optional(int(value)) : std::nullopt;
}

std::optional<int> KORA_UNIT::nextTokenIntOr(int if_missing) {
    // The default stands in only for a missing word. One that is present but out of range gives
    // none, so that the caller can refuse it.
    return has_token() ? nextTokenInt() : if_missing;
}

std::optional<unsigned long> KORA_UNIT::nextTokenLong() {
    const std::string* token = nextToken();
    if (!token) return std::nullopt;
    // The largest unsigned long is both a valid value and strtoul's answer to an overflow, so
    // errno decides and must be cleared first. Base 0 takes the notation from the prefix: 0x10 is
    // 16, 010 is 8 and 10 is 10.
    errno = 0;
    const unsigned long value = std::strtoul(token->c_str(), nullptr, 0);
    if (errno != ERANGE) return value;
    kora_msg_debug("Number %s is out of range, expected 64 bits", token->c_str());
    return std::nullopt;
}

std::optional<float> KORA_UNIT::nextTokenFloat() {
    const std::string* token = nextToken();
    if (!token) return std::nullopt;
    const double value = std::strtod(token->c_str(), nullptr);
    return is_in_range(value) ? std::optional(float(value)) : std::nullopt;
}

CDB_ATOM_NODE* KORA_UNIT::nextTokenAtom(const char* command) {
    const std::string* name = nextToken();
    if (CDB_ATOM_NODE* atom = name ? find_atom(*name) : nullptr) return atom;
    if (name) kora_msg_debug("No atom is named %s", name->c_str());
    kora_msg_debug("Atom not found in %s", command);
    return nullptr;
}

TDB_NODE* KORA_UNIT::nextTokenNode() {
    const std::string* name = nextToken();
    TDB_NODE* node = name ? find_node(*name) : nullptr;
    if (name && !node) kora_msg_debug("No timing node is named %s", name->c_str());
    return node;
}

CDB_ATOM_ITERM* KORA_UNIT::nextTokenIterm() {
    const TDB_NODE* node = nextTokenNode();
    return node ? node->get_iterm() : nullptr;
}

CDB_ATOM_OTERM* KORA_UNIT::nextTokenOterm() {
    const TDB_NODE* node = nextTokenNode();
    return node ? node->get_oterm() : nullptr;
}

CDB_ATOM_NODE* KORA_UNIT::find_atom(const std::string& name) {
    // The old map is tried first, as making it walks the whole netlist. After a miss it is made
    // anew, which brings in atoms created since; a name that does not exist costs that walk on
    // each call.
    if (CDB_ATOM_NODE* atom = find_mapped_atom(name)) return atom;
    m_atom_names = get_atom_name_map();
    return find_mapped_atom(name);
}

CDB_ATOM_NODE* KORA_UNIT::find_mapped_atom(const std::string& name) const {
    const auto found = m_atom_names.find(name);
    if (found == m_atom_names.end()) return nullptr;
    // The map holds ids and not pointers, so an entry may outlast its atom without leaving a
    // dangling pointer. An atom that is gone counts as a miss.
    CDB_ATOM_NODE* atom = KORA_DESIGN::Get()->m_atom_netlist->find_atom(found->second);
    return is_there(atom) ? atom : nullptr;
}

std::vector<CDB_ATOM_NODE*> KORA_UNIT::get_atoms() {
    std::vector<CDB_ATOM_NODE*> atoms;
    for (CDB_ATOM_NODE* atom : KORA_DESIGN::Get()->m_atom_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (is_there(atom)) atoms.push_back(atom);
    }
    return atoms;
}

KORA_UNIT::ATOM_NAMES KORA_UNIT::get_atom_name_map() {
    ATOM_NAMES names;
    // emplace leaves an existing entry alone, so of atoms with the same short name the first in
    // netlist order wins.
    for (const CDB_ATOM_NODE* atom : get_atoms())
        names.emplace(atom->get_instance_name()->get_short_hpath(0), atom->get_id());
    return names;
}

TDB_NODE* KORA_UNIT::find_node(const std::string& name) const {
    const TDB_NETLIST* graph = m_tdb->m_tdb_netlist;
    // A plain search through the ids. An id may have no node, and a node may outlast its atom, so
    // both are tested before a node is handed out.
    for (unsigned id = 0; id < graph->get_node_count(); ++id) {
        TDB_NODE* node = graph->get_node(id);
        if (node && node->get_string_name(0) == name && is_there(node->get_cell()->get_atom())) return node;
    }
    return nullptr;
}

int KORA_UNIT::find_lab_at_loc(int x, int y) {
    KORA_LABMGR_INTERFACE* labs = KORA_DESIGN::Get()->m_lab_mgr;
    for (int lab = 0; lab < labs->num_labs(); ++lab) {
        float lab_x = 0, lab_y = 0;
        // The casts drop the fraction, so a LAB at 12.5, 7.0 is found by 12 and 7. Of several that
        // match, the lowest number wins.
        if (labs->get_lab_location(lab, &lab_x, &lab_y, nullptr) && int(lab_x) == x && int(lab_y) == y)
            return lab;
    }
    return -1;
}
