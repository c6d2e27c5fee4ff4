#include "ui/messages/test_message_windows.h"

namespace app {
namespace {

using kind_t = vorlix::account_response_t::kind_t;

// In the corner above the title.
void click_cross(test_desktop_t& desktop, const std::string& title) {
    const rect_t place = desktop.wait_for(title).place;
    const rect_t window = desktop.wait_for_window("tile");
    desktop.click(point_t{window.left + 434 - 13, place.top - 13});
}

class message_tile : public message_windows_t {
protected:
    void show(uint32_t channel, message_tile_t::closing_t closing = message_tile_t::closing_t::at_once) {
        start_messages();
        tile_.emplace(messages(), channel, closing);
        window_.emplace(window_style_t{.title = "tile"}, column({.spacing = 5}, *tile_, field_));
        window_->show();
    }
    ~message_tile() override {
        window_.reset();
        tile_.reset();
    }
    bool has_size(extent_t wanted) {
        extent_t size;
        const bool is_so = eventually([&] {
            test_windows().thread.send([&] { size = {tile_->place().width(), tile_->place().height()}; });
            return size == wanted;
        });
        EXPECT_EQ(size, wanted);
        return is_so;
    }

    std::optional<message_tile_t> tile_;
    label_t field_{"below"};
    std::optional<window_t> window_;
};

TEST_F(message_tile, takes_room_only_while_there_is_a_message) {
    relay.messages[20] = {.report = 7};
    show(20);
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("A title");
        EXPECT_TRUE(desktop.shows("and what there is to say"));
        EXPECT_TRUE(has_size({434, 150}));
        click_cross(desktop, "A title");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("A title"); }));
        EXPECT_EQ(relay.events, "0 2 ");
    });
}

TEST_F(message_tile, has_the_size_that_its_place_and_picture_ask_for) {
    const struct {
        uint32_t channel;
        test_message_t message;
        extent_t size;
    } cases[] = {
        {10, {}, {212, 150}},
        {1, {}, {434, 150}},
        {20, {.width = 300, .height = 200}, {300, 200}},
        {102, {.kind = kind_t::picture, .picture = test_picture({1000, 400})}, {500, 200}},
        {102, {.id = "2", .kind = kind_t::picture, .picture = test_picture({500, 90})}, {500, 90}},
        {102, {.id = "3", .kind = kind_t::picture, .picture = test_picture({1, 2400})}, {500, 600}},
        {101, {.kind = kind_t::picture, .picture = test_picture({320, 180})}, {320, 180}},
        {100, {.kind = kind_t::picture_with_text, .picture = test_picture({300, 250})}, {300, 250}},
        {10, {.kind = kind_t::picture, .picture = test_picture({300, 250})}, {212, 150}},
    };
    start_messages();
    use_windows([&](test_desktop_t&) {
        for (const auto& [channel, message, size] : cases) {
            relay.messages[channel] = message;
            test_windows().thread.send([&, number = channel] {
                window_.reset();
                tile_.emplace(messages(), number);
                window_.emplace(window_style_t{.title = "tile"}, column({}, *tile_, field_));
                window_->show();
            });
            relay.tell_news(channel);
            SCOPED_TRACE(channel);
            EXPECT_TRUE(has_size(size));
        }
    });
}

class messages_in_sessions : public message_windows_t {};

TEST_F(messages_in_sessions, wait_until_nobody_writes_and_need_more_than_a_key_to_go) {
    relay.messages[101] = {.text = "Did you know\nthat this is a message?", .countdown = 2, .delay = 1};
    relay.messages[102] = {.text = "Good bye\nuntil the next time"};
    start_messages();
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        for (int i = 0; i < 4; ++i) {
            desktop.type("x");
            sleep_ms(1000);
            EXPECT_FALSE(desktop.shows("Did you know"));
        }
        desktop.wait_for("Did you know");
        for (int i = 0; i < 2; ++i) { // at once, and when it could be closed
            for (const char* key : {"x", "Return", "space", "Escape"})
                desktop.press(key);
            sleep_ms(3000);
        }
        const rect_t text = desktop.wait_for("Did you know").place;
        desktop.click(point_t{text.left - 20 + 212 - 13, text.top - 13});
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Did you know"); }));
        host.tell(local::end_t(tramix_user_close));
        desktop.wait_for("The session was closed by the remote user.");
        desktop.wait_for("Good bye");
    });
}

// Who has called for files or a VPN alone works all the time, and never on a screen.
TEST_F(messages_in_sessions, wait_for_who_is_busy_in_a_panel) {
    relay.messages[101] = {.text = "Did you know\nthat this is a message?", .delay = 1};
    start_messages();
    use_windows([&](test_desktop_t& desktop) {
        call(200).let_in(peer::own_version_record(), {permission_id_t::vpn}, 1, 200);
        desktop.wait_for("Status: Not connected");
        for (int i = 0; i < 13; ++i) { // whoever does nothing for ten seconds reads it
            desktop.press("Shift_L");
            sleep_ms(1000);
            EXPECT_FALSE(desktop.shows("Did you know"));
        }
    });
}

} // namespace
} // namespace app
