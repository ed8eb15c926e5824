/*
 * Keeps the names of the clocks beside the periods that TDC_TIMES holds, and derives from the
 * slacks the shortest period a clock could have.
 */
#include "host/timing/tdc.h"
#include "host/timing/tdc_times.h"

int TDC_CLOCK_UTIL::create_clock(const std::string& name, int period, CDB_ATOM_OTERM* source) {
    if (period <= 0) MSG_INTERNAL_ERROR::report("period > 0", "TDC", __FILE__, __LINE__);
    // The place in m_names must equal the id from add_clock, so clocks may be added only through
    // here.
    m_names.push_back(name);
    return m_times.add_clock(period, source);
}

std::vector<TDC_CLOCK_INFO> TDC_CLOCK_UTIL::get_clocks(bool with_tmin) {
    if (with_tmin) m_times.update();
    std::vector<TDC_CLOCK_INFO> clocks;
    for (int id = 0; id < int(m_names.size()); ++id) {
        int tmin = 0;
        if (with_tmin) {
            tmin = m_times.get_period(id);
            const auto order = m_times.get_slack_orders().find({id, id});
            if (order != m_times.get_slack_orders().end() && !order->second.empty()) {
                // A period of 1000 with a worst own slack of 200 gives 800, and with -150 it gives
                // 1150. Without own paths the period itself stands.
                tmin = std::max(1, tdc_clamp(std::int64_t(tmin) - order->second.begin()->first));
            }
        }
        clocks.push_back({id, tmin, m_names[id]});
    }
    return clocks;
}

int TDC_CLOCK_UTIL::get_clock_period(int id) const {
    return m_times.get_period(id);
}

std::vector<int> TDC_CLOCK_UTIL::get_node_clocks(TDB_NODE* node) {
    m_times.update();
    return m_times.get_clocks(*node);
}
