/*
 * Checks the utility that creates, duplicates, deletes and rewires atoms in a netlist. The tests
 * build a few atoms with SMALL_NETLIST, edit them through `amu`, and look at the links, names and
 * attributes that result, with observers noting the callbacks. The order of a driver's loads is
 * compared too, not just which loads there are. The last test makes thousands of random edits and
 * compares the whole netlist with a simple model after each.
 */
#include "host/atoms/amm.h"

#include <gtest/gtest.h>

#include <random>
#include <sstream>

#include "tests/host/atoms/small_netlist.h"

using NAMES = std::vector<std::string>;
using enum CDB_TRAVERSE;

namespace {

// Notes what it is told, and that the atom could then be asked.
struct OBSERVER : AMM_CALLBACK_INTERFACE {
    // Attaches itself under both 0 and 1, as the tests want to hear of creations as well as
    // deletions. It holds nothing of the netlist, but has to live as long as edits are made.
    explicit OBSERVER(AMM_ATOM_MOD_UTILITY& amu) {
        amu.attach_or_detach(0, this, true);
        amu.attach_or_detach(1, this, true);
    }
    void create_atom_callback(CDB_ATOM_NODE* atom) override { note("+", atom); }
    void delete_atom_callback(CDB_ATOM_NODE* atom) override { note("-", atom); }
    // Gives "+r~DUP/3" for a created atom with three connected inputs. Name and inputs are read
    // during the callback, so a creation must be told after the links are made and a deletion
    // before they are cut.
    void note(const char* sign, CDB_ATOM_NODE* atom) {
        notes.push_back(sign + atom->get_instance_name()->get_unit_name() + "/" +
                        std::to_string(atom->get_number_of_fanin()));
    }
    // Empties the notes as well, so that each check sees just what happened since the one before.
    NAMES take() { return std::exchange(notes, {}); }
    NAMES notes;
};

TEST(AMM_ATOM_MOD_UTILITY, created_atoms) {
    SMALL_NETLIST n;
    OBSERVER observer(n.amu);
    CDB_ATOM_BLACKBOX* box = n.make(CDB_ATOM_TYPE_BLACKBOX, "u1")->as_blackbox();
    // The template sits inside a blackbox and carries a partition, a place, a bit, an
    // implementation and a parameter, to show which of these a created atom takes over. Netlist
    // and partition come along; the place and the bit do not.
    CDB_ATOM_NODE* tmpl = n.make(CDB_ATOM_TYPE_REGISTER, "u1|r[3]", box->create_child_netlist());
    tmpl->set_partition_id(4);
    tmpl->set_placement(3, 3);
    tmpl->set_bit(CDB_ATOM_BITS_EXTENDED_LUT, true);
    tmpl->set_phys_impl(DEV_PHYS_IMPL_TEPA);
    cga_current_interface()->set_bool_data(tmpl, CGA_FF_POWER_UP_DONT_CARE, true);

    CDB_ATOM_NODE* lut = n.amu.create_atom(306, DB_COMB_OUT, tmpl, "RTM");
    EXPECT_EQ(lut->get_instance_name()->get_short_hpath(0), "u1|r[3]~RTM");
    EXPECT_EQ(lut->get_parent_netlist(), box->get_child_netlist());
    EXPECT_EQ(lut->get_partition_id(), 4);
    EXPECT_EQ(lut->get_lutmask(), 0u);
    EXPECT_FALSE(lut->test_bit(CDB_ATOM_BITS_EXTENDED_LUT));
    EXPECT_FALSE(lut->get_eplace_location(nullptr, nullptr));
    // The six inputs are there from the start but open, which is why the observer notes "/0". The
    // register created below starts with no inputs at all.
    std::vector<int> ports;
    for (CDB_ATOM_ITERM* iterm : lut->iterms()) {
        ports.push_back(iterm->get_port_type());
        EXPECT_FALSE(iterm->is_connected());
    }
    EXPECT_EQ(ports, (std::vector{12, 13, 14, 15, 16, 17}));

    // A created atom as template gives the part of its name before the first "~".
    CDB_ATOM_NODE* ff = n.amu.create_atom(59, DB_REG_OUT, lut, "RTM");
    // The template is called "r[3]~RTM", so its base is "r[3]". That name with "~RTM" is taken by
    // the template itself, and the new atom gets "_1".
    EXPECT_EQ(ff->get_instance_name()->get_unit_name(), "r[3]~RTM_1");
    EXPECT_EQ(ff->get_phys_impl(), DEV_PHYS_IMPL_ORDINARY);
    EXPECT_EQ(ff->get_input_count(), 0);
    EXPECT_FALSE(cut_cga_get_bool_data(ff, CGA_FF_POWER_UP_DONT_CARE, false));
    CDB_ATOM_NODE* ram = n.amu.create_atom(323, DB_PORT_B_DATA_OUT, tmpl, "MLAB");
    EXPECT_TRUE(ram->is_lutram() && n.out(ram));
    EXPECT_EQ(observer.take(), (NAMES{"+r[3]~RTM/0", "+r[3]~RTM_1/0", "+r[3]~MLAB/0"}));
}

TEST(AMM_ATOM_MOD_UTILITY, names_do_not_pile_up) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* tmpl = n.lut("r");
    CDB_ATOM_NODE* first = n.amu.create_atom(306, DB_COMB_OUT, tmpl, "X");
    CDB_ATOM_NODE* second = n.amu.create_atom(306, DB_COMB_OUT, tmpl, "X");
    // `first` holds "r~X", so `second` has a numbered name. Deleting and creating in turn has to
    // hand back this same name object; otherwise the numbers would grow with each round.
    HDB_INSTANCE_NAME* name = second->get_instance_name();
    for (int i = 0; i < 10; ++i) {
        n.amu.delete_atom(second);
        second = n.amu.create_atom(306, DB_COMB_OUT, tmpl, "X");
        EXPECT_EQ(second->get_instance_name(), name);
    }
    n.amu.delete_atom(first);
    // Another suffix starts without a number, and "r~X" is free again once `first` is gone,
    // although `second` still has its numbered name.
    EXPECT_EQ(n.amu.create_atom(306, DB_COMB_OUT, tmpl, "Y")->get_instance_name()->get_unit_name(), "r~Y");
    EXPECT_EQ(n.amu.create_atom(306, DB_COMB_OUT, tmpl, "X")->get_instance_name()->get_unit_name(), "r~X");
}

