#pragma once

#include <span>
#include <vector>

#include "actor/wait.h"
#include "feature/records.h"
#include "feature/service_process.h"
#include "feature/viewer_rights.h"
#include "link/connection.h"
#include "protocol/peer/channels.h"
#include "protocol/peer/records.h"
#include "protocol/registry.h"

namespace app {

// How far a session is in its service, a bit each.
enum session_state_t : uint32_t {
    connecting = 1, // the computers, or their services
    waiting = 2,    // for a user
    running = 4,    // the viewer is in
    closing = 8,
    closed = 16,
};

// A session in the service, as its features see it. All of it belongs to the session's fiber, which carries
// every key and picture: nobody waits there.
class service_line_t {
public:
    virtual session_side_t side() const = 0;
    virtual service_process_t& process() = 0;
    virtual const vorlix::remote_t& remote() const = 0; // the other computer
    virtual bool is_for(peer::session_channel_bit_t channel) const = 0;
    virtual const ref_ptr<fiber::fiber_t>& fiber() const = 0;

    virtual void tell_peer(const peer::record_t& record) = 0;
    virtual void
    tell_local(const packet_t& record) = 0;            // the window here, or the backend; none: it is dropped
    virtual bool has_room(uint32_t channel) const = 0; // on the line. Whoever sends much waits for it

    virtual const viewer_rights_t& rights() const = 0;
    virtual ipc_process_t process_here() const = 0; // the window or the backend

    virtual void end(result_t result) = 0;

protected:
    ~service_line_t() = default;
};

// A record that the service itself takes, and what follows. All others pass from end to end.
struct service_route_t {
    enum class source_t : uint8_t { peer, local };
    source_t from;
    uint8_t type;
    uint32_t states; // in which it means something; at any other time it is ignored
    bool (*add_class)(prot_registry_t&);
    callable_t<bool(const packet_t&)> call; // false when the record is of another class
};

template <class Record>
service_route_t make_route(service_route_t::source_t from, uint32_t states,
                           callable_t<void(const Record&)> call) {
    return {from,
            Record::packet_info.type,
            states,
            [](prot_registry_t& records) { return records.add<Record>(); },
            [call = std::move(call)](const packet_t& record) {
                const bool is_its = record.is<Record>();
                if (is_its)
                    call(static_cast<const Record&>(record));
                return is_its;
            }};
}

// What the service does for one subject of a session, as long as the viewer is in: tunnels, VPN, recording.
class service_feature_t {
public:
    // The rights that this computer can give thanks to it.
    explicit service_feature_t(std::vector<permission_id_t> rights = {}) : rights_(std::move(rights)) {}
    virtual ~service_feature_t() = default;
    service_feature_t(const service_feature_t&) = delete;
    service_feature_t& operator=(const service_feature_t&) = delete;
    const std::vector<permission_id_t>& rights() const { return rights_; }

    // Its rows of the session's table, made by from_peer() and from_local(). What comes there may come
    // without the right to it.
    virtual std::vector<service_route_t> routes() { return {}; }

    virtual void on_rights_changed() {} // of the viewer; the first time when he is in
    virtual void on_line_changed() {}   // has_room() has
    // What the session's fiber receives, as the messages of the feature's sockets. False for another's.
    virtual bool handle(const fiber::msg_t& /*message*/) { return false; }
    // All that passes from end to end, in both directions. A feature that wants it says so.
    virtual bool watches() const { return false; }
    virtual void on_passing(std::span<const uint8_t> /*record*/, service_route_t::source_t /*from*/) {}
    // The connection has gone, and with it the session. Here it may wait.
    virtual void finish() {}

protected:
    template <class Record, class Self>
    static service_route_t from_peer(Self* self, void (Self::*handler)(const Record&)) {
        return make_route<Record>(service_route_t::source_t::peer, running, {self, handler});
    }
    template <class Record, class Self>
    static service_route_t from_local(Self* self, void (Self::*handler)(const Record&)) {
        return make_route<Record>(service_route_t::source_t::local, running, {self, handler});
    }

private:
    const std::vector<permission_id_t> rights_;
};

} // namespace app
