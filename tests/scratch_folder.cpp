/*
 * Creates a folder of unique name under the test directory, reads files from it, and removes it
 * with its contents on destruction.
 */
#include "tests/scratch_folder.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <sstream>

SCRATCH_FOLDER::SCRATCH_FOLDER() : m_path(testing::TempDir() + "test_XXXXXX") {
    // Replaces the X characters in place, so m_path then holds the real name.
    mkdtemp(m_path.data());
}

SCRATCH_FOLDER::~SCRATCH_FOLDER() {
    std::filesystem::remove_all(m_path);
}

std::string SCRATCH_FOLDER::read(const std::string& name) const {
    std::ostringstream text;
    text << std::ifstream(*this / name).rdbuf();
    return text.str();
}
