/*
 * Puts one settings panel into a page of the main window. Dialog, closing and focus requests go
 * straight to the panel, and a selection inside it makes the page announce a changed heading.
 */
#pragma once

#include "ui/settings/panel.h"
#include "ui/toolkit/texts.h"

namespace app {

// The settings as a page of the main window.
class settings_tab_t final : public page_t {
public:
    explicit settings_tab_t(page_frame_t& frame)
        : page_t(tr("kl.cfg.title"), {"gear"}), panel_(frame.application(), &frame) {
        add(grow(panel_));
        panel_.on_select([this] {
            if (heading_changed)
                heading_changed();
        });
    }
    // While the panel has no part to name, the heading is the page title without a slash.
    string_t header_title() const override {
        const string_t part = panel_.shown_title();
        return part.is_empty() ? title : title + "/" + part;
    }
    // Number 0 leaves the panel at the section it has.
    void show_section(uint32_t number) override {
        if (number != 0)
            panel_.show(number);
    }
    bool has_dialog() const override { return panel_.has_dialog(); }
    bool may_close(const callable_t<void()>& then) override { return panel_.may_close(then); }
    void grab_focus() override { panel_.grab_focus(); }

private:
    settings_panel_t panel_;
};

} // namespace app
