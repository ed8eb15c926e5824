/*
 * Checks how output files are named, opened and closed. Each test works in a scratch folder,
 * writes through KORA_OFILE and compares the paths, the contents and the debug lines. Bad
 * directories and names that are too long have to end the process.
 */
#include "fitter/kora/h/kora_ofile.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "fitter/kora/h/kora_msg.h"
#include "tests/fitter/kora/support/debug_lines.h"
#include "tests/scratch_folder.h"

namespace {

// Works in an empty directory of its own and reads the debug lines.
class KORA_OFILE_TEST : public testing::Test {
protected:
    KORA_OFILE_TEST() { std::filesystem::current_path(m_folder.path()); }
    // Leaves the folder before m_folder is destroyed, since members go after this body has run.
    ~KORA_OFILE_TEST() override { std::filesystem::current_path("/"); }

    static std::string write(const char* dir, const std::string& text, KORA_MSG* msg = nullptr) {
        KORA_OFILE file(dir, "top", "v", msg);
        file.m_file << text;
        // The path is copied out before `file` is destroyed, so the closing line is there when the
        // caller looks.
        return file.get_path();
    }

    SCRATCH_FOLDER m_folder;
    DEBUG_LINES m_lines;
};

TEST_F(KORA_OFILE_TEST, never_overwrites) {
    KORA_MSG channel("Verify");
    EXPECT_EQ(write("vdump", "first", &channel), "vdump/top.v");
    EXPECT_EQ(m_lines.take(),
              (std::vector<std::string>{"Created Directory: vdump", "Opened file vdump/top.v for write.",
                                        "Closed file vdump/top.v."}));
    EXPECT_EQ(write("vdump", "second"), "vdump/top_0.v");
    EXPECT_EQ(write("vdump", "third"), "vdump/top_1.v");
    // Read at the end, to show that the later files left the earlier ones as they were.
    EXPECT_EQ(m_folder.read("vdump/top.v") + m_folder.read("vdump/top_0.v") + m_folder.read("vdump/top_1.v"),
              "firstsecondthird");
    EXPECT_EQ(write(nullptr, "here"), "top.v");
    EXPECT_EQ(write(nullptr, "here"), "top_0.v");
}

TEST_F(KORA_OFILE_TEST, failed_write_is_not_called_closed) {
    std::filesystem::create_symlink("/dev/full", "full.v");
    KORA_MSG channel("Verify");
    {
        KORA_OFILE file(nullptr, "top", "v", &channel);
        // Swaps the stream for one on /dev/full, where writing fails for lack of space. The short
        // text waits in the buffer, so the failure shows when the file is flushed at the end of
        // the block. The message still names top.v.
        file.m_file.close();
        file.m_file.open("full.v");
        file.m_file << "text";
    }
    EXPECT_EQ(m_lines.take().back(), "Cannot write file top.v.");
}

TEST_F(KORA_OFILE_TEST, bad_places_end_the_process) {
    write(nullptr, "a plain file");
    EXPECT_DEATH(write("top.v", ""), "Cannot create directory top.v\\.");
    EXPECT_DEATH(write("no/such", ""), "Cannot create directory no/such\\.");

    // "name.v" fits, the numbered form is too long.
    const std::string name(125, 'a');
    // 125 letters and ".v" make 127 characters. The file stays on disk, so the next call has to
    // add "_0", which makes 129.
    EXPECT_EQ(KORA_OFILE(nullptr, name.c_str(), "v", nullptr).get_path().size(), 127u);
    EXPECT_DEATH(KORA_OFILE(nullptr, name.c_str(), "v", nullptr), "num_chars < BUF_SIZE");
}

}  // namespace
