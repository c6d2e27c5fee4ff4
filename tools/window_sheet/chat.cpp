/*
 * Shows how the chat copes with awkward texts, on the viewer's side and in the callers' window of
 * the host. Both tests add the chat to the features before a session starts, let the other side
 * say the same list of texts, and take pictures as the state around the chat changes.
 */
#include "channels/chat.h"

#include "ui/accept/test_callers_window.h"
#include "ui/toolkit/texts.h"
#include "window_sheet/viewer_windows.h"

namespace app {
namespace {

// Each one strains the layout in its own way: a plain sentence, letters of three and four bytes in
// UTF-8, a word with no place to break, an empty line with blanks after it, and an address without
// blanks.
constexpr const char* texts[] = {
    "Hello! Which of the two windows do you mean?",
    "😀 你好",
    "Donaudampfschifffahrtselektrizitätenhauptbetriebswerkbauunterbeamtengesellschaft",
    "First line\n\n    third line, which is a good deal longer than the window is wide, as lines often are",
    "https://example.org/a/rather/long/address/without/any/blank?and=more&of=it#than-anybody-can-read",
};
constexpr const char* long_name = "Anna Maria Luise von der Heide zu Hohenstein-Waldburg the Younger";

std::unique_ptr<session_feature_t> chat(feature_session_t& session) {
    return std::make_unique<chat_t>(session, translations());
}

// The way to send is left to the caller, since a host says its records and a viewer sends them.
template <class End>
void say_all(End say) {
    for (const char* text : texts) {
        peer::chat_t record;
        record.text = text;
        say(record);
    }
}

TEST_F(viewer_windows, chat) {
    features.push_back(chat);
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        local::host_t known;
        known.host.name = long_name;
        known.program = peer::own_version_record();
        host.tell(known);
        wait_for_picture();
        say_all([&](const peer::chat_t& record) { host.say(record); });
        // No single text tells that the whole list has been laid out, so a fixed pause has to do.
        sleep_ms(300);
        take_picture("chat calls for the viewer");
        desktop.click("Chat");
        desktop.wait_for_window("Kelvane");
        sleep_ms(500);
        desktop.type("The left one.");
        desktop.press("Return");
        // No Return follows, so this text is still in the field when the pictures are taken, also
        // in the one after the end.
        desktop.type("Hello Anna");
        take_picture("chat of the viewer");
        host.tell(local::end_t(result_t(result_closed)));
        desktop.wait_for("Connection Closed");
        take_picture("chat after the end");
    });
}

class chat_with_callers : public callers_window_test_t {};

TEST_F(chat_with_callers, column) {
    host.features.push_back(chat);
    use_windows([&](test_desktop_t& desktop) {
        const auto viewer = host.connect();
        local::visitor_t visitor;
        visitor.viewer.name = long_name;
        visitor.channel_mask = 125;
        visitor.is_asked = true;
        viewer->tell_service_end(visitor);
        desktop.wait_for("Accept");
        take_picture("chat with a caller");
        desktop.click("Accept");
        ASSERT_TRUE(viewer->wait_for<local::permissions_t>());
        viewer->enter();
        ASSERT_TRUE(viewer->wait_for<peer::batch_t>());
        bring_back(desktop);
        say_all([&](const peer::chat_t& record) { viewer->send(record); });
        sleep_ms(300);
        take_picture("chat beside a caller");
        const auto next = host.connect();
        next->ask();
        desktop.wait_for("Accept");
        // It is the first viewer who speaks here, while the window is busy with the request of the
        // next one.
        say_all([&](const peer::chat_t& record) { viewer->send(record); });
        sleep_ms(300);
        take_picture("chat of another caller");
    });
}

} // namespace
} // namespace app
