/*
 * Checks how inputs and outputs are joined and how those links are followed, within one netlist
 * and through the boxes of a hierarchy. An input has at most one source, and an output keeps its
 * loads in the order in which they were linked. At a box, a flat query crosses from a pin to the
 * boundary atom paired with it, so the pairing must exist before the query can pass. The last test
 * replays random edits against a plain model of the load lists.
 */
#include "host/atoms/cdb_atom_terms.h"

#include <gtest/gtest.h>

#include <random>

#include "tests/host/atoms/small_netlist.h"

using NAMES = std::vector<std::string>;
using enum CDB_TRAVERSE;

namespace {

TEST(CDB_ATOM_TERMS, states_of_an_input) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* driver = n.lut("driver");
    CDB_ATOM_ITERM* iterm = n.make(CDB_ATOM_TYPE_REGISTER, "r")->add_input_term(DB_CLOCK);
    // The rows form one sequence: a change starts from the state the row before left, so they
    // cannot be reordered or run alone. A tied input counts as connected but has no source, and it
    // must leave the driver's list. Linking to the same driver again keeps the fanout at 1, and
    // unlinking an open input does nothing.
    const struct {
        const char* what;
        std::function<void()> change;
        bool connected, driven, vcc, gnd;
    } rows[] = {
        {"new", [] {}, false, false, false, false},
        {"driven", [&] { iterm->link(n.out(driver)); }, true, true, false, false},
        {"driven, inverted", [&] { iterm->set_inverted(true); }, true, true, false, false},
        {"driven anew", [&] { iterm->link(n.out(driver)); }, true, true, false, false},
        {"vcc", [&] { iterm->tie(true); }, true, false, true, false},
        {"gnd", [&] { iterm->tie(false); }, true, false, false, true},
        {"open", [&] { iterm->unlink(); }, false, false, false, false},
        {"open again", [&] { iterm->unlink(); }, false, false, false, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        row.change();
        EXPECT_EQ(iterm->is_connected(), row.connected);
        EXPECT_EQ(iterm->get_source(LOCAL), row.driven ? n.out(driver) : nullptr);
        EXPECT_EQ(iterm->get_source(FLAT), iterm->get_source(LOCAL));
        EXPECT_EQ(iterm->is_logical_vcc(), row.vcc);
        EXPECT_EQ(iterm->is_logical_gnd(), row.gnd);
        EXPECT_EQ(iterm->is_vcc_or_gnd(), row.vcc || row.gnd);
        EXPECT_EQ(n.out(driver)->get_number_of_fanout(LOCAL), row.driven);
    }
}

TEST(CDB_ATOM_TERMS, what_a_link_carries) {
    SMALL_NETLIST n;
    CDB_ATOM_ITERM* iterm = n.in(n.lut("b", {n.lut("a")}));
    for (int type : {3, -16, 15, 0}) {
        iterm->set_global_type(type);
        EXPECT_EQ(iterm->get_global_type(), type);
    }
    // These differ from the defaults, so that the reset by unlink shows. The port id needs more
    // than 16 bits, and storing it must not disturb the inversion or the link.
    iterm->set_global_type(3);
    iterm->set_inverted(true);
    iterm->set_boundary_port_id(70000);
    EXPECT_EQ(iterm->get_boundary_port_id(), 70000);
    EXPECT_TRUE(iterm->is_connected() && iterm->is_inverted());
    iterm->unlink();
    EXPECT_EQ(iterm->get_global_type(), 0);
    EXPECT_EQ(iterm->get_boundary_port_id(), -1);
    EXPECT_FALSE(iterm->is_inverted());
}

TEST(CDB_ATOM_TERMS, detached_input_belongs_to_the_caller) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* b = n.lut("b", {n.lut("a"), n.lut("c")});
    CDB_ATOM_ITERM* iterm = n.in(b, 1);
    // A slot can be emptied only once its input is unlinked, or the driver would keep a load that
    // no atom holds. The failing call runs in a child process, so the link is still there for the
    // unlink below.
    EXPECT_DEATH(b->set_ordered_input_term(nullptr, iterm->get_slot()), "is_connected");
    iterm->unlink();
    b->set_ordered_input_term(nullptr, iterm->get_slot());
    delete iterm;
    EXPECT_EQ(n.in(b, 1), nullptr);
    EXPECT_EQ(b->get_input_count(), 1);
}

