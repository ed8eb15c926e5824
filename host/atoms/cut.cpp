/*
 * Answers questions about DSP, memory and lookup table atoms, and lists their settings by name.
 * Most answers are integers that get_number() takes from the atom's typed parameters, where a
 * missing entry reads as 0; the enums and flags here are laid out so that 0 is also the neutral
 * value. A setter must write under the same type and id that its getter reads.
 * get_parameter_list() picks a helper by the kind of atom, and the helpers build on these getters
 * and leave out most settings that are neutral.
 */
#include "host/atoms/cut.h"

#include "host/atoms/cdb_atom_kind.h"
#include "host/atoms/cdb_atom_netlist.h"
#include "host/atoms/cdb_atom_parameters.h"
#include "host/atoms/cdb_lutmask.h"
#include "host/common/hdb.h"
#include "ktl/ktl_bool_vector.h"

using PARAMETERS = CDB_ATOM_PARAMETERS;

const char* const WYS_DV_LCELL_LUT_MASK = "lut_mask";

// Ids under MAC_SETTING only; they may repeat numbers used under other types, since the type is
// part of the key.
enum MAC_SETTING_ID : int { CLEAR_TYPE, BASIC_MODE, CHAINOUT_ADDER, CHAINOUT_ACCUM };

// 0 when nothing was set.
static int get_number(const CDB_ATOM_NODE* atom, PARAMETERS::TYPE type, int id) {
    const PARAMETERS* parameters = atom->get_parameters();
    const int* value = parameters ? parameters->get<int>(type, id) : nullptr;
    // A stored 0 and a missing entry look alike to callers. That suits clocks, where
    // CDB_MAC_CLK_NONE is 0, and flags, where 0 is off.
    return value ? *value : 0;
}

int CUT_MAC_UNIFIED_UTIL::get_input_port_width(const CDB_ATOM_NODE* mac, DB_INPUT_PORT_TYPE port) const {
    const auto* slots = mac->get_kind().find(port);
    return slots ? slots->width : 0;
}

int CUT_MAC_UNIFIED_UTIL::get_output_port_width(const CDB_ATOM_NODE* mac, DB_OUTPUT_PORT_TYPE port) const {
    const auto* slots = mac->get_kind().find(port);
    return slots ? slots->width : 0;
}

// Where the clock of an input register or of an inner pipeline is stored.
static std::pair<PARAMETERS::TYPE, int> get_input_clock_key(DB_INPUT_PORT_TYPE port, int level) {
    // Only level 0 has a clock for each port. The inner pipelines have one for the whole block, so
    // the port is ignored there, and setting level 1 through one port changes it for all. Level 1
    // gives id 179, and any level but 0 and 1 gives 180; both can also be reached through
    // CGA_INTERFACE::get_enum_data().
    if (level == 0) return {PARAMETERS::MAC_INPUT_CLOCK, port};
    return {PARAMETERS::ENUM, level == 1 ? CGA_MAC_FIRST_PIPELINE : CGA_MAC_SECOND_PIPELINE};
}

CDB_MAC_CLK_ENUM CUT_MAC_UNIFIED_UTIL::get_input_port_clock(const CDB_ATOM_NODE* mac, DB_INPUT_PORT_TYPE port,
                                                            int level) const {
    const auto [type, id] = get_input_clock_key(port, level);
    return CDB_MAC_CLK_ENUM(get_number(mac, type, id));
}

bool CUT_MAC_UNIFIED_UTIL::is_input_port_registered(const CDB_ATOM_NODE* mac, DB_INPUT_PORT_TYPE port,
                                                    int level) const {
    return get_input_port_clock(mac, port, level) != CDB_MAC_CLK_NONE;
}

void CUT_MAC_UNIFIED_UTIL::set_input_port_clock(CDB_ATOM_NODE* mac, DB_INPUT_PORT_TYPE port,
                                                CDB_MAC_CLK_ENUM clock, int level) {
    const auto [type, id] = get_input_clock_key(port, level);
    mac->get_or_make_parameters().set(type, id, int(clock));
}

CDB_MAC_CLK_ENUM CUT_MAC_UNIFIED_UTIL::get_output_port_clock(const CDB_ATOM_NODE* mac,
                                                             DB_OUTPUT_PORT_TYPE port) const {
    // Outputs have a type of their own, so an input and an output port with the same number do not
    // share an entry.
    return CDB_MAC_CLK_ENUM(get_number(mac, PARAMETERS::MAC_OUTPUT_CLOCK, port));
}

bool CUT_MAC_UNIFIED_UTIL::is_output_port_registered(const CDB_ATOM_NODE* mac,
                                                     DB_OUTPUT_PORT_TYPE port) const {
    return get_output_port_clock(mac, port) != CDB_MAC_CLK_NONE;
}

void CUT_MAC_UNIFIED_UTIL::set_output_port_clock(CDB_ATOM_NODE* mac, DB_OUTPUT_PORT_TYPE port,
                                                 CDB_MAC_CLK_ENUM clock) {
    mac->get_or_make_parameters().set(PARAMETERS::MAC_OUTPUT_CLOCK, port, int(clock));
}

