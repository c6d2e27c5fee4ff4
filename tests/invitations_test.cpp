// Invitations, from one computer to another that is off.

#include "base/bytes/encodings.h"
#include "full_settings.h"
#include "relay/test_relay.h"
#include "test_viewer.h"

namespace app {
namespace {

using vorlix::relay_process_t;

// Two computers, whose windows stand on one desktop: each has its own settings and service.
class invitations : public testing::Test {
protected:
    void SetUp() override {
        if (getuid() != 0)
            GTEST_SKIP() << "needs root";
        desktop.start_window_manager();
        for (const char* const computer : {"host", "viewer"}) {
            const std::string own = desktop.path(computer);
            for (const std::string& made : {own, own + "/user", own + "/system"}) {
                std::filesystem::create_directory(made);
                EXPECT_EQ(chown(made.c_str(), ordinary_user_id, ordinary_user_id), 0);
            }
            write_file(own + "/user/system.conf",
                       relay.settings() + "kl.security.interactive_access=2\nkl.features.trace.connection=1\n"
                                          "kl.ui.abook_on_startup=1\n"); // not in front of a session
            EXPECT_EQ(chown((own + "/user/system.conf").c_str(), ordinary_user_id, ordinary_user_id), 0);
        }
    }

    installation_t installation(const std::string& computer) const {
        const string_t own = desktop.path(computer.c_str());
        return installation_t({.user = own + "/user", .system = own + "/system"});
    }
    child_process_t start(const std::string& computer, std::vector<std::string> arguments = {}) {
        arguments.insert(arguments.begin(), FULL_PROGRAM);
        for (const string_t& argument : installation(computer).arguments())
            arguments.emplace_back(argument.view());
        return desktop.start(arguments, {"DBUS_SYSTEM_BUS_ADDRESS=unix:path=/nowhere"});
    }
    std::string setting(const std::string& computer, const std::string& file, const std::string& key) const {
        std::istringstream lines(read_file(desktop.path((computer + "/user/" + file).c_str())));
        for (std::string line; std::getline(lines, line);) {
            if (line.starts_with(key + "="))
                return line.substr(key.size() + 1);
        }
        return {};
    }
    invitation_list_t received() const {
        config_store_t store;
        store.add_text_layer(layer_id_t::defaults,
                             string_t(std::string(received_invitations) + "=" +
                                      setting("viewer", "user.conf", received_invitations)));
        return invitation_list_load(store, received_invitations);
    }
    // What the host's user does in a window that isn't there yet.
    void use(const std::function<void(invitations_t&)>& change, size_t count) {
        child_process_t user([&] {
            become(ordinary_user_id, "nobody", desktop.display());
            test_frontend_t frontend(installation("host"), full_settings());
            invitations_t& own = frontend.runner().invitations();
            eventually([&] { return frontend.has_service.load(); });
            frontend.on_ui([&] { change(own); });
            return eventually([&] {
                size_t there = 0;
                frontend.on_ui([&] { there = own.created().size(); });
                return there == count;
            })
                       ? 0
                       : 1;
        });
        EXPECT_EQ(user.wait(), 0);
    }

    const scratch_dir_t folder_;
    relay_process_t relay{folder_ / "relay"};
    test_desktop_t desktop{{1280, 860}};
};

TEST_F(invitations, let_their_receivers_in_until_they_are_taken_back) {
    std::string id;
    {
        const child_process_t window = start("viewer");
        EXPECT_TRUE(
            eventually([&] { return (id = setting("viewer", "system.conf", "kl.vorlix.id")) != ""; }));
    }
    std::optional<child_process_t> host(start("host"));
    EXPECT_TRUE(eventually([&] { return setting("host", "system.conf", "kl.vorlix.id") != ""; }));
    use(
        [&](invitations_t& own) {
            permission_profile_t profile;
            EXPECT_TRUE(own.invite(vorlix::endpoint_t(char_view_t(id)), 3600, profile));
        },
        1);

    {
        const child_process_t window = start("viewer");
        EXPECT_TRUE(eventually([&] { return received().size() == 1; }));
    }
    const std::string token = blob_to_hex(received().at(0).token).c_str();
    const auto visit = [&] {
        const child_process_t window = start("viewer", {"--accept-invitation", token});
        desktop.wait_for("Privacy mode on remote screen deactivated");
    };
    visit();
    // The host's computer is restarted.
    const auto is_online = [&] { return setting("host", "system.conf", "kl.vorlix.relay.state") == "2"; };
    desktop.run({"pkill", "-f", desktop.path("host").c_str()});
    EXPECT_TRUE(eventually([&] { return !is_online(); }));
    host.emplace(start("host"));
    EXPECT_TRUE(eventually(is_online));
    visit();

    use([](invitations_t& own) { own.cancel(own.created().at(0)); }, 0);
    const child_process_t window =
        start("viewer", {"--connect", setting("host", "system.conf", "kl.vorlix.id")});
    desktop.wait_for("Logon disallowed.");
    EXPECT_TRUE(eventually([&] { return received().empty(); }));
    EXPECT_EQ(relay.command("on 58 nothing"), "ok"); // it passes them on, and doesn't say so
    use(
        [&](invitations_t& own) {
            own.invite(vorlix::endpoint_t(char_view_t(id)), 3600, permission_profile_t());
        },
        1);
    EXPECT_TRUE(eventually([&] { return received().size() == 1; })) << "while his window is open";
    use([](invitations_t& own) { own.cancel(own.created().at(0)); }, 0);
    EXPECT_TRUE(eventually([&] { return received().empty(); })) << "though the relay hasn't confirmed it";
}

} // namespace
} // namespace app
