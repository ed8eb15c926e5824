/*
 * Reads an atom's connections into a compact cell and judges from such cells whether six fragments
 * form a legal ALE. Control signals and chain links are kept apart from the ordinary sources,
 * because only the latter use up inputs. lblk_check_ale tests positions first, then the mixing of
 * LUTRAM and logic, then the pair of LUTs and at last the signals entering the ALE. The packing
 * functions tell which LUT output may feed a register directly and from which fragments.
 */
#include "host/fitter/lblk_cell.h"

#include <algorithm>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/atoms/cut.h"
#include "host/common/cmp.h"

namespace {

constexpr int MAX_ALE_INPUTS = 8;
constexpr int WIDE_LUT_INPUTS = 6;  // one that has so many needs the whole ALE
constexpr int MAX_ZANDOR_LUT_PAIR_INPUTS = 6;
constexpr int ZANDOR_WIDE_LUT_REGISTER = 4;  // the fragment that it reaches
constexpr int ROUTED_LIKE_DATA = 3;          // a global type that doesn't count as one

// Few signals, each once.
struct SOURCE_SET {
    void insert(const CDB_ATOM_OTERM* source) {
        // The array has room for the sources of all fragments, so a full ALE can't overflow it.
        if (std::find(sources, sources + size, source) == sources + size) sources[size++] = source;
    }

    int size = 0;
    const CDB_ATOM_OTERM* sources[LBLK_FRAGS_PER_ALE * LBLK_CELL::MAX_SOURCES];
};

// These families have one register position for a LUT's output, and fewer inputs for two LUTs.
bool is_zandor_group() {
    return dev_is_zandor_group(KCU_FRAMEWORK::get_kcu_instance()->get_facade()->get_family());
}

bool is_global(const CDB_ATOM_ITERM* iterm) {
    return iterm->get_global_type() != 0 && iterm->get_global_type() != ROUTED_LIKE_DATA;
}

int count_connected_data_inputs(const CDB_ATOM_NODE* lut) {
    int count = 0;
    for (int type = DB_DATAA; type <= DB_DATAF; ++type) {
        const CDB_ATOM_ITERM* iterm = lut->get_input_term_by_type(DB_INPUT_PORT_TYPE(type));
        // A LUT may lack the terminal altogether, hence the null test before is_connected.
        count += iterm && iterm->is_connected();
    }
    return count;
}

LBLK_CELL::KIND get_kind(const CDB_ATOM_NODE* atom) {
    if (atom->is_lcell_comb()) return LBLK_CELL::LUT;
    if (atom->is_ff()) return LBLK_CELL::REGISTER;
    return atom->is_lutram() ? LBLK_CELL::LUTRAM : LBLK_CELL::OTHER;
}

LBLK_ILLEGALITY_REASON check_lut_pair(const LBLK_CELL* first, const LBLK_CELL* second) {
    // A lone LUT has no partner to share inputs with.
    if (!first || !second) return LBLK_NOT_ILLEGAL;
    if (first->needs_whole_ale || second->needs_whole_ale) return LBLK_LUT_NEEDS_WHOLE_ALE;
    SOURCE_SET inputs;
    for (const LBLK_CELL* lut : {first, second}) {
        std::for_each_n(lut->sources, lut->source_count, [&](auto* source) { inputs.insert(source); });
    }
    const bool is_chain = first->is_arithmetic && second->is_arithmetic;
    // Two LUTs with four inputs each that share one need 7: too many for a pair in the zandor
    // group, unless both are arithmetic, but within the limit of 8 elsewhere.
    const int limit = is_zandor_group() && !is_chain ? MAX_ZANDOR_LUT_PAIR_INPUTS : MAX_ALE_INPUTS;
    return inputs.size > limit ? LBLK_TOO_MANY_LUT_INPUTS : LBLK_NOT_ILLEGAL;
}

// Only a signal from the same half stays inside the ALE.
int count_entering_signals(const LBLK_CELL* const* frags) {
    SOURCE_SET entering;
    for (int frag = 0; frag < LBLK_FRAGS_PER_ALE; ++frag) {
        if (!frags[frag]) continue;
        // Fragment 4 belongs to the half that begins at 3.
        const LBLK_CELL* const* half = frags + frag - frag % LBLK_FRAGS_PER_HALF;
        for (int i = 0; i < frags[frag]->source_count; ++i) {
            const CDB_ATOM_OTERM* source = frags[frag]->sources[i];
            const bool is_inside = std::any_of(
                half, half + LBLK_FRAGS_PER_HALF,
                [source](const LBLK_CELL* cell) { return cell && cell->atom == source->get_my_node(); });
            // A signal made in one half but used in the other still enters, and it counts once
            // however many cells use it.
            if (!is_inside) entering.insert(source);
        }
    }
    return entering.size;
}

}  // namespace

