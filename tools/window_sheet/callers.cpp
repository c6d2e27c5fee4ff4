/*
 * Plays callers to the host's windows and takes pictures of what they show. The long test builds
 * its scenes on one another on a single desktop: a caller asks, is let in and falls back on the
 * relay, a second one joins him, three more requests end unanswered, and last the sides are
 * switched. Texts on the screen set the pace: a scene waits for the one it needs before it clicks
 * or takes its picture, so a changed wording holds it up there.
 */
#include "ui/accept/test_callers_window.h"
#include "window_sheet/sheet.h"

namespace app {
namespace {

class host_windows : public callers_window_test_t {
protected:
    using callers_window_test_t::callers_window_test_t;

    // Speaks for the service that announces a visitor. An unverified one has id 0, no service
    // rights, and his address a second time as an endpoint. A verified one has a nine-digit id,
    // may have an alias for an address, and gets ~0U, every bit set, as his rights.
    static void ask(test_visitor_t& visitor, bool is_verified, const char* address, bool is_asked = true) {
        local::visitor_t record;
        record.viewer.name = "Alice";
        record.viewer.address = address;
        record.viewer.id = is_verified ? 123456789 : 0;
        record.viewer.is_verified = is_verified;
        if (!is_verified)
            record.address = vorlix::endpoint_t(address);
        record.channel_mask = 125;
        record.is_asked = is_asked;
        record.service_rights = is_verified ? ~0U : 0;
        visitor.tell_service_end(record);
    }
};

TEST_F(host_windows, callers) {
    use_windows([&](test_desktop_t& desktop) {
        const auto first = host.connect();
        ask(*first, false, "10.0.0.2");
        desktop.wait_for("Accept");
        take_picture("a caller");
        scroll_to(desktop, "more...", "(10.0.0.2)");
        desktop.move(desktop.wait_for("more...").place.center());
        desktop.wait_for("Control my device's keyboard and mouse");
        take_picture("all of his rights");
        desktop.click("Allow to take control");
        desktop.wait_for("Custom Permissions");
        take_picture("with one right less");
        // The second click gives back the right that the first one took, so he isn't accepted with
        // one right less.
        desktop.click("Allow to take control");
        desktop.move({5, 5});
        desktop.click("Accept");
        // A failed ASSERT_TRUE returns from the lambda alone, which skips the scenes that follow.
        ASSERT_TRUE(first->wait_for<local::permissions_t>());
        first->enter();
        ASSERT_TRUE(first->wait_for<peer::batch_t>());
        bring_back(desktop);
        take_picture("he is in");
        local::route_t route;
        route.cipher = "TLS_AES_256_GCM_SHA384";
        route.fingerprint = "0123456789abcdef0123456789abcdef01234567";
        first->tell_service_end(route);
        desktop.wait_for("No direct connection.\nUsing the server network.");
        take_picture("by the relay");
        const auto second = host.connect();
        ask(*second, true, "a-rather-long-alias-of-a-computer@kl");
        desktop.wait_for("Accept");
        take_picture("another one, whom the relay knows");
        scroll_to(desktop, "more...", "would like to view your desk.");
        take_picture("with nine rights");
        desktop.move(desktop.wait_for("more...").place.center());
        desktop.wait_for("Hear my device's sound output");
        take_picture("all of nine rights");
        desktop.move({5, 5});
        desktop.turn_to("Kelvane");
        desktop.press("alt+F4");
        // With two callers present, closing the window asks first. Cancel leaves the sessions as
        // they are for the scenes below.
        desktop.wait_for("Close Sessions");
        take_picture("closing them all");
        desktop.click("Cancel");
        for (const result_t end :
             {result_t(tramix_user_close), result_t(tramix_auth_failed), result_t(result_closed)}) {
            const auto other = host.connect();
            ask(*other, true, "office@kl");
            desktop.wait_for("Accept");
            // The end has to meet an open question, hence the wait for Accept before it. The click
            // on Close then clears the window for the next round.
            other->tell_service_end(local::end_t(end));
            desktop.wait_for("Close");
            take_picture("end " + std::string(end.to_string().view()));
            desktop.click("Close");
        }
        const auto former_host = host.connect();
        // Nobody is asked about this one: the admission below lets him in and gives the user
        // switch as its way.
        ask(*former_host, true, "office@kl", false);
        local::admission_t admission;
        admission.way = connection_trace_kind::user_switch;
        admission.channel_mask = 125;
        admission.profile.kind = profile_choice_t::kind_t::plain;
        former_host->tell_service_end(admission);
        desktop.wait_for("Switch sides");
        take_picture("after the sides were switched");
    });
}

struct login_screen : host_windows {
    login_screen() : host_windows(true) {}
};

TEST_F(login_screen, tells_who_is_in) {
    use_windows([&](test_desktop_t& desktop) {
        const auto viewer = host.connect();
        // As is_asked is false, there is no Accept to wait for and the viewer enters straight
        // away.
        ask(*viewer, false, "10.0.0.2", false);
        viewer->enter();
        desktop.wait_for("Disconnect");
        take_picture("on a login screen");
    });
}

} // namespace
} // namespace app
