/*
 * Checks a tree of instance names, the numeric ids that names get, and options set on a namespace,
 * its root or a name. The tests fill an HDB_NAMESPACE from paths with "|" between the levels and
 * compare pointers, because asking twice for a path has to give the same object. Options are set
 * through HDB_OPTION_TARGET and read back through HDB_DERIVED_OPTION, which also looks at the
 * targets further out.
 */
#include "host/common/hdb.h"

#include <gmock/gmock.h>

#include <optional>

namespace {

// A null option becomes nullopt, so that a test can tell a variable that is set nowhere from one
// set to 0.
std::optional<int> ask(const HDB_OPTION_TARGET* target, ACF_VARIABLE_TYPE_ENUM variable = ACF_MAX_FANOUT) {
    const auto* option = HDB_DERIVED_OPTION<HDB_INT>::get_single_option(target, variable, true);
    return option ? std::optional(option->get_value()) : std::nullopt;
}

TEST(HDB, forms_of_a_name) {
    HDB_NAMESPACE names;
    // The root comes into being with the first name, so this check has to stay ahead of the
    // get_name calls.
    EXPECT_EQ(names.get_root(), nullptr);
    HDB_INSTANCE_NAME* bit = names.get_name("u1|r[3]");
    HDB_INSTANCE_NAME* u1 = names.get_name("u1");
    HDB_INSTANCE_NAME* root = names.get_root();
    EXPECT_EQ(names.get_name("u1|r[3]"), bit);
    EXPECT_EQ(names.get_name(""), root);
    EXPECT_EQ(names.get_rooted_at(), root);

    EXPECT_EQ(bit->get_hpath_to_root(), "top|u1|r[3]");
    EXPECT_EQ(bit->get_short_hpath(0), "u1|r[3]");
    EXPECT_EQ(root->get_short_hpath(0), "");
    EXPECT_EQ(bit->get_unit_name(), "r[3]");
    EXPECT_EQ(bit->get_parent(0), u1);
    EXPECT_EQ(u1->get_parent(0), root);
    EXPECT_EQ(root->get_parent(0), nullptr);

    // From null the path begins with the root's own "top", and from the name itself it is empty.
    // The text starts as "old" to show that it is replaced, not appended to.
    const std::pair<HDB_INSTANCE_NAME*, std::string> below[] = {
        {u1, "r[3]"}, {root, "u1|r[3]"}, {bit, ""}, {nullptr, "top|u1|r[3]"}};
    for (const auto& [from, path] : below) {
        std::string text = "old";
        bit->get_hierarchy_path(from, &text, false, 0);
        EXPECT_EQ(text, path);
    }

    EXPECT_EQ(root->find_in_descendants("u1|r[3]", 1), bit);
    EXPECT_EQ(u1->find_in_descendants("r[3]", 1), bit);
    EXPECT_EQ(root->find_in_descendants("u2|r[3]", 1), nullptr);
    EXPECT_LT(u1->compare(*bit), 0);
    EXPECT_EQ(bit->compare(*bit), 0);
    EXPECT_EQ(names.get_name("a b"), names.get_name("a_b"));

    const unsigned id = HDB_NAME_MGR::get_iname_id(bit);
    EXPECT_EQ(HDB_NAME_MGR::find_iname(id), bit);
    EXPECT_EQ(HDB_NAME_MGR::find_iname(id + 1000), nullptr);
}

TEST(HDB, ids_are_not_used_again) {
    auto names = std::make_unique<HDB_NAMESPACE>();
    const unsigned id = HDB_NAME_MGR::get_iname_id(names->get_name("a"));
    // The old namespace ends here. Its id must then find nothing, although the new namespace gets
    // a name with the same path.
    names = std::make_unique<HDB_NAMESPACE>();
    EXPECT_GT(HDB_NAME_MGR::get_iname_id(names->get_name("a")), id);
    EXPECT_EQ(HDB_NAME_MGR::find_iname(id), nullptr);
}

TEST(HDB, bits_of_a_bus) {
    HDB_NAMESPACE names;
    HDB_INSTANCE_NAME* bus = names.get_name("u1|r[0]")->get_bus();
    ASSERT_NE(bus, nullptr);
    EXPECT_EQ(bus->get_short_hpath(0), "u1|r");
    EXPECT_EQ(names.get_name("u1|r[1]")->get_bus(), bus);
    EXPECT_NE(names.get_name("u2|r[1]")->get_bus(), bus);
    // A bus needs a base name and then a number in brackets at the very end; each of these breaks
    // one of those conditions.
    for (const char* single : {"r", "r[1]x", "r[x]", "r[]", "[1]", "r]"}) {
        EXPECT_EQ(names.get_name(single)->get_bus(), nullptr) << single;
    }
}

TEST(HDB, unique_names) {
    HDB_NAMESPACE names;
    HDB_INSTANCE_NAME* u1 = names.get_name("u1");
    // Takes the suffix _2 beforehand, so the loop gets the plain name and _1, then has to skip to
    // _3.
    names.get_name("u1|r~dup_2");
    std::vector<std::string> made;
    for (int i = 0; i < 4; ++i) made.push_back(names.make_unique_name(u1, "r~dup")->get_short_hpath(0));
    EXPECT_THAT(made, testing::ElementsAre("u1|r~dup", "u1|r~dup_1", "u1|r~dup_3", "u1|r~dup_4"));
    EXPECT_EQ(names.make_unique_name(nullptr, "r~dup")->get_short_hpath(0), "r~dup");
}

TEST(HDB, option_derivation_order) {
    HDB_NAMESPACE names;
    HDB_INSTANCE_NAME* bit = names.get_name("u1|u2|r[3]");
    // A later target overrides the earlier ones, so each round must answer the value just set. The
    // bus "u1|u2|r" comes between the parent and the bit.
    HDB_OPTION_TARGET* const outer_first[] = {
        &names, names.get_root(), names.get_name("u1"), names.get_name("u1|u2"), names.get_name("u1|u2|r"),
        bit};
    EXPECT_EQ(ask(bit), std::nullopt);
    int value = 0;
    for (HDB_OPTION_TARGET* target : outer_first) {
        target->set_option(ACF_MAX_FANOUT, ++value);
        EXPECT_EQ(ask(bit), value);
    }
    EXPECT_EQ(ask(&names), 1);
    EXPECT_EQ(ask(names.find_section(ACF_DEFAULT_SECTION, "")), 1);
    // Bit 4 does not see the 6 set on bit 3 and takes 5 from their bus.
    EXPECT_EQ(ask(names.get_name("u1|u2|r[4]")), 5);
    EXPECT_EQ(ask(bit, ACF_MAX_LABS), std::nullopt);
    bit->unset_option(ACF_MAX_FANOUT);
    EXPECT_EQ(ask(bit), 5);
}

TEST(HDB, a_false_option_is_set) {
    HDB_NAMESPACE names;
    names.set_option(ACF_ROM_INFERENCE, 0);
    names.set_option(ACF_RAMSTYLE, ACF_VALUE_MLAB);
    const HDB_INSTANCE_NAME* name = names.get_name("u1");
    const auto* rom = HDB_DERIVED_OPTION<HDB_BOOL>::get_single_option(name, ACF_ROM_INFERENCE, true);
    ASSERT_NE(rom, nullptr);
    EXPECT_FALSE(rom->get_value());
    EXPECT_EQ(HDB_DERIVED_OPTION<HDB_ENUM>::get_single_option(name, ACF_RAMSTYLE, true)->get_value(),
              ACF_VALUE_MLAB);
}

TEST(HDB, duplicates_take_own_options_only) {
    HDB_NAMESPACE names;
    HDB_INSTANCE_NAME* from = names.get_name("u1|r");
    HDB_INSTANCE_NAME* to = names.get_name("u2|r");
    // Set on the parent, so "from" derives it but does not own it, and the copy must leave it
    // behind.
    names.get_name("u1")->set_option(ACF_MAX_LABS, 1);
    from->set_option(ACF_MAX_FANOUT, 2);
    to->set_option(ACF_MAX_FANOUT, 3);
    HDB_OPTION_TARGET::duplicate_option(from, to);
    EXPECT_EQ(ask(to), 2);
    EXPECT_EQ(ask(to, ACF_MAX_LABS), std::nullopt);
}

}  // namespace
