/*
 * Pins down how atoms and the netlist that holds them behave: terminal slots, port names, ids,
 * placement, walks over nested netlists and edit permission. Expected values are mostly literals,
 * so a change in port numbers or slot order shows up here. Every test builds a netlist of its own,
 * so no atom or id carries over to the next. Blackboxes hold child netlists, and the walking tests
 * use them to tell a single level from the flattened view.
 */
#include "host/atoms/cdb_atom_netlist.h"

#include <gtest/gtest.h>

#include <cmath>

#include "host/atoms/cdb_atom_parameters.h"
#include "tests/host/atoms/small_netlist.h"

using NAMES = std::vector<std::string>;
using enum CDB_TRAVERSE;

namespace {

// Expected shape of an atom kind. The pairs hold a port number and its width, so {6, 2} stands for
// indices 0 and 1 of port 6. The widths add up to the number of slots: 1 + 1 + 1 + 14 + 14 + 40 =
// 71 inputs for type 401.
struct KIND_ROW {
    int atom_type, basic_type;
    bool (CDB_ATOM_NODE::*is_kind)() const;
    // Ports in slot order, and the inputs that can carry an inversion.
    std::vector<std::pair<int, int>> inputs, outputs;
    // An input left out here must refuse inversion: for type 59 those are 20 and 32, and for type
    // 306, with an empty set, all of them.
    std::set<int> invertible;
};
const KIND_ROW KINDS[] = {
    {306,
     1,
     &CDB_ATOM_NODE::is_lcell_comb,
     {{12, 1}, {13, 1}, {14, 1}, {15, 1}, {16, 1}, {17, 1}, {18, 1}, {19, 1}, {2, 1}, {273, 1}},
     {{9, 1}, {8, 1}, {0, 1}, {252, 1}},
     {}},
    {59,
     2,
     &CDB_ATOM_NODE::is_ff,
     {{20, 1}, {7, 1}, {8, 1}, {6, 1}, {30, 1}, {32, 1}, {33, 1}},
     {{10, 1}},
     {6, 7, 8, 30, 33}},
    {323,
     3,
     &CDB_ATOM_NODE::is_lutram,
     {{35, 1}, {36, 1}, {41, 1}, {42, 1}, {83, 1}, {173, 1}, {109, 8}, {110, 8}},
     {{42, 1}},
     {35, 36, 41, 42, 83, 173, 109, 110}},
    {400,
     4,
     &CDB_ATOM_NODE::is_mac,
     {{7, 3}, {8, 3}, {6, 2}, {408, 18}, {409, 18}, {410, 18}, {411, 18}, {244, 18}},
     {{363, 36}, {364, 36}, {223, 18}},
     {7, 8, 6, 408, 409, 410, 411, 244}},
    {401,
     6,
     &CDB_ATOM_NODE::is_ram,
     {{7, 1}, {8, 1}, {173, 1}, {109, 14}, {110, 14}, {20, 40}},
     {{42, 40}},
     {7, 8, 173, 109, 110, 20}},
    {402, 7, &CDB_ATOM_NODE::is_pin, {{20000, 1}, {22, 1}}, {{20000, 1}}, {20000, 22}},
};

TEST(CDB_ATOM_NETLIST, kinds_and_their_slots) {
    SMALL_NETLIST n;
    for (const KIND_ROW& row : KINDS) {
        SCOPED_TRACE(row.atom_type);
        CDB_ATOM_NODE* atom = n.make(row.atom_type, "a" + std::to_string(row.atom_type));
        EXPECT_EQ(atom->get_atom_type(), row.atom_type);
        EXPECT_EQ(atom->get_basic_type(), row.basic_type);
        for (const KIND_ROW& other : KINDS) EXPECT_EQ((atom->*other.is_kind)(), &other == &row);
        EXPECT_FALSE(cdb_is_hierarchical(atom));

        // Made in reverse order, terminals still come in slot order.
        EXPECT_TRUE(atom->iterms().empty() && atom->oterms().empty());
        std::vector<CDB_ATOM_ITERM*> iterms;
        std::vector<CDB_ATOM_OTERM*> oterms;
        // Ports and indices both run backwards, so inserting at the front builds the expected list
        // in slot order. For type 400 the terminals of port 244 are made first and must still land
        // in slots 80 to 97.
        for (auto port = row.inputs.rbegin(); port != row.inputs.rend(); ++port) {
            const auto type = DB_INPUT_PORT_TYPE(port->first);
            EXPECT_EQ(atom->can_invert_input(type), row.invertible.count(type) == 1);
            // The width is the first index out of range and must give null.
            EXPECT_EQ(atom->add_input_term(type, port->second), nullptr);
            for (int i = port->second; i-- > 0;) iterms.insert(iterms.begin(), atom->add_input_term(type, i));
        }
        for (auto port = row.outputs.rbegin(); port != row.outputs.rend(); ++port) {
            const auto type = DB_OUTPUT_PORT_TYPE(port->first);
            EXPECT_EQ(atom->add_output_term(type, port->second), nullptr);
            for (int i = port->second; i-- > 0;)
                oterms.insert(oterms.begin(), atom->add_output_term(type, i));
        }
        EXPECT_EQ(std::vector(atom->iterms().begin(), atom->iterms().end()), iterms);
        EXPECT_EQ(std::vector(atom->oterms().begin(), atom->oterms().end()), oterms);
        ASSERT_EQ(atom->get_ordered_input_count(), iterms.size());
        ASSERT_EQ(atom->get_ordered_output_count(), oterms.size());
        for (unsigned slot = 0; slot < iterms.size(); ++slot) {
            EXPECT_EQ(iterms[slot]->get_slot(), slot);
            EXPECT_EQ(
                atom->get_input_term_by_type(iterms[slot]->get_port_type(), iterms[slot]->get_port_index()),
                iterms[slot]);
            EXPECT_EQ(*iterms[slot]->begin_usage(), iterms[slot]->get_port_type());
        }
        // Adding a terminal that exists hands back the same one instead of a second.
        EXPECT_EQ(atom->add_input_term(iterms[0]->get_port_type()), iterms[0]);
        EXPECT_EQ(atom->get_input_term_by_type(DB_INPUT_PORT_TYPE(3043)), nullptr);
        EXPECT_EQ(atom->get_output_term_by_type(DB_OUTPUT_PORT_TYPE(512)), nullptr);
    }
}

TEST(CDB_ATOM_NETLIST, port_names) {
    SMALL_NETLIST n;
    const struct {
        int atom_type, port, index;
        const char* name;
    } rows[] = {{306, 12, 0, "dataa"}, {306, 273, 0, "sharein"},  {59, 20, 0, "d"},
                {59, 32, 0, "asdata"}, {323, 109, 3, "waddr[3]"}, {400, 6, 1, "clr[1]"}};
    int count = 0;
    for (const auto& row : rows) {
        CDB_ATOM_NODE* atom = n.make(row.atom_type, "a" + std::to_string(count++));
        // The old text must be overwritten, not appended to. A port of width 1 gives a bare name,
        // and a wider one adds the index, as in clr[1] for index 1 of port 6.
        std::string name = "old";
        atom->add_input_term(DB_INPUT_PORT_TYPE(row.port), row.index)->get_wysiwyg_port_name(name);
        EXPECT_EQ(name, row.name);
    }
    CDB_ATOM_NODE* ff = n.make(59, "r");
    // DB_SDATA maps to cell port 0 on this kind, while DB_SLOAD keeps its number. The name of port
    // 0 must lead back to asdata, or the two numberings would disagree.
    EXPECT_EQ(ff->get_cell_port(DB_SDATA), 0);
    EXPECT_EQ(ff->get_cell_port(DB_SLOAD), DB_SLOAD);
    EXPECT_STREQ(ff->get_input_port_name(DB_INPUT_PORT_TYPE(0)), "asdata");
    std::string name;
    n.make(401, "m")->add_output_term(DB_PORT_B_DATA_OUT, 39)->get_wysiwyg_port_name(name);
    EXPECT_EQ(name, "dataout[39]");
}

TEST(CDB_ATOM_NETLIST, own_output) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* lut = n.lut("lut");
    EXPECT_EQ(lut->get_own_oterm(), lut->get_output_term_by_type(DB_COMB_OUT));
    CDB_ATOM_OTERM* sum = lut->add_output_term(DB_SUM_OUT);
    // The sum output takes precedence over the combinational one as soon as it exists. With two
    // outputs there is no single one, so get_single_oterm gives null.
    EXPECT_EQ(lut->get_own_oterm(), sum);
    EXPECT_EQ(lut->get_single_oterm(), nullptr);
    EXPECT_EQ(n.pin("p")->get_own_oterm(), nullptr);
}

