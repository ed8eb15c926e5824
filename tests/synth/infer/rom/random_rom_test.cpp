// Random tables and registers, inferred and held against the simulator.

#include "tests/synth/infer/rom/rom_fixture.h"

namespace {

// Several ROMs whose addresses come from pins, from registers, and from the ROMs before them.
class RANDOM_ROMS : public ROM_DESIGN {
public:
    // Seeding comes before the first draw, so that a failing seed can be run again. The four ROMs
    // form a chain in which each may read the one before, and the last is shown in any case, so
    // the chain has an output.
    RANDOM_ROMS(DEV_FAMILY_ENUM family, unsigned seed) : ROM_DESIGN(family) {
        random.seed(seed);
        run.set_option("", ACF_ANY_ROM_SIZE, one_in(2));
        GATE_BUS data;
        for (int i = 0; i < 4; ++i) {
            const std::string name = "rom" + std::to_string(i);
            data = add_rom(name, make_address(name, data));
            if (i == 3 || one_in(2)) show(name + "_y", data);
        }
    }

private:
    bool one_in(unsigned n) { return random() % n == 0; }

    // With a pin mixed in, so that an output moves even behind a table that is nearly constant.
    void show(const std::string& name, GATE_BUS data) {
        // data is a copy, so these XOR gates do not get into the address of the next ROM.
        for (GATE_SIGNAL& bit : data) bit = xor_gate({bit, m_pins[0]});
        outputs(name, data);
    }

    GATE_CONTROLS pick_controls() {
        GATE_CONTROLS controls = {one_in(8) ? m_other_clock : clk};
        if (one_in(4)) controls.enable = one_in(2) ? m_enable : !m_enable;
        if (one_in(8)) controls.clear = m_clear;
        return controls;
    }

    GATE_BUS make_address(const std::string& name, const GATE_BUS& data_before) {
        GATE_BUS address = one_in(3) ? m_pins : data_before;
        // The first ROM has no data before it and gets its pins here at the latest. Adding the
        // pins to an address that already has them can put one signal on two address bits.
        if (address.size() < 4 || one_in(3)) address.insert(address.end(), m_pins.begin(), m_pins.end());
        std::ranges::shuffle(address, random);
        // Leaves 4 to 6 bits. The minimum keeps resize from padding a shorter bus, and the use of
        // address[3] below relies on there being at least 4.
        address.resize(std::min<size_t>(address.size(), 4 + random() % 3));
        if (one_in(2)) address = regs(name + "_a", address, pick_controls());
        // These changes come after the address registers, so inverted, doubled and constant
        // selects stand between the registers and the table.
        if (one_in(4)) address[0] = !address[0];
        if (one_in(6)) address[1] = !address[1];
        if (one_in(6)) address[2] = address[3];
        if (one_in(10)) address[3] = GATE_SIGNAL::constant(one_in(2));
        return address;
    }

    GATE_BUS add_rom(const std::string& name, const GATE_BUS& address) {
        const int width = 4 + random() % 5;
        const bool is_gate = one_in(4);
        GATE_BUS data =
            is_gate ? read_data(rom_gate(name, address, width, one_in(2) ? pick_controls() : GATE_CONTROLS()))
                    : make_slices(name, address, width);
        if (one_in(5)) return data;
        const GATE_CONTROLS controls = pick_controls();
        for (int bit = 0; bit < width; ++bit) {
            // Bits of a table may have an inverter or controls of their own, which can split the
            // table up. The bits of a gate share one set of controls, since a gate is refused as a
            // whole when one register differs.
            data[bit] = reg(name + "_q" + std::to_string(bit), !is_gate && one_in(4) ? !data[bit] : data[bit],
                            !is_gate && one_in(12) ? pick_controls() : controls);
        }
        return data;
    }

    // Each has the address, or a part of it, in an order of its own.
    GATE_BUS make_slices(const std::string& name, const GATE_BUS& address, int width) {
        GATE_BUS data;
        for (int bit = 0; bit < width; ++bit) {
            GATE_BUS selects = address;
            std::ranges::shuffle(selects, random);
            // Keeps at least 2 selects and at most all of them: with 4, the new size is 2 plus 0
            // to 2.
            if (one_in(3)) selects.resize(2 + random() % (selects.size() - 1));
            if (one_in(12)) selects[0] = !selects[0];
            data.push_back(table(name + "_" + std::to_string(bit), selects, 1)[0]);
        }
        return data;
    }

    GATE_BUS m_pins = inputs("a", 5);
    GATE_SIGNAL m_other_clock = input("other_clock");
    GATE_SIGNAL m_enable = input("enable");
    // An AND of three pins is high for one pattern in eight, so a clear does not hold its
    // registers at zero too often.
    GATE_SIGNAL m_clear = and_gate(inputs("clear", 3));
};

struct TARGET {
    const char* name;
    DEV_FAMILY_ENUM family;
    bool has_lpm_roms;
    bool converts_at_once;
};

class RandomRoms : public testing::TestWithParam<TARGET> {};

TEST_P(RandomRoms, SimulateAsBefore) {
    constexpr int SEEDS = 60;
    int proven = 0;  // instances
    for (int seed = 0; seed < SEEDS; ++seed) {
        RANDOM_ROMS d(GetParam().family, seed);
        if (GetParam().has_lpm_roms) d.use_lpm_roms();
        // Without a list to collect candidates in, ROMs are converted as they are found.
        if (GetParam().converts_at_once) d.run.roms->set_vec_of_block_ram_candidates(nullptr);
        const int instances = d.infer().size();
        ASSERT_EQ(d.run.count_gates(CDB_SGATE_SYNCHRONOUS_RAM_ENUM), 0) << "seed " << seed;
        const std::string difference = d.run.find_difference();
        // A run that compared too little proves nothing, so its instances are left out of the
        // count.
        if (difference.starts_with(TOO_LITTLE_COMPARED)) continue;
        ASSERT_EQ(difference, "") << "seed " << seed;
        proven += instances;
    }
    // Asks for more than 60 compared instances over 60 seeds, so the test cannot pass by inferring
    // next to nothing.
    EXPECT_GT(proven, SEEDS);
}

INSTANTIATE_TEST_SUITE_P(Families, RandomRoms,
                         testing::Values(TARGET{"teska", DEV_FAMILY_TESKA, false, false},
                                         TARGET{"zandor_at_once", DEV_FAMILY_ZANDOR, false, true},
                                         TARGET{"old", DEV_FAMILY_6, false, false},
                                         TARGET{"lpm_rom", DEV_FAMILY_6, true, false}),
                         [](const auto& info) { return info.param.name; });

}  // namespace
