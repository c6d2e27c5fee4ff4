#include "roster/wake_service.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "actor/timer.h"
#include "base/net/host.h"
#include "base/text/format.h"
#include "net/address_watch.h"
#include "net/network_identity.h"
#include "roster/magic_packet.h"
#include "roster/wake_group.h"

namespace app {

using vorlix::address_watch_t;
using vorlix::device_kind_t;
using vorlix::device_request_t;
using vorlix::device_response_t;
using vorlix::vorlix_client;

namespace {

constexpr size_t max_sleepers = 100; // of one packet
constexpr uint32_t settle_ms = 2000; // an interface changes in several steps

} // namespace

wake_service_t::wake_service_t(service_process_t& process, ipc_record_table_t& table)
    : relay_(process.node().client()), fiber_(fiber::fiber_spawn(fiber::lasting([this] { run(); }))),
      on_setting_([fiber = fiber_] { fiber->post(make_ref<changed_msg_t>()); }),
      is_on_(process.settings(), layer_id_t::none, "kl.features.wol", on_setting_),
      mode_(process.settings(), layer_id_t::system, "kl.wol.mode", on_setting_),
      group_(process.settings(), layer_id_t::system, "kl.wol.group_sync", on_setting_),
      known_addresses_(process.settings(), layer_id_t::system, "kl.wol.mac_hash") {
    table.serve<ipc::change_wake_group_t>(ipc_sender_t::root,
                                          [this](ipc_port_t& window, const ipc::change_wake_group_t& change) {
                                              changes_.push_back({&window, change.removed, change.added});
                                              fiber_->post(make_ref<asked_msg_t>());
                                          });
    table.on_gone([this](const ipc_port_t& gone) {
        for (change_t& change : changes_) {
            if (change.window == &gone)
                change.window = nullptr;
        }
    });
}

void wake_service_t::run() {
    const ref_ptr<fiber::fiber_t> self(&fiber::calling_fiber());
    const address_watch_t addresses;
    fiber::timer_t settle_timer;
    bool is_settling = false;
    relay_->add_observer(self);
    relay_->subscribe<vorlix::wol_wake_packet_t>(self);
    while (const auto message = fiber::fiber_receive()) {
        if (msg_cast<asked_msg_t>(*message)) {
            change_groups();
        } else if (msg_cast<address_watch_t::changed_msg_t>(*message, addresses)) {
            if (!std::exchange(is_settling, true))
                settle_timer.start(settle_ms);
        } else if (msg_cast<fiber::timer_t::expired_msg_t>(*message, settle_timer)) {
            is_settling = false; // the line to the relay may stay, though a cable has come
            if (is_on_.get() && mode_.get() != 0 && relay_->state() == vorlix_client::state_t::connected)
                register_addresses();
        } else if (!is_on_.get()) {
            continue;
        } else if (msg_cast<changed_msg_t>(*message) ||
                   msg_cast<vorlix_client::connect_msg_t>(*message, *relay_)) {
            register_all();
        } else if (const auto* const notice = msg_cast<vorlix_client::notice_msg_t>(*message, *relay_)) {
            if (const auto wake = packet_cast<vorlix::wol_wake_packet_t>(notice->packet))
                wol_wake(std::span(wake->macs.begin(), wake->macs.end())
                             .first(std::min<size_t>(wake->macs.count(), max_sleepers)));
        }
    }
    relay_->unsubscribe(*self);
    relay_->remove_observer(*self);
}

result_t wake_service_t::ask(device_request_t& request, ref_ptr<device_response_t>& answer) const {
    return relay_->request_wait(ref_ptr<device_request_t>(&request), answer, device_request_t::answer_ms);
}

// What the relay network should know. It may have missed some of it: this computer was offline, or the relay
// has refused it.
void wake_service_t::register_all() {
    if (relay_->state() != vorlix_client::state_t::connected)
        return;
    register_mode();
    register_group();
    if (mode_.get() != 0)
        register_addresses();
}

void wake_service_t::register_mode() {
    const uint32_t wanted = mode_.get();
    ref_ptr<device_response_t> answer;
    const auto question = make_ref<device_request_t>();
    question->kind = device_kind_t::mode;
    if (ask(*question, answer).is_success() && answer->mode == wanted)
        return;
    const auto request = make_ref<device_request_t>();
    request->kind = device_kind_t::set_mode;
    request->mode = static_cast<uint8_t>(wanted);
    const result_t result = ask(*request, answer);
    if (result.is_success())
        log_write_l6(log_, "the mode is %u", wanted);
    else
        log_write_l4(log_, "the relay doesn't take the mode %u: %S", wanted, result.to_string());
}

void wake_service_t::register_group() {
    array_t<uint32_t> wanted;
    if (!wake_group_parse(group_.get(), wanted))
        return log_write_l4(log_, "the wake group is malformed");
    ref_ptr<device_response_t> known;
    const auto question = make_ref<device_request_t>();
    question->kind = device_kind_t::group;
    const bool is_known = ask(*question, known).is_success();
    if (is_known && known->group == wanted)
        return;
    const result_t result = send_group(wanted);
    if (result.is_success() || relay_->state() != vorlix_client::state_t::connected)
        return;
    log_write_l4(log_, "the relay doesn't take the wake group: %S", result.to_string());
    // Without an answer, it may have taken it: the next connection tells.
    if (is_known && result != result_timeout)
        group_.set(wake_group_text(known->group));
}

void wake_service_t::register_addresses() {
    array_t<network_interface_t> interfaces;
    if (!network_interfaces_enumerate(interfaces))
        return;
    const auto request = make_ref<device_request_t>();
    array_t<vorlix::network_record_t> records;
    records.push({blob_t(bytes_of(string_format("%u", relay_->id())))}); // a new ID has none there
    for (const network_interface_t& interface : interfaces) {
        if (interface.hardware_address.is_zero()) // a tunnel
            continue;
        request->macs.push(interface.hardware_address);
        records.push({blob_t(interface.hardware_address.bytes)});
    }
    // Once a week it is sent anyway, in case that the relay network has lost it.
    const string_t digest = network_identity_text(records, std::chrono::system_clock::now());
    if (digest == known_addresses_.get())
        return;
    ref_ptr<device_response_t> answer;
    if (const result_t result = ask(*request, answer); result.is_success())
        known_addresses_.set(digest);
    else
        log_write_l4(log_, "the relay doesn't take the hardware addresses: %S", result.to_string());
}

// The wake group

result_t wake_service_t::send_group(const array_t<uint32_t>& group) const {
    const auto request = make_ref<device_request_t>();
    request->kind = device_kind_t::set_group;
    request->group = group;
    ref_ptr<device_response_t> answer;
    return ask(*request, answer);
}

void wake_service_t::change_groups() {
    while (!changes_.empty()) {
        ipc::wake_group_changed_t answer;
        answer.result = change_group(changes_.front());
        if (changes_.front().window)
            changes_.front().window->send(answer);
        changes_.pop_front();
    }
}

result_t wake_service_t::change_group(const change_t& change) {
    if (!is_on_.get())
        return result_disabled;
    if (relay_->state() != vorlix_client::state_t::connected)
        return relay_->status().reason();
    array_t<uint32_t> group;
    if (!wake_group_parse(group_.get(), group))
        return result_invalid_state;
    for (const uint32_t id : change.removed)
        group.remove(id);
    for (const uint32_t id : change.added) {
        if (id != 0 && !group.contains(id))
            group.push(id);
    }
    if (group.count() > max_wake_group)
        return result_limit_exceeded;
    const result_t result = send_group(group);
    if (result.is_success())
        group_.set(wake_group_text(group));
    else
        log_write_l4(log_, "the relay doesn't take the wake group: %S", result.to_string());
    const bool is_answer = relay_->state() == vorlix_client::state_t::connected;
    return result.is_success() || is_answer ? result : relay_->status().reason();
}

} // namespace app
