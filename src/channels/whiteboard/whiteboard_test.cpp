#include "channels/whiteboard/whiteboard.h"

#include <gtest/gtest.h>

#include "channels/whiteboard/whiteboard_pen.h"
#include "display/test_program_window.h"
#include "feature/test_feature_session.h"

namespace app {
namespace {

using enum whiteboard_tool_t;
using peer::pointer_t;

constexpr rect_t monitor(100, 0, 900, 600);

// A viewer and his drawings, on a desktop that is white.
class whiteboard : public testing::Test {
protected:
    struct viewer_t {
        viewer_t(test_feature_session_t& session, overlay_screen_t& overlays,
                 const std::shared_ptr<drawing_board_t>& board)
            : session_(session), feature(session, overlays, board), guest(feature) {
            session.let_in(feature);
        }
        void play(const ref_ptr<packet_t>& record) {
            session_.process().x11.send([&] {
                for (const record_handler_t& handler : guest.input_handlers()) {
                    if (handler.type == record->type())
                        handler.call(record);
                }
            });
        }
        void choose(whiteboard_tool_t tool) {
            const auto record = make_ref<peer::whiteboard_tool_record_t>();
            record->tool = tool;
            play(record);
        }
        void press(point_t place, color_t color = {255, 0, 0, 119}) {
            const auto record = make_ref<peer::whiteboard_begin_t>();
            record->red = color.red;
            record->green = color.green;
            record->blue = color.blue;
            record->alpha = color.alpha;
            record->x = static_cast<uint32_t>(place.x - monitor.left);
            record->y = static_cast<uint32_t>(place.y);
            play(record);
        }
        bool move(point_t place) { // false: to the desktop
            bool is_taken = false;
            session_.process().x11.send([&] {
                pointer_guest_t::event_t event{place, 0};
                is_taken = guest.take_pointer(event);
            });
            return is_taken;
        }
        void lift(point_t place, bool is_cancelled = false) {
            const auto record = make_ref<peer::whiteboard_end_t>();
            record->x = static_cast<uint32_t>(place.x - monitor.left);
            record->y = static_cast<uint32_t>(place.y);
            record->is_cancelled = is_cancelled;
            play(record);
        }
        void draw(whiteboard_tool_t tool, point_t from, point_t to, color_t color = {255, 0, 0, 119}) {
            choose(tool);
            press(from, color);
            move({(from.x + to.x) / 2, (from.y + to.y) / 2});
            lift(to);
        }

        test_feature_session_t& session_;
        whiteboard_t feature;
        pointer_guest_t& guest;
    };

    whiteboard() {
        session_.monitor = monitor;
        set_right(11);
        start_manager();
    }
    void set_right(uint32_t state) { // on the thread that also looks at it
        overlays_.x11().send([&] { session_.state = peer::feature_state_t(state); });
    }
    void start_manager() {
        manager_.emplace(session_.desktop().start({"xcompmgr"}));
        EXPECT_TRUE(eventually([&] { return overlays_.is_composited(); }));
    }
    bool becomes(point_t at, const std::string& color) {
        return eventually([&] { return session_.desktop().pixel(at) == color; });
    }

