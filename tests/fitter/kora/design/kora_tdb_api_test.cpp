#include "fitter/kora/h/kora_tdb_api.h"

#include <gtest/gtest.h>

#include <climits>
#include <filesystem>
#include <fstream>

#include "fitter/kora/h/amm_atom_attr.h"
#include "host/common/cfg.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "tests/fitter/kora/design/kora_session.h"

namespace {

// Following edits

struct MODE {
    const char* taint;
    const char* without_incremental;
};

// Slacks and connection delays by name, after a fixed row of edits without a question in between.
std::map<std::string, std::string> edit_and_ask(const MODE& mode, KORA_STRATEGY_TYPE stage) {
    cfg_set_value("kora_use_tdc_taint", mode.taint);
    cfg_set_value("kora_disable_incr_timing_for_taint", mode.without_incremental);
    ATOM_DESIGN design(DEV_FAMILY_MORPA);
    make_atom_sample(design, 400, 5);
    design.begin_stage(stage);
    KORA_SESSION session(stage);
    KORA_AMU* amu = session.amu();
    std::vector<CDB_ATOM_NODE*> luts, ffs;
    for (CDB_ATOM_NODE* atom : design.netlist()->nodes(CDB_TRAVERSE::LOCAL)) {
        if (atom->is_ff()) ffs.push_back(atom);
        if (atom->is_lcell_comb() && !KORA_DESIGN::is_in_arithmetic_mode(atom)) luts.push_back(atom);
    }
    session.timing()->track_changed_flops(true);
    session.timing()->reset_changed_flops();
    for (size_t i = 0; i + 3 < luts.size() && i + 3 < ffs.size(); i += 4) {
        // An input that is deleted before the graph hears of it.
        amu->disconnect_iterm(luts[i]->get_input_term_by_type(DB_DATAA), nullptr, true);
        if (stage == KORA_POST_APL_BLE) amu->set_ble_location(luts[i], 3, 4);

        CDB_ATOM_OTERM* driver = ffs[i]->get_own_oterm();
        CDB_ATOM_OTERM* copy = amu->dup_oterm(driver, {driver->get_first_fanout(CDB_TRAVERSE::LOCAL)});
        amu->set_location(copy->get_my_node(), -1, 7, 2, true);

        KORA_AMU_CONNECTION link;
        link.driver = copy;
        link.iterm = luts[i + 1]->get_input_term_by_type(DB_DATAB);
        amu->disconnect_iterm(link.iterm, nullptr, false);
        amu->connect_iterm(&link, true);

        // A copy without loads, deleted again.
        CDB_ATOM_OTERM* idle = amu->dup_oterm(ffs[i + 1]->get_own_oterm(), {});
        amu->delete_node(idle->get_my_node());
    }
    std::map<std::string, std::string> answers;
    const KORA_TDB_API::WNS_MAP map = session.timing()->get_wns_map();
    TDB_NETLIST* graph = session.timing()->m_tdb_netlist;
    for (unsigned id = 0; id < graph->get_node_count(); ++id) {
        TDB_NODE* node = graph->get_node(id);
        if (!node) continue;
        std::string& answer = answers[node->get_string_name(0)];
        answer = "margin " + std::to_string(session.timing()->get_node_min_margin(node, map, true));
        for (TDB_EDGE_ITER i = node->begin_fanin(); i; ++i) {
            answer +=
                ", " + (*i)->get_src_node()->get_string_name(0) + " " + std::to_string((*i)->get_max_delay());
        }
    }
    EXPECT_TRUE(session.timing()->check_slack());
    for (const auto& [id, atom] : *session.timing()->get_changed_flops())
        EXPECT_EQ(design.netlist()->find_atom(id), atom);
    for (const auto& [id, atom] : *session.timing()->get_changed_req_flops())
        EXPECT_EQ(design.netlist()->find_atom(id), atom);
    return answers;
}

TEST(KORA_TDB_API_TEST, edits_end_in_the_same_timing_however_they_are_followed) {
    for (const KORA_STRATEGY_TYPE stage : {KORA_POST_APL_BLE, KORA_POST_QUENCH}) {
        const auto mirrored = edit_and_ask({"off", "off"}, stage);
        for (const char* without_incremental : {"off", "on"}) {
            const auto queued = edit_and_ask({"on", without_incremental}, stage);
            for (const auto& [name, answer] : mirrored) {
                const auto found = queued.find(name);
                ASSERT_NE(found, queued.end()) << name;
                ASSERT_EQ(found->second, answer) << name << " at stage " << stage;
            }
            EXPECT_EQ(queued.size(), mirrored.size());
        }
    }
}

}  // namespace
