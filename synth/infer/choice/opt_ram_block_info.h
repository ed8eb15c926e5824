#pragma once

#include <memory>
#include <vector>

class OPT_RAM_BLOCK_CANDIDATE;
class OPT_RAM_WYSIWYG_GROUP;
struct RTL_FAMILY_INFO;

struct OPT_RAM_BLOCK_CONFIGURATION {
    int depth;
    int width;
};

// One type of memory block: what it holds, which memories it takes, and how many blocks they need.
// Never changes once it is made.
class OPT_RAM_BLOCK_INFO {
public:
    virtual ~OPT_RAM_BLOCK_INFO() = default;

    int get_bits() const { return m_bits; }  // with parity: the capacity that all arithmetic uses
    int get_bits_no_parity() const { return m_bits_no_parity; }
    int get_max_port_width() const { return m_port_widths.back(); }
    const std::vector<int>& get_port_widths() const { return m_port_widths; }
    const std::vector<OPT_RAM_BLOCK_CONFIGURATION>& get_configurations() const { return m_configurations; }
    // Of the widest configuration that is deep enough; of the deepest when none is.
    int get_max_port_width_for_depth(int depth) const;

    virtual bool can_take_candidate(const OPT_RAM_BLOCK_CANDIDATE*) const { return true; }
    virtual bool can_take_wysiwyg(const OPT_RAM_WYSIWYG_GROUP*) const { return true; }

    // `width` goes with `depth`; `other_width` is that of the other port.
    int get_number_of_blocks_for_ram(int depth, int width, int other_width,
                                     bool is_true_dual_port = false) const;
    int get_number_of_blocks_for_ram(const OPT_RAM_BLOCK_CANDIDATE* candidate) const;
    int get_number_of_blocks_for_ram(const OPT_RAM_WYSIWYG_GROUP* group) const;

    // The share of those blocks' bits that the memory fills.
    virtual double get_min_memory_utilization(const OPT_RAM_BLOCK_CANDIDATE* candidate) const;
    virtual double get_min_memory_utilization(const OPT_RAM_WYSIWYG_GROUP* group) const;

    // Two single-port RAMs can share a block when each gets by with half of it.
    bool can_fit_in_half(const OPT_RAM_BLOCK_CANDIDATE* candidate) const;
    bool can_pack_sps(const OPT_RAM_BLOCK_CANDIDATE* a, const OPT_RAM_BLOCK_CANDIDATE* b) const;

protected:
    OPT_RAM_BLOCK_INFO(int bits, int bits_no_parity, std::vector<int> port_widths,
                       std::vector<OPT_RAM_BLOCK_CONFIGURATION> configurations);

private:
    const OPT_RAM_BLOCK_CONFIGURATION* find_configuration(int depth) const;
    int count_stacked_blocks(int depth, int width) const;  // for a memory that is deeper than any block
    double get_utilization(int depth, int width, int n_rams) const;

    int m_bits;
    int m_bits_no_parity;
    std::vector<int> m_port_widths;                             // narrowest first
    std::vector<OPT_RAM_BLOCK_CONFIGURATION> m_configurations;  // widest first
};

// Factors on the utilisation of ROMs and of true dual ports, where memories compete for blocks.
struct OPT_RAM_BIAS {
    OPT_RAM_BIAS();

    double m_rom_to_ram_bias;
    double m_tdp_to_ram_bias;
};

// The block types of a family, null where it has none of a class. False, and three nulls, for a family
// that is not in the catalogue; every other has a medium type.
bool opt_ram_get_ram_block_info_for_family(std::unique_ptr<OPT_RAM_BLOCK_INFO>& small,
                                           std::unique_ptr<OPT_RAM_BLOCK_INFO>& medium,
                                           std::unique_ptr<OPT_RAM_BLOCK_INFO>& large,
                                           const RTL_FAMILY_INFO* family_info);
