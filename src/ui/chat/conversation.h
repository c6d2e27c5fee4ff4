#pragma once

#include <deque>
#include <vector>

#include "channels/chat.h"
#include "ui/toolkit/widget.h"

using GtkTextBuffer = struct _GtkTextBuffer;
using GtkTextMark = struct _GtkTextMark;

namespace app {

// What two people have said, each entry in a bubble. It always returns to the newest one, and its texts can
// be copied. However much it holds, only the newest are laid out, and earlier ones when somebody scrolls up
// to them.
class conversation_t : public widget_t {
public:
    conversation_t();
    void add(const std::vector<chat_history_t::entry_t>& entries);

private:
    struct shown_t {
        GtkTextMark* start;
        chat_history_t::entry_t entry;
    };
    using number_t = uint64_t; // in the history

    GtkTextBuffer* buffer() const;
    number_t first_before(number_t end) const;
    shown_t insert(int offset, const chat_history_t::entry_t& entry);
    void drop_before(number_t first);
    void add_earlier();
    void scroll_to_end();
    void on_scroll();
    void on_size_allocate(GdkRectangle* place);
    bool on_expose(GdkEventExpose* event);
    void draw(cairo_t* to, const shown_t& shown, const GdkRectangle& place);

    GtkWidget* const view_;
    GtkTextMark* end_ = nullptr;
    chat_history_t history_;
    std::deque<shown_t> shown_; // up to its end
    number_t first_shown_ = 0;
    bool is_changing_ = false;
};

} // namespace app
