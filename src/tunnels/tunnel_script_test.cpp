#include "tunnels/tunnel_script.h"

#include <gtest/gtest.h>
#include <sys/mount.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "base/files/directories.h"
#include "base/files/test_support.h"
#include "base/threads/locks.h"
#include "base/threads/test_support.h"
#include "feature/test_feature_session.h"
#include "net/test_network.h"
#include "tunnels/session_chat.h"
#include "tunnels/viewer_tunnels.h"

namespace app {
namespace {

// A terminal that notes how it was started, and runs what stands behind its last option.
constexpr char terminal[] = R"sh(#!/bin/sh
file=$(dirname "$0")/started
echo "$(basename "$0") $(echo "$*" | sed 's,/tmp/kelvane-script.*,SCRIPT,')" >>"$file"
for last;
do :; done
exec "$last"
)sh";

class tunnel_script : public testing::Test {
protected:
    ~tunnel_script() override { setenv("PATH", path_.c_str(), 1); }

    std::string file(const std::string& name) const { return (folder_ / name.c_str()).c_str(); }
    std::string text(const std::string& name) const { return read_file(file(name).c_str()); }
    // What it writes, and it leaves no file behind.
    tunnel_script_t script(const std::string& commands, bool is_in_terminal = false) const {
        return {.is_enabled = true,
                .text = ("rm \"$0\"; cd '" + file("") + "'; " + commands).c_str(),
                .is_in_terminal = is_in_terminal};
    }
    // Instead of those of this computer. The first name is a link to the second one, if there is one.
    void set_terminals(const std::string& name, const std::string& behind = {}) const {
        const std::string programs = file("programs");
        std::filesystem::remove_all(programs);
        std::filesystem::create_directories(programs);
        for (const char* const tool : {"sh", "rm", "sed", "basename", "dirname", "cat", "sleep"})
            std::filesystem::create_symlink(std::string("/bin/") + tool, programs + "/" + tool);
        if (!name.empty()) {
            const std::string real = programs + "/" + (behind.empty() ? name : behind);
            std::ofstream(real) << terminal;
            std::filesystem::permissions(real, std::filesystem::perms::owner_all);
            if (!behind.empty())
                std::filesystem::create_symlink(real, programs + "/" + name);
            if (std::filesystem::path started = real; started.extension() == ".wrapper")
                std::filesystem::copy_file(real, started.replace_extension());
        }
        setenv("PATH", programs.c_str(), 1);
        unsetenv("TERM");
    }

private:
    const scratch_dir_t folder_;
    const std::string path_ = std::getenv("PATH");
};

TEST_F(tunnel_script, is_stored_for_one_computer) {
    const scratch_dir_t folder;
    config_store_t store;
    store.add_file_layer(layer_id_t::user, folder / "user.conf", 0600);
    const tunnel_peer_t by_alias(123456789, "office@ad"), by_id(123456789, "");
    const tunnel_script_t backup{.is_enabled = true, .text = "rsync ä\n", .is_in_terminal = true};
    backup.save(store, by_id);
    EXPECT_EQ(store.read("kl.session.tcp_tunneling.script.123456789.script")->text, "cnN5bmMgw6QK");
    EXPECT_TRUE(tunnel_script_t::load(store, by_alias).is_enabled);
    EXPECT_EQ(tunnel_script_t::load(store, by_alias).text, "rsync ä\n");

    tunnel_script_t other{.is_enabled = true, .text = "psql", .is_in_terminal = false};
    other.save(store, by_alias);
    EXPECT_EQ(tunnel_script_t::load(store, by_alias).text, "psql");
    EXPECT_FALSE(tunnel_script_t::load(store, by_alias).is_in_terminal);
    EXPECT_EQ(tunnel_script_t::load(store, by_id).text, "rsync ä\n");
    other.is_enabled = false; // under whichever name it was enabled
    other.save(store, by_alias);
    EXPECT_FALSE(tunnel_script_t::load(store, by_alias).is_enabled);
    EXPECT_EQ(tunnel_script_t::load(store, by_alias).text, "psql");
}

TEST_F(tunnel_script, runs_with_all_that_it_starts_until_the_object_goes) {
    std::optional<running_script_t> run(std::in_place);
    run->start(script("sleep 1000 & echo $! >child; stat -c %a \"$0\" >mode 2>&1; echo here >started; wait"));
    ASSERT_TRUE(eventually([&] { return text("started") == "here\n"; }));
    const process_handle_t child{.pid = std::atoi(text("child").c_str())};
    ASSERT_TRUE(child.is_alive());
    run.reset();
    EXPECT_TRUE(eventually([&] { return !child.is_alive(); }));

    run.emplace(); // also one that doesn't want to end
    run->start(script("trap '' TERM; echo $$ >stubborn; while true; do sleep 1000; done"));
    ASSERT_TRUE(eventually([&] { return text("stubborn") != ""; }));
    run.reset();
}

TEST_F(tunnel_script, opens_the_terminal_that_there_is) {
    const struct {
        const char *name, *behind;
        std::string started;
    } cases[] = {
        {"x-terminal-emulator", "xfce4-terminal", "xfce4-terminal --hold -e SCRIPT\n"},
        {"x-terminal-emulator", "xfce4-terminal.wrapper", "xfce4-terminal --hold -e SCRIPT\n"},
        {"x-terminal-emulator", "lxterm", "lxterm -hold -e SCRIPT\n"},
        {"x-terminal-emulator", "alacritty", "alacritty -e SCRIPT\n"},
        {"gnome-terminal", "", "gnome-terminal -- SCRIPT\n"},
        {"konsole", "", "konsole --hold -e SCRIPT\n"},
        {"xterm", "", "xterm -hold -e SCRIPT\n"},
        {"", "", ""}, // none: it still runs
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.started);
        std::filesystem::remove(file("ran"));
        set_terminals(c.name, c.behind);
        running_script_t run;
        run.start(script("echo yes >ran", true));
        EXPECT_TRUE(eventually([&] { return text("ran") == "yes\n"; }));
        EXPECT_EQ(text("programs/started"), c.started);
    }
}