TEST(AMM_ATOM_MOD_UTILITY, options_of_a_deleted_atom_do_not_reach_the_next_one) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* tmpl = n.lut("r");
    CDB_ATOM_NODE* atom = n.amu.create_atom(306, DB_COMB_OUT, tmpl, "X");
    HDB_INSTANCE_NAME* name = atom->get_instance_name();
    name->set_option(ACF_MAX_FANOUT, 5);
    n.amu.delete_atom(atom);
    // The name object has to be the same one again, or the next check would pass without showing
    // that the option was cleared.
    ASSERT_EQ(n.amu.create_atom(306, DB_COMB_OUT, tmpl, "X")->get_instance_name(), name);
    EXPECT_EQ(HDB_DERIVED_OPTION<HDB_INT>::get_single_option(name, ACF_MAX_FANOUT, true), nullptr);
}

TEST(AMM_ATOM_MOD_UTILITY, name_of_a_memory_stays_its_own) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* tmpl = n.lut("r");
    CDB_ATOM_NODE* ff = n.amu.create_atom(59, DB_REG_OUT, tmpl, "X");
    HDB_INSTANCE_NAME* name = ff->get_instance_name();
    CDB_ATOM_NODE* ram = n.amu.create_atom(323, DB_PORT_B_DATA_OUT, ff, "MLAB");
    // The memory keeps the id of the register's name as a parameter. That use alone has to keep
    // the name taken after the register is deleted, or a new register would share it with the
    // memory.
    n.amu.set_iname_parameter(ram, CGA_LUTRAM_LOGICAL_NAME, HDB_NAME_MGR::get_iname_id(name));
    n.amu.delete_atom(ff);
    EXPECT_NE(n.amu.create_atom(59, DB_REG_OUT, tmpl, "X")->get_instance_name(), name);
}

