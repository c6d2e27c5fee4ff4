#include "roster/alias_service.h"

#include "config/program_texts.h"
#include "roster/book_service.h"

namespace app {

using vorlix::vorlix_client;

namespace {

constexpr size_t max_wishes = 100, max_alias = 1000; // or any user could fill this process's memory

} // namespace

alias_service_t::alias_service_t(service_process_t& process, ipc_record_table_t& table)
    : relay_(process.node().client()), fiber_(fiber::fiber_spawn(fiber::lasting([this] { run(); }))) {
    table.serve<ipc::choose_alias_t>(
        ipc_sender_t::anybody, [this, &process](ipc_port_t& window, const ipc::choose_alias_t& asked) {
            const bool is_allowed = book_service_t::may_use_own_books(process.processes(), window);
            if (!is_allowed || wishes_.size() >= max_wishes || asked.alias.length() > max_alias) {
                ipc::alias_chosen_t refusal;
                refusal.result = is_allowed ? result_limit_exceeded : result_disabled;
                return window.send(refusal);
            }
            wishes_.push_back({&window, asked.alias});
            fiber_->post(make_ref<asked_msg_t>());
        });
    table.on_gone([this](const ipc_port_t& window) {
        for (wish_t& wish : wishes_) {
            if (wish.window == &window)
                wish.window = nullptr;
        }
    });
}

void alias_service_t::run() {
    while (fiber::fiber_receive()) {
        while (!wishes_.empty()) {
            ipc::alias_chosen_t answer;
            answer.result = wishes_.front().window ? choose(wishes_.front().alias) : result_t(result_closed);
            answer.alias = relay_->alias();
            if (ipc_port_t* const window = wishes_.front().window)
                window->send(answer);
            wishes_.pop_front();
        }
    }
}

result_t alias_service_t::choose(const string_t& alias) {
    if (relay_->state() != vorlix_client::state_t::connected)
        return relay_->status().reason();
    if (!relay_->alias().is_empty())
        return vorlix_conflict;
    const auto request = make_ref<vorlix::alias_request_t>();
    request->alias = alias;
    ref_ptr<vorlix::alias_response_t> response; // the client takes the alias from it
    return relay_->request_wait(request, response, book_service_t::patience_ms);
}

} // namespace app
