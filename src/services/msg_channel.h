#pragma once

#include "desktop/picture.h"
#include "relay/packets/notices.h"

namespace app {

using namespace base;

// A message of the relay network for its users. The channel is the place where it shows.
struct msg_channel_t {
    enum channel_t : uint32_t {
        own_window = 100,
        session_begin = 101, // some time after it
        session_end = 102,
    };
    enum class kind_t : uint32_t { text, picture, picture_with_text };
    enum : uint64_t { goes_after_click = 1 << 0, can_be_closed = 1 << 1 }; // flags
    enum class event_t : uint8_t { shown, clicked, closed }; // the report flags have a bit for each

    uint32_t channel = 0;
    string_t id, name, tag;
    uint16_t revision = 0;
    kind_t kind = kind_t::text;
    string_t title, text;
    uint32_t title_color = 0, text_color = 0, background = 0; // 0xRRGGBB; 0 is none
    string_t link;
    uint64_t expiry = 0; // in microseconds since 1970
    uint64_t flags = 0, report_flags = 0;
    uint32_t countdown = 0;         // seconds until it can be closed
    uint32_t delay = 0;             // seconds from the session's beginning
    uint16_t width = 0, height = 0; // as its channel has it where one is 0
    string_t attributes;            // "key=value,key=value": those that mean nothing here
    picture_t picture;              // not in the text form
    int64_t picture_time = 0;       // of its file

    bool is_complete() const;               // so that it can be shown
    bool is_expired(uint64_t now_us) const; // also where the clock was weeks ahead when it came
    bool is_reported(event_t event) const { return report_flags >> static_cast<uint32_t>(event) & 1; }
    friend bool operator==(const msg_channel_t&, const msg_channel_t&) = default;

    // One line without ";", as the user's settings keep it. Reading raises where a field is missing or wrong.
    string_t to_text() const;
    static msg_channel_t from_text(char_view_t text);

    // As the relay sends it. Raises for one that can't be kept.
    static msg_channel_t from_answer(uint32_t channel, const vorlix::account_response_t& answer,
                                     uint64_t now_us);
};

// How long the relay's answer holds, also that there is no message: "0" is four hours.
uint64_t msg_lifetime_us(uint32_t seconds);

} // namespace app
