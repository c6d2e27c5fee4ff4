#include "ui/messages/message_tile.h"

#include <algorithm>

#include "base/text/utf8.h"
#include "desktop/open.h"
#include "ui/toolkit/window.h"

namespace app {

namespace {

constexpr extent_t usual_size = {212, 150};
constexpr int32_t wide = 434; // as the groups of the first page
constexpr int32_t width_at_end = 500;
constexpr extent_t largest = {1000, 600}; // whatever the relay says
constexpr size_t longest_tooltip = 300;

color_t color_of(uint32_t value) {
    return rgb(
        static_cast<uint8_t>(value >> 16), static_cast<uint8_t>(value >> 8), static_cast<uint8_t>(value));
}

} // namespace

message_tile_t::message_tile_t(msg_channel_store* messages, uint32_t channel, closing_t closing)
    : messages_(messages), channel_(channel), closing_(closing),
      poster_(column({}, row({.border = 5, .size = {-1, 26}}, filler(), countdown_, cross_),
                     row({}, gap({20, 0}), grow(column({.spacing = 5}, title_, text_, gap({0, 15}))),
                         gap({20, 0}))),
              {this, &message_tile_t::follow_link}) {
    add(poster_);
    set_visible(false);
    if (!messages_)
        return;
    messages_->subscribe(channel_, this, {this, &message_tile_t::refresh});
    refresh();
}

message_tile_t::~message_tile_t() {
    if (messages_)
        messages_->unsubscribe(this);
}

void message_tile_t::refresh() {
    const msg_channel_t* const message = messages_->get(channel_);
    if (message ? shown_ == *message : !shown_)
        return;
    const bool was_shown = shown_.has_value();
    const bool is_new = message && (!shown_ || shown_->id != message->id);
    shown_ = message ? std::optional(*message) : std::nullopt;
    if (message)
        show(*message);
    set_visible(message != nullptr);
    if (is_new)
        messages_->report(msg_channel_t::event_t::shown, *message);
    const callable_t<void()> changed = changed_;
    if (was_shown != is_shown() && changed)
        changed();
}

void message_tile_t::show(const msg_channel_t& message) {
    using enum msg_channel_t::kind_t;
    title_.set_text(message.title);
    title_.set_color(color_of(message.title_color));
    text_.set_text(message.text);
    text_.set_color(color_of(message.text_color));
    title_.set_visible(message.kind != picture);
    text_.set_visible(message.kind != picture);
    poster_.set_background(color_of(message.background));
    if (message.picture.is_set())
        poster_.set_background(message.picture);
    poster_.set_size(size_of(message));
    poster_.set_tooltip(string_t(utf8_cut(message.link, longest_tooltip)));

    constexpr uint32_t longest = 60; // he has something else to do
    seconds_left_ = closing_ == closing_t::after_countdown ? std::min(message.countdown, longest) : 0;
    clock_.start(1000);
    ++seconds_left_;
    count_down();
}

extent_t message_tile_t::size_of(const msg_channel_t& message) const {
    const bool is_wide = channel_ == 1 || (channel_ >= 20 && channel_ <= 23);
    extent_t size = {is_wide ? wide : usual_size.width, usual_size.height};
    const bool has_size = message.width != 0 && message.height != 0;
    if (has_size)
        size = {message.width, message.height};
    const extent_t own = message.picture.size();
    if (message.picture.is_set() && channel_ == msg_channel_t::session_end) {
        if (own.width != width_at_end || !has_size)
            size = {width_at_end, own.height * width_at_end / own.width};
    } else if (message.picture.is_set() && channel_ >= msg_channel_t::own_window) {
        size = own;
    }
    size = {std::min(size.width, largest.width), std::min(size.height, largest.height)};
    if (closing_ == closing_t::after_countdown) { // it stands before what the user is doing
        const extent_t screen = screen_size();
        size = {std::min(size.width, screen.width / 2), std::min(size.height, screen.height / 2)};
    }
    return size;
}

void message_tile_t::count_down() {
    if (--seconds_left_ == 0)
        clock_.stop();
    const bool can_be_closed =
        closing_ == closing_t::after_countdown || (shown_ && shown_->flags & msg_channel_t::can_be_closed);
    countdown_.set_text(string_format("%u", seconds_left_));
    countdown_.set_visible(can_be_closed && seconds_left_ > 0);
    cross_.set_visible(can_be_closed && seconds_left_ == 0);
}

void message_tile_t::follow_link() {
    if (!shown_ || shown_->link.is_empty())
        return;
    is_clicked_ = true;
    open_link_of_others(shown_->link);
    if (shown_->flags & msg_channel_t::goes_after_click)
        close(msg_channel_t::event_t::clicked);
}

void message_tile_t::close(msg_channel_t::event_t by) {
    if (!shown_)
        return;
    if (by == msg_channel_t::event_t::clicked || !is_clicked_)
        messages_->report(by, *shown_);
    messages_->close(channel_);
    refresh(); // may delete this
}

} // namespace app
