#include <gtest/gtest.h>

#include <csignal>

#include "base/system/clocks.h"
#include "security/test_installation.h"
#include "session/host/test_host.h"

namespace app {
namespace {

using enum permission_id_t;
using state_t = accept_status_t::state_t;
using command_t = session_command_t;
using server_t = test_desktop_t::server_t;

class accept_session : public testing::Test {
protected:
    accept_session() { installation.start_administrator(settings); }

    static profile_choice_t named(const char* name) {
        return {.kind = profile_choice_t::kind_t::named, .name = name};
    }
    // He comes for these channels only, and may do all that they serve.
    static void let_in(test_visitor_t& viewer, uint32_t channels, uint32_t service_rights = 0) {
        local::visitor_t visitor;
        visitor.channel_mask = channels;
        visitor.service_rights = service_rights;
        viewer.tell_service_end(visitor);
        local::admission_t admission;
        admission.channel_mask = channels;
        admission.profile = named("_full_access");
        viewer.tell_service_end(admission);
        EXPECT_TRUE(eventually([&] { return viewer.reports() == all_permissions.size(); }));
    }
    void remember(uint32_t id, std::initializer_list<permission_id_t> granted) {
        permission_profile_t profile;
        for (const permission_id_t permission : all_permissions)
            profile.changeable[permission] = permission_value_t::on;
        for (const permission_id_t permission : granted)
            profile.values[permission] = permission_value_t::on;
        ASSERT_TRUE(permission_profiles_t(settings).remember_session(id, profile));
    }
    array_t<permission_id_t> remembered(uint32_t id) {
        return permission_granted_list(permission_profiles_t(settings).previous_session_profile(id).values);
    }

