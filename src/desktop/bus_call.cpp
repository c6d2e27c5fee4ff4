#include "desktop/bus_call.h"

namespace app {

void bus_waiter_t::wait(std::coroutine_handle<> coroutine, uint32_t limit_ms) {
    coroutine_ = coroutine;
    ++bus_.waiters_;
    limit_ = g_timeout_source_new(limit_ms);
    if (limit_ms == no_limit)
        g_source_set_ready_time(limit_, -1);
    GSource* const end = g_cancellable_source_new(bus_.end_);
    g_source_set_dummy_callback(end);
    g_source_add_child_source(limit_, end);
    g_source_unref(end);
    const GSourceFunc call = [](void* self) -> gboolean {
        static_cast<bus_waiter_t*>(self)->on_limit();
        return G_SOURCE_REMOVE;
    };
    g_source_set_callback(limit_, call, this, nullptr);
    g_source_attach(limit_, bus_.context_);
}

void bus_waiter_t::resume() {
    --bus_.waiters_;
    g_source_destroy(limit_);
    g_source_unref(limit_);
    coroutine_.resume(); // this object may be gone when it returns
}

void gio_wait_t::await_suspend(std::coroutine_handle<> coroutine) {
    wait(coroutine, limit_ms_);
    const GAsyncReadyCallback done = [](GObject* /*source*/, GAsyncResult* result, void* self) {
        static_cast<gio_wait_t*>(self)->result_ = result;
        static_cast<gio_wait_t*>(self)->resume();
    };
    start_(cancel_, done, this);
}

void bus_event_t::set() {
    is_set_ = true;
    if (is_waiting_)
        wake_up();
}

bus_task_t<connection_ptr_t> connect(bus_thread_t& bus, GBusType type, bool* is_late) {
    char* const address = g_dbus_address_get_for_bus_sync(type, bus.end(), nullptr);
    if (!address)
        co_return nullptr;
    gio_wait_t connected(
        bus, call_limit_ms, [address](GCancellable* cancel, GAsyncReadyCallback done, void* data) {
            const auto flags =
                static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                  G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
            g_dbus_connection_new_for_address(address, flags, nullptr, cancel, done, data);
        });
    GAsyncResult* const result = co_await connected;
    g_free(address);
    GError* error = nullptr;
    connection_ptr_t connection(g_dbus_connection_new_for_address_finish(result, &error));
    const error_ptr_t reason(error);
    if (is_late)
        *is_late = g_error_matches(error, G_IO_ERROR, G_IO_ERROR_CANCELLED);
    co_return connection;
}

bus_task_t<bus_reply_t> call(bus_thread_t& bus, GDBusConnection* connection, bus_call_t what) {
    gio_wait_t answered(bus, what.limit_ms, [=](GCancellable* cancel, GAsyncReadyCallback done, void* data) {
        g_dbus_connection_call(connection,
                               what.object.name,
                               what.object.path,
                               what.object.interface,
                               what.method,
                               what.arguments,
                               nullptr,
                               G_DBUS_CALL_FLAGS_NONE,
                               G_MAXINT,
                               cancel,
                               done,
                               data);
    });
    GAsyncResult* const result = co_await answered;
    GError* error = nullptr;
    bus_reply_t reply;
    reply.value.reset(g_dbus_connection_call_finish(connection, result, &error));
    reply.error.reset(error);
    reply.is_late =
        g_error_matches(error, G_IO_ERROR, G_IO_ERROR_CANCELLED) && !g_cancellable_is_cancelled(bus.end());
    co_return reply;
}

namespace {

struct replies_t {
    std::vector<bus_reply_t> all;
    size_t missing;
    bus_event_t complete;
};

bus_errand_t call_one(bus_thread_t& bus, GDBusConnection* connection, bus_call_t what, replies_t& replies,
                      size_t index) {
    replies.all[index] = co_await call(bus, connection, what);
    if (--replies.missing == 0)
        replies.complete.set();
}

} // namespace

bus_task_t<std::vector<bus_reply_t>> call_all(bus_thread_t& bus, GDBusConnection* connection,
                                              std::vector<bus_call_t> calls) {
    replies_t replies{std::vector<bus_reply_t>(calls.size()), calls.size(), bus_event_t(bus)};
    for (size_t i = 0; i < calls.size(); ++i)
        call_one(bus, connection, calls[i], replies, i);
    while (replies.missing > 0) // the thread's end wakes this one before the others
        co_await replies.complete.within(no_limit);
    co_return std::move(replies.all);
}

} // namespace app
