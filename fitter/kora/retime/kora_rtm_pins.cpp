#include "fitter/kora/retime/kora_rtm_pins.h"

#include <algorithm>

#include "fitter/kora/h/kora_require.h"

namespace {

constexpr std::array<DB_INPUT_PORT_TYPE, MAX_INPUT_PINS> PORTS = {DB_DATAIN, DB_CLOCK, DB_SDATA, DB_SCLR,
                                                                  DB_SLOAD,  DB_ENA,   DB_ACLR};

bool IsIdle(KORA_RTM_PIN pin, const CDB_ATOM_ITERM* iterm) {
    if (pin == ENABLE) return iterm->is_logical_vcc();
    return (pin == SYNCH_CLEAR || pin == SYNCH_LOAD || pin == ASYNCH_CLEAR) && iterm->is_logical_gnd();
}

template <class PREDICATE>
unsigned GetPinsWhere(const PREDICATE& holds) {
    unsigned mask = 0;
    for (unsigned pin = 0; pin < MAX_INPUT_PINS; ++pin) mask |= unsigned(bool(holds(pin))) << pin;
    return mask;
}

}  // namespace

KORA_RTM_PIN get_pin_type(const CDB_ATOM_ITERM* iterm) {
    return KORA_RTM_PIN(std::ranges::find(PORTS, iterm->get_any_usage_as()) - PORTS.begin());
}

KORA_RTM_PINS::KORA_RTM_PINS(const CDB_ATOM_NODE* ff) {
    for (CDB_ATOM_ITERM* iterm : ff->iterms()) ProcessIterm(iterm);
}

void KORA_RTM_PINS::ProcessIterm(CDB_ATOM_ITERM* iterm) {
    if (!iterm->is_connected()) return;
    const KORA_RTM_PIN pin = get_pin_type(iterm);
    kora_require(pin != MAX_INPUT_PINS, "!iterm->is_connected()");
    if (!IsIdle(pin, iterm)) m_pins[pin] = iterm;
}

unsigned KORA_RTM_PINS::GetSynchControls() const {
    return GetPinsWhere([&](unsigned pin) { return m_pins[pin]; }) & ~(PinBit(DATA) | KORA_RTM_FIXED_PINS);
}

unsigned KORA_RTM_PINS::GetDrivenBy(const CDB_ATOM_OTERM* driver) const {
    return GetPinsWhere([&](unsigned pin) { return driver && GetItermSource(m_pins[pin]) == driver; });
}

unsigned KORA_RTM_PINS::GetDifferences(const KORA_RTM_PINS& other) const {
    const unsigned unread = m_pins[SYNCH_LOAD] || other.m_pins[SYNCH_LOAD] ? 0 : PinBit(SYNCH_DATA);
    return GetPinsWhere([&](unsigned pin) { return !EqualIterms(m_pins[pin], other.m_pins[pin]); }) & ~unread;
}

bool KORA_RTM_PINS::MovesWith(const KORA_RTM_PINS& other) const {
    return !m_pins[SYNCH_LOAD] && (GetDifferences(other) & ~PinBit(DATA)) == 0;
}

bool KORA_RTM_PINS::EqualIterms(const CDB_ATOM_ITERM* a, const CDB_ATOM_ITERM* b) {
    if (!a || !b) return a == b;
    return a->is_inverted() == b->is_inverted() && GetItermSource(a) == GetItermSource(b);
}
