#pragma once

#include <memory>
#include <vector>

#include "base/threads/dispatcher.h"
#include "base/threads/event.h"
#include "base/threads/poller.h"
#include "base/threads/thread.h"

namespace base {

// A thread that runs what others post to it, and watches descriptors and events:
//
//   msg_loop_t loop;
//   loop.start("whiteboard");
//   loop.post([this] { redraw(); });
//   loop.watch_add(connection, [this] { read_input(); }); // whenever there is something to read
//   loop.stop();
//
// It may be started again. A derived class stops the loop in its own destructor.
class msg_loop_t : public dispatcher_t {
public:
    ~msg_loop_t() override;

    void start(const char* name); // returns when the thread runs
    void stop();                  // returns when it has ended; what was posted before still runs
    bool is_running() const { return thread_.is_running(); }
    bool is_current() const override { return thread_.is_self(); }

    // These four may be called on any thread; the change has been made on the loop's when they return, so a
    // watched object may go away right after its removal. The caller holds no lock.
    //
    // A hang-up or an error makes an object ready too: the call finds it when it reads.
    void watch_add(waitable_t& object, callable_t<void()> ready);
    // All its watches, or only those whose call is bound to an object.
    void watch_remove(const waitable_t& object, const void* bound_object = nullptr);
    void set_periodic(uint32_t interval_ms, callable_t<void()> call); // there is one
    void clear_periodic() { set_periodic(0, {}); }

protected:
    virtual void on_wait(bool /*begins*/) {} // on the thread, before and after each wait
    void wake(bool was_empty) override {
        if (was_empty)
            queued_.signal();
    }

private:
    struct watch_t {
        waitable_t* object;
        uint64_t id;
        callable_t<void()> ready;
        bool has_failed = false;
    };

    void run();
    void change(callable_t<void()> change);
    void poll_watches();
    void serve(const poller_t::ready_t& ready);

    log_source_t log_{"message loop"};
    thread_t thread_{callable_t<void()>(this, &msg_loop_t::run)};
    event_t queued_;
    semaphore_t started_;

    // Only the thread itself touches what follows.
    bool is_stopping_ = false;
    poller_t poller_;
    std::vector<std::shared_ptr<watch_t>> watches_;
    uint64_t last_id_ = 0;
    uint32_t interval_ms_ = 0;
    callable_t<void()> periodic_;
    uint64_t periodic_due_ = 0;
};

} // namespace base
