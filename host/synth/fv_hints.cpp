/*
 * Holds the shared parts of the formal-verification hints: one instance of each manager for the
 * process, and the map from a multiplexer to its hint. It also tells whether an instance lies
 * within a black box.
 */
#include "host/synth/fv_hints.h"

#include "host/common/cmp.h"
#include "host/common/hdb.h"

namespace SYNTH::SUTIL {

template <class MANAGER>
std::shared_ptr<MANAGER> FV_HINT_MANAGER<MANAGER>::get_instance() {
    static const std::shared_ptr<MANAGER> instance = std::make_shared<MANAGER>();
    return instance;
}

// The body of `get_instance` is seen by this file alone, so a new kind of manager needs a line
// here or its users won't link.
template class FV_HINT_MANAGER<MUX2RAM_FV_HINT_MANAGER>;
template class FV_HINT_MANAGER<RAM_BYPASS_FF_HINT_MANAGER>;
template class FV_HINT_MANAGER<SHIFT_REGISTER_FV_HINT_MANAGER>;

std::shared_ptr<MUX2RAM_FV_HINT> MUX2RAM_FV_HINT_MANAGER::get_hint(CDB_SGATE_NODE* mux, bool create) {
    const auto found = m_hints.find(mux);
    if (found != m_hints.end()) return found->second;
    if (!create) return nullptr;
    return m_hints[mux] = std::make_shared<MUX2RAM_FV_HINT>();
}

}  // namespace SYNTH::SUTIL

bool sutil_is_hier_formal_verification_blackbox(HDB_INSTANCE_NAME* name, HDB_INSTANCE_NAME** black_box) {
    const CMP_FACADE* facade = KCU_FRAMEWORK::get_kcu_instance()->get_facade();
    if (!facade) return false;
    // Goes outwards from the instance itself, so the innermost black box is reported. `black_box`
    // stays untouched when there is none.
    for (; name; name = name->get_parent(0)) {
        for (const auto& assignment : facade->get_assignments()) {
            const HDB_CREATE_ASGN_INFO& info = assignment->get_info();
            if (info.variable != ACF_FORMAL_VERIFICATION_BLACKBOX || info.target != name) continue;
            if (black_box) *black_box = name;
            return true;
        }
    }
    return false;
}
