#include "roster/online_service.h"

#include <algorithm>
#include <unordered_set>

namespace app {

using vorlix::vorlix_client;

online_service_t::online_service_t(service_process_t& process, ipc_record_table_t& table)
    : relay_(process.node().client()), fiber_(fiber::fiber_spawn(fiber::lasting([this] { run(); }))),
      is_wanted_(process.settings(), layer_id_t::none, "kl.online_status.receive",
                 [fiber = fiber_] { fiber->post(make_ref<changed_msg_t>()); }) {
    table.serve<ipc::watch_states_t>(ipc_sender_t::anybody, {this, &online_service_t::on_watch});
    table.on_gone([this](const ipc_port_t& window) {
        std::erase_if(watches_, [&](const watch_t& watch) { return watch.window == &window; });
    });
}

online_service_t::~online_service_t() {
    fiber_->quit();
}

void online_service_t::on_watch(ipc_port_t& window, const ipc::watch_states_t& wanted) {
    const auto is_its = [&](const watch_t& watch) { return watch.window == &window; };
    std::erase_if(watches_,
                  [&](const watch_t& watch) { return is_its(watch) && watch.number == wanted.number; });
    if (wanted.ids.is_empty() || wanted.ids.count() > max_ids ||
        std::ranges::count_if(watches_, is_its) >= max_watches)
        return;
    watches_.push_back({&window, wanted.number, wanted.ids});
    fiber_->post(make_ref<changed_msg_t>());
}

void online_service_t::run() {
    const ref_ptr<fiber::fiber_t> self(&fiber::calling_fiber());
    pause_.bind();
    relay_->add_observer(self);
    while (const auto message = fiber::fiber_receive()) {
        if (msg_cast<changed_msg_t>(*message)) {
            if (questions_.empty())
                tell_new();
        } else if (const auto* const success =
                       msg_cast<vorlix_client::request_success_msg_t>(*message, *relay_)) {
            finish(success->id, packet_cast<vorlix::online_status_response_t>(success->response));
        } else if (const auto* const error =
                       msg_cast<vorlix_client::request_error_msg_t>(*message, *relay_)) {
            finish(error->id, nullptr);
        } else if (msg_cast<fiber::timer_t::expired_msg_t>(*message, pause_) ||
                   msg_cast<vorlix_client::connect_msg_t>(*message, *relay_)) {
            ask();
        }
    }
    relay_->remove_observer(*self);
    pause_.unbind();
}

void online_service_t::ask() {
    known_.clear();
    questions_.clear(); // what comes too late isn't true any more
    std::unordered_set<uint32_t> ids;
    for (watch_t& watch : watches_) {
        watch.is_told = false;
        ids.insert(watch.ids.begin(), watch.ids.end());
    }
    if (ids.empty() || !is_wanted_.get())
        return pause_.cancel();
    pause_.start(pause_ms);
    if (relay_->state() != vorlix_client::state_t::connected)
        return;
    auto request = make_ref<vorlix::online_status_request_t>();
    const auto send = [&] {
        questions_.push_back({relay_->post_request(request), request->ids});
        request = make_ref<vorlix::online_status_request_t>();
    };
    for (const uint32_t id : ids) {
        request->ids.push(id);
        if (request->ids.count() == max_ids)
            send();
    }
    if (!request->ids.is_empty())
        send();
}

void online_service_t::finish(uint32_t id, const ref_ptr<vorlix::online_status_response_t>& answer) {
    const auto found = std::ranges::find(questions_, id, &question_t::id);
    if (found == questions_.end())
        return;
    const question_t question = std::move(*found);
    questions_.erase(found);
    const bool is_whole =
        answer && answer->result == vorlix_success && answer->states.count() == question.ids.count();
    if (!is_whole)
        return log_write_l5(log_, "the relay doesn't tell who is online"); // it is asked again
    for (uint32_t i = 0; i < question.ids.count(); ++i)
        known_[question.ids.at(i)] = answer->states.at(i);
    if (questions_.empty())
        tell_new();
}

// Those who have come meanwhile may want to know of others, too.
void online_service_t::tell_new() {
    bool is_all_known = is_wanted_.get();
    for (watch_t& watch : watches_) {
        if (!watch.is_told)
            tell(watch);
        is_all_known &= watch.is_told;
    }
    if (!is_all_known)
        ask();
}

void online_service_t::tell(watch_t& watch) const {
    ipc::online_states_t news;
    news.number = watch.number;
    for (const uint32_t id : watch.ids) {
        const auto found = known_.find(id);
        if (found == known_.end())
            return;
        news.states.push(found->second);
    }
    watch.is_told = true;
    watch.window->send(news);
}

} // namespace app
