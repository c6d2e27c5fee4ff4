/*
 * A child process on the viewer's machine opens three sessions to one host, draws at random
 * through them and saves the picture each one gets, while the test's own process clicks on the
 * host's desktop, rearranges its monitors and swaps compositing managers. The two talk through
 * table_t in shared memory: the test raises draws, the child answers in has_drawn, then the test
 * sets monitors and raises looks, and the child leaves marks and saves pictures until ends is set.
 * Each round checks that clicks get through to paper_t and that the saved pictures equal the
 * screen.
 */
#include <gtest/gtest.h>

#include <sys/mman.h>

#include "channels/whiteboard/whiteboard_pen.h"
#include "test_people.h"
#include "test_viewer.h"
#include "used_service.h"

#include <X11/Xlib.h>

// Three viewers draw and point at random on a desktop whose user goes on with his work.
namespace app {
namespace {

using drawing_together = machines_test_t;

constexpr uint32_t viewers = 3;

// What their process has in common with the test's.
struct table_t {
    std::atomic<uint32_t> draws, has_drawn; // rounds in which they draw
    // monitors is set before looks is first raised, because monitor_of divides by it; the child
    // pictures nothing while looks is 0.
    std::atomic<uint32_t> looks, monitors;  // and in which they only look, each at one of the monitors
    std::atomic<bool> can_draw;             // all of them
    std::atomic<bool> ends;

