#include "host/fitter/futil_convex_hull.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_env.h"

void FUTIL_CONVEX_HULL_SPINE_DATA::add_node(double x, double y, double weight) {
    const double reach[4] = {weight + x + y, weight + x - y, weight - x + y, weight - x - y};
    for (int i = 0; i < 4; ++i) m_reach[i] = m_nodes.empty() ? reach[i] : std::max(m_reach[i], reach[i]);
    m_nodes.push_back({x, y});
}

double FUTIL_CONVEX_HULL_SPINE_DATA::get_cost(double x, double y) const {
    if (m_nodes.empty()) return 0;
    return std::max({m_reach[0] - x - y, m_reach[1] - x + y, m_reach[2] + x - y, m_reach[3] + x + y});
}

void FUTIL_CONVEX_HULL::reset() {
    first = {};
    second = {};
    m_candidates.clear();
    m_rated_nodes = 0;
}

template <typename VISIT>
void FUTIL_CONVEX_HULL::rate_points(int x1, int y1, int x2, int y2, VISIT visit) const {
    // Distances add up over the two directions, so each row and each column is summed once.
    std::vector<double> column_distances(x2 - x1 + 1), row_distances(y2 - y1 + 1);
    for (const auto* spine : {&first, &second}) {
        for (const auto& node : spine->m_nodes) {
            for (int x = x1; x <= x2; ++x) column_distances[x - x1] += std::abs(x * x_delay - node.x);
            for (int y = y1; y <= y2; ++y) row_distances[y - y1] += std::abs(y * y_delay - node.y);
        }
    }
    for (int x = x1; x <= x2; ++x) {
        for (int y = y1; y <= y2; ++y) {
            const double cost =
                first.get_cost(x * x_delay, y * y_delay) + second.get_cost(x * x_delay, y * y_delay);
            visit(CANDIDATE{cost, column_distances[x - x1] + row_distances[y - y1], x, y});
        }
    }
}

void FUTIL_CONVEX_HULL::get_centroid(int* x, int* y) {
    double x1 = HUGE_VAL, y1 = HUGE_VAL, x2 = -HUGE_VAL, y2 = -HUGE_VAL;
    for (const auto* spine : {&first, &second}) {
        for (const auto& node : spine->m_nodes) {
            x1 = std::min(x1, node.x / x_delay);
            y1 = std::min(y1, node.y / y_delay);
            x2 = std::max(x2, node.x / x_delay);
            y2 = std::max(y2, node.y / y_delay);
        }
    }
    if (x1 > x2) return;
    // The best point lies between the given ones.
    CANDIDATE best{HUGE_VAL, 0, 0, 0};
    rate_points(int(std::floor(x1)), int(std::floor(y1)), int(std::ceil(x2)), int(std::ceil(y2)),
                [&best](const CANDIDATE& candidate) { best = std::min(best, candidate); });
    *x = best.x;
    *y = best.y;
}

bool FUTIL_CONVEX_HULL::get_next_point(int* x, int* y) {
    const size_t nodes = first.m_nodes.size() + second.m_nodes.size();
    if (nodes != m_rated_nodes) {
        const FITCC_DEVICE* device = FITCC_ENV::s_env->get_device();
        m_candidates.clear();
        rate_points(0, 0, device->get_nx() - 1, device->get_ny() - 1,
                    [this](const CANDIDATE& candidate) { m_candidates.push_back(candidate); });
        std::make_heap(m_candidates.begin(), m_candidates.end(), std::greater());
        m_rated_nodes = nodes;
    }
    if (m_candidates.empty()) return false;
    std::pop_heap(m_candidates.begin(), m_candidates.end(), std::greater());
    *x = m_candidates.back().x;
    *y = m_candidates.back().y;
    m_candidates.pop_back();
    return true;
}

int FUTIL_CONVEX_HULL::routing_delay(double x1, double y1, double x2, double y2) const {
    return int(std::lround(std::abs(x1 - x2) * x_delay + std::abs(y1 - y2) * y_delay));
}
