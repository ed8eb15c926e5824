/*
 * Checks paths as text and the basic file operations. A path keeps the text it was given, and a
 * relative form is worked out only on request. The file calls report failure by their return
 * value: null from fopen, non-zero from mkdir.
 */
#include "host/common/fio.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "tests/scratch_folder.h"

namespace {

TEST(FIO, full_and_relative_paths) {
    const std::string here = std::filesystem::current_path().string();
    const struct {
        std::string path;
        std::string directory;
        std::string relative;
    } rows[] = {
        {"/a/b/c.mif", "/a", "b/c.mif"}, {"/a/b/c.mif", "/a/x/", "../b/c.mif"}, {"/c.mif", "/", "c.mif"},
        {"c.mif", here, "c.mif"},        {"db/c.mif", "db", "c.mif"},
    };
    for (const auto& row : rows) {
        const FIO_PATH path(row.path);
        EXPECT_EQ(path.fullpath(), row.path);
        // From "/a/x/" the way to "/a/b/c.mif" goes up one level, which gives "../b/c.mif". The
        // slash at the end of the directory makes no difference.
        EXPECT_EQ(path.get_relative_to(row.directory), row.relative) << row.path;
    }
    FIO_PATH joined;
    joined.directory("/a/b");
    joined.filename("c");
    EXPECT_EQ(joined.fullpath(), "/a/b/c");
}

TEST(FIO, files) {
    const SCRATCH_FOLDER scratch;
    const std::string directory = scratch / "new";
    EXPECT_FALSE(FIO_FILE_SYSTEM::exists(directory));
    EXPECT_EQ(FIO_FILE_SYSTEM::mkdir(directory), 0);
    // A directory that already exists counts as a failure, and missing parent directories are not
    // created.
    EXPECT_NE(FIO_FILE_SYSTEM::mkdir(directory), 0);
    EXPECT_NE(FIO_FILE_SYSTEM::mkdir(directory + "/x/y"), 0);
    const std::string path = directory + "/file";
    EXPECT_EQ(FIO_FILE_SYSTEM::fopen(path, "r"), nullptr);
    std::FILE* file = FIO_FILE_SYSTEM::fopen(path, "w");
    ASSERT_NE(file, nullptr);
    std::fclose(file);
    EXPECT_TRUE(FIO_FILE_SYSTEM::exists(path));
    EXPECT_EQ(osi_native_remove(path.c_str()), 0);
    EXPECT_FALSE(FIO_FILE_SYSTEM::exists(path));
}

TEST(FIO, project_directory_is_the_first_current_one) {
    const std::string first = std::filesystem::current_path().string();
    // The first call settles the answer, so it has to come before the current directory changes.
    EXPECT_EQ(gen_get_project_dir_path(), first);
    std::filesystem::current_path("/");
    EXPECT_EQ(gen_get_project_dir_path(), first);
}

}  // namespace
