/*
 * Reads the parameters and ports of an instance for the models, and stores the bits of a memory. A
 * bad parameter doesn't stop the reading: the getter notes a complaint and returns a value that
 * construction can go on with, and `create` later discards the model. Memory bits lie in one row,
 * word after word. Unknown addresses are carried as -1.
 */
#include "host/synth/megafunction_parts.h"

#include <algorithm>

#include "host/gates/cdb_sgate_component.h"
#include "host/synth/mif.h"

int MEGAFUNCTION_PARAMETERS::get_size(const std::string& name) {
    if (m_instance->find_parameter(name)) return get_size(name, 1);
    complain(name + " is missing");
    return 1;
}

int MEGAFUNCTION_PARAMETERS::get_size(const std::string& name, int def) {
    const CDB_SGATE_PARAMETER* parameter = m_instance->find_parameter(name);
    if (!parameter) return def;
    const int* value = std::get_if<int>(&parameter->value);
    if (value && *value >= 1) return *value;
    complain(name + " must be a number from 1, not \"" + parameter->get_text() + "\"");
    // A size below 1 or one that isn't a number becomes 1, so that vectors sized by it stay valid
    // until the complaint is looked at.
    return 1;
}

int MEGAFUNCTION_PARAMETERS::get_address_width(const std::string& name) {
    constexpr int WIDEST = 48;  // the number of each bit then fits a long
    const int width = get_size(name);
    if (width <= WIDEST) return width;
    complain(name + " is above " + std::to_string(WIDEST));
    return WIDEST;
}

std::string MEGAFUNCTION_PARAMETERS::get_text(const std::string& name) const {
    const CDB_SGATE_PARAMETER* parameter = m_instance->find_parameter(name);
    return parameter ? parameter->get_text() : "";
}

std::string MEGAFUNCTION_PARAMETERS::get_choice(const std::string& name,
                                                const std::vector<std::string>& choices) {
    const std::string text = get_text(name);
    // The first choice is also the default, so the order of the list matters: {"OFF", "ON"} gives
    // "OFF" for an absent or empty parameter.
    if (text.empty()) return choices.front();
    std::string expected;
    for (const std::string& choice : choices) {
        if (text == choice) return text;
        expected += (expected.empty() ? "\"" : ", \"") + choice + "\"";
    }
    complain(name + " must be one of " + expected + ", not \"" + text + "\"");
    return choices.front();
}

// Counts from bit 0 to the first gap: with bits 0, 1 and 3 connected the result is 2.
int MEGAFUNCTION_PARAMETERS::count_connected_bits(const std::string& port) const {
    int bits = 0;
    while (m_instance->get_port_iterm(port.c_str(), bits)) ++bits;
    return bits;
}

bool MEGAFUNCTION_PARAMETERS::is_used(const std::string& port) const {
    const CDB_SGATE_ITERM* iterm = m_instance->get_port_iterm(port.c_str(), 0);
    // Bit 0 speaks for the whole port, and a port tied to ground there counts as unused.
    return iterm && !iterm->is_gnd();
}

void MEGAFUNCTION_PARAMETERS::complain(const std::string& text) {
    // The first complaint stays, as later ones may merely follow from the value that replaced the
    // bad one.
    if (m_complaint.empty()) m_complaint = text;
}

long sim_get_number(const SIM_BIT* bits, int width) {
    long number = 0;
    for (int i = 0; i < width; ++i) {
        // A single unknown bit makes the whole number unknown. Otherwise bit 0 counts least: 0, 1,
        // 1 gives 6.
        if (bits[i] == SIM_X) return -1;
        if (bits[i] == SIM_1) number |= 1L << i;
    }
    return number;
}

void MODEL_MEMORY::init(size_t bits, SIM_BIT rest, const std::string& file,
                        MEGAFUNCTION_PARAMETERS& parameters) {
    m_row.assign(bits, rest);
    if (file.empty()) return;
    SUTIL_MIF mif;
    std::string error;
    if (!sutil_read_mif(file, &mif, &error)) return parameters.complain(error);
    // A file that is too short leaves the remaining bits at `rest`, and what it has beyond the end
    // is ignored: of 32 bits, a file with 24 sets the first 24.
    const size_t given = std::min(bits, mif.bits.size());
    for (size_t i = 0; i < given; ++i) m_row[i] = mif.bits[i] ? SIM_1 : SIM_0;
}

void MODEL_MEMORY::write(long word, int words, int width, int bit, SIM_BIT value, SIM_BIT enable) {
    // A word beyond the end is dropped, which can happen when the word count is below what the
    // address can reach.
    if (enable == SIM_0 || word >= words) return;
    // An unknown address may mean any word, so each of them is written with an unknown enable:
    // with 4 words, -1 runs from 0 to 3. A known address, say 2, runs from 2 to 2 and keeps its
    // enable.
    const long last = word < 0 ? words - 1 : word;
    if (word < 0) enable = SIM_X;
    for (word = std::max(word, 0L); word <= last; ++word) {
        // For a width of 8, bit 2 of word 3 is at 3 * 8 + 2 = 26.
        SIM_BIT& stored = m_row[size_t(word) * width + bit];
        stored = sim_select(enable, stored, value);
    }
}
