// The catalogue of memory block types, and which family has which.

#include "host/gates/cdb_sgate_wysiwyg.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/choice/opt_ram_block_info.h"
#include "synth/infer/choice/opt_ram_wysiwyg_group.h"
#include "synth/infer/opt_ram_block_candidate.h"

namespace {

using CANDIDATE = OPT_RAM_BLOCK_CANDIDATE;
using GROUP = OPT_RAM_WYSIWYG_GROUP;

constexpr int FEED_THROUGH_DONT_CARE = 2;

// Small blocks

// Has no second writing port and takes nothing that is deeper than itself.
class OPT_RAM_SMALL_BLOCK : public OPT_RAM_BLOCK_INFO {
public:
    bool can_take_candidate(const CANDIDATE* candidate) const override {
        return !candidate->is_true_dual_port() &&
               std::max(candidate->get_ram_write_depth(), candidate->get_ram_read_depth()) <= get_max_depth();
    }
    bool can_take_wysiwyg(const GROUP* group) const override {
        return !group->is_true_dual_port() && group->get_depth() <= get_max_depth();
    }

protected:
    using OPT_RAM_BLOCK_INFO::OPT_RAM_BLOCK_INFO;
    virtual int get_max_depth() const { return get_configurations().back().depth; }
};

struct OPT_RAM_M512 : OPT_RAM_SMALL_BLOCK {
    OPT_RAM_M512()
        : OPT_RAM_SMALL_BLOCK(576, 512, {9, 18}, {{32, 18}, {64, 9}, {128, 4}, {256, 2}, {512, 1}}) {}
};

// Made of a LAB: both ports have one width.
class OPT_RAM_LAB_BLOCK : public OPT_RAM_SMALL_BLOCK {
public:
    bool can_take_candidate(const CANDIDATE* candidate) const override {
        return OPT_RAM_SMALL_BLOCK::can_take_candidate(candidate) && !candidate->is_mixed_width();
    }
    bool can_take_wysiwyg(const GROUP* group) const override {
        return OPT_RAM_SMALL_BLOCK::can_take_wysiwyg(group) && group->get_width_a() == group->get_width_b();
    }

protected:
    using OPT_RAM_SMALL_BLOCK::OPT_RAM_SMALL_BLOCK;
};

// The older MLABs promise nothing about a word that is being written.
class OPT_RAM_MLAB : public OPT_RAM_LAB_BLOCK {
public:
    OPT_RAM_MLAB() : OPT_RAM_LAB_BLOCK(320, 256, {20}, {{16, 20}}) {}

    bool can_take_candidate(const CANDIDATE* candidate) const override {
        return OPT_RAM_LAB_BLOCK::can_take_candidate(candidate) &&
               candidate->is_read_during_write_dont_care();
    }
    bool can_take_wysiwyg(const GROUP* group) const override {
        const CDB_SGATE_WYSIWYG_RAM_BLOCK* block = group->get_first_block();
        const bool needs_feed_through =
            block && block->ram_mode_is(CDB_RAM_FLAG_MIXED_PORT_FEED_THROUGH, CDB_RAM_PORT_A) &&
            block->get_mixed_port_feed_through_mode() != FEED_THROUGH_DONT_CARE;
        return OPT_RAM_LAB_BLOCK::can_take_wysiwyg(group) && !needs_feed_through;
    }

protected:
    using OPT_RAM_LAB_BLOCK::OPT_RAM_LAB_BLOCK;
    int get_max_depth() const override { return 64; }
};

struct OPT_RAM_MLAB_RHO : OPT_RAM_MLAB {
    OPT_RAM_MLAB_RHO() : OPT_RAM_MLAB(640, 512, {10, 20}, {{32, 20}, {64, 10}}) {}
};

struct OPT_RAM_MLAB_TAU : OPT_RAM_LAB_BLOCK {
    OPT_RAM_MLAB_TAU() : OPT_RAM_LAB_BLOCK(640, 512, {10, 20}, {{32, 20}, {64, 10}}) {}
};

struct OPT_RAM_MLAB_PHI : OPT_RAM_LAB_BLOCK {
    OPT_RAM_MLAB_PHI() : OPT_RAM_LAB_BLOCK(640, 512, {10, 20}, {{32, 20}}) {}
};

// Medium blocks take everything.

struct OPT_RAM_M4K : OPT_RAM_BLOCK_INFO {
    OPT_RAM_M4K()
        : OPT_RAM_BLOCK_INFO(4608, 4096, {9, 18, 36},
                             {{128, 36}, {256, 18}, {512, 9}, {1024, 4}, {2048, 2}, {4096, 1}}) {}
};

struct OPT_RAM_M9K : OPT_RAM_BLOCK_INFO {
    OPT_RAM_M9K()
        : OPT_RAM_BLOCK_INFO(9216, 8192, {9, 18, 36},
                             {{256, 36}, {512, 18}, {1024, 9}, {2048, 4}, {4096, 2}, {8192, 1}}) {}
};

struct OPT_RAM_M10K : OPT_RAM_BLOCK_INFO {
    OPT_RAM_M10K()
        : OPT_RAM_BLOCK_INFO(10240, 8192, {5, 10, 20, 40},
                             {{256, 40}, {512, 20}, {1024, 10}, {2048, 5}, {4096, 2}, {8192, 1}}) {}
};

struct OPT_RAM_M20K : OPT_RAM_BLOCK_INFO {
    OPT_RAM_M20K()
        : OPT_RAM_BLOCK_INFO(20480, 16384, {5, 10, 20, 40},
                             {{512, 40}, {1024, 20}, {2048, 10}, {4096, 5}, {8192, 2}, {16384, 1}}) {}
};

// Large blocks

// Can't be given contents.
struct OPT_RAM_MRAM : OPT_RAM_BLOCK_INFO {
    OPT_RAM_MRAM()
        : OPT_RAM_BLOCK_INFO(589824, 524288, {18, 72, 144},
                             {{4096, 144}, {8192, 72}, {16384, 36}, {32768, 18}, {65536, 9}}) {}