TEST(AMM_ATOM_MOD_UTILITY, duplicates) {
    SMALL_NETLIST n;
    OBSERVER observer(n.amu);
    CDB_ATOM_NODE* clock = n.pin("clock");
    CDB_ATOM_NODE* data = n.lut("data");
    CDB_ATOM_NODE* ff = n.make(CDB_ATOM_TYPE_REGISTER, "r");
    // `load` is linked to `data` before the register and `after` behind it, so the register's
    // place in the middle of the fanout can be checked at the end.
    n.lut("load", {data});
    ff->add_input_term(DB_CLOCK)->link(n.out(clock));
    ff->get_input_term_by_type(DB_CLOCK)->set_global_type(1);
    ff->get_input_term_by_type(DB_CLOCK)->set_inverted(true);
    ff->add_input_term(DB_DATAIN)->link(n.out(data));
    ff->get_input_term_by_type(DB_DATAIN)->set_boundary_port_id(9);
    // One input tied to a constant and one left open, so that the copy has to tell all three kinds
    // of input apart.
    ff->add_input_term(DB_SDATA)->tie(false);
    ff->add_input_term(DB_SLOAD);
    n.lut("after", {data});
    ff->add_output_term(DB_REG_OUT);
    // A load on the original, which the copy must not take over.
    n.lut("ff_load", {ff});
    ff->set_phys_impl(DEV_PHYS_IMPL_EXPLICIT_CONTROLS);
    ff->set_bit(55, true);
    ff->set_partition_id(2);
    ff->set_placement(4, 5);
    cga_current_interface()->set_bool_data(ff, CGA_FF_POWER_UP_DONT_CARE, true);

    CDB_ATOM_NODE* copy = nullptr;
    ASSERT_TRUE(n.amu.duplicate_atom(ff, &copy, 0));
    // The 3 stands for clock, data and the tied input; the open one does not count. They are
    // already in place when the callback comes.
    EXPECT_EQ(observer.take(), (NAMES{"+r~DUP/3"}));
    CDB_ATOM_ITERM* copied_clock = copy->get_input_term_by_type(DB_CLOCK);
    EXPECT_EQ(copied_clock->get_source(LOCAL), n.out(clock));
    EXPECT_EQ(copied_clock->get_global_type(), 1);
    EXPECT_TRUE(copied_clock->is_inverted());
    EXPECT_EQ(copy->get_input_term_by_type(DB_DATAIN)->get_boundary_port_id(), 9);
    EXPECT_TRUE(copy->get_input_term_by_type(DB_SDATA)->is_logical_gnd());
    EXPECT_FALSE(copy->get_input_term_by_type(DB_SLOAD)->is_connected());
    EXPECT_FALSE(copy->has_fanout());
    EXPECT_TRUE(n.out(copy)->is_used_as(DB_REG_OUT));
    EXPECT_EQ(copy->get_phys_impl(), DEV_PHYS_IMPL_EXPLICIT_CONTROLS);
    EXPECT_TRUE(copy->test_bit(55));
    EXPECT_EQ(copy->get_partition_id(), 2);
    // The implementation, the bit and the partition are copied, but the place is not, so the copy
    // has to be placed on its own.
    EXPECT_FALSE(copy->get_eplace_location(nullptr, nullptr));
    EXPECT_TRUE(cut_cga_get_bool_data(copy, CGA_FF_POWER_UP_DONT_CARE, false));

    // Parameters of the copy are its own.
    cga_current_interface()->set_bool_data(copy, CGA_FF_POWER_UP_DONT_CARE, false);
    EXPECT_TRUE(cut_cga_get_bool_data(ff, CGA_FF_POWER_UP_DONT_CARE, false));

    CDB_ATOM_NODE* copy_of_copy = nullptr;
    ASSERT_TRUE(n.amu.duplicate_atom(copy, &copy_of_copy, 0));
    // Unlike create_atom, duplicating does not go back to the part before the first "~", so the
    // suffixes add up.
    EXPECT_EQ(copy_of_copy->get_instance_name()->get_unit_name(), "r~DUP~DUP");
    n.amu.delete_atom(copy, true);
    n.amu.delete_atom(copy_of_copy, true);
    // Both copies were linked to `data` as well. Once they are deleted, the old loads have to
    // stand in their old order.
    EXPECT_EQ(names_of(n.out(data)->fanout(LOCAL)), (NAMES{"load", "r", "after"}));

    CDB_ATOM_NODE* untouched = nullptr;
    // A blackbox can't be duplicated: the call returns false and leaves the pointer as it was.
    EXPECT_FALSE(n.amu.duplicate_atom(n.make(CDB_ATOM_TYPE_BLACKBOX, "box"), &untouched, 0));
    EXPECT_EQ(untouched, nullptr);
}

