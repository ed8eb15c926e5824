/*
 * Checks how memories are shared out between RAM blocks and registers when a device is short of
 * either. A CHOICE builds a design and its candidates from a short text, runs choose_blocks, and
 * returns one letter per candidate in the order of the text: S, M or L for the size of the block,
 * - for one that gets none. Cells of the netlist use up resources but have no letter. Further
 * tests cover limits, the choice of a device and the debug dump; those on timing use candidates
 * with overridden answers.
 */
#include "synth/infer/choice/opt_ram_choice.h"

#include <gmock/gmock.h>

#include <random>
#include <sstream>

#include "host/common/cfg.h"
#include "host/common/hdb.h"
#include "host/gates/cdb_sgate_wysiwyg.h"
#include "synth/infer/choice/opt_ram_device_checks.h"
#include "synth/infer/choice/opt_ram_resource_constraints.h"
#include "synth/infer/choice/opt_ram_timing_decision.h"
#include "tests/posted_messages.h"
#include "tests/synth/infer/choice/small_device.h"
#include "tests/synth/infer/support/sized_candidate.h"

namespace {

using SETTINGS = std::map<std::string, std::string>;

struct SIZED_ROM : OPT_RAM_CANDIDATE {
    using OPT_RAM_CANDIDATE::OPT_RAM_CANDIDATE;
    bool is_rom() const override { return true; }
};

// Sets them while it lives.
struct WITH_SETTINGS {
    explicit WITH_SETTINGS(const SETTINGS& values) : settings(values) {
        for (const auto& [name, value] : settings) cfg_set_value(name.c_str(), value.c_str());
    }
    ~WITH_SETTINGS() {
        for (const auto& [name, value] : settings) cfg_set_value(name.c_str(), "");
    }
    SETTINGS settings;
};

// A design of so many registers, and memories that are described as "512x40". Letters in front make it a
// ROM (o), a true dual port (t), a single port (s), forced into blocks (f) or a cell of the netlist (w), which
// may be allowed to become registers (r); (j) is a cell with the address of the one before.
class CHOICE {
public:
    CHOICE(const DEVICE& device, const std::string& memories, int registers = 0)
        : design(device.family, add_device(device)) {
        // These registers are part of the design from the start and count against those of the
        // device.
        if (registers)
            design.output("y",
                          design.reg_chain("r", design.input("a"), registers, {design.input("clk")}).back());
        std::istringstream words(memories);
        for (std::string word; words >> word;) add(word);
    }
    ~CHOICE() {
        // The candidates were released into the list by add and belong to this object. They go
        // before design does, as members are destroyed after this body.
        for (OPT_RAM_BLOCK_CANDIDATE* candidate : candidates) delete candidate;
    }

    std::string decide() {
        choose_blocks(design, candidates);
        // The choice must have cleared the block info of each candidate by now, so the letters
        // have to come from what else it recorded.
        for (const OPT_RAM_BLOCK_CANDIDATE* c : candidates) EXPECT_EQ(c->get_ram_block_info(), nullptr);
        return describe_decisions(candidates);
    }

    template <class CANDIDATE>
    CANDIDATE* add(int depth, int width) {
        // The list takes over ownership; the returned pointer is only for further changes by the
        // caller.
        CANDIDATE* candidate = make_sized_candidate<CANDIDATE>(design, depth, width, "memory").release();
        candidates.push_back(candidate);
        return candidate;
    }

    GATE_DESIGN design;
    OPT_CANDIDATES candidates;

private:
    void add(const std::string& word) {
        const auto is = [&](char letter) { return word.find(letter) != std::string::npos; };
        // Letters come first, so the depth begins at the first digit and stoi stops at the x.
        // "fs512x8" gives 512 and 8, with f and s set.
        const int depth = std::stoi(word.substr(word.find_first_of("123456789")));
        const int width = std::stoi(word.substr(word.find('x') + 1));
        // Cells are not candidates: they go into the netlist only, and the result has no letter
        // for them.
        if (is('w') || is('j')) return add_cell(depth, width, is('j'), is('r'));
        // The kind is picked by s before o; t and f are then applied to whichever kind was made.
        OPT_RAM_CANDIDATE* ram = is('s')   ? add<OPT_SINGLE_PORT_RAM_CANDIDATE>(depth, width)
                                 : is('o') ? add<SIZED_ROM>(depth, width)
                                           : add<OPT_RAM_CANDIDATE>(depth, width);
        ram->m_is_true_dual_port = is('t');
        if (is('f'))
            static_cast<CDB_SGATE_RAM*>(ram->get_name_node())->set_ram_block_type(CDB_RAM_BLOCK_M20K);
    }

