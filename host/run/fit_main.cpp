// Makes a placed sample design, lets the engine make its clocks faster, and reports what came of it.

#include <climits>
#include <cstdio>
#include <cstdlib>

#include "host/fitter/fitter_placement_check.h"
#include "host/run/engine_file.h"
#include "host/run/fit_report.h"
#include "host/run/run_options.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "host/simulate/atom_simulator.h"

namespace {

const char* const USAGE =
    "Usage: fit [options]\n"
    "Makes a placed sample design and reports how it uses its device and meets its clocks.\n"
    "  --size N        atoms, 100 to 1000000 (20000)\n"
    "  --seed N        another design for each number (1)\n"
    "  --family NAME   zandor, teska, kelvo or morpa (zandor)\n"
    "  --dump FILE     writes the netlist as text\n"
    "The file named by HOST_SETTINGS_FILE holds the engine's settings, one \"name = value\" a line.\n";

constexpr int SMALLEST = 100;
constexpr int LARGEST = 1000000;
constexpr int LARGE = 100000;  // takes seconds, so that it tells what it is doing
constexpr DEV_FAMILY_ENUM FAMILIES[] = {DEV_FAMILY_ZANDOR, DEV_FAMILY_TESKA, DEV_FAMILY_KELVO,
                                        DEV_FAMILY_MORPA};

struct RUN {
    int size;
    unsigned seed;
    DEV_FAMILY_ENUM family;
    std::string dump;
};

void say(const RUN& run, const char* what) {
    if (run.size >= LARGE) std::fprintf(stderr, "%s ...\n", what);
}

// False while the library has no stages to run.
bool open_engine(FITTER_KORA_LIB& engine) {
    const std::string path = find_engine("libkora.so", "_Z4kora18KORA_STRATEGY_TYPE");
    if (path.empty()) return false;
    if (!engine.open(path)) std::exit(EXIT_FAILURE);
    return true;
}

void make_design(ATOM_DESIGN& design, const RUN& run) {
    say(run, "Making the design");
    make_atom_sample(design, run.size, run.seed);
}

void write_dump(ATOM_DESIGN& design, const RUN& run) {
    if (run.dump.empty()) return;
    say(run, "Writing the netlist");
    if (!design.dump(run.dump)) std::exit(EXIT_FAILURE);
}

// The placer's work alone.
std::vector<CLOCK_TIMING> fit_without_engine(const RUN& run, bool is_final) {
    ATOM_DESIGN design(run.family);
    make_design(design, run);
    say(run, "Placing it and filling its LABs");
    design.begin_stage(KORA_POST_QUENCH);
    std::printf("%d atoms, seed %u\n", design.netlist()->size(CDB_TRAVERSE::FLAT), run.seed);
    print_device_use(design);
    if (is_final) write_dump(design, run);
    return measure_timing(design);
}

// The same with the engine at work between the placer's steps. Its result must compute what the design did.
std::vector<CLOCK_TIMING> fit_with_engine(const RUN& run, FITTER_KORA_LIB& engine) {
    ATOM_DESIGN design(run.family);
    make_design(design, run);
    ATOM_SIMULATOR before(design.netlist());
    for (const KORA_STRATEGY_TYPE stage : {KORA_PRE_APL_BLE, KORA_POST_APL_BLE, KORA_POST_QUENCH}) {
        say(run, "Running a stage of the engine");
        design.begin_stage(stage);
        const FITTER_PLACEMENT_CHECK placement;
        if (!engine.kora(stage)) std::exit(EXIT_FAILURE);
        const std::string fault = placement.find_fault();
        if (!fault.empty()) RUN_OPTIONS::fail("the engine broke the placement: " + fault);
    }
    design.fitter()->annotate_delays();  // the engine's own figures are not to be taken on trust
    say(run, "Comparing what the design computes");
    const std::string difference = find_difference(before, design.netlist());
    if (!difference.empty()) RUN_OPTIONS::fail("the engine changed what the design computes: " + difference);
    write_dump(design, run);
    return measure_timing(design);
}

}  // namespace

int main(int argc, char** argv) {
    const RUN_OPTIONS options(argc, argv, USAGE);
    const RUN run = {options.get_number("size", 20000, SMALLEST, LARGEST),
                     unsigned(options.get_number("seed", 1, 0, INT_MAX)),
                     FAMILIES[options.get_choice("family", {"zandor", "teska", "kelvo", "morpa"})],
                     options.get_output_file("dump")};
    FITTER_KORA_LIB engine;
    const bool has_engine = open_engine(engine);
    const std::vector<CLOCK_TIMING> before = fit_without_engine(run, !has_engine);
    if (!has_engine) {
        print_timing("Timing", before);
        return RUN_OPTIONS::exit_code();
    }
    const std::vector<CLOCK_TIMING> after = fit_with_engine(run, engine);
    print_timing("Timing before", before);
    print_timing("Timing after", after);
    return RUN_OPTIONS::exit_code();
}
