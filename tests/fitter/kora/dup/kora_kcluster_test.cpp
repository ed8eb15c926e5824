/*
 * Checks which cluster number each point gets from the quadrant method and from k-means run
 * plainly, repeatedly or by halving, including points that coincide, too few points and none at
 * all. A second test reads the debug lines of a run and the file that write() leaves behind.
 */
#include "fitter/kora/h/kora_kcluster.h"

#include "tests/fitter/kora/support/kora_pass_fixture.h"

namespace {

using NUMBERS = std::vector<unsigned>;
using enum KORA_KCLUSTER::METHOD;

const KORA_KCLUSTER::LOCATIONS CORNERS = {{0, 0}, {100, 0}, {0, 100}, {100, 100}};

TEST(KCluster, NumbersThePoints) {
    // Seen from the middle (2, 2), a greater x adds 2 to the quadrant's number and a greater y
    // adds 1: (3, 1) gives 2, (1, 3) gives 1, and the middle itself 0.
    const KORA_KCLUSTER::LOCATIONS cross = {{1, 1}, {3, 3}, {1, 3}, {3, 1}, {2, 2}};
    // Five points at only three places, so a fourth cluster has nothing to hold.
    const KORA_KCLUSTER::LOCATIONS twins = {{6, 10}, {10, 0}, {10, 0}, {8, 12}, {8, 12}};
    // At most 0.5 apart: the repeated k-means leaves these together, but halving still divides
    // them.
    const KORA_KCLUSTER::LOCATIONS close = {{10, 10}, {10.25, 10}, {10.5, 10}};
    const struct {
        int method;
        unsigned k;
        KORA_KCLUSTER::LOCATIONS locations;
        NUMBERS expected;
    } cases[] = {
        {QUADRANTS, 2, cross, {0, 3, 1, 2, 0}},
        {7, 2, cross, {0, 3, 1, 2, 0}},
        {KMEANS, 2, {{1, 1}, {2, 1}, {3, 1}, {4, 1}, {5, 1}, {6, 1}}, {0, 0, 0, 1, 1, 1}},
        {KMEANS, 2, {{10, 10}, {10.5, 10.4}}, {0, 0}},  // one seed
        {KMEANS, 2, {{10, 10}, {11, 10}}, {0, 1}},
        {KMEANS, 2, {{0.6, 0}, {0, 0}}, {0, 1}},  // an empty cluster lies at the origin
        {KMEANS, 2, {{1, 1}, {1.5, 1}}, {0, 0}},
        {KMEANS, 0, cross, {0, 0, 0, 0, 0}},
        {KMEANS_ITER, 4, CORNERS, {0, 1, 2, 3}},
        {KMEANS_ITER, 4, {{5, 5}}, {0}},
        {KMEANS_ITER, 3, twins, {2, 0, 0, 2, 2}},
        {KMEANS_BIPART, 3, twins, {1, 0, 0, 2, 2}},
        {KMEANS_BIPART, 4, twins, {}},  // can't be done: as without the halving
        {KMEANS_ITER, 2, close, {0, 0, 0}},
        {KMEANS_BIPART, 2, close, {0, 0, 1}},
        {KMEANS_BIPART, 2, {{10, 10.5}, {10.25, 10}, {10, 10}}, {1, 0, 0}},  // y costs less than x
        {KMEANS_BIPART, 4, {{7, 7}, {7, 7}, {7, 7}}, {0, 0, 0}},
        {KMEANS_BIPART, 4, {}, {}},
    };
    KORA_KCLUSTER clusterer;  // one for all: nothing of a run may reach the next
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        // The 9 is a stale entry that each run must replace, even when there are no points.
        NUMBERS expected = c.expected, numbers = {9};
        // An empty expectation stands for whatever a fresh KMEANS_ITER run gives on the same
        // points.
        if (expected.empty()) KORA_KCLUSTER().run(KMEANS_ITER, &c.locations, &expected, c.k);
        EXPECT_TRUE(clusterer.run(KORA_KCLUSTER::METHOD(c.method), &c.locations, &numbers, c.k));
        EXPECT_EQ(numbers, expected);
    }
}

using KClusterOutput = KORA_PASS_FIXTURE;

TEST_F(KClusterOutput, ShowsOnlyBetterRestartsAndAppendsToItsFile) {
    DEBUG_LINES lines;
    KORA_KCLUSTER clusterer;
    NUMBERS numbers;
    clusterer.run(KMEANS_ITER, &CORNERS, &numbers, 4);
    const std::vector<std::string> shown = lines.take();
    // One line for the result found, one for all points together and four for the clusters. No
    // later restart can beat a cost of 0, so none is shown.
    ASSERT_EQ(shown.size(), 6u);
    EXPECT_THAT(shown[0], testing::StartsWith("Found best_cost = 0.000000 curr_best = 0.000000 i=0 k=4"));
    EXPECT_EQ(shown[1], "Orig: n=4  dist=200 centroid=[50, 50]");
    EXPECT_EQ(shown[3], "cluster[1]: n=1  dist=0 centroid=[100, 0]");

    const KORA_KCLUSTER::LOCATIONS one = {{1.5, 2}};
    clusterer.run(QUADRANTS, &one, &numbers, 4);
    // Two calls leave the line twice, and only the last run's point is written, not the four
    // corners.
    clusterer.write();
    clusterer.write();
    EXPECT_EQ(folder.read("cluster.txt"),
              "(nil) (1):  (1.500000, 2.000000)\n(nil) (1):  (1.500000, 2.000000)\n");

    std::filesystem::remove("cluster.txt");
    // A directory under the file's name makes opening it fail.
    std::filesystem::create_directory("cluster.txt");
    clusterer.write();
    EXPECT_EQ(lines.take().back(), "Failed to open file for writing");
}

}  // namespace
