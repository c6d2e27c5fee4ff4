#include "roster/address_service.h"

#include <algorithm>

namespace app {

using vorlix::connect_target_t;
using vorlix::endpoint_kind_t;
using vorlix::endpoint_t;
using vorlix::vorlix_client;

namespace {

constexpr uint32_t relay_time = 15000;        // ms, for this computer's own line
constexpr uint32_t waking_ms = 5 * 60 * 1000; // until the slowest computers are there

bool is_broken_line(result_t result) { // during the question; the next one finds another line, or none
    return result.category == result_category_t::posix;
}

void answer(ipc_port_t& window, uint32_t number, result_t result, const connect_target_t& who) {
    ipc::address_answer_t record;
    record.number = number;
    record.result = result;
    record.who = who;
    window.send(record);
}

} // namespace

address_service_t::address_service_t(service_process_t& process, ipc_record_table_t& table)
    : relay_(process.node().client()),
      has_wake_on_lan_(process.settings(), layer_id_t::none, "kl.features.wol"),
      has_wake_devices_(process.settings(), layer_id_t::none, "kl.features.woa"),
      fiber_(fiber::fiber_spawn(fiber::lasting([this] { wake_all(); }))) {
    table.serve<ipc::address_question_t>(ipc_sender_t::anybody, {this, &address_service_t::on_question});
    table.on_gone([this](const ipc_port_t& window) {
        looking_up_.erase(&window);
        remove_if([&](const asker_t& asker) { return asker.window == &window; });
    });
}

void address_service_t::on_question(ipc_port_t& window, const ipc::address_question_t& question) {
    using wish_t = ipc::address_question_t::wish_t;
    const asker_t asker{&window, question.number};
    if (question.wish == wish_t::look_up) {
        if (looking_up_.count(&window) >= max_questions)
            return answer(window, question.number, result_limit_exceeded, {});
        looking_up_.insert(&window);
        fiber::fiber_spawn([this, &window, number = question.number, address = question.address] {
            look_up(window, number, address);
        });
        return;
    }
    remove_if([&](const asker_t& other) { return other == asker; });
    if (question.wish == wish_t::wake)
        add(asker, question.address);
}

// On a fiber that ends with the window's.
void address_service_t::look_up(ipc_port_t& window, uint32_t number, const endpoint_t& address) {
    connect_target_t who;
    const bool is_known_there =
        address.kind() == endpoint_kind_t::id || address.kind() == endpoint_kind_t::alias;
    const fiber::deadline_t end = relay_time;
    result_t result = result_invalid_address;
    for (bool has_broken = is_known_there; has_broken; has_broken = is_broken_line(result)) {
        result = relay_->wait_for_line(end);
        if (result.is_success())
            result = relay_->resolve(address, who);
    }
    if (const auto its = looking_up_.find(&window); its != looking_up_.end()) {
        looking_up_.erase(its);
        answer(window, number, result, who);
    }
}

// Waking

void address_service_t::add(const asker_t& asker, const endpoint_t& address) {
    const auto is_its = [&](const asker_t& other) { return other.window == asker.window; };
    ptrdiff_t count = 0;
    for (const sleeper_t& sleeper : sleepers_)
        count += std::ranges::count_if(sleeper.askers, is_its);
    if (!address.is_set() || count >= max_questions)
        return answer(*asker.window,
                      asker.number,
                      address.is_set() ? result_limit_exceeded : result_invalid_address,
                      {});
    auto sleeper = find(address);
    if (sleeper == sleepers_.end())
        sleeper = sleepers_.insert(sleeper, {.address = address, .next = 1, .end = {}, .askers = {}});
    sleeper->end = waking_ms;
    sleeper->askers.push_back(asker);
    fiber_->post(make_ref<asked_msg_t>());
}

template <class Condition>
void address_service_t::remove_if(Condition&& condition) {
    std::erase_if(sleepers_, [&](sleeper_t& sleeper) {
        std::erase_if(sleeper.askers, condition);
        return sleeper.askers.empty();
    });
}

std::vector<address_service_t::sleeper_t>::iterator address_service_t::find(const endpoint_t& address) {
    return std::ranges::find(sleepers_, address, &sleeper_t::address);
}

void address_service_t::wake_all() {
    while (true) {
        const auto due = std::ranges::min_element(sleepers_, {}, &sleeper_t::next);
        const fiber::deadline_t next = due == sleepers_.end() ? fiber::deadline_t() : due->next;
        if (next.is_never() || next.left() > 0) {
            const auto got = fiber::fiber_wait_for<asked_msg_t>(next);
            if (!got.message && !got.timed_out)
                return;
            continue;
        }
        due->next = pause_ms;
        const endpoint_t address = due->address;
        connect_target_t who;
        const auto result = wake(address, who);
        const auto done = find(address);
        if (done == sleepers_.end() || (!result && done->end.left() > 0))
            continue;
        for (const asker_t& asker : done->askers)
            answer(*asker.window, asker.number, result.value_or(result_client_offline), who);
        sleepers_.erase(done);
    }
}

// Nothing: it isn't known yet.
std::optional<result_t> address_service_t::wake(const endpoint_t& address, connect_target_t& who) {
    const result_t result = relay_->resolve(address, who);
    if (result == result_timeout)
        return relay_->status().reason();
    if (result == result_quit || is_broken_line(result) ||
        (!result.is_success() && relay_->state() == vorlix_client::state_t::disconnected))
        return {}; // there may soon be another line
    if (!result.is_success() || who.flags & connect_target_t::is_online)
        return result;
    if (find(address) == sleepers_.end()) // nobody waits for it any more
        return {};
    return send_wake_request(who.id);
}

std::optional<result_t> address_service_t::send_wake_request(uint32_t id) {
    bool is_on_its_way = false;
    result_t refusal = result_wol_not_supported;
    const auto take = [&](result_t result) {
        is_on_its_way |= result.is_success() || result == result_timeout; // then it may be
        if (result == vorlix_not_found)
            refusal = result_wol_no_device;
    };
    if (has_wake_on_lan_.get()) {
        const auto request = make_ref<vorlix::device_request_t>();
        request->kind = vorlix::device_kind_t::wake;
        request->id = id;
        ref_ptr<vorlix::device_response_t> response;
        take(relay_->request_wait(request, response, vorlix::device_request_t::answer_ms));
    }
    if (has_wake_devices_.get()) {
        const auto request = make_ref<vorlix::pair_request_t>();
        request->id = id;
        ref_ptr<vorlix::pair_response_t> response;
        take(relay_->request_wait(request, response));
    }
    if (is_on_its_way || relay_->state() != vorlix_client::state_t::connected)
        return {};
    return refusal;
}

} // namespace app
