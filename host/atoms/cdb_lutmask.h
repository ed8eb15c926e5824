#pragma once

#include <string>
#include <vector>

class CDB_ATOM_ITERM;

enum CDB_LUTMASK_INPUT_TYPE : int {
    CDB_LUTMASK_INPUT_A,
    CDB_LUTMASK_INPUT_B,
    CDB_LUTMASK_INPUT_C,
    CDB_LUTMASK_INPUT_D,
    CDB_LUTMASK_INPUT_E,
    CDB_LUTMASK_INPUT_F,
};

// The truth table of a lookup table. Bit k of a table index is the complement of data input k:
// table bit 0 is the output when all inputs are 1, bit 63 when all are 0.
class CDB_LUTMASK {
public:
    static constexpr int max_num_inputs = 6;

    CDB_LUTMASK() = default;
    CDB_LUTMASK(int inputs, unsigned long long value) { set_value(inputs, value); }
    void set_value(int inputs, unsigned long long value);
    unsigned long long get_value() const { return m_value; }

    // Input 0 is A. A table is independent of inputs that it does not have.
    bool is_independent_of(int input) const;

    // Input i of the old function becomes input p[i]; p is a permutation.
    void rotate_inputs(const std::vector<int>& p);
    void invert_input(CDB_LUTMASK_INPUT_TYPE input);  // the same function of the complement
    void tie_input_to_constant(CDB_LUTMASK_INPUT_TYPE input, bool to_zero);

    // Six inputs from a formula of !, &, | and brackets, such as "(A&!B)|C": true means that the pin is 1.
    void set_equation(const char* equation, bool);

    // 2^inputs / 4 hexadecimal digits.
    static std::string get_string_value(unsigned long long mask, int inputs);

private:
    int m_inputs = 0;
    unsigned long long m_value = 0;
};

// Rewrite a mask so that the cell of this data input computes the same when the input's signal
// is complemented. `swap` tells that the two inputs (or pairs) which share a place in the table
// must also trade drivers. False, with the mask untouched, for anything but a data input of a
// lookup table. The second serves the families whose cells have eight inputs.
bool cdb_atom_absorb_iterm_inv(const CDB_ATOM_ITERM* iterm, bool* swap, unsigned long long& mask);
bool cdb_atom_absorb_iterm_inv_zd(const CDB_ATOM_ITERM* iterm, bool* swap, unsigned long long& mask);
