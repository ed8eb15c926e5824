/*
 * Builds a netlist atom by atom and gives tests its timing graph and incremental engine. Atoms are
 * created at once, while clocks are noted until start() makes the accessories, the clocks and the
 * engine, in that order. Neither the graph nor the engine can be used before that. The accessories
 * are global, so one such design should be started at a time.
 */
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "host/atoms/amm.h"
#include "host/atoms/cdb_atom_netlist.h"
#include "host/atoms/cut.h"
#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "host/timing/pti.h"
#include "host/timing/tdc.h"

// A small netlist with its timing, without a fitter: placement points are the only places.
// Atoms are made first; `start` builds the graph, and from then on edits are mirrored.
class TIMING_DESIGN {
public:
    TIMING_DESIGN()
        : m_facade(DEV_FAMILY_ZANDOR, "AUTO"),
          m_netlist(std::make_unique<CDB_ATOM_NETLIST>()),
          m_utility(std::make_unique<AMM_ATOM_MOD_UTILITY>(m_facade.get_namespace())) {}
    ~TIMING_DESIGN() {
        // The engine was made with a pointer to the graph, so it goes before the accessories that
        // provide the graph. The netlist, being a member, outlives both.
        m_incr.reset();
        tdc_delete_accessories();
    }

    CDB_ATOM_NETLIST& netlist() { return *m_netlist; }
    AMM_ATOM_MOD_UTILITY& utility() { return *m_utility; }
    TDC_INCR& incr() { return *m_incr; }
    TDB_NETLIST& graph() { return *tdc_get_accessories()->get_tdb_netlist(); }

    // Takes the first output, so the atom must have one; output_pin() makes an atom without.
    static CDB_ATOM_OTERM* out(CDB_ATOM_NODE* atom) { return *atom->oterms().begin(); }

    CDB_ATOM_NODE* pin(const std::string& name) {
        CDB_ATOM_NODE* atom = create(CDB_ATOM_TYPE_IO, name);
        atom->add_output_term(DB_PIN_OUT);
        return atom;
    }
    CDB_ATOM_NODE* output_pin(const std::string& name, CDB_ATOM_OTERM* data) {
        CDB_ATOM_NODE* atom = create(CDB_ATOM_TYPE_IO, name);
        atom->add_input_term(DB_PIN_IN)->link(data);
        return atom;
    }
    CDB_ATOM_OTERM* clock(const std::string& name, int period) {
        // The position in this list is the id that tests pass to slack(): 0 for the first clock, 1
        // for the second.
        m_clocks.push_back({name, period, out(pin(name))});
        return m_clocks.back().source;
    }
    CDB_ATOM_NODE* lut(const std::string& name, const std::vector<CDB_ATOM_OTERM*>& inputs) {
        CDB_ATOM_NODE* atom = create(CDB_ATOM_TYPE_LCELL, name);
        atom->add_output_term(DB_COMB_OUT);
        for (int i = 0; i < int(inputs.size()); ++i) {
            // Ports follow one another from DB_DATAA, so the second entry goes to DB_DATAB. The
            // same output may appear more than once.
            atom->add_input_term(DB_INPUT_PORT_TYPE(DB_DATAA + i))->link(inputs[i]);
        }
        return atom;
    }
    CDB_ATOM_NODE* reg(const std::string& name, CDB_ATOM_OTERM* data, CDB_ATOM_OTERM* clock) {
        CDB_ATOM_NODE* atom = create(CDB_ATOM_TYPE_REGISTER, name);
        atom->add_output_term(DB_REG_OUT);
        CDB_ATOM_ITERM* input = atom->add_input_term(DB_DATAIN);
        if (data) input->link(data);
        // Without data the input exists but stays open; without a clock there is no clock input at
        // all, so input() has none to find.
        if (clock) atom->add_input_term(DB_CLOCK)->link(clock);
        return atom;
    }
    // A cell of a carry chain; the carry comes from the cell before, if any.
    CDB_ATOM_NODE* arith(const std::string& name, CDB_ATOM_OTERM* a, CDB_ATOM_OTERM* b,
                         CDB_ATOM_NODE* before) {
        CDB_ATOM_NODE* atom = create(CDB_ATOM_TYPE_LCELL, name);
        atom->add_output_term(DB_SUM_OUT);
        atom->add_output_term(DB_COUT);
        atom->add_input_term(DB_DATAA)->link(a);
        atom->add_input_term(DB_DATAB)->link(b);
        CDB_ATOM_ITERM* carry = atom->add_input_term(DB_CIN);
        if (before) {
            carry->link(before->get_output_term_by_type(DB_COUT));
        } else {
            // The first cell of a chain has no carry coming in, so its input is held at a
            // constant.
            carry->tie(false);
        }
        return atom;
    }
    CDB_ATOM_NODE* ram(const std::string& name, const std::vector<CDB_ATOM_OTERM*>& data,
                       CDB_ATOM_OTERM* clock) {
        CDB_ATOM_NODE* atom = create(CDB_ATOM_TYPE_RAM, name);
        atom->add_input_term(DB_CLOCK)->link(clock);
        for (int i = 0; i < int(data.size()); ++i) {
            // Bit i of the data gets an input and an output of the same index; dsp() does likewise
            // with its own ports.
            atom->add_input_term(DB_DATAIN, i)->link(data[i]);
            atom->add_output_term(DB_PORT_B_DATA_OUT, i);
        }
        return atom;
    }
    CDB_ATOM_NODE* dsp(const std::string& name, const std::vector<CDB_ATOM_OTERM*>& data,
                       CDB_ATOM_OTERM* clock) {
        CDB_ATOM_NODE* atom = create(CDB_ATOM_TYPE_MAC, name);
        atom->add_input_term(DB_CLOCK)->link(clock);
        for (int i = 0; i < int(data.size()); ++i) {
            atom->add_input_term(DB_AX, i)->link(data[i]);
            atom->add_output_term(DB_RESULTA, i);
        }
        return atom;
    }

