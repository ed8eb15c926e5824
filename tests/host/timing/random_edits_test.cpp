/*
 * Edits random designs and checks that incremental timing still agrees with the netlist.
 * RANDOM_EDITS builds a design from a seed; edit() then picks one kind of change, makes it in the
 * netlist and reports it to the engine, or leaves the engine to find out. get_slacks_now() updates
 * the running graph, get_fresh_slacks() builds a second graph from the same netlist, and both go
 * through get_slacks() into maps that can be compared. Ranks keep combinational logic free of
 * loops unless a test allows them.
 */
#include <gtest/gtest.h>

#include <random>

#include "host/timing/tdb_builder.h"
#include "host/timing/tdc_times.h"
#include "tests/host/timing/timing_design.h"

namespace {

// What can be seen of timing, by atom, port and index of a terminal.
using SLACKS = std::map<std::tuple<unsigned, bool, int, int>, std::vector<std::tuple<int, int, int>>>;

// The keys use atom ids and ports instead of node ids, because two graphs of one netlist may
// number their nodes differently.
SLACKS get_slacks(CDB_ATOM_NETLIST& netlist, const TDB_NETLIST& graph, const TDC_TIMES& times) {
    SLACKS slacks;
    const auto add = [&](unsigned atom, bool is_input, const auto* term, const TDB_NODE* node) {
        auto& values = slacks[{atom, is_input, term->get_port_type(), term->get_port_index()}];
        // A terminal without a node gets an entry of its own, so it differs both from a missing
        // terminal and from a node without slacks, whose list stays empty.
        if (!node) return values.push_back({-1, -1, 0});
        times.for_each_slack(node->get_id(), [&](TDC_TIMES::PAIR pair, int slack) {
            values.push_back({pair.launch, pair.latch, slack});
        });
        // Clocks that reach the node are added with -1 as latch, which keeps them apart from real
        // launch and latch pairs.
        for (const int clock : times.get_clocks(*node)) values.push_back({clock, -1, 0});
    };
    for (CDB_ATOM_NODE* atom : netlist.nodes(CDB_TRAVERSE::FLAT)) {
        for (CDB_ATOM_ITERM* term : atom->iterms()) {
            add(atom->get_id(), true, term, graph.get_tdb_node_from_iterm(term));
        }
        for (CDB_ATOM_OTERM* term : atom->oterms()) {
            add(atom->get_id(), false, term, graph.get_tdb_node_from_oterm(term));
        }
    }
    return slacks;
}

// A design with three clocks, one of them through gates, tables, registers, blocks and a carry chain, edited
// at random in the way of the engines: first the netlist, then its mirror image.
class RANDOM_EDITS : public TIMING_DESIGN {
public:
    // The seed fixes the random sequence, so the seed and step in a failure message are enough to
    // repeat it. The clocks get periods of 900, 1600 and 2300.
    explicit RANDOM_EDITS(unsigned seed) : m_random(seed) {
        for (int i = 0; i < 3; ++i) m_clocks.push_back(clock("clk" + std::to_string(i), 900 + 700 * i));
        // These registers have no data input and rank 0, so there are sources for everything that
        // follows. They take a clock from the list directly, as any_clock() needs the gates, which
        // do not exist yet.
        for (int i = 0; i < 12; ++i) add(reg("start" + std::to_string(i), nullptr, any(m_clocks)), 0);
        for (int i = 0; i < 3; ++i) {
            CDB_ATOM_OTERM* source = i == 0 ? m_clocks[0] : out(m_gates[i - 1]);
            // The limit of 0.5 lets only registers drive the second input, since the gates
            // themselves start at rank 0.5.
            m_gates[i] = lut("gate" + std::to_string(i), {source, any_output(0.5)});
            add(m_gates[i], 0.5 + 0.1 * i);
        }
        for (int i = 0; i < 50; ++i) {
            const double rank = 1 + i;
            std::vector<CDB_ATOM_OTERM*> inputs;
            // Inputs come from lower ranks or from registers, so the design starts without
            // combinational loops.
            for (int k = any_number(1, 5); k > 0; --k) inputs.push_back(any_output(rank));
            const std::string name = std::to_string(i);
            add(i % 3 ? lut("lut" + name, inputs) : reg("reg" + name, inputs[0], any_clock()), rank);
            if (i == 20) add(m_dsp = dsp("dsp", inputs, m_clocks[1]), rank);
            if (i == 25) add(ram("ram", inputs, m_clocks[2]), rank);
            if (i != 30) continue;
            CDB_ATOM_NODE* cell = nullptr;
            for (int bit = 0; bit < 4; ++bit) {
                cell = arith("sum" + std::to_string(bit), any_output(rank), any_output(rank), cell);
                // The four cells get ranks from 31.1 to 31.4: each is above the one whose carry it
                // takes, and all are below 32, the rank of the next atom.
                add(cell, rank + 0.1 + bit * 0.1);
            }
        }
        // A limit of 100 is above all ranks, so any atom can drive an output. The output pins are
        // not in m_atoms and are therefore neither moved nor deleted.
        for (int i = 0; i < 8; ++i) output_pin("y" + std::to_string(i), any_output(100));
        for (CDB_ATOM_NODE* atom : m_atoms) place(atom);
    }

