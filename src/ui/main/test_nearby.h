#pragma once

#include "base/text/format.h"
#include "ipc/packet_sender.h"
#include "roster/nearby_records.h"

// For tests only.
namespace app {

// The service, as far as it tells windows who is nearby.
class nearby_service_t final : public packet_sender_t {
public:
    void tell(std::initializer_list<uint32_t> ids) {
        const auto news = make_ref<ipc::neighbour_news_t>();
        news->is_on = news->is_new = true;
        for (const uint32_t id : ids) {
            ipc::neighbour_t neighbour;
            neighbour.id = id;
            neighbour.computer = string_format("pc-%u", id);
            neighbour.user = user;
            news->found.push(neighbour);
        }
        handlers_.deliver(news);
    }

    string_t user; // of all of them, as in a school

private:
    void send(const packet_t& /*record*/) override {}
    uint32_t pending_output() const override { return 0; }
    void add_handler(record_handler_t handler) override { handlers_.add(std::move(handler)); }
    void remove_handler(uint8_t type) override { handlers_.remove(type); }

    record_handler_table_t handlers_;
};

} // namespace app
