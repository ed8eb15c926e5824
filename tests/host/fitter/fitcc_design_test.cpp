/*
 * Checks what the fitter's side keeps about the cells of a design: where they may be placed, which
 * edits are allowed, and the directives attached to them. The FitccDesign tests share a fixture
 * with a design of one register and a FITTER_HOST, and reach most of the objects under test
 * through FITCC_ENV::s_env. The large guard test builds its own design, begins a stage once the
 * netlist is complete, and then holds the permitted edits of each listed signal against a table,
 * with guarding on and off.
 */
#include "host/fitter/fitcc_design.h"

#include <gtest/gtest.h>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/fitter/a2c.h"
#include "host/fitter/fitcc_drc.h"
#include "host/fitter/fitcc_env.h"
#include "host/samples/atom_design.h"

namespace {

// The corners of a locked constraint, or nothing.
std::vector<int> get_box(const FMAIN_LOCATION_CONSTRAINT& constraint, int source) {
    FMAIN_LOCKED_CONSTRAINT box;
    if (!constraint.get_locked_constraint(source, &box)) return {};
    return {box.get_xmin(), box.get_ymin(), box.get_xmax(), box.get_ymax()};
}

// The result of the lookup is not used: without a region the id reads -1, which ConstraintsInForce
// checks first.
int get_region(const FMAIN_LOCATION_CONSTRAINT& constraint, int source) {
    FMAIN_FLOATING_CONSTRAINT lock;
    constraint.get_floating_constraint(source, &lock);
    return lock.get_pavrel_id();
}

class FitccDesign : public testing::Test {
protected:
    void add(CDB_ATOM_NODE* atom, const FMAIN_LOCATION_CONSTRAINT& constraint, int source) {
        constraints->add_atom_location_constraint(int(atom->get_id()), constraint, source);
    }
    FMAIN_LOCATION_CONSTRAINT get(CDB_ATOM_NODE* atom) {
        return constraints->get_atom_location_constraint(int(atom->get_id()));
    }