TEST(CDB_ATOM_NETLIST, place) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* atom = n.lut("a");
    // A negative or NaN coordinate means unplaced; otherwise both are rounded to the nearest
    // integer, so 2.5 and 3.49 become 3. The 7s are preset values that an unplaced atom must leave
    // alone, even for the valid x in {3, -0.5}.
    const struct {
        float x, y;
        bool is_placed;
        int rounded_x, rounded_y;
    } rows[] = {{-1, -1, false, 7, 7},
                {0, 0, true, 0, 0},
                {2.5, 3.49, true, 3, 3},
                {3, -0.5, false, 7, 7},
                {NAN, 1, false, 7, 7}};
    for (const auto& row : rows) {
        int x = 7, y = 7;
        atom->set_placement(row.x, row.y);
        EXPECT_EQ(atom->get_eplace_location(&x, &y), row.is_placed);
        EXPECT_EQ(x, row.rounded_x);
        EXPECT_EQ(y, row.rounded_y);
        EXPECT_EQ(atom->get_eplace_location(nullptr, nullptr), row.is_placed);
    }
}

TEST(CDB_ATOM_NETLIST, ids_and_order_over_deletions) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* a = n.lut("a");
    CDB_ATOM_NODE* box = n.make(CDB_ATOM_TYPE_BLACKBOX, "box");
    CDB_ATOM_NETLIST* child = box->as_blackbox()->create_child_netlist();
    CDB_ATOM_NODE* inner = n.make(CDB_ATOM_TYPE_LCELL, "inner", child);
    CDB_ATOM_NODE* b = n.lut("b");
    // Ids start at 1 and are shared by the whole tree of netlists: a is 1, box 2, inner 3 and b 4.
    // The top finds atoms of a child too, but the child finds just its own.
    EXPECT_EQ(a->get_id(), 1u);
    EXPECT_EQ(inner->get_id(), 3u);

    EXPECT_EQ(n.netlist->find_atom(3), inner);
    EXPECT_EQ(child->find_atom(3), inner);
    EXPECT_EQ(child->find_atom(1), nullptr);
    EXPECT_EQ(n.netlist->find_atom(0), nullptr);
    EXPECT_EQ(n.netlist->find_atom(99), nullptr);

    n.netlist->delete_atom(b);
    EXPECT_EQ(n.netlist->find_atom(4), nullptr);
    // Many pages of ids later, old ids still lead to their atoms, and none comes back.
    for (int i = 0; i < 5000; ++i) n.netlist->delete_atom(n.lut("passing"));
    // Ids 1 to 4 were taken before the loop and 5 to 5004 inside it, so the next is 5005.
    EXPECT_EQ(n.lut("last")->get_id(), 5005u);
    EXPECT_EQ(n.netlist->find_atom(1), a);
    EXPECT_EQ(n.netlist->find_atom(2000), nullptr);
    EXPECT_EQ(names_of(n.netlist->nodes(LOCAL)), (NAMES{"a", "box", "last"}));

    // The child netlist goes with its box, so inner is lost too and only a and last remain.
    n.netlist->delete_atom(box);
    EXPECT_EQ(n.netlist->find_atom(3), nullptr);
    EXPECT_EQ(n.netlist->size(FLAT), 2);
}

