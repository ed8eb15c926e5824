/*
 * Searches grid boxes best first for the point with the lowest cost. Each spine reduces its points
 * to four maxima, which prepare combines into planes whose highest value is the cost of a place.
 * add_box gives a box a lower bound from these planes and the two sorted axes, and draw_point
 * halves the most promising box until a single grid point comes up. Planes and axes must therefore
 * be prepared before a box is added.
 */
#include "host/fitter/futil_convex_hull.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>

#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_env.h"

namespace {

constexpr int SIGNS[2] = {-1, 1};

}  // namespace

void FUTIL_CONVEX_HULL_SPINE_DATA::add_node(double x, double y, double weight) {
    for (const int i : {0, 1}) {
        for (const int j : {0, 1}) {
            // For x = 3, y = 5 and weight 2 the four values are -6, 4, 0 and 10. Seen from (0, 0)
            // the cost is the largest, 10 = 2 + 3 + 5.
            const double reach = weight + SIGNS[i] * x + SIGNS[j] * y;
            // The first point overwrites what an earlier set left, which is why reset() needn't
            // clear m_reach. The point must be appended only after this test.
            m_reach[i][j] = m_xs.empty() ? reach : std::max(m_reach[i][j], reach);
        }
    }
    m_xs.push_back(x);
    m_ys.push_back(y);
}

void FUTIL_CONVEX_HULL::reset() {
    for (FUTIL_CONVEX_HULL_SPINE_DATA* spine : {&first, &second}) {
        spine->m_xs.clear();
        spine->m_ys.clear();
    }
    m_undrawn.clear();
    m_drawn_for = 0;
}

void FUTIL_CONVEX_HULL::get_centroid(int* x, int* y) {
    if (!prepare()) return;
    // The best point lies between the given ones.
    std::vector<BOX> heap;
    // Rounds outwards to whole grid points: coordinates from 250 to 430 at 100 ps a step give 2 to
    // 5.
    add_box(heap, int(std::floor(m_x_axis.low() / x_delay)), int(std::floor(m_y_axis.low() / y_delay)),
            int(std::ceil(m_x_axis.high() / x_delay)), int(std::ceil(m_y_axis.high() / y_delay)));
    draw_point(heap, x, y);
}

bool FUTIL_CONVEX_HULL::get_next_point(int* x, int* y) {
    // A different number of points makes the old order worthless, so the drawing begins again with
    // the best point.
    if (count_nodes() != m_drawn_for) {
        if (!prepare()) return false;
        const FITCC_DEVICE* device = FITCC_ENV::s_env->get_device();
        m_undrawn.clear();
        add_box(m_undrawn, 0, 0, device->get_nx() - 1, device->get_ny() - 1);
        m_drawn_for = count_nodes();
    }
    return draw_point(m_undrawn, x, y);
}

int FUTIL_CONVEX_HULL::routing_delay(double x1, double y1, double x2, double y2) const {
    return int(std::lround(std::abs(x1 - x2) * x_delay + std::abs(y1 - y2) * y_delay));
}

bool FUTIL_CONVEX_HULL::prepare() {
    const auto is_usable = [](double delay) { return delay > 0 && std::isfinite(delay); };
    // The delays are divisors in get_centroid, and add_box needs them positive so that left isn't
    // beyond right.
    if (count_nodes() == 0 || !is_usable(x_delay) || !is_usable(y_delay)) return false;
    m_x_axis.assign(first.m_xs, second.m_xs);
    m_y_axis.assign(first.m_ys, second.m_ys);
    // One flat plane to start from; a spine with points turns each plane into four, so two such
    // spines give 16.
    m_planes.assign(1, {0, 0, 0});
    add_planes_of(first);
    add_planes_of(second);
    return true;
}

