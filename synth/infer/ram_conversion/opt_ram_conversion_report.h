#pragma once

#include "synth/infer/infer_megafunction.h"
#include "synth/infer/ram_conversion/opt_ram_pass_through.h"

class OPT_RAM_CONTENTS;

// Tells the user, and a tool for formal verification, what the conversion of one RAM did and changed.
class OPT_RAM_CONVERSION_REPORT {
public:
    OPT_RAM_CONVERSION_REPORT(const OPT_RAM_CANDIDATE& ram, const INFER_MEGAFUNCTION& megafunction)
        : m_ram(ram), m_megafunction(megafunction), m_instance(megafunction.get()) {}

    // Posted at once.
    void issue_powerup_warning_orvsyncram(const OPT_RAM_CONTENTS& contents) const;  // if there is a reason
    void issue_no_bypass_mux_message() const;
    // Also names and lists the registers of an `orvsyncram`.
    void issue_bypass_mux_warning(const std::vector<OPT_RAM_BYPASS_REGISTER>& registers) const;
    void issue_any_applicable_changed_functionality_warning() const;
    // Also makes the entity around the instance a black box.
    void issue_formal_verification_warning() const;

    // Appended to the host's list, with the instance's parameters.
    void add_to_infer_msg_list() const;

private:
    void post_about_instance(MSG_W* (*make)(const std::string&)) const;
    void issue_changed_functionality_warning() const;
    void issue_warning_address_reg_init(CDB_SGATE_NODE* reg) const;
    void process_bypass_dff_name(const std::vector<OPT_RAM_BYPASS_REGISTER>& registers) const;
    void add_pass_through_hint(const std::vector<OPT_RAM_BYPASS_REGISTER>& registers) const;
    void update_pass_through_logic_report(const std::vector<OPT_RAM_BYPASS_REGISTER>& registers) const;
    void make_black_box(HDB_INSTANCE_NAME* entity) const;
    std::string get_message_name(const CDB_SGATE_NODE* node) const;
    std::string get_path(const HDB_INSTANCE_NAME* name) const;

    const OPT_RAM_CANDIDATE& m_ram;
    const INFER_MEGAFUNCTION& m_megafunction;
    CDB_SGATE_COMPONENT* m_instance;
};
