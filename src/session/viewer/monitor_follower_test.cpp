#include "session/viewer/monitor_follower.h"

#include <gtest/gtest.h>

#include "security/test_installation.h"

namespace app {
namespace {

// Monitor 0 is in the view, and 1 gets the active window at 10 seconds.
TEST(monitor_follower, waits_until_the_view_may_move) {
    using follower_t = monitor_follower_t;
    const auto nothing = [](follower_t&) {};
    const struct {
        const char* name;
        void (*meanwhile)(follower_t&);
        std::optional<uint64_t> due_ms;
    } cases[] = {
        {"the window has been there for a moment", nothing, 10'750},
        {"the viewer uses his pointer", [](follower_t& one) { one.note_pointer(9'000); }, 14'000},
        {"the view has moved before",
         [](follower_t& one) {
             one.follow(9'000);
             one.set_seen(0);
             one.set_active(0, 9'500);
             one.set_active(1, 10'000);
         },
         12'000},
        {"the window comes back", [](follower_t& one) { one.set_active(0, 10'100); }, {}},
        {"nobody knows where it is", [](follower_t& one) { one.set_active(-1, 10'100); }, {}},
        {"the user has chosen", [](follower_t& one) { one.note_choice(); }, {}},
        {"the user has chosen before he wants to follow",
         [](follower_t& one) {
             one.note_choice();
             one.set_on(true);
         },
         10'750},
        {"the host has changed the monitor itself", [](follower_t& one) { one.set_seen(1); }, {}},
    };
    for (const auto& c : cases) {
        const test_installation_t installation;
        config_store_t store;
        installation.start_frontend(store);
        follower_t follower(store, nullptr);
        follower.set_seen(0);
        follower.set_active(1, 10'000);
        c.meanwhile(follower);
        EXPECT_EQ(follower.due_ms(), c.due_ms) << c.name;
    }
}

} // namespace
} // namespace app
