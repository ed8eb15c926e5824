/*
 * Runs RAM inference on memories made of registers, a write decoder and read multiplexers. The
 * constructor of BANK builds the words and their write side, and `finish` reads `address` and
 * `columns` to build the read side. Changes to those members therefore have to come between the
 * two, while changes to output registers come after `finish`. `infer_widths` then runs the
 * inference and answers one text that covers both the RAMs found and the behaviour of the design.
 */
#include <gmock/gmock.h>

#include "host/common/cfg.h"
#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "host/synth/fv_hints.h"
#include "synth/infer/infer_gate_maker.h"
#include "tests/synth/infer/ram/ram_outcome.h"

namespace {

using testing::ElementsAre;

// Four words of three bits. The parts can be changed before `finish` puts the read side together.
struct BANK {
    // With `holds_by_mux` a register loads on every write and a multiplexer feeds its old value
    // back unless its word is chosen. Otherwise the decoder output is part of the enable and the
    // data goes in directly.
    BANK(RAM_DESIGN& d, bool holds_by_mux, const std::string& name = "") : d(d), name(name) {
        const GATE_BUS data = d.inputs(name + "d", 3);
        const GATE_SIGNAL we = d.input(name + "we");
        for (GATE_SIGNAL chosen : d.decoder(name + "decoder", d.inputs(name + "wa", 2))) {
            // The column size is the number of words built so far, which yields the names word0 to
            // word3.
            const GATE_BUS word = d.regs(name + "word" + std::to_string(columns[0].size()), data,
                                         {clock, holds_by_mux ? we : d.and_gate({we, chosen})});
            for (int bit = 0; bit < 3; ++bit) {
                if (holds_by_mux)
                    GATE_DESIGN::connect(word[bit], CDB_SGATE_DFF::DATA, d.mux(chosen, word[bit], data[bit]));
                columns[bit].push_back(word[bit]);
            }
        }
    }

    // Appends to `outputs`, so whoever calls it again must clear that list and change `name`
    // first.
    void finish() {
        for (int bit = 0; bit < 3; ++bit) {
            const GATE_SIGNAL mux = d.wide_mux(name + "mux" + std::to_string(bit), address, columns[bit]);
            outputs.push_back(d.reg(name + "out" + std::to_string(bit), mux, {clock}));
        }
        d.outputs(name + "q", outputs);
    }

    CDB_SGATE_OTERM* chooser(int word) { return find_gate(d, name + "decoder")->get_oterm(word); }

