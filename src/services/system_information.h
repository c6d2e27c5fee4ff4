#pragma once

#include <atomic>
#include <mutex>

#include "feature/session_feature.h"

namespace peer {

// What the host's own tools say of it. Texts may be empty.
struct system_information_t : packet_class_t<system_information_t, 30, 0, record_t> {
    enum : uint32_t { has_failed = 1, is_forbidden = 2 }; // flags; nothing else is filled in then

    struct network_t {
        string_t name = {}, mac = {}, ip = {}, netmask = {}, gateway = {}, dhcp = {}, dns = {};
        void fields(record_io_t& io) { io.string(name, mac, ip, netmask, gateway, dhcp, dns); }
    };
    struct processor_t {
        string_t model;
        uint32_t count = 0;
        void fields(record_io_t& io) { io.string(model).u32(count); }
    };
    struct item_t {
        string_t name = {};
        uint64_t size = 0; // in bytes; 0 is unknown
        void fields(record_io_t& io) { io.string(name).u64(size); }
    };
    struct monitor_t {
        string_t name;
        uint32_t width = 0, height = 0;
        void fields(record_io_t& io) { io.string(name).u32(width, height); }
    };

    array_t<network_t> networks;
    array_t<processor_t> processors; // of each kind
    array_t<item_t> disks, graphics;
    array_t<monitor_t> monitors;
    string_t mainboard, computer, user, domain, system, version;
    uint8_t bits = 0;
    uint64_t memory = 0; // in bytes
    uint32_t flags = 0;

    uint8_t channel() const override { return 6; }
    void fields(record_io_t& io) override;
};

} // namespace peer

namespace app {

// Asks the system's tools, for two seconds at most. What none of them tells stays empty.
void find_system_information(x_dispatcher_t& x11, peer::system_information_t& found);

// Their reports, read on their own.
void read_processors(char_view_t cpuinfo, array_t<peer::system_information_t::processor_t>& processors);
void read_disks(char_view_t lsblk, array_t<peer::system_information_t::item_t>& disks);
void read_gateway(char_view_t routes, array_t<peer::system_information_t::network_t>& networks);

// Tells the viewer about this computer, where he may know it.
class system_information_source_t final : public session_feature_t {
public:
    explicit system_information_source_t(feature_session_t& session);

private:
    std::optional<answer_t> on_command(session_command_t command, int32_t argument) override;
    void answer();

    feature_session_t& session_;
    std::atomic<bool> is_busy_ = false;
    msg_port_t workers_;
};

// The viewer's side, for his windows: each question gets a new answer, which update_windows() tells of.
class system_information_t final : public session_feature_t {
public:
    explicit system_information_t(feature_session_t& session) : session_(session) {}

    void ask();
    ref_ptr<peer::system_information_t> answer() const; // null until it is there

private:
    std::vector<record_handler_t> peer_handlers() override;
    void on_command_result(const peer::command_result_t& result) override;
    void take(ref_ptr<peer::system_information_t> answer);

    feature_session_t& session_;
    mutable std::mutex mutex_;
    ref_ptr<peer::system_information_t> answer_;
};

} // namespace app
