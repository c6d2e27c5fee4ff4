#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <utility>

#include "base/containers/callable.h"
#include "base/names.h"
#include "display/painter.h"
#include "display/remote_picture.h"
#include "display/render_surface.h"

namespace app {

// How a picture lies in the view. Its proportions always stay.
enum class view_mode_t {
    original, // pixel by pixel: centred, or panned where it is larger than the view
    shrink,   // whole, made smaller where it must be
    stretch,  // whole, as large as the view allows
};

enum class remote_pointer_mode_t { // as kl.image.show_remote_cursor_option counts them
    hidden,
    shown,
    automatic, // while the other user moves it
};

// Where the picture lies, also partly outside. `pan_x` and `pan_y`: 0 shows its left or top edge, 1 the
// other.
rect_t picture_place(extent_t picture, extent_t view, view_mode_t mode, float pan_x, float pan_y);

// The other computer's screen, as a window shows it. Everything happens on the thread of the windows: a
// session posts to its window, and waits for nothing.
//
//   class session_window_t {
//       gl_area_t area_;
//       view_port_t view_{area_};
//   };
class view_port_t {
public:
    explicit view_port_t(render_surface_t& surface);
    ~view_port_t();

    // What comes from the other computer. A picture is shown whenever a new one is whole, again and again
    // with the same object (screen_receiver_listener_t::on_picture). Null: the monitor has none any more.
    void show_picture(uint8_t monitor, const ref_ptr<remote_picture_t>& picture);
    void clear();                                                 // there are no pictures any more
    void set_pointer_shape(const ref_ptr<cursor_shape_t>& shape); // of the other user's pointer and the own
    // Of the other user's pointer; none hides it. `is_idle`: he has left his devices alone for a moment.
    void set_pointer_place(std::optional<point_t> in_picture, bool is_idle = false);

    // What the user wants.
    void select_monitor(int32_t monitor); // a negative one: none
    void set_mode(view_mode_t mode);
    view_mode_t mode() const { return mode_; }
    void set_pan(float x, float y); // see picture_place()
    // Whether a button is down. Where the view has moved far since the user last saw it, it goes back, and
    // rests until the button is up: a finger comes down anywhere, and means what it touches.
    void set_pressed(bool on);
    bool is_resting() const { return is_resting_; }
    void set_pointer_mode(remote_pointer_mode_t mode);
    void set_active(bool on); // the other user's pointer is drawn only while the view is; at first it isn't

    // Whether the user has seen the chosen monitor. Before, none of his keys and clicks is meant for it.
    bool is_seen() const;
    // The pixel of the picture that is seen there; beside the picture, the nearest. None before is_seen().
    std::optional<point_t> to_picture(point_t in_view) const;

    // Called whenever a picture has been drawn and can be seen, or the surface's reason why it can't.
    void on_drawn(callable_t<void()> drawn) { drawn_ = std::move(drawn); }

private:
    rect_t place() const; // of the picture; not set without one
    void draw(painter_t& painter);
    void draw_pointer(painter_t& painter, const rect_t& picture, extent_t size);
    bool shows_pointer() const;
    template <class Change>
    void change_pointer(Change change);
    void on_presented();

    render_surface_t& surface_;
    struct monitor_t {
        ref_ptr<remote_picture_t> picture;
        std::unique_ptr<painting_t> painting;
        bool is_seen = false;
    };
    std::map<int32_t, monitor_t> monitors_;
    int32_t selected_ = 0;
    view_mode_t mode_ = view_mode_t::shrink;
    float pan_x_ = 0;
    float pan_y_ = 0;
    std::pair<float, float> seen_pan_; // of the last picture that the user has seen
    bool is_resting_ = false;
    bool is_active_ = false;
    ref_ptr<cursor_shape_t> shape_;
    std::unique_ptr<painting_t> pointer_painting_;
    std::optional<point_t> pointer_;
    bool is_pointer_idle_ = false;
    remote_pointer_mode_t pointer_mode_ = remote_pointer_mode_t::automatic;
    callable_t<void()> drawn_;
};

} // namespace app
