#pragma once

#include <optional>

#include "ui/toolkit/composed.h"
#include "ui/toolkit/control.h"
#include "ui/toolkit/image.h"

namespace app {

struct entry_style_t {
    string_t caption = {};      // on a patch before the text
    int32_t caption_width = -1; // the same for entries below each other
    drawing_t drawing = {};     // in front of the text
    string_t hint = {};         // in its place, while there is none
    bool is_secret = false;
    bool is_read_only = false;   // the text can still be selected and copied
    bool can_be_cleared = false; // by a cross at its end
    const char* font = "";
    extent_t size = {-1, -1};
};

// A line of text that the user writes. A disabled one shows no text.
class entry_t : public container_t, public composed_t {
public:
    explicit entry_t(const entry_style_t& style = {}, callable_t<void()> entered = {}); // by Return
    ~entry_t() override;

    string_t text() const;
    void set_text(const string_t& text); // whatever the two filters say
    void finish_input() override;

    // What the user types, pastes, deletes or clears passes these, without line breaks. The first may put
    // something else in place of what is inserted; the second sees the text as it would be, and refuses it
    // with false.
    void replace_input(callable_t<string_t(const string_t& inserted)> replace) {
        replace_ = std::move(replace);
    }
    void accept_only(callable_t<bool(const string_t& text)> is_valid) { is_valid_ = std::move(is_valid); }

    void on_enter(callable_t<void()> entered) { entered_ = std::move(entered); }
    void on_escape(callable_t<void()> escaped) { escaped_ = std::move(escaped); }
    // The Up and Down keys, -1 and 1: through what stands below, such as suggestions.
    void on_step(callable_t<void(int32_t step)> stepped) { stepped_ = std::move(stepped); }
    void on_change(callable_t<void()> changed) { changed_ = std::move(changed); }
    void on_click(callable_t<void()> clicked) { clicked_ = std::move(clicked); } // into the text
    // But for GTK's own menu, which takes it only while it is open.
    void on_focus(callable_t<void(bool has_it)> focused) { focused_ = std::move(focused); }
    void on_menu(callable_t<void()> asked) { menu_asked_ = std::move(asked); } // in place of GTK's own menu

    void set_picture(const picture_t& picture, const string_t& tooltip); // in the drawing's place
    void set_frame_color(color_t color);
    void set_read_only(bool on);
    void add(child_t child); // behind the text, within the frame
    GtkWidget* field() const override { return entry_; }

private:
    void on_preedit(const char* text);
    void on_insert(const char* text, int32_t size, int32_t* position);
    void on_delete(int32_t start, int32_t end);
    // By the program, without the filters. The handler comes last: it may delete the entry.
    void change(const callable_t<void()>& edit);
    void on_changed();
    void on_activate();
    bool on_key_press(GdkEventKey* event);
    bool on_key_release(GdkEventKey* event);
    bool on_focus_event(GdkEventFocus* event);
    bool on_expose(GdkEventExpose* event);
    void on_grab_focus();
    bool on_text_expose(GdkEventExpose* event);
    bool on_button_press(GdkEventButton* event);
    bool on_popup_menu();
    void on_menu_opens(void* /*menu*/) { has_menu_ = true; }
    void on_state_changed(int before);

    bool has_menu_ = false; // GTK's own
    // What is pasted or written over a selected text is a deletion and an insertion, one right after the
    // other.
    struct deletion_t {
        int32_t start;
        string_t text;
        bool is_done; // else the text stayed, because the rest wouldn't be valid
        uint32_t end; // when it is over: a source of the main loop
    };
    void remember(const deletion_t& deletion);
    void forget_deletion();

    void show_cross();

    GtkWidget* const entry_;
    std::unique_ptr<link_area_t> cross_; // by which it is cleared
    const string_t hint_;
    image_t image_;
    color_t frame_ = {};
    string_t preedit_; // what the input method holds
    bool is_free_ = false;
    bool has_changed_ = false;
    std::optional<deletion_t> deletion_;
    key_click_t key_;
    callable_t<string_t(const string_t&)> replace_;
    callable_t<bool(const string_t&)> is_valid_;
    callable_t<void()> entered_;
    callable_t<void()> escaped_;
    callable_t<void(int32_t)> stepped_;
    callable_t<void()> changed_;
    callable_t<void()> clicked_;
    callable_t<void(bool)> focused_;
    callable_t<void()> menu_asked_;
};

} // namespace app
