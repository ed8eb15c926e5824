/*
 * Checks the change tree against a plain model of it and against fixed listings. An edit changes
 * its cell when it is made and afterwards logs what the tree does with it. The random trials
 * compare that log and the tree's state with the model after each step, and the cell values after
 * each jump to a marker. The model holds no tree: it keeps a list of edit ids for each marker and
 * works out undo, redo and release by comparing such lists.
 */
#include "fitter/kora/h/kora_ctree.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>

#include "fitter/kora/h/kora_msg.h"
#include "tests/fitter/kora/support/debug_lines.h"

namespace {

using EVENTS = std::vector<std::string>;

// Gives a cell a new value. Logs what the tree does with it: undo, redo, and at its end whether the
// edit was kept or dropped.
class SET_CELL : public KORA_CTREE_CHANGE {
public:
    SET_CELL(int id, int& cell, int value, EVENTS& events)
        : m_id(std::to_string(id)), m_cell(cell), m_other(value), m_events(events) {
        // The edit takes effect here, before the tree owns it, and m_other is left with the old
        // value. Two edits of one cell must therefore be undone latest first: starting from 0,
        // edits to 5 and 7 hold 0 and 5, so undoing them gives 5 and then 0.
        std::swap(m_cell, m_other);
    }
    ~SET_CELL() override { m_events.push_back((m_applied ? "keep " : "drop ") + m_id); }
    void undo() override {
        EXPECT_TRUE(m_applied);
        flip("undo ");
    }
    void redo() override {
        EXPECT_FALSE(m_applied);
        flip("redo ");
    }
    void show() override { kora_msg_debug("edit %s", m_id.c_str()); }

private:
    void flip(const char* what) {
        std::swap(m_cell, m_other);
        m_applied = !m_applied;
        m_events.push_back(what + m_id);
    }

    std::string m_id;
    int& m_cell;
    int m_other;  // the value that the cell gets at the next undo or redo
    bool m_applied = true;
    EVENTS& m_events;
};

// What the tree should do, told by paths alone: the edits that lead from the start to each marker
// and to the current state.
struct MODEL {
    using PATH = std::vector<int>;
    struct MARKER {
        KORA_CTREE_MARKER* handle;
        PATH path;
        std::vector<int> cells;  // as they were when the marker was taken
    };

    std::vector<MARKER> markers;
    PATH current;

    // Ids are unique within a trial, so finding the number in a path is enough to know that the
    // edit is still needed there.
    bool is_held(int edit) const {
        auto holds = [edit](const PATH& path) { return std::ranges::count(path, edit) > 0; };
        return holds(current) || std::ranges::any_of(markers, holds, &MARKER::path);
    }

    // Without a marker there is no state to return to, so the edit is expected to be destroyed at
    // once with its effect in place, and current stays empty.
    EVENTS push(int edit) {
        if (markers.empty()) return {"keep " + std::to_string(edit)};
        current.push_back(edit);
        return {};
    }

    // Steps back until current is a prefix of target, then forward. From {1, 2} to {1, 3} this
    // gives undo 2, drop 2 if no marker has it in its path, and redo 3.
    EVENTS go_to(const PATH& target) {
        EVENTS events;
        // The size is tested first because std::equal would read past the end of a shorter target.
        while (current.size() > target.size() ||
               !std::equal(current.begin(), current.end(), target.begin())) {
            const int edit = current.back();
            current.pop_back();
            events.push_back("undo " + std::to_string(edit));
            if (!is_held(edit)) events.push_back("drop " + std::to_string(edit));
        }
        while (current.size() < target.size()) {
            current.push_back(target[current.size()]);
            events.push_back("redo " + std::to_string(current.back()));
        }
        return events;
    }