    int any_number(int low, int high) { return std::uniform_int_distribution<int>(low, high)(m_random); }

    void edit() {
        // The 14 kinds are equally likely. Some of them return without a change when the atom or
        // load they drew does not suit.
        switch (any_number(0, 13)) {
            case 0:
                return move();
            case 1:
                return re_source();
            case 2:
                return duplicate();
            case 3:
                return insert_register();
            case 4:
                return insert_table();
            case 5:
                return delete_unused();
            case 6:
                return delete_input();
            case 7:
                return rotate_pin();
            case 8:
                return move_all_loads();
            case 9:
                return configure_dsp();
            case 10:
                return change_clock();
            case 11:
                return skew_clock();
            case 12:
                return edit_in_taint_mode();
            default:
                return write_odd_delays();
        }
    }

    // The same netlist seen by a graph made anew. Skews and delays that no model knows are taken over.
    SLACKS get_fresh_slacks() {
        TDB_NETLIST fresh;
        TDB_BUILDER(fresh).build(netlist());
        for (CDB_ATOM_NODE* atom : m_atoms) {
            for (CDB_ATOM_ITERM* term : atom->iterms()) {
                TDB_NODE* from = node(term);
                TDB_NODE* to = fresh.get_tdb_node_from_iterm(term);
                // A terminal that only one graph knows is not lost here: get_slacks() enters -1
                // for it, and the comparison fails.
                if (!from || !to) continue;
                copy_delays(from->begin_fanin(), to->begin_fanin());
                copy_delays(from->begin_fanout(), to->begin_fanout());
            }
        }
        TDC_TIMES times(fresh);
        // The clocks must be added with the same periods and in the same order as in the
        // constructor, since their numbers are part of the compared values.
        for (int i = 0; i < 3; ++i) times.add_clock(900 + 700 * i, m_clocks[i]);
        times.full_update();
        return get_slacks(netlist(), fresh, times);
    }

    SLACKS get_slacks_now() {
        // The update comes first, so that the times read next include all edits made since the
        // last one.
        incr().incremental_timing_update();
        return get_slacks(netlist(), graph(), tdc_get_accessories()->get_times());
    }

    // Called after the constructor, it leaves the first design as it is; only later edits can
    // close a loop.
    void allow_loops() { m_allows_loops = true; }

    // Edits that are taken back at once.
    void try_edits() {
        CDB_ATOM_ITERM* load = any_load();
        CDB_ATOM_OTERM* old_driver = load->get_source(CDB_TRAVERSE::LOCAL);
        // Drawn below the rank of the load, so that the passing state has no loop either. It can
        // happen to be the old driver.
        CDB_ATOM_OTERM* driver = any_output(m_ranks[load->get_my_node()]);
        switch (any_number(0, 3)) {
            case 0:
                re_source(load, driver);
                // Asking for the worst slacks makes the engine deal with the passing state,
                // instead of seeing the edit and its reversal together.
                incr().get_wns_map();
                return re_source(load, old_driver);
            case 1:
                move_load(load, driver);
                return move_load(load, old_driver);
            case 2: {
                CDB_ATOM_NODE* copy = duplicate(old_driver, {load});
                incr().get_wns_map();
                // No copy is made of a driver such as a RAM or DSP output, and then the load was
                // not moved either.
                if (!copy) return;
                // The load goes back first, as the copy must have no fanout when it is removed.
                move_load(load, old_driver);
                return remove(copy);
            }
            default: {
                CDB_ATOM_NODE* table = insert_table(load);
                // The load returns to its old driver before the table goes, for the same reason as
                // with a copy.
                re_source(load, old_driver);
                return remove(table);
            }
        }
    }

