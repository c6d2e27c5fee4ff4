#include "channels/whiteboard/whiteboard.h"

#include <algorithm>

#include "feature/shared_desktop.h"

namespace app {

whiteboard_t::whiteboard_t(feature_session_t& session, overlay_screen_t& overlays,
                           std::shared_ptr<drawing_board_t> board)
    : session_feature_t({permission_id_t::whiteboard}), session_(session), overlays_(overlays),
      board_(std::move(board)), viewer_(board_->add_viewer()) {
    overlays_.add_listener({this, [this] {
                                // Meanwhile the local user may have taken the right from him.
                                if (!session_.permission_state(permission_id_t::whiteboard).is_allowed())
                                    board_->clear(viewer_);
                                session_.check_settings();
                            }});
}

whiteboard_t::~whiteboard_t() {
    overlays_.remove_listener(this);
    overlays_.x11().send([this] { board_->clear(viewer_); });
}

// Without a compositing manager, the desktop would be black below the drawings.
bool whiteboard_t::offers(permission_id_t /*permission*/) const {
    return overlays_.is_composited();
}

// What he has drawn stays while there is no such manager, but not when he may no longer draw.
void whiteboard_t::set_active(bool on) {
    const bool may_draw = session_.permission_state(permission_id_t::whiteboard).is_allowed();
    session_.process().x11.send([&] {
        is_active_ = on;
        end_stroke();
    });
    if (!may_draw)
        overlays_.x11().send([this] { board_->clear(viewer_); });
}

std::vector<record_handler_t> whiteboard_t::input_handlers() {
    return {record_handler<peer::whiteboard_tool_record_t>(this, &whiteboard_t::on_tool),
            record_handler<peer::whiteboard_begin_t>(this, &whiteboard_t::on_begin),
            record_handler<peer::whiteboard_end_t>(this, &whiteboard_t::on_end)};
}

// Who sends more than can be drawn loses some of it.
void whiteboard_t::tell_board(callable_t<void()> call) {
    constexpr uint32_t most_untold = 10'000;
    if (untold_ >= most_untold)
        return;
    ++untold_;
    overlays_.x11().post([this, call = std::move(call)] {
        --untold_;
        call();
    });
}

void whiteboard_t::on_tool(const ref_ptr<peer::whiteboard_tool_record_t>& record) {
    if (record->tool != whiteboard_tool_t::erase_all) {
        tool_ = record->tool;
        return;
    }
    has_stroke_ = false;
    tell_board([this] { board_->clear(viewer_); });
}

void whiteboard_t::on_begin(const ref_ptr<peer::whiteboard_begin_t>& record) {
    if (!is_active_ || has_stroke_ || tool_ < whiteboard_tool_t::free_hand ||
        tool_ > whiteboard_tool_t::erase)
        return;
    has_stroke_ = true;
    const color_t color = {record->red, record->green, record->blue, record->alpha};
    tell_board([this, tool = tool_, color, at = place(record->x, record->y)] {
        board_->begin_stroke(viewer_, tool, color, at);
    });
}

void whiteboard_t::on_end(const ref_ptr<peer::whiteboard_end_t>& record) {
    if (!has_stroke_)
        return;
    if (record->is_cancelled)
        tell_board([this] { board_->cancel_stroke(viewer_); });
    else
        tell_board([this, at = place(record->x, record->y)] { board_->add_point(viewer_, at); });
    end_stroke();
}

bool whiteboard_t::take_pointer(event_t& event) {
    if (has_stroke_)
        tell_board([this, at = event.place] { board_->add_point(viewer_, at); });
    return has_stroke_;
}

void whiteboard_t::end_stroke() {
    if (std::exchange(has_stroke_, false))
        tell_board([this] { board_->end_stroke(viewer_); });
}

point_t whiteboard_t::place(uint32_t x, uint32_t y) const {
    const rect_t monitor = session_.seen_monitor();
    const auto within = [](uint32_t value, int32_t size) {
        return static_cast<int32_t>(std::min(value, static_cast<uint32_t>(std::max(size - 1, 0))));
    };
    return monitor.top_left() + point_t{within(x, monitor.width()), within(y, monitor.height())};
}

feature_maker_t whiteboards(const feature_session_t::process_t& process) {
    overlay_screen_t& overlays = process.desktop->overlays;
    return [&overlays, board = std::make_shared<drawing_board_t>(overlays, process.desktop->screen)](
               feature_session_t& session) -> std::unique_ptr<session_feature_t> {
        return std::make_unique<whiteboard_t>(session, overlays, board);
    };
}

} // namespace app
