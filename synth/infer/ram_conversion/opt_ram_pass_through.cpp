#include "synth/infer/ram_conversion/opt_ram_pass_through.h"

#include <bit>

#include "synth/infer/infer_gate_maker.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/ram_conversion/opt_ram_contents.h"

namespace {

using HINT = SYNTH::SUTIL::RAM_BYPASS_FF_HINT;
using ITERMS = OPT_RAM_CANDIDATE::ITERMS;

struct WRITE_PORT {
    CDB_SGATE_ITERM* enable;
    const ITERMS& address;
    const ITERMS& data;
    const ITERMS& byte_enables;
    RAM_SECONDARY_SIGNALS signals;
};

struct READ_PORT {
    const ITERMS& address;          // before its registers, if it has any
    RAM_SECONDARY_SIGNALS signals;  // of those registers
    CDB_SGATE_ITERM* read_enable;
    const OPT_RAM_CANDIDATE::OTERMS& data;
};

WRITE_PORT get_write_port(const OPT_RAM_CANDIDATE& ram, CDB_RAM_PORT_ENUM port) {
    if (port == CDB_RAM_PORT_B) {
        return {ram.m_write_enable_b_iterm, ram.m_write_address_b_dff_d_iterm_vec,
                ram.m_comp_data_in_b_iterm_vec, ram.m_byte_enable_b_iterm_vec, ram.m_write_control_signals_b};
    }
    return {ram.m_write_enable_a_iterm, ram.m_write_address_a_dff_d_iterm_vec, ram.m_comp_data_in_a_iterm_vec,
            ram.m_byte_enable_a_iterm_vec, ram.m_write_control_signals};
}

READ_PORT get_read_port(const OPT_RAM_CANDIDATE& ram, CDB_RAM_PORT_ENUM port) {
    const bool is_b = port == CDB_RAM_PORT_B;
    const bool is_b_of_instance = ram.m_is_true_dual_port ? is_b : !ram.m_is_single_port;
    const bool is_b_by_address = is_b_of_instance || ram.m_is_orvdpram;

    RAM_SECONDARY_SIGNALS bypass_read_signals =
        is_b ? ram.m_read_address_b_dff_signals : ram.m_read_address_a_dff_signals;
    if (CDB_SGATE_ITERM* stall =
            is_b_of_instance ? ram.m_port_b_address_stall_iterm : ram.m_port_a_address_stall_iterm) {
        INFER_ASSERT(bypass_read_signals.clock_enable_iterm == NULL);
        bypass_read_signals.clock_enable_iterm = stall;
    }
    const ITERMS& registered =
        is_b ? ram.m_read_address_b_dff_d_iterm_vec : ram.m_read_address_a_dff_d_iterm_vec;
    const ITERMS& unregistered =
        is_b_by_address ? ram.m_comp_address_b_iterm_vec : ram.m_comp_address_a_iterm_vec;
    return {bypass_read_signals.is_clock_connected() ? registered : unregistered, bypass_read_signals,
            is_b_of_instance ? ram.m_read_enable_b_iterm : ram.m_read_enable_a_iterm,
            is_b ? ram.m_data_out_b_oterm_vec : ram.m_data_out_a_oterm_vec};
}

// The low address bits of a port that tell its words apart inside one word of a wider port.
size_t count_sub_word_bits(size_t width, size_t other_width) {
    if (width >= other_width) return 0;
    INFER_ASSERT(other_width % width == 0);
    return std::bit_width(other_width / width) - 1;
}

// Builds the logic of one pairing. A signal gets one register however many bits need it.
class PASS_THROUGH_BUILDER {
public:
    PASS_THROUGH_BUILDER(const OPT_RAM_CANDIDATE& ram, const OPT_RAM_CONTENTS& contents, OPT_RAM_BYPASS kind,
                         const WRITE_PORT& write, const READ_PORT& read,
                         std::vector<OPT_RAM_BYPASS_REGISTER>& registers)
        : m_ram(ram),
          m_contents(contents),
          m_write(write),
          m_read(read),
          m_registers(registers),
          m_make(ram.m_netlist, ram.get_name_node()),
          m_is_registered(kind == OPT_RAM_BYPASS::REGISTERED),
          // Data-out registers don't show word 0 at power-up.
          m_has_init(m_is_registered && !ram.m_use_data_out_dffs_as_read_address_dffs && contents.has_init()),
          m_write_width(write.data.size()),
          m_read_width(read.data.size()),
          m_write_sub_bits(count_sub_word_bits(m_write_width, m_read_width)),
          m_read_sub_bits(count_sub_word_bits(m_read_width, m_write_width)),
          m_write_controls(m_is_registered ? get_controls(write.signals) : INFER_CONTROLS(write.signals)),
          m_read_controls(get_controls(read.signals)),
          m_read_address(read.address.size()) {}

