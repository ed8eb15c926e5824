#include "host/common/fio.h"

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

namespace {

std::string& get_project_dir() {
    static auto* path = new std::string;
    return *path;
}

}  // namespace

FIO_PATH::FIO_PATH(const std::string& path) {
    const size_t slash = path.rfind('/');
    m_filename = path.substr(slash == std::string::npos ? 0 : slash + 1);
    if (slash != std::string::npos) m_directory = path.substr(0, slash == 0 ? 1 : slash);
}

std::string FIO_PATH::fullpath() const {
    if (m_directory.empty()) return m_filename;
    if (m_filename.empty()) return m_directory;
    return m_directory + (m_directory.ends_with('/') ? "" : "/") + m_filename;
}

std::string FIO_PATH::get_relative_to(const std::string& directory) const {
    namespace fs = std::filesystem;
    std::error_code error;
    const fs::path path = fs::absolute(fullpath(), error).lexically_normal();
    return path.lexically_relative(fs::absolute(directory, error).lexically_normal() / "").string();
}

bool FIO_FILE_SYSTEM::exists(const std::string& path) {
    return ::access(path.c_str(), F_OK) == 0;
}

int FIO_FILE_SYSTEM::mkdir(const std::string& path) {
    return ::mkdir(path.c_str(), 0777);
}

std::FILE* FIO_FILE_SYSTEM::fopen(const std::string& path, const char* mode) {
    return std::fopen(path.c_str(), mode);
}

int osi_native_remove(const char* path) {
    return std::remove(path);
}

const std::string& gen_get_project_dir_path() {
    std::string& path = get_project_dir();
    std::error_code error;
    if (path.empty()) path = std::filesystem::current_path(error).string();
    return path;
}

void gen_set_project_dir_path(const std::string& path) {
    get_project_dir() = path;
}
