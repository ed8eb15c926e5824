// New lookup tables, registers and LUTRAM atoms.
#include "fitter/kora/design/kora_amu_records.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/atoms/cdb_lutmask.h"
#include "host/common/hdb.h"
#include "host/fitter/fitcc_design.h"
#include "ktl/ktl_bool_vector.h"

namespace {

// Makes lookup tables, registers and LUTRAM atoms after a template atom and makes them known to
// netlist, timing and fitter. The _nt functions do the building; the tracked ones add a creation
// record, while LUTRAM has no record and is refused during tracking. Timing builds a cell from
// connected inputs, so lookup tables and registers have inputs tied to their own output while the
// cell is made, and these ties are cut before the atom is returned. Each new atom is also inserted
// into the fitter's design with the template's location constraints.
void register_with_fitter(CDB_ATOM_NODE* atom, CDB_ATOM_NODE* tmpl) {
    FITCC_DESIGN* fitcc_design = KORA_DESIGN::Get()->m_fitcc_design;
    fitcc_design->insert_atom(atom, true);
    fitcc_design->copy_atom_location_constraints(tmpl, atom, false, false);
}

// A null terminal counts as undriven, so the result of a lookup by port can be passed in
// unchecked.
bool is_driven(const CDB_ATOM_ITERM* iterm) {
    return iterm && iterm->get_source(CDB_TRAVERSE::LOCAL);
}

// Makes the inputs of a new LUTRAM atom, all low until its maker connects them.
void tie_lutram_inputs(AMM_ATOM_MOD_UTILITY* amu, CDB_ATOM_NODE* atom, unsigned address_bits,
                       bool has_enable) {
    const auto tie_to_gnd = [&](DB_INPUT_PORT_TYPE port, unsigned index) {
        // The link names atom and port instead of a terminal, because the terminal comes into
        // being with the connection.
        AMM_CONNECTION link;
        link.is_gnd = true;
        link.dst_atom = atom;
        link.dst_port_type = port;
        link.dst_port_index = static_cast<unsigned short>(index);
        amu->connect(&link, nullptr);
    };
    tie_to_gnd(DB_CLK0, 0);
    tie_to_gnd(DB_CLK1, 0);
    if (has_enable) {
        tie_to_gnd(DB_ENA0, 0);
        tie_to_gnd(DB_ENA1, 0);
    }
    tie_to_gnd(DB_PORTA_DATAIN, 0);
    tie_to_gnd(DB_WRITE_ENABLE, 0);
    // With address_bits of 5 this ties write address inputs 0 to 4, and the next loop ties the
    // same five for reading.
    for (unsigned i = 0; i < address_bits; ++i) tie_to_gnd(DB_WRITE_ADDRESS, i);
    for (unsigned i = 0; i < address_bits; ++i) tie_to_gnd(DB_READ_ADDRESS, i);
    // Both clocks start as non-global; connect_nt gives them the type of the real clock when that
    // is linked.
    for (const DB_INPUT_PORT_TYPE clock_port : {DB_CLK0, DB_CLK1}) {
        CDB_ATOM_ITERM* clock = atom->get_input_term_by_type(clock_port);
        clock->check_is_modifiable_or_die_header();
        clock->set_global_type(0);
    }
}

}  // namespace

CDB_ATOM_NODE* KORA_AMU::create_comb_node(CDB_ATOM_NODE* tmpl, const char* name, const CDB_LUTMASK& mask) {
    CDB_ATOM_NODE* atom = create_comb_node_nt(tmpl, name, mask);
    // Marked as a creation, so undoing it only puts the atom on the pending list and cuts its
    // links; the atom itself stays until the record goes away.
    record<KORA_CTREE_ATOM_RECORD>(atom, /*is_deletion=*/false);
    return atom;
}

CDB_ATOM_NODE* KORA_AMU::create_comb_node_nt(CDB_ATOM_NODE* tmpl, const char* name, const CDB_LUTMASK& mask) {
    CDB_ATOM_NODE* atom = m_amu->create_atom(CDB_ATOM_TYPE_LCELL, DB_COMB_OUT, tmpl, name);
    set_lutmask_nt(atom, mask.get_value());
    CDB_ATOM_OTERM* comb_out = atom->get_output_term_by_type(DB_COMB_OUT);
    kora_require(comb_out, "comb_out != nullptr");

    // Timing builds the cell of connected inputs, so those in use are tied to the atom itself for a
    // moment.
    for (CDB_ATOM_ITERM* iterm : atom->iterms()) {
        // Subtracting DB_DATAA turns the port into an input number, with DB_DATAA itself as 0. If
        // the mask depends on input 0 alone, only that input is tied and becomes part of the
        // timing cell.
        if (mask.is_independent_of(iterm->get_any_usage_as() - DB_DATAA)) continue;
        AMM_CONNECTION link;
        link.driver = comb_out;
        link.iterm = iterm;
        m_amu->connect(&link, nullptr);
    }
    if (m_tdb_api->m_use_tdc_taint) {
        m_tdb_api->add_new_atom(atom);
    } else {
        m_tdb_api->install_timing_graph(comb_out);
    }
    // Has to wait until timing has built the cell. The atom is returned with its inputs open, for
    // the caller to connect.
    for (CDB_ATOM_ITERM* iterm : atom->iterms()) m_amu->disconnect(iterm, nullptr);
    register_with_fitter(atom, tmpl);
    return atom;
}

