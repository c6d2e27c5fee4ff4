/*
 * Takes pictures of the relay's messages, first as tiles side by side in a window of their own,
 * then where they appear during and after a session. The made-up relay holds the messages by
 * channel. They are entered before start_messages(), and the tiles or windows then get theirs by
 * the channel's number.
 */
#include "ui/messages/test_message_windows.h"
#include "window_sheet/sheet.h"

namespace app {
namespace {

using kind_t = vorlix::account_response_t::kind_t;

class message_windows : public message_windows_t {};

TEST_F(message_windows, tiles) {
    const std::string picture = test_picture({300, 200});
    const test_message_t text = {
        .text = "Kelvane 7 is here\nIt shows three computers at once. Read what else is new.",
        .link = "https://example.com"};
    test_message_t without_cross = text, small = text, two = text, one = text;
    without_cross.flags = 0;
    one.kind = kind_t::picture;
    two.kind = kind_t::picture_with_text;
    one.picture = two.picture = picture;
    small.text = "Maintenance\nTonight at ten, for an hour.";
    // The channel decides the row below: 0, 10, 11 and 12 go to the narrow one, 1 and 20 to the
    // wide one, 21 and 22 to the last.
    relay.messages = {
        {0, text}, {10, one}, {11, two}, {12, small}, {1, text}, {20, without_cross}, {21, one}, {22, two}};
    start_messages();
    // Declared before the rows, the area and the window, which only refer to the tiles, so the
    // tiles are destroyed after them. The pointers also keep a tile in its place while the vector
    // grows.
    std::vector<std::unique_ptr<message_tile_t>> tiles;
    auto narrow = row({.spacing = 10}), wide = row({.spacing = 10}), last = row({.spacing = 10});
    for (const auto& [channel, message] : relay.messages) {
        tiles.push_back(std::make_unique<message_tile_t>(messages(), channel));
        (channel == 1 || channel == 20 ? wide
         : channel < 20                ? narrow
                                       : last)
            ->add(aligned(0, 0, *tiles.back()));
    }
    scroll_area_t all(
        column({.spacing = 10, .border = 10}, std::move(narrow), std::move(wide), std::move(last)));
    all.scroll_sideways();
    window_t window({.title = "tiles", .size = test_screen}, all);
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("Kelvane 7 is here");
        sleep_ms(500);
        take_picture("messages");
    });
}

TEST_F(message_windows, in_a_session) {
    relay.messages[101] = {.kind = kind_t::picture, .picture = test_picture({400, 260}), .countdown = 9};
    relay.messages[102] = {.text = "Thank you\nHow did you like it?", .link = "https://example.com"};
    start_messages();
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        // The countdown starts at 9, so an 8 proves that the message shows and that its time is
        // running.
        desktop.wait_for("8");
        take_picture("message in a session");
        // The end of the session brings up the message of channel 102, which hasn't been waited
        // for until now.
        host.tell(local::end_t(tramix_user_close));
        desktop.wait_for("Thank you");
        take_picture("message at the end");
    });
}

} // namespace
} // namespace app