    void start() {
        tdc_create_accessories(m_netlist.get(), &m_facade);
        // The clocks are added before the engine is made, so that they are there when it starts.
        for (const CLOCK& clock : m_clocks) {
            tdc_get_clock_util()->create_clock(clock.name, clock.period, clock.source);
        }
        m_incr.reset(TDC_INCR::create_tdc_incr(m_netlist.get(), &graph(), &m_facade));
    }

    TDB_NODE* node(CDB_ATOM_OTERM* oterm) { return graph().get_tdb_node_from_oterm(oterm); }
    TDB_NODE* node(CDB_ATOM_ITERM* iterm) { return graph().get_tdb_node_from_iterm(iterm); }
    static CDB_ATOM_ITERM* input(CDB_ATOM_NODE* atom, int port) {
        return atom->get_input_term_by_type(DB_INPUT_PORT_TYPE(port));
    }
    // The slack in the pair of one clock with itself, or in another pair; INT_MAX when there is none.
    template <class TERM>
    int slack(TERM* term, int launch = 0, int latch = 0) {
        const TDC_WNS_MAP values = m_incr->get_node_domain_values(node(term), true);
        // The third field of the key repeats the launch clock and the last is -1, so slack(term,
        // 0, 1) looks for {0, 1, 0, -1}.
        const auto found = values.find({launch, latch, launch, -1});
        return found == values.end() ? INT_MAX : found->second.slack;
    }

private:
    struct CLOCK {
        std::string name;
        int period;
        // Not owned; it belongs to a pin of the netlist.
        CDB_ATOM_OTERM* source;
    };

    CDB_ATOM_NODE* create(int type, const std::string& name) {
        return m_netlist->create_atom(type, m_facade.get_namespace()->get_name(name));
    }

    // Declared first because the utility is built from its namespace; members are destroyed in
    // reverse, so it also goes after the utility and the netlist.
    CMP_FACADE m_facade;
    std::unique_ptr<CDB_ATOM_NETLIST> m_netlist;
    std::unique_ptr<AMM_ATOM_MOD_UTILITY> m_utility;
    std::unique_ptr<TDC_INCR> m_incr;
    std::vector<CLOCK> m_clocks;
};
