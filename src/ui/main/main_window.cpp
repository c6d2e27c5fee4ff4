#include "ui/main/main_window.h"

#include <algorithm>

#include "base/text/views.h"
#include "tunnels/tun_device.h"
#include "ui/main/general_menu.h"

namespace app {

namespace {

constexpr extent_t first_size = {1200, 800};

string_t window_title(config_store_t& settings) {
    return setting_t<string_t>(settings, layer_id_t::user, "kl.ui.window_title").get();
}

drawing_t network_drawing(const application_t& application) {
    using enum vorlix::relay_state_t;
    const ref_ptr<ipc::network_state_t> state = application.network();
    const auto relay = application.is_service_missing() ? failed : state ? state->relay.state : connecting;
    return relay == connecting  ? drawing_t{"hourglass", 20, warning_amber}
           : relay == connected ? drawing_t{"online", 20, accept_green}
                                : drawing_t{"offline", 20, alert_red};
}

} // namespace

main_window_t::main_window_t(application_t& application, bool is_asked_for)
    : application_(application), computers_(application.service(), application.surroundings().settings,
                                            translations(), application.surroundings().ui),
      may_connect_(application.surroundings().settings, layer_id_t::none, "kl.features.connect"),
      first_page_(application, {this, &main_window_t::call_typed}),
      bar_address_({.hint = tr("kl.main_bar.enter_address"), .font = "DejaVu Sans 12", .size = {400, -1}},
                   {this, &main_window_t::call_typed}),
      connect_(tool("arrow_right"), {this, &main_window_t::call_typed}),
      vpn_(tool("vpn"), {this, &main_window_t::call_vpn}),
      general_("list", tr("kl.menu.tooltip"), general_items(*this), [](bool) {}),
      window_({.title = window_title(application.surroundings().settings), .size = first_size}, tabs_) {
    connect_.set_tooltip(tr("kl.abook.item.menu.connect"));
    bar_address_.add(status_);
    bar_address_.on_change([this] { take_address(bar_address_); });
    first_page_.address().on_change([this] { take_address(first_page_.address()); });

    tabs_.toolbar().add(grow(row({.spacing = 5},
                                 centered(network_),
                                 bar_address_,
                                 centered(connect_),
                                 centered(vpn_),
                                 tools_,
                                 centered(page_title_),
                                 grow(page_tools_))));
    tabs_.strip_end().add(centered(general_), gap({5, 0}));
    tabs_.on_logo([this] { application_.open_window({}); }, tr("kl.menu.new_session"));
    tabs_.add(first_shield_, {.title = tr("kl.menu.new_session"), .can_be_closed = false});
    tabs_.on_select({this, &main_window_t::on_select});
    window_.on_close([this] { application_.end(); });
    window_.on_focus([this](bool has_it) {
        if (has_it)
            first_page_.refresh();
        if (session_)
            session_->on_window_focus(has_it);
    });
    on_select();
    if (is_asked_for) {
        window_.show();
    } else {
        window_.show_aside();
        window_.ask_for_attention();
    }
    first_page_.address().grab_focus();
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
    const bool can_vpn = application_.has_root_service() && tun_device_t::is_available();
    vpn_.set_enabled(can_vpn);
    vpn_.set_tooltip(tr(can_vpn ? "kl.abook.item.menu.vpn" : "kl.vpn.linux.hint"));
}

// --- The address

void main_window_t::take_address(const entry_t& from) {
    set_address(from.text());
}

void main_window_t::set_address(const string_t& address) {
    if (address == address_)
        return;
    address_ = address;
    for (entry_t* const field : {&bar_address_, &first_page_.address()}) {
        if (field->text() != address_)
            field->set_text(address_);
    }
    bar_address_.set_frame_color(frame_grey);
}

void main_window_t::call_typed() {
    const typed_address_t typed(address_);
    if (typed.text.is_empty() || !may_connect_.get())
        return;
    if (!session_ || session_->is_over()) {
        session_t::call_t next{.address = address_, .password = {}};
        return call(std::move(next));
    }
    if (view_trim(address_) == called_)
        return;
    if (!typed.endpoint.is_set()) // a new window could only say the same
        return bar_address_.set_frame_color(alert_red);
    application_.open_window(address_);
    set_address(called_);
}

// To reach the other computer, and not to see it.
void main_window_t::call_vpn() {
    constexpr auto channels = static_cast<uint32_t>(peer::session_channel_bit_t::chat) |
                              static_cast<uint32_t>(peer::session_channel_bit_t::tcp_tunnel) |
                              static_cast<uint32_t>(peer::session_channel_bit_t::vpn);
    if (!typed_address_t(address_).text.is_empty() && may_connect_.get())
        call({.address = address_, .password = {}, .channel_mask = channels});
}

// --- The session

void main_window_t::call(session_t::call_t call, bool ends_with_session) {
    ends_with_session_ = ends_with_session;
    set_address(view_trim(call.address));
    called_ = title_ = address_;
    session_.reset();
    show_session_page(std::make_unique<session_page_t>(application_, *this, std::move(call)));
}

void main_window_t::show_session(link_end_t link) {
    ends_with_session_ = true; // nobody has asked for the window itself
    session_.reset();
    show_session_page(std::make_unique<session_page_t>(application_, *this, std::move(link)));
}

void main_window_t::show_session_page(std::unique_ptr<session_page_t> page) {
    session_ = std::move(page);
    session_->on_window_focus(window_.has_focus());
    tabs_.add(*session_, {.title = title_, .drawing = {"monitor"}, .close_asked = [this] {
                              if (session_->may_leave())
                                  leave();
                          }});
    tabs_.select(*session_);
    if (tabs_.has(first_shield_))
        tabs_.close(first_shield_);
    on_select();
}

void main_window_t::set_title(const string_t& title) {
    title_ = title;
    if (session_) // else its page is just being made
        tabs_.set_title(*session_, title);
}

void main_window_t::set_full_screen(bool on) {
    is_full_screen_ = on;
    window_.set_full_screen(on);
    tabs_.show_header(!on);
}

void main_window_t::leave() {
    if (!session_)
        return;
    if (ends_with_session_)
        return application_.end();
    set_full_screen(false);
    tabs_.add(first_shield_, {.title = tr("kl.menu.new_session"), .can_be_closed = false});
    tabs_.select(first_shield_);
    session_.reset();
    status_.clear();
    tools_.clear();
    on_select();
    if (is_asked_for())
        first_page_.address().grab_focus();
    else // whoever still writes to the other computer calls it by his next Return
        first_shield_.raise({&first_page_.address(), &entry_t::grab_focus});
    if (when_free_)
        when_free_();
}

// --- The other pages

void main_window_t::show_page(main_page_kind_t kind, uint32_t section) {
    if (kind == main_page_kind_t::new_session && tabs_.has(first_shield_))
        tabs_.select(first_shield_);
    const auto [known, is_new] = pages_.try_emplace(kind);
    if (is_new)
        known->second = make_page(kind, *this);
    if (!known->second) {
        pages_.erase(known);
        return;
    }
    page_t& page = *known->second;
    if (is_new) {
        tabs_.add(page, {.title = page.title, .drawing = page.drawing, .close_asked = [this, kind, &page] {
                             if (page.may_close())
                                 close_page(kind);
                         }});
    }
    page.show_section(section);
    tabs_.select(page);
    if (is_full_screen_)
        set_full_screen(false);
}

void main_window_t::close_page(main_page_kind_t kind) {
    const auto closed = pages_.extract(kind);
    if (!closed)
        return;
    tabs_.close(*closed.mapped());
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
    bar_address_.set_visible(!page && may_connect_.get());
    connect_.set_visible(!page && !session_ && may_connect_.get());
    vpn_.set_visible(connect_.is_visible() &&
                     application_.surroundings().settings.read_bool("kl.features.vpn").value_or(false));
    tools_.set_visible(!page);
    page_title_.set_text(page ? page->title : string_t());
    page_title_.set_visible(page && !toolbar);
    page_tools_.clear();
    if (toolbar)
        page_tools_.add(grow(*toolbar));
    refresh();
    if (page)
        page->on_shown();
}

void main_window_t::call(const string_t& address) {
    set_address(address);
    call_typed();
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
