#include "ui/toolkit/tabs.h"

#include <algorithm>
#include <numeric>

#include "base/errors/exception.h"
#include "ui/toolkit/field_name.h"
#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"
#include "ui/toolkit/texts.h"

namespace app {

class tab_view_t::tab_t : public control_t {
public:
    tab_t(const tab_style_t& style, callable_t<void()> clicked, callable_t<void()> closed)
        : control_t(keys_t::space_and_return), label_("", {.font = "DejaVu Sans 10", .is_cut = true}),
          image_(style.drawing),
          cross_({.drawing = {"cross", 10}, .hovered = alert_red, .border = 3}, std::move(closed)) {
        name_field(cross_, tr("kl.about.close"));
        cross_.set_visible(style.can_be_closed);
        image_.set_visible(static_cast<bool>(style.drawing));
        set_title(style.title);
        set_content(row({.spacing = 5, .border = 8}, cross_, image_, label_, gap({0, -1})));
        on_click(std::move(clicked));
    }
    void set_title(const string_t& title) {
        label_.set_text(title);
        PangoAttrList* const look = pango_attr_list_new();
        if (title.starts_with(news_mark)) {
            const GdkColor red = gdk_color(alert_red);
            PangoAttribute* const color = pango_attr_foreground_new(red.red, red.green, red.blue);
            color->end_index = char_view_t(news_mark).size();
            pango_attr_list_insert(look, color);
        }
        gtk_label_set_attributes(GTK_LABEL(label_.gtk()), look);
        pango_attr_list_unref(look);
    }
    void set_drawing(const drawing_t& drawing) {
        if (drawing)
            image_.set(drawing);
        image_.set_visible(static_cast<bool>(drawing));
    }
    int32_t title_width() const {
        PangoLayout* const whole = gtk_widget_create_pango_layout(label_.gtk(), label_.text().c_str());
        int width = 0;
        pango_layout_get_pixel_size(whole, &width, nullptr);
        g_object_unref(whole);
        return width;
    }
    void cut_title(int32_t widest) {
        const int32_t room = title_width() > widest ? unscaled(widest) : -1;
        if (std::exchange(title_room_, room) != room)
            label_.set_size({room, -1});
    }
    void show_cross(bool on) { cross_.set_visible(on); }
    void set_selected(bool on) {
        if (std::exchange(is_selected_, on) != on)
            tell_spoken_state(gtk(), on);
        redraw();
    }
    spoken_role_t role() const override { return spoken_role_t::tab; }
    bool is_on() const override { return is_selected_; }

private:
    void draw(cairo_t* to, extent_t size) override {
        fill(to, rect_t(size), is_selected_ ? page_grey : color_t::grey(216, 255));
        rect_t open_below(size);
        open_below.bottom += scaled(1);
        frame(to, open_below, line_grey);
        if (is_focused()) {
            rect_t inner(size);
            inner.inflate(-scaled(3));
            frame(to, inner, strong_blue);
        }
    }

