// A page of 250 computers of an address book, until it is drawn: another one, fewer of them after each letter
// of a search, and a step of a resize. Beside it GTK's icon view with the same pictures and names. Ours may
// take twice as long.

#include <benchmark/benchmark.h>
#include <gtk/gtk.h>

#include "ui/roster/entries_view.h"
#include "ui/roster/test_roster_window.h"

namespace {

using namespace app;

constexpr uint32_t page_size = 250;

struct page_with_window_t final : roster_window_test_t {
    void TestBody() override {}
    using roster_window_test_t::content;
    using roster_window_test_t::dialogs;
    using roster_window_test_t::frame;
    using roster_window_test_t::settings;
};

std::vector<shown_entry_t> computers(uint32_t first, uint32_t count) {
    static const std::vector<picture_t> pictures = [] {
        std::vector<picture_t> made;
        for (uint32_t i = 0; i < 50; ++i) {
            GdkPixbuf* const pixels = gdk_pixbuf_new(GDK_COLORSPACE_RGB, FALSE, 8, 210, 120);
            gdk_pixbuf_fill(pixels, i * 0x05030700);
            made.emplace_back(pixels);
        }
        return made;
    }();
    std::vector<shown_entry_t> found;
    for (uint32_t i = first; i < first + count; ++i)
        found.push_back({.item = test_item(string_format("Computer %u", i), 100000000 + i),
                         .picture = pictures[i % pictures.size()]});
    return found;
}

class ours_t {
public:
    explicit ours_t(page_with_window_t& window)
        : contacts_(window.settings, test_windows().thread),
          actions_(window.frame(), contacts_, window.dialogs) {
        window.content.add(grow(scroll_));
    }
    void show(std::vector<shown_entry_t> entries) { view_.show(std::move(entries), 0); }

private:
    contacts_t contacts_;
    entry_actions_t actions_;
    entries_view_t view_{entry_place_t::address_book, actions_};
    scroll_area_t scroll_{view_};
};

class plain_t : public widget_t {
public:
    explicit plain_t(page_with_window_t& window)
        : widget_t(gtk_scrolled_window_new(nullptr, nullptr)),
          store_(gtk_list_store_new(2, GDK_TYPE_PIXBUF, G_TYPE_STRING)),
          view_(gtk_icon_view_new_with_model(GTK_TREE_MODEL(store_))) {
        gtk_icon_view_set_pixbuf_column(GTK_ICON_VIEW(view_), 0);
        gtk_icon_view_set_text_column(GTK_ICON_VIEW(view_), 1);
        gtk_icon_view_set_item_width(GTK_ICON_VIEW(view_), 210);
        gtk_container_add(GTK_CONTAINER(gtk()), view_);
        gtk_widget_show(view_);
        window.content.add(grow(*this));
    }
    ~plain_t() override { g_object_unref(store_); }
    void show(const std::vector<shown_entry_t>& entries) {
        gtk_list_store_clear(store_);
        for (const shown_entry_t& entry : entries)
            gtk_list_store_insert_with_values(
                store_, nullptr, -1, 0, entry.picture.pixbuf(), 1, entry.item.name.c_str(), -1);
    }

private:
    GtkListStore* const store_;
    GtkWidget* const view_;
};

void draw() {
    test_windows().thread.show_changes();
    gdk_window_process_all_updates();
    gdk_flush();
}

template <class View>
void turn_page(benchmark::State& state) {
    page_with_window_t window;
    View view(window);
    uint32_t page = 0;
    for (auto _ : state) {
        view.show(computers(page = (page + page_size) % 3000, page_size));
        draw();
    }
}

template <class View>
void search(benchmark::State& state) {
    page_with_window_t window;
    View view(window);
    for (auto _ : state)
        for (const uint32_t found : {page_size, 140u, 30u, 4u}) {
            view.show(computers(7, found));
            draw();
        }
}

template <class View>
void resize(benchmark::State& state) {
    page_with_window_t window;
    View view(window);
    view.show(computers(0, page_size));
    draw();
    int width = 900;
    for (auto _ : state) {
        width = width == 600 ? 900 : width - 10;
        gtk_window_resize(GTK_WINDOW(gtk_widget_get_toplevel(window.content.gtk())), width, 700);
        draw();
    }
}

#define BOTH(name)                                                                                           \
    BENCHMARK(name<ours_t>)->Name(#name "/ours")->Unit(benchmark::kMillisecond);                             \
    BENCHMARK(name<plain_t>)->Name(#name "/plain")->Unit(benchmark::kMillisecond)
BOTH(turn_page);
BOTH(search);
BOTH(resize);

} // namespace
