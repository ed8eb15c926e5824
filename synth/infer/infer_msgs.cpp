/*
 * Builds the messages about inferring RAMs, ROMs and shift registers. Two parallel tables give
 * each id its severity, and a static registrar hands them to the host. Each factory passes its id,
 * its text and the values for the text to make, which returns either the filled message or, for a
 * suppressed information or warning, a silent object. A new message needs an entry at the same
 * position in both tables and a factory whose return type agrees with its severity.
 */
#include "synth/infer/infer_msgs.h"

#include <iterator>
#include <memory>
#include <type_traits>

namespace {

constexpr MSG_POST_TYPE ERROR = MSG_POST_ERROR, INFO = MSG_POST_INFO, WARNING = MSG_POST_WARNING;

// The position counts: entry i belongs to entry i of infer_msg_id_types. The first 39 ids run
// without a gap, so 276024 is at index 24; the three five-digit ids follow at 39 to 41.
constexpr unsigned infer_msg_ids[] = {276000, 276001, 276002, 276003, 276004, 276005, 276006, 276007, 276008,
                                      276009, 276010, 276011, 276012, 276013, 276014, 276015, 276016, 276017,
                                      276018, 276019, 276020, 276021, 276022, 276023, 276024, 276025, 276026,
                                      276027, 276028, 276029, 276030, 276031, 276032, 276033, 276034, 276035,
                                      276036, 276037, 276038, 20219,  20223,  21938};
// Each severity has to agree with the return type of the factory that uses the id, and the
// compiler doesn't compare them. For example, index 24 is INFO among warnings because
// RAM_PASS_THROUGH_LOGIC_NOT_CREATED returns an MSG_I.
constexpr MSG_POST_TYPE infer_msg_id_types[] = {
    ERROR,   ERROR,   WARNING, ERROR,   INFO,    INFO,    INFO,    INFO,    INFO,    INFO,    INFO,
    INFO,    INFO,    INFO,    INFO,    INFO,    INFO,    INFO,    INFO,    WARNING, WARNING, WARNING,
    WARNING, WARNING, INFO,    WARNING, WARNING, WARNING, WARNING, INFO,    WARNING, INFO,    INFO,
    WARNING, INFO,    WARNING, ERROR,   WARNING, INFO,    WARNING, WARNING, WARNING};
// Compares lengths only, so two swapped severities still compile. Equal lengths matter because the
// registrar gets a single count for both tables.
static_assert(std::size(infer_msg_ids) == std::size(infer_msg_id_types));

const MEM_INITIALIZER s_memory_tag("INFER");
// Constructed during static initialization. The tables are constexpr, so they are ready by then
// whatever the order of initialization, and they live as long as the program.
const MSG_ID_REGISTRAR s_registrar(infer_msg_ids, infer_msg_id_types, std::size(infer_msg_ids));

// `stored` is the text, a slash and the key of the message: the letter of its severity, INFER_ and
// the name of the factory. The placeholders count from 1 in the order of `args`; %1!s! takes a C
// string and %2!d! an int. Order and types must be matched by hand, since the compiler doesn't
// hold the arguments against the text.
template <class MESSAGE, class... ARGS>
MESSAGE* make(unsigned id, const char* stored, ARGS... args) {
    // Errors skip the check, so suppressing their id has no effect here. It has to be `if
    // constexpr`: for MSG_E the choice below would come out as MSG_W_NULL.
    if constexpr (!std::is_same_v<MESSAGE, MSG_E>) {
        using SILENT = std::conditional_t<std::is_same_v<MESSAGE, MSG_I>, MSG_I_NULL, MSG_W_NULL>;
        // The text and the arguments are dropped, but the caller still gets an object that it
        // owns, so it needs no test for null.
        if (MSG_INDEX::get_default_index()->is_suppressed(id)) return new SILENT;
    }
    // Held by the unique_ptr until the release, so that an exception while it is being filled
    // doesn't leak it.
    auto message = std::make_unique<MESSAGE>(nullptr);
    message->fill_args(stored, args...);
    message->set_id(id);
    return message.release();
}

}  // namespace

