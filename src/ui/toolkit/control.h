#pragma once

#include <optional>

#include "ui/toolkit/keys.h"
#include "ui/toolkit/label.h"
#include "ui/toolkit/spoken.h"

namespace app {

// What a person clicks or reaches with the Tab key, and the program draws itself: the base of buttons, check
// boxes, tabs and the like.
//
// A click is a mouse button that goes down on the control and up over it, or a key that goes down and up on
// it. So the Return that chose an item of a menu can't confirm the dialog that the item opened.
class control_t : public container_t {
public:
    ~control_t() override;
    void on_click(callable_t<void()> clicked) { clicked_ = std::move(clicked); }
    void keep_for_pointer(); // keys do the same in another way, as in the field that it stands in

    // For screen readers; see spoken.h.
    virtual spoken_role_t role() const { return spoken_role_t::button; }
    virtual bool is_on() const { return false; }
    virtual void click(); // may delete the control: nothing comes after it

    // When the mouse button went down whose click is being handled, by the X server's clock.
    std::optional<uint32_t> pressed_at() const;

protected:
    enum class keys_t { none, space, space_and_return }; // with any, the control takes the focus
    enum class buttons_t { left, any };
    explicit control_t(keys_t keys, buttons_t buttons = buttons_t::left);

    void set_content(child_t content);
    void show_hand(); // as the pointer, as over a link

    bool is_hovered() const { return is_hovered_ && is_enabled(); }
    bool is_pressed() const { return is_pressed_ && is_hovered(); }
    bool is_focused() const { return is_focused_; }

    // One of these has changed, or whether the control is enabled. It is drawn again.
    virtual void on_look_changed() {}
    virtual void draw(cairo_t* /*to*/, extent_t /*size*/) {} // what lies under the content

private:
    bool on_press(GdkEventButton* event);
    bool on_release(GdkEventButton* event);
    bool on_crossing(GdkEventCrossing* event);
    bool on_focus(GdkEventFocus* event);
    bool on_key_press(GdkEventKey* event);
    bool on_key_release(GdkEventKey* event);
    bool on_expose(GdkEventExpose* event);
    void on_state_changed(int before);
    void change_look();

    const keys_t keys_;
    const buttons_t buttons_;
    bool has_hand_ = false;
    bool is_hovered_ = false;
    bool is_pressed_ = false;
    bool is_focused_ = false;
    key_click_t key_;
    callable_t<void()> clicked_;
};

// Anything that is clicked as a whole, under a hand: a picture, a row, a tile.
class link_area_t : public control_t {
public:
    link_area_t(child_t content, callable_t<void()> clicked);

private:
    void draw(cairo_t* to, extent_t size) override;
};
inline std::unique_ptr<link_area_t> link_area(child_t content, callable_t<void()> clicked) {
    return std::make_unique<link_area_t>(std::move(content), std::move(clicked));
}

// Underlined text that leads somewhere.
class text_link_t : public control_t {
public:
    text_link_t(const string_t& text, callable_t<void()> clicked,
                text_style_t style = {.color = strong_blue});
    void set_text(const string_t& text) { label_.set_text(text); }
    spoken_role_t role() const override { return spoken_role_t::link; }

private:
    void draw(cairo_t* to, extent_t size) override;

    label_t label_;
};
inline std::unique_ptr<text_link_t> link(const string_t& text, callable_t<void()> clicked,
                                         const text_style_t& style = {.color = strong_blue}) {
    return std::make_unique<text_link_t>(text, std::move(clicked), style);
}

} // namespace app