    void build() {
        const INFER_SIGNAL hit = create_bypass_select();
        const INFER_BUS data =
            m_write_width > m_read_width ? select_read_data_from_wider_write_data_mw() : get_write_data();
        const INFER_BUS selects = get_init_for_select(get_enables_for_bits(hit));
        for (size_t bit = 0; bit < m_read_width; ++bit) {
            if (m_read.data[bit]) {
                m_make.mux_behind(m_read.data[bit], selects[bit], data[bit]);
            } else if (m_write_width < m_read_width) {
                infer_msg_debug(
                    "select_read_data_from_smaller_write_data data_index = %zu, cannot adopt fanouts", bit);
            }
        }
    }

private:
    // Registers

    // What was read must stay at the outputs while the port is not reading.
    INFER_CONTROLS get_controls(const RAM_SECONDARY_SIGNALS& signals) const {
        INFER_CONTROLS controls = signals;
        CDB_SGATE_ITERM* enable = signals.clock_enable_iterm;
        if (!m_read.read_enable || rtl_iterms_have_same_source(enable, m_read.read_enable)) return controls;
        controls.enable = m_read.read_enable;
        if (enable) controls.enable = m_make.and_gate({m_read.read_enable, enable});
        return controls;
    }

    CDB_SGATE_OTERM* create_bypass_dff(INFER_SIGNAL data_source, const INFER_CONTROLS& controls,
                                       HINT::BYPASS_FF_TYPE type, bool power_up = false) {
        INFER_ASSERT(!controls.clock.is_open());
        CDB_SGATE_OTERM* q = m_make.dff(data_source, controls, nullptr);
        auto* reg = static_cast<CDB_SGATE_DFF*>(q->get_my_node());
        reg->set_power_up_flags(CDB_SGATE_DFF::POWER_UP_KNOWN |
                                (power_up ? CDB_SGATE_DFF::POWER_UP_VALUE : 0));
        m_registers.push_back({reg, type});
        return q;
    }

    // A signal of the writing port, a cycle late if the logic is registered.
    INFER_SIGNAL delay(INFER_SIGNAL signal, HINT::BYPASS_FF_TYPE type) {
        return m_is_registered ? create_bypass_dff(signal, m_write_controls, type) : signal;
    }

    // The same for data, whose register powers up to the bit of word 0 that the first read would show.
    INFER_SIGNAL delay_data(INFER_SIGNAL signal, size_t read_bit) {
        if (!m_is_registered) return signal;
        const bool is_mixed_width = m_write_width != m_read_width;
        CDB_SGATE_OTERM* q = create_bypass_dff(signal, m_write_controls,
                                               is_mixed_width ? HINT::WRITE_ADDRESS : HINT::WRITE_DATA);
        if (m_has_init) m_contents.add_init_state(q->get_my_node(), read_bit);
        return q;
    }

    // The memory absorbs the design's address registers, so these are copies. Bits beyond the last are 0.
    INFER_SIGNAL get_read_address(size_t bit) {
        if (bit >= m_read.address.size()) return INFER_SIGNAL::gnd();
        if (!m_read.signals.is_clock_connected()) return m_read.address[bit];
        if (m_read_address[bit].is_open()) {
            m_read_address[bit] = create_bypass_dff(m_read.address[bit], m_read_controls, HINT::READ_ADDRESS);
        }
        return m_read_address[bit];
    }

