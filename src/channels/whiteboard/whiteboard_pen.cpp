#include "channels/whiteboard/whiteboard_pen.h"

namespace app {

using peer::pointer_t;

void whiteboard_pen_t::open() {
    is_open_ = true;
    use_tool(chosen_);
}

void whiteboard_pen_t::close() {
    is_open_ = false;
    erase_all();
    use_tool(whiteboard_tool_t::control);
}

void whiteboard_pen_t::choose_tool(whiteboard_tool_t tool) {
    chosen_ = tool;
    use_tool(tool);
}

void whiteboard_pen_t::erase_all() {
    send_tool(whiteboard_tool_t::erase_all);
}

void whiteboard_pen_t::set_color(color_t color) {
    color_ = {color.red, color.green, color.blue, color_.alpha};
}

void whiteboard_pen_t::use_tool(whiteboard_tool_t tool) {
    tool_ = tool;
    send_tool(tool);
    session_.check_settings(); // his pointer may be of use now, or no longer
}

void whiteboard_pen_t::send_tool(whiteboard_tool_t tool) {
    peer::whiteboard_tool_record_t record;
    record.tool = tool == whiteboard_tool_t::control ? whiteboard_tool_t::none : tool;
    session_.send(record);
}

// The other end may have just begun, and know nothing. Who may no longer draw has no use for the tools.
void whiteboard_pen_t::set_active(bool on) {
    is_active_ = on;
    is_down_ = false;
    if (on) {
        send_tool(tool_);
    } else if (!session_.permission_state(permission_id_t::whiteboard).is_allowed()) {
        is_open_ = false;
        tool_ = whiteboard_tool_t::control;
    }
    session_.check_settings();
}

bool whiteboard_pen_t::take_pointer(event_t& event) {
    if (!draws())
        return false;
    last_place_ = event.place;
    const uint32_t buttons = std::exchange(event.buttons, 0);
    if (is_down_) {
        if (!(buttons & (pointer_t::left_up | pointer_t::right_down)))
            return false;
        end_stroke(event.place, buttons & pointer_t::right_down);
        return true;
    }
    if (buttons & pointer_t::left_down) {
        is_down_ = true;
        peer::whiteboard_begin_t record;
        record.red = color_.red;
        record.green = color_.green;
        record.blue = color_.blue;
        record.alpha = color_.alpha;
        record.x = static_cast<uint32_t>(std::max(event.place.x, 0));
        record.y = static_cast<uint32_t>(std::max(event.place.y, 0));
        session_.send(record);
        return true;
    }
    if (buttons & pointer_t::right_down) {
        use_tool(whiteboard_tool_t::control);
        return true;
    }
    return false;
}

bool whiteboard_pen_t::take_escape() {
    if (!draws())
        return false;
    if (is_down_)
        end_stroke({}, true);
    else
        use_tool(whiteboard_tool_t::control);
    return true;
}

void whiteboard_pen_t::let_go() {
    if (is_down_)
        end_stroke(last_place_, false);
}

void whiteboard_pen_t::end_stroke(point_t place, bool is_cancelled) {
    is_down_ = false;
    peer::whiteboard_end_t record;
    record.x = static_cast<uint32_t>(std::max(place.x, 0));
    record.y = static_cast<uint32_t>(std::max(place.y, 0));
    record.is_cancelled = is_cancelled;
    session_.send(record);
}

} // namespace app