    test_feature_session_t session_{session_side_t::host};
    const test_program_window_t paper_{session_.desktop(), rect_t(0, 0, 1280, 800), 0xffffff};
    std::optional<child_process_t> manager_;
    overlay_screen_t overlays_{session_.process().x11};
    screen_t screen_{session_.process().x11};
    const std::shared_ptr<drawing_board_t> board_ = std::make_shared<drawing_board_t>(overlays_, screen_);
    viewer_t alice_{session_, overlays_, board_}, bob_{session_, overlays_, board_};
};

constexpr const char* pale_red = "#FF8888"; // 119/255 of it on white
constexpr const char* white = "#FFFFFF";

TEST_F(whiteboard, shows_what_a_viewer_draws_and_erases) {
    EXPECT_FALSE(alice_.move({200, 100}));
    alice_.choose(filled_rectangle);
    alice_.press({200, 100});
    EXPECT_TRUE(alice_.move({300, 200}));
    EXPECT_TRUE(becomes({250, 150}, pale_red));
    alice_.press({500, 500}); // his pen is down already
    alice_.lift({400, 200});
    EXPECT_FALSE(alice_.move({600, 400}));
    EXPECT_TRUE(becomes({390, 190}, pale_red));

    alice_.choose(free_hand); // it crosses itself, and has one opacity
    alice_.press({200, 300});
    for (const point_t place : {point_t{200, 300}, {300, 300}, {300, 350}, {250, 350}, {250, 250}})
        alice_.move(place);
    alice_.lift({250, 250}, false);
    EXPECT_TRUE(becomes({250, 300}, pale_red));
    EXPECT_TRUE(becomes({220, 300}, pale_red));

    alice_.draw(filled_circle, {500, 100}, {600, 100}, {0, 0, 255, 255});
    alice_.draw(filled_rectangle, {540, 90}, {560, 110});
    EXPECT_TRUE(becomes({550, 100}, "#BF88C7"));
    alice_.choose(erase);
    alice_.press({0, 0});
    alice_.move({550, 100}); // the newest one first
    EXPECT_TRUE(becomes({550, 100}, "#8888FF"));
    bob_.draw(filled_rectangle, {540, 90}, {560, 110}, {0, 255, 0, 255});
    alice_.move({550, 100});
    alice_.lift({0, 0});
    EXPECT_TRUE(becomes({520, 100}, white));
    EXPECT_TRUE(becomes({550, 100}, "#88FF88")); // it isn't hers

    alice_.choose(filled_rectangle);
    alice_.press({700, 300});
    alice_.move({800, 400});
    EXPECT_TRUE(becomes({750, 350}, pale_red));
    alice_.lift({0, 0}, true);
    EXPECT_TRUE(becomes({750, 350}, white));
    alice_.choose(erase_all);
    EXPECT_TRUE(becomes({250, 150}, white));
    EXPECT_TRUE(becomes({550, 100}, "#88FF88"));
    alice_.draw(none, {700, 300}, {800, 400});
    EXPECT_EQ(session_.desktop().pixel({750, 350}), white);
}

// Else stripes of black and white would hide it, though each lets it shine through.
TEST_F(whiteboard, leaves_letters_darker_than_their_paper) {
    const test_program_window_t letters(session_.desktop(), rect_t(300, 0, 500, 600), 0);
    for (viewer_t* const viewer : {&alice_, &bob_}) {
        viewer->draw(filled_rectangle, {120, 100}, {280, 200}, {0, 0, 0, 255});
        viewer->draw(filled_rectangle, {320, 100}, {480, 200}, {255, 255, 255, 255});
    }
    EXPECT_TRUE(becomes({200, 150}, "#888888"));
    EXPECT_TRUE(becomes({400, 150}, "#777777"));
}

TEST_F(whiteboard, is_hidden_while_it_would_be_black) {
    alice_.draw(filled_rectangle, {200, 100}, {300, 200});
    EXPECT_TRUE(becomes({250, 150}, pale_red));
    session_feature_t& feature = alice_.feature;
    EXPECT_TRUE(feature.offers(permission_id_t::whiteboard));
    manager_.reset();
    EXPECT_TRUE(eventually([&] { return !feature.offers(permission_id_t::whiteboard); }));
    EXPECT_TRUE(becomes({250, 150}, white));
    start_manager();
    EXPECT_TRUE(becomes({250, 150}, pale_red));

    // He may no longer draw.
    set_right(10);
    feature.set_active(false);
    EXPECT_TRUE(becomes({250, 150}, white));
    alice_.draw(filled_rectangle, {200, 100}, {300, 200});
    EXPECT_EQ(session_.desktop().pixel({250, 150}), white);
}

// The local user chooses another profile while the drawing can't be seen.
TEST_F(whiteboard, does_not_come_back_without_the_right) {
    alice_.draw(filled_rectangle, {200, 100}, {300, 200});
    EXPECT_TRUE(becomes({250, 150}, pale_red));
    manager_.reset();
    EXPECT_TRUE(becomes({250, 150}, white));
    set_right(10);
    start_manager();
    bob_.draw(filled_rectangle, {500, 100}, {600, 200});
    EXPECT_TRUE(becomes({550, 150}, pale_red));
    EXPECT_EQ(session_.desktop().pixel({250, 150}), white);
}

// Whatever a viewer sends: "x11" has time for others, whose drawings stay.
TEST_F(whiteboard, holds_nobody_up) {
    bob_.draw(filled_rectangle, {200, 100}, {300, 200});
    EXPECT_TRUE(becomes({250, 150}, pale_red));
    std::minstd_rand random(1);
    const auto place = [&] { return point_t{int(100 + random() % 800), int(random() % 600)}; };
    for (int i = 0; i < 3000; ++i) {
        switch (random() % 8) {
        case 0:
            alice_.choose(whiteboard_tool_t(random() % 13));
            break;
        case 1:
            alice_.press(place());
            break;
        case 2:
            alice_.lift(place(), random() % 4 == 0);
            break;
        default:
            alice_.move(place());
        }
    }
    alice_.choose(erase_all);
    EXPECT_TRUE(becomes({250, 150}, pale_red));
    EXPECT_TRUE(becomes({700, 500}, white));
}

// --- The viewer's end

class whiteboard_pen : public testing::Test {
protected:
    whiteboard_pen() {
        session_.on_send = [this](const peer::record_t& record, uint8_t) {
            if (record.is<peer::whiteboard_tool_record_t>()) {
                sent_ += "tool " +
                         std::to_string(int(static_cast<const peer::whiteboard_tool_record_t&>(record).tool));
            } else if (record.is<peer::whiteboard_begin_t>()) {
                const auto& begin = static_cast<const peer::whiteboard_begin_t&>(record);
                sent_ += "begin " + std::to_string(begin.x) + "," + std::to_string(begin.y) + " " +
                         color_t{begin.red, begin.green, begin.blue, begin.alpha}.to_string().c_str();
            } else if (record.is<peer::whiteboard_end_t>()) {
                const auto& end = static_cast<const peer::whiteboard_end_t&>(record);
                sent_ += (end.is_cancelled ? "cancel " : "end ") + std::to_string(end.x) + "," +
                         std::to_string(end.y);
            }
            sent_ += "; ";
        };
        session_.let_in(pen_);
    }
    std::string sent() { return std::exchange(sent_, {}); }
    // What is left of the event for the desktop; nothing where he keeps it.
    std::optional<uint32_t> point(point_t place, uint32_t buttons = 0) {
        pointer_guest_t::event_t event{place, buttons};
        return guest_.take_pointer(event) ? std::nullopt : std::optional(event.buttons);
    }

