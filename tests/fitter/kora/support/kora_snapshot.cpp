/*
 * Records the state of the engine's design as named texts, and lists how two such records differ.
 * take_snapshot needs live KORA_DESIGN and KORA_AMU objects; it notes the worst slacks, then hands
 * each atom that is not deleted to describe_atom, which adds facts on its inputs, outputs and
 * delays. Names are built from atom ids, so two snapshots are comparable only while the ids stay
 * the same. compare_snapshots works on the texts alone.
 */
#include "tests/fitter/kora/support/kora_snapshot.h"

#include <algorithm>
#include <sstream>

#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/common/gen.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/timing/pti.h"
#include "ktl/ktl_enum_type.h"

namespace {

// Puts a blank after each value, the last one too: join(3, -1) gives "3 -1 ". That blank separates
// the value from the word "now" in compare_snapshots.
template <typename... VALUES>
std::string join(const VALUES&... values) {
    std::ostringstream text;
    ((text << values << ' '), ...);
    return text.str();
}

std::string describe_link(const CDB_ATOM_ITERM* iterm) {
    // Constants are answered before the driver is looked up, so the text for them names no atom or
    // port.
    if (iterm->is_vcc_or_gnd()) return iterm->is_logical_vcc() ? "VCC" : "GND";
    const CDB_ATOM_OTERM* driver = iterm->get_source(CDB_TRAVERSE::LOCAL);
    return join("atom", driver->get_my_node()->get_id(), "port", driver->get_port_type(),
                driver->get_port_index(), "inverted", iterm->is_inverted(), "global",
                iterm->get_global_type(), "boundary port", iterm->get_boundary_port_id());
}

std::string describe_symbols(CDB_ATOM_NODE* atom) {
    KORA_LABMGR_INTERFACE* lab_mgr = KORA_DESIGN::Get()->m_lab_mgr;
    if (!lab_mgr->lut_is_slm(atom)) return "none";
    std::vector<KSYM> symbols;
    // The symbols are read by taking them from the atom, so they have to be put back at once, or
    // the snapshot itself would change the design it describes.
    lab_mgr->take_slm_data(atom, &symbols);
    lab_mgr->restore_slm_data(atom, symbols);
    std::string text;
    for (const KSYM& symbol : symbols) text += join(symbol.get_text());
    return text;
}

void describe_delays(const TDB_NODE* node, std::string name, KORA_SNAPSHOT& facts) {
    for (TDB_EDGE_ITER i = node->begin_fanin(); i; ++i) {
        const TDB_NODE* source = (*i)->get_src_node();
        // Skips edges that start at an unconnected input. Sources without an input terminal are
        // kept.
        if (source->get_iterm() && !source->get_iterm()->is_connected()) continue;
        int d[4];
        (*i)->get_4_delays(d[0], d[1], d[2], d[3]);
        // The source's name is part of the key, so a change of source shows as one fact missing
        // and another one new, not as a changed delay.
        facts[name + " delays from " + source->get_string_name(0)] = join(d[0], d[1], d[2], d[3]);
    }
}

void describe_input(CDB_ATOM_ITERM* iterm, const std::string& atom, const TDC_WNS_MAP& wns,
                    KORA_SNAPSHOT& facts) {
    // An unconnected input leaves no facts at all, so connecting or disconnecting it shows up as
    // "missing" on one side.
    if (!iterm->is_connected()) return;
    const KORA_TDB_API* timing = KORA_DESIGN::Get()->m_tdb_api;
    const std::string name = atom + " input " + std::to_string(iterm->get_port_type()) + "[" +
                             std::to_string(iterm->get_port_index()) + "]";
    facts[name + " link"] = describe_link(iterm);
    facts[name + " pin"] = join(PTI_DEM_MISC::get_saved_pin_rotation(iterm));
    facts[name + " mark"] = join(KORA_DESIGN::Get()->has_a2c_metadata(iterm));
    TDB_NODE* node = timing->get_tdb_node_from_iterm(iterm);
    // Link, pin and mark are already noted here, so an input without a timing node is still
    // compared on those.
    if (!node) return;
    facts[name + " slack and margin"] =
        join(timing->get_min_slack(iterm), timing->get_min_margin(iterm, wns));
    facts[name + " delta"] = join(timing->get_annotation_delta(node, false));
    describe_delays(node, name, facts);
}

// A register keeps its clock while it waits for its deletion.
bool is_used(const CDB_ATOM_OTERM* oterm) {
    // Loads that wait for deletion do not count, and an output without loads is unused. Such
    // outputs get no slack or delay facts, so leftovers of a deleted cell make no difference
    // between snapshots.
    return std::ranges::any_of(oterm->fanout(CDB_TRAVERSE::LOCAL), [](const CDB_ATOM_ITERM* load) {
        return !KORA_AMU::Get()->is_deleted_node(load->get_my_node());
    });
}

void describe_atom(CDB_ATOM_NODE* atom, const TDC_WNS_MAP& wns, KORA_SNAPSHOT& facts) {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    const std::string name = "atom " + std::to_string(atom->get_id());
    facts[name + " mask"] = join(atom->get_lutmask());
    facts[name + " place"] = join(atom->get_x(), atom->get_y(), atom->get_location_index());
    int ale = -1, frag = -1;
    const int lab = design->GetAtomClusterID(atom, &ale, &frag);
    facts[name + " slot"] = join(lab, ale, frag);
    facts[name + " symbols"] = describe_symbols(atom);
    if (atom->is_ff()) facts[name + " pulse width"] = join(KORA_DESIGN::get_pulse_width(atom).get());
    for (CDB_ATOM_ITERM* iterm : atom->iterms()) describe_input(iterm, name, wns, facts);
    for (CDB_ATOM_OTERM* oterm : atom->oterms()) {
        if (!is_used(oterm)) continue;
        const std::string output = name + " output " + std::to_string(oterm->get_port_type()) + "[" +
                                   std::to_string(oterm->get_port_index()) + "]";
        const KORA_TDB_API* timing = design->m_tdb_api;
        facts[output + " slack"] = join(timing->get_min_slack(oterm));
        if (const TDB_NODE* node = timing->get_tdb_node_from_oterm(oterm))
            describe_delays(node, output, facts);
    }
}

}  // namespace

