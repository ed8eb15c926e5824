// Making and wiring megafunction instances.

#include "host/common/hdb.h"
#include "host/common/msg.h"
#include "host/gates/gate_functions.h"

// Makes a new location with the same file, and the line too if the original has one, so that two
// instance names don't share one object. The location must not be null.
static MSG_LOCATION_SCHEMA* copy(const MSG_LOCATION_SCHEMA* location) {
    const std::string& file = location->get_unmodified_source()->get_string();
    const auto* in_text = dynamic_cast<const MSG_TEXT_LOCATION_SCHEMA*>(location);
    return in_text ? new MSG_TEXT_LOCATION_SCHEMA(file, in_text->get_line()) : new MSG_LOCATION_SCHEMA(file);
}

CDB_SGATE_COMPONENT* rtl_create_component_instance(BASEX_ELABORATE_INFO*, CMP_FACADE*,
                                                   CDB_SGATE_NODE* name_node, CDB_SGATE_COMPONENT_TYPE type,
                                                   bool) {
    auto* component = new CDB_SGATE_COMPONENT(type);
    // Types not listed here, whatever they are, get "ram".
    const char* suffix = type == CDB_SGATE_COMPONENT_LPM_ROM         ? "rom"
                         : type == CDB_SGATE_COMPONENT_ORVSHIFT_TAPS ? "shift_taps"
                         : type == CDB_SGATE_COMPONENT_MULT || type == CDB_SGATE_COMPONENT_MULT_ADD ? "mult"
                                                                                                    : "ram";
    // Has to come before the location is set below, since that goes through the component's
    // instance name.
    sutil_create_synthesized_name(component, name_node, suffix);
    // Messages about the instance are to point at the source of what it replaces.
    const HDB_INSTANCE_NAME* replaced = name_node->get_instance_name();
    // A replaced gate may lack a name or a location; the component's own location is then left
    // alone.
    if (replaced && replaced->get_location())
        component->get_instance_name()->set_location(copy(replaced->get_location()));
    return component;
}

void rtl_set_component_int_parameter(CDB_SGATE_COMPONENT* component, BASEX_ELABORATE_INFO*, const char* name,
                                     int value) {
    component->set_parameter(name, value);
}

void rtl_set_component_string_parameter(CDB_SGATE_COMPONENT* component, BASEX_ELABORATE_INFO*,
                                        const char* name, const char* value) {
    // Builds a std::string from value, which therefore must not be null.
    component->set_parameter(name, std::string(value));
}

// Gives the component's port the same driver as `from` and returns the new terminal. Null means
// that no terminal was made: `from` is unconnected, or tied to the constant that ignore_code
// names. With IGNORE_GND an input at 0 is left out, but one at 1 is still connected.
CDB_SGATE_ITERM* rtl_connect_iterm_source_to_component(BASEX_ELABORATE_INFO*, CDB_SGATE_ITERM* from,
                                                       CDB_SGATE_COMPONENT* component, const char* port,
                                                       int ignore_code, int is_bus, int bit) {
    if (!cdb_is_connected(from)) return nullptr;
    if (ignore_code == IGNORE_GND && from->is_gnd()) return nullptr;
    if (ignore_code == IGNORE_VCC && from->is_vcc()) return nullptr;
    // A port that is no bus has just bit 0, whatever bit the caller passes.
    CDB_SGATE_ITERM* iterm = component->make_port_iterm(port, is_bus ? bit : 0);
    sutil_copy_fanin(from, iterm);
    return iterm;
}

// Makes the output terminal of the port and hands it the readers of `old`, so that they now read
// the component. The bit counts only for a bus, as with the inputs.
void rtl_component_output_adopt_fanouts(BASEX_ELABORATE_INFO*, CDB_SGATE_OTERM* old,
                                        CDB_SGATE_COMPONENT* component, const char* port, int is_bus,
                                        int bit) {
    component->make_port_oterm(port, is_bus ? bit : 0)->adopt_fanouts(old, false);
}
