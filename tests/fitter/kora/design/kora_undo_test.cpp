// Random edits, with markers taken, visited and freed in any order, across branches: at each marker
// everything must be as it was when the marker was taken.
#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "host/atoms/cga.h"
#include "host/common/cfg.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "tests/fitter/kora/design/kora_session.h"
#include "tests/fitter/kora/design/kora_snapshot.h"

namespace {

constexpr int ATOMS = 150;
constexpr int STEPS = 250;
constexpr unsigned SEEDS = 4;

class RANDOM_EDITS {
public:
    RANDOM_EDITS(KORA_SESSION& session, unsigned seed) : m_session(session), m_random(seed) {
        m_edits = {
            {"relink an input", [this] { return relink_input(); }},
            {"disconnect and delete an input", [this] { return delete_input(); }},
            {"give loads another source", [this] { return change_source(); }},
            {"move all loads", [this] { return move_all_loads(); }},
            {"duplicate a driver", [this] { return duplicate(); }},
            {"create a lookup table", [this] { return create_lut(); }},
            {"create a register", [this] { return create_register(); }},
            {"delete an atom", [this] { return delete_atom(); }},
            {"change a mask", [this] { return change_mask(); }},
            {"change a pulse width", [this] { return change_pulse_width(); }},
            {"invert an input", [this] { return invert_input(); }},
            {"rotate a pin", [this] { return rotate_pin(); }},
            {"move a cell", [this] { return move_cell(); }},
            {"set a cell delay", [this] { return set_cell_delay(); }},
        };
    }

    // Makes one edit that is possible now, and says which.
    std::string edit() {
        for (;;) {
            const auto& [name, make_edit] = m_edits[below(m_edits.size())];
            if (make_edit()) return name;
        }
    }

    size_t below(size_t count) { return m_random() % count; }

private:
    KORA_AMU* amu() { return m_session.amu(); }

    std::vector<CDB_ATOM_NODE*> atoms(const std::function<bool(CDB_ATOM_NODE*)>& is_wanted) {
        std::vector<CDB_ATOM_NODE*> found;
        for (CDB_ATOM_NODE* atom : m_session.design()->m_atom_netlist->nodes(CDB_TRAVERSE::LOCAL)) {
            if (!amu()->is_deleted_node(atom) && is_wanted(atom)) found.push_back(atom);
        }
        return found;
    }

    CDB_ATOM_NODE* any(const std::function<bool(CDB_ATOM_NODE*)>& is_wanted) {
        const std::vector<CDB_ATOM_NODE*> found = atoms(is_wanted);
        return found.empty() ? nullptr : found[below(found.size())];
    }

    static bool is_plain_lut(const CDB_ATOM_NODE* atom) {
        return atom->is_lcell_comb() && !KORA_DESIGN::is_in_arithmetic_mode(atom) &&
               !KORA_DESIGN::is_in_extended_mode(atom);
    }
    static bool is_ff(const CDB_ATOM_NODE* atom) { return atom->is_ff(); }
    static bool is_cell(const CDB_ATOM_NODE* atom) { return is_plain_lut(atom) || atom->is_ff(); }

    CDB_ATOM_OTERM* any_register_output() {
        CDB_ATOM_NODE* ff = any(is_ff);
        return ff ? ff->get_output_term_by_type(DB_REG_OUT) : nullptr;
    }

    // A data input of a lookup table or register, driven or open.
    CDB_ATOM_ITERM* any_data_input(bool is_driven) {
        CDB_ATOM_NODE* atom = any(is_cell);
        std::vector<CDB_ATOM_ITERM*> found;
        for (CDB_ATOM_ITERM* iterm : atom->iterms()) {
            const int port = iterm->get_port_type();
            const bool is_data = atom->is_ff() ? port == DB_DATAIN : port >= DB_DATAA && port <= DB_DATAF;
            if (is_data && (iterm->get_source(CDB_TRAVERSE::LOCAL) != nullptr) == is_driven)
                found.push_back(iterm);
        }
        return found.empty() ? nullptr : found[below(found.size())];
    }

