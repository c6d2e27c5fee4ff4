#pragma once

#include <memory>
#include <source_location>
#include <utility>

#include "actor/fiber.h"
#include "actor/message.h"

namespace fiber {

// Through its port an object (a stream, a socket, a connector) reports to the fiber of its owner. The object
// derives from the port or contains it, and declares its reports with FIBER_NOTICE.
//
//   send<packet_msg_t>(bytes, true);                                     in the object, on any thread
//   const auto got = fiber_wait_for<packet_msg_t>(*stream);              in its owner's fiber
//
// An object goes from one fiber to another by unbind_loop() here and bind_current_loop() there. Reports that
// were not received move with it, in their order; reports of an object that is gone are never received.
class port_actor_t : public sender_t, private actor_t {
public:
    explicit port_actor_t(bool bind_now = true);
    ~port_actor_t() override;
    port_actor_t(const port_actor_t&) = delete;
    port_actor_t& operator=(const port_actor_t&) = delete;

    template <class Notice, class... Args>
    void send(Args&&... args) {
        send(make_ref<Notice>(this, std::forward<Args>(args)...));
    }
    void send(ref_ptr<msg_t> message);

    void bind_current_loop(); // to the calling fiber
    void unbind_loop();       // reports now wait in the port
    void purge();             // drops those that the owner hasn't received
    // A mistake in the program unless the owner's fiber calls.
    void check_thread(std::source_location caller = std::source_location::current()) const;

    scheduler_t& scheduler() const { return scheduler_; }

private:
    // Where reports go. Those of other threads find out when they have reached the scheduler's thread.
    struct route_t {
        fiber_t* fiber = nullptr;
        std::vector<ref_ptr<msg_t>> pending;
        bool is_closed = false;

        void deliver(ref_ptr<msg_t> message);
    };

    void detach(fiber_t& fiber) override;

    log_source_t log_{"port"};
    scheduler_t& scheduler_;
    const std::shared_ptr<route_t> route_ = std::make_shared<route_t>();
};

} // namespace fiber
