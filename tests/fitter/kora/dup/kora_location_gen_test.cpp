/*
 * Checks the order and the limits of two walks over places for an atom: KORA_CLUSTER_GEN lists
 * LABs, for one atom or for a pair, and KORA_LOC_GEN lists grid points for a driver and a load.
 * Two helpers drain a generator through next_loc into a list of points, which the tests compare
 * with lists worked out by hand or by brute force. Cells, regions and frozen LABs are set up
 * before begin(); constraints written straight into the design come after it.
 */
#include <gmock/gmock.h>

#include "fitter/kora/dup/kora_cluster_gen.h"
#include "fitter/kora/dup/kora_loc_gen.h"
#include "host/fitter/fitcc_design.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/snapbuild_op.h"
#include "tests/fitter/kora/support/kora_lab_scene.h"
#include "tests/restart_with_settings.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using POINT = KORA_GRID_POINT;
constexpr POINT HERE{10, 10};

std::vector<POINT> get_lab_points(CDB_ATOM_NODE* atom, CDB_ATOM_NODE* partner = nullptr) {
    std::vector<POINT> points;
    KORA_CLUSTER_GEN gen(atom, partner);
    POINT point;
    for (int lab = -1; gen.next_loc(&point.x, &point.y, &lab);) points.push_back(point);
    return points;
}

std::vector<POINT> get_grid_points(CDB_ATOM_NODE* driver, CDB_ATOM_NODE* load) {
    std::vector<POINT> points;
    KORA_LOC_GEN gen(driver->get_own_oterm(), data_input(load));
    for (POINT point; gen.next_loc(&point.x, &point.y);) points.push_back(point);
    return points;
}

void constrain(const CDB_ATOM_NODE* atom, const FMAIN_LOCATION_CONSTRAINT& constraint, int source) {
    FITCC_ENV::s_env->get_design()->add_atom_location_constraint(int(atom->get_id()), constraint, source);
}

}  // namespace

TEST(ClusterGen, ListsTheLabsWithinTheRadiusNearestFirst) {
    for (const int side : {40, 130}) {
        KORA_LAB_SCENE s;
        s.d.set_grid(side, side);
        CDB_ATOM_NODE* ff = s.ff({7, 5});
        s.begin();
        std::vector<POINT> expected;
        for (int lab = 0; lab < s.labs()->num_labs(); ++lab) {
            POINT point;
            KORA_DESIGN::Get()->get_lab_location(lab, &point.x, &point.y);
            const int distance = point.distance_to({7, 5});
            if (distance > 0 && distance <= 50) expected.push_back(point);
        }
        // Stable, so that LABs at equal distance stay in the order of their numbers, as the
        // generator must list them. The atom's own LAB, at distance 0, was left out above.
        std::ranges::stable_sort(expected, {}, [](POINT point) { return point.distance_to({7, 5}); });
        EXPECT_EQ(get_lab_points(ff), expected) << side;
    }
}

TEST(ClusterGen, RoundsTheLabsThatFollowTheirAtomsAndFindsAllOfOnePoint) {
    KORA_LAB_SCENE s;
    CDB_ATOM_NODE* ff = s.ff(HERE);
    const std::pair<CDB_ATOM_NODE*, float> strays[] = {{s.ff({20, 20}), 10.5f}, {s.ff({20, 21}), 10.25f}};
    s.d.begin_stage(KORA_POST_QUENCH);
    // 10.5 rounds to column 11 and 10.25 to column 10. The second LAB then shares the point of
    // ff's own but is a different LAB, so HERE is listed first. The places change between
    // begin_stage and the session, which is why begin() isn't used.
    for (const auto& [atom, x] : strays) atom->set_placement(x, 10);
    const KORA_SESSION session(KORA_POST_CLUSTER);
    session.design()->load_clusters(KORA_POST_CLUSTER);
    const std::vector<POINT> points = get_lab_points(ff);
    EXPECT_THAT(std::vector(points.begin(), points.begin() + 3),
                ElementsAre(HERE, POINT{11, 10}, POINT{9, 10}));
}

