#pragma once

#include <array>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>

#include "display/overlay_window.h"
#include "feature/session_feature.h"
#include "input/pointer_guest.h"

namespace app {

// Where a viewer points on this desktop while he doesn't have the real pointer: an arrow with his name, and a
// ring that grows and shrinks wherever he clicks.
class remote_pointer_t final : public session_feature_t, public pointer_guest_t {
public:
    // Each viewer has another colour than the others, as long as there are enough.
    struct colors_t {
        static constexpr size_t count = 3;
        std::mutex mutex;
        std::array<uint32_t, count> users{};
    };

    remote_pointer_t(feature_session_t& session, overlay_screen_t& screen, std::shared_ptr<colors_t> colors);
    ~remote_pointer_t() override;

private:
    struct ring_t {
        std::unique_ptr<overlay_window_t> window;
        int size = 0;
        bool grows = true;
    };

    void set_active(bool on) override;
    void on_pointer(const event_t& event, bool is_played) override;

    void follow();
    void show_at(point_t place);
    void hide();
    void add_ring(point_t center);
    void step();
    bool step(ring_t& ring);
    std::unique_ptr<overlay_window_t> open(const rect_t& place);

    const log_source_t log_{"remote pointer"};
    feature_session_t& session_;
    overlay_screen_t& screen_;
    const std::shared_ptr<colors_t> colors_;
    size_t color_ = 0;

    // What he has done since the overlays' thread has looked.
    struct news_t {
        std::optional<point_t> place; // none: he has the real pointer
        std::deque<point_t> clicks;
    };
    std::mutex mutex_; // guards:
    std::optional<news_t> news_;
    stopwatch_t since_look_;
    bool is_pointing_ = false; // only for "x11"

    // Only that thread touches what follows.
    std::shared_ptr<_cairo_surface> label_; // null while he may not point
    std::unique_ptr<overlay_window_t> arrow_;
    std::deque<ring_t> rings_; // the newest last
    timer_thread_t next_look_;
    timer_thread_t hiding_;
    timer_thread_t next_step_;
};

feature_maker_t remote_pointers();

} // namespace app