TEST_F(tunnel_script, runs_where_the_folder_for_such_files_takes_no_programs) {
    vorlix::run_in_network("127.0.0.1", "", [] { // with an /etc of its own, too
        ASSERT_EQ(mount("none", "/tmp", "tmpfs", MS_NOEXEC, nullptr), 0);
        directories_t folders;
        folders.user_config = "/etc";
        dirs_setup(folders);
        running_script_t run;
        run.start({.is_enabled = true, .text = "echo yes >/etc/ran", .is_in_terminal = false});
        EXPECT_TRUE(eventually([] { return read_file("/etc/ran") == "yes\n"; }));

        ASSERT_EQ(mount("none", "/run", "tmpfs", 0, nullptr), 0);
        std::filesystem::create_directories("/run/user/" + std::to_string(geteuid()));
        folders.user_config = "/tmp"; // nor in a home
        dirs_setup(folders);
        running_script_t second;
        second.start({.is_enabled = true, .text = "echo again >/etc/ran", .is_in_terminal = false});
        EXPECT_TRUE(eventually([] { return read_file("/etc/ran") == "again\n"; }));
    });
}

// In the viewer's process, beside the service's word about his ports.
TEST_F(tunnel_script, begins_when_the_ports_listen_and_ends_with_the_tunnels) {
    test_feature_session_t session(session_side_t::viewer);
    session.settings.add_file_layer(layer_id_t::user, file("user.conf").c_str(), 0600);
    session.peer.is_verified = true;
    session.peer.id = 123456789;
    session.peer.address = "123456789";
    session.settings.write(
        layer_id_t::user, "kl.session.tcp_tunneling.fwd.local.123456789", "8080@localhost:80,");
    script("echo $$ >number; exec sleep 1000").save(session.settings, {123456789, ""});
    viewer_tunnels_t tunnels(session);
    session.let_in(tunnels);
    const auto tell = [&](bool is_running, bool is_taken) {
        const auto ports = make_ref<local::tunnel_ports_t>();
        ports->is_running = is_running;
        (is_taken ? ports->taken : ports->listening).push(8080);
        session.strand().send([&] {
            for (const record_handler_t& handler :
                 static_cast<session_feature_t&>(tunnels).service_handlers())
                handler.call(ports);
        });
    };
    const auto number = [&] { return std::atoi(text("number").c_str()); };
    tell(true, true); // another program would answer there
    tell(true, false);
    ASSERT_TRUE(eventually([&] { return number() != 0; }));
    const process_handle_t first{.pid = number()};
    tell(true, false);
    EXPECT_TRUE(first.is_alive());
    tell(false, false);
    EXPECT_TRUE(eventually([&] { return !first.is_alive(); }));
    tell(true, false);
    EXPECT_TRUE(eventually([&] { return number() != first.pid && number() != 0; }));
    const process_handle_t second{.pid = number()};
    session.strand().send([&] { // the host has a new backend, and its service the same tunnels
        session_feature_t& feature = tunnels;
        feature.set_active(false);
        feature.set_active(true);
    });
    semaphore_t settled;
    session.pool.broadcast([] {}, [&] { settled.post(); });
    settled.wait();
    EXPECT_TRUE(second.is_alive());

    // He saves another one, and the rules stay.
    script("echo $$ >number; exec sleep 2000").save(session.settings, {123456789, ""});
    EXPECT_TRUE(eventually([&] { return !second.is_alive() && number() != second.pid && number() != 0; }));
    const process_handle_t third{.pid = number()};
    session.strand().send([&] { session.end(tunnels, tramix_user_close); });
    EXPECT_TRUE(eventually([&] { return !third.is_alive(); }));
}

