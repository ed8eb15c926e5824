/*
 * Answers questions about gates and their options, and rewires RAM gates in place. The cast
 * helpers give null for a gate of another kind, and several other questions build on them. Option
 * lookups go from a gate's own name to its hierarchy block, with neighbouring registers standing
 * in for multiplexers. The enable checks at the end reduce a signal to the literals of an AND and
 * look for a contradiction between two of them.
 */
#include "synth/infer/infer_utility.h"

#include "host/common/cfg.h"
#include "host/gates/cdb_sgate_hierarchy.h"
#include "synth/infer/infer_bypass_mux.h"
#include "synth/infer/infer_gate_maker.h"
#include "synth/infer/infer_msgs.h"
#include "synth/infer/infer_report.h"

// Gates

template <class GATE>
static GATE* as_kind(CDB_SGATE_NODE* node, CDB_SGATE_TYPE kind) {
    // The cast relies on the type number alone, so kind must be the one that belongs to GATE.
    return node && node->get_sgate_type() == kind ? static_cast<GATE*>(node) : nullptr;
}

CDB_SGATE_OPERATOR* infer_as_operator(CDB_SGATE_NODE* node, CDB_SGATE_OPERATOR::OPERATOR_TYPE type) {
    auto* op = as_kind<CDB_SGATE_OPERATOR>(node, CDB_SGATE_OPERATOR_ENUM);
    return op && op->get_operator_type() == type ? op : nullptr;
}

CDB_SGATE_OPERATOR* infer_as_wide_mux(CDB_SGATE_NODE* node) {
    return infer_as_operator(node, CDB_SGATE_OPERATOR::MULTIPLEXER);
}

CDB_SGATE_SYNCHRONOUS_RAM* infer_as_sync_ram(CDB_SGATE_NODE* node) {
    return as_kind<CDB_SGATE_SYNCHRONOUS_RAM>(node, CDB_SGATE_SYNCHRONOUS_RAM_ENUM);
}

CDB_SGATE_ASYNCHRONOUS_RAM* infer_as_async_ram(CDB_SGATE_NODE* node) {
    return as_kind<CDB_SGATE_ASYNCHRONOUS_RAM>(node, CDB_SGATE_ASYNCHRONOUS_RAM_ENUM);
}

bool infer_is_a_dff(CDB_SGATE_NODE* node) {
    return sutil_is_a_dff(node);
}

bool infer_is_power_up_one(CDB_SGATE_NODE* node) {
    return infer_loses_power_up(node, /*block_begins_with_anything=*/false);
}

bool infer_loses_power_up(CDB_SGATE_NODE* node, bool block_begins_with_anything) {
    const auto* dff = as_kind<CDB_SGATE_DFF>(node, CDB_SGATE_DFF_ENUM);
    // A stated 0 survives in a block that begins with 0 but counts as lost in one that may begin
    // with anything; a stated 1 is lost in both.
    return dff && dff->has_stated_power_up() &&
           (block_begins_with_anything || dff->get_power_up_flags() & CDB_SGATE_DFF::POWER_UP_VALUE);
}

bool infer_is_comb(CDB_SGATE_NODE* node, CDB_SGATE_COMB::COMB_TYPE type) {
    const auto* comb = as_kind<CDB_SGATE_COMB>(node, CDB_SGATE_COMB_ENUM);
    return comb && comb->get_comb_type() == type;
}

bool infer_is_any_value(CDB_SGATE_NODE* node) {
    const auto* buffer = as_kind<CDB_SGATE_BUFFER>(node, CDB_SGATE_BUFFER_ENUM);
    return buffer && buffer->get_buffer_type() == CDB_SGATE_BUFFER::ANY_VALUE;
}

CDB_SGATE_NODE* infer_get_driver(const CDB_SGATE_ITERM* iterm) {
    return iterm && iterm->get_source() ? iterm->get_source()->get_my_node() : nullptr;
}

CDB_SGATE_NODE* infer_get_only_load(const CDB_SGATE_OTERM* oterm) {
    if (!oterm || !oterm->has_fanout_exactly(1)) return nullptr;
    const CDB_SGATE_ITERM* load = oterm->get_fanout(0);
    // An inverted load sees the complement, so its gate does not stand for the output itself.
    return load->is_inverted() ? nullptr : load->get_my_node();
}

// Options

HDB_INSTANCE_NAME* infer_get_option_name(const CDB_SGATE_NODE* node, const CDB_SGATE_HIERARCHY* hierarchy) {
    HDB_INSTANCE_NAME* instance_name = node->get_instance_name();
    if (!instance_name && hierarchy) instance_name = hierarchy->get_instance_name();
    INFER_ASSERT(instance_name != NULL);
    return instance_name;
}

