#include "ui/toolkit/field_popup.h"

#include <algorithm>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/monitor.h"
#include "ui/toolkit/page_scroll.h"
#include "ui/toolkit/scale.h"

namespace app {

struct field_popup_t::clicks_t {
    explicit clicks_t(field_popup_t& popup) {
        const GSignalEmissionHook see = [](GSignalInvocationHint* /*hint*/,
                                           guint /*count*/,
                                           const GValue* values,
                                           gpointer self) -> gboolean {
            auto& shown = *static_cast<field_popup_t*>(self);
            auto* const clicked = static_cast<GtkWidget*>(g_value_get_object(values));
            if (shown.is_visible() && gtk_widget_get_toplevel(clicked) != shown.gtk() &&
                clicked != shown.field_->field())
                shown.hide();
            return TRUE; // and the next ones
        };
        hook = g_signal_add_emission_hook(signal, 0, see, &popup, nullptr);
    }
    ~clicks_t() { g_signal_remove_emission_hook(signal, hook); }
    clicks_t(const clicks_t&) = delete;
    clicks_t& operator=(const clicks_t&) = delete;

    const guint signal = g_signal_lookup("button-press-event", GTK_TYPE_WIDGET);
    gulong hook = 0;
};

// A window of this kind is none for the window manager, which gives the focus to others.
field_popup_t::field_popup_t(child_t content)
    : window_t(gtk_window_new(GTK_WINDOW_POPUP), {.icon = {}}), clicks_(std::make_unique<clicks_t>(*this)) {
    set_content(std::move(content));
}

field_popup_t::~field_popup_t() = default;

int32_t field_popup_t::room_under(const widget_t& group) {
    const rect_t place = group.place();
    const rect_t monitor = monitor_at(group.gtk(), {place.left, place.bottom - 1});
    return static_cast<int32_t>((monitor.bottom - place.bottom) / ui_scale());
}

void field_popup_t::show_under(const widget_t& field, const widget_t& group) {
    field_ = &field;
    field_place_ = field.place();
    if (std::ranges::find(fields_, field.gtk()) == fields_.end()) {
        fields_.push_back(field.gtk());
        signals_t(this, field.field())
            .connect<&field_popup_t::on_focus_out>("focus-out-event")
            .connect<&field_popup_t::on_unmap>("unmap");
        signals_t(this, gtk_widget_get_toplevel(field.gtk()))
            .connect<&field_popup_t::on_configure>("configure-event");
        if (GtkAdjustment* const scroll = page_of(field.gtk()).scroll)
            signals_t(this, scroll).connect<&field_popup_t::on_scroll>("value-changed");
    }
    gtk_widget_set_size_request(gtk(), field_place_.width(), -1);
    const rect_t around = group.place();
    place_beside({field_place_.left, around.top, field_place_.right, around.bottom});
    set_visible(true);
}

bool field_popup_t::on_focus_out(GdkEventFocus* /*event*/) {
    hide();
    return false;
}
bool field_popup_t::on_configure(GdkEventConfigure* /*event*/) {
    if (is_visible() && field_->place() != field_place_)
        hide();
    return false;
}
void field_popup_t::on_scroll() {
    if (field_->place() != field_place_)
        hide();
}
void field_popup_t::on_unmap() {
    hide();
}

} // namespace app
