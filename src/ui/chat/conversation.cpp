#include "ui/chat/conversation.h"

#include <algorithm>

#include "base/system/dates.h"
#include "base/text/display_text.h"

namespace app {

namespace {

// What is laid out at once. The second is for long texts, in bytes.
constexpr size_t most_entries = 100;
constexpr size_t most_text = 64 * 1024;

constexpr size_t most_name = 24; // letters, in one line of the bubble, beside the time

bubble_t look_of(chat_entry_t::kind_t kind) {
    constexpr int icon_size = 16;
    using enum chat_entry_t::kind_t;
    switch (kind) {
    case own:
        return {.color = rgb(231, 229, 232), .tail = bubble_t::tail_t::left};
    case theirs:
        return {.color = rgb(237, 255, 248), .tail = bubble_t::tail_t::right};
    case request_sent:
    case request_received:
        return {.color = white, .drawing = {"hourglass", icon_size, warning_amber}};
    case session_started:
        return {.color = white, .drawing = {"check", icon_size, accept_green}};
    case vpn_started:
    case vpn_stopped:
        return {.color = white,
                .drawing = {"vpn", icon_size, kind == vpn_started ? accept_green : alert_red}};
    default:
        return {.color = white, .drawing = {"cross", icon_size, alert_red}};
    }
}

bubble_t bubble_of(const chat_entry_t& entry) {
    bubble_t bubble = look_of(entry.kind);
    bubble.title = harmless_line(entry.author, most_name);
    bubble.text = entry.text;
    bubble.time = time_hm_text(entry.time);
    return bubble;
}

} // namespace

conversation_t::conversation_t() {
    on_top({this, &conversation_t::show_earlier});
}

void conversation_t::add(const std::vector<chat_history_t::entry_t>& entries) {
    const number_t before = history_.end();
    for (const chat_history_t::entry_t& entry : entries)
        history_.add(entry);
    const number_t first = first_before(history_.end());
    const size_t dropped = std::min<size_t>(first - first_shown_, count());
    first_shown_ = first;
    replace(dropped, bubbles(std::max(first, before), history_.end()));
}

void conversation_t::show_earlier() {
    const number_t first = first_before(first_shown_);
    if (first < first_shown_)
        add_above(bubbles(first, std::exchange(first_shown_, first)));
}

// Of the entries before that one, the first that is laid out together with them.
conversation_t::number_t conversation_t::first_before(number_t end) const {
    number_t first = end;
    for (size_t text = 0; first > history_.begin() && end - first < most_entries && text < most_text;)
        text += history_.at(--first)->text.length();
    return first;
}

std::vector<bubble_t> conversation_t::bubbles(number_t begin, number_t end) const {
    std::vector<bubble_t> result;
    for (; begin < end; ++begin)
        result.push_back(bubble_of(*history_.at(begin)));
    return result;
}

} // namespace app
