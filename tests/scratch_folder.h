#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>
#include <string>

// A new folder for the files of one test, gone at its end. Tests that run at once don't meet in it.
class SCRATCH_FOLDER {
public:
    SCRATCH_FOLDER() : m_path(testing::TempDir() + "test_XXXXXX") { mkdtemp(m_path.data()); }
    ~SCRATCH_FOLDER() { std::filesystem::remove_all(m_path); }
    SCRATCH_FOLDER(const SCRATCH_FOLDER&) = delete;
    SCRATCH_FOLDER& operator=(const SCRATCH_FOLDER&) = delete;

    const std::string& path() const { return m_path; }
    std::string operator/(const std::string& name) const { return m_path + "/" + name; }

private:
    std::string m_path;
};
