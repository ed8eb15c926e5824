#pragma once

#include <cstddef>
#include <ranges>
#include <type_traits>
#include <vector>

#include "host/atoms/cdb_atom_node.h"
#include "ktl/msg_internal_error.h"

const CDB_ATOM_LINK* get_atom_iterator_begin(const CDB_ATOM_NETLIST* netlist);
const CDB_ATOM_LINK* get_atom_iterator_end(const CDB_ATOM_NETLIST* netlist);

// Walks the atoms of a netlist in creation order. Looking through the hierarchy, a blackbox
// with content is replaced by its content, and boundary atoms are met in the top netlist only.
// An atom made during the walk is met later; any atom but the current one may be deleted.
template <bool IS_CONST = false>
class CDB_ATOM_ITERATOR {
public:
    using value_type = std::conditional_t<IS_CONST, const CDB_ATOM_NODE*, CDB_ATOM_NODE*>;
    using difference_type = std::ptrdiff_t;

    CDB_ATOM_ITERATOR() = default;
    CDB_ATOM_ITERATOR(const CDB_ATOM_LINK* it, const CDB_ATOM_NETLIST* netlist, CDB_TRAVERSE mode)
        : m_current{it, netlist}, m_mode(mode) {}

    value_type operator*() const { return m_current.it->atom; }
    CDB_ATOM_ITERATOR& operator++() {
        m_current.it = m_current.it->next;
        validate();
        return *this;
    }
    CDB_ATOM_ITERATOR operator++(int) {
        CDB_ATOM_ITERATOR before = *this;
        ++*this;
        return before;
    }
    bool operator==(const CDB_ATOM_ITERATOR& other) const { return m_current.it == other.m_current.it; }

    // Leaves a netlist that is done, or goes down to the first atom inside a blackbox.
    void traverse() {
        if (m_mode == CDB_TRAVERSE::LOCAL) return;
        if (is_at_end()) {
            if (m_stack.empty()) return;
            m_current = m_stack.back();
            m_stack.pop_back();
            if (is_at_end()) fail("m_current.it != get_atom_iterator_end(m_current.netlist)", __LINE__);
            return;
        }
        while (const CDB_ATOM_NETLIST* content = get_content()) {
            m_stack.push_back(m_current);
            m_current = {get_atom_iterator_begin(content), content};
        }
    }

    // Brings the position to an atom that the walk shows.
    void validate() {
        traverse();
        if (m_mode != CDB_TRAVERSE::FLAT) return;
        while (!is_at_end() && is_skipped()) {
            m_current.it = m_current.it->next;
            traverse();
        }
    }

private:
    struct RANGE {
        const CDB_ATOM_LINK* it = nullptr;
        const CDB_ATOM_NETLIST* netlist = nullptr;
    };

    [[noreturn]] static void fail(const char* condition, int line) {
        MSG_INTERNAL_ERROR::report(condition, "KORA", "cdb_atom_netlist_sys", line);
    }
    bool is_at_end() const { return m_current.it == get_atom_iterator_end(m_current.netlist); }
    // The netlist inside the current atom, null when there is none or it has no atoms.
    const CDB_ATOM_NETLIST* get_content() const {
        if (!m_current.it->atom) fail("atom", __LINE__);
        CDB_ATOM_BLACKBOX* box = m_current.it->atom->as_blackbox();
        const CDB_ATOM_NETLIST* child = box ? box->get_child_netlist() : nullptr;
        return child && get_atom_iterator_begin(child) != get_atom_iterator_end(child) ? child : nullptr;
    }
    bool is_skipped() const { return get_content() || (!m_stack.empty() && m_current.it->atom->is_port()); }

    RANGE m_current;
    std::vector<RANGE> m_stack;  // the blackboxes entered, innermost last
    CDB_TRAVERSE m_mode = CDB_TRAVERSE::FLAT;
};

// Walks the loads of an output in the order of connecting. Looking through the hierarchy, a load
// on a hierarchy pin is replaced by the loads behind it.
template <bool IS_CONST>
class CDB_ATOM_FANOUT_ITERATOR {
public:
    using value_type = std::conditional_t<IS_CONST, const CDB_ATOM_ITERM*, CDB_ATOM_ITERM*>;
    using difference_type = std::ptrdiff_t;

    CDB_ATOM_FANOUT_ITERATOR() = default;  // the end of every walk
    CDB_ATOM_FANOUT_ITERATOR(const CDB_ATOM_OTERM* oterm, CDB_TRAVERSE mode)
        : m_current{oterm->get_first_fanout(CDB_TRAVERSE::LOCAL), oterm}, m_mode(mode) {
        validate();
    }

    value_type operator*() const { return m_current.it; }
    CDB_ATOM_FANOUT_ITERATOR& operator++() {
        incr();
        return *this;
    }
    CDB_ATOM_FANOUT_ITERATOR operator++(int) {
        CDB_ATOM_FANOUT_ITERATOR before = *this;
        incr();
        return before;
    }
    bool operator==(const CDB_ATOM_FANOUT_ITERATOR& other) const {
        return m_current.it == other.m_current.it;
    }

    void incr() {
        m_current.it = m_current.it->get_next_fanout(CDB_TRAVERSE::LOCAL);
        validate();
    }

