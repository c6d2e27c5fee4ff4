#pragma once

#include <memory>
#include <span>

#include "session/host/accept_session.h"
#include "ui/toolkit/button.h"

namespace app {

// What the window of callers holds beside one of them, such as what he says. It outlives his session, and may
// get the next one.
class caller_panel_t : public column_t {
public:
    explicit caller_panel_t(const string_t& its_title) : title(its_title) {}
    const string_t title; // of the button that shows it

    virtual void set_session(accept_session_t* session) = 0; // null: it is over, and what was said stays
    virtual void refresh() {}                            // what the session or its features tell has changed
    virtual void on_shown() {}                           // the user has chosen it, or comes back for its news
    virtual bool is_written_in() const { return false; } // what isn't sent yet

    // Whether the session has it at all.
    bool is_there() const { return is_there_; }
    // `told` hears when there is something that the user should see at once.
    void on_news(callable_t<void(bool comes_to_top)> told) { told_ = std::move(told); }

protected:
    void set_there(bool on) { is_there_ = on; } // in set_session() and refresh()
    void tell_news(bool comes_to_top) { told_(comes_to_top); }

private:
    bool is_there_ = true;
    callable_t<void(bool)> told_;
};

// A subject adds its panel by a row in parts.cpp, and has all else in its own folder.
struct caller_parts_t {
    using panel_t = std::unique_ptr<caller_panel_t> (*)(config_store_t& settings);
    std::span<const panel_t> panels;
};
extern const caller_parts_t caller_parts;

// All panels of one caller, of which one shows under a row of buttons. Without any it takes no room. The
// button of one that has news is marked until the user has seen it.
class caller_panels_t : public column_t {
public:
    // `told` hears of news, so that the window may call the user.
    caller_panels_t(config_store_t& settings, callable_t<void(bool comes_to_top)> told);

    void set_session(accept_session_t* session);
    void refresh();
    void set_seen(bool on); // the caller's page is in front of the user
    bool is_written_in() const;

private:
    struct entry_t {
        std::unique_ptr<caller_panel_t> panel;
        std::unique_ptr<button_t> button;
        bool has_news = false;
    };
    void select(entry_t& entry);
    void mark(entry_t& entry, bool on);

    bool is_seen_ = false;
    const radio_group_t group_;
    std::vector<std::unique_ptr<entry_t>> entries_;
    entry_t* selected_ = nullptr;
    row_t strip_{{.same_sizes = true}};
};

} // namespace app
