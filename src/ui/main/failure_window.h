#pragma once

#include "ui/toolkit/button.h"
#include "ui/toolkit/texts.h"
#include "ui/toolkit/window.h"

namespace app {

// Comes in place of the main window, where there can be none.
class failure_window_t {
public:
    failure_window_t(const string_t& text, const callable_t<void()>& closed)
        : window_({.title = tr("kl.linux.root_dialog.title"), .size = {400, -1}},
                  column({.spacing = 10, .border = 10, .panel = {.background = white}},
                         row({.spacing = 10}, centered(image({"warning", 96, alert_red})),
                             grow(column({}, filler(), label(text, wrapped), filler()))),
                         row({}, filler(), button(tr("kl.dlg.ok"), closed, {.size = {150, 30}})))) {
        window_.on_close(closed);
        window_.show();
    }

private:
    window_t window_;
};

} // namespace app
