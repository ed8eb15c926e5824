#pragma once

#include <list>
#include <map>
#include <string>
#include <vector>

class BASEX_ELABORATE_INFO;
class CDB_SGATE_HIERARCHY;
class CDB_SGATE_ITERM;
class CDB_SGATE_NETLIST;
class CMP_FACADE;
class MSG_POST;
class OPT_RAM_BLOCK_CANDIDATE;
struct RTL_FAMILY_INFO;
struct SSC_ITERM_TIMING_INFO;

// The three inferencers of `libmemfold`, made by its factories and deleted by the driver. The
// library implements them in this order of slots.

// Finds RAMs, and rebuilds as logic what no memory block can take.
class OPT_RAM_AI {
public:
    virtual ~OPT_RAM_AI() = default;

    virtual void infer_ram_blocks(BASEX_ELABORATE_INFO*, CDB_SGATE_NETLIST*, CMP_FACADE*,
                                  CDB_SGATE_HIERARCHY*, RTL_FAMILY_INFO*, std::list<MSG_POST*>* messages,
                                  bool mux_only) = 0;
    virtual bool convert_ram_nodes(BASEX_ELABORATE_INFO*, CDB_SGATE_NETLIST*, CMP_FACADE*,
                                   CDB_SGATE_HIERARCHY*, RTL_FAMILY_INFO*, bool skip_device_limit) = 0;
    virtual void find_sync_ram(BASEX_ELABORATE_INFO*, CDB_SGATE_NETLIST*, CMP_FACADE*, CDB_SGATE_HIERARCHY*,
                               RTL_FAMILY_INFO*) = 0;

    virtual void reset_numbers_of_ram_blocks_created(int from_ram_gates, int from_registers) = 0;
    virtual int get_rtl_ram_blocks_created() = 0;
    virtual int get_vrfx_ram_blocks_created() = 0;
    virtual int get_vrfx_ram_blocks_converted() = 0;
    virtual void set_is_single_hier_mode(bool) = 0;
    virtual void set_vec_of_block_ram_candidates(std::vector<OPT_RAM_BLOCK_CANDIDATE*>*) = 0;
    virtual std::list<MSG_POST*>* get_uninferred_ram_msg_list() = 0;
};

// Finds ROMs. Its timing map belongs to whoever takes it with `get_timing_info`.
class OPT_ROM_AI {
public:
    virtual ~OPT_ROM_AI() = default;

    virtual void infer_rom(BASEX_ELABORATE_INFO*, CDB_SGATE_NETLIST*, CMP_FACADE*, CDB_SGATE_HIERARCHY*,
                           RTL_FAMILY_INFO*, std::list<MSG_POST*>* messages) = 0;
    virtual void convert_uninferred_rom(BASEX_ELABORATE_INFO*, CDB_SGATE_NETLIST*, CMP_FACADE*,
                                        CDB_SGATE_HIERARCHY*, RTL_FAMILY_INFO*) = 0;

    virtual void reset_number_rom_blocks_created(int) = 0;
    virtual int get_rom_blocks_created() const = 0;
    virtual void set_vec_of_block_ram_candidates(std::vector<OPT_RAM_BLOCK_CANDIDATE*>*) = 0;
    virtual void set_timing_info(std::map<CDB_SGATE_ITERM*, SSC_ITERM_TIMING_INFO>*, int value) = 0;
    virtual std::map<CDB_SGATE_ITERM*, SSC_ITERM_TIMING_INFO>* get_timing_info(int* value) const = 0;
};

// Finds shift registers. May delete the timing map that it is given and keep a new one.
class OPT_SHIFT_REG_AI {
public:
    virtual ~OPT_SHIFT_REG_AI() = default;

    virtual void recognize_shift_registers(BASEX_ELABORATE_INFO*, CDB_SGATE_NETLIST*, CMP_FACADE*,
                                           CDB_SGATE_HIERARCHY*, RTL_FAMILY_INFO*,
                                           std::list<MSG_POST*>* messages, bool honour_critical_clock,
                                           bool no_timing) = 0;

    virtual int get_shift_registers_created() const = 0;
    virtual void reset_number_of_created_sh_regs(int) = 0;
    virtual void set_vec_of_block_ram_candidates(std::vector<OPT_RAM_BLOCK_CANDIDATE*>*) = 0;
    virtual void set_timing_info(std::map<CDB_SGATE_ITERM*, SSC_ITERM_TIMING_INFO>*, int value) = 0;
    virtual std::map<CDB_SGATE_ITERM*, SSC_ITERM_TIMING_INFO>* get_timing_info(int* value) const = 0;
};

// The loaded `libmemfold`, one a process. Fill the settings store first: the library reads it
// while it is being loaded. Close it last.
class SYNTH_INFER_LIB {
public:
    // False, with the loader's words in `error`, when the file can't be loaded or lacks a function.
    static bool open(const std::string& path, std::string* error = nullptr);
    static void close();
};

// Turns the memories of one hierarchy block into megafunction instances and posts what was found.
// False when synthesis has failed: an error was posted, say of a missing memory file, or a RAM is left that
// neither a memory block nor logic can take.
bool synth_infer_memories(BASEX_ELABORATE_INFO*, CDB_SGATE_NETLIST*, CMP_FACADE*, CDB_SGATE_HIERARCHY*,
                          RTL_FAMILY_INFO*);

// A flow that synthesises parts of a design by other means; not in this host.
bool sutil_in_hybrid_flow();
