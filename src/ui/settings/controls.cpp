#include "ui/settings/controls.h"

#include <algorithm>

#include "ui/toolkit/texts.h"

namespace app {

string_t locked_setting_text(bool is_fixed, bool is_writable) {
    return is_fixed ? tr("kl.cfg.overridden") : is_writable ? string_t() : tr("kl.cfg.locked");
}

namespace {

void lock(widget_t& control, const string_t& why, const string_t& tooltip = {}) {
    control.set_enabled(why.is_empty());
    control.set_tooltip(why.is_empty() ? tooltip : why);
}

} // namespace

setting_check_t::setting_check_t(const settings_place_t& place, const string_t& key,
                                 const setting_text_t& text)
    : check_box_t(text.text), text_(text), setting_(place, key, {this, &setting_check_t::show}) {
    if (text.needs)
        needed_.emplace(place, text.needs, callable_t<void()>(this, &setting_check_t::show));
    on_click([this] {
        if (text_.is_number)
            setting_.set_text(is_on() ? "1" : "0");
        else
            setting_.set(is_on());
    });
    show();
}

void setting_check_t::show() {
    const bool counts = !needed_ || needed_->get();
    set_on(counts && setting_.get());
    lock(*this, setting_.why_locked(), text_.tooltip);
    if (!counts)
        set_enabled(false);
}

template <class T>
setting_options_t<T>::setting_options_t(const settings_place_t& place, const string_t& key,
                                        const std::vector<option_t>& options)
    : column_t({.spacing = 10}), setting_(place, key, {this, &setting_options_t::show}) {
    for (const option_t& option : options) {
        options_.emplace_back(option.value,
                              std::make_unique<radio_option_t>(
                                  option.text, group_, [this, value = option.value, chosen = option.chosen] {
                                      setting_.set(value);
                                      if (chosen)
                                          chosen();
                                  }));
        options_.back().second->set_tooltip(option.tooltip);
        add(*options_.back().second);
    }
    show();
}

template <class T>
void setting_options_t<T>::show() {
    const T value = setting_.get();
    for (const auto& [its_value, option] : options_)
        option->set_on(its_value == value); // none for a value that no option has
    lock(*this, setting_.why_locked());
}

template <class T>
setting_entry_t<T>::setting_entry_t(const settings_place_t& place, const string_t& key,
                                    const entry_style_t& style, form_t form)
    : entry_t(style), form_(std::move(form)), setting_(place, key, {this, &setting_entry_t::show}) {
    on_change([this] {
        if (is_showing_)
            return;
        is_typed_ = true;
        set_frame_color(frame_grey);
        if (on_typing_)
            on_typing_();
    });
    on_enter({this, &setting_entry_t::store});
    on_escape([this] {
        forget();
        if (left_)
            left_();
    });
    on_focus([this](bool has_it) {
        if (has_it)
            return;
        store();
        if (left_)
            left_();
    });
    show();
}

template <class T>
setting_entry_t<T>::~setting_entry_t() {
    on_typing_ = nullptr;
    store();
}

template <class T>
void setting_entry_t<T>::store() {
    if (!is_typed_)
        return;
    const auto typed = form_.read ? form_.read(text()) : [this] {
        T value{};
        return setting_type_t<T>::parse(text(), value) ? std::optional(value) : std::nullopt;
    }();
    if (!typed && !text().is_empty())
        return set_frame_color(alert_red);
    is_typed_ = false;
    if (typed && *typed != setting_.get())
        setting_.set(*typed);
    forget();
}

template <class T>
void setting_entry_t<T>::forget() {
    is_typed_ = false;
    show();
    if (on_typing_)
        on_typing_();
}

template <class T>
void setting_entry_t<T>::show() {
    const string_t why = setting_.why_locked();
    set_read_only(!why.is_empty());
    set_tooltip(why);
    if (is_typed_)
        return;
    const T value = setting_.get();
    is_showing_ = true;
    set_frame_color(frame_grey);
    set_text(form_.show ? form_.show(value) : setting_type_t<T>::to_text(value));
    is_showing_ = false;
}

template class setting_options_t<uint32_t>;
template class setting_options_t<bool>;
template class setting_entry_t<string_t>;
template class setting_entry_t<uint32_t>;

} // namespace app
