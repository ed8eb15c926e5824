/*
 * Builds small netlists in memory and checks what the parameter, port and dump utilities say about
 * them. A SMALL_NETLIST holds the atoms, a utility or the atom itself writes parameters and
 * terminals, and a reader, often from another interface, must give the same values back. The
 * builders make_lutram and build_for_dump are shared, and the second calls the first. The order of
 * calls in build_for_dump matters, because the expected dump lists the atoms in the order they
 * were made.
 */
#include "host/atoms/cut.h"

#include <gmock/gmock.h>

#include "host/atoms/cdb_lutmask.h"
#include "host/atoms/wys.h"
#include "host/common/fio.h"
#include "ktl/ktl_bool_vector.h"
#include "ktl/ktl_enum_type.h"
#include "tests/host/atoms/small_netlist.h"
#include "tests/posted_messages.h"
#include "tests/scratch_folder.h"

namespace {

TEST(CGA, each_type_has_its_own_ids) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* ff = n.make(CDB_ATOM_TYPE_REGISTER, "r");
    CGA_INTERFACE* cga = cga_current_interface();
    bool flag = true;
    int number = 7;
    KTL_ENUM_BASE code;
    code.set(7);
    // Nothing is stored yet, so both reads return false and must leave their output arguments
    // alone: flag stays true and code stays 7. The cut_cga_get_bool_data call hands back its third
    // argument instead.
    EXPECT_FALSE(cga->get_bool_data(ff, 5, &flag));
    EXPECT_FALSE(cga->get_enum_data(ff, CGA_FF_PULSE_WIDTH, code));
    EXPECT_TRUE(flag);
    EXPECT_EQ(code.get(), 7);
    EXPECT_TRUE(cut_cga_get_bool_data(ff, CGA_OPEN_PORT_VALUE, true));

    // Id 72 is used for an int and for a bool at the same time. The int must still read 1 after
    // the bool is written, so an id is only unique within its value type. The enum id is written
    // twice, and the later value, read back as 2, replaces the earlier one.
    cga->set_int_data(ff, 72, 1);
    cga->set_enum_data(ff, CGA_FF_PULSE_WIDTH, TDC_PULSE_WIDTH_EXTRA_WIDE);
    cga->set_bool_data(ff, 72, false);
    cga->set_enum_data(ff, CGA_FF_PULSE_WIDTH, TDC_PULSE_WIDTH_WIDE);
    EXPECT_TRUE(cga->get_int_data(ff, 72, &number) && number == 1);
    EXPECT_TRUE(cga->get_enum_data(ff, CGA_FF_PULSE_WIDTH, code) && code.get() == 2);
    EXPECT_TRUE(cga->get_bool_data(ff, 72, &flag) && !flag);
    // The stored false wins over the default of true.
    EXPECT_FALSE(cut_cga_get_bool_data(ff, 72, true));
}