    // Two slices of one logical RAM, which must count once.
    void add_cell(int depth, int width, bool joins, bool may_be_registers) {
        const std::string name = "cell" + std::to_string(++m_cells);
        // A joining cell keeps the address of the one before, so a word with j has to follow one
        // with w.
        if (!joins) m_address = design.input(name + "_address");
        // The permission is set on the logical name that both slices share, not on the slices.
        design.facade()->get_namespace()->get_name(name)->set_option(ACF_SMALL_RAM_TO_REGISTERS,
                                                                     may_be_registers);
        for (const char* slice : {"_0", "_1"}) {
            auto* cell =
                new CDB_SGATE_WYSIWYG_RAM_BLOCK(design.facade()->get_namespace()->get_name(name + slice));
            cell->set_logical_name(CDB_RAM_PORT_A, design.facade()->get_namespace()->get_name(name));
            cell->set_logical_depth(CDB_RAM_PORT_A, depth);
            // Each slice covers the full depth, so counting both would double the need.
            cell->set_last_address(CDB_RAM_PORT_A, depth - 1);
            for (const CDB_RAM_PORT_ENUM port : {CDB_RAM_PORT_A, CDB_RAM_PORT_B})
                cell->set_logical_width(port, width);
            m_address.connect(new CDB_SGATE_ITERM(cell, DB_PORT_A_READ_ADDRESS, 0));
            const GATE_SIGNAL data = new CDB_SGATE_OTERM(cell);
            design.netlist()->add_node(cell, true);
            design.output(name + slice + "_q", data);
        }
    }

