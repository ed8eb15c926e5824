#include "fitter/kora/h/kora_ofile.h"

#include <boost/filesystem/operations.hpp>

#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "host/common/fio.h"

KORA_OFILE::KORA_OFILE(const char* dir, const char* name, const char* ext, KORA_MSG* msg) : m_msg(msg) {
    create_unique_filename(dir, name, ext);
    m_file.open(m_path, std::ios::out | std::ios::trunc);
    kora_require(m_file.is_open(), "m_file.is_open()");
    if (m_msg) m_msg->printf("Opened file %s for write.", m_path.c_str());
}

KORA_OFILE::~KORA_OFILE() {
    kora_require(m_file.is_open(), "m_file.is_open()");
    m_file.close();
    if (!m_msg) return;
    if (m_file.fail()) {
        m_msg->printf("Cannot write file %s.", m_path.c_str());
    } else {
        m_msg->printf("Closed file %s.", m_path.c_str());
    }
}

void KORA_OFILE::create_unique_filename(const char* dir, const char* name, const char* ext) {
    constexpr size_t BUF_SIZE = 128;
    if (dir) create_directory(dir);
    const std::string stem = dir ? std::string(dir) + "/" + name : name;
    m_path = stem + "." + ext;
    for (int n = 0;; n++) {
        kora_require(m_path.size() < BUF_SIZE, "num_chars < BUF_SIZE");
        if (!FIO_FILE_SYSTEM::exists(m_path)) return;
        m_path = stem + "_" + std::to_string(n) + "." + ext;
    }
}

void KORA_OFILE::create_directory(const char* dir) {
    const bool exists = FIO_FILE_SYSTEM::exists(dir);
    boost::system::error_code unreadable;  // answers false then, like for a plain file
    kora_require(exists ? boost::filesystem::is_directory(dir, unreadable) : FIO_FILE_SYSTEM::mkdir(dir) == 0,
                 (std::string("Cannot create directory ") + dir + ".").c_str());
    if (!exists && m_msg) m_msg->printf("Created Directory: %s", dir);
}
