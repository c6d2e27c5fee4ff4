#pragma once

#include <algorithm>

#include "config/resources.h"
#include "ui/main/page.h"
#include "ui/toolkit/label.h"
#include "ui/toolkit/text_area.h"
#include "ui/toolkit/texts.h"

namespace app {

// What others want to be said about the libraries that the program uses, as a page of the main window.
class licences_tab_t final : public page_t {
public:
    explicit licences_tab_t(page_frame_t& /*frame*/)
        : page_t(tr("kl.foss.title"), {"licence"}, {.panel = {.background = white}}) {
        text_.set_text(embedded_resource("licences.txt"));
        add(grow(
            row({},
                filler(),
                column({.spacing = 10, .border = 10, .size = {std::min(775, screen_size().width - 10), -1}},
                       label(tr("kl.foss.title"), {.font = "DejaVu Sans Light 18"}),
                       grow(text_)),
                filler())));
    }
    void grab_focus() override { text_.grab_focus(); }

private:
    text_area_t text_{{.is_read_only = true, .font = "Monospace 10"}};
};

} // namespace app
