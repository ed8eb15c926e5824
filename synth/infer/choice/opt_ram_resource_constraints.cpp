#include "synth/infer/choice/opt_ram_resource_constraints.h"

#include "host/common/cmp.h"
#include "host/common/khd.h"
#include "host/gates/cdb_sgate_hierarchy.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"
#include "synth/infer/opt_ram_block_candidate.h"

namespace {

constexpr int NOT_REPORTED = -1;
constexpr int LUTRAM_CELLS_PER_MLAB = 20;

// A family and one that can be its companion, in the order of trying.
constexpr std::pair<DEV_FAMILY_ENUM, DEV_FAMILY_ENUM> COMPANIONS[] = {
    {DEV_FAMILY_ULVIN_35, DEV_FAMILY_60}, {DEV_FAMILY_60, DEV_FAMILY_ULVIN_35},
    {DEV_FAMILY_59, DEV_FAMILY_ULVIN_36}, {DEV_FAMILY_7, DEV_FAMILY_ULVIN_36},
    {DEV_FAMILY_ULVIN_36, DEV_FAMILY_59}, {DEV_FAMILY_ULVIN_36, DEV_FAMILY_7},
    {DEV_FAMILY_6, DEV_FAMILY_ULVIN_34},  {DEV_FAMILY_ULVIN_34, DEV_FAMILY_6}};

// Twenty registers to a LAB, and every second LAB can be a memory.
bool has_large_labs(DEV_FAMILY_ENUM family) {
    constexpr DEV_FAMILY_ENUM FAMILIES[] = {
        DEV_FAMILY_7,     DEV_FAMILY_8,  DEV_FAMILY_9,  DEV_FAMILY_KELVO, DEV_FAMILY_ZANDOR, DEV_FAMILY_TESKA,
        DEV_FAMILY_MORPA, DEV_FAMILY_50, DEV_FAMILY_56, DEV_FAMILY_59,    DEV_FAMILY_60};
    return std::ranges::count(FAMILIES, family) > 0;
}

int get_device_ffs(const SUTIL_DEVICE& device, DEV_FAMILY_ENUM family) {
    if (OPT_RAM_RESOURCE_CONSTRAINTS::is_ulvin_family(family))
        return OPT_RAM_RESOURCE_CONSTRAINTS::UNLIMITED_NUMBER;
    const int ffs = device.get_resource_count(DEV_FF);
    if (ffs > 0) return ffs;
    if (ffs == NOT_REPORTED && device.has_resource(DEV_LE_FF)) return device.get_resource_count(DEV_LE_FF);
    const bool has_one_ff_per_le = family == DEV_FAMILY_61 || family == DEV_FAMILY_65;
    return has_one_ff_per_le ? device.get_resource_count(DEV_LOGIC_ELEMENT) : NOT_REPORTED;
}

int get_device_mlabs(const SUTIL_DEVICE& device, DEV_FAMILY_ENUM family) {
    const int mlabs = device.get_resource_count(DEV_MLAB);
    if (mlabs != NOT_REPORTED) return mlabs;
    if (OPT_RAM_RESOURCE_CONSTRAINTS::is_ulvin_family(family))
        return OPT_RAM_RESOURCE_CONSTRAINTS::UNLIMITED_NUMBER;
    return std::max(device.get_resource_count(DEV_LUTRAM_CELL), 0) / LUTRAM_CELLS_PER_MLAB;
}

}  // namespace

OPT_RAM_RESOURCE_CONSTRAINTS::OPT_RAM_RESOURCE_CONSTRAINTS(SUTIL_DEVICE* device,
                                                           const RTL_FAMILY_INFO* family_info,
                                                           CMP_FACADE* facade, CDB_SGATE_HIERARCHY* hierarchy)
    : m_device(device),
      m_facade(facade),
      m_hierarchy(hierarchy),
      m_family(family_info->family),
      m_companion_family(m_family) {
    set_companion_device_if_any();
}

void OPT_RAM_RESOURCE_CONSTRAINTS::set_companion_device_if_any() {
    for (const auto& [family, companion] : COMPANIONS) {
        if (family != m_family || !sutil_ulvin_migration_enabled(m_facade, companion)) continue;
        m_companion_family = companion;
        m_companion_device.reset(sutil_get_companion_device_for_ulvin(m_facade));
        if (m_companion_device) infer_msg_debug(" Has companion device");
        return;
    }
}

bool OPT_RAM_RESOURCE_CONSTRAINTS::is_ulvin_family(DEV_FAMILY_ENUM family) {
    return family == DEV_FAMILY_ULVIN_34 || family == DEV_FAMILY_ULVIN_35 || family == DEV_FAMILY_ULVIN_36;
}

