#include "ui/accept/permission_panel.h"

#include "ui/toolkit/texts.h"

namespace app {

namespace {

struct row_of_right_t {
    permission_id_t permission;
    const char* text;              // behind "more..."
    const char* toggle = nullptr;  // the tooltip of its picture, if it has one
    const char* drawing = nullptr; // the picture
    bool needs_input = false;      // it makes no sense without that
};

// In the order of the list.
constexpr row_of_right_t rows[] = {
    {permission_id_t::input, "kl.cfg.sec.perm.ctrl", "kl.accept.auth.control", "mouse"},
    {permission_id_t::restart, "kl.cfg.sec.perm.restart_pc", nullptr, nullptr, true},
    {permission_id_t::privacy_feature,
     "kl.cfg.sec.perm.privacy_feature",
     "kl.accept.auth.privacy_feature",
     "eye_crossed_out",
     true},
    {permission_id_t::block_input, "kl.cfg.sec.perm.block", nullptr, nullptr, true},
    {permission_id_t::lock_desk, "kl.cfg.sec.perm.lock_account", nullptr, nullptr, true},
};

constexpr icon_button_style_t toggle_style(const char* drawing) {
    return {.drawing = {drawing, 32, color_t::grey(150, 255)},
            .hovered = dark_grey,
            .pressed = accept_green,
            .pressed_background = page_grey,
            .stays_on = true,
            .border = 6};
}

} // namespace

struct permission_panel_t::right_t {
    right_t(const row_of_right_t& its_row, const changed_t& changed)
        : row(its_row), check_box(tr(row.text)),
          line({.spacing = 0}, gap({row.needs_input ? 20 : 0, -1}), grow(check_box)) {
        check_box.on_click([this, &changed] { changed(row.permission, check_box.is_on()); });
        if (!row.toggle)
            return;
        toggle = std::make_unique<icon_button_t>(
            toggle_style(row.drawing), [this, &changed] { changed(row.permission, toggle->is_on()); });
        toggle->set_tooltip(tr(row.toggle));
    }

    void show(const accept_status_t& status) {
        const bool is_there = status.permissions[row.permission].is_supported();
        const bool is_on = status.profile.has(row.permission);
        const bool makes_sense = !row.needs_input || status.profile.has(permission_id_t::input);
        const bool can_change = status.can_change(row.permission) && makes_sense &&
                                status.state != accept_status_t::state_t::closed;
        line.set_visible(is_there);
        check_box.set_on(is_on);
        check_box.set_enabled(can_change);
        if (!toggle)
            return;
        toggle->set_visible(is_there);
        toggle->set_on(is_on && makes_sense);
        toggle->set_enabled(can_change);
    }

    const row_of_right_t& row;
    check_box_t check_box;
    row_t line;
    std::unique_ptr<icon_button_t> toggle;
};

permission_panel_t::permission_panel_t(changed_t changed)
    : changed_(std::move(changed)), more_(tr("kl.cfg.sec.perm.btn.more"), list_) {
    for (const row_of_right_t& row : rows) {
        rights_.push_back(std::make_unique<right_t>(row, changed_));
        list_.add(rights_.back()->line);
        if (row.toggle)
            toggles_.add(*rights_.back()->toggle);
    }
    list_.set_size({320, -1}); // a line for each
    add(toggles_, filler(), aligned(1, 0.5, more_));
}

permission_panel_t::~permission_panel_t() = default;

void permission_panel_t::show(const accept_status_t& status) {
    for (const auto& right : rights_)
        right->show(status);
}

} // namespace app
