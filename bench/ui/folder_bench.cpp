// A folder with 100,000 files is opened in a window, until its last row is there, beside "ls -l". And how
// long the window makes somebody wait meanwhile, and then, who sorts, selects all and looks for a name. And
// while 10,000 files arrive in a folder that shows.

#include <benchmark/benchmark.h>
#include <gdk/gdkkeysyms.h>
#include <gtk/gtk.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <thread>

#include "base/test_desktop.h"
#include "channels/files/local_files.h"
#include "ui/files/file_panel.h"
#include "ui/toolkit/gtk_thread.h"
#include "ui/toolkit/window.h"

namespace {

using namespace app;
using steady_t = std::chrono::steady_clock;

constexpr uint32_t most = 100000;

struct place_t {
    place_t() {
        for (uint32_t i = 0; i < most; ++i)
            write_file(folder / string_format("%05u %08x.txt", i * 7919 % most, i * 2654435761U).c_str(), "");
    }
    const scratch_dir_t folder;
    test_desktop_t desktop{{1024, 768}};
    gtk_thread_t thread;
    config_store_t settings;
};
place_t& place() {
    static place_t place;
    return place;
}

// What somebody waits for who clicks or types at the worst moment.
struct wait_t {
    template <class Call>
    void note(Call call) {
        const auto start = steady_t::now();
        call();
        longest_ms =
            std::max(longest_ms, std::chrono::duration<double, std::milli>(steady_t::now() - start).count());
    }
    void run_events() {
        while (gtk_events_pending())
            note([] { gtk_main_iteration(); });
    }
    double longest_ms = 0;
};

void open_folder(benchmark::State& state) {
    for (auto _ : state) {
        wait_t opening;
        local_files_t files(place().thread);
        file_panel_t panel(place().settings, files);
        window_t window({.title = "files", .size = {600, 600}}, panel);
        window.show();
        panel.show(place().folder.path());
        while (panel.rows().count() < most + 1)
            opening.note([] { gtk_main_iteration(); });
        opening.run_events();
        state.PauseTiming();
        state.counters["longest_wait_ms"] = opening.longest_ms;
        const auto press = [&](guint key, guint modifiers) {
            GtkWidget* const field = gtk_window_get_focus(GTK_WINDOW(window.gtk()));
            GdkEvent* const event = gdk_event_new(GDK_KEY_PRESS);
            event->key.window = GDK_WINDOW(g_object_ref(gtk_widget_get_window(field)));
            event->key.keyval = key;
            event->key.state = modifiers;
            wait_t wait;
            wait.note([&] { gtk_widget_event(field, event); });
            wait.run_events();
            gdk_event_free(event);
            return wait.longest_ms;
        };
        panel.grab_focus();
        state.counters["select_all_ms"] = press(GDK_KEY_a, GDK_CONTROL_MASK);
        state.counters["find_ms"] = press(GDK_KEY_9, 0);
        wait_t sorting;
        sorting.note([&] { panel.sort(1); });
        sorting.note([&] { panel.sort(0); });
        sorting.run_events();
        state.counters["sort_ms"] = sorting.longest_ms;
        state.ResumeTiming();
    }
}
BENCHMARK(open_folder)
    ->Name("100,000 files/ours")
    ->Unit(benchmark::kMillisecond)
    ->Iterations(1)
    ->Repetitions(3);

void list_plainly(benchmark::State& state) {
    const std::string command = std::string("ls -l '") + place().folder.path().c_str() + "' >/dev/null";
    for (auto _ : state)
        if (std::system(command.c_str()) != 0)
            state.SkipWithError("ls doesn't work");
}
BENCHMARK(list_plainly)
    ->Name("100,000 files/plain")
    ->Unit(benchmark::kMillisecond)
    ->Iterations(1)
    ->Repetitions(3);

void receive_files(benchmark::State& state) {
    constexpr uint32_t count = 10'000;
    place(); // which takes its time
    for (auto _ : state) {
        const scratch_dir_t folder;
        write_file(folder / "first", "");
        local_files_t files(place().thread);
        file_panel_t panel(place().settings, files);
        window_t window({.title = "files", .size = {600, 600}}, panel);
        window.show();
        panel.show(folder.path());
        while (panel.rows().count() < 2)
            gtk_main_iteration();
        std::thread sender([&] {
            for (uint32_t i = 0; i < count; ++i)
                write_file(folder / string_format("%05u", i * 7919 % count).c_str(), "");
        });
        wait_t wait;
        while (panel.rows().count() < count + 2) {
            while (!gtk_events_pending())
                usleep(100);
            wait.note([] { gtk_main_iteration(); });
        }
        wait.run_events();
        sender.join();
        state.counters["longest_wait_ms"] = wait.longest_ms;
    }
}
BENCHMARK(receive_files)
    ->Name("10,000 files arrive")
    ->Unit(benchmark::kMillisecond)
    ->Iterations(1)
    ->Repetitions(3);

} // namespace