    // Both processes work out the same monitor from the shared counters. With two monitors and
    // looks at 1, viewers 0, 1 and 2 look at monitors 1, 0 and 1, and a round later at 0, 1 and 0.
    uint32_t monitor_of(uint32_t viewer) const { return (viewer + looks) % monitors; }
};

// On each monitor, all that they draw lies here, and their arrows with the names.
constexpr rect_t drawn_zone(40, 40, 560, 420);

// What one of them does next, on the thread of the windows.
void draw_or_point(session_t& session, std::minstd_rand& random) {
    using peer::pointer_t;
    whiteboard_pen_t& pen = *session.find<whiteboard_pen_t>();
    const auto point = [&](uint32_t buttons = 0) {
        const point_t place = {static_cast<int32_t>(150 + random() % 150),
                               static_cast<int32_t>(150 + random() % 150)};
        session.input().send_pointer({.place = place, .buttons = buttons});
    };
    switch (random() % 12) {
    case 0:
        return pen.choose_tool(whiteboard_tool_t::control);
    case 1:
        return pen.set_color(color_t::from_argb(static_cast<uint32_t>(random())));
    case 2:
        return random() % 4 ? pen.choose_tool(whiteboard_tool_t::erase) : pen.erase_all();
    case 3:
        return session.screen().select_monitor(random() % 2);
    case 4:
    case 5:
    case 6:
        return pen.choose_tool(whiteboard_tool_t(1 + random() % 8));
    default:
        point(pointer_t::left_down);
        for (uint32_t moves = random() % 20; moves > 0; --moves)
            point();
        if (random() % 8 == 0) { // never mind
            point(pointer_t::right_down);
            point(pointer_t::right_up);
        }
        point(pointer_t::left_up);
    }
}

// Where each leaves a mark in the end, if he can draw.
point_t mark_of(uint32_t viewer) {
    // Viewers 0, 1 and 2 get x = 500, 520 and 540: the marks are 10 wide, so they don't touch, and
    // they fit on the smallest monitor, 640x480.
    return {500 + 20 * static_cast<int32_t>(viewer), 400};
}
void draw_mark(session_t& session, uint32_t viewer) {
    using peer::pointer_t;
    whiteboard_pen_t& pen = *session.find<whiteboard_pen_t>();
    pen.choose_tool(whiteboard_tool_t::filled_rectangle);
    // No pixel of the paper has a channel of 255, so the mark can't be mistaken for it:
    // paper_t::color goes up to 240 in two channels and 63 in the third.
    pen.set_color({255, 0, 0, 255});
    session.input().send_pointer({.place = mark_of(viewer), .buttons = pointer_t::left_down});
    session.input().send_pointer({.place = mark_of(viewer) + point_t{10, 10}, .buttons = pointer_t::left_up});
}

void draw_and_look(table_t& table, uint32_t seed, const std::string& display) {
    become(test_machine_t::anna, "anna", display);
    test_frontend_t frontend;
    std::minstd_rand random(seed);
    test_view_t views[viewers];
    std::unique_ptr<session_t> sessions[viewers];
    uint64_t shown[viewers] = {};
    for (uint32_t i = 0; i < viewers; ++i) {
        sessions[i] = frontend.call(views[i], {.address = "10.0.0.2", .password = "open sesame"});
        EXPECT_TRUE(views[i].has_heard("state 4")) << views[i].heard();
        frontend.on_ui([&] {
            // The test compares byte by byte, so nothing may be lost in the picture's quality.
            sessions[i]->settings().quality_adaptive.set(false);
            sessions[i]->settings().quality_preset.set(0);
            sessions[i]->settings().quality_lossless.set(true);
        });
        EXPECT_TRUE(eventually([&] { return sessions[i]->find<whiteboard_pen_t>()->can_draw(); }));
    }
    for (uint32_t looks = 0; !table.ends;) {
        if (table.has_drawn != table.draws) {
            // The sleeps add up to at most 2.85 seconds, and has_drawn follows only after the last
            // step, so the host's desktop is disturbed throughout the drawing.
            for (int i = 0; i < 150; ++i) {
                frontend.on_ui([&] { draw_or_point(*sessions[random() % viewers], random); });
                sleep_ms(random() % 20);
            }
            ++table.has_drawn;
        }
        table.can_draw = std::ranges::all_of(sessions, [](const auto& session) {
            return session->template find<whiteboard_pen_t>()->can_draw();
        });
        const bool is_new = std::exchange(looks, table.looks) != table.looks;
        for (uint32_t i = 0; i < viewers && looks; ++i) {
            const auto monitor = static_cast<uint8_t>(table.monitor_of(i));
            if (is_new)
                frontend.on_ui([&] {
                    // The mark goes to the monitor chosen before, maybe by a random step, and only
                    // then does the viewer turn to his own; so the test accepts a mark on any
                    // monitor.
                    draw_mark(*sessions[i], i);
                    sessions[i]->screen().select_monitor(monitor);
                });
            const uint64_t before = std::exchange(shown[i], views[i].wait_for_picture(shown[i], 20));
            // The same number means no newer picture, and the file may stay. In a new round it's
            // written in any case, since the monitor may be another.
            if (shown[i] == before && !is_new)
                continue;
            // The test reads these files at any moment. Renaming a finished file over the old one
            // lets it find either the old picture or the new one, not a half.
            write_file("/tmp/new", pixels_of(views[i].picture(monitor)));
            EXPECT_EQ(rename("/tmp/new", ("/tmp/seen" + std::to_string(i)).c_str()), 0);
        }
        sleep_ms(5);
    }
    for (auto& session : sessions)
        frontend.end(session);
}

// Where the local user works: a program over the whole desktop, which knows what it shows and notes each
// click.
class paper_t {
public:
    explicit paper_t(const std::string& display) : display_(XOpenDisplay(display.c_str())) {
        const Window root = DefaultRootWindow(display_);
        const auto edge = static_cast<unsigned>(pattern);
        // The X server itself tiles the window with this pixmap, so whatever uncovers the window
        // brings the pattern back without the test handling any events.
        const Pixmap pixels =
            XCreatePixmap(display_, root, edge, edge, static_cast<unsigned>(DefaultDepth(display_, 0)));
        const GC context = XCreateGC(display_, pixels, 0, nullptr);
        for (int32_t y = 0; y < pattern; ++y) {
            for (int32_t x = 0; x < pattern; ++x) {
                XSetForeground(display_, context, color({x, y}));
                XDrawPoint(display_, pixels, context, x, y);
            }
        }
        XFreeGC(display_, context);
        XSetWindowAttributes attributes = {};
        // Window managers leave such a window alone, so it stays at 0, 0 and without a frame, and
        // its pattern begins at the desktop's corner.
        attributes.override_redirect = True;
        attributes.background_pixmap = pixels;
        attributes.event_mask = ButtonPressMask;
        const Window window = XCreateWindow(display_,
                                            root,
                                            0,
                                            0,
                                            4096,
                                            2048,
                                            0,
                                            CopyFromParent,
                                            InputOutput,
                                            nullptr,
                                            CWOverrideRedirect | CWBackPixmap | CWEventMask,
                                            &attributes);
        XMapRaised(display_, window);
        XSync(display_, False);
    }
    ~paper_t() { XCloseDisplay(display_); }

