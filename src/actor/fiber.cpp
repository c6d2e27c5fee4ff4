#include "actor/fiber.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <utility>

#include "actor/call_queue.h"
#include "actor/context.h"
#include "actor/scheduler.h"
#include "actor/timer.h"
#include "actor/wait.h"

namespace fiber {

namespace {

// Code that goes on after so many quits takes no notice of them, and is unwound by an exception. In a
// destructor that would end the process, so it is more than any fiber has objects that wait when they go.
constexpr uint32_t max_ignored_quits = 2000;

// Takes along what the fiber won't receive any more, to be dropped there: it may hold objects that wait when
// they go, which only a fiber can.
struct last_quit_msg_t : quit_msg_t {
    std::vector<ref_ptr<msg_t>> dropped;
};

std::atomic<uint32_t> next_id = 1;
thread_local fiber_t* current = nullptr;

} // namespace

fiber_t::fiber_t(scheduler_t& scheduler, callable_t<void()> entry, const fiber_t* parent)
    : id_(next_id++), scheduler_(scheduler), calls_(scheduler.calls_), parent_(parent),
      entry_(std::move(entry)),
      context_(std::make_unique<context_t>([](void* self) { static_cast<fiber_t*>(self)->run(); }, this)) {}

fiber_t::~fiber_t() {
    if (state_ != state_t::finished)
        log_write_l5(log_, "fiber %u is destroyed before it has finished", id_);
}

void fiber_t::run() {
    state_ = state_t::running;
    if (!is_ending_ && !scheduler_.is_closing_)
        call_guarded(log_, entry_);
    entry_ = nullptr; // what it holds goes before anyone hears of the end

    do { // what goes here may wait, and meanwhile others bring more of it
        for (const auto& watcher : std::exchange(watchers_, {}))
            watcher->post(make_ref<quit_info_msg_t>(this));
        while (!actors_.empty()) {
            actor_t* const actor = actors_.front();
            actors_.erase(actors_.begin());
            actor->detach(*this);
        }
        quit_children();
        clear_queue();
    } while (!watchers_.empty() || !actors_.empty() || !queue_.empty() || scheduler_.find_child(*this));
    state_ = state_t::finished;
    context_->exit_to(*scheduler_.context_);
}

void fiber_t::resume() {
    log_context_id_set(static_cast<int32_t>(id_));
    current = this;
    scheduler_.context_->switch_to(*context_);
    current = nullptr;
    log_context_id_set(0);
}

void fiber_t::suspend() {
    state_ = state_t::suspended;
    context_->switch_to(*scheduler_.context_);
    state_ = state_t::running;
    turn_ = queue_.size();
}

void fiber_t::make_ready() {
    if (is_ready_)
        return;
    scheduler_.ready_.push_back(this); // or, without memory, the next message wakes it
    is_ready_ = true;
}

void fiber_t::post(ref_ptr<msg_t> message) {
    if (!message)
        return log_write_l1(log_, "a message is missing");
    if (calls_->on_own_thread())
        return enqueue(std::move(message));
    calls_->post([self = ref_ptr(this), message = std::move(message)] { self->enqueue(ref_ptr(message)); });
}

void fiber_t::enqueue(ref_ptr<msg_t>&& message) {
    if (state_ == state_t::finished)
        return;
    queue_.push_back(std::move(message));
    if (state_ == state_t::suspended && !is_joining_)
        make_ready();
}

void fiber_t::ask_to_end() {
    auto quit = make_ref<last_quit_msg_t>();
    quit->dropped = take_if([](const msg_t&) { return true; }); // or it would live on for each of them
    enqueue(std::move(quit));
}

void fiber_t::quit() {
    if (state_ == state_t::finished || current == this)
        return;
    if (!calls_->on_own_thread())
        return log_write_l1(log_, "fiber %u can't be ended from another thread", id_);

    const ref_ptr<fiber_t> kept(this);
    if (!std::exchange(is_ending_, true))
        ask_to_end();
    if (!current) { // then this thread has nothing better to do than to run the others
        scheduler_.run_until_ended(*this);
    } else if (state_ != state_t::finished) {
        joiners_.push_back(current);
        current->is_joining_ = true;
        current->suspend();
    }
}

// All hear of it before the first one is awaited: each may have somebody to say goodbye to.
void fiber_t::quit_children() {
    for (const ref_ptr<fiber_t>& child : scheduler_.fibers_) {
        if (child->parent_ == this && child->state_ != state_t::finished &&
            !std::exchange(child->is_ending_, true))
            child->ask_to_end();
    }
    while (const ref_ptr<fiber_t> child = scheduler_.find_child(*this))
        child->quit();
}

void fiber_t::watch() {
    fiber_t& watcher = calling_fiber();
    if (state_ == state_t::finished)
        watcher.post(make_ref<quit_info_msg_t>(this));
    else if (std::ranges::find(watchers_, &watcher, &ref_ptr<fiber_t>::get) == watchers_.end())
        watchers_.push_back(ref_ptr(&watcher));
}

ref_ptr<msg_t> fiber_t::try_receive(bool apply_handlers) {
    while (!queue_.empty()) {
        if (auto message = take_next(apply_handlers))
            return message;
    }
    return {};
}

ref_ptr<msg_t> fiber_t::take_next(bool apply_handlers) {
    ref_ptr<msg_t> message = std::move(queue_.front());
    queue_.pop_front();
    for (size_t i = 0; apply_handlers && message && i < handlers_.size(); ++i) {
        if (handlers_[i])
            message = handlers_[i]->handle(std::move(message));
    }
    return message;
}

ref_ptr<msg_t> fiber_t::receive(bool has_deadline) {
    for (;;) {
        // A quit may have been taken by a wait deep inside some work, whose caller goes on all the same. So
        // it is repeated, but leaves time to say goodbye within a deadline.
        if (scheduler_.is_closing_ || (quits_ && !has_deadline && queue_.empty()))
            queue_.push_front(make_ref<quit_msg_t>());
        // What has come since it was resumed waits for its next turn. A fiber that always finds something, as
        // while it reads a busy socket, would otherwise be the only one to run.
        if (turn_ == 0 && !queue_.empty()) {
            make_ready();
            suspend();
        }
        while (queue_.empty())
            suspend();
        turn_ -= turn_ > 0;
        ref_ptr<msg_t> message = take_next(true);
        if (!message)
            continue;
        if (msg_cast<quit_msg_t>(*message) && ++quits_ > max_ignored_quits && !std::uncaught_exceptions())
            throw quit_exception_t();
        return message;
    }
}

std::vector<ref_ptr<msg_t>> fiber_t::take_if(const callable_t<bool(const msg_t&)>& is_wanted) {
    std::vector<ref_ptr<msg_t>> taken; // the newest first
    const auto take_from = [&](auto& messages) {
        const auto older = static_cast<std::ptrdiff_t>(taken.size());
        std::erase_if(messages, [&](const ref_ptr<msg_t>& message) {
            if (!is_wanted(*message))
                return false;
            taken.push_back(message);
            return true;
        });
        std::reverse(taken.begin() + older, taken.end());
    };
    take_from(queue_);
    for (mailbox_t* mailbox = mailbox_; mailbox; mailbox = mailbox->outer_)
        take_from(mailbox->messages_);
    std::ranges::reverse(taken);
    return taken;
}

std::vector<ref_ptr<msg_t>> fiber_t::take_notices(const sender_t& sender) {
    return take_if([&](const msg_t& message) { return msg_cast<base_msg_t>(message, sender) != nullptr; });
}

void fiber_t::clear_queue() {
    take_if([](const msg_t&) { return true; });
}

void fiber_t::add_handler(msg_handler_t& handler) {
    handlers_.push_back(&handler);
}

void fiber_t::remove_handler(msg_handler_t& handler) {
    const auto found = std::ranges::find(handlers_, &handler);
    if (found != handlers_.end())
        *found = nullptr; // one of the handlers may be running
    while (!handlers_.empty() && !handlers_.back())
        handlers_.pop_back();
}

void fiber_t::register_actor(actor_t& actor) {
    if (std::ranges::find(actors_, &actor) == actors_.end())
        actors_.push_back(&actor);
}

void fiber_t::unregister_actor(actor_t& actor) {
    std::erase(actors_, &actor);
}

fiber_t* fiber_current() {
    return current;
}

fiber_t& calling_fiber(std::source_location caller) {
    if (!current) {
        log_write_l1(
            log_source_t("fiber"), "%s:%u runs outside of all fibers", caller.file_name(), caller.line());
        throw invalid_state_exception_t();
    }
    return *current;
}

scheduler_t* thread_scheduler_get() {
    return current ? &current->scheduler() : nullptr;
}

ref_ptr<fiber_t> fiber_create(scheduler_t& scheduler, callable_t<void()> entry) {
    auto fiber = make_ref<fiber_t>(scheduler, std::move(entry), nullptr);
    scheduler.add_fiber(fiber);
    return fiber;
}

ref_ptr<fiber_t> fiber_spawn(callable_t<void()> entry) {
    const fiber_t& parent = calling_fiber();
    auto fiber = make_ref<fiber_t>(parent.scheduler(), std::move(entry), &parent);
    parent.scheduler().add_fiber(fiber);
    return fiber;
}

callable_t<void()> lasting(callable_t<void()> entry) {
    return [entry = std::move(entry)] {
        try {
            entry();
        } catch (const quit_exception_t&) {
            throw;
        } catch (...) {
            calling_fiber().scheduler().set_quit_code(1);
            throw;
        }
    };
}

ref_ptr<msg_t> fiber_receive(on_quit_t on_quit) {
    ref_ptr<msg_t> message = calling_fiber().receive(false);
    return on_quit == on_quit_t::give_message || !msg_cast<quit_msg_t>(*message) ? message : nullptr;
}

fiber_quit_guard_t::~fiber_quit_guard_t() {
    if (fiber_)
        fiber_->quit();
    fiber_ = nullptr;
}

} // namespace fiber
