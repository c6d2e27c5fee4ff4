#pragma once

#include "ui/toolkit/button.h"
#include "ui/toolkit/covering_area.h"
#include "ui/toolkit/icon_button.h"

namespace app {

// Begins the title of a tab with something that the user hasn't seen yet, and is red there.
inline constexpr const char* news_mark = "\u25cf ";

struct tab_style_t {
    string_t title = {};
    drawing_t drawing = {};
    bool can_be_closed = true;
    callable_t<void()> close_asked = {}; // what its cross does; without it, the page closes
};

// Pages of which one shows, under a row of tabs. A page is any widget. One that its owner keeps comes back as
// it was, when it is added again after it was closed.
class tab_view_t : public column_t {
public:
    tab_view_t();
    ~tab_view_t() override;

    // At the end. The first page is selected at once, others by select().
    void add(child_t page, const tab_style_t& style);
    bool has(const widget_t& page) const { return index_of(page.gtk()) < pages_.size(); }
    uint32_t count() const { return pages_.size(); }
    const widget_t* selected() const { return selected_; } // null without pages

    // For a page that isn't here they raise invalid_argument_exception_t.
    void select(const widget_t& page);
    void close(const widget_t& page); // if it was selected, the one before it is then
    void set_title(const widget_t& page, const string_t& title);
    void set_drawing(const widget_t& page, const drawing_t& drawing); // before the title; or none
    void show_cross(const widget_t& page, bool on);

    // Another page has been selected, or the same one again; or none is left.
    void on_select(callable_t<void()> selected) { on_select_ = std::move(selected); }

    void on_logo(callable_t<void()> clicked, const string_t& tooltip);

    // Room for what else belongs there.
    row_t& strip_end() { return strip_end_; }     // at the right edge
    row_t& toolbar() { return toolbar_; }         // between the tabs and the page
    covering_area_t& header() { return header_; } // the strip and the toolbar

private:
    class tab_t;
    struct page_t {
        widget_t* page;
        GtkWidget* gtk; // is still known when the page goes
        std::unique_ptr<tab_t> tab;
    };
    size_t index_of(const GtkWidget* page) const;
    page_t& find(const widget_t& page);
    void remove(size_t index);
    void on_page_left(GtkWidget* page);
    void on_strip_placed(GdkRectangle* place);
    bool on_toolbar_expose(GdkEventExpose* event);

    std::vector<page_t> pages_;
    widget_t* selected_ = nullptr;
    bool is_ending_ = false;
    int32_t widest_title_ = INT32_MAX; // in pixels
    callable_t<void()> on_select_;
    row_t strip_;
    link_area_t logo_;
    row_t strip_end_;
    row_t toolbar_;
    covering_area_t header_;
    column_t area_;
};

} // namespace app