    std::string sent_;
    test_feature_session_t session_{session_side_t::viewer};
    whiteboard_pen_t pen_{session_};
    pointer_guest_t& guest_{pen_};
};

TEST_F(whiteboard_pen, draws_until_he_turns_back_to_control) {
    EXPECT_EQ(sent(), "tool 0; ");
    EXPECT_EQ(point({1, 2}, pointer_t::left_down), pointer_t::left_down);
    EXPECT_FALSE(guest_.take_escape());

    pen_.open();
    EXPECT_EQ(sent(), "tool 1; ");
    EXPECT_TRUE(guest_.wants_pointer());
    EXPECT_EQ(point({1, 2}), 0u);
    EXPECT_EQ(point({1, 2}, pointer_t::left_down), std::nullopt);
    EXPECT_EQ(point({3, 4}), 0u);
    EXPECT_EQ(point({5, 6}, pointer_t::left_up), std::nullopt);
    EXPECT_EQ(sent(), "begin 1,2 #FF000077; end 5,6; ");

    pen_.set_color({0, 1, 2, 3});
    pen_.choose_tool(filled_circle);
    point({1, 2}, pointer_t::left_down);
    EXPECT_EQ(point({3, 4}, pointer_t::right_down), std::nullopt);
    EXPECT_EQ(sent(), "tool 6; begin 1,2 #00010277; cancel 3,4; ");
    point({1, 2}, pointer_t::left_down);
    EXPECT_TRUE(guest_.take_escape());
    EXPECT_EQ(sent(), "begin 1,2 #00010277; cancel 0,0; ");
    EXPECT_TRUE(guest_.take_escape());
    EXPECT_EQ(pen_.tool(), control);
    EXPECT_EQ(sent(), "tool 0; ");
    EXPECT_FALSE(guest_.wants_pointer());
    EXPECT_FALSE(guest_.take_escape());

    // The tool that he chose stays, whatever he has erased.
    pen_.erase_all();
    pen_.close();
    EXPECT_EQ(sent(), "tool 10; tool 10; tool 0; ");
    pen_.open();
    EXPECT_EQ(pen_.tool(), filled_circle);
    EXPECT_EQ(sent(), "tool 6; ");

    // The view has lost the focus: he hears nothing of the button's release.
    point({7, 8}, pointer_t::left_down);
    guest_.let_go();
    EXPECT_EQ(sent(), "begin 7,8 #00010277; end 7,8; ");
}

} // namespace
} // namespace app