    int m_cells = 0;
    GATE_SIGNAL m_address;  // of the last cell
};

constexpr DEV_FAMILY_ENUM TESKA = DEV_FAMILY_TESKA;
// Enough that registers don't limit the choice, except for memories of more than a million bits.
constexpr int PLENTY = 1000000;

// Most devices here are short of one thing, and the letters show which memory has to give way.
// Where small blocks run out, as with 32x10, 32x20 and 32x5 on two of them, the worst filler moves
// on to a medium block. Where medium blocks run out, the worst filler goes to registers.
TEST(opt_ram_choice, gives_blocks_to_those_that_fill_them_best) {
    const struct {
        const char* why;
        // After the family come the numbers of small, medium and large blocks, then of registers.
        DEVICE device;
        // Two single ports can share a medium block and are then weighed together: the two of
        // 512x8 make 16 bits of width against the 30 of the other memory, so with one block both
        // of them go. Forcing either into a block keeps that one and sends the other two away.
        const char* memories;
        // More letters M than there are medium blocks can mean a shared block. Otherwise no choice
        // was made or none was possible, and the memories stay as they were: with 511 registers,
        // 512x1 can't leave its block, so both keep their M on a device with one.
        const char* expected;
        // Only a few rows need these. With opt_ram_try_better_ram_utilization two memories go, of
        // 16 and 32 bits, though four memories on three blocks would force out just one.
        SETTINGS settings = {};
    } CASES[] = {
        {"all fit", {TESKA, 9, 2, 0, PLENTY}, "32x20 512x40", "MM"},
        {"small blocks are used up", {TESKA, 2, 2, 0, PLENTY}, "32x10 32x20 32x5 512x40", "SSMM"},
        {"one that needs two small blocks is passed over", {TESKA, 1, 1, 0, PLENTY}, "32x40 32x10", "MS"},
        {"the later of equals gets the small block", {TESKA, 1, 1, 0, PLENTY}, "32x20 32x20", "MS"},
        {"an MLAB costs registers", {TESKA, 9, 1, 0, 59}, "32x20 32x20 32x20", "MSS"},
        {"which others then lack", {TESKA, 1, 1, 0, 30 + 511}, "32x20 512x1 512x40", "SMM"},
        {"a small block is not shared", {TESKA, 1, 1, 0, PLENTY}, "s32x20 s32x10 512x40", "S-M"},
        {"an M512 costs none", {DEV_FAMILY_6, 9, 1, 0, 1}, "32x18 32x18 32x18", "SSS"},
        {"the emptiest goes", {TESKA, 0, 2, 0, PLENTY}, "512x20 512x10 512x30", "M-M"},
        {"the earlier of equals goes", {TESKA, 0, 1, 0, PLENTY}, "512x20 512x20", "-M"},
        {"a ROM goes before a RAM", {TESKA, 0, 2, 0, PLENTY}, "t512x20 512x20 o512x20", "MM-"},
        {"a true dual port stays", {TESKA, 0, 1, 0, PLENTY}, "t512x1 512x20 o512x20", "M--"},
        {"what the user forces stays", {TESKA, 0, 1, 0, PLENTY}, "f512x1 512x40", "M-"},
        {"registers just suffice", {TESKA, 0, 1, 0, 512}, "512x1 512x40", "-M"},
        {"registers don't suffice", {TESKA, 0, 1, 0, 511}, "512x1 512x40", "MM"},
        {"two single ports share a block", {TESKA, 0, 2, 0, PLENTY}, "s512x8 s512x30 s512x8", "MMM"},
        {"a pair goes together", {TESKA, 0, 1, 0, PLENTY}, "s512x8 s512x30 s512x8", "-M-"},
        {"unless its partner is forced", {TESKA, 0, 1, 0, PLENTY}, "s512x8 s512x30 fs512x8", "M-M"},
        {"or its representative", {TESKA, 0, 1, 0, PLENTY}, "fs512x8 s512x30 s512x8", "M-M"},
        {"a pair goes together by plain arithmetic too",
         {TESKA, 0, 1, 0, PLENTY},
         "s512x8 s512x30 s512x8",
         "-M-",
         {{"opt_resource_aware_use_ram_info", "off"}}},
        {"large blocks go first, never to a ROM",
         {DEV_FAMILY_6, 0, 200, 1, PLENTY},
         "4096x8 4096x72 o4096x144",
         "MLM"},
        {"one that needs three large blocks is passed over",
         {DEV_FAMILY_6, 0, 999, 2, PLENTY},
         "4096x432 4096x200",
         "ML"},
        {"a cell takes its block first", {TESKA, 0, 2, 0, PLENTY}, "w512x1 512x20 512x30", "-M"},
        {"a cell takes a small block", {TESKA, 1, 1, 0, PLENTY}, "w32x20 32x20 512x30", "-M"},
        {"cells with the same inputs share a block", {TESKA, 0, 2, 0, PLENTY}, "w512x1 j512x1 512x30", "M"},
        {"others don't", {TESKA, 0, 2, 0, PLENTY}, "w512x1 w512x1 512x30", "-"},
        {"a small cell may go into registers", {TESKA, 0, 1, 0, PLENTY}, "wr8x1 512x30", "M"},
        {"a large one may not", {TESKA, 0, 1, 0, PLENTY}, "wr64x1 512x30", "-"},
        {"cells of other families are not counted",
         {DEV_FAMILY_ZANDOR, 0, 2, 0, PLENTY},
         "w512x1 512x20 512x30",
         "MM"},
        {"no medium blocks, no choice", {TESKA, 9, 0, 0, PLENTY}, "32x20 512x40", "MM"},
        {"timing only",
         {TESKA, 0, 1, 0, PLENTY},
         "512x1 512x40",
         "MM",
         {{"opt_ram_resource_aware_for_timing_only", "on"}}},
        {"nearly empty blocks",
         {TESKA, 0, 3, 0, PLENTY},
         "4x4 8x4 8x8 16x8",
         "--MM",
         {{"opt_ram_try_better_ram_utilization", "on"}}},
        {"huge memories", {TESKA, 0, 1, 0, PLENTY}, "1073741824x512 512x40", "MM"},
    };
    for (const auto& c : CASES) {
        // Made before the CHOICE, so that the settings hold from its construction to its decision.
        const WITH_SETTINGS settings(c.settings);
        EXPECT_EQ(CHOICE(c.device, c.memories).decide(), c.expected) << c.why;
    }
}

TEST(opt_ram_choice, never_uses_more_blocks_than_there_are) {
    std::mt19937 random(1);
    for (int round = 0; round < 200; ++round) {
        const DEV_FAMILY_ENUM family = std::array{TESKA, DEV_FAMILY_6, DEV_FAMILY_60}[round % 3];
        // There is at least one medium block, since without any no choice is made. 100 million
        // registers could hold all twelve memories, at most 12 * 4096 * 40 bits, so a solution
        // exists in every round.
        const DEVICE device = {family, int(random() % 8), 1 + int(random() % 8), int(random() % 3),
                               100 * PLENTY};
        std::string memories;
        for (int i = 0; i < 12; ++i) {
            // Of five kinds two are plain, two single ports and one a ROM; depths are powers of
            // two from 16 to 4096.
            memories += std::array{" ", " o", " ", " s", " s"}[random() % 5] +
                        std::to_string(16 << random() % 9) + "x" + std::to_string(1 + random() % 40);
        }
        CHOICE choice(device, memories);
        const std::string result = choice.decide();
        ASSERT_TRUE(fits(choice.candidates, device)) << memories << " " << result;
    }
}

TEST(opt_ram_choice, spends_a_few_registers_on_speed_where_speed_is_asked_for) {
    for (const char* simple : {"on", "off"}) {
        const WITH_SETTINGS settings({{"opt_ram_ra_increase_dffs_for_speed", "on"},
                                      {"opt_ram_ra_increase_dffs_for_speed_simple_loop", simple}});
        for (const bool is_for_speed : {false, true}) {
            // Nine blocks are enough for three memories, so nothing has to go. When speed is asked
            // for, 8x4 and 16x3 still become 32 + 48 = 80 registers, while 16x4 stays.
            CHOICE choice({TESKA, 0, 9, 0, 10000}, "16x4 8x4 16x3", 2000);
            if (is_for_speed) choice.design.facade()->set_optimization_technique(ACF_VALUE_SPEED);
            EXPECT_EQ(choice.decide(), is_for_speed ? "M--" : "MMM");
            if (!is_for_speed) continue;
            // Both settings lead to the same letters; only the reason tells which way the decision
            // was reached.
            EXPECT_EQ(choice.candidates[1]->get_reason(),
                      simple == std::string("on") ? "MIN MEM UTIL" : "MIN MEM UTIL - FOR SPEED");
        }
    }
}

TEST(opt_ram_choice, counts_the_words_of_a_ram_gate_that_nobody_infers_as_registers) {
    const struct {
        // Registers beyond the 512 that the 512x1 memory needs. The gate holds 16 * 8 = 128 bits,
        // so 127 fall one short and the memory must stay, while 128 just suffice.
        int registers;
        bool is_written;
        const char* expected;
    } CASES[] = {{127, true, "MM"}, {128, true, "-M"}, {0, false, "-M"}};
    for (const auto& c : CASES) {
        CHOICE choice({TESKA, 0, 1, 0, 512 + c.registers}, "512x1 512x40");
        const GATE_BUS address = choice.design.inputs("address", 12);
        // With its write enable tied to ground the gate is not written and must cost no registers,
        // so 512 are enough.
        const GATE_SIGNAL enable = c.is_written ? choice.design.input("enable") : GATE_SIGNAL::gnd();
        CDB_SGATE_RAM* gate = choice.design.ram("left", {.write_address = address,
                                                         .write_data = choice.design.inputs("data", 8),
                                                         .write_enable = enable,
                                                         .read_address = address,
                                                         .read_width = 8});
        // The 12 address bits could reach 4096 words; these depths make it 16, and only those are
        // to be counted.
        gate->set_actual_read_depth(16);
        gate->set_actual_write_depth(16);
        choice.design.outputs("q", GATE_DESIGN::read_data(gate));
        EXPECT_EQ(choice.decide(), c.expected) << c.registers;
    }
}

TEST(opt_ram_choice, keeps_to_the_users_limit_even_when_it_is_0) {
    // With -1 both blocks of the device may be used. A limit of 0 is a real limit and must not be
    // taken for a missing one.
    for (const auto& [limit, expected] : {std::pair{-1, "MM"}, {1, "-M"}, {0, "--"}}) {
        CHOICE choice({TESKA, 0, 2, 0, PLENTY}, "512x1 512x40");
        choice.design.facade()->get_namespace()->get_name("")->set_option(ACF_MAX_MEDIUM_RAM_BLOCKS, limit);
        EXPECT_EQ(choice.decide(), expected) << limit;
    }
}

TEST(opt_ram_choice, keeps_to_a_companion_device_unless_that_tells_no_count) {
    // This device has no entry for medium blocks and so sets no limit, whereas the entry of 0 in
    // "empty" allows none.
    SUTIL_DEVICE::add_device(DEV_FAMILY_ULVIN_35, "silent", {});
    SUTIL_DEVICE::add_device(DEV_FAMILY_ULVIN_35, "small", {{DEV_MEDIUM_RAM_BLOCK, 1}});
    SUTIL_DEVICE::add_device(DEV_FAMILY_ULVIN_35, "empty", {{DEV_MEDIUM_RAM_BLOCK, 0}});
    const struct {
        const char* companion;
        int limit;  // of the user
        const char* expected;
    } CASES[] = {{"silent", -1, "MM"}, {"small", -1, "-M"}, {"empty", -1, "--"}, {"silent", 0, "--"}};
    for (const auto& c : CASES) {
        // The device itself has two blocks, enough for both memories, so a - comes from the
        // companion or from the user's limit.
        CHOICE choice({DEV_FAMILY_60, 0, 2, 0, PLENTY}, "512x1 512x18");
        sutil_set_companion(choice.design.facade(), DEV_FAMILY_ULVIN_35, c.companion);
        choice.design.facade()->get_namespace()->get_name("")->set_option(ACF_MAX_MEDIUM_RAM_BLOCKS, c.limit);
        EXPECT_EQ(choice.decide(), c.expected) << c.companion << " " << c.limit;
    }
}

TEST(opt_ram_choice, needs_the_option_and_a_device) {
    CHOICE choice({TESKA, 0, 1, 0, PLENTY}, "512x1 512x40");
    // With the option on, one block and plenty of registers would send 512x1 away; without it
    // nothing is decided.
    choice.design.facade()->get_global_options()->unset_option(ACF_RESOURCE_AWARE_RAM);
    EXPECT_EQ(choice.decide(), "MM");
}

TEST(opt_ram_choice, tells_when_the_blocks_of_a_family_without_small_ones_are_used_up) {
    for (const int blocks : {1, 3}) {
        CHOICE choice({DEV_FAMILY_61, 0, blocks, 0, PLENTY}, "128x8 128x16");
        choice.decide();
        // The two memories need a block each: one block is used up, three leave room. Only the
        // former marks the candidate.
        EXPECT_EQ(choice.candidates[0]->is_for_full_design(), blocks == 1);
    }
}

TEST(opt_ram_device_checks, make_an_auto_device_the_largest) {
    sutil_add_sample_devices();
    GATE_DESIGN design;
    RTL_FAMILY_INFO* family = rtl_get_family_info(TESKA);
    SUTIL_DEVICE device(design.facade());
    EXPECT_FALSE(opt_ram_is_device_legal(&device, family));
    bool choose = true;
    // The call comes first in the && and sets choose, which is then read. Afterwards the device
    // must have a name and count as legal.
    EXPECT_TRUE(opt_ram_legal_device_with_ram(design.facade(), &device, family, choose) && choose);
    EXPECT_STREQ(device.get_device_user_name(), "L45");
    EXPECT_TRUE(opt_ram_is_device_legal(&device, family));
    const WITH_SETTINGS settings(SETTINGS{{"opt_ram_get_largest_device_when_auto", "off"}});
    // choose is still true from the call above, so this also shows that the call resets it.
    EXPECT_FALSE(opt_ram_legal_device_with_ram(design.facade(), &device, family, choose) || choose);
}

TEST(opt_ram_choice, dumps_its_decisions) {
    for (const bool is_old : {false, true}) {
        // The cell takes one of the two medium blocks, 32x20 the small one and 512x40 the other
        // medium one. That leaves 512x1 without a block, and the dump must give the reason for it.
        CHOICE choice({TESKA, 1, 2, 0, PLENTY}, "w512x8 32x20 512x1 512x40");
        const WITH_SETTINGS settings(
            {{"msg_debug_level", "3"}, {"opt_shift_reg_old_dump", is_old ? "on" : "off"}});
        // Has to exist before decide, as it collects only what is posted while it lives.
        POSTED_MESSAGES messages;
        choice.decide();
        // Other lines may be posted as well, and the order of these is not checked.
        EXPECT_THAT(messages.take_texts(),
                    testing::IsSupersetOf(
                        {"* BUT: 1 are already taken for wysiwigs",
                         "0\t\tMedium\t\tNB = 1\t\tD = 512\t\tW = 8\t\ttop|cell1",
                         is_old ? "0\t\tmlab\t\tNB = 1\t\tD = 32\t\tW = 20\t\ttop|memory"
                                : "  0\t\t Small\t\tNB =  1\t\tD = 32\t\tW =  20        \t\ttop|memory",
                         "1\t\tMIN MEM UTIL\t\tD = 512\t\tW =   1        \t\ttop|memory"}));
    }
}

// Timing

// Too slow as a memory by so much; it can only go back to its registers as a whole.
struct SLOW_CANDIDATE : OPT_RAM_CANDIDATE {
    using OPT_RAM_CANDIDATE::OPT_RAM_CANDIDATE;