TEST(ClusterGen, PassesOverLabsThatAreClosedToTheAtom) {
    KORA_LAB_SCENE s;
    CDB_ATOM_NODE* free = s.ff(HERE);
    CDB_ATOM_NODE* confined = s.ff(HERE);
    s.d.confine({confined}, 9, 9, 11, 10);
    s.d.confine({s.ff({11, 10})}, 1, 1, 20, 20);
    s.d.freeze_lab_of(s.ff({10, 9}));
    s.d.put(s.d.lutram("memory", s.clock, s.pins(0, 1)[0], s.pins(1, 2), s.pins(3, 2)), 9, 10, 6);
    s.begin();
    const std::vector<POINT> points = get_lab_points(free);
    EXPECT_THAT(std::vector(points.begin(), points.begin() + 2), ElementsAre(POINT{10, 11}, POINT{11, 10}));
    // Of the six points in the region, HERE is home, (10,9) is frozen, (9,10) holds the memory and
    // (11,10) a register with another region. A pair of which only one half is confined gets no
    // LAB, not even the two left here.
    EXPECT_THAT(get_lab_points(confined), ElementsAre(POINT{9, 9}, POINT{11, 9}));
    EXPECT_THAT(get_lab_points(free, confined), IsEmpty());
}

TEST(ClusterGen, KeepsWithinTheBoxesAndRectanglesOfBothAtoms) {
    KORA_LAB_SCENE s;
    CDB_ATOM_NODE* lut = s.lut(HERE, s.pins(0, 1));
    CDB_ATOM_NODE* ff = s.packed_ff(lut);
    s.begin();
    FITCC_ENV::s_env->get_snipa_region_list()->add_region(0, {{10, 10, 13, 10}, {10, 11, 10, 13}}, false);
    for (auto* atom : {lut, ff})
        constrain(atom, {FMAIN_FLOATING_CONSTRAINT(0), FMAIN_REGION_LOCK}, FMAIN_REGION_LOCK);
    constrain(lut, {FMAIN_LOCKED_CONSTRAINT(0, 0, 11, 20), FMAIN_IN_FORCE}, FMAIN_IN_FORCE);
    constrain(ff, {FMAIN_LOCKED_CONSTRAINT(0, 0, 20, 12), FMAIN_IN_FORCE}, FMAIN_IN_FORCE);
    // The rectangles form an L of row 10 and column 10. The LUT's box ends at column 11, which
    // cuts off (12,10) and (13,10); the register's ends at row 12, which cuts off (10,13). HERE is
    // home.
    EXPECT_THAT(get_lab_points(ff, lut), ElementsAre(POINT{10, 11}, POINT{11, 10}, POINT{10, 12}));
}

TEST(ClusterGen, AfterRoutingMindsPulseWidths) {
    constexpr int NONE = TDC_PULSE_WIDTH_NONE, WIDE = TDC_PULSE_WIDTH_WIDE,
                  EXTRA = TDC_PULSE_WIDTH_EXTRA_WIDE;
    const struct {
        int own;
        std::vector<int> widths;  // in the target; the first has the atom's clock and enable
        bool has_other_clear;
        bool fits;
    } cases[] = {
        {WIDE, {WIDE, WIDE}, false, true},
        {WIDE, {NONE}, false, false},
        {WIDE, {WIDE, WIDE, WIDE}, false, false},
        {WIDE, {WIDE, EXTRA}, false, true},
        {EXTRA, {EXTRA, EXTRA}, false, false},
        {EXTRA, {EXTRA, WIDE, WIDE}, false, false},
        {WIDE, {WIDE, NONE}, true, true},
        {WIDE, {WIDE, WIDE}, true, false},
        {EXTRA, {EXTRA}, true, false},
    };
    for (const bool is_routed : {true, false}) {
        SNAPBUILD_OP::set_place_fixup(is_routed);
        for (const auto& c : cases) {
            KORA_LAB_SCENE s;
            std::vector<std::pair<CDB_ATOM_NODE*, int>> widths = {{s.ff(HERE), c.own}};
            for (int i = 0; i < int(c.widths.size()); ++i) {
                // The first register has no enable, like the atom itself; the later ones each
                // bring an enable of their own.
                const ATOM_CONTROLS controls{.enable = i ? s.pins(i, 1)[0] : ATOM_SIGNAL(),
                                             .clear = c.has_other_clear ? s.pins(5, 1)[0] : ATOM_SIGNAL()};
                widths.emplace_back(s.ff({11, 10}, {}, s.ANY_SLOT, controls), c.widths[i]);
            }
            s.begin();
            for (const auto& [ff, width] : widths)
                cga_current_interface()->set_enum_data(ff, CGA_FF_PULSE_WIDTH, width);
            // Without routing the widths don't matter, so the LAB is found in every case. It is
            // listed once or not at all, so the count can be compared with a bool.
            EXPECT_EQ(std::ranges::count(get_lab_points(widths[0].first), POINT{11, 10}),
                      c.fits || !is_routed)
                << "case " << &c - cases;
        }
    }
}

