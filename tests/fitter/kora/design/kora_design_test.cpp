/*
 * Checks the life of the single KORA_DESIGN view: Init dies without a begun stage, Delete may come
 * without an Init, and a view stays until it is deleted.
 */
#include <gtest/gtest.h>

#include "host/samples/atom_design.h"
#include "tests/fitter/kora/support/kora_session.h"

namespace {

TEST(KORA_DESIGN, one_view_for_a_call) {
    EXPECT_DEATH(KORA_DESIGN::Init(KORA_POST_QUENCH), "m_vpr_facade != NULL && m_fitcc_env != NULL");
    ATOM_DESIGN d;
    d.output("y", d.lut("f", "A", {d.input("x")}));
    d.begin_stage(KORA_POST_APL_BLE);
    KORA_DESIGN::Delete();  // none to delete
    KORA_DESIGN::Init(KORA_POST_APL_BLE);
    const KORA_DESIGN* view = KORA_DESIGN::Get();
    // A view exists, so this strategy is dropped.
    KORA_DESIGN::Init(KORA_POST_QUENCH);
    EXPECT_EQ(KORA_DESIGN::Get(), view);
    EXPECT_EQ(view->m_strategy, KORA_POST_APL_BLE);
    KORA_DESIGN::Delete();
    EXPECT_EQ(KORA_DESIGN::Get(), nullptr);
}

}  // namespace