    void write_odd_delays() {
        TDB_EDGE* edge = nullptr;
        while (!edge) edge = graph().get_edge(any_number(0, int(graph().get_edge_count()) - 1));
        // Delays inside cells are left alone; only connections get odd values.
        if (!edge->is_interconnect()) return;
        edge->set_4_delays(any_number(0, 900), 0, any_number(0, 900), 0);
    }

private:
    void add(CDB_ATOM_NODE* atom, double rank) {
        m_atoms.push_back(atom);
        m_ranks[atom] = rank;
    }
    void place(CDB_ATOM_NODE* atom) {
        atom->set_placement(float(any_number(1, 12)), float(any_number(1, 12)));
    }
    template <class T>
    T any(const std::vector<T>& list) {
        // The list must not be empty, as the range would then end at -1.
        return list[any_number(0, int(list.size()) - 1)];
    }
    // The last gate has few registers, so that the gates join and leave the clock network.
    CDB_ATOM_OTERM* any_clock() { return any_number(0, 15) ? any(m_clocks) : out(m_gates[2]); }
    CDB_ATOM_OTERM* any_output(double below) {
        while (true) {
            CDB_ATOM_NODE* atom = any(m_atoms);
            // A register is taken whatever its rank, because a combinational path ends at its data
            // input and no loop can close through it. Other atoms must rank below the limit. With
            // a limit of 0 only registers remain.
            if (m_ranks[atom] >= below && !atom->is_ff() && !m_allows_loops) continue;
            std::vector<CDB_ATOM_OTERM*> outputs;
            for (CDB_ATOM_OTERM* oterm : atom->oterms()) {
                // A carry output leads only to the next cell of its chain, so it is no source for
                // ordinary inputs.
                if (oterm->get_port_type() != DB_COUT) outputs.push_back(oterm);
            }
            return any(outputs);
        }
    }
    // A driven data input of a table or register.
    CDB_ATOM_ITERM* any_load() {
        while (true) {
            CDB_ATOM_NODE* atom = any(m_atoms);
            std::vector<CDB_ATOM_ITERM*> loads;
            for (CDB_ATOM_ITERM* iterm : atom->iterms()) {
                const int port = iterm->get_port_type();
                // The inputs of the gates must stay, so that the clock network keeps its chain.
                if (atom == m_gates[0] || atom == m_gates[1] || atom == m_gates[2]) continue;
                const bool is_data =
                    (port >= DB_DATAA && port <= DB_DATAF) || (port == DB_DATAIN && atom->is_ff());
                if (is_data && iterm->get_source(CDB_TRAVERSE::LOCAL)) loads.push_back(iterm);
            }
            if (!loads.empty()) return any(loads);
        }
    }

