#pragma once

#include "ui/toolkit/popup.h"
#include "ui/toolkit/timer.h"

namespace app {

// A text that shows more beside it as long as the pointer is on either. That never takes the keyboard: a key
// opens the same as a popup, which has it.
class hover_popup_t : public control_t {
public:
    hover_popup_t(const string_t& text, child_t content);
    ~hover_popup_t() override;

private:
    class panel_t;

    void click() override;
    void draw(cairo_t* to, extent_t size) override;
    void on_look_changed() override;
    void open();
    void close_if_left();
    bool has_pointer() const;

    label_t label_;
    column_t content_;
    popup_t popup_;
    const std::unique_ptr<panel_t> panel_;
    ui_timer_t patience_{{this, &hover_popup_t::close_if_left}};
};

} // namespace app
