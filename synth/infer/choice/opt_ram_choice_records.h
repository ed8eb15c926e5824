#pragma once

#include <functional>
#include <map>
#include <string>

class OPT_RAM_BLOCK_CANDIDATE;
class OPT_RAM_BLOCK_INFO;
class OPT_RAM_WYSIWYG_GROUP;

// Where the choice put a candidate or a group of device cells, for its dump.
struct OPT_CANDIDATE_ASSIGNMENT {
    OPT_RAM_BLOCK_CANDIDATE* candidate;
    std::string block_type;  // "Large", "Medium", "mlab" or "m512"
    int n_blocks;
};

struct OPT_WYSIWYG_ASSIGNMENT {
    OPT_RAM_WYSIWYG_GROUP* group;
    std::string block_type;
    int n_blocks;
};

// Candidates or groups in the order of how well they fill a type of block, best first.
using OPT_INVERSE_DOUBLE_COMPARISON = std::greater<double>;
template <class MEMORY>
using OPT_UTILIZATION_ORDER = std::multimap<double, MEMORY*, OPT_INVERSE_DOUBLE_COMPARISON>;

// Among equals the newcomer goes first.
template <class MEMORY>
void opt_insert_by_utilization(OPT_UTILIZATION_ORDER<MEMORY>& order, double utilization, MEMORY* memory) {
    order.emplace_hint(order.lower_bound(utilization), utilization, memory);
}

enum OPT_RAM_BLOCK_CLASS { OPT_RAM_SMALL, OPT_RAM_MEDIUM, OPT_RAM_LARGE, OPT_RAM_BLOCK_CLASSES };

// What is left of the device when the RAMs are decided. A shift register that splits lowers the counts
// by what it takes.
struct INFER_RESOURCE_COUNT_INFO {
    int m_ram_available[OPT_RAM_BLOCK_CLASSES] = {};
    int m_dffs_available = 0;
    const OPT_RAM_BLOCK_INFO* m_ram_block_info[OPT_RAM_BLOCK_CLASSES] = {};  // null where the family has none
};
