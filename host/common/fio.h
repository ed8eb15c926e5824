#pragma once

#include <cstdio>
#include <string>

// The path of a file: a directory and a name in it.
class FIO_PATH {
public:
    FIO_PATH() = default;
    FIO_PATH(const std::string& path);

    void directory(const std::string& directory) { m_directory = directory; }
    void filename(const std::string& filename) { m_filename = filename; }

    std::string fullpath() const;
    std::string get_relative_to(const std::string& directory) const;

private:
    std::string m_directory;
    std::string m_filename;
};

// Relative names start at the current directory.
class FIO_FILE_SYSTEM {
public:
    static bool exists(const std::string& path);                         // a file or a directory
    static int mkdir(const std::string& path);                           // one level; 0 on success
    static std::FILE* fopen(const std::string& path, const char* mode);  // null on failure; fclose it
};

int osi_native_remove(const char* path);  // 0 on success

// The current directory at the first call, unless another was set before.
const std::string& gen_get_project_dir_path();
void gen_set_project_dir_path(const std::string& path);
