/*
 * Checks which observers a manager tells, how often and in what order, by letting each call add a
 * letter to a string or raise a count. Observers are listed per manager and per kind. The tests
 * change these lists between notifications, by destroying an observer, and from inside a call that
 * is still running.
 */
#include "ktl/ktl_callback.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

struct OBSERVER : KTL::OBSERVER_BASE {
    explicit OBSERVER(std::function<void()> new_call) : call(std::move(new_call)) {}
    std::function<void()> call;
};

struct MANAGER : KTL::CALLBACK_MGR_BASE {
    MANAGER() : CALLBACK_MGR_BASE(2) {}
    void tell(unsigned kind) {
        notify<OBSERVER>(kind, [](OBSERVER& observer) { observer.call(); });
    }
};

TEST(KTL_CALLBACK, told_once_in_order_and_by_kind) {
    MANAGER manager;
    std::string told;
    OBSERVER a([&] { told += 'a'; }), b([&] { told += 'b'; });
    // b joins first and is told first. Its second attach must add nothing, or the result would
    // hold another b.
    manager.attach_or_detach(0, &b, true);
    manager.attach_or_detach(0, &a, true);
    manager.attach_or_detach(0, &b, true);
    manager.attach_or_detach(1, &a, true);
    manager.tell(0);
    EXPECT_EQ(told, "ba");
    // The second detach finds nothing to remove and must do no harm. After it, both kinds reach
    // only a, which adds "aa" to "ba".
    manager.attach_or_detach(0, &b, false);
    manager.attach_or_detach(0, &b, false);
    manager.tell(0);
    manager.tell(1);
    EXPECT_EQ(told, "baaa");
}

TEST(KTL_CALLBACK, a_destroyed_observer_leaves_all_lists_of_all_managers) {
    MANAGER first, second;
    int count = 0;
    {
        OBSERVER observer([&] { ++count; });
        first.attach_or_detach(0, &observer, true);
        first.attach_or_detach(1, &observer, true);
        second.attach_or_detach(1, &observer, true);
    }
    // An entry left in one of the lists would now call a destroyed observer.
    for (const unsigned kind : {0, 1}) {
        first.tell(kind);
        second.tell(kind);
    }
    EXPECT_EQ(count, 0);
}

// While b is told, some observers leave or join; each one that stays is told exactly once.
TEST(KTL_CALLBACK, changes_during_a_notification) {
    const struct {
        std::string leaving;
        std::string told;
        // n joins during the first round but is told only from the second on. A leaving a still
        // shows in told, because its turn came before b's.
        std::string told_next;
    } rows[] = {
        {"a", "abcd", "bcdn"}, {"b", "abcd", "acdn"}, {"c", "abd", "abdn"},
        {"ab", "abcd", "cdn"}, {"acd", "ab", "bn"},   {"abcd", "ab", "n"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.leaving);
        MANAGER manager;
        std::string told;
        // Declared after the manager, so the observers are destroyed while it still exists.
        std::map<char, std::unique_ptr<OBSERVER>> observers;
        const auto join = [&](char name, std::function<void()> call) {
            observers[name] = std::make_unique<OBSERVER>(std::move(call));
            manager.attach_or_detach(0, observers[name].get(), true);
        };
        bool is_first = true;
        for (const char name : std::string("abcd")) {
            join(name, [&, name] {
                told += name;
                // Only the first call of b makes changes; exchange clears the flag, so the second
                // round just records names.
                if (name != 'b' || !std::exchange(is_first, false)) return;
                for (const char leaving : row.leaving) {
                    // b is detached but kept alive, since destroying it would destroy the function
                    // that is running.
                    if (leaving == 'b') {
                        manager.attach_or_detach(0, observers['b'].get(), false);
                    } else {
                        observers.erase(leaving);
                    }
                }
                join('n', [&] { told += 'n'; });
            });
        }
        manager.tell(0);
        EXPECT_EQ(std::exchange(told, ""), row.told);
        manager.tell(0);
        EXPECT_EQ(told, row.told_next);
    }
}

TEST(KTL_CALLBACK, a_notification_inside_another) {
    MANAGER manager;
    std::string told;
    auto c = std::make_unique<OBSERVER>([&] { told += 'c'; });
    OBSERVER a([&] {
        told += 'a';
        // Only the outer call sees exactly "a", so this goes one level deep. The inner round adds
        // a and b, and b destroys c; the outer round then goes on to b and must skip c, which
        // gives "aabb".
        if (told == "a") manager.tell(0);
    });
    OBSERVER b([&] {
        told += 'b';
        c.reset();
    });
    for (OBSERVER* observer : {&a, &b, c.get()}) manager.attach_or_detach(0, observer, true);
    manager.tell(0);
    EXPECT_EQ(told, "aabb");
}

}  // namespace
