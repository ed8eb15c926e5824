// Makes a synthesised sample design, lets the engine turn its memories into memory blocks, and reports them.

#include <climits>
#include <cstdio>
#include <fstream>

#include "host/common/cfg.h"
#include "host/common/cmp.h"
#include "host/common/fio.h"
#include "host/common/msg.h"
#include "host/gates/gate_functions.h"
#include "host/run/engine_file.h"
#include "host/run/map_report.h"
#include "host/run/program_settings.h"
#include "host/run/run_options.h"
#include "host/run/run_step.h"
#include "host/simulate/gate_warnings.h"
#include "host/synth/infer_driver.h"
#include "host/synth/rtl_family_info.h"

namespace {

// RUN_OPTIONS also checks the given options against this text: a name is known only if it stands
// here with a space behind it. Defaults and limits are repeated by hand, so change them together
// with SMALLEST, LARGEST and the calls in main.
const char* const USAGE =
    "Usage: map [options]\n"
    "Makes a synthesised sample design and lets the engine turn its memories into memory blocks.\n"
    "  --size N        gates, 1000 to 1000000 (20000)\n"
    "  --seed N        another design for each number (1)\n"
    "  --family NAME   teska, zandor or 6, an old one (teska)\n"
    "  --dump FILE     writes the resulting netlist as text, one gate a line\n"
    "The file named by HOST_SETTINGS_FILE holds the engine's settings, one \"name = value\" a line.\n"
    "They override the built-in ones, host/run/map.settings.\n";

constexpr int SMALLEST = 1000;
constexpr int LARGEST = 1000000;
// In the order of the choices that main hands to get_choice, whose answer is the index into this
// table.
constexpr DEV_FAMILY_ENUM FAMILIES[] = {DEV_FAMILY_TESKA, DEV_FAMILY_ZANDOR, DEV_FAMILY_6};

bool write_dump(GATE_DESIGN& design, const std::string& path) {
    std::ofstream file(path);
    rtl_write_sgate_netlist(file, design.netlist());
    // Text still in the buffer is written by close, so only the state after it tells whether the
    // whole file got out. A file that could not be opened ends up as false here, too.
    file.close();
    return bool(file);
}

// Refusals with their reasons, warnings and errors. What was found has a table of its own.
void print_message(const MSG_SINK::ENTRY& message) {
    constexpr unsigned REFUSED_RAMS = 276014;
    // An info message is shown only with this number or with a tag. One that is held back here
    // still reaches warnings.note in infer_memories.
    if (message.type != MSG_POST_INFO || message.id == REFUSED_RAMS || !message.tag.empty())
        MSG_SINK::show(message);
}

// False after an error.
bool infer_memories(GATE_DESIGN& design, GATE_WARNINGS& warnings) {
    const RUN_STEP step("Inferring memories");
    MSG_SINK::set([&warnings](const MSG_SINK::ENTRY& message) {
        print_message(message);
        warnings.note(message);
    });
    const bool is_complete =
        synth_infer_memories(design.elaborate_info(), design.netlist(), design.facade(), design.hierarchy(),
                             rtl_get_family_info(design.facade()->get_family()));
    // The lambda refers to warnings, which belongs to map_design, so it must not stay behind as
    // the sink.
    MSG_SINK::set(nullptr);
    return is_complete;
}

std::string compare(GATE_SIMULATOR& before, CDB_SGATE_NETLIST* after, const GATE_WARNINGS& warnings) {
    // In fewer cycles some memories are never written where they are read.
    constexpr int CYCLES = 1200, SETTLING_CYCLES = 10;
    const RUN_STEP step("Comparing what the design computes");
    // What warnings answers here rests on the messages noted during inference, so infer_memories
    // has to run first. An empty result means that no difference was found.
    return find_difference(before, after, CYCLES, SETTLING_CYCLES, warnings.find_changed(after),
                           warnings.find_unsure(after));
}

// What the program ends with: an error, or else what the comparison showed.
struct OUTCOME {
    std::string error = {};
    std::string verdict = {};
};

OUTCOME map_design(GATE_DESIGN& design) {
    // Inference rewrites this same netlist, so the simulator and the counts that stand for the
    // state before it must be made first.
    GATE_SIMULATOR before(design.netlist());
    const GATE_COUNTS counts = count_gates(design.netlist());
    GATE_WARNINGS warnings;
    std::printf("\n");
    if (!infer_memories(design, warnings))
        return {.error = "the memories could not be built; the errors above say why"};
    const std::string difference = compare(before, design.netlist(), warnings);
    // A text that starts with TOO_LITTLE_COMPARED reports no difference, only that the comparison
    // is weak. It ends up as a warning in the verdict; other text is an error and skips the
    // tables.
    const bool is_inconclusive = difference.starts_with(TOO_LITTLE_COMPARED);
    if (!difference.empty() && !is_inconclusive)
        return {.error = "the engine changed what the design computes: " + difference};

    print_memories(design.netlist());
    print_savings(counts, count_gates(design.netlist()));
    if (is_inconclusive)
        return {.verdict = "Warning: simulation found no difference, but " + difference + "."};
    return {.verdict =
                "Checked: in simulation the design computes what it did, but for the first cycles, "
                "undefined words and what a warning says."};
}

}  // namespace

int main(int argc, char** argv) {
    const RUN_OPTIONS options(argc, argv, USAGE);
    const int size = options.get_number("size", 20000, SMALLEST, LARGEST);
    const int seed = options.get_number("seed", 1, 0, INT_MAX);
    const DEV_FAMILY_ENUM family = FAMILIES[options.get_choice("family", {"teska", "zandor", "6"})];
    // Tried this early so that a path that can't be written ends the program before the long work.
    // A file already there is emptied by it, even if the run fails later.
    const std::string dump = options.get_output_file("dump");

    cfg_set_program_values(MAP_SETTINGS);
    OUTCOME outcome;
    if (!SYNTH_INFER_LIB::open(get_engine_path("libmemfold.so"), &outcome.error))
        RUN_OPTIONS::fail("can't load the engine: " + outcome.error);
    {
        add_device_for_samples(family, size);
        GATE_DESIGN design(family);
        const std::string& folder = gen_get_project_dir_path();  // for the contents of memories
        if (!FIO_FILE_SYSTEM::exists(folder)) RUN_OPTIONS::fail("can't make the folder '" + folder + "'");
        const std::vector<GATE_SAMPLE_PLACE> places = fill_with_samples(design, seed, size);
        std::printf("%zu gates, seed %d\n", design.gate_count(), seed);
        print_samples(places);
        outcome = map_design(design);
        // Done after an error of map_design as well, so the netlist can be looked at in that
        // state.
        if (!dump.empty() && !write_dump(design, dump)) outcome.error = "can't write all of '" + dump + "'";
    }
    // The design was destroyed at the end of the block, while the engine was still open.
    // RUN_OPTIONS::fail exits without destroying the locals of main, so an error from map_design
    // is carried here in outcome instead of being reported inside the block.
    SYNTH_INFER_LIB::close();
    if (!outcome.error.empty()) RUN_OPTIONS::fail(outcome.error);
    return RUN_OPTIONS::finish(outcome.verdict);
}