// Copies the template's control inputs. Data is left out, because the new register gets its data
// from the caller. The second pointer of each pair is filled by create_ff_node_nt with the new
// terminal.
CDB_ATOM_NODE* KORA_AMU::create_ff_node(CDB_ATOM_NODE* tmpl, const char* name) {
    std::map<DB_INPUT_PORT_TYPE, std::pair<CDB_ATOM_ITERM*, CDB_ATOM_ITERM*>> ports;
    for (CDB_ATOM_ITERM* iterm : tmpl->iterms()) {
        const DB_INPUT_PORT_TYPE usage = iterm->get_any_usage_as();
        // emplace keeps the first terminal found for a usage; a later one with the same usage is
        // not copied.
        if (iterm->is_connected() && usage != DB_DATAIN) ports.emplace(usage, std::pair(iterm, nullptr));
    }
    CDB_ATOM_NODE* atom = create_ff_node_nt(tmpl, tmpl->get_phys_impl(), ports, name);
    record<KORA_CTREE_ATOM_RECORD>(atom, /*is_deletion=*/false);
    return atom;
}

// Takes the controls from the caller instead of from the template. The clock must be there; the
// other three may be null or undriven, and then their ports are left out.
CDB_ATOM_NODE* KORA_AMU::create_ff_node(CDB_ATOM_NODE* tmpl, CDB_ATOM_ITERM* clk, CDB_ATOM_ITERM* ena,
                                        CDB_ATOM_ITERM* in6, CDB_ATOM_ITERM* in30, const char* name) {
    kora_require(clk, "clk != nullptr");
    std::map<DB_INPUT_PORT_TYPE, std::pair<CDB_ATOM_ITERM*, CDB_ATOM_ITERM*>> ports;
    // Indexing the map makes a pair of null pointers, so the place for the copy stays null until a
    // driven link is made.
    ports[DB_CLOCK].first = clk;
    if (is_driven(ena)) ports[DB_ENA].first = ena;
    if (is_driven(in6)) ports[DB_ACLR].first = in6;
    if (is_driven(in30)) ports[DB_SCLR].first = in30;
    // The controls need not match those of tmpl, so its physical implementation is not copied as
    // in the other overload.
    CDB_ATOM_NODE* atom = create_ff_node_nt(tmpl, DEV_PHYS_IMPL_EXPLICIT_CONTROLS, ports, name);
    record<KORA_CTREE_ATOM_RECORD>(atom, /*is_deletion=*/false);
    return atom;
}

CDB_ATOM_NODE* KORA_AMU::create_ff_node_nt(
    CDB_ATOM_NODE* tmpl, DEV_PHYS_IMPL_ENUM impl,
    std::map<DB_INPUT_PORT_TYPE, std::pair<CDB_ATOM_ITERM*, CDB_ATOM_ITERM*>>& ports, const char* name) {
    CDB_ATOM_NODE* atom = m_amu->create_atom(CDB_ATOM_TYPE_REGISTER, DB_REG_OUT, tmpl, name);
    CDB_ATOM_OTERM* reg_out = atom->get_output_term_by_type(DB_REG_OUT);
    kora_require(reg_out, "reg_out != nullptr");

    // The data input is tied to the register itself while its timing cell is built.
    AMM_CONNECTION data_link;
    data_link.driver = reg_out;
    data_link.dst_atom = atom;
    data_link.dst_port_type = DB_DATAIN;
    CDB_ATOM_ITERM* data_in = nullptr;
    m_amu->connect(&data_link, &data_in);

    for (auto& [port, iterms] : ports) {
        auto& [from, copy] = iterms;
        AMM_CONNECTION link;
        // The old terminal's link is described and then redirected to the same port of the new
        // atom, which gives both the same source.
        m_amu->describe(from, &link);
        link.dst_atom = atom;
        link.dst_port_type = port;
        link.dst_port_index = 0;
        CDB_ATOM_ITERM* new_iterm = nullptr;
        m_amu->connect(&link, &new_iterm);
        kora_require(new_iterm, "new_iterm != nullptr");
        // Left null for a link without a driver; the timing step below then skips this port, as
        // there is no source edge to copy.
        if (link.driver) copy = new_iterm;
    }
    atom->set_phys_impl(impl);

    if (m_tdb_api->m_use_tdc_taint) {
        m_tdb_api->add_new_atom(atom);
    } else {
        // Comes after the controls are linked, because the cell is built from the inputs connected
        // at that moment.
        m_tdb_api->install_timing_graph(reg_out);
        for (const auto& [port, iterms] : ports) {
            const auto& [from, copy] = iterms;
            if (!copy) continue;
            // Each driven control takes over the timing connection and the delay of the terminal
            // it was copied from.
            m_tdb_api->dup_iterm_connection(copy, from);
            m_tdb_api->inherit_iterm_delay(from, copy);
        }
    }
    kora_require(data_in, "data_in != nullptr");
    // Only the loop through the data input is cut. The controls stay linked, and the caller still
    // has to connect the data.
    m_amu->disconnect(data_in, nullptr);
    register_with_fitter(atom, tmpl);
    return atom;
}

