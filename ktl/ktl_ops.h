#pragma once

#include <cstdint>
#include <string>

// Hash and equality of the keys of the KTL hash tables. A key type of one's own gets a
// class with the same two functions.
template <typename KEY>
struct KTL_OPS;

template <typename OBJECT>
struct KTL_OPS<OBJECT*> {
    static unsigned hash(const OBJECT* key) {
        const auto address = reinterpret_cast<std::uintptr_t>(key);
        return static_cast<unsigned>(address) * 2 ^ static_cast<unsigned>(address >> 33);
    }
    static bool equal(const OBJECT* a, const OBJECT* b) { return a == b; }
};

template <>
struct KTL_OPS<unsigned> {
    static unsigned hash(unsigned key) { return key; }
    static bool equal(unsigned a, unsigned b) { return a == b; }
};

template <>
struct KTL_OPS<std::string> {
    static unsigned hash(const std::string& key) {
        unsigned hash = 0;
        for (const char c : key) {
            hash ^= (hash << 5) + (hash >> 2) + static_cast<unsigned>(static_cast<signed char>(c));
        }
        return hash;
    }
    static bool equal(const std::string& a, const std::string& b) { return a == b; }
};