TEST(CGA, register_stages_of_a_dsp_block) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* mac = n.make(CDB_ATOM_TYPE_MAC, "mac");
    CUT_MAC_UNIFIED_UTIL util;
    EXPECT_EQ(util.get_input_port_width(mac, DB_AX), 18);
    EXPECT_EQ(util.get_input_port_width(mac, DB_INPUT_PORT_TYPE(3364)), 0);
    EXPECT_EQ(util.get_output_port_width(mac, DB_RESULTA), 36);

    EXPECT_FALSE(util.is_input_port_registered(mac, DB_AX, 0));
    // The last argument is the register stage. Stage 0 is kept for each port by itself: clocking
    // DB_AX there leaves DB_AY unregistered. Outputs are separate too, so the clock on DB_RESULTB
    // does not make DB_RESULTA registered.
    util.set_input_port_clock(mac, DB_AX, CDB_MAC_CLK_2, 0);
    util.set_input_port_clock(mac, DB_AX, CDB_MAC_CLK_0, 1);
    util.set_output_port_clock(mac, DB_RESULTB, CDB_MAC_CLK_1);
    util.set_clear_type(mac, CUT_MAC_UNIFIED_UTIL::ASYNC_CLEAR_TYPE);
    util.set_basic_mode(mac, 5);
    util.set_chainout(mac, true, false);
    EXPECT_EQ(util.get_input_port_clock(mac, DB_AX, 0), CDB_MAC_CLK_2);
    EXPECT_FALSE(util.is_input_port_registered(mac, DB_AY, 0));
    EXPECT_TRUE(util.is_input_port_registered(mac, DB_AY, 1));  // one pipeline for all ports
    EXPECT_FALSE(util.is_output_port_registered(mac, DB_RESULTA));

    // The pipelines are parameters, so writing those changes the stage; a copy has all of it.
    KTL_ENUM_BASE clock;
    // CDB_MAC_CLK_0 was set for stage 1 through a port call and is read here as the plain number 1
    // of the parameter. The write after it goes the other way: it sets the parameter directly, and
    // the port call for stage 2 has to report it.
    EXPECT_TRUE(cga_current_interface()->get_enum_data(mac, CGA_MAC_FIRST_PIPELINE, clock) &&
                clock.get() == 1);
    n.amu.set_enum_data(mac, CGA_MAC_SECOND_PIPELINE, CDB_MAC_CLK_2);
    CDB_ATOM_NODE* copy = nullptr;
    // The remaining reads use the copy and not the original, so they cover the settings made above
    // and their duplication in one go.
    n.amu.duplicate_atom(mac, &copy, 0);
    EXPECT_EQ(util.get_input_port_clock(copy, DB_AX, 2), CDB_MAC_CLK_2);
    EXPECT_EQ(util.get_output_port_clock(copy, DB_RESULTB), CDB_MAC_CLK_1);
    EXPECT_EQ(util.get_clear_type(copy), 2);
    EXPECT_EQ(util.get_basic_mode(copy), 5);
    EXPECT_TRUE(util.is_chainout_adder_used(copy) && !util.is_chainout_accum_used(copy));
}

// A LUTRAM set up as the conversion of shift registers does it.
CDB_ATOM_NODE* make_lutram(SMALL_NETLIST& n, CDB_ATOM_NODE* tmpl) {
    // The new atom takes its name from tmpl with the suffix added: a template u1|r gives
    // u1|r~MLAB, as the dump test expects. It is created with one output, which build_for_dump
    // later fetches through n.out.
    CDB_ATOM_NODE* ram = n.amu.create_atom(323, DB_PORT_B_DATA_OUT, tmpl, "MLAB");
    n.amu.set_int_parameter(ram, CGA_LUTRAM_LOGICAL_DEPTH, 32);
    n.amu.set_int_parameter(ram, CGA_LUTRAM_LOGICAL_WIDTH, 8);
    n.amu.set_int_parameter(ram, CGA_LUTRAM_FIRST_BIT, 5);
    n.amu.set_string_parameter(ram, CGA_LUTRAM_INIT_FILE, "r.mif");
    // The name is stored as an id and not as text. Readers turn it back into the path of tmpl, so
    // the name must stay known to the namespace that made it.
    n.amu.set_iname_parameter(ram, CGA_LUTRAM_LOGICAL_NAME,
                              HDB_NAME_MGR::get_iname_id(tmpl->get_instance_name()));
    // Bits 1 and 2 of the four are set, which the dump writes as 0110. That pattern reads the same
    // from both ends, so the expected text does not depend on the bit order.
    KTL_BOOL_VECTOR contents(4);
    contents.assign(1, 2, true);
    n.amu.set_content_bits(ram, CGA_LUTRAM_CONTENTS, contents);
    n.amu.set_config_bits(ram, CGA_LUTRAM_CONFIG, KTL_BOOL_VECTOR(89));
    return ram;
}

TEST(CGA, lutram) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* tmpl = n.make(CDB_ATOM_TYPE_REGISTER, "u1|r");
    // A register has neither parameter, and both readers answer with empty text for it.
    EXPECT_EQ(CUT_RAM_UTIL::get_logical_name(tmpl), "");
    EXPECT_EQ(CUT_RAM_UTIL::get_mif_filename(tmpl), "");
    CDB_ATOM_NODE* ram = make_lutram(n, tmpl);
    EXPECT_EQ(CUT_RAM_UTIL::get_logical_name(ram), tmpl->get_string_hpath());
    EXPECT_EQ(CUT_RAM_UTIL::get_mif_filename(ram), "r.mif");
    EXPECT_EQ(CUT_RAM_UTIL::get_logical_width(ram, 0), 8);
    EXPECT_EQ(CUT_RAM_UTIL::get_logical_depth(ram, 0), 32);
    EXPECT_EQ(CUT_RAM_UTIL::get_first_bit_number(ram, 0), 5);
    const KTL_BOOL_VECTOR* contents = cga_current_interface()->get_content_bits(ram, CGA_LUTRAM_CONTENTS);
    ASSERT_TRUE(contents);
    EXPECT_TRUE(!contents->get(0) && contents->get(1) && contents->get(2) && !contents->get(3));
    EXPECT_EQ(cga_current_interface()->get_config_bits(ram, CGA_LUTRAM_CONFIG)->size(), 89u);
}

