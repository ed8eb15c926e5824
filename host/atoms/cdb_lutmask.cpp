#include "host/atoms/cdb_lutmask.h"

#include <cstdio>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/atoms/cut.h"

using MASK = unsigned long long;

// For each input, the table entries at which it is 1 (its index bit is 0).
static constexpr MASK INPUT_IS_ONE[CDB_LUTMASK::max_num_inputs] = {0x5555555555555555, 0x3333333333333333,
                                                                   0x0F0F0F0F0F0F0F0F, 0x00FF00FF00FF00FF,
                                                                   0x0000FFFF0000FFFF, 0x00000000FFFFFFFF};
static constexpr MASK ALL = ~0ull;

// Exchanges the two halves of the table that an index bit tells apart, within the entries given.
static MASK exchange(MASK mask, int bit, MASK within = ALL) {
    const MASK half = INPUT_IS_ONE[bit];
    const int distance = 1 << bit;
    const MASK exchanged = (mask & half) << distance | (mask >> distance & half);
    return (mask & ~within) | (exchanged & within);
}

void CDB_LUTMASK::set_value(int inputs, MASK value) {
    m_inputs = inputs;
    m_value = value;
    // The table repeats over the inputs that it lacks, so that a larger cell ignores them.
    for (int input = inputs; input < max_num_inputs; ++input) {
        const MASK half = m_value & INPUT_IS_ONE[input];
        m_value = half | half << (1 << input);
    }
}

bool CDB_LUTMASK::is_independent_of(int input) const {
    return input >= m_inputs || exchange(m_value, input) == m_value;
}

void CDB_LUTMASK::rotate_inputs(const std::vector<int>& p) {
    MASK result = 0;
    for (int index = 0; index < 64; ++index) {
        int old_index = index >> p.size() << p.size();
        for (unsigned i = 0; i < p.size(); ++i) old_index |= (index >> p[i] & 1) << i;
        result |= (m_value >> old_index & 1) << index;
    }
    m_value = result;
}

void CDB_LUTMASK::invert_input(CDB_LUTMASK_INPUT_TYPE input) {
    m_value = exchange(m_value, input);
}

void CDB_LUTMASK::tie_input_to_constant(CDB_LUTMASK_INPUT_TYPE input, bool to_zero) {
    const int distance = 1 << input;
    const MASK half = (to_zero ? m_value >> distance : m_value) & INPUT_IS_ONE[input];
    m_value = half | half << distance;
}

namespace {

// Evaluates a formula for all table entries at once.
class EQUATION {
public:
    explicit EQUATION(const char* text) : m_text(text), m_next(text) { skip_blanks(); }

    MASK evaluate() {
        const MASK result = read_or();
        if (*m_next) fail();
        return result;
    }

private:
    MASK read_or() {
        MASK result = read_and();
        while (skip('|')) result |= read_and();
        return result;
    }
    MASK read_and() {
        MASK result = read_factor();
        while (skip('&')) result &= read_factor();
        return result;
    }
    MASK read_factor() {
        if (skip('!')) return ~read_factor();
        if (skip('(')) {
            const MASK result = read_or();
            if (!skip(')')) fail();
            return result;
        }
        if (*m_next < 'A' || *m_next > 'F') fail();
        const MASK result = INPUT_IS_ONE[*m_next - 'A'];
        skip(*m_next);
        return result;
    }
    bool skip(char c) {
        if (*m_next != c) return false;
        ++m_next;
        skip_blanks();
        return true;
    }
    void skip_blanks() {
        while (*m_next == ' ') ++m_next;
    }
    [[noreturn]] void fail() const {
        MSG_INTERNAL_ERROR::report(("equation is well formed: " + std::string(m_text)).c_str(), "CDB");
    }

    const char* const m_text;
    const char* m_next;
};

}  // namespace

void CDB_LUTMASK::set_equation(const char* equation, bool) {
    m_inputs = max_num_inputs;
    m_value = EQUATION(equation).evaluate();
}

