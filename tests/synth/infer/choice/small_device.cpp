/*
 * Registers small devices for the tests and checks a finished choice against their limits.
 * `get_decision` turns a candidate into a letter, which `describe_decisions` strings together and
 * `fits` uses as the key for adding up blocks.
 */
#include "tests/synth/infer/choice/small_device.h"

#include <map>

#include "host/synth/rtl_family_info.h"
#include "host/synth/sutil_device.h"
#include "synth/infer/choice/opt_ram_block_info.h"

static char get_decision(const OPT_RAM_BLOCK_CANDIDATE* candidate) {
    if (!candidate->get_implement_in_block_ram()) return '-';
    return candidate->is_assigned_to_large_ram() ? 'L' : candidate->is_assigned_to_mlab() ? 'S' : 'M';
}

std::string add_device(const DEVICE& device) {
    // The counter lives across calls, so repeated calls register D1, D2 and so on, not one name
    // twice.
    static int count = 0;
    const std::string name = "D" + std::to_string(++count);
    SUTIL_DEVICE::add_device(device.family, name,
                             {{device.family == DEV_FAMILY_6 ? DEV_SMALL_RAM_BLOCK : DEV_MLAB, device.small},
                              {DEV_MEDIUM_RAM_BLOCK, device.medium},
                              {DEV_LARGE_RAM_BLOCK, device.large},
                              {DEV_FF, device.registers}});
    return name;
}

std::string describe_decisions(const OPT_CANDIDATES& candidates) {
    std::string letters;
    for (const OPT_RAM_BLOCK_CANDIDATE* candidate : candidates) letters += get_decision(candidate);
    return letters;
}

bool fits(const OPT_CANDIDATES& candidates, const DEVICE& device) {
    RTL_FAMILY_INFO family = {};
    family.family = device.family;
    std::map<char, std::unique_ptr<OPT_RAM_BLOCK_INFO>> types;
    opt_ram_get_ram_block_info_for_family(types['S'], types['M'], types['L'], &family);
    std::map<char, int> used;
    for (const OPT_RAM_BLOCK_CANDIDATE* candidate : candidates) {
        const char decision = get_decision(candidate);
        // Registers take no blocks, and a represented single-port candidate adds nothing to the
        // sums.
        if (decision == '-' || (candidate->is_single_port() && candidate->is_represented())) continue;
        used[decision] += types[decision]->get_number_of_blocks_for_ram(candidate);
    }
    // A class that no candidate took reads as 0 here, since `operator[]` creates the missing
    // entry.
    return used['S'] <= device.small && used['M'] <= device.medium && used['L'] <= device.large;
}
