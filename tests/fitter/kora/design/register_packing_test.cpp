/*
 * Puts the flip-flops of a generated sample, one at a time, into slots 1, 2, 4 and 5 of their own
 * ALE and asks both the timing session and the ALE whether the data pin is packed there. The
 * answers must agree on both device families. Each register is put back in its home slot before
 * the next one is visited.
 */
#include <gtest/gtest.h>

#include "host/fitter/fitter_labmgr.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "tests/fitter/kora/support/kora_session.h"

namespace {

class REGISTER_PACKING : public testing::TestWithParam<DEV_FAMILY_ENUM> {};
INSTANTIATE_TEST_SUITE_P(BOTH_GROUPS, REGISTER_PACKING, testing::Values(DEV_FAMILY_ZANDOR, DEV_FAMILY_KELVO));

// The engine estimates delays by its own test, and the host writes them by the checker's. Where the two
// disagree, good changes would be undone.
TEST_P(REGISTER_PACKING, is_the_same_for_engine_and_lab_checker) {
    ATOM_DESIGN design(GetParam());
    make_atom_sample(design, 3000, 1);
    design.begin_stage(KORA_POST_QUENCH);
    const KORA_SESSION session(KORA_POST_QUENCH);
    FITTER_LABMGR* labs = design.fitter()->get_lab_mgr();
    int packed = 0, unpacked = 0;
    for (CDB_ATOM_NODE* atom : design.netlist()->nodes(CDB_TRAVERSE::FLAT)) {
        if (!atom->is_ff()) continue;
        int ale, home;
        const int lab = labs->get_atom_lab(atom, &ale, &home);
        CDB_ATOM_ITERM* data = atom->get_input_term_by_type(DB_DATAIN);
        for (const int frag : {1, 2, 4, 5}) {
            // An occupied slot is skipped unless it is the register's own, so no other cell is
            // overwritten.
            if (frag != home && labs->get_lab_slots(lab)[ale * LBLK_FRAGS_PER_ALE + frag]) continue;
            labs->add_atom_to_slot(atom, lab, ale, frag);
            const bool is_packed =
                LBLK_ALE(&labs->get_lab_slots(lab)[ale * LBLK_FRAGS_PER_ALE]).is_dedicated(data);
            ASSERT_EQ(session.timing()->is_regpack_connection(data, true), is_packed)
                << atom->get_string_hpath() << " at " << frag;
            ++(is_packed ? packed : unpacked);
        }
        labs->add_atom_to_slot(atom, lab, ale, home);
    }
    // Both answers must be frequent, or the comparison could pass with just one of them.
    EXPECT_GT(packed, 500);
    EXPECT_GT(unpacked, 500);
}

}  // namespace
