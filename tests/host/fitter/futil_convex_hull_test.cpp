/*
 * Compares the order in which the hull hands out grid points with an order worked out by rating
 * the whole grid. Random weighted points go both into a plain list and into one of the hull's two
 * spines, and the hull is reset and reused between rounds. A second test covers a hull without
 * points.
 */
#include "host/fitter/futil_convex_hull.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "host/samples/atom_design.h"

namespace {

struct POINT {
    int x, y;
    double weight;
    bool is_first;
};

// Cost, sum of distances, x, y: the order in which grid points are to be drawn.
using RATING = std::tuple<double, double, int, int>;

// The cost is the largest weight plus distance in one group added to the largest in the other. A
// group without points adds 0, as the map creates its missing entry. A first point at (1, 2) with
// weight -10 costs 30 at (2, 2). Starting from its own value, not from 0, keeps a negative
// maximum.
RATING rate(const std::vector<POINT>& points, int x, int y) {
    std::map<bool, double> worst;
    double distances = 0;
    for (const POINT& point : points) {
        const double distance = std::abs(x - point.x) * 40.0 + std::abs(y - point.y) * 50.0;
        const auto [entry, is_new] = worst.try_emplace(point.is_first, point.weight + distance);
        if (!is_new) entry->second = std::max(entry->second, point.weight + distance);
        distances += distance;
    }
    return {worst[false] + worst[true], distances, x, y};
}

TEST(FutilConvexHull, DrawsGridPointsLikeBruteForce) {
    constexpr int nx = 13, ny = 9;
    ATOM_DESIGN design;
    FITTER_HOST host(design.facade(), design.utility(), nx, ny);
    std::mt19937 random(5);
    FUTIL_CONVEX_HULL hull(40, 50);
    for (int round = 0; round < 200; ++round) {
        hull.reset();
        std::vector<POINT> points;
        for (int i = 0; i <= round % 9; ++i) {
            points.push_back(
                {int(random() % nx), int(random() % ny), -double(random() % 500), random() % 2 == 0});
            FUTIL_CONVEX_HULL_SPINE_DATA& spine = points.back().is_first ? hull.first : hull.second;
            spine.add_node(points.back().x * hull.x_delay, points.back().y * hull.y_delay,
                           points.back().weight);
        }
        std::set<RATING> expected;
        for (int x = 0; x < nx; ++x) {
            for (int y = 0; y < ny; ++y) expected.insert(rate(points, x, y));
        }
        int x = -1, y = -1;
        // Asking for the centroid uses up no point: the first call of get_next_point below has to
        // return the same one again.
        hull.get_centroid(&x, &y);
        EXPECT_EQ(std::pair(x, y), std::pair(std::get<2>(*expected.begin()), std::get<3>(*expected.begin())));
        for (const RATING& rating : expected) {
            ASSERT_TRUE(hull.get_next_point(&x, &y));
            ASSERT_EQ(std::pair(x, y), std::pair(std::get<2>(rating), std::get<3>(rating)));
        }
        EXPECT_FALSE(hull.get_next_point(&x, &y));
    }
}

TEST(FutilConvexHull, WithoutPoints) {
    ATOM_DESIGN design;
    FITTER_HOST host(design.facade(), design.utility(), 4, 4);
    FUTIL_CONVEX_HULL hull(40, 50);
    int x = -1, y = -5;
    hull.get_centroid(&x, &y);
    EXPECT_FALSE(hull.get_next_point(&x, &y));
    hull.first.add_node(40, 50, -10);
    EXPECT_TRUE(hull.get_next_point(&x, &y));
    hull.reset();
    x = -1, y = -5;
    EXPECT_FALSE(hull.get_next_point(&x, &y));
    hull.get_centroid(&x, &y);
    EXPECT_EQ(std::pair(x, y), std::pair(-1, -5));
    // 2.51 columns at 40 plus one row at 50 make 150.4, given as 150. Rounding 3.51 to 4 first
    // would give 170.
    EXPECT_EQ(hull.routing_delay(1, 2, 3.51, 1), 150);
}

}  // namespace
