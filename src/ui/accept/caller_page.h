#pragma once

#include <optional>

#include "session/host/accept_session.h"
#include "ui/accept/parts.h"
#include "ui/accept/permission_panel.h"
#include "ui/toolkit/button.h"
#include "ui/toolkit/choice_box.h"
#include "ui/toolkit/image.h"
#include "ui/toolkit/shield.h"
#include "ui/toolkit/timer.h"

namespace app {

// One caller, as the user sees him: who he is, what he may do, and the buttons that let him in and end it.
// The page outlives his session, and tells why that is over.
class caller_page_t : public column_t {
public:
    struct owner_t {
        callable_t<void(const caller_page_t&)> close; // deletes the page
        callable_t<void()> accepted;                  // the user turns to his own work again
        callable_t<void(bool comes_to_top)> told;     // the caller, or what he does, wants the user's eyes
    };
    caller_page_t(accept_session_t& session, config_store_t& settings, owner_t owner);

    void begin(accept_session_t& session); // also when he calls again
    void update();
    void end(result_t reason); // the session goes when this returns
    void set_seen(bool on);    // else its clock stands still, and its tab is marked when there are news

    accept_session_t* session() const { return session_; }
    const accept_status_t& status() const { return status_; } // as shown
    string_t tab_title(uint32_t most_letters) const;          // his name
    // The user is writing to him, and could still send it.
    bool is_written_in() const { return session_ && panels_.is_written_in(); }
    void come_forward();                                 // in the place of another page
    bool is_shielded() const { return shield_.is_up(); } // something has just happened to him

private:
    using state_t = accept_status_t::state_t;

    string_t address() const;
    void show_person();
    void show_state();
    void announce_state();
    void show_profiles();
    void run_clock();
    void show_time();
    void look_at_recording();
    string_t wish() const;
    string_t end_text() const;
    void wait_for_quiet(); // when the buttons change by themselves

    void accept();
    void dismiss(); // or disconnect, or close the page
    void choose_profile();

    const owner_t owner_;
    accept_session_t* session_ = nullptr;
    accept_status_t status_;
    bool has_lost_recording_ = false;
    bool is_seen_ = false;
    bool has_news_ = false;          // that came while he didn't look
    std::optional<result_t> reason_; // of its end, unless the user has ended it himself
    string_array_t profiles_;        // as the choice lists them

    image_t picture_;
    label_t name_{"", {.font = "DejaVu Sans Light 16", .is_cut = true, .align = 0.5}};
    label_t address_{"", {.font = "DejaVu Sans Light 10", .is_cut = true, .align = 0.5}};
    label_t request_{"", {.wraps = true, .align = 0.5}};
    label_t time_{"", {.align = 0.5}};
    ui_timer_t clock_{{this, &caller_page_t::show_time}};

    choice_box_t profile_{{}, {this, &caller_page_t::choose_profile}};
    permission_panel_t permissions_;
    button_t switch_sides_;
    button_t accept_;
    button_t dismiss_;

    image_t state_drawing_;
    label_t state_text_{"", {.wraps = true}}; // its end says whether the relay knows him
    image_t line_;
    image_t cipher_;
    caller_panels_t panels_;
    column_t about_{{.spacing = 8, .panel = {.background = white}}}; // him, above the buttons
    column_t content_{{.spacing = 8, .border = 12, .panel = {.background = white}}};
    shield_t shield_{content_};
};

} // namespace app
