// What the edit layer refuses, what it keeps of a circuit, and when edits become final. That every edit can
// be undone is shown by random ones, in kora_undo_test.cpp.
#include <gmock/gmock.h>

#include "host/atoms/cdb_lutmask.h"
#include "host/atoms/cga.h"
#include "host/common/cfg.h"
#include "host/common/gen.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/fitter/snapbuild_op.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "host/simulate/atom_simulator.h"
#include "ktl/ktl_bool_vector.h"
#include "tests/fitter/kora/support/debug_lines.h"
#include "tests/fitter/kora/support/kora_session.h"
#include "tests/fitter/kora/support/kora_snapshot.h"

namespace {

using LINES = std::vector<std::string>;

// A register r, tables f and g behind it, and a box with a register. All cells are in LABs.
class SMALL_DESIGN {
public:
    // Atoms made between enter() and leave() belong to the box, so `inner` has a driver in another
    // netlist. The session opens only after begin_stage(). As `m_session` is declared after
    // `m_design`, it is also destroyed first.
    SMALL_DESIGN() {
        clock = m_design.clock("clk", 2000);
        pin = m_design.input("a");
        r = m_design.reg("r", pin, {clock});
        f = m_design.lut("f", "A & B", {r, m_design.input("b")});
        g = m_design.lut("g", "!A", {f});
        m_design.output("y", m_design.reg("q", g, {clock}));
        m_design.enter("box");
        inner = m_design.reg("inner", r, {clock});
        m_design.leave();
        m_design.output("z", inner);
        sum = m_design.arith("sum", 0x6666, {r, f}, {});
        m_design.output("s", sum->get_output_term_by_type(DB_SUM_OUT));
        m_design.begin_stage(KORA_POST_QUENCH);
        m_session = std::make_unique<KORA_SESSION>(KORA_POST_QUENCH);
    }

    KORA_AMU* amu() { return m_session->amu(); }
    KORA_CTREE* ctree() { return m_session->amu()->ctree(); }
    CDB_ATOM_NETLIST* netlist() { return m_design.netlist(); }
    AMM_ATOM_MOD_UTILITY* utility() { return m_design.utility(); }