TEST(AMM_ATOM_MOD_UTILITY, deletes) {
    SMALL_NETLIST n;
    OBSERVER observer(n.amu);
    CDB_ATOM_NODE* a = n.lut("a");
    CDB_ATOM_NODE* b = n.lut("b", {a});
    // The death check runs in a process of its own, so `a` is still there afterwards. An atom that
    // drives something must not be deleted in this way; its loads go first.
    EXPECT_DEATH(n.amu.delete_atom(a, true), "has_fanout");
    n.amu.delete_atom(b, true);
    EXPECT_FALSE(a->has_fanout());
    n.amu.delete_atom(a, true);
    // "b/1" shows that the input was still linked when the deletion was told.
    EXPECT_EQ(observer.take(), (NAMES{"-b/1", "-a/0"}));

    CDB_ATOM_BLACKBOX* box = n.make(CDB_ATOM_TYPE_BLACKBOX, "box")->as_blackbox();
    n.make(CDB_ATOM_TYPE_LCELL, "inner", box->create_child_netlist());
    n.amu.delete_atom(box, true);
    // The content of a blackbox is deleted with it, and told before the box itself.
    EXPECT_EQ(observer.take(), (NAMES{"-inner/0", "-box/0"}));
    EXPECT_EQ(n.netlist->size(FLAT), 0);
}

TEST(AMM_ATOM_MOD_UTILITY, connect_finds_or_makes_the_input) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* a = n.lut("a");
    CDB_ATOM_NODE* b = n.lut("b");
    CDB_ATOM_ITERM* iterm = b->add_input_term(DB_DATAA);
    AMM_CONNECTION connection;
    CDB_ATOM_ITERM* out = iterm;
    // An empty connection names no input, so nothing is made and `out` is set to null instead of
    // keeping its old value.
    n.amu.connect(&connection, &out);
    EXPECT_EQ(out, nullptr);

    connection.driver = n.out(a);
    connection.iterm = iterm;
    n.amu.connect(&connection, &out);
    EXPECT_EQ(out, iterm);
    EXPECT_EQ(iterm->get_source(LOCAL), n.out(a));

    // With an atom, its port counts; the usage may stem from another one.
    connection.dst_atom = b;
    // `iterm` still names the first input, but atom and port win over it. DB_DATAC does not exist
    // on `b` yet and is made on the way.
    connection.dst_port_type = DB_DATAC;
    connection.dst_port_usage = DB_CLOCK;
    n.amu.connect(&connection, &out);
    EXPECT_EQ(out, b->get_input_term_by_type(DB_DATAC));
    EXPECT_EQ(out->get_source(LOCAL), n.out(a));

    // A LUT takes no clock, so no input is made and `out` is null. The driver keeps its two loads,
    // DB_DATAA and DB_DATAC.
    connection.dst_port_type = DB_CLOCK;
    n.amu.connect(&connection, &out);
    EXPECT_EQ(out, nullptr);
    EXPECT_EQ(n.out(a)->get_number_of_fanout(LOCAL), 2);

    // A cell may drive itself.
    connection = {};
    connection.driver = n.out(b);
    connection.iterm = iterm;
    // The input had `a` as its source and changes over without being disconnected first. The
    // caller may pass null when it does not need the input.
    n.amu.connect(&connection, nullptr);
    EXPECT_EQ(iterm->get_source(LOCAL), n.out(b));
}

