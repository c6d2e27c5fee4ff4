#include "ui/toolkit/window_protection.h"

#include <gdk/gdkx.h>
#include <gtk/gtk.h>

namespace app {

namespace {

constexpr const char* signals[] = {"realize", "unrealize"};

template <auto Member>
gboolean on_signal(GSignalInvocationHint* /*hint*/, guint /*count*/, const GValue* values,
                   gpointer injector) {
    auto* const widget = static_cast<GtkWidget*>(g_value_get_object(values));
    if (GTK_IS_WINDOW(widget) && gtk_widget_get_window(widget))
        (static_cast<input_injector_t*>(injector)->*Member)(GDK_WINDOW_XID(gtk_widget_get_window(widget)));
    return TRUE; // it goes on listening
}

GdkFilterReturn on_event(GdkXEvent* from_server, GdkEvent* /*event*/, gpointer injector) {
    const auto& event = *static_cast<const XEvent*>(from_server);
    if (event.type != ButtonPress)
        return GDK_FILTER_CONTINUE;
    const point_t place{event.xbutton.x_root, event.xbutton.y_root};
    return static_cast<const input_injector_t*>(injector)->has_moved_pointer_to(place) ? GDK_FILTER_REMOVE
                                                                                       : GDK_FILTER_CONTINUE;
}

uint32_t signal_number(const char* name) {
    static const gpointer widgets = g_type_class_ref(GTK_TYPE_WIDGET); // which defines them
    static_cast<void>(widgets);
    return g_signal_lookup(name, GTK_TYPE_WIDGET);
}

} // namespace

window_protection_t::window_protection_t(input_injector_t& injector)
    : injector_(injector), hooks_{g_signal_add_emission_hook(signal_number(signals[0]), 0,
                                                             on_signal<&input_injector_t::protect_window>,
                                                             &injector_, nullptr),
                                  g_signal_add_emission_hook(signal_number(signals[1]), 0,
                                                             on_signal<&input_injector_t::unprotect_window>,
                                                             &injector_, nullptr)} {
    gdk_window_add_filter(nullptr, on_event, &injector_);
}

window_protection_t::~window_protection_t() {
    gdk_window_remove_filter(nullptr, on_event, &injector_);
    for (size_t i = 0; i < std::size(hooks_); ++i)
        g_signal_remove_emission_hook(signal_number(signals[i]), hooks_[i]);
}

} // namespace app