// Looks at output 0 and data terminal 0 only. A register counts when it is the sole load of that
// output or the driver of that terminal, with no inversion in between.
INFER_MUX_NEIGHBOURS infer_get_neighbour_registers(CDB_SGATE_OPERATOR* mux) {
    auto if_register = [](CDB_SGATE_NODE* node) { return sutil_is_a_dff(node) ? node : nullptr; };
    const CDB_SGATE_ITERM* word = mux->get_port(OPERATOR_DATA_PORT)->get_iterm(0);
    return {if_register(infer_get_only_load(mux->get_oterm(0))),
            word && !word->is_inverted() ? if_register(infer_get_driver(word)) : nullptr};
}

HDB_INSTANCE_NAME* infer_get_memory_option_name(CDB_SGATE_NODE* node, const CDB_SGATE_HIERARCHY* hierarchy) {
    CDB_SGATE_OPERATOR* mux = infer_as_wide_mux(node);
    if (!mux || mux->get_instance_name()) return infer_get_option_name(node, hierarchy);
    const auto [output_register, first_word] = infer_get_neighbour_registers(mux);
    // The first word's register has priority here, the reverse of the order in get_ramstyle.
    const CDB_SGATE_NODE* dff = first_word ? first_word : output_register;
    return infer_get_option_name(dff ? dff : mux, hierarchy);
}

ACF_ENUM_VALUE_ENUM get_ramstyle(CDB_SGATE_NODE* node, CDB_SGATE_HIERARCHY* hierarchy) {
    INFER_ASSERT(node != NULL);
    const auto style = infer_get_enum_option(infer_get_option_name(node, hierarchy), ACF_RAMSTYLE);
    CDB_SGATE_OPERATOR* mux = infer_as_wide_mux(node);
    // A multiplexer with both a name and a style needs no help from its neighbours; a named one
    // without a style still asks them.
    if (!mux || (style && mux->get_instance_name())) return style.value_or(ACF_VALUE_AUTO);
    // Without a name of its own it has the style of its hierarchy block, and a register may have another.
    const auto [output_register, first_word] = infer_get_neighbour_registers(mux);
    for (const CDB_SGATE_NODE* dff : {output_register, first_word}) {
        if (!dff) continue;
        const auto own_style = infer_get_enum_option(dff->get_instance_name(), ACF_RAMSTYLE);
        // A style equal to the one already found tells nothing new and must not end the search:
        // with M9K on the block and the output register but LOGIC on the first word, the result is
        // LOGIC.
        if (own_style && own_style != style) return *own_style;
    }
    return style.value_or(ACF_VALUE_AUTO);
}

int get_ram_type(ACF_ENUM_VALUE_ENUM ramstyle) {
    static constexpr std::pair<ACF_ENUM_VALUE_ENUM, CDB_RAM_BLOCK_TYPE> TYPES[] = {
        {ACF_VALUE_LOGIC, CDB_RAM_BLOCK_LOGIC}, {ACF_VALUE_M512, CDB_RAM_BLOCK_M512},
        {ACF_VALUE_M4K, CDB_RAM_BLOCK_M4K},     {ACF_VALUE_M9K, CDB_RAM_BLOCK_M9K},
        {ACF_VALUE_M10K, CDB_RAM_BLOCK_M10K},   {ACF_VALUE_M20K, CDB_RAM_BLOCK_M20K},
        {ACF_VALUE_M144K, CDB_RAM_BLOCK_M144K}, {ACF_VALUE_MLAB, CDB_RAM_BLOCK_LUTRAM},
        {ACF_VALUE_M_RAM, CDB_RAM_BLOCK_MRAM}};
    for (const auto& [style, type] : TYPES) {
        if (style == ramstyle) return type;
    }
    // Also the answer for ACF_VALUE_AUTO and for a style that the table lacks.
    return CDB_RAM_BLOCK_AUTO;
}

bool warn_lutram_tdp(bool is_true_dual_port, CDB_SGATE_NODE* node) {
    if (!is_true_dual_port) return false;
    const HDB_INSTANCE_NAME* name = node ? node->get_instance_name() : nullptr;
    infer_post(MSG_INFER::W::ILLEGAL_TDP_LUTRAM(name ? name->get_short_hpath(0) : ""), node);
    return true;
}

// RAM gates

void opt_get_iterms_from_sync_ram_input_port(const CDB_SGATE_SYNCHRONOUS_RAM* ram, DB_INPUT_PORT_TYPE port,
                                             unsigned n, std::vector<CDB_SGATE_ITERM*>* out) {
    // The caller must know the port's width: n is not checked against it here.
    for (unsigned i = 0; i < n; ++i) out->push_back(ram->get_iterm_by_type(port, i));
}

