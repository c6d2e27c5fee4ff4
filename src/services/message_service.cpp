#include "services/message_service.h"

#include <algorithm>
#include <set>

#include "services/msg_channel.h"
#include "services/relay_files.h"

namespace app {

using vorlix::account_response_t;
using vorlix::vorlix_client;

message_service_t::message_service_t(service_process_t& process, ipc_record_table_t& table)
    : process_(process), relay_(process.node().client()),
      fiber_(fiber::fiber_spawn(fiber::lasting([this] { run(); }))) {
    table.serve<ipc::message_request_t>(
        ipc_sender_t::anybody, [this](ipc_port_t& window, const ipc::message_request_t& asked) {
            if (std::ranges::count(questions_, &window, [](const auto& each) { return each.window.get(); }) <
                max_questions)
                fiber_->post(make_ref<asked_msg_t>(ref_ptr<ipc_port_t>(&window), asked.request));
        });
    table.serve<ipc::client_event_t>(
        ipc_sender_t::anybody,
        [this](ipc_port_t& /*window*/, const ipc::client_event_t& event) { events_.report(*relay_, event); });
    table.on_gone([this](const ipc_port_t& window) {
        std::erase_if(questions_, [&](const question_t& each) {
            if (each.window != &window)
                return false;
            relay_->drop_request(each.id);
            return true;
        });
    });
}

void message_service_t::run() {
    const ref_ptr<fiber::fiber_t> self(&fiber::calling_fiber());
    relay_->add_observer(self);
    relay_->subscribe<vorlix::motd_packet_t>(self);
    while (const auto message = fiber::fiber_receive()) {
        if (const auto* const asked = msg_cast<asked_msg_t>(*message)) {
            const auto& there = process_.processes().processes();
            if (std::ranges::find(there, asked->window.get()) != there.end()) // it may have gone
                questions_.push_back(
                    {relay_->post_request(asked->request), asked->window, asked->request->channel});
        } else if (const auto* const success =
                       msg_cast<vorlix_client::request_success_msg_t>(*message, *relay_)) {
            const auto response = packet_cast<account_response_t>(success->response);
            finish(success->id, response ? response->result : result_protocol_error, response);
        } else if (const auto* const error =
                       msg_cast<vorlix_client::request_error_msg_t>(*message, *relay_)) {
            finish(error->id, error->result, nullptr);
        } else if (const auto* const notice = msg_cast<vorlix_client::notice_msg_t>(*message, *relay_)) {
            if (const auto news = packet_cast<vorlix::motd_packet_t>(notice->packet))
                tell(news->second);
        } else if (msg_cast<vorlix_client::connect_msg_t>(*message, *relay_)) {
            events_.send(*relay_);
        }
    }
    relay_->unsubscribe(*self);
    relay_->remove_observer(*self);
}

void message_service_t::finish(uint32_t id, result_t result, const ref_ptr<account_response_t>& response) {
    const auto found = std::ranges::find(questions_, id, &question_t::id);
    if (found == questions_.end()) // the window has gone
        return;
    const question_t question = std::move(*found);
    questions_.erase(found);
    const auto record = std::make_shared<ipc::message_answer_t>();
    record->channel = question.channel;
    record->result = result;
    if (response)
        record->response = response;
    if (!result.is_success() || !(response->flags & account_response_t::has_picture_name))
        return question.window->send(*record);
    fiber::fiber_spawn([this, window = question.window, record] { // which may take a while
        record->result =
            relay_file_read(*relay_, record->response->picture_name, max_picture, record->picture);
        window->send(*record);
    });
}

void message_service_t::tell(uint32_t channel) {
    const auto shows_messages = [](const ipc_port_t* window) {
        const ipc::role_t role = window->process().role;
        return role == ipc::role_t::frontend || role == ipc::role_t::message_window;
    };
    ipc::message_news_t news;
    news.channel = channel;
    std::set<uint32_t> told;
    for (ipc_port_t* const window : process_.processes().processes()) {
        if (shows_messages(window) && told.insert(window->process().user_id).second)
            window->send(news);
    }
    if (channel == msg_channel_t::own_window && next_window_.left() == 0 &&
        process_.settings().is_on("kl.features.motd")) {
        next_window_ = window_pause_ms; // until the last one is known, and whatever the relay sends
        fiber::fiber_spawn([this] { open_window(); });
    }
}

void message_service_t::open_window() const {
    const auto screen = screen_here(process_);
    if (screen && !screen->is_login_screen &&
        !process_.processes().find(ipc::role_t::message_window, screen->user_id))
        process_.start_program(*screen, {"--message-system-app"});
}

} // namespace app
