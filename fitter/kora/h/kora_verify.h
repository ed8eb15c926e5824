#pragma once

#include <vector>

class CDB_ATOM_NODE;

// Proves that new lookup tables compute what an old cone does, of the same signals.
class KORA_VERIFY {
public:
    explicit KORA_VERIFY(int verbose) : m_verbose(verbose) {}

    // The old cone begins with its root, and each other table feeds an earlier one; the new tables end with
    // their root, and each other one feeds a later one. A difference ends the process. False only when a
    // list is empty.
    bool verify(const std::vector<CDB_ATOM_NODE*>& old_nodes,
                const std::vector<CDB_ATOM_NODE*>& new_nodes) const;

private:
    bool are_equal(const std::vector<CDB_ATOM_NODE*>& old_nodes,
                   const std::vector<CDB_ATOM_NODE*>& new_nodes) const;

    int m_verbose;
};
