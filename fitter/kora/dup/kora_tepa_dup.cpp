// The flow of register placement and duplication.
#include "fitter/kora/h/kora_tepa_dup.h"

#include <algorithm>

#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_convex_hull.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_tdb_api.h"

namespace {

constexpr int ROUNDS_OF_EACH_KIND = 3;  // for ordinary registers, then for those of pipelines

FUTIL_CONVEX_HULL make_hull() {
    const float y_delay = float(cfg_get_double_value("convex_hull_y_delay", KORA_HULL_Y_DELAY));
    const float x_delay = float(cfg_get_double_value("convex_hull_x_delay", KORA_HULL_X_DELAY));
    return FUTIL_CONVEX_HULL(x_delay, y_delay);
}

}  // namespace

// m_tdb and m_netlist are read through m_design, so the class must declare m_design before them:
// members are initialized in order of declaration, not in the order written here.
KORA_TEPA_DUP::KORA_TEPA_DUP(KORA_STRATEGY* strategy, TDC_INCR_WNS_DOMAIN domain)
    : KORA_ALGORITHM_BASE("Flow TEPA Duplication", strategy, domain),
      m_design(KORA_DESIGN::Get()),
      m_amu(KORA_AMU::Get()),
      m_tdb(m_design->m_tdb_api),
      m_netlist(m_design->m_atom_netlist),
      m_convex_hull(make_hull()) {
    m_settings.show();
}

int KORA_TEPA_DUP::type() const {
    return KORA_ALGORITHM_PLACEMENT;
}

// Placement comes first so that loads are grouped from settled positions, and again after
// duplication because the copies have changed what each register drives. Repacking and remerging
// come last, on the final set of registers. The answer is 1 whether or not the flow is enabled.
int KORA_TEPA_DUP::Run() {
    if (!m_settings.enabled) return 1;
    if (m_settings.dump) m_dump_file.open("tepa_dup.dmp");
    m_tdb->update_timing_graph();

    report("Before TEPA_PRE_PLACE");
    place_flops();
    report("After TEPA_PRE_PLACE");

    report("Before TEPA_DUP");
    // Counted before any copy exists, so the percentages printed at the end relate to the original
    // registers.
    take_census_and_round();
    duplicate_registers();
    report("After TEPA_DUP");

    place_flops();
    report("After TEPA_POST_PLACE");

    repack_flops();
    remerge_flops();
    report("After TEPA_REPACK");

    print_statistics();
    m_dump_file.close();
    return 1;
}

void KORA_TEPA_DUP::take_census_and_round() {
    m_total_registers = m_fanout_registers = 0;
    for (CDB_ATOM_NODE* atom : m_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        // init_pipeline_registers_vec() takes a set mark to mean a register that feeds another, so
        // none may be left over from before.
        atom->clear_flags(HANDLED);
        m_total_registers += atom->is_ff();
        m_tepa_registers += KORA_DESIGN::is_tepa_reg(atom);
        m_fanout_registers += is_fanout_ff(atom);
        // Looks like a move to the same place, but get_location() answers in whole grid steps, so
        // this puts the register on the grid.
        if (!dont_move_flop(atom)) move_flop(atom, get_location(atom));
    }
}

// A pipeline is split from its end, after all else: the copies of one stage are the loads of the one before.
void KORA_TEPA_DUP::duplicate_registers() {
    // Working storage that the calls below refill for each register, kept here so that it can be
    // reused.
    GROUPS groups;
    INFOS infos;
    init_pipeline_registers_vec();
    for (int round = 0; round < ROUNDS_OF_EACH_KIND; ++round) {
        m_dump_file.printf("\nTEPA_DUP Round = %d\n", round);
        // A round that splits nothing ends the ordinary rounds early. The pipeline rounds below
        // have no such exit, so all three run, numbered 3 to 5.
        if (!duplicate_all_registers_as_necessary(groups, infos)) break;
    }
    // The marks come off only now, as the rounds above are meant for ordinary registers.
    for (CDB_ATOM_NODE* ff : m_pipeline_registers) ff->clear_flags(HANDLED);
    for (int round = ROUNDS_OF_EACH_KIND; round < 2 * ROUNDS_OF_EACH_KIND; ++round) {
        m_dump_file.printf("\nTEPA_DUP Round = %d\n", round);
        // duplicate_all_registers_as_necessary() sets this limit itself; these rounds call the
        // step for single registers and must set it on their own.
        get_netlist_slack_limit(m_settings.duplicate_margin);
        for (CDB_ATOM_NODE* ff : m_pipeline_registers) {
            if (is_fanout_ff(ff)) duplicate_register_as_necessary(groups, ff, infos);
        }
    }
    m_pipeline_registers.clear();
    // One more sweep over the whole netlist, since the copies made in the pipelines are new loads
    // for whatever feeds them.
    duplicate_all_registers_as_necessary(groups, infos);
    // Removes the marks that duplicate_register() put on the originals and their copies.
    for (CDB_ATOM_NODE* atom : m_netlist->nodes(CDB_TRAVERSE::FLAT)) atom->clear_flags(HANDLED);
}