std::string CDB_LUTMASK::get_string_value(MASK mask, int inputs) {
    const int digits = (1 << inputs) / 4;
    char text[17];
    std::snprintf(text, sizeof text, "%016llX", mask);
    return text + 16 - digits;
}

// Absorbing inversions. The modes and their table layouts are those in which cells compute.

static constexpr int A = 0, B = 1, C = 2, D = 3, E = 4, F = 5, G = 6, H = 7;
static constexpr MASK LOW_HALF = 0x00000000FFFFFFFF;

// Data input A to H as 0 to 7; -1 for any other terminal.
static int get_data_input(const CDB_ATOM_ITERM* iterm) {
    const int type = iterm->get_port_type();
    return iterm->get_my_node()->is_lcell_comb() && type >= DB_DATAA && type <= DB_DATAH ? type - DB_DATAA
                                                                                         : -1;
}

// Seven inputs. E and F choose a quarter; where E is 0, G stands at C's place.
static MASK absorb_extended(MASK mask, int input, bool* swap) {
    constexpr MASK C_QUARTERS = INPUT_IS_ONE[E];
    switch (input) {
        case C:
            return exchange(mask, C, C_QUARTERS);
        case G:
            return exchange(mask, C, ~C_QUARTERS);
        case E:
            *swap = true;
            break;
        case H:
            return mask;
    }
    return exchange(mask, input);
}

// Two tables of A to D; the second has F in place of D unless its sum is handed to the next cell.
static MASK absorb_arithmetic(MASK mask, int input, bool is_shared) {
    constexpr MASK FIRST = 0x000000000000FFFF;
    constexpr MASK SECOND = 0x0000FFFF00000000;
    switch (input) {
        case A:
        case B:
        case C:
            return exchange(mask, input, FIRST | SECOND);
        case D:
            return exchange(mask, D, is_shared ? FIRST | SECOND : FIRST);
        case F:
            return is_shared ? mask : exchange(mask, D, SECOND);
    }
    return mask;
}

// Eight inputs. H chooses a half; where H is 0, F and G stand at C's and D's places.
static MASK absorb_extended_zd(MASK mask, int input, bool* swap) {
    switch (input) {
        case C:
        case D:
            return exchange(mask, input, LOW_HALF);
        case F:
            return exchange(mask, C, ~LOW_HALF);
        case G:
            return exchange(mask, D, ~LOW_HALF);
        case H:
            *swap = true;
            return exchange(mask, F);
    }
    return exchange(mask, input);
}

bool cdb_atom_absorb_iterm_inv(const CDB_ATOM_ITERM* iterm, bool* swap, MASK& mask) {
    *swap = false;
    const int input = get_data_input(iterm);
    if (input < 0) return false;
    const CDB_ATOM_NODE* lut = iterm->get_my_node();
    if (lut->test_bit(CDB_ATOM_BITS_EXTENDED_LUT)) {
        mask = absorb_extended(mask, input, swap);
    } else if (CUT_LCELL_UTIL::is_arithmetic(lut)) {
        mask = absorb_arithmetic(mask, input, lut->test_bit(CDB_ATOM_BITS_SHARED_ARITH));
    } else if (input < CDB_LUTMASK::max_num_inputs) {
        mask = exchange(mask, input);
    }
    return true;
}

bool cdb_atom_absorb_iterm_inv_zd(const CDB_ATOM_ITERM* iterm, bool* swap, MASK& mask) {
    *swap = false;
    const int input = get_data_input(iterm);
    if (input < 0) return false;
    const CDB_ATOM_NODE* lut = iterm->get_my_node();
    if (lut->test_bit(CDB_ATOM_BITS_EXTENDED_LUT)) {
        mask = absorb_extended_zd(mask, input, swap);
    } else if (CUT_LCELL_UTIL::is_arithmetic(lut)) {
        if (input <= D) mask = exchange(mask, input, LOW_HALF);
    } else if (input < CDB_LUTMASK::max_num_inputs) {
        mask = exchange(mask, input);
    }
    return true;
}
