#pragma once

#include <string>

// A new folder for the files of one test, gone at its end. Tests that run at once don't meet in it.
class SCRATCH_FOLDER {
public:
    SCRATCH_FOLDER();
    ~SCRATCH_FOLDER();
    SCRATCH_FOLDER(const SCRATCH_FOLDER&) = delete;
    SCRATCH_FOLDER& operator=(const SCRATCH_FOLDER&) = delete;

    const std::string& path() const { return m_path; }
    std::string operator/(const std::string& name) const { return m_path + "/" + name; }
    std::string read(const std::string& name) const;  // the text of a file, "" when there is none

private:
    std::string m_path;
};
