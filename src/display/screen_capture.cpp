#include "display/screen_capture.h"

#include <X11/Xlib.h>
#include <xcb/damage.h>
#include <xcb/shm.h>
#include <xcb/xfixes.h>

#include <algorithm>
#include <cstdlib>
#include <span>
#include <utility>
#include <vector>

#include "base/errors/call_logged.h"
#include "base/errors/exception.h"
#include "base/system/clocks.h"
#include "base/threads/msg_loop.h"
#include "display/screen_pixels.h"
#include "display/shm_image.h"

namespace app {

namespace {

constexpr uint64_t frame_time_ms = 1000 / 60;
constexpr uint64_t longest_pause_ms = 1000;                // between tries that fail
constexpr int64_t small_area = 256 * 1024;                 // in pixels: not worth a question
constexpr rect_t everything(-32768, -32768, 32768, 32768); // farther than an X screen reaches

template <class T>
using answer_t = std::unique_ptr<T, decltype([](T* answer) { std::free(answer); })>; // of the X server

// Marks the blocks that the rectangle touches, or removes their marks.
void set_blocks(block_map_t& map, const rect_t& rect, bool on) {
    rect_t part;
    if (!rect_intersect(rect, rect_t(map.size()), &part))
        return;
    const int32_t first = part.left / block_size;
    const int32_t end = (part.right - 1) / block_size + 1;
    for (int32_t row = part.top / block_size; row * block_size < part.bottom; ++row)
        std::fill(map.row(row) + first, map.row(row) + end, uint8_t{on});
}

// What to fetch for the marked blocks: a rectangle for each run of rows with marks. Where that is wide, it is
// as wide as the picture, since the server can write such a one to its place.
std::vector<rect_t> parts_to_fetch(const block_map_t& marked) {
    std::vector<rect_t> parts;
    const rect_t picture(marked.size());
    for (uint32_t row = 0; row < marked.rows(); ++row) {
        const uint32_t top = row;
        uint32_t left = marked.columns(), right = 0;
        for (; row < marked.rows() && marked.is_row_marked(row); ++row) {
            for (uint32_t column = 0; column < marked.columns(); ++column) {
                if (marked.row(row)[column]) {
                    left = std::min(left, column);
                    right = std::max(right, column + 1);
                }
            }
        }
        if (row == top)
            continue;
        if ((right - left) * 2 > marked.columns()) {
            left = 0;
            right = marked.columns();
        }
        rect_t part(left * block_size, top * block_size, right * block_size, row * block_size);
        rect_intersect(part, picture, &part);
        parts.push_back(part);
    }
    return parts;
}

// The pictures of one monitor. Its buffers take turns: a reader may still have the last ones. Each knows in
// which blocks it differs from the newest frame, and copies them from there; only what is pending comes from
// the server.
class monitor_capture_t {
public:
    monitor_capture_t(const monitor_t& monitor, callable_t<void()> demand_changed)
        : name(monitor.name), producer(monitor.name, std::move(demand_changed)) {
        move_to(monitor.rect);
    }

    void move_to(const rect_t& rect) {
        if (rect.extent() != rect_.extent()) {
            newest_ = nullptr;
            buffers_.clear();
            scratch_.reset();
            pending_ = block_map_t(rect.extent());
        }
        rect_ = rect;
        pending_.fill();
    }

    bool is_pending() const { return pending_.is_marked(); }
    void add_all() { pending_.fill(); }
    void add_damage(rect_t damage) { // on the screen
        damage.offset_point(-rect_.top_left());
        damage.inflate(2, 2, 2, 2); // some programs draw a little beyond what they report
        set_blocks(pending_, damage, true);
    }

