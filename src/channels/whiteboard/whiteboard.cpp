#include "channels/whiteboard/whiteboard.h"

#include <algorithm>

#include "feature/shared_desktop.h"

namespace app {

whiteboard_t::whiteboard_t(feature_session_t& session, overlay_screen_t& overlays,
                           std::shared_ptr<drawing_board_t> board)
    : session_feature_t({permission_id_t::whiteboard}), session_(session), overlays_(overlays),
      board_(std::move(board)), viewer_(board_->add_viewer()) {
    overlays_.add_listener({this, [this] { session_.check_settings(); }});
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
    overlays_.x11().send([&] {
        is_active_ = on;
        board_->end_stroke(viewer_);
        if (!may_draw)
            board_->clear(viewer_);
    });
}

std::vector<record_handler_t> whiteboard_t::input_handlers() {
    return {record_handler<peer::whiteboard_tool_record_t>(this, &whiteboard_t::on_tool),
            record_handler<peer::whiteboard_begin_t>(this, &whiteboard_t::on_begin),
            record_handler<peer::whiteboard_end_t>(this, &whiteboard_t::on_end)};
}

void whiteboard_t::on_tool(const ref_ptr<peer::whiteboard_tool_record_t>& record) {
    if (record->tool == whiteboard_tool_t::erase_all)
        board_->clear(viewer_);
    else
        tool_ = record->tool;
}

void whiteboard_t::on_begin(const ref_ptr<peer::whiteboard_begin_t>& record) {
    if (is_active_)
        board_->begin_shape(viewer_,
                            tool_,
                            {record->red, record->green, record->blue, record->alpha},
                            place(record->x, record->y));
}

void whiteboard_t::on_end(const ref_ptr<peer::whiteboard_end_t>& record) {
    if (record->is_cancelled)
        return board_->cancel_stroke(viewer_);
    board_->add_point(viewer_, place(record->x, record->y));
    board_->end_stroke(viewer_);
}

bool whiteboard_t::take_pointer(event_t& event) {
    if (!board_->has_stroke(viewer_))
        return false;
    board_->add_point(viewer_, event.place);
    return true;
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
