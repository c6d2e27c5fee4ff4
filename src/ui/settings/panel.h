#pragma once

#include <map>

#include "ipc/service_port.h"
#include "ui/settings/pages.h"
#include "ui/toolkit/section_view.h"

namespace app {

// The settings: a list of pages, and the one that is selected. The main window shows them in a tab, and the
// administrator's window shows those of the whole computer.
//
// Where only the administrator can change a page, a button over it asks the service for his window.
class settings_panel_t final : public column_t {
public:
    settings_panel_t(application_t& application, page_frame_t* main_window); // null: the administrator's

    void show(uint32_t number);   // see names.h; one that isn't there changes nothing
    string_t shown_title() const; // "" for none
    bool has_dialog() const { return area_.has_dialog() || find_changed(); }
    bool may_close(const callable_t<void()>& then); // as page_t::may_close()
    void grab_focus() override { area_.has_dialog() ? area_.grab_focus() : sections_.grab_focus(); }
    void on_select(callable_t<void()> selected) { sections_.on_select(std::move(selected)); }

private:
    settings_place_t place_for(const settings_row_t& row);
    std::optional<uint32_t> find_changed() const;
    std::unique_ptr<widget_t> make(const settings_row_t& wanted);
    void unlock(uint32_t number);
    void unlock_by_hand(uint32_t number); // nothing here can ask for a password
    void save();
    void tell_not_saved(layer_id_t layer);

    application_t& application_;
    page_frame_t* const main_window_;
    const bool is_locked_;
    std::vector<const settings_row_t*> rows_;    // by the list's index
    std::map<uint32_t, settings_page_t*> pages_; // those that have been shown, by their numbers
    section_view_t sections_;
    dialog_area_t area_;
    service_port_t service_;
    msg_port_t workers_;
    bool is_unsaved_ = false; // but soon is
    const config_observer_t changes_;
};

} // namespace app
