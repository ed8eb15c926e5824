/*
 * Words what the library has to say and passes it to the host: debug lines, names of gates and
 * messages to the user. Names come from a gate's instance name where it has one, with a fallback
 * where it has none. A message gets its location before it is posted, and infer_post does both.
 */
#include "synth/infer/infer_report.h"

#include <memory>

#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "host/gates/cdb_sgate_hierarchy.h"

void infer_msg_debug(const char* format, ...) {
    va_list args;
    va_start(args, format);
    msg_local_vdebug("INFER", MSG_D_LEVEL_2, format, args);
    va_end(args);
}

// A variadic function cannot pass its arguments on as they are, so both overloads hand a va_list
// to the host.
void infer_msg_debug(MSG_D_LEVEL level, const char* format, ...) {
    va_list args;
    va_start(args, format);
    msg_local_vdebug("INFER", level, format, args);
    va_end(args);
}

std::string infer_describe(const CDB_SGATE_NODE* node) {
    return node->get_string_type_name() + " " + node->get_string_hpath();
}

std::string infer_get_short_name(const CDB_SGATE_NODE* node) {
    return node->get_instance_name() ? node->get_instance_name()->get_short_hpath(0) : node->get_name();
}

std::string infer_get_path(const HDB_INSTANCE_NAME* name, CMP_FACADE* facade) {
    std::string path;
    name->get_hierarchy_path(facade->get_namespace()->get_rooted_at(), &path, false, 0);
    return path;
}

std::string infer_get_message_name(const CDB_SGATE_NODE* node, CMP_FACADE* facade,
                                   const CDB_SGATE_HIERARCHY* hierarchy) {
    // The hierarchy is not looked at for a gate with an instance name.
    if (node->get_instance_name()) return infer_get_path(node->get_instance_name(), facade);
    return infer_get_path(hierarchy->get_instance_name(), facade) + "|" + node->get_name();
}

void infer_set_location(MSG_POST* message, const MSG_LOCATION_SCHEMA* location,
                        const HDB_INSTANCE_NAME* name) {
    // Without a location the message stays as it is and the name is not touched.
    if (!location) return;
    message->set_location(location->get_unmodified_source()->get_string(), location, "",
                          name->get_unit_name());
}

void infer_set_location(MSG_POST* message, const CDB_SGATE_NODE* node) {
    const HDB_INSTANCE_NAME* name = node ? node->get_instance_name() : nullptr;
    if (name) infer_set_location(message, name->get_location(), name);
}

void infer_post(MSG_POST* message, const CDB_SGATE_NODE* node) {
    // Takes ownership before anything else, so the message is deleted even if a later step throws.
    const std::unique_ptr<MSG_POST> owner(message);
    infer_set_location(message, node);
    message->post();
}
