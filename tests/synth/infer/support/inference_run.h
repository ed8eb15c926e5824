#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "host/common/acf.h"
#include "host/samples/gate_design.h"
#include "host/simulate/gate_simulator.h"
#include "host/synth/infer_driver.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/opt_ram_block_candidate.h"
#include "tests/posted_messages.h"

// Takes a design through ROM and shift-register inference step by step, as a host does, and keeps what is said.
// Build the design before the first step, which remembers how it behaves.
class INFERENCE_RUN {
public:
    explicit INFERENCE_RUN(GATE_DESIGN& design);
    ~INFERENCE_RUN();

    void set_option(const std::string& name, ACF_VARIABLE_TYPE_ENUM option,
                    int value);  // "" for the top level
    INFER_CONTEXT get_context();

    void find_roms();
    void find_shift_registers();
    void choose();
    void convert();  // also turns ROM gates that are left into logic, sweeps, and posts the infos

    // From the design as it was; "" for none.
    std::string find_difference(int cycles = 1600, int settling_cycles = 0);
    GATE_BLOCKS get_instances() const;
    // For each instance the values of those parameters, with blanks between; "-" for one that it lacks.
    std::vector<std::string> get_values(const std::vector<std::string>& parameters) const;
    int count_gates(CDB_SGATE_TYPE type) const;
    int count_said(const std::string& text) const;  // messages and debug lines that hold it

    RTL_FAMILY_INFO family;  // a copy, for the test to change
    OPT_CANDIDATES candidates;
    const std::unique_ptr<OPT_ROM_AI> roms;
    const std::unique_ptr<OPT_SHIFT_REG_AI> shift_registers;
    POSTED_MESSAGES said;

private:
    void remember_design();

    GATE_DESIGN& m_design;
    std::list<MSG_POST*> m_messages;
    std::optional<GATE_SIMULATOR> m_before;
};
