#include <atomic>

#include "channels/sound_receiver.h"
#include "services/system_information.h"
#include "ui/main/test_main_window.h"

namespace app {
namespace {

using enum peer::capability_t;
using peer::notice_kind_t;

// What the viewer sees is a telephone, or whatever the test makes of it.
using other_systems_windows = main_window_test_t;

TEST_F(other_systems_windows, offer_what_the_host_announces) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in({.capabilities = peer::capability_flags_t::of(
                         keyboard2, request_elevation, request_elevation_pw, send_sas, android_keys),
                     .platform = peer::platform_android},
                    {permission_id_t::input, permission_id_t::sas});
        const auto choose = [&](const char* menu, const char* item) {
            desktop.click(menu);
            desktop.click(item);
            EXPECT_TRUE(eventually([&] { return !desktop.shows("Take screenshot"); })) << item;
        };
        const auto confirm = [&](const char* title) {
            desktop.wait_for(title);
            desktop.click("OK");
            EXPECT_TRUE(eventually([&] { return !desktop.shows(title); })) << title;
        };
        wait_for_picture();
        choose("Actions", "Ctrl + Alt + Del");
        EXPECT_TRUE(host.hears("ctrl-alt-del"));
        choose("Keyboard settings", "Volume Up");
        EXPECT_TRUE(host.hears("key 119"));
        EXPECT_TRUE(host.hears("-key 119"));
        desktop.move({500, 400});
        desktop.run({"xdotool", "click", "4", "click", "5"});
        EXPECT_TRUE(host.hears("wheel 300"));
        EXPECT_TRUE(host.hears("wheel -300"));

        choose("Actions", "Request elevation");
        EXPECT_TRUE(host.hears("wants 14")); // the view has lost the focus
        desktop.click("OK");
        EXPECT_TRUE(host.hears("notice 5 /"));
        host.tell(notice_kind_t::elevation_denied);
        confirm("Elevation denied");
        choose("Actions", "Request elevation");
        desktop.click("Transmit authentication data");
        desktop.type("admin\tsecret");
        desktop.press("Return");
        EXPECT_TRUE(host.hears("notice 8 admin/secret"));
        host.tell(notice_kind_t::display_restarts, peer::notice_t::waits_for_user);
        desktop.wait_for("Awaiting Authentication");
        host.tell(notice_kind_t::wrong_credentials);
        confirm("Elevation authentication error");
        choose("Actions", "Request elevation");
        desktop.wait_for("admin"); // only the password has to be typed again
        sleep_ms(700);             // until it takes keys
        desktop.type("better");
        desktop.press("Return");
        EXPECT_TRUE(host.hears("notice 8 admin/better"));
        host.tell(notice_kind_t::elevation_failed);
        confirm("Elevation failed");

        host.tell(notice_kind_t::cannot_capture);
        desktop.click("Retry");
        EXPECT_TRUE(host.hears("notice 5 /"));
        host.answer(session_command_t::send_screen, peer::command_result_t::unsupported);
        desktop.wait_for("Not supported");
        desktop.click("OK");
        EXPECT_TRUE(host.hears("end"));
    });
}

TEST_F(other_systems_windows, ask_for_one_of_the_users) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        ASSERT_TRUE(host.hears("call"));
        host.tell(notice_kind_t::accounts);
        desktop.click("User account");
        desktop.type("CORP\\alice");
        desktop.press("Return");
        EXPECT_TRUE(host.hears("notice 15 alice/CORP"));
        desktop.wait_for("Cancel");
        host.tell(notice_kind_t::accounts); // he has misspelt it
        desktop.wait_for("CORP\\alice");
        desktop.click("Console");
        desktop.click("OK");
        EXPECT_TRUE(host.hears("notice 15 /"));
    });
}

TEST_F(other_systems_windows, show_the_screen_again_when_the_host_does_not_switch) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        desktop.click("Actions");
        desktop.click("Switch sides");
        desktop.click("OK");
        EXPECT_TRUE(host.hears("notice 1 /"));
        host.tell(notice_kind_t::switch_sides);
        EXPECT_TRUE(eventually([&] { return !desktop.shows("OK"); }));
    });
}

// Such as that of a tunnel's port, which comes before the first picture.
TEST_F(other_systems_windows, leave_a_notice_until_it_is_read) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        host.tell(notice_kind_t::elevation_denied);
        desktop.wait_for("Elevation denied");
        host.tell(notice_kind_t::switch_sides); // shows the screen, as a first picture does
        host.tell(notice_kind_t::switch_back);
        EXPECT_TRUE(host.hears("notice 1 /")); // so the session has heard both
        test_windows().thread.send([] {});
        EXPECT_TRUE(desktop.shows("Elevation denied"));
        desktop.click("OK");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Elevation denied"); }));
    });
}

