/*
 * Gathers slices into ROMs and settles which registers the block takes over. Sorting puts the
 * slice with the widest address ahead, so that it can lead its group; keys then narrow the search
 * for partners, and can_slices_be_merged holds the full condition. Afterwards one of the two
 * legality checks, according to the family, rewrites the main slice's signals and points each
 * slice at the address inputs to use. Such a check is meant to run once for a group.
 */
#include "synth/infer/rom/rom_groups.h"

#include <tuple>
#include <utility>

#include "synth/infer/infer_grouping.h"
#include "synth/infer/infer_report.h"

namespace {

using SLICE = OPT_ROM_POTENTIAL_CANDIDATE;
using ITERMS = std::vector<CDB_SGATE_ITERM*>;

bool rom_slice_sort_func(const std::unique_ptr<SLICE>& a, const std::unique_ptr<SLICE>& b) {
    // Slices of RAM gates come before those of multiplexers.
    if (a->has_mux() != b->has_mux()) return b->has_mux();
    if (!a->has_mux()) {
        return std::pair(a->m_ram->get_id(), a->m_ram_bit) < std::pair(b->m_ram->get_id(), b->m_ram_bit);
    }
    // A slice with 10 selects must precede one with 8, because the narrower address can be a
    // subset of the wider but not the reverse. Equal widths go by the first load, so the output
    // must have one.
    if (a->m_address_width != b->m_address_width) return a->m_address_width > b->m_address_width;
    return a->m_output_oterm->get_fanout(0)->get_my_node()->get_id() <
           b->m_output_oterm->get_fanout(0)->get_my_node()->get_id();
}

bool address_vec_is_subset(const ITERMS& set, const ITERMS& subset) {
    const std::vector<int> places = rom_map_address(set, subset);
    // Each input of the subset needs a partner of its own, so {a, a} is no subset of {a, b}. An
    // empty subset always fits.
    return std::ranges::count_if(places, [](int place) { return place >= 0; }) == std::ssize(subset);
}

bool can_slices_be_merged(const SLICE& main, const SLICE& slice) {
    // With a RAM gate on either side only bits of the same gate match; a multiplexer has a null
    // m_ram and so never joins one.
    if (!main.has_mux() || !slice.has_mux()) return slice.m_ram == main.m_ram;
    return slice.m_address_reg_signals == main.m_address_reg_signals &&
           slice.m_output_reg_signals == main.m_output_reg_signals && slice.m_ramstyle == main.m_ramstyle &&
           slice.m_skip_family_check == main.m_skip_family_check &&
           address_vec_is_subset(main.m_address_iterm_vec, slice.m_address_iterm_vec) &&
           address_vec_is_subset(main.m_address_reg_d_iterm_vec, slice.m_address_reg_d_iterm_vec);
}

// A slice is filed under its registers and one of its selects, which its main slice must have too. That is the
// select that fewest slices have, so that many ROMs with one address bit in common stay apart.
class SLICE_KEYS {
public:
    using KEY = std::tuple<INFER_SOURCE_KEY, const CDB_SGATE_NODE*, INFER_SIGNALS_KEY, INFER_SIGNALS_KEY,
                           ACF_ENUM_VALUE_ENUM, bool>;

    explicit SLICE_KEYS(const OPT_ROM_SLICES& slices) {
        for (const auto& slice : slices) {
            for (const CDB_SGATE_ITERM* select : slice->m_address_iterm_vec)
                ++m_uses[INFER_SOURCE_KEY(select)];
        }
    }

    // If 50 slices use select a and 2 use select b, a slice with both is filed under b. The lookup
    // can't fail, as the constructor counted the selects of all slices.
    std::vector<KEY> filed_under(const SLICE& slice) const {
        const ITERMS& selects = slice.m_address_iterm_vec;
        const auto rarest = std::ranges::min_element(selects, {}, [this](const CDB_SGATE_ITERM* select) {
            return m_uses.at(INFER_SOURCE_KEY(select));
        });
        return {get_key(slice, rarest == selects.end() ? nullptr : *rarest)};
    }

