#pragma once

#include <vector>

#include "ui/toolkit/window.h"

namespace app {

// What shows below a field while somebody writes there, such as suggestions. It can be clicked, and the focus
// stays in the field. It goes when the focus does, when the field moves, or when something else is clicked.
//
//   field_popup_t suggestions_{names_};
//   entry_t address_;
//   address_.on_change([this] { suggestions_.show_under(address_); });
class field_popup_t : public window_t {
public:
    explicit field_popup_t(child_t content);
    ~field_popup_t() override;
    // As wide as the field, or wider. With a group, it leaves all of that free, too.
    void show_under(const widget_t& field) { show_under(field, field); }
    void show_under(const widget_t& field, const widget_t& group);
    static int32_t room_under(const widget_t& group); // at 96 dpi

private:
    struct clicks_t; // everywhere in this program's windows
    bool on_focus_out(GdkEventFocus* event);
    bool on_configure(GdkEventConfigure* event); // of the window around the field
    void on_scroll();
    void on_unmap();

    const widget_t* field_ = nullptr;
    rect_t field_place_;
    std::vector<GtkWidget*> fields_; // all that it has stood under: it listens to them
    const std::unique_ptr<clicks_t> clicks_;
};

} // namespace app
