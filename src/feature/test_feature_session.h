#pragma once

#include <atomic>

#include "base/test_desktop.h"
#include "config/resources.h"
#include "feature/quiet_session.h"
#include "ipc/test_client.h"

// For tests only.
namespace app {

// A session for one feature, without a line or a window. The test is the other end.
//
//   test_feature_session_t session(session_side_t::viewer);
//   chat_t chat(session, texts);
//   session.let_in(chat);
//   session.receive(chat, make_ref<peer::chat_t>());
//   session.end(chat, tramix_user_close);
class test_feature_session_t final : public quiet_session_t {
public:
    explicit test_feature_session_t(session_side_t side, extent_t screen = {1280, 800})
        : side_(side), desktop_(screen) {
        log_nowhere();
        settings.add_text_layer(layer_id_t::defaults, embedded_resource("defaults.txt"));
        settings.add_text_layer(layer_id_t::system, "");
        pool.start();
    }

    void let_in(session_feature_t& feature) {
        feature.on_stage(session_feature_t::stage_t::asking, result_success);
        feature.on_stage(session_feature_t::stage_t::running, result_success);
        feature.set_active(true);
    }
    void end(session_feature_t& feature, result_t reason) {
        feature.on_stage(session_feature_t::stage_t::ended, reason);
        feature.set_active(false);
    }
    void receive(session_feature_t& feature, const ref_ptr<packet_t>& record) {
        for (const record_handler_t& handler : feature.peer_handlers())
            handler.call(record);
    }

    session_side_t side() const override { return side_; }
    const process_t& process() const override { return process_; }
    peer_choices_t& choices() override { return choices_; }
    local::person_t peer_identity() const override { return peer; }
    ref_ptr<local::route_t> route() const override { return line; }
    void send(const peer::record_t& record, uint8_t key) override { on_send(record, key); }
    void tell_service(const packet_t& record) override { on_tell_service(record); }
    peer::feature_state_t permission_state(permission_id_t /*permission*/) const override { return state; }
    bool is_for(peer::session_channel_bit_t channel) const override {
        return peer::has_channel(channel_mask, channel);
    }
    rect_t seen_monitor() const override { return monitor; }
    void note_activity() override { ++activities; }
    void show_notice(const session_notice_t& /*notice*/) override { ++notices; }
    void update_windows() override { ++updates; }
    test_desktop_t& desktop() { return desktop_; }
    strand_t& strand() override { return strand_; }

    // What the test decides and sees
    local::person_t peer;
    ref_ptr<local::route_t> line = make_ref<local::route_t>();
    peer::feature_state_t state;
    uint32_t channel_mask = 125;
    rect_t monitor;
    callable_t<void(const peer::record_t& record, uint8_t key)> on_send = [](const peer::record_t&, uint8_t) {
    };
    callable_t<void(const packet_t& record)> on_tell_service = [](const packet_t&) {};
    std::atomic<uint32_t> updates = 0, activities = 0, notices = 0;
    config_store_t settings;
    worker_pool_t pool{2};

private:
    const session_side_t side_;
    test_desktop_t desktop_;
    x_dispatcher_t x11_{desktop_.display().c_str()};
    const process_t process_{.settings = settings, .pool = pool, .ui = pool.executor(), .x11 = x11_};
    peer_choices_t choices_{settings, [] {}};
    strand_t strand_{pool.workers()};
};

} // namespace app