    // Members are built in this order, and it matters: host takes the facade and utility of
    // design, and constraints is looked up once host exists.
    ATOM_DESIGN design;
    FITTER_HOST host{design.facade(), design.utility(), 20, 20};
    FITCC_DESIGN* constraints = FITCC_ENV::s_env->get_design();
    CDB_ATOM_NODE* atom = design.reg("r", {}, {});
};

TEST_F(FitccDesign, ConstraintsInForce) {
    // Region 0 is two rectangles that overlap from (4, 8) to (5, 9). The box around both runs from
    // (2, 2) to (11, 12).
    FITCC_ENV::s_env->get_snipa_region_list()->add_region(0, {{2, 2, 5, 9}, {4, 8, 11, 12}}, false);
    FITCC_ENV::s_env->get_snipa_region_list()->add_region(1, {{0, 0, 1, 1}}, true);

    EXPECT_EQ(get_box(get(atom), 0x4000), std::vector<int>());
    EXPECT_EQ(get_region(get(atom), 0x4000), -1);

    // A region alone is no box: callers then ask the region.
    add(atom, FMAIN_LOCATION_CONSTRAINT(FMAIN_FLOATING_CONSTRAINT(0), 0x100), 0x100);
    EXPECT_EQ(get_box(get(atom), 0x4000), std::vector<int>());
    EXPECT_EQ(get_region(get(atom), 0x4000), 0);
    EXPECT_EQ(get_region(get(atom), 0x100), 0);

    add(atom, FMAIN_LOCATION_CONSTRAINT(FMAIN_LOCKED_CONSTRAINT(0, 3, 10, 19), 0x4000), 0x4000);
    add(atom, FMAIN_LOCATION_CONSTRAINT(FMAIN_LOCKED_CONSTRAINT(1, 1, 8, 18), 0x8000), 0x8000);
    // Source 0x4000 answers with what all constraints leave. From 0, 3, 10, 19 and 1, 1, 8, 18 and
    // the region's 2, 2, 11, 12 come the largest minimum and the smallest maximum on each axis: 2,
    // 3, 8, 12. Source 0x8000 gives back just its own box.
    EXPECT_EQ(get_box(get(atom), 0x4000), (std::vector{2, 3, 8, 12}));
    EXPECT_EQ(get_box(get(atom), 0x8000), (std::vector{1, 1, 8, 18}));
    // Both places are inside the box 2, 3, 8, 12, so the box alone does not decide: the place must
    // also be in one of the region's rectangles.
    EXPECT_TRUE(constraints->may_be_at(int(atom->get_id()), 5, 9));
    EXPECT_FALSE(constraints->may_be_at(int(atom->get_id()), 7, 4));  // between the region's rectangles

    // A floating region restricts nothing.
    CDB_ATOM_NODE* other = design.reg("other", {}, {});
    add(other, FMAIN_LOCATION_CONSTRAINT(FMAIN_FLOATING_CONSTRAINT(1), 0x100), 0x100);
    add(other, FMAIN_LOCATION_CONSTRAINT(FMAIN_LOCKED_CONSTRAINT(3, 3, 4, 4), 0x4000), 0x4000);
    // Region 1 ends at 1 and the box begins at 3, so nothing would be left if the region counted.
    EXPECT_EQ(get_box(get(other), 0x4000), (std::vector{3, 3, 4, 4}));
}

TEST_F(FitccDesign, CopiesAndForgets) {
    add(atom, FMAIN_LOCATION_CONSTRAINT(FMAIN_LOCKED_CONSTRAINT(1, 2, 3, 4), 0x4000), 0x4000);
    CDB_ATOM_NODE* copy = design.reg("copy", {}, {});
    CDB_ATOM_NODE* second_copy = design.reg("second_copy", {}, {});
    constraints->copy_atom_location_constraints(atom, copy, false, false);
    constraints->copy_atom_location_constraints(atom, second_copy, false, false);
    // Read ahead of the deletion, because the atom must not be used after it.
    const int id = int(atom->get_id());
    design.utility()->delete_atom(atom, true);
    EXPECT_EQ(get_box(constraints->get_atom_location_constraint(id), 0x4000), std::vector<int>());
    // Makes the constraints forget the cell while the cell itself stays in the netlist, so it can
    // still be asked about below. The first copy has to keep its own box through both deletions.
    constraints->delete_atom_no_free(second_copy, false);
    EXPECT_EQ(get_box(get(second_copy), 0x4000), std::vector<int>());
    EXPECT_EQ(get_box(get(copy), 0x4000), (std::vector{1, 2, 3, 4}));
}

TEST_F(FitccDesign, Permissions) {
    FITCC_ATOM_MOD_DRC* drc = FITCC_ENV::s_env->get_atom_mod_drc();
    CDB_ATOM_OTERM* output = atom->get_output_term_by_type(DB_REG_OUT);
    // Asks twice, with and without room for reasons and text, and expects the same answer. A
    // refusal has to come with both a reason bit and a text, and a permission with neither.
    const auto ask = [&](e_AMM_ATOM_MOD_OPS op) {
        GEN_BITSET<unsigned long long> reasons;
        std::string text;
        const bool allowed = drc->atom_mod_allowed_for_operation(output, op, &text, &reasons, nullptr, false);
        EXPECT_EQ(allowed, !reasons.any());
        EXPECT_EQ(allowed, text.empty());
        EXPECT_EQ(allowed, drc->atom_mod_allowed_for_operation(output, op, nullptr, nullptr, nullptr, false));
        return reasons.bits();
    };
    EXPECT_EQ(ask(AMM_OP_MOVE), 0u);
    // Reasons add up as bits, so 17 and 25 both show in the answer. They hold for this operation
    // alone: retiming and duplication stay allowed.
    drc->forbid(atom, AMM_OP_MOVE, 17);
    drc->forbid(atom, AMM_OP_MOVE, 25);
    EXPECT_EQ(ask(AMM_OP_MOVE), 1u << 17 | 1u << 25);
    EXPECT_EQ(ask(AMM_OP_RETIME), 0u);
    EXPECT_TRUE(FITCC_ENV::s_env->get_atom_dup_util()->can_duplicate(atom, DB_REG_OUT));
    atom->set_modifiable(false);
    EXPECT_NE(ask(AMM_OP_RETIME), 0u);
    EXPECT_FALSE(FITCC_ENV::s_env->get_atom_dup_util()->can_duplicate(atom, DB_REG_OUT));
}

// A chain that takes in a signal from a pin or another clock is guarded for its first two
// registers, and the third is free. The cells that follow vary what stands before, between or
// behind such registers, and the rows at the end give the guard expected for each.
TEST(FitccAtomModDrc, GuardsRegistersAtPinsAndBetweenClocks) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL a = d.input("a"), clk = d.clock("clk", 1000), other_clk = d.clock("other_clk", 1000);
    const ATOM_SIGNAL constant = d.reg("constant", ATOM_SIGNAL::vcc(), {clk});
    const ATOM_SIGNAL logic = d.lut("logic", "!A", {constant});
    const auto invert = [&](ATOM_SIGNAL signal) {
        return d.lut(signal.atom()->get_string_hpath() + "_inverter", "!A", {signal});
    };

