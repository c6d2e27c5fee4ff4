#include "ui/roster/filter_bar.h"

#include "ui/roster/book_bar.h"
#include "ui/toolkit/tag_chip.h"
#include "ui/toolkit/texts.h"

namespace app {

filter_bar_t::filter_bar_t(callable_t<void(const string_t&)> removed, callable_t<void()> reset)
    : removed_(std::move(removed)),
      tag_row_({.spacing = 5, .border = 3},
               aligned(0, 0, column({.border = 4}, label(tr("kl.abook.filter.hint.tags")))), grow(tags_)),
      text_row_({.spacing = 5, .border = 5}, centered(label(tr("kl.abook.filter.hint.text"))), grow(text_)) {
    auto all = button("", std::move(reset), flat_tool("cross"));
    all->set_tooltip(tr("kl.abook.filter.reset"));
    add(row({.spacing = 5, .border = 5}, grow(column({}, tag_row_, text_row_)), centered(std::move(all))),
        rule(line_grey));
    show({}, {});
}

void filter_bar_t::show(const std::vector<string_t>& tags, const string_t& text) {
    if (tags != shown_tags_) {
        tags_.clear();
        for (const string_t& tag : tags)
            tags_.add(tag_chip_t::removable(tag, tags, [removed = removed_, tag] { removed(tag); }));
        shown_tags_ = tags;
    }
    tag_row_.set_visible(!tags.empty());
    text_.set_text(text);
    text_row_.set_visible(!text.is_empty());
    set_visible(!tags.empty() || !text.is_empty());
}

} // namespace app