    // All its bits count as registers that the netlist already has, so going back gives it only
    // what it had.
    int get_n_regs_in_netlist() const override { return get_n_bits(); }
    bool is_timing_critical() const override { return slack < 0; }
    bool is_more_timing_critical_than_other(const OPT_RAM_BLOCK_CANDIDATE* other) const override {
        // The other candidate must be of this type too, because the cast is not checked.
        return slack < static_cast<const SLOW_CANDIDATE*>(other)->slack;
    }
    bool try_heuristic_config_and_update_ndffs(int& budget, bool& keep, OPT_CANDIDATES&,
                                               OPT_RAM_BLOCK_CANDIDATE**, int) override {
        // A candidate that is larger than the remaining budget leaves budget and keep as they are.
        // Otherwise it pays one register per bit and gives up its block.
        if (get_n_bits() > budget) return false;
        budget -= get_n_bits();
        keep = false;
        return true;
    }

    int slack = -1;
};

TEST(opt_ram_timing_decision, serves_the_most_critical_first_while_registers_last) {
    for (const bool keeps_going : {false, true}) {
        const WITH_SETTINGS settings(
            SETTINGS{{"opt_ram_keep_going_when_no_solution", keeps_going ? "on" : "off"}});
        // The candidates hold all 400 registers of the design, so the 200 of the device count as
        // free, and 70 percent of them are 140.
        CHOICE choice({TESKA, 0, 9, 0, 200}, "", 400);  // 140 to spend
        for (const auto& [registers, slack] : {std::pair{20, -1}, {100, -5}, {100, -9}, {180, 7}})
            choice.add<SLOW_CANDIDATE>(registers, 1)->slack = slack;
        // The slack of -9 goes first and leaves 40 registers. The next, with -5, needs 100 and
        // fails, which ends the search unless it may keep going; then the one of 20 still fits.
        // The last is not critical and keeps its block.
        EXPECT_EQ(choice.decide(), keeps_going ? "-M-M" : "MM-M");
        EXPECT_EQ(choice.candidates[2]->get_reason(), "Timing");
    }
}

TEST(opt_ram_choice, lets_a_candidate_go_back_to_the_registers_that_it_has) {
    // The design fills all 100 registers of the device, but those are the ones the second
    // candidate would go back to, so it can leave the single block to the 512x40 memory.
    CHOICE choice({TESKA, 0, 1, 0, 100}, "512x40", 100);
    choice.add<SLOW_CANDIDATE>(100, 1)->slack = 1;
    EXPECT_EQ(choice.decide(), "M-");
}

// A chain between logic that is too complicated for a memory block next to it.
struct HEMMED_IN_CHAIN : OPT_RAM_CANDIDATE {
    using OPT_RAM_CANDIDATE::OPT_RAM_CANDIDATE;

