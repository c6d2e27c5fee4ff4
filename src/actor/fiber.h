#pragma once

#include <deque>
#include <memory>
#include <source_location>
#include <vector>

#include "actor/message.h"
#include "base/containers/callable.h"
#include "base/errors/exception.h"
#include "base/errors/log.h"

namespace fiber {

class call_queue_t;
class context_t;
class deadline_t;
class fiber_t;
class mailbox_t;
class scheduler_t;
struct received_t;
enum class on_quit_t { give_nothing, give_message };

FIBER_MSG(quit_msg_t);         // asks its receiver to end
FIBER_NOTICE(quit_info_msg_t); // its sender is a fiber that has ended: see fiber_t::watch()

class quit_exception_t : public exception_t {}; // unwinds a fiber that is to end

// Sees messages before the code of the fiber does.
class msg_handler_t {
public:
    virtual ~msg_handler_t() = default;

    // Returns what the fiber receives instead: mostly the message itself, or nothing once it is dealt with.
    // To make several messages of it, return the first and put the others into a mailbox_t.
    virtual ref_ptr<msg_t> handle(ref_ptr<msg_t> message) = 0;
};

// Lives on a fiber, and learns when that ends.
class actor_t {
public:
    virtual ~actor_t() = default;

    virtual void detach(fiber_t& fiber) = 0;
};

// Straight-line code that waits without stopping anyone else. All fibers share the thread of their scheduler.
// Each runs until it waits for a message, so they need no locks among themselves, and never block.
//
//   const auto worker = fiber_spawn([this] {
//       while (const auto message = fiber_receive())
//           handle(*message);
//   });
//   worker->post(make_ref<packet_msg_t>(bytes));
//   worker->quit();
//
// post() and id() are for any thread that holds a reference, all the rest is for the scheduler's thread.
class fiber_t final : public ref_object_t, public sender_t {
public:
    enum class state_t { created, running, suspended, finished };

    fiber_t(scheduler_t& scheduler, callable_t<void()> entry, const fiber_t* parent); // by fiber_create()
    ~fiber_t() override;

    void post(ref_ptr<msg_t> message); // what one thread posts arrives in order; a finished fiber drops it
    uint32_t id() const { return id_; }

    state_t state() const { return state_; }
    scheduler_t& scheduler() const { return scheduler_; }
    const fiber_t* parent() const { return parent_; }

    // Ends the fiber and its children, and returns when they have ended. Messages that it has not received
    // yet are dropped, and if it never ran, it won't. Nothing happens when a fiber calls this on itself.
    //
    // Other fibers run meanwhile, as in any wait. So any destructor of a fiber's object may wait and let
    // others run, who find that object as it is by then: whoever drops it first takes it out of what they can
    // reach.
    void quit();
    void quit_children();
    void watch(); // the calling fiber gets a quit_info_msg_t when this one ends, or now if it has

    bool has_messages() const { return !queue_.empty(); }
    ref_ptr<msg_t> try_receive(bool apply_handlers = true); // never waits
    void clear_queue();
    std::vector<ref_ptr<msg_t>> take_notices(const sender_t& sender); // in their order, out of the queue

    void add_handler(msg_handler_t& handler); // handlers see a message one after the other
    void remove_handler(msg_handler_t& handler);
    void register_actor(actor_t& actor);
    void unregister_actor(actor_t& actor);

private:
    friend class mailbox_t;
    friend class scheduler_t;
    friend ref_ptr<msg_t> fiber_receive(on_quit_t);
    friend received_t fiber_wait_if(const callable_t<bool(const msg_t&)>&, deadline_t);

    void run();     // on its own stack
    void resume();  // from the scheduler's
    void suspend(); // back to the scheduler's
    void make_ready();
    void enqueue(ref_ptr<msg_t>&& message);
    void ask_to_end();
    ref_ptr<msg_t> receive(bool has_deadline);     // also gives a quit_msg_t
    ref_ptr<msg_t> take_next(bool apply_handlers); // empty when a handler has dealt with it
    std::vector<ref_ptr<msg_t>> take_if(const callable_t<bool(const msg_t&)>& is_wanted);

    log_source_t log_{"fiber"};
    const uint32_t id_;
    scheduler_t& scheduler_; // gone, perhaps, once the fiber has finished
    const std::shared_ptr<call_queue_t> calls_;
    const fiber_t* const parent_;
    callable_t<void()> entry_;
    std::unique_ptr<context_t> context_;
    state_t state_ = state_t::created;

    std::deque<ref_ptr<msg_t>> queue_;
    mailbox_t* mailbox_ = nullptr; // the innermost one
    std::vector<msg_handler_t*> handlers_;
    std::vector<actor_t*> actors_;
    std::vector<ref_ptr<fiber_t>> watchers_;
    std::vector<fiber_t*> joiners_; // wait in quit() for this fiber's end

    bool is_ready_ = false;   // stands in the scheduler's list of fibers to run
    bool is_joining_ = false; // messages don't wake it
    bool is_ending_ = false;  // somebody has called quit()
    uint32_t quits_ = 0;      // how often it was told to end
    size_t turn_ = 0;         // how many messages it may take before others run
};

// The fiber that runs on this thread, and its scheduler; null outside of fibers.
fiber_t* fiber_current();
scheduler_t* thread_scheduler_get();

ref_ptr<fiber_t> fiber_create(scheduler_t& scheduler, callable_t<void()> entry); // from any thread

// The rest is for code that runs in a fiber. Elsewhere it is a mistake in the program.
fiber_t& calling_fiber(std::source_location caller = std::source_location::current());
ref_ptr<fiber_t> fiber_spawn(callable_t<void()> entry); // a child, which ends with its parent

// What a fiber does that serves others for as long as its process lives:
//
//   fiber_spawn(lasting([this] { take_calls(); }))
//
// An exception that leaves it, as for want of memory, ends the scheduler with code 1, and with it the
// process. Whoever watches over that starts it anew; it would live on otherwise, and nobody were served.
callable_t<void()> lasting(callable_t<void()> entry);

// Waits for the next message. When the fiber is to end, the result is empty, or the quit_msg_t itself where
// that is asked for. Once told to end, a fiber is told again whenever it would wait without a deadline.
ref_ptr<msg_t> fiber_receive(on_quit_t on_quit = on_quit_t::give_nothing);

// Ends the fiber that the reference holds, if any, with its own scope, and clears the reference.
class fiber_quit_guard_t {
public:
    explicit fiber_quit_guard_t(ref_ptr<fiber_t>& fiber) : fiber_(fiber) {}
    ~fiber_quit_guard_t();
    fiber_quit_guard_t(const fiber_quit_guard_t&) = delete;
    fiber_quit_guard_t& operator=(const fiber_quit_guard_t&) = delete;

private:
    ref_ptr<fiber_t>& fiber_;
};

// Ends the children of the calling fiber with its own scope. Declare it after the locals that they use.
struct fiber_children_guard {
    fiber_children_guard() = default;
    ~fiber_children_guard() { calling_fiber().quit_children(); }
    fiber_children_guard(const fiber_children_guard&) = delete;
    fiber_children_guard& operator=(const fiber_children_guard&) = delete;
};

} // namespace fiber
