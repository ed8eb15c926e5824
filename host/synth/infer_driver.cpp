/*
 * Loads the inference library and runs its three inferencers over one hierarchy block. `open` has
 * to succeed first, as all calls into the library go through the table of functions that it fills.
 * The inferencers put their finds into one shared list of candidates; the library then decides on
 * them, converts them, and what is left over is dealt with last. Messages are held back until the
 * netlist has been swept, and then decide the result together with the errors posted on the way.
 */
#include "host/synth/infer_driver.h"

#include <dlfcn.h>

#include <memory>

#include "host/common/cmp.h"
#include "host/common/msg.h"
#include "host/common/msg_errors.h"
#include "host/gates/cdb_sgate_netlist.h"
#include "host/synth/rtl_family_info.h"
#include "host/synth/ssc_timing.h"

namespace {

using CANDIDATES = std::vector<OPT_RAM_BLOCK_CANDIDATE*>;
using MESSAGES = std::list<MSG_POST*>;
using SLACKS = std::map<CDB_SGATE_ITERM*, SSC_ITERM_TIMING_INFO>;

// What `libmemfold` exports.
struct FUNCTIONS {
    // The types have to agree with the mangled names that are looked up below. The mangled names
    // carry the parameters, but nothing compares them with these declarations.
    OPT_RAM_AI* (*create_ram_inferencer)();
    OPT_ROM_AI* (*create_rom_inferencer)();
    OPT_SHIFT_REG_AI* (*create_shift_reg_inferencer)();
    void (*decide_candidates)(CANDIDATES&, CDB_SGATE_NETLIST*, RTL_FAMILY_INFO*, CMP_FACADE*,
                              std::list<CDB_SGATE_HIERARCHY*>*, bool, HDB_INSTANCE_NAME*,
                              CDB_SGATE_HIERARCHY*);
    void (*convert_candidates)(CANDIDATES&);
    void (*report_uninferred_rams)(MESSAGES&);
};

// The loaded library, one a process.
void* s_library = nullptr;
// Points into the library, so it is good only while that stays loaded; `close` empties it.
FUNCTIONS s_functions;

// opt_decide_candidates_to_infer_resource_aware, with its eight parameters.
constexpr const char* DECIDE_CANDIDATES =
    "_Z45opt_decide_candidates_to_infer_resource_aware"
    "RSt6vectorIP23OPT_RAM_BLOCK_CANDIDATESaIS1_EE"
    "P17CDB_SGATE_NETLISTP15RTL_FAMILY_INFOP10CMP_FACADE"
    "PNSt7__cxx114listIP19CDB_SGATE_HIERARCHYSaISE_EEE"
    "bP17HDB_INSTANCE_NAMESE_";

template <class FUNCTION>
bool look_up(const char* symbol, FUNCTION*& function) {
    // `dlsym` gives an untyped address, and the cast takes the type of the field on trust.
    function = reinterpret_cast<FUNCTION*>(dlsym(s_library, symbol));
    return function != nullptr;
}

// Stops at the first missing symbol, which is then the one that `dlerror` names.
bool look_up_functions() {
    return look_up("_Z27infer_create_ram_inferencerv", s_functions.create_ram_inferencer) &&
           look_up("_Z27infer_create_rom_inferencerv", s_functions.create_rom_inferencer) &&
           look_up("_Z33infer_create_shift_reg_inferencerv", s_functions.create_shift_reg_inferencer) &&
           look_up(DECIDE_CANDIDATES, s_functions.decide_candidates) &&
           look_up("_Z22opt_convert_candidatesRSt6vectorIP23OPT_RAM_BLOCK_CANDIDATESaIS1_EE",
                   s_functions.convert_candidates) &&
           look_up("_Z26opt_report_uninferred_ramsRNSt7__cxx114listIP8MSG_POSTSaIS2_EEE",
                   s_functions.report_uninferred_rams);
}

// Empties the list as well, so that no pointer to a deleted message stays behind in a list that
// lives on.
void delete_messages(MESSAGES& messages) {
    for (MSG_POST* message : messages) delete message;
    messages.clear();
}

bool takes_shift_registers(DEV_FAMILY_ENUM family) {
    return family == DEV_FAMILY_ZANDOR || family == DEV_FAMILY_TESKA || family == DEV_FAMILY_MORPA;
}

}  // namespace

