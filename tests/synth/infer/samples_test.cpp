// Each sample through the whole engine, as the host runs it: what the table of samples says of it is true.

#include <gtest/gtest.h>

#include "host/gates/cdb_sgate_component.h"
#include "host/samples/gate_samples.h"
#include "host/simulate/gate_warnings.h"
#include "host/synth/infer_driver.h"
#include "host/synth/rtl_family_info.h"
#include "tests/posted_messages.h"

namespace {

// A reason that is not in the map makes at() throw, so a sample with a new reason fails instead of
// passing with no expected message.
std::vector<unsigned> get_message_ids(RTL_UNINFERRED_RAM_REASON reason) {
    static const std::map<RTL_UNINFERRED_RAM_REASON, std::vector<unsigned>> IDS = {
        {RTL_UNINFERRED_RAM_NONE, {}},
        {RTL_UNINFERRED_RAM_SIZE, {276004}},
        {RTL_UNINFERRED_RAM_LOGIC_RAMSTYLE, {276006}},
        {RTL_UNINFERRED_RAM_WRITE_CLEARS, {276017}},
        {RTL_UNINFERRED_RAM_ASYNCHRONOUS_READ, {276007}},
        {RTL_UNINFERRED_RAM_READ_DURING_WRITE, {276009}},
        {RTL_UNINFERRED_RAM_TOO_MANY_PORTS, {276012}}};
    return IDS.at(reason);
}

// Refusals are posted as sub-messages of a summary. Reading them only from there keeps unrelated
// messages out of the comparison.
std::vector<unsigned> get_refusals(const POSTED_MESSAGES& posted) {
    constexpr unsigned SUMMARY = 276014;
    std::vector<unsigned> ids;
    for (const MSG_SINK::ENTRY& entry : posted.entries()) {
        if (entry.id != SUMMARY) continue;
        for (const MSG_SINK::ENTRY& refusal : entry.sub_messages) ids.push_back(refusal.id);
    }
    return ids;
}

// The order of the questions matters: a tap distance settles it first, then the ROM mode. The
// remaining two kinds look alike on the instance, so the caller must say what the design was made
// of.
GATE_SAMPLE::KIND get_kind(const CDB_SGATE_COMPONENT* instance, bool is_from_bank) {
    if (instance->find_parameter("TAP_DISTANCE")) return GATE_SAMPLE::SHIFT_REGISTER;
    const CDB_SGATE_PARAMETER* mode = instance->find_parameter("OPERATION_MODE");
    if (mode && mode->get_text() == "ROM") return GATE_SAMPLE::ROM;
    return is_from_bank ? GATE_SAMPLE::REGISTER_BANK : GATE_SAMPLE::RAM_GATE;
}

bool has_ram_gate(GATE_DESIGN& d) {
    for (const CDB_SGATE_NODE* node : d.netlist()->nodes()) {
        if (dynamic_cast<const CDB_SGATE_RAM*>(node)) return true;
    }
    return false;
}

class Sample : public testing::TestWithParam<GATE_SAMPLE> {};

TEST_P(Sample, IsFoundOrMissedAsItsRowSays) {
    const GATE_SAMPLE& sample = GetParam();
    ASSERT_TRUE(SYNTH_INFER_LIB::open("libmemfold.so"));  // the one that this program is linked with
    add_device_for_samples(DEV_FAMILY_TESKA, 0);
    GATE_DESIGN d;
    GATE_SITE site(d, "m", d.input("clk"));
    sample.build(site);
    // Ask this before the engine runs, because afterwards no RAM gate may be left, as is checked
    // below.
    const bool is_from_bank = !has_ram_gate(d);
    // The simulator is built from the netlist before conversion and is the reference for the
    // comparison at the end.
    GATE_SIMULATOR before(d.netlist());
    POSTED_MESSAGES posted;
    EXPECT_TRUE(synth_infer_memories(d.elaborate_info(), d.netlist(), d.facade(), d.hierarchy(),
                                     rtl_get_family_info(DEV_FAMILY_TESKA)));

    // As a set, several instances of one kind count once.
    std::set<GATE_SAMPLE::KIND> found;
    for (const CDB_SGATE_NODE* node : d.netlist()->nodes()) {
        if (const auto* instance = dynamic_cast<const CDB_SGATE_COMPONENT*>(node))
            found.insert(get_kind(instance, is_from_bank));
    }
    EXPECT_EQ(found, sample.is_near_miss ? std::set<GATE_SAMPLE::KIND>() : std::set{sample.kind});
    EXPECT_EQ(get_refusals(posted), get_message_ids(sample.reason));
    // This holds for near misses too: a refused RAM gate must also be replaced by something else.
    EXPECT_FALSE(has_ram_gate(d));

    GATE_WARNINGS warnings;
    for (const MSG_SINK::ENTRY& entry : posted.entries()) warnings.note(entry);
    // The comparison is told what the posted messages announce, so only differences beyond those
    // make the text non-empty.
    EXPECT_EQ(find_difference(before, d.netlist(), /*cycles=*/1600, /*settling_cycles=*/0,
                              warnings.find_changed(d.netlist()), warnings.find_unsure(d.netlist())),
              "");
}
// The sample names become test names, so they must be unique and consist of letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(, Sample, testing::ValuesIn(gate_samples()),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
