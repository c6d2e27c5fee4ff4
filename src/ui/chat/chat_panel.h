#pragma once

#include "base/text/views.h"
#include "ui/chat/conversation.h"
#include "ui/toolkit/icon_button.h"
#include "ui/toolkit/text_area.h"
#include "ui/toolkit/timer.h"

namespace app {

// What was said, and a field for what comes next. What stands in it when nobody can get it stays there.
class chat_panel_t : public column_t {
public:
    explicit chat_panel_t(callable_t<void()> heard); // the other one has said something

    void set_chat(chat_t* chat); // null: it goes, and what was said stays
    void refresh();
    bool is_written_in() const { return !view_trim(text_.text()).empty(); }
    void grab_focus() override { text_.grab_focus(); }

private:
    void take();
    void send();
    void open_log();

    const callable_t<void()> heard_;
    chat_t* chat_ = nullptr;
    uint64_t seen_ = 0;
    bool is_resting_ = false;
    ui_timer_t rest_{{this, &chat_panel_t::take}};

    conversation_t said_;
    text_area_t text_{{.size = {-1, 60}}};
    icon_button_t send_{{.drawing = {"send", 20}}, {this, &chat_panel_t::send}};
    icon_button_t log_{{.drawing = {"list", 12}}, {this, &chat_panel_t::open_log}};
};

} // namespace app
