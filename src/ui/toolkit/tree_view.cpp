/*
 * Shows a tree as a flat list of rows. refresh() walks roots_ and fills shown_, whose indices are
 * the row numbers that the list passes to the callbacks, so a change to the nodes, the filter or
 * what is open has to end with it. Nodes without a row are noted in hidden_. Selection and
 * openness go by key, because row numbers change with each refresh and shown_ merely points into
 * roots_.
 */
#include "ui/toolkit/tree_view.h"

#include <algorithm>

#include "base/errors/exception.h"

namespace app {

namespace {

constexpr int32_t row_height = 28;
constexpr int32_t tag_top = 2;
constexpr int32_t tag_height = 24;
constexpr int32_t indent = 16;
constexpr int32_t tag_border = 10; // beside its text
constexpr int32_t detail_gap = 5;
constexpr color_t tag_grey = rgb(216, 216, 216);
constexpr text_style_t name_style = {.color = rgb(34, 34, 34)};
constexpr text_style_t detail_style = {.color = rgb(102, 102, 102)};

// Level 2 begins at 2 + 2 * 16 = 34.
int32_t expander_left(uint32_t level) {
    return 2 + static_cast<int32_t>(level) * indent;
}

} // namespace

tree_view_t::tree_view_t()
    : rows_({.size = {-1, row_height}, .background = white},
            {.paint = {this, &tree_view_t::paint},
             .name = [this](uint32_t row) { return shown_[row].node->text; },
             .spoken =
                 [this](uint32_t row) {
                     const tree_node_t& node = *shown_[row].node;
                     return node.detail.is_empty() ? node.text : node.text + " " + node.detail;
                 },
             .button_at = [this](uint32_t row, point_t at) { return only_button(is_expander(row, at)); },
             .is_open = [this](uint32_t row) { return shown_[row].is_open; }},
            &selection_) {
    add(grow(rows_));
    rows_.on_open({this, &tree_view_t::turn});
    rows_.on_button([this](uint32_t row, point_t) { turn(row); });
    rows_.on_turn({this, &tree_view_t::turn_by_key});
}

void tree_view_t::show(std::vector<tree_node_t> roots) {
    // The pointers in shown_ are invalid from here until refresh() has replaced them.
    roots_ = std::move(roots);
    refresh();
}

void tree_view_t::narrow(callable_t<bool(const tree_node_t&)> fits) {
    fits_ = std::move(fits);
    // What was closed under the last filter is forgotten. What is open without one stays in open_.
    closed_.clear();
    refresh();
}

// Whether there was any.
bool tree_view_t::add_rows(const std::vector<tree_node_t>& nodes, uint32_t level, bool is_hidden) {
    bool has_any = false;
    for (const tree_node_t& node : nodes) {
        // An index, not a reference: the children are added to the same vector, which may move its
        // elements.
        const size_t place = shown_.size();
        const bool is_open_now = is_open(node.key);
        if (!is_hidden)
            shown_.push_back({&node, level, std::nullopt});
        // Children of a closed node are visited as well: they decide whether it has an expander
        // and whether it passes the filter, and their keys belong in hidden_.
        const bool has_children = add_rows(node.children, level + 1, is_hidden || !is_open_now);
        // A node stays if it fits or something below it does. One that fits doesn't bring along
        // children that don't, and then it has no expander.
        const bool is_wanted = !fits_ || has_children || fits_(node);
        has_any |= is_wanted;
        // Left empty for a node without wanted children, which is how the rest tells that it can't
        // be turned.
        if (!is_hidden && is_wanted && has_children)
            shown_[place].is_open = is_open_now;
        if (!is_hidden && !is_wanted)
            shown_.pop_back(); // none of its children is there, either
        if (is_hidden || !is_wanted)
            hidden_.insert(node.key);
    }
    return has_any;
}

void tree_view_t::refresh() {
    shown_.clear();
    hidden_.clear();
    add_rows(roots_, 0, false);
    std::vector<row_key_t> keys;
    for (const shown_t& row : shown_)
        keys.push_back(row.node->key);
    // The hidden keys go along, as selected() later asks the list about nodes that have no row.
    rows_.show(std::move(keys), hidden_);
}

void tree_view_t::turn(uint32_t row) {
    // Asks whether the node can be turned at all, not whether it is open.
    if (!shown_[row].is_open)
        return;
    const row_key_t key = shown_[row].node->key;
    // Without a filter the open ones are remembered, with one the closed ones. Either way, turning
    // a node puts its key into the set or takes it out.
    std::unordered_set<row_key_t>& turned = fits_ ? closed_ : open_;
    if (!turned.erase(key))
        turned.insert(key);
    refresh();
}

// Right opens a node and then goes to its first child; Left closes it, or goes to the one above it.
bool tree_view_t::turn_by_key(uint32_t row, bool is_right) {
    // Refers into shown_, which turn() rebuilds, so it can't be used after that call.
    const shown_t& at = shown_[row];
    if (at.is_open && *at.is_open != is_right) {
        turn(row);
    } else if (is_right && at.is_open) {
        // An open node has at least one wanted child, and the first is in the next row.
        rows_.select(row + 1);
    } else if (!is_right && at.level) {
        uint32_t above = row;
        // Parents come before their children, so the first lower level upwards is the parent.
        // Level 0 was ruled out before, so this ends at row 0 at the latest.
        while (shown_[above].level >= at.level)
            --above;
        rows_.select(above);
    }
    return true;
}

void tree_view_t::open_all(bool on) {
    const auto turn_all = [&](const auto& self, const std::vector<tree_node_t>& nodes) -> void {
        for (const tree_node_t& node : nodes) {
            // The casts give both branches one type, as insert() and erase() return different
            // ones.
            if (!node.children.empty())
                on ? static_cast<void>(open_.insert(node.key)) : static_cast<void>(open_.erase(node.key));
            self(self, node.children);
        }
    };
    turn_all(turn_all, roots_);
    refresh();
}

std::optional<row_key_t> tree_view_t::at_cursor() const {
    const std::optional<uint32_t> row = rows_.cursor_tile();
    return row ? std::optional(shown_[*row].node->key) : std::nullopt;
}

std::vector<row_key_t> tree_view_t::selected() const {
    std::vector<row_key_t> result;
    // Walks the nodes, not the rows, so a selected node counts even if it is closed away or
    // filtered out. The result has the order of the tree.
    const auto add_selected = [&](const auto& self, const std::vector<tree_node_t>& nodes) -> void {
        for (const tree_node_t& node : nodes) {
            if (rows_.is_marked(node.key))
                result.push_back(node.key);
            self(self, node.children);
        }
    };
    add_selected(add_selected, roots_);
    return result;
}

void tree_view_t::select(row_key_t key) {
    const auto open_above = [&](const auto& self, const std::vector<tree_node_t>& nodes) -> bool {
        return std::ranges::any_of(nodes, [&](const tree_node_t& node) {
            if (node.key == key)
                return true;
            if (!self(self, node.children))
                return false;
            // Reached on the way back from the node that was found, so just those above it are
            // opened, both with and without a filter. An unknown key changes nothing before the
            // exception.
            open_.insert(node.key);
            closed_.erase(node.key);
            return true;
        });
    };
    if (!open_above(open_above, roots_))
        throw invalid_argument_exception_t("key");
    refresh();
    const auto row = std::ranges::find_if(shown_, [&](const shown_t& each) { return each.node->key == key; });
    if (row != shown_.end()) // the filter may hide it
        rows_.select(static_cast<uint32_t>(row - shown_.begin()));
}

bool tree_view_t::is_expander(uint32_t row, point_t at) const {
    const int32_t left = expander_left(shown_[row].level);
    // At level 2 this is 34 to 49. A node that can't be turned has no such place.
    return shown_[row].is_open && at.x >= left && at.x < left + indent;
}

void tree_view_t::paint(cell_painter_t& to, const tile_look_t& look) const {
    const auto& [node, level, is_open] = shown_[look.tile];
    if (look.is_selected)
        to.fill(rect_t(to.size()), selected_blue);
    const int32_t left = expander_left(level);
    if (is_open) {
        const bool is_hovered = look.pointer && is_expander(look.tile, *look.pointer);
        to.draw({*is_open ? "chevron_down" : "chevron_right", 12, is_hovered ? strong_blue : dark_grey},
                {left, (row_height - 12) / 2});
    }
    const int32_t text_left = left + indent + tag_border;
    const int32_t detail_width =
        node->detail.is_empty() ? 0 : to.text_width(node->detail, detail_style) + detail_gap;
    // The detail keeps its width and the name gets the rest. In a row of 300 at level 1, with a
    // detail of 45 including its gap, that is 300 - 44 - 45 - 10 - 2 = 199, and the tag ends 2
    // before the edge. A row that is too narrow leaves 0.
    const int32_t room = std::max(0, to.size().width - text_left - detail_width - tag_border - 2);
    const int32_t text_width = std::min(room, to.text_width(node->text, name_style) + 1);
    const rect_t tag(
        left + indent, tag_top, text_left + text_width + detail_width + tag_border, tag_top + tag_height);
    to.fill(tag, tag_grey);
    to.frame(tag, line_grey);
    to.write(node->text, {text_left, tag.top, text_left + text_width, tag.bottom}, name_style);
    to.write(node->detail,
             {text_left + text_width + detail_gap, tag.top, tag.right - tag_border + 1, tag.bottom},
             detail_style);
}

} // namespace app
