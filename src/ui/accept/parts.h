#pragma once

#include <memory>
#include <span>

#include "session/accept_session.h"
#include "ui/toolkit/button.h"

namespace app {

// What the window of callers holds beside one of them, such as what he says. It outlives his session, and may
// get the next one.
class caller_panel_t : public column_t {
public:
    explicit caller_panel_t(const string_t& its_title, const layout_t& layout = {})
        : column_t(layout), title(its_title) {}
    const string_t title; // of the button that shows it

    virtual void set_session(accept_session_t* session) = 0; // null: it is over, and what was said stays
    virtual void refresh() {} // what the session or its features tell has changed
};

// A subject adds its panel by a row in parts.cpp, and has all else in its own folder.
struct caller_parts_t {
    using panel_t = std::unique_ptr<caller_panel_t> (*)(config_store_t& settings);
    std::span<const panel_t> panels;
};
extern const caller_parts_t caller_parts;

// All panels of one caller, of which one shows under a row of buttons. Without any it takes no room.
class caller_panels_t : public column_t {
public:
    explicit caller_panels_t(config_store_t& settings);

    void set_session(accept_session_t* session);
    void refresh();

private:
    void select(size_t index);

    std::vector<std::unique_ptr<caller_panel_t>> panels_;
    std::vector<std::unique_ptr<button_t>> buttons_;
    row_t strip_{{.same_sizes = true}};
};

} // namespace app
