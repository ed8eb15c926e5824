#include "host/samples/temporary_project_folder.h"

#include <unistd.h>

#include "host/common/fio.h"

TEMPORARY_PROJECT_FOLDER::TEMPORARY_PROJECT_FOLDER() : m_directory_before(gen_get_project_dir_path()) {
    std::error_code error;  // TMPDIR may name anything
    const std::filesystem::path parent = std::filesystem::temp_directory_path(error);
    // The process id keeps apart what runs at the same time.
    m_path = (error ? "/tmp" : parent) / ("sample_project_" + std::to_string(getpid()));
    std::filesystem::create_directory(m_path, error);  // whoever writes a file sees a failure
    gen_set_project_dir_path(m_path);
}

TEMPORARY_PROJECT_FOLDER::~TEMPORARY_PROJECT_FOLDER() {
    gen_set_project_dir_path(m_directory_before);
    std::error_code ignored;
    std::filesystem::remove_all(m_path, ignored);
}