TEST(AMM_ATOM_MOD_UTILITY, connect_makes_what_is_described) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* driver = n.pin("driver");
    CDB_ATOM_NODE* other = n.make(CDB_ATOM_TYPE_REGISTER, "other");
    other->add_input_term(DB_CLOCK)->link(n.out(driver));
    // The one global type set in this test. A new link from the same driver has to take it over,
    // while open and constant inputs get 0.
    other->get_input_term_by_type(DB_CLOCK)->set_global_type(1);
    CDB_ATOM_NODE* ff = n.make(CDB_ATOM_TYPE_REGISTER, "r");

    // A driver wins over constants, and GND over VCC. A constant also settles the inversion: GND
    // reads as inverted without being asked for, and VCC as not inverted even when it is asked
    // for. An input that can't invert drops the wish.
    const struct {
        const char* what;
        bool driven, vcc, gnd, inverted;
        DB_INPUT_PORT_TYPE port;
        bool expect_vcc, expect_gnd, expect_inverted;
    } rows[] = {
        {"open", false, false, false, false, DB_CLOCK, false, false, false},
        {"driven", true, false, false, false, DB_CLOCK, false, false, false},
        {"inverted", true, false, false, true, DB_CLOCK, false, false, true},
        {"input that can't invert", true, false, false, true, DB_DATAIN, false, false, false},
        {"driver before constants", true, true, true, false, DB_CLOCK, false, false, false},
        {"vcc", false, true, false, true, DB_CLOCK, true, false, false},
        {"gnd", false, false, true, false, DB_CLOCK, false, true, true},
        {"gnd before vcc", false, true, true, false, DB_CLOCK, false, true, true},
    };
    // All rows work on the same register, so a connection also has to clear what the row before
    // left on the input, such as the driver ahead of the "vcc" row.
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        AMM_CONNECTION connection;
        connection.driver = row.driven ? n.out(driver) : nullptr;
        connection.is_vcc = row.vcc;
        connection.is_gnd = row.gnd;
        connection.is_inverted = row.inverted;
        connection.boundary_port_id = 6;
        connection.dst_atom = ff;
        connection.dst_port_type = row.port;
        CDB_ATOM_ITERM* iterm = nullptr;
        n.amu.connect(&connection, &iterm);
        EXPECT_EQ(iterm->get_source(LOCAL), connection.driver);
        EXPECT_EQ(iterm->is_logical_vcc(), row.expect_vcc);
        EXPECT_EQ(iterm->is_logical_gnd(), row.expect_gnd);
        EXPECT_EQ(iterm->is_inverted(), row.expect_inverted);
        EXPECT_EQ(iterm->get_global_type(), row.driven);
        EXPECT_EQ(iterm->get_boundary_port_id(), 6);
    }
}

TEST(AMM_ATOM_MOD_UTILITY, disconnecting_and_connecting_again_restores_a_link) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* driver = n.pin("driver");
    CDB_ATOM_ITERM* iterm = n.make(CDB_ATOM_TYPE_REGISTER, "r")->add_input_term(DB_ENA);
    // Open, both constants, a plain link and an inverted link with a port id. They follow each
    // other on the same input.
    const std::vector<std::function<void()>> states = {
        [&] { iterm->unlink(); },
        [&] { iterm->tie(true); },
        [&] { iterm->tie(false); },
        [&] { iterm->link(n.out(driver)); },
        [&] {
            iterm->link(n.out(driver));
            iterm->set_inverted(true);
            iterm->set_boundary_port_id(3);
        },
    };
    for (const auto& set_state : states) {
        set_state();
        // The inversion is part of the state because it tells GND from VCC, which both have no
        // source and count as connected.
        const auto state = [&] {
            return std::tuple(iterm->get_source(LOCAL), iterm->is_connected(), iterm->is_inverted(),
                              iterm->get_boundary_port_id());
        };
        const auto before = state();
        AMM_CONNECTION connection;
        // The connection is filled with all that is needed to go back, and the input is then left
        // open, without inversion or port id.
        n.amu.disconnect(iterm, &connection);
        EXPECT_FALSE(iterm->is_connected() || iterm->is_inverted());
        EXPECT_EQ(iterm->get_boundary_port_id(), -1);
        EXPECT_EQ(connection.dst_atom, iterm->get_my_node());
        // Open and constant inputs have no source atom, so this stays null for them.
        EXPECT_EQ(connection.src_atom, connection.driver ? driver : nullptr);
        n.amu.connect(&connection, nullptr);
        EXPECT_EQ(state(), before);
    }
}

