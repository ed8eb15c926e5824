/*
 * Keeps process-wide state for a recompile: a flag, the set of vetoed locations and a pointer to
 * directives, which is stored without taking ownership.
 */
#include "host/fitter/snapbuild_op.h"

#include <unordered_set>

namespace {

bool s_is_place_fixup = false;
A2C_DIRECTIVES* s_previous_directives = nullptr;

// Built on first use, so even a call during static initialization finds a constructed set. Vetoes
// add up; switching place-fixup off doesn't clear them.
std::unordered_set<unsigned>& get_vetoed() {
    static std::unordered_set<unsigned> vetoed;
    return vetoed;
}

}  // namespace

bool SNAPBUILD_OP::is_recompile_place_fixup_kora() {
    return s_is_place_fixup;
}

void SNAPBUILD_OP::set_place_fixup(bool on) {
    s_is_place_fixup = on;
}

void SNAPBUILD_OP::set_veto_routing_preservation(unsigned location_index) {
    get_vetoed().insert(location_index);
}

bool SNAPBUILD_OP::is_candidate_for_routing_preservation(unsigned location_index) {
    return !get_vetoed().contains(location_index);
}

A2C_DIRECTIVES* SNAPBUILD_OP::get_previous_a2c_directives() {
    return s_previous_directives;
}

void SNAPBUILD_OP::set_previous_a2c_directives(A2C_DIRECTIVES* directives) {
    s_previous_directives = directives;
}
