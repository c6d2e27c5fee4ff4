#pragma once

#include "config/setting.h"
#include "ui/settings/page.h"
#include "ui/toolkit/entry.h"
#include "ui/toolkit/gtk_thread.h"

namespace app {

// Why a setting can't be changed here; "" where it can. The one rule for all controls: they are grey then,
// and their tooltip says this.
string_t locked_setting_text(bool is_fixed, bool is_writable);

// A setting for a page, on the thread of the windows. The call comes after each change, whoever makes it.
template <class T>
class watched_setting_t {
public:
    watched_setting_t(const settings_place_t& place, const string_t& key, callable_t<void()> changed)
        : store_(place.settings), layer_(place.layer), changed_(std::move(changed)),
          port_(place.application.surroundings().ui),
          setting_(store_, layer_, key, [this] { port_.post(changed_); }) {
        port_.open();
    }
    ~watched_setting_t() { port_.close(); }

    T get() const { return setting_.get(); }
    void set(const T& value) {
        setting_.set(value);
        changed_(); // nobody tells where it doesn't change what holds, and the control shows it already
    }
    void set_text(char_view_t text) {
        store_.write(layer_, setting_.key(), text);
        changed_();
    }
    const string_t& key() const { return setting_.key(); }
    string_t why_locked() const { return locked_setting_text(setting_.is_fixed(), store_.can_write(layer_)); }

private:
    config_store_t& store_;
    const layer_id_t layer_;
    const callable_t<void()> changed_;
    msg_port_t port_;
    setting_t<T> setting_;
};

struct setting_text_t {
    string_t text = {};
    string_t tooltip = {};
    const char* needs = nullptr; // another setting: while that is off, this one doesn't count, and shows so
    bool is_number = false;      // it is stored as 1 or 0
};

class setting_check_t final : public check_box_t {
public:
    setting_check_t(const settings_place_t& place, const string_t& key, const setting_text_t& text);

private:
    void show();

    const setting_text_t text_;
    std::optional<watched_setting_t<bool>> needed_;
    watched_setting_t<bool> setting_;
};

// One of several values, below each other. T is uint32_t or bool.
template <class T>
class setting_options_t final : public column_t {
public:
    struct option_t {
        T value;
        string_t text;
        string_t tooltip = {};
        callable_t<void()> chosen = {}; // by the user, here
    };
    setting_options_t(const settings_place_t& place, const string_t& key,
                      const std::vector<option_t>& options);

private:
    void show();

    radio_group_t group_;
    std::vector<std::pair<T, std::unique_ptr<radio_option_t>>> options_;
    watched_setting_t<T> setting_;
};

// A text or number to write. It is stored when the user goes on: by Return, to the next control, or away from
// the page. Until then it stays, whatever others change; Escape brings back what holds. T is string_t or
// uint32_t.
template <class T>
class setting_entry_t final : public entry_t {
public:
    struct form_t {
        callable_t<string_t(const T&)> show = {};
        callable_t<std::optional<T>(const string_t&)> read = {}; // nothing: it stays, in red
    };
    setting_entry_t(const settings_place_t& place, const string_t& key, const entry_style_t& style,
                    form_t form = {});
    ~setting_entry_t() override;

    bool is_typed() const { return is_typed_; }
    void store();                                                             // what is typed
    void on_typing(callable_t<void()> call) { on_typing_ = std::move(call); } // is_typed() may have changed
    void on_leave(callable_t<void()> left) { left_ = std::move(left); }       // after store()

private:
    void show();
    void forget();

    const form_t form_;
    bool is_typed_ = false;
    bool is_showing_ = false;
    callable_t<void()> on_typing_, left_;
    watched_setting_t<T> setting_;
};

extern template class setting_options_t<uint32_t>;
extern template class setting_options_t<bool>;
extern template class setting_entry_t<string_t>;
extern template class setting_entry_t<uint32_t>;

} // namespace app