TEST(AMM_ATOM_MOD_UTILITY, changed_sources) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* from = n.lut("from");
    CDB_ATOM_NODE* to = n.lut("to");
    std::vector<CDB_ATOM_ITERM*> loads;
    for (const char* name : {"a", "b", "c"}) loads.push_back(n.in(n.lut(name, {from})));
    CDB_ATOM_ITERM* there = n.in(n.lut("there", {to}));
    n.lut("last", {to});
    loads[2]->set_global_type(10);
    loads[2]->set_boundary_port_id(5);
    // An input tied to GND, to see that its inversion does not live on once it has a real driver.
    CDB_ATOM_ITERM* tied = n.lut("tied")->add_input_term(DB_DATAA);
    tied->tie(false);

    // Starts as true, so that the check below shows the call has written it.
    bool deleted = true;
    EXPECT_TRUE(n.amu.change_source({loads[2], there, tied, loads[0]}, n.out(to), &deleted));
    EXPECT_FALSE(deleted);
    // `there` is driven by `to` already and keeps its place in front. The others are added at the
    // end in the order of the list: c, tied, a. Sorting the list or linking `there` again would
    // change this.
    EXPECT_EQ(names_of(n.out(to)->fanout(LOCAL)), (NAMES{"there", "last", "c", "tied", "a"}));
    EXPECT_EQ(names_of(n.out(from)->fanout(LOCAL)), (NAMES{"b"}));
    EXPECT_EQ(loads[2]->get_global_type(), 10);
    EXPECT_EQ(loads[2]->get_boundary_port_id(), 5);
    EXPECT_FALSE(tied->is_inverted());  // GND was no inversion
    // Moving a single load adds it at the end as well, so `c` comes after `b`, and it takes null
    // for the flag.
    EXPECT_TRUE(n.amu.move_load(loads[2], n.out(from), nullptr));
    EXPECT_EQ(names_of(n.out(from)->fanout(LOCAL)), (NAMES{"b", "c"}));
}

TEST(AMM_ATOM_MOD_UTILITY, constant_cells) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* lut = n.amu.create_atom(306, DB_COMB_OUT, n.lut("a"), "GND");
    // A created LUT starts with mask 0 and open inputs, which is what counts as a GND cell.
    EXPECT_TRUE(n.amu.is_gnd_lcell(lut));
    n.amu.set_lutmask(lut, 1, 0, true);
    EXPECT_FALSE(n.amu.is_gnd_lcell(lut));
    n.amu.set_lutmask(lut, 0, 0, true);
    // The mask is back at 0, so the tied input alone makes the difference: a cell with a connected
    // input does not count, even though its mask gives 0 either way.
    n.in(lut)->tie(true);
    EXPECT_FALSE(n.amu.is_gnd_lcell(lut));
}

// Writes its name and the atom's id, so the text shows how many attributes of this name were
// dumped.
struct NOTE : GEN_ATTR<CDB_ATOM_NODE> {
    NOTE() : GEN_ATTR("note") {}
    void dump(std::ostream& out, const CDB_ATOM_NODE* atom) const override {
        out << get_name() << atom->get_id();
    }
    int get_type() const override { return 0; }
};

TEST(AMM_ATOM_MOD_MANAGER, keeps_attributes_of_one_name_apart) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* atom = n.lut("a");
    AMM_ATOM_MOD_MANAGER* manager = AMM_ATOM_MOD_MANAGER::get(false);
    NOTE first, second;
    manager->register_attribute(&first);
    manager->register_attribute(&second);
    // Both attributes are called "note", so removal has to go by the object and not by the name.
    // One "note1" is left: the second attribute, on the atom with id 1.
    manager->remove_attribute(&first);
    std::ostringstream text;
    manager->dump(text, atom);
    EXPECT_EQ(text.str(), "note1");
    // The manager is not a local of this test and the attribute is, so it has to be taken out
    // before it goes out of scope.
    manager->remove_attribute(&second);
}

