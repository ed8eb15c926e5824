#pragma once

#include <string>
#include <vector>

// Settings: named texts in one store for the process, filled before a library is loaded.
// A reader gives its own default, which holds while the setting is not set or has no such value.
// HOST_SETTINGS_FILE names the user's file; one that can't be read ends the process with a message.
bool cfg_is_on(const char* name, bool def);
int cfg_get_int_value(const char* name, int def);
double cfg_get_double_value(const char* name, double def);
std::string cfg_get_value(const char* name, const char* def);

// A text from the user's file had no such value. The user was told; a program should end with an error.
bool cfg_has_bad_value();
// The names in the user's file that nothing has asked for so far.
std::vector<std::string> cfg_get_unread_names();

// An empty text makes the setting not set.
void cfg_set_value(const char* name, const char* text);
// A program's own settings, written like a file. What the user's file names stays as it says.
void cfg_set_program_values(const char* lines);
