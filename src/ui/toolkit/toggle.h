#pragma once

#include "ui/toolkit/control.h"

namespace app {

class toggle_t;

// At most one of the controls in a group is on: the first that joins, then the one that the user clicks.
//
//   radio_group_t quality_;
//   radio_option_t best_{tr("..."), quality_, {this, &page_t::store}};
//   radio_option_t fast_{tr("..."), quality_, {this, &page_t::store}};
//
// Copies are one and the same group.
class radio_group_t {
    friend class toggle_t;
    std::shared_ptr<std::vector<toggle_t*>> members_ = std::make_shared<std::vector<toggle_t*>>();
};

// A control that can be on. A click changes that first, so its handler finds the new state.
class toggle_t : public control_t {
public:
    ~toggle_t() override;
    bool is_on() const override { return is_on_; }
    void set_on(bool on); // in a group, it turns the others off; no handler is called
    spoken_role_t role() const override;
    void click() override;

protected:
    // Without "stays_on", only set_on() turns it on or off. In a group it always stays on.
    toggle_t(keys_t keys, buttons_t buttons, bool stays_on, const radio_group_t* group = nullptr);

private:
    const bool stays_on_;
    const std::shared_ptr<std::vector<toggle_t*>> group_;
    bool is_on_ = false;
};

class check_box_t : public toggle_t {
public:
    explicit check_box_t(const string_t& text, callable_t<void()> changed = {});
    void set_text(const string_t& text) { label_.set_text(text); }
    spoken_role_t role() const override { return spoken_role_t::check_box; }

private:
    void draw(cairo_t* to, extent_t size) override;

    label_t label_;
};

class radio_option_t : public toggle_t {
public:
    radio_option_t(const string_t& text, const radio_group_t& group, callable_t<void()> chosen = {});
    void set_text(const string_t& text) { label_.set_text(text); }

private:
    void draw(cairo_t* to, extent_t size) override;

    label_t label_;
};

} // namespace app
