#pragma once

#include <cstdio>
#include <memory>

// A text file of debug output in the current directory. What is printed while it is closed is dropped.
class KORA_LOG_FILE {
public:
    bool open(const char* name, const char* mode = "w");  // false: it stays closed
    void close() { m_file.reset(); }
    bool is_open() const { return m_file != nullptr; }

    void printf(const char* format, ...) __attribute__((format(printf, 2, 3)));

private:
    struct CLOSER {
        void operator()(std::FILE* file) const { std::fclose(file); }
    };
    std::unique_ptr<std::FILE, CLOSER> m_file;
};
