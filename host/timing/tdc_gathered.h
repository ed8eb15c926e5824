#pragma once

#include <vector>

#include "host/timing/tdb.h"
#include "host/timing/tdc_time.h"

// Gathers the largest times at a node by clock, in ascending order. Each source offers its clocks in
// that order too, so that sources with many clocks are merged in one go.
class TDC_GATHERED {
public:
    const std::vector<TDC_TIME>& get() const { return m_times; }
    void clear() { m_times.clear(); }

    void start_source() { m_place = 0; }
    void add(int clock, std::int64_t rise, std::int64_t fall) {
        while (m_place < m_times.size() && m_times[m_place].clock < clock) ++m_place;
        const TDC_TIME time{clock, {tdc_clamp(rise), tdc_clamp(fall)}};
        if (m_place == m_times.size() || m_times[m_place].clock != clock) {
            m_times.insert(m_times.begin() + m_place, time);
            return;
        }
        TDC_TIME& known = m_times[m_place];
        known.at[0] = std::max(known.at[0], time.at[0]);
        known.at[1] = std::max(known.at[1], time.at[1]);
    }
    // The time at one end of an edge, seen from the other: from its destination, or from its source.
    void add_along(const TDB_EDGE& edge, const TDC_TIME& time, bool from_source) {
        const auto get = [&](int direction, int far_direction) {
            const int delay = from_source ? edge.get_max_transition(direction, far_direction)
                                          : edge.get_max_transition(far_direction, direction);
            return std::int64_t(time.at[far_direction]) + delay;
        };
        if (edge.is_interconnect()) return add(time.clock, get(0, 0), get(1, 1));
        add(time.clock, std::max(get(0, 0), get(0, 1)), std::max(get(1, 0), get(1, 1)));
    }

private:
    std::vector<TDC_TIME> m_times;
    std::size_t m_place = 0;  // of the last time added from the current source
};