TEST(CUT, latches) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* lut = n.lut("a", {n.lut("b")});
    EXPECT_EQ(cut_get_atom_latch_info(lut), nullptr);
    // Linking the LUT's output to its own input closes a combinational loop, and that makes it a
    // latch. Being driven by another LUT, as before this line, does not.
    lut->add_input_term(DB_DATAD)->link(n.out(lut));
    EXPECT_NE(cut_get_atom_latch_info(lut), nullptr);
}

TEST(CUT, parameters_for_verilog) {
    SMALL_NETLIST n;
    CDB_ATOM_NODE* lut = n.lut("a");
    // Six inputs make a mask of 2^6 = 64 bits, written as 16 hex digits, so 0xAB comes out with 14
    // zeros in front.
    lut->set_lutmask(CDB_LUTMASK(6, 0xAB));
    CUT_UTIL util(DEV_FAMILY_ZANDOR, nullptr);
    std::list<CUT_ATOM_PARAMETER> list;
    // A pin adds nothing to the list, so the same list can be used for the LUT and must then hold
    // exactly one entry.
    CUT_PARAMETER_UTIL(&util).get_parameter_list(n.pin("p"), &list, true, false);
    EXPECT_TRUE(list.empty());
    CUT_PARAMETER_UTIL(&util).get_parameter_list(lut, &list, true, false);
    ASSERT_EQ(list.size(), 1u);
    EXPECT_EQ(list.front().name, WYS_DV_LCELL_LUT_MASK);
    EXPECT_EQ(list.front().type, 3);
    EXPECT_EQ(list.front().string_value, "00000000000000AB");
}

TEST(WYS, ports_in_order) {
    SMALL_NETLIST n;
    const struct {
        int atom_type;
        const char* cell;
        const char* ports;  // inputs; outputs
    } rows[] = {
        {306, "lut_cell",
         "dataa datab datac datad datae dataf datag datah cin sharein ; combout sumout cout shareout "},
        {59, "dffeas", "clk d asdata sload sclr clrn ena ; q "},
        {323, "lutram_cell", "clk0 clk1 ena0 ena1 datain we waddr[8] raddr[8] ; dataout "},
        {401, "ram_cell", "clk ena we waddr[14] raddr[14] datain[40] ; dataout[40] "},
        {403, "box_cell", "in[256] ; out[256] "},
    };
    // Each row is compared with text rebuilt from the port map, so the order of the map counts as
    // well as its content. Every port name is followed by a space, which is why the expected texts
    // end in one.
    for (const auto& row : rows) {
        const CDB_ATOM_NODE* atom = n.make(row.atom_type, "a" + std::to_string(row.atom_type));
        const CDB_WYSIWYG_TYPE type = atom->get_wysiwyg_type();
        EXPECT_STREQ(WYS_INFO::get_wysiwyg_string_name(type, DEV_FAMILY_ZANDOR), row.cell);
        std::string ports;
        for (int i = 0; i < WYS_INFO::get_port_map_size(type, 1); ++i) {
            const CDB_WYSIWYG_PORT_MAP& port = WYS_INFO::get_port_map(type, 1)[i];
            // The search for a semicolon lets the separator in once, before the first output. An
            // input listed after an output would land behind it and fail the comparison.
            if (port.direction == 1 && ports.find(';') == std::string::npos) ports += "; ";
            ports += port.direction == 0 ? atom->get_input_port_name(DB_INPUT_PORT_TYPE(port.port_type))
                                         : atom->get_output_port_name(DB_OUTPUT_PORT_TYPE(port.port_type));
            // Only buses show a width: a port of width 1 gives "we " and one of width 8 gives
            // "waddr[8] ".
            if (port.width > 1) ports += "[" + std::to_string(port.width) + "]";
            ports += " ";
        }
        EXPECT_EQ(ports, row.ports);
    }
}

