#pragma once

#include <array>
#include <map>
#include <mutex>
#include <vector>

#include "display/fragment_map.h"
#include "display/screen_receiver.h"
#include "feature/session_feature.h"
#include "ipc/session_channel.h"
#include "session/viewer/monitor_follower.h"
#include "session/viewer/peer_settings.h"
#include "session/viewer/session_window.h"

namespace app {

// The other computer's screen, as the viewer has it: its pictures on their way to his window, and what he
// wants of them.
//
// What it says otherwise is for the thread of the windows. Records come on the session's strand.
class viewed_screen_t final : private screen_receiver_listener_t {
public:
    struct owner_t {
        feature_session_t& session;
        peer_settings_t& settings;
        session_window_t& window;
        callable_t<void()> on_picture; // the first one, on the strand
        callable_t<void()> on_broken;  // the host sends what nobody can read
    };
    explicit viewed_screen_t(owner_t owner);
    ~viewed_screen_t() override; // once no record comes any more

    void select_monitor(uint8_t index);
    int32_t active_monitor() const; // the one with the active window there, on any thread; -1: not known
    void note_pointer();            // the viewer moves his

    void set_dimensions(extent_t view); // has the screen there take the mode that fits best
    void reset_resolution();            // and gives it its own back
    // To which view it is adapted; none while the monitor there has its own mode.
    const std::optional<extent_t>& adapted_to() const { return adapted_to_; }
    void on_refused_mode() { adapted_to_.reset(); }
    void request_refresh(); // of all that isn't a picture

    // After each frame that is shown, until null takes its place.
    void on_fragments(callable_t<void(const fragment_map_t&)> look);

    bool can_request_dimensions() const;
    bool can_lossless() const;
    bool adaptive_available() const;

    // For the session.
    void end() { ui_.close(); } // the window hears nothing more
    void begin();               // the host is there, and knows nothing yet
    void apply_settings();      // compares what the user wants with what the host has been asked for
    void add_handlers(session_channel_t& peer);
    ref_ptr<remote_picture_t> picture() const; // of some monitor, once it shows something
    void renew();                              // on the strand: a new host process begins its stream
    void hold(bool on);                        // also there: the window isn't told of what comes meanwhile
    void request_reset() override;             // of the stream

private:
    void on_monitors(const peer::monitors_t& monitors) override;
    void on_monitor(uint8_t monitor, const ref_ptr<remote_picture_t>& picture) override;
    void on_picture(uint8_t monitor) override;
    void on_frame(extent_t picture, std::span<const ref_ptr<peer::batch_t>> frame) override;
    void on_shown(uint8_t number) override;
    void on_paused(bool is_paused) override;
    void on_pointer(const ref_ptr<cursor_shape_t>& shape) override;
    void on_broken() override { owner_.on_broken(); }

    enum class news_t : uint8_t { monitors, active_monitor, pointer_shape, pointer_place };
    void tell_window(news_t news, callable_t<void(session_window_t&)> call);
    void show_news();
    void apply_quality();
    void set_there(session_command_t command, int32_t argument); // unless it is so already
    void follow_monitor();
    void note_new_picture(uint8_t monitor);
    void show_new_pictures();

    const log_source_t log_{"viewed screen"};
    const owner_t owner_;
    feature_session_t& session_{owner_.session};
    msg_port_t ui_;

    mutable std::mutex mutex_; // guards what follows
    int32_t active_monitor_ = -1;
    bool waits_for_picture_ = false;
    bool is_held_ = false;
    std::map<uint8_t, ref_ptr<remote_picture_t>> coming_;   // that aren't whole yet, or are shown
    std::map<uint8_t, ref_ptr<remote_picture_t>> pictures_; // that can be shown
    std::vector<uint8_t> new_pictures_; // that the window will be told of, the newest last
    std::map<news_t, callable_t<void(session_window_t&)>> news_; // the same: the last of each kind

    // Only for the strand
    std::unique_ptr<screen_receiver_t> receiver_;

    // Only for the windows' thread
    monitor_follower_t follower_;
    posix_timer_t follow_timer_;
    std::map<session_command_t, int32_t> there_; // what has been asked of the host
    std::optional<std::array<uint32_t, 4>> quality_;
    std::optional<extent_t> adapted_to_;
    callable_t<void(const fragment_map_t&)> look_at_fragments_;
    std::atomic<bool> shows_fragments_ = false; // for all threads
};

} // namespace app
