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

    std::vector<double> m_xs, m_ys;
    // The largest weight + distance is that of the worst of four directions, so these four maxima of
    // weight ± x ± y are all that the cost needs. By the sign of x, then of y; minus first.
    double m_reach[2][2] = {};
};

// Finds the grid points that suit a set of weighted connections best: the two spines' costs added;
// of equal ones the point with the smaller sum of distances, then the smaller x, then y.
//
// The search halves boxes, the most promising first, so a point costs about the same on any device.
class FUTIL_CONVEX_HULL {
public:
    // A hull with a delay that is not positive finds no points.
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
    // The coordinates of all weighted points in one direction.
    class AXIS {
    public:
        void assign(const std::vector<double>& some, const std::vector<double>& others);
        double low() const { return m_sorted.front(); }
        double high() const { return m_sorted.back(); }
        double get_least_distance(double from, double to) const;  // sum over all points, at its best

    private:
        std::vector<double> m_sorted;
        std::vector<double> m_sums;  // entry i: of the first i
    };

    struct PLANE {
        double height;  // at (0, 0)
        int x_slope, y_slope;
    };

    // Grid points of which none is better than the first four fields say. Exact for a single point.
    struct BOX {
        double cost, distance;
        int x1, y1, x2, y2;
        friend auto operator<=>(const BOX&, const BOX&) = default;
    };

    size_t count_nodes() const { return first.m_xs.size() + second.m_xs.size(); }
    bool prepare();  // false: there is nothing to search for
    void add_planes_of(const FUTIL_CONVEX_HULL_SPINE_DATA& spine);
    void add_box(std::vector<BOX>& heap, int x1, int y1, int x2, int y2) const;
    bool draw_point(std::vector<BOX>& heap, int* x, int* y) const;

    AXIS m_x_axis, m_y_axis;
    std::vector<PLANE> m_planes;  // the cost of a place is the highest of them there
    std::vector<BOX> m_undrawn;   // a heap of the points that get_next_point still owes
    size_t m_drawn_for = 0;       // points on the spines when that heap was begun
};
