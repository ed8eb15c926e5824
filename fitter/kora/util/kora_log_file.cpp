#include "fitter/kora/h/kora_log_file.h"

#include <cstdarg>

#include "host/common/fio.h"

bool KORA_LOG_FILE::open(const char* name, const char* mode) {
    m_file.reset(FIO_FILE_SYSTEM::fopen(name, mode));
    return is_open();
}

void KORA_LOG_FILE::printf(const char* format, ...) {
    if (!m_file) return;
    va_list args;
    va_start(args, format);
    std::vfprintf(m_file.get(), format, args);
    va_end(args);
}