TEST_F(other_systems_windows, tell_when_a_screenshot_is_lost) {
    settings.add_text_layer(layer_id_t::custom_defaults,
                            "kl.privacy.scrshot.path_cfg=2\nkl.privacy.scrshot.path=/nowhere\n");
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input, permission_id_t::sas});
        wait_for_picture();
        desktop.click("Actions");
        desktop.wait_for("Switch sides");
        EXPECT_FALSE(desktop.shows("Ctrl + Alt + Del"));
        EXPECT_FALSE(desktop.shows("Request elevation"));
        desktop.click("Take screenshot");
        desktop.wait_for("Screenshot Not Saved");
        desktop.click("OK");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Screenshot Not Saved"); }));
    });
}

// As when he takes his laptop away from its large screen. Only what still fits can be taken back.
TEST_F(other_systems_windows, adapt_the_resolution_anew_to_another_size) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        const auto choose = [&] {
            desktop.click("Display settings");
            desktop.click("Auto-Adapt resolution");
            EXPECT_TRUE(eventually([&] { return !desktop.shows("Fullscreen mode"); }));
        };
        choose();
        EXPECT_TRUE(host.hears("wants 13"));
        const extent_t size = desktop.wait_for_window("Kelvane").extent();
        desktop.resize_window("Kelvane", {size.width, size.height - 100});
        choose();
        EXPECT_TRUE(host.hears("wants 13"));
        choose();
        EXPECT_TRUE(host.hears("wants 20"));
    });
}

// He drags something over there, and the monitor goes before he lets go of it.
TEST_F(other_systems_windows, leave_no_button_down) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        const point_t place = {500, 400};
        desktop.move(place);
        desktop.hold();
        EXPECT_TRUE(host.hears("button"));
        const std::string seen = desktop.pixel(place);

        peer::stream_control_t anew;
        anew.flags = peer::stream_control_t::reset;
        anew.number = UINT8_MAX;
        host.say(anew);
        peer::format_t other;
        other.monitor = 1;
        other.width = other.height = 400;
        host.say(other);
        peer::monitors_t monitors;
        monitors.number = 1;
        monitors.monitors = {{.width = 100, .height = 100}, {.x = 100, .width = 400, .height = 400}};
        host.say(monitors);
        EXPECT_TRUE(eventually([&] { return desktop.pixel(place) != seen; }));
        desktop.release();
        EXPECT_TRUE(host.hears("-button"));
    });
}

// It would lie over what he draws or drags there.
TEST_F(other_systems_windows, bring_no_header_over_a_full_screen_before_the_button_is_up) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        fill_screen();
        desktop.hold();
        EXPECT_TRUE(host.hears("button"));
        desktop.move({501, 0});
        sleep_ms(300);
        EXPECT_FALSE(desktop.shows("Actions"));
        desktop.release();
        desktop.wait_for("Actions");
    });
}

// He may also end it by a key of the window manager.
TEST_F(other_systems_windows, have_their_header_back_after_a_full_screen) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        fill_screen();
        // Not before the window manager has filled the screen: it would do both before GTK looks.
        EXPECT_TRUE(eventually([&] {
            bool is_full = false;
            test_windows().thread.send([&] {
                GList* const windows = gtk_window_list_toplevels();
                for (GList* each = windows; each; each = each->next) {
                    GdkWindow* const own = gtk_widget_get_window(GTK_WIDGET(each->data));
                    if (!own || !(gdk_window_get_state(own) & GDK_WINDOW_STATE_FULLSCREEN))
                        continue;
                    is_full = true;
                    gtk_window_unfullscreen(GTK_WINDOW(each->data));
                }
                g_list_free(windows);
            });
            return is_full;
        }));
        desktop.wait_for("Actions");
    });
}

// The other computer has heard that he wants the second monitor, whose picture is still on its way.
TEST_F(other_systems_windows, are_clicked_on_the_monitor_that_is_seen) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input}, 2);
        wait_for_picture();
        const point_t place = {500, 400};
        desktop.click("2");
        desktop.click(place);
        desktop.click("1");
        desktop.click(place);
        desktop.press("b");
        EXPECT_TRUE(host.hears("-key " + std::to_string(KC_B)));
        const std::string heard = host.heard();
        EXPECT_NE(heard.find("-button"), std::string::npos);
        EXPECT_EQ(heard.find("-button"), heard.rfind("-button")) << heard;
    });
}

