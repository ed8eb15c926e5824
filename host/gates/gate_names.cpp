// Names for gates that synthesis adds.

#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "host/gates/gate_functions.h"

// Every name given in this file comes from here. Keeping names apart is left to the namespace, so
// callers may ask for the same base again and again.
static HDB_INSTANCE_NAME* make_name(HDB_INSTANCE_NAME* scope, const std::string& base) {
    return KCU_FRAMEWORK::get_kcu_instance()->get_facade()->get_namespace()->make_unique_name(scope, base);
}

// The gate may have been made under the name of another one: its own name changes too.
static void give_instance_name(CDB_SGATE_NODE* gate, HDB_INSTANCE_NAME* name) {
    gate->set_instance_name(name);
    gate->set_name(name->get_unit_name());
}

static void name_after(CDB_SGATE_NODE* gate, HDB_INSTANCE_NAME* base, const std::string& suffix) {
    // The new gate becomes a sibling of its base: for "ram" below "top", the suffix "mux" asks for
    // "ram~mux" below "top". A base without a parent serves as the scope itself.
    HDB_INSTANCE_NAME* scope = base->get_parent(0) ? base->get_parent(0) : base;
    give_instance_name(gate, make_name(scope, base->get_unit_name() + "~" + suffix));
}

// Own names are drawn from the same store as instance names, so that they are unique too.
static void give_own_name(CDB_SGATE_NODE* gate, const std::string& name) {
    gate->set_name(make_name(nullptr, name)->get_unit_name());
}

void sutil_create_synthesized_name(CDB_SGATE_NODE* gate, CDB_SGATE_NODE* base, const char* suffix) {
    // The instance name takes precedence because it carries a place in the hierarchy. The fallback
    // sets only the gate's own name.
    if (base->get_instance_name()) return name_after(gate, base->get_instance_name(), suffix);
    give_own_name(gate, std::string(base->get_name()) + "~" + suffix);
}

void sutil_create_real_or_temp_name(CDB_SGATE_NODE* gate, HDB_INSTANCE_NAME* base, const char* suffix) {
    if (base) return name_after(gate, base, suffix);
    give_own_name(gate, std::string("~") + suffix);
}

void rtl_synth_op_name(CDB_SGATE_NODE* op, CDB_SGATE_NODE* ram) {
    // The cast holds only for an operator gate, which the caller has to guarantee.
    const int type = static_cast<CDB_SGATE_OPERATOR*>(op)->get_operator_type();
    const bool is_mux = type == CDB_SGATE_OPERATOR::MULTIPLEXER;
    const bool is_decoder = type == CDB_SGATE_OPERATOR::DECODER;
    sutil_create_synthesized_name(op, ram, is_mux ? "mux" : is_decoder ? "decoder" : "op");
}

void opt_process_bypass_dff_name(HDB_INSTANCE_NAME* scope, const std::string& name,
                                 std::vector<CDB_SGATE_NODE*>& registers, BASEX_ELABORATE_INFO*, CMP_FACADE*,
                                 bool) {
    // All registers ask for the same name, so their order in the vector decides which of them gets
    // which number.
    for (CDB_SGATE_NODE* dff : registers) give_instance_name(dff, make_name(scope, name));
}

void opt_replace_string_punctuation(std::string* text) {
    for (char& c : *text) {
        // Comparing with fixed ranges keeps the result independent of the locale. Each other byte
        // is replaced one for one, so the length stays, and "a.b" and "a-b" both become "a_b".
        const bool is_kept = (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
        if (!is_kept) c = '_';
    }
}
