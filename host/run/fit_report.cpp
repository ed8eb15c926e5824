/*
 * Measures the timing and cell use of a design and prints them as tables. measure_timing reduces
 * the slacks of the end points to a worst and a total figure for each clock; measure_fit adds cell
 * counts to them, and print_comparison sets two such results side by side. print_device_use stands
 * apart: it also reads the device and the LAB manager, so the design must have its fitter and its
 * LABs by then. Times stay in picoseconds until they are printed.
 */
#include "host/run/fit_report.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <map>

#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/fitter_labmgr.h"
#include "host/samples/atom_design.h"
#include "host/timing/tdc.h"

std::vector<CLOCK_TIMING> measure_timing(ATOM_DESIGN& design) {
    const std::unique_ptr<TDC_INCR> timing(TDC_INCR::create_tdc_incr(
        design.netlist(), tdc_get_accessories()->get_tdb_netlist(), design.facade()));
    std::vector<TDB_NODE*> end_points;
    timing->get_timing_endpoints(end_points);

    TDC_CLOCK_UTIL* clock_util = tdc_get_clock_util();
    std::vector<CLOCK_TIMING> clocks;  // by id
    // Filled in the order of get_clocks but read as clocks[id] below, so that order must be the
    // order of the ids, from 0. INT_MAX marks a clock that no path has reached yet.
    for (const TDC_CLOCK_INFO& clock : clock_util->get_clocks(false))
        clocks.push_back({clock.name, clock_util->get_clock_period(clock.id), INT_MAX, 0});
    for (TDB_NODE* end_point : end_points) {
        std::map<int, int> slacks;  // by latching clock: the worst over all launching ones
        for (const auto& [domain, values] : timing->get_node_domain_values(end_point, false)) {
            // Slacks of -300 and -120 from two launching clocks leave -300 here, so the end point
            // adds to the latching clock's tns once, not once for each launching clock.
            const auto [slack, is_new] = slacks.emplace(domain.id2, values.slack);
            if (!is_new) slack->second = std::min(slack->second, values.slack);
        }
        for (const auto& [id, slack] : slacks) {
            CLOCK_TIMING& clock = clocks[id];
            clock.wns = std::min(clock.wns, slack);
            clock.tns += std::min(slack, 0);
        }
    }
    // Only now can clocks be dropped: removing one moves those behind it, and clocks[id] would
    // then find the wrong one.
    std::erase_if(clocks, [](const CLOCK_TIMING& clock) { return clock.wns == INT_MAX; });
    return clocks;
}

void print_device_use(ATOM_DESIGN& design) {
    const FITCC_DEVICE* device = FITCC_ENV::s_env->get_device();
    std::map<int, int> sites;  // by location type
    for (int x = 0; x < device->get_nx(); ++x)
        for (int y = 0; y < device->get_ny(); ++y) ++sites[device->get_physical_location_type(x, y, 0)];

    int luts = 0, registers = 0, lutrams = 0, rams = 0, dsps = 0, pins = 0;
    for (const CDB_ATOM_NODE* atom : design.netlist()->nodes(CDB_TRAVERSE::FLAT)) {
        luts += atom->is_lcell_comb();
        registers += atom->is_ff();
        lutrams += atom->is_lutram();
        rams += atom->is_ram();
        dsps += atom->is_mac();
        pins += atom->is_pin();
    }
    FITTER_LABMGR* lab_mgr = design.fitter()->get_lab_mgr();
    const int labs = lab_mgr->num_labs();
    int used_labs = 0;
    for (int lab = 0; lab < labs; ++lab) {
        const std::vector<CDB_ATOM_NODE*>& slots = lab_mgr->get_lab_slots(lab);
        // A LAB counts as used as soon as one of its slots holds an atom.
        used_labs += std::any_of(slots.begin(), slots.end(), [](const CDB_ATOM_NODE* atom) { return atom; });
    }

    const int luts_per_lab = 2 * LBLK_ALES_PER_LAB;
    const int registers_per_lab = 4 * LBLK_ALES_PER_LAB;
    const struct {
        const char* name;
        int used;
        int available;
    } rows[] = {
        {"LABs", used_labs, labs},
        {"Lookup tables", luts, labs * luts_per_lab},
        {"Registers", registers, labs * registers_per_lab},
        {"LUTRAM cells", lutrams, sites[DEV_LOCATION_LUTRAM_LAB] * luts_per_lab},
        {"RAM blocks", rams, sites[DEV_LOCATION_RAM]},
        {"DSP blocks", dsps, sites[DEV_LOCATION_DSP]},
    };
    std::printf("\n%-24s %10s %10s\n", "Device use", "used", "available");
    // A location type that the device lacks gives 0 available through sites[], so the divisor is
    // kept at 1 or more. The percentage is cut, not rounded: 199 of 200 shows as 99.
    for (const auto& row : rows)
        std::printf("  %-22s %10d %10d %4d %%\n", row.name, row.used, row.available,
                    int(100.0 * row.used / std::max(row.available, 1)));
    std::printf("  %-22s %10d\n", "Pins", pins);
}

FIT_RESULT measure_fit(ATOM_DESIGN& design) {
    FIT_RESULT result = {measure_timing(design), 0, 0};
    // The same tests as in print_device_use, so that both tables count lookup tables and registers
    // alike.
    for (const CDB_ATOM_NODE* atom : design.netlist()->nodes(CDB_TRAVERSE::FLAT)) {
        result.luts += atom->is_lcell_comb();
        result.registers += atom->is_ff();
    }
    return result;
}

void print_comparison(const FIT_RESULT& before, const FIT_RESULT& after) {
    std::printf("\n%-16s %18s %18s %22s\n", "", "frequency (MHz)", "WNS (ns)", "TNS (ns)");
    std::printf("%-16s %9s %8s %9s %8s %11s %10s %9s\n", "Clock", "before", "after", "before", "after",
                "before", "after", "gain");
    for (const CLOCK_TIMING& was : before.clocks) {
        // Matched by name, since a clock's place can differ between the lists when one of them
        // lost a clock without paths. A clock that only one side has gets no row.
        const auto is = std::ranges::find(after.clocks, was.name, &CLOCK_TIMING::name);
        if (is == after.clocks.end()) continue;
        // With a period of 5000 and a worst slack that goes from 0 to 1000, the frequency goes
        // from 200 to 250 MHz and the gain is +25.0 %.
        std::printf("  %-14s %9.1f %8.1f %9.3f %8.3f %11.3f %10.3f %+7.1f %%\n", was.name.c_str(),
                    was.get_megahertz(), is->get_megahertz(), was.wns / 1000.0, is->wns / 1000.0,
                    double(was.tns) / 1000.0, double(is->tns) / 1000.0,
                    100 * (is->get_megahertz() / was.get_megahertz() - 1));
    }
    std::printf("\n%-16s %9s %8s\n", "Cells", "before", "after");
    std::printf("  %-14s %9d %8d\n", "Lookup tables", before.luts, after.luts);
    std::printf("  %-14s %9d %8d\n", "Registers", before.registers, after.registers);
}