// driver -> first, [outer: inside_before, [inner: deep], inside_after], [empty], last
//           deep2 in inner drives, through both boxes, far
TEST(CDB_ATOM_TERMS, loads_and_drivers_through_hierarchy) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* driver = n.lut("driver");
    CDB_ATOM_OTERM* out = n.out(driver);
    n.lut("first", {driver});
    CDB_ATOM_BLACKBOX* outer = n.make(CDB_ATOM_TYPE_BLACKBOX, "outer")->as_blackbox();
    CDB_ATOM_NETLIST* outer_list = outer->create_child_netlist();
    CDB_ATOM_NODE* outer_in = n.make(CDB_ATOM_TYPE_BOUNDARY, "outer_in", outer_list);
    CDB_ATOM_NODE* outer_out = n.make(CDB_ATOM_TYPE_BOUNDARY, "outer_out", outer_list);
    n.pin_into(outer, outer_in)->link(out);
    CDB_ATOM_BLACKBOX* empty = n.make(CDB_ATOM_TYPE_BLACKBOX, "empty")->as_blackbox();
    empty->add_input_term(DB_PIN_IN, 5)->link(out);
    n.lut("last", {driver});

    const auto load = [&](const char* name, CDB_ATOM_NODE* boundary, CDB_ATOM_NETLIST* where) {
        CDB_ATOM_ITERM* iterm = n.make(CDB_ATOM_TYPE_LCELL, name, where)->add_input_term(DB_DATAA);
        iterm->link(boundary->get_output_term_by_type(DB_PIN_OUT));
        return iterm;
    };
    load("inside_before", outer_in, outer_list);
    CDB_ATOM_BLACKBOX* inner = n.make(CDB_ATOM_TYPE_BLACKBOX, "inner", outer_list)->as_blackbox();
    CDB_ATOM_NETLIST* inner_list = inner->create_child_netlist();
    CDB_ATOM_NODE* inner_in = n.make(CDB_ATOM_TYPE_BOUNDARY, "inner_in", inner_list);
    CDB_ATOM_NODE* inner_out = n.make(CDB_ATOM_TYPE_BOUNDARY, "inner_out", inner_list);
    n.pin_into(inner, inner_in)->link(outer_in->get_output_term_by_type(DB_PIN_OUT));
    load("inside_after", outer_in, outer_list);
    // Locally a box counts as one load, whatever is inside it.
    EXPECT_EQ(names_of(out->fanout(LOCAL)), (NAMES{"first", "outer", "empty", "last"}));
    // Nothing reads the signal inside `inner` yet.
    const NAMES without_deep{"first", "inside_before", "inside_after", "empty", "last"};
    // With no child netlist, empty counts as a load itself, while inner has one whose boundary
    // input feeds nothing, so it drops out.
    EXPECT_EQ(names_of(out->fanout(FLAT)), without_deep);

    CDB_ATOM_ITERM* deep = load("deep", inner_in, inner_list);
    // The loads inside a box appear at the point where the box was linked: deep falls between
    // inside_before and inside_after because inner was linked between them. In the third mode a
    // box follows its contents.
    EXPECT_EQ(names_of(out->fanout(FLAT)),
              (NAMES{"first", "inside_before", "deep", "inside_after", "empty", "last"}));
    EXPECT_EQ(names_of(out->fanout(CDB_TRAVERSE{2})),
              (NAMES{"first", "inside_before", "deep", "inner", "inside_after", "outer", "empty", "last"}));
    EXPECT_EQ(deep->get_source(FLAT), out);
    EXPECT_EQ(out->get_number_of_fanout(LOCAL), 4);
    EXPECT_EQ(out->get_number_of_fanout(FLAT), 6);
    EXPECT_TRUE(out->has_fanout_exactly(6));
    EXPECT_FALSE(out->has_fanout_exactly(5) || out->has_fanout_exactly(7));
    // Six loads exceed a limit of 5 but not of 6. The answer must not need the limit plus one,
    // which overflows an int for INT_MAX.
    EXPECT_TRUE(out->has_fanout_greater_than(5, FLAT));
    EXPECT_FALSE(out->has_fanout_greater_than(6, FLAT));
    EXPECT_FALSE(out->has_fanout_greater_than(INT_MAX, FLAT));  // a user's "no limit"

    // Outwards: a driver in `inner` and a load outside of both boxes.
    CDB_ATOM_NODE* deep2 = n.make(CDB_ATOM_TYPE_LCELL, "deep2", inner_list);
    // The signal leaves deep2 through inner_out, the output pin of inner, outer_out and the output
    // pin of outer. Until far is linked, the path ends at a box pin and counts as no fanout,
    // though deep2 is linked to inner_out locally.
    n.pin_out_of(inner, inner_out)->link(deep2->add_output_term(DB_COMB_OUT));
    n.pin_out_of(outer, outer_out)->link(inner->get_output_term_by_type(DB_PIN_OUT));
    EXPECT_FALSE(deep2->has_fanout());
    EXPECT_EQ(n.out(deep2)->get_first_fanout(FLAT), nullptr);
    CDB_ATOM_NODE* far = n.make(CDB_ATOM_TYPE_LCELL, "far");
    far->add_input_term(DB_DATAA)->link(outer->get_output_term_by_type(DB_PIN_OUT));
    EXPECT_EQ(n.in(far)->get_source(FLAT), n.out(deep2));
    EXPECT_EQ(n.out(deep2)->get_first_fanout(FLAT), n.in(far));
    EXPECT_TRUE(n.out(deep2)->has_fanout_exactly(1));

    // Without a driver on the far side there is no source; without its pair a pin is one itself.
    inner_out->get_input_term_by_type(DB_PIN_IN)->unlink();
    EXPECT_EQ(n.in(far)->get_source(FLAT), nullptr);
    // Deleting an unrelated box must not disturb the other pairs: the last check still crosses
    // from outer to outer_out before it ends at the unpaired pin of inner.
    n.netlist->delete_atom(n.make(CDB_ATOM_TYPE_BLACKBOX, "bystander"));
    inner_list->delete_atom(inner_out);
    EXPECT_EQ(n.in(far)->get_source(FLAT), inner->get_output_term_by_type(DB_PIN_OUT));
}

