#pragma once

#include "ktl/ktl_hash_table.h"
#include "ktl/ktl_ops.h"

template <typename KEY, typename VALUE>
struct KTL_HASH_LITE_NODE {
    KTL_HASH_LITE_NODE(const KEY& new_key, KTL_HASH_LITE_NODE* new_next) : key(new_key), next(new_next) {}

    const KEY key;
    VALUE value{};
    KTL_HASH_LITE_NODE* next;
};

// Hash map. References to values stay good until the key is erased.
template <typename KEY, typename VALUE, typename OPS = KTL_OPS<KEY>>
class KTL_HASH_LITE : public KTL_HASH_TABLE<KTL_HASH_LITE_NODE<KEY, VALUE>, OPS, 512> {
public:
    // A new key has the value zero, or what its type is without arguments.
    VALUE& operator[](const KEY& key) {
        const unsigned hash = OPS::hash(key);
        auto* node = this->find_hashed(key, hash);
        return (node ? node : this->insert_hashed(key, hash))->value;
    }
};
