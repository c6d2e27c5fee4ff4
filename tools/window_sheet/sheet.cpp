#include "window_sheet/sheet.h"

#include <gtk/gtk.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "base/system/clocks.h"
#include "ui/test_windows.h"

namespace app {

namespace {

const extent_t screen = [] {
    const char* const wanted = std::getenv("SCREEN");
    if (wanted)
        std::sscanf(wanted, "%dx%d", &test_screen.width, &test_screen.height);
    else
        test_screen = {1024, 600};
    return test_screen;
}();

bool can_scroll(GtkWidget* widget) {
    return gtk_widget_get_ancestor(widget, GTK_TYPE_VIEWPORT) != nullptr;
}

bool is_whole(GtkWidget* widget) {
    GtkAllocation place;
    gtk_widget_get_allocation(widget, &place);
    if (GTK_IS_LABEL(widget)) {
        int width = 0;
        int height = 0;
        pango_layout_get_pixel_size(gtk_label_get_layout(GTK_LABEL(widget)), &width, &height);
        if (width > place.width || height > place.height)
            return false;
    }
    if (can_scroll(widget))
        return true;
    int x = 0;
    int y = 0;
    GdkWindow* const window = gtk_widget_get_window(widget);
    gdk_window_get_origin(window, &x, &y);
    if (!gtk_widget_get_has_window(widget)) {
        x += place.x;
        y += place.y;
    }
    GtkWidget* const top = gtk_widget_get_toplevel(widget);
    GtkAllocation all;
    gtk_widget_get_allocation(top, &all);
    int left = 0;
    int upper = 0;
    gdk_window_get_origin(gtk_widget_get_window(top), &left, &upper);
    const rect_t seen({std::max(left, 0), std::max(upper, 0)},
                      {std::min(left + all.width, screen.width) - std::max(left, 0),
                       std::min(upper + all.height, screen.height) - std::max(upper, 0)});
    return x >= seen.left && y >= seen.top && x + place.width <= seen.right &&
           y + place.height <= seen.bottom;
}

void find_cut(GtkWidget* widget, gpointer found) {
    if (!gtk_widget_get_mapped(widget))
        return;
    const bool says_something = GTK_IS_LABEL(widget) && *gtk_label_get_text(GTK_LABEL(widget));
    if ((says_something || GTK_IS_ENTRY(widget)) && !is_whole(widget)) {
        const char* const text =
            says_something ? gtk_label_get_text(GTK_LABEL(widget)) : gtk_entry_get_text(GTK_ENTRY(widget));
        *static_cast<std::string*>(found) += std::string("\n  ") + text;
    }
    if (GTK_IS_CONTAINER(widget))
        gtk_container_forall(GTK_CONTAINER(widget), find_cut, found);
}

std::string cut_texts() {
    std::string found;
    test_windows().thread.send([&] {
        GList* const windows = gtk_window_list_toplevels();
        for (GList* window = windows; window; window = window->next)
            find_cut(GTK_WIDGET(window->data), &found);
        g_list_free(windows);
    });
    return found;
}

class sheet_t : public testing::Environment {
    void SetUp() override {
        if (const char* const dpi = std::getenv("DPI")) {
            test_windows();
            g_object_set(gtk_settings_get_default(), "gtk-xft-dpi", 1024 * std::atoi(dpi), nullptr);
        }
    }
    void TearDown() override {
        if (const char* const folder = std::getenv("SHEET")) {
            const std::string command =
                "cd '" + std::string(folder) +
                "' && rm -f sheet.png && montage -font DejaVu-Sans -pointsize 20 -label '%t' "
                "[0-9]*.png -tile 6x -geometry +10+10 sheet.png";
            EXPECT_EQ(std::system(command.c_str()), 0);
        }
    }
};
[[maybe_unused]] const testing::Environment* const sheet = testing::AddGlobalTestEnvironment(new sheet_t);

} // namespace

void take_picture(const std::string& name) {
    EXPECT_TRUE(eventually([] { return cut_texts().empty(); })) << name << " cuts off:" << cut_texts();
    if (const char* const folder = std::getenv("SHEET")) {
        static int count = 100;
        sleep_ms(700); // until all is painted, and a new dialog has the focus
        test_windows().desktop.save_screenshot(std::string(folder) + "/" + std::to_string(++count) + " " +
                                               name + ".png");
    }
}

} // namespace app
