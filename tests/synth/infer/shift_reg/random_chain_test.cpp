// Random chains, inferred, broken and split in every way, and held against the simulator.

#include <random>

#include "host/synth/sutil_device.h"
#include "synth/infer/choice/opt_ram_block_info.h"
#include "synth/infer/choice/opt_ram_choice_records.h"
#include "tests/synth/infer/shift_reg/shift_reg_fixture.h"

namespace {

// Buses of chains with taps, branches, rings, inversions and logic at their ends, in several hierarchies. Some begin
// at the registers of a ROM, which takes them in.
class RANDOM_CHAINS : public CHAIN_DESIGN {
public:
    // Every random choice of a test run comes from this one generator, so a seed settles the
    // design and the breaks made in it later. Adding, dropping or moving a draw changes all that
    // follows it for that seed.
    RANDOM_CHAINS(DEV_FAMILY_ENUM family, unsigned seed) : CHAIN_DESIGN(family, "tiny"), m_random(seed) {
        run.family.min_shift_bits = 24;
        facade()->get_global_options()->set_option(ACF_SHIFT_REGISTER_CONVERSION, false);
        run.set_option("", ACF_ANY_ROM_SIZE, true);
        if (one_in(3)) allow_any_size();
        if (!one_in(3)) run.set_option("", ACF_SHIFT_REGISTER_MERGE, ACF_VALUE_ALWAYS);
        // The threshold is 1650 ps, a path 150 and 200 for each gate. Up to 3333 a clock is too fast anyway.
        const bool is_slow = one_in(2);
        // Both cases give the same margins. By the figures above, a path without gates has 1450,
        // 1650 or 1850 left at clocks of 1600, 1800 and 2000, around the threshold of 1650. The
        // slow case adds 2000 to clock and threshold alike.
        cfg_set_value("opt_tds_sr_slack_threshold", is_slow ? "3650" : "");
        sutil_set_clock_period(clk.driver(), (is_slow ? 3600 : 1600) + 200 * pick(0, 2));
        // At most one bus of a design starts at zero: bus 0 for seed 0, none for seed 1, bus 2 for
        // seed 2, bus 1 for seed 3, and so on in fours.
        for (int i = 0; i < 3; ++i)
            add_bus("bus" + std::to_string(i), /*starts_at_zero=*/(seed + i) % 4 == 0);
    }

    // Both ends are included: pick(3, 14) takes a remainder of 12, which is 0 to 11, and adds 3. A
    // high of low - 1 would divide by zero, so callers must not pass an empty range.
    int pick(int low, int high) { return low + m_random() % (high - low + 1); }
    bool one_in(int n) { return pick(1, n) == 1; }

private:
    // What the chains of a bus have in common. It is filled as an aggregate, so the order of the
    // fields must match the initializer in add_bus.
    struct BUS {
        GATE_CONTROLS controls;
        // Registers from one tap to the next. Runs of 5, 10 and 5 put taps behind registers 5, 15
        // and 20.
        std::vector<int> runs;
        bool has_gates_before, has_gates_behind, is_ring, begins_at_rom, starts_at_zero;
    };

    void add_bus(const std::string& name, bool starts_at_zero) {
        BUS bus = {{one_in(6) ? !clk : clk}, {}, one_in(2), one_in(3), one_in(5), one_in(5), starts_at_zero};
        if (one_in(3)) bus.controls.enable = through_gates(m_enable, pick(0, 2));
        if (one_in(5)) bus.controls.clear = m_clear;
        const int distance = pick(3, 14);
        for (int taps = one_in(2) ? 1 : pick(2, 3); taps > 0; --taps) {
            // About seven runs in ten keep the common distance, so that many buses have evenly
            // spaced taps. One in five is twice as long, and one in eight of the rest has a length
            // of its own.
            bus.runs.push_back(one_in(5) ? 2 * distance : one_in(8) ? pick(1, 12) : distance);
        }
        if (facade()->get_family() == DEV_FAMILY_TESKA) bus.runs[0] += 4;
        const int hierarchies = pick(1, 4);
        for (int bit = one_in(2) ? pick(8, 14) : pick(1, 5); bit > 0; --bit) {
            // Bits may share a base name: bit 5 and bit 4 both become 2 when halved. The number
            // that make_name adds still keeps their registers apart.
            add_chain(
                "u" + std::to_string(bit % hierarchies) + "|" + name + "_" + std::to_string(bit / pick(1, 2)),
                bus);
        }
    }

