#pragma once

#include "ui/main/page.h"
#include "ui/settings/names.h"
#include "ui/toolkit/dialog.h"

namespace app {

// What a page of the settings gets. All of it outlives the page.
struct settings_place_t {
    application_t& application;
    config_store_t& settings;
    dialog_host_t& dialogs;            // in place of the page and the list
    page_frame_t* main_window;         // null in the administrator's window
    layer_id_t layer;                  // where the page's settings are stored
    callable_t<void(uint32_t)> unlock; // opens the administrator's window at that page
    bool is_locked;                    // this process can't change what the page shows
};

// A page of the settings. A new one is a class in a file of its own, and a row of the table in pages.cpp:
//
//   class capture_page_t final : public settings_page_t {
//   public:
//       explicit capture_page_t(const settings_place_t& place) : settings_page_t(place) {
//           add(section(tr("kl.cfg.capture.x11"), damage_, indented(workaround_)));
//       }
//
//   private:
//       setting_check_t damage_{place(), "kl.image.use_xdamage", {tr("kl.cfg.capture.x11_xdamage")}};
//       ...
//   };
//
// The controls (controls.h) show what holds, follow what others change, and store what the user does. It is
// made when it is first shown, and looking at it changes nothing.
class settings_page_t : public column_t {
public:
    virtual void show_part(uint32_t /*number*/) {}    // that somebody asked for, where the page has several
    virtual bool is_changed() const { return false; } // by the user, who still has to apply that

protected:
    explicit settings_page_t(const settings_place_t& place)
        : column_t({.spacing = 10, .border = 15}), place_(place) {}
    const settings_place_t& place() const { return place_; }

private:
    const settings_place_t place_;
};

// A framed group of controls under a title.
constexpr text_style_t section_title = {.font = "DejaVu Sans 14", .wraps = true};
template <std::convertible_to<child_t>... C>
std::unique_ptr<widget_t> section(const string_t& title, C&&... children) {
    return aligned(0,
                   0,
                   column({.spacing = 10, .border = 15, .size = {550, -1}, .panel = framed},
                          label(title, section_title),
                          gap({-1, 5}),
                          std::forward<C>(children)...));
}
inline std::unique_ptr<row_t> indented(child_t child) {
    return row({}, gap({20, 0}), grow(std::move(child)));
}

} // namespace app