    const test_installation_t installation;
    config_store_t settings;
};

// The keys and buttons that viewers hold.
std::string held(const test_desktop_t& desktop) {
    const std::string keys = desktop.run({"xinput", "query-state", "Virtual core XTEST keyboard"}),
                      buttons = desktop.run({"xinput", "query-state", "Virtual core XTEST pointer"});
    std::string all;
    for (const std::string& states : {keys, buttons}) {
        std::istringstream lines(states);
        for (std::string line; std::getline(lines, line);) {
            if (line.ends_with("=down"))
                all += line.substr(line.find_first_not_of("\t "));
        }
    }
    return all;
}

// Whether a user in front of the first monitor sees anything.
bool is_dark(const test_desktop_t& desktop) {
    return desktop.run({"xrandr", "--verbose"}).find("Brightness: 0") != std::string::npos;
}

TEST_F(accept_session, begins_when_the_user_accepts) {
    const test_desktop_t desktop;
    test_host_t host(settings);
    const auto viewer = host.connect();
    viewer->ask();
    ASSERT_TRUE(eventually([&] { return host.shown() == "add"; }));
    EXPECT_EQ(host.status().state, state_t::asking);
    const auto asked = viewer->wait_for<local::permissions_t>();
    ASSERT_TRUE(asked) << "the service hears that he is asked";
    EXPECT_EQ(asked->reason, local::permissions_t::reason_t::asked) << "nobody has granted anything";
    viewer->press(KC_A);
    viewer->tell_service_end(local::route_t());
    ASSERT_TRUE(eventually([&] { return host.status().route != nullptr; })) << "the key has come before it";
    host.decide([](accept_session_t& session) {
        session.set_permission(input, true);
        session.set_permission(user_pointer, true); // nothing does that
        session.accept();
    });
    ref_ptr<local::permissions_t> accepted;
    ASSERT_TRUE(eventually([&] {
        accepted = viewer->last<local::permissions_t>();
        return accepted->reason == local::permissions_t::reason_t::accepted;
    }));
    EXPECT_TRUE(accepted->profile.has(input));
    EXPECT_FALSE(viewer->last<local::backend_ready_t>());

    viewer->enter();
    ASSERT_TRUE(viewer->wait_for<peer::batch_t>());
    EXPECT_EQ(viewer->last<peer::format_t>()->width, 1280u);
    EXPECT_TRUE(viewer->wait_for<peer::cursor_t>());
    EXPECT_TRUE(viewer->wait_for<peer::keyboard_layout_t>());
    EXPECT_EQ(viewer->reports_before_layout(), all_permissions.size()) << "else he may drop it";
    EXPECT_TRUE(viewer->state(input).is_active());
    EXPECT_FALSE(viewer->state(user_pointer).is_supported());
    EXPECT_EQ(viewer->reports(), all_permissions.size());
    EXPECT_EQ(held(desktop), "");
    viewer->press(KC_A);
    EXPECT_TRUE(eventually([&] { return held(desktop) == "key[38]=down"; }));
    viewer->tell_service_end(local::end_t(tramix_quit));
    EXPECT_TRUE(eventually([&] { return host.shown() == "add tramix_quit"; }));
    EXPECT_EQ(host.sessions(), 0u);
    EXPECT_EQ(held(desktop), "");
}

// Two viewers use the same desktop. Whatever the first one loses in the midst of its use ends at once, and he
// hears of it; the other goes on.
TEST_F(accept_session, lets_each_viewer_do_only_what_is_his) {
    remember(5, {input, block_input, privacy_feature});
    remember(6, {input});
    const test_desktop_t desktop({800, 600}, server_t::monitors);
    test_host_t host(settings);
    const auto enter = [&](uint32_t id) {
        auto viewer = host.connect();
        viewer->ask(true, id);
        viewer->enter();
        EXPECT_TRUE(viewer->wait_for<peer::batch_t>());
        return viewer;
    };
    const auto second = enter(6), first = enter(5);

    second->command(command_t::privacy, 1);
    const auto refused = second->wait_for<peer::command_result_t>();
    ASSERT_TRUE(refused);
    EXPECT_EQ(refused->status, 2u);
    EXPECT_FALSE(host.taken().is_dark);

    const struct {
        permission_id_t permission;
        callable_t<void()> use;
        callable_t<bool()> is_used;
    } cases[] = {
        {privacy_feature,
         [&] { first->command(command_t::privacy, 1); },
         [&] { return host.taken().is_dark && is_dark(desktop); }},
        {block_input,
         [&] { first->command(command_t::block_input, 1); },
         [&] { return first->state(block_input).is_active(); }}, // this server has no devices to take
        {input,
         [&] { first->press(KC_A); },
         [&] { return held(desktop).find("key[38]") != std::string::npos; }},
    };
    second->press(KC_B);
    for (const auto& c : cases) {
        SCOPED_TRACE(static_cast<uint32_t>(c.permission));
        c.use();
        EXPECT_TRUE(eventually([&] { return c.is_used() && first->state(c.permission).is_active(); }));
        host.decide([&](accept_session_t& session) { session.set_permission(c.permission, false); });
        EXPECT_TRUE(eventually([&] { return !c.is_used() && !first->state(c.permission).is_allowed(); }));
        host.decide([&](accept_session_t& session) { session.set_permission(c.permission, true); });
        EXPECT_TRUE(eventually([&] { return first->state(c.permission).is_allowed(); }));
        EXPECT_FALSE(c.is_used()); // before he asks anew
    }
    first->command(command_t::privacy, 1);
    first->press(KC_A);
    EXPECT_TRUE(
        eventually([&] { return host.taken().is_dark && held(desktop) == "key[38]=downkey[56]=down"; }));
    host.decide([](accept_session_t& session) { session.end(); });
    EXPECT_TRUE(eventually([&] { return !host.taken().is_dark && held(desktop) == "key[56]=down"; }));
    EXPECT_FALSE(is_dark(desktop));
    EXPECT_FALSE(second->last<local::end_t>());
}

// Who tries the program out may call his own computer. In the dark and without a keyboard, he couldn't end
// it.
TEST_F(accept_session, lets_nobody_shut_himself_out) {
    settings.write(layer_id_t::system, "kl.vorlix.fpr", "0a1b");
    const test_desktop_t desktop({800, 600}, server_t::monitors);
    test_host_t host(settings);
    for (const bool is_own : {false, true}) {
        const auto viewer = host.connect();
        viewer->ask(false);
        local::route_t route;
        route.fingerprint = is_own ? "0a1b" : "0a1c";
        viewer->tell_service_end(route);
        viewer->enter(named("_full_access"));
        ASSERT_TRUE(viewer->wait_for<peer::batch_t>());
        EXPECT_EQ(viewer->state(block_input).is_supported(), !is_own);
        EXPECT_EQ(viewer->state(privacy_feature).is_supported(), !is_own);
        EXPECT_TRUE(viewer->state(input).is_active());
    }
}

// His work is still to be seen there, and the lock takes its time.
TEST_F(accept_session, leaves_no_private_desktop_to_be_seen_before_it_is_locked) {
    const scratch_dir_t folder;
    const string_t seen = folder / "seen", command = folder / "xscreensaver-command";
    write_file(command, string_format("#!/bin/sh\nsleep 0.5\nxrandr --verbose >%S\n", seen).c_str());
    chmod(command.c_str(), 0755);
    setenv("PATH", (folder.path() + ":" + std::getenv("PATH")).c_str(), 1);
    setenv("XDG_CURRENT_DESKTOP", "XFCE", 1);
    const test_desktop_t desktop({800, 600}, server_t::monitors);
    test_host_t host(settings);
    const auto viewer = host.connect();
    viewer->enter_with("_full_access");
    ASSERT_TRUE(viewer->wait_for<peer::batch_t>());
    viewer->command(command_t::privacy, 1);
    ASSERT_TRUE(eventually([&] { return is_dark(desktop); }));
    host.desktop.lock();
    host.decide([](accept_session_t& session) { session.end(); });
    EXPECT_TRUE(eventually([&] { return !is_dark(desktop); }));
    EXPECT_NE(read_file(seen).find("Brightness: 0"), std::string::npos);
}

// A desktop makes the evening's light warmer, and says it once.
TEST_F(accept_session, gives_the_monitors_the_colours_that_were_chosen_in_the_dark) {
    const test_desktop_t desktop({800, 600}, server_t::monitors);
    const auto choose_colours = [&](const char* gamma) {
        desktop.run({"xrandr", "--output", "DUMMY0", "--brightness", "1", "--gamma", gamma});
    };
    const auto colours = [&] {
        const std::string told = desktop.run({"xrandr", "--verbose"});
        const size_t place = told.find("Gamma:");
        return told.substr(place, told.find('\n', place) - place);
    };
    const char* const warm = "1:0.8:0.6";
    choose_colours(warm);
    const std::string wanted = colours();
    choose_colours("1:1:1");
    ASSERT_NE(colours(), wanted);

    test_host_t host(settings);
    const auto viewer = host.connect();
    viewer->enter_with("_full_access");
    ASSERT_TRUE(viewer->wait_for<peer::batch_t>());
    viewer->command(command_t::privacy, 1);
    ASSERT_TRUE(eventually([&] { return is_dark(desktop); }));
    choose_colours(warm);
    EXPECT_TRUE(eventually([&] { return is_dark(desktop); }));
    viewer->command(command_t::privacy, 0);
    EXPECT_TRUE(eventually([&] { return !is_dark(desktop); }));
    EXPECT_EQ(colours(), wanted);
}

// A viewer may fit the screen to his view. Its user has it back when all have gone, though the backend stays.
TEST_F(accept_session, gives_the_screen_its_size_back) {
    const test_desktop_t desktop({1280, 1024}, server_t::monitors);
    test_host_t host(settings);
    const auto viewer = host.connect();
    viewer->enter_with("_full_access");
    ASSERT_TRUE(viewer->wait_for<peer::batch_t>());
    const auto size = [&] { return host.desktop.screen.layout().primary().rect.extent(); };
    for (const bool may_control : {true, false, true}) {
        host.decide([&](accept_session_t& session) { session.set_permission(input, may_control); });
        EXPECT_TRUE(eventually([&] { return viewer->state(input).is_allowed() == may_control; }));
        if (may_control)
            viewer->command(command_t::fit_mode, 800 << 16 | 600);
        const extent_t wanted = may_control ? extent_t(800, 600) : extent_t(1280, 1024);
        EXPECT_TRUE(eventually([&] { return size() == wanted; })) << size().width;
    }
    const auto told = viewer->last<peer::command_result_t>(); // when it was taken from him
    ASSERT_TRUE(told);
    EXPECT_EQ(told->command, static_cast<uint8_t>(command_t::fit_mode));
    host.end_sessions();
    EXPECT_TRUE(eventually([&] { return size() == extent_t(1280, 1024); })) << size().width;
}

// Others still see the screen.
TEST_F(accept_session, gives_the_screen_its_size_back_when_he_leaves) {
    const test_desktop_t desktop({1280, 1024}, server_t::monitors);
    test_host_t host(settings);
    const auto stays = host.connect(), leaves = host.connect();
    for (test_visitor_t* const viewer : {stays.get(), leaves.get()}) {
        viewer->enter_with("_full_access");
        ASSERT_TRUE(viewer->wait_for<peer::batch_t>());
    }
    const auto size = [&] { return host.desktop.screen.layout().primary().rect.extent(); };
    leaves->command(command_t::fit_mode, 800 << 16 | 600);
    EXPECT_TRUE(eventually([&] { return size() == extent_t(800, 600); })) << size().width;
    host.decide([](accept_session_t& session) { session.end(); });
    EXPECT_TRUE(eventually([&] { return size() == extent_t(1280, 1024); })) << size().width;
    EXPECT_FALSE(stays->last<local::end_t>());
}

// The service and its backend may be killed together.
TEST_F(accept_session, gives_the_screen_its_size_back_that_a_killed_backend_has_changed) {
    const test_desktop_t desktop({1280, 1024}, server_t::monitors);
    child_process_t killed([] {
        x_dispatcher_t x11;
        screen_t screen(x11);
        return screen.fit_mode("", {800, 600}) ? raise(SIGKILL) : 1;
    });
    EXPECT_EQ(killed.wait(), 128 + SIGKILL);
    test_host_t host(settings);
    const auto size = [&] { return host.desktop.screen.layout().primary().rect.extent(); };
    EXPECT_TRUE(eventually([&] { return size() == extent_t(1280, 1024); })) << size().width;
}

// He has turned to another one since then.
TEST_F(accept_session, gives_each_monitor_its_size_back) {
    test_desktop_t desktop({1280, 1024}, server_t::monitors);
    desktop.connect_monitor("DUMMY1", {"800x600"});
    desktop.set_monitor("DUMMY1", "--mode 800x600 --right-of DUMMY0");
    test_host_t host(settings);
    const auto viewer = host.connect();
    viewer->enter_with("_full_access");
    ASSERT_TRUE(viewer->wait_for<peer::batch_t>());
    const auto size = [&] { return host.desktop.screen.layout().at(0)->rect.extent(); };
    viewer->command(command_t::fit_mode, 800 << 16 | 600);
    EXPECT_TRUE(eventually([&] { return size() == extent_t(800, 600); })) << size().width;
    peer::monitor_choice_t other;
    other.index = 1;
    viewer->send(other);
    viewer->command(command_t::reset_mode, 0);
    EXPECT_TRUE(eventually([&] { return size() == extent_t(1280, 1024); })) << size().width;
    const auto told = viewer->wait_for<peer::command_result_t>();
    ASSERT_TRUE(told);
    EXPECT_EQ(told->command, static_cast<uint8_t>(command_t::reset_mode));
    EXPECT_EQ(told->status, peer::command_result_t::done);
}

// He may turn to another one while it rests, or come when another viewer sees it already.
TEST_F(accept_session, tells_where_the_pointer_is_on_the_monitor_that_is_seen) {
    test_desktop_t desktop({1280, 1024}, server_t::monitors);
    desktop.connect_monitor("DUMMY1", {"800x600"});
    desktop.set_monitor("DUMMY1", "--mode 800x600 --right-of DUMMY0");
    desktop.move({1300, 50});
    test_host_t host(settings);
    std::vector<std::unique_ptr<test_visitor_t>> viewers;
    for (int i = 0; i < 2; ++i) {
        viewers.push_back(host.connect());
        test_visitor_t& viewer = *viewers.back();
        viewer.enter_with("_full_access");
        ASSERT_TRUE(viewer.wait_for<peer::batch_t>());
        const auto hears = [&](int32_t x) {
            return eventually([&] {
                const auto told = viewer.last<peer::pointer_place_t>();
                return told && told->x == x;
            });
        };
        viewer.command(command_t::show_pointer, 1);
        EXPECT_TRUE(hears(1300)) << i;
        peer::monitor_choice_t other;
        other.index = 1;
        viewer.send(other);
        EXPECT_TRUE(hears(20)) << i;
    }
}

// What a viewer may do when he is in, by the way that he came.
TEST_F(accept_session, begins_with_the_right_profile) {
    installation.write(
        "system.conf",
        "@define.A1=Support\n@A1.permissions.input=1\n@define.B2=Broken\n@B2.permissions.input=maybe\n");
    settings.reload();
    remember(5, {input, privacy_feature});
    const test_desktop_t desktop;
    test_host_t host(settings);
    const struct {
        const char* way;
        uint32_t id;
        bool is_scam;
        profile_choice_t choice;
        bool may_control;
        const char* name;
    } cases[] = {
        {"a password", 0, false, named("Support"), true, "Support"},
        {"a password, remembered", 5, false, named("Support"), true, "Support"},
        {"a profile that is gone", 0, false, named("Friends"), false, ""},
        {"a damaged profile", 0, false, named("Broken"), false, ""},
        {"accepted, remembered",
         5,
         false,
         {.kind = profile_choice_t::kind_t::plain},
         true,
         "_previous_session"},
        {"accepted, another one", 6, false, {.kind = profile_choice_t::kind_t::plain}, true, "_default"},
        {"accepted, a scam", 5, true, {.kind = profile_choice_t::kind_t::plain}, false, "_scam_protection"},
        {"a restart", 0, false, {.kind = profile_choice_t::kind_t::whole}, false, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.way);
        const auto viewer = host.connect();
        viewer->ask(c.choice.kind == profile_choice_t::kind_t::plain, c.id, c.is_scam);
        viewer->enter(c.choice);
        EXPECT_TRUE(viewer->wait_for<peer::batch_t>());
        EXPECT_TRUE(eventually([&] { return viewer->reports() >= all_permissions.size(); }));
        EXPECT_EQ(viewer->state(input).is_active(), c.may_control);
        EXPECT_EQ(host.status().profile.name, c.name);
        EXPECT_TRUE(host.status().profile_names.contains("Support"));
        EXPECT_EQ(host.status().profile_names.contains(profile_scam_protection), c.is_scam);
    }
    const auto nobody = host.connect();
    nobody->enter_with("");
    const auto end = nobody->wait_for<local::end_t>();
    ASSERT_TRUE(end);
    EXPECT_EQ(end->result, tramix_logon_disabled);
}

// An administrator has forbidden it, and the user here could only dismiss who asks for it.
TEST_F(accept_session, grants_no_vpn_that_is_forbidden) {
    const test_desktop_t desktop;
    test_host_t host(settings);
    for (const bool may_grant : {true, false}) {
        installation.write("system.conf",
                           may_grant ? "@_default.permissions.vpn=0\n"
                                     : "@_default.permissions.vpn=0\n"
                                       "@_default.changeable_in_accept_window.vpn=0\n");
        settings.reload();
        const auto viewer = host.connect();
        local::visitor_t visitor;
        visitor.channel_mask = 200; // for nothing but that
        visitor.is_asked = true;
        viewer->tell_service_end(visitor);
        ASSERT_TRUE(eventually([&] { return host.status().state == state_t::asking; }));
        EXPECT_EQ(host.status().profile.has(vpn), may_grant);
    }
}

// Only what the user has granted himself, and only to who can be known again.
TEST_F(accept_session, is_remembered) {
    const test_desktop_t desktop;
    test_host_t host(settings);
    const auto forbid = [&](permission_id_t permission) {
        host.decide([&](accept_session_t& session) { session.set_permission(permission, false); });
    };
    const auto enter = [&](uint32_t id, bool is_asked) {
        auto viewer = host.connect();
        viewer->ask(is_asked, id);
        EXPECT_TRUE(eventually([&] { return host.status().state != state_t::connecting; }));
        forbid(block_input);
        viewer->enter(is_asked ? profile_choice_t{.kind = profile_choice_t::kind_t::plain}
                               : named("_full_access"));
        EXPECT_TRUE(viewer->wait_for<peer::batch_t>());
        return viewer;
    };
    const auto known = enter(5, true);
    EXPECT_TRUE(
        eventually([&] { return remembered(5).contains(input) && !remembered(5).contains(block_input); }));
    forbid(input);
    EXPECT_TRUE(eventually([&] { return !remembered(5).contains(input); }));
    const auto with_password = enter(6, false), without_relay = enter(0, true);
    forbid(input);
    EXPECT_TRUE(eventually([&] { return !without_relay->state(input).is_allowed(); }));
    EXPECT_EQ(permission_profiles_t(settings).previous_session_count(), 1u);
}

TEST_F(accept_session, goes_on_where_a_killed_backend_stopped) {
    const test_desktop_t desktop;
    test_host_t host(settings);
    const auto viewer = host.connect();
    viewer->ask(false);
    local::permissions_t last;
    last.reason = local::permissions_t::reason_t::restored;
    last.profile.values[input] = last.profile.values[block_input] = permission_value_t::on;
    last.states[block_input].set_enabled(true);
    viewer->tell_service_end(last);
    viewer->enter(named("_full_access"));
    ASSERT_TRUE(viewer->wait_for<peer::batch_t>());
    EXPECT_TRUE(viewer->state(input).is_active());
    EXPECT_TRUE(viewer->state(block_input).is_active());
    EXPECT_FALSE(viewer->state(lock_desk).is_allowed());
    EXPECT_FALSE(host.taken().devices.empty());
}

// The user was asked about files.
TEST_F(accept_session, brings_no_keyboard_to_who_calls_for_files) {
    const test_desktop_t desktop;
    test_host_t host(settings);
    const auto viewer = host.connect();
    constexpr uint32_t all_but_the_screen = 254;
    let_in(*viewer, all_but_the_screen);
    EXPECT_TRUE(viewer->state(input).is_allowed());
    EXPECT_FALSE(viewer->state(input).is_supported());
    EXPECT_FALSE(viewer->state(block_input).is_supported());
    viewer->press(KC_A);
    viewer->command(command_t::fit_mode, 640 << 16 | 480);
    const auto refused = viewer->wait_for<peer::command_result_t>();
    ASSERT_TRUE(refused);
    EXPECT_EQ(refused->status, peer::command_result_t::forbidden);
    EXPECT_EQ(held(desktop), "");
    EXPECT_FALSE(viewer->last<peer::cursor_t>());
}

// He may reach more than the disk there, where the user or a password grants that.
TEST_F(accept_session, has_tunnels_and_a_vpn_for_who_calls_for_files) {
    const test_desktop_t desktop;
    test_host_t host(settings);
    const auto viewer = host.connect();
    constexpr uint32_t files_and_chat = 10;
    let_in(*viewer, files_and_chat, UINT32_MAX);
    for (const permission_id_t right : {file_manager, tcp_tunnel, vpn})
        EXPECT_TRUE(viewer->state(right).is_active()) << permission_trace_name(right);
    EXPECT_FALSE(viewer->state(input).is_supported());
}

// Each time, programs start here, or devices are opened.
TEST_F(accept_session, lets_nobody_switch_without_end) {
    const test_desktop_t desktop;
    test_host_t host(settings);
    const auto viewer = host.connect();
    viewer->enter_with("_full_access");
    ASSERT_TRUE(viewer->wait_for<peer::batch_t>());
    const uint32_t before = viewer->reports();
    for (int i = 0; i < 200; ++i) {
        viewer->command(command_t::input, i % 2);
        sleep_ms(2);
    }
    EXPECT_LE(viewer->reports() - before, 60u);
    viewer->command(command_t::input, 0);
    EXPECT_TRUE(eventually([&] { return !viewer->state(input).is_enabled(); })) << "the last one counts";
}

TEST_F(accept_session, ends_when_the_viewer_sleeps) {
    const test_desktop_t desktop;
    test_host_t host(settings);
    for (const char* const on : {"1", "true"}) { // the settings' page takes both as on
        settings.write(layer_id_t::user, "kl.security.auto_disconnect.mode", "0");
        const auto viewer = host.connect();
        viewer->enter_with("_full_access");
        ASSERT_TRUE(viewer->wait_for<peer::batch_t>());
        settings.write(layer_id_t::user, "kl.security.auto_disconnect.mode", on);
        settings.write(layer_id_t::user, "kl.security.auto_disconnect.timeout", "1");
        const auto end = viewer->wait_for<local::end_t>();
        ASSERT_TRUE(end) << on;
        EXPECT_EQ(end->result, tramix_auto_disconnect);
        EXPECT_TRUE(eventually([&] { return host.sessions() == 0; }));
    }
}

} // namespace
} // namespace app