    bool relink_input() {
        CDB_ATOM_ITERM* iterm = any_data_input(below(2));
        CDB_ATOM_OTERM* driver = any_register_output();  // a register's output closes no loop
        if (!iterm) return false;
        amu()->disconnect_iterm(iterm, nullptr, false);
        KORA_AMU_CONNECTION link;
        link.driver = driver;
        link.iterm = iterm;
        amu()->connect_iterm(&link, true);
        return true;
    }

    bool delete_input() {
        CDB_ATOM_ITERM* iterm = any_data_input(true);
        if (!iterm || !iterm->get_my_node()->is_lcell_comb()) return false;
        amu()->disconnect_iterm(iterm, nullptr, true);
        return true;
    }

    std::vector<CDB_ATOM_ITERM*> some_data_loads(CDB_ATOM_OTERM* driver) {
        std::vector<CDB_ATOM_ITERM*> loads;
        for (CDB_ATOM_ITERM* load : driver->fanout(CDB_TRAVERSE::LOCAL)) {
            if (is_cell(load->get_my_node()) && !load->is_used_as(DB_CLOCK) && below(2))
                loads.push_back(load);
        }
        return loads;
    }

    bool change_source() {
        CDB_ATOM_OTERM* from = any_register_output();
        CDB_ATOM_OTERM* to = any_register_output();
        const std::vector<CDB_ATOM_ITERM*> loads = some_data_loads(from);
        if (from == to || loads.empty()) return false;
        amu()->change_iterms_source(loads, to);
        return true;
    }

    bool move_all_loads() {
        CDB_ATOM_OTERM* from = any_register_output();
        CDB_ATOM_OTERM* to = any_register_output();
        if (from == to) return false;
        for (CDB_ATOM_ITERM* load : from->fanout(CDB_TRAVERSE::LOCAL)) {
            if (load->get_global_type() != 0) return false;
        }
        amu()->move_all_loads(from, to);
        return true;
    }

    bool duplicate() {
        CDB_ATOM_NODE* atom = any(is_cell);
        CDB_ATOM_OTERM* driver = atom->get_own_oterm();
        CDB_ATOM_OTERM* copy = amu()->dup_oterm(driver, some_data_loads(driver));
        if (!copy) return false;
        place(copy->get_my_node());
        return true;
    }

    // A new lookup table gets two inputs and takes over a load.
    bool create_lut() {
        CDB_LUTMASK mask;
        mask.set_equation("A & !B", true);
        CDB_ATOM_NODE* lut = amu()->create_comb_node(any(is_cell), "NEW", mask);
        place(lut);
        for (const DB_INPUT_PORT_TYPE port : {DB_DATAA, DB_DATAB}) {
            KORA_AMU_CONNECTION link;
            link.driver = any_register_output();
            link.iterm = lut->get_input_term_by_type(port);
            amu()->connect_iterm(&link, true);
        }
        give_load_to(lut->get_output_term_by_type(DB_COMB_OUT));
        return true;
    }

    bool create_register() {
        CDB_ATOM_NODE* tmpl = any(is_ff);
        CDB_ATOM_NODE* ff =
            below(2) ? amu()->create_ff_node(tmpl, "NEW")
                     : amu()->create_ff_node(tmpl, tmpl->get_input_term_by_type(DB_CLOCK),
                                             tmpl->get_input_term_by_type(DB_ENA),
                                             tmpl->get_input_term_by_type(DB_ACLR), nullptr, "NEW");
        place(ff);
        KORA_AMU_CONNECTION link;
        link.driver = any_register_output();
        link.iterm = ff->get_input_term_by_type(DB_DATAIN);
        amu()->connect_iterm(&link, true);
        give_load_to(ff->get_output_term_by_type(DB_REG_OUT));
        return true;
    }