    // Leaves a hierarchy pin whose loads are done, or goes on to the first load behind one.
    void traverse() {
        if (!m_current.it) {
            if (m_stack.empty()) return;
            m_current = m_stack.back();
            m_stack.pop_back();
            check_load(__LINE__);
            return;
        }
        while (CDB_ATOM_OTERM* far_side = cdb_hier_get_equivalent_oterm(m_current.it)) {
            if (!far_side->has_fanout(CDB_TRAVERSE::LOCAL)) return;
            m_stack.push_back(m_current);
            m_current = {far_side->get_first_fanout(CDB_TRAVERSE::LOCAL), far_side};
            check_load(__LINE__);
        }
    }

private:
    struct RANGE {
        CDB_ATOM_ITERM* it = nullptr;
        const CDB_ATOM_OTERM* oterm = nullptr;
    };

    void check_load(int line) const {
        if (m_current.it != CDB_ATOM_OTERM::end_raw_iterm_fanout()) return;
        MSG_INTERNAL_ERROR::report("m_current.it != m_current.oterm->end_raw_iterm_fanout()", "KORA",
                                   "cdb_atom_oterm_sys", line);
    }
    // Brings the position to a load that the walk shows.
    void validate() {
        if (m_mode == CDB_TRAVERSE::LOCAL) return;
        traverse();
        if (m_mode != CDB_TRAVERSE::FLAT) return;
        while (m_current.it && cdb_hier_get_equivalent_oterm(m_current.it)) {
            m_current.it = m_current.it->get_next_fanout(CDB_TRAVERSE::LOCAL);
            traverse();
        }
    }

    RANGE m_current;
    std::vector<RANGE> m_stack;  // the hierarchy pins passed through, innermost last
    CDB_TRAVERSE m_mode = CDB_TRAVERSE::FLAT;
};

// Walks the terminals that an atom has, in slot order.
template <class TERM>
class CDB_ATOM_VALID_TERM_ITER {
public:
    using value_type = TERM*;
    using difference_type = std::ptrdiff_t;

    CDB_ATOM_VALID_TERM_ITER() = default;
    CDB_ATOM_VALID_TERM_ITER(const CDB_ATOM_NODE& atom, bool begin)
        : m_atom(&atom), m_index(begin ? 0 : get_slots()) {
        if (begin) skip_absent();
    }

    TERM* operator*() const { return get_term(); }
    CDB_ATOM_VALID_TERM_ITER& operator++() {
        ++m_index;
        skip_absent();
        return *this;
    }
    CDB_ATOM_VALID_TERM_ITER operator++(int) {
        CDB_ATOM_VALID_TERM_ITER before = *this;
        ++*this;
        return before;
    }
    bool operator==(const CDB_ATOM_VALID_TERM_ITER& other) const { return m_index == other.m_index; }

private:
    static constexpr bool IS_INPUT = std::is_same_v<TERM, CDB_ATOM_ITERM>;

    std::size_t get_slots() const {
        if constexpr (IS_INPUT)
            return m_atom->get_ordered_input_count();
        else
            return m_atom->get_ordered_output_count();
    }
    TERM* get_term() const {
        if constexpr (IS_INPUT)
            return m_atom->get_ordered_input_term(m_index);
        else
            return m_atom->get_ordered_output_term(m_index);
    }
    void skip_absent() {
        while (m_index < get_slots() && !get_term()) ++m_index;
    }

    const CDB_ATOM_NODE* m_atom = nullptr;
    std::size_t m_index = 0;
};
using CDB_ATOM_VALID_ITERM_ITER = CDB_ATOM_VALID_TERM_ITER<CDB_ATOM_ITERM>;
using CDB_ATOM_VALID_OTERM_ITER = CDB_ATOM_VALID_TERM_ITER<CDB_ATOM_OTERM>;

// What nodes(), fanout(), iterms() and oterms() return: a begin and an end to loop over.
template <class ITERATOR>
class CDB_ATOM_RANGE {
public:
    CDB_ATOM_RANGE(ITERATOR begin, ITERATOR end) : m_begin(std::move(begin)), m_end(std::move(end)) {}
    const ITERATOR& begin() const { return m_begin; }
    const ITERATOR& end() const { return m_end; }
    bool empty() const { return m_begin == m_end; }

private:
    ITERATOR m_begin;
    ITERATOR m_end;
};

// The iterators hold without their range.
template <class ITERATOR>
inline constexpr bool std::ranges::enable_borrowed_range<CDB_ATOM_RANGE<ITERATOR>> = true;

inline CDB_ATOM_RANGE<CDB_ATOM_FANOUT_ITERATOR<>> CDB_ATOM_OTERM::fanout(CDB_TRAVERSE mode) const {
    return {CDB_ATOM_FANOUT_ITERATOR<>(this, mode), CDB_ATOM_FANOUT_ITERATOR<>()};
}
inline CDB_ATOM_RANGE<CDB_ATOM_VALID_ITERM_ITER> CDB_ATOM_NODE::iterms() const {
    return {CDB_ATOM_VALID_ITERM_ITER(*this, true), CDB_ATOM_VALID_ITERM_ITER(*this, false)};
}
inline CDB_ATOM_RANGE<CDB_ATOM_VALID_OTERM_ITER> CDB_ATOM_NODE::oterms() const {
    return {CDB_ATOM_VALID_OTERM_ITER(*this, true), CDB_ATOM_VALID_OTERM_ITER(*this, false)};
}
