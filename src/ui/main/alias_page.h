#pragma once

#include "ipc/service_port.h"
#include "roster/addresses.h"
#include "roster/alias_service.h"
#include "ui/main/page.h"
#include "ui/toolkit/dialog.h"
#include "ui/toolkit/entry.h"
#include "ui/toolkit/timer.h"

namespace app {

// Gives this computer a name by which others call it. While the user types, the relay network is asked
// whether it is free.
class alias_page_t final : public page_t {
public:
    explicit alias_page_t(page_frame_t& frame);
    void refresh() override;
    bool has_dialog() const override { return is_typed_; }
    bool may_close(const callable_t<void()>& then) override;
    void grab_focus() override { dialogs_.has_dialog() ? dialogs_.grab_focus() : name_.grab_focus(); }

private:
    void on_typed();
    void look_up();
    void on_looked_up(result_t result, const vorlix::connect_target_t& who);
    void choose();
    void on_chosen(result_t result);
    void show();
    void say(const string_t& text, color_t color = {});

    application_t& application_;
    addresses_t& addresses_;
    bool is_typed_ = false; // a name that this computer hasn't got yet
    bool is_online_ = false;
    result_t offline_;        // why, if it is
    bool is_free_ = false;    // what has been typed
    string_t trouble_;        // with that; "" for none, or none known
    string_t wanted_;         // the last one that was chosen, whole
    bool is_waiting_ = false; // for what the relay says to that
    string_t given_;          // what it has said that this computer is called
    std::unique_ptr<addresses_t::question_t> question_;
    ui_timer_t pause_{{this, &alias_page_t::look_up}};

    label_t status_;
    row_t status_area_;
    entry_t name_;
    button_t choose_;
    column_t content_{{.panel = {.background = calm_blue}}};
    dialog_area_t dialogs_{content_};
    service_port_t service_;
    config_observer_t observer_; // the last member: its calls use the others
};

} // namespace app
