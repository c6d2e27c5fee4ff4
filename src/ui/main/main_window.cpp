#include "ui/main/main_window.h"

#include <algorithm>

#include "base/system/version.h"
#include "base/text/views.h"
#include "config/program_texts.h"
#include "ui/main/general_menu.h"
#include "ui/toolkit/elastic_row.h"
#include "ui/toolkit/shortcuts.h"

namespace app {

namespace {

constexpr extent_t first_size = {1200, 800};
constexpr int32_t bar_height = 38; // with the address field or a title

drawing_t network_drawing(const application_t& application) {
    using enum vorlix::relay_state_t;
    const ref_ptr<ipc::network_state_t> state = application.network();
    const auto relay = application.is_service_missing() ? failed : state ? state->relay.state : connecting;
    return relay == connecting  ? drawing_t{"hourglass", 20, warning_amber}
           : relay == connected ? drawing_t{"online", 20, accept_green}
                                : drawing_t{"offline", 20, alert_red};
}

icon_button_style_t star_style(bool is_favorite) {
    return {.drawing = is_favorite ? drawing_t{"star_filled", 16, warning_amber} : drawing_t{"star"},
            .border = 2};
}

} // namespace

main_window_t::main_window_t(application_t& application, bool is_asked_for)
    : application_(application), computers_(application.service(), application.surroundings().settings,
                                            translations(), application.surroundings().ui),
      may_connect_(application.surroundings().settings, layer_id_t::none, "kl.features.connect"),
      contacts_(application.surroundings().settings, application.surroundings().ui,
                [this] {
                    first_page_.show_contacts();
                    show_star();
                }),
      first_page_(*this, contacts_, {this, &main_window_t::call_typed}, {this, &main_window_t::call_for},
                  {this, &main_window_t::show_selected}),
      bar_address_({.hint = tr("kl.main_bar.enter_address"), .font = "DejaVu Sans 12"}),
      star_(star_style(false), {this, &main_window_t::turn_star}),
      address_(*this, contacts_, suggestion_dialogs_,
               {.call = {this, &main_window_t::call_typed},
                .call_other = [this](const string_t& address) { call(address, screen_call); },
                .close_session = {this, &main_window_t::close_session},
                .has_session = [this] { return session_ != nullptr; }}),
      connect_(tool("arrow_right"), {this, &main_window_t::call_typed}),
      more_calls_(application, call_buttons_t::place_t::bar, {this, &main_window_t::call_for}),
      history_(tool("recordings"), [this] { show_page(main_page_kind_t::recordings); }),
      book_(tool("book"), [this] { show_page(main_page_kind_t::address_book); }),
      general_("list", tr("kl.menu.tooltip"), general_items(*this), [](bool) {}),
      window_({.title = window_title(application.surroundings().settings), .size = first_size},
              std::make_unique<shortcut_area_t>(
                  tabs_, std::vector<shortcut_t>{{"<Control>w", {this, &main_window_t::close_shown}}})) {
    connect_.set_tooltip(tr("kl.abook.item.menu.connect"));
    history_.set_tooltip(tr("kl.menu.history"));
    book_.set_tooltip(tr("kl.menu.address_book"));
    book_.set_visible(offers_address_book(*this));
    bar_address_.add(star_);
    bar_address_.add(status_);
    address_.add(bar_address_, bar_address_);
    address_.add(first_page_.connect_group().address(), first_page_.connect_group());

    // In a narrow window, the address leaves room for the tools of a session.
    tabs_.toolbar().add(
        grow(std::make_unique<elastic_row_t>(layout_t{.spacing = 5, .size = {-1, bar_height}},
                                             std::vector<elastic_row_t::elastic_t>{{bar_address_, 150, 400}},
                                             centered(network_),
                                             bar_address_,
                                             centered(connect_),
                                             centered(more_calls_),
                                             tools_,
                                             centered(page_drawing_),
                                             grow(page_title_),
                                             grow(page_tools_))));
    tabs_.strip_end().add(centered(history_), centered(book_), centered(general_), gap({5, 0}));
    tabs_.on_logo([this] { application_.open_window({}); }, tr("kl.menu.new_session"));
    tabs_.add(first_shield_, {.title = tr("kl.menu.new_session"), .can_be_closed = false});
    tabs_.on_select({this, &main_window_t::on_select});
    window_.on_close({this, &main_window_t::close_window});
    window_.on_full_screen_end([this] {
        if (is_full_screen_)
            set_full_screen(false);
    });
    window_.on_focus([this](bool has_it) {
        if (has_it)
            first_page_.refresh();
        if (session_)
            session_->on_window_focus(has_it);
    });
    window_.on_host_key([this] {
        if (session_)
            session_->on_host_key();
    });
    on_select();
    if (is_asked_for) {
        window_.show();
    } else {
        window_.show_aside();
        window_.ask_for_attention();
    }
    first_page_.show_contacts(); // while the window manager finds a place for the window
    first_page_.connect_group().address().grab_focus();
}

main_window_t::~main_window_t() {
    session_.reset();
}

void main_window_t::refresh() {
    first_page_.refresh();
    const config_store_t& settings = application_.surroundings().settings;
    network_.set_visible(names_relay(settings) && (!session_ || shown_page()));
    network_.set(network_drawing(application_));
    network_.set_tooltip(find_own_address(application_).help);
    more_calls_.refresh();
    for (const auto& [kind, page] : pages_)
        page->refresh();
}

void main_window_t::greet() {
    config_store_t& settings = application_.surroundings().settings;
    setting_t<string_t> greeted(settings, layer_id_t::user, "kl.ui.install.new_update");
    const string_t current = program_version().to_string();
    if (greeted.get() == current)
        return show_own_page();
    show_page(main_page_kind_t::welcome);
    greeted.set(current);
}

// With which the user wants to begin.
void main_window_t::show_own_page() {
    const config_store_t& settings = application_.surroundings().settings;
    if (offers_address_book(*this) && settings.is_on("kl.ui.abook_on_startup"))
        show_page(main_page_kind_t::address_book);
}

// --- The address

void main_window_t::call_typed() {
    const string_t address = address_.take();
    const typed_address_t typed(address);
    if (typed.text.is_empty() || !may_connect_.get() || is_own(typed))
        return;
    if (!session_ || session_->is_over())
        return call_next(address, screen_call);
    const bool is_seen = called_for_ == screen_call && typed.text == typed_address_t(called_).text;
    if (is_seen) // behind this page, unless that is its own
        return shown_page() ? tabs_.select(*session_) : void();
    if (!typed.endpoint.is_set()) // a new window could only say the same
        return bar_address_.set_frame_color(alert_red);
    application_.open_window(address);
    address_.set_text(called_);
}

void main_window_t::call_for(uint32_t channels) {
    const string_t address = address_.take();
    const typed_address_t typed(address);
    if (!typed.text.is_empty() && may_connect_.get() && !is_own(typed))
        call_next(address, channels);
}

void main_window_t::call_next(const string_t& address, uint32_t channels) {
    const auto begin = [this, address, channels] {
        call({.address = address, .password = {}, .channel_mask = channels});
    };
    if (session_ && !session_->may_close(begin)) // he may still be writing in the last one
        return tabs_.select(*session_);
    begin();
}

// Else he would be asked whether he lets himself in.
bool main_window_t::is_own(const typed_address_t& typed) {
    const bool is_it = is_own_address(application_, typed);
    if (is_it)
        suggestion_dialogs_.show_dialog(
            message_dialog({.drawing = {"information", 48, strong_blue}}, tr("kl.connect.own_address")));
    return is_it;
}

// "Connect" is for him, too, and not for whom the field named before.
void main_window_t::show_selected(const string_t& address) {
    address_.take(); // or what an input method still holds would come into the new one
    address_.set_text(address);
}

dialog_host_t& main_window_t::suggestion_dialogs_t::host() const {
    return window_.session_ ? window_.session_->dialogs() : window_.first_page_.dialogs();
}

void main_window_t::suggestion_dialogs_t::show_dialog(std::unique_ptr<dialog_t> dialog) {
    if (window_.session_ && has_dialog()) // which wants an answer first
        return;
    if (window_.session_)
        window_.tabs_.select(*window_.session_);
    else
        window_.tabs_.select(window_.first_shield_);
    host().show_dialog(std::move(dialog));
}

// --- The session

void main_window_t::call(session_t::call_t call, bool ends_with_session) {
    ends_with_session_ = ends_with_session;
    called_for_ = call.channel_mask;
    forget_called();
    remove_session();
    show_session_page(std::make_unique<session_page_t>(application_, *this, std::move(call)));
}

void main_window_t::show_session(link_end_t link) {
    ends_with_session_ = true; // nobody has asked for the window itself
    forget_called();
    remove_session();
    show_session_page(std::make_unique<session_page_t>(application_, *this, std::move(link)));
}

void main_window_t::show_session_page(std::unique_ptr<session_page_t> page) {
    const page_t* const from = shown_page();
    comes_from_book_ = from && from == find_page(main_page_kind_t::address_book);
    session_ = std::move(page);
    session_->on_window_focus(window_.has_focus());
    tabs_.add(
        *session_,
        {.title = title_, .drawing = {"monitor"}, .close_asked = {this, &main_window_t::close_session}});
    tabs_.select(*session_);
    if (tabs_.has(first_shield_))
        tabs_.close(first_shield_);
    on_select();
}

void main_window_t::remove_session() {
    session_.reset();
    status_.clear(); // of what has held its pieces there, too
    tools_.clear();
}

void main_window_t::forget_called() {
    called_ = {};
    address_.set_text({});
}

void main_window_t::show_computer(const string_t& address, const string_t& title) {
    title_ = title;
    if (session_) // else its page is just being made
        tabs_.set_title(*session_, title);
    if (address == called_)
        return;
    called_ = address;
    if (!address_.is_being_typed())
        address_.set_text(called_);
    show_star();
}

void main_window_t::set_full_screen(bool on) {
    is_full_screen_ = on;
    window_.set_full_screen(on);
    tabs_.header().set_visible(!on);
}

void main_window_t::close_session() {
    if (!session_)
        return;
    if (session_->may_leave())
        leave();
    else
        tabs_.select(*session_); // the question may stand behind another page
}

void main_window_t::leave() {
    if (!session_)
        return;
    if (ends_with_session_ && !has_dialog()) // on another page, in which the user may be writing
        return application_.end();
    set_full_screen(false);
    tabs_.add(first_shield_, {.title = tr("kl.menu.new_session"), .can_be_closed = false});
    const bool stays = is_in_form();
    const page_t* const book = comes_from_book_ ? find_page(main_page_kind_t::address_book) : nullptr;
    const bool goes_back = book && is_asked_for();
    if (!stays)
        tabs_.select(goes_back ? static_cast<const widget_t&>(*book) : first_shield_);
    remove_session();
    if (!stays) {
        on_select();
        entry_t& address = first_page_.connect_group().address();
        if (!is_asked_for()) // whoever still writes to the other computer calls it by his next Return
            first_shield_.raise({&address, &entry_t::grab_focus});
        else if (!goes_back)
            address.grab_focus();
    }
    if (when_free_)
        when_free_();
}

// --- The other pages

void main_window_t::show_page(main_page_kind_t kind, uint32_t section) {
    auto shown = pages_.find(kind);
    if (shown == pages_.end()) {
        shown = pages_.emplace(kind, make_page(kind, *this)).first;
        page_t& made = *shown->second;
        made.heading_changed = {this, &main_window_t::show_heading};
        tabs_.add(made, {.title = made.title, .drawing = made.drawing, .close_asked = [this, kind] {
                             ask_close(kind);
                         }});
    }
    page_t& page = *shown->second;
    tabs_.select(page);
    page.show_section(section); // which may show a dialog
    if (is_full_screen_)
        set_full_screen(false);
}

void main_window_t::close_page(main_page_kind_t kind) {
    const auto closed = pages_.extract(kind);
    if (!closed)
        return;
    const bool was_seen = tabs_.selected() == closed.mapped().get();
    tabs_.close(*closed.mapped());
    if (kind == main_page_kind_t::welcome && was_seen && !session_)
        show_own_page();
    if (was_seen && !session_ && !shown_page())
        first_page_.connect_group().address().grab_focus();
}

// The other computer gets this key as long as its screen has the keyboard.
void main_window_t::close_shown() {
    const auto shown = std::ranges::find_if(
        pages_, [&](const auto& entry) { return entry.second.get() == tabs_.selected(); });
    if (shown == pages_.end())
        close_session();
    else
        ask_close(shown->first);
}

void main_window_t::ask_close(main_page_kind_t kind) {
    window_.drop_focus();
    page_t& page = *find_page(kind);
    if (page.may_close([this, kind] { close_page(kind); }))
        close_page(kind);
    else
        tabs_.select(page);
}

void main_window_t::close_window() {
    window_.drop_focus();
    for (const auto& [kind, page] : pages_) {
        const auto go_on = [this, its_kind = kind] {
            close_page(its_kind);
            close_window();
        };
        if (!page->may_close(go_on))
            return tabs_.select(*page);
    }
    // The first page is back after the session, with what he has written there.
    if (session_ &&
        (!first_page_.dialogs().may_close({this, &main_window_t::close_window}, &session_->dialogs()) ||
         !session_->may_close({&application_, &application_t::end})))
        return tabs_.select(*session_);
    if (!session_ && !first_page_.dialogs().may_close({&application_, &application_t::end}))
        return tabs_.select(first_shield_);
    application_.end();
}

bool main_window_t::has_dialog() {
    return first_page_.has_dialog() ||
           std::ranges::any_of(pages_, [](const auto& entry) { return entry.second->has_dialog(); });
}

bool main_window_t::is_in_form() const {
    const page_t* const page = shown_page();
    return page && page->has_dialog();
}

page_t* main_window_t::find_page(main_page_kind_t kind) const {
    const auto found = pages_.find(kind);
    return found == pages_.end() ? nullptr : found->second.get();
}

page_t* main_window_t::shown_page() const {
    const auto found = std::ranges::find_if(
        pages_, [&](const auto& entry) { return entry.second.get() == tabs_.selected(); });
    return found == pages_.end() ? nullptr : found->second.get();
}

// The bar is for the page below it.
void main_window_t::on_select() {
    page_t* const page = shown_page();
    widget_t* const toolbar = page ? page->toolbar() : nullptr;
    // Who starts the program for the first time, and types an address, gets through.
    const bool is_welcome = page && page == find_page(main_page_kind_t::welcome);
    const bool has_address = (!page || is_welcome) && may_connect_.get();
    bar_address_.set_visible(has_address);
    connect_.set_visible(has_address && (!session_ || is_welcome));
    more_calls_.set_visible(connect_.is_visible() && !session_);
    tools_.set_visible(!page);
    show_heading();
    page_drawing_.set_visible(page && !toolbar && !has_address);
    page_title_.set_visible(page_drawing_.is_visible());
    page_tools_.clear();
    page_tools_.set_visible(toolbar);
    if (toolbar)
        page_tools_.add(grow(*toolbar));
    refresh();
    show_star();
    if (is_welcome)
        bar_address_.grab_focus();
    else if (page)
        page->on_shown();
    else if (session_) {
        session_->on_window_focus(window_.has_focus());
        session_->on_shown();
    }
}

void main_window_t::show_heading() {
    if (const page_t* const page = shown_page()) {
        page_drawing_.set({page->drawing.name, 20});
        page_title_.set_text(page->header_title());
    }
}

// --- The star: whether the session's computer is a favourite

void main_window_t::show_star() {
    const bool has_star = session_ && !shown_page() && !called_.is_empty() && contacts_.has_favorites();
    star_.set_visible(has_star);
    if (!has_star)
        return;
    const bool is_favorite = contacts_.is_favorite(contacts_.item_of(typed_address_t(called_).text));
    star_.set_style(star_style(is_favorite));
    star_.set_tooltip(
        tr(is_favorite ? "kl.abook.item.menu.favorite.remove" : "kl.abook.item.menu.favorite.add"));
}

void main_window_t::turn_star() {
    const roster_item_t item = contacts_.item_of(typed_address_t(called_).text);
    contacts_.set_favorite({item}, !contacts_.is_favorite(item));
}

// ---

void main_window_t::call(const string_t& address, uint32_t channels) {
    address_.take(); // or what an input method still holds of the old text would come into the new one
    const bool is_busy = session_ && !session_->is_over();
    if (is_busy && channels != screen_call) {
        application_.open_window(address, channels);
        return address_.set_text(called_); // whatever was typed to find that one
    }
    address_.set_text(address);
    if (channels == screen_call)
        call_typed();
    else
        call_for(channels);
}

void main_window_t::play(const string_t& recording) {
    if (!session_)
        call(session_t::call_t{.address = {}, .password = {}, .recording = recording});
}

void main_window_t::when_free(callable_t<void()> call) {
    if (session_)
        when_free_ = std::move(call);
    else
        call();
}

} // namespace app
