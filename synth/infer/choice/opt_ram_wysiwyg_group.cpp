#include "synth/infer/choice/opt_ram_wysiwyg_group.h"

#include "host/synth/rtl_family_info.h"
#include "host/synth/sutil_device.h"
#include "host/synth/sutil_ram_check.h"
#include "synth/infer/opt_ram_block_candidate.h"

namespace {

CDB_SGATE_WYSIWYG_RAM_BLOCK* as_ram_block(CDB_SGATE_WYSIWYG* cell) {
    if (cell->get_sgate_type() != CDB_SGATE_WYSIWYG_RAM_BLOCK_ENUM) return nullptr;
    return static_cast<CDB_SGATE_WYSIWYG_RAM_BLOCK*>(cell);
}

struct GEOMETRY {
    int depth;  // of the logical RAM
    int width_a;
    int width_b;
    int first_address;  // of the slice
    int last_address;
};

GEOMETRY get_geometry(CDB_SGATE_WYSIWYG* cell) {
    if (const CDB_SGATE_WYSIWYG_RAM_BLOCK* block = as_ram_block(cell)) {
        return {block->get_logical_depth(CDB_RAM_PORT_A), block->get_logical_width(CDB_RAM_PORT_A),
                block->get_logical_width(CDB_RAM_PORT_B), block->get_first_address(CDB_RAM_PORT_A),
                block->get_last_address(CDB_RAM_PORT_A)};
    }
    const CDB_SGATE_WYSIWYG_GENERIC* generic = cell->get_generic();
    return {generic->get_param_int(WYS_RAM_DEPTH), generic->get_param_int(WYS_RAM_PORT_A_WIDTH),
            generic->get_param_int(WYS_RAM_PORT_B_WIDTH), generic->get_param_int(WYS_RAM_FIRST_ADDRESS),
            generic->get_param_int(WYS_RAM_LAST_ADDRESS)};
}

}  // namespace

OPT_RAM_WYSIWYG_GROUP::OPT_RAM_WYSIWYG_GROUP(CDB_SGATE_WYSIWYG* cell) {
    insert(cell);
    // A slice that covers a part of the addresses counts only its own words.
    const GEOMETRY geometry = get_geometry(cell);
    const int n_words = infer_saturate(int64_t{geometry.last_address} + 1 - geometry.first_address);
    m_depth = n_words >= 1 ? std::min(n_words, geometry.depth) : geometry.depth;
}

void OPT_RAM_WYSIWYG_GROUP::insert(CDB_SGATE_WYSIWYG* cell) {
    const GEOMETRY geometry = get_geometry(cell);
    if (as_ram_block(cell)) m_depth = std::max(m_depth, geometry.depth);
    m_width_a = infer_saturate(int64_t{m_width_a} + geometry.width_a);
    m_width_b = infer_saturate(int64_t{m_width_b} + geometry.width_b);
    m_wysiwygs.push_back(cell);
}

bool OPT_RAM_WYSIWYG_GROUP::belongs_to(CDB_SGATE_WYSIWYG* cell, const RTL_FAMILY_INFO* family_info,
                                       SUTIL_DEVICE* device) const {
    const SUTIL_RAM_CHECKER_SGATE_PACKAGER packager(family_info->family);
    SUTIL_RAM_PACKING_CHECKER_SLICE_INFO slice;
    SUTIL_RAM_PACKING_CHECKER_SLICE_INFO first_slice;
    packager.package_sgate_data(cell, slice);
    packager.package_sgate_data(m_wysiwygs.front(), first_slice);
    return slice.get_block_type() == first_slice.get_block_type() &&
           packager.all_non_datain_iterms_match(cell, m_wysiwygs.front()) &&
           SUTIL_RAM_PACKING_CHECKER(device->get_basic_info(), false)
               .are_ram_slices_compatible(slice, first_slice);
}

bool OPT_RAM_WYSIWYG_GROUP::is_true_dual_port() const {
    const CDB_SGATE_WYSIWYG_RAM_BLOCK* block = get_first_block();
    return block && block->ram_mode_is(CDB_RAM_FLAG_TRUE_DUAL_PORT, CDB_RAM_PORT_A);
}

CDB_SGATE_WYSIWYG_RAM_BLOCK* OPT_RAM_WYSIWYG_GROUP::get_first_block() const {
    return as_ram_block(m_wysiwygs.front());
}