    // When this raises an exception, what is pending stays so.
    void capture(xcb_connection_t* connection, xcb_window_t root, const screen_pixels_t& pixels) {
        if (!scratch_)
            scratch_ = std::make_unique<shm_image_t>(connection, rect_.extent(), pixels.stored_format());
        buffer_t& buffer = free_buffer(connection, pixels.format());
        surface_t& surface = buffer.image.surface();

        // What else has changed in these parts comes along, and must be looked at, too.
        block_map_t fetched(rect_.extent());
        std::vector<std::pair<surface_t, point_t>> packed;
        for (const rect_t& part : parts_to_fetch(pending_)) {
            if (part.width() == rect_.width() && !pixels.is_converted())
                buffer.image.request(root, rect_.top_left(), part);
            else
                packed.emplace_back(scratch_->request_packed(root, rect_.top_left(), part), part.top_left());
            set_blocks(fetched, part, true);
            set_blocks(buffer.stale, part, false);
        }
        if (newest_)
            surface.copy_blocks(newest_->image.surface(), buffer.stale);
        buffer.stale = fetched;
        buffer.image.wait();
        scratch_->wait();
        for (const auto& [part, corner] : packed) {
            if (pixels.is_converted())
                pixels.convert(part, surface, corner);
            else
                surface.copy_rect(part, rect_t(part.size()), corner);
        }

        const block_map_t& changed = producer.submit(surface, &fetched);
        buffer.stale.clear();
        pending_.clear();
        if (changed.is_marked()) {
            newest_ = &buffer;
            for (const auto& other : buffers_) {
                if (other.get() != newest_)
                    other->stale.merge(changed);
            }
        }
    }

    const string_t name;
    frame_producer_t producer;

private:
    struct buffer_t {
        shm_image_t image;
        block_map_t stale;
        uint64_t used_ms = 0;
    };

    buffer_t& free_buffer(xcb_connection_t* connection, pixel_format_t format) {
        // The first is taken, so that those that readers needed when they were slow rest, and go in the end.
        // They don't go sooner: new memory takes longer than all the rest of a frame.
        constexpr uint64_t longest_rest_ms = 10000;
        const uint64_t now = monotonic_ms();
        buffer_t* found = nullptr;
        std::erase_if(buffers_, [&](const auto& buffer) {
            if (buffer->image.surface().is_shared())
                return false;
            if (!found) {
                found = buffer.get();
                found->used_ms = now;
                return false;
            }
            return now - buffer->used_ms > longest_rest_ms;
        });
        if (found)
            return *found;
        buffers_.push_back(std::unique_ptr<buffer_t>(
            new buffer_t{shm_image_t(connection, rect_.extent(), format), block_map_t(rect_.extent()), now}));
        buffers_.back()->stale.fill();
        return *buffers_.back();
    }

    rect_t rect_;
    block_map_t pending_;                  // where the screen may differ from the newest frame
    std::unique_ptr<shm_image_t> scratch_; // has no memory but where it was used
    std::vector<std::unique_ptr<buffer_t>> buffers_;
    buffer_t* newest_ = nullptr; // which the producer has, too: it is never free
};

} // namespace

class screen_capture_t::worker_t final : public msg_loop_t {
public:
    explicit worker_t(screen_t& screen);
    ~worker_t() override;

    std::unique_ptr<frame_consumer_t> create_consumer(const string_t& name, callable_t<void()> notify);
    void request_full();
    void set_damage_use(bool on, bool is_widened);

private:
    void update_layout();
    void update_demand();
    void proceed();
    void read_events(bool only_queued);
    bool has_work() const;
    void add_region(xcb_xfixes_fetch_region_cookie_t request);
    void add_damage(rect_t rect);
    bool capture();

    const log_source_t log_{"capture"};
    screen_t& screen_;
    const std::unique_ptr<xcb_connection_t, decltype([](xcb_connection_t* c) { xcb_disconnect(c); })>
        connection_;
    fd_waitable_t readable_; // has no descriptor during a pause
    xcb_window_t root_ = 0;
    screen_pixels_t pixels_;
    bool has_damage_ = false; // the extension
    uint8_t damage_event_ = 0;
    xcb_damage_damage_t damage_ = 0;
    xcb_xfixes_region_t region_ = 0;

