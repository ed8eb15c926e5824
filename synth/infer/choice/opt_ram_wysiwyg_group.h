#pragma once

#include <vector>

class CDB_SGATE_WYSIWYG;
class CDB_SGATE_WYSIWYG_RAM_BLOCK;
class SUTIL_DEVICE;
struct RTL_FAMILY_INFO;

// RAM cells that stand in the netlist already and would share physical blocks. Together they count as
// one memory of a depth and two widths. The cells belong to the netlist.
class OPT_RAM_WYSIWYG_GROUP {
public:
    // A RAM block tells its geometry itself, any other RAM cell through its parameters.
    explicit OPT_RAM_WYSIWYG_GROUP(CDB_SGATE_WYSIWYG* cell);
    void insert(CDB_SGATE_WYSIWYG* cell);
    bool belongs_to(CDB_SGATE_WYSIWYG* cell, const RTL_FAMILY_INFO* family_info, SUTIL_DEVICE* device) const;

    int get_depth() const { return m_depth; }
    int get_width_a() const { return m_width_a; }
    int get_width_b() const { return m_width_b; }
    bool is_true_dual_port() const;

    // In the order of inserting. The first stands for the group.
    const std::vector<CDB_SGATE_WYSIWYG*>& get_cells() const { return m_wysiwygs; }
    CDB_SGATE_WYSIWYG_RAM_BLOCK* get_first_block() const;  // null when the first cell is no RAM block

private:
    std::vector<CDB_SGATE_WYSIWYG*> m_wysiwygs;  // never empty
    int m_depth = 0;
    int m_width_a = 0;
    int m_width_b = 0;
};
