#pragma once

#include <string>

#include "host/common/msg.h"

class CDB_SGATE_HIERARCHY;
class CDB_SGATE_NODE;
class CMP_FACADE;

// How the library speaks: debug lines, internal errors, and messages about a gate.

// A debug line with the tag "INFER", at level 2 or the one given.
[[gnu::format(printf, 1, 2)]] void infer_msg_debug(const char* format, ...);
[[gnu::format(printf, 2, 3)]] void infer_msg_debug(MSG_D_LEVEL level, const char* format, ...);

// A broken promise ends the process with the text of the condition, or with the text given.
#define INFER_FAIL(text) MSG_INTERNAL_ERROR::report(text, "INFER")
#define INFER_ASSERT(condition) ((condition) ? void() : INFER_FAIL(#condition))

std::string infer_describe(const CDB_SGATE_NODE* node);  // for debug lines: its kind and its path

// What messages call a gate: its path below the design's root or, when it has no instance name, the
// hierarchy block's path, "|" and its own name.
std::string infer_get_message_name(const CDB_SGATE_NODE* node, CMP_FACADE* facade,
                                   const CDB_SGATE_HIERARCHY* hierarchy);
// Lets the message point at the gate's place in the user's source, if it has one. The gate may be null.
void infer_set_location(MSG_POST* message, const CDB_SGATE_NODE* node);
// Posts the message, at the gate's place if one is given, and deletes it.
void infer_post(MSG_POST* message, const CDB_SGATE_NODE* node = nullptr);
