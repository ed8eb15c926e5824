#pragma once

#include <algorithm>
#include <memory>
#include <utility>

// One piece of memory of a pool; bytes are handed out from its start to its end.
struct KTL_MEM_BLOCK {
    explicit KTL_MEM_BLOCK(unsigned size)
        : memory(new char[size]()), cursor(memory.get()), free_bytes(size) {}

    char* carve(unsigned size) {
        char* bytes = cursor;
        cursor += size;
        free_bytes -= size;
        return bytes;
    }

    KTL_MEM_BLOCK* next = nullptr;
    std::unique_ptr<char[]> memory;
    char* cursor;
    unsigned free_bytes;
};

// Hands out small pieces of memory that are all given back together, with the pool.
class KTL_MEM_POOL {
public:
    explicit KTL_MEM_POOL(unsigned first_block_size) : m_block_size(first_block_size) {}
    KTL_MEM_POOL(const KTL_MEM_POOL&) = delete;
    KTL_MEM_POOL& operator=(const KTL_MEM_POOL&) = delete;

    ~KTL_MEM_POOL() {
        while (m_head) delete std::exchange(m_head, m_head->next);
    }

    // Zero-filled, aligned to 8 bytes, never null.
    void* allocate(unsigned size) {
        size = round_up(size, 8);
        if (m_head && m_head->free_bytes >= size) return m_head->carve(size);
        KTL_MEM_BLOCK* second = m_head ? m_head->next : nullptr;
        if (second && second->free_bytes >= size) {
            reposition_block(std::exchange(m_head, second));
            return second->carve(size);
        }
        KTL_MEM_BLOCK* block = create_block_for(size);
        void* bytes = block->carve(size);
        if (is_full(*block)) {
            append(block);
            return bytes;
        }
        block->next = second;
        if (!second) m_tail = block;
        KTL_MEM_BLOCK* former = std::exchange(m_head, block);
        if (former) reposition_block(former);
        return bytes;
    }

private:
    static constexpr unsigned BLOCKS_OF_ONE_SIZE = 4;
    static constexpr unsigned MAX_BLOCK_SIZE = 4096;
    static constexpr unsigned FULL_THRESHOLD = 7;

    static unsigned round_up(unsigned size, unsigned unit) { return (size + unit - 1) / unit * unit; }
    static bool is_full(const KTL_MEM_BLOCK& block) { return block.free_bytes <= FULL_THRESHOLD; }

    static KTL_MEM_BLOCK* create_block_of_size(unsigned size) { return new KTL_MEM_BLOCK(size); }

    // A large request gets a block of its own; the others share blocks that grow with the pool.
    KTL_MEM_BLOCK* create_block_for(unsigned size) {
        if (size >= m_block_size) return create_block_of_size(size);
        KTL_MEM_BLOCK* block = create_block_of_size(get_allocation_class(m_block_size));
        if (--m_countdown == 0) {
            m_countdown = BLOCKS_OF_ONE_SIZE;
            m_block_size = std::min(2 * m_block_size, MAX_BLOCK_SIZE);
        }
        return block;
    }

    // The sizes that the general allocator serves without waste.
    static unsigned get_allocation_class(unsigned size) {
        if (size <= 8) return 8;
        if (size <= 64) return round_up(size, 8);
        if (size <= 128) return round_up(size, 16);
        if (size <= 256) return round_up(size, 32);
        if (size <= 512) return round_up(size, 64);
        if (size <= 1024) return round_up(size, 128);
        for (const unsigned step : {1792, 2688, 4032, 5376, 8128}) {
            if (size <= step) return step;
        }
        return round_up(size + 40, 64) - 40;
    }

    // Puts a block that is in no list behind the head, where the roomier ones come first.
    void reposition_block(KTL_MEM_BLOCK* block) {
        if (is_full(*block)) return append(block);
        KTL_MEM_BLOCK* before = m_head;
        while (before->next && before->next->free_bytes > block->free_bytes) before = before->next;
        block->next = before->next;
        before->next = block;
        if (!block->next) m_tail = block;
    }

    void append(KTL_MEM_BLOCK* block) {
        block->next = nullptr;
        (m_head ? m_tail->next : m_head) = block;
        m_tail = block;
    }

    unsigned m_countdown = BLOCKS_OF_ONE_SIZE;  // blocks still to be made at this size
    unsigned m_block_size;
    // The head is carved from; behind it the roomier blocks come first, the full ones last.
    KTL_MEM_BLOCK* m_head = nullptr;
    KTL_MEM_BLOCK* m_tail = nullptr;
};
