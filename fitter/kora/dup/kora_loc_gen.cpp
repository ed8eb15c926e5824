/*
 * Lists candidate grid points for a driver, one per call of next_loc(). The constructor collects
 * the positions of the critical load and the sources, spans a box around them, widens it, and cuts
 * it to the region limits, in that order. A box of up to SAMPLE_COUNT points is walked in full; a
 * larger one yields the collected ends first and then evenly spaced samples. get_point() turns the
 * running index into a position, and next_loc() drops those that cannot hold a cell.
 */
#include "fitter/kora/dup/kora_loc_gen.h"

#include <algorithm>
#include <cmath>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_require.h"
#include "host/atoms/cdb_atom_netlist.h"

namespace {

constexpr int SAMPLE_COUNT = 100;

// Brings a range within limits, of which each may be -1 for none.
void confine(int& min, int& max, int lower, int upper) {
    // Both ends are clamped, so a range wholly outside collapses onto the limit: 2 to 5 with a
    // lower limit of 8 becomes 8 to 8.
    for (int* end : {&min, &max}) {
        if (lower != -1) *end = std::max(*end, lower);
        if (upper != -1) *end = std::min(*end, upper);
    }
}

}  // namespace

KORA_LOC_GEN::KORA_LOC_GEN(CDB_ATOM_OTERM* oterm, CDB_ATOM_ITERM* crit) {
    init(crit);
    get_fanin_iterms(oterm);
    get_search_limits();
    apply_region_constraints(oterm);

    m_end = (m_max.x - m_min.x + 1) * (m_max.y - m_min.y + 1);
    if (m_end <= SAMPLE_COUNT) return;
    // A box of 250 points gives a step of 2.5.
    m_step = float(double(m_end) / SAMPLE_COUNT);
    m_first_sample = int(m_ends.size());
    // With three ends, indexes 0 to 2 are the ends and 3 to 102 are the samples.
    m_end = m_first_sample + SAMPLE_COUNT;
}

void KORA_LOC_GEN::init(CDB_ATOM_ITERM* crit) {
    POINT start;
    KORA_DESIGN::Get()->get_iterm_location(crit, &start.x, &start.y);
    m_ends.push_back(start);
    m_min = m_max = start;
}

void KORA_LOC_GEN::get_fanin_iterms(CDB_ATOM_OTERM* oterm) {
    CDB_ATOM_NODE* atom = oterm->get_my_node();
    for (CDB_ATOM_ITERM* iterm : atom->iterms()) {
        if (!KORA_DESIGN::oterm_depends_on_iterm(atom, oterm, iterm)) continue;
        CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
        if (!source || KORA_DESIGN::is_global_signal(iterm)) continue;
        POINT point;
        if (KORA_DESIGN::Get()->get_oterm_location(source, &point.x, &point.y)) m_ends.push_back(point);
    }
}

// The box around all ends, and one step more where the device has it.
void KORA_LOC_GEN::get_search_limits() {
    for (const POINT& point : m_ends) {
        // A point without a position must not drag the box to -1.
        if (point.x < 0 || point.y < 0) continue;
        m_min = {std::min(m_min.x, point.x), std::min(m_min.y, point.y)};
        m_max = {std::max(m_max.x, point.x), std::max(m_max.y, point.y)};
    }
    int nx = 0, ny = 0;
    KORA_DESIGN::Get()->get_nx_and_ny(&nx, &ny);
    if (m_min.x > 0) --m_min.x;
    if (m_min.y > 0) --m_min.y;
    if (m_max.x < nx - 1) ++m_max.x;
    if (m_max.y < ny - 1) ++m_max.y;
}

void KORA_LOC_GEN::apply_region_constraints(CDB_ATOM_OTERM* oterm) {
    POINT lower, upper;
    KORA_DESIGN::Get()->get_atom_location_constraint(oterm->get_my_node(), &lower.x, &lower.y, &upper.x,
                                                     &upper.y);
    confine(m_min.x, m_max.x, lower.x, upper.x);
    confine(m_min.y, m_max.y, lower.y, upper.y);
}

bool KORA_LOC_GEN::next_loc(int* x, int* y) {
    // A corner still negative means there is no usable box.
    if (m_min.x < 0 || m_min.y < 0) return false;
    while (m_next < m_end) {
        const POINT point = get_point(m_next++);
        if (point.x < 0 || point.y < 0) continue;
        if (!KORA_DESIGN::Get()->can_lcell_go_to_location(point.x, point.y)) continue;
        *x = point.x;
        *y = point.y;
        return true;
    }
    return false;
}

// The box is walked column by column.
KORA_LOC_GEN::POINT KORA_LOC_GEN::get_point(int index) const {
    if (index < m_first_sample) return m_ends[index];
    // With three ends, a step of 2.5 and a height of 5, index 6 gives offset 7: second column,
    // third row. In a small box the step is 1 and the offset is the index itself.
    const int offset = int(std::floor(m_step * float(index - m_first_sample)));
    const int height = m_max.y - m_min.y + 1;
    return {m_min.x + offset / height, m_min.y + offset % height};
}
