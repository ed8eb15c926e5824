// Makes a placed sample design, lets the engine make its clocks faster, and reports what came of it.

#include <climits>
#include <cstdio>
#include <cstdlib>

#include "host/common/cfg.h"
#include "host/common/msg.h"
#include "host/fitter/fitter_placement_check.h"
#include "host/run/engine_file.h"
#include "host/run/fit_flow.h"
#include "host/run/fit_report.h"
#include "host/run/program_settings.h"
#include "host/run/run_options.h"
#include "host/run/run_step.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "host/samples/temporary_project_folder.h"
#include "host/simulate/atom_simulator.h"

namespace {

// Repeats the limits and defaults that the code uses, so a change to SMALLEST, LARGEST, FAMILIES
// or the option calls in main must be made here too.
const char* const USAGE =
    "Usage: fit [options]\n"
    "Makes a placed sample design, lets the engine make its clocks faster, and reports the gain.\n"
    "  --size N        atoms, 100 to 1000000 (20000)\n"
    "  --seed N        another design for each number (1)\n"
    "  --family NAME   zandor, teska, kelvo or morpa (zandor)\n"
    "  --dump FILE     writes the resulting netlist as text\n"
    "The file named by HOST_SETTINGS_FILE holds the engine's settings, one \"name = value\" a line.\n"
    "They override the built-in flow, host/run/fit.settings.\n";

constexpr int SMALLEST = 100;
constexpr int LARGEST = 1000000;
// Indexed by the position of the chosen name in main's list, so both must keep the same order:
// "teska" is number 1 in each.
constexpr DEV_FAMILY_ENUM FAMILIES[] = {DEV_FAMILY_ZANDOR, DEV_FAMILY_TESKA, DEV_FAMILY_KELVO,
                                        DEV_FAMILY_MORPA};

// Both passes read the same RUN and therefore build their designs from the same size, seed and
// family. An empty dump means that no file was asked for.
struct RUN {
    int size;
    unsigned seed;
    DEV_FAMILY_ENUM family;
    std::string dump;
};

// Not every stage's "started" and "ended": the report says that better. Timing reports come only on demand.
void print_message(const MSG_SINK::ENTRY& message) {
    // A message is dropped only when it is plain information and also has the prefix. Any other
    // type shows, even with the prefix.
    if (message.type != MSG_POST_INFO || !message.identifier.starts_with("FITAPI_")) MSG_SINK::show(message);
}

// The placer's work alone.
FIT_RESULT fit_without_engine(const RUN& run) {
    const RUN_STEP step("Placing the design without the engine");
    ATOM_DESIGN design(run.family);
    make_atom_sample(design, run.size, run.seed);
    // Takes the same placer steps as the run with the engine, so that the difference between the
    // two results comes from the engine.
    for (const FIT_STAGE& stage : FIT_STAGES) design.begin_stage(stage.number);
    std::printf("%d atoms, seed %u\n", design.netlist()->size(CDB_TRAVERSE::FLAT), run.seed);
    print_device_use(design);
    return measure_fit(design);
}

// Answers the engine's seconds.
double run_stage(ATOM_DESIGN& design, FITTER_KORA_LIB& engine, const FIT_STAGE& stage) {
    design.begin_stage(stage.number);
    const FITTER_PLACEMENT_CHECK placement;
    const RUN_STEP step(std::string("Running the stage ") + stage.name);
    if (!engine.kora(stage.number))
        RUN_OPTIONS::fail(std::string("the engine refused the stage ") + stage.name);
    // Read before the placement is checked, so that the check is not charged to the engine.
    const double seconds = step.get_seconds();
    // Checked after each stage, so that a fault is reported for the stage that caused it and not
    // for a later one.
    const std::string fault = placement.find_fault();
    if (!fault.empty()) RUN_OPTIONS::fail("the engine broke the placement: " + fault);
    return seconds;
}

void check_function(ATOM_SIMULATOR& before, ATOM_DESIGN& design) {
    const RUN_STEP step("Comparing what the design computes");
    const std::string difference = find_difference(before, design.netlist());
    if (!difference.empty()) RUN_OPTIONS::fail("the engine changed what the design computes: " + difference);
}

// The same with the engine at work between the placer's steps.
void fit_with_engine(const RUN& run, FITTER_KORA_LIB& engine, const FIT_RESULT& without) {
    ATOM_DESIGN design(run.family);
    make_atom_sample(design, run.size, run.seed);
    // Has to be made before the first stage, while the netlist is still untouched, because
    // check_function uses it as the reference.
    ATOM_SIMULATOR before(design.netlist());
    std::vector<double> seconds;
    for (const FIT_STAGE& stage : FIT_STAGES) seconds.push_back(run_stage(design, engine, stage));
    // Written before the comparison, which ends the run on a difference. The netlist is then still
    // there to be looked at.
    if (!run.dump.empty()) design.dump(run.dump);
    check_function(before, design);

    design.fitter()->annotate_delays();  // the engine's own figures are not taken on trust
    print_comparison(without, measure_fit(design));
    std::printf("\n%-26s %8s\n", "Stage", "time");
    // The loop above added one time per stage in the order of FIT_STAGES, so the same index fits
    // both.
    for (size_t i = 0; i < seconds.size(); ++i)
        std::printf("  %-24s %6.1f s\n", FIT_STAGES[i].name, seconds[i]);
}

}  // namespace

int main(int argc, char** argv) {
    const RUN_OPTIONS options(argc, argv, USAGE);
    const RUN run = {options.get_number("size", 20000, SMALLEST, LARGEST),
                     unsigned(options.get_number("seed", 1, 0, INT_MAX)),
                     FAMILIES[options.get_choice("family", {"zandor", "teska", "kelvo", "morpa"})],
                     options.get_output_file("dump")};
    static const TEMPORARY_PROJECT_FOLDER folder;  // static, so that it also goes when the run fails
    MSG_SINK::set(print_message);
    cfg_set_program_values(FIT_SETTINGS);
    FITTER_KORA_LIB engine;
    // Opened before any design is made, so that a missing library ends the run at once and not
    // after a long placement.
    if (!engine.open(get_engine_path("libkora.so"))) return EXIT_FAILURE;
    // The inner call finishes first, and its design is gone by the time the second one is built.
    // The two are never in memory together.
    fit_with_engine(run, engine, fit_without_engine(run));
    // Reached only when each stage passed its placement check and the simulation found no
    // difference, since a failed check ends the run earlier.
    return RUN_OPTIONS::finish(
        "Checked: the placement is legal, and in simulation the design computes what it did.");
}
