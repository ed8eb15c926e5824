#include <memory>

#include "host/timing/rtm.h"

namespace {

std::unique_ptr<RTM_GENERIC_DATABASE> record;

}  // namespace

RTM_GENERIC_DATABASE* rtm_get_generic_rtm_db() {
    return record.get();
}

void rtm_write_to_generic_rtm_db(RTM_GENERIC_DATABASE* db) {
    if (db == record.get()) return;
    record = std::make_unique<RTM_GENERIC_DATABASE>();
    for (const auto& entry : db->c_cycle_counts) record->c_cycle_counts[entry.key] = entry.value;
    for (const auto& entry : db->spare) record->spare[entry.key] = entry.value;
}
