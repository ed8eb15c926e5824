#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <optional>

#include "fitter/kora/h/kora_algorithm_base.h"
#include "fitter/kora/h/kora_grid_point.h"
#include "host/fitter/fitter_placement_check.h"
#include "host/samples/atom_design.h"
#include "host/simulate/atom_simulator.h"
#include "tests/fitter/kora/support/debug_lines.h"
#include "tests/fitter/kora/support/kora_session.h"
#include "tests/fitter/kora/support/print_point.h"
#include "tests/scratch_folder.h"

// For the passes that work on a whole design: builds one by hand on a grid of 60 by 60, runs a pass, and
// judges the result. Files land in a scratch folder. A wire takes 300 ps, plus 40 a column and 50 a row.
class KORA_PASS_FIXTURE : public testing::Test {
protected:
    using POINT = KORA_GRID_POINT;
    using ATOMS = std::vector<CDB_ATOM_NODE*>;

    KORA_PASS_FIXTURE();
    ~KORA_PASS_FIXTURE() override;

    void new_design(DEV_FAMILY_ENUM family = DEV_FAMILY_ZANDOR, int period = 1000);  // has only its clock
    void new_sample(int atoms, unsigned seed);
    static void set(const char* key, const std::string& value) { cfg_set_value(key, value.c_str()); }

    // Cells at points. Only paths between registers are timed.
    CDB_ATOM_NODE* at(POINT point, CDB_ATOM_NODE* atom);
    CDB_ATOM_NODE* reg(POINT point, ATOM_SIGNAL data);
    CDB_ATOM_NODE* inverter(POINT point, ATOM_SIGNAL data);
    CDB_ATOM_NODE* source(POINT point);                  // a register behind a pin; it may not be moved
    CDB_ATOM_NODE* sink(POINT point, ATOM_SIGNAL data);  // the same before a pin
    ATOMS sinks(POINT point, ATOM_SIGNAL data, int count);

    void begin(KORA_STRATEGY_TYPE stage = KORA_POST_APL_BLE);
    void forbid(CDB_ATOM_NODE* atom, e_AMM_ATOM_MOD_OPS op = AMM_OP_MOVE, int reason = 1);  // after begin
    void begin_with_clock_from(CDB_ATOM_NODE* ff);

    // Answers how many ps the worst slack gained. Fails the test when the circuit computes something else,
    // the placement is broken, or the engine's timing is not what the host finds anew.
    int gain_of(const std::function<void()>& pass);
    template <typename ALGORITHM>
    int run() {
        return gain_of([] { EXPECT_EQ(ALGORITHM(nullptr, KORA_ALL_DOMAINS).Run(), 1); });
    }

    static POINT where(const CDB_ATOM_NODE* atom) { return kora_get_placement(atom).value_or(POINT{-1, -1}); }
    static CDB_ATOM_NODE* driver_of(const CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port = DB_DATAIN);
    int count(bool (CDB_ATOM_NODE::*is_kind)() const = &CDB_ATOM_NODE::is_ff);

    SCRATCH_FOLDER folder;
    std::unique_ptr<ATOM_DESIGN> d;
    CDB_ATOM_NODE* clk = nullptr;

private:
    void make_empty_design(DEV_FAMILY_ENUM family);
    std::string next_name(const char* base) { return base + std::to_string(m_names++); }

    std::filesystem::path m_old_folder = std::filesystem::current_path();
    std::optional<KORA_SESSION> m_session;  // goes before the design
    std::optional<FITTER_PLACEMENT_CHECK> m_placement;
    ATOMS m_fixed;
    int m_names = 0;
};
