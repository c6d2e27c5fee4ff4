#include "ui/toolkit/number_entry.h"

#include <gtk/gtk.h>

#include <algorithm>
#include <cstdlib>

#include "base/text/format.h"
#include "base/text/utf8.h"
#include "ui/toolkit/gtk_signals.h"

namespace app {

number_entry_t::number_entry_t(const number_style_t& style, callable_t<void()> changed)
    : least_(style.least), most_(style.most), step_(style.step), settled_(style.least),
      changed_(std::move(changed)), entry_({.caption = style.caption, .caption_width = style.caption_width}) {
    atk_object_set_role(gtk_widget_get_accessible(entry_.field()), ATK_ROLE_SPIN_BUTTON);
    const auto step = [this](int32_t steps) { settle(static_cast<int64_t>(value()) + steps * step_); };
    const auto arrow = [step](const char* name, int32_t steps) {
        auto made = std::make_unique<icon_button_t>(icon_button_style_t{.drawing = {name, 9}, .border = 1},
                                                    [step, steps] { step(steps); });
        made->keep_for_pointer();
        return made;
    };
    if (!style.unit.is_empty())
        entry_.add(label(style.unit, {.color = disabled_grey}));
    entry_.add(column({}, arrow("chevron_up", 1), arrow("chevron_down", -1)));
    add(grow(entry_));
    set_value(style.least);

    entry_.replace_input(utf8_plain);
    entry_.accept_only([is_signed = style.least < 0](const string_t& text) {
        const char_view_t digits = text.view().substr(is_signed && text.view().starts_with('-') ? 1 : 0);
        return digits.size() <= 10 && digits.find_first_not_of("0123456789") == char_view_t::npos;
    });
    entry_.on_step([step](int32_t down) { step(-down); });
    entry_.on_enter([this] { settle(value()); });
    entry_.on_focus([this](bool has_it) {
        if (!has_it)
            settle(value());
    });
}

int32_t number_entry_t::value() const {
    const string_t text = entry_.text();
    return text.is_empty()
               ? settled_
               : static_cast<int32_t>(std::clamp<int64_t>(std::atoll(text.c_str()), least_, most_));
}

void number_entry_t::set_value(int32_t value) {
    settled_ = std::clamp(value, least_, most_);
    entry_.set_text(string_format("%d", settled_));
}

void number_entry_t::settle(int64_t value) {
    const int32_t before = settled_;
    set_value(static_cast<int32_t>(std::clamp<int64_t>(value, least_, most_)));
    if (settled_ != before)
        call_handler(changed_);
}

} // namespace app