TEST(CDB_ATOM_TERMS, boundary_atom_of_the_top_pairs_with_itself) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* port = n.make(CDB_ATOM_TYPE_BOUNDARY, "port");
    CDB_ATOM_ITERM* in = port->add_input_term(DB_PIN_IN);
    CDB_ATOM_OTERM* out = port->add_output_term(DB_PIN_OUT);
    // Input and output of the same atom are paired, as the top has no box around it. A flat source
    // query from load then passes through port to driver instead of stopping at port.
    cdb_hier_pair(in, out);
    EXPECT_EQ(cdb_hier_get_equivalent_oterm(in), out);
    EXPECT_EQ(cdb_hier_get_equivalent_iterm(out), in);
    CDB_ATOM_NODE* driver = n.lut("driver");
    in->link(n.out(driver));
    CDB_ATOM_NODE* load = n.lut("load", {port});
    EXPECT_EQ(n.in(load)->get_source(FLAT), n.out(driver));
}

// Random links, against lists that hold what each driver should show.
TEST(CDB_ATOM_TERMS, random_links_keep_order_and_counts) {
    SMALL_NETLIST n;
    std::mt19937 random(7);
    std::vector<CDB_ATOM_OTERM*> drivers;
    std::vector<CDB_ATOM_ITERM*> inputs;
    for (int i = 0; i < 5; ++i) drivers.push_back(n.out(n.lut("d" + std::to_string(i))));
    for (int i = 0; i < 40; ++i) {
        CDB_ATOM_NODE* atom = n.lut("l" + std::to_string(i));
        inputs.push_back(atom->add_input_term(DB_DATAA));
        inputs.push_back(atom->add_input_term(DB_DATAC));
    }
    std::map<CDB_ATOM_OTERM*, std::vector<CDB_ATOM_ITERM*>> expected;
    // The model does not record which list holds an input, so all of them are searched.
    const auto forget = [&](CDB_ATOM_ITERM* iterm) {
        for (auto& [driver, loads] : expected) std::erase(loads, iterm);
    };
    for (int step = 0; step < 3000; ++step) {
        CDB_ATOM_ITERM* iterm = inputs[random() % inputs.size()];
        CDB_ATOM_OTERM* driver = drivers[random() % drivers.size()];
        // Of 16 draws, 11 link, 3 unlink, 1 ties and 1 moves all loads of a driver, so the lists
        // stay filled while entries leave from random places.
        switch (random() % 16) {
            case 0: {
                CDB_ATOM_OTERM* from = drivers[random() % drivers.size()];
                // Adopted loads go behind those the driver already has, in their old order, and
                // the other list ends up empty. Adopting from itself must change nothing.
                driver->adopt_fanouts(from);
                if (from == driver) break;
                std::vector<CDB_ATOM_ITERM*> moved = std::exchange(expected[from], {});
                expected[driver].insert(expected[driver].end(), moved.begin(), moved.end());
                break;
            }
            case 1:
            case 2:
            case 3:
                iterm->unlink();
                forget(iterm);
                break;
            case 4:
                iterm->tie(random() % 2);
                forget(iterm);
                break;
            default:
                iterm->link(driver);
                // Forgetting comes first: a relinked input moves to the end of the list, even with
                // the same driver, and the new entry would otherwise be erased with the old one.
                forget(iterm);
                expected[driver].push_back(iterm);
        }
        for (CDB_ATOM_OTERM* d : drivers) {
            const std::vector<CDB_ATOM_ITERM*>& loads = expected[d];
            ASSERT_EQ(std::vector(d->fanout(LOCAL).begin(), d->fanout(LOCAL).end()), loads)
                << "step " << step;
            ASSERT_EQ(d->get_number_of_fanout(LOCAL), int(loads.size()));
            // A count equal to the limit is the edge where the answer must still be no.
            ASSERT_EQ(d->has_fanout_greater_than(loads.size(), LOCAL), false);
            for (CDB_ATOM_ITERM* load : loads) ASSERT_EQ(load->get_source(LOCAL), d);
        }
    }
}

}  // namespace
