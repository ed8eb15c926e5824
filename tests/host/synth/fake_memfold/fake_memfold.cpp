/*
 * Three inferencers and the free functions around them check how their caller passes on two
 * things: a vector of candidates and a heap map of slacks. infer_rom() fills both. The map then
 * has to leave the ROM object and reach the shift register object along with its value, while the
 * vector goes through the functions that decide and convert. The main steps post their name, or
 * another text when their input is not as expected, so order and handover can be read from the
 * messages. Two settings, both off by default, make convert_ram_nodes() post an error or return
 * false.
 */
#include "host/common/cfg.h"
#include "host/common/msg.h"
#include "host/synth/infer_driver.h"
#include "host/synth/ssc_timing.h"

// Stands in for the library that the driver loads. Finds one ROM, tells in messages what is called,
// and deletes what it owns, so that a leak or a second deletion shows.

class OPT_RAM_BLOCK_CANDIDATE {};
class HDB_INSTANCE_NAME;

namespace {

using CANDIDATES = std::vector<OPT_RAM_BLOCK_CANDIDATE*>;
using MESSAGES = std::list<MSG_POST*>;
using SLACKS = std::map<CDB_SGATE_ITERM*, SSC_ITERM_TIMING_INFO>;

MSG_I* make_message(const char* text) {
    MSG_I* message = new MSG_I(nullptr);
    message->fill_args("%1!s!/FAKE", text);
    return message;
}

// The message is freed right after post(), so this is not for messages that a list keeps.
void tell(const char* text) {
    const std::unique_ptr<MSG_I> message(make_message(text));
    message->post();
}

class FAKE_RAM : public OPT_RAM_AI {
public:
    ~FAKE_RAM() override {
        // Whoever takes the refused messages must also empty the list before this object goes.
        if (!m_refused.empty()) tell("refused RAMs were left behind");
    }
    void infer_ram_blocks(BASEX_ELABORATE_INFO*, CDB_SGATE_NETLIST*, CMP_FACADE*, CDB_SGATE_HIERARCHY*,
                          RTL_FAMILY_INFO*, MESSAGES*, bool) override {
        tell("infer_ram_blocks");
        m_refused.push_back(make_message("refused RAM"));
    }
    bool convert_ram_nodes(BASEX_ELABORATE_INFO*, CDB_SGATE_NETLIST*, CMP_FACADE*, CDB_SGATE_HIERARCHY*,
                           RTL_FAMILY_INFO*, bool) override {
        tell("convert_ram_nodes");
        // A posted error doesn't change the return value, so the caller has to notice the error by
        // another way than the result.
        if (cfg_is_on("fake_memfold_posts_error", false)) MSG_E(nullptr).post();
        return !cfg_is_on("fake_memfold_leaves_ram", false);
    }
    void find_sync_ram(BASEX_ELABORATE_INFO*, CDB_SGATE_NETLIST*, CMP_FACADE*, CDB_SGATE_HIERARCHY*,
                       RTL_FAMILY_INFO*) override {
        tell("find_sync_ram");
    }
    void reset_numbers_of_ram_blocks_created(int, int) override {}
    int get_rtl_ram_blocks_created() override { return 0; }
    int get_vrfx_ram_blocks_created() override { return 0; }
    int get_vrfx_ram_blocks_converted() override { return 0; }
    void set_is_single_hier_mode(bool) override {}
    void set_vec_of_block_ram_candidates(CANDIDATES*) override {}
    // This is the member itself, not a copy: clearing it through the pointer is what keeps the
    // destructor quiet.
    MESSAGES* get_uninferred_ram_msg_list() override { return &m_refused; }

private:
    MESSAGES m_refused;
};

class FAKE_ROM : public OPT_ROM_AI {
public:
    void infer_rom(BASEX_ELABORATE_INFO*, CDB_SGATE_NETLIST*, CMP_FACADE*, CDB_SGATE_HIERARCHY*,
                   RTL_FAMILY_INFO*, MESSAGES* messages) override {
        tell("infer_rom");
        // set_vec_of_block_ram_candidates() must have been called before, since m_candidates
        // starts as null.
        m_candidates->push_back(new OPT_RAM_BLOCK_CANDIDATE);
        // This class doesn't delete the map. The caller fetches it with get_timing_info() and then
        // has to clear the pointer here with set_timing_info().
        m_slacks = new SLACKS;
        messages->push_back(make_message("inferred ROM"));
    }
    void convert_uninferred_rom(BASEX_ELABORATE_INFO*, CDB_SGATE_NETLIST*, CMP_FACADE*, CDB_SGATE_HIERARCHY*,
                                RTL_FAMILY_INFO*) override {
        // A map that is still held here was not taken away after infer_rom(), so two objects could
        // delete it.
        tell(m_slacks ? "two owners of the slacks" : "convert_uninferred_rom");
    }
    void reset_number_rom_blocks_created(int) override {}
    int get_rom_blocks_created() const override { return 0; }
    void set_vec_of_block_ram_candidates(CANDIDATES* candidates) override { m_candidates = candidates; }
    void set_timing_info(SLACKS* slacks, int) override { m_slacks = slacks; }
    // recognize_shift_registers() looks for the same 7, which shows that the value travelled with
    // the map.
    SLACKS* get_timing_info(int* value) const override {
        *value = 7;
        return m_slacks;
    }

private:
    CANDIDATES* m_candidates = nullptr;
    SLACKS* m_slacks = nullptr;
};

class FAKE_SHIFT_REG : public OPT_SHIFT_REG_AI {
public:
    void recognize_shift_registers(BASEX_ELABORATE_INFO*, CDB_SGATE_NETLIST*, CMP_FACADE*,
                                   CDB_SGATE_HIERARCHY*, RTL_FAMILY_INFO*, MESSAGES*, bool, bool) override {
        tell(m_slacks && m_value == 7 ? "recognize_shift_registers" : "no slacks were handed on");
        // The map that came in ends here and a new one takes its place. The caller must fetch the
        // pointer again, as the old one dangles.
        delete m_slacks;
        m_slacks = new SLACKS;
    }
    int get_shift_registers_created() const override { return 0; }
    void reset_number_of_created_sh_regs(int) override {}
    void set_vec_of_block_ram_candidates(CANDIDATES*) override {}
    void set_timing_info(SLACKS* slacks, int value) override {
        m_slacks = slacks;
        m_value = value;
    }
    SLACKS* get_timing_info(int* value) const override {
        *value = m_value;
        return m_slacks;
    }

private:
    SLACKS* m_slacks = nullptr;
    int m_value = 0;
};

}  // namespace

