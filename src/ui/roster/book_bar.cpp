/*
 * Lays out the controls above the address book and turns what the user does with them into calls
 * of the functions in calls_t. Nothing here changes the book or the list: the owner does that, and
 * reports back through the show_ methods, which redraw the control concerned. The paging buttons
 * work out their target from the page and page count that show_page() stored last.
 */
#include "ui/roster/book_bar.h"

#include "base/text/format.h"
#include "ui/toolkit/texts.h"
#include "ui/toolkit/window.h"

namespace app {

namespace {

// On a small screen with large letters, there is no room for its text.
string_t add_text() {
    // At 799 the text is empty and the button has its drawing alone; at 800 the text appears.
    constexpr int32_t least_width = 800; // with the longest translation
    return screen_size().width < least_width ? string_t() : tr("kl.abook.menu.add_item");
}

} // namespace

button_style_t flat_tool(const char* drawing) {
    return {.drawing = {drawing, 18},
            .fill = page_grey,
            .hovered = rgb(210, 210, 210),
            .pressed = rgb(210, 210, 210),
            .has_outline = false,
            .size = {30, 30}};
}

// The paging buttons read page_ and pages_ when clicked, not when built, so they follow each
// show_page(). Both are unsigned: on page 0, page_ - 1 would wrap round, which is why show_page()
// greys previous_ there.
book_bar_t::book_bar_t(const calls_t& calls)
    : book_({.drawing = {"phone_book", 18}, .tooltip = tr("kl.menu.address_book")}, calls.books),
      add_(add_text(), calls.add, flat_tool("contact_plus")),
      search_({.hint = tr("kl.abook.filter.search"), .can_be_cleared = true}, calls.leave),
      order_({.tooltip = tr("kl.abook.view.order"), .has_arrow = false}, calls.orders),
      look_({.tooltip = tr("kl.abook.view.title"), .has_arrow = false}, calls.looks),
      first_(
          "", [turn = calls.turn] { turn(0); }, flat_tool("page_first")),
      previous_(
          "", [this, turn = calls.turn] { turn(page_ - 1); }, flat_tool("chevron_left")),
      next_(
          "", [this, turn = calls.turn] { turn(page_ + 1); }, flat_tool("chevron_right")),
      last_(
          "", [this, turn = calls.turn] { turn(pages_ - 1); }, flat_tool("page_last")),
      size_({.tooltip = tr("kl.abook.view.per_page"), .size = {60, 30}}, calls.sizes),
      all_({.spacing = 5}, {{book_, 90, 255}, {search_, 60, 300}}, book_, upright_rule(), add_, search_,
           order_, look_, first_, previous_, centered(place_), next_, last_, size_) {
    // A button without text still has to say what it does, so its name goes into the tooltip.
    if (add_text().is_empty())
        add_.set_tooltip(tr("kl.abook.menu.add_item"));
    first_.set_tooltip(tr("kl.abook.page.first"));
    previous_.set_tooltip(tr("kl.abook.page.previous"));
    next_.set_tooltip(tr("kl.abook.page.next"));
    last_.set_tooltip(tr("kl.abook.page.last"));
    search_.set_tooltip(tr("kl.abook.filter.search"));
    search_.on_change(calls.search);
    // Only a step downwards leaves the field; one upwards does nothing.
    search_.on_step([leave = calls.leave](int32_t step) {
        if (step > 0)
            leave();
    });
    add(grow(all_));
}

void book_bar_t::show_book(const string_t& name, bool is_there) {
    book_.show({"phone_book", 18}, name);
    search_.set_enabled(is_there);
}

void book_bar_t::offer_forms(bool on) {
    book_.set_enabled(on);
    add_.set_enabled(on);
}

void book_bar_t::show_order(bool is_descending) {
    order_.show({is_descending ? "sort_down" : "sort_up", 18}, {});
}

void book_bar_t::show_look(uint32_t look) {
    constexpr const char* drawings[] = {"tiles", "list", "small_tiles"};
    // A number past the last drawing leaves the former one in place.
    if (look < std::size(drawings))
        look_.show({drawings[look], 18}, {});
}

void book_bar_t::show_page(uint32_t page, uint32_t pages) {
    page_ = page;
    pages_ = pages;
    place_.set_text(string_format("%u/%u", page + 1, pages));
    for (button_t* const back : {&first_, &previous_})
        back->set_enabled(page > 0);
    // Adding on the left avoids pages - 1, which would wrap for an empty list: with 0 pages, 1 < 0
    // is false and both turn grey.
    for (button_t* const on : {&next_, &last_})
        on->set_enabled(page + 1 < pages);
}

void book_bar_t::show_size(uint32_t size) {
    size_.show({}, string_format("%u", size));
}

} // namespace app