int CUT_MAC_UNIFIED_UTIL::get_clear_type(const CDB_ATOM_NODE* mac) const {
    return get_number(mac, PARAMETERS::MAC_SETTING, CLEAR_TYPE);
}

void CUT_MAC_UNIFIED_UTIL::set_clear_type(CDB_ATOM_NODE* mac, int type) {
    mac->get_or_make_parameters().set(PARAMETERS::MAC_SETTING, CLEAR_TYPE, type);
}

int CUT_MAC_UNIFIED_UTIL::get_basic_mode(const CDB_ATOM_NODE* mac) const {
    return get_number(mac, PARAMETERS::MAC_SETTING, BASIC_MODE);
}

void CUT_MAC_UNIFIED_UTIL::set_basic_mode(CDB_ATOM_NODE* mac, int mode) {
    mac->get_or_make_parameters().set(PARAMETERS::MAC_SETTING, BASIC_MODE, mode);
}

bool CUT_MAC_UNIFIED_UTIL::is_chainout_adder_used(const CDB_ATOM_NODE* mac) const {
    return get_number(mac, PARAMETERS::MAC_SETTING, CHAINOUT_ADDER);
}

bool CUT_MAC_UNIFIED_UTIL::is_chainout_accum_used(const CDB_ATOM_NODE* mac) const {
    return get_number(mac, PARAMETERS::MAC_SETTING, CHAINOUT_ACCUM);
}

void CUT_MAC_UNIFIED_UTIL::set_chainout(CDB_ATOM_NODE* mac, bool adder, bool accum) {
    // Both flags are written on each call; to change one, pass the present value of the other.
    mac->get_or_make_parameters().set(PARAMETERS::MAC_SETTING, CHAINOUT_ADDER, int(adder));
    mac->get_or_make_parameters().set(PARAMETERS::MAC_SETTING, CHAINOUT_ACCUM, int(accum));
}

std::string CUT_RAM_UTIL::get_logical_name(const CDB_ATOM_NODE* lutram) {
    unsigned id = 0;
    if (!cga_current_interface()->get_iname_data(lutram, CGA_LUTRAM_LOGICAL_NAME, &id)) return "";
    // The atom holds only the id of the name, so the lookup can fail even when an id was set; that
    // too gives an empty string.
    const HDB_INSTANCE_NAME* name = HDB_NAME_MGR::find_iname(id);
    return name ? name->get_hpath_to_root() : "";
}

std::string CUT_RAM_UTIL::get_mif_filename(const CDB_ATOM_NODE* lutram) {
    std::string name;
    cga_current_interface()->get_string_data(lutram, CGA_LUTRAM_INIT_FILE, &name);
    return name;
}

int CUT_RAM_UTIL::get_logical_width(const CDB_ATOM_NODE* lutram, int) {
    return get_number(lutram, PARAMETERS::INT, CGA_LUTRAM_LOGICAL_WIDTH);
}

int CUT_RAM_UTIL::get_logical_depth(const CDB_ATOM_NODE* lutram, int) {
    return get_number(lutram, PARAMETERS::INT, CGA_LUTRAM_LOGICAL_DEPTH);
}

int CUT_RAM_UTIL::get_first_bit_number(const CDB_ATOM_NODE* lutram, int) {
    return get_number(lutram, PARAMETERS::INT, CGA_LUTRAM_FIRST_BIT);
}

void CDB_ATOM_ZANDOR_LUTRAM::set_slice_info(CDB_ATOM_OTERM*, const CDB_RAM_SLICE_INFO& info) {
    // The output is not looked at: the info belongs to the atom as a whole, under id 0. It is
    // copied into a shared const object, so later changes to the caller's info have no effect on
    // it.
    get_or_make_parameters().set(PARAMETERS::RAM_SLICE, 0, std::make_shared<const CDB_RAM_SLICE_INFO>(info));
}

int CUT_LCELL_UTIL::max_lutmask_inputs(DEV_FAMILY_ENUM) {
    return CDB_LUTMASK::max_num_inputs;
}

bool CUT_LCELL_UTIL::is_arithmetic(const CDB_ATOM_NODE* lut) {
    // The mode is not stored but follows from the links, so the answer can change when a carry or
    // share terminal is linked or unlinked. An input tied to a constant counts as connected.
    for (const DB_INPUT_PORT_TYPE type : {DB_CIN, DB_SHAREIN}) {
        const CDB_ATOM_ITERM* iterm = lut->get_input_term_by_type(type);
        if (iterm && iterm->is_connected()) return true;
    }
    for (const DB_OUTPUT_PORT_TYPE type : {DB_COUT, DB_SUM_OUT, DB_SHAREOUT}) {
        const CDB_ATOM_OTERM* oterm = lut->get_output_term_by_type(type);
        // Local loads are enough: a load on a hierarchy pin already counts, wherever it leads.
        if (oterm && oterm->has_fanout(CDB_TRAVERSE::LOCAL)) return true;
    }
    return false;
}

