// Makes a synthesised sample design, lets the engine turn its memories into memory blocks, and reports them.

#include <climits>
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "host/common/cmp.h"
#include "host/common/msg.h"
#include "host/gates/gate_functions.h"
#include "host/run/engine_file.h"
#include "host/run/map_report.h"
#include "host/run/run_options.h"
#include "host/simulate/gate_warnings.h"
#include "host/synth/infer_driver.h"
#include "host/synth/rtl_family_info.h"
#include "host/synth/sutil_device.h"

namespace {

const char* const USAGE =
    "Usage: map [options]\n"
    "Makes a synthesised sample design and reports the memories in it.\n"
    "  --size N        gates, 1000 to 1000000 (20000)\n"
    "  --seed N        another design for each number (1)\n"
    "  --family NAME   teska, zandor or 6, an old one (teska)\n"
    "  --dump FILE     writes the netlist as text, one gate a line\n"
    "The file named by HOST_SETTINGS_FILE holds the engine's settings, one \"name = value\" a line.\n";

constexpr int SMALLEST = 1000;
constexpr int LARGEST = 1000000;
constexpr DEV_FAMILY_ENUM FAMILIES[] = {DEV_FAMILY_TESKA, DEV_FAMILY_ZANDOR, DEV_FAMILY_6};

void write_dump(GATE_DESIGN& design, const std::string& path) {
    std::ofstream file(path);
    rtl_write_sgate_netlist(file, design.netlist());
    file.close();
    if (!file) RUN_OPTIONS::fail("can't write all of '" + path + "'");
}

// Refusals with their reasons, warnings and errors. What was found has a table of its own.
void print_message(const MSG_SINK::ENTRY& message) {
    constexpr unsigned REFUSED_RAMS = 276014;
    if (message.type == MSG_POST_INFO && message.id != REFUSED_RAMS) return;
    std::printf("%s\n", message.text.c_str());
    for (const MSG_SINK::ENTRY& sub_message : message.sub_messages)
        std::printf("  %s\n", sub_message.text.c_str());
}

// Answers what went wrong, "" for nothing. The result must compute what the design did.
std::string infer_memories(GATE_DESIGN& design) {
    // In fewer cycles some memories are never written where they are read.
    constexpr int CYCLES = 1200, SETTLING_CYCLES = 10;
    GATE_SIMULATOR before(design.netlist());
    std::printf("\n");
    GATE_WARNINGS warnings;
    MSG_SINK::set([&warnings](const MSG_SINK::ENTRY& message) {
        print_message(message);
        warnings.note(message);
    });
    const bool is_complete =
        synth_infer_memories(design.elaborate_info(), design.netlist(), design.facade(), design.hierarchy(),
                             rtl_get_family_info(design.facade()->get_family()));
    MSG_SINK::set(nullptr);
    if (!is_complete) return "a RAM is left that neither a memory block nor logic can take";
    const std::string difference =
        find_difference(before, design.netlist(), CYCLES, SETTLING_CYCLES,
                        warnings.find_changed(design.netlist()), warnings.find_unsure(design.netlist()));
    if (!difference.empty()) return "the engine changed what the design computes: " + difference;
    print_memories(design.netlist());
    print_gates("Gates afterwards", design.netlist());
    return "";
}

}  // namespace

int main(int argc, char** argv) {
    const RUN_OPTIONS options(argc, argv, USAGE);
    const int size = options.get_number("size", 20000, SMALLEST, LARGEST);
    const int seed = options.get_number("seed", 1, 0, INT_MAX);
    const DEV_FAMILY_ENUM family = FAMILIES[options.get_choice("family", {"teska", "zandor", "6"})];
    const std::string dump = options.get_output_file("dump");

    const std::string engine = find_engine("libmemfold.so", "_Z27infer_create_ram_inferencerv");
    const bool has_engine = !engine.empty() && std::filesystem::exists(engine);
    std::string error;
    if (has_engine && !SYNTH_INFER_LIB::open(engine, &error))
        RUN_OPTIONS::fail("can't load the engine: " + error);
    {
        sutil_add_sample_devices();
        GATE_DESIGN design(family);
        const std::vector<GATE_SAMPLE_PLACE> places = fill_with_samples(design, seed, size);
        std::printf("%zu gates, seed %d\n", design.gate_count(), seed);
        print_gates("Gates", design.netlist());
        print_samples(places);
        if (has_engine) error = infer_memories(design);
        if (!dump.empty()) write_dump(design, dump);
    }
    SYNTH_INFER_LIB::close();
    if (!error.empty()) RUN_OPTIONS::fail(error);
    return RUN_OPTIONS::exit_code();
}
