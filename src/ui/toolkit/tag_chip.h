#pragma once

#include <span>

#include "ui/toolkit/button.h"

namespace app {

// A tag as a small grey box. It shows the last part of its name: "attic" for "office/attic". Where another
// one of those beside it ends alike, it shows all of it.
class tag_chip_t : public control_t {
public:
    // With a cross that takes it away, or as one of those that can be chosen: by a double click, or Return.
    using tags_t = std::span<const string_t>;
    static std::unique_ptr<tag_chip_t> removable(const string_t& tag, tags_t beside,
                                                 callable_t<void()> removed);
    static std::unique_ptr<tag_chip_t> choice(const string_t& tag, tags_t beside, callable_t<void()> chosen);
    explicit tag_chip_t(const string_t& tag) : tag_chip_t(tag, {}, keys_t::none) {}

    void click() override; // by keys

private:
    tag_chip_t(const string_t& tag, tags_t beside, keys_t keys);
    bool on_press(GdkEventButton* event);
    void draw(cairo_t* to, extent_t size) override;

    row_t content_;
    callable_t<void()> chosen_;
};

} // namespace app
