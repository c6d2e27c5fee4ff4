#pragma once

#include <list>
#include <memory>

#include "channels/whiteboard/drawing.h"
#include "display/overlay_window.h"
#include "display/screen_layout.h"

namespace app {

// What all viewers have drawn over this desktop, in a transparent window of its own. Each has a layer, in
// which later drawings cover earlier ones; those of later viewers cover both.
//
// All together never cover the desktop whole.
//
// There is a window while there is something to see, and for a moment longer, and a compositing manager that
// lets the desktop shine through. It is painted in small pieces, no faster than the X server takes them, so
// that other programs don't wait.
//
// But for the first three, everything here is for the overlays' thread.
class drawing_board_t {
public:
    drawing_board_t(overlay_screen_t& overlays, screen_t& screen);
    ~drawing_board_t();

    uint32_t add_viewer(); // his number

    void begin_stroke(uint32_t viewer, whiteboard_tool_t tool, color_t color, point_t place);
    void add_point(uint32_t viewer, point_t place);
    void end_stroke(uint32_t viewer);
    void cancel_stroke(uint32_t viewer); // without its drawing
    void clear(uint32_t viewer);

private:
    struct layer_t {
        std::list<drawing_t> drawings; // the newest last
        whiteboard_tool_t stroke = whiteboard_tool_t::none;
        color_t color;
    };

    void on_layout(const screen_layout_t& layout); // on "x11"
    bool has_stroke(uint32_t viewer) const;
    void remove(layer_t& layer, std::list<drawing_t>::iterator drawing);
    void forget_oldest(layer_t& layer);
    void paint_soon();
    void paint();
    bool trace(const stopwatch_t& time);
    void grow_shape();
    void shrink_shape();
    tile_set_t covered_tiles() const;
    void fit_window();
    rect_t take_changes(); // some of those that are to be painted
    void paint_part(const rect_t& area);

    const log_source_t log_{"drawing board"};
    overlay_screen_t& overlays_;
    x_dispatcher_t& x11_;
    screen_t& screen_;
    std::atomic<uint32_t> viewers_ = 0;

    // Only that thread touches what follows.
    std::map<uint32_t, layer_t> layers_;
    extent_t size_; // of the X screen
    std::unique_ptr<overlay_window_t> window_;
    tile_set_t shape_;         // of the window
    changes_t changed_;        // to be painted
    bool is_painting_ = false; // a call of paint() will come
    stopwatch_t since_frame_;  // began
    timer_thread_t next_paint_, shrinking_, closing_;
    msg_port_t port_;
};

} // namespace app