    const ATOM_BUS from_pin = d.reg_chain("from_pin", d.input("p"), 3, {clk});
    // The guard ends at a fork: the register that samples the pin is a stage, while the two that
    // read it are free.
    const ATOM_SIGNAL forked = d.reg("forked", d.input("q"), {clk});
    const ATOM_BUS branches = d.regs("branch", {forked, forked}, {clk});
    // The pin comes in by the synchronous load and not by the data input, and the register must
    // still count as a stage.
    const ATOM_SIGNAL loaded =
        d.reg("loaded", logic, {.clock = clk, .sync_load = logic, .sync_data = d.input("r")});
    const ATOM_SIGNAL source = d.reg("source", logic, {clk});
    const ATOM_BUS from_clock = d.reg_chain("from_clock", source, 3, {other_clk});
    // A register that drives an output pin must stay where it is, but may be copied.
    const ATOM_SIGNAL to_pin = d.reg("to_pin", logic, {clk});
    d.output("y", to_pin);
    // A pin at the enable does not make a register a stage.
    const ATOM_SIGNAL plain = d.reg("plain", logic, {.clock = clk, .enable = a});
    const ATOM_SIGNAL falling = d.reg("falling", plain, {!clk});

    // An inverter between the source and the first register changes nothing, for a pin here and
    // for another clock below.
    const ATOM_BUS from_inverter = d.reg_chain("from_inverter", invert(d.input("s")), 3, {clk});
    const ATOM_SIGNAL inverted_source = d.reg("inverted_source", logic, {clk});
    const ATOM_SIGNAL from_inverted = d.reg("from_inverted", invert(inverted_source), {other_clk});

    const ATOM_SIGNAL far_source = d.reg("far_source", logic, {clk});
    // One input of the table comes from the register's own clock and the other from clk. The
    // second is enough to make this a stage.
    const ATOM_SIGNAL behind_logic =
        d.reg("behind_logic", d.lut("choice", "A & B", {far_source, from_clock[2]}), {other_clk});

    const ATOM_BUS behind_choice =
        d.reg_chain("behind_choice", d.lut("loop_back", "A & B", {constant, d.input("u")}), 3, {clk});
    const ATOM_SIGNAL sampler = d.reg("sampler", d.lut("masked", "A & B", {constant, d.input("v")}), {clk});
    d.regs("listener", {sampler, sampler}, {clk});
    const ATOM_SIGNAL select = d.reg("select", logic, {clk});
    d.output("x", d.lut("mode", "A & B", {select, d.lut("deep", "!A", {logic})}));

    // A choice that takes two tables. One of its registers keeps its value, and one is also read back.
    const ATOM_SIGNAL far_select = d.reg("far_select", logic, {clk});
    const ATOM_BUS chosen = d.regs("chosen", {logic, logic}, {clk});
    const ATOM_SIGNAL half = d.lut("half", "A & B", {far_select, chosen[0]});
    const ATOM_SIGNAL other_half = d.lut("other_half", "!A & B", {far_select, chosen[1]});
    d.output("w", d.lut("whole", "A | B", {half, other_half}));
    // The table reads the register that it feeds, so it can be connected only after both exist.
    d.connect(chosen[0].atom(), DB_DATAIN, d.lut("keeps", "A & B", {chosen[0], logic}));
    d.reg("reads_back", chosen[1], {clk});

    // Tables in a loop, which lead nowhere.
    const ATOM_SIGNAL into_loop = d.reg("into_loop", logic, {clk});
    const ATOM_SIGNAL loop = d.lut("loop", "A & B", {into_loop, logic});
    d.connect(loop.atom(), DB_DATAB, d.lut("loop_end", "!A", {loop}));