    std::string make_name(const std::string& base) { return base + "[" + std::to_string(++m_names) + "]"; }

    // Being a ring comes before being fed by a tap, and that before a ROM. The ring's XOR gets
    // ground as its second input, which passes the pin on unchanged until add_chain puts the end
    // of the chain there.
    GATE_SIGNAL make_source(const BUS& bus) {
        const GATE_SIGNAL pin = m_pins[pick(0, 3)];
        if (bus.is_ring) return one_in(2) ? xor_gate({pin, GATE_SIGNAL::gnd()}) : pin;
        // Taps are recorded only as chains are built, so this branches off an earlier chain,
        // perhaps one of another bus, and never off the chain being made.
        if (!m_taps.empty() && one_in(10)) return m_taps[pick(0, m_taps.size() - 1)];
        if (!bus.begins_at_rom || one_in(3)) return through_gates(pin, bus.has_gates_before ? pick(0, 3) : 0);
        const GATE_SIGNAL one = GATE_SIGNAL::vcc();
        // Two pins select among four constants, which makes a small table. Only the third entry
        // varies, so the contents are 1, 0, 1, 1 or 1, 0, 0, 1.
        return wide_mux(make_name("rom"), {m_pins[0], m_pins[1]}, {one, !one, one_in(2) ? one : !one, one});
    }

    // Lays the registers run by run, with data as the output of the latest one and first as the
    // head. Each run has at least one register, so first is set when the loops end.
    void add_chain(const std::string& name, const BUS& bus) {
        const GATE_SIGNAL source = make_source(bus);
        GATE_SIGNAL data = source, first;
        for (int length : bus.runs) {
            for (int i = 0; i < length; ++i) {
                data = reg(make_name(name), one_in(150) ? !data : data, bus.controls);
                if (first.is_open()) first = data;
                // Known without the value flag means a start at zero. This comes before disturb,
                // which may then turn a single register to one.
                if (bus.starts_at_zero)
                    static_cast<CDB_SGATE_DFF*>(data.gate())
                        ->set_power_up_flags(CDB_SGATE_DFF::POWER_UP_KNOWN);
                // A ROM takes in its register whatever that starts at.
                if (!(bus.begins_at_rom && data.gate() == first.gate()) && one_in(200))
                    disturb(static_cast<CDB_SGATE_DFF*>(data.gate()));
            }
            m_taps.push_back(data);
            // Each tap drives logic outside the chain and an output of its own, so a tap in the
            // middle has to stay available and not just the last register.
            const GATE_SIGNAL seen = through_gates(data, bus.has_gates_behind ? pick(0, 3) : 0);
            output(make_name("y"), xor_gate({fixed_reg(make_name("tap"), seen), m_pins[0]}));
        }
        // The name may be gone, since disturb can take it from the first register too.
        if (one_in(4) && first.gate()->get_instance_name()) {
            first.gate()->get_instance_name()->set_option(ACF_SHIFT_REGISTER_MERGE, ACF_VALUE_OFF);
        }
        // A ring with a gate feeds back the pin XOR the last register. Without one, the first
        // register loses its pin and takes the inverse of the last: three registers from 000 go
        // through 100, 110, 111, 011 and 001 back to 000, if no inversion lies between them.
        if (!bus.is_ring) return;
        // Without a gate a ring can only shift its own inverse.
        source.gate()->get_sgate_type() == CDB_SGATE_COMB_ENUM ? connect(source, 1, data)
                                                               : connect(first, CDB_SGATE_DFF::DATA, !data);
    }

