#pragma once

#include "protocol/packet.h"
#include "relay/packets/notices.h"

// What windows ask the service about the relay's messages.
namespace ipc {

using namespace base;

// The relay gets it as it stands, and so does the window its answer.
struct message_request_t : packet_class_t<message_request_t, 53, 0> {
    ref_ptr<vorlix::account_request_t> request = make_ref<vorlix::account_request_t>();

    void fields(record_io_t& io) override;
};
struct message_answer_t : packet_class_t<message_answer_t, 54, 0> {
    uint32_t channel = 0;
    result_t result; // the relay's, or why it hasn't answered
    ref_ptr<vorlix::account_response_t> response = make_ref<vorlix::account_response_t>();
    blob_t picture; // that the response only names

    void fields(record_io_t& io) override;
};

// There is news in this channel. One window of each user hears of it.
struct message_news_t : packet_class_t<message_news_t, 86, 0> {
    uint32_t channel = 0;

    void fields(record_io_t& io) override { io.u32(channel); }
};

// What the user has done with a message, where it asks for that.
struct client_event_t : packet_class_t<client_event_t, 71, 0> {
    uint8_t event = 0; // as msg_channel_t::event_t has them
    uint32_t channel = 0;
    string_t language;
    string_t tracking_id; // the message's
    uint64_t ms_since_shown = 0;

    void fields(record_io_t& io) override {
        io.u8(event).u32(channel).string(language, tracking_id).u64(ms_since_shown);
    }
};

} // namespace ipc
