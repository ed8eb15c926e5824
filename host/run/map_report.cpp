/*
 * Counts the gates of a netlist and prints tables about its memories. count_gates is meant to be
 * called before and after inference, and print_savings shows the two results with their
 * difference. print_memories walks the netlist after inference and looks up each component in
 * MEGAFUNCTIONS, which tells the names of the parameters that get_shape turns into text.
 */
#include "host/run/map_report.h"

#include <algorithm>
#include <cstdio>

#include "host/gates/cdb_sgate_component.h"

namespace {

// A megafunction, and the parameters that tell its shape.
struct MEGAFUNCTION {
    int component_type;
    const char* name;
    const char* words;
    const char* address_width;  // where the words are not given
    const char* width;
};
// Two component types share the name orvsyncram and its parameters, hence the two rows. A
// component whose type has no row here is left out by print_memories.
constexpr MEGAFUNCTION MEGAFUNCTIONS[] = {
    {CDB_SGATE_COMPONENT_ORVSYNCRAM, "orvsyncram", "NUMWORDS_A", "WIDTHAD_A", "WIDTH_A"},
    {CDB_SGATE_COMPONENT_ORVSYNCRAM_2, "orvsyncram", "NUMWORDS_A", "WIDTHAD_A", "WIDTH_A"},
    {CDB_SGATE_COMPONENT_ORVDPRAM, "orvdpram", "NUMWORDS", "WIDTHAD", "WIDTH"},
    {CDB_SGATE_COMPONENT_LPM_ROM, "lpm_rom", "LPM_NUMWORDS", "LPM_WIDTHAD", "LPM_WIDTH"},
    {CDB_SGATE_COMPONENT_ORVSHIFT_TAPS, "orvshift_taps", "TAP_DISTANCE", "", "WIDTH"},
};

std::string get_parameter(const CDB_SGATE_COMPONENT* block, const char* name,
                          const std::string& otherwise = "") {
    const CDB_SGATE_PARAMETER* parameter = block->find_parameter(name);
    return parameter ? parameter->get_text() : otherwise;
}

// "words x bits", and the taps of a shift register that has several.
std::string get_shape(const CDB_SGATE_COMPONENT* block, const MEGAFUNCTION& kind) {
    // Worked out even when the word count is given, so an address width that is present must be a
    // number, or std::stoi throws. An absent one is taken as 0.
    const std::string all_words =
        std::to_string(cdb_ram_get_word_count(std::stoi(get_parameter(block, kind.address_width, "0"))));
    const std::string shape =
        get_parameter(block, kind.words, all_words) + " x " + get_parameter(block, kind.width);
    const std::string taps = get_parameter(block, "NUMBER_OF_TAPS", "1");
    // A TAP_DISTANCE of 64, a WIDTH of 8 and 4 taps give "64 x 8, 4 taps"; with one tap it is "64
    // x 8".
    return taps == "1" ? shape : shape + ", " + taps + " taps";
}

}  // namespace

GATE_COUNTS count_gates(CDB_SGATE_NETLIST* netlist) {
    GATE_COUNTS counts;
    for (const CDB_SGATE_NODE* node : netlist->nodes()) {
        if (const auto* ram = dynamic_cast<const CDB_SGATE_RAM*>(node)) {
            ++counts.ram_gates;
            // Widened before the multiplication, so the product is not formed in int. A RAM gate
            // that reads 256 words of 8 bits adds 2048.
            counts.ram_bits += long(ram->get_actual_read_depth()) * ram->get_read_data_width();
        } else {
            // The conditional yields the chosen counter itself, not a copy of its value, so ++
            // changes that counter.
            ++(node->get_sgate_type() == CDB_SGATE_DFF_ENUM ? counts.registers : counts.other_gates);
        }
    }
    return counts;
}

void print_savings(const GATE_COUNTS& before, const GATE_COUNTS& after) {
    const auto print = [](const char* what, long was, long is) {
        std::printf("  %-28s %10ld %10ld %10ld\n", what, was, is, was - is);
    };
    std::printf("\n%-30s %10s %10s %10s\n", "Logic", "before", "after", "saved");
    // RAM bits count as registers on both sides, or moving a memory into a block would seem to
    // save nothing here. With 3000 registers and 2048 RAM bits before, and 3000 and none after,
    // the row shows 5048, 3000 and 2048.
    print("Registers, with RAM bits", before.registers + before.ram_bits, after.registers + after.ram_bits);
    print("RAM gates", before.ram_gates, after.ram_gates);
    print("Other gates", before.other_gates, after.other_gates);
}

void print_samples(const std::vector<GATE_SAMPLE_PLACE>& places) {
    const long near_misses = std::ranges::count_if(
        places, [](const GATE_SAMPLE_PLACE& place) { return place.sample->is_near_miss; });
    std::printf("It holds %ld memories, and %ld near misses that only look like memories.\n",
                long(places.size()) - near_misses, near_misses);
}

void print_memories(CDB_SGATE_NETLIST* netlist) {
    std::printf("\n%-60s %-14s %-16s %s\n", "Memories found", "megafunction", "words x bits", "block type");
    for (const CDB_SGATE_NODE* node : netlist->nodes()) {
        const auto* block = dynamic_cast<const CDB_SGATE_COMPONENT*>(node);
        if (!block) continue;
        const MEGAFUNCTION* kind =
            std::ranges::find(MEGAFUNCTIONS, int(block->get_component_type()), &MEGAFUNCTION::component_type);
        if (kind == std::end(MEGAFUNCTIONS)) continue;
        std::printf("  %-58s %-14s %-16s %s\n", block->get_string_hpath().c_str(), kind->name,
                    get_shape(block, *kind).c_str(), get_parameter(block, "RAM_BLOCK_TYPE", "AUTO").c_str());
    }
}
