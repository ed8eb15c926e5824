#include "fitter/kora/h/kora_verify.h"

#include <algorithm>
#include <ranges>

#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/resyn/kora_vars.h"

namespace {

// The function of the first table, with each further one in the place of its output. The labels are those
// of the debug lines; null: none.
template <typename LUTS>
BDD_KBDD get_function(KORA_VARS& vars, const LUTS& luts, const char* root_label, const char* label) {
    if (root_label) KORA_VARS::show_lut_config(luts.front(), root_label);
    BDD_KBDD fn = vars.expand_node(luts.front());
    for (CDB_ATOM_NODE* lut : luts | std::views::drop(1)) {
        if (label) KORA_VARS::show_lut_config(lut, label);
        const KORA_RESYN_VAR* output = vars.find_var(lut);
        kora_require(output, "output");
        fn = fn.Compose(vars.expand_node(lut), output->id);
    }
    return fn;
}

}  // namespace

bool KORA_VERIFY::verify(const std::vector<CDB_ATOM_NODE*>& old_nodes,
                         const std::vector<CDB_ATOM_NODE*>& new_nodes) const {
    if (old_nodes.empty() || new_nodes.empty()) return false;
    kora_require(are_equal(old_nodes, new_nodes), "ret");
    return true;
}

bool KORA_VERIFY::are_equal(const std::vector<CDB_ATOM_NODE*>& old_nodes,
                            const std::vector<CDB_ATOM_NODE*>& new_nodes) const {
    const std::unique_ptr<BDD_KBDD_MGR> bdd_mgr = kora_make_bdd_mgr();
    KORA_VARS vars(bdd_mgr.get());
    const auto label = [this](const char* text) { return m_verbose ? text : nullptr; };
    const BDD_KBDD fn1 = get_function(vars, old_nodes, label("ROOT NODE"), label("EXPAND NODE"));
    const BDD_KBDD fn2 =
        get_function(vars, std::views::reverse(new_nodes), label("NEW LUT"), label("NEW LUT"));
    // A wrong bit in a mask that reads an open pin would hide behind the pin's other value.
    const bool is_readable = !KORA_VARS::is_plain_lut(old_nodes.front()) ||
                             std::ranges::all_of(new_nodes, KORA_VARS::is_plain_lut);
    if (fn1 != fn2 || !is_readable) {
        kora_msg_debug("Verification FAILED");
        kora_msg_debug("fn1 support:");
        vars.show_support(fn1);
        kora_msg_debug("fn2 support:");
        vars.show_support(fn2);
        return false;
    }
    if (m_verbose) {
        kora_msg_debug("Verification SUCCEEDED");
        vars.show_support(fn1);
    }
    return true;
}
