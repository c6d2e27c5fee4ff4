#pragma once

#include "ui/toolkit/menu.h"
#include "ui/toolkit/timer.h"

using GtkStatusIcon = struct _GtkStatusIcon;

namespace app {

// The program's icon beside the clock. It comes back with each panel that has a place for it.
class status_icon_t {
public:
    // The title is also its tooltip; the menu opens by the other button.
    status_icon_t(const string_t& title, callable_t<void()> clicked, std::vector<menu_item_t> items);
    ~status_icon_t();
    status_icon_t(const status_icon_t&) = delete;
    status_icon_t& operator=(const status_icon_t&) = delete;

    void set_visible(bool on); // it begins visible

private:
    void make();
    void end();

    const string_t title_;
    const callable_t<void()> clicked_;
    menu_t menu_;
    bool is_visible_ = true;
    GtkStatusIcon* icon_ = nullptr;
    GtkWidget* window_ = nullptr; // of the icon
    ui_timer_t again_{{this, &status_icon_t::make}};
};

} // namespace app
