#pragma once

#include <atomic>

#include "channels/whiteboard/records.h"
#include "feature/session_feature.h"
#include "input/pointer_guest.h"

namespace app {

using peer::whiteboard_tool_t;

// What the viewer draws with on the other screen: a tool takes his pointer and Escape, until he turns back to
// control. It belongs to the thread of the windows, but for what a feature does on its strand.
class whiteboard_pen_t final : public session_feature_t, public pointer_guest_t {
public:
    explicit whiteboard_pen_t(feature_session_t& session)
        : session_feature_t({permission_id_t::whiteboard}), session_(session) {}

    bool can_draw() const { return is_active_; } // the other computer lets him

    bool is_open() const { return is_open_; } // he has its tools before him
    void open();                              // with the tool that he chose last
    void close();                             // and erases all that he has drawn

    whiteboard_tool_t tool() const { return tool_; }
    void choose_tool(whiteboard_tool_t tool);
    void erase_all(); // he keeps the tool
    color_t color() const { return color_; }
    void set_color(color_t color);

private:
    void set_active(bool on) override;

    bool take_pointer(event_t& event) override;
    bool take_escape() override;
    void let_go() override;
    bool wants_pointer() const override { return draws(); }

    bool draws() const { return is_active_ && tool_ != whiteboard_tool_t::control; }
    void use_tool(whiteboard_tool_t tool);
    void send_tool(whiteboard_tool_t tool);
    void end_stroke(point_t place, bool is_cancelled);

    feature_session_t& session_;
    std::atomic<bool> is_active_ = false;
    std::atomic<bool> is_open_ = false;
    std::atomic<whiteboard_tool_t> tool_ = whiteboard_tool_t::control;
    std::atomic<bool> is_down_ = false;

    // Only for the thread of the windows
    whiteboard_tool_t chosen_ = whiteboard_tool_t::free_hand; // of the tools that he has before him
    color_t color_{255, 0, 0, 119};
    point_t last_place_;
};

} // namespace app