TEST(viewer_tunnels, tell_of_each_port_that_is_taken) {
    test_feature_session_t session(session_side_t::viewer);
    viewer_tunnels_t tunnels(session);
    const auto tell = [&](const array_t<uint16_t>& taken, const array_t<uint16_t>& there = {}) {
        const auto ports = make_ref<local::tunnel_ports_t>();
        ports->taken = taken;
        ports->taken_there = there;
        for (const record_handler_t& handler : static_cast<session_feature_t&>(tunnels).service_handlers())
            handler.call(ports);
        return session.notices.load();
    };
    EXPECT_EQ(tell({5432, 8080}), 1u);
    EXPECT_EQ(tell({5432}), 1u) << "the other one works now";
    EXPECT_EQ(tell({5432, 8443}), 2u);
    EXPECT_EQ(tell({5432, 8443}, {8443}), 3u) << "the other computer's";
}

TEST(viewer_vpn, begins_anew_with_each_call) {
    test_feature_session_t session(session_side_t::viewer);
    session.channel_mask = 200; // for nothing but that
    uint32_t starts = 0;
    session.on_tell_service = [&](const packet_t&) { ++starts; };
    viewer_vpn_t vpn(session);
    for (const uint32_t call : {1u, 2u}) {
        session.let_in(vpn);
        EXPECT_EQ(starts, call);
        const auto news = make_ref<local::vpn_news_t>();
        news->state = local::vpn_news_t::connected;
        for (const record_handler_t& handler : static_cast<session_feature_t&>(vpn).service_handlers())
            handler.call(news);
        EXPECT_EQ(vpn.status().state, local::vpn_news_t::connected);
        session.end(vpn, result_closed);
        EXPECT_EQ(vpn.status().state, local::vpn_news_t::offline);
    }
}

TEST(session_chat, tells_of_the_vpn) {
    test_feature_session_t session(session_side_t::host);
    const translations_t texts("en");
    session_chat_t chat(session, texts);
    const auto tell = [&](local::vpn_news_t::state_t state) {
        for (const bool is_state : {false, true}) {
            const auto news = make_ref<local::vpn_news_t>();
            news->kind = is_state ? local::vpn_news_t::state_changed : local::vpn_news_t::addresses;
            news->state = state;
            news->here = ipv4_t(10, 0, 0, 1).value();
            news->there = ipv4_t(10, 0, 0, 2).value();
            for (const record_handler_t& handler : static_cast<session_feature_t&>(chat).service_handlers())
                handler.call(news);
        }
    };
    using enum local::vpn_news_t::state_t;
    for (const auto state : {connecting, connected, connected, offline, connecting, failed})
        tell(state);
    tell(connected);
    static_cast<session_feature_t&>(chat).on_stage(session_feature_t::stage_t::ended, result_closed);
    tell(connecting); // in the next session
    std::string said;
    uint64_t seen = 0;
    for (const auto& entry : chat.entries(seen))
        said += std::string(entry->text.view()) + "\n";
    const std::string one = "VPN started (10.0.0.1, 10.0.0.2)\nVPN stopped\n";
    EXPECT_EQ(said, one + one);
}

} // namespace
} // namespace app
