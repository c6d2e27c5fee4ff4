/* A film on the other screen, over a line of 4 Mbit/s whose answers take 100 ms, while a program here
downloads something from there, by a tunnel or the VPN. The plain one has the line to itself. How many
pictures come in a second, and how late keys are. Then how much of a longer, faster line the VPN carries. It
needs root. */

#include <benchmark/benchmark.h>
#include <sys/mman.h>

#include "../../tests/test_office.h"
#include "film.h"
#include "thin_road.h"
#include "tunnels/viewer_tunnels.h"

#include "show_frame.h"

namespace app {
namespace {

// Shows a film on the host to a viewer over a thin line while another process of the viewer's
// machine downloads over the same line, and measures pictures and the delay of keys. The processes
// share nothing but a table_t in common memory: the viewer sets is_begun to let the download start
// and is_over to stop the film, and run() reads the results once the viewer's process has ended.
// carry() uses the same table only to learn that the VPN is up and at which address.
enum class way_t { alone, tunnel, vpn };

constexpr char rights[] = "tcp_tunnel vpn input";
constexpr size_t keys = 150;
// Half of it lies between press and release, half before the next press. 150 keys take at least
// 150 * 130 ms = 19.5 s, which is also the time in which pictures are counted.
constexpr uint32_t pause_ms = 130; // between two of them

// What the processes at both ends have in common.
struct table_t {
    std::atomic<bool> is_begun, is_over;
    std::atomic<uint32_t> vpn_host; // its address
    // The same index means the same key, as keys are noted in the order of their arrival.
    std::atomic<uint64_t> sent_ms[keys], got_ms[keys];
    std::atomic<uint32_t> got;
    // It needs no atomic: it is written before the viewer's process ends and read after the wait
    // for that.
    double pictures = 0; // in a second
};

// The host's screen: a film, beside a window that notes each key.
void play_film(table_t& table) {
    constexpr extent_t size = {640, 360};
    Display* const x11 = XOpenDisplay(display);
    XSetWindowAttributes attributes = {};
    // No window manager moves or frames such a window, so both stay where they are put.
    attributes.override_redirect = True;
    attributes.event_mask = KeyPressMask;
    const auto open = [&](int y, uint32_t height) {
        const Window window = XCreateWindow(x11,
                                            DefaultRootWindow(x11),
                                            20,
                                            y,
                                            size.width,
                                            height,
                                            0,
                                            CopyFromParent,
                                            InputOutput,
                                            nullptr,
                                            CWOverrideRedirect | CWEventMask,
                                            &attributes);
        XMapRaised(x11, window);
        return window;
    };
    // The film reaches from 20 to 380 and the other window begins at 400, so neither covers the
    // other.
    const Window screen = open(20, size.height), keyboard = open(400, 100);
    film_t film;
    std::vector<surface_t> frames;
    // They are drawn beforehand, so that the loop only has to show them. 90 pictures at 33 ms
    // repeat after about 3 s.
    for (uint32_t i = 0; i < 90; ++i)
        frames.push_back(film.frame(size, i));
    XSync(x11, False);
    uint64_t next_ms = monotonic_ms();
    for (size_t i = 0; !table.is_over;) {
        // Keys go to the window with the focus, so it is taken back on each turn in case another
        // window has got it.
        XSetInputFocus(x11, keyboard, RevertToParent, CurrentTime);
        while (XPending(x11)) {
            XEvent event;
            XNextEvent(x11, &event);
            // The limit keeps the index within got_ms.
            if (event.type == KeyPress && table.got < keys)
                table.got_ms[table.got++] = monotonic_ms();
        }
        if (monotonic_ms() >= next_ms) {
            // It counts on from the planned time and not from now, so a late picture doesn't delay
            // those after it, and the mean stays at about 30 a second.
            next_ms += 33;
            show_frame(x11, screen, frames[i++ % frames.size()]);
        }
        XFlush(x11);
        sleep_ms(1);
    }
}

// It has to be done before is_begun is set, because the download reads vpn_host as soon as it sees
// that. The address is taken last, once the VPN is connected.
void start_vpn(test_frontend_t& frontend, session_t& session, table_t& table) {
    viewer_vpn_t& vpn = *session.find<viewer_vpn_t>();
    eventually([&] { return vpn.right().is_active(); });
    frontend.on_ui([&] { vpn.start(); });
    eventually([&] { return vpn.status().state == local::vpn_news_t::connected; });
    table.vpn_host = vpn.status().there.value();
}

void watch(table_t& table, way_t way) {
    become(anna, "anna", display);
    test_frontend_t frontend;
    test_view_t view;
    // Port 8001 here leads to port 8000 there, where start_server() listens. run() downloads from
    // it in the way of the tunnel.
    frontend.runner().surroundings().settings.write(
        layer_id_t::user, "kl.session.tcp_tunneling.fwd.local.10.4.0.1", "8001@localhost:8000,");
    auto session = frontend.call(view, {.address = thin_road_t::host_address, .password = password});
    if (!view.has_heard("state 4"))
        std::printf("%s\n", view.heard().c_str());
    eventually([&] { return session->permission_state(permission_id_t::input).is_enabled(); });
    if (way == way_t::vpn)
        start_vpn(frontend, *session, table);
    sleep_ms(5000); // the film has found its quality
    table.is_begun = true;
    // The download has begun now, and gets five seconds to fill the line before anything is
    // counted.
    sleep_ms(5000);
    const uint64_t shown = view.shown();
    const stopwatch_t watch;
    const std::vector<view_key_event_t> key = key_events("x");
    for (size_t i = 0; i < keys; ++i) {
        // Taken before the UI thread is asked, so a wait for that thread counts as delay too.
        table.sent_ms[i] = monotonic_ms();
        frontend.on_ui([&] { session->input().send_key(key.front()); });
        sleep_ms(pause_ms / 2);
        frontend.on_ui([&] { session->input().send_key(key.back()); });
        sleep_ms(pause_ms / 2);
    }
    // The clock gives microseconds: 585 pictures in 19,500,000 of them are 30 a second.
    table.pictures = static_cast<double>(view.shown() - shown) / (static_cast<double>(watch.elapsed()) / 1e6);
    // The last keys may still be on their way, and play_film() notes nothing more after is_over.
    eventually([&] { return table.got == keys; });
    table.is_over = true;
    frontend.end(session);
}

table_t& make_table() {
    // The mapping is shared with processes that are forked later, so it has to be made before they
    // start. It stays until the program ends.
    return *new (mmap(nullptr, sizeof(table_t), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0))
        table_t;
}

// It sends to whoever connects for as long as he reads.
child_process_t start_server(const test_machine_t& machine) {
    // The 65,536 random bytes are read once and sent again and again, so making them doesn't limit
    // the speed. One client is served at a time.
    return machine.start(
        {.arguments = {"perl",
                       "-MIO::Socket::INET",
                       "-e",
                       "$l = IO::Socket::INET->new(LocalPort => 8000, Listen => 5, ReuseAddr => 1); open R, "
                       "'/dev/urandom'; sysread(R, $_, 65536); while ($c = $l->accept) { 1 while syswrite "
                       "$c, $_ }"}});
}

void run(benchmark::State& state, way_t way) {
    log_set_file_path("/dev/null");
    table_t& table = make_table();
    const office_t viewer(rights), host(rights);
    // 50 ms each way make the 100 ms for an answer.
    const thin_road_t road(viewer.machine, host.machine, "4mbit", 50);
    const child_process_t film = host.machine.run([&] { play_film(table); });
    const child_process_t server = start_server(host.machine);
    child_process_t program = viewer.machine.run([&] {
        while (way != way_t::alone && !table.is_begun)
            sleep_ms(10);
        const std::string from = way == way_t::vpn
                                     ? std::string(ipv4_t(table.vpn_host).to_string().view()) + "/8000"
                                     : "127.0.0.1/8001";
        // The path /dev/tcp is known to bash only, not to every shell that system() may start.
        if (way != way_t::alone)
            (void)std::system(("exec bash -c 'cat </dev/tcp/" + from + " >/tmp/got'").c_str());
    });
    child_process_t window = viewer.machine.run([&] { watch(table, way); });
    window.wait();
    std::vector<double> late;
    for (size_t i = 0; i < table.got; ++i)
        late.push_back(static_cast<double>(table.got_ms[i] - table.sent_ms[i]));
    if (late.empty())
        return state.SkipWithError("no key has come");
    std::ranges::sort(late);
    state.counters["pictures"] = table.pictures;
    // Of 150 sorted delays this is the one at 150 * 95 / 100 = 142, with seven after it.
    state.counters["key_95%_ms"] = late[late.size() * 95 / 100];
    state.counters["key_worst_ms"] = late.back();
    state.counters["download_kB"] =
        static_cast<double>(read_file(viewer.machine.file("/tmp/got")).size()) / 1000;
    // The time of one picture, so that less is better: 30 a second give 33.3 ms.
    for (auto _ : state)
        state.SetIterationTime(1 / table.pictures);
}

// Of a line with 100 Mbit/s and 15 ms each way, by the VPN or without it.
void carry(benchmark::State& state, bool by_vpn) {
    // It has to agree with the "timeout 10" in the command below.
    constexpr double seconds = 10;
    log_set_file_path("/dev/null");
    table_t& table = make_table();
    const office_t viewer(rights), host(rights);
    const thin_road_t road(viewer.machine, host.machine, "100mbit", 15);
    const child_process_t server = start_server(host.machine);
    const child_process_t window = viewer.machine.run([&] {
        become(anna, "anna", display);
        test_frontend_t frontend;
        test_view_t view;
        const auto session =
            frontend.call(view, {.address = thin_road_t::host_address, .password = password});
        // The VPN is up for the plain one too, which merely doesn't go through it.
        start_vpn(frontend, *session, table);
        table.is_begun = true;
        pause();
    });
    eventually([&] { return table.is_begun.load(); });
    const std::string from =
        by_vpn ? ipv4_t(table.vpn_host).to_string().c_str() : std::string(thin_road_t::host_address);
    // Both cats read from the same connection. What comes in the first three seconds is thrown
    // away, so that the start of the connection doesn't count.
    const std::string count =
        viewer.machine.output("bash -c 'exec 3</dev/tcp/" + from +
                              "/8000; timeout 3 cat <&3 >/dev/null; timeout 10 cat <&3 | wc -c'");
    // A full line brings 12.5 MB a second, so 125,000,000 bytes in ten seconds would give 10 * 1e8
    // / 1.25e8 = 8 s.
    for (auto _ : state)
        state.SetIterationTime(seconds * 1e8 / std::stod(count)); // for 100 MB
}

const auto configure = [](benchmark::internal::Benchmark* one) {
    one->Iterations(1)->Repetitions(1)->UseManualTime()->Unit(benchmark::kMillisecond);
};
BENCHMARK_CAPTURE(run, plain, way_t::alone)->Name("film_beside_download/plain")->Apply(configure);
BENCHMARK_CAPTURE(run, tunnel, way_t::tunnel)->Name("film_beside_download/tunnel")->Apply(configure);
BENCHMARK_CAPTURE(run, vpn, way_t::vpn)->Name("film_beside_download/vpn")->Apply(configure);
BENCHMARK_CAPTURE(carry, vpn, true)->Name("download_at_30_ms/ours")->Apply(configure);
BENCHMARK_CAPTURE(carry, plain, false)->Name("download_at_30_ms/plain")->Apply(configure);

} // namespace
} // namespace app
