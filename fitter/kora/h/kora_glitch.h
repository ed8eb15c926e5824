#pragma once

#include <vector>

class CDB_ATOM_OTERM;

// The tables that a clock, an asynchronous clear or a latch hears, by atom id. Looks at the whole design once.
std::vector<bool> kora_find_async_cones();

// One of these inputs hears the output, directly or through tables: it must not glitch. Given the cones, the
// answer costs the same in a large design; tables may have been copied and rebuilt since they were found.
bool kora_reaches_async_input(const CDB_ATOM_OTERM* oterm, const std::vector<bool>& old_cones = {});
