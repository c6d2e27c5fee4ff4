#pragma once

#include <atomic>
#include <memory>

#include "channels/whiteboard/drawing_board.h"
#include "feature/session_feature.h"
#include "input/pointer_guest.h"

namespace app {

// What one viewer draws on this desktop. While his pen is down, his pointer moves that alone.
class whiteboard_t final : public session_feature_t, public pointer_guest_t {
public:
    whiteboard_t(feature_session_t& session, overlay_screen_t& overlays,
                 std::shared_ptr<drawing_board_t> board);
    ~whiteboard_t() override;

private:
    bool offers(permission_id_t permission) const override;
    void set_active(bool on) override;

    // On "x11"
    std::vector<record_handler_t> input_handlers() override;
    void on_tool(const ref_ptr<peer::whiteboard_tool_record_t>& record);
    void on_begin(const ref_ptr<peer::whiteboard_begin_t>& record);
    void on_end(const ref_ptr<peer::whiteboard_end_t>& record);
    bool take_pointer(event_t& event) override;
    void let_go() override { end_stroke(); }
    void end_stroke();
    void tell_board(callable_t<void()> call);
    point_t place(uint32_t x, uint32_t y) const; // on the X screen

    feature_session_t& session_;
    overlay_screen_t& overlays_;
    const std::shared_ptr<drawing_board_t> board_;
    const uint32_t viewer_;

    // Only "x11" touches these.
    bool is_active_ = false;
    bool has_stroke_ = false; // his pen is down
    whiteboard_tool_t tool_ = whiteboard_tool_t::none;

    std::atomic<uint32_t> untold_ = 0; // calls that wait for the board's thread
};

feature_maker_t whiteboards(const feature_session_t::process_t& process);

} // namespace app
