/*
 * Writes parts of a netlist as Verilog and checks the result, either as text or by running it. For
 * a run, the fixture puts a bench and simple cell models around the written module, simulates them
 * with Icarus Verilog, and compares the printed bits with those of the netlist's own simulator.
 * Tests declare pads and outputs through the fixture, which remembers their names, then call
 * start, and only then create a writer. All files land in a scratch folder that is made the
 * working directory.
 */
#include "fitter/kora/h/kora_verilog.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <random>

#include "fitter/kora/h/kora_debug.h"
#include "fitter/kora/h/kora_trial.h"
#include "host/atoms/cut.h"
#include "host/samples/atom_design.h"
#include "host/simulate/atom_simulator.h"
#include "tests/fitter/kora/support/kora_session.h"
#include "tests/scratch_folder.h"

namespace {

using testing::HasSubstr;
using testing::UnorderedElementsAre;

// The pins of a lookup table take the complements of its inputs, and address the mask as they are.
const char* const CELL_MODELS = R"(
module lut_cell(input dataa, datab, datac, datad, datae, dataf, datag, datah, cin, sharein,
                output combout, sumout, cout);
    parameter [63:0] lut_mask = 0;
    parameter extended_lut = "off";
    wire extended = datah ? lut_mask[{1'b1, datae, datag, dataf, datab, dataa}]
                          : lut_mask[{1'b0, datae, datad, datac, datab, dataa}];
    assign combout = extended_lut == "on" ? extended : lut_mask[{dataf, datae, datad, datac, datab, dataa}];
    wire propagate = lut_mask[{2'b00, datad, datac, datab, dataa}];
    assign sumout = propagate ^ cin;
    assign cout = propagate ? cin : lut_mask[{2'b01, datad, datac, datab, dataa}];
endmodule

module dffeas(input clk, d, asdata, sload, sclr, clrn, ena, prn, output reg q = 0);
    always @(posedge clk or negedge clrn)
        if (!clrn) q <= 0;
        else if (ena) q <= sclr ? 0 : sload ? asdata : d;
endmodule

module dsp_stage #(parameter clock = -1, async_clear = "off")
                  (input [0:2] clk, ena, input clr, input [3:0] d, output [3:0] q);
    reg [3:0] stored = 0;
    wire at_once = clr && async_clear == "on";
    always @(posedge clk[clock < 0 ? 0 : clock] or posedge at_once)
        if (at_once) stored <= 0;
        else if (ena[clock < 0 ? 0 : clock]) stored <= clr ? 0 : d;
    assign q = clock < 0 ? d : stored;
endmodule

module dsp_cell(input [0:2] clk, ena, input [0:1] clr, input [0:17] ax, ay, bx, by, scanin,
                output [35:0] resulta);
    parameter ax_clock = -1, ay_clock = -1, first_pipeline_clock = -1, second_pipeline_clock = -1;
    parameter resulta_clock = -1, async_clear = "off";
    wire [3:0] x, y, first, second;
    dsp_stage #(ax_clock, async_clear) s1(clk, ena, clr[0], {2'b0, ax[1], ax[0]}, x);
    dsp_stage #(ay_clock, async_clear) s2(clk, ena, clr[0], {2'b0, ay[1], ay[0]}, y);
    dsp_stage #(first_pipeline_clock, async_clear) s3(clk, ena, clr[1], x * y, first);
    dsp_stage #(second_pipeline_clock, async_clear) s4(clk, ena, clr[1], first, second);
    dsp_stage #(resulta_clock, async_clear) s5(clk, ena, clr[1], second, resulta[3:0]);
endmodule

module lutram_cell(input clk0, clk1, ena0, ena1, datain, we, input [0:7] waddr, raddr, output dataout);
    parameter [3:0] contents = 0;
    reg [3:0] words = contents;
    reg [1:0] read = 0;
    always @(posedge clk0) if (ena0 && ena1) begin
        if (we) words[{waddr[1], waddr[0]}] <= datain;
        read <= {raddr[1], raddr[0]};
    end
    assign dataout = words[read];
endmodule
)";

// The bench connects ports by name, so the test has to know what the writer calls each pad. That
// is what the second argument of input is for.
class KORA_VERILOG_TEST : public testing::Test {
protected:
    KORA_VERILOG_TEST() : m_clock(m_design.clock("clk", 2000)) {
        // The writer uses the relative folder "vdump", and the bench and its result are relative
        // too.
        std::filesystem::current_path(m_folder.path());
    }

    // `port`: its name in the module, where that is not the pad's.
    CDB_ATOM_NODE* input(const std::string& name, const std::string& port = "") {
        // By default a port is expected under the pad's name as an escaped identifier. Such a name
        // starts with a backslash and ends at a space, so the space belongs to it.
        m_inputs[name] = port.empty() ? "\\" + name + " " : port;
        return m_design.input(name);
    }
    void output(ATOM_SIGNAL signal) {
        // The name uses the count before the signal is added, so pad "y0" shows m_outputs[0]. The
        // comparison relies on these matching numbers.
        m_design.output("y" + std::to_string(m_outputs.size()), signal);
        m_outputs.push_back(signal.driver());
    }
    // The design must be complete by now; later changes go through the session.
    void start() {
        m_design.begin_stage(KORA_POST_APL_BLE);
        m_session = std::make_unique<KORA_SESSION>(KORA_POST_APL_BLE);
    }
    std::vector<CDB_ATOM_NODE*> get_cells() {
        std::vector<CDB_ATOM_NODE*> cells;
        for (CDB_ATOM_NODE* atom : m_design.netlist()->nodes(CDB_TRAVERSE::FLAT)) {
            // Pins stay outside the module, so that the pads become its ports.
            if (!atom->is_pin()) cells.push_back(atom);
        }
        return cells;
    }

    // Gives the module "dump" and the netlist the same random inputs, and compares their outputs.
    void expect_simulates_like_netlist(const std::string& path) {
        std::ofstream bench("bench.v");
        bench << CELL_MODELS << "module bench;\nreg clk = 0;\nreg [63:0] in = 0;\ndump region(.clk(clk)";
        for (const std::string& port : m_more_clock_ports) bench << ", ." << port << "(clk)";
        int bit = 0;
        // Pads get their bits in the order of the map, by name. With pads a, b and c, the value 6
        // gives a 0, b 1 and c 1. There is room for 64 pads.
        for (const auto& [pad, port] : m_inputs) bench << ", ." << port << "(in[" << bit++ << "])";
        bench << ");\ninitial begin\n";

        ATOM_SIMULATOR netlist(m_design.netlist());
        // Has the default seed, so each run sees the same inputs.
        std::mt19937_64 random;
        std::string expected;
        for (int cycle = 0; cycle < 200; ++cycle) {
            uint64_t values = random();
            // The whole number is written before the loop below shifts it away. Each pad then gets
            // the number shifted so that its own bit is the lowest, the one that counts for the
            // outputs.
            bench << "in = 64'd" << values << "; #1\n";
            for (const auto& [pad, port] : m_inputs)
                netlist.set_input(pad, std::exchange(values, values >> 1));
            for (size_t i = 0; i < m_outputs.size(); ++i) {
                // Reads the wire inside the module instead of a port, so outputs that are not
                // ports can be compared as well.
                bench << "$write(\"%b\", region." << get_wire(m_outputs[i]) << ");\n";
                expected += netlist.get_output("y" + std::to_string(i)) & 1 ? '1' : '0';
            }
            // Outputs are printed before the clock rises, and the netlist likewise runs its cycle
            // only after it was read. Swapping the two on one side would shift the results by a
            // cycle.
            bench << "$display; clk = 1; #1 clk = 0; #1\n";
            expected += '\n';
            netlist.run_cycle();
        }
        // The argument 0 keeps $finish from printing anything into the result. The flush is needed
        // because the stream is still open when the compiler reads the file.
        bench << "$finish(0);\nend\nendmodule\n" << std::flush;
        // Messages go to the same file as the bits, so even a warning makes the comparison fail
        // and is shown there.
        const std::string command = "(iverilog -o bench bench.v " + path + " && vvp -n bench) > result 2>&1";
        EXPECT_EQ(std::system(command.c_str()), 0);
        EXPECT_EQ(m_folder.read("result"), expected);
    }

    // Has to follow the writer's naming: a table with id 5 drives O_5_combout, whereas a DSP block
    // has one bus, so bit 2 of its result is read as O_9_resulta[2] if its id is 9.
    static std::string get_wire(const CDB_ATOM_OTERM* oterm) {
        const CDB_ATOM_NODE* atom = oterm->get_my_node();
        const std::string wire =
            stl_sprintf("O_%d_%s", atom->get_id(), atom->get_output_port_name(oterm->get_port_type()));
        return atom->is_mac() ? wire + stl_sprintf("[%d]", oterm->get_port_index()) : wire;
    }

    SCRATCH_FOLDER m_folder;
    ATOM_DESIGN m_design;
    CDB_ATOM_NODE* m_clock;
    // Declared after the design, so it is destroyed before it.
    std::unique_ptr<KORA_SESSION> m_session;
    std::map<std::string, std::string> m_inputs;
    std::vector<std::string> m_more_clock_ports;
    std::vector<CDB_ATOM_OTERM*> m_outputs;
};

TEST_F(KORA_VERILOG_TEST, writes_a_module_of_cells) {
    // Is left out of the region below, so its signal enters through a port named after the pin
    // that takes it, I_5_datab, while the pad "a1" lends its own name.
    CDB_ATOM_NODE* outside = m_design.lut("outside", "!A", {m_design.input("b")});
    CDB_ATOM_NODE* lut = m_design.lut("f", "A & B", {m_design.input("a1"), outside});
    CDB_ATOM_NODE* reg = m_design.reg("r", lut, {m_clock});
    m_design.output("y", reg);
    start();
    // The expected text contains these ids, so it could not match with others.
    ASSERT_EQ(std::pair(lut->get_id(), reg->get_id()), std::pair(5u, 6u));

    KORA_VERILOG({lut, reg}, 0, 7).write_verilog("orig", "region", nullptr);
    // The file name holds the number 7 and the id of the first cell. O_5_combout is no port,
    // because only the register inside uses it. For the mask, A & B holds when both complemented
    // pins are 0, which addresses bit 0 of each group of four; hence the digit 1 all along.
    EXPECT_EQ(m_folder.read("vdump/007_0000000005_orig.v"), R"(//
// File vdump/007_0000000005_orig.v generated by KORA_VERILOG
//
module region (
    \a1 ,
    I_5_datab,
    clk,
    O_6_q);
input    \a1 ;
input    I_5_datab;
input    clk;
output    O_6_q;

wire O_5_combout;
wire O_6_q;

wire gnd;
wire vcc;
wire unconnected;

assign gnd = 1'b0;
assign vcc = 1'b1;
assign unconnected = 1'bx;

tri1 devclrn;
tri1 devpor;
tri1 devoe;

lut_cell U5 (
    .dataa(!\a1 ),
    .datab(!I_5_datab),
    .datac(vcc),
    .datad(vcc),
    .datae(vcc),
    .dataf(vcc),
    .datag(vcc),
    .cin(gnd),
    .sharein(gnd),
    .combout(O_5_combout));

defparam U5.lut_mask = 64'h1111111111111111;

dffeas U6 (
    .clk(clk),
    .d(O_5_combout),
    .asdata(vcc),
    .sload(gnd),
    .sclr(gnd),
    .clrn(vcc),
    .ena(vcc),
    .q(O_6_q),
    .prn(vcc));

endmodule
)");
}

TEST_F(KORA_VERILOG_TEST, deletes_the_files_that_it_wrote_and_no_others) {
    CDB_ATOM_NODE* lut = m_design.lut("f", "!A", {m_design.input("a")});
    m_design.output("y", lut);
    start();
    // Without a number in front, which is what -1 asks for, the name starts with the id.
    const std::string stem = stl_sprintf("vdump/%010d_x", lut->get_id());
    // Takes the plain name first, so the writer has to move on to the endings _0 and _1.
    kora_dump_verilog(lut, 2, "x");

    KORA_VERILOG writer(lut, 2, -1);
    writer.write_verilog("x", "first", nullptr);
    writer.write_verilog("x", "second", nullptr);
    EXPECT_THAT(m_folder.read(stem + "_1.v"), HasSubstr("module second ("));
    writer.delete_files();
    // The writer has already deleted its own _0.v. The second call must therefore not remove a new
    // file that merely has the same name.
    std::ofstream(stem + "_0.v") << "another's";
    writer.delete_files();
    std::vector<std::string> left;
    for (const auto& file : std::filesystem::directory_iterator("vdump")) left.push_back(file.path());
    EXPECT_THAT(left, UnorderedElementsAre(stem + ".v", stem + "_0.v"));
    EXPECT_THAT(m_folder.read(stem + ".v"), HasSubstr("module dbg ("));
}

TEST_F(KORA_VERILOG_TEST, all_kinds_of_connections_simulate_like_the_netlist) {
    const ATOM_SIGNAL a = input("a"), b = input("b"), c = input("c"), d = input("d"), clear = input("clear");
    const ATOM_SIGNAL gnd = ATOM_SIGNAL::gnd(), vcc = ATOM_SIGNAL::vcc();
    // With B tied to 1 and C to 0, this leaves a | (b & !E), where E is not connected.
    output(m_design.lut("tied", "(A & B & !C) | (D & !E)", {a, vcc, gnd, b, {}}));
    output(m_design.extended_lut("extended", 0x9D3C71E8A5264BF0,
                                 {a, b, c, d, input("e"), input("f"), input("g"), input("h")}));
    for (const ATOM_SIGNAL sum : m_design.adder("sum", {a, b, c}, {d, a, b})) output(sum);

    // Enable and clear each come plain, inverted, tied to a constant and left out; the synchronous
    // load comes with data and without.
    const ATOM_CONTROLS controls[] = {
        {.clock = m_clock, .enable = b, .clear = clear},
        {.clock = m_clock, .enable = !b, .clear = !clear},
        {.clock = m_clock, .enable = vcc, .clear = gnd, .sync_clear = !c},
        {.clock = m_clock, .clear = vcc},
        {.clock = m_clock, .sync_load = c, .sync_data = d},
        {.clock = m_clock, .sync_load = c},
    };
    for (const ATOM_CONTROLS& each : controls)
        output(m_design.reg("r" + std::to_string(m_outputs.size()), a, each));

    // Bit 0 of the product has no load. Pads on the second bit of a port get its number.
    CDB_ATOM_NODE* dsp = m_design.dsp("dsp", {a, input("x", "x_1")}, {b, input("w2", "\\w2_1 ")});
    // Two factors of two bits give at most 3 * 3 = 9, which takes four bits.
    const ATOM_BUS product = m_design.outputs_of(dsp, DB_RESULTA, 4);
    output(product[2]);
    // The table lies in a level of its own and reads signals from outside it. The flat walk of
    // get_cells still finds it.
    m_design.enter("box");
    CDB_ATOM_NODE* inside = m_design.lut("inside", "A & !B", {product[1], product[3]});
    m_design.leave();
    output(inside);
    start();

    KORA_VERILOG writer(get_cells(), 0, -1);
    writer.write_verilog("all", "dump", nullptr);
    expect_simulates_like_netlist(writer.files()[0]);
}

TEST_F(KORA_VERILOG_TEST, blocks_come_with_their_registers_and_contents) {
    const ATOM_SIGNAL a = input("a"), b = input("b"), zero = ATOM_SIGNAL::gnd();
    CDB_ATOM_NODE* dsp = m_design.dsp("dsp", {a, input("x", "x_1")}, {b, input("y", "y_1")});
    m_design.connect(dsp, DB_CLOCK, m_clock);
    // The second clock pin has the same source but a port of its own, clk_1, which the bench has
    // to drive too.
    m_design.connect(dsp, DB_CLOCK, m_clock, 1);
    m_more_clock_ports = {"clk_1"};
    m_design.connect(dsp, DB_ENA, !ATOM_SIGNAL(input("stop", "stop_1")), 1);
    m_design.connect(dsp, DB_ACLR, m_design.lut("clear", "A & B", {a, input("c")}), 1);
    CUT_MAC_UNIFIED_UTIL stages;
    stages.set_input_port_clock(dsp, DB_AX, CDB_MAC_CLK_0, /*level=*/0);
    stages.set_input_port_clock(dsp, DB_AX, CDB_MAC_CLK_0, /*level=*/1);
    // In the model a register uses the enable with the number of its clock, so "stop" holds back
    // the result but not the registers on clock 0.
    stages.set_output_port_clock(dsp, DB_RESULTA, CDB_MAC_CLK_1);
    // The clear then acts without waiting for a clock edge, and here it comes from logic rather
    // than straight from a pad.
    stages.set_clear_type(dsp, stages.ASYNC_CLEAR_TYPE);
    for (const ATOM_SIGNAL bit : m_design.outputs_of(dsp, DB_RESULTA, 4)) output(bit);

    // Words 2 and 3 are never written.
    CDB_ATOM_NODE* memory =
        m_design.lutram("memory", m_clock, b, {a, zero}, {input("r"), input("s", "s_1")}, 0b0100);
    // The initial contents 0b0100 set word 2 alone. A read with r at 0 and s at 1 must therefore
    // give 1 throughout, which fails if the contents are not written out.
    output(memory);
    start();

    KORA_VERILOG writer(get_cells(), 0, -1);
    writer.write_verilog("blocks", "dump", nullptr);
    expect_simulates_like_netlist(writer.files()[0]);
}

TEST_F(KORA_VERILOG_TEST, no_name_of_a_pad_is_taken_for_another_net_or_a_keyword) {
    // Two pads differ only after 200 equal letters, so names cut short would fall together.
    const std::string long_name(200, 'n');
    const ATOM_BUS pads = {input(long_name + "1"), input(long_name + "2"), input("input"),
                           input("gnd"),           input("O_8_combout"),   input("U8")};
    CDB_ATOM_NODE* lut = m_design.lut("f", 0x9D3C71E8A5264BF0, pads);
    // The pad names "O_8_combout" and "U8" collide with this table's wire and instance only if its
    // id is 8.
    ASSERT_EQ(lut->get_id(), 8u);
    // "gnd" is a wire of every module, and the next two are the table's own names. Such pads get
    // ports named after the pin that takes them: the fourth input is datad, so I_8_datad.
    m_inputs["gnd"] = "I_8_datad";
    m_inputs["O_8_combout"] = "I_8_datae";
    m_inputs["U8"] = "I_8_dataf";
    CDB_ATOM_NODE* reg =
        m_design.reg("r", lut, {.clock = m_clock, .enable = input("logic"), .clear = input("`e")});
    // Corrected only now, because the port's name contains the id of the register.
    m_inputs["`e"] = stl_sprintf("I_%d_clrn", reg->get_id());
    output(reg);

    // The second bit would be named like the first.
    CDB_ATOM_NODE* dsp = m_design.dsp("dsp", {input("p_1"), input("p")}, {lut});
    // Pad "p" at bit 1 would become p_1, which the pad at bit 0 is already called, so the port is
    // named after the pin instead.
    m_inputs["p"] = stl_sprintf("I_%d_ax_1", dsp->get_id());
    for (const ATOM_SIGNAL bit : m_design.outputs_of(dsp, DB_RESULTA, 2)) output(bit);
    start();

    KORA_VERILOG writer(get_cells(), 0, -1);
    writer.write_verilog("names", "dump", nullptr);
    expect_simulates_like_netlist(writer.files()[0]);
}

TEST_F(KORA_VERILOG_TEST, a_dump_after_an_edit_has_the_same_ports) {
    CDB_ATOM_NODE* lut = m_design.lut("f", "A & !B", {input("a"), input("b")});
    CDB_ATOM_NODE* reg = m_design.reg("r", lut, {m_clock});
    output(reg);
    output(lut);
    start();
    // Both writers are created before the edit and used after it, so they have to cope with a cell
    // and connections that they have not seen.
    KORA_VERILOG writer(get_cells(), 0, -1), register_alone(reg, 0, -1);

    // A copy that takes the pads through inputs of its own, and then the original's two are exchanged.
    const KORA_TRIAL trial;
    KORA_AMU* amu = m_session->amu();
    // The register now listens to the copy, which keeps a & !b. The exchange below turns the
    // original into b & !a, so with a at 1 and b at 0 the register's input is 1 and the table's
    // output 0.
    amu->dup_oterm(lut->get_own_oterm(), {reg->get_input_term_by_type(DB_DATAIN)});
    CDB_ATOM_ITERM *first = lut->get_input_term_by_type(DB_DATAA),
                   *second = lut->get_input_term_by_type(DB_DATAB);
    // Remembered before the first change, after which the first input no longer leads to it.
    CDB_ATOM_OTERM* pad_a = first->get_source(CDB_TRAVERSE::LOCAL);
    amu->change_iterms_source({first}, second->get_source(CDB_TRAVERSE::LOCAL));
    amu->change_iterms_source({second}, pad_a);

    writer.write_verilog("edited", "dump", nullptr);
    expect_simulates_like_netlist(writer.files()[0]);
    // The register's new driver lies outside this region, yet the port keeps the name that comes
    // from the register's own pin.
    register_alone.write_verilog("new_driver", "dump", nullptr);
    EXPECT_THAT(m_folder.read(register_alone.files()[0]),
                HasSubstr(stl_sprintf(".d(I_%d_d)", reg->get_id())));
}

}  // namespace
