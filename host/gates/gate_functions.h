#pragma once

#include <iosfwd>
#include <set>

#include "host/common/dev.h"
#include "host/gates/cdb_sgate_component.h"
#include "host/gates/cdb_sgate_ram.h"

class BASEX_ELABORATE_INFO;
class CMP_FACADE;

// Signals

// Driven, constant, or connected through the boundary of the block; false for null.
bool cdb_is_connected(const CDB_SGATE_ITERM* iterm);
bool cdb_is_parent_connected(const CDB_SGATE_ITERM* iterm);

// The driver of an input and its gate, both null when there is none. The last argument has no effect.
CDB_SGATE_OTERM* rtl_get_iterm_source(CDB_SGATE_ITERM* iterm, CDB_SGATE_NODE** node = nullptr,
                                      void* = nullptr);

// The same signal with the same polarity. Two nulls are the same, null and a terminal are not.
bool rtl_iterms_have_same_source(CDB_SGATE_ITERM* a, CDB_SGATE_ITERM* b);
bool rtl_iterms_have_inverted_source(CDB_SGATE_ITERM* a, CDB_SGATE_ITERM* b);
bool rtl_iterm_vectors_have_same_source(const std::vector<CDB_SGATE_ITERM*>& a,
                                        const std::vector<CDB_SGATE_ITERM*>& b);
bool rtl_iterm_vector_is_gnd(const std::vector<CDB_SGATE_ITERM*>& iterms);  // false when empty

bool opt_is_vec_connected(const std::vector<CDB_SGATE_OTERM*>& oterms);  // some output has a load
bool opt_oterm_feeds_d_input(CDB_SGATE_OTERM* oterm, CDB_SGATE_NODE* dff);

// Gates

bool sutil_is_a_dff(const CDB_SGATE_NODE* node);  // these three are false for null
bool sutil_is_a_mux(const CDB_SGATE_NODE* node);
bool opt_is_io(const CDB_SGATE_NODE* node);
CDB_SGATE_ITERM* sutil_get_dff_data(CDB_SGATE_NODE* dff);
CDB_SGATE_ITERM* sutil_get_dff_enable(CDB_SGATE_NODE* dff);

// A register that may vanish into a memory. Callers look at its clears and its enable themselves.
bool opt_dff_can_be_used_to_infer(CDB_SGATE_NODE* node);
// A memory block was asked for, whatever the size.
bool opt_is_marked_as_ram(CDB_SGATE_SYNCHRONOUS_RAM* ram);
// A multiplexer with a constant at each of its 2^select width data inputs.
bool rtl_is_constant_data_mux(CDB_SGATE_OPERATOR* mux);

bool cdb_sgate_synthesis_is_running_in_parallel();
void set_synthesis_running_in_parallel(bool parallel);

// Looks at the logic around the end of a register chain, at most two gates deep. Both answers
// are false when a plain register stands before the first or behind the last register.
class SUTIL_CONE_INFO {
public:
    explicit SUTIL_CONE_INFO(CDB_SGATE_OTERM* oterm) : m_oterm(oterm) {}
    // The output is Q of the chain's first register.
    bool has_complicated_two_level_fanin() const;
    // The output feeds the data input of the chain's last register, or is judged by its own loads.
    bool has_complicated_two_level_fanout() const;

private:
    CDB_SGATE_OTERM* m_oterm;
};

// Connections

// Gives `to` the driver or constant of `from`, with its invert flag. A null `from` changes nothing.
void sutil_copy_fanin(CDB_SGATE_ITERM* from, CDB_SGATE_ITERM* to);
// Adds an input, unconnected for a null source. The flag has no effect.
CDB_SGATE_ITERM* rtl_insert_comb_fanin(CDB_SGATE_NODE* comb, CDB_SGATE_OTERM* source, bool);
// Moves the inversion of a multiplexer's only load to the multiplexer's data inputs.
void rtl_push_invert_to_inputs(CDB_SGATE_ITERM* iterm);
// The register then stores the complement; its power-up value and clears are the caller's affair.
void sutil_not_gate_push(CDB_SGATE_NODE* dff, CDB_SGATE_NETLIST* netlist);
// Makes every missing control input of a register or latch and ties it to its idle constant.
void sutil_fill_idle_inputs(CDB_SGATE_NODE* node);

// Taking gates out of use

// Disconnects the gate when none of its outputs has a load, then each driver that thereby lost
// its last load, and so on. A register that only holds itself through multiplexers counts as
// without loads. Stops at pins, instances, device cells and preserved registers.
void opt_isolate_orphaned_gates_and_record_dffs(CDB_SGATE_OTERM* oterm, std::vector<CDB_SGATE_NODE*>* dffs);
void sutil_kill_orphaned_gates(CDB_SGATE_OTERM* oterm, CDB_SGATE_NETLIST* netlist, bool);
void opt_mark_orphaned_dffs(std::vector<CDB_SGATE_NODE*>& dffs);

