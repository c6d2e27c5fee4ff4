#include "roster/online_states.h"

#include <gtest/gtest.h>

#include "base/errors/log.h"
#include "config/resources.h"
#include "roster/test_ui.h"

namespace app {
namespace {

// Answers each question with one state for all.
class test_service_t final : public packet_sender_t {
public:
    void send(const packet_t& record) override {
        const auto& wish = static_cast<const ipc::watch_states_t&>(record);
        lists_[wish.number] = wish.ids.count();
        tell();
    }
    void tell() {
        for (const auto& [number, count] : lists_) {
            const auto news = make_ref<ipc::online_states_t>();
            news->number = number;
            for (uint32_t i = 0; i < count && state; ++i)
                news->states.push(*state);
            if (state)
                handlers_.deliver(news);
        }
    }
    uint32_t pending_output() const override { return 0; }
    void add_handler(record_handler_t handler) override { handlers_.add(std::move(handler)); }
    void remove_handler(uint8_t type) override { handlers_.remove(type); }

    std::optional<vorlix::online_state_t> state;

private:
    std::map<uint32_t, uint32_t> lists_;
    record_handler_table_t handlers_;
};

TEST(online_states, are_unknown_when_nobody_tells_them) {
    log_set_file_path("/dev/null");
    config_store_t settings;
    settings.add_text_layer(layer_id_t::defaults, embedded_resource("defaults.txt"));
    test_ui_t ui;
    test_service_t service;
    lasting_sender_t sender;
    sender.set_service(&service);
    online_states_t states(sender, settings, ui, 50);
    online_states_t::found_t found;
    service.state = vorlix::online_state_t::online;
    const auto watch = states.watch({5, 6, 5}, [&](const auto& news) { found = news; });
    const auto are = [&](presence_t state) {
        return ui.comes_true([&] { return found == online_states_t::found_t{{5, state}, {6, state}}; });
    };
    EXPECT_TRUE(are(presence_t::online));
    EXPECT_TRUE(are(presence_t::unknown));
    service.state = vorlix::online_state_t::offline;
    service.tell();
    EXPECT_TRUE(are(presence_t::offline));
    settings.put(layer_id_t::defaults, "kl.online_status.receive", "false");
    sender.set_service(&service); // another one
    EXPECT_TRUE(are(presence_t::not_monitored));
    service.tell();
    ui.run_queued();
    EXPECT_TRUE(are(presence_t::not_monitored));
    settings.put(layer_id_t::defaults, "kl.online_status.receive", "true");
    sender.set_service(&service);
    EXPECT_TRUE(are(presence_t::offline));
}

} // namespace
} // namespace app
