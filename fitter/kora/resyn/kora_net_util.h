#pragma once

class CDB_ATOM_NODE;

// A lookup table that exists only to be measured: like the template, with a timing cell, and with all inputs
// on its own output. The change tree never hears of it. Not in taint mode.
class KORA_NET_UTIL {
public:
    static CDB_ATOM_NODE* create_charz_lut(CDB_ATOM_NODE* tmpl);
    static void delete_charz_lut(CDB_ATOM_NODE* lut);
};
