#pragma once

class A2C_DIRECTIVES;

// Place-fixup: a recompile that improves an already routed design.
class SNAPBUILD_OP {
public:
    static bool is_recompile_place_fixup_kora();  // false in an ordinary run; fixed during a call
    static void set_place_fixup(bool on);

    // Global placement ids whose routing must not be kept.
    static void set_veto_routing_preservation(unsigned location_index);
    static bool is_candidate_for_routing_preservation(unsigned location_index);

    static A2C_DIRECTIVES* get_previous_a2c_directives();                 // null in an ordinary run
    static void set_previous_a2c_directives(A2C_DIRECTIVES* directives);  // the caller's; null ends it
};
