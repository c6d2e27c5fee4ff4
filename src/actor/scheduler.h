#pragma once

#include <atomic>
#include <chrono>
#include <deque>
#include <list>
#include <map>
#include <memory>
#include <set>
#include <source_location>
#include <utility>

#include "actor/fiber.h"
#include "base/containers/callable.h"
#include "base/errors/log.h"
#include "base/threads/locks.h"
#include "base/threads/poller.h"

namespace fiber {

using timer_id_t = uint64_t; // never 0, and never used again

FIBER_MSG(timer_msg_t, (timer_id_t, id)); // a timer of scheduler_t::add_timer() has expired

// The loop on whose thread all fibers of the process run, with their timers, the descriptors that they wait
// for, and the calls that other threads post.
//
//   scheduler_t scheduler;
//   fiber_create(scheduler, [] { serve(); });
//   return scheduler.run();
//
// Fibers that it has when it is destroyed end as they do in run().
class scheduler_t {
public:
    scheduler_t();
    ~scheduler_t();
    scheduler_t(const scheduler_t&) = delete;
    scheduler_t& operator=(const scheduler_t&) = delete;

    // Returns the quit code when all fibers have ended: by themselves, or because of a quit. Then each of
    // them gets a quit_msg_t, none of its waits lasts any longer, and if it still goes on, a quit_exception_t
    // unwinds it.
    uint32_t run();

    // From any thread.
    void quit();
    void set_quit_code(uint32_t code); // also quits; the first code other than 0 stays
    void post_call(callable_t<void()> call);
    bool on_own_thread() const;
    bool is_closing() const { return is_closing_; } // on its own thread: whether no wait lasts any longer

    // Also from any thread. A timer posts its message to the fiber, or a timer_msg_t when it was given none.
    // Once that has happened it can't be cancelled any more, and the result is false.
    timer_id_t add_timer(ref_ptr<fiber_t> fiber, uint32_t ms, ref_ptr<msg_t> message = {});
    bool cancel_timer(timer_id_t id);

    // From the scheduler's thread only. The handler runs there too, outside of all fibers, with the events
    // that are ready. Adding an object again replaces its handler only; removing one that isn't there raises.
    void watch_add(waitable_t& object, uint32_t events, callable_t<void(uint32_t)> handler);
    void watch_remove(waitable_t& object);
    bool poll_modify(const waitable_t& object, uint32_t events, poller_t::change_t change);

private:
    friend class fiber_t;
    friend ref_ptr<fiber_t> fiber_create(scheduler_t&, callable_t<void()>);
    friend ref_ptr<fiber_t> fiber_spawn(callable_t<void()>);
    using clock_t = std::chrono::steady_clock;

    struct timer_entry_t {
        clock_t::time_point moment;
        ref_ptr<fiber_t> fiber;
        ref_ptr<msg_t> message;
    };
    struct watch_t {
        uint64_t number; // tells it from later ones of an object at the same address
        std::shared_ptr<const callable_t<void(uint32_t)>> handler;
    };

    void add_fiber(const ref_ptr<fiber_t>& fiber);
    ref_ptr<fiber_t> find_child(const fiber_t& parent) const;

    void step();
    void run_until_ended(const fiber_t& fiber);
    uint32_t next_timeout();
    void run_timers();
    void run_watches();
    void run_calls();
    void run_call(const callable_t<void()>& call);
    void run_fibers(std::chrono::milliseconds at_most);
    void end_fibers();
    void check_thread(std::source_location caller = std::source_location::current()) const;

    log_source_t log_{"scheduler"};
    const std::shared_ptr<call_queue_t> calls_;
    std::deque<callable_t<void()>> taken_calls_;
    poller_t poller_;
    const std::unique_ptr<context_t> context_; // of the code that calls run()

    std::list<ref_ptr<fiber_t>> fibers_; // all that haven't finished, in the order of their creation
    std::deque<fiber_t*> ready_;         // those of them that have something to do

    mutex_t timer_mutex_;
    std::map<timer_id_t, timer_entry_t> timers_;
    std::set<std::pair<clock_t::time_point, timer_id_t>> timer_order_;
    timer_id_t next_timer_id_ = 1;

    std::map<const waitable_t*, watch_t> watches_;
    uint64_t next_watch_number_ = 1;
    static constexpr uint64_t no_watch = UINT64_MAX;
    uint64_t handled_watch_ = no_watch; // whose handler runs

    std::atomic<uint32_t> quit_code_ = 0;
    std::atomic<bool> is_quitting_ = false;
    bool is_closing_ = false;
};

} // namespace fiber