    // Makes one register differ from its neighbours in start value, enable, option or name. It
    // runs at most once for a register, just after its creation, so the name that the option needs
    // is still there.
    void disturb(CDB_SGATE_DFF* dff) {
        switch (pick(0, 3)) {
            case 0:
                return dff->set_power_up_flags(CDB_SGATE_DFF::POWER_UP_KNOWN | CDB_SGATE_DFF::POWER_UP_VALUE);
            case 1:
                return connect(dff, CDB_SGATE_DFF::ENABLE, m_pins[1]);
            case 2:
                return dff->get_instance_name()->set_option(ACF_RAMSTYLE,
                                                            pick(ACF_VALUE_LOGIC, ACF_VALUE_M4K));
            default:
                return dff->set_instance_name(nullptr);
        }
    }

    std::mt19937 m_random;
    int m_names = 0;
    GATE_BUS m_pins = {fixed_reg("p0", input("d0")), fixed_reg("p1", input("d1")),
                       fixed_reg("p2", input("d2")), fixed_reg("p3", input("d3"))};
    GATE_SIGNAL m_enable = fixed_reg("enable_reg", or_gate(inputs("enable", 2)));
    GATE_SIGNAL m_clear = and_gate(inputs("clear", 6));
    // The last register of each run in all chains so far, from which later chains may branch.
    GATE_BUS m_taps;
};

// Asks candidates for breaks in any order. Each must account for the registers that it gives back.
class RANDOM_BREAKER {
public:
    // The list is held by reference, so parts added here are also seen by the steps that follow in
    // the run.
    explicit RANDOM_BREAKER(RANDOM_CHAINS& design) : d(design), m_candidates(design.run.candidates) {
        opt_ram_get_ram_block_info_for_family(m_small, m_medium, m_large, &d.run.family);
    }

    void break_some() {
        // The size is read anew each time because a split appends its parts, which then get breaks
        // of their own. The reference to the candidate outlasts a growing list, as the list holds
        // pointers.
        for (size_t i = 0; i < m_candidates.size(); ++i) {
            OPT_RAM_BLOCK_CANDIDATE& candidate = *m_candidates[i];
            if (!candidate.is_shift_reg()) continue;
            candidate.set_ram_block_info(d.one_in(2) ? m_small.get() : nullptr);
            for (int n = d.pick(0, 3); n > 0 && candidate.get_implement_in_block_ram(); --n)
                break_once(candidate);
            // The block info belongs to this breaker, which is gone before the conversion, so no
            // candidate may keep a pointer to it.
            candidate.set_ram_block_info(nullptr);
            if (d.one_in(4)) candidate.set_for_full_design();
        }
    }

private:
    // A candidate that is given up counts as zero, so all its bits then count as given back.
    int count_bits() const {
        int bits = 0;
        for (const auto* candidate : m_candidates)
            bits += candidate->get_implement_in_block_ram() ? candidate->get_n_bits() : 0;
        return bits;
    }

    void break_once(OPT_RAM_BLOCK_CANDIDATE& candidate) {
        const int bits = count_bits();
        const std::optional<int> cost = apply_break(candidate, d.pick(0, 8));
        // If the total falls from 160 to 128, the break must have reported 32. An answer of 0
        // demands that nothing changed. Without an answer both sides are the same, and nothing is
        // checked.
        EXPECT_EQ(bits - count_bits(), cost.value_or(bits - count_bits()));
    }

