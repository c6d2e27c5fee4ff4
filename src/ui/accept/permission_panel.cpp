#include "ui/accept/permission_panel.h"

#include <algorithm>
#include <iterator>
#include <map>

#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr icon_button_style_t toggle_style(const char* drawing) {
    return {.drawing = {drawing, 32, color_t::grey(150, 255)},
            .hovered = dark_grey,
            .pressed = accept_green,
            .pressed_background = page_grey,
            .badge = {"check", 12, accept_green}, // not by colour alone
            .stays_on = true,
            .border = 6};
}

} // namespace

struct permission_panel_t::line_t {
    line_t(const right_t& its_right, const changed_t& changed)
        : right(its_right), check_box(tr(right.text)),
          line({.spacing = 0}, gap({right.needs ? 20 : 0, -1}), grow(check_box)) {
        check_box.on_click([this, &changed] { changed(right.permission, check_box.is_on()); });
        if (!right.button.drawing)
            return;
        toggle = std::make_unique<icon_button_t>(toggle_style(right.button.drawing), [this, &changed] {
            changed(right.permission, toggle->is_on());
        });
        toggle->set_tooltip(tr(right.button.tooltip));
    }

    void show(const accept_status_t& status) {
        const bool is_there = status.permissions[right.permission].is_supported();
        const bool is_on = status.profile.has(right.permission);
        const bool can_change = status.can_change(right.permission) &&
                                (!right.needs || status.profile.has(*right.needs)) &&
                                status.state != accept_status_t::state_t::closed;
        line.set_visible(is_there);
        check_box.set_on(is_on);
        check_box.set_enabled(can_change);
        if (!toggle)
            return;
        toggle->set_visible(is_there);
        toggle->set_on(is_on);
        toggle->show_badge(is_on);
        toggle->set_enabled(can_change);
    }

    const right_t& right;
    check_box_t check_box;
    row_t line;
    std::unique_ptr<icon_button_t> toggle;
};

permission_panel_t::permission_panel_t(changed_t changed)
    : column_t({.spacing = 3}), changed_(std::move(changed)), more_(tr("kl.cfg.sec.perm.btn.more"), list_) {
    std::map<uint8_t, icon_button_t*> places;
    for (const right_t& right : all_rights()) {
        if (!right.text)
            continue;
        lines_.push_back(std::make_unique<line_t>(right, changed_));
        list_.add(lines_.back()->line);
        if (right.button.place)
            places[right.button.place] = lines_.back()->toggle.get();
    }
    for (const auto& [place, toggle] : places)
        toggles_.push_back(toggle);
    list_.set_size({320, -1}); // a line for each
    add(first_toggles_, row({}, last_toggles_, filler(), aligned(1, 0.5, more_)));
}

permission_panel_t::~permission_panel_t() = default;

void permission_panel_t::show(const accept_status_t& status) {
    for (const auto& line : lines_)
        line->show(status);
    arrange_toggles();
}

// Two rows, or the window would be as wide as all of them.
void permission_panel_t::arrange_toggles() {
    constexpr size_t most_in_row = 5;
    std::vector<icon_button_t*> shown;
    std::ranges::copy_if(toggles_, std::back_inserter(shown), &icon_button_t::is_visible);
    if (shown == shown_toggles_)
        return;
    shown_toggles_ = shown;
    first_toggles_.clear();
    last_toggles_.clear();
    for (size_t at = 0; at < shown.size(); ++at)
        (at < most_in_row ? first_toggles_ : last_toggles_).add(*shown[at]);
}

} // namespace app