    // A word that is written to several places, a second synchroniser, and a pin that each clock samples once.
    const ATOM_BUS word = d.regs("word", {a, invert(a)}, {clk});
    const ATOM_BUS second = d.reg_chain("second", a, 2, {clk});
    const ATOM_SIGNAL own_sample = d.reg("own_sample", a, {other_clk});

    // Two channels, each with a choice among the same pins that takes two tables.
    const ATOM_BUS pins = d.inputs("w", 2);
    // Mixes plain, which belongs to clk, with the pins in a second table. Both channels must be
    // guarded although they share the pins.
    const auto choose = [&](const char* name) {
        return d.lut(name, "A & B", {plain, d.lut(std::string(name) + "_inner", "A & B", pins)});
    };
    const ATOM_BUS channel = d.reg_chain("channel", choose("channel_choice"), 3, {clk});
    const ATOM_BUS other_channel = d.reg_chain("other_channel", choose("other_channel_choice"), 3, {clk});

    // The inverter stands between the two stages here, and both must still be guarded.
    const ATOM_SIGNAL met = d.reg("met", choose("inverted_choice"), {clk});
    const ATOM_SIGNAL inverted_sync = d.reg("inverted_sync", invert(met), {clk});

    // Flags that another clock clears at once, straight or together with the reset, or that a pin clears.
    const ATOM_SIGNAL seen = d.reg("seen", from_clock[2], {other_clk});
    const ATOM_SIGNAL any_clear = d.lut("any_clear", "A | B", {seen, a});
    // seen runs on other_clk, so the flag can fall at any moment of clk. The flag and its first
    // two readers are therefore guarded as if the signal came from a pin.
    const ATOM_SIGNAL flag = d.reg("flag", logic, {.clock = clk, .clear = seen});
    const ATOM_BUS watch = d.reg_chain("watch", flag, 3, {clk});
    const ATOM_BUS watch_any =
        d.reg_chain("watch_any", d.reg("flag_any", logic, {.clock = clk, .clear = any_clear}), 3, {clk});
    // Cleared by the same signal as the flag, so these registers are held at zero while the flag
    // falls and need no guard. reset_along repeats this with a pin as the clear.
    const ATOM_BUS cleared_along = d.reg_chain("cleared_along", flag, 3, {.clock = clk, .clear = seen});
    const ATOM_SIGNAL pulse = d.reg("pulse", logic, {.clock = clk, .clear = a});
    const ATOM_BUS watch_pulse = d.reg_chain("watch_pulse", pulse, 3, {clk});
    const ATOM_BUS reset_along = d.reg_chain("reset_along", pulse, 3, {.clock = clk, .clear = a});
    // A table between the cleared register and its reader does not hide the fall.
    const ATOM_BUS watch_masked =
        d.reg_chain("watch_masked", d.lut("masked_pulse", "A & B", {pulse, logic}), 3, {clk});
    // One input is in step with clk and the other is a pin; the pin is enough to make the clear
    // come at any time.
    const ATOM_SIGNAL soft_clear = d.lut("soft_clear", "A | B", {plain, a});
    const ATOM_SIGNAL soft_pulse = d.reg("soft_pulse", logic, {.clock = clk, .clear = soft_clear});
    const ATOM_BUS watch_soft = d.reg_chain("watch_soft", soft_pulse, 3, {clk});

    // The clock's own reset begins at any time, too. A word or a memory without it would take in what shows up then.
    const ATOM_SIGNAL stage = d.reg("own_reset", ATOM_SIGNAL::vcc(), {.clock = clk, .clear = a});
    const ATOM_BUS leaves = d.regs("leaf", {stage, stage}, {.clock = clk, .clear = a});
    const ATOM_CONTROLS is_reset = {.clock = clk, .clear = leaves[0]};
    // Both are cleared by the reset, but what they enable is not: a word and a memory. They may be
    // copied but not moved through logic.
    const ATOM_SIGNAL loads = d.reg("loads", logic, is_reset), writes = d.reg("writes", logic, is_reset);
    d.reg("loaded_word", logic, {.clock = clk, .enable = loads});
    d.ram("written", clk, d.lut("write_enable", "A & B", {writes, logic}), {logic}, {logic});
    const ATOM_SIGNAL state = d.reg("state", logic, is_reset);
    // The reader has the other leaf as its clear. Both leaves come from the same register, so this
    // counts as the same reset and state stays free.
    d.reg("reset_by_other_leaf", state, {.clock = clk, .clear = leaves[1]});
    const ATOM_BUS watch_state = d.reg_chain("watch_state", d.reg("own_state", logic, is_reset), 3, {clk});