// The pointer from c_str() is good for the whole call of make, as `name` belongs to the caller and
// outlives it. The factories below count on the same.
MSG_E* MSG_INFER::E::CANT_SYNTHESIZE_INITIALIZED_RAM(const std::string& name) {
    return make<MSG_E>(276000,
                       "Cannot synthesize initialized RAM logic \"%1!s!\""
                       "/EINFER_CANT_SYNTHESIZE_INITIALIZED_RAM",
                       name.c_str());
}

// An error, whereas the reasons from 276004 on for leaving a memory as logic are information.
MSG_E* MSG_INFER::E::CANT_SYNTHESIZE_DUAL_PORT_RAM(const std::string& name) {
    return make<MSG_E>(276001,
                       "Cannot synthesize dual-port RAM logic \"%1!s!\""
                       "/EINFER_CANT_SYNTHESIZE_DUAL_PORT_RAM",
                       name.c_str());
}

// Takes no arguments, since it speaks of the design as a whole. Being a warning, it can be
// suppressed, unlike its stricter relative 276003.
MSG_W* MSG_INFER::W::UNCONVERTED_LARGE_RAM() {
    return make<MSG_W>(276002,
                       "Cannot convert all sets of registers into RAM megafunctions when creating nodes; "
                       "therefore, the resulting number of registers remaining in design can cause longer "
                       "compilation time or result in insufficient memory to complete Analysis and Synthesis"
                       "/WINFER_UNCONVERTED_LARGE_RAM");
}

// The error for the case that a limit is exceeded. The text names two limits, the registers of the
// device and the assignment, but doesn't say which one was hit.
MSG_E* MSG_INFER::E::UNCONVERTED_LARGE_RAMS() {
    return make<MSG_E>(
        276003,
        "Cannot convert all sets of registers into RAM megafunctions when creating nodes. The resulting "
        "number of registers remaining in design exceeds the number of registers in the device or the number "
        "specified by the assignment max_number_of_registers_from_uninferred_rams. This can cause longer "
        "compilation time or result in insufficient memory to complete Analysis and Synthesis"
        "/EINFER_UNCONVERTED_LARGE_RAMS");
}

// The first of the reasons why a memory stays logic. Each reason has its own id, so that one can
// be suppressed while the others still show.
MSG_I* MSG_INFER::I::RAM_UNINFERRED_DUE_TO_SIZE(const std::string& name) {
    return make<MSG_I>(276004,
                       "RAM logic \"%1!s!\" is uninferred due to inappropriate RAM size"
                       "/IINFER_RAM_UNINFERRED_DUE_TO_SIZE",
                       name.c_str());
}

MSG_I* MSG_INFER::I::DEVICE_FAMILY_HAS_NO_RAM(const std::string& name) {
    return make<MSG_I>(276005,
                       "RAM logic \"%1!s!\" is uninferred due to device family not having RAM hardware"
                       "/IINFER_DEVICE_FAMILY_HAS_NO_RAM",
                       name.c_str());
}

// The escaped quotes around the word logic are part of the text; only %1 is replaced.
MSG_I* MSG_INFER::I::RAM_HAS_LOGIC_RAMSTYLE(const std::string& name) {
    return make<MSG_I>(
        276006,
        "RAM logic \"%1!s!\" is uninferred due to \"logic\" being set as ramstyle synthesis attribute"
        "/IINFER_RAM_HAS_LOGIC_RAMSTYLE",
        name.c_str());
}

// The read side of a pair; 276016 says the same of the write logic.
MSG_I* MSG_INFER::I::READ_LOGIC_IS_ASYNCHRONOUS(const std::string& name) {
    return make<MSG_I>(276007,
                       "RAM logic \"%1!s!\" is uninferred due to asynchronous read logic"
                       "/IINFER_READ_LOGIC_IS_ASYNCHRONOUS",
                       name.c_str());
}

// The read side again, with 276017 for the write logic.
MSG_I* MSG_INFER::I::READ_LOGIC_HAS_ILLEGAL_SECONDARY_SIGNALS(const std::string& name) {
    return make<MSG_I>(276008,
                       "RAM logic \"%1!s!\" is uninferred due to illegal secondary signals in read logic"
                       "/IINFER_READ_LOGIC_HAS_ILLEGAL_SECONDARY_SIGNALS",
                       name.c_str());
}