    // Whether this was clicked, and nothing else since the last call.
    bool was_clicked(point_t place) {
        std::vector<point_t> clicks;
        // Brings in the events that the server has sent so far; the loop below then empties the
        // queue without waiting. A click that comes twice or at a wrong place gives false, but is
        // used up and can't spoil the next try.
        XSync(display_, False);
        for (XEvent event; XCheckTypedEvent(display_, ButtonPress, &event);)
            clicks.push_back({event.xbutton.x_root, event.xbutton.y_root});
        return clicks == std::vector{place};
    }
    // Place (62, 3) lies at 1, 3 in the pattern and gives 0x040C04. Each pixel of the pattern has
    // a colour of its own, so a shifted picture shows up. Places mustn't be negative.
    static uint32_t color(point_t place) {
        const auto x = static_cast<uint32_t>(place.x % pattern), y = static_cast<uint32_t>(place.y % pattern);
        return x * 4 << 16 | y * 4 << 8 | (x + y) % 64;
    }

private:
    // At most 64, or x * 4 would run over into the next channel. Widths of 1024, 800 and 640
    // aren't multiples of 61, so neighbouring monitors begin at different points of the pattern.
    static constexpr int32_t pattern = 61;
    Display* const display_;
};

// A part of the screen, as rows of red, green and blue.
struct view_of_screen_t {
    rect_t place;
    std::string pixels;

