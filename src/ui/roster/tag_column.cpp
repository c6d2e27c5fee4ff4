#include "ui/roster/tag_column.h"

#include <algorithm>

#include "base/text/caseless.h"
#include "base/text/format.h"
#include "ui/toolkit/field_name.h"
#include "ui/toolkit/texts.h"

namespace app {

tag_column_t::tag_column_t(calls_t calls)
    : column_t({.size = {260, -1}, .panel = {.background = white}}), calls_(std::move(calls)),
      find_({.hint = tr("kl.abook.filter.tags"), .can_be_cleared = true}),
      menu_({{.text = tr("kl.abook.menu.remove"),
              .drawing = {"cross"},
              .chosen = [this] { calls_.remove(clicked()); },
              .is_visible = [this] { return !clicked().is_empty(); }},
             {.text = tr("kl.abook.menu.rename"),
              .drawing = {"pen"},
              .chosen = [this] { calls_.rename(clicked()); },
              .is_visible = [this] { return !clicked().is_empty(); }},
             {.text = tr("kl.abook.menu.expand_all"),
              .drawing = {"plus"},
              .chosen = [this] { tree_.open_all(true); }},
             {.text = tr("kl.abook.menu.collapse_all"), .drawing = {"minus"}, .chosen = [this] {
                  tree_.open_all(false);
              }}}) {
    add(column({.spacing = 10, .border = 10},
               row({.spacing = 5, .border = 5},
                   label(tr("kl.abook.tag.label"), {.font = "DejaVu Sans 16", .color = alert_red}),
                   count_),
               find_),
        rule(line_grey),
        grow(column({.border = 6}, grow(scroll_area(tree_)))));
    find_.set_tooltip(tr("kl.abook.filter.tags"));
    name_field(tree_, tr("kl.abook.tag.label"));
    find_.on_change({this, &tag_column_t::on_find});
    tree_.on_select({this, &tag_column_t::on_select});
    tree_.on_menu([this] {
        clicked_ = tree_.at_cursor();
        menu_.show_for(tree_);
    });
    tree_.on_delete([this] {
        clicked_ = tree_.at_cursor();
        const bool is_chosen = clicked_ && std::ranges::count(tree_.selected(), *clicked_) != 0;
        if (is_chosen && !clicked().is_empty()) // else its neighbour has gone, and left it the cursor
            calls_.remove(clicked());
    });
}

std::vector<tree_node_t> tag_column_t::nodes_of(const tag_node_t& parent) {
    std::vector<tree_node_t> nodes;
    for (const tag_node_t& child : parent.children) {
        const string_t& name = child.tag.tag_name;
        const uint32_t slash = name.rfind("/");
        row_key_t key = key_of_name(name);
        const bool is_tag = child.tag.tag_value != 0 || child.children.empty();
        while (!known_.emplace(key, known_t{name, is_tag}).second) // a tag beside a folder of its name
            ++key;
        nodes.push_back({.key = key,
                         .text = slash == string_t::not_found ? name : name.substr(slash + 1),
                         .detail = is_tag ? string_format("%u", child.tag.tag_value) : string_t(),
                         .children = nodes_of(child)});
    }
    return nodes;
}

void tag_column_t::show(const tag_node_t& root) {
    known_.clear();
    tree_.show(nodes_of(root));
    show_count();
    on_select(); // some may have gone
}

string_t tag_column_t::clicked() const {
    const auto found = clicked_ ? known_.find(*clicked_) : known_.end();
    return found == known_.end() ? string_t() : found->second.name;
}

bool tag_column_t::fits(const string_t& name) const {
    return caseless(name).find(found_) != string_t::not_found;
}

void tag_column_t::show_count() {
    const auto count = std::ranges::count_if(
        known_, [this](const auto& tag) { return tag.second.is_tag && fits(tag.second.name); });
    count_.set_text(string_format("%u", static_cast<uint32_t>(count)));
}

void tag_column_t::on_find() {
    found_ = caseless(find_.text());
    if (found_.is_empty())
        tree_.narrow({});
    else
        tree_.narrow([this](const tree_node_t& node) { return fits(known_.at(node.key).name); });
    show_count();
}

void tag_column_t::on_select() {
    if (is_quiet_)
        return;
    std::vector<string_t> now, added;
    for (const row_key_t key : tree_.selected())
        now.push_back(known_.at(key).name);
    const std::vector<string_t> before = chosen_;
    std::erase_if(chosen_, [&](const string_t& tag) { return std::ranges::count(now, tag) == 0; });
    for (const string_t& tag : now)
        if (std::ranges::count(chosen_, tag) == 0)
            added.push_back(tag);
    chosen_.insert(chosen_.end(), added.begin(), added.end());
    if (chosen_ == before)
        return;
    if (found_.is_empty() || added.empty())
        return calls_.chosen();
    // He has found what he was looking for.
    chosen_ = {added.back()};
    is_quiet_ = true;
    find_.set_text("");
    tree_.select(key_of_name(chosen_.front()));
    is_quiet_ = false;
    calls_.found();
}

void tag_column_t::deselect(const string_t& tag) {
    for (const auto& [key, known] : known_)
        if (known.name == tag)
            tree_.deselect(key);
}

void tag_column_t::reset() {
    is_quiet_ = true;
    find_.set_text("");
    tree_.deselect_all();
    chosen_.clear();
    is_quiet_ = false;
}

} // namespace app