    static void copy_delays(TDB_EDGE_ITER from, TDB_EDGE_ITER to) {
        // Walks both lists in step, so it relies on both graphs listing the edges of a terminal in
        // the same order.
        for (; from && to; ++from, ++to) {
            // Connections are copied even when their maximum agrees, because the other values may
            // differ. An edge inside a cell is copied only when its maximum differs, as after
            // skew_clock().
            if ((*from)->get_max_delay() == (*to)->get_max_delay() && !(*from)->is_interconnect()) continue;
            int delays[4];
            (*from)->get_4_delays(delays[0], delays[1], delays[2], delays[3]);
            (*to)->set_4_delays(delays[0], delays[1], delays[2], delays[3]);
        }
    }
    // Writes the model's delay to all connections into and out of the atom, since a move changes
    // the distance on both sides. Each sink is reported, as its arrival time depends on the new
    // delay.
    void annotate(CDB_ATOM_NODE* atom) {
        const TDB_NETLIST_CELL* cell = graph().get_cell_from_atom_node_id(atom->get_id());
        for (const unsigned id : cell->get_node_ids()) {
            const TDB_NODE* node = graph().get_node(id);
            for (TDB_EDGE_ITER edges : {node->begin_fanin(), node->begin_fanout()}) {
                for (; edges; ++edges) {
                    if (!(*edges)->is_interconnect()) continue;
                    const int delay =
                        PTI_DEM::get_instance(nullptr, 0)
                            ->get_connection_delay((*edges)->get_src_oterm(), (*edges)->get_dst_iterm());
                    (*edges)->set_4_delays(delay, delay, delay, delay);
                    incr().node_delay_changed((*edges)->get_dst_node());
                }
            }
        }
    }
    // Changes the netlist only; the caller has to tell the engine.
    void connect(CDB_ATOM_ITERM* load, CDB_ATOM_OTERM* driver) {
        AMM_CONNECTION connection;
        connection.driver = driver;
        connection.iterm = load;
        utility().connect(&connection, nullptr);
    }

    void move() {
        CDB_ATOM_NODE* atom = any(m_atoms);
        place(atom);
        // Must follow place(), because the delays are computed from the new position.
        annotate(atom);
    }
    void re_source() {
        CDB_ATOM_ITERM* load = any_load();
        re_source(load, any_output(m_ranks[load->get_my_node()]));
    }
    void re_source(CDB_ATOM_ITERM* load, CDB_ATOM_OTERM* driver) {
        // The netlist goes first. The engine then hears of it as a disconnect and a connect,
        // whereas move_load() reports the same change in one call.
        utility().change_source({load}, driver, nullptr);
        incr().disconnect(load);
        if (any_number(0, 1)) incr().get_wns_map();  // then the connection comes alone
        incr().connect(driver, load);
    }
    void move_load(CDB_ATOM_ITERM* load, CDB_ATOM_OTERM* driver) {
        utility().move_load(load, driver, nullptr);
        incr().move_load(driver, load);
    }
    void install(CDB_ATOM_NODE* atom) {
        PTI_DELAY_ANNOTATOR(nullptr).rebuild_netlist_for_atoms({atom}, {}, 2);
    }

    void duplicate() {
        CDB_ATOM_ITERM* load = any_load();
        duplicate(load->get_source(CDB_TRAVERSE::LOCAL), {load});
    }
    CDB_ATOM_NODE* duplicate(CDB_ATOM_OTERM* driver, const std::vector<CDB_ATOM_ITERM*>& loads) {
        // Only plain table and register outputs can be duplicated; for others the caller gets null
        // and nothing has changed.
        if (driver->get_port_type() != DB_COMB_OUT && driver->get_port_type() != DB_REG_OUT) return nullptr;
        CDB_ATOM_NODE* atom = driver->get_my_node();
        CDB_ATOM_NODE* copy = nullptr;
        utility().duplicate_atom(atom, &copy);
        // The copy stands where the original does, so its connections have the same distances.
        copy->set_placement(atom->get_x(), atom->get_y());
        CDB_ATOM_OTERM* output = copy->get_output_term_by_type(driver->get_port_type());
        utility().change_source(loads, output, nullptr);
        install(copy);
        incr().duplicate_output(driver, output);
        // Each load is reported on its own, after the engine knows the new output.
        for (CDB_ATOM_ITERM* load : loads) incr().move_load(output, load);
        // A skew on the clock edge of the original would be missing on the copy without this.
        if (copy->is_ff()) incr().inherit_input_delay(input(atom, DB_CLOCK), input(copy, DB_CLOCK));
        // The copy has the same inputs as the original, so the same rank is right for it.
        add(copy, m_ranks[atom]);
        return copy;
    }

