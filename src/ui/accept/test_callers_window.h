#pragma once

#include "security/test_installation.h"
#include "session/host/test_host.h"
#include "ui/accept/callers_window.h"
#include "ui/test_windows.h"

// For tests only.
namespace app {

// The user's side of a backend: his real window with real sessions, whose viewers are the test.
//
//   using callers_window = callers_window_test_t;
//   TEST_F(callers_window, lets_him_in) {
//       use_windows([&](test_desktop_t& desktop) {
//           const auto viewer = host.connect();
//           viewer->ask();
//           desktop.click("Accept");
//           EXPECT_TRUE(viewer->wait_for<local::permissions_t>());
//       });
//   }
class callers_window_test_t : public testing::Test {
protected:
    explicit callers_window_test_t(bool has_own_title = false)
        : window_({.settings = settings,
                   .ui = thread_,
                   .injector = host.desktop.injector,
                   .end_sessions = [this] { ends_all = true; },
                   .end_if_unused = [this] { is_unused = true; },
                   .has_own_title = has_own_title}) {
        host.window = &window_;
    }
    ~callers_window_test_t() override { host.end_sessions(); }

    static ref_ptr<local::permissions_t> acceptance(const test_visitor_t& viewer) {
        const auto told = viewer.last<local::permissions_t>();
        return told && told->reason == local::permissions_t::reason_t::accepted ? told : nullptr;
    }

    // Somebody calls, and the user lets him in.
    std::unique_ptr<test_visitor_t> let_in(test_desktop_t& desktop) {
        auto viewer = host.connect();
        viewer->ask();
        desktop.click("Accept");
        EXPECT_TRUE(eventually([&] { return acceptance(*viewer) != nullptr; }));
        viewer->enter();
        EXPECT_TRUE(viewer->wait_for<peer::batch_t>());
        return viewer;
    }

    // He has accepted somebody, which made it an icon.
    static void bring_back(test_desktop_t& desktop) {
        desktop.turn_to("Kelvane");
        desktop.wait_for("Disconnect");
    }

    // Whether the window calls him.
    static bool is_urgent(test_desktop_t& desktop) {
        const char* const script = // the search fails where some window goes meanwhile
            "xprop -id $(xdotool search --name '^Kelvane$' | tail -1) WM_HINTS || true";
        return desktop.run({"sh", "-c", script}).find("urgency hint bit is set") != std::string::npos;
    }

    std::atomic<bool> ends_all = false;
    std::atomic<bool> is_unused = false;

private:
    struct settings_t : config_store_t {
        settings_t() { installation.start_administrator(*this); }
        const test_installation_t installation;
    };
    gtk_thread_t& thread_ = test_windows().thread; // the first: it makes the desktop

protected:
    settings_t settings;
    test_host_t host{settings, false, &thread_};

private:
    callers_window_t window_;
};

} // namespace app
