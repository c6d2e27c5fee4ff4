#pragma once

#include <atomic>

#include "config/setting.h"
#include "feature/session_feature.h"
#include "recordings/recording_records.h"

namespace app {

// Which the user has chosen for recordings; "" for the usual one.
string_t own_recordings_folder(const config_store_t& settings);

// For the process of a session's user, at both ends: has its service record the session, by itself where he
// has set that, or as the viewer decides. The service does all else.
class recording_control_t final : public session_feature_t {
public:
    using state_t = local::recording_state_t::state_t;

    explicit recording_control_t(feature_session_t& session);

    // For windows, on any thread.
    bool can() const; // the host allows it
    state_t state() const { return state_; }
    void set_on(bool on);

private:
    void on_stage(stage_t stage, result_t reason) override;
    void set_active(bool on) override;
    std::vector<record_handler_t> service_handlers() override;

    bool begins_by_itself() const;
    bool has_screen() const; // else the film would be empty, as in a session for files
    void send_order(bool is_new_stream);

    feature_session_t& session_;
    std::atomic<state_t> state_ = state_t::off;
    std::atomic<bool> is_wanted_ = false;
    std::atomic<bool> is_chosen_ = false, choice_ = false; // by the viewer. Else his setting counts
    bool is_in_ = false;                                   // the user. For the strand

    const setting_t<bool> is_possible_;
    const setting_t<bool> begins_;
};

} // namespace app
