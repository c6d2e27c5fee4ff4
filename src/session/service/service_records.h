#pragma once

#include <cstdint>
#include <utility>

#include "config/store.h"
#include "net/relay_status.h"
#include "protocol/packet.h"
#include "relay/packets/machine.h"

// What every process and its service tell each other. The records of one subject lie with that subject.
namespace ipc {

using namespace base;

// Somebody has changed the file of a layer: read it again. The service passes it on to all others who have
// it.
struct settings_changed_t : packet_class_t<settings_changed_t, 7, 0> {
    layer_id_t layer = layer_id_t::any;

    void fields(record_io_t& io) override { io.u32(layer); }
};

// Settings that a managing party fixes from afar.
struct managed_values_t {
    bool is_change = false; // to those that hold; else these take the place of all
    array_t<config_override_t> set = {};
    array_t<config_override_t> removed = {};

    void fields(record_io_t& io);
    void apply(config_store_t& store) const;
};
// Where there are such settings, the service's greeting begins with them, and it serves nothing else before
// the process says that it has them.
struct managed_settings_t : packet_class_t<managed_settings_t, 98, 0> {
    managed_values_t values;

    managed_settings_t() = default;
    explicit managed_settings_t(managed_values_t its_values) : values(std::move(its_values)) {}
    void fields(record_io_t& io) override { io.record(values); }
};
struct managed_settings_taken_t : packet_class_t<managed_settings_taken_t, 99, 0> {
    void fields(record_io_t&) override {}
};

// How the service is connected, for frontends: at once, and after each change.
struct network_state_t : packet_class_t<network_state_t, 89, 0> {
    vorlix::relay_status_t relay;
    uint16_t port = 0; // at which other computers can call this one; 0 for none

    void fields(record_io_t& io) override { io.record(relay).u16(port); }
};

// For the relay network.
struct describe_machine_t : packet_class_t<describe_machine_t, 19, 0> {
    vorlix::machine_info_t machine;

    void fields(record_io_t& io) override { io.record(machine); }
};

// What viewers take from the local user, told by a backend before each change. When it crashes, the service
// has that undone. It is also the backend's sign of life, and comes again at least each `sign_ms`, or
// `rest_sign_ms` while nothing is taken: one that hangs can't give anything back, and is killed.
struct blocked_devices_t : packet_class_t<blocked_devices_t, 74, 0> {
    static constexpr uint32_t sign_ms = 2000, rest_sign_ms = 10000;

    array_t<uint32_t> devices; // that are switched off, by their XInput numbers
    bool is_dark = false;

    bool has_any() const { return is_dark || !devices.is_empty(); }

    void fields(record_io_t& io) override;
};

} // namespace ipc
