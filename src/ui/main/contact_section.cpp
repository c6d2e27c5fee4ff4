#include "ui/main/contact_section.h"

#include "base/system/platform.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr size_t most_at_first = 200; // more than four lines of any screen
constexpr text_style_t title_style = {.font = "DejaVu Sans 10", .color = rule_grey};

} // namespace

shown_entry_t entry_of(const neighbour_t& neighbour) {
    return {.item = neighbour.item,
            .computer = neighbour.computer,
            .system = os_name(neighbour.system),
            .picture = neighbour.picture};
}

contact_section_t::contact_section_t(const char* title, entry_place_t place, uint32_t small_lines,
                                     source_t source, entry_actions_t& actions)
    : column_t({.spacing = 8}), small_lines_(small_lines), source_(std::move(source)),
      all_(
          tr("kl.abook.view.show_all"), [this] { show_all(!shows_all_); }, title_style),
      nobody_(tr("kl.dlg.closed.wol_no_device.title"), title_style), view_(place, actions) {
    const auto add_look = [this](const char* drawing, const char* name, entry_look_t its_look) {
        auto button = std::make_unique<icon_button_t>(
            icon_button_style_t{.drawing = {drawing, 16, rule_grey}, .border = 3}, looks_, [this, its_look] {
                set_look(its_look);
            });
        button->set_tooltip(tr(name));
        buttons_.add(std::move(button));
    };
    add_look("tiles", "kl.abook.view.big_tiles", entry_look_t::big_tiles);
    add_look("list", "kl.abook.view.list", entry_look_t::rows);
    add_look("small_tiles", "kl.abook.view.small_tiles", entry_look_t::small_tiles);
    add(rule(line_grey),
        row({.spacing = 10}, centered(label(tr(title), title_style)), centered(all_), filler(), buttons_),
        nobody_,
        view_);
    view_.on_more({this, &contact_section_t::refresh});
    refresh();
}

void contact_section_t::show() {
    const uint32_t lines = look_ == entry_look_t::big_tiles ? 1
                           : look_ == entry_look_t::rows    ? 4
                                                            : small_lines_;
    view_.limit_lines(shows_all_ ? 0 : lines);
    view_.show(source_(shows_all_ ? SIZE_MAX : most_at_first), static_cast<uint32_t>(look_));
    refresh();
}

void contact_section_t::set_look(entry_look_t look) {
    look_ = look;
    show();
}

void contact_section_t::show_all(bool on) {
    shows_all_ = on;
    all_.set_text(tr(on ? "kl.abook.view.show_less" : "kl.abook.view.show_all"));
    show();
}

void contact_section_t::refresh() {
    all_.set_visible(shows_all_ || view_.has_more());
    nobody_.set_visible(view_.count() == 0);
}

} // namespace app
