#pragma once

// Options that users set on instances or for the whole design. Names say what a set option
// means; the value type stands behind.
enum ACF_VARIABLE_TYPE_ENUM : int {
    ACF_REGISTER_TEST_ON_INPUTS = 197,       // bool
    ACF_REGISTER_TEST_ON_OUTPUTS = 198,      // bool
    ACF_EMULATION_LOCKS = 313,               // any; only set or not set counts
    ACF_RAM_PASS_THROUGH_LOGIC = 376,        // bool
    ACF_RAM_FROM_REGISTER_BANKS = 377,       // bool
    ACF_ROM_INFERENCE = 449,                 // bool
    ACF_RAM_INFERENCE = 450,                 // bool
    ACF_SHIFT_REGISTER_INFERENCE = 452,      // off, auto, always
    ACF_SHIFT_REGISTER_MERGE = 453,          // across hierarchies: off, auto, always
    ACF_SHIFT_REGISTER_CONVERSION = 454,     // bool, after placement
    ACF_STRICT_RAM_RECOGNITION = 457,        // bool
    ACF_SMALL_RAM_TO_REGISTERS = 481,        // bool
    ACF_ANY_RAM_SIZE = 490,                  // bool
    ACF_ANY_ROM_SIZE = 491,                  // bool
    ACF_ANY_SHIFT_REGISTER_SIZE = 492,       // bool
    ACF_MAX_FANOUT = 494,                    // int, 0 for no limit
    ACF_MAX_SMALL_RAM_BLOCKS = 507,          // int, below 0 for no limit; so are the next two
    ACF_MAX_MEDIUM_RAM_BLOCKS = 508,         // int
    ACF_MAX_LARGE_RAM_BLOCKS = 509,          // int
    ACF_TIMING_DRIVEN_SYNTHESIS = 514,       // bool
    ACF_NO_FANOUT_LIMIT = 518,               // bool
    ACF_SHIFT_REGISTER_SPEED = 520,          // ACF_VALUE_KEEP_SHIFT_REGISTERS or another value
    ACF_SHIFT_REGISTER_CLEAR = 552,          // bool, a driven asynchronous clear is allowed
    ACF_RESOURCE_AWARE_RAM = 559,            // bool
    ACF_MAX_LABS = 560,                      // int, below 0 for no limit
    ACF_MAX_REGISTERS_FROM_RAM = 564,        // int, from RAMs that were not inferred
    ACF_RAMSTYLE = 568,                      // auto for none, logic, or a kind of block
    ACF_VELK_INSTANCE_ASSIGNMENT = 640,      // bool
    ACF_DSP_DONT_TOUCH = 767,                // ACF_VALUE_ON or always: the block stays as it is
    ACF_FORMAL_VERIFICATION_BLACKBOX = 1187  // text
};

enum ACF_ENUM_VALUE_ENUM : int {
    ACF_VALUE_OFF = 3,
    ACF_VALUE_AUTO = 52,
    ACF_VALUE_SPEED = 54,  // optimisation technique
    ACF_VALUE_ON = 55,
    ACF_VALUE_ALWAYS = 94,
    ACF_VALUE_KEEP_SHIFT_REGISTERS = 102,
    ACF_VALUE_LOGIC = 110,  // ramstyles, to ACF_VALUE_M_RAM
    ACF_VALUE_M512 = 111,
    ACF_VALUE_M4K = 112,
    ACF_VALUE_M9K = 113,
    ACF_VALUE_M10K = 114,
    ACF_VALUE_M20K = 115,
    ACF_VALUE_M144K = 116,
    ACF_VALUE_MLAB = 117,
    ACF_VALUE_M_RAM = 118
};

enum ACF_SECTION_TYPE_ENUM : int { ACF_DEFAULT_SECTION = 12 };
