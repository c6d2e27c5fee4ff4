#include <gtest/gtest.h>

#include "test_people.h"
#include "test_viewer.h"

// Somebody shows another one the way on his own screen.
namespace app {
namespace {

using pointing = machines_test_t;

// Where his pointer is over there, when it has come to rest.
point_t place_there(const person_t& viewer, const person_t& host, point_t place) {
    viewer.desktop.run({"xdotool", "mousemove", std::to_string(place.x), std::to_string(place.y)});
    point_t there{-1, -1};
    for (int still = 0; still < 10;) {
        sleep_ms(100);
        const point_t now = pointer_state(host.desktop).place;
        still = now == there ? still + 1 : 0;
        there = now;
    }
    return there;
}

// The few pixels around the place: a line there may be a pixel off, where his view is smaller.
std::string look_at(const person_t& person, point_t place) {
    Display* const display = XOpenDisplay(person.desktop.display().c_str());
    XImage* const image =
        XGetImage(display, DefaultRootWindow(display), place.x - 4, place.y - 4, 9, 9, AllPlanes, ZPixmap);
    const std::string pixels(image->data, size_t{9} * static_cast<size_t>(image->bytes_per_line));
    XDestroyImage(image);
    XCloseDisplay(display);
    return pixels;
}

// Programs at both ends, which send as much as the line takes, in both directions.
std::vector<child_process_t> fill_line(const person_t& viewer, const person_t& host) {
    const auto start = [](const person_t& person, std::vector<std::string> arguments) {
        return person.machine.start({.arguments = std::move(arguments), .user_id = test_machine_t::anna});
    };
    std::vector<child_process_t> programs;
    programs.push_back(start(host,
                             {"perl",
                              "-MIO::Socket::INET",
                              "-e",
                              "$l = IO::Socket::INET->new(LocalAddr => '127.0.0.1', LocalPort => 8000, "
                              "Listen => 5); $c = $l->accept; if (fork) { 1 while sysread $c, $_, 65536 } "
                              "open R, '/dev/urandom'; syswrite $c, $_ while sysread R, $_, 65536"}));
    programs.push_back(
        start(viewer,
              {"bash",
               "-c",
               "while sleep 0.1; do exec 3<>/dev/tcp/127.0.0.1/8001 && " // also before the host listens
               "{ cat /dev/urandom >&3 & cat <&3 >/tmp/got; }; done 2>/dev/null"}));
    EXPECT_TRUE(eventually([&] { return read_file(viewer.machine.file("/tmp/got")).size() > 100'000; }));
    return programs;
}

TEST_F(pointing, draws_where_he_sees_it_without_control) {
    person_t viewer, host;
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    const child_process_t line = viewer.machine.run([] {
        const slow_line_t slow(7071, "10.0.0.2", {.delay_ms = 150, .bytes_per_ms = 500});
        pause();
    });
    host.machine.output("echo kl.security.permission_profiles._default.permissions.tcp_tunnel=1 "
                        ">~/.kelvane/system.conf",
                        test_machine_t::anna);
    viewer.machine.output("echo kl.session.tcp_tunneling.fwd.local.127.0.0.1:7071=8001@localhost:8000, "
                          ">>~/.kelvane/user.conf",
                          test_machine_t::anna);
    const child_process_t manager = host.start({"xcompmgr"});
    viewer.open_window();
    host.open_window();
    host.own_address();
    viewer.call("127.0.0.1:7071");
    host.desktop.click("Accept");
    viewer.wait_until_in();

    viewer.desktop.click("Whiteboard");
    viewer.desktop.click("Control");
    EXPECT_TRUE(viewer.leads(host));
    constexpr point_t left{300, 500}, right{500, 500};
    point_t left_there, right_there;
    ASSERT_TRUE(eventually([&] { // on a busy machine, it may rest before it gets there
        right_there = place_there(viewer, host, right);
        left_there = place_there(viewer, host, left);
        return right_there.x > left_there.x + 100 && place_there(viewer, host, right) == right_there;
    }));
    host.turn_to_callers();
    host.desktop.click("Allow to take control");
    host.desktop.run({"xdotool", "getactivewindow", "windowminimize"}); // nobody draws on it
    const point_t pointer = place_there(viewer, host, left);

    const std::vector<child_process_t> others = fill_line(viewer, host);
    viewer.desktop.click("Circle");
    // The arrow with which he has pointed goes, behind all that is on the line.
    EXPECT_TRUE(eventually([&] { return look_at(host, left_there) == look_at(host, right_there); }));
    const std::string left_before = look_at(host, left_there), right_before = look_at(host, right_there);
    viewer.desktop.move(left);
    viewer.desktop.hold();
    viewer.desktop.move({400, 450});
    viewer.desktop.move(right);
    viewer.desktop.release();
    EXPECT_TRUE(eventually([&] {
        return look_at(host, left_there) != left_before && look_at(host, right_there) != right_before;
    }));
    EXPECT_EQ(pointer_state(host.desktop).place, pointer);

    viewer.desktop.click("Erase All");
    EXPECT_TRUE(eventually([&] { return look_at(host, left_there) == left_before; }));

    // With the arrow, he only points.
    viewer.desktop.click("Control");
    const std::string arrow_before = look_at(host, right_there + point_t{5, 10});
    EXPECT_TRUE(eventually([&] {
        viewer.desktop.move({400, 400});
        viewer.desktop.move(right);
        sleep_ms(600);
        return look_at(host, right_there + point_t{5, 10}) != arrow_before;
    }));
    EXPECT_EQ(pointer_state(host.desktop).place, pointer);
}

} // namespace
} // namespace app
