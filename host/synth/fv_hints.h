#pragma once

#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

class CDB_SGATE_NODE;
class HDB_INSTANCE_NAME;

// Notes for a formal-verification tool on where the registers went that a memory replaced. One
// manager of each kind in the process; collecting is off unless someone turns it on.
namespace SYNTH::SUTIL {

template <class MANAGER>
class FV_HINT_MANAGER {
public:
    static std::shared_ptr<MANAGER> get_instance();
    bool is_enabled() const { return m_is_enabled; }
    void set_enabled(bool enabled) { m_is_enabled = enabled; }

private:
    bool m_is_enabled = false;
};

// Keeps the hints of one kind in the order of their making.
template <class HINT>
class FV_HINT_LIST : public FV_HINT_MANAGER<FV_HINT_LIST<HINT>> {
public:
    void add_hint(std::shared_ptr<HINT> hint) { m_hints.push_back(std::move(hint)); }
    const std::vector<std::shared_ptr<HINT>>& get_hints() const { return m_hints; }

private:
    std::vector<std::shared_ptr<HINT>> m_hints;
};

// A RAM made from a register bank: the registers of each data bit, words in order.
class MUX2RAM_FV_HINT {
public:
    void add_ram_bit_candidate_ffs_in_order(const std::vector<CDB_SGATE_NODE*>& registers) {
        m_bits.push_back(registers);
    }
    void set_ram_name(HDB_INSTANCE_NAME* name) { m_ram_name = name; }
    void set_valid(bool valid) { m_is_valid = valid; }

    const std::vector<std::vector<CDB_SGATE_NODE*>>& get_bits() const { return m_bits; }
    HDB_INSTANCE_NAME* get_ram_name() const { return m_ram_name; }
    bool is_valid() const { return m_is_valid; }

private:
    std::vector<std::vector<CDB_SGATE_NODE*>> m_bits;
    HDB_INSTANCE_NAME* m_ram_name = nullptr;
    bool m_is_valid = false;  // the RAM was built
};

// Used whether enabled or not: recognition keeps a hint for each multiplexer that it looks at.
class MUX2RAM_FV_HINT_MANAGER : public FV_HINT_MANAGER<MUX2RAM_FV_HINT_MANAGER> {
public:
    // Null when there is none and none is to be made.
    std::shared_ptr<MUX2RAM_FV_HINT> get_hint(CDB_SGATE_NODE* mux, bool create);
    void remove_hint(CDB_SGATE_NODE* mux) { m_hints.erase(mux); }

private:
    std::map<CDB_SGATE_NODE*, std::shared_ptr<MUX2RAM_FV_HINT>> m_hints;
};

// The registers of a RAM's pass-through logic.
class RAM_BYPASS_FF_HINT {
public:
    enum BYPASS_FF_TYPE { WRITE_DATA = 0, READ_ADDRESS = 1, WRITE_ADDRESS = 2, ENABLE = 3 };

    explicit RAM_BYPASS_FF_HINT(const std::string& ram) : m_ram(ram) {}
    void add_bypass_ff(const std::string& name, BYPASS_FF_TYPE type) { m_registers.emplace_back(name, type); }

    const std::string& get_ram() const { return m_ram; }
    const std::vector<std::pair<std::string, BYPASS_FF_TYPE>>& get_registers() const { return m_registers; }

private:
    std::string m_ram;
    std::vector<std::pair<std::string, BYPASS_FF_TYPE>> m_registers;
};

using RAM_BYPASS_FF_HINT_MANAGER = FV_HINT_LIST<RAM_BYPASS_FF_HINT>;

// The registers that followed the taps of a shift register, in order.
class SHIFT_REGISTER_FV_HINT {
public:
    explicit SHIFT_REGISTER_FV_HINT(const std::string& instance) : m_instance(instance) {}
    void add_register(const std::string& name) { m_registers.push_back(name); }

    const std::string& get_instance() const { return m_instance; }
    const std::vector<std::string>& get_registers() const { return m_registers; }

private:
    std::string m_instance;
    std::vector<std::string> m_registers;
};

using SHIFT_REGISTER_FV_HINT_MANAGER = FV_HINT_LIST<SHIFT_REGISTER_FV_HINT>;

}  // namespace SYNTH::SUTIL

// The instance, or one around it, was made a black box, which `black_box` then names.
bool sutil_is_hier_formal_verification_blackbox(HDB_INSTANCE_NAME*, HDB_INSTANCE_NAME** black_box);
