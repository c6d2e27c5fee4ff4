/*
 * Stands between the host's screen and the viewer's window. Records of the screen go to a
 * receiver, which calls back here; what it reports is kept under a mutex and brought to the window
 * by tasks on ui_, so that a slow or held window gets the latest state and not each step. In the
 * other direction it sends commands for pointer, quality, monitor and size. begin() forgets what
 * the host was last told, so the apply_settings() after it sends the settings again, while later
 * calls send only what has changed.
 */
#include "session/viewer/viewed_screen.h"

#include <algorithm>

#include "base/system/clocks.h"
#include "base/system/platform.h"

namespace app {

using peer::capability_t;

namespace {

// Pictures that can be exact take too much memory for small computers.
constexpr uint64_t ram_for_lossless = 3ull << 30;

} // namespace

// The follower's settings and the timer may call from elsewhere, so both merely post;
// follow_monitor() then runs on the windows' thread.
viewed_screen_t::viewed_screen_t(owner_t owner)
    : owner_(std::move(owner)), ui_(session_.process().ui),
      follower_(session_.process().settings, [this] { ui_.post([this] { follow_monitor(); }); }),
      follow_timer_([this] { ui_.post([this] { follow_monitor(); }); }) {
    ui_.open();
}

viewed_screen_t::~viewed_screen_t() {
    // The posted tasks hold a bare `this`, so the queue is closed before any member goes.
    ui_.close();
}

// A host can send them faster than any window takes them, and each shape of a pointer may have megabytes.
void viewed_screen_t::tell_window(news_t news, callable_t<void(session_window_t&)> call) {
    const std::lock_guard guard(mutex_);
    // One task is enough for all that gathers until it runs. Ten shapes of the pointer in that
    // time make one call, with the last shape, as each replaces the one before under its key.
    if (news_.empty() && !is_held_)
        ui_.post([this] { show_news(); });
    news_[news] = std::move(call);
}

// The window is called without the lock, since it may call back, for instance active_monitor(),
// which takes it. The calls come in the order of news_t, not in that of their arrival.
void viewed_screen_t::show_news() {
    std::map<news_t, callable_t<void(session_window_t&)>> shown;
    {
        const std::lock_guard guard(mutex_);
        // If hold() came between the post and this task, the news stays where it is until
        // hold(false) posts again.
        if (!is_held_)
            shown.swap(news_);
    }
    for (const auto& [news, call] : shown)
        call(owner_.window);
}

// What gathers while held has no task. Later news wouldn't post one either, as it finds the
// collections no longer empty, so without the posts here the window would stay as it was.
void viewed_screen_t::hold(bool on) {
    const std::lock_guard guard(mutex_);
    is_held_ = on;
    if (!on && !new_pictures_.empty())
        ui_.post([this] { show_new_pictures(); });
    if (!on && !news_.empty())
        ui_.post([this] { show_news(); });
}

void viewed_screen_t::add_handlers(session_channel_t& peer) {
    const auto to_receiver = [&]<class Record>(std::in_place_type_t<Record>) {
        peer.add_handler(record_handler<Record>([this](const ref_ptr<Record>& record) {
            // Records that come before renew() has made a receiver are dropped.
            if (receiver_)
                receiver_->handle(record);
        }));
    };
    to_receiver(std::in_place_type<peer::monitors_t>);
    to_receiver(std::in_place_type<peer::format_t>);
    to_receiver(std::in_place_type<peer::batch_t>);
    to_receiver(std::in_place_type<peer::cursor_t>);
    to_receiver(std::in_place_type<peer::stream_control_t>);
    peer.add_handler(record_handler<peer::monitor_t>([this](const auto& record) {
        {
            // Kept at once for active_monitor(), while the follower learns of it in the task
            // below, on the windows' thread where follow_monitor() uses it.
            const std::lock_guard guard(mutex_);
            active_monitor_ = record->index;
        }
        tell_window(news_t::active_monitor, [this, monitor = record->index](session_window_t&) {
            follower_.set_active(monitor, monotonic_ms());
            follow_monitor();
        });
        session_.update_windows();
    }));
    peer.add_handler(record_handler<peer::pointer_place_t>([this](const auto& record) {
        tell_window(news_t::pointer_place,
                    [place = point_t{record->x, record->y}, is_idle = record->is_idle](
                        session_window_t& window) { window.set_pointer_place(place, is_idle); });
    }));
}

// Starts over with a new receiver and no pictures. As waits_for_picture_ is set again, the owner
// hears of a first picture once more, also when a session comes back.
void viewed_screen_t::renew() {
    screen_receiver_listener_t& listener = *this;
    receiver_ = std::make_unique<screen_receiver_t>(
        &session_.process().pool,
        listener,
        session_.peer_program().capabilities.has(capability_t::encoder_reset),
        system_total_ram());
    const std::lock_guard guard(mutex_);
    waits_for_picture_ = true;
    coming_.clear();
    pictures_.clear();
    new_pictures_.clear();
}

ref_ptr<remote_picture_t> viewed_screen_t::picture() const {
    const std::lock_guard guard(mutex_);
    for (const auto& [monitor, picture] : pictures_) {
        if (picture) // else that monitor has gone
            return picture;
    }
    return nullptr;
}

// --- What the host shows

void viewed_screen_t::on_monitors(const peer::monitors_t& monitors) {
    tell_window(news_t::monitors,
                [list = monitors.monitors](session_window_t& window) { window.show_monitors(list); });
}

// A new picture only waits in coming_ and is not shown before on_picture() says that there is
// something in it. A null means that the monitor is gone; that goes to the window without waiting.
void viewed_screen_t::on_monitor(uint8_t monitor, const ref_ptr<remote_picture_t>& picture) {
    const std::lock_guard guard(mutex_);
    coming_[monitor] = picture;
    if (!picture) {
        pictures_[monitor] = nullptr;
        note_new_picture(monitor);
    }
}

void viewed_screen_t::on_picture(uint8_t monitor) {
    bool is_first = false;
    {
        const std::lock_guard guard(mutex_);
        // Read and cleared in one step under the lock, so the owner is told once for each renew().
        // The call itself comes after the lock is released.
        is_first = std::exchange(waits_for_picture_, false);
        pictures_[monitor] = coming_[monitor];
        note_new_picture(monitor);
    }
    if (is_first)
        owner_.on_picture();
}

void viewed_screen_t::on_fragments(callable_t<void(const fragment_map_t&)> look) {
    // on_frame() looks at this flag alone, so that no map is built while nobody wants one; the
    // function itself is called only on ui_.
    shows_fragments_ = static_cast<bool>(look);
    look_at_fragments_ = std::move(look);
}

void viewed_screen_t::on_frame(extent_t picture, std::span<const ref_ptr<peer::batch_t>> frame) {
    if (shows_fragments_ && !is_held_)
        ui_.post([this, map = fragment_map_t(picture, frame)] {
            // The look may have been taken away since this task was posted.
            if (look_at_fragments_)
                look_at_fragments_(map);
        });
}

// With the lock. A window that is slow is told once of what has changed meanwhile.
void viewed_screen_t::note_new_picture(uint8_t monitor) {
    if (new_pictures_.empty() && !is_held_)
        ui_.post([this] { show_new_pictures(); });
    // Each monitor is in the list once, at the place of its last change: 0 and 1, then 0 again,
    // leaves 1 and 0.
    std::erase(new_pictures_, monitor);
    new_pictures_.push_back(monitor);
}

void viewed_screen_t::show_new_pictures() {
    std::vector<std::pair<uint8_t, ref_ptr<remote_picture_t>>> shown;
    {
        const std::lock_guard guard(mutex_);
        // The list stays as it is, and hold(false) posts this again.
        if (is_held_)
            return;
        // The picture is looked up now and not when the change was noted, so the window gets the
        // newest one.
        for (const uint8_t monitor : std::exchange(new_pictures_, {}))
            shown.emplace_back(monitor, pictures_[monitor]);
    }
    for (const auto& [monitor, picture] : shown) {
        // A monitor that has gone is still told to the window, as null, but doesn't count as seen.
        if (picture)
            follower_.set_seen(monitor);
        owner_.window.show_picture(monitor, picture);
    }
}

// The host waits for a viewer who can't keep up.
void viewed_screen_t::on_shown(uint8_t number) {
    peer::stream_control_t shown;
    shown.number = number;
    shown.flags = peer::stream_control_t::shown;
    session_.send(shown);
}

void viewed_screen_t::on_paused(bool is_paused) {
    log_write_l6(log_, "the host %s pictures", is_paused ? "pauses its" : "sends");
}

void viewed_screen_t::on_pointer(const ref_ptr<cursor_shape_t>& shape) {
    tell_window(news_t::pointer_shape,
                [shape](session_window_t& window) { window.set_pointer_shape(shape); });
}

void viewed_screen_t::request_reset() {
    session_.command(session_command_t::reset, 0);
}

// --- What the viewer wants

void viewed_screen_t::begin() {
    follower_.set_active(-1, monotonic_ms());          // until the host tells it
    // With this entry, the first apply_settings() sends move_size_help only if it is wanted. The
    // pointer has no entry, so its mode is sent in any case.
    there_ = {{session_command_t::move_size_help, 0}}; // what is off at first
    // Empty again, which makes the next apply_quality() the first one.
    quality_.reset();
    adapted_to_.reset();
    session_.command(session_command_t::send_screen, 1);
    request_refresh();
}

void viewed_screen_t::apply_settings() {
    peer_settings_t& settings = owner_.settings;
    settings.show_remote_cursor.follow_common();
    settings.move_size_help.follow_common();
    // The view can only follow a pointer that the host tells of, also where nobody wants to see it.
    uint32_t pointer = settings.show_remote_cursor.get();
    if (settings.follow_remote_cursor.get() &&
        pointer == static_cast<uint32_t>(remote_pointer_mode_t::hidden))
        pointer = static_cast<uint32_t>(remote_pointer_mode_t::automatic);
    set_there(session_command_t::show_pointer, static_cast<int32_t>(pointer));
    set_there(session_command_t::move_size_help, settings.move_size_help.get());
    apply_quality();
    follow_monitor();
}

// Preset 0 without adaptive quality sends level 9 and VP8 quality 45; with it, adaptive_quality 1
// goes out instead. Nothing is sent if all that the choice depends on is as it was.
void viewed_screen_t::apply_quality() {
    struct level_t {
        int32_t level, vp8_quality;
    };
    constexpr level_t levels[] = {{9, 45}, {7, 20}, {4, 0}};
    const uint32_t preset = owner_.settings.quality_preset.get();
    const bool is_adaptive = adaptive_available() && owner_.settings.quality_adaptive.get();
    const bool is_lossless = can_lossless() && owner_.settings.quality_lossless.get();
    // can_lossless() is in here besides the setting, because it decides whether that command is
    // sent at all.
    const std::array<uint32_t, 4> wanted = {preset, is_adaptive, is_lossless, can_lossless()};
    if (quality_ == wanted)
        return;
    // True only for the first call after begin(), when quality_ held nothing.
    const bool is_first = !std::exchange(quality_, wanted);

    const auto send_level = [this](const level_t& level) {
        session_.command(session_command_t::level_at_once, level.level);
        session_.command(session_command_t::vp8_quality, level.vp8_quality);
    };
    if (!is_adaptive)
        session_.command(session_command_t::adaptive_quality, 0);
    else if (is_first)
        send_level(levels[1]); // from there it finds its way
    if (can_lossless())
        session_.command(session_command_t::lossless, is_lossless);
    // A preset beyond the table has no level to send; adaptive and lossless have been dealt with
    // by now.
    if (preset >= std::size(levels))
        return;
    // One more than the preset, as 0 is what switches adaptive quality off above.
    if (is_adaptive)
        session_.command(session_command_t::adaptive_quality, static_cast<int32_t>(preset + 1));
    else
        send_level(levels[preset]);
}

void viewed_screen_t::set_there(session_command_t command, int32_t argument) {
    // A command that is not known yet is stored and sent; a known one is sent only if its argument
    // differs. So 1, 1, 0 in a row sends 1 and 0.
    const auto [known, is_new] = there_.try_emplace(command, argument);
    if (is_new || std::exchange(known->second, argument) != argument)
        session_.command(command, argument);
}

// Works out anew each time whether to wait or to move: nothing due stops the timer, a time to come
// starts it, and one that has passed moves the window's view now. It is therefore harmless to call
// it after any change.
void viewed_screen_t::follow_monitor() {
    const uint64_t now = monotonic_ms();
    const bool is_on = owner_.settings.follow_remote_focus.get() == 1;
    follower_.set_on(is_on);
    const auto due = is_on ? follower_.due_ms() : std::nullopt;
    if (!due)
        follow_timer_.stop();
    else if (*due > now)
        follow_timer_.start_once((*due - now) * 1000);
    else
        owner_.window.follow_monitor(follower_.follow(now));
}

void viewed_screen_t::select_monitor(uint8_t index) {
    // The follower is told of the user's own choice before the host is.
    follower_.note_choice();
    peer::monitor_choice_t choice;
    choice.index = index;
    session_.send(choice);
}

int32_t viewed_screen_t::active_monitor() const {
    const std::lock_guard guard(mutex_);
    return active_monitor_;
}

void viewed_screen_t::note_pointer() {
    follower_.note_pointer(monotonic_ms());
}

// Width and height share one argument, the width in the upper 16 bits: 1920 x 1080 becomes 1920 *
// 65536 + 1080 = 125830200. The limit of 0x7fff keeps the result from turning negative, and a
// negative size counts as 0. adapted_to_ keeps the size as it was asked for.
void viewed_screen_t::set_dimensions(extent_t view) {
    constexpr int most = 0x7fff;
    adapted_to_ = view;
    session_.command(session_command_t::fit_mode,
                     std::clamp(view.width, 0, most) << 16 | std::clamp(view.height, 0, most));
}

void viewed_screen_t::reset_resolution() {
    adapted_to_.reset();
    session_.command(session_command_t::reset_mode, 0);
}

void viewed_screen_t::request_refresh() {
    session_.command(session_command_t::tell_anew, 0);
}

bool viewed_screen_t::can_request_dimensions() const {
    return session_.peer_program().capabilities.has(capability_t::request_vp_dimensions);
}
bool viewed_screen_t::can_lossless() const {
    const uint64_t ram = system_total_ram();
    // An amount of 0 doesn't rule it out; otherwise it takes at least 3 GiB.
    return session_.peer_program().capabilities.has(capability_t::lossless_codec) &&
           (ram == 0 || ram >= ram_for_lossless);
}
bool viewed_screen_t::adaptive_available() const {
    // Needs both the switch in the settings here and a host that can do it.
    return session_.process().settings.is_on("kl.features.quality_adaptive") &&
           session_.peer_program().capabilities.has(capability_t::quality_adaptive);
}

} // namespace app