    // How many pixels aren't the paper's, where nobody has drawn or pointed.
    size_t count_covered() const {
        size_t count = 0;
        const char* from = pixels.data();
        for (int32_t y = 0; y < place.height(); ++y) {
            for (int32_t x = 0; x < place.width(); ++x, from += 3) {
                const uint32_t color = static_cast<uint32_t>(static_cast<uint8_t>(from[0])) << 16 |
                                       static_cast<uint32_t>(static_cast<uint8_t>(from[1])) << 8 |
                                       static_cast<uint8_t>(from[2]);
                // drawn_zone counts from the monitor's corner, the paper's colour from the
                // desktop's, so only the latter needs top_left added.
                count += !drawn_zone.contains_point({x, y}) &&
                         color != paper_t::color(place.top_left() + point_t{x, y});
            }
        }
        return count;
    }
};

TEST_F(drawing_together, covers_and_shows_only_what_is_drawn) {
    const char* const given_seed = getenv("SEED"); // to search for faults by hand
    const char* const given_rounds = getenv("ROUNDS");
    // The child seeds a generator of its own with the same number: a seed repeats the choices of
    // both, but not how they fall together in time.
    const uint32_t seed = given_seed ? static_cast<uint32_t>(std::atoi(given_seed)) : 1;
    const int rounds = given_rounds ? std::atoi(given_rounds) : 1;
    SCOPED_TRACE(seed);
    std::minstd_rand random(seed);

    person_t viewer, host(test_desktop_t::server_t::monitors);
    host.desktop.connect_monitor("DUMMY1", {"800x600", "640x480"});
    // Viewers may draw and point but get no input: a click of theirs on the paper would make
    // was_clicked fail.
    host.machine.output("for right in whiteboard=1 user_pointer=1 input=0; do echo kl.security."
                        "permission_profiles._default.permissions.$right; done >~/.kelvane/system.conf",
                        test_machine_t::anna);
    host.machine
        .run([&] {
            become(test_machine_t::anna, "anna", host.desktop.display());
            set_password("open sesame");
        })
        .wait();
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    const used_service_t services[] = {{viewer.machine, PROGRAM, viewer.environment()},
                                       {host.machine, PROGRAM, host.environment()}};
    // Mapped as shared before the child starts, so that both see one table and not copies. The
    // counters begin at 0.
    auto& table = *new (
        mmap(nullptr, sizeof(table_t), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0)) table_t;
    child_process_t process =
        viewer.machine.run([&] { draw_and_look(table, seed, viewer.desktop.display()); });
    host.desktop.wait_for_window("Kelvane.*"); // the one that tells who is here
    EXPECT_TRUE(eventually([&] {               // the search fails where some window goes meanwhile
        host.desktop.run({"sh", "-c", "xdotool search --onlyvisible --name ^Kelvane windowminimize || true"});
        return !host.desktop.find_window("Kelvane.*");
    }));
    paper_t paper(host.desktop.display());

    std::optional<child_process_t> manager;
    bool has_slow_manager = false;
    rect_t monitors[2] = {{{0, 0}, extent_t{1024, 768}}, {}};
    for (int round = 0; round < rounds && !HasFailure(); ++round) {
        std::string history;
        ++table.draws;
        while (table.has_drawn != table.draws && !HasFailure()) {
            switch (random() % 12) {
            case 0: { // a compositing manager comes or goes
                // The old one goes first, for a screen can have only one compositing manager. Kind
                // 0 leaves it without.
                manager.reset();
                const int kind = random() % 3;
                if (kind == 1)
                    manager.emplace(host.start({"xcompmgr"}));
                has_slow_manager = kind == 2; // until it is ready, its own window takes the clicks
                if (has_slow_manager)
                    manager.emplace(host.start({"picom", "--backend", "xrender", "--config", "/dev/null"}));
                history += " manager " + std::to_string(kind);
                break;
            }
            case 1: {
                const int kind = random() % 4;
                host.desktop.set_monitor("DUMMY1",
                                         std::vector<const char*>{"--off",
                                                                  "--mode 800x600 --right-of DUMMY0",
                                                                  "--mode 640x480 --right-of DUMMY0",
                                                                  "--mode 800x600 --left-of DUMMY0"}[kind]);
                // Only kind 3 puts the second monitor on the left: being 800 wide, it moves the
                // first to x = 800. The two conditions below correct the second one for kinds 0
                // and 2.
                monitors[0] = {{kind == 3 ? 800 : 0, 0}, extent_t{1024, 768}};
                monitors[1] = {{kind == 3 ? 0 : 1024, 0}, extent_t{800, 600}};
                if (kind == 0)
                    monitors[1] = {};
                if (kind == 2)
                    monitors[1] = {{1024, 0}, extent_t{640, 480}};
                history += " monitors " + std::to_string(kind);
                break;
            }
            default: {
                const rect_t& monitor = monitors[monitors[1].is_empty() ? 0 : random() % 2];
                // 100 to 349 both ways, around the 150 to 299 where the viewers draw, so clicks
                // fall on drawings as well as beside them.
                const point_t place =
                    monitor.top_left() + point_t{static_cast<int32_t>(100 + random() % 250),
                                                 static_cast<int32_t>(100 + random() % 250)};
                const auto reaches_paper = [&] {
                    host.desktop.click(place);
                    return paper.was_clicked(place);
                };
                EXPECT_TRUE(has_slow_manager ? eventually(reaches_paper) : reaches_paper())
                    << place.x << "," << place.y << history;
            }
            }
        }

        // Each viewer sees what is on the screen.
        std::vector<rect_t> places = {monitors[0]};
        // From left to right, since these positions are taken for the viewers' monitor numbers: a
        // second monitor at left 0 goes first, one at 1024 last.
        if (!monitors[1].is_empty())
            places.insert(monitors[1].left ? places.end() : places.begin(), monitors[1]);
        table.monitors = static_cast<uint32_t>(places.size());
        EXPECT_TRUE(eventually([&] { return table.can_draw == manager.has_value(); })) << history;
        ++table.looks;
        EXPECT_TRUE(eventually([&] { // their marks
            for (uint32_t i = 0; i < viewers; ++i) {
                // The middle of the 10 by 10 mark, at 5, 5, must differ from the paper on at least
                // one monitor. Without a manager no mark is asked for.
                if (manager && std::ranges::none_of(places, [&](const rect_t& place) {
                        const point_t at = place.top_left() + mark_of(i) + point_t{5, 5};
                        return host.desktop.pixel(at) != color_t::from_argb(0xFF000000 | paper_t::color(at))
                                                             .to_string()
                                                             .substr(0, 7)
                                                             .view();
                    }))
                    return false;
            }
            return true;
        })) << "round "
            << round << history;
        size_t covered = 0, different = 0;
        // Pictures reach the viewers later than the screen changes, so all is compared afresh in
        // each try; only the last counts stay for the message.
        EXPECT_TRUE(eventually([&] {
            covered = different = 0;
            for (uint32_t i = 0; i < viewers; ++i) {
                const rect_t place = places[table.monitor_of(i)];
                const std::string crop = std::to_string(place.width()) + "x" +
                                         std::to_string(place.height()) + "+" + std::to_string(place.left) +
                                         "+0";
                const view_of_screen_t there{
                    place,
                    host.desktop.run({"import", "-window", "root", "-crop", crop, "-depth", "8", "rgb:-"})};
                const std::string seen = read_file(viewer.machine.file("/tmp/seen" + std::to_string(i)));
                covered += there.count_covered();
                // Counts bytes, not pixels. Where the sizes differ, as with a picture of a monitor
                // of another size, all bytes count, and the comparison, which needs equal lengths,
                // is left out.
                different += seen.size() == there.pixels.size() ? std::transform_reduce(seen.begin(),
                                                                                        seen.end(),
                                                                                        there.pixels.begin(),
                                                                                        size_t{0},
                                                                                        std::plus(),
                                                                                        std::not_equal_to())
                                                                : there.pixels.size();
            }
            return covered == 0 && different == 0;
        })) << "round "
            << round << history << ": " << covered << " covered, " << different << " different";
    }
    // Also reached after a failure, as the checks above don't return: the child loops until this
    // is set, and wait would hang without it.
    table.ends = true;
    EXPECT_EQ(process.wait(), 0) << read_file(viewer.machine.file("/tmp/anna.trace"));
}

} // namespace
} // namespace app
