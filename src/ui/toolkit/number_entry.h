#pragma once

#include "ui/toolkit/entry.h"
#include "ui/toolkit/icon_button.h"

namespace app {

struct number_style_t {
    int32_t least = 0;
    int32_t most = 100;
    int32_t step = 1;
    string_t unit = {}; // behind the number
    string_t caption = {};
    int32_t caption_width = -1;
};

// A whole number, to write or to step through by its arrows and the Up and Down keys. What is written beyond
// a limit becomes the limit, once the user goes on.
class number_entry_t : public row_t {
public:
    explicit number_entry_t(const number_style_t& style, callable_t<void()> changed = {});
    int32_t value() const;                                  // also of what is still being written
    bool is_settled() const { return value() == settled_; } // the user isn't writing another one
    void set_value(int32_t value);
    void on_change(callable_t<void()> changed) { changed_ = std::move(changed); } // by the user, who goes on
    GtkWidget* field() const override { return entry_.field(); }

private:
    void settle(int64_t value);

    const int32_t least_;
    const int32_t most_;
    const int32_t step_;
    int32_t settled_;
    callable_t<void()> changed_;
    entry_t entry_;
};

} // namespace app
