#pragma once

#include <compare>
#include <cstddef>
#include <vector>

// Weighted points and the cost of a place: the largest of weight + distance among them.
class FUTIL_CONVEX_HULL_SPINE_DATA {
public:
    // Coordinates are grid coordinates times the delay of a grid step.
    void add_node(double x, double y, double weight);

private:
    friend class FUTIL_CONVEX_HULL;
    struct NODE {
        double x, y;
    };

    double get_cost(double x, double y) const;  // 0 without points

    std::vector<NODE> m_nodes;
    // The largest weight + distance is that of the worst of four directions, so these four maxima of
    // weight ± x ± y are all that the cost needs.
    double m_reach[4] = {};
};

// Finds the grid points that suit a set of weighted connections best: the two spines' costs added;
// of equal ones the point with the smaller sum of distances, then the smaller x, then y.
class FUTIL_CONVEX_HULL {
public:
    FUTIL_CONVEX_HULL(double x_delay, double y_delay) : x_delay(x_delay), y_delay(y_delay) {}

    void reset();
    void get_centroid(int* x, int* y);    // the best grid point; writes nothing without points
    bool get_next_point(int* x, int* y);  // all points of the device grid, best first; then false
    int routing_delay(double x1, double y1, double x2, double y2) const;  // of plain grid coordinates

    double x_delay;  // ps for a grid step
    double y_delay;
    FUTIL_CONVEX_HULL_SPINE_DATA first;
    FUTIL_CONVEX_HULL_SPINE_DATA second;

private:
    // A grid point; the best of them is the smallest.
    struct CANDIDATE {
        double cost, distance;
        int x, y;
        friend auto operator<=>(const CANDIDATE&, const CANDIDATE&) = default;
    };
    // Calls visit(CANDIDATE) for each point of a box of the grid.
    template <typename VISIT>
    void rate_points(int x1, int y1, int x2, int y2, VISIT visit) const;

    std::vector<CANDIDATE> m_candidates;  // a heap of the points that were not drawn yet
    size_t m_rated_nodes = 0;             // points on the spines when the heap was built
};
