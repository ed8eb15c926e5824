#pragma once

#include <set>
#include <vector>

#include "host/common/acf.h"
#include "synth/infer/ram_secondary_signals.h"
#include "synth/infer/shift_reg/opt_shift_reg_potential_candidate.h"
#include "synth/infer/shift_reg/shift_reg_settings.h"

// The registers of a netlist, numbered in its order, and which of them can be part of a chain. Each is judged
// once, so the netlist must not change while this lives.
class SHIFT_REG_REGISTERS {
public:
    SHIFT_REG_REGISTERS(const INFER_CONTEXT& context, const SHIFT_REG_SETTINGS& settings,
                        bool honour_critical_clock);

    int size() const { return m_registers.size(); }
    CDB_SGATE_NODE* get_dff(int index) const { return m_registers[index].dff; }
    static int get_index(const CDB_SGATE_NODE* dff);

    // A memory block could take it, and no chain has done so.
    bool is_free(const CDB_SGATE_NODE* dff) const { return get(dff).is_suitable && !is_used(dff); }
    bool is_auto(const CDB_SGATE_NODE* dff) const { return get(dff).is_auto; }
    bool has_critical_clock(const CDB_SGATE_NODE* dff) const {
        return m_critical.contains(dff->get_oterm(0));
    }
    ACF_ENUM_VALUE_ENUM get_ramstyle(const CDB_SGATE_NODE* dff) const { return get(dff).ramstyle; }
    int get_minimum_tap_distance(const CDB_SGATE_NODE* dff) const;

    bool is_used(const CDB_SGATE_NODE* dff) const { return get(dff).is_used; }
    // Also those right before and behind the chain, so that two blocks always have a register between them.
    void mark_used_registers(const OPT_SHIFT_REG_POTENTIAL_CANDIDATE& chain);

    const INFER_CONTEXT& get_context() const { return m_context; }
    const SHIFT_REG_SETTINGS& get_settings() const { return m_settings; }

private:
    struct REGISTER {
        CDB_SGATE_NODE* dff;
        ACF_ENUM_VALUE_ENUM ramstyle;
        bool is_auto;
        bool is_suitable;
        bool is_used = false;
    };

    const REGISTER& get(const CDB_SGATE_NODE* dff) const { return m_registers[get_index(dff)]; }
    REGISTER judge(CDB_SGATE_NODE* dff) const;
    bool check_assignments(CDB_SGATE_NODE* dff, ACF_ENUM_VALUE_ENUM recognition,
                           ACF_ENUM_VALUE_ENUM style) const;
    void mark_used(const CDB_SGATE_NODE* dff, const std::string& role);

    const INFER_CONTEXT& m_context;
    const SHIFT_REG_SETTINGS& m_settings;
    std::vector<REGISTER> m_registers;
    std::set<CDB_SGATE_OTERM*> m_critical;  // outputs of those whose clock the user calls critical
};

// A walk along a chain. It knows what the registers must have in common with the one where it began: their
// controls, whether their recognition is left to us, and the first ramstyle that turns up.
class SHIFT_REG_WALK {
public:
    SHIFT_REG_WALK(const SHIFT_REG_REGISTERS& registers, const CDB_SGATE_NODE* first);

    // Without the ramstyle; false for all other gates, and for null.
    bool check_dff(const CDB_SGATE_NODE* node) const;
    bool check_and_adjust_ramstyle(const CDB_SGATE_NODE* dff);
    ACF_ENUM_VALUE_ENUM get_ramstyle() const { return m_ramstyle; }

    // The register with which the chain goes on through a load, or behind a register without a tap; else null.
    CDB_SGATE_NODE* enter(const CDB_SGATE_ITERM* load);
    CDB_SGATE_NODE* step(const CDB_SGATE_NODE* dff);

private:
    const SHIFT_REG_REGISTERS* m_registers;
    RAM_SECONDARY_SIGNALS m_controls;
    bool m_is_auto;
    ACF_ENUM_VALUE_ENUM m_ramstyle;
};
