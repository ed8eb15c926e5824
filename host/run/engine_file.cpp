#include "host/run/engine_file.h"

#include <dlfcn.h>

#include <filesystem>

std::string find_engine(const std::string& library, const char* function) {
    const std::filesystem::path program = std::filesystem::canonical("/proc/self/exe");
    const std::string path = program.parent_path().parent_path() / "lib" / library;
    void* handle = dlopen(path.c_str(), RTLD_LAZY);
    if (!handle) return path;
    const bool has_function = dlsym(handle, function);
    dlclose(handle);
    return has_function ? path : "";
}
