#pragma once

#include <map>
#include <string>

#include "ipc/packet_sender.h"
#include "services/message_records.h"
#include "services/msg_channel.h"

// For tests only.
namespace app {

struct test_message_t {
    const char* id = "1";
    vorlix::account_response_t::kind_t kind = vorlix::account_response_t::kind_t::text;
    std::string picture = {};
    uint32_t report = 0;
    const char* text = "A title\nand what there is to say";
    const char* colors = "title_color=#000001,text_color=#202020";
    uint32_t background = 0xFFF0D0;
    const char* link = "";
    uint32_t flags = msg_channel_t::can_be_closed;
    uint16_t countdown = 0, delay = 0;
    uint16_t width = 0, height = 0;
    uint32_t lifetime = 1000;
};

// In place of the service: answers at once, as the relay would.
//
//   relay.messages[10] = {.text = "News\nfrom afar"};
//   lasting_sender.set_service(&relay);
class test_message_relay_t final : public packet_sender_t {
public:
    void send(const packet_t& record) override {
        if (record.is<ipc::client_event_t>())
            note(static_cast<const ipc::client_event_t&>(record));
        if (!record.is<ipc::message_request_t>())
            return;
        const auto& request = *static_cast<const ipc::message_request_t&>(record).request;
        asked += std::to_string(request.channel) + ":" + request.message_id.c_str() + " ";
        const auto answer = make_ref<ipc::message_answer_t>();
        answer->channel = request.channel;
        answer->result = vorlix_not_found;
        answer->response->lifetime = 1000;
        if (const auto known = messages.find(request.channel); known != messages.end()) {
            fill(*answer->response, known->second);
            answer->result = request.message_id == known->second.id ? result_t(vorlix_not_modified)
                                                                    : result_t(vorlix_success);
        }
        handlers_.deliver(answer);
    }
    void tell_news(uint32_t channel) {
        const auto news = make_ref<ipc::message_news_t>();
        news->channel = channel;
        handlers_.deliver(news);
    }
    uint32_t pending_output() const override { return 0; }
    void add_handler(record_handler_t handler) override { handlers_.add(std::move(handler)); }
    void remove_handler(uint8_t type) override { handlers_.remove(type); }

    std::map<uint32_t, test_message_t> messages;
    std::string asked, events;
    uint64_t ms_since_shown = 0; // of the last event

private:
    void note(const ipc::client_event_t& event) {
        events += std::to_string(event.event) + " ";
        ms_since_shown = event.ms_since_shown;
    }
    static void fill(vorlix::account_response_t& answer, const test_message_t& message) {
        answer.kind = message.kind;
        answer.text = message.text;
        answer.text_number = message.background;
        answer.picture = blob_t(bytes_of(message.picture));
        answer.link = message.link;
        answer.first_time = message.flags;
        answer.second_time = message.report;
        answer.place = {message.countdown, message.delay};
        answer.numbers = {message.width, message.height};
        answer.lifetime = message.lifetime;
        answer.attributes = string_t("id=") + message.id + "," + message.colors;
    }

    record_handler_table_t handlers_;
};

} // namespace app
