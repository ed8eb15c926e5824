#pragma once

#include <fstream>
#include <string>

class KORA_MSG;

// An output text file that never overwrites another: "dir/name.ext", or the first of "dir/name_0.ext",
// "dir/name_1.ext", … that does not exist yet. The directory is made when it is missing.
class KORA_OFILE {
public:
    // `dir` null: the current directory. `msg` may be null; otherwise it outlives the file and is told
    // what is opened and closed.
    KORA_OFILE(const char* dir, const char* name, const char* ext, KORA_MSG* msg);
    ~KORA_OFILE();
    KORA_OFILE(const KORA_OFILE&) = delete;
    KORA_OFILE& operator=(const KORA_OFILE&) = delete;

    const std::string& get_path() const { return m_path; }

    std::ofstream m_file;  // open while the object lives; the owner writes into it

private:
    void create_unique_filename(const char* dir, const char* name, const char* ext);
    void create_directory(const char* dir);

    std::string m_path;
    KORA_MSG* m_msg;
};