void opt_create_read_address_dffs(const CDB_SGATE_SYNCHRONOUS_RAM* ram, CDB_SGATE_NETLIST* netlist,
                                  std::vector<CDB_SGATE_OTERM*>* out, DB_INPUT_PORT_TYPE read_address_port) {
    const bool is_port_a = read_address_port == DB_PORT_A_READ_ADDRESS;
    if (!is_port_a) INFER_ASSERT(read_address_port == ::DB_PORT_B_READ_ADDRESS);
    const CDB_SGATE_RAM_PORTS& ports = SGATE_RAM_PORTS[is_port_a ? CDB_RAM_PORT_A : CDB_RAM_PORT_B];
    const INFER_CONTROLS controls(ram->get_iterm_by_type(ports.read_clock, 0),
                                  ram->get_iterm_by_type(ports.read_clock_enable, 0),
                                  ram->get_iterm_by_type(ports.read_clear, 0));
    const INFER_GATE_MAKER make(netlist, const_cast<CDB_SGATE_SYNCHRONOUS_RAM*>(ram));  // only for its name
    // The loop ends at the first index for which the gate has no terminal, so the width need not
    // be known. The address terminals are not reconnected here; extract_read_address_dffs does
    // that.
    for (unsigned i = 0; CDB_SGATE_ITERM* bit = ram->get_iterm_by_type(read_address_port, i); ++i) {
        out->push_back(make.dff(bit, controls, ram->get_instance_name() ? "dff" : nullptr));
    }
}

static void extract_read_address_dffs(const CDB_SGATE_SYNCHRONOUS_RAM* ram, const CDB_SGATE_RAM_PORTS& ports,
                                      CDB_SGATE_NETLIST* netlist, std::vector<CDB_SGATE_OTERM*>* out) {
    // The vector may already hold port A's registers. With 10 of them, port B starts at first =
    // 10, and i - first counts its address bits from 0 again.
    const size_t first = out->size();
    opt_create_read_address_dffs(ram, netlist, out, ports.read_address);
    for (size_t i = first; i < out->size(); ++i) {
        INFER_SIGNAL((*out)[i]).connect(ram->get_iterm_by_type(ports.read_address, i - first));
    }
    // The controls are tied off only now, since the new registers were built from these very
    // terminals. The constant clock also marks the port as having no registers, so another
    // extraction passes it over.
    ram->get_iterm_by_type(ports.read_clock, 0)->set_gnd();
    ram->get_iterm_by_type(ports.read_clock_enable, 0)->set_vcc();
    ram->get_iterm_by_type(ports.read_clear, 0)->set_gnd();
}

void opt_extract_read_address_dffs_from_sync_ram(const CDB_SGATE_SYNCHRONOUS_RAM* ram,
                                                 CDB_SGATE_NETLIST* netlist,
                                                 std::vector<CDB_SGATE_OTERM*>* out) {
    if (!out->empty()) INFER_FAIL("oterm_vec->size() == address_width");
    for (const CDB_SGATE_RAM_PORTS& ports : SGATE_RAM_PORTS) {
        // A port that reads without a clock has no registers to give: new ones would never tick.
        if (!ram->get_iterm_by_type(ports.read_clock, 0)->is_vcc_or_gnd()) {
            extract_read_address_dffs(ram, ports, netlist, out);
        }
        // Without a true dual port only the first entry of the table is handled, whether or not it
        // had registers.
        if (!ram->is_true_dual_port()) return;
    }
}

static const char* get_port_names(bool port_a, bool port_b) {
    return port_a && port_b ? "A/B" : port_a ? "A" : "B";
}

static void fix_write_enables(CDB_SGATE_NETLIST* netlist, CDB_SGATE_SYNCHRONOUS_RAM* ram) {
    bool fix_a = false, fix_b = false;
    if (!ALGS_RAM_OPTIMIZER::algs_should_ram_we_be_fixed(ram, &fix_a, &fix_b)) return;
    if (fix_a) ALGS_RAM_OPTIMIZER::algs_create_we_signal_for_ram(netlist, ram, /*port_a=*/true);
    if (fix_b) ALGS_RAM_OPTIMIZER::algs_create_we_signal_for_ram(netlist, ram, /*port_a=*/false);
    infer_msg_debug(MSG_D_LEVEL_3, "Write enable for port %s was created and connected to RAM",
                    get_port_names(fix_a, fix_b));
}