// top: port0 a [outer: port1 b [inner: port2 c] [hollow: port3]] [empty] [bare] d [last: e]
struct HIERARCHY : SMALL_NETLIST {
    CDB_ATOM_NETLIST* box(const std::string& name, CDB_ATOM_NETLIST* where = nullptr) {
        return make(CDB_ATOM_TYPE_BLACKBOX, name, where)->as_blackbox()->create_child_netlist();
    }
    HIERARCHY() {
        make(CDB_ATOM_TYPE_BOUNDARY, "port0");
        lut("a");
        CDB_ATOM_NETLIST* outer = box("outer");
        make(CDB_ATOM_TYPE_BOUNDARY, "port1", outer);
        make(CDB_ATOM_TYPE_LCELL, "b", outer);
        CDB_ATOM_NETLIST* inner = box("inner", outer);
        make(CDB_ATOM_TYPE_BOUNDARY, "port2", inner);
        make(CDB_ATOM_TYPE_LCELL, "c", inner);
        make(CDB_ATOM_TYPE_BOUNDARY, "port3", box("hollow", outer));
        box("empty");
        make(CDB_ATOM_TYPE_BLACKBOX, "bare");
        lut("d");
        make(CDB_ATOM_TYPE_LCELL, "e", box("last"));
    }
};

