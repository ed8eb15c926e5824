/*
 * Declares the factories for what inference tells the user, as static functions without shared
 * state. The nested struct gives the severity and matches the type of the pointer that comes back.
 * A factory only hands over a message; showing it is a separate step. warn_lutram_tdp, for
 * example, passes the result straight to infer_post, which adds the gate's place in the source,
 * posts the message and deletes it.
 */
#pragma once

#include <string>

#include "host/common/msg.h"

// The library's messages to the user: errors, infos and warnings. The caller owns what a factory returns;
// for an info or warning that the user has suppressed it is a message that shows nothing.
struct MSG_INFER {
    struct E {
        static MSG_E* CANT_SYNTHESIZE_INITIALIZED_RAM(const std::string& name);
        static MSG_E* CANT_SYNTHESIZE_DUAL_PORT_RAM(const std::string& name);
        // Takes no name, so a caller cannot tell the message which gate is meant.
        static MSG_E* UNCONVERTED_LARGE_RAMS();
        static MSG_E* CANNOT_BLACK_BOX_TOP_LEVEL_ENTITY();
    };

    struct I {
        static MSG_I* RAM_UNINFERRED_DUE_TO_SIZE(const std::string& name);
        static MSG_I* DEVICE_FAMILY_HAS_NO_RAM(const std::string& name);
        static MSG_I* RAM_HAS_LOGIC_RAMSTYLE(const std::string& name);
        static MSG_I* READ_LOGIC_IS_ASYNCHRONOUS(const std::string& name);
        static MSG_I* READ_LOGIC_HAS_ILLEGAL_SECONDARY_SIGNALS(const std::string& name);
        static MSG_I* UNSUPPORTED_READ_DURING_WRITE_BEHAVIOR(const std::string& name);
        static MSG_I* UNSUPPORTED_BYTE_ENABLE_READ_DURING_WRITE_BEHAVIOR(const std::string& name);
        static MSG_I* UNSUPPORTED_MLAB_FEATURE(const std::string& name);
        static MSG_I* TOO_MANY_RAM_PORTS(const std::string& name);
        static MSG_I* MIF_NOT_SUPPORTED_FOR_ULVIN(const std::string& name);
        // Takes a number where the others in this group take a name, so one message can speak for
        // several gates.
        static MSG_I* UNINFERRED_RAM_SUMMARY(int count);
        static MSG_I* INFER_OPTION_OFF_FOR_RAM(const std::string& name);
        static MSG_I* WRITE_LOGIC_IS_ASYNCHRONOUS(const std::string& name);
        static MSG_I* WRITE_LOGIC_HAS_ILLEGAL_SECONDARY_SIGNALS(const std::string& name);
        static MSG_I* WRITE_LOGIC_HAS_MIXED_SIGNALS(const std::string& name);
        static MSG_I* RAM_PASS_THROUGH_LOGIC_NOT_CREATED(const std::string& name);
        static MSG_I* ORVSYNCRAM_INFERRED(const std::string& name);
        static MSG_I* ORVSYNCRAM_ROM_INFERRED(const std::string& name);
        static MSG_I* LPM_ROM_INFERRED(const std::string& name);
        static MSG_I* ORVSHIFT_TAPS_INFERRED(const std::string& name);
        static MSG_I* ORVDPRAM_INFERRED(const std::string& name);
    };

    struct W {
        static MSG_W* UNCONVERTED_LARGE_RAM();
        static MSG_W* RAM_PASS_THROUGH_LOGIC_INSERTED_ORVDPRAM(const std::string& name);
        static MSG_W* RAM_PASS_THROUGH_LOGIC_INSERTED_ORVSYNCRAM(const std::string& name);
        static MSG_W* RAM_SINGLE_PORT_WMIF_POWER_UP(const std::string& name);
        static MSG_W* RAM_FUNCTIONALITY_CHANGED_IN_MLAB(const std::string& name);
        static MSG_W* RAM_FUNCTIONALITY_CHANGE_ORVDPRAM_DUAL_CLOCK(const std::string& name);
        static MSG_W* RAM_FUNCTIONALITY_CHANGE_ORVSYNCRAM(const std::string& name);
        static MSG_W* RAM_FUNCTIONALITY_CHANGE_ORVSYNCRAM_MRAM(const std::string& name);
        static MSG_W* RAM_FUNCTIONALITY_CHANGE_ORVSYNCRAM_DUAL_CLOCK(const std::string& name);
        static MSG_W* ROM_FUNCTIONALITY_CHANGE_ORVSYNCRAM(const std::string& name);
        // Both numbers are ints, so swapping them still compiles: a ROM of 256 words of 8 bits is
        // passed as 256, 8.
        static MSG_W* NO_ORVSYNCRAM_ROM_INFERRED(const std::string& name, int words, int width);
        // Three ints in a row: the compiler does not notice a wrong order.
        static MSG_W* NO_ORVSHIFT_TAPS_INFERRED(const std::string& name, int taps, int distance, int width);
        static MSG_W* ORVDPRAM_INFERRED_IN_FV_MODE(const std::string& name);
        static MSG_W* ORVSYNCRAM_INFERRED_IN_FV_MODE(const std::string& name);
        // The name may be empty: warn_lutram_tdp passes an empty string for a gate that is null or
        // has no instance name.
        static MSG_W* ILLEGAL_TDP_LUTRAM(const std::string& name);
        // Three strings that the compiler cannot tell apart: the register comes first, then the
        // RAM, then the power-up text.
        static MSG_W* UNINITIALIZABLE_RAM_ADDR_REG(const std::string& reg, const std::string& ram,
                                                   const std::string& power_up);
        static MSG_W* INCORRECT_RAM_SECONDARY_REG();
    };
};
