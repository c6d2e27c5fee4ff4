/*
 * Joins a column of clickable titles with an area that shows one section's page. add() only stores
 * how a page is made; select() makes it at the first visit, puts its scroll area into the column
 * at the right and tells the listener. A click on a title goes through select() as well, so the
 * title, the header and the page change together.
 */
#include "ui/toolkit/section_view.h"

#include <algorithm>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/image.h"
#include "ui/toolkit/page_scroll.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"
#include "ui/toolkit/window.h"

namespace app {

namespace {

constexpr color_t section_red = rgb(252, 66, 54);
constexpr text_style_t title_style = {.font = "DejaVu Sans 14", .color = section_red, .wraps = true};
constexpr int32_t page_width = 600; // of a usual one, with its scroll bar

} // namespace

class section_view_t::item_t final : public toggle_t {
public:
    item_t(const string_t& title, const drawing_t& drawing, const radio_group_t& group,
           callable_t<void()> clicked)
        : toggle_t(keys_t::space_and_return, buttons_t::any, true, &group), drawing_(drawing),
          title_(title, wrapped) {
        set_content(row({.spacing = 10, .border = 8}, gap({12, 0}), aligned(0, 0.5, image_), grow(title_)));
        on_click(std::move(clicked));
        // Gives the title and the picture their first colours, for which no change of state has
        // come yet.
        on_look_changed();
    }
    spoken_role_t role() const override { return spoken_role_t::tab; }

private:
    void on_look_changed() override {
        const color_t color = is_on() ? section_red : is_hovered() ? strong_blue : black;
        title_.set_color(color);
        drawing_.color = is_on() || is_hovered() ? color : dark_grey;
        image_.set(drawing_);
    }
    void draw(cairo_t* to, extent_t size) override {
        if (is_on())
            fill(to, rect_t({0, scaled(4)}, {scaled(10), size.height - scaled(4)}), section_red);
        if (is_focused())
            frame(to, rect_t(size), strong_blue);
    }

    drawing_t drawing_;
    image_t image_;
    label_t title_;
};

section_view_t::section_view_t(const string_t& title)
    : row_t({.panel = {.background = white}}), items_({.panel = {.background = white}}),
      header_("", title_style) {
    const int32_t room = screen_size().width - 20;
    // On a screen 1024 wide, 404 are left beside a page and the list gets 300. At 800 it would be
    // 180, so the list gets 200 and the page below 580 instead of 600.
    const int32_t list_width = std::clamp(room - page_width, 200, 300);
    // The class has its own add() for sections, which hides that of the row.
    row_t::add(column({},
                      row({.border = 13}, gap({12, 0}), grow(label(title, title_style))),
                      gap({list_width, 0}),
                      grow(scroll_area(items_))),
               upright_rule(),
               grow(column({},
                           row({.border = 13}, grow(header_)),
                           rule(),
                           gap({std::min(page_width, room - list_width), 0}),
                           grow(area_))));
}

section_view_t::~section_view_t() {
    // The scroll areas belong to sections_, not to this column, so they are taken out of it first.
    area_.clear();
}

void section_view_t::add(const string_t& title, const drawing_t& drawing, make_t make) {
    // The click keeps the index and no reference, since the vector may move its elements as it
    // grows. Sections are only ever appended, so the index stays right.
    const uint32_t index = static_cast<uint32_t>(sections_.size());
    sections_.push_back(
        {title, std::move(make), std::make_unique<item_t>(title, drawing, group_, [this, index] {
             select(index);
             // The Tab key would lead through all the other titles first.
             gtk_widget_child_focus(area_.gtk(), GTK_DIR_TAB_FORWARD);
         })});
    items_.add(*sections_.back().item);
}

void section_view_t::add_gap() {
    items_.add(gap({-1, 30}));
}

void section_view_t::grab_focus() {
    if (selected_)
        sections_[*selected_].item->grab_focus();
}

void section_view_t::select(uint32_t index) {
    section_t& section = sections_.at(index);
    if (selected_ != index) {
        if (!section.area) {
            // The page is made before anything else changes: if make() raises, the old section
            // stays selected and shown. make() mustn't add sections, as the reference above points
            // into the vector.
            section.area = std::make_unique<scroll_area_t>(section.make());
            // Sideways, too: with large letters, a small screen is narrower than many a page.
            gtk_scrolled_window_set_policy(
                GTK_SCROLLED_WINDOW(section.area->gtk()), GTK_POLICY_AUTOMATIC, GTK_POLICY_AUTOMATIC);
        }
        selected_ = index;
        section.item->set_on(true);
        header_.set_text(section.title);
        area_.clear();
        area_.add(grow(*section.area));
        show_in_list(*section.item);
    }
    // Told even if the section was selected already.
    if (on_select_)
        on_select_();
}

// In a low window, a menu may lead to one that is out of sight.
void section_view_t::show_in_list(const widget_t& item) {
    GtkWidget* const window = gtk_widget_get_toplevel(gtk());
    if (!gtk_widget_is_toplevel(window))
        return;
    gtk_container_check_resize(GTK_CONTAINER(window)); // the list may be new
    // The rectangle starts at 0, 0 because it is meant relative to the item itself.
    page_of(item.gtk()).move_to(rect_t(item.place().extent()));
}

} // namespace app
