#pragma once

#include <deque>
#include <vector>

#include "ui/toolkit/drawing.h"
#include "ui/toolkit/widget.h"

using GtkTextBuffer = struct _GtkTextBuffer;
using GtkTextMark = struct _GtkTextMark;

namespace app {

// A text on a panel of its own.
struct bubble_t {
    enum class tail_t { none, left, right };
    color_t color;
    tail_t tail = tail_t::none; // which points to who says it
    drawing_t drawing = {};     // beside the text, without a title
    string_t title = {};        // a line above it
    string_t text = {};
    string_t time = {}; // at the upper right corner
};

// Texts one below the other, which can be selected and copied as one. It always returns to the last one.
// What it holds is laid out, so its owner keeps earlier ones back until somebody scrolls up to them.
class bubble_list_t : public widget_t {
public:
    bubble_list_t();
    size_t count() const { return shown_.size(); }
    void replace(size_t dropped, std::vector<bubble_t> added); // the first ones, and behind the last one
    void add_above(std::vector<bubble_t> earlier);             // the one that was the first stays in sight
    void on_top(callable_t<void()> reached) { top_reached_ = std::move(reached); }

private:
    struct shown_t {
        GtkTextMark* start;
        bubble_t bubble; // without its title and text, which the buffer has
    };

    GtkTextBuffer* buffer() const;
    shown_t insert(int offset, bubble_t bubble);
    void drop(size_t count);
    void scroll_to_end();
    void on_scroll();
    void on_size_allocate(GdkRectangle* place);
    bool on_expose(GdkEventExpose* event);
    void draw(cairo_t* to, const bubble_t& bubble, const rect_t& place);

    GtkWidget* const view_;
    GtkTextMark* end_ = nullptr;
    std::deque<shown_t> shown_;
    bool is_changing_ = false;
    callable_t<void()> top_reached_;
};

} // namespace app
