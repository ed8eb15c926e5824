/*
 * Maps zeroed memory in large parts and counts the live nodes on each page of 64 ids. A page that
 * loses its last node becomes a candidate, and take_empty_pages hands out those candidates that
 * can get no more nodes. Pages must be added in ascending order, because add looks only at the
 * last one and find searches by number.
 */
#include "host/timing/tdb_node_table.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <new>
#include <utility>

void TDB_NODE_MEMORY::add_part() {
    // Not calloc, which may write all the zeros at once.
    void* part = mmap(nullptr, PART_SIZE, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (part == MAP_FAILED) throw std::bad_alloc();
    m_parts.emplace_back(part);
}

void TDB_NODE_MEMORY::FREE::operator()(void* memory) const {
    munmap(memory, PART_SIZE);
}

void TDB_NODE_MEMORY::clear(void* page) {
    // Where the system's pages are larger, it would clear the neighbours too.
    static const bool can_clear = sysconf(_SC_PAGESIZE) <= long(PAGE_SIZE);
    if (can_clear) madvise(page, PAGE_SIZE, MADV_DONTNEED);
}

void TDB_NODE_PAGES::add(unsigned id) {
    if (m_pages.empty() || m_pages.back().number != id / SIZE) m_pages.push_back({id / SIZE, 0});
    ++m_pages.back().node_count;
    ++m_node_count;
}

void TDB_NODE_PAGES::remove(unsigned id) {
    --m_node_count;
    if (--find(id / SIZE).node_count == 0) m_empty_pages.push_back(id / SIZE);
}

TDB_NODE_PAGES::PAGE& TDB_NODE_PAGES::find(unsigned number) {
    return *std::ranges::lower_bound(m_pages, number, {}, &PAGE::number);
}

std::vector<unsigned> TDB_NODE_PAGES::take_empty_pages(unsigned id_count) {
    // With 130 ids, page 1 (64 to 127) is complete, but page 2 is dropped as a candidate because
    // its ids run up to 191.
    std::erase_if(m_empty_pages, [&](unsigned number) {
        return (number + 1) * SIZE > id_count ||
               find(number).node_count > 0;  // more nodes will come, or have
    });
    m_dead_count += m_empty_pages.size();
    // Waiting until more than half are dead spreads the cost of a sweep: of 10 pages, the sixth
    // dead one starts it.
    if (m_dead_count > m_pages.size() / 2) {
        const unsigned last = m_pages.back().number;
        std::erase_if(m_pages, [&](const PAGE& page) { return page.node_count == 0 && page.number != last; });
        m_dead_count = 0;
    }
    return std::exchange(m_empty_pages, {});
}
