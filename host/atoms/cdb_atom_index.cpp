/*
 * Hands out atom ids in rising order and finds atoms by them through pages of pointers, so lookup
 * is two index steps and a page without atoms can be freed.
 */
#include "host/atoms/cdb_atom_index.h"

unsigned CDB_ATOM_INDEX::add(CDB_ATOM_NODE* atom) {
    const unsigned id = m_next_id++;
    if (id / PAGE_SIZE >= m_pages.size()) {
        // The page that ids have just left stayed for them alone.
        if (!m_pages.empty() && !m_pages.back()->count) m_pages.back().reset();
        m_pages.push_back(std::make_unique<PAGE>());
    }
    PAGE& page = *m_pages.back();
    page.atoms[id % PAGE_SIZE] = atom;
    ++page.count;
    return id;
}

void CDB_ATOM_INDEX::remove(unsigned id) {
    std::unique_ptr<PAGE>& page = m_pages[id / PAGE_SIZE];
    page->atoms[id % PAGE_SIZE] = nullptr;
    // The last page stays even when empty, because add() writes to it unchecked.
    if (--page->count == 0 && &page != &m_pages.back()) page.reset();
}

CDB_ATOM_NODE* CDB_ATOM_INDEX::find(unsigned id) const {
    const unsigned page = id / PAGE_SIZE;
    return page < m_pages.size() && m_pages[page] ? m_pages[page]->atoms[id % PAGE_SIZE] : nullptr;
}
