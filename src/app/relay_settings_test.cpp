#include "app/relay_settings.h"

#include <gtest/gtest.h>

#include "actor/test_run.h"
#include "base/crypto/base64.h"
#include "relay/test_computer.h"
#include "relay/test_relay.h"

namespace app {
namespace {

using vorlix::comes_true;

// The relay's changes: a key's place is its layer's index, 5 for user.conf, and a group.
class relay_settings : public testing::Test {
protected:
    static constexpr const char* header = "to all push 61 00 00000000 01 ";

    void run(const callable_t<void(relay_settings_t&)>& test) {
        fiber::run_in_fiber([&] {
            const auto client = computer_.make_client();
            relay_settings_t settings(computer_.store, client, [this](const ipc::managed_values_t& changes) {
                published_ += changes.is_change;
            });
            auto fiber = fiber::fiber_spawn([&] { settings.run(); });
            client->start();
            EXPECT_TRUE(
                comes_true([&] { return client->state() == vorlix::vorlix_client::state_t::connected; }));
            test(settings);
            fiber->quit();
            client->stop();
        });
    }
    bool holds(const char* value) {
        return comes_true([&] { return computer_.setting("kl.ui.lang") == value; });
    }

    const scratch_dir_t folder_;
    const scratch_dir_t relay_folder_;
    vorlix::relay_process_t relay_{relay_folder_.path()};
    vorlix::test_computer_t computer_{folder_, relay_.settings()};
    int published_ = 0;
};

TEST_F(relay_settings, follow_the_relays_changes) {
    run([&](relay_settings_t& settings) {
        EXPECT_TRUE(holds(""));
        relay_.command(std::string(header) +
                       R"(0000000000000001 00000001 00050002 "kl.ui.lang" "de" 00000000)");
        EXPECT_TRUE(holds("de"));
        relay_.command(std::string(header) +
                       R"(0000000000000001 00000001 00050002 "kl.ui.lang" "fr" 00000000)");
        EXPECT_TRUE(holds("fr"));
        EXPECT_EQ(settings.current().set.count(), 1u);
        relay_.command(std::string(header) + R"(0000000000000001 00000000 00000001 00050002 "kl.ui.lang")");
        EXPECT_TRUE(holds(""));
        EXPECT_EQ(settings.current().set.count(), 0u);
        EXPECT_EQ(published_, 3);
    });
}

TEST_F(relay_settings, hold_without_the_relay) {
    // Revision, number, status and flags, and then one entry, all little-endian.
    const std::string_view copy("\0\0\0\0\0\1\0\0\0\0\0\0\0\0\1\0\0\0\2\0\5\0\12\0\0\0kl.ui.lang\2\0\0\0de",
                                42);
    computer_.set("kl.vxcl.cached_config", base64_encode(bytes_of(copy)).c_str());
    fiber::run_in_fiber([&] {
        const relay_settings_t settings(computer_.store, computer_.make_client(), {});
        EXPECT_EQ(computer_.setting("kl.ui.lang"), "de");
        EXPECT_EQ(settings.current().set.count(), 1u);
    });
}

} // namespace
} // namespace app
