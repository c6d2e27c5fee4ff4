#include "roster/discovery.h"

#include <net/if.h>

#include <algorithm>
#include <array>
#include <fstream>
#include <set>

#include "base/errors/call_logged.h"
#include "base/system/program.h"
#include "base/system/random.h"

namespace app {

using vorlix::address_watch_t;
using vorlix::endpoint_t;
using vorlix::fragment_data_t;
using vorlix::udp_socket_t;

namespace {

constexpr uint32_t settle_ms = 2000; // several interfaces may change together, each in several steps
constexpr uint32_t retry_ms = 60000; // until there may be a free port
constexpr uint32_t answer_pause_ms = 3000;
constexpr uint32_t spread_ms = 1000;
constexpr uint32_t last_answers_ms = 1000; // they need that after the last announcement
constexpr uint32_t receive_buffer = 1 << 20;
constexpr uint32_t max_messages = 50, window_ms = 500; // of each address, so that nobody crowds others out
constexpr uint32_t max_useless = 10;
constexpr size_t max_senders = 1000;

std::pair<ipv4_t, uint16_t> place_of(const endpoint_t& who) {
    return {who.ipv4(), who.first_port()};
}

// How often its cable, or its station, has come or gone: also while this computer slept.
uint32_t link_changes(int32_t interface) {
    std::array<char, IF_NAMESIZE> name{};
    uint32_t count = 0;
    if (if_indextoname(static_cast<uint32_t>(interface), name.data()))
        std::ifstream(string_format("/sys/class/net/%s/carrier_changes", name.data()).c_str()) >> count;
    return count;
}

} // namespace

discovery_t::discovery_t(const settings_t& settings, const ipc::neighbour_t& own, bool is_hidden,
                         callable_t<void(uint32_t)> changed)
    : settings_(settings), seal_(settings.key), changed_(std::move(changed)), own_(own),
      is_hidden_(is_hidden), fiber_(fiber::fiber_spawn(fiber::lasting([this] { run(); }))) {}

discovery_t::~discovery_t() {
    fiber_->quit();
}

void discovery_t::set_own(const ipc::neighbour_t& own, bool is_hidden) {
    if (own == own_ && is_hidden == is_hidden_)
        return;
    own_ = own;
    is_hidden_ = is_hidden;
    fiber_->post(make_ref<own_changed_msg_t>());
}

void discovery_t::run() {
    for (fiber::timer_t* const timer : {&announce_timer_, &answer_timer_, &settle_timer_})
        timer->bind();
    const address_watch_t addresses;
    bool is_settling = false;
    begin();
    while (const auto message = fiber::fiber_receive()) {
        if (const auto* const datagram = msg_cast<udp_socket_t::data_msg_t>(*message)) {
            call_logged(log_, [&] { on_datagram(datagram->bytes, datagram->source); });
        } else if (const auto* const whole = msg_cast<fragment_data_t>(*message)) {
            call_logged(log_, [&] { on_message(whole->data, whole->sender); });
        } else if (msg_cast<own_changed_msg_t>(*message)) {
            send_to_group(0);
        } else if (msg_cast<search_again_msg_t>(*message)) {
            begin();
        } else if (msg_cast<fiber::timer_t::expired_msg_t>(*message, announce_timer_)) {
            if (!socket_)
                begin();
            else if (!is_last_announcement())
                announce();
            else
                forget_silent();
        } else if (msg_cast<fiber::timer_t::expired_msg_t>(*message, answer_timer_)) {
            send_owed_answers();
        } else if (msg_cast<address_watch_t::changed_msg_t>(*message, addresses)) {
            if (!std::exchange(is_settling, true))
                settle_timer_.start(settle_ms);
        } else if (msg_cast<fiber::timer_t::expired_msg_t>(*message, settle_timer_)) {
            is_settling = false;
            if (find_interfaces() != interfaces_)
                begin();
        }
    }
    socket_.reset();
    for (fiber::timer_t* const timer : {&announce_timer_, &answer_timer_, &settle_timer_})
        timer->unbind();
}

std::vector<discovery_t::interface_t> discovery_t::find_interfaces() {
    array_t<network_interface_t> all;
    network_interfaces_enumerate(all);
    std::vector<interface_t> found;
    for (const network_interface_t& interface : all) {
        if (interface.is_connected)
            found.push_back(
                {interface.index, interface.address, interface.netmask, link_changes(interface.index)});
    }
    return found;
}

// Announcements

void discovery_t::begin() {
    interfaces_ = find_interfaces();
    ++round_;
    announcements_ = 0;
    answered_.clear();
    useless_.clear();
    if (open_socket())
        return announce();
    log_write_l4(log_, "there is no free port");
    announce_timer_.start(retry_ms);
}

// A new one takes part on the interfaces of this moment.
bool discovery_t::open_socket() {
    socket_.reset();
    socket_.emplace();
    socket_->set_receive_buffer(receive_buffer);
    const uint16_t first = settings_.group.first_port();
    for (uint32_t i = 0; i < std::max<uint32_t>(settings_.port_range, 1); ++i) {
        port_ = static_cast<uint16_t>(first + i);
        if (socket_->bind({ipv4_t(), port_})) {
            socket_->join_group(settings_.group);
            log_write_l6(log_, "searches on %u interfaces, with port %u", interfaces_.size(), port_);
            return true;
        }
    }
    socket_.reset();
    return false;
}

bool discovery_t::is_last_announcement() const {
    return announcements_ >= settings_.repeat_limit || settings_.repeat_ms == 0;
}

void discovery_t::announce() {
    ++announcements_;
    send_to_group(discovery_datagram_t::response_needed);
    const uint32_t round_ms = (announcements_ - 1) * settings_.repeat_ms;
    // Whoever has answered just before this round does it again after his pause.
    const uint32_t rest_ms = round_ms < answer_pause_ms ? answer_pause_ms - round_ms : 0;
    announce_timer_.start(is_last_announcement() ? last_answers_ms + rest_ms : settings_.repeat_ms);
}

void discovery_t::forget_silent() {
    std::vector<uint32_t> gone;
    for (const auto& [id, round] : heard_) {
        if (round != round_)
            gone.push_back(id);
    }
    for (const uint32_t id : gone) {
        heard_.erase(id);
        neighbours_.erase(id);
        changed_(id);
    }
}

std::vector<blob_t> discovery_t::own_datagrams(uint32_t flags) const {
    discovery_datagram_t datagram;
    datagram.flags = flags;
    if (is_hidden_)
        datagram.flags |= discovery_datagram_t::hidden;
    datagram.port = port_;
    datagram.network_id = settings_.network_id;
    datagram.sender = own_;
    datagram.prefix = product_config_prefix();
    if (settings_.is_verbose)
        log_write_l6(log_, "sends %S", datagram.to_string());
    return fragments_.split(seal_.close(datagram));
}

void discovery_t::send_to_group(uint32_t flags) {
    if (!socket_)
        return;
    const std::vector<blob_t> datagrams = own_datagrams(flags);
    std::set<int32_t> used; // one may have several addresses
    for (const interface_t& interface : interfaces_) {
        if (!used.insert(interface.index).second || !socket_->set_multicast_interface(interface.index))
            continue;
        for (uint32_t i = 0; i < settings_.port_range; ++i) {
            const auto port = static_cast<uint16_t>(settings_.group.first_port() + i);
            for (const blob_t& datagram : datagrams)
                socket_->send_to({settings_.group.ipv4(), port}, datagram);
        }
    }
}

// What others say

// Anybody could send a recorded datagram again in another's name, who would get the answers. So both have to
// be in one network with this computer.
bool discovery_t::is_near(ipv4_t address) const {
    return std::ranges::any_of(interfaces_, [&](const interface_t& interface) {
        return ((address.value() ^ interface.address.value()) & interface.netmask.value()) == 0;
    });
}

void discovery_t::on_datagram(std::span<const uint8_t> bytes, const endpoint_t& sender) {
    if (!is_near(sender.ipv4()))
        return;
    if (useless_.size() > max_senders)
        useless_.clear();
    const auto known = useless_.find(place_of(sender));
    if (known != useless_.end() && known->second >= max_useless) // another relay network's, say
        return;
    if (!fragments_.receive(bytes, sender))
        ++useless_[place_of(sender)];
}

void discovery_t::on_message(const blob_t& message, const endpoint_t& sender) {
    if (window_end_.is_never() || window_end_.left() == 0) {
        window_end_ = window_ms;
        accepted_.clear();
    }
    if (accepted_.size() >= max_senders && !accepted_.contains(sender.ipv4()))
        return;
    if (++accepted_[sender.ipv4()] > max_messages)
        return;
    const auto datagram = seal_.open(message);
    if (!datagram) {
        ++useless_[place_of(sender)];
        return log_write_l5(log_, "%S has sent what nobody here can read", sender.to_string());
    }
    if (settings_.is_verbose)
        log_write_l6(log_, "%S has sent %S", sender.to_string(), datagram->to_string());
    const bool is_own =
        datagram->port == port_ &&
        std::ranges::find(interfaces_, sender.ipv4(), &interface_t::address) != interfaces_.end();
    if (is_own || datagram->revision != 0 || datagram->network_id != settings_.network_id ||
        datagram->flags & discovery_datagram_t::hidden)
        return;
    if (datagram->sender.id != own_.id && datagram->sender.id != 0)
        note(datagram->sender);
    const uint16_t port = datagram->port ? datagram->port : port_;
    const int32_t place = port - settings_.group.first_port(); // no search listens anywhere else
    if ((datagram->flags & discovery_datagram_t::response_needed) && place >= 0 &&
        place < std::max<int32_t>(settings_.port_range, 1))
        answer({sender.ipv4(), port});
}

void discovery_t::note(const ipc::neighbour_t& neighbour) {
    const auto known = neighbours_.find(neighbour.id);
    if (known == neighbours_.end() && neighbours_.size() >= max_neighbours)
        return;
    heard_[neighbour.id] = round_;
    if (known != neighbours_.end() && known->second == neighbour)
        return;
    neighbours_[neighbour.id] = neighbour;
    changed_(neighbour.id);
}

// While this computer announces itself, everybody hears of it anyway. Those who have asked meanwhile are
// answered at the end: not all at once, since in a large office all may have started together.
void discovery_t::answer(const endpoint_t& who) {
    if (answered_.size() > max_senders)
        std::erase_if(answered_, [](const auto& one) { return !one.second.is_owed; });
    const auto [known, is_new] = answered_.try_emplace(place_of(who));
    if (is_new) {
        const uint32_t rest_ms =
            is_last_announcement() ? 0 : (settings_.repeat_limit - announcements_) * settings_.repeat_ms;
        known->second.next = rest_ms ? rest_ms + random_below(spread_ms) : 1;
    }
    known->second.is_owed = true;
    send_owed_answers();
}

void discovery_t::send_owed_answers() {
    if (!socket_) // between two networks
        return;
    std::optional<uint32_t> pause;
    for (auto& [place, answered] : answered_) {
        if (!answered.is_owed)
            continue;
        if (const uint32_t left = answered.next.left(); left > 1) {
            pause = std::min(left, pause.value_or(left));
            continue;
        }
        answered = {answer_pause_ms + random_below(spread_ms), false};
        for (const blob_t& datagram : own_datagrams(0))
            socket_->send_to({place.first, place.second}, datagram);
    }
    if (pause)
        answer_timer_.start(*pause);
}

} // namespace app
