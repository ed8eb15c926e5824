/*
 * Divides a set of points into numbered clusters, by quadrant or by k-means. run() loads the
 * points, lets the chosen method number them, and returns the numbers in the order of the input.
 * The numbers in m_points are the primary data; outside the seeding, m_clusters is derived from
 * them by update_centroid(), which has to follow a change of numbers before boxes, costs or counts
 * are read. Restarts and splits therefore save and restore only the numbers.
 */
#include "fitter/kora/h/kora_kcluster.h"

#include <algorithm>
#include <cmath>

#include "fitter/kora/h/kora_log_file.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"

namespace {

constexpr unsigned SEED = 15485863;
constexpr int RESTARTS = 40;
constexpr int MAX_ITERATIONS = 100;
constexpr float MIN_SEED_DISTANCE = 1;

float distance(float x, float y, const KORA_BBOX& box) {
    return std::abs(x - box.cx()) + std::abs(y - box.cy());
}

}  // namespace

bool KORA_KCLUSTER::run(METHOD method, const LOCATIONS* locations, std::vector<unsigned>* result,
                        unsigned k) {
    *this = KORA_KCLUSTER();
    for (const auto& [x, y] : *locations) add_point(x, y);
    // With k = 0 the k-means code would take a remainder by zero and read a first cluster that
    // isn't there.
    k = std::max(k, 1u);
    switch (method) {
        case KMEANS:
            cluster_kmeans(k, nullptr);
            break;
        case KMEANS_ITER:
            cluster_kmeans_iter(k);
            break;
        case KMEANS_BIPART:
            cluster_kmeans_iter(k);
            cluster_kmeans_bipart(k);
            break;
        default:
            cluster_quadrants();
    }
    show();
    kora_require(m_points.size() == locations->size(), "m_points.size() == locations->size()");
    save_clusters(result);
    return true;
}

void KORA_KCLUSTER::show() const {
    kora_msg_debug("Orig: n=%d  dist=%0.f centroid=[%.0f, %.0f]", m_bbox.num_points(), m_bbox.half_perim(),
                   m_bbox.cx(), m_bbox.cy());
    for (int number = 0; const KORA_BBOX& box : m_clusters) {
        kora_msg_debug("cluster[%d]: n=%d  dist=%0.f centroid=[%.0f, %.0f]", number++, box.num_points(),
                       box.half_perim(), box.cx(), box.cy());
    }
}

void KORA_KCLUSTER::write() const {
    KORA_LOG_FILE file;
    if (!file.open("cluster.txt", "a")) {
        kora_msg_debug("Failed to open file for writing");
        return;
    }
    file.printf("%s (%d): ", "(nil)", int(m_points.size()));
    for (const KORA_KCLUSTER_POINT& point : m_points) file.printf(" (%f, %f)", point.x, point.y);
    file.printf("\n");
}

void KORA_KCLUSTER::add_point(float x, float y) {
    m_points.push_back({x, y, 0});
    m_bbox.add_point(x, y);
}

void KORA_KCLUSTER::save_clusters(std::vector<unsigned>* clusters) const {
    clusters->clear();
    for (const KORA_KCLUSTER_POINT& point : m_points) clusters->push_back(point.cluster);
}

void KORA_KCLUSTER::restore_clusters(const std::vector<unsigned>* clusters) {
    kora_require(clusters->size() == m_points.size(), "clusters->size() == m_points.size()");
    for (size_t i = 0; i < m_points.size(); ++i) m_points[i].cluster = (*clusters)[i];
    update_centroid();
}

void KORA_KCLUSTER::update_centroid() {
    // There are m_k boxes, some perhaps empty, and the numbers index them unchecked, so each
    // number must be below m_k.
    m_clusters.assign(m_k, KORA_BBOX());
    for (const KORA_KCLUSTER_POINT& point : m_points) m_clusters[point.cluster].add_point(point.x, point.y);
}

// True when a cluster's number changed.
bool KORA_KCLUSTER::remove_empty_clusters() {
    std::vector<unsigned> new_numbers;
    unsigned next = 0;
    // An empty cluster shares the number of the next filled one, which doesn't matter as no point
    // refers to it. Sizes 3, 0, 2 give the numbers 0, 1, 1, so the points of cluster 2 move to 1
    // and the empty box ends up at the back.
    for (const KORA_BBOX& box : m_clusters) new_numbers.push_back(box.num_points() > 0 ? next++ : next);
    bool changed = false;
    for (KORA_KCLUSTER_POINT& point : m_points) {
        changed |= new_numbers[point.cluster] != point.cluster;
        point.cluster = new_numbers[point.cluster];
    }
    update_centroid();
    return changed;
}

int KORA_KCLUSTER::num_clusters() const {
    return int(std::ranges::count_if(m_clusters, [](const KORA_BBOX& box) { return box.num_points() > 0; }));
}

float KORA_KCLUSTER::cluster_cost() const {
    float cost = 0;
    for (const KORA_BBOX& box : m_clusters) cost += box.half_perim();
    return cost;
}

void KORA_KCLUSTER::cluster_quadrants() {
    for (KORA_KCLUSTER_POINT& point : m_points) point.cluster = m_bbox.get_quadrant(point.x, point.y);
    update_centroid();
}

void KORA_KCLUSTER::cluster_x() {
    for (KORA_KCLUSTER_POINT& point : m_points) point.cluster = point.x > m_bbox.cx();
    update_centroid();
}

