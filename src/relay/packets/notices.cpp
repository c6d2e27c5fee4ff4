/*
 * Writes and reads notifications and the messages for users. A kind or flags near the start of
 * each packet decide which fields follow, so they have to be passed through first.
 */
#include "relay/packets/notices.h"

namespace vorlix {

void server_notification_packet_t::fields(record_io_t& io) {
    io.u16(value).u64(second);
    if (value == 1)
        io.list(numbers);
}

void notification_query_response_t::content(record_io_t& io) {
    io.u64(flags).list(notifications);
    if (flags & has_texts)
        io.list(texts);
}

void account_request_t::content(record_io_t& io) {
    io.u64(flags).string(language);
    // The short form has one number in place of the message ID, channel and number; the language
    // is in both.
    if (flags & is_short)
        io.u64(short_number);
    else
        io.string(message_id).u32(channel).u16(number);
}

void account_response_t::content(record_io_t& io) {
    io.u64(flags).u16(revision).u8(kind);
    if (kind == kind_t::text || kind == kind_t::picture_with_text)
        io.string(text).u32(text_number);
    // One of the two is sent whatever the kind is, so even a message of text alone has a picture
    // field here, which may be empty.
    if (flags & has_picture_name)
        io.string(picture_name);
    else
        io.blob(picture);
    io.string(link);
    if (flags & has_first_time)
        io.u64(first_time);
    if (flags & has_second_time)
        io.u64(second_time);
    if (flags & has_place)
        io.u16(place[0], place[1]).u8(place_flags[0], place_flags[1]);
    io.u16(numbers[0], numbers[1]).u32(lifetime);
    if (flags & has_attributes)
        io.string(attributes);
}

// Stands in place of the content after a failure. These two results still bring the lifetime and a
// number; other failures bring nothing.
void account_response_t::failure(record_io_t& io) {
    if (result == vorlix_not_found || result == vorlix_not_modified)
        io.u32(lifetime, failure_number);
}

} // namespace vorlix
