#pragma once

#include <string>
#include <vector>

#include "host/synth/megafunction_model.h"

// What the models of megafunctions are built from.

inline SIM_BIT sim_and(SIM_BIT a, SIM_BIT b) {
    if (a == SIM_0 || b == SIM_0) return SIM_0;
    return a == SIM_1 && b == SIM_1 ? SIM_1 : SIM_X;
}
inline SIM_BIT sim_not(SIM_BIT a) {
    return a == SIM_X ? SIM_X : a == SIM_0 ? SIM_1 : SIM_0;
}
inline SIM_BIT sim_select(SIM_BIT select, SIM_BIT if_0, SIM_BIT if_1) {
    if (select == SIM_X) return if_0 == if_1 ? if_0 : SIM_X;
    return select == SIM_0 ? if_0 : if_1;
}

// An instance's parameters. Keeps the first complaint about them and answers a legal value in place
// of a bad one, so that a model can be built to its end.
class MEGAFUNCTION_PARAMETERS {
public:
    explicit MEGAFUNCTION_PARAMETERS(const CDB_SGATE_COMPONENT* instance) : m_instance(instance) {}

    int get_size(const std::string& name);           // at least 1, and must be there
    int get_size(const std::string& name, int def);  // the default may be 0
    int get_address_width(const std::string& name);
    // One of `choices`, the first of them when nothing was written.
    std::string get_choice(const std::string& name, const std::vector<std::string>& choices);
    std::string get_text(const std::string& name) const;  // "" when nothing was written

    int count_connected_bits(const std::string& port) const;
    bool is_used(const std::string& port) const;  // connected, and not to GND

    void complain(const std::string& text);
    const std::string& get_complaint() const { return m_complaint; }

private:
    const CDB_SGATE_COMPONENT* m_instance;
    std::string m_complaint;
};

// Several bits that a clock stores together. They start at 0.
struct MODEL_REGISTER {
    std::vector<SIM_BIT> bits;

    void load(const SIM_BIT* values, SIM_BIT enable) {
        for (SIM_BIT& bit : bits) bit = sim_select(enable, bit, *values++);
    }
    void clear(SIM_BIT active) {
        for (SIM_BIT& bit : bits) bit = sim_select(active, bit, SIM_0);
    }
};

// The number that an address carries; -1 when some bit is unknown.
long sim_get_number(const SIM_BIT* bits, int width);

// The stored bits of a memory, one row for all ports: bit b of word w, at a port of width W, is
// bit w * W + b of the row.
class MODEL_MEMORY {
public:
    // `file` may be empty. Its words are laid into the row with the file's own width; what it does
    // not give has the value `rest`.
    void init(size_t bits, SIM_BIT rest, const std::string& file, MEGAFUNCTION_PARAMETERS&);

    SIM_BIT& operator[](size_t row_bit) { return m_row[row_bit]; }
    SIM_BIT operator[](size_t row_bit) const { return m_row[row_bit]; }
    size_t size() const { return m_row.size(); }

    // A word that does not exist reads 0, word -1 unknown.
    SIM_BIT read(long word, int words, int width, int bit) const {
        if (word < 0) return SIM_X;
        return word < words ? m_row[size_t(word) * width + bit] : SIM_0;
    }
    // A word that does not exist takes nothing, word -1 may be any.
    void write(long word, int words, int width, int bit, SIM_BIT value, SIM_BIT enable);

private:
    std::vector<SIM_BIT> m_row;
};
