#include "recordings/recording_control.h"

#include "base/files/directories.h"
#include "base/system/user.h"

namespace app {

using peer::capability_t;

namespace {

const char* key_of_beginning(session_side_t side) {
    return side == session_side_t::viewer ? "kl.recording.auto_start.outgoing"
           : is_system_user()             ? "kl.recording.auto_start.incoming.admin" // nobody has logged in
                                          : "kl.recording.auto_start.incoming";
}

} // namespace

string_t own_recordings_folder(const config_store_t& settings) {
    constexpr uint32_t own_folder = 2;
    const bool is_own = settings.read_uint32("kl.recording.path_cfg") == own_folder;
    return is_own ? settings.read_text("kl.recording.path") : string_t();
}

recording_control_t::recording_control_t(feature_session_t& session)
    : session_(session),
      is_possible_(session.process().settings, layer_id_t::none, "kl.features.sess_record"),
      begins_(session.process().settings, layer_id_t::user, key_of_beginning(session.side())) {}

bool recording_control_t::can() const {
    const auto host = session_.peer_program().capabilities;
    return is_possible_.get() && has_screen() && host.has(capability_t::encoder_reset) &&
           !host.has(capability_t::block_session_record) &&
           session_.permission_state(permission_id_t::record_session).is_allowed();
}

bool recording_control_t::begins_by_itself() const {
    const bool is_refused = session_.side() == session_side_t::viewer &&
                            session_.peer_program().capabilities.has(capability_t::block_session_record);
    return is_possible_.get() && has_screen() && begins_.get() && !is_refused;
}

bool recording_control_t::has_screen() const {
    return session_.is_for(peer::session_channel_bit_t::tramix);
}

void recording_control_t::set_on(bool on) {
    choice_ = on;
    is_chosen_ = true;
    is_wanted_ = on;
    send_order(false);
}

// Before the host's screen is sent. The viewer's choice still counts where the session comes back by itself,
// also if the disk was full meanwhile.
void recording_control_t::on_stage(stage_t stage, result_t reason) {
    if (stage == stage_t::ended && std::exchange(is_in_, false)) // else it was an attempt to come back
        is_chosen_ = is_chosen_ && reason == tramix_restarting;
    if (stage != stage_t::running)
        return;
    is_in_ = true;
    state_ = state_t::off;
    is_wanted_ = is_chosen_ ? choice_.load() : begins_by_itself();
    send_order(session_.side() == session_side_t::host);
}

// The host has a new backend, which sends nothing before the viewer says so. He does that next: the rights
// come behind the first records of the stream, and would be too late a sign.
void recording_control_t::set_active(bool on) {
    if (!on && session_.side() == session_side_t::viewer)
        send_order(true);
}

void recording_control_t::send_order(bool is_new_stream) {
    local::recording_order_t order;
    order.is_on = is_wanted_;
    order.is_new_stream = is_new_stream;
    const string_t folder = own_recordings_folder(session_.process().settings);
    order.folder = folder.is_empty() ? videos_path("Kelvane") : folder;
    session_.tell_service(order);
}

std::vector<record_handler_t> recording_control_t::service_handlers() {
    return {record_handler<local::recording_state_t>([this](const auto& told) {
        const bool was_on = state_.exchange(told->state) == state_t::on;
        const bool has_ended_by_itself = was_on && told->state == state_t::off && is_wanted_;
        is_wanted_ = told->state == state_t::on;
        if (told->state == state_t::failed || has_ended_by_itself)
            session_.show_notice({.drawing = "record",
                                  .title = "kl.status.sess.remote.perm.record_session",
                                  .text = has_ended_by_itself ? "kl.main_bar.recording_ended"
                                                              : "kl.main_bar.recording_failed"});
        session_.update_windows();
    })};
}

} // namespace app
