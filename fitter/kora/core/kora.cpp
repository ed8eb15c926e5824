// The two functions that the host calls.
#include "fitter/kora/h/kora.h"

#include <exception>
#include <optional>
#include <string_view>

#include "fitter/kora/core/kora_ble_placement.h"
#include "fitter/kora/core/kora_unit.h"
#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_profile_bin.h"
#include "fitter/kora/h/kora_racad_mgr.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_strategy.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/common/cfg.h"
#include "host/fitter/fitapi_msgs_common.h"
#include "host/fitter/lblk_lab.h"

namespace {

// No owning pointer: were a host to end without "vpr_postlude", its design would be gone before the tester.
KORA_UNIT* s_unit_tester = nullptr;

// Gives a setting another value for the life of the object.
class TEMPORARY_SETTING {
public:
    // The old value is saved in the initializer list, before the body overwrites it.
    TEMPORARY_SETTING(const char* name, const char* value) : m_name(name), m_saved(cfg_get_value(name, "")) {
        cfg_set_value(name, value);
    }
    ~TEMPORARY_SETTING() { cfg_set_value(m_name, m_saved.c_str()); }
    TEMPORARY_SETTING(const TEMPORARY_SETTING&) = delete;

private:
    // Not a copy, so the name must outlive the object; the uses here pass literals.
    const char* m_name;
    std::string m_saved;
};

// One stage, with the engine's process-wide objects.
class KORA {
public:
    // These objects belong to the process, not to this one, so two stages must not be alive at the
    // same time. The destructor deletes them in the reverse order.
    explicit KORA(KORA_STRATEGY_TYPE type) {
        KORA_DESIGN::Init(type);
        KORA_RACAD_MGR::Init(type);
        KORA_AMU::Init();
    }

    ~KORA() {
        const KORA_DESIGN* design = KORA_DESIGN::Get();
        // Must come before the deletions, because the netlist is reached through the design.
        if (design->m_strategy == KORA_PRE_APL_BLE && cfg_is_on("kora_pre_apl_ble_clear_placement", true))
            clear_ble_placement(design->m_atom_netlist);
        KORA_AMU::Delete();
        KORA_RACAD_MGR::Delete();
        KORA_DESIGN::Delete();
    }

    KORA(const KORA&) = delete;

    int kora() {
        KORA_DESIGN* design = KORA_DESIGN::Get();
        KORA_TDB_API* timing = design->m_tdb_api;
        const bool dump_netlist = cfg_is_on("kora_dump_netlist", false);
        const bool report_fmax = cfg_is_on("report_fmax_per_phase", false);

        if (dump_netlist) design->DumpAtomNetlist("Early_kora.pre.atom");
        KORA_STRATEGY strategy(design->m_strategy);
        if (report_fmax) timing->show_fmax((strategy.name() + " Begin").c_str());
        const int result = strategy.Run();
        if (report_fmax) timing->show_fmax((strategy.name() + " End").c_str());

        if (strategy.stgy() == KORA_POST_APL_BLE && cfg_is_on("report_fmax_post_ble_racad_fmax", false)) {
            // Applied for this one report and removed at once, so that it does not stay in effect
            // for what follows.
            KORA_RACAD_MGR::apply_racad(/*prepare=*/true);
            timing->show_fmax("After Kora Post-BLE RACAD");
            KORA_RACAD_MGR::remove_racad();
        }
        if (dump_netlist) design->DumpAtomNetlist("Early_kora.post.atom");
        return result;
    }
};

const char* profile_label_of(KORA_STRATEGY_TYPE type) {
    if (type == KORA_POST_APL_BLE) return "KORA Post APL-BLE";
    if (type == KORA_POST_QUENCH) return "KORA Post Quench";
    if (type == KORA_PRE_APL_BLE) return "KORA Pre APL-BLE";
    return "KORA Unknown";
}

int run_stage(KORA_STRATEGY_TYPE type) {
    // The host's delay annotator would drown the engine's debug lines in its own.
    std::optional<TEMPORARY_SETTING> annotator_level, per_subsystem;
    if (cfg_is_on("kora_disable_pti_messages", true)) {
        // Both settings return to their old values when the function ends. They are declared ahead
        // of the stage object, so they still hold while that one is torn down.
        per_subsystem.emplace("msg_debug_per_subsystem", "on");
        annotator_level.emplace("pti_debug_msg_level", "1");
    }
    // Leaves with 0 before any process-wide object exists. The caller still sends its start and
    // end messages.
    if (type == KORA_POST_APL_BLE && !check_ble_placement()) return 0;
    // The temporary lives until kora() has returned, and its destructor then takes the engine down
    // before the settings are restored.
    return KORA(type).kora();
}

}  // namespace

// The try covers the whole body, so an exception from any part of the stage is reported here and
// does not pass into the host as it is.
int kora(KORA_STRATEGY_TYPE type) try {
    const KORA_PROFILE_BIN bin(profile_label_of(type), "KORA");
    FITAPI_MSGS_COMMON::FITAPI_FITTER_KORA_START();
    const int result = run_stage(type);
    // Reads the running time while the profile bin is still open.
    FITAPI_MSGS_COMMON::FITAPI_FITTER_KORA_END(int(bin.seconds()));
    return result;
} catch (const std::exception& error) {
    MSG_INTERNAL_ERROR::report(error.what(), "KORA");
}

void kora_unit_run_cmd(const char* line) try {
    if (line == std::string_view("vpr_postlude")) {
        // The pointer is cleared before the tester is destroyed. Without a tester this deletes
        // null, which does nothing, and a command that comes later makes a new one.
        delete std::exchange(s_unit_tester, nullptr);
        return;
    }
    // The tester is made at the first command and kept, so later commands work with the state that
    // earlier ones left in it.
    if (!s_unit_tester) {
        LBLK_ALE::initialize();
        s_unit_tester = new KORA_UNIT(/*strategy=*/nullptr, /*script=*/"");
    }
    s_unit_tester->run_cmd(line);
} catch (const std::exception& error) {
    MSG_INTERNAL_ERROR::report(error.what(), "KORA");
}