CDB_ATOM_NODE* KORA_AMU::create_mlab_node(unsigned address_bits, unsigned words, unsigned columns,
                                          unsigned column, CDB_ATOM_NODE* tmpl, const char* name,
                                          const char* init_file, KTL_BOOL_VECTOR& contents) {
    // No record is made for this atom, so undo would have no means to take it away again.
    kora_require(!is_tracking_enabled(), "!is_tracking_enabled()");
    return create_mlab_node_nt(address_bits, words, columns, column, tmpl, name, init_file, contents);
}

CDB_ATOM_NODE* KORA_AMU::create_mlab_node_nt(unsigned address_bits, unsigned words, unsigned columns,
                                             unsigned column, CDB_ATOM_NODE* tmpl, const char* name,
                                             const char* init_file, KTL_BOOL_VECTOR& contents) {
    CDB_ATOM_NODE* atom = m_amu->create_atom(CDB_ATOM_TYPE_LUTRAM, DB_PORT_B_DATA_OUT, tmpl, name);
    kora_require(atom->get_output_term_by_type(DB_PORT_B_DATA_OUT), "reg_out != nullptr");

    // Parameters without a name only have to be set.
    m_amu->set_int_parameter(atom, CGA_LUTRAM_ADDRESS_BITS, int(address_bits));
    m_amu->set_int_parameter(atom, 38, 1);
    m_amu->set_int_parameter(atom, CGA_LUTRAM_FIRST_WORD, 0);
    // One atom stands for one column of the memory: for column 3 of 8 the first bit is 3 and the
    // logical width 8, while every column starts at word 0.
    m_amu->set_int_parameter(atom, CGA_LUTRAM_FIRST_BIT, int(column));
    if (init_file) m_amu->set_string_parameter(atom, CGA_LUTRAM_INIT_FILE, init_file);
    // The last word is inclusive, so 32 words run from 0 to 31 while the logical depth is 32.
    m_amu->set_int_parameter(atom, CGA_LUTRAM_LAST_WORD, int(words) - 1);
    m_amu->set_int_parameter(atom, CGA_LUTRAM_LOGICAL_DEPTH, int(words));
    // The memory goes by the template's name, so atoms made from the same template for different
    // columns share it.
    m_amu->set_iname_parameter(atom, CGA_LUTRAM_LOGICAL_NAME,
                               HDB_NAME_MGR::get_iname_id(tmpl->get_instance_name()));
    m_amu->set_int_parameter(atom, CGA_LUTRAM_LOGICAL_WIDTH, int(columns));
    m_amu->set_enum_parameter(atom, CGA_LUTRAM_MODE, 2);
    KTL_BOOL_VECTOR config(89);
    config.assign(2, 2, true);
    config.assign(9, 9, true);
    m_amu->set_config_bits(atom, CGA_LUTRAM_CONFIG, config);
    m_amu->set_content_bits(atom, CGA_LUTRAM_CONTENTS, contents);
    m_amu->set_int_parameter(atom, 132, 1);

    // Enable inputs are made only if the template's own enable is driven.
    tie_lutram_inputs(m_amu, atom, address_bits, is_driven(tmpl->get_input_term_by_type(DB_ENA)));
    register_with_fitter(atom, tmpl);

    int x = -1, y = -1;
    tmpl->get_eplace_location(&x, &y);
    set_ble_location(atom, x, y);
    atom->set_location_index(tmpl->get_location_element(), tmpl->get_location_index());
    // Who makes LUTRAM rebuilds its timing; only the queue must know of the atom.
    if (m_tdb_api->m_use_tdc_taint) m_tdb_api->add_new_atom(atom);
    return atom;
}