    // Between a driver and its load. The data input is tied to the register's own output while the cell
    // is built, and untied without a word.
    void insert_register() {
        CDB_ATOM_ITERM* load = any_load();
        CDB_ATOM_OTERM* driver = load->get_source(CDB_TRAVERSE::LOCAL);
        // Some other register serves as the template and lends the new one its clock.
        CDB_ATOM_NODE* tmpl = any(m_atoms);
        while (!tmpl->is_ff()) tmpl = any(m_atoms);
        CDB_ATOM_NODE* atom = utility().create_atom(CDB_ATOM_TYPE_REGISTER, DB_REG_OUT, tmpl, "NEW");
        AMM_CONNECTION tie, clock;
        tie.driver = out(atom);
        tie.dst_atom = atom;
        tie.dst_port_type = DB_DATAIN;
        utility().connect(&tie, nullptr);
        // Describes the template's clock connection. With dst_atom replaced on the next line, the
        // same description connects the new register to that clock.
        utility().describe(input(tmpl, DB_CLOCK), &clock);
        clock.dst_atom = atom;
        utility().connect(&clock, nullptr);
        install(atom);
        // The two calls take their terminals in opposite order: the new one comes first here and
        // second in the next call, which carries over the skew.
        incr().copy_connection(input(atom, DB_CLOCK), input(tmpl, DB_CLOCK));
        incr().inherit_input_delay(input(tmpl, DB_CLOCK), input(atom, DB_CLOCK));
        utility().disconnect(input(atom, DB_DATAIN), nullptr);
        place(atom);
        // Rank 0 will do even behind a table of high rank, because a register ends the path.
        add(atom, 0);
        connect(input(atom, DB_DATAIN), driver);
        incr().connect(driver, input(atom, DB_DATAIN));
        re_source(load, out(atom));
        // The cell was installed before it had a place, so its connection delays are written again
        // at the end.
        annotate(atom);
    }
    void insert_table() { insert_table(any_load()); }
    CDB_ATOM_NODE* insert_table(CDB_ATOM_ITERM* load) {
        CDB_ATOM_OTERM* driver = load->get_source(CDB_TRAVERSE::LOCAL);
        CDB_ATOM_NODE* atom =
            utility().create_atom(CDB_ATOM_TYPE_LCELL, DB_COMB_OUT, load->get_my_node(), "NEW");
        // All inputs are tied to the table's own output while install() builds the cell, and are
        // untied right after it. The engine is not told of the untying.
        for (CDB_ATOM_ITERM* iterm : atom->iterms()) connect(iterm, out(atom));
        install(atom);
        for (CDB_ATOM_ITERM* iterm : atom->iterms()) utility().disconnect(iterm, nullptr);
        place(atom);
        // The rank must lie between driver and load to rule out loops later. A register at either
        // end sets no bound: as driver it counts as 0, as load as one above the driver. A driver
        // of rank 4 and a load of rank 9 give 6.5; with a register as load it is 4.5.
        const double low = driver->get_my_node()->is_ff() ? 0 : m_ranks[driver->get_my_node()];
        const double high = load->get_my_node()->is_ff() ? low + 1 : m_ranks[load->get_my_node()];
        add(atom, (low + high) / 2);
        // One of the six inputs is used at random; the others stay open.
        CDB_ATOM_ITERM* pin = input(atom, DB_DATAA + any_number(0, 5));
        connect(pin, driver);
        // The driver is passed as a node here and as a terminal elsewhere, so both forms of
        // connect() are exercised.
        incr().connect(node(driver), pin);
        re_source(load, out(atom));
        return atom;
    }
    bool is_unused(CDB_ATOM_NODE* atom) {
        // The gates are kept even without fanout, because m_gates still points to them and
        // any_clock() may use the last one at any time.
        return atom->is_ble() && !atom->has_fanout() && std::find(m_gates, m_gates + 3, atom) == m_gates + 3;
    }
    void delete_unused() {
        for (CDB_ATOM_NODE* atom : m_atoms) {
            // Returns at once, since remove() erases from the very list this loop walks.
            if (is_unused(atom)) return remove(atom);
        }
    }
    void remove(CDB_ATOM_NODE* atom) {
        for (CDB_ATOM_ITERM* iterm : atom->iterms()) {
            utility().disconnect(iterm, nullptr);
            incr().disconnect(iterm);
        }
        // The engine is told while the atom still exists; the netlist frees it last. The entry in
        // m_ranks stays, and add() overwrites it if a new atom gets the same address.
        incr().delete_atom(atom);
        std::erase(m_atoms, atom);
        utility().delete_atom(atom);
    }
    void delete_input() {
        CDB_ATOM_ITERM* load = any_load();
        // Registers keep their data input, and a table keeps at least one input.
        if (load->get_my_node()->is_ff() || load->get_my_node()->get_input_count() == 1) return;
        utility().disconnect(load, nullptr);
        incr().disconnect(load);
        // Taken out of its slot, the terminal no longer belongs to the atom and is deleted below.
        // The engine must hear of it before that, as it is handed the pointer. Half the time it
        // gets no node and has only the terminal to go by.
        load->get_my_node()->set_ordered_input_term(nullptr, load->get_slot());
        incr().delete_input(any_number(0, 1) ? node(load) : nullptr, load);
        delete load;
    }
    void rotate_pin() {
        CDB_ATOM_ITERM* load = any_load();
        if (!load->get_my_node()->is_lcell_comb()) return;
        // 0 to 5 choose the ports from DB_DATAA to DB_DATAF, and 6 clears the saved rotation.
        const int pin = any_number(0, 6);
        PTI_DEM_MISC::save_pin_rotation(
            load, pin == 6 ? DB_MAX_INPUT_PORT_TYPE : DB_INPUT_PORT_TYPE(DB_DATAA + pin));
    }
    // The edges are given another source without a word to the engine.
    void move_all_loads() {
        CDB_ATOM_OTERM* driver = any_load()->get_source(CDB_TRAVERSE::LOCAL);
        if (driver->get_my_node()->is_lcell_comb()) return;
        // A limit of 0 admits only registers, as no rank is negative. The loads may have any rank,
        // so a table could close a loop here.
        CDB_ATOM_OTERM* new_driver = any_output(0);
        std::vector<CDB_ATOM_ITERM*> loads;
        // The loads are copied first, because change_source() alters the fanout this loop would be
        // walking.
        for (CDB_ATOM_ITERM* load : driver->fanout(CDB_TRAVERSE::LOCAL)) loads.push_back(load);
        utility().change_source(loads, new_driver, nullptr);
        for (CDB_ATOM_ITERM* load : loads) {
            TDB_EDGE::deprecated_connect_src_node(*node(load)->begin_fanin(), node(new_driver));
        }
    }
    void configure_dsp() {
        CUT_MAC_UNIFIED_UTIL util;
        const auto clock = any_number(0, 1) ? CDB_MAC_CLK_0 : CDB_MAC_CLK_NONE;
        // Levels 0 to 2 are the input registers, and 3 stands for the output register. Each is
        // switched on or off at random.
        const int level = any_number(0, 3);
        if (level < 3) {
            util.set_input_port_clock(m_dsp, DB_AX, clock, level);
        } else {
            util.set_output_port_clock(m_dsp, DB_RESULTA, clock);
        }
        U2B2_DIRECTOR_ARGS args = U2B2_DIRECTOR_ARGS::get_default_args();
        // Only the DSP is listed, so the director has to bring it up to date without going over
        // the whole design.
        args.only_listed = true;
        args.atom_ids.insert(m_dsp->get_id());
        U2B2_DIRECTOR().work(nullptr, args);
    }
    void change_clock() {
        CDB_ATOM_NODE* atom = any(m_atoms);
        if (atom->is_ff()) re_source(input(atom, DB_CLOCK), any_clock());
    }
    void skew_clock() {
        CDB_ATOM_NODE* atom = any(m_atoms);
        if (!atom->is_ff()) return;
        // The skew may be negative. It sits on the edge from the clock input into the register,
        // where no model would put it, which is why get_fresh_slacks() has to copy it.
        const int skew = any_number(-200, 200);
        (*node(input(atom, DB_CLOCK))->begin_fanout())->set_4_delays(skew, skew, skew, skew);
    }
    void edit_in_taint_mode() {
        CDB_ATOM_ITERM* load = any_load();
        CDB_ATOM_OTERM* old_driver = load->get_source(CDB_TRAVERSE::LOCAL);
        CDB_ATOM_OTERM* driver = any_output(m_ranks[load->get_my_node()]);
        utility().change_source({load}, driver, nullptr);
        TDC_ATOM_NETLIST_TAINT_MANAGER& taint = *tdc_get_atom_netlist_taint_manager();
        // All three atoms touched by the change are reported, as their ids are all that timing
        // learns of it.
        for (const CDB_ATOM_NODE* atom :
             {old_driver->get_my_node(), driver->get_my_node(), load->get_my_node()}) {
            taint.indicate_that_atom_netlist_is_modified(atom->get_id());
        }
        for (CDB_ATOM_NODE* atom : m_atoms) {
            if (!is_unused(atom)) continue;
            for (CDB_ATOM_ITERM* iterm : atom->iterms()) utility().disconnect(iterm, nullptr);
            // Reported before it is deleted, as the id is read from the atom. When rebuild() runs,
            // the atom behind this id is gone.
            taint.indicate_that_atom_netlist_is_modified(atom->get_id());
            std::erase(m_atoms, atom);
            utility().delete_atom(atom);
            // Needed because the erase above invalidates the loop; at most one atom goes each
            // time.
            break;
        }
        EXPECT_FALSE(taint.tdc_reflects_atom_netlist_exactly());
        taint.rebuild();
        EXPECT_TRUE(taint.tdc_reflects_atom_netlist_exactly());
    }