// He doesn't want to see the other user's pointer, but his view shall go with it.
TEST_F(other_systems_windows, are_asked_for_the_pointer_that_the_view_follows) {
    settings.write(layer_id_t::user, "kl.image.show_remote_cursor_option", "0");
    settings.write(layer_id_t::user, "kl.image.follow_remote_cursor", "true");
    std::atomic<int> wish = -1;
    prepare_host = [&wish](test_other_host_t& host) {
        host.add_handlers({record_handler<peer::command_t>([&wish](const auto& command) {
            if (command->command == static_cast<uint8_t>(session_command_t::show_pointer))
                wish = command->argument;
        })});
    };
    use_windows([&](test_desktop_t&) {
        call().let_in(peer::own_version_record(), {permission_id_t::input});
        EXPECT_TRUE(eventually([&] { return wish == 2; }));
    });
}

TEST_F(other_systems_windows, have_no_line_while_they_restart) {
    use_windows([&](test_desktop_t& desktop) {
        const auto has_line = [&] {
            return std::ranges::any_of(desktop.shown(), [](const test_desktop_t::shown_t& shown) {
                return shown.tooltip.starts_with("Direct connection established.");
            });
        };
        test_other_host_t& host = call();
        ASSERT_TRUE(eventually([&] { return !host.heard().empty(); }));
        local::login_question_t question;
        question.host_fingerprint = blob_t(bytes_of("a computer"));
        question.flags = peer::login_question_t::user_may_accept;
        host.tell(question);
        desktop.wait_for("Please wait for the remote side to accept your session request.");
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        EXPECT_TRUE(eventually(has_line));

        local::keep_token_t token;
        token.kind = peer::login_kind_t::restart;
        token.token = blob_t(bytes_of("to come back with"));
        host.tell(token);
        host.tell(local::end_t(tramix_restarting));
        desktop.wait_for("Please Wait");
        EXPECT_FALSE(has_line());
    });
}

// What a hostile host says of himself would take the window's thread for minutes.
TEST_F(other_systems_windows, show_no_endless_facts) {
    features.push_back(feature<system_information_t>());
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        desktop.click("Privacy mode on remote screen deactivated");
        desktop.wait_for("Input is allowed");
        EXPECT_FALSE(desktop.shows("0")) << "it has no ID";
        peer::system_information_t facts;
        facts.system = "Strange System";
        facts.bits = 64;
        facts.user = string_t(1 << 20, 'x');
        for (int i = 0; i < 100'000; ++i)
            facts.disks.push({.name = "disk"});
        host.say(facts);
        desktop.wait_for("Strange System (64-bit)");
    });
}

// Who plays nothing at all would click in vain.
TEST_F(other_systems_windows, offer_no_sound_that_the_settings_keep_out) {
    features.push_back(sound_of_hosts());
    settings.write(layer_id_t::user, "kl.audio.playback", "false");
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input, permission_id_t::audio});
        wait_for_picture();
        ASSERT_TRUE(host.hears("wants 2")); // that it stays silent
        desktop.click("Permissions");
        desktop.click("Transmit sound");
        desktop.click("Control mouse and keyboard");
        EXPECT_TRUE(host.hears("wants 5"));
        const std::string heard = host.heard();
        EXPECT_EQ(heard.find("wants 2\n"), heard.rfind("wants 2\n"));
    });
}

// As where an administrator wants each desktop locked.
TEST_F(other_systems_windows, offer_no_choice_that_a_setting_has_made) {
    settings.put(layer_id_t::system, "kl.security.sess.lock_remote_account", "1");
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input, permission_id_t::lock_desk});
        wait_for_picture();
        desktop.click("Permissions");
        desktop.click("Lock remote account on session end");
        desktop.click("Control mouse and keyboard");
        EXPECT_TRUE(host.hears("wants 5"));
        EXPECT_EQ(host.heard().find("wants 16\n"), std::string::npos);
    });
}

// Whoever waits reads that it isn't his own line.
TEST_F(other_systems_windows, show_when_network_or_disk_are_busy) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        const char* const signs[] = {"The remote device's network is busy",
                                     "The remote device's disk is busy"};
        for (const bool is_on : {true, false}) {
            for (uint8_t option = 0; option < 2; ++option) {
                peer::option_t told;
                told.option = option;
                told.is_on = is_on;
                host.say(told);
                EXPECT_TRUE(eventually([&] { return desktop.shows(signs[option]) == is_on; })) << is_on;
            }
        }
    });
}

// His own network is fine.
TEST_F(other_systems_windows, tell_that_nobody_has_answered) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        ASSERT_TRUE(host.hears("call"));
        host.tell(local::host_t());
        local::login_question_t question;
        question.flags = peer::login_question_t::user_may_accept;
        host.tell(question);
        desktop.wait_for("Please wait for the remote side to accept your session request.");
        host.tell(local::end_t(result_timeout));
        desktop.wait_for("Nobody has answered");
        test_other_host_t& next = make_host();
        desktop.click("Retry");
        EXPECT_TRUE(next.hears("call"));
    });
}

} // namespace
} // namespace app
