#pragma once

#include <span>
#include <vector>

#include "ui/toolkit/button.h"
#include "ui/toolkit/shield.h"
#include "ui/toolkit/texts.h"

namespace app {

class dialog_area_t;
class dialog_t;

// Who shows dialogs inside a window, in place of what the window shows otherwise: one at a time.
class dialog_host_t {
public:
    // The one before is gone then, unless it is a form: that is back when this one closes. A question of the
    // user's own leads back to whatever it covers.
    virtual void show_dialog(std::unique_ptr<dialog_t> dialog) = 0;
    virtual void close_dialog() = 0;
    virtual bool has_dialog() const = 0;

protected:
    ~dialog_host_t() = default;
};

struct dialog_style_t {
    drawing_t drawing = {};
    string_t title = {};
    color_t accent = strong_blue;
    int32_t width = 500;
    bool has_backdrop = true; // a dark one; else what lies behind shows
    bool is_form = false;     // the user writes there, and has to do with it himself
    bool is_question = false; // about what he has just asked for
};

constexpr button_style_t dialog_button = {.size = {110, 30}};

// A question or a message inside the window that it belongs to. Each is a class, with its controls as
// members:
//
//   class rename_dialog_t : public dialog_t {
//   public:
//       explicit rename_dialog_t(callable_t<void(string_t)> renamed)
//           : dialog_t({.title = tr("kl.rename.title")}), renamed_(std::move(renamed)) {
//           set_content(label(tr("kl.rename.text"), wrapped), name_);
//           set_buttons(ok_, cancel_);
//       }
//
//   private:
//       void accept() { ...; close(); }
//
//       const callable_t<void(string_t)> renamed_;
//       entry_t name_{{}, {this, &rename_dialog_t::accept}};
//       button_t ok_{tr("kl.dlg.ok"), {this, &rename_dialog_t::accept}};
//       button_t cancel_{tr("kl.dlg.cancel"), {this, &dialog_t::close}};
//   };
//
//   host.show_dialog(std::make_unique<rename_dialog_t>(...));
class dialog_t : public column_t {
public:
    explicit dialog_t(const dialog_style_t& style);

    // Deletes the dialog, as the last thing that a handler of it does. Without a host it does nothing.
    void close();
    void grab_focus() override; // for its first button

    void set_title(const string_t& title); // "" for none
    template <std::convertible_to<child_t>... C>
    void set_content(C&&... children) { // below each other
        body_.clear();
        body_.add(std::forward<C>(children)...);
    }
    template <std::convertible_to<child_t>... C>
    void set_buttons(C&&... buttons) { // from left to right, at the right edge
        child_t all[] = {child_t(std::forward<C>(buttons))...};
        replace_buttons(all);
    }
    void show_buttons(bool on) { buttons_.set_visible(on); }
    void on_escape(callable_t<void()> escaped) { escaped_ = std::move(escaped); }
    void on_return(callable_t<void()> entered) { entered_ = std::move(entered); } // where no control takes it

    void set_area(dialog_area_t* area) { area_ = area; } // by the area itself

    const bool is_form, is_question;

private:
    void replace_buttons(std::span<child_t> buttons);
    bool on_key_press(GdkEventKey* event);
    bool on_key_release(GdkEventKey* event);

    dialog_area_t* area_ = nullptr;
    widget_t* first_button_ = nullptr;
    key_click_t key_;
    callable_t<void()> escaped_;
    callable_t<void()> entered_;
    label_t title_;
    column_t body_;
    row_t buttons_;
};

// A text and an OK button, which closes it unless a handler is given. Escape does the same.
std::unique_ptr<dialog_t> message_dialog(const dialog_style_t& style, const string_t& text,
                                         callable_t<void()> confirmed = {});

// Whether to do what can't be taken back: "OK", or "Cancel" as Escape. That has the keyboard.
std::unique_ptr<dialog_t> confirm_dialog(dialog_style_t style, const string_t& text,
                                         callable_t<void()> confirmed);

// Whether to close what holds something that the user has written, and that would be lost.
std::unique_ptr<dialog_t> unsaved_dialog(callable_t<void()> given_up);

// A host: shows its content, or the dialog in its place. One that the user hasn't asked for waits behind a
// shield, see shield.h.
class dialog_area_t : public column_t, public dialog_host_t {
public:
    explicit dialog_area_t(child_t content);
    ~dialog_area_t() override;
    void show_dialog(std::unique_ptr<dialog_t> dialog) override;
    void close_dialog() override; // that shows
    void close_message();         // and leave what the user is busy with: a form, or a question of his own
    void close(const dialog_t& dialog);
    bool has_dialog() const override { return !layers_.empty(); }
    bool has_message() const { return find_message() != nullptr; }
    bool has_form() const; // or such a question; also below something else
    bool is_written_in() const;

    // The user wants to close what the area stands in. False: he has written something in a form, and is
    // asked first, elsewhere if the area is hidden. It comes once he gives that up.
    bool may_close(const callable_t<void()>& then, dialog_host_t* asked_in = nullptr);

    void grab_focus() override; // for the dialog, if there is one
    void on_open(callable_t<void()> opened) { opened_ = std::move(opened); }
    void on_close(callable_t<void()> closed) { closed_ = std::move(closed); } // for each

private:
    class layer_t;
    const dialog_t* find_message() const; // there is one at most

    callable_t<void()> opened_, closed_;
    column_t content_;
    std::vector<std::unique_ptr<layer_t>> layers_; // forms, and above them what shows
};

} // namespace app
