#pragma once

#include <memory>

class BDD_KBDD_MGR;
class CDB_ATOM_ITERM;
class CDB_ATOM_NODE;
class KORA_VARS;

// Makes one lookup table of two, of which one feeds the other and nothing else. An object serves one merge.
class KORA_MERGE {
public:
    KORA_MERGE();
    ~KORA_MERGE();

    // The new table: not placed, with inputs from A upward and all loads of the consumer. Both old ones are
    // deleted, through the edit layer. Null, and nothing is changed, when they can't become one.
    CDB_ATOM_NODE* merge(CDB_ATOM_NODE* consumer, CDB_ATOM_NODE* driver);

    // Whether the two are wired so that they may be merged, if their signals fit one table. `link` may be
    // null; it receives the consumer's input that the driver feeds.
    static bool is_valid(CDB_ATOM_NODE* consumer, CDB_ATOM_NODE* driver, CDB_ATOM_ITERM** link);

private:
    std::unique_ptr<BDD_KBDD_MGR> m_bdd_mgr;
    std::unique_ptr<KORA_VARS> m_vars;  // goes before the manager
};