// Random edits, against a plain model of who drives whom.
TEST(AMM_ATOM_MOD_UTILITY, random_edits) {
    struct WATCH : AMM_CALLBACK_INTERFACE {
        void create_atom_callback(CDB_ATOM_NODE* atom) override { alive.push_back(atom); }
        void delete_atom_callback(CDB_ATOM_NODE* atom) override { std::erase(alive, atom); }
        // Kept in order of creation, which is also the order the netlist is expected to have.
        std::vector<CDB_ATOM_NODE*> alive;
    };
    SMALL_NETLIST n;
    WATCH watch;
    // A fixed seed, so that a failing step can be met again in the next run.
    std::mt19937 random(11);
    // The model: for each output its loads, in the order in which they were linked.
    std::map<CDB_ATOM_OTERM*, std::vector<CDB_ATOM_ITERM*>> loads;
    n.amu.attach_or_detach(0, &watch, true);
    n.amu.attach_or_detach(1, &watch, true);
    // Made without `amu`, so the watch is not told of it. The root is therefore never picked,
    // linked or deleted, and stays the first node.
    CDB_ATOM_NODE* root = n.lut("root");
    for (int i = 0; i < 20; ++i) n.amu.create_atom(306, DB_COMB_OUT, root, "X");

    const auto any_atom = [&] { return watch.alive[random() % watch.alive.size()]; };
    // Has to run before the real edit, as it asks the input for its present source. Afterwards the
    // old driver would be unknown and its list would keep a load it no longer has.
    const auto forget = [&](CDB_ATOM_ITERM* iterm) {
        if (CDB_ATOM_OTERM* source = iterm->get_source(LOCAL)) std::erase(loads[source], iterm);
    };
    // The root has id 1 and the twenty atoms have 2 to 21. Each copy takes the next number, and
    // the ids of deleted atoms do not come back.
    unsigned last_id = 21;
    for (int step = 0; step < 4000; ++step) {
        CDB_ATOM_NODE* atom = any_atom();
        CDB_ATOM_ITERM* iterm = n.in(any_atom(), random() % 6);
        CDB_ATOM_OTERM* driver = n.out(atom);
        switch (random() % 8) {
            case 0: {
                CDB_ATOM_NODE* copy = nullptr;
                n.amu.duplicate_atom(atom, &copy, 0);
                ASSERT_EQ(copy->get_id(), ++last_id);
                // The copy's inputs join the lists in the order of its ports, as duplicating links
                // them one after the other.
                for (CDB_ATOM_ITERM* input : copy->iterms()) {
                    if (input->get_source(LOCAL)) loads[input->get_source(LOCAL)].push_back(input);
                }
                break;
            }
            case 1:
                // An atom with loads can't be deleted, and one that drives itself counts as such.
                // The lower limit leaves at least nine atoms, so any_atom never divides by zero.
                if (!loads[driver].empty() || watch.alive.size() < 10) break;
                for (CDB_ATOM_ITERM* input : atom->iterms()) forget(input);
                // A later output may get the same address, so the entry must not stay behind.
                loads.erase(driver);
                n.amu.delete_atom(atom, true);
                break;
            case 2:
                forget(iterm);
                n.amu.disconnect(iterm, nullptr);
                break;
            case 3: {
                // A copy, because the loop changes the lists while it goes through the loads.
                const std::vector<CDB_ATOM_ITERM*> moved = loads[n.out(any_atom())];
                for (CDB_ATOM_ITERM* load : moved) {
                    // A load that is already on this driver keeps its place, as change_source
                    // leaves it alone.
                    if (load->get_source(LOCAL) == driver) continue;
                    forget(load);
                    loads[driver].push_back(load);
                }
                n.amu.change_source(moved, driver, nullptr);
                break;
            }
            // Four of the eight numbers come here, so links are made more often than they are cut.
            // Unlike change_source, connecting to the same driver again moves the load to the end,
            // which is why it is forgotten and then added.
            default: {
                forget(iterm);
                AMM_CONNECTION connection;
                connection.driver = driver;
                connection.iterm = iterm;
                n.amu.connect(&connection, nullptr);
                loads[driver].push_back(iterm);
            }
        }
        // After each step the netlist has to list the root and then the living atoms in order of
        // creation.
        std::vector<CDB_ATOM_NODE*> atoms{root};
        atoms.insert(atoms.end(), watch.alive.begin(), watch.alive.end());
        const auto nodes = n.netlist->nodes(FLAT);
        ASSERT_EQ(std::vector(nodes.begin(), nodes.end()), atoms) << "step " << step;
        // A set drops duplicates, so two atoms with one name would make it smaller than the list.
        std::set<HDB_INSTANCE_NAME*> names;
        for (CDB_ATOM_NODE* a : atoms) names.insert(a->get_instance_name());
        ASSERT_EQ(names.size(), atoms.size());
        for (CDB_ATOM_NODE* a : watch.alive) {
            const auto fanout = n.out(a)->fanout(FLAT);
            // Compares the order as well as the loads, so an edit that links in the wrong place
            // fails at this step and not later.
            ASSERT_EQ(std::vector(fanout.begin(), fanout.end()), loads[n.out(a)]) << "step " << step;
            ASSERT_EQ(n.out(a)->get_number_of_fanout(LOCAL), int(loads[n.out(a)].size()));
            ASSERT_EQ(n.netlist->find_atom(a->get_id()), a);
        }
    }
    // Makes sure that copying was really exercised: with one number in eight, 4000 steps make
    // about 500 copies, and more than 279 are asked for.
    EXPECT_GT(last_id, 300u);
}

}  // namespace
