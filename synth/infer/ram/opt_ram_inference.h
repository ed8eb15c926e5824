#pragma once

#include <cstdint>
#include <list>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "host/common/acf.h"
#include "host/synth/infer_driver.h"
#include "host/synth/sutil_ram_check.h"
#include "synth/infer/infer_context.h"

class MSG_E;
class OPT_RAM_POTENTIAL_CANDIDATE;

// The RAM inferencer. It makes asynchronous RAM gates synchronous, turns RAM gates and register banks that a
// memory block can stand for into candidates, says why the other gates can't be one, and in the end rebuilds
// those as registers and logic. Each source file has one of these subjects.
class OPT_RAM_INFERENCE : public OPT_RAM_AI {
public:
    OPT_RAM_INFERENCE();
    ~OPT_RAM_INFERENCE() override;

    void find_sync_ram(BASEX_ELABORATE_INFO*, CDB_SGATE_NETLIST*, CMP_FACADE*, CDB_SGATE_HIERARCHY*,
                       RTL_FAMILY_INFO*) override;
    // `messages` must outlive the candidates, and so must the inferencer.
    void infer_ram_blocks(BASEX_ELABORATE_INFO*, CDB_SGATE_NETLIST*, CMP_FACADE*, CDB_SGATE_HIERARCHY*,
                          RTL_FAMILY_INFO*, std::list<MSG_POST*>* messages, bool mux_only) override;
    // False, after an error, when a RAM gate is left.
    bool convert_ram_nodes(BASEX_ELABORATE_INFO*, CDB_SGATE_NETLIST*, CMP_FACADE*, CDB_SGATE_HIERARCHY*,
                           RTL_FAMILY_INFO*, bool skip_device_limit) override;

    // Without a vector, which stays the host's, candidates are converted at once.
    void set_vec_of_block_ram_candidates(std::vector<OPT_RAM_BLOCK_CANDIDATE*>* candidates) override {
        m_block_ram_candidates = candidates;
    }
    void set_is_single_hier_mode(bool on) override { m_is_single_hier_mode = on; }
    // What the host leaves in the list is deleted by the next run, or with the inferencer.
    std::list<MSG_POST*>* get_uninferred_ram_msg_list() override { return &m_uninferred_ram_msg_list; }

    // Memory blocks made from register banks ("rtl") and from RAM gates ("vrfx"); gates rebuilt as logic.
    int get_rtl_ram_blocks_created() override { return m_rtl_ram_blocks_created; }
    int get_vrfx_ram_blocks_created() override { return m_vrfx_ram_blocks_created; }
    int get_vrfx_ram_blocks_converted() override { return m_vrfx_ram_blocks_converted; }
    void reset_numbers_of_ram_blocks_created(int from_ram_gates, int from_registers) override {
        m_vrfx_ram_blocks_created = from_ram_gates;
        m_rtl_ram_blocks_created = from_registers;
    }

private:
    using RAM = OPT_RAM_POTENTIAL_CANDIDATE;
    using MUXES = std::vector<CDB_SGATE_OPERATOR*>;

    void init_ram_inference();
    void delete_uninferred_ram_messages();
    void create_ram_candidate(RAM& ram, bool is_orvdpram);

    // RAM gates
    void try_to_infer_from_sgate_ram(CDB_SGATE_SYNCHRONOUS_RAM* gate);
    std::optional<RTL_UNINFERRED_RAM_REASON> try_port_by_port(CDB_SGATE_SYNCHRONOUS_RAM* gate,
                                                              const RAM& whole);
    bool convert_synchronous_ram_sgate_to_megafunction(RAM& ram);
    bool is_worth_examining(RAM& ram) const;
    bool examine_ports_and_create_candidate(RAM& ram);
    bool check_and_try_conversion_for_non_tdp_ram(RAM& ram);
    bool has_valid_family_mif_combination(const RAM& ram) const;
    bool is_inference_enabled(const RAM& ram) const;
    bool is_size_ok(const RAM& ram) const;
    void require_memory_blocks() const;
    void issue_uninferred_ram_message(CDB_SGATE_SYNCHRONOUS_RAM* gate, RTL_UNINFERRED_RAM_REASON reason);

    // Register banks
    void try_to_infer_from_mux(CDB_SGATE_OPERATOR* mux);
    bool find_ram_block(RAM& ram);
    bool check_bank_and_create_candidate(RAM& ram);
    bool is_mlab_wanted(const RAM& ram) const;
    bool find_ram_slice_from_mux(RAM& ram, CDB_SGATE_OPERATOR* mux);
    void find_more_ram_outputs(RAM& ram);
    void group_muxes_on(const CDB_SGATE_OTERM* select);
    bool is_bank_inference_enabled(CDB_SGATE_OPERATOR* mux) const;
    ACF_ENUM_VALUE_ENUM get_bank_ramstyle(CDB_SGATE_OPERATOR* mux) const;
    ACF_ENUM_VALUE_ENUM get_single_hier_ramstyle(CDB_SGATE_OPERATOR* mux) const;

    // Asynchronous gates
    bool convert_asynchronous_ram_sgate_to_synchronous(CDB_SGATE_ASYNCHRONOUS_RAM* gate);

    // Gates that are left
    bool issue_error_or_warning_based_on_reg_limits(int64_t registers, bool skip_device_limit) const;
    int64_t get_acf_limit_on_registers() const;
    int64_t get_limit_on_registers_based_on_device() const;
    bool convert_ram_sgate_to_nodes(CDB_SGATE_RAM* gate);
    bool issue_unsynthesizable_ram_error(CDB_SGATE_RAM* gate, MSG_E* (*error)(const std::string&)) const;

    const bool m_verbose;
    bool m_is_single_hier_mode = false;
    std::vector<OPT_RAM_BLOCK_CANDIDATE*>* m_block_ram_candidates = nullptr;

    INFER_CONTEXT m_context;  // of the current call

    int m_rtl_ram_blocks_created = 0;
    int m_vrfx_ram_blocks_created = 0;
    int m_vrfx_ram_blocks_converted = 0;
    std::list<MSG_POST*> m_uninferred_ram_msg_list;
    std::unordered_map<std::string, std::string> m_single_hier_ramstyles;  // by name of a register

    // Of the current run of infer_ram_blocks. The last three keep it linear where memories share an address.
    std::unordered_set<const CDB_SGATE_OPERATOR*> m_visited_muxes;
    std::list<MUXES> m_mux_groups;
    std::unordered_map<const CDB_SGATE_OPERATOR*, const MUXES*> m_group_of_mux;  // slices that may join it
    std::unordered_map<const CDB_SGATE_OTERM*, bool> m_feeds_a_gate_twice;
};

OPT_RAM_AI* infer_create_ram_inferencer();  // the caller owns it
// Posts the messages under one summary. The list stays as it is.
void opt_report_uninferred_rams(std::list<MSG_POST*>& messages);
