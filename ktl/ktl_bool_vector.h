/*
 * Packs flags into words and changes whole ranges at once, masking the outer words and filling
 * those between. Growing and shrinking go through the same range assignment. Positions are not
 * checked, so callers must keep them below the size and first no greater than last.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

// Vector of bits, 32 to a word.
class KTL_BOOL_VECTOR {
public:
    explicit KTL_BOOL_VECTOR(unsigned size = 0) : m_words(get_word_count(size)), m_size(size) {}

    unsigned size() const { return m_size; }
    bool get(unsigned bit) const { return m_words[bit / 32] >> bit % 32 & 1; }

    // Sets the bits first to last, both included.
    void assign(unsigned first, unsigned last, bool value) {
        // For bits 5 to 37, from_first spares bits 0 to 4 of word 0, and to_last covers bits 0 to
        // 5 of word 1.
        const std::uint32_t from_first = ~0u << first % 32;
        const std::uint32_t to_last = ~0u >> (31 - last % 32);
        std::uint32_t* first_word = &m_words[first / 32];
        std::uint32_t* last_word = &m_words[last / 32];
        if (first_word == last_word) return assign_masked(*first_word, from_first & to_last, value);
        assign_masked(*first_word, from_first, value);
        std::fill(first_word + 1, last_word, value ? ~0u : 0u);
        assign_masked(*last_word, to_last, value);
    }

    // New bits take the value.
    void resize(unsigned size, bool value) {
        const unsigned old_size = m_size;
        // Words are not given back, so dropped bits are cleared now; later growth with false
        // relies on finding zeros.
        if (size < old_size) assign(size, old_size - 1, false);
        if (get_word_count(size) > m_words.size()) m_words.resize(get_word_count(size));
        m_size = size;
        if (size > old_size && value) assign(old_size, size - 1, true);
    }

private:
    static unsigned get_word_count(unsigned size) { return size / 32 + (size % 32 != 0); }

    static void assign_masked(std::uint32_t& word, std::uint32_t mask, bool value) {
        word = value ? word | mask : word & ~mask;
    }

    std::vector<std::uint32_t> m_words;  // bits from m_size on are 0
    unsigned m_size;
};
