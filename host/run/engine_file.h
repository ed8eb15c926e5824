#pragma once

#include <string>

// The path of an engine's library beside this program; "" while the library lacks that function. Whether it
// can be opened is seen when it is.
std::string find_engine(const std::string& library, const char* function);
