#include "roster/tag_tree.h"

#include <algorithm>

namespace app {

using namespace base;

tag_node_t make_tag_tree(const array_t<vorlix::roster_tag_t>& tags) {
    constexpr uint32_t max_folders = 20; // above each other: whoever walks the tree does so by recursion
    tag_node_t root;
    for (const vorlix::roster_tag_t& tag : tags) {
        tag_node_t* parent = &root;
        const char_view_t name = tag.tag_name;
        uint32_t folders = 0;
        for (size_t end = name.find('/'); end != name.npos && folders < max_folders;
             end = name.find('/', end + 1), ++folders) {
            const char_view_t folder = name.substr(0, end);
            const auto known =
                std::find_if(parent->children.rbegin(),
                             parent->children.rend(),
                             [&](const tag_node_t& child) { return child.tag.tag_name == folder; });
            parent = known != parent->children.rend() ? &*known
                                                      : &parent->children.emplace_back(tag_node_t{{folder}});
        }
        parent->children.push_back({tag});
    }
    return root;
}

std::vector<string_t> tag_branch(const array_t<vorlix::roster_tag_t>& tags, char_view_t top) {
    std::vector<string_t> branch;
    for (const vorlix::roster_tag_t& tag : tags) {
        const string_t& name = tag.tag_name;
        if (name == top || (name.starts_with(top) && name.view()[top.size()] == '/'))
            branch.push_back(name);
    }
    std::ranges::stable_sort(branch, std::ranges::greater(), [](const string_t& tag) {
        return std::ranges::count(tag.view(), '/');
    });
    return branch;
}

const tag_node_t* find_tag(const tag_node_t& root, char_view_t name) {
    for (const tag_node_t& child : root.children) {
        if (child.tag.tag_name == name)
            return &child;
        if (const tag_node_t* const found = find_tag(child, name))
            return found;
    }
    return nullptr;
}

} // namespace app
