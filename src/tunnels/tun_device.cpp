#include "tunnels/tun_device.h"

#include <fcntl.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <netinet/in.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "actor/scheduler.h"
#include "base/net/host.h"

namespace app {

namespace {

constexpr char device_path[] = "/dev/net/tun";
constexpr uint32_t longest_packet = 20480;

} // namespace

bool tun_device_t::is_available() {
    return access(device_path, F_OK) == 0;
}

bool tun_device_t::open(ipv4_t own, ipv4_t other, ipv4_t netmask) {
    close();
    fd_handle_t device(::open(device_path, O_RDWR | O_NONBLOCK | O_CLOEXEC));
    const fd_handle_t control(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    ifreq request{}; // the system puts a number into the name, and keeps it here
    const string_t names = string_format("%s%%d", vpn_interface_name);
    names.view().copy(request.ifr_name, sizeof(request.ifr_name) - 1);
    const auto ask = [&](int descriptor, unsigned long what, const char* name) {
        if (::ioctl(descriptor, what, &request) == 0)
            return true;
        log_write_l4(log_, "%s: %s", name, std::strerror(errno));
        return false;
    };
    const auto set = [&](unsigned long what, ipv4_t address, const char* name) {
        sockaddr_in value{};
        value.sin_family = AF_INET;
        value.sin_addr.s_addr = htonl(address.value());
        std::memcpy(&request.ifr_addr, &value, sizeof(value));
        return ask(control.fd(), what, name);
    };
    if (!device.is_valid() || !control.is_valid()) {
        log_write_l4(log_, "%s: %s", device_path, std::strerror(errno));
        return false;
    }
    request.ifr_flags = IFF_TUN | IFF_NO_PI;
    const bool is_up =
        ask(device.fd(), TUNSETIFF, "TUNSETIFF") && set(SIOCSIFADDR, own, "SIOCSIFADDR") &&
        set(SIOCSIFDSTADDR, other, "SIOCSIFDSTADDR") && set(SIOCSIFNETMASK, netmask, "SIOCSIFNETMASK") &&
        ask(control.fd(), SIOCGIFFLAGS, "SIOCGIFFLAGS") &&
        (request.ifr_flags |= IFF_UP | IFF_RUNNING, ask(control.fd(), SIOCSIFFLAGS, "SIOCSIFFLAGS"));
    if (!is_up)
        return false; // closing the device removes the interface
    name_ = request.ifr_name;
    device_ = std::move(device);
    log_write_l6(log_, "%S has %S, and %S at its other end", name_, own.to_string(), other.to_string());
    scheduler().watch_add(device_, 0, [this](uint32_t) {
        scheduler().poll_modify(device_, 0, poller_t::change_t::replace);
        send<readable_msg_t>();
    });
    return true;
}

void tun_device_t::close() {
    if (!is_open())
        return;
    scheduler().watch_remove(device_);
    device_.close();
    purge();
}

bool tun_device_t::read(blob_t& packet) {
    packet = blob_alloc(longest_packet);
    const ssize_t count = ::read(device_.fd(), packet.writable(), packet.size());
    packet.truncate(count > 0 ? static_cast<uint32_t>(count) : 0);
    if (count >= 0 || errno == EAGAIN || errno == EINTR)
        return true;
    log_write_l4(log_, "%S: %s", name_, std::strerror(errno));
    return false;
}

bool tun_device_t::write(std::span<const uint8_t> packet) {
    ssize_t count = 0;
    do
        count = ::write(device_.fd(), packet.data(), packet.size());
    while (count < 0 && errno == EINTR);
    return count == static_cast<ssize_t>(packet.size());
}

void tun_device_t::request_readable() {
    if (is_open())
        scheduler().poll_modify(device_, poll_read, poller_t::change_t::add);
}

} // namespace app
