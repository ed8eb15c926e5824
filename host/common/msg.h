#pragma once

#include <cstdarg>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "ktl/msg_internal_error.h"

class MSG_REPORT;

enum MSG_D_LEVEL { MSG_D_LEVEL_0, MSG_D_LEVEL_1, MSG_D_LEVEL_2, MSG_D_LEVEL_3, MSG_D_LEVEL_4 };
enum MSG_POST_TYPE { MSG_POST_ERROR, MSG_POST_INFO, MSG_POST_WARNING };

// Debug text. Prints one line, when the level is at most that of the tag, and says whether it
// did. The settings "msg_debug_level" and, with "msg_debug_per_subsystem" on,
// "<subsystem>_debug_msg_level" give the level, -1 being silent. The subsystem is the tag up to
// "::", in lower case. Any thread may print.
// The text "LevelDbg" only asks: nothing is printed.
bool msg_local_vdebug(const char* tag, MSG_D_LEVEL level, const char* format, va_list args);

class MSG_D {
public:
    static bool debug_messages_enabled(const char* tag);
};

// A file that the user's source names, as the user wrote it.
class MSG_IDENTIFIER {
public:
    explicit MSG_IDENTIFIER(const std::string& text) : m_text(text) {}
    const std::string& get_string() const { return m_text; }

private:
    std::string m_text;
};

// Where in the user's source a name was declared.
class MSG_LOCATION_SCHEMA {
public:
    explicit MSG_LOCATION_SCHEMA(const std::string& file) : m_source(new MSG_IDENTIFIER(file)) {}
    virtual ~MSG_LOCATION_SCHEMA() = default;

    MSG_IDENTIFIER* get_unmodified_source() const { return m_source.get(); }  // never null
    virtual int get_kind() const { return 0; }                                // 1: a MSG_TEXT_LOCATION_SCHEMA

private:
    std::unique_ptr<MSG_IDENTIFIER> m_source;
};

class MSG_TEXT_LOCATION_SCHEMA : public MSG_LOCATION_SCHEMA {
public:
    MSG_TEXT_LOCATION_SCHEMA(const std::string& file, int line) : MSG_LOCATION_SCHEMA(file), m_line(line) {}

    int get_kind() const override { return 1; }
    int get_line() const { return m_line; }

private:
    int m_line;
};

// Where messages and debug lines go: standard output, unless a receiver is set.
class MSG_SINK {
public:
    struct ENTRY {
        // A message.
        MSG_POST_TYPE type = MSG_POST_INFO;
        unsigned id = 0;
        std::string identifier;
        std::string text;  // of a debug line too, without its line end
        std::string file;  // "" when the message has no location
        int line = 0;
        std::vector<ENTRY> sub_messages;
        // A debug line.
        std::string tag;  // "" for a message
        MSG_D_LEVEL level = MSG_D_LEVEL_0;
    };

    // The receiver must not post. Null: standard output again.
    static void set(std::function<void(const ENTRY&)> receiver);
    static void show(const ENTRY& entry);  // as without a receiver
};

// A message to the user. It belongs to whoever holds the pointer.
class MSG_BASE {
public:
    virtual ~MSG_BASE() = default;

    // The stored text is "text/IDENTIFIER". In it "%n!s!" stands for the n-th argument, a
    // const char*, and "%n!d!" for the n-th argument, an int.
    void fill_args(const char* stored, ...);
    void set_id(unsigned id) { m_entry.id = id; }

protected:
    explicit MSG_BASE(MSG_POST_TYPE type) { m_entry.type = type; }

    MSG_SINK::ENTRY m_entry;
};

class MSG_POST : public MSG_BASE {
public:
    // Copies what it needs. The location may be null.
    void set_location(const std::string& source_text, const MSG_LOCATION_SCHEMA* location,
                      const std::string& empty, const std::string& unit_name);
    void add_sub_message(const MSG_POST* message);  // takes a copy
    void post() const;                              // shows it with its sub-messages

protected:
    MSG_POST(MSG_POST_TYPE type, bool is_shown) : MSG_BASE(type), m_is_shown(is_shown) {}

private:
    bool m_is_shown;
};

class MSG_E : public MSG_POST {
public:
    explicit MSG_E(MSG_REPORT*) : MSG_POST(MSG_POST_ERROR, true) {}
};

class MSG_I : public MSG_POST {
public:
    explicit MSG_I(MSG_REPORT*) : MSG_I(true) {}

protected:
    explicit MSG_I(bool is_shown) : MSG_POST(MSG_POST_INFO, is_shown) {}
};

class MSG_W : public MSG_POST {
public:
    explicit MSG_W(MSG_REPORT*) : MSG_W(true) {}

protected:
    explicit MSG_W(bool is_shown) : MSG_POST(MSG_POST_WARNING, is_shown) {}
};

// Posts a message without location or sub-messages: msg_post<MSG_E>(id, stored text, arguments).
template <class MESSAGE, class... ARGS>
void msg_post(unsigned id, const char* stored, ARGS... args) {
    MESSAGE message(nullptr);
    message.set_id(id);
    message.fill_args(stored, args...);
    message.post();
}

// Stand for suppressed messages: they take every operation and show nothing.
class MSG_I_NULL : public MSG_I {
public:
    MSG_I_NULL() : MSG_I(false) {}
};

class MSG_W_NULL : public MSG_W {
public:
    MSG_W_NULL() : MSG_W(false) {}
};

// The message ids that are known, and those that the user wants to see no more.
class MSG_INDEX {
public:
    static MSG_INDEX* get_default_index();

    bool is_suppressed(unsigned id) const;  // never for an error
    void suppress(unsigned id, bool is_suppressed);

private:
    friend class MSG_ID_REGISTRAR;
    std::map<unsigned, MSG_POST_TYPE> m_types;
    std::set<unsigned> m_suppressed;
};

// Enters the message ids of a library into the index for as long as the library is loaded.
class MSG_ID_REGISTRAR {
public:
    MSG_ID_REGISTRAR(const unsigned* ids, const MSG_POST_TYPE* types, int count);
    ~MSG_ID_REGISTRAR();
    MSG_ID_REGISTRAR(const MSG_ID_REGISTRAR&) = delete;
    MSG_ID_REGISTRAR& operator=(const MSG_ID_REGISTRAR&) = delete;

private:
    const unsigned* m_ids;
    int m_count;
};

// Names the part of the system that a source file's memory counts for. Nothing is counted.
class MEM_INITIALIZER {
public:
    explicit MEM_INITIALIZER(const char*) {}
};