    // Answers the registers that the candidate says it has given back, where it does.
    std::optional<int> apply_break(OPT_RAM_BLOCK_CANDIDATE& candidate, int kind) {
        const auto give_up_if = [&](bool condition) {
            candidate.set_implement_in_block_ram(!condition, nullptr);
        };
        int blocks = 0, registers = 0;
        bool flag = false;
        switch (kind) {
            case 0:
                // The cost is read before the break, because afterwards the candidate has another
                // shape.
                candidate.get_min_memory_utilization(blocks, registers);
                if (!candidate.can_break(blocks)) return 0;
                candidate.break_least_util();
                return registers;
            case 1:
                // Here blocks merely holds the number of registers foretold, which the break must
                // then report. If it fails, the candidate is given up, and the number has to cover
                // all its bits.
                blocks = candidate.get_n_regs_of_min_break_for_speed();
                candidate.try_min_breaking(registers, flag);
                EXPECT_EQ(registers, blocks);
                give_up_if(!flag);
                return registers;
            case 2:
                // Called for the state that it prepares. Its answer is dropped, and
                // can_break_for_timing decides.
                candidate.is_timing_critical_prepare_state();
                if (!candidate.can_break_for_timing()) return 0;
                registers = candidate.get_n_regs_of_min_break();
                candidate.break_for_timing();
                return registers;
            case 3:
                if (candidate.get_number_of_taps() > 1 || candidate.get_ram_depth() < 8) return 0;
                candidate.update_for_critical_components(m_candidates, 0, flag);
                give_up_if(flag);
                // This path yields no count of registers, so break_once has nothing to compare.
                return std::nullopt;
            case 4:
            case 5:
                return split(candidate);
            default:
                return break_for_timing_within(candidate, d.one_in(3) ? d.pick(1, 60) : 1000);
        }
    }

    // The cost is what the split takes from a stock of 100 registers: 88 left means 12 spent. The
    // parts must join the list before the bits are counted again, or their bits would pass for
    // registers given back.
    int split(OPT_RAM_BLOCK_CANDIDATE& candidate) {
        constexpr int REGISTERS = 100;
        INFER_RESOURCE_COUNT_INFO counts = {
            {d.pick(0, 4), d.pick(1, 3)}, REGISTERS, {m_small.get(), m_medium.get()}};
        OPT_CANDIDATES parts;
        candidate.try_split_hierarchies(&parts, &counts);
        m_candidates.insert(m_candidates.end(), parts.begin(), parts.end());
        return REGISTERS - counts.m_dffs_available;
    }

    // The call lowers left by what it spends, so a budget of 60 with 45 left answers 15. It may
    // not overspend, and where it returns true, keep decides whether the candidate stays in block
    // RAM.
    int break_for_timing_within(OPT_RAM_BLOCK_CANDIDATE& candidate, int budget) {
        if (!candidate.is_timing_critical_prepare_state()) return 0;
        int left = budget;
        bool keep = false;
        OPT_RAM_BLOCK_CANDIDATE* part = nullptr;
        if (candidate.try_heuristic_config_and_update_ndffs(left, keep, m_candidates, &part, d.pick(1, 2))) {
            candidate.set_implement_in_block_ram(keep, nullptr);
        }
        EXPECT_GE(left, 0);
        return budget - left;
    }

