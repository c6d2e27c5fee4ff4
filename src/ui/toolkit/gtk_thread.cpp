#include "ui/toolkit/gtk_thread.h"

#include <X11/Xresource.h>
#include <dlfcn.h>
#include <gdk/gdkx.h>
#include <gtk/gtk.h>
#include <unistd.h>

#include <cstring>

#include "base/errors/exception.h"
#include "display/x_dispatcher.h"
#include "ui/toolkit/colors.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"

namespace app {

namespace {

// Calls wait while there are events to handle and windows to draw, and then run for this long at a time. So
// however many others post, a click is answered.
constexpr int call_priority = G_PRIORITY_DEFAULT_IDLE;
constexpr gint64 longest_run_us = 5000;

struct call_source_t {
    GSource source;
    gtk_thread_t* thread;
};

// GLib ends the process itself after a fatal message.
void log_message(const char* /*domain*/, GLogLevelFlags flags, const char* message, void* /*data*/) {
    static const log_source_t source("GTK");
    switch (flags & G_LOG_LEVEL_MASK) {
    case G_LOG_LEVEL_ERROR:
    case G_LOG_LEVEL_CRITICAL:
        return log_write_l4(source, "%s", message);
    case G_LOG_LEVEL_WARNING:
        return log_write_l5(source, "%s", message);
    case G_LOG_LEVEL_INFO:
        return log_write_l6(source, "%s", message);
    case G_LOG_LEVEL_DEBUG:
        return log_write_l7(source, "%s", message);
    default:
        return;
    }
}

// As the desktop says it: in its XSETTINGS, else in the resource "Xft.dpi". Where there is neither, GTK would
// guess from the screen's millimetres, which are often wrong. It reads the resource once, for its settings.
void set_usual_dpi() {
    Display* const display = GDK_DISPLAY_XDISPLAY(gdk_display_get_default());
    if (XGetDefault(display, "Xft", "dpi"))
        return;
    XrmDatabase resources = XrmGetDatabase(display);
    const bool has_some = resources != nullptr; // setting the same ones again would free them
    XrmPutStringResource(&resources, "Xft.dpi", std::to_string(reference_dpi).c_str());
    if (!has_some)
        XrmSetDatabase(display, resources);
}

int32_t desktop_dpi() {
    gint dpi = 0;
    g_object_get(gtk_settings_get_default(), "gtk-xft-dpi", &dpi, nullptr);
    dpi = dpi / 1024 + (dpi % 1024 >= 512);
    constexpr int32_t most = 10 * reference_dpi; // root's window takes it from somebody else's X server
    return dpi > 0 && dpi <= most ? dpi : reference_dpi;
}

// The user's own ~/.gtkrc-2.0 can name colours, too. Of it, only the font counts.
void forget_users_styles(GtkSettings* settings) {
    gchar* font = nullptr;
    g_object_get(settings, "gtk-font-name", &font, nullptr);
    gchar* no_file = nullptr;
    gtk_rc_set_default_files(&no_file);
    gtk_rc_reparse_all_for_settings(settings, TRUE);
    gtk_rc_parse_string(("gtk-font-name = \"" + std::string(font) + "\"").c_str());
    g_free(font);
}

// All texts are of one family. Whoever has chosen larger letters gets all of the window larger.
int32_t adopt_font(GtkSettings* settings, int32_t dpi) {
    gchar* name = nullptr;
    g_object_get(settings, "gtk-font-name", &name, nullptr);
    PangoFontDescription* const font = pango_font_description_from_string(name ? name : "Sans 10");
    const int32_t size = pango_font_description_get_size(font) / PANGO_SCALE;
    const bool is_larger = !pango_font_description_get_size_is_absolute(font) && size > 11;
    pango_font_description_free(font);
    g_free(name);
    gtk_settings_set_string_property(settings, "gtk-font-name", "DejaVu Sans 10", "");
    return is_larger ? dpi * std::min(size, 30) / 10 : dpi;
}

// The theme's menus have no border: over a white window nobody sees where one ends.
void frame_menus() {
    gtk_rc_parse_string(("style \"framed\" { xthickness = " + std::to_string(scaled(1)) + " ythickness = " +
                         std::to_string(scaled(1)) + " } widget_class \"*.<GtkMenu>\" style \"framed\"")
                            .c_str());
    GtkWidgetClass* const menus = GTK_WIDGET_CLASS(g_type_class_ref(GTK_TYPE_MENU));
    static const auto paint = menus->expose_event;
    menus->expose_event = [](GtkWidget* menu, GdkEventExpose* event) -> gboolean {
        const gboolean result = paint(menu, event);
        if (event->window == gtk_widget_get_window(menu)) {
            const canvas_t canvas(menu, event);
            frame(canvas, rect_t(canvas.size()), rule_grey);
        }
        return result;
    };
}

// Drawn by GTK itself, an item that is off has no mark, and nobody sees that it can be switched on.
void draw_marks() {
    const auto draw = [](GtkCheckMenuItem* item, GdkRectangle* /*area*/) {
        GtkWidget* const widget = GTK_WIDGET(item);
        GtkAllocation place;
        gtk_widget_get_allocation(widget, &place);
        const int32_t side = scaled(12);
        cairo_t* const to = gdk_cairo_create(gtk_widget_get_window(widget));
        gdk_cairo_set_source_color(to, &gtk_widget_get_style(widget)->text[gtk_widget_get_state(widget)]);
        cairo_translate(to, place.x + scaled(6), place.y + (place.height - side) / 2);
        cairo_scale(to, side / 12.0, side / 12.0);
        const bool is_on = gtk_check_menu_item_get_active(item);
        if (gtk_check_menu_item_get_draw_as_radio(item)) {
            cairo_arc(to, 6, 6, 5.5, 0, 2 * G_PI);
            cairo_set_line_width(to, 1);
            cairo_stroke(to);
            cairo_arc(to, 6, 6, is_on ? 3 : 0, 0, 2 * G_PI);
            cairo_fill(to);
        } else {
            cairo_rectangle(to, 0.5, 0.5, 11, 11);
            cairo_set_line_width(to, 1);
            cairo_stroke(to);
            if (is_on) {
                cairo_move_to(to, 2.5, 6);
                cairo_line_to(to, 5, 8.5);
                cairo_line_to(to, 9.5, 3.5);
                cairo_set_line_width(to, 2);
                cairo_stroke(to);
            }
        }
        cairo_destroy(to);
    };
    GTK_CHECK_MENU_ITEM_CLASS(g_type_class_ref(GTK_TYPE_CHECK_MENU_ITEM))->draw_indicator = draw;
}

// What is selected in a field looks as if that still had the keyboard, once another one has it.
void fade_other_selections() {
    gtk_rc_parse_string("style \"left\" { base[ACTIVE] = \"#d9d9d9\" text[ACTIVE] = \"#000000\" }"
                        "widget_class \"*.<GtkEntry>\" style \"left\""
                        "widget_class \"*.<GtkTextView>\" style \"left\"");
}

// What GTK and the theme know in pixels, whatever the resolution.
void scale_controls() {
    const auto pixels = [](int32_t at_96_dpi) { return std::to_string(scaled(at_96_dpi)); };
    const auto square = [&](const char* name, int32_t side) {
        return std::string(name) + "=" + pixels(side) + "," + pixels(side) + ":";
    };
    const std::string icons = square("gtk-menu", 16) + square("gtk-button", 16) +
                              square("gtk-small-toolbar", 16) + square("gtk-large-toolbar", 24) +
                              square("gtk-dnd", 32) + square("gtk-dialog", 48);
    gtk_settings_set_string_property(gtk_settings_get_default(), "gtk-icon-sizes", icons.c_str(), "");

    const struct {
        const char* widgets;
        std::vector<std::pair<const char*, int32_t>> properties;
    } styles[] = {
        {"*",
         {{"GtkRange::slider-width", 13},
          {"GtkScrollbar::min-slider-length", 48},
          {"GtkTreeView::expander-size", 16},
          {"GtkTreeView::horizontal-separator", 4},
          {"GtkCheckMenuItem::indicator-size", 16},
          {"GtkMenuItem::toggle-spacing", 10},
          {"GtkComboBox::arrow-size", 15}}},
        {"*.<GtkEntry>", {{"xthickness", 4}, {"ythickness", 4}}},
        {"*.<GtkMenuItem>", {{"xthickness", 3}, {"ythickness", 4}}},
        {"*.<GtkComboBox>.*", {{"xthickness", 6}, {"ythickness", 2}}}, // as high as entries beside them
    };
    for (const auto& [widgets, properties] : styles) {
        std::string style = std::string("style \"") + widgets + "\" {";
        for (const auto& [name, size] : properties)
            style += std::string(" ") + name + " = " + pixels(size);
        gtk_rc_parse_string(
            (style + " } widget_class \"" + widgets + "\" style \"" + widgets + "\"").c_str());
    }
    // As a menu, a choice near the lower edge of the screen would show little but its first texts.
    gtk_rc_parse_string("style \"lists\" { GtkComboBox::appears-as-list = 1 }"
                        "widget_class \"*.<GtkComboBox>\" style \"lists\"");
    // The theme's arrows and marks are pictures of one size. GTK itself can draw them in any.
    if (ui_scale() == 1)
        return;
    draw_marks();
    gtk_rc_parse_string("style \"drawn\" { engine \"\" {} }"
                        "widget_class \"*.<GtkArrow>\" style \"drawn\""
                        "widget_class \"*.<GtkMenuItem>\" style \"drawn\"");
}

} // namespace

// For the checkers of test builds. The search for leaks crashes now and then where it guesses what threads
// have of loaded libraries, such as drivers; the font library keeps some memory until the process ends; and
// the checker of threads can't see the own locks of libraries.
extern "C" const char* __asan_default_options() {
    return "intercept_tls_get_addr=0";
}
extern "C" const char* __lsan_default_suppressions() {
    return "leak:libfontconfig";
}
extern "C" const char* __tsan_default_suppressions() {
    return "called_from_lib:libfontconfig.so\n"
           "called_from_lib:libglib-2.0.so\n"
           "called_from_lib:libgobject-2.0.so\n"
           "called_from_lib:libgio-2.0.so\n"
           "called_from_lib:libpangoft2-1.0.so\n"
           "race:libfontconfig.so\n"
           "race:swrast_dri.so\n"
           "mutex:libgdk\n"
           "mutex:libgtk\n";
}

// Where GDK asks for what the desktop has set, this function answers in its place: an executable's own comes
// before a library's. A window of root's stands on the X server of somebody else, whose settings can name
// modules and themes, which GTK loads code for. So root takes none but the resolution.
// Nobody takes the colours: a desktop names only some of those that the theme of these windows has, and light
// letters among them would make the menus white on white.
extern "C" gboolean gdk_screen_get_setting(GdkScreen* screen, const gchar* name, GValue* value) {
    static const auto original =
        reinterpret_cast<decltype(&gdk_screen_get_setting)>(dlsym(RTLD_NEXT, "gdk_screen_get_setting"));
    const bool is_harmless = getuid() != 0 || std::strcmp(name, "gtk-xft-dpi") == 0;
    const bool is_color = std::strcmp(name, "gtk-color-scheme") == 0;
    return is_harmless && !is_color && original && original(screen, name, value);
}

gtk_thread_t::gtk_thread_t() {
    g_log_set_default_handler(log_message, nullptr);
    gtk_disable_setlocale(); // the program's start has chosen one
    if (!gtk_init_check(nullptr, nullptr))
        throw gdk_exception_t(log_source_t("GTK"), "Could not open the display");
    log_x_errors(); // GTK has just set a handler that ends the process
    // GTK has taken the direction of the user's language. The windows speak none that begins on the right,
    // and what they draw has its place on the left.
    gtk_widget_set_default_direction(GTK_TEXT_DIR_LTR);

    set_usual_dpi();
    GtkSettings* const settings = gtk_settings_get_default();
    gtk_settings_set_long_property(settings, "gtk-menu-images", 1, "");
    gtk_settings_set_long_property(settings, "gtk-button-images", 1, "");
    gtk_settings_set_string_property(settings, "gtk-theme-name", "Adwaita", "");
    forget_users_styles(settings);
    const int32_t dpi = adopt_font(settings, desktop_dpi());
    set_ui_dpi(dpi);
    gtk_settings_set_long_property(settings, "gtk-xft-dpi", dpi * 1024, "");
    scale_controls();
    frame_menus();
    fade_other_selections();
    // In seconds. Else the cursor of a window at rest blinks for ever, and a viewer is sent each change.
    gtk_settings_set_long_property(settings, "gtk-cursor-blink-timeout", 10, "");

    static GSourceFuncs functions = {
        .prepare = [](GSource* source, gint* /*timeout*/) -> gboolean {
            return reinterpret_cast<call_source_t*>(source)->thread->has_queued();
        },
        .check = [](GSource* source) -> gboolean {
            return reinterpret_cast<call_source_t*>(source)->thread->has_queued();
        },
        .dispatch = [](GSource* source, GSourceFunc /*call*/, gpointer /*data*/) -> gboolean {
            gtk_thread_t* const self = reinterpret_cast<call_source_t*>(source)->thread;
            const gint64 end = g_get_monotonic_time() + longest_run_us;
            while (self->run_next() && g_get_monotonic_time() < end) {
            }
            return G_SOURCE_CONTINUE;
        },
        .finalize = nullptr,
        .closure_callback = nullptr,
        .closure_marshal = nullptr,
    };
    source_ = g_source_new(&functions, sizeof(call_source_t));
    reinterpret_cast<call_source_t*>(source_)->thread = this;
    g_source_set_priority(source_, call_priority);
    g_source_set_can_recurse(source_, TRUE);
    g_source_attach(source_, nullptr);
}

gtk_thread_t::~gtk_thread_t() {
    clear();
    g_source_destroy(source_);
    g_source_unref(source_);
}

void gtk_thread_t::run() {
    open();
    gtk_main();
    close();
}

void gtk_thread_t::quit() {
    post([] {
        if (gtk_main_level() > 0)
            gtk_main_quit();
    });
}

void gtk_thread_t::flush() {
    gdk_flush();
}

void gtk_thread_t::show_changes() {
    while (gtk_events_pending())
        gtk_main_iteration_do(FALSE);
}

void gtk_thread_t::wake(bool was_empty) {
    if (was_empty)
        g_main_context_wakeup(nullptr);
}

} // namespace app
