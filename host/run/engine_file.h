#pragma once

#include <string>

// Where the build puts an engine's library: in "lib" beside this program's folder.
std::string get_engine_path(const std::string& library);