MSG_I* MSG_INFER::I::UNSUPPORTED_READ_DURING_WRITE_BEHAVIOR(const std::string& name) {
    return make<MSG_I>(276009,
                       "RAM logic \"%1!s!\" is uninferred due to unsupported read-during-write behavior"
                       "/IINFER_UNSUPPORTED_READ_DURING_WRITE_BEHAVIOR",
                       name.c_str());
}

// The compiler joins the adjacent literals as they stand, so the space that ends a piece is
// needed: without it the text would read "withbyte-enable". The key follows directly after its
// slash.
MSG_I* MSG_INFER::I::UNSUPPORTED_BYTE_ENABLE_READ_DURING_WRITE_BEHAVIOR(const std::string& name) {
    return make<MSG_I>(276010,
                       "RAM logic \"%1!s!\" is uninferred due to unsupported read-during-write behavior with "
                       "byte-enable signals"
                       "/IINFER_UNSUPPORTED_BYTE_ENABLE_READ_DURING_WRITE_BEHAVIOR",
                       name.c_str());
}

MSG_I* MSG_INFER::I::UNSUPPORTED_MLAB_FEATURE(const std::string& name) {
    return make<MSG_I>(
        276011,
        "RAM logic \"%1!s!\" is uninferred because of a feature that is not supported by MLAB inference"
        "/IINFER_UNSUPPORTED_MLAB_FEATURE",
        name.c_str());
}

MSG_I* MSG_INFER::I::TOO_MANY_RAM_PORTS(const std::string& name) {
    return make<MSG_I>(276012,
                       "RAM logic \"%1!s!\" is uninferred due to too many ports"
                       "/IINFER_TOO_MANY_RAM_PORTS",
                       name.c_str());
}

MSG_I* MSG_INFER::I::MIF_NOT_SUPPORTED_FOR_ULVIN(const std::string& name) {
    return make<MSG_I>(
        276013,
        "RAM logic \"%1!s!\" is uninferred because MIF is not supported for the selected family"
        "/IINFER_MIF_NOT_SUPPORTED_FOR_ULVIN",
        name.c_str());
}

// The only factory whose single argument is a number, hence %1!d!. A count of 3 gives "Found 3
// instances of uninferred RAM logic".
MSG_I* MSG_INFER::I::UNINFERRED_RAM_SUMMARY(int count) {
    return make<MSG_I>(276014,
                       "Found %1!d! instances of uninferred RAM logic"
                       "/IINFER_UNINFERRED_RAM_SUMMARY",
                       count);
}

// Here an option is the reason, not the shape of the logic as in the messages around it.
MSG_I* MSG_INFER::I::INFER_OPTION_OFF_FOR_RAM(const std::string& name) {
    return make<MSG_I>(276015,
                       "Auto RAM Replacement option turned off for RAM logic \"%1!s!\""
                       "/IINFER_INFER_OPTION_OFF_FOR_RAM",
                       name.c_str());
}

MSG_I* MSG_INFER::I::WRITE_LOGIC_IS_ASYNCHRONOUS(const std::string& name) {
    return make<MSG_I>(276016,
                       "RAM logic \"%1!s!\" is uninferred due to asynchronous write logic"
                       "/IINFER_WRITE_LOGIC_IS_ASYNCHRONOUS",
                       name.c_str());
}

MSG_I* MSG_INFER::I::WRITE_LOGIC_HAS_ILLEGAL_SECONDARY_SIGNALS(const std::string& name) {
    return make<MSG_I>(276017,
                       "RAM logic \"%1!s!\" is uninferred due to illegal secondary signals in write logic"
                       "/IINFER_WRITE_LOGIC_HAS_ILLEGAL_SECONDARY_SIGNALS",
                       name.c_str());
}

// Differs from 276017 in that the signals of the write logic don't agree with each other, rather
// than being illegal in themselves.
MSG_I* MSG_INFER::I::WRITE_LOGIC_HAS_MIXED_SIGNALS(const std::string& name) {
    return make<MSG_I>(
        276018,
        "RAM logic \"%1!s!\" is uninferred due to inconsistent secondary signals in write logic"
        "/IINFER_WRITE_LOGIC_HAS_MIXED_SIGNALS",
        name.c_str());
}