// Register inputs that are no longer of interest. Nothing here keeps a record of them.
void sutil_invalidate_d_iterm_vec_for_llis(CDB_SGATE_NETLIST* netlist, std::vector<CDB_SGATE_ITERM*>& iterms);
void sutil_invalidate_d_iterm_for_llis(CDB_SGATE_ITERM* iterm);

// Names
// A generated name is the base's, "~", the suffix, and a number from the second use on.

void sutil_create_synthesized_name(CDB_SGATE_NODE* gate, CDB_SGATE_NODE* base, const char* suffix);
// For a null base a temporary own name from the suffix alone.
void sutil_create_real_or_temp_name(CDB_SGATE_NODE* gate, HDB_INSTANCE_NAME* base, const char* suffix);
void rtl_synth_op_name(CDB_SGATE_NODE* op, CDB_SGATE_NODE* ram);
// Gives each register a unique instance name below the scope.
void opt_process_bypass_dff_name(HDB_INSTANCE_NAME* scope, const std::string& name,
                                 std::vector<CDB_SGATE_NODE*>& registers, BASEX_ELABORATE_INFO* elab_info,
                                 CMP_FACADE* facade, bool single_hierarchy);
void opt_replace_string_punctuation(std::string* text);  // only letters, digits and "_" stay

// Instances

// A new instance without connections, named after the node, for the caller to add to the netlist.
CDB_SGATE_COMPONENT* rtl_create_component_instance(BASEX_ELABORATE_INFO* elab_info, CMP_FACADE* facade,
                                                   CDB_SGATE_NODE* name_node, CDB_SGATE_COMPONENT_TYPE type,
                                                   bool shared);
void rtl_set_component_int_parameter(CDB_SGATE_COMPONENT* component, BASEX_ELABORATE_INFO* elab_info,
                                     const char* name, int value);
void rtl_set_component_string_parameter(CDB_SGATE_COMPONENT* component, BASEX_ELABORATE_INFO* elab_info,
                                        const char* name, const char* value);

// A constant that leaves a port at its default.
enum RTL_IGNORE_CODE { IGNORE_NOTHING = 0, IGNORE_GND = 1, IGNORE_VCC = 2 };

// Gives a port bit the driver or constant of `from` and returns its terminal. Null, and no terminal,
// when `from` is null, unconnected or the constant to be ignored.
CDB_SGATE_ITERM* rtl_connect_iterm_source_to_component(BASEX_ELABORATE_INFO* elab_info, CDB_SGATE_ITERM* from,
                                                       CDB_SGATE_COMPONENT* component, const char* port,
                                                       int ignore_code, int is_bus, int bit);
// The port bit takes over every load of `old`.
void rtl_component_output_adopt_fanouts(BASEX_ELABORATE_INFO* elab_info, CDB_SGATE_OTERM* old,
                                        CDB_SGATE_COMPONENT* component, const char* port, int is_bus,
                                        int bit);

// Repairs of RAM gates with byte enables. The questions answer for each port, and whether any needs it.
class ALGS_RAM_OPTIMIZER {
public:
    // A port writes all the time, and only its byte enables tell what.
    static bool algs_should_ram_we_be_fixed(CDB_SGATE_SYNCHRONOUS_RAM* ram, bool* port_a, bool* port_b);
    static void algs_create_we_signal_for_ram(CDB_SGATE_NETLIST* netlist, CDB_SGATE_SYNCHRONOUS_RAM* ram,
                                              bool port_a);
    // Neighbouring byte enables are the same signal all along a port: half as many would do.
    static bool algs_should_ram_byte_en_width_be_fixed(CDB_SGATE_SYNCHRONOUS_RAM* ram, DEV_FAMILY_ENUM family,
                                                       bool* port_a, bool* port_b);
    static void algs_re_arrange_be(CDB_SGATE_SYNCHRONOUS_RAM* ram, DB_INPUT_PORT_TYPE port, int data_width,
                                   int byte_enable_width);
};

// Analysis

// Builds the netlist's record of compatible registers anew. The flags have no effect.
void sutil_ssc_build_comp_reg_info(CMP_FACADE* facade, CDB_SGATE_HIERARCHY* hierarchy,
                                   CDB_SGATE_NETLIST* netlist, bool, bool);
void set_critical_clock(CDB_SGATE_OTERM* oterm);
// Adds Q of every register whose clock comes from an output marked as critical.
void sutil_find_critical_oterms_for_crit_clock_assignment(CMP_FACADE* facade, CDB_SGATE_NETLIST* netlist,
                                                          std::set<CDB_SGATE_OTERM*>& oterms, bool);

// Writes the gates as text, one a line.
void rtl_write_sgate_netlist(std::ostream& out, CDB_SGATE_NETLIST* netlist);
// The same into a file of the current directory.
void rtl_dump_sgate_netlist(CDB_SGATE_HIERARCHY* hierarchy, CDB_SGATE_NETLIST* netlist, const char* name);
