/*
 * Finds engine libraries from the running program's real path, whatever the working directory.
 */
#include "host/run/engine_file.h"

#include <filesystem>

std::string get_engine_path(const std::string& library) {
    return std::filesystem::canonical("/proc/self/exe").parent_path().parent_path() / "lib" / library;
}