    // The order of these members matters: `clock` and `address` are initialised with `d` and
    // `name`, which must be declared ahead of them.
    RAM_DESIGN& d;
    std::string name;
    GATE_SIGNAL clock = d.input(name + "clk");
    GATE_BUS address = d.inputs(name + "ra", 2);
    GATE_BUS columns[3], outputs;
};

// The data widths of the RAMs that are found, provided that the design works as before.
std::string infer_widths(RAM_DESIGN& d) {
    // The answer has one entry per instance, such as "MLAB 2" for an instance without a WIDTH_A
    // and one that is two bits wide. Any difference in behaviour is appended, so that it spoils
    // the comparison even where the widths are right.
    d.infer();
    std::string text;
    for (const CDB_SGATE_COMPONENT* instance : d.instances()) {
        const CDB_SGATE_PARAMETER* width = instance->find_parameter("WIDTH_A");
        text += (text.empty() ? "" : " ") + (width ? width->get_text() : "MLAB");
    }
    EXPECT_EQ(d.find_message(UNINFERRED_SUMMARY), nullptr);
    return text + d.difference();
}

void connect(GATE_SIGNAL gate, CDB_SGATE_DFF::POSITION position, GATE_SIGNAL signal) {
    GATE_DESIGN::connect(gate, position, signal);
}

// Sets the inversion and does not toggle it, so a second call on the same input changes nothing.
void invert(CDB_SGATE_NODE* gate, unsigned position) {
    gate->get_iterm(position)->set_inverted(true);
}

TEST(RegisterBank, TakesOnlySlicesWhoseEveryBitIsAWord) {
    using DFF = CDB_SGATE_DFF;
    // A slice is one bit position across the four words, and a fault costs the slices it touches.
    // Swapping words 1 and 2 in bit 0 leaves bits 1 and 2, so "2". Swapping a register between
    // bits 0 and 1 spoils both and leaves "1". A fault in the shared write address leaves nothing.
    const struct {
        const char* name;
        const char* widths;
        void (*change)(BANK&);
    } CASES[] = {{"whole", "3", [](BANK&) {}},
                 {"words swapped", "2", [](BANK& b) { std::swap(b.columns[0][1], b.columns[0][2]); }},
                 {"bits swapped", "1", [](BANK& b) { std::swap(b.columns[0][1], b.columns[1][1]); }},
                 {"read inverted", "2", [](BANK& b) { b.columns[1][3] = !b.columns[1][3]; }},
                 {"written inverted", "2", [](BANK& b) { invert(b.columns[1][3].gate(), DFF::DATA); }},
                 {"enable inverted", "2", [](BANK& b) { invert(b.columns[1][3].gate(), DFF::ENABLE); }},
                 {"clock inverted", "2", [](BANK& b) { invert(b.columns[2][1].gate(), DFF::CLOCK); }},
                 {"cleared", "2", [](BANK& b) { connect(b.columns[2][0], DFF::CLEAR, b.d.input("clear")); }},
                 {"starts at one", "2", [](BANK& b) { set_power_up_one(b.columns[2][2].gate()); }},
                 {"open write address bit", "",
                  [](BANK& b) { find_gate(b.d, "decoder")->get_iterm(1)->disconnect_from_source(0); }},
                 {"multiplexer too short", "2", [](BANK& b) { b.columns[1].pop_back(); }},
                 {"word chosen by another address", "",
                  [](BANK& b) {
                      // The loads of output 3 move to another decoder, so word 3 is written under
                      // a different address in all three slices, and none remains.
                      b.d.decoder("other", b.d.inputs("other", 2))[3].driver()->adopt_fanouts(b.chooser(3),
                                                                                              false);
                  }},
                 {"word chosen by an inverted output", "",
                  [](BANK& b) {
                      // The loop ends when `get_fanout` answers null behind the last load.
                      for (unsigned i = 0; auto* load = b.chooser(2)->get_fanout(i); ++i)
                          load->set_inverted(true);
                  }},
                 {"also read elsewhere", "3", [](BANK& b) { b.d.output("y", b.columns[0][0]); }},
                 {"constant address bit", "3", [](BANK& b) { b.address[0] = GATE_SIGNAL::vcc(); }},
                 {"word that does not exist", "3", [](BANK& b) {
                      // Bit 0 becomes ra0 and not ra1, so the two address bits are never 1
                      // together. Address 3 turns into 2 and word 3 is never read, which is why
                      // its place may hold an arbitrary value.
                      b.address[0] = b.d.and_gate({b.address[0], !b.address[1]});
                      for (GATE_BUS& column : b.columns) {
                          auto* nothing = new CDB_SGATE_BUFFER(nullptr, CDB_SGATE_BUFFER::ANY_VALUE);
                          b.d.netlist()->add_node(nothing, true);
                          column[3] = nothing;
                      }
                  }}};
    for (const auto& c : CASES) {
        for (bool holds_by_mux : {false, true}) {
            RAM_DESIGN d;
            BANK bank(d, holds_by_mux);
            // The change must come before `finish`, because the read multiplexers are built from
            // the columns as they are then.
            c.change(bank);
            bank.finish();
            EXPECT_EQ(infer_widths(d), c.widths) << c.name << (holds_by_mux ? ", held by multiplexers" : "");
        }
    }
}

// Of the blocks of some families, only MLABs begin with 0.
TEST(RegisterBank, KeepsItsRegistersWhereABlockWouldLoseTheirZeros) {
    constexpr bool IN_MLAB = true, BY_ADDRESS = true;
    // Only bit 1 has to start at zero. Where a block would lose that, its slice stays in registers
    // and the other two give "2"; where the zero is kept, the RAM has its full "3".
    const struct {
        DEV_FAMILY_ENUM family;
        bool in_mlab;
        bool by_address;  // and with an enable, for which an MLAB is no good
        const char* widths;
    } CASES[] = {{DEV_FAMILY_TESKA, false, false, "3"},        {DEV_FAMILY_ZANDOR, false, false, "2"},
                 {DEV_FAMILY_ULVIN_34, false, false, "2"},     {DEV_FAMILY_ZANDOR, IN_MLAB, false, "MLAB"},
                 {DEV_FAMILY_TESKA, IN_MLAB, BY_ADDRESS, "3"}, {DEV_FAMILY_ZANDOR, IN_MLAB, BY_ADDRESS, ""}};
    for (const auto& c : CASES) {
        RAM_DESIGN d(c.family);
        BANK bank(d, false);
        for (GATE_SIGNAL word : bank.columns[1]) set_power_up_zero(word.gate());
        // Replaces the address before `finish` so that the multiplexers read the registered one,
        // whose enable rules out an MLAB.
        if (c.by_address) bank.address = d.regs("address", bank.address, {bank.clock, d.input("en")});
        bank.finish();
        if (c.in_mlab)
            d.facade()->get_namespace()->get_name("word0")->set_option(ACF_RAMSTYLE, ACF_VALUE_MLAB);
        EXPECT_EQ(infer_widths(d), c.widths) << "case " << &c - CASES;
    }
}

TEST(RegisterBank, LeavesOutASliceWhoseOutputRegisterDoesNotFit) {
    // The changes hit the output register of bit 1 alone. An enable of its own still allows a
    // separate RAM of one bit, hence "2 1", whereas a power-up of one keeps the slice out.
    const std::pair<const char*, void (*)(BANK&, GATE_SIGNAL)> CASES[] = {
        {"2 1", [](BANK& b, GATE_SIGNAL out) { connect(out, CDB_SGATE_DFF::ENABLE, b.d.input("en")); }},
        {"2", [](BANK&, GATE_SIGNAL out) { set_power_up_one(out.gate()); }},
        {"2", [](BANK& b, GATE_SIGNAL out) {
             // The source of the data input has to be fetched before the next line replaces it.
             // Afterwards the multiplexer drives the enable and no longer the data.
             connect(out, CDB_SGATE_DFF::ENABLE, out.gate()->get_iterm(CDB_SGATE_DFF::DATA)->get_source());
             connect(out, CDB_SGATE_DFF::DATA, b.d.input("other"));
         }}};
    for (const auto& [widths, change] : CASES) {
        RAM_DESIGN d;
        BANK bank(d, false);
        bank.finish();
        change(bank, bank.outputs[1]);
        EXPECT_EQ(infer_widths(d), widths);
    }
}

TEST(RegisterBank, TakesCopiesOfOneAndGateAsOneOutputEnable) {
    RAM_DESIGN d;
    BANK bank(d, false);
    bank.finish();
    const GATE_BUS conditions = d.inputs("en", 2);
    // Each pass creates a new AND gate on the same two conditions, so the enables are equal in
    // function but come from three gates.
    for (GATE_SIGNAL out : bank.outputs) connect(out, CDB_SGATE_DFF::ENABLE, d.and_gate(conditions));
    EXPECT_EQ(infer_widths(d), "3");
}

TEST(RegisterBank, ThatSharesItsReadAddressIsARamOfItsOwn) {
    RAM_DESIGN d;
    BANK first(d, false, "a_"), second(d, true, "b_");
    // Both banks now read with the same address signals, yet the result has to be two RAMs of
    // three bits and not one of six.
    second.address = first.address;
    first.finish();
    second.finish();
    EXPECT_EQ(infer_widths(d), "3 3");
}

TEST(RegisterBank, BehindADecoderThatLacksOutputsStaysLogic) {
    RAM_DESIGN d;
    BANK bank(d, true);
    bank.finish();
    CDB_SGATE_NODE* whole = find_gate(d, "decoder");
    // The loads of output 0 move to a new decoder that has this one output, while words 1 to 3
    // stay on the old one. No single decoder then covers the bank.
    INFER_GATE_MAKER(d.netlist(), whole)
        .decoder({whole->get_iterm(0), whole->get_iterm(1)}, /*output_count=*/1)[0]
        ->adopt_fanouts(whole->get_oterm(0), false);
    EXPECT_EQ(infer_widths(d), "");
}

TEST(RegisterBank, WithTwoReadersBecomesTwoRams) {
    for (bool holds_by_mux : {false, true}) {
        RAM_DESIGN d;
        BANK bank(d, holds_by_mux);
        bank.finish();
        // The second reader shares the words and differs in address bit 1. The new name keeps its
        // gates apart from the first ones, and clearing the outputs keeps the first three
        // registers out of the second result.
        bank.name = "second_";
        bank.address[1] = d.input("other");
        bank.outputs.clear();
        bank.finish();
        EXPECT_EQ(infer_widths(d), "3 3");
    }
}

TEST(RegisterBank, StaysWholeWhenOneOfItsBitsAddressesAnother) {
    RAM_DESIGN d;
    BANK first(d, false, "a_"), second(d, false, "b_");
    // A word register of the second bank serves as read address of the first. This extra load must
    // not cost the second bank that bit.
    first.address[0] = second.columns[0][1];
    first.finish();
    second.finish();
    EXPECT_EQ(infer_widths(d), "3 3");
}

TEST(RegisterBank, FollowsTheUsersWishes) {
    static constexpr auto set = [](RAM_DESIGN& d, const char* name, ACF_VARIABLE_TYPE_ENUM option,
                                   int value) {
        d.facade()->get_namespace()->get_name(name)->set_option(option, value);
    };
    static constexpr auto export_style = [](RAM_DESIGN& d, const char* value, bool is_single_hier) {
        // The three targets cover the three slices: bit 0 through a word register, bits 1 and 2
        // through their output registers. The cases below show that the value must be in capitals
        // and the single hierarchy mode on to have an effect.
        for (const char* target : {"word0[0]", "out1", "out2"})
            d.elaborate_info()->add_export_assignment(ACF_RAMSTYLE, target, value);
        d.inferencer.set_is_single_hier_mode(is_single_hier);
    };
    // An option on one bit of word 0 affects that slice alone: LOGIC leaves "2", and MLAB splits
    // the bank into "MLAB 2". On the whole word it decides for the entire bank.
    const std::pair<const char*, void (*)(RAM_DESIGN&)> CASES[] = {
        {"", [](RAM_DESIGN& d) { set(d, "", ACF_RAM_FROM_REGISTER_BANKS, 0); }},
        {"", [](RAM_DESIGN& d) { set(d, "", ACF_RAM_INFERENCE, 0); }},
        {"", [](RAM_DESIGN& d) { set(d, "", ACF_ANY_RAM_SIZE, 0); }},
        {"", [](RAM_DESIGN& d) { set(d, "word0", ACF_RAM_FROM_REGISTER_BANKS, 0); }},
        {"2", [](RAM_DESIGN& d) { set(d, "word0[1]", ACF_RAM_INFERENCE, 0); }},
        {"2", [](RAM_DESIGN& d) { set(d, "word0[1]", ACF_RAMSTYLE, ACF_VALUE_LOGIC); }},
        {"MLAB 2", [](RAM_DESIGN& d) { set(d, "word0[1]", ACF_RAMSTYLE, ACF_VALUE_MLAB); }},
        {"", [](RAM_DESIGN& d) { set(d, "word0", ACF_RAMSTYLE, ACF_VALUE_LOGIC); }},
        {"MLAB", [](RAM_DESIGN& d) { set(d, "word0", ACF_RAMSTYLE, ACF_VALUE_MLAB); }},
        {"",
         [](RAM_DESIGN& d) {
             set(d, "", ACF_RAMSTYLE, ACF_VALUE_M20K), set(d, "word0", ACF_RAMSTYLE, ACF_VALUE_LOGIC);
         }},
        {"3",
         [](RAM_DESIGN& d) {
             set(d, "word0", ACF_RAMSTYLE, ACF_VALUE_MLAB), d.family_info.has_mlab = false;
         }},
        {"", [](RAM_DESIGN& d) { export_style(d, "LOGIC", true); }},
        {"MLAB", [](RAM_DESIGN& d) { export_style(d, "MLAB", true); }},
        {"3", [](RAM_DESIGN& d) { export_style(d, "logic", true); }},
        {"3", [](RAM_DESIGN& d) { export_style(d, "LOGIC", false); }},
        {"", [](RAM_DESIGN&) { cfg_set_value("opt_dont_infer_from_muxes", "on"); }}};
    for (const auto& c : CASES) {
        RAM_DESIGN d;
        // The temporary BANK may go at once, since the gates it made stay in the design.
        BANK(d, false).finish();
        c.second(d);
        EXPECT_EQ(infer_widths(d), c.first) << "case " << &c - CASES;
    }
}

TEST(RegisterBank, LeavesAHintOfItsRegistersForVerification) {
    RAM_DESIGN d;
    BANK bank(d, true);
    // The inverted word keeps slice 2 out of the RAM, so no hint is expected at its multiplexer.
    bank.columns[2][1] = !bank.columns[2][1];
    bank.finish();
    // An ordinary RAM gate stands beside the bank. As the run is limited to multiplexers, the bank
    // has to be the one candidate.
    RAM_PLAN{.a = {.output = PLAIN}}.build(d, "gate");
    std::list<MSG_POST*> messages;
    d.inferencer.set_vec_of_block_ram_candidates(&d.candidates);
    d.inferencer.infer_ram_blocks(d.elaborate_info(), d.netlist(), d.facade(), d.hierarchy(), &d.family_info,
                                  &messages, /*mux_only=*/true);
    EXPECT_EQ(d.candidates.size(), 1u);

    const auto hints = SYNTH::SUTIL::MUX2RAM_FV_HINT_MANAGER::get_instance();
    EXPECT_EQ(hints->get_hint(find_gate(d, "mux2"), false), nullptr);
    auto registers = [](const GATE_BUS& column) {
        return ElementsAre(column[0].gate(), column[1].gate(), column[2].gate(), column[3].gate());
    };
    // The hint hangs on the multiplexer of the first slice taken. It lists the registers of slices
    // 0 and 1, in each of them from word 0 to word 3.
    EXPECT_THAT(hints->get_hint(find_gate(d, "mux0"), false)->get_bits(),
                ElementsAre(registers(bank.columns[0]), registers(bank.columns[1])));
}

}  // namespace