// Leaves exactly these registers marked as handled.
void KORA_TEPA_DUP::init_pipeline_registers_vec() {
    // Marks each register that is the timed source of another. In a chain A, B, C, D where D feeds
    // no register, the first three are marked and D is not.
    for (const CDB_ATOM_NODE* atom : m_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (!atom->is_ff()) continue;
        for (const CDB_ATOM_ITERM* input : atom->iterms()) {
            CDB_ATOM_NODE* source = get_timed_source(input);
            if (source && source->is_ff()) source->set_flags(HANDLED);
        }
    }
    std::vector<CDB_ATOM_NODE*>& found = m_pipeline_registers;
    found.clear();
    // Taking the mark off on the way in means that a register is gathered once, which also ends
    // the walk around a loop of registers.
    const auto gather = [&found](CDB_ATOM_NODE* atom) {
        if (!atom->test_flags(HANDLED)) return;
        atom->clear_flags(HANDLED);
        found.push_back(atom);
    };
    for (CDB_ATOM_NODE* seed : m_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        const size_t begin = found.size();
        gather(seed);
        // An index, with the size read anew each time, because gather() appends to the vector
        // during the walk.
        for (size_t i = begin; i < found.size(); ++i) {
            for (const CDB_ATOM_ITERM* load : get_loads(found[i], CDB_TRAVERSE::FLAT))
                gather(load->get_my_node());
        }
        // Only this seed's part is turned round. Seed A gathers A, B, C and leaves C, B, A. If B
        // is the seed first, it leaves C, B, and A is appended later, so the result is the same.
        std::reverse(found.begin() + begin, found.end());
    }
    // Gathering used up the marks, so they are set again for the rounds of ordinary registers.
    for (CDB_ATOM_NODE* ff : found) ff->set_flags(HANDLED);
}

void KORA_TEPA_DUP::report(const char* label) {
    m_tdb->show_fmax_crit_path(label);
    print_min_slack(label);
}

void KORA_TEPA_DUP::print_statistics() const {
    kora_msg_debug("TEPA_DUP: total_registers = %d", m_total_registers);
    // Without registers there is nothing to divide by.
    if (m_total_registers == 0) return;
    const auto percent = [this](int count) { return count * 100.0 / m_total_registers; };
    kora_msg_debug("TEPA_DUP: fanout_registers = %f%%", percent(m_fanout_registers));
    kora_msg_debug("TEPA_DUP: tepa_registers = %f%%", percent(m_tepa_registers));
    kora_msg_debug("TEPA_DUP: touched_registers = %f%%", percent(m_touched_registers));
    kora_msg_debug("TEPA_DUP: duplicated_registers = %f%%", percent(m_duplicated_registers));
    kora_msg_debug("TEPA_DUP: registers_unpacked = %f%%", percent(m_registers_unpacked));
    kora_msg_debug("TEPA_DUP: registers_repacked = %f%%", percent(m_registers_repacked));
    kora_msg_debug("TEPA_DUP: remerged_registers = %f%%", percent(m_remerged_registers));
    // The average needs at least one split register. It counts the original too: 10 split
    // registers with 15 copies give 2.5.
    if (m_touched_registers == 0) return;
    kora_msg_debug("TEPA_DUP: average_duplicated_fanout = %f",
                   double(m_touched_registers + m_duplicated_registers) / m_touched_registers);
}

// The values are listed as int so that switches and numbers share one format. The list is kept by
// hand, so a setting that isn't added here goes unreported.
void KORA_TEPA_DUP::SETTINGS::show() const {
    const std::pair<const char*, int> values[] = {
        {"kora_tepa_dup", enabled},
        {"kora_tepa_dup_max_k_groups", max_k_groups},
        {"kora_tepa_dup_min_separation", min_separation},
        {"kora_tepa_dup_debug_duplicate_ffs", duplicate_ffs},
        {"kora_tepa_dup_move_ffs", move_ffs},
        {"kora_tepa_dup_convex_hull_ff_placement", convex_hull_ff_placement},
        {"kora_tepa_dup_binary_ff_placement", binary_ff_placement},
        {"kora_tepa_dup_snap_to_source_location", snap_to_source_location},
        {"kora_tepa_dup_dont_duplicate_tepa_ffs", dont_duplicate_tepa_ffs},
        {"kora_tepa_dup_dont_move_tepa_ffs", dont_move_tepa_ffs},
        {"kora_tepa_dup_dont_move_packed_ffs", dont_move_packed_ffs},
        {"kora_tepa_dup_dont_duplicate_packed_ffs", dont_duplicate_packed_ffs},
        {"kora_tepa_dup_move_margin", move_margin},
        {"kora_tepa_dup_duplicate_margin", duplicate_margin},
        {"kora_tepa_dup_repack_ffs", repack_ffs},
        {"kora_tepa_dup_repack_margin", repack_margin},
        {"kora_tepa_dup_repack_slack", repack_slack},
        {"kora_tepa_dup_only_move_simple_ffs", only_move_simple_ffs},
        {"kora_tepa_dup_only_duplicate_simple_ffs", only_duplicate_simple_ffs},
        {"kora_tepa_dup_dump", dump},
    };
    for (const auto& [key, value] : values) kora_msg_debug("TEPA_DUP_INI %s = %d", key, value);
}