    // Only the thread itself touches what follows.
    std::vector<std::unique_ptr<monitor_capture_t>> monitors_; // that have readers
    bool is_using_damage_ = true;
    bool is_widening_ = false;
    rect_t damaged_; // around all that the X server has reported; it reports no more until that grows
    uint32_t subtraction_ = 0; // the last request to forget it; reports from before may still come
    bool is_pausing_ = false;  // until the next frame's time
    uint64_t pause_ms_ = frame_time_ms;
    uint64_t next_frame_ms_ = 0;
};

static screen_pixels_t pixels_of(const xcb_setup_t* setup, const xcb_screen_t& screen) {
    const std::span formats(xcb_setup_pixmap_formats(setup), xcb_setup_pixmap_formats_length(setup));
    const auto found = std::ranges::find(formats, screen.root_depth, &xcb_format_t::depth);
    if (found == formats.end() || setup->image_byte_order != XCB_IMAGE_ORDER_LSB_FIRST)
        return {};
    for (auto depth = xcb_screen_allowed_depths_iterator(&screen); depth.rem; xcb_depth_next(&depth)) {
        for (const xcb_visualtype_t& visual :
             std::span(xcb_depth_visuals(depth.data), xcb_depth_visuals_length(depth.data))) {
            if (visual.visual_id == screen.root_visual)
                return {found->bits_per_pixel / 8u, visual.red_mask, visual.green_mask, visual.blue_mask};
        }
    }
    return {};
}

// A request to an extension that isn't there would end the connection.
static bool has_extension(xcb_connection_t* connection, xcb_extension_t& extension) {
    const xcb_query_extension_reply_t* const answer = xcb_get_extension_data(connection, &extension);
    return answer && answer->present;
}

screen_capture_t::worker_t::worker_t(screen_t& screen)
    : screen_(screen), connection_(xcb_connect(DisplayString(screen.x11().display()), nullptr)) {
    xcb_connection_t* const connection = connection_.get();
    if (xcb_connection_has_error(connection))
        throw x11_exception_t("Could not open the X display for pictures.");
    const xcb_setup_t* const setup = xcb_get_setup(connection);
    for (auto found = xcb_setup_roots_iterator(setup); found.rem; xcb_screen_next(&found)) {
        if (found.data->root == screen.x11().root_window())
            pixels_ = pixels_of(setup, *found.data);
    }
    root_ = static_cast<xcb_window_t>(screen.x11().root_window());
    if (pixels_.format() == pixel_format_t::undefined)
        throw x11_exception_t("The screen's pixels have an unknown format.");

    const answer_t<xcb_shm_query_version_reply_t> shm(
        xcb_shm_query_version_reply(connection, xcb_shm_query_version(connection), nullptr));
    if (!shm || std::pair(shm->major_version, shm->minor_version) < std::pair<uint16_t, uint16_t>(1, 2))
        throw x11_exception_t("The X server has no MIT-SHM 1.2.");
    shm_image_t(connection, {1, 1}, pixels_.format()); // raises where the display is another computer's

    if (has_extension(connection, xcb_xfixes_id) && has_extension(connection, xcb_damage_id)) {
        const answer_t<xcb_xfixes_query_version_reply_t> fixes(
            xcb_xfixes_query_version_reply(connection, xcb_xfixes_query_version(connection, 5, 0), nullptr));
        const answer_t<xcb_damage_query_version_reply_t> damage(
            xcb_damage_query_version_reply(connection, xcb_damage_query_version(connection, 1, 1), nullptr));
        has_damage_ = fixes && damage;
    }
    if (has_damage_) {
        damage_event_ = xcb_get_extension_data(connection, &xcb_damage_id)->first_event + XCB_DAMAGE_NOTIFY;
        damage_ = xcb_generate_id(connection);
        region_ = xcb_generate_id(connection);
        xcb_damage_create(connection, damage_, root_, XCB_DAMAGE_REPORT_LEVEL_BOUNDING_BOX);
        xcb_xfixes_create_region(connection, region_, 0, nullptr);
    } else {
        log_write_l5(log_, "the X server doesn't report damage: the whole screen is compared for each frame");
    }

    readable_.set_fd(xcb_get_file_descriptor(connection));
    watch_add(readable_, {this, &worker_t::proceed});
    start("capture");
    screen_.add_listener({this, [this](const screen_layout_t&) { post({this, &worker_t::update_layout}); }});
}

screen_capture_t::worker_t::~worker_t() {
    screen_.remove_listener(this);
    stop();
}

std::unique_ptr<frame_consumer_t> screen_capture_t::worker_t::create_consumer(const string_t& name,
                                                                              callable_t<void()> notify) {
    std::unique_ptr<frame_consumer_t> consumer;
    send([&] {
        const screen_layout_t layout = screen_.layout();
        const monitor_t* monitor = layout.find(name);
        if (!monitor) {
            log_write_l4(log_, "there is no monitor \"%S\"", name);
            return;
        }
        auto found = std::ranges::find(monitors_, monitor->name, [](const auto& m) { return m->name; });
        if (found == monitors_.end())
            found = monitors_.insert(found,
                                     std::make_unique<monitor_capture_t>(*monitor, callable_t<void()>([this] {
                                         post({this, &worker_t::update_demand});
                                     })));
        consumer = (*found)->producer.create_consumer(std::move(notify));
    });
    return consumer;
}

void screen_capture_t::worker_t::request_full() {
    post([this] {
        for (const auto& monitor : monitors_)
            monitor->add_all();
        proceed();
    });
}

void screen_capture_t::worker_t::set_damage_use(bool on, bool is_widened) {
    post([this, on, is_widened] {
        is_using_damage_ = on;
        is_widening_ = is_widened;
    });
    request_full();
}

void screen_capture_t::worker_t::update_layout() {
    const screen_layout_t layout = screen_.layout();
    std::erase_if(monitors_, [&](const auto& monitor) { return !layout.find(monitor->name); });
    for (const auto& monitor : monitors_)
        monitor->move_to(layout.find(monitor->name)->rect);
    next_frame_ms_ = 0;
    proceed();
}

void screen_capture_t::worker_t::update_demand() {
    std::erase_if(monitors_, [](const auto& monitor) { return !monitor->producer.is_used(); });
    proceed();
}

void screen_capture_t::worker_t::read_events(bool only_queued) {
    xcb_connection_t* const connection = connection_.get();
    // One look at the connection takes all that has come.
    for (answer_t<xcb_generic_event_t> event(only_queued ? xcb_poll_for_queued_event(connection)
                                                         : xcb_poll_for_event(connection));
         event;
         event.reset(xcb_poll_for_queued_event(connection))) {
        if (event->response_type == 0) {
            log_write_l5(log_, "X error %u", reinterpret_cast<xcb_generic_error_t*>(event.get())->error_code);
        } else if (has_damage_ && (event->response_type & 0x7f) == damage_event_) {
            const xcb_rectangle_t& area = reinterpret_cast<xcb_damage_notify_event_t*>(event.get())->area;
            const rect_t rect(point_t{area.x, area.y}, extent_t{area.width, area.height});
            if (static_cast<int32_t>(event->full_sequence - subtraction_) >= 0)
                damaged_ = rect_union(damaged_, rect);
            else // the server has forgotten it
                add_damage(rect);
        }
    }
    if (xcb_connection_has_error(connection))
        end_without_x_server();
}

bool screen_capture_t::worker_t::has_work() const {
    const bool is_all_in_doubt = damaged_.is_set() || !has_damage_ || !is_using_damage_;
    return std::ranges::any_of(monitors_, [&](const auto& monitor) {
        return (is_all_in_doubt || monitor->is_pending()) && monitor->producer.has_consumers();
    });
}

// Captures now, or as soon as the last frame's time is over; then goes on for as long as there is work. All
// that makes requests ends here.
void screen_capture_t::worker_t::proceed() {
    if (is_pausing_ && monotonic_ms() < next_frame_ms_)
        return;
    const bool has_paused = is_pausing_;
    read_events(false);
    const uint64_t now = monotonic_ms();
    const bool is_due = has_work() && now >= next_frame_ms_;
    if (is_due) {
        pause_ms_ = capture() ? frame_time_ms : std::min(pause_ms_ * 2, longest_pause_ms);
        next_frame_ms_ = now + pause_ms_;
    }
    // Whatever writes to the connection or waits for a reply takes events off it, too. They are in the
    // library's queue then, and the connection has nothing to read.
    xcb_flush(connection_.get());
    read_events(true);

    // During a pause no event wakes this thread. There is one also where nothing is left to do, but changes
    // have followed each other closely: the next is likely to come before its time.
    is_pausing_ = has_work() || (has_paused && is_due);
    readable_.set_fd(is_pausing_ ? -1 : xcb_get_file_descriptor(connection_.get()));
    if (is_pausing_)
        set_periodic(static_cast<uint32_t>(std::max<int64_t>(next_frame_ms_ - monotonic_ms(), 1)),
                     {this, &worker_t::proceed});
    else if (has_paused)
        clear_periodic();
}

bool screen_capture_t::worker_t::capture() {
    xcb_connection_t* const connection = connection_.get();
    if (!has_damage_ || !is_using_damage_) {
        add_damage(everything);
    } else if (damaged_.is_set()) {
        const rect_t reported = std::exchange(damaged_, {}); // what is drawn from now on is reported anew
        const bool is_small = int64_t{reported.width()} * reported.height() <= small_area;
        const xcb_xfixes_region_t region = is_small ? XCB_NONE : region_;
        subtraction_ = xcb_damage_subtract(connection, damage_, XCB_NONE, region).sequence;
        if (is_small)
            add_damage(reported);
        else // there may be little between its rectangles
            add_region(xcb_xfixes_fetch_region(connection, region_));
    }

    bool is_complete = true;
    for (const auto& monitor : monitors_) {
        if (monitor->is_pending() && monitor->producer.has_consumers())
            is_complete &= call_logged(log_, [&] { monitor->capture(connection, root_, pixels_); });
    }
    return is_complete;
}

void screen_capture_t::worker_t::add_region(xcb_xfixes_fetch_region_cookie_t request) {
    const answer_t<xcb_xfixes_fetch_region_reply_t> region(
        xcb_xfixes_fetch_region_reply(connection_.get(), request, nullptr));
    if (!region) {
        add_damage(everything);
        return;
    }
    for (const xcb_rectangle_t& found : std::span(xcb_xfixes_fetch_region_rectangles(region.get()),
                                                  xcb_xfixes_fetch_region_rectangles_length(region.get())))
        add_damage({point_t{found.x, found.y}, extent_t{found.width, found.height}});
}

// Also for monitors whose readers want no frames now: the server forgets what it has told.
void screen_capture_t::worker_t::add_damage(rect_t rect) {
    if (is_widening_)
        rect.inflate(200, 200, 100, 100);
    for (const auto& monitor : monitors_)
        monitor->add_damage(rect);
}

screen_capture_t::screen_capture_t(screen_t& screen) : worker_(std::make_unique<worker_t>(screen)) {}

screen_capture_t::~screen_capture_t() = default;

std::unique_ptr<frame_consumer_t> screen_capture_t::create_consumer(const string_t& monitor,
                                                                    callable_t<void()> notify) {
    return worker_->create_consumer(monitor, std::move(notify));
}

void screen_capture_t::set_damage_use(bool on, bool is_widened) {
    worker_->set_damage_use(on, is_widened);
}

} // namespace app
