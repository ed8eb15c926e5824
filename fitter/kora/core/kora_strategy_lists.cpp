// Which algorithms a stage has.
#include "fitter/kora/core/kora_unit.h"
#include "fitter/kora/h/kora_convex_hull.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_dispatch.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_qdup.h"
#include "fitter/kora/h/kora_regpack.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_retime.h"
#include "fitter/kora/h/kora_shiftreg.h"
#include "fitter/kora/h/kora_strategy.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/h/kora_tepa_dup.h"
#include "host/common/cfg.h"

namespace {

// The fold over the comma runs from left to right, so the algorithms are appended in the order of
// the template arguments.
template <typename... ALGORITHMS>
void add(KORA_STRATEGY* strategy, TDC_INCR_WNS_DOMAIN domain = KORA_ALL_DOMAINS) {
    (strategy->append(std::make_unique<ALGORITHMS>(strategy, domain)), ...);
}

// Retiming and tricks take turns on each pair of clocks. Once retiming stalls, the pair's other turns
// do nothing.
void add_domain_interleave(KORA_STRATEGY* strategy) {
    std::vector<TDC_INCR_WNS_DOMAIN> domains;
    KORA_DESIGN::Get()->m_tdb_api->get_wns_domains(domains);
    const int turns = cfg_get_int_value("kora_domain_max_iter", 20);
    for (const TDC_INCR_WNS_DOMAIN& domain : domains) {
        if (!domain.is_valid()) continue;
        // With 2 turns a domain gets retime, dispatch, retime, dispatch in a row.
        // retiming_has_stalled needs this grouping: the nearest earlier retiming is then of the
        // same domain, except on a domain's first turn, which so starts afresh.
        for (int i = 0; i < turns; ++i) add<KORA_RETIME, KORA_DISPATCH>(strategy, domain);
    }
}

}  // namespace

// The delegated constructor has read the settings and left the list empty; the algorithms run in
// the order they are added here. A script puts the tester in place of the stage's whole list.
KORA_STRATEGY::KORA_STRATEGY(KORA_STRATEGY_TYPE type) : KORA_STRATEGY(type, EMPTY) {
    const std::string script = cfg_get_value("kora_run_unit_script", "");
    if (!script.empty()) {
        append(std::make_unique<KORA_UNIT>(this, script));
    } else if (type == KORA_PRE_APL_BLE) {
        kora_msg_debug("Using Domain-specific optimization.");
        add_domain_interleave(this);
    } else if (type != KORA_POST_APL_BLE) {
        add<KORA_DISPATCH>(this);
    } else if (!cfg_is_on("kora_run_early_interleave", true)) {
        add<KORA_RETIME, KORA_DISPATCH>(this);
    } else {
        kora_msg_debug("Using Domain-specific optimization.");
        add<KORA_REGPACK, KORA_QDUP>(this);
        add_domain_interleave(this);
        add<KORA_DISPATCH>(this);
        // These three join the list in pass 1 alone, behind the general dispatch.
        if (KORA_DESIGN::Get()->m_vpr_facade->get_pass_number() == 1)
            add<KORA_SHIFTREG, KORA_TEPA_DUP, KORA_CONVEX_HULL>(this);
    }
}