void KORA_KCLUSTER::cluster_y() {
    for (KORA_KCLUSTER_POINT& point : m_points) point.cluster = point.y > m_bbox.cy();
    update_centroid();
}

// The first k distinct places each begin a cluster; the points after them are dealt out.
void KORA_KCLUSTER::initialize_kmeans(unsigned k, std::mt19937* rng) {
    // One random bit picks the direction of the walk, so restarts can begin from other seeds.
    // Without a generator the walk goes forwards.
    const bool backwards = rng && ((*rng)() & 1);
    m_k = k;
    m_clusters.clear();
    for (size_t visit = 0; visit < m_points.size(); ++visit) {
        KORA_KCLUSTER_POINT& point = m_points[backwards ? m_points.size() - 1 - visit : visit];
        const auto is_near = [&](const KORA_BBOX& seed) {
            return distance(point.x, point.y, seed) < MIN_SEED_DISTANCE;
        };
        // With k = 2 and no generator, (0, 0), (0, 0), (5, 5), (9, 9) get 0, 0, 1 and 3 % 2 = 1.
        // These numbers only shape the first boxes; core_kmeans() then assigns each point anew.
        if (m_clusters.size() == k) {
            point.cluster = unsigned(rng ? (*rng)() : visit) % k;
        } else if (std::ranges::any_of(m_clusters, is_near)) {
            point.cluster = 0;
        } else {
            point.cluster = unsigned(m_clusters.size());
            m_clusters.emplace_back().add_point(point.x, point.y);
        }
    }
}

void KORA_KCLUSTER::core_kmeans() {
    bool changed = true;
    for (int iteration = 0; changed && iteration < MAX_ITERATIONS; ++iteration) {
        // The boxes stay fixed during a round, so moving one point doesn't affect the choice for
        // the next. A round that moves none ends the loop.
        update_centroid();
        changed = false;
        for (KORA_KCLUSTER_POINT& point : m_points) {
            unsigned nearest = 0;
            float least = distance(point.x, point.y, m_clusters[0]);
            for (unsigned number = 1; number < m_k; ++number) {
                const float to_this = distance(point.x, point.y, m_clusters[number]);
                // Strictly less, so a tie goes to the lowest number.
                if (to_this < least) least = to_this, nearest = number;
            }
            changed |= nearest != point.cluster;
            point.cluster = nearest;
        }
    }
}

void KORA_KCLUSTER::cluster_kmeans(unsigned k, std::mt19937* rng) {
    initialize_kmeans(k, rng);
    core_kmeans();
}

void KORA_KCLUSTER::cluster_kmeans_iter(unsigned k) {
    // The fixed seed makes repeated calls on the same points give the same clusters.
    std::mt19937 rng(SEED);
    float best_cost = 0;
    std::vector<unsigned> best;
    for (int i = 0; i < RESTARTS; ++i) {
        cluster_kmeans(k, &rng);
        const float cost = cluster_cost();
        // The first run is always stored, so `best` is filled before it is restored. Costs of 12,
        // 9, 9, 7 store runs 0, 1 and 3; an equal cost doesn't replace the earlier run.
        if (i > 0 && cost >= best_cost) continue;
        kora_msg_debug("Found best_cost = %f curr_best = %f i=%d k=%d\n", cost, best_cost, i, num_clusters());
        save_clusters(&best);
        best_cost = cost;
    }
    restore_clusters(&best);
}

// All or nothing: when the fullest cluster can't be halved, the numbers are as before.
void KORA_KCLUSTER::cluster_kmeans_bipart(unsigned k) {
    if (unsigned(num_clusters()) == k) return;
    std::vector<unsigned> before;
    save_clusters(&before);
    // Closing the gaps numbers the filled clusters from 0 to count - 1, so `count` is the first
    // free number for a new half. Its box exists only if m_k is at least k, as it is after
    // cluster_kmeans_iter(k).
    remove_empty_clusters();
    for (unsigned count = num_clusters(); count < k; count = num_clusters()) {
        const unsigned fullest =
            unsigned(std::ranges::max_element(m_clusters, {}, &KORA_BBOX::num_points) - m_clusters.begin());
        KORA_KCLUSTER halves;
        std::vector<KORA_KCLUSTER_POINT*> members;
        for (KORA_KCLUSTER_POINT& point : m_points) {
            if (point.cluster != fullest) continue;
            halves.add_point(point.x, point.y);
            members.push_back(&point);
        }
        if (!halves.split_in_two()) return restore_clusters(&before);
        for (size_t i = 0; i < members.size(); ++i) {
            // `members` and the points of `halves` were filled in step, so index i is the same
            // point in both. Half 0 keeps the number `fullest`.
            if (halves.m_points[i].cluster == 1) members[i]->cluster = count;
        }
        update_centroid();
    }
}

// By k-means, or else along the axis that costs less.
bool KORA_KCLUSTER::split_in_two() {
    cluster_kmeans_iter(2);
    if (num_clusters() == 2) return true;
    cluster_x();
    const bool x_splits = num_clusters() == 2;
    const float cost_x = cluster_cost();
    cluster_y();
    // A tie goes to y, and cost_x counts only if x did split. cluster_y() has overwritten the
    // split by x, so that one must be made again when it wins.
    if (num_clusters() == 2 && (!x_splits || cluster_cost() <= cost_x)) return true;
    cluster_x();
    return x_splits;
}
