#pragma once

#include <list>
#include <memory>
#include <optional>

#include "host/gates/cdb_sgate_component.h"
#include "host/simulate/gate_simulator.h"
#include "host/synth/rdb_report.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/ram/opt_ram_inference.h"
#include "synth/infer/ram_conversion/opt_ram_candidate.h"
#include "tests/posted_messages.h"
#include "tests/synth/infer/support/random_ram.h"

// A design whose RAMs, of any size, go through recognition and conversion; all that fit the family do.
class RAM_DESIGN : public GATE_DESIGN {
public:
    explicit RAM_DESIGN(DEV_FAMILY_ENUM family = DEV_FAMILY_TESKA);
    ~RAM_DESIGN();

    void recognize(bool with_vector = true);
    void convert();  // and rebuilds the rest as logic, sweeps and posts
    void infer(bool with_vector = true);

    OPT_RAM_CANDIDATE& candidate() { return static_cast<OPT_RAM_CANDIDATE&>(*candidates.at(0)); }
    std::vector<const CDB_SGATE_COMPONENT*> instances();
    std::string parameters();  // of the only instance: "NAME=value NAME=value ..."
    std::string ports();       // its inputs: "port=source ...", a bus by its bit 0
    std::vector<unsigned> message_ids() const;
    const MSG_SINK::ENTRY* find_message(unsigned id) const;
    std::vector<std::vector<std::string>> report_rows(const std::string& table);
    // Between the design as recognition found it and as it is now, but for what a warning excuses. The warning of two
    // clocks excuses unknown values, and wrong ones only where the design `sees_writes_at_once`.
    std::string difference(bool sees_writes_at_once = false);

    RTL_FAMILY_INFO family_info;  // a copy, which a test may change
    OPT_RAM_INFERENCE inferencer;
    OPT_CANDIDATES candidates;
    POSTED_MESSAGES posted;
    std::optional<GATE_SIMULATOR> before;
    int cycles = 1600;  // of a comparison

private:
    RDB_REPORT m_report;
    std::list<MSG_POST*> m_inferred;
};

// Ids of messages.
enum : unsigned {
    TRUE_DUAL_PORT_LUTRAM = 20219,
    ADDRESS_POWER_UP = 20223,
    READ_IS_ASYNCHRONOUS = 276007,
    UNINFERRED_SUMMARY = 276014,
    LUTRAM_PASS_THROUGH = 276019,
    PASS_THROUGH = 276020,
    SINGLE_PORT_POWER_UP = 276021,
    LUTRAM_CHANGED = 276022,
    LUTRAM_DUAL_CLOCK = 276023,
    NO_PASS_THROUGH = 276024,
    CHANGED = 276025,
    MRAM_POWER_UP = 276026,
    DUAL_CLOCK = 276027,
    ROM_CHANGED = 276028,
    INFERRED = 276029,
    LUTRAM_VERIFICATION = 276035,
    TOP_IS_NO_BLACK_BOX = 276036,
    VERIFICATION = 276037,
    LUTRAM_INFERRED = 276038,
    BAD_FILE = 277002,
};
