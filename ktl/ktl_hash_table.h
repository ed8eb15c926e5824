/*
 * Finds a key by its hash modulo a prime bucket count and then walks the chain there. Nodes come
 * from the list of erased ones first, else from a memory pool; buckets and pool are made together
 * by the first insertion. Derived classes call find_hashed and then insert_hashed with the same
 * hash. When the table grows, its nodes are linked into a larger bucket array and stay where they
 * are in memory.
 */
#pragma once

#include <iterator>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

#include "ktl/ktl_mem_pool.h"

// Gives n itself when it is prime, else the next prime above: 60 gives 61.
constexpr unsigned ktl_hash_lite_get_next_prime(unsigned n) {
    const auto is_prime = [](unsigned number) {
        if (number < 4) return number >= 2;
        if (number % 2 == 0) return false;
        // Dividing instead of squaring the divisor keeps the test from overflowing.
        for (unsigned divisor = 3; divisor <= number / divisor; divisor += 2) {
            if (number % divisor == 0) return false;
        }
        return true;
    };
    while (!is_prime(n)) ++n;
    return n;
}

// 61 buckets become 97: 61 + 30 + 1 is 92, and the next prime is 97.
constexpr unsigned ktl_hash_lite_50_percent_increase_size(unsigned n) {
    return ktl_hash_lite_get_next_prime(n + n / 2 + 1);
}

// The chained hash table behind KTL_HASH_LITE and KTL_HASH_SET_LITE. A NODE has a key and
// a next pointer; nodes never move, and erased ones are used again. An empty table owns no
// memory. Iteration goes by bucket: its order depends on the hash.
template <typename NODE, typename OPS, unsigned FIRST_BLOCK_SIZE>
class KTL_HASH_TABLE {
public:
    using KEY = std::remove_const_t<decltype(NODE::key)>;

    KTL_HASH_TABLE() { set_bucket_count(FIRST_BUCKET_COUNT); }
    KTL_HASH_TABLE(const KTL_HASH_TABLE&) = delete;
    KTL_HASH_TABLE& operator=(const KTL_HASH_TABLE&) = delete;
    ~KTL_HASH_TABLE() { delete_node_pool(); }

    unsigned size() const { return m_count; }
    bool empty() const { return m_count == 0; }

    // Null when the key is absent.
    NODE* find(const KEY& key) { return find_hashed(key, OPS::hash(key)); }
    const NODE* find(const KEY& key) const { return find_hashed(key, OPS::hash(key)); }

    void erase(const KEY& key) {
        if (empty()) return;
        // link points at the pointer that leads to the node, so the head of a bucket and a node
        // further on are unlinked alike.
        NODE** link = &m_buckets[OPS::hash(key) % m_bucket_count];
        while (*link && !OPS::equal((*link)->key, key)) link = &(*link)->next;
        if (!*link) return;
        // The node is unlinked before recycle destroys it. The key may be the node's own, as it
        // isn't read after this.
        recycle(std::exchange(*link, (*link)->next));
        --m_count;
    }

    // What is kept serves the next elements without new memory.
    void clear(bool keep_buckets, bool keep_nodes) {
        // Either way the bucket heads still point at the old nodes, so the array is replaced or
        // dropped below.
        if (keep_nodes) {
            for_each_node([this](NODE* node) { recycle(node); });
        } else {
            delete_node_pool();
        }
        m_count = 0;
        if (!m_buckets) return;
        if (keep_buckets) {
            // The bucket count stays as grown, and the new array starts with null heads.
            create_bucket_array();
        } else {
            m_buckets.reset();
            set_bucket_count(FIRST_BUCKET_COUNT);
        }
        // Buckets and pool exist together or not at all.
        if (m_pool && !m_buckets) create_bucket_array();
        // Happens when the buckets are kept but the nodes are not.
        if (m_buckets && !m_pool) create_node_pool();
    }

    class ITERATOR {
    public:
        using iterator_category = std::forward_iterator_tag;
        using value_type = NODE;
        using difference_type = std::ptrdiff_t;
        using pointer = const NODE*;
        using reference = const NODE&;

        ITERATOR() = default;
        ITERATOR(const KTL_HASH_TABLE* table, unsigned bucket) : m_table(table), m_bucket(bucket) {
            enter_bucket();
        }
        reference operator*() const { return *m_node; }
        pointer operator->() const { return m_node; }
        ITERATOR& operator++() {
            m_node = m_node->next;
            if (!m_node) {
                ++m_bucket;
                enter_bucket();
            }
            return *this;
        }
        ITERATOR operator++(int) {
            ITERATOR before = *this;
            ++*this;
            return before;
        }
        // An iterator that has run out holds a null node, and so does end(), so the node alone
        // decides.
        bool operator==(const ITERATOR& other) const { return m_node == other.m_node; }

