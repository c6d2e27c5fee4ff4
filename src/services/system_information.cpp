#include "services/system_information.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <sstream>

#include "base/net/host.h"
#include "base/processes/command.h"
#include "base/system/platform.h"
#include "base/system/user.h"
#include "base/system/version.h"
#include "base/text/parse.h"
#include "display/screen_layout.h"

namespace peer {

void system_information_t::fields(record_io_t& io) {
    array_t<item_t> unused_items; // other versions of the program fill these two
    string_t unused_text;
    io.list(networks).list(processors).list(disks).list(unused_items).list(graphics).list(monitors);
    io.string(mainboard, computer, user, domain, system, version, unused_text);
    io.u8(bits).u64(memory).u32(flags);
}

} // namespace peer

namespace app {

using information_t = peer::system_information_t;

namespace {

constexpr uint32_t patience_ms = 2000;

template <class Call>
void each_line(char_view_t text, Call call) {
    while (!text.empty()) {
        const size_t end = std::min(text.find('\n'), text.size());
        call(text.substr(0, end));
        text = view_from(text, end + 1);
    }
}

std::string file_text(const string_t& path) {
    std::ifstream file(path.c_str());
    std::ostringstream text;
    text << file.rdbuf();
    return text.str();
}
string_t first_line(const string_t& path) {
    const std::string text = file_text(path);
    return view_trim(char_view_t(text).substr(0, text.find('\n')));
}

string_t address_text(const sockaddr* address) {
    char text[INET6_ADDRSTRLEN] = {};
    if (!address)
        return {};
    const void* const bytes =
        address->sa_family == AF_INET
            ? static_cast<const void*>(&reinterpret_cast<const sockaddr_in*>(address)->sin_addr)
            : &reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr;
    inet_ntop(address->sa_family, bytes, text, sizeof(text));
    return text;
}

void find_networks(array_t<information_t::network_t>& networks) {
    ifaddrs* all = nullptr;
    if (getifaddrs(&all) != 0)
        return;
    for (const ifaddrs* entry = all; entry; entry = entry->ifa_next) {
        const bool is_address = entry->ifa_addr && (entry->ifa_addr->sa_family == AF_INET ||
                                                    entry->ifa_addr->sa_family == AF_INET6);
        const string_t name = entry->ifa_name;
        if (!is_address || name == "lo")
            continue;
        auto network = std::ranges::find(networks, name, &information_t::network_t::name);
        if (network == networks.end()) {
            networks.push({name, first_line("/sys/class/net/" + name + "/address")});
            network = networks.end() - 1;
        }
        const bool is_first = network->ip.is_empty();
        network->ip += (is_first ? "" : ", ") + address_text(entry->ifa_addr);
        network->netmask += (is_first ? "" : ", ") + address_text(entry->ifa_netmask);
    }
    freeifaddrs(all);

    string_t servers;
    each_line(file_text("/etc/resolv.conf"), [&](char_view_t line) {
        line = view_trim(line);
        if (line.starts_with("nameserver"))
            servers.append_separated(view_trim(line.substr(line.find_first_of(" \t") + 1)), ", ");
    });
    for (information_t::network_t& network : networks)
        network.dns = servers;
}

} // namespace

// "default via 192.168.1.1 dev eth0 proto dhcp metric 100"
void read_gateway(char_view_t routes, array_t<information_t::network_t>& networks) {
    std::istringstream words{std::string(routes.substr(std::min(routes.find("default"), routes.size())))};
    std::string keyword, via, gateway, dev, name;
    words >> keyword >> via >> gateway >> dev >> name;
    for (information_t::network_t& network : networks) {
        if (via == "via" && dev == "dev" && network.name == string_t(name))
            network.gateway.append_separated(gateway, ", ");
    }
}

// One block of lines for each thread of each processor; "physical id" names the processor.
void read_processors(char_view_t cpuinfo, array_t<information_t::processor_t>& processors) {
    std::vector<uint32_t> ids; // of each entry
    string_t model;
    uint32_t id = 0;
    each_line(cpuinfo, [&](char_view_t line) {
        const char_view_t value = view_from(line, line.find(':') + 2);
        if (line.starts_with("model name")) {
            model = value;
        } else if (line.starts_with("physical id")) {
            (void)string_parse_uint32(value, id);
        } else if (line.empty()) {
            const auto known = std::ranges::find(ids, id);
            if (known == ids.end()) {
                ids.push_back(id);
                processors.push({model, 1});
            } else {
                ++processors.at(static_cast<uint32_t>(known - ids.begin())).count;
            }
            model.clear();
            id = 0;
        }
    });
}

// "  512110190592 Samsung SSD 970"; one without a name is no disk that somebody could mean
void read_disks(char_view_t lsblk, array_t<information_t::item_t>& disks) {
    each_line(lsblk, [&](char_view_t line) {
        line = view_trim(line);
        const size_t end = std::min(line.find(' '), line.size());
        uint64_t size = 0;
        (void)string_parse_uint64(line.substr(0, end), size);
        if (const char_view_t name = view_trim(line.substr(end)); !name.empty())
            disks.push({name, size});
    });
}

void find_system_information(x_dispatcher_t& x11, information_t& found) {
    const string_array_t commands[] = {{"ip", "route"},
                                       {"ip", "-6", "route"},
                                       {"lsblk", "-ndbio", "SIZE,MODEL"},
                                       {"lspci"},
                                       {"domainname", "-A"}};
    const auto reports = run_commands(commands, patience_ms);
    find_networks(found.networks);
    read_gateway(reports[0].output, found.networks);
    read_gateway(reports[1].output, found.networks);
    read_processors(file_text("/proc/cpuinfo"), found.processors);
    read_disks(reports[2].output, found.disks);
    each_line(reports[3].output, [&](char_view_t line) {
        if (line.find("VGA") != line.npos && found.graphics.is_empty())
            found.graphics.push({view_trim(line.substr(line.rfind(':') + 1))});
    });
    found.domain = view_trim(reports[4].output.view().substr(0, reports[4].output.view().find('\n')));

    const screen_layout_t layout = screen_t(x11).layout();
    for (const monitor_t& monitor : layout.monitors())
        found.monitors.push({monitor.name,
                             static_cast<uint32_t>(monitor.rect.width()),
                             static_cast<uint32_t>(monitor.rect.height())});
    const string_t vendor = first_line("/sys/devices/virtual/dmi/id/board_vendor");
    const string_t board = first_line("/sys/devices/virtual/dmi/id/board_name");
    if (!vendor.is_empty() && !board.is_empty())
        found.mainboard = vendor + " " + board;
    found.computer = host_name_short();
    found.user = user_name_lookup();
    found.system = distribution_description();
    found.version = program_version().to_string();
    found.bits = is_64bit_machine() ? 64 : 32;
    found.memory = system_total_ram();
}

system_information_source_t::system_information_source_t(feature_session_t& session)
    : session_feature_t({permission_id_t::sysinfo}), session_(session),
      workers_(session.process().pool.workers()) {
    workers_.open();
}

std::optional<session_feature_t::answer_t> system_information_source_t::on_command(session_command_t command,
                                                                                   int32_t /*argument*/) {
    if (command != session_command_t::sysinfo)
        return {};
    if (!is_busy_.exchange(true))
        workers_.post({this, &system_information_source_t::answer});
    return peer::command_result_t::done;
}

void system_information_source_t::answer() {
    information_t found;
    if (session_.permission_state(permission_id_t::sysinfo).is_active())
        find_system_information(session_.process().x11, found);
    else
        found.flags = information_t::is_forbidden;
    is_busy_ = false;
    session_.send(found);
}

void system_information_t::ask() {
    take(nullptr);
    session_.command(session_command_t::sysinfo, 0);
}

ref_ptr<information_t> system_information_t::answer() const {
    const std::lock_guard guard(mutex_);
    return answer_;
}

std::vector<record_handler_t> system_information_t::peer_handlers() {
    return {record_handler<information_t>([this](const auto& answer) {
        take(answer);
        session_.update_windows();
    })};
}

// An older program doesn't know the question.
void system_information_t::on_command_result(const peer::command_result_t& result) {
    if (session_command_t{result.command} != session_command_t::sysinfo)
        return;
    const auto nothing = make_ref<information_t>();
    nothing->flags = information_t::has_failed;
    take(nothing);
    session_.update_windows();
}

void system_information_t::take(ref_ptr<information_t> answer) {
    const std::lock_guard guard(mutex_);
    answer_ = std::move(answer);
}

} // namespace app