// The dumper writes to a path, so the text takes a detour through a file in a scratch folder of
// its own.
std::string dump(SMALL_NETLIST& n) {
    const SCRATCH_FOLDER folder;
    CUT_ATOM_DUMPER(nullptr).dump_atom_netlist(FIO_PATH(folder / "atoms"), n.netlist.get(), true);
    return folder.read("atoms");
}

// Gives the dump one terminal in each state that it words differently: the inverted global clock
// becomes "!clock.o global 1", the tied clear becomes GND, and DB_DATAF, neither linked nor tied,
// becomes open.
void build_for_dump(SMALL_NETLIST& n) {
    CDB_ATOM_NODE* ff = n.make(CDB_ATOM_TYPE_REGISTER, "u1|r");
    // The output has to exist before the LUT is made below, because n.lut links to the driver's
    // single output.
    ff->add_output_term(DB_REG_OUT);
    ff->add_input_term(DB_CLOCK)->link(n.out(n.pin("clock")));
    ff->get_input_term_by_type(DB_CLOCK)->set_inverted(true);
    ff->get_input_term_by_type(DB_CLOCK)->set_global_type(1);
    ff->add_input_term(DB_ACLR)->tie(false);
    ff->set_placement(2.5, 0);
    CDB_ATOM_NODE* lut = n.lut("a", {ff});
    lut->set_lutmask(CDB_LUTMASK(6, 0xAB));
    lut->add_input_term(DB_DATAF);
    CDB_ATOM_NODE* ram = make_lutram(n, ff);
    // The width 8 stands before the depth 32 here, while the dump writes the depth first, as 32x8.
    static_cast<CDB_ATOM_ZANDOR_LUTRAM*>(ram)->set_slice_info(
        n.out(ram), {"u1|r", "r.mif", 8, 32, 0, 31, 5, 0, nullptr, n.netlist.get()});
}

TEST(CUT_ATOM_DUMPER, says_all_about_each_atom) {
    SMALL_NETLIST n;
    build_for_dump(n);
    const std::string text = dump(n);
    EXPECT_TRUE(
        text.starts_with("FF u1|r\n"
                         "  place 2.5 0\n"
                         "  input clk = !clock.o global 1\n"
                         "  input clrn = GND\n"
                         "  output q\n"
                         "IO clock\n"
                         "  output o\n"
                         "LUT a\n"
                         "  mask 00000000000000AB\n"
                         "  input dataa = u1|r.q\n"
                         "  input dataf = open\n"
                         "  output combout\n"
                         "LUTRAM u1|r~MLAB\n"))
        << text;
    // Only these pieces of the remaining text are checked, so other lines may stand around them.
    EXPECT_NE(text.find("  name 5 = u1|r\n  contents 0 = 0110\n"), std::string::npos) << text;
    EXPECT_NE(text.find("u1|r 32x8 words 0-31 bit 5 r.mif\n"), std::string::npos) << text;
}

TEST(CUT_ATOM_DUMPER, equal_for_equal_netlists_only) {
    SMALL_NETLIST a, b;
    b.amu.delete_atom(b.lut("passing"), true);  // other ids, same netlist
    build_for_dump(a);
    build_for_dump(b);
    EXPECT_EQ(dump(a), dump(b));
    // The atom "passing" is deleted, so the search finds the LUT "a". Its input 5 was left open,
    // and tying that one terminal must be enough to make the dumps differ.
    CDB_ATOM_NODE* lut =
        *std::ranges::find_if(b.netlist->nodes(CDB_TRAVERSE::FLAT), &CDB_ATOM_NODE::is_lcell_comb);
    b.in(lut, 5)->tie(true);
    EXPECT_NE(dump(a), dump(b));
}

TEST(CUT_ATOM_DUMPER, unwritable_file_gets_a_message) {
    // The collector is set up before the dump so that it is there when the message is posted.
    // Exactly one message is expected, and it must name the path.
    POSTED_MESSAGES messages;
    SMALL_NETLIST n;
    CUT_ATOM_DUMPER(nullptr).dump_atom_netlist(FIO_PATH("/no/such/folder/x"), n.netlist.get(), true);
    EXPECT_THAT(messages.take_texts(), testing::ElementsAre(testing::HasSubstr("/no/such/folder/x")));
}

}  // namespace
