#pragma once

#include "config/program_texts.h"
#include "ui/settings/panel.h"
#include "ui/toolkit/window.h"

namespace app {

// The settings of the whole computer, in a window of their own, which only root's process shows.
class admin_window_t {
public:
    admin_window_t(application_t& application, uint32_t number) // see names.h; 0 is the first page
        : panel_(application, nullptr),
          window_({.title = window_title(application.surroundings().settings), .size = {1200, 800}}, panel_) {
        window_.on_close([this, &application] {
            const callable_t<void()> end{&application, &application_t::end};
            window_.drop_focus();
            if (panel_.may_close(end))
                end();
        });
        show(number);
    }
    void show(uint32_t number) { // and bring it to the front
        window_.show();
        panel_.show(number);
    }
    bool has_dialog() const { return panel_.has_dialog(); }

private:
    settings_panel_t panel_;
    window_t window_;
};

} // namespace app