    CDB_ATOM_NODE *clock, *pin, *r, *f, *g, *inner, *sum;

private:
    ATOM_DESIGN m_design;
    std::unique_ptr<KORA_SESSION> m_session;
};

CDB_ATOM_OTERM* out(CDB_ATOM_NODE* atom) {
    return atom->is_pin() ? atom->get_single_oterm() : atom->get_own_oterm();
}

// For a register, the default port stands for its data input, so in(r) and in(f) both name the
// first data pin. Other ports, such as the clock, are passed on unchanged.
CDB_ATOM_ITERM* in(CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port = DB_DATAA) {
    return atom->get_input_term_by_type(atom->is_ff() && port == DB_DATAA ? DB_DATAIN : port);
}

// A table whose output equals input A. Putting it into a connection leaves the function as it was.
CDB_LUTMASK buffer() {
    CDB_LUTMASK mask;
    mask.set_equation("A", true);
    return mask;
}

// Describes a link to an existing input terminal. With a null `iterm`, the caller has to name the
// target by atom and port instead.
KORA_AMU_CONNECTION link(CDB_ATOM_OTERM* driver, CDB_ATOM_ITERM* iterm) {
    KORA_AMU_CONNECTION connection;
    connection.set(driver, nullptr);
    connection.iterm = iterm;
    return connection;
}

// The capture starts just before the tree is printed, so messages of earlier edits are not among
// the lines.
LINES get_history(KORA_CTREE* ctree) {
    DEBUG_LINES lines;
    ctree->show_tree();
    return lines.take();
}

// Broken promises of callers

struct MISUSE {
    // A regular expression searched for in the error output of the dying process, hence the
    // escaped parentheses.
    const char* condition;
    void (*act)(SMALL_DESIGN&);
};

TEST(KORA_AMU, misuse_ends_the_process_and_names_the_promise) {
    const MISUSE cases[] = {
        {"!is_tracking_enabled\\(\\)",
         [](SMALL_DESIGN& d) {
             // Taking a marker turns tracking on, and the edit layer may not be deleted while a
             // marker is live.
             d.ctree()->get_marker();
             KORA_AMU::Delete();
         }},
        {"m_deleted_nodes.empty\\(\\)",
         [](SMALL_DESIGN& d) {
             d.amu()->set_deletion_pending(d.f, true);
             KORA_AMU::Delete();
         }},
        {"inserted.first->second == global_type",
         [](SMALL_DESIGN& d) {
             // One clock load gets a type that differs from the other loads of the same driver.
             // The type recorded when it is disconnected then disagrees with the one found by the
             // second save.
             in(d.r, DB_CLOCK)->set_global_type(2);
             d.amu()->disconnect_iterm(in(d.r, DB_CLOCK), nullptr, false);
             d.amu()->save_global_type(out(d.clock));
         }},
        {"iterm != nullptr",
         [](SMALL_DESIGN& d) {
             // Neither a terminal nor a target atom is given, so there is nothing to connect to.
             KORA_AMU_CONNECTION nowhere = link(out(d.r), nullptr);
             d.amu()->connect_iterm(&nowhere, true);
         }},
        {"new_src_nodes->size\\(\\) == iterms.size\\(\\)",
         [](SMALL_DESIGN& d) {
             // The list of timing nodes must match the loads one to one; here it has 0 entries for
             // 1 load.
             const std::vector<TDB_NODE*> none;
             d.amu()->change_iterms_source_nt({in(d.f)}, out(d.pin), &none);
         }},
        {"is_lonely_oterm",
         [](SMALL_DESIGN& d) {
             d.ctree()->get_marker();
             d.amu()->change_iterms_source({in(d.r)}, out(d.f));  // the pin's only load
         }},
        {"driver and load are in one netlist",
         [](SMALL_DESIGN& d) {
             // Table f is at the top level and `inner` is in the box. Such a link has to go
             // through the terminals on the boundary of the box.
             KORA_AMU_CONNECTION across = link(out(d.f), in(d.inner));
             d.amu()->connect_iterm(&across, true);
         }},
        {"driver and load are in one netlist",
         [](SMALL_DESIGN& d) { d.amu()->change_iterms_source({in(d.g)}, out(d.inner)); }},
        // Loads and deletion
        {": old_oterm",
         [](SMALL_DESIGN& d) {
             // After the disconnect, r is no longer the source of this input, so naming it as the
             // old driver is wrong.
             d.amu()->disconnect_iterm(in(d.f), nullptr, false);
             d.amu()->move_load_nt(out(d.r), in(d.f));
         }},
        {"!cdb_is_hierarchical\\(old_oterm",
         [](SMALL_DESIGN& d) { d.amu()->move_load_nt(out(d.r), in(d.inner)); }},
        {"!cdb_is_hierarchical\\(new_oterm",
         [](SMALL_DESIGN& d) {
             // The local source of `inner` is a port of the box, which this call does not accept
             // as a new driver.
             d.amu()->move_load_nt(in(d.inner)->get_source(CDB_TRAVERSE::LOCAL), in(d.f));
         }},
        {"!iterm->is_connected\\(\\) && !iterm->is_used_as\\(DB_CLOCK\\)",
         [](SMALL_DESIGN& d) { d.amu()->delete_iterm(in(d.f)); }},
        {"!iterm->is_connected\\(\\) && !iterm->is_used_as\\(DB_CLOCK\\)",
         [](SMALL_DESIGN& d) { d.amu()->disconnect_iterm(in(d.r, DB_CLOCK), nullptr, true); }},
        {"!oterm->has_fanout", [](SMALL_DESIGN& d) { d.amu()->delete_node(d.f); }},
        {"m_state == DISCONNECT",
         [](SMALL_DESIGN& d) {
             // The input is deleted in one branch. Going back makes it exist again, and the whole
             // table is then removed without a record. Freeing the branch that was left still
             // meets its record about that input.
             CDB_ATOM_NODE* lut = d.amu()->create_comb_node(d.f, "NEW", buffer());
             KORA_CTREE_MARKER* before = d.ctree()->get_marker();
             d.amu()->delete_iterm(in(lut));
             KORA_CTREE_MARKER* after = d.ctree()->get_marker();
             d.ctree()->goto_marker(before);
             d.amu()->delete_node_nt(lut);
             d.ctree()->free_marker(after);
         }},
        // Creation and cell data
        {"clk != nullptr",
         [](SMALL_DESIGN& d) { d.amu()->create_ff_node(d.r, nullptr, nullptr, nullptr, nullptr, "NEW"); }},
        {"new_iterm != nullptr", [](SMALL_DESIGN& d) { d.amu()->create_ff_node(d.f, "NEW"); }},
        {"!is_tracking_enabled\\(\\)",
         [](SMALL_DESIGN& d) {
             // Creating a memory cell is allowed only while nothing is tracked, so one marker is
             // enough to make the call end the process.
             d.ctree()->get_marker();
             KTL_BOOL_VECTOR contents(32);
             d.amu()->create_mlab_node(5, 32, 1, 0, d.r, "NEW", nullptr, contents);
         }},
        {"lut_is_slm\\(atom2\\)",
         [](SMALL_DESIGN& d) {
             // The pair data names a single key, so there is no second table to separate f from.
             d.amu()->restore_slm_data_nt(d.f, {KSYM::use("alone", 0)});
             d.amu()->break_up_slm(d.f, true, true);
         }},
        // Places
        {": ok", [](SMALL_DESIGN& d) { d.amu()->move_to_lab(d.f, 100000, -1, -1); }},
        {"m_old_lab != -1",
         [](SMALL_DESIGN& d) {
             // Without a marker, a table may be placed and taken out again freely. Once tracking
             // is on, moving an atom that is in no LAB fails, since there is no old LAB to record
             // for going back.
             CDB_ATOM_NODE* lut = d.amu()->create_comb_node(d.f, "NEW", buffer());
             d.amu()->move_to_lab(lut, 0, -1, -1);  // nothing has to be undone yet
             d.amu()->remove_atom_from_lab(lut);
             d.ctree()->get_marker();
             d.amu()->move_to_lab(lut, 0, -1, -1);
         }},
        {"x != -1 && y != -1", [](SMALL_DESIGN& d) { d.amu()->set_ble_location(d.f, 3, -1); }},
    };
    // One design serves all the cases: a death test runs its statement in a child process, so the
    // damage never reaches this object.
    SMALL_DESIGN design;
    for (const MISUSE& misuse : cases) EXPECT_DEATH(misuse.act(design), misuse.condition);
}

// Refusals

struct REFUSAL {
    const char* name;
    void (*act)(SMALL_DESIGN&);
};

// Unlike the death test above, the cases run in this process on one shared design. Each has to
// leave it exactly as it was, or the later comparisons fail too.
TEST(KORA_AMU, refusals_change_and_record_nothing) {
    const REFUSAL cases[] = {
        {"copying a sum", [](SMALL_DESIGN& d) { EXPECT_FALSE(d.amu()->dup_oterm(out(d.sum), {})); }},
        {"copying a pin", [](SMALL_DESIGN& d) { EXPECT_FALSE(d.amu()->dup_oterm(out(d.pin), {in(d.r)})); }},
        {"copying what may not be changed",
         [](SMALL_DESIGN& d) {
             // The flag is set back within the case, so that the comparison afterwards sees only
             // what the refused call did.
             d.f->set_modifiable(false);
             EXPECT_FALSE(d.amu()->dup_oterm(out(d.f), {in(d.g)}));
             d.f->set_modifiable(true);
         }},
        {"disconnecting an open input",
         [](SMALL_DESIGN& d) { d.amu()->disconnect_iterm(in(d.f, DB_DATAE), nullptr, true); }},
        {"inverting the input of a table",
         [](SMALL_DESIGN& d) { EXPECT_FALSE(d.amu()->invert_iterm(in(d.f))); }},
        {"describing no input",
         [](SMALL_DESIGN& d) {
             // With no input to describe, the call must return normally and leave the driver null.
             KORA_AMU_CONNECTION link;
             d.amu()->describe_iterm(nullptr, &link);
             EXPECT_FALSE(link.driver);
         }},
        {"another source for no loads", [](SMALL_DESIGN& d) { d.amu()->change_iterms_source({}, out(d.f)); }},
        {"adding to no LAB", [](SMALL_DESIGN& d) { d.amu()->add_atom_to_lab(d.f, -1, 0, 0); }},
        {"the place where it is",
         [](SMALL_DESIGN& d) { d.amu()->set_ble_location(d.f, int(d.f->get_x()), int(d.f->get_y())); }},
        {"a delta for an input without timing",
         [](SMALL_DESIGN& d) {
             // The terminal on the outer side of the box is a real input but has no timing of its
             // own, so the delta has to be ignored.
             CDB_ATOM_OTERM* boundary = in(d.inner)->get_source(CDB_TRAVERSE::LOCAL);
             d.amu()->set_annotation_delta(cdb_hier_get_equivalent_iterm(boundary), 10, 10);
         }},
        {"the value that it has",
         [](SMALL_DESIGN& d) { d.amu()->set_enum_data(d.r, CGA_FF_PULSE_WIDTH, 0); }},
        {"breaking up what is no pair",
         [](SMALL_DESIGN& d) {
             d.amu()->break_up_slm(d.f, true, true);
             d.amu()->delete_slm_data(d.f);
         }},
    };
    SMALL_DESIGN design;
    // Tracking has to be on, or an unwanted record would not show up in the history.
    KORA_CTREE_MARKER* marker = design.ctree()->get_marker();
    const KORA_SNAPSHOT before = take_snapshot();
    for (const REFUSAL& refusal : cases) {
        SCOPED_TRACE(refusal.name);
        refusal.act(design);
        EXPECT_EQ(compare_snapshots(before, take_snapshot()), "");
        // Nothing stands between the marker and the current position, so the call recorded no
        // step, not even one without effect.
        EXPECT_EQ(get_history(design.ctree()), (LINES{"root", "  (marker 1)", "  (you are here)"}));
    }
    design.ctree()->free_marker(marker);
}

// What the circuit computes

std::vector<CDB_ATOM_ITERM*> every_second_load(CDB_ATOM_OTERM* driver) {
    // Takes the first, third, fifth load and so on: 3 of 5, and the only one of 1. Collecting them
    // first lets callers move loads without changing the fanout that is being walked.
    std::vector<CDB_ATOM_ITERM*> loads;
    bool is_taken = false;
    for (CDB_ATOM_ITERM* load : driver->fanout(CDB_TRAVERSE::LOCAL)) {
        is_taken = !is_taken;
        if (is_taken) loads.push_back(load);
    }
    return loads;
}

std::vector<CDB_ATOM_ITERM*> all_loads(CDB_ATOM_OTERM* driver) {
    std::vector<CDB_ATOM_ITERM*> loads;
    KORA_DESIGN::get_local_loads(driver, loads);
    return loads;
}

// Compares the simulated function after each wave of edits on a larger random circuit: copying,
// rolling, buffering, going back and forward, and taking it all out again. An empty string from
// find_difference() means that the circuits agree.
TEST(KORA_AMU, edits_keep_the_function) {
    cfg_set_value("kora_use_tdc_taint", "on");  // rolling tells timing nothing: it is rebuilt where needed
    ATOM_DESIGN design;
    make_atom_sample(design, 1400, 1);  // with a box
    design.begin_stage(KORA_POST_APL_BLE);
    ATOM_SIMULATOR before(design.netlist());
    KORA_SESSION session(KORA_POST_APL_BLE);
    KORA_AMU* amu = session.amu();
    const int size = design.netlist()->size(CDB_TRAVERSE::FLAT);
    // Collected before any edit, since copying adds atoms to the netlist that this loop walks.
    std::vector<CDB_ATOM_OTERM*> drivers;
    for (CDB_ATOM_NODE* atom : design.netlist()->nodes(CDB_TRAVERSE::FLAT)) {
        CDB_ATOM_OTERM* driver = atom->get_own_oterm();
        if (driver && KORA_DESIGN::is_duplicable_oterm(driver)) drivers.push_back(driver);
    }
    KORA_CTREE_MARKER* start = amu->ctree()->get_marker();

    std::map<CDB_ATOM_OTERM*, CDB_ATOM_OTERM*> copies;
    // The copy takes over half of the loads. If a driver has 5, the copy gets 3 and 2 remain for
    // the next steps, plus the inputs of copies made from its readers.
    for (CDB_ATOM_OTERM* driver : drivers) copies[driver] = amu->dup_oterm(driver, every_second_load(driver));
    EXPECT_EQ(find_difference(before, design.netlist()), "") << "after copying drivers";

    for (CDB_ATOM_OTERM* driver : drivers) {
        for (CDB_ATOM_ITERM* load : every_second_load(driver)) {
            // The copy computes the same value as the driver, so rolling an input from one to the
            // other must not change the function. Timing is then told of the input separately.
            amu->roll_connect(copies[driver], load->get_boundary_port_id(), load, false, false, 0);
            session.timing()->add_new_iterm(load);
        }
    }
    EXPECT_EQ(find_difference(before, design.netlist()), "") << "after rolling inputs to the copies";

    std::vector<CDB_ATOM_NODE*> buffers;
    for (CDB_ATOM_OTERM* driver : drivers) {
        // Listed before the buffer is connected. Otherwise the buffer's own input could be among
        // the loads and end up driven by its own output.
        const std::vector<CDB_ATOM_ITERM*> loads = every_second_load(driver);
        buffers.push_back(amu->create_comb_node(driver->get_my_node(), "BUF", buffer()));
        KORA_AMU_CONNECTION input = link(driver, in(buffers.back()));
        amu->connect_iterm(&input, true);
        amu->change_iterms_source(loads, out(buffers.back()));
    }
    EXPECT_EQ(find_difference(before, design.netlist()), "") << "after making buffers";

    // Marks the state with all edits in it, so that the jump to `start` undoes them and the jump
    // back here redoes them.
    KORA_CTREE_MARKER* end = amu->ctree()->get_marker();
    amu->ctree()->goto_marker(start);
    EXPECT_EQ(find_difference(before, design.netlist()), "") << "after going back";
    amu->ctree()->goto_marker(end);
    EXPECT_EQ(find_difference(before, design.netlist()), "") << "after going forward again";

    for (CDB_ATOM_NODE* lut : buffers) {
        // A node may be deleted only when it has no loads left, so they first go back to whatever
        // drives the buffer.
        amu->change_iterms_source(all_loads(out(lut)), in(lut)->get_source(CDB_TRAVERSE::LOCAL));
        amu->delete_node(lut);
    }
    for (CDB_ATOM_OTERM* driver : drivers) {
        // Same order as for the buffers: the original driver takes the loads back before its copy
        // is deleted.
        amu->move_all_loads(copies[driver], driver);
        amu->delete_node(copies[driver]->get_my_node());
    }
    EXPECT_EQ(find_difference(before, design.netlist()), "") << "after taking buffers and copies out";
    // While a marker is live, deleted atoms are only pending. Freeing both markers makes the
    // deletions final, which is why the size is compared after this.
    amu->ctree()->free_marker(start);
    amu->ctree()->free_marker(end);
    EXPECT_EQ(find_difference(before, design.netlist()), "") << "after the last marker was freed";
    EXPECT_EQ(design.netlist()->size(CDB_TRAVERSE::FLAT), size);
    cfg_set_value("kora_use_tdc_taint", "");
}

// The memory is 32 words deep and 8 bits wide, and the cell holds bit 6 of each word. Its last
// word is 31, one less than the depth. No marker is taken, since creating such a cell is not
// allowed while tracking.
TEST(KORA_AMU, lutram_holds_one_column_of_the_memory) {
    SMALL_DESIGN d;
    KTL_BOOL_VECTOR contents(32);
    // Both ends are included: bits 3, 4 and 5 are set, as the loop over the words checks below.
    contents.assign(3, 5, true);
    CDB_ATOM_NODE* ram = d.amu()->create_mlab_node(5, 32, 8, 6, d.r, "RAM", "init.mif", contents);
    const std::pair<int, int> parameters[] = {{CGA_LUTRAM_ADDRESS_BITS, 5},  {CGA_LUTRAM_FIRST_WORD, 0},
                                              {CGA_LUTRAM_LAST_WORD, 31},    {CGA_LUTRAM_LOGICAL_DEPTH, 32},
                                              {CGA_LUTRAM_LOGICAL_WIDTH, 8}, {CGA_LUTRAM_FIRST_BIT, 6}};
    for (const auto& [id, expected] : parameters) {
        int value = -1;
        cga_current_interface()->get_int_data(ram, id, &value);
        EXPECT_EQ(value, expected) << "parameter " << id;
    }
    const KTL_BOOL_VECTOR* bits = cga_current_interface()->get_content_bits(ram, CGA_LUTRAM_CONTENTS);
    for (unsigned word = 0; word < 32; ++word) EXPECT_EQ(bits->get(word), word >= 3 && word <= 5);
    // Four single inputs plus two addresses of 5 bits make 14. Nothing is connected yet, so all of
    // them must read as ground.
    EXPECT_EQ(ram->get_input_count(), 4 + 2 * 5);  // two clocks, data, write enable, two addresses
    for (const CDB_ATOM_ITERM* iterm : ram->iterms()) EXPECT_TRUE(iterm->is_logical_gnd());
    EXPECT_EQ(ram->get_x(), d.r->get_x());
    EXPECT_EQ(ram->get_y(), d.r->get_y());
}

// When edits become final

struct DELETION_LOG : AMM_CALLBACK_INTERFACE {
    // Keeps the id rather than the pointer, because the atom is about to be freed.
    void delete_atom_callback(CDB_ATOM_NODE* atom) override { ids.push_back(atom->get_id()); }
    std::vector<unsigned> ids;
};

TEST(KORA_AMU, deletions_wait_for_the_last_marker_and_come_newest_first) {
    SMALL_DESIGN d;
    KORA_AMU* amu = d.amu();
    DELETION_LOG log;
    d.utility()->attach_or_detach(AMM_ATOM_MOD_UTILITY::ATOM_DELETED, &log, true);
    // Two markers, so that freeing the inner one can be shown not to be enough.
    KORA_CTREE_MARKER* outer = d.ctree()->get_marker();
    KORA_CTREE_MARKER* inner = d.ctree()->get_marker();

    // Records of the copy, its input and its rolled input all outlive the copy.
    CDB_ATOM_NODE* copy = amu->dup_oterm(out(d.g), {})->get_my_node();
    amu->roll_connect(out(d.r), -1, in(copy), false, false, 0);
    // The last argument asks for the input itself to be deleted as well, so the history holds a
    // record about a terminal that is gone before its atom is.
    amu->disconnect_iterm(in(copy), nullptr, true);
    CDB_ATOM_NODE* ff = amu->create_ff_node(d.r, "NEW");
    // The ids are read now because the atoms no longer exist when the log is compared. The
    // register was both created and deleted after the copy, so it comes first.
    const std::vector<unsigned> newest_first = {ff->get_id(), copy->get_id()};
    amu->delete_node(copy);
    amu->delete_node(ff);
    // A pending deletion leaves the clock link in place, because going back to a marker may still
    // need the register.
    EXPECT_TRUE(in(ff, DB_CLOCK)->is_connected());
    EXPECT_TRUE(amu->is_deleted_node(ff) && amu->is_deleted_node(copy));
    // A second deletion of a pending atom has to do nothing; otherwise its id would be in the log
    // twice.
    amu->delete_node(copy);  // as a sweep over the netlist may try

    d.ctree()->free_marker(inner);
    EXPECT_TRUE(log.ids.empty());
    d.ctree()->free_marker(outer);
    EXPECT_EQ(log.ids, newest_first);
    for (const unsigned id : newest_first) EXPECT_FALSE(d.netlist()->find_atom(id));
    // The log is destroyed before the design, which would then be left with a pointer to it.
    d.utility()->attach_or_detach(AMM_ATOM_MOD_UTILITY::ATOM_DELETED, &log, false);
}

// Both new registers are clocked in the first branch. After going back they must not count as
// loads of the clock, or the second branch would record moves for them, and undoing it would touch
// atoms freed in between.
TEST(KORA_AMU, atoms_undone_in_one_branch_are_no_loads_in_another) {
    SMALL_DESIGN d;
    KORA_CTREE_MARKER* start = d.ctree()->get_marker();
    const KORA_SNAPSHOT before = take_snapshot();
    d.amu()->create_ff_node(d.r, "NEW");
    d.amu()->dup_oterm(out(d.r), {in(d.f)});
    KORA_CTREE_MARKER* other_branch = d.ctree()->get_marker();
    d.ctree()->goto_marker(start);
    d.amu()->move_all_loads(out(d.clock), out(d.pin));
    // Freed while the second branch still has its moves to undo, which is the order that would
    // expose a record of either register.
    d.ctree()->free_marker(other_branch);  // frees both registers
    d.ctree()->goto_marker(start);
    EXPECT_EQ(compare_snapshots(before, take_snapshot()), "");
    d.ctree()->free_marker(start);
}

// The first branch moves a data input to the pin, the second moves the clock loads there. The pin
// then drives links of two kinds, so a type remembered per driver alone would be wrong for one of
// them.
TEST(KORA_AMU, undo_and_redo_know_the_global_type_of_each_link) {
    SMALL_DESIGN d;
    KORA_CTREE_MARKER* start = d.ctree()->get_marker();
    d.amu()->change_iterms_source({in(d.f)}, out(d.pin));
    KORA_CTREE_MARKER* other_branch = d.ctree()->get_marker();
    const KORA_SNAPSHOT redone = take_snapshot();
    d.ctree()->goto_marker(start);

    d.amu()->move_all_loads(out(d.clock), out(d.pin));  // which now drives data and clocks
    KORA_CTREE_MARKER* mixed = d.ctree()->get_marker();
    const KORA_SNAPSHOT undone = take_snapshot();
    // Clock and data input of r now share a driver. Both are disconnected, and going back has to
    // return to each its own type.
    d.amu()->disconnect_iterm(in(d.r, DB_CLOCK), nullptr, false);
    d.amu()->disconnect_iterm(in(d.r), nullptr, false);
    d.ctree()->goto_marker(mixed);
    EXPECT_EQ(compare_snapshots(undone, take_snapshot()), "");
    // Leads from one branch to the other: the clock moves are undone and the first edit is redone,
    // with no stop at `start`.
    d.ctree()->goto_marker(other_branch);
    EXPECT_EQ(compare_snapshots(redone, take_snapshot()), "");
    for (KORA_CTREE_MARKER* marker : {start, other_branch, mixed}) d.ctree()->free_marker(marker);
}

TEST(KORA_AMU, timing_nodes_get_their_terminals_back) {
    SMALL_DESIGN d;
    TDB_NODE* node = KORA_DESIGN::Get()->m_tdb_api->get_tdb_node_from_iterm(in(d.f));
    KORA_CTREE_MARKER* before = d.ctree()->get_marker();
    EXPECT_TRUE(d.amu()->set_iterm(node, in(d.f, DB_DATAB)));
    KORA_CTREE_MARKER* after = d.ctree()->get_marker();
    d.ctree()->goto_marker(before);
    EXPECT_EQ(node->get_iterm(), in(d.f));
    d.ctree()->goto_marker(after);
    EXPECT_EQ(node->get_iterm(), in(d.f, DB_DATAB));
    // Returns the node to its original terminal before the markers go, as freeing them makes the
    // current state final.
    d.ctree()->goto_marker(before);
    for (KORA_CTREE_MARKER* marker : {before, after}) d.ctree()->free_marker(marker);
}

// An input deleted under a marker is only pending and can be taken into use again. The round that
// uses it comes first, since the second round still needs the input and ends by losing it.
TEST(KORA_AMU, input_used_again_outlives_its_deletion) {
    SMALL_DESIGN d;
    for (const bool is_used : {true, false}) {
        KORA_CTREE_MARKER* marker = d.ctree()->get_marker();
        d.amu()->disconnect_iterm(in(d.f), nullptr, true);
        KORA_AMU_CONNECTION connection = link(out(d.r), nullptr);
        // The terminal counts as deleted at this point, so the target is named by atom and port
        // and not by a pointer to it.
        connection.dst_atom = d.f;
        connection.dst_port_type = DB_DATAA;
        d.amu()->connect_iterm(&connection, true);
        if (!is_used) d.amu()->disconnect_iterm(in(d.f), nullptr, true);
        // With the last marker gone, a pending deletion becomes final, unless the input has been
        // connected again.
        d.ctree()->free_marker(marker);
        EXPECT_EQ(in(d.f) != nullptr, is_used);
    }
}

// Place fixup is switched on before the design is made. The undone round comes first: once a link
// is kept, 777 is no longer a candidate, and the check inside a later round would fail.
TEST(KORA_AMU, routing_is_given_up_only_for_links_that_stay) {
    SNAPBUILD_OP::set_place_fixup(true);
    SMALL_DESIGN d;
    d.r->set_location_index(0, 777);
    KORA_AMU_CONNECTION connection = link(out(d.r), in(d.f, DB_DATAC));
    for (const bool is_kept : {false, true}) {
        KORA_CTREE_MARKER* marker = d.ctree()->get_marker();
        d.amu()->connect_iterm(&connection, true);
        // While the edit can still be undone, the routing of the driver must not be given up.
        EXPECT_TRUE(SNAPBUILD_OP::is_candidate_for_routing_preservation(777));
        // Undone before the marker is freed, the link never becomes final and the routing stays a
        // candidate.
        if (!is_kept) d.ctree()->goto_marker(marker);
        d.ctree()->free_marker(marker);
        EXPECT_EQ(SNAPBUILD_OP::is_candidate_for_routing_preservation(777), !is_kept);
    }
    SNAPBUILD_OP::set_place_fixup(false);
}

TEST(KORA_AMU, history_reads_as_what_was_done) {
    SMALL_DESIGN d;
    KORA_CTREE_MARKER* marker = d.ctree()->get_marker();
    const auto id = [](const CDB_ATOM_NODE* atom) { return std::to_string(atom->get_id()); };
    d.amu()->disconnect_iterm(in(d.f), nullptr, false);
    // A constant has no driver terminal; the flag alone describes it, and the history prints it as
    // GND with atom -1.
    KORA_AMU_CONNECTION constant;
    constant.is_gnd = true;
    constant.iterm = in(d.f);
    d.amu()->connect_iterm(&constant, true);
    d.amu()->set_location(d.f, -1, 2.5, 3, true);
    d.amu()->set_iport(in(d.f), DB_DATAC);
    d.amu()->set_iport(in(d.f), DB_DATAIN);  // no pin of a lookup table
    // Edits appear in the order in which they were made. With steps after the marker, the root and
    // the marker are listed twice, whereas a history without steps lists them once. Ids are put in
    // at run time, so the text does not depend on how atoms are numbered.
    EXPECT_EQ(get_history(d.ctree()),
              (LINES{"root", "  (marker 1)", "root", "  (marker 1)",
                     "Driver pin q (ATOM " + id(d.r) + ") is disconnected from load pin dataa (ATOM " +
                         id(d.f) + ")",
                     "Driver pin GND (ATOM -1) is connected to load pin dataa (ATOM " + id(d.f) + ")",
                     "Setloc atom " + id(d.f) + " to [2.5,3.0] lab -1 (anno)",
                     "iterm: dataa,  org_pt: UNKNOW,  new_pt: DATAC",
                     "iterm: dataa,  org_pt: DATAC,  new_pt: UNKNOW", "  (you are here)"}));
    d.ctree()->free_marker(marker);
}

}  // namespace