    private:
        void enter_bucket() {
            // Without buckets the node stays null, which makes begin() equal end().
            if (!m_table->m_buckets) return;
            for (; m_bucket < m_table->m_bucket_count; ++m_bucket) {
                m_node = m_table->m_buckets[m_bucket];
                if (m_node) return;
            }
        }

        const KTL_HASH_TABLE* m_table = nullptr;
        unsigned m_bucket = 0;
        const NODE* m_node = nullptr;
    };
    ITERATOR begin() const { return ITERATOR(this, 0); }
    ITERATOR end() const { return ITERATOR(this, m_bucket_count); }

protected:
    NODE* find_hashed(const KEY& key, unsigned hash) const {
        // Also covers a table that has no bucket array yet.
        if (empty()) return nullptr;
        NODE* node = m_buckets[hash % m_bucket_count];
        while (node && !OPS::equal(node->key, key)) node = node->next;
        return node;
    }

    // The key must be absent.
    NODE* insert_hashed(const KEY& key, unsigned hash) {
        if (!m_buckets) {
            create_bucket_array();
            create_node_pool();
        }
        NODE*& head = m_buckets[hash % m_bucket_count];
        NODE* node = create_node(key, head);
        head = node;
        // Growing relinks nodes without moving them, so node is still good to return; head is not
        // to be used after this.
        if (++m_count > m_limit) grow();
        return node;
    }

private:
    struct FREE_NODE {
        FREE_NODE* next;
    };
    // A recycled node's memory holds a FREE_NODE, which therefore has to fit in it.
    static_assert(alignof(NODE) <= 8 && sizeof(NODE) >= sizeof(FREE_NODE));

    static constexpr unsigned FIRST_BUCKET_COUNT = ktl_hash_lite_get_next_prime(60);

    void set_bucket_count(unsigned count) {
        m_bucket_count = count;
        // Four fifths of the bucket count, rounded down: 61 buckets allow 48 elements, and the
        // 49th makes the table grow.
        m_limit = static_cast<int>(4 * count) / 5;
    }

    void create_bucket_array() { m_buckets = std::make_unique<NODE*[]>(m_bucket_count); }
    void create_node_pool() { m_pool = std::make_unique<KTL_MEM_POOL>(FIRST_BLOCK_SIZE); }

    NODE* create_node(const KEY& key, NODE* next) {
        void* memory = m_free_list;
        if (m_free_list) {
            m_free_list = m_free_list->next;
        } else {
            memory = m_pool->allocate(sizeof(NODE));
        }
        return new (memory) NODE(key, next);
    }

    void recycle(NODE* node) {
        // The destructor must run first, since the link of the free list is written over the node.
        node->~NODE();
        m_free_list = new (node) FREE_NODE{m_free_list};
    }

    // The heads of the buckets are stale afterwards.
    void delete_node_pool() {
        // Nodes that need no destructor are spared the walk. It depends on the count and the
        // buckets, so it comes before the count is reset.
        if constexpr (!std::is_trivially_destructible_v<NODE>) {
            for_each_node([](NODE* node) { node->~NODE(); });
        }
        m_free_list = nullptr;
        m_count = 0;
        m_pool.reset();
    }

    template <typename CALL>
    void for_each_node(const CALL& call) {
        if (empty()) return;
        for (unsigned bucket = 0; bucket < m_bucket_count; ++bucket) {
            // The next node is read before the call, which may destroy the current one.
            for (NODE* node = m_buckets[bucket]; node;) call(std::exchange(node, node->next));
        }
    }

    void grow() {
        const unsigned old_count = m_bucket_count;
        const std::unique_ptr<NODE*[]> old_buckets = std::move(m_buckets);
        set_bucket_count(ktl_hash_lite_50_percent_increase_size(old_count));
        create_bucket_array();
        for (unsigned bucket = 0; bucket < old_count; ++bucket) {
            for (NODE* node = old_buckets[bucket]; node;) {
                // Nodes don't store their hash, so it is computed again for the new bucket count.
                NODE*& head = m_buckets[OPS::hash(node->key) % m_bucket_count];
                // Saves the rest of the old chain while the node is put in front of its new one;
                // the next line then moves on to that rest.
                NODE* next = std::exchange(node->next, head);
                head = std::exchange(node, next);
            }
        }
    }

    unsigned m_count = 0;
    unsigned m_bucket_count;
    unsigned m_limit;  // the table grows when it holds more than this
    std::unique_ptr<NODE*[]> m_buckets;
    FREE_NODE* m_free_list = nullptr;
    std::unique_ptr<KTL_MEM_POOL> m_pool;
};