    bool is_shift_reg() const override { return true; }
    int get_ram_depth() const override { return m_ram_read_depth; }
    int get_number_of_taps() const override { return taps; }
    bool update_for_critical_components(OPT_CANDIDATES&, int, bool& all_removed) override {
        // Sets all_removed and returns true as well: nothing of the chain is left for a memory
        // once the parts beside the logic are taken off.
        return all_removed = true;
    }

    int taps = 1;
};

TEST(opt_ram_timing_decision, breaks_down_deep_chains_of_one_tap_on_request) {
    for (const bool is_asked : {false, true}) {
        const WITH_SETTINGS settings(SETTINGS{{"opt_ram_look_beyond_first_level", is_asked ? "on" : "off"}});
        CHOICE choice({TESKA, 0, 9, 0, PLENTY}, "", 100);
        // A depth of 8 with one tap is enough to be broken down; 7 is too shallow, and a second
        // tap keeps the third chain whole.
        for (const auto& [depth, taps] : {std::pair{8, 1}, {7, 1}, {8, 2}})
            choice.add<HEMMED_IN_CHAIN>(depth, 2)->taps = taps;
        EXPECT_EQ(choice.decide(), is_asked ? "-MM" : "MMM");
        EXPECT_EQ(choice.candidates[0]->get_reason(), is_asked ? "Break Down" : "");
    }
}

TEST(opt_ram_timing_decision, spends_a_share_of_the_free_registers) {
    const struct {
        int in_design, in_candidate;
        bool has_analysis;
        SETTINGS settings;
        // Registers of the candidate count as free again. With 600 in the design, 1000 - (600 -
        // 100) = 500 are free and 350 is 70 percent of them. With 900 it is 88 percent of 200,
        // which is 176, and with 1200 it is 88 percent of -100, so the result can be negative.
        // With an analysis, a candidate of 60 gets 70 percent of 460, which is 322, but one of 100
        // gets nothing.
        int expected;
    } CASES[] = {
        {600, 100, false, {}, 350},
        {900, 100, false, {}, 176},
        {1200, 100, false, {}, -88},
        {600, 100, true, {}, 0},
        {600, 60, true, {}, 322},
        {600, 100, false, {{"opt_ram_limit_dff_increase", "on"}}, 150},
        {600, 100, false, {{"opt_ram_limit_dff_increase_absolute", "on"}}, 0},
        {600, 100, true, {{"opt_ram_tds_ignore_device_size", "on"}}, 200},
    };
    for (const auto& c : CASES) {
        const WITH_SETTINGS settings(c.settings);
        CHOICE choice({TESKA, 0, 9, 0, 1000}, "");
        choice.add<SLOW_CANDIDATE>(c.in_candidate, 1);
        SUTIL_DEVICE device(choice.design.facade());
        const OPT_RAM_RESOURCE_CONSTRAINTS constraints(&device, rtl_get_family_info(TESKA),
                                                       choice.design.facade(), nullptr);
        // The size of the design is passed as a number, so no registers need to be built for it.
        EXPECT_EQ(opt_ram_get_n_dffs_available_for_timing(choice.candidates, c.in_design, &constraints,
                                                          c.has_analysis),
                  c.expected);
    }
}

}  // namespace
