/*
 * Checks the helper functions that optimization passes use to compare, copy, rename, remove and
 * rewire gates. A test typically builds a small netlist with GATE_DESIGN, applies one helper and
 * then inspects the terminals and load counts, because a helper that leaves a stale link behind
 * can still give the right return value. Several tests call a helper a second time to see that
 * finished work is not repeated. Later tests cover RAM write and byte enables, the search for
 * logic around registers, and the text dump.
 */
#include "host/gates/gate_functions.h"

#include <gtest/gtest.h>

#include "host/common/cmp.h"
#include "host/common/gen.h"
#include "host/common/hdb.h"
#include "host/gates/cdb_sgate_wysiwyg.h"
#include "host/samples/gate_design.h"
#include "tests/scratch_folder.h"

namespace {

TEST(gate_functions, compare_signals_with_their_polarity) {
    GATE_DESIGN d;
    GATE_SIGNAL a = d.input("a"), b = d.input("b");
    const CDB_SGATE_NODE* gate =
        d.and_gate({a, a, !a, b, GATE_SIGNAL::gnd(), GATE_SIGNAL::gnd(), GATE_SIGNAL::vcc(), {}, {}}).gate();
    // These are input positions on the gate above, so both lists must stay in the same order. NONE
    // is 9, one past the nine inputs, and stands for a missing terminal as opposed to an open one.
    enum { A, A_AGAIN, NOT_A, B, GND, GND_AGAIN, VCC, OPEN, OPEN_AGAIN, NONE };
    struct {
        unsigned x, y;
        bool same, inverted;
    } const CASES[] = {
        {A, A_AGAIN, true, false},       {A, NOT_A, false, true},       {A, B, false, false},
        {A, VCC, false, false},          {GND, GND_AGAIN, true, false}, {GND, VCC, false, true},
        {OPEN, OPEN_AGAIN, true, false}, {OPEN, VCC, false, false},     {NONE, NONE, true, false},
        {NONE, OPEN, false, false},
    };
    // Sameness must hold in both directions, and vectors of one terminal must agree with the
    // terminals themselves. Ground and VCC count as inverses of each other, while an open input is
    // the inverse of neither.
    for (const auto& c : CASES) {
        CDB_SGATE_ITERM *x = gate->get_iterm(c.x), *y = gate->get_iterm(c.y);
        EXPECT_EQ(rtl_iterms_have_same_source(x, y), c.same) << c.x << " " << c.y;
        EXPECT_EQ(rtl_iterms_have_same_source(y, x), c.same) << c.x << " " << c.y;
        EXPECT_EQ(rtl_iterms_have_inverted_source(x, y), c.inverted) << c.x << " " << c.y;
        EXPECT_EQ(rtl_iterm_vectors_have_same_source({x}, {y}), c.same) << c.x << " " << c.y;
    }
    // Vectors of different length never match. An empty vector is not ground either, although it
    // has no member that contradicts it, and a single open bit is enough to spoil the answer.
    EXPECT_FALSE(rtl_iterm_vectors_have_same_source({gate->get_iterm(A)}, {}));
    EXPECT_TRUE(rtl_iterm_vector_is_gnd({gate->get_iterm(GND), gate->get_iterm(GND_AGAIN)}));
    EXPECT_FALSE(rtl_iterm_vector_is_gnd({gate->get_iterm(GND), gate->get_iterm(OPEN)}));
    EXPECT_FALSE(rtl_iterm_vector_is_gnd({}));
}

TEST(gate_functions, see_connections_through_the_boundary_of_a_block) {
    GATE_DESIGN d;
    const CDB_SGATE_NODE* gate = d.and_gate({d.input("a"), {}, {}}).gate();
    CDB_SGATE_ITERM *outer = gate->get_iterm(0), *inner = gate->get_iterm(1), *copy = gate->get_iterm(2);
    EXPECT_FALSE(cdb_is_connected(inner));
    // The inner terminal has no driver of its own here; it counts as connected purely through the
    // parent input, which is driven by a.
    inner->set_parent_input(outer);
    EXPECT_TRUE(cdb_is_connected(inner));
    EXPECT_TRUE(cdb_is_parent_connected(inner));
    EXPECT_FALSE(cdb_is_parent_connected(outer));
    // The copy takes over the link to the parent input. It thus has the same source as inner,
    // while is_connected, which looks at the terminal alone, stays false.
    sutil_copy_fanin(inner, copy);
    EXPECT_TRUE(rtl_iterms_have_same_source(inner, copy));
    EXPECT_FALSE(copy->is_connected());
}

TEST(gate_functions, copy_a_signal_whatever_the_terminal_had) {
    GATE_DESIGN d;
    GATE_SIGNAL a = d.input("a");
    const CDB_SGATE_NODE* from = d.and_gate({!a, GATE_SIGNAL::gnd(), GATE_SIGNAL::vcc(), {}}).gate();
    const CDB_SGATE_NODE* to = d.and_gate({d.input("b")}).gate();
    // The four inputs are an inverted signal, ground, VCC and open. All 16 pairs are tried, so
    // each kind of source is copied over each other kind and over itself.
    for (unsigned first = 0; first < 4; ++first) {
        for (unsigned second = 0; second < 4; ++second) {
            sutil_copy_fanin(from->get_iterm(first), to->get_iterm(0));
            sutil_copy_fanin(from->get_iterm(second), to->get_iterm(0));
            EXPECT_TRUE(rtl_iterms_have_same_source(from->get_iterm(second), to->get_iterm(0)));
            // Copying from null must leave the target as it was, not clear it.
            sutil_copy_fanin(nullptr, to->get_iterm(0));
            EXPECT_TRUE(rtl_iterms_have_same_source(from->get_iterm(second), to->get_iterm(0)));
        }
    }
    // The last pair leaves the target open, so the one load left is the input of the gate that was
    // copied from. A copy that forgot to leave its old driver would raise this count.
    EXPECT_TRUE(a.driver()->has_fanout_exactly(1));
}

TEST(gate_functions, tell_which_registers_may_vanish_into_a_memory) {
    GATE_DESIGN d;
    GATE_SIGNAL clk = d.input("clk"), a = d.input("a");
    auto usable = [](GATE_SIGNAL dff) { return opt_dff_can_be_used_to_infer(dff.gate()); };
    // An enable and a third control do not stop the register from being used; the cases below each
    // add one obstacle.
    GATE_SIGNAL dff = d.reg("r", a, {clk, a, a});
    EXPECT_TRUE(usable(dff));
    EXPECT_FALSE(usable(d.reg("s", a, {clk, {}, {}, a}))) << "synchronous clear";
    EXPECT_FALSE(usable(d.latch("l", a, clk)));
    std::vector<CDB_SGATE_NODE*> orphans = {dff.gate()};
    // The same register that was accepted above is refused once it is marked, so code that
    // collects candidates after a removal will skip it.
    opt_mark_orphaned_dffs(orphans);
    EXPECT_FALSE(usable(dff));
    GATE_SIGNAL preserved = d.reg("p", a, {clk});
    static_cast<CDB_SGATE_DFF*>(preserved.gate())->set_preserved(true);
    EXPECT_FALSE(usable(preserved));
}

TEST(gate_functions, push_an_inversion_through_a_multiplexer_that_nobody_else_reads) {
    GATE_DESIGN d;
    GATE_SIGNAL s = d.input("s"), a = d.input("a");
    // The rows with true have a data input for each select value. The partial one has two selects,
    // which can address four inputs, but only two inputs, so inverting those would not cover every
    // select value.
    struct {
        GATE_SIGNAL mux;
        bool is_pushed;
    } const CASES[] = {
        {d.mux(s, a, GATE_SIGNAL::gnd()), true},
        {d.wide_mux("m", {s}, {a, GATE_SIGNAL::gnd()}), true},
        {d.wide_mux("partial", {s, s}, {a, GATE_SIGNAL::gnd()}), false},
        {d.and_gate({a, GATE_SIGNAL::gnd()}), false},
    };
    for (const auto& c : CASES) {
        // Each multiplexer gets its first reader here, through an inverted input. Pushing moves
        // that inversion to the data inputs and clears it on the load.
        CDB_SGATE_ITERM* load = d.or_gate({!c.mux}).gate()->get_iterm(0);
        rtl_push_invert_to_inputs(load);
        EXPECT_EQ(load->is_inverted(), !c.is_pushed);
    }
    CDB_SGATE_NODE* mux = CASES[0].mux.gate();
    // Inverting both data inputs inverts the output whichever one is selected, so the select stays
    // as it was. Input a becomes !a, and ground becomes VCC.
    EXPECT_TRUE(mux->get_iterm(CDB_SGATE_MUX::DATA_0)->is_inverted());
    EXPECT_TRUE(mux->get_iterm(CDB_SGATE_MUX::DATA_1)->is_vcc());
    EXPECT_FALSE(mux->get_iterm(CDB_SGATE_MUX::SELECT)->is_inverted());

    // The loop has already left one load on this multiplexer. Changing its data inputs now would
    // invert the value for that load as well, so the request must be declined.
    CDB_SGATE_ITERM* load = d.or_gate({!CASES[0].mux}).gate()->get_iterm(0);
    rtl_push_invert_to_inputs(load);
    EXPECT_TRUE(load->is_inverted()) << "the multiplexer has another load";
}

// A read multiplexer over two registers that hold their value, behind a decoder.
TEST(gate_functions, take_out_a_register_bank_that_nobody_reads) {
    GATE_DESIGN d;
    GATE_SIGNAL clk = d.input("clk"), data = d.input("data"), address = d.input("address");
    const GATE_BUS words = d.decoder("decoder", {address});
    GATE_BUS bits;
    for (int w = 0; w < 2; ++w) {
        GATE_SIGNAL bit = d.reg(stl_sprintf("r%d", w), {}, {clk});
        // The register has to exist before the multiplexer that feeds it, because the multiplexer
        // reads the register back: with its word line low the bit holds, with it high it takes
        // data. This makes a loop of register and multiplexer.
        d.connect(bit, CDB_SGATE_DFF::DATA, d.mux(words[w], bit, data));
        bits.push_back(bit);
    }
    GATE_SIGNAL read = d.wide_mux("read", {address}, bits);
    d.output("y", read);
    // The second register gets a reader besides the read multiplexer, so that only the first one
    // becomes useless below.
    d.output("watch", bits[1]);

    std::vector<CDB_SGATE_NODE*> dffs;
    opt_isolate_orphaned_gates_and_record_dffs(read.driver(), &dffs);
    EXPECT_TRUE(dffs.empty()) << "the pin still reads it";

    // The output pin moves to another driver, which leaves the read multiplexer without loads.
    // Only then may the call below take it out.
    d.input("instead").driver()->adopt_fanouts(read.driver(), false);
    opt_isolate_orphaned_gates_and_record_dffs(read.driver(), &dffs);
    // Without the read multiplexer, r0 is read by nothing but its own hold multiplexer. That loop
    // must not keep it alive, or no register that holds its value could ever be removed.
    EXPECT_EQ(dffs, std::vector<CDB_SGATE_NODE*>{bits[0].gate()}) << "r1 is watched";
    EXPECT_FALSE(bits[0].gate()->has_fanout());
    // The register is recorded for the caller with its clock not tied to ground.
    EXPECT_FALSE(bits[0].gate()->get_iterm(CDB_SGATE_DFF::CLOCK)->is_gnd());
    EXPECT_TRUE(words[0].driver()->has_fanout_exactly(0));
    EXPECT_TRUE(words[1].driver()->has_fanout_exactly(1));

    // The vector already holds r0 from the call before, so a size of 1 means that this call added
    // nothing.
    opt_isolate_orphaned_gates_and_record_dffs(read.driver(), &dffs);
    EXPECT_EQ(dffs.size(), 1u) << "nothing is recorded twice";
}

TEST(gate_functions, name_new_gates_uniquely) {
    GATE_DESIGN d;
    CDB_SGATE_NODE* dff = d.reg("u1|r", {}, {}).gate();
    CDB_SGATE_NODE* plain = d.mux({}, {}, {}).gate();
    plain->set_name("m");
    std::set<std::string> names;
    // Each base comes twice in order to force a clash: the first gate gets the plain name and the
    // second gets _1. The new gate has an instance name only if its base has one; otherwise just
    // its own name is set.
    for (CDB_SGATE_NODE* base : {dff, dff, plain, plain}) {
        CDB_SGATE_NODE* gate = d.and_gate({}).gate();
        sutil_create_synthesized_name(gate, base, "and");
        EXPECT_EQ(gate->get_instance_name() != nullptr, base == dff);
        names.insert(gate->get_string_hpath());
    }
    const std::string top = d.facade()->get_namespace()->get_root()->get_hpath_to_root();
    EXPECT_EQ(names, (std::set<std::string>{top + "|u1|r~and", top + "|u1|r~and_1", top + "|m~and",
                                            top + "|m~and_1"}));

    // New gates are often made under the name of the one that they serve.
    CDB_SGATE_COMB gate(dff->get_instance_name(), CDB_SGATE_COMB::AND, true);
    // The gate starts out with the instance name of the register, and so with the name r. Creating
    // the new name must replace that one.
    sutil_create_synthesized_name(&gate, dff, "or");
    EXPECT_STREQ(gate.get_name(), "r~or");

    CDB_SGATE_NODE* temporary = d.and_gate({}).gate();
    // With no base to name it after, the gate gets some nonempty name of its own but no entry
    // among the instance names.
    sutil_create_real_or_temp_name(temporary, nullptr, "dff");
    EXPECT_EQ(temporary->get_instance_name(), nullptr);
    EXPECT_STRNE(temporary->get_name(), "");

    std::vector<CDB_SGATE_NODE*> registers = {dff, d.reg("other", {}, {}).gate()};
    // Both registers move under u1, the parent of u1|r, even the one that was named at the top.
    // The first takes the given name as it is, and the next gets _1.
    opt_process_bypass_dff_name(dff->get_instance_name()->get_parent(0), "r_bypass", registers, nullptr,
                                d.facade(), false);
    EXPECT_EQ(registers[0]->get_string_hpath(), top + "|u1|r_bypass");
    EXPECT_EQ(registers[1]->get_string_hpath(), top + "|u1|r_bypass_1");

    std::string text = "a[3]|b_c.d";
    // Each punctuation character becomes one underscore and neighbours are not merged, so the
    // bracket and bar after the 3 give two.
    opt_replace_string_punctuation(&text);
    EXPECT_EQ(text, "a_3__b_c_d");
}

TEST(gate_functions, find_the_registers_of_critical_clocks) {
    GATE_DESIGN d;
    const GATE_SIGNAL fast = d.input("fast"), slow = d.input("slow"), a = d.input("a");
    // The inversion on the clock input must not hide the register from the search.
    const GATE_SIGNAL critical = d.reg("critical", a, {!fast});
    // This register reads the critical clock as data and is clocked by another signal, so it must
    // not be found.
    d.reg("data", fast, {slow});
    set_critical_clock(fast.driver());
    std::set<CDB_SGATE_OTERM*> found;
    sutil_find_critical_oterms_for_crit_clock_assignment(d.facade(), d.netlist(), found, false);
    EXPECT_EQ(found, std::set<CDB_SGATE_OTERM*>{critical.driver()});
}

TEST(gate_functions, connect_instances_bit_by_bit) {
    GATE_DESIGN d;
    GATE_SIGNAL a = d.input("a");
    CDB_SGATE_NODE* base = d.reg("u1|mem", a, {a}).gate();
    CDB_SGATE_COMPONENT* ram = rtl_create_component_instance(d.elaborate_info(), d.facade(), base,
                                                             CDB_SGATE_COMPONENT_ORVSYNCRAM, false);
    d.netlist()->add_node(ram, true);
    EXPECT_NE(ram->get_instance_name(), nullptr);
    EXPECT_NE(ram->get_instance_name(), base->get_instance_name());

    rtl_set_component_int_parameter(ram, nullptr, "WIDTH_A", 4);
    rtl_set_component_string_parameter(ram, nullptr, "OPERATION_MODE", "ROM");
    // Setting a parameter again changes its value in place: WIDTH_A stays in front of
    // OPERATION_MODE and appears once.
    rtl_set_component_int_parameter(ram, nullptr, "WIDTH_A", 8);
    std::string parameters;
    for (const CDB_SGATE_PARAMETER& p : ram->get_parameters())
        parameters += p.name + "=" + p.get_text() + " ";
    EXPECT_EQ(parameters, "WIDTH_A=8 OPERATION_MODE=ROM ");

    const CDB_SGATE_NODE* from = d.and_gate({!a, GATE_SIGNAL::gnd(), GATE_SIGNAL::vcc(), {}}).gate();
    // The inputs are !a, ground, VCC, open, and one past the end. The code 1 skips a grounded
    // source, 2 skips one tied to VCC and 0 skips neither. An open or missing source is not
    // connected even with 0.
    struct {
        unsigned input;
        int ignore_code;
        bool is_made;
    } const CASES[] = {{0, 1, true}, {0, 2, true}, {1, 0, true},  {1, 1, false}, {1, 2, true},
                       {2, 0, true}, {2, 1, true}, {2, 2, false}, {3, 0, false}, {4, 0, false}};
    int bit = 0;
    for (const auto& c : CASES) {
        CDB_SGATE_ITERM* source = from->get_iterm(c.input);
        CDB_SGATE_ITERM* made =
            rtl_connect_iterm_source_to_component(nullptr, source, ram, "data_a", c.ignore_code, 1, bit);
        EXPECT_EQ(made != nullptr, c.is_made) << bit;
        // A skipped connection must not leave an empty terminal on the instance: both sides are
        // null then.
        EXPECT_EQ(made, ram->get_port_iterm("data_a", bit)) << bit;
        // When nothing was made, null is compared with the source. That gives false for an open or
        // constant source, but true for a missing one, since two missing terminals count as the
        // same.
        EXPECT_EQ(rtl_iterms_have_same_source(made, source), c.is_made || !source) << bit;
        ++bit;
    }
    CDB_SGATE_ITERM* clock =
        rtl_connect_iterm_source_to_component(nullptr, from->get_iterm(0), ram, "clock0", 0, 0, 7);
    EXPECT_EQ(clock, ram->get_port_iterm("clock0", 0)) << "the bit counts only on a bus";
    // The type of a new terminal follows from the port's name: clock0 gives a clock and aclr1 a
    // clear.
    EXPECT_EQ(clock->get_port_type(), DB_CLOCK);
    const CDB_SGATE_ITERM* clear =
        rtl_connect_iterm_source_to_component(nullptr, from->get_iterm(0), ram, "aclr1", 0, 0, 0);
    EXPECT_EQ(clear->get_port_type(), DB_ACLR);

    // A tap may feed the instance itself.
    CDB_SGATE_OTERM* old = base->get_oterm(0);
    old->insert_fanout(ram->get_port_iterm("data_a", 0));
    // The load moved here is an input of the same instance, so q_a bit 2 ends up driving data_a
    // bit 0. Just the bit asked for is created, and bit 1 stays missing.
    rtl_component_output_adopt_fanouts(nullptr, old, ram, "q_a", 1, 2);
    EXPECT_EQ(ram->get_port_iterm("data_a", 0)->get_source(), ram->get_port_oterm("q_a", 2));
    EXPECT_EQ(ram->get_port_oterm("q_a", 1), nullptr);
}

TEST(ALGS_RAM_OPTIMIZER, repairs_byte_enables) {
    GATE_DESIGN d;
    GATE_SIGNAL e = d.input("e"), f = d.input("f");
    // Four byte enables over 16 data bits make bytes of 4 bits. The write enable is tied to VCC,
    // so the byte enables alone decide whether anything is written.
    GATE_RAM_PORT port = {d.inputs("a", 4), d.inputs("d", 16), GATE_SIGNAL::vcc(),
                          d.input("clk"),   d.inputs("r", 4),  16,
                          {e, e, f, f}};
    CDB_SGATE_SYNCHRONOUS_RAM* ram = d.ram("ram", port);

    // The flags start as the opposite of what is expected, so the call must write both of them.
    bool a = false, b = true;
    EXPECT_TRUE(ALGS_RAM_OPTIMIZER::algs_should_ram_we_be_fixed(ram, &a, &b));
    EXPECT_TRUE(a);
    EXPECT_FALSE(b);
    ALGS_RAM_OPTIMIZER::algs_create_we_signal_for_ram(d.netlist(), ram, true);
    CDB_SGATE_NODE* any_byte = nullptr;
    rtl_get_iterm_source(ram->get_iterm_by_type(DB_PORT_A_WRITE_ENABLE, 0), &any_byte);
    ASSERT_NE(any_byte, nullptr);
    // The write enable now comes from a gate with one input per byte enable, repeated signals
    // included.
    EXPECT_EQ(any_byte->get_iterm_count(), 4u);
    EXPECT_FALSE(ALGS_RAM_OPTIMIZER::algs_should_ram_we_be_fixed(ram, &a, &b));

    EXPECT_TRUE(ALGS_RAM_OPTIMIZER::algs_should_ram_byte_en_width_be_fixed(ram, DEV_FAMILY_TESKA, &a, &b));
    // Neighbouring enables carry the same signal, so e, e, f, f can shrink to e, f without
    // changing which bits are written. Each then covers 8 bits.
    ALGS_RAM_OPTIMIZER::algs_re_arrange_be(ram, DB_PORT_A_BYTE_ENABLE, 16, 4);
    EXPECT_EQ(ram->get_byte_enable_width_a(), 2u);
    EXPECT_EQ(ram->get_iterm_by_type(DB_PORT_A_BYTE_ENABLE, 0)->get_source(), e.driver());
    EXPECT_EQ(ram->get_iterm_by_type(DB_PORT_A_BYTE_ENABLE, 1)->get_source(), f.driver());
    EXPECT_EQ(ram->get_iterm_by_type(DB_PORT_A_BYTE_ENABLE, 2), nullptr);
    EXPECT_FALSE(ALGS_RAM_OPTIMIZER::algs_should_ram_byte_en_width_be_fixed(ram, DEV_FAMILY_TESKA, &a, &b));

    // Two enables over 16 bits already give bytes of 8. Although both are e, merging them into one
    // must not be proposed.
    port.byte_enables = {e, e};
    ram = d.ram("bytes", port);
    EXPECT_FALSE(ALGS_RAM_OPTIMIZER::algs_should_ram_byte_en_width_be_fixed(ram, DEV_FAMILY_TESKA, &a, &b))
        << "no memory block has a byte of 16 bits";
}

TEST(SUTIL_CONE_INFO, looks_two_gates_deep_past_one_register) {
    GATE_DESIGN d;
    GATE_SIGNAL clk = d.input("clk"), a = d.input("a"), b = d.input("b");
    GATE_SIGNAL plain = d.reg("plain", a, {clk});
    GATE_SIGNAL gate = d.and_gate({a, b});
    // Two gates in a row count as complicated, and so does a single wide multiplexer. One plain
    // gate does not, even with a register among its inputs.
    struct {
        GATE_SIGNAL data;
        bool is_complicated;
    } const FANIN[] = {{a, false},
                       {GATE_SIGNAL::vcc(), false},
                       {plain, false},
                       {gate, false},
                       {d.or_gate({b, gate}), true},
                       {d.and_gate({plain, a}), false},
                       {d.wide_mux("m", {a}, {a, b}), true}};
    int number = 0;
    for (const auto& c : FANIN) {
        GATE_SIGNAL first = d.reg(stl_sprintf("first%d", number), c.data, {clk});
        EXPECT_EQ(SUTIL_CONE_INFO(first.driver()).has_complicated_two_level_fanin(), c.is_complicated)
            << number;
        ++number;
    }

    // The last register's readers: what is built on its output.
    enum { PIN, REGISTER, GATE, TWO_GATES, OPERATOR };
    // The readers are listed from simple to complicated, since the expectation below compares
    // their positions: everything from TWO_GATES on must be reported.
    for (int reader : {PIN, REGISTER, GATE, TWO_GATES, OPERATOR}) {
        const std::string name = stl_sprintf("chain%d", reader);
        const GATE_BUS chain = d.reg_chain(name, a, 3, {clk});
        GATE_SIGNAL last = chain[2];
        if (reader == REGISTER) last = d.reg(name + "_next", last, {clk});
        // TWO_GATES passes through this line and the next, which puts an XOR behind the AND.
        if (reader == GATE || reader == TWO_GATES) last = d.and_gate({last, b});
        if (reader == TWO_GATES) last = d.xor_gate({last, b});
        if (reader == OPERATOR) last = d.wide_mux("m", {last}, {a, b});
        d.output(name + "_y", last);
        // The question is put to the middle register, whose one reader is the last register of the
        // chain. The answer thus depends on what lies beyond that register.
        EXPECT_EQ(SUTIL_CONE_INFO(chain[1].driver()).has_complicated_two_level_fanout(), reader >= TWO_GATES)
            << reader;
    }
}

TEST(gate_functions, dump_a_netlist_one_gate_a_line) {
    GATE_DESIGN d;
    GATE_SIGNAL clk = d.input("clk");
    GATE_SIGNAL q = d.reg("q", {}, {clk, d.input("en")});
    // The register is made first with open data because the XOR reads it back. In the dump its
    // line therefore names #1 before the line of #1 itself.
    d.connect(q, CDB_SGATE_DFF::DATA, d.xor_gate({!q, GATE_SIGNAL::vcc()}));
    d.output("y", q);
    const SCRATCH_FOLDER folder;
    rtl_dump_sgate_netlist(d.hierarchy(), d.netlist(), (folder / "dump").c_str());
    EXPECT_EQ(folder.read("dump"),
              "clk: input\n"
              "en: input\n"
              "q: dff data=#1 clock=clk enable=en\n"
              "#1: xor in=[!q 1]\n"
              "y: output in=q\n");
}

}  // namespace
