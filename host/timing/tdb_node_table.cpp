#include "host/timing/tdb_node_table.h"

#include <sys/mman.h>

#include <cstdlib>
#include <new>
#include <utility>

void TDB_NODE_MEMORY::add_part() {
    std::size_t size = PART_SIZE + PAGE_SIZE;
    void* part = std::calloc(size, 1);
    if (!part) throw std::bad_alloc();
    m_owned.emplace_back(part);
    m_parts.push_back(std::align(PAGE_SIZE, PART_SIZE, part, size));
}

void TDB_NODE_MEMORY::FREE::operator()(void* memory) const {
    std::free(memory);
}

void TDB_NODE_MEMORY::clear(void* page) {
    madvise(page, PAGE_SIZE, MADV_DONTNEED);
}

void TDB_NODE_PAGES::add(unsigned id) {
    ++m_counts.try_emplace(m_counts.end(), id / SIZE, 0)->second;
    ++m_node_count;
}

void TDB_NODE_PAGES::remove(unsigned id) {
    --m_node_count;
    const auto page = m_counts.find(id / SIZE);
    if (--page->second > 0) return;
    m_empty_pages.push_back(page->first);
    m_counts.erase(page);
}

std::vector<unsigned> TDB_NODE_PAGES::take_empty_pages(unsigned id_count) {
    std::erase_if(m_empty_pages, [&](unsigned page) {
        return (page + 1) * SIZE > id_count || m_counts.contains(page);  // more nodes will come, or have
    });
    return std::exchange(m_empty_pages, {});
}
