#include "synth/infer/shift_reg/shift_reg_estimate.h"

#include <map>
#include <tuple>
#include <unordered_map>

#include "synth/infer/infer_report.h"
#include "synth/infer/shift_reg/shift_reg_dffs.h"

namespace {

class TAP_ESTIMATOR {
public:
    explicit TAP_ESTIMATOR(const SHIFT_REG_REGISTERS& registers)
        : m_registers(registers), m_verbose(registers.get_settings().verbose), m_runs(registers.size()) {}

    void find_single_taps() {
        if (m_verbose) infer_msg_debug("Finding single taps");
        m_visited.assign(m_runs.size(), false);
        for (int i = 0; i < m_registers.size(); ++i) {
            if (!m_visited[i]) measure_run(i);
        }
    }

    void find_multi_taps_of_one_size() {
        if (m_verbose) infer_msg_debug("Finding multiple taps of the same size");
        m_visited.assign(m_runs.size(), false);
        for (int i = 0; i < m_registers.size(); ++i) {
            if (!m_visited[i] && is_long_enough(i)) count_equal_runs(i);
        }
    }

    std::vector<SHIFT_REG_ESTIMATE> find_multi_taps() {
        if (m_verbose) infer_msg_debug("Finding multiple taps");
        m_stamps.assign(m_runs.size(), NONE);
        std::vector<SHIFT_REG_ESTIMATE> estimates(m_runs.size());
        for (int i = 0; i < m_registers.size(); ++i) {
            if (!is_long_enough(i)) continue;
            const STRETCH stretch = join_dividing_runs(i);
            estimates[i] = {stretch.tap_size, stretch.length / stretch.tap_size};
        }
        return estimates;
    }

private:
    static constexpr int NONE = -1;
    static constexpr size_t LONG_RING = 64;  // in runs

    // From a register on: `count` runs of `size` registers, which end at `tap`.
    struct RUN {
        int size = NONE;
        int count = NONE;
        const CDB_SGATE_OTERM* tap = nullptr;
    };
    // So many registers, with a tap after every `tap_size`.
    struct STRETCH {
        int tap_size;
        int length;
    };
    // All that decides how a walk goes on: the register, the tap size and the ramstyle so far.
    using PLACE = std::tuple<int, int, ACF_ENUM_VALUE_ENUM>;
    using LOADS = std::vector<const CDB_SGATE_ITERM*>;

    static int get_index(const CDB_SGATE_NODE* dff) { return SHIFT_REG_REGISTERS::get_index(dff); }
    std::string describe(int index) const { return infer_describe(m_registers.get_dff(index)); }
    int get_minimum(int index) const {
        return m_registers.get_minimum_tap_distance(m_registers.get_dff(index));
    }
    bool is_long_enough(int index) const { return m_runs[index].size >= get_minimum(index); }
    bool counts(const CDB_SGATE_NODE* dff) const {
        return dff && dff->has_fanout() && !m_registers.has_critical_clock(dff);
    }

    void measure_run(int start) {
        const CDB_SGATE_NODE* dff = m_registers.get_dff(start);
        if (!counts(dff) || !m_registers.is_free(dff)) return;
        SHIFT_REG_WALK walk(m_registers, dff);
        m_path.clear();
        RUN rest = {.size = 0};
        for (; counts(dff) && !m_visited[get_index(dff)]; dff = walk.step(dff)) {
            m_path.push_back(get_index(dff));
            m_visited[m_path.back()] = true;
            rest.tap = shift_reg_get_q(dff);
        }
        if (counts(dff) && m_runs[get_index(dff)].size != NONE) {
            rest = m_runs[get_index(dff)];
        } else if (counts(dff) && m_verbose) {
            infer_msg_debug("Found loop of single-fanout registers containing DFF %s",
                            infer_describe(dff).c_str());
        }
        for (int left = m_path.size(); int index : m_path)
            m_runs[index] = {rest.size + left--, NONE, rest.tap};
    }

    // The loads of a tap through which a chain can go on. Of each ramstyle the first two do: a walk takes one, and a
    // ring can bring it back there once to take the other. So a tap with many loads is gone through once only.
    const LOADS& get_ways_on(const CDB_SGATE_OTERM* tap) {
        const auto [entry, is_new] = m_ways_on.try_emplace(tap);
        LOADS& ways = entry->second;
        if (!is_new) return ways;
        const SHIFT_REG_WALK walk(m_registers, tap->get_my_node());
        const auto get_style = [this](const CDB_SGATE_ITERM* load) {
            return m_registers.get_ramstyle(load->get_my_node());
        };
        for (unsigned i = 0; const CDB_SGATE_ITERM* load = tap->get_fanout(i); ++i) {
            if (is_next_dff_in_shift_register(load) && walk.check_dff(load->get_my_node()) &&
                std::ranges::count(ways, get_style(load), get_style) < 2) {
                ways.push_back(load);
            }
        }
        return ways;
    }

