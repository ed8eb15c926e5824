/*
 * Turns a legal group of slices into a memory instance with its contents file. The first slice
 * speaks for the group: its address inputs number the words, and its signals tell which registers
 * go into the block. The position of a slice in the group is its data bit. create_lpm_rom drops
 * registers that are gone, gets the file, sets up the instance and last lets its port replace the
 * old outputs. A failure to get the file comes before any of the netlist is replaced.
 */
#include "synth/infer/rom/rom_instance.h"

#include "host/common/cfg.h"
#include "host/common/fio.h"
#include "host/common/hdb.h"
#include "host/gates/cdb_sgate_hierarchy.h"
#include "host/synth/mif.h"
#include "host/synth/rdb_report.h"
#include "synth/infer/infer_msgs.h"
#include "synth/infer/infer_ram_contents.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/rom/rom_groups.h"

namespace {

using SLICE = OPT_ROM_POTENTIAL_CANDIDATE;

// After such a move it is the output register that the block absorbs, so registers in front of the
// address don't count.
bool takes_address_registers(const SLICE& main) {
    return main.has_read_address_regs() && !main.moved_output_registers();
}

bool takes_output_registers(const SLICE& main) {
    return main.has_output_regs() || main.moved_output_registers();
}

bool is_live_register(const CDB_SGATE_NODE* node) {
    if (sutil_is_a_dff(node) && node->has_fanout()) return true;
    infer_msg_debug("Has fanout: %d Is dff: %d oterm has fanout:%d", node->has_fanout(), sutil_is_a_dff(node),
                    node->get_oterm(0)->get_fanout_count() > 0);
    infer_msg_debug("Its type is %s", node->get_string_type_name().c_str());
    infer_msg_debug("Its name is %s", node->get_string_hpath().c_str());
    return false;
}

// For each address bit of the ROM the select of the slice that carries it, or -1.
std::vector<int> create_mapping_table(const SLICE& main, const SLICE& slice) {
    std::vector<int> selects =
        rom_map_address(*main.m_actual_address_iterm_vec, *slice.m_actual_address_iterm_vec);
    // Each select of the slice must land on an address bit of the main slice, or the wrong
    // constants would be read.
    INFER_ASSERT(std::ssize(selects) - std::ranges::count(selects, -1) == slice.get_address_width());
    return selects;
}

// Bit b of word w at b * depth + w.
KTL_BOOL_VECTOR read_constants(const OPT_ROM_SLICES& rom) {
    const int depth = rom[0]->get_depth();
    KTL_BOOL_VECTOR bits(rom.size() * depth);
    // It runs on through both loops, which gives the layout above: with depth 8, word 3 of slice 1
    // is bit 11.
    unsigned position = 0;
    for (const auto& slice : rom) {
        const std::vector<int> selects = create_mapping_table(*rom[0], *slice);
        const CDB_SGATE_OPER_PORT_ENTRY* data = slice->get_mux()->get_port(OPERATOR_DATA_PORT);
        for (int address = 0; address < depth; ++address, ++position) {
            // Address bits that the slice doesn't have are skipped, so a narrower multiplexer
            // repeats its constants. If the main slice has inputs a, b, c and this one has selects
            // c, a, the table is 1, -1, 0: address 5 sets index bits 1 and 0 and reads data input
            // 3, as does address 7.
            int index = 0;
            for (size_t i = 0; i < selects.size(); ++i) {
                if (address >> i & 1 && selects[i] >= 0) index |= 1 << selects[i];
            }
            const CDB_SGATE_ITERM* iterm = data->get_iterm(index);
            INFER_ASSERT(iterm->is_vcc_or_gnd());
            bits.assign(position, position, iterm->is_vcc());
        }
    }
    return bits;
}

// ROMs in a row may share registers: those that an earlier one took in stay there.
void give_up_lost_registers(OPT_ROM_SLICES& rom) {
    // Cleared signals make that side unregistered, and the address inputs settled earlier may no
    // longer fit. The last call settles them again, so it has to follow both checks.
    if (!rom_has_address_registers_in_netlist(rom)) rom[0]->m_address_reg_signals = {};
    if (!rom_has_output_registers_in_netlist(rom)) rom[0]->m_output_reg_signals = {};
    can_lpm_rom_be_used(rom);
}

}  // namespace