    void give_load_to(CDB_ATOM_OTERM* driver) {
        CDB_ATOM_ITERM* load = any_data_input(false);
        if (!load || load->get_my_node() == driver->get_my_node() || !load->get_my_node()->is_ff()) return;
        KORA_AMU_CONNECTION link;
        link.set(driver, nullptr);
        link.iterm = load;
        amu()->connect_iterm(&link, true);
    }

    bool delete_atom() {
        CDB_ATOM_NODE* atom = any([](CDB_ATOM_NODE* a) { return is_cell(a) && !a->has_fanout(); });
        if (!atom) return false;
        amu()->delete_node(atom);
        return true;
    }

    bool change_mask() {
        amu()->set_lutmask(any(is_plain_lut), m_random());
        return true;
    }

    bool change_pulse_width() {
        amu()->set_enum_data(any(is_ff), CGA_FF_PULSE_WIDTH, int(2 + below(2)));
        return true;
    }

    bool invert_input() {
        CDB_ATOM_ITERM* enable = any(is_ff)->get_input_term_by_type(DB_ENA);
        if (!enable || !enable->get_source(CDB_TRAVERSE::LOCAL)) return false;
        amu()->invert_iterm(enable);
        return true;
    }

    bool rotate_pin() {
        CDB_ATOM_ITERM* iterm = any_data_input(true);
        if (!iterm || !is_plain_lut(iterm->get_my_node())) return false;
        return amu()->set_iport(iterm, DB_INPUT_PORT_TYPE(DB_DATAA + below(6)));
    }

    bool move_cell() {
        place(any(is_cell));
        return true;
    }

    bool set_cell_delay() {
        CDB_ATOM_ITERM* iterm = any_data_input(true);
        if (!iterm || !iterm->get_my_node()->is_lcell_comb()) return false;
        TDB_NODE* node = m_session.timing()->get_tdb_node_from_iterm(iterm);
        TDB_EDGE* edge = node ? m_session.timing()->get_fwd_cell_edge(node) : nullptr;
        if (!edge) return false;
        KORA_TDB_CELL_DELAY delays;
        for (int& delay : delays.delay) delay = int(50 + below(400));
        amu()->annotate_cell_edge(edge, delays);
        return true;
    }

    // Delays are estimated anew after the move, and after its undo.
    void place(CDB_ATOM_NODE* atom) {
        amu()->annotate_atom(atom, true, true, true);
        const KORA_LABMGR_INTERFACE* lab_mgr = m_session.design()->m_lab_mgr;
        if (lab_mgr->is_loaded()) {
            put_into_free_slot(atom);
        } else {
            amu()->set_ble_location(atom, int(1 + below(10)), int(1 + below(10)));
        }
        amu()->annotate_atom(atom, true, true, false);
    }

    void put_into_free_slot(CDB_ATOM_NODE* atom) {
        KORA_LABMGR_INTERFACE* lab_mgr = m_session.design()->m_lab_mgr;
        static const int lut_frags[] = {0, 3};
        static const int ff_frags[] = {1, 2, 4, 5};
        for (;;) {
            const int lab = int(below(lab_mgr->num_labs()));
            const int ale = int(below(10));
            const int frag = atom->is_ff() ? ff_frags[below(4)] : lut_frags[below(2)];
            if (lab_mgr->get_lab_slots(lab)[ale * 6 + frag]) continue;
            int x = 0, y = 0;
            m_session.design()->get_lab_location(lab, &x, &y);
            const bool is_in_lab = m_session.design()->GetAtomClusterID(atom, nullptr, nullptr) != -1;
            if (is_in_lab && atom->get_x() >= 0 && below(2)) {
                amu()->move_to_lab(atom, lab, ale, frag);
            } else {
                amu()->set_location(atom, lab, float(x), float(y), false);
                amu()->add_atom_to_lab(atom, lab, ale, frag);
            }
            return;
        }
    }

