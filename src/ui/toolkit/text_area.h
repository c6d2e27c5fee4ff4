#pragma once

#include "ui/toolkit/composed.h"
#include "ui/toolkit/layout.h"

namespace app {

struct text_area_style_t {
    extent_t size = {-1, 100};
    bool is_read_only = false;
    const char* font = "";
};

// A text of several lines, with a scroll bar where one is needed. The Tab key leads on.
class text_area_t : public widget_t, public composed_t {
public:
    explicit text_area_t(const text_area_style_t& style = {});
    string_t text() const;
    void set_text(const string_t& text);
    void finish_input() override;
    GtkWidget* field() const override { return view_; }

    // By Return, which then begins no new line; with the Control key it still does.
    void on_enter(callable_t<void()> entered) { entered_ = std::move(entered); }

private:
    void on_preedit(const char* text);
    bool on_key_press(GdkEventKey* event);

    GtkWidget* const view_;
    string_t preedit_; // what the input method holds
    callable_t<void()> entered_;
};

} // namespace app
