#pragma once

// The bounding box of the points added, in grid steps. An empty box has all corners at 0.
class KORA_BBOX {
public:
    void clear() { *this = KORA_BBOX(); }

    void add_point(float x, float y) {
        const bool first = m_num_points++ == 0;
        if (first || !(m_llx < x)) m_llx = x;
        if (first || !(m_urx > x)) m_urx = x;
        if (first || !(m_lly < y)) m_lly = y;
        if (first || !(m_ury > y)) m_ury = y;
    }

    int num_points() const { return m_num_points; }
    float urx() const { return m_urx; }
    float ury() const { return m_ury; }
    float llx() const { return m_llx; }
    float lly() const { return m_lly; }

    float xdist() const { return m_urx - m_llx; }
    float ydist() const { return m_ury - m_lly; }
    float half_perim() const { return xdist() + ydist(); }
    float cx() const { return (m_llx + m_urx) * 0.5f; }
    float cy() const { return (m_lly + m_ury) * 0.5f; }

    // 0 lower left, 1 upper left, 2 lower right, 3 upper right; a centre line takes the smaller number.
    static constexpr unsigned NUM_QUADRANTS = 4;
    unsigned get_quadrant(float x, float y) const { return 2 * (x > cx()) + (y > cy()); }

private:
    float m_urx = 0, m_ury = 0, m_llx = 0, m_lly = 0;
    int m_num_points = 0;
};
