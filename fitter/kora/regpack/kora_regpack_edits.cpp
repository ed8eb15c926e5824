// Moving the registers of a DSP block to another stage, or out into the fabric.
#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_regpack.h"
#include "fitter/kora/regpack/kora_mac.h"

namespace {

// Gives a port what the connection describes, and a terminal if it has none.
void connect_to(KORA_AMU_CONNECTION link, CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port) {
    link.dst_atom = atom;
    link.dst_port_type = link.dst_port_usage = port;
    link.dst_port_index = 0;
    link.iterm = nullptr;
    KORA_AMU::Get()->connect_iterm(&link, /*update_ale=*/true);
}

void copy_link(CDB_ATOM_ITERM* from, CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port) {
    KORA_AMU_CONNECTION link;
    KORA_AMU::Get()->describe_iterm(from, &link);
    connect_to(link, atom, port);
}

void insert_dff_on_iterm(CDB_ATOM_ITERM* iterm, CDB_ATOM_NODE* ff) {
    KORA_AMU* amu = KORA_AMU::Get();
    KORA_AMU_CONNECTION old_link;
    amu->describe_iterm(iterm, &old_link);
    amu->disconnect_iterm(iterm, nullptr, /*delete_iterm=*/false);
    connect_to(old_link, ff, DB_DATAIN);
    KORA_AMU_CONNECTION link;
    link.set(ff->get_output_term_by_type(DB_REG_OUT), nullptr);
    link.iterm = iterm;
    amu->connect_iterm(&link, /*update_ale=*/true);
}

void insert_dff_on_oterm(CDB_ATOM_OTERM* oterm, CDB_ATOM_NODE* ff) {
    std::vector<CDB_ATOM_ITERM*> loads;
    KORA_DESIGN::get_local_loads(oterm, loads);
    KORA_AMU_CONNECTION link;
    link.set(oterm, nullptr);
    connect_to(link, ff, DB_DATAIN);
    KORA_AMU::Get()->change_iterms_source(loads, ff->get_output_term_by_type(DB_REG_OUT));
}

// Puts a register at the block's place on each data bit of one side, for an inner stage that leaves.
//
// Enables must keep their order along the data's way. So the new registers, which come to lie outside the
// block's own at that edge, take the enable that those have now, and the caller gives those the inner stage's.
class REGISTER_INSERTER {
public:
    REGISTER_INSERTER(const KORA_MAC& mac, CDB_MAC_CLK_ENUM clock, KORA_CHANGED_ATOMS& changed)
        : m_mac(mac), m_clock(clock), m_changed(changed) {}

    void insert_dffs_on_mac_inputs() {
        for (const DB_INPUT_PORT_TYPE port : m_mac.get_connected_input_ports()) {
            for (CDB_ATOM_ITERM* iterm : m_mac.get_live_bits(port))
                insert_dff_on_iterm(iterm, create_register(m_mac.get_port_clock(port), "DSP_UNPACK"));
        }
    }

    void insert_dffs_on_mac_outputs() {
        for (const DB_OUTPUT_PORT_TYPE port : m_mac.get_connected_output_ports()) {
            for (CDB_ATOM_OTERM* oterm : m_mac.get_live_bits(port))
                insert_dff_on_oterm(oterm, create_register(m_mac.get_port_clock(port), "REG_UNPACK"));
        }
    }

private:
    CDB_ATOM_NODE* create_register(CDB_MAC_CLK_ENUM port_clock, const char* name) {
        KORA_AMU* amu = KORA_AMU::Get();
        CDB_ATOM_ITERM* enable = m_mac.get_enable_input(port_clock);
        CDB_ATOM_ITERM* clear = m_mac.get_clr1();
        const bool is_async = m_mac.has_async_clear();
        CDB_ATOM_NODE* ff = amu->create_ff_node(m_mac.atom(), m_mac.get_clock_input(m_clock), enable,
                                                is_async ? clear : nullptr, is_async ? nullptr : clear, name);
        // The new register has only those controls that are driven. A constant clear is not missed, since it
        // holds the block's own register at 0 as well; but that one gives its enable away.
        if (enable && enable->is_logical_gnd()) copy_link(enable, ff, DB_ENA);
        int x = -1, y = -1;
        if (m_mac.atom()->get_eplace_location(&x, &y)) amu->set_ble_location(ff, x, y);
        m_changed.note(ff);
        return ff;
    }

    const KORA_MAC& m_mac;
    CDB_MAC_CLK_ENUM m_clock;  // of the stage that leaves
    KORA_CHANGED_ATOMS& m_changed;
};

}  // namespace

void KORA_REGPACK::move_pipeline(KORA_MAC& mac, int from, int to) {
    if (!can_move_pipeline(mac, from, to)) return;
    mac.set_clock(to, mac.get_clock(from));
    mac.set_clock(from, CDB_MAC_CLK_NONE);
    // The input registers have a clear of their own.
    const auto is_connected = [](const CDB_ATOM_ITERM* iterm) { return iterm && iterm->is_connected(); };
    if (to == KORA_MAC_INPUTS && is_connected(mac.get_clr1()) && !is_connected(mac.get_clr0()))
        copy_link(mac.get_clr1(), mac.atom(), DB_ACLR);
    m_changed_atoms.note(mac.atom());
}

bool KORA_REGPACK::unpack_registers(KORA_MAC& mac, int stage, DIRECTION direction) {
    if (!can_unpack_registers(mac, stage, direction, /*check_timing=*/true)) return false;
    const CDB_MAC_CLK_ENUM clock = mac.get_clock(stage);
    mac.set_clock(stage, CDB_MAC_CLK_NONE);
    // The rules have seen to it that the edge has its registers.
    REGISTER_INSERTER inserter(mac, clock, m_changed_atoms);
    if (direction == FORWARD) {
        inserter.insert_dffs_on_mac_outputs();
        mac.set_clock(KORA_MAC_OUTPUTS, clock);
    } else {
        inserter.insert_dffs_on_mac_inputs();
        mac.set_clock(KORA_MAC_INPUTS, clock);
    }
    m_changed_atoms.note(mac.atom());
    return true;
}
