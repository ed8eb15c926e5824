#pragma once

#include <climits>

#include "host/common/gen.h"

// A stop watch of the host's profile, open for the life of the object.
class KORA_PROFILE_BIN {
public:
    explicit KORA_PROFILE_BIN(const char* name, const char* group = nullptr, int limit = INT_MAX)
        : m_bin(GEN_PROFILE_BINS::open_with_tag("KORA", name, limit, group)) {}
    ~KORA_PROFILE_BIN() { GEN_PROFILE_BINS::close(); }
    KORA_PROFILE_BIN(const KORA_PROFILE_BIN&) = delete;
    KORA_PROFILE_BIN& operator=(const KORA_PROFILE_BIN&) = delete;

    double seconds() const { return m_bin->get_elapsed(1, 0); }

private:
    GEN_PROFILE_BIN* m_bin;
};