    EVENTS free(size_t index) {
        EVENTS events;
        // The path is copied and its marker erased first, so that is_held no longer counts it.
        // Edits are then dropped latest first, and if this was the last marker, those that led to
        // the current state are kept, again latest first.
        PATH path = markers[index].path;
        markers.erase(markers.begin() + index);
        for (; !path.empty(); path.pop_back()) {
            if (!is_held(path.back())) events.push_back("drop " + std::to_string(path.back()));
        }
        if (!markers.empty()) return events;
        for (; !current.empty(); current.pop_back()) {
            events.push_back("keep " + std::to_string(current.back()));
        }
        return events;
    }
};

TEST(KORA_CTREE, random_trials_follow_the_model) {
    for (unsigned seed = 0; seed < 300; seed++) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        std::mt19937 random(seed);
        // The cells and the log are declared before the tree, so they outlive the edits that hold
        // references to them.
        std::vector<int> cells(5);
        EVENTS events;
        KORA_CTREE tree;
        MODEL model;
        for (int step = 0; step < 300 || !model.markers.empty(); step++) {
            SCOPED_TRACE("step " + std::to_string(step));
            events.clear();
            EVENTS expected;
            // Out of ten values, five push an edit, two take a marker, two go to a marker and one
            // frees a marker. With no marker left the last three do nothing, and expected stays
            // empty.
            const unsigned action = step < 300 ? random() % 10 : 9;  // in the end free all markers
            if (action < 5) {
                tree.push_change(
                    std::make_unique<SET_CELL>(step, cells[random() % cells.size()], step, events));
                expected = model.push(step);
            } else if (action < 7) {
                model.markers.push_back({tree.get_marker(), model.current, cells});
            } else if (!model.markers.empty()) {
                const size_t index = random() % model.markers.size();
                const MODEL::MARKER marker = model.markers[index];
                if (action < 9) {
                    tree.goto_marker(marker.handle);
                    expected = model.go_to(marker.path);
                    ASSERT_EQ(cells, marker.cells);
                } else {
                    tree.free_marker(marker.handle);
                    expected = model.free(index);
                }
            }
            ASSERT_EQ(events, expected);
            ASSERT_EQ(tree.is_tracking(), !model.markers.empty());
            ASSERT_EQ(tree.is_empty(), model.markers.empty());
        }
    }
}

TEST(KORA_CTREE, listing_shows_each_branch_from_the_start) {
    EVENTS events;
    int cell = 0;
    KORA_CTREE tree;
    auto edit = [&](int id) { tree.push_change(std::make_unique<SET_CELL>(id, cell, id, events)); };
    auto lines_of = [](auto&& show) {
        DEBUG_LINES lines;
        show();
        return lines.take();
    };
    KORA_CTREE_MARKER* start = tree.get_marker();
    edit(1);
    KORA_CTREE_MARKER* first_trial = tree.get_marker();
    tree.goto_marker(start);
    edit(2);
    // The root has a marker and so gets a path of its own, although it also begins the two others.
    EXPECT_EQ(lines_of([&] { tree.show_tree(); }),
              (EVENTS{"root", "  (marker 1)", "root", "  (marker 1)", "edit 1", "  (marker 2)", "root",
                      "  (marker 1)", "edit 2", "  (you are here)"}));
    EXPECT_FALSE(tree.is_impl(first_trial->node));
    EXPECT_TRUE(tree.is_impl(start->node));

    // Ids start again once the last marker is gone.
    tree.free_marker(first_trial);
    tree.free_marker(start);
    start = tree.get_marker();
    EXPECT_EQ(lines_of([&] { tree.show_tree(); }), (EVENTS{"root", "  (marker 1)", "  (you are here)"}));
    tree.free_marker(start);
}

// The death test runs its block in a child process, where the tree is destroyed while a marker is
// still out. The pattern escapes the parentheses to match them literally.
TEST(KORA_CTREE, forgotten_marker_ends_the_process) {
    EXPECT_DEATH(
        {
            KORA_CTREE tree;
            tree.get_marker();
        },
        "is_empty\\(\\)");
}

}  // namespace
