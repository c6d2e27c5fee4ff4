#pragma once

#include <cstdint>
#include <memory>

#include "actor/wait.h"
#include "base/containers/callable.h"
#include "base/processes/process.h"
#include "ipc/link.h"
#include "ipc/records.h"
#include "net/record_port.h"
#include "net/stream.h"

namespace app {

// The process at the other end of a link. The kernel says which one it is, and whose; the rest is its own
// word, which the service has checked.
struct ipc_process_t {
    process_handle_t handle = {};
    uint32_t user_id = UINT32_MAX;
    ipc::role_t role = ipc::role_t::unknown;
    uint32_t login_session = UINT32_MAX;

    string_t to_string() const; // "4711 (backend:2)"
};

// A link for a fiber, which receives
//
//   record_msg_t      a record of a class that the port knows (see record_port_t)
//   blob_msg_t        any other
//   writable_msg_t    all output has left, or the link has ended: the answer to request_writable()
//   close_msg_t       the end of the link, after its last record
//
// Reading pauses while 1 MiB of them wait in the fiber's queue, so the sender notices. What the fiber sets
// aside, as while it waits for one record in particular, counts too. Once the sender has gone, all that he
// has left comes at once, and the end.
class ipc_port_t final : public vorlix::record_port_t {
public:
    // What all links of one user hold in memory together. Who makes it too much loses a link. A backend has
    // one for each viewer, and what its user copies, up to 64 MB, comes over all of them at once.
    struct user_t {
        uint32_t links = 0;
        uint64_t memory = 0;
    };
    static uint64_t max_user_memory();

    explicit ipc_port_t(link_end_t end, ipc_process_t process = {}, std::shared_ptr<user_t> user = nullptr);
    ~ipc_port_t() override;

    // The first record, before anything else is read. Empty when the link ends, the time is over or the fiber
    // is to end, and when the record isn't of a class that the port knows.
    ref_ptr<packet_t> receive_record(fiber::deadline_t deadline = {});
    void start(); // all that follows, for the calling fiber

    void send(const packet_t& record);
    uint32_t pending_output() const { return link_.pending_output(); }
    void request_writable(); // several requests get one answer
    void end() { link_.end(); }

    bool has_unheard() const { return link_.has_unheard(); }

    const ipc_process_t& process() const { return process_; }

    // The service opens one more link to the same process, which takes it with ipc_channel_t::accept(). Empty
    // when 32 wait there, or the process is gone.
    ref_ptr<ipc_port_t> open_link();

private:
    friend class ipc_service_t;
    struct intake_t;
    template <class Notice>
    struct counted_t;
    FIBER_NOTICE(wakeup_msg_t);

    ref_ptr<fiber::msg_t> handle(ref_ptr<fiber::msg_t> message) override { return message; }
    void on_wakeup();
    void unwatch();
    void read();
    static void read_later(const std::shared_ptr<intake_t>& intake);
    void deliver(std::span<const uint8_t> record);
    void count_memory();

    link_t link_;
    ipc_process_t process_;
    const std::shared_ptr<user_t> user_;
    uint64_t counted_memory_ = 0;
    callable_t<void()> on_end_; // for the service's list; called once

    const std::shared_ptr<intake_t> intake_;
    bool is_started_ = false;
    bool is_watched_ = true; // until the other end is gone
    bool has_closed_ = false;
    bool is_writable_wanted_ = false;
};

} // namespace app
