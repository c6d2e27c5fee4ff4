#pragma once

#include <vector>

#include "ui/toolkit/layout.h"

namespace app {

// A key, as GTK writes it: "F5", "<Alt>Left".
struct shortcut_t {
    const char* key;
    callable_t<void()> pressed;
};

// Keys that mean something wherever the focus is in the content, unless a field there uses them itself.
class shortcut_area_t : public column_t {
public:
    shortcut_area_t(child_t content, std::vector<shortcut_t> shortcuts);

private:
    bool on_key_press(GdkEventKey* event);

    const std::vector<shortcut_t> shortcuts_;
};

} // namespace app