// From here on most messages tell of a RAM that was created. This one is a warning because the
// result has gates beside the memory.
MSG_W* MSG_INFER::W::RAM_PASS_THROUGH_LOGIC_INSERTED_ORVDPRAM(const std::string& name) {
    return make<MSG_W>(276019,
                       "Created node \"%1!s!\" as a RAM by generating an orvdpram megafunction to implement "
                       "register logic with MLABs. Pass-through logic has been added."
                       "/WINFER_RAM_PASS_THROUGH_LOGIC_INSERTED_ORVDPRAM",
                       name.c_str());
}

// The same for orvsyncram. The added logic keeps the behavior of the design when an address is
// read while it is written.
MSG_W* MSG_INFER::W::RAM_PASS_THROUGH_LOGIC_INSERTED_ORVSYNCRAM(const std::string& name) {
    return make<MSG_W>(276020,
                       "Inferred RAM node \"%1!s!\" from synchronous design logic.  Pass-through logic has "
                       "been added to match the read-during-write behavior of the original design."
                       "/WINFER_RAM_PASS_THROUGH_LOGIC_INSERTED_ORVSYNCRAM",
                       name.c_str());
}

// Concerns what the outputs show after power-up, not how the RAM behaves once it runs.
MSG_W* MSG_INFER::W::RAM_SINGLE_PORT_WMIF_POWER_UP(const std::string& name) {
    return make<MSG_W>(
        276021,
        "Created node \"%1!s!\" as a single-port RAM by generating orvsyncram megafunction to implement "
        "register logic. Power-up values at the outputs of the RAM are different from the original design."
        "/WINFER_RAM_SINGLE_PORT_WMIF_POWER_UP",
        name.c_str());
}

// The general message for a RAM in MLABs that behaves differently; the one with two clocks has its
// own id, 276023.
MSG_W* MSG_INFER::W::RAM_FUNCTIONALITY_CHANGED_IN_MLAB(const std::string& name) {
    return make<MSG_W>(276022,
                       "Created node \"%1!s!\" as a RAM by generating orvdpram megafunction to implement "
                       "register logic with MLABs. Functionality differs from the original design."
                       "/WINFER_RAM_FUNCTIONALITY_CHANGED_IN_MLAB",
                       name.c_str());
}

MSG_W* MSG_INFER::W::RAM_FUNCTIONALITY_CHANGE_ORVDPRAM_DUAL_CLOCK(const std::string& name) {
    return make<MSG_W>(
        276023,
        "Created node \"%1!s!\" as a dual-clock RAM by generating orvdpram megafunction to implement "
        "register logic with MLABs. However, functionality differs from the original design."
        "/WINFER_RAM_FUNCTIONALITY_CHANGE_ORVDPRAM_DUAL_CLOCK",
        name.c_str());
}

// The opposite of 276019 and 276020, yet information where they are warnings.
MSG_I* MSG_INFER::I::RAM_PASS_THROUGH_LOGIC_NOT_CREATED(const std::string& name) {
    return make<MSG_I>(276024,
                       "Pass-through logic not created for RAM node \"%1!s!\""
                       "/IINFER_RAM_PASS_THROUGH_LOGIC_NOT_CREATED",
                       name.c_str());
}

// The counterpart of 276020: there added logic makes up for the difference in read-during-write
// behavior, here the difference remains.
MSG_W* MSG_INFER::W::RAM_FUNCTIONALITY_CHANGE_ORVSYNCRAM(const std::string& name) {
    return make<MSG_W>(276025,
                       "Inferred RAM node \"%1!s!\" from synchronous design logic, but the read-during-write "
                       "behavior of RAM does not match the read-during-write behavior of the original design"
                       "/WINFER_RAM_FUNCTIONALITY_CHANGE_ORVSYNCRAM",
                       name.c_str());
}

