/*
 * Checks that sparse per-atom values follow the netlist: a value goes when its atom is deleted,
 * while other atoms keep theirs. Each attribute is tied to the design's utility, through which
 * deletions are announced, so one destroyed earlier must no longer be reached.
 */
#include "fitter/kora/h/amm_atom_attr.h"

#include <gtest/gtest.h>

#include <sstream>

#include "host/samples/atom_design.h"

namespace {

std::string dump(const GEN_ATTR<CDB_ATOM_NODE>& attribute, const CDB_ATOM_NODE* atom) {
    std::ostringstream text;
    attribute.dump(text, atom);
    return text.str();
}

TEST(AMM_ATOM_ATTR_SPARSE, a_deleted_atom_loses_its_value) {
    ATOM_DESIGN design;
    CDB_ATOM_NODE* gone = design.lut("gone", "A", {design.input("a")});
    CDB_ATOM_NODE* kept = design.lut("kept", "A", {design.input("b")});
    AMM_ATOM_ATTR_SPARSE<int> seen("seen", design.utility());
    {
        AMM_ATOM_ATTR_SPARSE<bool> marked("marked", design.utility());
        marked.set(gone, true);
        EXPECT_EQ(dump(marked, gone), "marked : 1\n");
    }  // must not be told of deletions any more

    seen.set(gone, 1);
    seen.set(kept, 1);
    seen.set(kept, 2);
    design.utility()->delete_atom(gone);

    // The odd start value shows that a failed get() leaves its output argument untouched.
    int value = -7;
    EXPECT_FALSE(seen.get(gone, &value));
    EXPECT_EQ(value, -7);
    EXPECT_TRUE(seen.get(kept, &value));
    EXPECT_EQ(value, 2);
    EXPECT_EQ(dump(seen, kept), "seen : 2\n");
    seen.erase(kept);
    EXPECT_EQ(dump(seen, kept), "seen : NA\n");
}

}  // namespace