    // Tries all selects of the main slice, since a partner may be filed under any of them. The key
    // without a select finds slices that have none.
    static std::vector<KEY> searches(const SLICE& main) {
        std::vector<KEY> keys = {get_key(main, nullptr)};
        if (!main.has_mux()) return keys;
        for (const CDB_SGATE_ITERM* select : main.m_address_iterm_vec) keys.push_back(get_key(main, select));
        return keys;
    }

private:
    static KEY get_key(const SLICE& slice, const CDB_SGATE_ITERM* select) {
        // All bits of one gate get the same key, whatever select is passed.
        if (!slice.has_mux()) return {INFER_SOURCE_KEY(), slice.m_ram, {}, {}, ACF_VALUE_AUTO, false};
        return {INFER_SOURCE_KEY(select),
                nullptr,
                infer_get_key(slice.m_address_reg_signals),
                infer_get_key(slice.m_output_reg_signals),
                slice.m_ramstyle,
                slice.m_skip_family_check};
    }

    std::map<INFER_SOURCE_KEY, int> m_uses;
};

void choose_address_inputs(OPT_ROM_SLICES& rom, bool before_registers) {
    for (const auto& slice : rom) {
        slice->m_actual_address_iterm_vec =
            before_registers ? &slice->m_address_reg_d_iterm_vec : &slice->m_address_iterm_vec;
    }
}

}  // namespace

std::vector<OPT_ROM_SLICES> rom_form_groups(OPT_ROM_SLICES slices) {
    std::ranges::stable_sort(slices, rom_slice_sort_func);
    // Must be built before the slices are moved away in the next statement.
    const SLICE_KEYS keys(slices);
    return infer_form_groups(
        std::move(slices), [&](const SLICE& slice) { return keys.filed_under(slice); }, SLICE_KEYS::searches,
        can_slices_be_merged);
}

// Gives for each input of the set its place in the subset, or -1. A set {a, b, c} and a subset {c,
// a} give {1, -1, 0}.
std::vector<int> rom_map_address(const ITERMS& set, const ITERMS& subset) {
    std::vector<int> places;
    ITERMS unused = subset;
    for (CDB_SGATE_ITERM* input : set) {
        const auto found = std::ranges::find_if(
            unused, [&](CDB_SGATE_ITERM* other) { return rtl_iterms_have_same_source(input, other); });
        places.push_back(found == unused.end() ? -1 : found - unused.begin());
        // Clears the matched entry in the copy, so that a repeated signal is matched once for each
        // time it occurs.
        if (found != unused.end()) *found = nullptr;
    }
    return places;
}

bool can_orvsyncram_be_used(OPT_ROM_SLICES& rom) {
    SLICE& main = *rom[0];
    // A second call would find the output signals gone and refuse a good ROM.
    INFER_ASSERT(!main.moved_output_registers());
    // A cleared output register shows 0, but a cleared address register would select word 0, which
    // can hold something else.
    if (!main.has_output_regs() || main.m_output_reg_signals.clear_iterm) return false;
    // As the contents are constant, registering the address instead of the data gives the same
    // delay, and a clock enable holds the same word. Address registers that the ROM already had
    // stay in logic, which is why the inputs behind them are used.
    main.m_address_reg_signals = std::exchange(main.m_output_reg_signals, {});
    main.m_moved_output_registers = true;
    choose_address_inputs(rom, /*before_registers=*/false);
    return main.get_ram_block_type() != CDB_RAM_BLOCK_LOGIC;
}

bool can_lpm_rom_be_used(OPT_ROM_SLICES& rom) {
    SLICE& main = *rom[0];
    for (RAM_SECONDARY_SIGNALS* signals : {&main.m_address_reg_signals, &main.m_output_reg_signals}) {
        // Registers with an enable or a clear stay outside the block. This must precede the choice
        // of address inputs: once the address signals are dropped, the block has to listen to the
        // registers' outputs, not their data inputs.
        if (signals->clock_enable_iterm || signals->clear_iterm) *signals = {};
    }
    choose_address_inputs(rom, /*before_registers=*/main.has_read_address_regs());
    return main.get_ram_block_type() != CDB_RAM_BLOCK_LOGIC;
}
