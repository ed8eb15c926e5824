// Finding register banks. Each multiplexer whose data inputs are registers behind one write decoder is a
// slice: one data bit of a RAM.

#include "host/synth/fv_hints.h"
#include "synth/infer/infer_grouping.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"
#include "synth/infer/ram/opt_ram_inference.h"
#include "synth/infer/ram/ram_block_check.h"
#include "synth/infer/ram/ram_registers.h"

using SYNTH::SUTIL::MUX2RAM_FV_HINT_MANAGER;

ACF_ENUM_VALUE_ENUM OPT_RAM_INFERENCE::get_single_hier_ramstyle(CDB_SGATE_OPERATOR* mux) const {
    if (!m_is_single_hier_mode) return ACF_VALUE_AUTO;
    const auto [output_register, first_word] = infer_get_neighbour_registers(mux);
    for (const CDB_SGATE_NODE* dff : {output_register, first_word}) {
        const auto style =
            dff ? m_single_hier_ramstyles.find(dff->get_name()) : m_single_hier_ramstyles.end();
        if (style == m_single_hier_ramstyles.end()) continue;
        return style->second == "LOGIC"  ? ACF_VALUE_LOGIC
               : style->second == "MLAB" ? ACF_VALUE_MLAB
                                         : ACF_VALUE_M20K;
    }
    return ACF_VALUE_AUTO;
}

ACF_ENUM_VALUE_ENUM OPT_RAM_INFERENCE::get_bank_ramstyle(CDB_SGATE_OPERATOR* mux) const {
    const ACF_ENUM_VALUE_ENUM ramstyle = get_single_hier_ramstyle(mux);
    return ramstyle == ACF_VALUE_AUTO ? get_ramstyle(mux, m_context.hierarchy) : ramstyle;
}

bool OPT_RAM_INFERENCE::is_bank_inference_enabled(CDB_SGATE_OPERATOR* mux) const {
    RAM ram(mux, ACF_VALUE_AUTO);
    ram.check_for_ram_assignments(m_context.hierarchy);
    return is_inference_enabled(ram);
}

void OPT_RAM_INFERENCE::try_to_infer_from_mux(CDB_SGATE_OPERATOR* mux) {
    if (m_visited_muxes.contains(mux)) return;
    const ACF_ENUM_VALUE_ENUM ramstyle = get_bank_ramstyle(mux);
    if (ramstyle == ACF_VALUE_LOGIC) return;

    RAM ram(mux, ramstyle);
    const auto hints = MUX2RAM_FV_HINT_MANAGER::get_instance();
    hints->get_hint(mux, /*create=*/true);
    if (find_ram_block(ram)) return ram.trace(" RAM inferred from dffs & mux");
    hints->remove_hint(mux);
}

bool OPT_RAM_INFERENCE::find_ram_block(RAM& ram) {
    const std::string path = m_verbose ? ram.m_mux_operator->get_string_hpath() : "";
    if (m_verbose) infer_msg_debug("___Checking whether MUX OP %s is RAM", path.c_str());
    ram.check_for_ram_assignments(m_context.hierarchy);
    bool is_found = is_inference_enabled(ram) && find_ram_slice_from_mux(ram, ram.m_mux_operator);
    if (is_found) {
        find_more_ram_outputs(ram);
        is_found = check_bank_and_create_candidate(ram);
    }
    if (m_verbose) {
        infer_msg_debug("___Done checking whether MUX OP %s is RAM: confirmed & converted ? = %s",
                        path.c_str(), is_found ? "Y" : "N");
        ram.trace("");
    }
    return is_found;
}

bool OPT_RAM_INFERENCE::check_bank_and_create_candidate(RAM& ram) {
    ram.find_read_address_dffs(ram.m_read[PORT_A].address);
    require_memory_blocks();
    if (!is_size_ok(ram)) return false;
    RAM_BLOCK_CHECK check(ram, *m_context.family_info);
    const bool is_mlab = is_mlab_wanted(ram) && check.can_lutram_be_used();
    if (!is_mlab && (ram.m_needs_mlab || !check.can_orvsyncram_be_used())) return false;
    create_ram_candidate(ram, is_mlab);
    return true;
}

bool OPT_RAM_INFERENCE::is_mlab_wanted(const RAM& ram) const {
    return ram.get_ram_block_type() == CDB_RAM_BLOCK_LUTRAM && m_context.family_info->has_mlab;
}

// One slice