    bool is_selected_ = false;
    int32_t title_room_ = -1; // as much as it needs
    label_t label_;
    image_t image_;
    icon_button_t cross_;
};

tab_view_t::tab_view_t()
    : strip_({.panel = {.background = strip_grey}}),
      logo_(row({.spacing = 5, .border = 5}, image({"logo", 24}),
                label("Kelvane", {.font = "DejaVu Sans Bold 10"})),
            {}),
      strip_end_({.spacing = 10}), toolbar_({.border = 5, .panel = {.background = page_grey}}),
      header_(column({}, strip_, toolbar_)), area_({.panel = {.background = white}}) {
    strip_.add(logo_, filler(), strip_end_);
    column_t::add(header_, grow(area_));
    signals_t(this, strip_.gtk()).connect<&tab_view_t::on_strip_placed>("size-allocate", true);
    signals_t(this, toolbar_.gtk()).connect<&tab_view_t::on_toolbar_expose>("expose-event");
    signals_t(this, area_.gtk()).connect<&tab_view_t::on_page_left>("remove", true);
}

tab_view_t::~tab_view_t() {
    is_ending_ = true;
    for (const page_t& page : pages_)
        page.page->set_visible(true);
    area_.clear();
}

size_t tab_view_t::index_of(const GtkWidget* page) const {
    return std::ranges::find(pages_, page, &page_t::gtk) - pages_.begin();
}

tab_view_t::page_t& tab_view_t::find(const widget_t& page) {
    const size_t index = index_of(page.gtk());
    if (index == pages_.size())
        throw invalid_argument_exception_t("page");
    return pages_[index];
}

void tab_view_t::add(child_t page, const tab_style_t& style) {
    widget_t& widget = page.widget();
    const callable_t<void()> close = [this, &widget] { this->close(widget); };
    auto tab = std::make_unique<tab_t>(
        style, [this, &widget] { select(widget); }, style.close_asked ? style.close_asked : close);
    strip_.insert(*tab, static_cast<int32_t>(pages_.size()) + 1); // behind the program's name
    area_.add(grow(std::move(page)));
    widget.set_visible(false);
    pages_.push_back({&widget, widget.gtk(), std::move(tab)});
    if (!selected_)
        select(widget);
}

void tab_view_t::select(const widget_t& page) {
    const page_t& found = find(page);
    for (const page_t& other : pages_) {
        other.tab->set_selected(&other == &found);
        other.page->set_visible(&other == &found);
    }
    selected_ = found.page;
    redraw();
    call_handler(on_select_);
}

void tab_view_t::close(const widget_t& page) {
    remove(&find(page) - pages_.data());
}

// It may also leave because its owner deletes it.
void tab_view_t::on_page_left(GtkWidget* page) {
    const size_t index = index_of(page);
    if (!is_ending_ && index < pages_.size())
        remove(index);
}

void tab_view_t::remove(size_t index) {
    const page_t left = std::move(pages_[index]);
    pages_.erase(pages_.begin() + static_cast<ptrdiff_t>(index));
    if (gtk_widget_get_parent(left.gtk) == area_.gtk()) {
        left.page->set_visible(true); // it may come back elsewhere
        area_.remove(*left.page);
    }
    if (left.page != selected_)
        return;
    selected_ = nullptr;
    if (!pages_.empty())
        return select(*pages_[index ? index - 1 : 0].page);
    call_handler(on_select_);
}

// On a small screen the titles share what there is, or the last tabs would lie below the buttons behind them.
void tab_view_t::on_strip_placed(GdkRectangle* place) {
    const int32_t usual = scaled(150), least = scaled(20);
    std::vector<int32_t> titles;
    for (const page_t& page : pages_)
        titles.push_back(page.tab->title_width());
    const auto width = [&titles](int32_t widest) {
        return std::accumulate(titles.begin(), titles.end(), 0, [widest](int32_t sum, int32_t title) {
            return sum + std::min(title, widest);
        });
    };
    GtkRequisition needed;
    gtk_widget_get_child_requisition(strip_.gtk(), &needed);
    const int32_t room = place->width - (needed.width - width(std::min(widest_title_, usual)));
    int32_t widest = usual;
    while (widest > least && width(widest) > room)
        widest -= scaled(5);
    widest_title_ = widest;
    for (const page_t& page : pages_)
        page.tab->cut_title(widest);
}

void tab_view_t::on_logo(callable_t<void()> clicked, const string_t& tooltip) {
    logo_.on_click(std::move(clicked));
    logo_.set_tooltip(tooltip);
}

void tab_view_t::set_title(const widget_t& page, const string_t& title) {
    find(page).tab->set_title(title);
}

void tab_view_t::set_drawing(const widget_t& page, const drawing_t& drawing) {
    find(page).tab->set_drawing(drawing);
}

void tab_view_t::show_cross(const widget_t& page, bool on) {
    find(page).tab->show_cross(on);
}

// The selected tab and the toolbar are one surface: the line between them has a gap there.
bool tab_view_t::on_toolbar_expose(GdkEventExpose* event) {
    const canvas_t canvas(toolbar_.gtk(), event);
    const extent_t size = canvas.size();
    const int32_t line = scaled(1);
    fill(canvas, {0, 0, size.width, line}, line_grey);
    fill(canvas, {0, size.height - line, size.width, size.height}, line_grey);
    if (!selected_)
        return false;
    const rect_t tab = find(*selected_).tab->place();
    const int32_t left = tab.left - toolbar_.place().left;
    fill(canvas, {left + line, 0, left + tab.width() - line, line}, page_grey);
    return false;
}

} // namespace app