// About the unknown contents at power-up, so it says nothing of read-during-write behavior, which
// is the matter of 276025.
MSG_W* MSG_INFER::W::RAM_FUNCTIONALITY_CHANGE_ORVSYNCRAM_MRAM(const std::string& name) {
    return make<MSG_W>(276026,
                       "Inferred RAM node \"%1!s!\" from synchronous design logic.  The RAM node maps into "
                       "an M-RAM that powers up into an unknown state"
                       "/WINFER_RAM_FUNCTIONALITY_CHANGE_ORVSYNCRAM_MRAM",
                       name.c_str());
}

// With two clocks the result of reading an address during its write is undefined, so the text says
// "may not match" where 276025 says "does not match".
MSG_W* MSG_INFER::W::RAM_FUNCTIONALITY_CHANGE_ORVSYNCRAM_DUAL_CLOCK(const std::string& name) {
    return make<MSG_W>(
        276027,
        "Inferred dual-clock RAM node \"%1!s!\" from synchronous design logic.  The read-during-write "
        "behavior of a dual-clock RAM is undefined and may not match the behavior of the original design."
        "/WINFER_RAM_FUNCTIONALITY_CHANGE_ORVSYNCRAM_DUAL_CLOCK",
        name.c_str());
}

// A ROM is never written, so what is left to differ is the output before the first read: it starts
// at GND, whereas a register in the design may power up high.
MSG_W* MSG_INFER::W::ROM_FUNCTIONALITY_CHANGE_ORVSYNCRAM(const std::string& name) {
    return make<MSG_W>(276028,
                       "Inferred ROM node \"%1!s!\" from synchronous logic.  The ROM output initializes to "
                       "GND and may not match the power-up state of your original design."
                       "/WINFER_ROM_FUNCTIONALITY_CHANGE_ORVSYNCRAM",
                       name.c_str());
}

// Apart from the space before the slash this is the text of 276031. The ids are separate, so
// messages about RAMs and about ROMs can be suppressed independently.
MSG_I* MSG_INFER::I::ORVSYNCRAM_INFERRED(const std::string& name) {
    return make<MSG_I>(276029,
                       "Inferred orvsyncram megafunction from the following design logic: \"%1!s!\" "
                       "/IINFER_ORVSYNCRAM_INFERRED",
                       name.c_str());
}

// Reports an inference that did not take place. The arguments fill %1 to %3 in order: 256 words of
// 8 bits read NUMWORDS_A=256, WIDTH_A=8. Both numbers are ints, so swapping them would still
// compile.
MSG_W* MSG_INFER::W::NO_ORVSYNCRAM_ROM_INFERRED(const std::string& name, int words, int width) {
    return make<MSG_W>(
        276030,
        "ROM inference for design logic %1!s! using the orvsyncram megafunction (OPERATION_MODE=ROM, "
        "NUMWORDS_A=%2!d!, WIDTH_A=%3!d!) is disabled in formal verification mode"
        "/WINFER_NO_ORVSYNCRAM_ROM_INFERRED",
        name.c_str(), words, width);
}

MSG_I* MSG_INFER::I::ORVSYNCRAM_ROM_INFERRED(const std::string& name) {
    return make<MSG_I>(276031,
                       "Inferred orvsyncram megafunction from the following design logic: \"%1!s!\""
                       "/IINFER_ORVSYNCRAM_ROM_INFERRED",
                       name.c_str());
}

MSG_I* MSG_INFER::I::LPM_ROM_INFERRED(const std::string& name) {
    return make<MSG_I>(276032,
                       "Inferred lpm_rom megafunction from the following design logic: \"%1!s!\""
                       "/IINFER_LPM_ROM_INFERRED",
                       name.c_str());
}

// Like 276030, for shift registers. With 4 taps that are 16 apart and 8 bits wide the text reads
// NUMBER_OF_TAPS=4, TAP_DISTANCE=16, WIDTH=8; the order of the three ints is all that tells them
// apart.
MSG_W* MSG_INFER::W::NO_ORVSHIFT_TAPS_INFERRED(const std::string& name, int taps, int distance, int width) {
    return make<MSG_W>(
        276033,
        "Shift register inference for design logic: %1!s! using the orvshift_taps megafunction "
        "(NUMBER_OF_TAPS=%2!d!, TAP_DISTANCE=%3!d!, WIDTH=%4!d!) is disabled in formal verification mode"
        "/WINFER_NO_ORVSHIFT_TAPS_INFERRED",
        name.c_str(), taps, distance, width);
}

