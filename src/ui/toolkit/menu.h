#pragma once

#include <vector>

#include "ui/toolkit/drawing.h"
#include "ui/toolkit/widget.h"

namespace app {

// One line of a menu. What it is follows from what it does:
//
//   {.text = tr("..."), .chosen = ...}                    an item
//   {.text = tr("..."), .chosen = ..., .is_on = ...}      one of several that exclude each other, with a dot
//   {.text = tr("..."), .is_on = ..., .turn = ...}        a check item: turn(true) or turn(false)
//   {.text = tr("..."), .key = ...}                       a key: key(true) as it goes down, key(false) up
//   {}                                                    a line between groups
struct menu_item_t {
    string_t text = {};
    drawing_t drawing = {};
    callable_t<void()> chosen = {};
    callable_t<bool()> is_on = {};
    callable_t<void(bool on)> turn = {};
    callable_t<void(bool is_down)> key = {};
    callable_t<bool()> is_enabled = {}; // always, without it
    callable_t<bool()> is_visible = {};
    callable_t<string_t()> why_not = {}; // a tooltip while it isn't enabled
};

// A menu from a table. The questions in the table are asked each time it opens, and whether an item is there
// and enabled once more when it is chosen.
//
//   menu_t actions_{{{.text = tr("kl.menu.lock"), .drawing = {"padlock"}, .chosen = {this, &bar_t::lock}},
//                    {},
//                    {.text = tr("kl.menu.sound"), .is_on = ..., .turn = ...}}};
//   actions_.show_under(button_);
class menu_t {
public:
    explicit menu_t(std::vector<menu_item_t> items);
    ~menu_t();
    void show_under(const widget_t& anchor);
    void show();                          // at the pointer
    void show_for(const widget_t& owner); // at the pointer, or under the owner if a key has asked for it
    void on_close(callable_t<void()> closed) { closed_ = std::move(closed); }

private:
    class open_t;
    const std::vector<menu_item_t> items_;
    callable_t<void()> closed_;
    std::unique_ptr<open_t> open_;
};

} // namespace app