// A local walk stays on one level and shows boxes as atoms. A flat walk puts the contents in place
// of a box and drops boundary atoms below the top, so hollow, with nothing but port3, vanishes;
// empty and bare have no atoms inside and stand for themselves. The third mode lists everything,
// with a box after its contents, as in port2, c, inner.
TEST(CDB_ATOM_NETLIST, walks_through_hierarchy) {
    HIERARCHY n;
    EXPECT_EQ(names_of(n.netlist->nodes(LOCAL)),
              (NAMES{"port0", "a", "outer", "empty", "bare", "d", "last"}));
    EXPECT_EQ(names_of(n.netlist->nodes(FLAT)), (NAMES{"port0", "a", "b", "c", "empty", "bare", "d", "e"}));
    EXPECT_EQ(names_of(n.netlist->nodes(CDB_TRAVERSE{2})),
              (NAMES{"port0", "a", "port1", "b", "port2", "c", "inner", "port3", "hollow", "outer", "empty",
                     "bare", "d", "e", "last"}));
    EXPECT_EQ(n.netlist->size(LOCAL), 7);
    EXPECT_EQ(n.netlist->size(FLAT), 8);
}

TEST(CDB_ATOM_NETLIST, walk_during_edits) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* a = n.lut("a");
    n.lut("b");
    CDB_ATOM_NODE* c = n.lut("c");
    NAMES seen;
    for (CDB_ATOM_NODE* atom : n.netlist->nodes(FLAT)) {
        seen.push_back(atom->get_instance_name()->get_unit_name());
        // The edits happen while the walk stands on b: a lies behind it, c is the next stop and
        // the new atom goes to the end. The next atom must be looked up after the body has run,
        // since a pointer to c kept from before would dangle.
        if (seen.back() != "b") continue;
        n.netlist->delete_atom(a);
        n.netlist->delete_atom(c);
        n.lut("new");
    }
    EXPECT_EQ(seen, (NAMES{"a", "b", "new"}));
}

TEST(CDB_ATOM_NETLIST, origin_of_a_created_atom_outlives_it) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* a = n.lut("a");
    CDB_ATOM_NODE* b = n.lut("b");
    HDB_INSTANCE_NAME* name = b->get_instance_name();
    n.netlist->add_new_atom_to_created_from_map(name, a->get_instance_name());
    n.netlist->delete_atom(b);
    EXPECT_EQ(n.netlist->get_created_from(name), a->get_instance_name());
    EXPECT_EQ(n.netlist->get_created_from(a->get_instance_name()), nullptr);
}

TEST(CDB_ATOM_NETLIST, modifiable) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* a = n.lut("a");
    CDB_ATOM_NODE* b = n.lut("b", {a});
    // An atom can be changed only if both its own flag and that of the netlist allow it. Locking a
    // leaves b free; locking the netlist then blocks b, whose own flag was not touched.
    a->set_modifiable(false);
    EXPECT_FALSE(a->is_modifiable());
    EXPECT_TRUE(b->is_modifiable());
    n.in(b)->check_is_modifiable_or_die_header();
    n.netlist->set_modifiable(false);
    EXPECT_FALSE(b->is_modifiable());
    EXPECT_DEATH(n.in(b)->check_is_modifiable_or_die_header(), "is_modifiable");
}

TEST(CDB_ATOM_NETLIST, modifiable_check_can_be_skipped) {
    // In this style the child process starts the test program anew and runs this test alone, so a
    // value read earlier in the parent cannot stick.
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // the setting is read once a process
    SMALL_NETLIST n;
    CDB_ATOM_NODE* b = n.lut("b", {n.lut("a")});
    n.netlist->set_modifiable(false);
    // Runs in the child only. Reaching the exit shows that the check let a locked atom pass, as an
    // abort would end with another status.
    const auto check = [&] {
        cfg_set_value("cdb_skip_atom_is_modifiable_check_in_header", "on");
        n.in(b)->check_is_modifiable_or_die_header();
        std::exit(0);
    };
    EXPECT_EXIT(check(), testing::ExitedWithCode(0), "");
}

TEST(CDB_ATOM_NETLIST, walks_stop_before_pins) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* pin = n.pin("p");
    CDB_ATOM_NODE* first = n.lut("first", {pin});
    CDB_ATOM_NODE* middle = n.lut("middle", {first});
    CDB_ATOM_NODE* last = n.lut("last", {middle});
    n.make(CDB_ATOM_TYPE_IO, "q")->add_input_term(DB_PIN_IN)->link(n.out(last));
    // An atom next to a pin stops the walk in that direction: first is fed by p, and last feeds q.
    // The pin p itself stops both walks, and middle, with luts on both sides, neither.
    const struct {
        CDB_ATOM_NODE* atom;
        bool fanin, fanout;
    } rows[] = {{pin, true, true}, {first, true, false}, {middle, false, false}, {last, false, true}};
    for (const auto& row : rows) {
        EXPECT_EQ(row.atom->stops_fanin_walk(), row.fanin);
        EXPECT_EQ(row.atom->stops_fanout_walk(), row.fanout);
    }
}

}  // namespace