// The first slice defines the address; the others must have the same.
static bool check_read_address(RAM_READ_PORT& read, CDB_SGATE_OPERATOR* mux) {
    RAM_ITERMS select(mux->get_width(OPERATOR_SELECT_PORT));
    for (size_t i = 0; i < select.size(); ++i) {
        select[i] = mux->get_port(OPERATOR_SELECT_PORT)->get_iterm(i);
        if (!cdb_is_connected(select[i])) return false;
    }
    if (read.geometry.data_width > 0)
        return rtl_iterm_vectors_have_same_source(select, read.address.iterm_vec);
    read.geometry.address_width = select.size();
    read.address.iterm_vec = std::move(select);
    return true;
}

// The data that the register is written with; null when it is not that word of this RAM.
static CDB_SGATE_ITERM* check_ram_bit(OPT_RAM_POTENTIAL_CANDIDATE& ram, CDB_SGATE_NODE* dff, unsigned word) {
    if (!ram_can_absorb(dff) || !ram.check_ram_bit_dff_secondary_signals(dff)) return nullptr;
    return ram.find_ram_write_logic(dff, word);
}

// The data that all words of the slice are written with; null when they are no words of this RAM.
static CDB_SGATE_ITERM* check_ram_bits(OPT_RAM_POTENTIAL_CANDIDATE& ram, CDB_SGATE_OPERATOR* mux,
                                       std::vector<CDB_SGATE_NODE*>& words) {
    CDB_SGATE_ITERM* data = nullptr;
    for (int word = 0; word < mux->get_width(OPERATOR_DATA_PORT); ++word) {
        const CDB_SGATE_ITERM* input = mux->get_port(OPERATOR_DATA_PORT)->get_iterm(word);
        CDB_SGATE_NODE* driver = infer_get_driver(input);
        if (!driver || input->is_inverted()) return nullptr;
        words.push_back(driver);
        const bool is_missing_word = infer_is_any_value(driver) && input->get_source()->has_fanout_exactly(1);
        if (is_missing_word && word > 0) continue;

        CDB_SGATE_ITERM* data_in = check_ram_bit(ram, driver, word);
        if (word == 0) data = data_in;
        if (!data_in || !rtl_iterms_have_same_source(data_in, data)) return nullptr;
    }
    return data;
}

bool OPT_RAM_INFERENCE::find_ram_slice_from_mux(RAM& ram, CDB_SGATE_OPERATOR* mux) {
    const int ram_depth = mux->get_width(OPERATOR_DATA_PORT);
    if (!ram_has_every_word(mux, OPERATOR_DATA_PORT)) return false;
    CDB_SGATE_OTERM* current_data_out_oterm = mux->get_port(OPERATOR_OUTPUT_PORT)->get_oterm(0);
    INFER_ASSERT(current_data_out_oterm != NULL);

    RAM_READ_PORT& read = ram.m_read[PORT_A];
    if (current_data_out_oterm->has_fanout_exactly(0) || !check_read_address(read, mux)) return false;
    std::vector<CDB_SGATE_NODE*> words;
    CDB_SGATE_ITERM* data = check_ram_bits(ram, mux, words);
    if (!data) return false;
    // Of the blocks of some families only MLABs begin with 0.
    const bool needs_mlab = std::ranges::any_of(words, [this](CDB_SGATE_NODE* word) {
        return infer_loses_power_up(word, m_context.family_info->ram_powers_up_uninitialized);
    });
    if (needs_mlab && !is_mlab_wanted(ram)) return false;

    const bool is_first = read.geometry.data_width == 0;
    if (is_first || read.is_data_out_registered()) {
        CDB_SGATE_OTERM* q = find_output_register(current_data_out_oterm, read.data_out_dff_signals);
        if (!q && !is_first) return false;
        if (q) read.data_out_dff_oterm_vec.push_back(q);
    }
    if (is_first) ram.m_first_ram_bit_dff = words[0];
    ram.m_needs_mlab |= needs_mlab;
    read.ram_data_out_oterm_vec.push_back(current_data_out_oterm);
    ram.m_write[PORT_A].data_in.dff_d_iterm_vec.push_back(data);
    ++read.geometry.data_width;
    ram.m_write[PORT_A].geometry = read.geometry;
    ram.m_bit_count += ram_depth;

    m_visited_muxes.insert(mux);
    if (const auto hint = MUX2RAM_FV_HINT_MANAGER::get_instance()->get_hint(ram.m_mux_operator, false)) {
        hint->add_ram_bit_candidate_ffs_in_order(words);
    }
    return true;
}

