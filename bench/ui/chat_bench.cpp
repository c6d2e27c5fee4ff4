// What has been said in a chat, until its window shows it: the processor time, and the longest time for which
// clicks and keys wait meanwhile. Beside it a plain text view that gets the same texts.

#include <benchmark/benchmark.h>
#include <gtk/gtk.h>

#include <chrono>

#include "base/test_desktop.h"
#include "ui/chat/conversation.h"
#include "ui/toolkit/gtk_thread.h"
#include "ui/toolkit/window.h"

namespace {

using namespace app;
using entries_t = std::vector<chat_history_t::entry_t>;

struct windows_t {
    test_desktop_t desktop{{1024, 768}};
    gtk_thread_t thread;
};

class plain_view_t : public widget_t {
public:
    plain_view_t() : widget_t(gtk_scrolled_window_new(nullptr, nullptr)), view_(gtk_text_view_new()) {
        gtk_text_view_set_wrap_mode(GTK_TEXT_VIEW(view_), GTK_WRAP_WORD_CHAR);
        gtk_container_add(GTK_CONTAINER(gtk()), view_);
        gtk_widget_show(view_);
    }
    void add(const entries_t& entries) {
        GtkTextBuffer* const buffer = gtk_text_view_get_buffer(GTK_TEXT_VIEW(view_));
        for (const auto& entry : entries) {
            GtkTextIter end;
            gtk_text_buffer_get_end_iter(buffer, &end);
            gtk_text_buffer_insert(buffer, &end, (entry->text + "\n").c_str(), -1);
        }
        gtk_text_view_scroll_mark_onscreen(GTK_TEXT_VIEW(view_), gtk_text_buffer_get_insert(buffer));
    }

private:
    GtkWidget* const view_;
};

chat_history_t::entry_t entry(string_t text) {
    return std::make_shared<const chat_entry_t>(
        chat_entry_t{.kind = chat_entry_t::kind_t::theirs, .author = "Alice", .text = std::move(text)});
}

template <class View>
void show(benchmark::State& state, const std::vector<entries_t>& batches) {
    static windows_t windows;
    using clock_t = std::chrono::steady_clock;
    double longest = 0;
    for (auto _ : state) {
        View view;
        window_t window({.title = "chat", .size = {300, 400}}, view);
        window.show();
        while (gtk_events_pending())
            gtk_main_iteration();
        const auto note = [&](auto call) {
            const auto start = clock_t::now();
            call();
            longest =
                std::max(longest, std::chrono::duration<double, std::milli>(clock_t::now() - start).count());
        };
        for (const entries_t& batch : batches) {
            note([&] { view.add(batch); });
            for (int i = 0; i < 20 && gtk_events_pending(); ++i)
                note([] { gtk_main_iteration(); });
        }
        while (gtk_events_pending())
            note([] { gtk_main_iteration(); });
    }
    state.counters["longest_ms"] = longest;
}

template <class View>
void many(benchmark::State& state) {
    show<View>(state,
               std::vector<entries_t>(100, entries_t(1000, entry("Which of the two windows do you mean?"))));
}

template <class View>
void long_ones(benchmark::State& state, const char* part) {
    string_t text;
    while (text.length() < 65500)
        text += part;
    show<View>(state, std::vector<entries_t>(20, entries_t(1, entry(text))));
}

int add_all() {
    const auto add = [](const std::string& name, auto call, auto... arguments) {
        benchmark::RegisterBenchmark(name.c_str(), call, arguments...)
            ->Iterations(1)
            ->Unit(benchmark::kMillisecond);
    };
    add("100,000 messages", many<conversation_t>);
    add("100,000 messages, plain", many<plain_view_t>);
    static constexpr struct {
        const char *name, *part;
    } texts[] = {{"words", "word "},
                 {"one word", "w"},
                 {"lines", ".\n"},
                 {"faces", "\U0001f600"},
                 {"accents", "a\u0301\u0302"},
                 {"Arabic", "\u0633\u0644\u0627\u0645 "},
                 {"letters without a font", "\ue123\u0b85"}};
    for (const auto& text : texts)
        add(std::string("20 of 64 KB, ") + text.name, long_ones<conversation_t>, text.part);
    add("20 of 64 KB, words, plain", long_ones<plain_view_t>, "word ");
    return 0;
}
[[maybe_unused]] const int added = add_all();

} // namespace
