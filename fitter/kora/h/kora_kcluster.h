#pragma once

#include <random>
#include <utility>
#include <vector>

#include "fitter/kora/h/kora_bbox.h"

// Splits points into numbered clusters. Distances are Manhattan, a cluster's centre is that of its box, and
// a clustering costs the sum of its boxes' half-perimeters. Equal input gives equal numbers.
class KORA_KCLUSTER {
public:
    enum METHOD : int {
        QUADRANTS = 0,      // always four; also for any other value
        KMEANS = 1,         // one run
        KMEANS_ITER = 2,    // the best of many runs
        KMEANS_BIPART = 3,  // the same; then the fullest cluster is halved until none is empty
    };
    using LOCATIONS = std::vector<std::pair<float, float>>;

    // One number below k for each location; some numbers may stay unused. Always true.
    bool run(METHOD method, const LOCATIONS* locations, std::vector<unsigned>* result, unsigned k);

    // The last run, as debug lines and as one more line of the file "cluster.txt".
    void show() const;
    void write() const;

private:
    struct KORA_KCLUSTER_POINT {
        float x, y;
        unsigned cluster;
    };

    void add_point(float x, float y);
    void save_clusters(std::vector<unsigned>* clusters) const;
    void restore_clusters(const std::vector<unsigned>* clusters);
    void update_centroid();  // the boxes anew, from the points' numbers
    bool remove_empty_clusters();
    int num_clusters() const;  // that hold points
    float cluster_cost() const;

    void cluster_quadrants();
    void cluster_x();
    void cluster_y();

    void initialize_kmeans(unsigned k, std::mt19937* rng);  // null: no random choices
    void core_kmeans();
    void cluster_kmeans(unsigned k, std::mt19937* rng);
    void cluster_kmeans_iter(unsigned k);
    void cluster_kmeans_bipart(unsigned k);
    bool split_in_two();

    unsigned m_k = KORA_BBOX::NUM_QUADRANTS;
    std::vector<KORA_KCLUSTER_POINT> m_points;  // in the caller's order
    std::vector<KORA_BBOX> m_clusters;          // by number
    KORA_BBOX m_bbox;                           // of all points
};
