#pragma once

#include <memory>
#include <vector>

// A growing table by id whose entries keep their address: growth never copies what is there.
template <class T>
class TDB_SLOTS {
public:
    T& operator[](unsigned id) const { return m_blocks[id >> BLOCK_BITS][id & BLOCK_MASK]; }
    unsigned size() const { return m_size; }

    void grow_to(unsigned size) {
        while (m_blocks.size() << BLOCK_BITS < size)
            m_blocks.push_back(std::make_unique<T[]>(1u << BLOCK_BITS));
        if (m_size < size) m_size = size;
    }

private:
    static constexpr unsigned BLOCK_BITS = 10;
    static constexpr unsigned BLOCK_MASK = (1u << BLOCK_BITS) - 1;

    std::vector<std::unique_ptr<T[]>> m_blocks;
    unsigned m_size = 0;
};