// The sum of two maxima is the maximum of the sums of all pairs.
void FUTIL_CONVEX_HULL::add_planes_of(const FUTIL_CONVEX_HULL_SPINE_DATA& spine) {
    if (spine.m_xs.empty()) return;
    const size_t count = m_planes.size();
    for (size_t k = 0; k < count; ++k) {
        // A copy, because push_back may move the planes to new storage.
        const PLANE plane = m_planes[k];
        for (const int i : {0, 1}) {
            for (const int j : {0, 1}) {
                // The slopes are the opposite of the signs: weight + x - x' falls as the place x'
                // grows.
                m_planes.push_back(
                    {plane.height + spine.m_reach[i][j], plane.x_slope - SIGNS[i], plane.y_slope - SIGNS[j]});
            }
        }
    }
    m_planes.erase(m_planes.begin(), m_planes.begin() + count);
}

void FUTIL_CONVEX_HULL::add_box(std::vector<BOX>& heap, int x1, int y1, int x2, int y2) const {
    const double left = x1 * x_delay, right = x2 * x_delay, bottom = y1 * y_delay, top = y2 * y_delay;
    double cost = -HUGE_VAL;
    for (const PLANE& plane : m_planes) {
        // A plane is lowest at one corner of the box, chosen by the signs of its slopes. The
        // highest of these minima can't exceed the cost of any point inside.
        cost = std::max(cost, plane.height + plane.x_slope * (plane.x_slope > 0 ? left : right) +
                                  plane.y_slope * (plane.y_slope > 0 ? bottom : top));
    }
    const double distance =
        m_x_axis.get_least_distance(left, right) + m_y_axis.get_least_distance(bottom, top);
    heap.push_back({cost, distance, x1, y1, x2, y2});
    // std::greater puts the least box on top.
    std::push_heap(heap.begin(), heap.end(), std::greater());
}

bool FUTIL_CONVEX_HULL::draw_point(std::vector<BOX>& heap, int* x, int* y) const {
    while (!heap.empty()) {
        std::pop_heap(heap.begin(), heap.end(), std::greater());
        const BOX box = heap.back();
        heap.pop_back();
        // Halves never have a lower bound than their box, so a single point on top is at least as
        // good as everything still in the heap.
        if (box.x1 == box.x2 && box.y1 == box.y2) {
            *x = box.x1;
            *y = box.y1;
            return true;
        }
        if (box.x2 - box.x1 >= box.y2 - box.y1) {
            // 2 to 5 becomes 2 to 3 and 4 to 5: no point is lost or drawn twice, and no half is
            // empty.
            const int middle = std::midpoint(box.x1, box.x2);
            add_box(heap, box.x1, box.y1, middle, box.y2);
            add_box(heap, middle + 1, box.y1, box.x2, box.y2);
        } else {
            const int middle = std::midpoint(box.y1, box.y2);
            add_box(heap, box.x1, box.y1, box.x2, middle);
            add_box(heap, box.x1, middle + 1, box.x2, box.y2);
        }
    }
    return false;
}

void FUTIL_CONVEX_HULL::AXIS::assign(const std::vector<double>& some, const std::vector<double>& others) {
    m_sorted = some;
    m_sorted.insert(m_sorted.end(), others.begin(), others.end());
    std::sort(m_sorted.begin(), m_sorted.end());
    // One entry more than there are points: 1, 2, 3 give 0, 1, 3, 6.
    m_sums.assign(m_sorted.size() + 1, 0);
    std::partial_sum(m_sorted.begin(), m_sorted.end(), m_sums.begin() + 1);
}

// The sum of distances falls towards the median.
double FUTIL_CONVEX_HULL::AXIS::get_least_distance(double from, double to) const {
    // Points 1, 2, 6 and the range 3 to 5: the median 2 is moved to 3, with two points below and
    // one above. The sum is (6 - 3) + (9 - 3 - 3) = 6.
    const double best = std::clamp(m_sorted[m_sorted.size() / 2], from, to);
    const size_t below = std::lower_bound(m_sorted.begin(), m_sorted.end(), best) - m_sorted.begin();
    const size_t above = m_sorted.size() - below;
    return (best * below - m_sums[below]) + (m_sums.back() - m_sums[below] - best * above);
}
