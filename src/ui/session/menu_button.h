#pragma once

#include "ui/toolkit/icon_button.h"
#include "ui/toolkit/menu.h"

namespace app {

// A drawing that opens a menu under itself, and is pressed as long as that is open.
class menu_button_t : public icon_button_t {
public:
    menu_button_t(const char* drawing, const string_t& tooltip, std::vector<menu_item_t> items,
                  callable_t<void(bool is_open)> opened);

private:
    void set_open(bool on);

    const callable_t<void(bool)> opened_;
    menu_t menu_;
};

} // namespace app