    // A handshake in which both clocks have the same reset, and a clear that comes with the clock.
    const ATOM_SIGNAL acknowledged = d.reg("acknowledged", from_clock[2], {.clock = other_clk, .clear = a});
    // acknowledged comes from other_clk and clears request at any time. That the pin also resets
    // watch_request does not help, since the pin is not what clears request.
    const ATOM_SIGNAL request = d.reg("request", logic, {.clock = clk, .clear = acknowledged});
    const ATOM_BUS watch_request = d.reg_chain("watch_request", request, 3, {.clock = clk, .clear = a});
    // plain changes with clk, so this clear comes in step with the clock and the register is free.
    const ATOM_SIGNAL in_step = d.reg("in_step", logic, {.clock = clk, .clear = plain});
    d.reg("reads_in_step", in_step, {clk});

    // The data is constant, yet the end of the clear comes at any time, so the first two registers
    // are stages as in a chain from a pin.
    const ATOM_BUS reset = d.reg_chain("reset", ATOM_SIGNAL::vcc(), 3, {.clock = clk, .clear = a});

    // Repeats the names "source" and "to_pin" one level down, so cells must be told apart by their
    // full path. The reader "outer" lies outside the box, and the crossing must be found across
    // that border.
    d.enter("box");
    const ATOM_BUS inner = d.reg_chain("inner", d.input("t"), 2, {clk});
    const ATOM_SIGNAL inner_source = d.reg("source", logic, {clk});
    const ATOM_SIGNAL inner_to_pin = d.reg("to_pin", logic, {clk});
    d.leave();
    const ATOM_SIGNAL outer = d.reg("outer", inner_source, {other_clk});
    d.output("z", inner_to_pin);
    d.begin_stage(KORA_POST_APL_BLE);

    // STAGE forbids retiming, merging, packing and copying. MAY_BE_COPIED forbids the same except
    // copying, and FREE forbids none of them.
    enum GUARD { FREE, MAY_BE_COPIED, STAGE };
    const std::pair<ATOM_SIGNAL, GUARD> rows[] = {
        {from_pin[0], STAGE},
        {from_pin[1], STAGE},
        {from_pin[2], FREE},
        {forked, STAGE},
        {branches[0], FREE},
        {loaded, STAGE},
        {source, MAY_BE_COPIED},
        {from_clock[0], STAGE},
        {from_clock[1], STAGE},
        {from_clock[2], FREE},
        {to_pin, MAY_BE_COPIED},
        {plain, FREE},
        {falling, FREE},
        {from_inverter[0], STAGE},
        {from_inverter[1], STAGE},
        {from_inverter[2], FREE},
        {inverted_source, MAY_BE_COPIED},
        {from_inverted, STAGE},
        {far_source, MAY_BE_COPIED},
        {behind_logic, STAGE},
        {behind_choice[0], STAGE},
        {behind_choice[1], STAGE},
        {behind_choice[2], FREE},
        {sampler, STAGE},
        {select, MAY_BE_COPIED},
        {far_select, MAY_BE_COPIED},
        {chosen[0], MAY_BE_COPIED},
        {chosen[1], FREE},
        {into_loop, FREE},
        {word[0], FREE},
        {word[1], FREE},
        {second[0], STAGE},
        {second[1], STAGE},
        {own_sample, STAGE},
        {channel[0], STAGE},
        {channel[1], STAGE},
        {channel[2], FREE},
        {other_channel[0], STAGE},
        {met, STAGE},
        {inverted_sync, STAGE},
        {flag, STAGE},
        {watch[0], STAGE},
        {watch[1], STAGE},
        {watch[2], FREE},
        {watch_any[0], STAGE},
        {cleared_along[0], FREE},
        {watch_pulse[0], STAGE},
        {reset_along[0], FREE},
        {watch_masked[0], STAGE},
        {soft_pulse, STAGE},
        {watch_soft[0], STAGE},
        {request, STAGE},
        {watch_request[0], STAGE},
        {in_step, FREE},
        {loads, MAY_BE_COPIED},
        {writes, MAY_BE_COPIED},
        {state, FREE},
        {watch_state[0], STAGE},
        {reset[0], STAGE},
        {reset[1], STAGE},
        {reset[2], FREE},
        {constant, FREE},
        {inner[0], STAGE},
        {inner[1], STAGE},
        {inner_source, MAY_BE_COPIED},
        {inner_to_pin, MAY_BE_COPIED},
        {outer, STAGE},
        {logic, FREE},
    };
    FITCC_ATOM_MOD_DRC* drc = FITCC_ENV::s_env->get_atom_mod_drc();
    // The second pass shows that switching the guard off lifts it for all rows without a new
    // stage.
    for (const bool is_guarding : {true, false}) {
        drc->set_guarding(is_guarding);
        for (const auto& [signal, guard] : rows) {
            SCOPED_TRACE(signal.atom()->get_string_hpath());
            const auto is_allowed = [&](e_AMM_ATOM_MOD_OPS op) {
                return drc->atom_mod_allowed_for_operation(signal.driver(), op, nullptr, nullptr, nullptr,
                                                           false);
            };
            for (const e_AMM_ATOM_MOD_OPS op : {AMM_OP_RETIME, AMM_OP_MERGE_REGISTERS, AMM_OP_DSP_REGPACK})
                EXPECT_EQ(is_allowed(op), !is_guarding || guard == FREE) << op;
            // These operations stay allowed for guarded cells too.
            for (const e_AMM_ATOM_MOD_OPS op : {AMM_OP_MOVE, AMM_OP_COLLAPSE_LUT, AMM_OP_RESYNTHESISE})
                EXPECT_TRUE(is_allowed(op)) << op;
            // Another object answers this, and it has to follow the same guard. The port type is
            // taken from the driver because the last row is a table, not a register.
            EXPECT_EQ(FITCC_ENV::s_env->get_atom_dup_util()->can_duplicate(signal.atom(),
                                                                           signal.driver()->get_port_type()),
                      !is_guarding || guard == FREE || guard == MAY_BE_COPIED);
        }
    }
}