OPT_RAM_AI* infer_create_ram_inferencer() {
    return new FAKE_RAM;
}
OPT_ROM_AI* infer_create_rom_inferencer() {
    return new FAKE_ROM;
}
OPT_SHIFT_REG_AI* infer_create_shift_reg_inferencer() {
    return new FAKE_SHIFT_REG;
}

void opt_decide_candidates_to_infer_resource_aware(CANDIDATES& candidates, CDB_SGATE_NETLIST*,
                                                   RTL_FAMILY_INFO*, CMP_FACADE*,
                                                   std::list<CDB_SGATE_HIERARCHY*>*, bool, HDB_INSTANCE_NAME*,
                                                   CDB_SGATE_HIERARCHY*) {
    // infer_rom() adds one candidate per call, so one run leaves a size of 1.
    tell(candidates.size() == 1 ? "decide" : "no candidate came");
}

void opt_convert_candidates(CANDIDATES& candidates) {
    tell("convert");
    // The reference to the pointer lets the null reach the vector itself. The size stays, and a
    // later delete of the entries does nothing.
    for (OPT_RAM_BLOCK_CANDIDATE*& candidate : candidates) {
        delete candidate;
        candidate = nullptr;
    }
}

void opt_report_uninferred_rams(MESSAGES& messages) {
    // Posting neither frees the messages nor empties the list; both remain with the caller.
    for (const MSG_POST* message : messages) message->post();
}
