#include "relay/vorlix_client.h"

#include <algorithm>
#include <ctime>

#include "actor/run_on.h"
#include "base/bytes/encodings.h"
#include "base/bytes/writer.h"
#include "base/containers/string_lists.h"
#include "base/crypto/digest.h"
#include "base/net/host.h"
#include "base/system/clocks.h"
#include "base/system/platform.h"
#include "base/system/program.h"
#include "base/system/random.h"
#include "base/text/display_text.h"
#include "base/threads/msg_loop.h"
#include "net/address_watch.h"
#include "net/local_node.h"
#include "net/network_tables.h"

namespace vorlix {

namespace {

FIBER_MSG(reconnect_msg_t);
FIBER_MSG(settings_changed_msg_t);

constexpr uint64_t lasting_ms =
    60000;                        // a relay that keeps a connection for less is asked again after a pause
constexpr uint32_t max_moves = 3; // from one relay to the next that it names, without a pause
constexpr uint32_t time_wait_ms = 3000;
constexpr size_t max_waiting_wakes = 256;
constexpr uint32_t max_group = 25;

bool has_ended(const fiber::fiber_t& fiber) {
    return fiber.state() == fiber::fiber_t::state_t::finished;
}

// It goes on while the computer sleeps, and nobody can set it.
uint64_t uptime_us() {
    timespec time{};
    clock_gettime(CLOCK_BOOTTIME, &time);
    return static_cast<uint64_t>(time.tv_sec) * 1'000'000 + static_cast<uint64_t>(time.tv_nsec) / 1000;
}

// From which it may reach a relay.
std::vector<ipv4_t> own_addresses() {
    array_t<network_interface_t> interfaces;
    network_interfaces_enumerate(interfaces);
    std::vector<ipv4_t> addresses;
    for (const network_interface_t& interface : interfaces) {
        if (interface.is_connected)
            addresses.push_back(interface.address);
    }
    return addresses;
}

string_t result_text(result_t result) {
    return string_format("%u.%u", static_cast<uint32_t>(result.category), result.code);
}

void add_relays(const relay_address_group_t& group, std::vector<endpoint_t>& relays) {
    for (const relay_address_t& address : group.addresses) {
        const bool is_known = std::ranges::any_of(relays, [&](const endpoint_t& relay) {
            return relay.is_same_host(address.endpoint) &&
                   std::ranges::all_of(address.endpoint.ports(),
                                       [&](uint16_t port) { return relay.has_port(port); });
        });
        if (!is_known)
            relays.push_back(address.endpoint);
    }
}

void add_relays(const relay_address_list_t& list, std::vector<endpoint_t>& relays) {
    for (const relay_address_group_t& group : list.groups)
        add_relays(group, relays);
}

} // namespace

vorlix_client::vorlix_client(config_store_t& store, ref_ptr<identity_t> identity, receivers_t& receivers)
    : packet_client_t(receivers, other_end_t::relay, "vorlix_client"), store_(store),
      identity_(std::move(identity)), relay_state_(store, layer_id_t::system, "kl.vorlix.relay.state"),
      fatal_result_(store, layer_id_t::system, "kl.vorlix.relay.fatal_result"),
      id_(store, layer_id_t::system, "kl.vorlix.id"), alias_(store, layer_id_t::system, "kl.vorlix.alias"),
      network_id_(store, layer_id_t::system, "kl.vorlix.network_id"),
      newest_version_(store, layer_id_t::system, "kl.vorlix.cur_version"),
      wake_devices_(store, layer_id_t::system, "kl.woa.devices"),
      can_wake_(store, layer_id_t::none, "kl.features.woa"),
      boot_relays_(store, layer_id_t::none, "kl.vorlix.boot_addrs"),
      last_relay_(store, layer_id_t::system, "kl.vorlix.last_relay"),
      known_relays_(store, layer_id_t::system, "kl.vorlix.known_relays"),
      network_hash_(store, layer_id_t::system, "kl.vorlix.network_hash"),
      machine_hash_(store, layer_id_t::system, "kl.vorlix.client_stats_hash"),
      connector_(store, identity_, callable_t<void()>(this, &vorlix_client::publish_status)) {
    connector_.set_main(true);
    publish_status(); // an earlier process may have been killed while it was online
}

vorlix_client::~vorlix_client() {
    stop();
    // Another object may get this address.
    for (const auto& observer : status_observers_)
        observer->take_notices(*this);
    for (const subscriber_t& subscriber : subscribers_)
        subscriber.fiber->take_notices(*this);
}

void vorlix_client::reconnect() {
    post(make_ref<reconnect_msg_t>());
}

void vorlix_client::run() {
    fiber::lasting({this, &vorlix_client::stay_connected})();
}

void vorlix_client::stay_connected() {
    const string_array_t keys = {"kl.vorlix.boot_addrs",
                                 "kl.vorlix.ca_certs",
                                 "kl.vorlix.svr_ciphers",
                                 "kl.vorlix.conn_methods",
                                 "kl.vorlix.proxy."};
    const config_observer_t settings(store_, keys, [self = ref_ptr(&fiber::calling_fiber())] {
        self->post(make_ref<settings_changed_msg_t>());
    });
    for (;;) {
        packet_line_t line;
        on_reopened();
        result_t result = find_relay(line);
        if (result.is_success()) {
            publish_greeting(*line.greeting);
            fiber::fiber_spawn([this, greeting = line.greeting] { introduce(greeting); });
            fiber::fiber_spawn([this, greeting = line.greeting] {
                watch_line(greeting, [this] { return pace().echo_ms; });
            });
            const uint64_t start = monotonic_ms();
            result = serve(std::move(line));
            if (farewell())
                add_relays(farewell()->relays, next_relays_);
            const bool has_lasted = monotonic_ms() - start >= lasting_ms;
            moves_ = has_lasted ? 0 : moves_ + 1;
            is_early_ = !has_lasted && (next_relays_.empty() || moves_ > max_moves);
        } else if (result != result_reconnect) {
            on_closed(result,
                      result == result_relay_offline || relay_has_refused(result, connector_.farewell()));
            is_early_ = true;
        }

        is_early_ = is_early_ && result != result_reconnect;
        if (!is_early_)
            connector_.reset_pauses();
        if (result == result_reconnect) {
            log_write_l6(log_, "connecting anew");
        } else if (result == result_quit) {
            break;
        } else if (state() == state_t::closed) {
            const bool has_network = result != result_relay_offline;
            log_write_level(log_, has_network ? 4 : 6, "no more attempts: %S", result.to_string());
            connector_.end(result, has_network ? relay_state_t::failed : relay_state_t::idle);
            if (!wait_for_change())
                break;
            is_early_ = false;
        } else {
            connector_.end(result, relay_state_t::idle);
        }
    }
    connector_.end(vorlix_unknown, relay_state_t::idle);
}

result_t vorlix_client::wait_for_line(deadline_t deadline) {
    if (state() == state_t::connected)
        return result_success;
    const ref_ptr<fiber::fiber_t> self(&fiber::calling_fiber());
    const auto failed_tries = [this] { return status().waits + (status().state == relay_state_t::waiting); };
    if (state() == state_t::closed && close_result() != result_relay_offline) {
        on_reopened(); // the relay may have been wrong: whoever calls has it asked once more
        connector_.begin();
        reconnect();
    }
    const uint32_t tries = failed_tries();
    connector_.end_pause();
    add_observer(self);
    add_status_observer(self);
    result_t result = result_relay_offline;
    while (state() != state_t::closed && failed_tries() <= tries) {
        const auto got =
            fiber::fiber_wait_for<connect_msg_t, close_msg_t, connect_state_changed_msg_t>(*this, deadline);
        if (state() == state_t::connected)
            result = result_success;
        else if (!got.message && !got.timed_out)
            result = result_quit;
        if (!got.message || result.is_success())
            break;
    }
    remove_observer(*self);
    remove_status_observer(*self);
    self->take_notices(*this);
    if (result != result_relay_offline)
        return result;
    if (state() == state_t::closed)
        return close_result();
    return status().reason();
}

// A fiber of its own searches, so that it can be ended in the midst of whatever it waits for. Its pauses are
// for relays that don't answer: where a network comes, as after this computer's start, the next one ends. An
// attempt that has begun before that may wait in vain, for a minute.
result_t vorlix_client::find_relay(packet_line_t& line) {
    result_t result = result_aborted; // unless an exception leaves it so
    const address_watch_t network;
    std::vector<ipv4_t> addresses = own_addresses();
    bool has_ipv6 = has_ipv6_network();
    const auto searcher = fiber::fiber_spawn([&] { result = search(line); });
    searcher->watch();
    for (;;) {
        const auto got = fiber::fiber_wait_if([&](const fiber::msg_t& message) {
            return msg_cast<fiber::quit_info_msg_t>(message, *searcher) ||
                   msg_cast<reconnect_msg_t>(message) || msg_cast<settings_changed_msg_t>(message) ||
                   msg_cast<address_watch_t::changed_msg_t>(message, network);
        });
        if (got.as<fiber::quit_info_msg_t>())
            return result;
        const auto give_up = [&](result_t why) {
            searcher->quit();
            fiber::calling_fiber().take_notices(*searcher);
            return why;
        };
        if (!got.as<address_watch_t::changed_msg_t>())
            return give_up(got.message ? result_reconnect : result_quit);
        const std::vector<ipv4_t> before = std::exchange(addresses, own_addresses());
        const bool had_ipv6 = std::exchange(has_ipv6, has_ipv6_network());
        const auto is_new = [&](ipv4_t address) {
            return std::ranges::find(before, address) == before.end();
        };
        if (std::ranges::any_of(addresses, is_new) || (has_ipv6 && !had_ipv6)) {
            if (status().state == relay_state_t::connecting)
                return give_up(result_reconnect);
            connector_.reset_pauses(); // its name servers may come a little later
            connector_.end_pause();
        }
    }
}

// Until there is a line, or a reason to give up.
result_t vorlix_client::search(packet_line_t& line) {
    const string_t named = boot_relays_.get();
    const string_t known = known_relays_.get();
    if (!known.is_empty() && named != known) { // the last one may be of another network
        next_relays_.clear();
        last_relay_.set_if_new("");
    }
    known_relays_.set_if_new(named);
    relay_address_list_t boot;
    if (!relay_address_list_parse(named, boot, false))
        return result_relay_offline;

    std::vector<endpoint_t> relays = next_relays_;
    relay_address_group_t last;
    if (relay_address_group_parse(last_relay_.get(), last, false))
        add_relays(last, relays);
    add_relays(boot, relays);
    // One that greets this computer and soon hangs up may go on like that, while the others work.
    if (moves_ > 0 && next_relays_.empty()) {
        const string_t hung_up = connector_.relay().to_string();
        std::ranges::stable_partition(relays,
                                      [&](const endpoint_t& relay) { return relay.to_string() != hung_up; });
    }
    connector_.begin();
    for (;; is_early_ = true) {
        if (is_early_ && !connector_.pause())
            return result_quit;
        const result_t result = connector_.connect(relays, line);
        if (result.is_success())
            line.channel->packet_stream()->unbind_loop(); // it is for the client's fiber
        if (result == result_quit)
            return result;
        next_relays_.clear();
        if (result.is_success() || relay_has_refused(result, connector_.farewell()))
            return result;
        relays.clear();
        add_relays(boot, relays);
    }
}

// Or for so long that a relay which has refused this computer may take it again: nobody may sit there who
// would try.
bool vorlix_client::wait_for_change() {
    fiber::deadline_t next;
    if (close_result() != result_relay_offline)
        next = random_between(pace().refused_ms / 2, pace().refused_ms * 3 / 2);
    const auto got = fiber::fiber_wait_for<reconnect_msg_t, settings_changed_msg_t>(next);
    return got.message || got.timed_out;
}

// Messages

result_t vorlix_client::check_request(packet_t& request) {
    if (state() == state_t::closed)
        return close_result();
    if ((request.is<pair_request_t>() || request.is<wake_request_t>()) && !can_wake_.get())
        return result_not_supported;
    if (request.is<device_request_t>()) {
        array_t<uint32_t>& group = static_cast<device_request_t&>(request).group;
        while (group.remove(0)) {
        }
        group.resize(std::min(group.count(), max_group));
    }
    return result_success;
}

bool vorlix_client::on_message(const fiber::msg_t& message) {
    if (msg_cast<reconnect_msg_t>(message)) {
        hang_up(result_reconnect);
        return true;
    }
    if (msg_cast<settings_changed_msg_t>(message)) {
        if (boot_relays_.get() != known_relays_.get() || connector_.has_other_proxy())
            hang_up(result_reconnect);
        return true;
    }
    const auto* const received = msg_cast<record_msg_t>(message, *line().channel);
    return (received && on_packet(received->record)) || packet_client_t::on_message(message);
}

// True when the packet is nothing for anybody else.
bool vorlix_client::on_packet(const ref_ptr<packet_t>& packet) {
    const auto take_alias = [this](bool is_told, const string_t& alias) { // "" takes it away
        if (is_told && alias_.set_if_new(alias))
            log_write_l6(log_, "this computer is called \"%S\"", alias);
    };
    if (const auto answer = packet_cast<alias_response_t>(packet)) {
        take_alias(answer->result.is_success(), answer->alias);
        return false;
    }
    if (const auto answer = packet_cast<register_response_t>(packet)) {
        take_alias(answer->flags & register_response_t::has_alias, answer->alias);
        return false;
    }
    if (const auto notice = packet_cast<info_notice_packet_t>(packet)) {
        take_alias(notice->flags & info_notice_packet_t::has_alias, notice->alias);
        return true;
    }
    if (const auto wake = packet_cast<wake_packet_t>(packet)) {
        on_wake(*wake);
        return true;
    }
    const bool is_notice =
        packet->is<server_notification_packet_t>() || packet->is<wol_wake_packet_t>() ||
        packet->is<motd_packet_t>() || packet->is<client_notification_packet_t>() ||
        (packet->value == 0 && (packet->is<notification_query_response_t>() ||
                                packet->is<telemetry_order_t>() || packet->is<account_reply_packet_t>()));
    for (const subscriber_t& subscriber : subscribers_) {
        if (is_notice && subscriber.type == packet->type())
            subscriber.fiber->post(make_ref<notice_msg_t>(this, packet));
    }
    return is_notice;
}

void vorlix_client::subscribe(uint8_t type, ref_ptr<fiber::fiber_t> fiber) {
    std::erase_if(subscribers_, [&](const subscriber_t& subscriber) {
        return (subscriber.fiber == fiber && subscriber.type == type) || has_ended(*subscriber.fiber);
    });
    subscribers_.push_back({std::move(fiber), type});
}

void vorlix_client::unsubscribe(const fiber::fiber_t& fiber) {
    std::erase_if(subscribers_, [&](const subscriber_t& subscriber) { return subscriber.fiber == &fiber; });
}

result_t vorlix_client::resolve(const endpoint_t& who, connect_target_t& target, const blob_t& token) {
    const auto request = make_ref<resolve_request_t>();
    if (who.kind() == endpoint_kind_t::alias)
        request->kind = resolve_request_t::kind_t::name;
    else if (who.kind() != endpoint_kind_t::id)
        return result_invalid_address;
    request->id = who.id();
    request->name = who.alias();
    request->options = 1;
    ref_ptr<resolve_response_t> response;
    const result_t result = request_wait(request, response, request_time, token);
    if (result.is_success())
        target = response->target;
    return result;
}

uint64_t vorlix_client::time_us() {
    if (state() == state_t::connected) {
        const auto request = make_ref<setting_request_t>();
        request->tag = setting_request_t::tag_t::number;
        request->number = setting_request_t::time;
        ref_ptr<setting_response_t> response;
        const result_t result = request_wait(request, response, time_wait_ms);
        if (result.is_success() && response->tag == setting_response_t::tag_t::u64)
            start_us_ = response->number * 1000 - uptime_us();
        else
            log_write_l5(log_, "the relay doesn't tell the time: %S", result.to_string());
    }
    return start_us_ ? *start_us_ + uptime_us() : wall_clock_us();
}

// Sleeping devices

void vorlix_client::on_wake(const wake_packet_t& packet) {
    if (!can_wake_.get())
        return;
    if (packet.kind == wake_packet_t::kind_t::devices) {
        std::vector<device_id_t> devices;
        for (const wake_packet_t::entry_t& entry : packet.entries)
            devices.push_back(entry.device);
        return publish_devices(devices);
    }
    for (const wake_packet_t::entry_t& entry : packet.entries) {
        if (to_wake_.size() < max_waiting_wakes)
            to_wake_.push_back(entry);
    }
    for (auto& waker : wakers_) {
        if (!waker || has_ended(*waker))
            waker = fiber::fiber_spawn([this] { look_for_devices(); });
    }
}

// Finds out the devices' hardware addresses, and tells the relay, which has them woken.
void vorlix_client::look_for_devices() {
    result_t result = result_success;
    while (!to_wake_.empty() && can_wake_.get() && result != result_quit) {
        const wake_packet_t::entry_t entry = to_wake_.front();
        to_wake_.pop_front();
        mac_address_t address;
        result = local_node_query(ipv4_t(entry.address), entry.device, address);
        if (result.is_success()) {
            const auto request = make_ref<wake_request_t>();
            request->kind = wake_request_t::kind_t::device;
            request->device = entry.device;
            request->macs.push(address);
            ref_ptr<wake_response_t> response;
            result = request_wait(request, response);
        }
        log_write_level(log_,
                        result.is_success() ? 6 : 4,
                        "device %S: %S",
                        uuid_to_string(entry.device),
                        result.to_string());
    }
}

// What others learn

void vorlix_client::add_status_observer(ref_ptr<fiber::fiber_t> fiber) {
    std::erase_if(status_observers_,
                  [&](const auto& observer) { return observer == fiber || has_ended(*observer); });
    fiber->post(make_ref<connect_state_changed_msg_t>(this, status()));
    status_observers_.push_back(std::move(fiber));
}

void vorlix_client::remove_status_observer(const fiber::fiber_t& fiber) {
    std::erase_if(status_observers_, [&](const auto& observer) { return observer == &fiber; });
}

void vorlix_client::publish_status() {
    static constexpr uint32_t published[] = {
        0, 1, 0, 3, 2}; // of relay_state_t: a pause looks like no attempt
    const relay_state_t now = status().state;
    const uint32_t state = published[static_cast<uint32_t>(now)];
    const string_t result = result_text(status().last_result);
    const bool is_new = relay_state_.get() != state || fatal_result_.get() != result;
    if (now != relay_state_t::connected && is_new) { // that comes with the greeting
        const config_batch_t batch(store_);          // which reads the files anew
        relay_state_.set_if_new(state);
        fatal_result_.set_if_new(result);
    }
    for (const auto& observer : status_observers_)
        observer->post(make_ref<connect_state_changed_msg_t>(this, status()));
}

void vorlix_client::publish_greeting(const server_hello_packet_t& greeting) {
    const config_batch_t batch(store_);
    relay_state_.set_if_new(2);
    fatal_result_.set_if_new(result_text(status().last_result));
    bool is_stranger = false;
    if (greeting.flags & server_hello_packet_t::has_id) {
        is_stranger = id_.set_if_new(greeting.id);
        alias_.set_if_new(greeting.alias);
    }
    if (greeting.flags & server_hello_packet_t::has_network_id)
        is_stranger |= network_id_.set_if_new(greeting.network_id);
    if (is_stranger) { // nobody there has heard anything of this computer yet
        network_hash_.set_if_new("");
        machine_hash_.set_if_new("");
    }
    for (const auto& [platform, version] : greeting.program_versions) {
        if (platform != current_platform())
            continue;
        newest_version_.set_if_new(uint64_t{version.major} << 32 | uint64_t{version.minor} << 16 |
                                   version.patch);
        break;
    }
    if (can_wake_.get())
        publish_devices({greeting.wake_devices.begin(), greeting.wake_devices.end()});
    last_relay_.set_if_new(relay_address_t{0, connector_.relay()}.to_string());
    log_write_l6(log_, "online as %u, by relay %S", greeting.id, greeting.relay);
}

void vorlix_client::publish_devices(const std::vector<device_id_t>& devices) {
    string_t text;
    for (const device_id_t& device : devices)
        text.append_separated(uuid_to_string(device), ";");
    wake_devices_.set_if_new(text);
}

// What the relay learns

void vorlix_client::introduce(const ref_ptr<server_hello_packet_t>& greeting) {
    send_machine();
    if (!setting_t<string_t>(store_, layer_id_t::none, "kl.vorlix.two_factor_key").get().is_empty())
        (void)time_us(); // logins need it, also when the relay has gone
    if (greeting->alias.is_empty() &&
        setting_t<bool>(store_, layer_id_t::none, "kl.features.register_alias").get())
        register_alias();

    array_t<network_record_t> networks;
    msg_loop_t thread; // the system's files tell them
    thread.start("networks");
    if (!fiber::fiber_run_on(thread, [&] { route_table_scan(networks); }) || line().greeting != greeting)
        return;
    const string_t hash = network_identity_text(networks, std::chrono::system_clock::now());
    if (hash == network_hash_.get())
        return;
    const auto report = make_ref<state_report_request_t>();
    report->networks.swap(networks);
    ref_ptr<state_report_response_t> response;
    if (const result_t result = request_wait(report, response); result.is_success())
        network_hash_.set(hash);
    else
        log_write_l4(log_, "the relay doesn't take the networks: %S", result.to_string());
}

void vorlix_client::register_alias() {
    const auto request = make_ref<register_request_t>();
    request->name_space = product_config_prefix();
    request->flags = register_request_t::has_alias;
    request->alias = host_name_short();
    const auto read = [this]<class T>(T& value, const char* key) {
        value = setting_t<T>(store_, layer_id_t::none, key).get();
    };
    bool is_wanted = false;
    read(is_wanted, "kl.vorlix.register.add_to_namespace");
    if (is_wanted) {
        request->flags |= register_request_t::add_to_namespace;
        read(request->namespace_id, "kl.vorlix.register.namespace_id");
    }
    read(is_wanted, "kl.vorlix.register.add_to_roster");
    if (is_wanted) {
        string_t tags;
        request->flags |= register_request_t::add_to_roster;
        read(request->roster_id, "kl.vorlix.register.roster_id");
        read(tags, "kl.vorlix.register.roster_tags");
        string_split(tags, request->roster_tags, ';', false);
    }
    ref_ptr<register_response_t> response; // on_packet() takes the alias
    if (const result_t result = request_wait(request, response); !result.is_success())
        log_write_l4(log_, "the relay doesn't register this computer: %S", result.to_string());
}

void vorlix_client::report_machine(const machine_info_t& machine) {
    machine_ = machine;
    send_machine();
}

void vorlix_client::send_machine() {
    if (!machine_ || state() != state_t::connected)
        return;
    client_info_packet_t packet;
    packet.machine = *machine_;
    byte_fifo_t body;
    byte_writer_be_t writer(body);
    packet.write_body(writer);
    if (const string_t hash = blob_to_hex(sha1_blob(body.unread()));
        hash != machine_hash_.get() && send_packet(packet).is_success())
        machine_hash_.set(hash);
}

} // namespace vorlix
