/*
 * Checks a bounding box that grows point by point, comparing its count, corners, extents and
 * centre at once.
 */
#include "fitter/kora/h/kora_bbox.h"

#include <gtest/gtest.h>

namespace {

std::vector<float> describe(const KORA_BBOX& box) {
    return {float(box.num_points()), box.llx(), box.lly(), box.urx(), box.ury(), box.xdist(), box.ydist(),
            box.half_perim(),        box.cx(),  box.cy()};
}

TEST(KORA_BBOX, holds_all_points_and_no_other) {
    // An empty box, new or cleared, reads as ten zeros.
    const std::vector<float> empty(10);
    KORA_BBOX box;
    EXPECT_EQ(describe(box), empty);
    box.add_point(5, 7);
    EXPECT_EQ(describe(box), (std::vector<float>{1, 5, 7, 5, 7, 0, 0, 0, 5, 7}));
    box.clear();
    EXPECT_EQ(describe(box), empty);
    // The last point lies inside yet still counts; half the perimeter is 3 + 11 = 14.
    for (const auto& [x, y] : {std::pair(1, 2), {4, -3}, {2, 8}, {2, 2}}) box.add_point(float(x), float(y));
    EXPECT_EQ(describe(box), (std::vector<float>{4, 1, -3, 4, 8, 3, 11, 14, 2.5f, 2.5f}));
}

}  // namespace
