#pragma once

#include <chrono>
#include <cstdarg>
#include <ostream>
#include <string>

// Stop watch, made and deleted by GEN_PROFILE_BINS.
class GEN_PROFILE_BIN {
public:
    virtual ~GEN_PROFILE_BIN() = default;
    virtual double get_elapsed(int, int) const;  // seconds so far

private:
    std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
};

// The nested stop watches of the process.
class GEN_PROFILE_BINS {
public:
    static GEN_PROFILE_BIN* open_with_tag(const char* tag, const char* name, int limit, const char* group);
    static GEN_PROFILE_BIN* open(const char* tag, const char* name, int limit);
    static void close(GEN_PROFILE_BIN* = nullptr);  // deletes the innermost one
};

// A stop watch for the life of the object.
class KTL_PROFILER {
public:
    KTL_PROFILER(const char* module, const char* name, int, int limit);
    ~KTL_PROFILER() { GEN_PROFILE_BINS::close(); }
    KTL_PROFILER(const KTL_PROFILER&) = delete;
    KTL_PROFILER& operator=(const KTL_PROFILER&) = delete;
};

class PUT_PROCESSOR_MANAGER {
public:
    // Processors that the process may use: at least 1, at most the limit.
    static int get_max_threads(int limit);
};

// A text of which there is one copy in the process, with a kind. Cheap to copy and compare.
class KSYM {
public:
    static KSYM use(const char* text, int kind);

    const char* get_text() const;
    bool operator==(const KSYM&) const = default;

private:
    struct ENTRY;
    explicit KSYM(const ENTRY* entry) : m_entry(entry) {}
    const ENTRY* m_entry;
};

// Set of enumerators; enumerator e is bit e.
template <typename ENUM, typename WORD>
class GEN_ENUM_FLAG {
public:
    void set(ENUM e, bool value) { m_bits = value ? m_bits | bit(e) : m_bits & ~bit(e); }
    bool test(ENUM e) const { return m_bits & bit(e); }
    bool empty() const { return m_bits == 0; }
    bool intersects(GEN_ENUM_FLAG other) const { return m_bits & other.m_bits; }

private:
    static WORD bit(ENUM e) { return WORD(1) << e; }

    WORD m_bits = 0;
};

// Set of small numbers.
template <typename WORD>
class GEN_BITSET {
public:
    void set(int bit) { m_bits |= WORD(1) << bit; }
    bool test(int bit) const { return m_bits >> bit & 1; }
    bool any() const { return m_bits != 0; }
    WORD& bits() { return m_bits; }

private:
    WORD m_bits = 0;
};

// Base of named attributes of objects.
template <typename OBJECT>
class GEN_ATTR {
public:
    explicit GEN_ATTR(const std::string& name) : m_name(name) {}
    virtual ~GEN_ATTR() = default;
    virtual void dump(std::ostream& out, const OBJECT* object) const = 0;
    virtual int get_type() const = 0;

    const std::string& get_name() const { return m_name; }

private:
    std::string m_name;
};

int gen_stricmp(const char* a, const char* b);  // 0 when equal without regard to case
[[gnu::format(printf, 1, 2)]] std::string stl_sprintf(const char* format, ...);
[[gnu::format(printf, 1, 0)]] std::string stl_vsprintf(const char* format, va_list args);

// True: an unplaced load behind a boundary is passed over, not an internal error.
inline bool gen_debug_is_customer_build() {
    return true;
}

// What the engines note about their use, with int or const char* arguments.
enum TAG_ID : int {
    TAG_SHIFT_REGISTERS = 15,
    TAG_SHIFT_REGISTERS_ALLOWED = 16,  // "allowed" or "not allowed"
    TAG_SHIFT_REGISTER_SLACK = 19,
    TAG_SHIFT_REGISTERS_REJECTED = 20,  // for timing
    TAG_SHIFT_REGISTER_MERGE_OFF = 21,  // across hierarchies
    TAG_SHIFT_REGISTER_ENDS_LEFT_OUT = 22,
    TAG_SHIFT_REGISTER_DISTANCES = 23,  // two
    TAG_SHIFT_REGISTER_EXTRA_INPUTS = 24,
    TAG_SHIFT_REGISTER_EXTRA_OUTPUTS = 25,
    TAG_ROMS = 26,
    TAG_ROMS_ALLOWED = 27,
    TAG_ROM_SLACKS = 30,     // of inputs and outputs
    TAG_ROMS_REJECTED = 31,  // for timing
    TAG_RAMS = 32,
    TAG_RAMS_ALLOWED = 33,
    TAG_REGISTER_BANKS_ALLOWED = 34,
    TAG_MEMORY_CHOICE = 36,
    TAG_MEMORY_BLOCKS_KNOWN = 37,
    TAG_MEMORY_BLOCKS_AVAILABLE = 38  // a size; "available" or "not available"
};

// Nothing is recorded.
inline void tag_it(TAG_ID, ...) {}