    KORA_SESSION& m_session;
    std::mt19937 m_random;
    std::vector<std::pair<std::string, std::function<bool()>>> m_edits;
};

struct MARK {
    KORA_CTREE_MARKER* marker;
    int step;
    KORA_SNAPSHOT snapshot;
};

// The markers that live; freed at the end, also when the test stops at a difference.
struct MARKS : std::vector<MARK> {
    ~MARKS() { free_all(); }
    void free_all() {
        for (const MARK& mark : *this) KORA_AMU::Get()->ctree()->free_marker(mark.marker);
        clear();
    }
};

struct CASE {
    const char* name;
    DEV_FAMILY_ENUM family;
    KORA_STRATEGY_TYPE stage;
    bool taint;
};

class KORA_UNDO : public testing::TestWithParam<CASE> {};

TEST_P(KORA_UNDO, markers_bring_back_everything) {
    cfg_set_value("kora_use_tdc_taint", GetParam().taint ? "on" : "");
    for (unsigned seed = 1; seed <= SEEDS; ++seed) {
        ATOM_DESIGN design(GetParam().family);
        make_atom_sample(design, ATOMS, seed);
        design.begin_stage(GetParam().stage);
        KORA_SESSION session(GetParam().stage);
        RANDOM_EDITS edits(session, seed);
        KORA_CTREE* ctree = session.amu()->ctree();
        MARKS marks;
        std::string history;
        const auto take_mark = [&](int step) {
            marks.push_back({ctree->get_marker(), step, take_snapshot()});
        };
        const auto note = [&](int step, const std::string& what) {
            history += "\n" + std::to_string(step) + " " + what;
        };
        take_mark(0);
        for (int step = 1; step <= STEPS; ++step) {
            const size_t choice = edits.below(10);
            if (choice == 0 && marks.size() < 6) {
                take_mark(step);
                note(step, "take marker");
            } else if (choice == 1) {
                const MARK& mark = marks[edits.below(marks.size())];
                note(step, "go to the marker of step " + std::to_string(mark.step));
                ctree->goto_marker(mark.marker);
                const std::string difference = compare_snapshots(mark.snapshot, take_snapshot());
                ASSERT_EQ(difference, "") << "seed " << seed << ", steps:" << history;
                ASSERT_TRUE(session.timing()->check_slack()) << "seed " << seed << ", steps:" << history;
            } else if (choice == 2 && marks.size() > 1) {
                const size_t index = edits.below(marks.size());
                note(step, "free the marker of step " + std::to_string(marks[index].step));
                ctree->free_marker(marks[index].marker);
                marks.erase(marks.begin() + index);
            } else {
                note(step, edits.edit());
            }
        }
        const KORA_SNAPSHOT last = take_snapshot();
        marks.free_all();
        EXPECT_TRUE(ctree->is_empty());
        ASSERT_EQ(compare_snapshots(last, take_snapshot()), "")
            << "after the last marker was freed, seed " << seed;
    }
}

INSTANTIATE_TEST_SUITE_P(
    STAGES, KORA_UNDO,
    testing::Values(CASE{"zandor_before_labs", DEV_FAMILY_ZANDOR, KORA_POST_APL_BLE, false},
                    CASE{"zandor_in_labs", DEV_FAMILY_ZANDOR, KORA_POST_QUENCH, false},
                    CASE{"kelvo_before_labs", DEV_FAMILY_KELVO, KORA_POST_APL_BLE, false},
                    CASE{"morpa_in_labs", DEV_FAMILY_MORPA, KORA_POST_QUENCH, false},
                    CASE{"zandor_before_labs_taint", DEV_FAMILY_ZANDOR, KORA_POST_APL_BLE, true},
                    CASE{"morpa_in_labs_taint", DEV_FAMILY_MORPA, KORA_POST_QUENCH, true}),
    [](const testing::TestParamInfo<CASE>& info) { return std::string(info.param.name); });

}  // namespace
