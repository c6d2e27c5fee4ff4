#pragma once

#include "ui/toolkit/widget.h"

namespace app {

enum class file_dialog_kind_t { open_file, open_folder };

struct file_dialog_style_t {
    file_dialog_kind_t kind = file_dialog_kind_t::open_file;
    string_t title = {};
    string_t confirm = {}; // on the button
    string_t cancel = {};
    string_t filter = {};  // "Pictures": shows only these,
    string_t pattern = {}; // or "*.png;*.jpg": of them only these
};

// Asks for a file or a folder, in a window of the desktop.
class file_dialog_t {
public:
    file_dialog_t(file_dialog_style_t style, callable_t<void(const string_t& path)> chosen);
    ~file_dialog_t(); // closes it
    // In front of that widget's window, where the present file or folder lies; without one, at home.
    void show(const widget_t& over, const string_t& present = {});

private:
    class open_t;
    const file_dialog_style_t style_;
    const callable_t<void(const string_t&)> chosen_;
    std::unique_ptr<open_t> open_;
};

} // namespace app
