#pragma once

#include <array>

#include "fitter/kora/retime/kora_rtm_util.h"

// The roles of a register's inputs. On a clock edge with the enable on, it takes 0 when it is cleared,
// else the synchronous data when it is told to load them, else the data.
enum KORA_RTM_PIN : unsigned {
    DATA,
    CLOCK,
    SYNCH_DATA,
    SYNCH_CLEAR,
    SYNCH_LOAD,
    ENABLE,
    ASYNCH_CLEAR,
    MAX_INPUT_PINS,  // also: no pin
};

constexpr unsigned PinBit(KORA_RTM_PIN pin) {
    return 1u << pin;
}

// Differences in these pins can't be folded into logic.
inline constexpr unsigned KORA_RTM_FIXED_PINS = PinBit(CLOCK) | PinBit(ASYNCH_CLEAR);

KORA_RTM_PIN get_pin_type(const CDB_ATOM_ITERM* iterm);

// The inputs of a register that have an effect, as they are at construction: those that are open, or tied
// to the value at which they do nothing, are null. Sets of pins are masks of PinBit.
class KORA_RTM_PINS {
public:
    explicit KORA_RTM_PINS(const CDB_ATOM_NODE* ff);

    CDB_ATOM_ITERM* operator[](KORA_RTM_PIN pin) const { return m_pins[pin]; }
    CDB_ATOM_OTERM* GetSource(KORA_RTM_PIN pin) const { return GetItermSource(m_pins[pin]); }
    void Drop(KORA_RTM_PIN pin) { m_pins[pin] = nullptr; }

    unsigned GetSynchControls() const;
    unsigned GetDrivenBy(const CDB_ATOM_OTERM* driver) const;
    unsigned GetDifferences(const KORA_RTM_PINS& other) const;

    bool HasClear() const { return m_pins[SYNCH_CLEAR] || m_pins[ASYNCH_CLEAR]; }
    bool AlwaysLoads() const { return m_pins[SYNCH_LOAD] && m_pins[SYNCH_LOAD]->is_logical_vcc(); }
    // Neither loads, and both do the same with their data: registers like these can cross logic as one.
    bool MovesWith(const KORA_RTM_PINS& other) const;

private:
    void ProcessIterm(CDB_ATOM_ITERM* iterm);
    static bool EqualIterms(const CDB_ATOM_ITERM* a, const CDB_ATOM_ITERM* b);

    std::array<CDB_ATOM_ITERM*, MAX_INPUT_PINS> m_pins{};
};