KORA_SNAPSHOT take_snapshot() {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    KORA_SNAPSHOT facts;
    // Taken once and passed down, so that all margins of a snapshot are measured against the same
    // worst slacks.
    const TDC_WNS_MAP wns = design->m_tdb_api->get_wns_map();
    for (const auto& [domain, values] : wns) {
        // Both ids of the domain go into the key: ids 1 and 2 give "worst slack 1 2 ".
        facts[join("worst slack", domain.id1, domain.id2)] = join(values.slack);
    }
    for (CDB_ATOM_NODE* atom : design->m_atom_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (!KORA_AMU::Get()->is_deleted_node(atom)) describe_atom(atom, wns, facts);
    }
    return facts;
}

// Answers "" when both hold the same facts. If a fact went from "1 " to "2 ", its line reads "was
// 1 now 2".
std::string compare_snapshots(const KORA_SNAPSHOT& expected, const KORA_SNAPSHOT& actual) {
    std::vector<std::string> differences;
    const auto note = [&](const std::string& name, const std::string& was, const std::string& is) {
        differences.push_back("\n  " + name + ": was " + was + "now " + is);
    };
    for (const auto& [name, value] : expected) {
        const auto found = actual.find(name);
        if (found == actual.end()) {
            note(name, value, "missing");
        } else if (found->second != value) {
            note(name, value, found->second);
        }
    }
    // The first walk has covered changed and lost facts, so this one adds only names that are new.
    // Here "missing " stands in the place of the old value and needs its own blank before "now".
    for (const auto& [name, value] : actual) {
        if (!expected.count(name)) note(name, "missing ", value);
    }
    // Slacks differ because something else does.
    std::ranges::stable_partition(
        differences, [](const std::string& text) { return text.find("slack") == std::string::npos; });
    // The cut comes after the partition, so slack lines are the first to be dropped: of 11
    // differences, eight are shown, followed by "and 3 more".
    constexpr size_t SHOWN = 8;
    std::string text;
    for (size_t i = 0; i < differences.size() && i < SHOWN; ++i) text += differences[i];
    if (differences.size() > SHOWN) text += "\n  and " + std::to_string(differences.size() - SHOWN) + " more";
    return text;
}
