#include "host/run/map_report.h"

#include <cstdio>
#include <map>

#include "host/gates/cdb_sgate_component.h"

void print_gates(const std::string& title, CDB_SGATE_NETLIST* netlist) {
    std::map<std::string, int> counts;
    for (const CDB_SGATE_NODE* node : netlist->nodes()) ++counts[node->get_string_type_name()];
    std::printf("\n%s\n", title.c_str());
    for (const auto& [kind, count] : counts) std::printf("  %-28s %10d\n", kind.c_str(), count);
}

void print_samples(const std::vector<GATE_SAMPLE_PLACE>& places) {
    std::map<const GATE_SAMPLE*, int> counts;
    for (const GATE_SAMPLE_PLACE& place : places) ++counts[place.sample];
    for (const bool is_near_miss : {false, true}) {
        std::printf("\n%s\n", is_near_miss ? "Near misses" : "Memories");
        for (const GATE_SAMPLE& sample : gate_samples()) {
            if (sample.is_near_miss != is_near_miss || !counts.count(&sample)) continue;
            std::printf("  %-28s %10d\n", sample.name, counts[&sample]);
        }
    }
}

static const char* get_megafunction(const CDB_SGATE_COMPONENT* component) {
    switch (component->get_component_type()) {
        case CDB_SGATE_COMPONENT_ORVSYNCRAM:
        case CDB_SGATE_COMPONENT_ORVSYNCRAM_2:
            return "orvsyncram";
        case CDB_SGATE_COMPONENT_ORVDPRAM:
            return "orvdpram";
        case CDB_SGATE_COMPONENT_LPM_ROM:
            return "lpm_rom";
        case CDB_SGATE_COMPONENT_ORVSHIFT_TAPS:
            return "orvshift_taps";
        default:
            return nullptr;
    }
}

void print_memories(CDB_SGATE_NETLIST* netlist) {
    std::printf("\n%-50s %-14s %s\n", "Memories found", "megafunction", "block type");
    for (const CDB_SGATE_NODE* node : netlist->nodes()) {
        const auto* component = dynamic_cast<const CDB_SGATE_COMPONENT*>(node);
        const char* megafunction = component ? get_megafunction(component) : nullptr;
        if (!megafunction) continue;
        const CDB_SGATE_PARAMETER* block_type = component->find_parameter("RAM_BLOCK_TYPE");
        std::printf("  %-48s %-14s %s\n", component->get_string_hpath().c_str(), megafunction,
                    block_type ? block_type->get_text().c_str() : "AUTO");
    }
}