// The other slices

using BANK_KEY = std::vector<INFER_SOURCE_KEY>;

// Equal for all slices of a RAM: the sources of its write clock, its write enable and both addresses. Empty for a
// multiplexer whose first word is no word of a RAM.
static BANK_KEY get_bank_key(CDB_SGATE_OPERATOR* mux) {
    OPT_RAM_POTENTIAL_CANDIDATE ram(mux, ACF_VALUE_AUTO);
    RAM_READ_PORT& read = ram.m_read[PORT_A];
    CDB_SGATE_NODE* first_word = infer_get_neighbour_registers(mux).first_word;
    if (!first_word || !check_read_address(read, mux) || !ram.find_ram_write_logic(first_word, 0)) return {};

    const RAM_WRITE_PORT& write = ram.m_write[PORT_A];
    BANK_KEY key = {INFER_SOURCE_KEY(first_word->get_iterm(CDB_SGATE_DFF::CLOCK)),
                    INFER_SOURCE_KEY(write.we_iterm)};
    for (const CDB_SGATE_ITERM* bit : read.address.iterm_vec) key.emplace_back(bit);
    for (const CDB_SGATE_ITERM* bit : write.address.dff_d_iterm_vec) key.emplace_back(bit);
    return key;
}

// Equal for slices whose output registers can make one group; empty for a slice without one.
static BANK_KEY get_output_key(CDB_SGATE_OPERATOR* mux) {
    RAM_SECONDARY_SIGNALS signals;
    if (!find_output_register(mux->get_oterm(0), signals)) return {};
    BANK_KEY key = {INFER_SOURCE_KEY(signals.clock_iterm), INFER_SOURCE_KEY(signals.clear_iterm)};
    CDB_SGATE_NODE* gate = infer_get_driver(signals.clock_enable_iterm);
    if (!infer_is_comb(gate, CDB_SGATE_COMB::AND)) {
        key.emplace_back(signals.clock_enable_iterm);
        return key;
    }
    // Copies of one AND gate are one enable.
    for (unsigned i = 0; i < gate->get_iterm_count(); ++i) key.emplace_back(gate->get_iterm(i));
    return key;
}

// Null when the address is constant.
static const CDB_SGATE_ITERM* get_first_driven_select(CDB_SGATE_OPERATOR* mux) {
    for (int i = 0; const CDB_SGATE_ITERM* bit = mux->get_port(OPERATOR_SELECT_PORT)->get_iterm(i); ++i) {
        if (bit->get_source()) return bit;
    }
    return nullptr;
}

// A first slice without an output register takes the others whatever they have; one with it only its like. None takes
// a slice for which the user wants something else.
void OPT_RAM_INFERENCE::group_muxes_on(const CDB_SGATE_OTERM* select) {
    std::map<std::tuple<ACF_ENUM_VALUE_ENUM, BANK_KEY, BANK_KEY>, MUXES*> groups;
    const auto join = [&](CDB_SGATE_OPERATOR* mux, const BANK_KEY& key, const BANK_KEY& output_key) {
        MUXES*& group = groups[{get_bank_ramstyle(mux), key, output_key}];
        if (!group) group = &m_mux_groups.emplace_back();
        group->push_back(mux);
        m_group_of_mux[mux] = group;
    };
    for (unsigned i = 0; i < select->get_fanout_count(); ++i) {
        const CDB_SGATE_ITERM* load = select->get_fanout(i);
        CDB_SGATE_OPERATOR* mux = infer_as_wide_mux(load->get_my_node());
        if (!mux || load != get_first_driven_select(mux) || !is_bank_inference_enabled(mux)) continue;
        const BANK_KEY key = get_bank_key(mux);
        if (key.empty()) continue;
        join(mux, key, {});
        if (const BANK_KEY output_key = get_output_key(mux); !output_key.empty()) join(mux, key, output_key);
    }
}

void OPT_RAM_INFERENCE::find_more_ram_outputs(RAM& ram) {
    const CDB_SGATE_ITERM* select = get_first_driven_select(ram.m_mux_operator);
    if (!select) return;
    if (!m_group_of_mux.contains(ram.m_mux_operator)) group_muxes_on(select->get_source());
    for (CDB_SGATE_OPERATOR* mux : *m_group_of_mux.at(ram.m_mux_operator)) {
        if (!m_visited_muxes.contains(mux)) find_ram_slice_from_mux(ram, mux);
    }
}