MSG_I* MSG_INFER::I::ORVSHIFT_TAPS_INFERRED(const std::string& name) {
    return make<MSG_I>(276034,
                       "Inferred orvshift_taps megafunction from the following design logic: \"%1!s!\""
                       "/IINFER_ORVSHIFT_TAPS_INFERRED",
                       name.c_str());
}

// Unlike 276030 and 276033, which report that inference is disabled for formal verification, this
// tells that the RAM was created all the same.
MSG_W* MSG_INFER::W::ORVDPRAM_INFERRED_IN_FV_MODE(const std::string& name) {
    return make<MSG_W>(
        276035,
        "Created node \"%1!s!\" as a RAM by generating orvdpram megafunction to implement register logic "
        "with MLABs. Expect to get an error or a mismatch for this block in the formal verification tool."
        "/WINFER_ORVDPRAM_INFERRED_IN_FV_MODE",
        name.c_str());
}

// Concerns the top level entity and not a memory, so there is no name to pass.
MSG_E* MSG_INFER::E::CANNOT_BLACK_BOX_TOP_LEVEL_ENTITY() {
    return make<MSG_E>(276036,
                       "Top level entity of a design cannot be treated as a black-box for formal verification"
                       "/EINFER_CANNOT_BLACK_BOX_TOP_LEVEL_ENTITY");
}

// The orvsyncram form of 276035, for RAMs in memory blocks instead of MLABs.
MSG_W* MSG_INFER::W::ORVSYNCRAM_INFERRED_IN_FV_MODE(const std::string& name) {
    return make<MSG_W>(276037,
                       "Created node \"%1!s!\" as a RAM by generating orvsyncram megafunction to implement "
                       "register logic with M512 or M4K memory block or M-RAM. Expect to get an error or a "
                       "mismatch for this block in the formal verification tool."
                       "/WINFER_ORVSYNCRAM_INFERRED_IN_FV_MODE",
                       name.c_str());
}

MSG_I* MSG_INFER::I::ORVDPRAM_INFERRED(const std::string& name) {
    return make<MSG_I>(276038,
                       "Inferred orvdpram megafunction from the following logic: \"%1!s!\" "
                       "/IINFER_ORVDPRAM_INFERRED",
                       name.c_str());
}

// The first id outside the run that starts at 276000; its severity is therefore at index 39, not
// at a place that follows from the number. The text announces the change to AUTO, but the factory
// changes nothing itself.
MSG_W* MSG_INFER::W::ILLEGAL_TDP_LUTRAM(const std::string& name) {
    return make<MSG_W>(
        20219,
        "True dual port RAM or ROM, '%1!s!', cannot be implemented as LUTRAM. Setting RAM type to 'AUTO'"
        "/WINFER_ILLEGAL_TDP_LUTRAM",
        name.c_str());
}

// Three strings in the order register, RAM, power-up value. The value is text as well, so the
// caller decides how it is spelled, and mixing up the three would still compile.
MSG_W* MSG_INFER::W::UNINITIALIZABLE_RAM_ADDR_REG(const std::string& reg, const std::string& ram,
                                                  const std::string& power_up) {
    return make<MSG_W>(20223,
                       "Read address register '%1!s!' has been absorbed into RAM '%2!s!' and its power up "
                       "value of %3!s! cannot be guaranteed."
                       "/WINFER_UNINITIALIZABLE_RAM_ADDR_REG",
                       reg.c_str(), ram.c_str(), power_up.c_str());
}

// Takes no argument, so the message doesn't tell which RAM it is about.
MSG_W* MSG_INFER::W::INCORRECT_RAM_SECONDARY_REG() {
    return make<MSG_W>(
        21938,
        "Screening patch found an incorrect logic connection condition. Install the solution patch to avoid "
        "RAM corruption, available in the knowledge database solution: kb:incorrect-ram-secondary-register"
        "/WINFER_INCORRECT_RAM_SECONDARY_REG");
}
