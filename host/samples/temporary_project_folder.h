#pragma once

#include <filesystem>

// While it lives, the project directory is a new temporary one, so that the memory files which a sample
// design has, or an engine writes, go with it. One at a time.
class TEMPORARY_PROJECT_FOLDER {
public:
    TEMPORARY_PROJECT_FOLDER();
    ~TEMPORARY_PROJECT_FOLDER();
    TEMPORARY_PROJECT_FOLDER(const TEMPORARY_PROJECT_FOLDER&) = delete;

    const std::filesystem::path& path() const { return m_path; }

private:
    std::filesystem::path m_path;
    std::string m_directory_before;
    bool m_is_made;
};
