#include "ui/accept/callers_window.h"

#include <algorithm>

#include "config/program_texts.h"
#include "ui/toolkit/texts.h"

namespace app {

using state_t = accept_status_t::state_t;

namespace {

// Of those whose callers have gone. Else a stranger who calls again and again would make the row of tabs, and
// with it the window, wider than the screen.
constexpr auto most_old_pages = 3;

} // namespace

callers_window_t::callers_window_t(backend_t backend)
    : backend_(std::move(backend)), protection_(backend_.injector),
      title_(window_, {this, &callers_window_t::minimize},
             [this] {
                 if (!has_news())
                     end_all();
             }),
      all_({}, title_, grow(content_)), window_({.title = window_title(backend_.settings)}, all_),
      port_(backend_.ui) {
    title_.set_visible(backend_.has_own_title);
    window_.on_close({this, &callers_window_t::ask_close});
    tabs_.on_select({this, &callers_window_t::show_seen});
    window_.on_seen([this](bool is_seen) {
        is_seen_ = is_seen;
        show_seen();
    });
    port_.open();
    // A login screen asks for the password where this window stands. Viewers can't put it away themselves.
    if (backend_.has_own_title)
        backend_.injector.on_refused_click([this] { port_.post({this, &callers_window_t::minimize}); });
}

callers_window_t::~callers_window_t() {
    backend_.injector.on_refused_click({});
    port_.close();
    tabs_.on_select({}); // while the pages go
}

caller_page_t* callers_window_t::find(const accept_session_t& session) const {
    const auto found =
        std::ranges::find_if(pages_, [&](const auto& page) { return page->session() == &session; });
    return found == pages_.end() ? nullptr : found->get();
}

void callers_window_t::add_session(accept_session_t& session) {
    const local::person_t viewer = session.status().viewer;
    const widget_t* const in_front = tabs_.selected();
    // Who calls again gets his page back. Only the relay knows that he is the same.
    const auto old = std::ranges::find_if(pages_, [&](const auto& page) {
        const local::person_t& before = page->status().viewer;
        return !page->session() && viewer.is_verified && before.is_verified && before.id == viewer.id;
    });
    caller_page_t* page = old == pages_.end() ? nullptr : old->get();
    if (page) {
        page->begin(session);
    } else {
        const auto is_old = [](const auto& other) { return !other->session(); };
        if (std::ranges::count_if(pages_, is_old) >= most_old_pages)
            close_page(**std::ranges::find_if(pages_, is_old));
        pages_.push_back(std::make_unique<caller_page_t>(
            session,
            backend_.settings,
            caller_page_t::owner_t{.close = {this, &callers_window_t::close_page},
                                   .accepted = {this, &callers_window_t::on_accepted},
                                   .told = {this, &callers_window_t::call_user}}));
        page = pages_.back().get();
        tabs_.add(*page, {.close_asked = [this, page] {
            if (!has_news())
                ask_close_page(*page);
        }});
    }
    show_titles();
    next_ = in_front == page ? nullptr : page;
    turn_to_next();
    content_.close_dialog(); // it would hide him, and its question was about the others
    window_.show_aside();
    window_.ask_for_attention();
}

// Whoever writes to another caller ends his sentence first.
void callers_window_t::turn_to_next() {
    constexpr uint32_t next_look_ms = 200;
    turn_.stop();
    const widget_t* const in_front = tabs_.selected();
    if (next_ && in_front && in_front != next_ && is_writing(*in_front))
        return turn_.start(next_look_ms);
    if (caller_page_t* const next = std::exchange(next_, nullptr)) {
        tabs_.select(*next);
        next->come_forward();
    }
}

void callers_window_t::update_session(accept_session_t& session) {
    caller_page_t* const page = find(session);
    if (!page)
        return;
    page->update();
    show_titles();
}

void callers_window_t::remove_session(accept_session_t& session, result_t reason) {
    caller_page_t* const page = find(session);
    if (!page)
        return;
    page->end(reason);
    show_titles();
    if (reason == tramix_switched_sides) { // he is seen now: that goes on in a window of its own
        content_.close_dialog();           // which may ask about him
        return close_page(*page);
    }
    window_.ask_for_attention(); // it is an icon since he was let in
}

void callers_window_t::close_page(const caller_page_t& page) {
    const auto found = std::ranges::find(pages_, &page, &std::unique_ptr<caller_page_t>::get);
    if (found == pages_.end())
        return;
    const std::unique_ptr<caller_page_t> closed = std::move(*found); // until its session has heard of it
    pages_.erase(found);
    if (next_ == closed.get())
        next_ = nullptr;
    const bool was_shown = tabs_.selected() == closed.get();
    tabs_.close(*closed);
    for (const auto& next : pages_) {
        if (was_shown && tabs_.selected() == next.get())
            next->come_forward();
    }
    show_titles();
    if (closed->session())
        closed->session()->end(closed->status().state == state_t::asking ? tramix_rejected
                                                                         : tramix_user_close);
    if (pages_.empty()) {
        window_.hide();
        backend_.end_if_unused();
    }
}

void callers_window_t::ask_close_page(const caller_page_t& page) {
    if (!page.is_written_in())
        return close_page(page);
    content_.show_dialog(unsaved_dialog([this, &page] {
        content_.close_dialog();
        close_page(page);
    }));
}

// Something that the user may not have seen yet. Tabs have moved for a newcomer, and who closes the window
// means the others.
bool callers_window_t::has_news() const {
    return std::ranges::any_of(pages_, [](const auto& page) { return page->is_shielded(); });
}

void callers_window_t::ask_close() {
    if (has_news())
        return;
    const bool is_used = std::ranges::any_of(pages_, [](const auto& page) {
        return page->status().state == state_t::running || page->status().state == state_t::admitting;
    });
    if (!is_used)
        return end_all();
    string_t question = tr("kl.accept.confirm_close.msg");
    if (std::ranges::any_of(pages_, [](const auto& page) { return page->is_written_in(); }))
        question += "\n\n" + tr("kl.dlg.unsaved.msg");
    content_.show_dialog(confirm_dialog({.drawing = {"monitor_unplugged", 48, alert_red},
                                         .title = tr("kl.accept.confirm_close.title"),
                                         .width = 300},
                                        question,
                                        {this, &callers_window_t::end_all}));
}

void callers_window_t::end_all() {
    content_.close_dialog();
    window_.hide();
    backend_.end_sessions();
}

// The user turns to his own work again, unless somebody else still waits for him.
void callers_window_t::on_accepted() {
    const auto waiting = std::ranges::find_if(
        pages_, [](const auto& page) { return page->session() && page->status().state == state_t::asking; });
    if (waiting == pages_.end())
        return minimize();
    tabs_.select(**waiting);
    (*waiting)->come_forward();
}

// For as long as somebody waits for an answer. Many window managers put who doesn't take the keyboard below
// the window that has it, and let nobody raise him. Later, whoever works here from afar needs the place.
void callers_window_t::keep_in_front() {
    const auto has = [&](state_t state) {
        return std::ranges::any_of(pages_, [&](const auto& page) { return page->status().state == state; });
    };
    const bool is_asked = has(state_t::asking);
    if (std::exchange(is_kept_in_front_, is_asked) == is_asked)
        return;
    window_.set_above(is_asked);
    window_.set_sticky(is_asked); // it may have been left open on another workspace
    if (!is_asked && !has(state_t::admitting) && !has(state_t::running) && is_seen_ && !pages_.empty())
        window_.show_aside(); // or the word that the caller has gone would lie behind other windows now
}

// Ten callers still fit on the screen, and one sees who has gone. A whole class does without the crosses:
// each page has a button for that, too.
void callers_window_t::show_titles() {
    keep_in_front();
    constexpr uint32_t most_letters = 40; // in all tabs
    constexpr size_t most_crosses = 10;
    for (const auto& page : pages_) {
        const bool has_gone = page->status().state == state_t::closed;
        tabs_.set_title(*page, page->tab_title(most_letters / static_cast<uint32_t>(pages_.size())));
        tabs_.set_drawing(*page, has_gone ? drawing_t{"offline", 14, alert_red} : drawing_t());
        tabs_.show_cross(*page, pages_.size() <= most_crosses);
    }
}

// Without a window manager there is no icon that could.
void callers_window_t::call_user(bool comes_to_top) {
    if (comes_to_top || backend_.has_own_title)
        window_.show_aside();
    if (!window_.has_focus())
        window_.ask_for_attention();
    show_seen();
}

void callers_window_t::show_seen() {
    for (const auto& page : pages_)
        page->set_seen(is_seen_ && tabs_.selected() == page.get());
    show_titles(); // a mark goes with that
}

void callers_window_t::minimize() {
    backend_.has_own_title ? window_.hide() : window_.minimize();
}

} // namespace app
