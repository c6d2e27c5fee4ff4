#pragma once

#include <gio/gio.h>

#include <coroutine>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "base/errors/call_logged.h"
#include "desktop/bus_thread.h"

// What runs on the thread "bus" is written as coroutines: each reads from top to bottom, and while it waits
// for an answer, the others go on.
//
//   bus_task_t<bool> is_locked(bus_thread_t& bus, GDBusConnection* connection) {
//       const bus_reply_t reply = co_await call(bus, connection, {screen_saver, "GetActive"});
//       co_return reply.get<bool>("(b)").value_or(false);
//   }
//
// When the thread ends, every wait is over at once, as a failure; so each coroutine comes to its end.
namespace app {

template <auto release>
struct released_by_t {
    template <class T>
    void operator()(T* object) const {
        release(object);
    }
};
using variant_ptr_t = std::unique_ptr<GVariant, released_by_t<g_variant_unref>>;
using error_ptr_t = std::unique_ptr<GError, released_by_t<g_error_free>>;
using connection_ptr_t = std::unique_ptr<GDBusConnection, released_by_t<g_object_unref>>;

// A coroutine that starts at once, and that nobody waits for.
struct bus_errand_t {
    struct promise_type {
        bus_errand_t get_return_object() { return {}; }
        std::suspend_never initial_suspend() noexcept { return {}; }
        std::suspend_never final_suspend() noexcept { return {}; }
        void return_void() {}
        void unhandled_exception() { log_exception(log_source_t("bus")); }
    };
};

// A part of another coroutine, which starts it by waiting for its result.
template <class T>
class [[nodiscard]] bus_task_t {
public:
    struct promise_type {
        std::coroutine_handle<> caller;
        std::optional<T> result;
        std::exception_ptr exception;

        struct return_t {
            bool await_ready() noexcept { return false; }
            std::coroutine_handle<> await_suspend(std::coroutine_handle<promise_type> ended) noexcept {
                return ended.promise().caller;
            }
            void await_resume() noexcept {}
        };
        bus_task_t get_return_object() {
            return bus_task_t(std::coroutine_handle<promise_type>::from_promise(*this));
        }
        std::suspend_always initial_suspend() noexcept { return {}; }
        return_t final_suspend() noexcept { return {}; }
        void return_value(T value) { result = std::move(value); }
        void unhandled_exception() { exception = std::current_exception(); }
    };

    explicit bus_task_t(std::coroutine_handle<promise_type> part) : part_(part) {}
    ~bus_task_t() { part_.destroy(); }
    bus_task_t(const bus_task_t&) = delete;
    bus_task_t& operator=(const bus_task_t&) = delete;

    bool await_ready() const noexcept { return false; }
    std::coroutine_handle<> await_suspend(std::coroutine_handle<> caller) noexcept {
        part_.promise().caller = caller;
        return part_;
    }
    T await_resume() {
        if (part_.promise().exception)
            std::rethrow_exception(part_.promise().exception);
        return std::move(*part_.promise().result);
    }

private:
    const std::coroutine_handle<promise_type> part_;
};

constexpr uint32_t no_limit = UINT32_MAX;
constexpr uint32_t call_limit_ms = 2000; // whoever needs longer counts as silent

// A coroutine that waits, and for how long at the most.
class bus_waiter_t {
public:
    explicit bus_waiter_t(bus_thread_t& bus) : bus_(bus) {}
    bus_waiter_t(const bus_waiter_t&) = delete;
    bus_waiter_t& operator=(const bus_waiter_t&) = delete;

protected:
    // When the time is over, or the thread ends, it calls on_limit().
    void wait(std::coroutine_handle<> coroutine, uint32_t limit_ms);
    void wake_up() { g_source_set_ready_time(limit_, 0); }
    void resume();
    virtual void on_limit() = 0;
    ~bus_waiter_t() = default;

    bus_thread_t& bus_;

private:
    std::coroutine_handle<> coroutine_;
    GSource* limit_ = nullptr;
};

// Waits for an operation of GIO: start() is given what such functions take last. The result is for the
// operation's finish function, right away.
class gio_wait_t final : private bus_waiter_t {
public:
    using start_t = std::function<void(GCancellable*, GAsyncReadyCallback, void*)>;
    gio_wait_t(bus_thread_t& bus, uint32_t limit_ms, start_t start)
        : bus_waiter_t(bus), limit_ms_(limit_ms), start_(std::move(start)) {}
    ~gio_wait_t() { g_object_unref(cancel_); }

    bool await_ready() const noexcept { return false; }
    void await_suspend(std::coroutine_handle<> coroutine);
    GAsyncResult* await_resume() const noexcept { return result_; }

private:
    void on_limit() override { g_cancellable_cancel(cancel_); }

    const uint32_t limit_ms_;
    const start_t start_;
    GCancellable* const cancel_ = g_cancellable_new();
    GAsyncResult* result_ = nullptr;
};

// Tells one coroutine that something has happened:
//
//   co_await changed.within(1000);
class bus_event_t final : private bus_waiter_t {
    struct wait_t {
        bus_event_t& event;
        uint32_t limit_ms;

        bool await_ready() const noexcept { return event.is_set_; }
        void await_suspend(std::coroutine_handle<> coroutine) {
            event.is_waiting_ = true;
            event.wait(coroutine, limit_ms);
        }
        void await_resume() const noexcept {}
    };

public:
    using bus_waiter_t::bus_waiter_t;

    void set();
    bool is_set() const { return is_set_; }
    void reset() { is_set_ = false; }
    wait_t within(uint32_t limit_ms) { return {*this, limit_ms}; }

private:
    void on_limit() override {
        is_waiting_ = false;
        resume();
    }

    bool is_set_ = false;
    bool is_waiting_ = false;
};

// Nothing where the bus can't be reached, or doesn't answer.
bus_task_t<connection_ptr_t> connect(bus_thread_t& bus, GBusType type, bool* is_late = nullptr);

struct bus_object_t {
    const char* name;
    const char* path;
    const char* interface;
};

struct bus_call_t {
    bus_object_t object;
    const char* method;
    GVariant* arguments = nullptr; // a new one, which the call takes
    uint32_t limit_ms = call_limit_ms;
};

struct bus_reply_t {
    variant_ptr_t value; // none where the call failed
    error_ptr_t error;
    bool is_late = false; // the limit was over

    explicit operator bool() const { return value != nullptr; }
    bool has(const char* type) const {
        return value && g_variant_is_of_type(value.get(), G_VARIANT_TYPE(type));
    }
};
bus_task_t<bus_reply_t> call(bus_thread_t& bus, GDBusConnection* connection, bus_call_t what);

// All of them at once. The replies are in the order of the calls.
bus_task_t<std::vector<bus_reply_t>> call_all(bus_thread_t& bus, GDBusConnection* connection,
                                              std::vector<bus_call_t> calls);

} // namespace app
