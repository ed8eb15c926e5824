/*
 * Adds insertion of bare keys to the shared chained table: the key is hashed once, looked up, and
 * linked in only when absent, as insert_hashed demands.
 */
#pragma once

#include "ktl/ktl_hash_table.h"
#include "ktl/ktl_ops.h"

template <typename KEY>
struct KTL_HASH_SET_LITE_NODE {
    KTL_HASH_SET_LITE_NODE(const KEY& new_key, KTL_HASH_SET_LITE_NODE* new_next)
        : key(new_key), next(new_next) {}

    const KEY key;
    KTL_HASH_SET_LITE_NODE* next;
};

// Hash set.
template <typename KEY, typename OPS = KTL_OPS<KEY>>
class KTL_HASH_SET_LITE : public KTL_HASH_TABLE<KTL_HASH_SET_LITE_NODE<KEY>, OPS, 256> {
public:
    // False when the key was there already.
    bool insert(const KEY& key) {
        const unsigned hash = OPS::hash(key);
        if (this->find_hashed(key, hash)) return false;
        this->insert_hashed(key, hash);
        return true;
    }
};