    // The first register behind the run with which the chain goes on, but for those stamped with `start`.
    int find_next_run(SHIFT_REG_WALK& walk, int index, int start = NONE) {
        for (const CDB_SGATE_ITERM* load : get_ways_on(m_runs[index].tap)) {
            const CDB_SGATE_NODE* next = walk.enter(load);
            if (!next) continue;
            if (start == NONE || m_stamps[get_index(next)] != start) return get_index(next);
            m_met_loop = true;
            if (m_verbose) infer_msg_debug("Found loop at %s", infer_describe(next).c_str());
        }
        return NONE;
    }

    void count_equal_runs(int start) {
        SHIFT_REG_WALK walk(m_registers, m_registers.get_dff(start));
        const int size = m_runs[start].size;
        const auto is_equal = [&](int index) { return index != NONE && m_runs[index].size == size; };
        m_path.clear();
        RUN rest = {.count = 0};
        int next = start;
        for (; is_equal(next) && !m_visited[next]; next = find_next_run(walk, next)) {
            m_path.push_back(next);
            m_visited[next] = true;
            rest.tap = m_runs[next].tap;
        }
        if (is_equal(next) && m_runs[next].count != NONE) {
            rest = m_runs[next];
        } else if (is_equal(next) && m_verbose) {
            infer_msg_debug("Detected loop at DFF %s. Current tap size is %d, tap count is %d",
                            describe(next).c_str(), size, int(m_path.size()));
        }
        for (int left = m_path.size(); int index : m_path)
            m_runs[index] = {size, rest.count + left--, rest.tap};
    }

    // Adds the runs at `next` to the stretch, as far as they fit. True when the chain may go on behind them.
    bool extend(STRETCH& stretch, int previous, int next) const {
        const RUN& run = m_runs[next];
        // Equal runs that were not counted together are a ring, or differ in style.
        if (run.size == m_runs[previous].size || run.size <= get_minimum(next)) return false;
        if (run.size % stretch.tap_size != 0 && stretch.tap_size % run.size != 0) {
            if (stretch.tap_size < run.size) stretch.length += stretch.tap_size;
            return false;
        }
        stretch = {std::min(stretch.tap_size, run.size), stretch.length + run.size * run.count};
        return true;
    }

    // Walks from many starts run into one another. What one finds behind a place serves the later ones, unless it
    // met its own trail. A long ring is not gone round from each start, but cut where the first walk began.
    STRETCH join_dividing_runs(int start) {
        SHIFT_REG_WALK walk(m_registers, m_registers.get_dff(start));
        STRETCH stretch = {m_runs[start].size, m_runs[start].size * m_runs[start].count};
        std::vector<std::pair<PLACE, int>> trail;  // with the length there
        m_met_loop = false;
        m_stamps[start] = start;
        for (int index = start, next; (next = find_next_run(walk, index, start)) != NONE; index = next) {
            m_stamps[next] = start;
            if (!extend(stretch, index, next)) break;
            const PLACE place(next, stretch.tap_size, walk.get_ramstyle());
            if (const auto known = m_behind.find(place); known != m_behind.end()) {
                stretch = {known->second.tap_size, stretch.length + known->second.length};
                break;
            }
            trail.emplace_back(place, stretch.length);
        }
        if (m_met_loop && trail.size() < LONG_RING) return stretch;
        for (const auto& [place, length] : trail)
            m_behind[place] = {stretch.tap_size, stretch.length - length};
        return stretch;
    }

    const SHIFT_REG_REGISTERS& m_registers;
    const bool m_verbose;
    std::vector<RUN> m_runs;  // by register, as are the next two
    std::vector<bool> m_visited;
    std::vector<int> m_stamps;  // the last start whose walk came by
    std::vector<int> m_path;    // of the current walk
    bool m_met_loop = false;
    std::map<PLACE, STRETCH> m_behind;
    std::unordered_map<const CDB_SGATE_OTERM*, LOADS> m_ways_on;  // by tap
};

}  // namespace

std::vector<SHIFT_REG_ESTIMATE> shift_reg_estimate_taps(const SHIFT_REG_REGISTERS& registers) {
    TAP_ESTIMATOR estimator(registers);
    estimator.find_single_taps();
    estimator.find_multi_taps_of_one_size();
    return estimator.find_multi_taps();
}
