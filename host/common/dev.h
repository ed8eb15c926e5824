#pragma once

// Device families. What each can do stands with the device of the fitter and with the family
// records of synthesis.
enum DEV_FAMILY_ENUM : int {
    DEV_FAMILY_6 = 6,
    DEV_FAMILY_7 = 7,
    DEV_FAMILY_8 = 8,
    DEV_FAMILY_9 = 9,
    DEV_FAMILY_14 = 14,
    DEV_FAMILY_KELVO = 15,
    DEV_FAMILY_17 = 17,
    DEV_FAMILY_18 = 18,
    DEV_FAMILY_ZANDOR = 25,
    DEV_FAMILY_ULVIN_34 = 34,
    DEV_FAMILY_ULVIN_35 = 35,
    DEV_FAMILY_ULVIN_36 = 36,
    DEV_FAMILY_TESKA = 45,
    DEV_FAMILY_MORPA = 47,
    DEV_FAMILY_50 = 50,
    DEV_FAMILY_52 = 52,
    DEV_FAMILY_56 = 56,
    DEV_FAMILY_58 = 58,
    DEV_FAMILY_59 = 59,
    DEV_FAMILY_60 = 60,
    DEV_FAMILY_61 = 61,
    DEV_FAMILY_65 = 65
};

// Placed designs are made for four families in two groups, whose logic cells differ: this one, and KELVO with
// MORPA.
inline bool dev_is_zandor_group(DEV_FAMILY_ENUM family) {
    return family == DEV_FAMILY_ZANDOR || family == DEV_FAMILY_TESKA;
}

// What a device is made of.
enum DEV_ELEMENT_ENUM : int {
    DEV_LOGIC_ELEMENT = 7,
    DEV_SMALL_RAM_BLOCK = 261,
    DEV_MEDIUM_RAM_BLOCK = 262,
    DEV_LARGE_RAM_BLOCK = 263,
    DEV_LE_COMB = 557,  // combinational cell of a logic element
    DEV_LE_FF = 558,    // flip-flop of a logic element
    DEV_MLAB = 642,
    DEV_FF = 643,
    DEV_LUTRAM_CELL = 648  // 20 to an MLAB
};

// What the delay model needs to know of a device.
class DEV_BASIC_INFO {
public:
    explicit DEV_BASIC_INFO(int device) : m_device(device) {}
    int get_device_enum() const { return m_device; }

private:
    int m_device;
};
