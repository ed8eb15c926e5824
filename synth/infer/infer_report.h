#pragma once

#include <string>

#include "host/common/msg.h"

class CDB_SGATE_HIERARCHY;
class CDB_SGATE_NODE;
class CMP_FACADE;
class HDB_INSTANCE_NAME;

// How the library speaks: debug lines, internal errors, and messages about a gate.

// A debug line with the tag "INFER", at level 2 or the one given.
[[gnu::format(printf, 1, 2)]] void infer_msg_debug(const char* format, ...);
[[gnu::format(printf, 2, 3)]] void infer_msg_debug(MSG_D_LEVEL level, const char* format, ...);

// A broken promise ends the process with the text of the condition, or with the text given.
#define INFER_FAIL(text) MSG_INTERNAL_ERROR::report(text, "INFER")
#define INFER_ASSERT(condition) ((condition) ? void() : INFER_FAIL(#condition))

std::string infer_describe(const CDB_SGATE_NODE* node);  // for debug lines: its kind and its path

std::string infer_get_short_name(const CDB_SGATE_NODE* node);  // for hints: its short path, or its own name
std::string infer_get_path(const HDB_INSTANCE_NAME* name, CMP_FACADE* facade);  // below the design's root
// What messages call a gate: its path below the design's root or, when it has no instance name, the
// hierarchy block's path, "|" and its own name.
std::string infer_get_message_name(const CDB_SGATE_NODE* node, CMP_FACADE* facade,
                                   const CDB_SGATE_HIERARCHY* hierarchy);
// Lets the message point at the gate's place in the user's source, if it has one. The gate may be null.
void infer_set_location(MSG_POST* message, const CDB_SGATE_NODE* node);
// The same for a place, which may be null, and the name that the message is about.
void infer_set_location(MSG_POST* message, const MSG_LOCATION_SCHEMA* location,
                        const HDB_INSTANCE_NAME* name);
// Posts the message, at the gate's place if one is given, and deletes it.
void infer_post(MSG_POST* message, const CDB_SGATE_NODE* node = nullptr);