LBLK_CELL::LBLK_CELL(CDB_ATOM_NODE* atom) : atom(atom), kind(get_kind(atom)) {
    // Other kinds carry only their atom and kind, so no input rule can be applied to them.
    if (kind != LUT && kind != REGISTER) return;
    for (const CDB_ATOM_ITERM* iterm : atom->iterms()) {
        const CDB_ATOM_OTERM* driver = iterm->get_source(CDB_TRAVERSE::FLAT);
        // Undriven inputs take up nothing.
        if (!driver) continue;
        const SIGNAL signal{driver, iterm->is_inverted()};
        switch (int(iterm->get_port_type())) {
            case DB_CLOCK:
                clock = signal;
                break;
            case DB_ENA:
                enable = signal;
                break;
            case DB_ACLR:
                async_clear = signal;
                break;
            case DB_SCLR:
                sync_clear = signal;
                break;
            case DB_SLOAD:
                sync_load = signal;
                break;
            case DB_CIN:
                // Entry 0 is the carry's driver and entry 1 the share chain's. Neither counts as a
                // source.
                chain_drivers[0] = driver->get_my_node();
                break;
            case DB_SHAREIN:
                chain_drivers[1] = driver->get_my_node();
                break;
            default:
                // A driver on two inputs is listed twice here; SOURCE_SET merges such repeats when
                // signals are counted.
                if (!is_global(iterm)) sources[source_count++] = driver;
        }
    }
    if (kind != LUT) return;
    is_arithmetic = CUT_LCELL_UTIL::is_arithmetic(atom);
    // Counts inputs rather than different signals: six driven ones need the whole ALE even if two
    // share a driver.
    needs_whole_ale = source_count >= WIDE_LUT_INPUTS || atom->test_bit(CDB_ATOM_BITS_EXTENDED_LUT);
}

bool LBLK_CELL::drives_chain_of(const LBLK_CELL& next) const {
    return next.chain_drivers[0] == atom || next.chain_drivers[1] == atom;
}

// Answers the LUT output behind a register's data input, or null when the register can't be fed
// directly from a LUT.
CDB_ATOM_OTERM* lblk_get_packing_source(const CDB_ATOM_ITERM* iterm) {
    if (iterm->get_port_type() != DB_DATAIN || !iterm->get_my_node()->is_ff()) return nullptr;
    CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::LOCAL);
    if (!source || !source->get_my_node()->is_lcell_comb()) return nullptr;
    // Only the sum of a chain's cell reaches a register beside it.
    const bool reaches =
        source->get_port_type() == DB_SUM_OUT || !CUT_LCELL_UTIL::is_arithmetic(source->get_my_node());
    return reaches ? source : nullptr;
}

// Outside the zandor group a LUT in fragment 3 reaches 4 and 5. Within it there is one position: 4
// for the sum output, 5 for another, and always 4 for a LUT with six connected inputs. It is
// returned twice so that callers can compare both entries in either case.
std::array<int, 2> lblk_get_paired_frags(const CDB_ATOM_OTERM* lut_output, int lut_frag) {
    if (!is_zandor_group()) return {lut_frag + 1, lut_frag + 2};
    if (count_connected_data_inputs(lut_output->get_my_node()) >= WIDE_LUT_INPUTS)
        return {ZANDOR_WIDE_LUT_REGISTER, ZANDOR_WIDE_LUT_REGISTER};
    const int frag = lut_frag + (lut_output->get_port_type() == DB_SUM_OUT ? 1 : 2);
    return {frag, frag};
}

// Null entries are empty fragments, and an ALE without cells is legal. The first broken rule is
// the one reported.
LBLK_ILLEGALITY_REASON lblk_check_ale(const LBLK_CELL* const* frags) {
    bool has_lutram = false;
    bool has_logic = false;
    for (int frag = 0; frag < LBLK_FRAGS_PER_ALE; ++frag) {
        if (!frags[frag]) continue;
        const LBLK_CELL::KIND kind = frags[frag]->kind;
        // Fragments 0 and 3 take a LUT or LUTRAM, the other four only registers.
        const bool fits = frag % LBLK_FRAGS_PER_HALF == 0
                              ? kind == LBLK_CELL::LUT || kind == LBLK_CELL::LUTRAM
                              : kind == LBLK_CELL::REGISTER;
        if (!fits) return LBLK_WRONG_POSITION;
        (kind == LBLK_CELL::LUTRAM ? has_lutram : has_logic) = true;
    }
    // An ALE of LUTRAM alone skips the input limits; a single LUT or register beside it is
    // illegal.
    if (has_lutram) return has_logic ? LBLK_LUTRAM_WITH_LOGIC : LBLK_NOT_ILLEGAL;

    // Tested before the total, so a bad pair is reported as such even when the whole ALE has too
    // many signals as well.
    const LBLK_ILLEGALITY_REASON reason = check_lut_pair(frags[0], frags[LBLK_FRAGS_PER_HALF]);
    if (reason != LBLK_NOT_ILLEGAL) return reason;
    // Registers count here too: two LUTs within their limit can still fail when a register brings
    // in a ninth signal.
    return count_entering_signals(frags) > MAX_ALE_INPUTS ? LBLK_TOO_MANY_ALE_INPUTS : LBLK_NOT_ILLEGAL;
}
