#include "roster/items.h"

#include <gtest/gtest.h>

#include "base/system/program.h"
#include "roster/tag_tree.h"

namespace app {
namespace {

roster_item_t made(uint32_t id, const char* alias, const char* address, const char* name = "") {
    roster_item_t item;
    item.cid = id;
    item.alias = alias;
    item.address = address;
    item.name = name;
    return item;
}

TEST(items, mean_the_same_computer_by_what_both_have) {
    const struct {
        roster_item_t a, b;
        bool are_same;
    } cases[] = {
        {made(5, "x@kl", ""), made(5, "y@kl", ""), true},
        {made(5, "x@kl", ""), made(6, "x@kl", ""), false},
        {made(5, "x@kl", ""), made(0, "x@kl", ""), true},
        {made(5, "", ""), made(0, "", "10.0.0.1"), false}, // though neither has a name
        {made(0, "", "10.0.0.1:80"), made(0, "", "10.0.0.1"), false},
        {made(0, "x@kl", "pc"), made(5, "", "pc"), true},
        {made(0, "", ""), made(0, "", ""), false},
    };
    for (const auto& [a, b, are_same] : cases) {
        EXPECT_EQ(is_same(a, b), are_same) << display_text(a).c_str();
        EXPECT_EQ(is_same(b, a), are_same) << display_text(a).c_str();
    }
}

TEST(items, can_have_some_aliases) {
    const char *const invalid = "kl.alias.invalid", *const too_long = "kl.alias.too_long";
    const std::pair<const char*, const char*> cases[] = {
        {"", ""},
        {"office-pc", ""},
        {"Office_1.a@kl", ""},
        {"@kl", ""},
        {"office pc", invalid},
        {"office@home", invalid},
        {"büro", invalid},
        {"1234567890123456789012345", ""},
        {"1234567890123456789012345@kl", ""},
        {"12345678901234567890123456", too_long},
        {"1234567890 1234567890 1234567890", too_long},
    };
    for (const auto& [alias, trouble] : cases)
        EXPECT_STREQ(alias_trouble(alias), trouble) << alias;

    set_custom_prefix("acme");
    EXPECT_STREQ(alias_trouble("office@acme"), "");
    EXPECT_STREQ(alias_trouble("office@kl"), invalid);
    set_custom_prefix("kl");
}

std::string tree_text(const tag_node_t& node) {
    std::string text;
    for (const tag_node_t& child : node.children) {
        const std::string below = tree_text(child);
        text += (text.empty() ? "" : " ") + std::string(child.tag.tag_name.view());
        text += below.empty() ? "" : "(" + below + ")";
    }
    return text;
}

TEST(items, have_tags_in_folders) {
    const auto tree = [](const std::vector<const char*>& names) {
        base::array_t<vorlix::roster_tag_t> tags;
        for (const char* const name : names)
            tags.push({name, 1});
        return make_tag_tree(tags);
    };
    EXPECT_EQ(tree_text(tree({"a/b/c", "a"})), "a(a/b(a/b/c)) a");
    EXPECT_EQ(tree_text(tree({"a", "a/b/c", "a/d", "b"})), "a(a/b(a/b/c) a/d) b");
    const tag_node_t found = tree({"a/b/c"});
    EXPECT_EQ(find_tag(found, "a/b")->children.size(), 1u);
    EXPECT_EQ(find_tag(found, "b"), nullptr);
    const string_t deep(60000, '/');
    EXPECT_NE(find_tag(tree({deep.c_str()}), deep), nullptr);
}

TEST(items, have_a_place_in_each_order) {
    using vorlix::roster_place_t;
    const roster_item_t zoe = made(5, "beta", "", "Zoe"), gamma = made(9, "", "Gamma", "anna");
    const std::pair<uint8_t, bool> orders[] = {
        // and whether the first one stands before the second
        {roster_place_t::by_name, false},
        {roster_place_t::by_id, true},
        {roster_place_t::by_address, true},
        {roster_place_t::by_address_too, true},
        {roster_place_t::by_state, true},
    };
    for (const auto& [key, is_first] : orders)
        EXPECT_EQ(roster_place_t(zoe, key, 2) < roster_place_t(gamma, key, 1), is_first) << int{key};
}

} // namespace
} // namespace app