const void* cut_get_atom_latch_info(const CDB_ATOM_NODE* atom) {
    if (!atom->is_lcell_comb()) return nullptr;
    for (const CDB_ATOM_ITERM* iterm : atom->iterms()) {
        // The flat source also finds feedback that leaves and re-enters through the hierarchy.
        // Only a direct loop counts; one that passes through a second lookup table gives null.
        const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
        const bool is_data = iterm->get_port_type() >= DB_DATAA && iterm->get_port_type() <= DB_DATAH;
        if (is_data && source && source->get_my_node() == atom) return iterm;
    }
    return nullptr;
}

using PARAMETER_LIST = std::list<CUT_ATOM_PARAMETER>;

static void add_switch(PARAMETER_LIST& list, const char* name, bool is_on) {
    // A switch that is off gets no entry, so readers must take its absence for off.
    if (is_on) list.push_back({.name = name, .type = CUT_ATOM_PARAMETER::STRING, .string_value = "on"});
}

static void add_number(PARAMETER_LIST& list, const std::string& name, int value) {
    list.push_back({.name = name, .int_value = value, .string_value = ""});
}

static void add_lut_parameters(PARAMETER_LIST& list, const CDB_ATOM_NODE* lut) {
    // Listed whatever the value, with leading zeros: six inputs make 2^6 / 4 = 16 digits.
    list.push_back(
        {.name = WYS_DV_LCELL_LUT_MASK,
         .type = CUT_ATOM_PARAMETER::HEXADECIMAL,
         .string_value = CDB_LUTMASK::get_string_value(lut->get_lutmask(), CDB_LUTMASK::max_num_inputs)});
    add_switch(list, "extended_lut", lut->test_bit(CDB_ATOM_BITS_EXTENDED_LUT));
    add_switch(list, "shared_arith", lut->test_bit(CDB_ATOM_BITS_SHARED_ARITH));
}

// Each register stage in use is listed with the number of its clock.
static void add_dsp_parameters(PARAMETER_LIST& list, const CDB_ATOM_NODE* mac) {
    const CUT_MAC_UNIFIED_UTIL util;
    const auto add_stage = [&](const std::string& stage, CDB_MAC_CLK_ENUM clock) {
        // Clocks are numbered from 0 in the list: CDB_MAC_CLK_1 has the value 2, and 2 - 1 lists
        // it as 1. NONE would come out as -1, hence the test.
        if (clock != CDB_MAC_CLK_NONE) add_number(list, stage + "_clock", clock - CDB_MAC_CLK_0);
    };
    for (const auto& port : mac->get_kind().inputs)
        add_stage(port.name, util.get_input_port_clock(mac, port.type, 0));
    // DB_AX merely fills the argument; levels 1 and 2 do not depend on the port.
    add_stage("first_pipeline", util.get_input_port_clock(mac, DB_AX, 1));
    add_stage("second_pipeline", util.get_input_port_clock(mac, DB_AX, 2));
    for (const auto& port : mac->get_kind().outputs)
        add_stage(port.name, util.get_output_port_clock(mac, port.type));

    add_switch(list, "async_clear", util.get_clear_type(mac) == util.ASYNC_CLEAR_TYPE);
    add_switch(list, "chainout_adder", util.is_chainout_adder_used(mac));
    add_switch(list, "chainout_accum", util.is_chainout_accum_used(mac));
    // Mode 0 is left out, as it cannot be told from a mode that was never set.
    if (const int mode = util.get_basic_mode(mac)) add_number(list, "basic_mode", mode);
}

static void add_lutram_parameters(PARAMETER_LIST& list, const CDB_ATOM_NODE* lutram) {
    const KTL_BOOL_VECTOR* contents = cga_current_interface()->get_content_bits(lutram, CGA_LUTRAM_CONTENTS);
    std::string bits;  // the last word first
    // The test comes before the decrement, so the body sees size - 1 down to 0 and an empty vector
    // is skipped. Four words with only word 0 set give 0001.
    for (unsigned word = contents ? contents->size() : 0; word-- > 0;)
        bits += contents->get(word) ? '1' : '0';
    if (!bits.empty())
        list.push_back({.name = "contents", .type = CUT_ATOM_PARAMETER::BINARY, .string_value = bits});
}

// Entries are appended and the list is not cleared, so a caller that reuses it must empty it
// first. An atom of none of these three kinds adds nothing; the two flags have no effect.
void CUT_PARAMETER_UTIL::get_parameter_list(const CDB_ATOM_NODE* atom, PARAMETER_LIST* out, bool, bool) {
    if (atom->is_lcell_comb()) add_lut_parameters(*out, atom);
    if (atom->is_mac()) add_dsp_parameters(*out, atom);
    if (atom->is_lutram()) add_lutram_parameters(*out, atom);
}
