/*
 * Simulates memories whose read path needs no clock: the word follows the address pins or the
 * address register, and goes to the outputs directly or through the output register. Two factories
 * turn the parameters and ports of the two megafunctions into one set of pin numbers, and a ROM
 * simply has no write pins. `settle` recomputes what is visible after inputs changed, while
 * `clock_edges` moves the registers, then writes, then settles. That order keeps the values from
 * before the edge apart from those after it.
 */
#include "host/synth/lut_memory_model.h"

#include <algorithm>

#include "host/gates/cdb_sgate_ram.h"

LUT_MEMORY_MODEL::LUT_MEMORY_MODEL(int width, int address_width, int words)
    : m_width(width), m_words(words), m_q(add_output("q", width)), m_word(width, SIM_0) {
    // Sized even if the register isn't used, since the size of `m_address.bits` serves as the
    // address width throughout, for writing too.
    m_address.bits.assign(address_width, SIM_0);
    m_output.bits.assign(width, SIM_0);
}

std::unique_ptr<MEGAFUNCTION_MODEL> LUT_MEMORY_MODEL::make_orvdpram(MEGAFUNCTION_PARAMETERS& parameters) {
    const int width = parameters.get_size("WIDTH");
    const int address_width = parameters.get_address_width("WIDTHAD");
    std::unique_ptr<LUT_MEMORY_MODEL> model(new LUT_MEMORY_MODEL(
        width, address_width, parameters.get_size("NUMWORDS", cdb_ram_get_word_count(address_width))));
    // The defaults stand for unconnected ports: a clock enable left open is 1 and holds nothing
    // back, while an open `wren` is 0 and never writes.
    model->m_write_address = model->add_input("wraddress", address_width, SIM_0);
    model->m_data = model->add_input("data", width, SIM_0);
    model->m_wren = model->add_input("wren", 1, SIM_0);
    model->m_write_clock = model->add_input("inclock", 1, SIM_0);
    model->m_write_clock_enable = model->add_input("inclocken", 1, SIM_1);
    model->m_read_address = model->add_input("rdaddress", address_width, SIM_0);
    const int read_clock = model->add_input("outclock", 1, SIM_0);
    const int read_clock_enable = model->add_input("outclocken", 1, SIM_1);
    const int clear = model->add_input("aclr", 1, SIM_0);

    // Called only for the complaint: another setting than the one listed has no model, and makes
    // `create` fail. A parameter that is absent passes.
    for (const char* name : {"INDATA_REG", "WRADDRESS_REG", "WRCONTROL_REG"})
        parameters.get_choice(name, {"INCLOCK"});
    parameters.get_choice("RDCONTROL_REG", {"UNREGISTERED"});
    for (const char* name : {"INDATA_ACLR", "WRADDRESS_ACLR", "WRCONTROL_ACLR", "RDCONTROL_ACLR"}) {
        parameters.get_choice(name, {"OFF"});
    }
    const auto set_up = [&](REGISTER& reg, const std::string& name) {
        const bool has_clear = parameters.get_choice(name + "_ACLR", {"OFF", "ON"}) == "ON";
        reg.is_used = parameters.get_choice(name + "_REG", {"UNREGISTERED", "OUTCLOCK"}) == "OUTCLOCK";
        reg.clock_pin = read_clock;
        reg.enable_pin = read_clock_enable;
        // The pin is kept even for an unused register. Its bits are then cleared for nothing, as
        // no reader looks at them.
        if (has_clear) reg.clear_pin = clear;
    };
    set_up(model->m_address, "RDADDRESS");
    set_up(model->m_output, "OUTDATA");

    const std::string file = parameters.get_text("LPM_FILE");
    // An absent file and "UNUSED" both leave the memory at 0. The cast comes before the product,
    // so that words times width isn't computed as an int.
    model->m_memory.init(size_t(model->m_words) * width, SIM_0, file == "UNUSED" ? "" : file, parameters);
    return model;
}

