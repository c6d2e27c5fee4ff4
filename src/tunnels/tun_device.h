#pragma once

#include "actor/port_actor.h"
#include "base/bytes/blob.h"
#include "base/errors/log.h"
#include "base/net/address.h"
#include "base/threads/waitable.h"

namespace app {

// A network interface of this computer whose other end is this object: what the system sends there is read
// here. It exists for as long as the object, or until close(). All for root only, and without waiting.
class tun_device_t final : public fiber::port_actor_t {
public:
    FIBER_NOTICE(readable_msg_t);

    ~tun_device_t() override { close(); }

    static bool is_available(); // the system has the driver

    // Up, with its own address and that at the other end. False, and logged, where the system refuses.
    bool open(ipv4_t own, ipv4_t other, ipv4_t netmask);
    void close();
    bool is_open() const { return device_.is_valid(); }
    const string_t& name() const { return name_; }

    // The next packet, an empty one when there is none now. False when the interface has gone.
    bool read(blob_t& packet);
    bool write(std::span<const uint8_t> packet); // false where the system doesn't take it
    void request_readable();

private:
    log_source_t log_{"tun"};
    fd_handle_t device_;
    string_t name_;
};

} // namespace app