bool rom_has_address_registers_in_netlist(const OPT_ROM_SLICES& rom) {
    const SLICE& main = *rom[0];
    if (!takes_address_registers(main)) return true;
    // The main slice has the selects of all the others, so its inputs are enough. Here they are
    // the registers' own data inputs, so their node is the register.
    return std::ranges::all_of(*main.m_actual_address_iterm_vec, [](const CDB_SGATE_ITERM* data) {
        return is_live_register(data->get_my_node());
    });
}

bool rom_has_output_registers_in_netlist(const OPT_ROM_SLICES& rom) {
    if (!takes_output_registers(*rom[0])) return true;
    return std::ranges::all_of(
        rom, [](const auto& slice) { return is_live_register(slice->m_output_reg_q_oterm->get_my_node()); });
}

std::optional<std::string> create_mif_file(const OPT_ROM_SLICES& rom, const INFER_CONTEXT& context,
                                           int& file_count) {
    const SLICE& main = *rom[0];
    // Slices without a multiplexer come from a RAM gate that has a file already; it is loaded only
    // to see that it can be read.
    if (!main.has_mux()) {
        // The gate then stays, and whatever converts it later posts the error.
        if (!INFER_RAM_CONTENTS(main.m_ram, context.facade).is_loaded()) return std::nullopt;
        return main.m_ram->get_mif_filename();
    }

    const HDB_INSTANCE_NAME* instance_name = context.hierarchy->get_instance_name();
    INFER_ASSERT(instance_name != NULL);
    FIO_PATH path;
    path.directory(sutil_get_mif_directory_path(context.hierarchy));
    // The number is used up before the write is tried, so a failed write leaves a gap in the
    // numbers, not a name to be used twice.
    path.filename(sutil_get_rtl_mif_file_name(instance_name->get_schema()->get_name_string(), file_count++,
                                              context.netlist->get_netlist_number()));
    const std::string name = path.get_relative_to(gen_get_project_dir_path());
    if (sutil_write_mif(path.fullpath(), rom.size(), main.get_depth(), read_constants(rom))) return name;
    opt_issue_missing_mif_error(main.get_name_node(), name.c_str(), context.facade, context.hierarchy);
    return std::nullopt;
}

void rom_finish_instance(const OPT_ROM_SLICES& rom, const INFER_CONTEXT& context,
                         INFER_MEGAFUNCTION& instance, const char* port, MSG_I* info) {
    const bool takes_registers = takes_output_registers(*rom[0]);
    const int width = rom.size();
    for (int bit = 0; bit < width; ++bit) {
        instance.replace_output(port, bit,
                                takes_registers ? rom[bit]->m_output_reg_q_oterm : rom[bit]->m_output_oterm);
    }
    opt_update_packed_registers_report(instance.get(), instance.get_replaced_registers(), "ROM",
                                       context.facade);
    instance.add_to_infer_msg_list(info);
    if (cfg_is_on("opt_rom_inference_verbose", false)) {
        infer_msg_debug("ROM replaced (depth %d, width %d)", rom[0]->get_depth(), width);
    }
}

void create_lpm_rom(OPT_ROM_SLICES& rom, const INFER_CONTEXT& context, int& mif_file_count) {
    // This has to come first: the constants, the address port and the register parameters below
    // all depend on what it settles.
    give_up_lost_registers(rom);
    const std::optional<std::string> file = create_mif_file(rom, context, mif_file_count);
    if (!file) return;

    const SLICE& main = *rom[0];
    INFER_MEGAFUNCTION instance(context, main.get_name_node(), CDB_SGATE_COMPONENT_LPM_ROM);
    const std::string name = instance.get_message_name();
    instance.set("LPM_WIDTH", rom.size());
    instance.set("LPM_WIDTHAD", main.get_address_width());
    instance.set("LPM_NUMWORDS", main.get_depth());
    instance.set("LPM_ADDRESS_CONTROL", main.has_read_address_regs() ? "REGISTERED" : "UNREGISTERED");
    instance.set("LPM_OUTDATA", main.has_output_regs() ? "REGISTERED" : "UNREGISTERED");
    instance.set("LPM_FILE", *file);
    instance.connect_bus("address", *main.m_actual_address_iterm_vec);
    instance.connect("inclock", main.m_address_reg_signals.clock_iterm);
    instance.connect("outclock", main.m_output_reg_signals.clock_iterm);
    rom_finish_instance(rom, context, instance, "q", MSG_INFER::I::LPM_ROM_INFERRED(name));
}