static void regroup_byte_enables(CDB_SGATE_SYNCHRONOUS_RAM* ram, DEV_FAMILY_ENUM family) {
    bool fix_a = false, fix_b = false;
    if (!ALGS_RAM_OPTIMIZER::algs_should_ram_byte_en_width_be_fixed(ram, family, &fix_a, &fix_b)) return;
    if (fix_a) {
        ALGS_RAM_OPTIMIZER::algs_re_arrange_be(ram, DB_PORT_A_BYTE_ENABLE, ram->get_write_data_width(),
                                               ram->get_byte_enable_width_a());
    }
    if (fix_b) {
        ALGS_RAM_OPTIMIZER::algs_re_arrange_be(ram, DB_PORT_B_BYTE_ENABLE, ram->get_port_b_write_data_width(),
                                               ram->get_byte_enable_width_b());
    }
    infer_msg_debug(MSG_D_LEVEL_3, "Byte enables for port %s were regrouped", get_port_names(fix_a, fix_b));
}

void opt_pre_optimize_ram_nodes(CDB_SGATE_NETLIST* netlist, DEV_FAMILY_ENUM family) {
    // The settings are read once, at the first call; a later change has no effect.
    static const bool is_on = cfg_is_on("infer_pre_optimize_rams", false);
    static const bool fixes_write_enables = cfg_is_on("infer_fix_write_enable_on_be_ram", false);
    static const bool regroups_byte_enables = cfg_is_on("infer_optimize_byte_enables", true);
    if (!is_on) return;
    for (CDB_SGATE_NODE* node : netlist->nodes()) {
        CDB_SGATE_SYNCHRONOUS_RAM* ram = infer_as_sync_ram(node);
        // A RAM without loads is left alone, as is one without byte enables at either port.
        if (!ram || !ram->has_fanout()) continue;
        if (ram->get_byte_enable_width_a() == 0 && ram->get_byte_enable_width_b() == 0) continue;
        if (fixes_write_enables) fix_write_enables(netlist, ram);
        if (regroups_byte_enables) regroup_byte_enables(ram, family);
    }
}

// Enables

using AND_TERMS = std::multimap<int, INFER_EN_ITERM_W_INV>;

static bool collect_and_inputs(const CDB_SGATE_NODE* gate, AND_TERMS& terms) {
    for (unsigned i = 0; i < gate->get_iterm_count(); ++i) {
        CDB_SGATE_ITERM* input = gate->get_iterm(i);
        // An input at 1 does not restrict an AND, so it adds no literal; an unconnected one is
        // treated alike.
        if (!cdb_is_connected(input) || input->is_vcc()) continue;
        const CDB_SGATE_NODE* driver = infer_get_driver(input);
        // One input that cannot be traced to a gate spoils the whole answer, and the literals
        // found so far are dropped.
        if (!driver) {
            terms.clear();
            return false;
        }
        terms.emplace(driver->get_id(), INFER_EN_ITERM_W_INV{input, input->is_inverted()});
    }
    return true;
}

bool infer_is_eq_to_and_gate(CDB_SGATE_ITERM* iterm, AND_TERMS& terms) {
    if (!iterm) return false;
    terms.clear();
    CDB_SGATE_NODE* gate = infer_get_driver(iterm);
    // An inversion at the terminal turns the AND into a NAND, which a list of AND literals cannot
    // express.
    if (!gate || iterm->is_inverted()) return false;
    if (infer_is_comb(gate, CDB_SGATE_COMB::AND)) return collect_and_inputs(gate, terms);

    // Other kinds of gates may still compute an AND; INFER_BYPASS_MUX decides and supplies the
    // literals.
    std::vector<INFER_EN_ITERM_W_INV> literals;
    if (!INFER_BYPASS_MUX(gate).is_and_gate(literals)) return false;
    for (const INFER_EN_ITERM_W_INV& literal : literals) {
        if (const CDB_SGATE_NODE* driver = infer_get_driver(literal.iterm)) {
            terms.emplace(driver->get_id(), literal);
        }
    }
    return true;
}

// Two ANDs cannot be 1 together if one needs a signal at 1 and the other needs it at 0. For x & y
// and !x & z the literals of x meet under the same driver id and differ in inversion, so the
// answer is true. False means only that nothing was proven.
bool infer_check_for_excl_signals(CDB_SGATE_ITERM* a, CDB_SGATE_ITERM* b) {
    if (rtl_iterms_have_inverted_source(a, b)) return true;
    AND_TERMS terms_a, terms_b;
    if (!infer_is_eq_to_and_gate(a, terms_a) || !infer_is_eq_to_and_gate(b, terms_b)) return false;
    for (const auto& [id, literal] : terms_a) {
        for (auto [other, end] = terms_b.equal_range(id); other != end; ++other) {
            // The key is the driving gate, which may have several outputs, so equal ids do not yet
            // mean the same signal.
            const bool is_same_output = literal.iterm->get_source() == other->second.iterm->get_source();
            if (is_same_output && literal.inverted != other->second.inverted) return true;
        }
    }
    return false;
}
