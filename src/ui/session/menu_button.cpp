#include "ui/session/menu_button.h"

namespace app {

menu_button_t::menu_button_t(const char* drawing, const string_t& tooltip, std::vector<menu_item_t> items,
                             callable_t<void(bool)> opened)
    : icon_button_t({.drawing = {drawing, 20}}), opened_(std::move(opened)), menu_(std::move(items)) {
    set_tooltip(tooltip);
    on_click([this] {
        set_open(true);
        menu_.show_under(*this);
    });
    menu_.on_close([this] { set_open(false); });
}

void menu_button_t::set_open(bool on) {
    set_on(on);
    opened_(on);
}

} // namespace app