TEST_F(FitccDesign, Directives) {
    // Has to come first, because the next call creates the instance.
    EXPECT_EQ(A2C_INTERFACE::get_instance(), nullptr);
    A2C_INTERFACE* a2c = A2C_INTERFACE::get_or_create_instance();
    const KSYM name = KSYM::use("RETIMER_NO_TOUCH", 4), value = KSYM::use("LOCKED", 4);
    a2c->set_atom_metadata(atom->get_id(), name, value);
    // Metadata alone does not count as a constraint; the mapping set further down does.
    EXPECT_FALSE(a2c->atom_has_a2c_constraints(atom->get_id()));
    EXPECT_EQ(*a2c->get_atom_metadata(atom->get_id(), name), value);

    const CDB_ATOM_ITERM* data = atom->get_input_term_by_type(DB_DATAIN);
    const CDB_ATOM_OTERM* output = atom->get_output_term_by_type(DB_REG_OUT);
    // A mapping belongs to one terminal, so the output of the same cell stays without one.
    a2c->set_atom_mapping(data, {{4, 5}});
    EXPECT_TRUE(a2c->atom_has_a2c_constraints(atom->get_id()));
    EXPECT_EQ(a2c->get_atom_mapping(data).positions, (std::vector{4, 5}));
    EXPECT_TRUE(a2c->get_atom_mapping(output).empty());

    // A separate set of directives: it starts empty and its mapping for the same terminal is its
    // own.
    A2C_DIRECTIVES previous;
    EXPECT_TRUE(previous.get_atom_mapping(data).empty());
    previous.set_atom_mapping(data, {{3}});
    EXPECT_EQ(previous.get_atom_mapping(data).positions, std::vector{3});
    EXPECT_TRUE(previous.get_atom_mapping(atom->get_input_term_by_type(DB_CLOCK)).empty());

    // The id is kept because the atom is gone after the next line. Both the mapping and the
    // metadata have to go with it.
    const unsigned id = atom->get_id();
    design.utility()->delete_atom(atom, true);
    EXPECT_FALSE(a2c->atom_has_a2c_constraints(id));
    EXPECT_EQ(a2c->get_atom_metadata(id, name), nullptr);
}

}  // namespace