std::unique_ptr<MEGAFUNCTION_MODEL> LUT_MEMORY_MODEL::make_lpm_rom(MEGAFUNCTION_PARAMETERS& parameters) {
    const int width = parameters.get_size("LPM_WIDTH");
    const int address_width = parameters.get_address_width("LPM_WIDTHAD");
    std::unique_ptr<LUT_MEMORY_MODEL> model(new LUT_MEMORY_MODEL(
        width, address_width, parameters.get_size("LPM_NUMWORDS", cdb_ram_get_word_count(address_width))));
    model->m_read_address = model->add_input("address", address_width, SIM_0);
    // The clock port is entered even when its register is unused, so that a simulator finds the
    // pin. Enable and clear stay at -1, for the ROM has neither here.
    const auto set_up = [&](REGISTER& reg, const char* clock, const char* parameter) {
        reg.clock_pin = model->add_input(clock, 1, SIM_0);
        reg.is_used = parameters.get_choice(parameter, {"UNREGISTERED", "REGISTERED"}) == "REGISTERED";
    };
    set_up(model->m_address, "inclock", "LPM_ADDRESS_CONTROL");
    set_up(model->m_output, "outclock", "LPM_OUTDATA");

    const std::string file = parameters.get_text("LPM_FILE");
    if (file.empty()) parameters.complain("LPM_FILE is missing");
    model->m_memory.init(size_t(model->m_words) * width, SIM_0, file, parameters);
    return model;
}

bool LUT_MEMORY_MODEL::is_combinational(int input) const {
    // A register cuts the path from the address, and only its own clear still acts without a
    // clock. An absent clear is -1 and matches no pin. Without registers it is the read address:
    // for an `orvdpram` with 4 address and 8 data bits, `rdaddress` follows 4 + 8 + 3 other pins,
    // so 15 to 18 are combinational.
    if (m_output.is_used) return input == m_output.clear_pin;
    if (m_address.is_used) return input == m_address.clear_pin;
    return input >= m_read_address && input < m_read_address + static_cast<int>(m_address.bits.size());
}

void LUT_MEMORY_MODEL::settle() {
    // The address is cleared before the word is read, or the outputs would still show the word of
    // the old address.
    if (m_address.clear_pin >= 0) m_address.clear(m_inputs[m_address.clear_pin]);
    if (m_output.clear_pin >= 0) m_output.clear(m_inputs[m_output.clear_pin]);
    read_word();
    const std::vector<SIM_BIT>& shown = m_output.is_used ? m_output.bits : m_word;
    std::copy(shown.begin(), shown.end(), m_outputs.begin() + m_q);
}

void LUT_MEMORY_MODEL::read_word() {
    const SIM_BIT* address = m_address.is_used ? m_address.bits.data() : &m_inputs[m_read_address];
    // One unknown address bit makes the number -1, which is handed to the memory as it is.
    const long word = sim_get_number(address, m_address.bits.size());
    for (int i = 0; i < m_width; ++i) m_word[i] = m_memory.read(word, m_words, m_width, i);
}

SIM_BIT LUT_MEMORY_MODEL::get_edge(int clock_pin, int enable_pin,
                                   const std::vector<int>& rising_inputs) const {
    // The result is the chance of a load: 0 without an edge, otherwise the enable, which may be
    // unknown. A pin without an enable, -1, loads at each edge.
    if (std::find(rising_inputs.begin(), rising_inputs.end(), clock_pin) == rising_inputs.end()) return SIM_0;
    return enable_pin < 0 ? SIM_1 : m_inputs[enable_pin];
}

void LUT_MEMORY_MODEL::clock_edges(const std::vector<int>& rising_inputs) {
    read_word();  // the output register gets the word from before the edge
    m_output.load(m_word.data(), get_edge(m_output.clock_pin, m_output.enable_pin, rising_inputs));
    // Loaded only after the word was read above. The other way round, with both registers in use,
    // data would reach the output a clock early.
    m_address.load(&m_inputs[m_read_address],
                   get_edge(m_address.clock_pin, m_address.enable_pin, rising_inputs));
    if (m_write_clock >= 0) {
        // The write pins are used directly, without registers of their own, because inputs still
        // hold their values from before the edge at this point.
        const SIM_BIT enable =
            sim_and(get_edge(m_write_clock, m_write_clock_enable, rising_inputs), m_inputs[m_wren]);
        const long word = sim_get_number(&m_inputs[m_write_address], m_address.bits.size());
        for (int i = 0; i < m_width; ++i)
            m_memory.write(word, m_words, m_width, i, m_inputs[m_data + i], enable);
    }
    // Reads again after the write, so an output without a register shows a word at once that was
    // just written to its address.
    settle();
}