    INFER_SIGNAL get_write_address(size_t bit) {
        if (bit >= m_write.address.size()) return INFER_SIGNAL::gnd();
        return delay(m_write.address[bit], HINT::WRITE_ADDRESS);
    }

    // Selects

    // The port writes, and into the word that is read or a word that overlaps it.
    INFER_SIGNAL create_bypass_select() {
        INFER_BUS terms = {get_write_enable()};
        const ITERMS write_word(m_write.address.begin() + m_write_sub_bits, m_write.address.end());
        const ITERMS read_word(m_read.address.begin() + m_read_sub_bits, m_read.address.end());
        if (addresses_are_in_step() && rtl_iterm_vectors_have_same_source(write_word, read_word))
            return terms[0];

        const ITERMS& longer = write_word.size() > read_word.size() ? write_word : read_word;
        for (size_t bit = 0; bit < longer.size(); ++bit) {
            if (bit >= std::min(write_word.size(), read_word.size()) && longer[bit]->is_gnd()) {
                infer_msg_debug("Found fake mixed-width case - changing number of lsbs");
                continue;
            }
            const INFER_SIGNAL differs = m_make.xor_gate(
                {get_write_address(m_write_sub_bits + bit), get_read_address(m_read_sub_bits + bit)});
            terms.push_back(!differs);
        }
        return m_make.and_gate(terms);
    }

    INFER_SIGNAL get_write_enable() {
        if (!m_is_registered) return m_write.enable;
        INFER_CONTROLS controls = m_write_controls;
        // Cleared data-out registers show 0 whatever was written, and this logic has the last word.
        if (m_ram.m_use_data_out_dffs_as_read_address_dffs && m_read.signals.clear_iterm) {
            controls.clear = m_read.signals.clear_iterm;
        }
        return create_bypass_dff(m_write.enable, controls, HINT::ENABLE);
    }

    // Both addresses go through no register, or through registers that do the same.
    bool addresses_are_in_step() const {
        return m_is_registered ? m_write.signals == m_read.signals : !m_read.signals.is_clock_connected();
    }

    // For each read bit: the write hits that very bit.
    INFER_BUS get_enables_for_bits(INFER_SIGNAL hit) {
        const INFER_BUS sub_words = decode_written_sub_word();
        const INFER_BUS bytes = get_byte_enables();
        if (sub_words.empty() && bytes.empty()) return INFER_BUS(m_read_width, hit);

        INFER_BUS enables;
        for (size_t bit = 0; bit < m_read_width; ++bit) {
            const INFER_SIGNAL sub_word = sub_words.empty() ? INFER_SIGNAL() : sub_words[bit / m_write_width];
            enables.push_back(m_make.and_gate({hit, sub_word, get_enable_for_bit(bytes, bit)}));
        }
        return enables;
    }

    // Empty unless the read word holds several written ones.
    INFER_BUS decode_written_sub_word() {
        if (m_write_sub_bits == 0) return {};
        INFER_BUS address;
        for (size_t bit = 0; bit < m_write_sub_bits; ++bit) address.push_back(get_write_address(bit));
        return infer_bus(m_make.decoder(address, size_t{1} << m_write_sub_bits, "bypass_decoder"));
    }

    INFER_BUS get_byte_enables() {
        INFER_BUS bytes;
        for (CDB_SGATE_ITERM* enable : m_write.byte_enables) bytes.push_back(delay(enable, HINT::ENABLE));
        return bytes;
    }

    // The byte enable of the written bit that the read bit shows; open when there are none.
    INFER_SIGNAL get_enable_for_bit(const INFER_BUS& bytes, size_t read_bit) {
        if (bytes.empty()) return {};
        const size_t byte_size = m_write_width / bytes.size();
        if (m_write_width <= m_read_width) return bytes[read_bit % m_write_width / byte_size];
        INFER_BUS choices;
        for (size_t bit = read_bit; bit < m_write_width; bit += m_read_width)
            choices.push_back(bytes[bit / byte_size]);
        return m_make.wide_mux(get_read_sub_word(), choices, "mux");
    }

