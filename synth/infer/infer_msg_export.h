#pragma once

#include <string>

#include "host/common/msg.h"

// The factories of MSG_INFER that other modules of the host may call. The caller owns the message.
namespace MSG_INFER_EXPORT {

namespace E {
MSG_E* CANT_SYNTHESIZE_DUAL_PORT_RAM(const std::string& name);
// Easily confused with the warning UNCONVERTED_LARGE_RAM, which differs by one letter. This one is
// an error about exceeding a limit on registers; neither names a memory.
MSG_E* UNCONVERTED_LARGE_RAMS();
}  // namespace E

namespace I {
MSG_I* RAM_UNINFERRED_DUE_TO_SIZE(const std::string& name);
MSG_I* DEVICE_FAMILY_HAS_NO_RAM(const std::string& name);
MSG_I* RAM_HAS_LOGIC_RAMSTYLE(const std::string& name);
MSG_I* READ_LOGIC_IS_ASYNCHRONOUS(const std::string& name);
MSG_I* READ_LOGIC_HAS_ILLEGAL_SECONDARY_SIGNALS(const std::string& name);
MSG_I* UNSUPPORTED_READ_DURING_WRITE_BEHAVIOR(const std::string& name);
MSG_I* UNSUPPORTED_BYTE_ENABLE_READ_DURING_WRITE_BEHAVIOR(const std::string& name);
MSG_I* UNSUPPORTED_MLAB_FEATURE(const std::string& name);
MSG_I* TOO_MANY_RAM_PORTS(const std::string& name);
MSG_I* MIF_NOT_SUPPORTED_FOR_ULVIN(const std::string& name);
// Takes how many memories were left as logic instead of a name.
MSG_I* UNINFERRED_RAM_SUMMARY(int count);
MSG_I* INFER_OPTION_OFF_FOR_RAM(const std::string& name);
MSG_I* WRITE_LOGIC_IS_ASYNCHRONOUS(const std::string& name);
MSG_I* WRITE_LOGIC_HAS_ILLEGAL_SECONDARY_SIGNALS(const std::string& name);
MSG_I* WRITE_LOGIC_HAS_MIXED_SIGNALS(const std::string& name);
// Only information, while the two messages about inserted pass-through logic are warnings.
MSG_I* RAM_PASS_THROUGH_LOGIC_NOT_CREATED(const std::string& name);
MSG_I* ORVSYNCRAM_INFERRED(const std::string& name);
// Worded like ORVSYNCRAM_INFERRED but with its own id, so each can be suppressed without the
// other.
MSG_I* ORVSYNCRAM_ROM_INFERRED(const std::string& name);
MSG_I* ORVDPRAM_INFERRED(const std::string& name);
}  // namespace I

namespace W {
MSG_W* UNCONVERTED_LARGE_RAM();
MSG_W* RAM_PASS_THROUGH_LOGIC_INSERTED_ORVDPRAM(const std::string& name);
MSG_W* RAM_PASS_THROUGH_LOGIC_INSERTED_ORVSYNCRAM(const std::string& name);
MSG_W* RAM_SINGLE_PORT_WMIF_POWER_UP(const std::string& name);
MSG_W* RAM_FUNCTIONALITY_CHANGED_IN_MLAB(const std::string& name);
MSG_W* RAM_FUNCTIONALITY_CHANGE_ORVDPRAM_DUAL_CLOCK(const std::string& name);
MSG_W* RAM_FUNCTIONALITY_CHANGE_ORVSYNCRAM(const std::string& name);
MSG_W* RAM_FUNCTIONALITY_CHANGE_ORVSYNCRAM_MRAM(const std::string& name);
MSG_W* RAM_FUNCTIONALITY_CHANGE_ORVSYNCRAM_DUAL_CLOCK(const std::string& name);
MSG_W* ROM_FUNCTIONALITY_CHANGE_ORVSYNCRAM(const std::string& name);
}  // namespace W

}  // namespace MSG_INFER_EXPORT