    RANDOM_CHAINS& d;
    OPT_CANDIDATES& m_candidates;
    std::unique_ptr<OPT_RAM_BLOCK_INFO> m_small, m_medium, m_large;
};

// Whether the candidate list is taken away before the search, broken by RANDOM_BREAKER, or left to
// the choice of the run.
enum class BREAKS { NONE_AT_ONCE, AT_RANDOM, BY_THE_CHOICE };

struct FLOW {
    const char* name;
    DEV_FAMILY_ENUM family;
    BREAKS breaks;
    std::vector<const char*> settings;  // that are on
    std::vector<const char*> must_see;  // in the debug lines of some seed
};

class RandomChains : public testing::TestWithParam<FLOW> {};

// Builds a design for each seed, finds, breaks and converts its chains, then compares behaviour.
// The device and the flow's settings must be in place before the first design is built.
TEST_P(RandomChains, SimulateAsBefore) {
    constexpr int SEEDS = 30;
    const FLOW& flow = GetParam();
    SUTIL_DEVICE::add_device(flow.family, "tiny", {{DEV_MLAB, 1}, {DEV_MEDIUM_RAM_BLOCK, 2}, {DEV_FF, 900}});
    for (const char* setting : flow.settings) cfg_set_value(setting, "on");
    cfg_set_value("rtl_report_shift_registers_found", "on");
    cfg_set_value("opt_timing_driven_rom_inference", "off");
    cfg_set_value("opt_ram_dff_increase_limit_percentage_absolute", "100");

    int proven = 0;  // instances
    std::vector<const char*> unseen = flow.must_see;
    for (int seed = 0; seed < SEEDS; ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        RANDOM_CHAINS d(flow.family, seed);
        cfg_set_value("infer_sr_split_min_width", d.one_in(2) ? "1" : "4");
        // This has to precede the search, which would otherwise have a list to fill.
        if (flow.breaks == BREAKS::NONE_AT_ONCE)
            d.run.shift_registers->set_vec_of_block_ram_candidates(nullptr);
        // ROMs go first, so that they can take in the registers at their outputs before the search
        // for chains claims them.
        d.run.find_roms();
        d.run.find_shift_registers();
        if (flow.breaks == BREAKS::AT_RANDOM) RANDOM_BREAKER(d).break_some();
        if (flow.breaks == BREAKS::BY_THE_CHOICE) d.run.choose();
        d.run.convert();
        // Messages are struck off before the comparison, so a seed that compares too little still
        // counts for them.
        std::erase_if(unseen, [&](const char* text) { return d.run.count_said(text) > 0; });
        const std::string difference = d.run.find_difference(800);
        if (difference.starts_with(TOO_LITTLE_COMPARED)) continue;
        // The first difference ends the whole flow, and the trace names its seed.
        ASSERT_EQ(difference, "");
        proven += d.run.shift_registers->get_shift_registers_created();
    }
    // Seeds skipped above add nothing, so this keeps the test from passing on empty comparisons:
    // 30 seeds must give at least 16 converted instances.
    EXPECT_GT(proven, SEEDS / 2);
    EXPECT_THAT(unseen, testing::IsEmpty());
}

constexpr const char* NO_MARGINS = "infer_ignore_leave_reg_out_dsp_ram";
constexpr const char* SPLIT = "infer_split_shift_registers_by_hierarchy";
constexpr const char* TRIM = "opt_ram_look_beyond_first_level";
constexpr const char* GO_ON = "opt_ram_keep_going_when_no_solution";

// The names become test names, so they must be unique and consist of letters, digits and
// underscores. A text in the last list need only turn up for one of the seeds.
const FLOW FLOWS[] = {
    {"zandor_at_once", DEV_FAMILY_ZANDOR, BREAKS::NONE_AT_ONCE, {}, {"Aclear issues", "Reinsert in map"}},
    {"earlier_path", DEV_FAMILY_MORPA, BREAKS::AT_RANDOM, {"opt_shift_reg_old_version"}, {"Middle of shift"}},
    {"teska_broken", DEV_FAMILY_TESKA, BREAKS::AT_RANDOM, {}, {"single-tap depth break"}},
    {"morpa_broken",
     DEV_FAMILY_MORPA,
     BREAKS::AT_RANDOM,
     {NO_MARGINS},
     {"single-tap depth break", "multi-tap depth break", "depth+width break", "width break of most",
      "width break of requirement", "Original candidate is converted", "from previous candidate"}},
    {"zandor_broken",
     DEV_FAMILY_ZANDOR,
     BREAKS::AT_RANDOM,
     {"opt_ram_advanced_time_breaking"},
     {"width break of"}},
    {"morpa_chosen",
     DEV_FAMILY_MORPA,
     BREAKS::BY_THE_CHOICE,
     {NO_MARGINS, SPLIT, TRIM, GO_ON},
     {"single-tap depth break", "multi-tap depth break", "width break of", "REMOVING", "Trying to split"}},
    {"teska_chosen", DEV_FAMILY_TESKA, BREAKS::BY_THE_CHOICE, {SPLIT, TRIM, GO_ON}, {"depth break"}},
};

INSTANTIATE_TEST_SUITE_P(Flows, RandomChains, testing::ValuesIn(FLOWS),
                         [](const auto& info) { return info.param.name; });

}  // namespace