bool SYNTH_INFER_LIB::open(const std::string& path, std::string* error) {
    // An earlier library goes first, so a failed `open` leaves none loaded rather than the old
    // one.
    close();
    // RTLD_NOW makes an unresolved symbol fail here instead of at some later call; RTLD_LOCAL
    // keeps the library's symbols from those loaded after it.
    s_library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (s_library && look_up_functions()) return true;
    // Has to be fetched before `close`, whose `dlclose` may replace the text. Null means that the
    // loader has nothing to say, and the path is given instead.
    const char* reason = dlerror();
    if (error) *error = reason ? reason : path;
    close();
    return false;
}

void SYNTH_INFER_LIB::close() {
    if (s_library) dlclose(s_library);
    s_library = nullptr;
    s_functions = {};
}

bool synth_infer_memories(BASEX_ELABORATE_INFO* elab_info, CDB_SGATE_NETLIST* netlist, CMP_FACADE* facade,
                          CDB_SGATE_HIERARCHY* hierarchy, RTL_FAMILY_INFO* family) {
    if (!s_library) MSG_INTERNAL_ERROR::report("s_library", "SYNTH");
    const unsigned errors_before = msg_get_error_count();

    // Candidates point at all of these until they are converted.
    MESSAGES messages;
    // Declared before the inferencers, so it is destroyed after them and the map outlives all that
    // may still point to it.
    std::unique_ptr<SLACKS> slacks;
    const std::unique_ptr<OPT_RAM_AI> ram(s_functions.create_ram_inferencer());
    const std::unique_ptr<OPT_ROM_AI> rom(s_functions.create_rom_inferencer());
    const std::unique_ptr<OPT_SHIFT_REG_AI> shift_reg(s_functions.create_shift_reg_inferencer());
    CANDIDATES candidates;
    // One list for all three, so that the decision below weighs RAMs, ROMs and shift registers
    // against each other.
    ram->set_vec_of_block_ram_candidates(&candidates);
    rom->set_vec_of_block_ram_candidates(&candidates);
    shift_reg->set_vec_of_block_ram_candidates(&candidates);

    // ROMs come first: they would pass for RAMs.
    ram->find_sync_ram(elab_info, netlist, facade, hierarchy, family);
    rom->infer_rom(elab_info, netlist, facade, hierarchy, family, &messages);
    if (family->has_sync_rams()) {
        ram->infer_ram_blocks(elab_info, netlist, facade, hierarchy, family, &messages, false);
    }

    // The slacks go from hand to hand, so that the netlist is analysed once. The last may replace them.
    int worst_slack = 0;
    SLACKS* rom_slacks = rom->get_timing_info(&worst_slack);
    // The ROM inferencer has to let go of the map: the next one may delete it, and this pointer
    // would then dangle.
    rom->set_timing_info(nullptr, 0);
    shift_reg->set_timing_info(rom_slacks, worst_slack);
    if (takes_shift_registers(facade->get_family())) {
        shift_reg->recognize_shift_registers(elab_info, netlist, facade, hierarchy, family, &messages, true,
                                             false);
    }
    // Asked for again instead of reusing `rom_slacks`, which may be gone by now. From here on the
    // map is owned by this function, also for families that skipped the recognition.
    slacks.reset(shift_reg->get_timing_info(&worst_slack));

    s_functions.decide_candidates(candidates, netlist, family, facade, nullptr, false, nullptr, hierarchy);
    s_functions.convert_candidates(candidates);
    // Only now is it known which RAMs were refused: conversion refuses some, too.
    s_functions.report_uninferred_rams(*ram->get_uninferred_ram_msg_list());
    delete_messages(*ram->get_uninferred_ram_msg_list());

    // These two take what conversion left behind, so they can't run before it.
    rom->convert_uninferred_rom(elab_info, netlist, facade, hierarchy, family);
    const bool is_complete = ram->convert_ram_nodes(elab_info, netlist, facade, hierarchy, family, false);

    netlist->prepare_for_use();
    netlist->sweep();
    // Has to come before the count is compared: with 2 errors before and one held in this list,
    // the count becomes 3 and the result is false, even if each RAM found its place.
    for (const MSG_POST* message : messages) message->post();
    delete_messages(messages);
    return is_complete && msg_get_error_count() == errors_before;
}

bool sutil_in_hybrid_flow() {
    return false;
}