int OPT_RAM_RESOURCE_CONSTRAINTS::get_device_rams(DEV_ELEMENT_ENUM element,
                                                  ACF_VARIABLE_TYPE_ENUM limit) const {
    int count = m_device->get_resource_count(element);
    if (m_companion_device) count = std::min(count, m_companion_device->get_resource_count(element));
    const int allowed = get_user_restrictions_if_any(limit);
    if (allowed == 0) return 0;  // even where a device doesn't report its count
    return allowed < 0 ? count : std::min(count, allowed);
}

int OPT_RAM_RESOURCE_CONSTRAINTS::get_device_small_rams() const {
    return get_device_rams(DEV_SMALL_RAM_BLOCK, ACF_MAX_SMALL_RAM_BLOCKS);
}

int OPT_RAM_RESOURCE_CONSTRAINTS::get_device_medium_rams() const {
    return get_device_rams(DEV_MEDIUM_RAM_BLOCK, ACF_MAX_MEDIUM_RAM_BLOCKS);
}

int OPT_RAM_RESOURCE_CONSTRAINTS::get_device_mega_rams() const {
    return get_device_rams(DEV_LARGE_RAM_BLOCK, ACF_MAX_LARGE_RAM_BLOCKS);
}

int OPT_RAM_RESOURCE_CONSTRAINTS::get_device_mlabs_stable() const {
    int count = get_device_mlabs(*m_device, m_family);
    if (m_companion_device)
        count = std::min(count, get_device_mlabs(*m_companion_device, m_companion_family));
    const int n_labs = get_user_restrictions_if_any(ACF_MAX_LABS);
    return n_labs < 0 ? count : std::min(count, nlabs_to_nmlabs(n_labs));
}

int OPT_RAM_RESOURCE_CONSTRAINTS::get_device_regs() const {
    int count = get_device_ffs(*m_device, m_family);
    if (m_companion_device) count = std::min(count, get_device_ffs(*m_companion_device, m_companion_family));
    const int n_labs = get_user_restrictions_if_any(ACF_MAX_LABS);
    return n_labs < 0 ? count : std::min(count, nlabs_to_ndffs(n_labs));
}

int OPT_RAM_RESOURCE_CONSTRAINTS::nlabs_to_ndffs(int n_labs) const {
    const int64_t registers_per_lab = has_large_labs(m_family) ? 20 : m_family == DEV_FAMILY_61 ? 10 : 16;
    return infer_saturate(n_labs * registers_per_lab);
}

int OPT_RAM_RESOURCE_CONSTRAINTS::nlabs_to_nmlabs(int n_labs) const {
    return has_large_labs(m_family) ? n_labs / 2 : n_labs;
}

// Limits are set for a partition as a whole. Null when the hierarchy has no name.
HDB_INSTANCE_NAME* OPT_RAM_RESOURCE_CONSTRAINTS::find_partition_name() const {
    if (!m_hierarchy || !m_hierarchy->get_instance_name()) return nullptr;
    if (m_hierarchy->uses_namespace()) return m_hierarchy->get_namespace()->get_root();

    HDB_INSTANCE_NAME* root = m_facade->get_namespace()->get_rooted_at();
    if (!root) return nullptr;
    const KHD_PARTITION* partition =
        IDU_PARTITION_MANAGER::get_instance(1, false, false)
            ->get_partition_by_short_hpath(m_hierarchy->get_instance_name()->get_short_hpath(0));
    HDB_INSTANCE_NAME* name = root->find_in_descendants(partition->get_short_hpath(), 1);
    return name ? name : root;
}

int OPT_RAM_RESOURCE_CONSTRAINTS::get_user_restrictions_if_any(ACF_VARIABLE_TYPE_ENUM option) const {
    return infer_get_int_option(find_partition_name(), option).value_or(-1);
}

void OPT_RAM_RESOURCE_CONSTRAINTS::dump_constraints() const {
    const auto dump = [](const char* what, long count) {
        infer_msg_debug("Device: The number of %s in the device is %ld.", what, count);
    };
    dump("LEs", m_device->get_resource_count(DEV_LOGIC_ELEMENT));
    dump("LE Combs", m_device->get_resource_count(DEV_LE_COMB));
    dump("LE FFs", m_device->get_resource_count(DEV_LE_FF));
    dump("FFs", m_device->get_resource_count(DEV_FF));
    dump("small RAMs", get_device_small_rams());
    dump("medium RAMs", get_device_medium_rams());
    dump("mega RAMs", get_device_mega_rams());
    dump("MLABs", get_device_mlabs_stable());
    dump("registers", get_device_regs());
}