    // A block shows 0 until its first read. So long the data registers, which hold word 0, are passed.
    INFER_BUS get_init_for_select(INFER_BUS selects) {
        if (!m_has_init) return selects;
        const INFER_CONTROLS controls = get_controls({.clock_iterm = m_write.signals.clock_iterm});
        CDB_SGATE_OTERM* first_cycle =
            create_bypass_dff(INFER_SIGNAL::gnd(), controls, HINT::ENABLE, /*power_up=*/true);
        for (INFER_SIGNAL& select : selects) select = m_make.or_gate({select, first_cycle});
        return selects;
    }

    // Data, for each read bit

    // A narrow write is repeated along the read word. The copies share a register, unless each has its own
    // power-up value.
    INFER_BUS get_write_data() {
        INFER_BUS data;
        for (size_t bit = 0; bit < m_read_width; ++bit) {
            const bool is_copy = bit >= m_write_width && !m_has_init;
            data.push_back(is_copy ? data[bit % m_write_width]
                                   : delay_data(m_write.data[bit % m_write_width], bit));
        }
        return data;
    }

    INFER_BUS get_read_sub_word() {
        INFER_BUS address;
        for (size_t bit = 0; bit < m_read_sub_bits; ++bit) address.push_back(get_read_address(bit));
        return address;
    }

    INFER_BUS select_read_data_from_wider_write_data_mw() {
        // With both sides in step the choice can be made before the registers, which saves most of them.
        const bool chooses_first = m_is_registered && addresses_are_in_step() && !m_ram.m_is_true_dual_port;
        const INFER_BUS select =
            chooses_first ? INFER_BUS(m_read.address.begin(), m_read.address.begin() + m_read_sub_bits)
                          : get_read_sub_word();
        INFER_BUS data;
        for (size_t read_bit = 0; read_bit < m_read_width; ++read_bit) {
            INFER_BUS choices;
            for (size_t bit = read_bit; bit < m_write_width; bit += m_read_width) {
                choices.push_back(chooses_first ? m_write.data[bit]
                                                : delay_data(m_write.data[bit], read_bit));
            }
            const INFER_SIGNAL chosen = m_make.wide_mux(select, choices, "mux");
            data.push_back(chooses_first ? delay_data(chosen, read_bit) : chosen);
        }
        return data;
    }

    const OPT_RAM_CANDIDATE& m_ram;
    const OPT_RAM_CONTENTS& m_contents;
    const WRITE_PORT& m_write;
    const READ_PORT& m_read;
    std::vector<OPT_RAM_BYPASS_REGISTER>& m_registers;
    const INFER_GATE_MAKER m_make;
    const bool m_is_registered;
    const bool m_has_init;
    const size_t m_write_width;
    const size_t m_read_width;
    const size_t m_write_sub_bits;
    const size_t m_read_sub_bits;
    const INFER_CONTROLS m_write_controls;
    const INFER_CONTROLS m_read_controls;
    INFER_BUS m_read_address;  // the copies made so far; open for the others
};

}  // namespace

void create_bypass_logic(const OPT_RAM_CANDIDATE& ram, const OPT_RAM_CONTENTS& contents, OPT_RAM_BYPASS kind,
                         CDB_RAM_PORT_ENUM writer, CDB_RAM_PORT_ENUM reader,
                         std::vector<OPT_RAM_BYPASS_REGISTER>& registers) {
    const WRITE_PORT write = get_write_port(ram, writer);
    const READ_PORT read = get_read_port(ram, reader);
    const bool never_writes = !write.enable || write.enable->is_gnd() || write.data.empty();
    if (never_writes || !opt_is_vec_connected(read.data)) return;
    PASS_THROUGH_BUILDER(ram, contents, kind, write, read, registers).build();
}
