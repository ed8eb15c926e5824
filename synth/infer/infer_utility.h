#pragma once

#include <map>
#include <optional>
#include <vector>

#include "host/common/acf.h"
#include "host/common/hdb.h"
#include "host/gates/gate_functions.h"

// Questions about gates, and small edits of RAM gates, that all three inferencers share.

// Gates

// The gate as that kind; null for null and for any other kind.
CDB_SGATE_OPERATOR* infer_as_operator(CDB_SGATE_NODE* node, CDB_SGATE_OPERATOR::OPERATOR_TYPE type);
CDB_SGATE_OPERATOR* infer_as_wide_mux(CDB_SGATE_NODE* node);
CDB_SGATE_SYNCHRONOUS_RAM* infer_as_sync_ram(CDB_SGATE_NODE* node);
CDB_SGATE_ASYNCHRONOUS_RAM* infer_as_async_ram(CDB_SGATE_NODE* node);

bool infer_is_a_dff(CDB_SGATE_NODE* node);  // these five are false for null
bool infer_is_power_up_one(CDB_SGATE_NODE* node);
bool infer_is_comb(CDB_SGATE_NODE* node, CDB_SGATE_COMB::COMB_TYPE type);
bool infer_is_any_value(CDB_SGATE_NODE* node);  // a buffer whose value does not matter
// A register whose stated first value would get lost in a block, which begins with 0 or, in some families, with
// anything.
bool infer_loses_power_up(CDB_SGATE_NODE* node, bool block_begins_with_anything);

CDB_SGATE_NODE* infer_get_driver(const CDB_SGATE_ITERM* iterm);  // null for null, constant and unconnected
// The gate at the output's only load; null when there are more or none, or when the load is inverted.
CDB_SGATE_NODE* infer_get_only_load(const CDB_SGATE_OTERM* oterm);

// Options

// The name whose options hold for a gate: its own or, without one, the hierarchy block's. Never null.
HDB_INSTANCE_NAME* infer_get_option_name(const CDB_SGATE_NODE* node, const CDB_SGATE_HIERARCHY* hierarchy);
// The same for a gate that reads a memory. Nobody can name a multiplexer in the source: for one without a name the
// register of its first word answers or, behind a table, its output register.
HDB_INSTANCE_NAME* infer_get_memory_option_name(CDB_SGATE_NODE* node, const CDB_SGATE_HIERARCHY* hierarchy);

// The value that holds for the name; none when nobody set it, or for a null name.
template <int VALUE_TYPE>
std::optional<typename HDB_DERIVED_OPTION<VALUE_TYPE>::VALUE> infer_get_option(
    const HDB_OPTION_TARGET* name, ACF_VARIABLE_TYPE_ENUM option) {
    const auto* found =
        name ? HDB_DERIVED_OPTION<VALUE_TYPE>::get_single_option(name, option, true) : nullptr;
    if (!found) return std::nullopt;
    return found->get_value();
}
inline constexpr auto infer_get_bool_option = infer_get_option<HDB_BOOL>;
inline constexpr auto infer_get_int_option = infer_get_option<HDB_INT>;
inline constexpr auto infer_get_enum_option = infer_get_option<HDB_ENUM>;

// The user's choice of memory for a gate, ACF_VALUE_AUTO for none. For a multiplexer without a style of its own that
// of a register next to it counts.
ACF_ENUM_VALUE_ENUM get_ramstyle(CDB_SGATE_NODE* node, CDB_SGATE_HIERARCHY* hierarchy);
int get_ram_type(ACF_ENUM_VALUE_ENUM ramstyle);  // CDB_RAM_BLOCK_TYPE

// The registers whose style counts for a multiplexer, in this order; null where there is none.
struct INFER_MUX_NEIGHBOURS {
    CDB_SGATE_NODE* output_register;
    CDB_SGATE_NODE* first_word;
};
INFER_MUX_NEIGHBOURS infer_get_neighbour_registers(CDB_SGATE_OPERATOR* mux);

// Tells the user, for a true dual port only, that it can't be a LUTRAM. True when it did.
bool warn_lutram_tdp(bool is_true_dual_port, CDB_SGATE_NODE* node);

// RAM gates

// Appends the first n terminals of a port.
void opt_get_iterms_from_sync_ram_input_port(const CDB_SGATE_SYNCHRONOUS_RAM* ram, DB_INPUT_PORT_TYPE port,
                                             unsigned n, std::vector<CDB_SGATE_ITERM*>* out);
// Builds registers like those that the gate has for one read address, and appends their outputs.
void opt_create_read_address_dffs(const CDB_SGATE_SYNCHRONOUS_RAM* ram, CDB_SGATE_NETLIST* netlist,
                                  std::vector<CDB_SGATE_OTERM*>* out, DB_INPUT_PORT_TYPE read_address_port);
// Puts those registers in front of the gate, for each port that has them; the gate then has none of its own.
// `out` must be empty.
void opt_extract_read_address_dffs_from_sync_ram(const CDB_SGATE_SYNCHRONOUS_RAM* ram,
                                                 CDB_SGATE_NETLIST* netlist,
                                                 std::vector<CDB_SGATE_OTERM*>* out);
// Lets the host repair RAM gates with byte enables; only with "infer_pre_optimize_rams".
void opt_pre_optimize_ram_nodes(CDB_SGATE_NETLIST* netlist, DEV_FAMILY_ENUM family);

// Enables

// One literal of an AND term: the driver of the terminal, or its complement.
struct INFER_EN_ITERM_W_INV {
    CDB_SGATE_ITERM* iterm;
    bool inverted;
};

// The signal is an AND of literals, which are keyed by the id of their driving gate.
bool infer_is_eq_to_and_gate(CDB_SGATE_ITERM* iterm, std::multimap<int, INFER_EN_ITERM_W_INV>& terms);
// The two signals are never 1 together, as far as one gate in front of each tells.
bool infer_check_for_excl_signals(CDB_SGATE_ITERM* a, CDB_SGATE_ITERM* b);