    std::mt19937 m_random;
    std::vector<CDB_ATOM_OTERM*> m_clocks;
    std::vector<CDB_ATOM_NODE*> m_atoms;
    std::map<CDB_ATOM_NODE*, double> m_ranks;  // logic leads from a lower one to a higher one
    bool m_allows_loops = false;
    CDB_ATOM_NODE* m_dsp = nullptr;
    // These pointers are used for the whole life of the design, so no edit may delete the gates.
    CDB_ATOM_NODE* m_gates[3] = {};  // of a clock, one behind the other; their inputs stay
};

TEST(RANDOM_EDITS, same_as_a_graph_made_anew) {
    for (unsigned seed = 1; seed <= 20; ++seed) {
        SCOPED_TRACE(seed);
        RANDOM_EDITS design(seed);
        design.start();
        for (int step = 0; step < 200; ++step) {
            // One to four edits are made before each comparison, so that the engine also meets
            // several changes in one update.
            for (int i = design.any_number(1, 4); i > 0; --i) design.edit();
            // Stops at the first difference, because later steps would start from a state that is
            // already wrong.
            ASSERT_EQ(design.get_slacks_now(), design.get_fresh_slacks()) << "step " << step;
            ASSERT_TRUE(design.incr().check_slack()) << "step " << step;
        }
    }
}

TEST(RANDOM_EDITS, loops_come_and_go) {
    for (unsigned seed = 1; seed <= 20; ++seed) {
        SCOPED_TRACE(seed);
        RANDOM_EDITS design(seed);
        design.allow_loops();
        design.start();
        for (int step = 0; step < 100; ++step) {
            design.edit();
            // Only the engine's own check is asked for here; there is no comparison with a graph
            // made anew.
            ASSERT_TRUE(design.incr().check_slack()) << "step " << step;
        }
    }
}

TEST(RANDOM_EDITS, undone_edits_leave_nothing) {
    for (unsigned seed = 1; seed <= 20; ++seed) {
        SCOPED_TRACE(seed);
        RANDOM_EDITS design(seed);
        design.start();
        // The odd delays mark the connections: if an undone edit left a connection with the
        // model's delay instead of its former one, the slacks could tell.
        for (int i = 0; i < 500; ++i) design.write_odd_delays();
        const SLACKS before = design.get_slacks_now();
        for (int step = 0; step < 100; ++step) {
            design.try_edits();
            // Compared with the state before the first step, so that small leftovers can't add up
            // unnoticed from step to step.
            ASSERT_EQ(design.get_slacks_now(), before) << "step " << step;
        }
    }
}

}  // namespace
