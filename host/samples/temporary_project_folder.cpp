#include "host/samples/temporary_project_folder.h"

#include <cstdlib>

#include "host/common/fio.h"

TEMPORARY_PROJECT_FOLDER::TEMPORARY_PROJECT_FOLDER() : m_directory_before(gen_get_project_dir_path()) {
    std::error_code error;  // TMPDIR may name anything
    const std::filesystem::path parent = std::filesystem::temp_directory_path(error);
    // Never a folder that is there already: it will be removed with all that it holds.
    std::string path = (error ? "/tmp" : parent) / "sample_project_XXXXXX";
    m_is_made = mkdtemp(path.data()) != nullptr;  // whoever writes a file sees a failure
    m_path = path;
    gen_set_project_dir_path(m_path);
}

TEMPORARY_PROJECT_FOLDER::~TEMPORARY_PROJECT_FOLDER() {
    gen_set_project_dir_path(m_directory_before);
    std::error_code ignored;
    if (m_is_made) std::filesystem::remove_all(m_path, ignored);
}