TEST(ClusterGen, BySettingBeginsWhereTheConnectionsWantTheAtom) {
    if (!restart_with_settings("kora_cluster_gen_use_convex_hull = on\nkora_cluster_gen_max_distance = 1"))
        return;
    KORA_LAB_SCENE s;
    CDB_ATOM_NODE* ff = s.ff({25, 25}, s.ff(HERE));
    CDB_ATOM_NODE* confined = s.ff({25, 25}, s.ff(HERE));
    for (CDB_ATOM_NODE* atom : {ff, confined}) s.ff(HERE, atom);
    s.d.confine({confined}, 10, 10, 28, 28);
    s.begin();
    const std::vector<POINT> points = get_lab_points(ff);
    ASSERT_EQ(points.size(), 9u);
    // Source and load both stand at HERE, so the walk starts there and not at (25,25), and HERE
    // counts as a new place.
    EXPECT_EQ(points[0], HERE);
    EXPECT_THAT(get_lab_points(confined), ElementsAre(HERE, POINT{11, 10}, POINT{10, 11}, POINT{12, 10}));
}

TEST(LocGen, WalksASmallBoxColumnByColumn) {
    KORA_LAB_SCENE s;
    CDB_ATOM_NODE* ff = s.ff({25, 25}, s.ff({5, 1}));
    CDB_ATOM_NODE* load = s.ff({5, 2}, ff);
    // The ends span (5,1) to (5,2). One point more on every side gives columns 4 to 6 and rows 0
    // to 3, before pins and RAM blocks are taken out.
    s.begin(KORA_POST_APL_BLE);
    // Row 0 has pins and column 6 RAM blocks.
    EXPECT_THAT(get_grid_points(ff, load),
                ElementsAre(POINT{4, 1}, POINT{4, 2}, POINT{4, 3}, POINT{5, 1}, POINT{5, 2}, POINT{5, 3}));
}

TEST(LocGen, SamplesALargeBoxAfterItsEnds) {
    KORA_LAB_SCENE s;
    CDB_ATOM_NODE* lut = s.lut({25, 25}, {s.ff({8, 3}), s.ff({12, 5})});
    CDB_ATOM_NODE* load = s.ff({10, 27}, lut);
    s.begin(KORA_POST_APL_BLE);
    const std::vector<POINT> points = get_grid_points(lut, load);
    ASSERT_EQ(points.size(), 103u);
    // 7 columns of 27 points, so every 1.89th.
    EXPECT_THAT(std::vector(points.begin(), points.begin() + 6),
                ElementsAre(POINT{10, 27}, POINT{8, 3}, POINT{12, 5}, POINT{7, 2}, POINT{7, 3}, POINT{7, 5}));
    // The three ends come first, then 100 samples. Counted from 0, the last is point 99 * 1.89 =
    // 187, or 6 * 27 + 25, which is column 7 + 6 and row 2 + 25.
    EXPECT_EQ(points.back(), (POINT{13, 27}));
}

TEST(LocGen, ARegionBesideTheBoxDrawsItToItsEdge) {
    KORA_LAB_SCENE s;
    CDB_ATOM_NODE* ff = s.ff({25, 10}, s.ff(HERE));
    CDB_ATOM_NODE* load = s.ff(HERE, ff);
    s.d.confine({ff}, 20, 10, 28, 28);
    s.begin(KORA_POST_APL_BLE);
    // The box covers columns and rows 9 to 11, while the region begins at column 20 and row 10.
    // What remains is the region's nearest column, in the two rows that both have.
    EXPECT_THAT(get_grid_points(ff, load), ElementsAre(POINT{20, 10}, POINT{20, 11}));
}
