#include "roster/tag_tree.h"

#include <algorithm>

namespace app {

using namespace base;

tag_node_t make_tag_tree(const list_t<vorlix::roster_tag_t>& tags) {
    tag_node_t root;
    for (const vorlix::roster_tag_t& tag : tags) {
        tag_node_t* parent = &root;
        const char_view_t name = tag.tag_name;
        for (size_t end = name.find('/'); end != name.npos; end = name.find('/', end + 1)) {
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
