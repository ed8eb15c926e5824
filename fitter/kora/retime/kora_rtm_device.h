#pragma once

#include <array>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "host/common/db_ports.h"
#include "host/common/dev.h"

class CDB_ATOM_ITERM;
class CDB_ATOM_NODE;
class CDB_ATOM_OTERM;

// What an input of a lookup table reads at power-up.
enum PIN_STATE {
    GND,
    VCC,
    MUTABLE,      // driven: a value must be chosen before the cell is evaluated
    UNCONNECTED,  // reads 0 at a data input
};

enum LUT_MODE { UNSET_MODE, NORMAL_MODE, EXTENDED_MODE, ARITHMETIC_MODE, SHARED_ARITHMETIC_MODE };

struct MASK_INPUT {
    CDB_ATOM_ITERM* iterm = nullptr;  // null: the cell has no such terminal
    CDB_ATOM_OTERM* source = nullptr;
    PIN_STATE state = UNCONNECTED;
    bool needs_inverter = false;  // its driver can't be inverted
};
using MASK_INPUTS = std::array<MASK_INPUT, DB_DATAH - DB_DATAA + 1>;

// What one cell of a carry chain hands to the next at power-up.
struct KORA_RTM_CHAIN_VALUES {
    PIN_STATE carry = UNCONNECTED;
    PIN_STATE share = UNCONNECTED;
};

// Reads a cell's data inputs and mode. Of `chain`, what the cell has tied or left open is overwritten.
MASK_INPUTS GetLUTInputs(const CDB_ATOM_NODE* lut, KORA_RTM_CHAIN_VALUES& chain, LUT_MODE& mode);

// How the cells of a device family compute from their masks.
class KORA_RTM_DEVICE {
public:
    using MASK = unsigned long long;
    using INPUT_PAIRS = std::vector<std::pair<DB_INPUT_PORT_TYPE, DB_INPUT_PORT_TYPE>>;

    static std::unique_ptr<KORA_RTM_DEVICE> Create(DEV_FAMILY_ENUM family);
    virtual ~KORA_RTM_DEVICE() = default;
    DEV_FAMILY_ENUM family() const { return m_family; }

    // Does the cell give 0 for these inputs, none of them mutable? An arithmetic cell takes `chain` from
    // its predecessor, and leaves there what it hands on.
    bool MaskCheck(MASK mask, LUT_MODE mode, const MASK_INPUTS& inputs, KORA_RTM_CHAIN_VALUES& chain) const;

    // Rewrites the mask so that the cell computes the same when this input is inverted. With `swap`, it
    // does so only once the signals of the extended pairs have traded places. False: no data input.
    virtual bool AtomAbsorbInv(const CDB_ATOM_ITERM* iterm, bool* swap, MASK& mask) const = 0;
    virtual INPUT_PAIRS GetExtendedPairs() const = 0;
    virtual bool HasSharedArithmetic() const = 0;

protected:
    explicit KORA_RTM_DEVICE(DEV_FAMILY_ENUM family) : m_family(family) {}

    // A mask may hold several tables side by side.
    static constexpr int MASK_QUARTER = 16;  // bits
    static constexpr int MASK_HALF = 32;

    // Adds two bits and the chain's carry, hands the carry on, and answers the sum.
    static bool Add(bool a, bool b, KORA_RTM_CHAIN_VALUES& chain);
    // The bit of a table that these inputs select, such as "ABGD": the first counts least.
    static bool LookUp(MASK table, std::string_view letters, const MASK_INPUTS& inputs);
    static bool IsHigh(char letter, const MASK_INPUTS& inputs);

private:
    static bool NormalModeMaskCheck(MASK mask, const MASK_INPUTS& inputs);
    virtual bool ExtendedModeMaskCheck(MASK mask, const MASK_INPUTS& inputs) const = 0;
    virtual bool ArithmeticModeMaskCheck(MASK mask, const MASK_INPUTS& inputs, bool shared,
                                         KORA_RTM_CHAIN_VALUES& chain) const = 0;

    DEV_FAMILY_ENUM m_family;
};
