#include "ui/main/alias_page.h"

#include "base/net/host.h"
#include "base/text/ascii.h"
#include "config/failure_text.h"
#include "config/program_texts.h"
#include "ui/main/end_reasons.h"
#include "ui/main/groups.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr uint32_t pause_ms = 500; // after the last letter
constexpr color_t error_red = rgb(236, 28, 36);
constexpr extent_t button_size = {120, 30};

string_t whole(const string_t& name) {
    const string_t suffix = alias_suffix();
    return name.ends_with(suffix) ? name : name + suffix;
}

string_t own_alias(const config_store_t& settings) {
    return alias_is_full(settings) ? settings.read_text("kl.vorlix.alias") : string_t();
}

// How others call this computer by default: by the name that its users know.
string_t suggested_alias() {
    const string_t identity = host_identity();
    const string_t name = identity.substr(0, identity.find("@"));
    return char_view_t(alias_trouble(name)).empty() ? name : string_t();
}

string_t with_alias(const char* text, const string_t& alias) {
    return string_format(runtime_format(tr(text)), alias);
}

bool is_lost(result_t result) { // the question, or its answer
    return result == result_relay_offline || result == result_timeout || result == result_closed;
}

string_t failure_text(result_t result, own_trouble_t trouble) {
    if (result == vorlix_conflict)
        return tr("kl.alias.taken");
    if (is_lost(result))
        return tr("kl.alias.offline");
    if (result == result_disabled)
        return tr("kl.cfg.locked");
    const char* const name = find_end_reason(result, trouble).name;
    return name ? tr(string_format("kl.dlg.closed.%s.message", name))
                : app::failure_text(translations(), result);
}

} // namespace

alias_page_t::alias_page_t(page_frame_t& frame)
    : page_t(tr("kl.alias.title"), {"contact"}), application_(frame.application()),
      addresses_(frame.computers().addresses),
      status_("", {.font = "DejaVu Sans 12", .color = white, .is_bold = true, .wraps = true}),
      status_area_({.border = 5, .size = {-1, 30}}, grow(status_)), name_({}, {this, &alias_page_t::choose}),
      choose_(tr("kl.alias.claim_alias"), {this, &alias_page_t::choose}, filled(accept_green, button_size)),
      service_(application_.service(), application_.surroundings().ui),
      observer_(application_.surroundings().settings, string_array_t{"kl.vorlix.alias"}, [this] {
          service_.post({this, &alias_page_t::show});
      }) {
    string_t menu = tr("kl.connect.share.myid");
    for (const char_view_t end : {":", "：", " ", "\u00a0", "\u202f"}) { // French has a blank before it
        if (menu.ends_with(end))
            menu = menu.view().substr(0, menu.length() - end.size());
    }
    const string_t first = tr("kl.inst.alias.description2");
    content_.add(grow(centered(column(
        {.spacing = 5, .border = 20, .size = {600, -1}},
        row({.spacing = 15},
            image({"contact", 96, strong_blue}),
            centered(label(tr("kl.alias.title"), heading))),
        gap({0, 5}),
        label((first.is_empty() ? first : first + " ") + with_alias("kl.inst.alias.description3", menu),
              small_text),
        status_area_,
        row({.spacing = 5},
            centered(label(tr("kl.alias.alias_hint"))),
            grow(name_),
            centered(choose_),
            centered(button(tr("kl.about.close"),
                            [this, &frame] {
                                const auto close = [&frame] { frame.close_page(main_page_kind_t::alias); };
                                if (may_close(close))
                                    close();
                            },
                            {.size = button_size})))))));

    add(grow(dialogs_));

    name_.set_text(suggested_alias());
    name_.on_change([this] {
        is_typed_ = !name_.text().is_empty();
        on_typed();
    });
    service_.hear<ipc::alias_chosen_t>([this](const auto& answer) {
        given_ = answer->alias;
        on_chosen(answer->result);
    });
    service_.on_service([this] { on_chosen(result_closed); }); // another one, which knows nothing of a wish
    refresh();
    on_typed();
}

// What the relay says when it is back counts, whatever was known before.
void alias_page_t::refresh() {
    const ref_ptr<ipc::network_state_t> network = application_.network();
    const bool was_online =
        std::exchange(is_online_, network && network->relay.state == vorlix::relay_state_t::connected);
    offline_ = network ? network->relay.reason() : result_t(result_relay_offline);
    if (is_online_ && !was_online)
        on_typed();
    else
        show();
}

void alias_page_t::on_typed() {
    question_.reset();
    is_free_ = false;
    const string_t name = name_.text();
    const char* const trouble = alias_trouble(name);
    trouble_ = *trouble ? tr(trouble) : string_t();
    if (*trouble || name.is_empty())
        pause_.stop();
    else
        pause_.start(pause_ms);
    show();
}

bool alias_page_t::may_close(const callable_t<void()>& then) {
    if (is_typed_)
        dialogs_.show_dialog(unsaved_dialog(then));
    return !is_typed_;
}

void alias_page_t::look_up() {
    pause_.stop();
    if (is_online_)
        question_ = addresses_.look_up(whole(name_.text()), {this, &alias_page_t::on_looked_up});
}

void alias_page_t::on_looked_up(result_t result, const vorlix::connect_target_t& who) {
    const bool is_known = result.is_success() && who.id != 0;
    is_free_ = result.is_success() ? !is_known : result == vorlix_invalid_alias || result == vorlix_not_found;
    if (is_known)
        trouble_ = tr("kl.alias.taken");
    else if (!is_free_)
        trouble_ = failure_text(result, find_own_trouble(application_));
    show();
}

void alias_page_t::choose() {
    if (!choose_.is_enabled())
        return;
    ipc::choose_alias_t wish;
    wish.alias = wanted_ = whole(name_.text());
    is_waiting_ = true;
    is_free_ = false;
    show();
    service_.send(wish);
}

void alias_page_t::on_chosen(result_t result) {
    if (!std::exchange(is_waiting_, false))
        return;
    if (!result.is_success())
        trouble_ = failure_text(result, find_own_trouble(application_));
    show();
    if (name_.is_enabled())
        name_.grab_focus();
}

void alias_page_t::show() {
    const string_t stored = own_alias(application_.surroundings().settings);
    const string_t own = stored.is_empty() ? given_ : stored;
    const bool is_own = !own.is_empty();
    is_typed_ = is_typed_ && !is_own;
    name_.set_enabled(!is_own && !is_waiting_);
    choose_.set_enabled(!is_own && !is_waiting_ && is_online_ && is_free_);
    if (is_own && ascii_to_lower(own) == ascii_to_lower(wanted_))
        say(with_alias("kl.alias.registered", own), accept_green);
    else if (is_own)
        say(with_alias("kl.alias.already_registered", own), error_red);
    else if (!is_online_)
        say(failure_text(offline_, own_trouble_t::none), error_red);
    else
        say(is_waiting_ ? string_t() : trouble_, error_red);
}

void alias_page_t::say(const string_t& text, color_t color) {
    status_.set_text(text);
    status_area_.set_panel({.background = text.is_empty() ? color_t() : color});
}

} // namespace app
