/*
 * Checks the helpers that turn loads and constraints into geometry: locations, centers, bounding
 * boxes and region polygons. A load may be a cell or the boundary of a box, which is located by
 * the cells behind it, and the helpers differ in what they do with a load that has no placement.
 */
#include "fitter/kora/dup/kora_dup_util.h"

#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_design.h"
#include "host/fitter/fitcc_env.h"
#include "tests/fitter/kora/support/kora_pass_fixture.h"

namespace {

using DupUtil = KORA_PASS_FIXTURE;

TEST_F(DupUtil, ALoadOnABoundaryStandsAmidThoseBehindIt) {
    CDB_ATOM_NODE* ff = source({1, 1});
    d->enter("box");
    sink({2, 3}, ff);
    sink({4, 9}, ff);
    d->leave();
    CDB_ATOM_NODE* unplaced = sink({30, 30}, ff);
    sink({11, 20}, ff);
    begin();
    unplaced->set_placement(-1, 5);
    std::vector<CDB_ATOM_ITERM*> loads;
    KORA_DESIGN::get_local_loads(ff->get_single_oterm(), loads);

    float x = 0, y = 0;
    EXPECT_TRUE(KORA_DUP_UTIL::get_iterm_loc(loads[0], x, y));
    EXPECT_EQ(std::pair(x, y), std::pair(3.f, 6.f));
    EXPECT_FALSE(KORA_DUP_UTIL::get_iterm_loc(loads[1], x, y));
    // The boundary counts as one point although two cells are behind it: (3 + 11) / 2 = 7 and (6 +
    // 20) / 2 = 13.
    KORA_DUP_UTIL::get_center_of_mass({loads[0], loads[2]}, x, y);
    EXPECT_EQ(std::pair(x, y), std::pair(7.f, 13.f));
    // The center needs a location for every load, and the list now includes the unplaced one.
    EXPECT_DEATH(KORA_DUP_UTIL::get_center_of_mass(loads, x, y), "");

    KORA_BBOX box;
    // Fails at the unplaced load, with only the boundary's point in the box by then.
    EXPECT_FALSE(KORA_DUP_UTIL::get_fanout_bbox(ff->get_single_oterm(), box));
    EXPECT_EQ(box.num_points(), 1);
    // This one leaves the unplaced load out and spans (3, 6) to (11, 20).
    EXPECT_EQ(KORA_DUP_UTIL::get_load_bbox(loads).half_perim(), 8 + 14);
}

TEST_F(DupUtil, BehindABoundaryTheSlotCountsBeforeThePlacement) {
    CDB_ATOM_NODE* ff = source({1, 1});
    d->enter("box");
    CDB_ATOM_NODE* load = sink({20, 20}, ff);
    d->leave();
    begin();
    const POINT slot{21, 22};
    // The slot and the placement set below disagree on purpose, to show which one is used.
    KORA_DESIGN::Get()->m_place_info->place(load, slot.x, slot.y, 1);
    load->set_placement(50, 50);
    float x = 0, y = 0;
    EXPECT_TRUE(
        KORA_DUP_UTIL::get_hier_loc(ff->get_single_oterm()->get_first_fanout(CDB_TRAVERSE::LOCAL), x, y));
    EXPECT_EQ((POINT{int(x), int(y)}), slot);
}

TEST_F(DupUtil, OnlyAFixedRegionOfSeveralShapesIsAPolygon) {
    const ATOMS cells = sinks({2, 2}, source({1, 1}), 4);
    begin();
    const KTL::BBOX_2D<int> shape{1, 1, 5, 5};
    FMAIN_SNIPA_REGION_LIST* regions = FITCC_ENV::s_env->get_snipa_region_list();
    regions->add_region(0, {shape, shape}, /*floating=*/false);
    regions->add_region(1, {shape, shape}, /*floating=*/true);
    regions->add_region(2, {shape}, /*floating=*/false);
    // Cell i gets region i, and the fourth cell stays without a constraint.
    for (int id = 0; id < 3; ++id) {
        FITCC_ENV::s_env->get_design()->add_atom_location_constraint(
            cells[id]->get_id(), {FMAIN_FLOATING_CONSTRAINT(id), FMAIN_REGION_LOCK}, FMAIN_REGION_LOCK);
    }
    EXPECT_EQ(KORA_DUP_UTIL::get_region_polygon(cells[0]), &regions->get_xr(0)->get_shapes());
    for (int i = 1; i < 4; ++i) EXPECT_EQ(KORA_DUP_UTIL::get_region_polygon(cells[i]), nullptr) << i;
}

}  // namespace
