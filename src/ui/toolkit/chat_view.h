#pragma once

#include "ui/toolkit/layout.h"

namespace app {

// A conversation. It always shows the newest entry, and its texts can be copied.
class chat_view_t : public column_t {
public:
    chat_view_t();
    void add_own_message(const string_t& text, const string_t& sender, const string_t& time);
    void add_message(const string_t& text, const string_t& sender, const string_t& time); // of the other side
    void add_notice(const string_t& text, const drawing_t& drawing, const string_t& time);
    uint32_t count() const { return entries_.count(); }

private:
    void on_size_allocate(GdkRectangle* place);

    column_t entries_;
    scroll_area_t area_;
};

} // namespace app