    bool can_take_candidate(const CANDIDATE* candidate) const override {
        return !candidate->is_rom() && !candidate->has_mif();
    }
    bool can_take_wysiwyg(const GROUP* group) const override {
        const CDB_SGATE_WYSIWYG_RAM_BLOCK* block = group->get_first_block();
        const auto fits = [&](CDB_RAM_PORT_ENUM port) {
            return !block->ram_mode_is(CDB_RAM_FLAG_NOT_IN_MRAM, port) &&
                   block->get_mif_filename(port).empty();
        };
        return !block || (fits(CDB_RAM_PORT_A) && fits(CDB_RAM_PORT_B));
    }
};

// Prefers true dual-port RAMs and leaves ROMs to other blocks, by weighting their utilisation.
class OPT_RAM_M144K : public OPT_RAM_BLOCK_INFO {
public:
    OPT_RAM_M144K()
        : OPT_RAM_BLOCK_INFO(147456, 131072, {9, 18, 36, 72},
                             {{2048, 72}, {4096, 36}, {8192, 18}, {16384, 9}}) {}

    double get_min_memory_utilization(const CANDIDATE* candidate) const override {
        return OPT_RAM_BLOCK_INFO::get_min_memory_utilization(candidate) *
               (candidate->is_true_dual_port() ? m_bias.m_tdp_to_ram_bias : 1) *
               (candidate->is_rom() ? m_bias.m_rom_to_ram_bias : 1);
    }
    double get_min_memory_utilization(const GROUP* group) const override {
        return OPT_RAM_BLOCK_INFO::get_min_memory_utilization(group) *
               (group->is_true_dual_port() ? m_bias.m_tdp_to_ram_bias : 1);
    }

private:
    OPT_RAM_BIAS m_bias;
};

// Families

using MAKER = std::unique_ptr<OPT_RAM_BLOCK_INFO> (*)();

template <class TYPE>
std::unique_ptr<OPT_RAM_BLOCK_INFO> make() {
    return std::make_unique<TYPE>();
}

std::unique_ptr<OPT_RAM_BLOCK_INFO> none() {
    return nullptr;
}

struct FAMILY_BLOCKS {
    MAKER small;
    MAKER medium;
    MAKER large;
};

FAMILY_BLOCKS get_family_blocks(DEV_FAMILY_ENUM family) {
    switch (family) {
        case DEV_FAMILY_6:
        case DEV_FAMILY_ULVIN_34:
        case DEV_FAMILY_65:
            return {make<OPT_RAM_M512>, make<OPT_RAM_M4K>, make<OPT_RAM_MRAM>};
        case DEV_FAMILY_17:
        case DEV_FAMILY_61:
            return {none, make<OPT_RAM_M4K>, none};
        case DEV_FAMILY_14:
        case DEV_FAMILY_18:
        case DEV_FAMILY_52:
        case DEV_FAMILY_58:
            return {none, make<OPT_RAM_M9K>, none};
        case DEV_FAMILY_60:
            return {make<OPT_RAM_MLAB>, make<OPT_RAM_M9K>, make<OPT_RAM_M144K>};
        case DEV_FAMILY_7:
        case DEV_FAMILY_ULVIN_35:
        case DEV_FAMILY_ULVIN_36:
        case DEV_FAMILY_59:
            return {make<OPT_RAM_MLAB_RHO>, make<OPT_RAM_M9K>, make<OPT_RAM_M144K>};
        case DEV_FAMILY_50:
            return {make<OPT_RAM_MLAB_RHO>, make<OPT_RAM_M9K>, none};
        case DEV_FAMILY_9:
        case DEV_FAMILY_KELVO:
        case DEV_FAMILY_ZANDOR:
        case DEV_FAMILY_TESKA:
        case DEV_FAMILY_MORPA:
        case DEV_FAMILY_56:
            return {make<OPT_RAM_MLAB_TAU>, make<OPT_RAM_M20K>, none};
        case DEV_FAMILY_8:
            return {make<OPT_RAM_MLAB_PHI>, make<OPT_RAM_M10K>, none};
    }
    return {none, none, none};
}

}  // namespace

bool opt_ram_get_ram_block_info_for_family(std::unique_ptr<OPT_RAM_BLOCK_INFO>& small,
                                           std::unique_ptr<OPT_RAM_BLOCK_INFO>& medium,
                                           std::unique_ptr<OPT_RAM_BLOCK_INFO>& large,
                                           const RTL_FAMILY_INFO* family_info) {
    const FAMILY_BLOCKS blocks = get_family_blocks(family_info->family);
    small = blocks.small();
    medium = blocks.medium();
    large = blocks.large();
    return medium != nullptr;
}
