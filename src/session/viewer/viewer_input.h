#pragma once

#include <optional>

#include "feature/session_feature.h"
#include "input/borrowed_keys.h"
#include "input/keyboard_layout.h"
#include "session/viewer/input_stream.h"
#include "session/viewer/peer_settings.h"

namespace app {

// The viewer's keyboard and pointer on the other computer, as long as he may control it. What is down is let
// go when he may no longer, and when the screen is gone.
//
// It belongs to the thread of the windows, but for what features do on their strand.
class viewer_input_t final : public session_feature_t {
public:
    viewer_input_t(feature_session_t& session, peer_settings_t& settings);
    ~viewer_input_t() override;

    void send_key(view_key_event_t event) {
        borrowed_keys_.correct(event);
        input_.handle_key(event);
    }
    void send_pointer(const view_pointer_event_t& event) { input_.handle_pointer(event); }
    void send_text(const string_t& text) { input_.type(text); }
    void release() { input_.release(); } // the view has lost the focus, or the screen
    bool use_unicode_keys() const;       // what is typed there are characters: the keyboards differ
    void set_guests(const std::vector<pointer_guest_t*>& guests);
    void apply_settings();
    uint64_t refused_ms() const {
        return refused_ms_;
    } // when the host last refused a key or a click; 0: never

    // What only hosts with another system offer, and announce.
    bool has_ctrl_alt_del() const;
    bool can_ctrl_alt_del() const; // he may send it now
    void send_ctrl_alt_del();
    bool has_android_keys() const;
    void send_special_key(uint16_t key, bool is_down); // KC_ANDROID_BACK and so on

private:
    std::vector<record_handler_t> peer_handlers() override;
    void set_active(bool on) override;
    bool is_for_recordings() const override { return true; } // the session always has one
    void on_rights_changed() override;
    std::optional<bool> choice(permission_id_t permission) const override;
    void choose(permission_id_t permission, bool on) override;
    void apply_soon();

    const log_source_t log_{"viewer's input"};
    feature_session_t& session_;
    peer_settings_t& settings_;
    msg_port_t ui_;
    std::atomic<bool> is_running_ = false;
    std::atomic<uint64_t> refused_ms_ = 0;

    mutable std::mutex mutex_;              // guards the next three
    std::optional<bool> is_wanted_;         // control, where he has chosen that in this session
    std::optional<uint32_t> remote_layout_; // of the keyboards; none until it is known
    std::optional<uint32_t> own_layout_;

    std::vector<pointer_guest_t*> guests_;
    borrowed_keys_t borrowed_keys_;
    input_stream_t input_;
    std::optional<keyboard_layout_watch_t> layout_; // the last: it calls at once
};

} // namespace app
