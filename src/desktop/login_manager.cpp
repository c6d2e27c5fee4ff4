#include "desktop/login_manager.h"

#include <glib-unix.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <vector>

#include "base/files/dir_watch.h"
#include "base/processes/login_session.h"
#include "base/system/clocks.h"
#include "base/text/ascii.h"
#include "desktop/bus_call.h"
#include "desktop/login_list.h"

namespace app {

namespace {

constexpr uint32_t retry_ms = 500;           // until a silent login manager, or a new bus, is tried again
constexpr uint32_t longest_retry_ms = 60000; // until a bus is that isn't there, nor told of
constexpr uint32_t longest_unrest_ms = 50;   // then an answer counts although something has changed meanwhile
constexpr uint32_t restart_limit_ms = 30000; // a computer that somebody restarts is often a busy one

const log_source_t& log() {
    static const log_source_t source("login manager");
    return source;
}

std::atomic<bool> is_login_manager_there = false;
std::atomic<bool> is_restart_possible = false;

// Sets the event whenever a login manager says anything, comes or goes, and when the bus does.
class signals_t {
public:
    signals_t(GDBusConnection* connection, bus_event_t& changed)
        : connection_(connection), changed_(changed),
          closed_(g_signal_connect_swapped(connection, "closed", G_CALLBACK(on_closed), this)) {
        for (const char* name : {logind.name, consolekit.name}) {
            subscribe(name, nullptr, nullptr);
            subscribe("org.freedesktop.DBus", "NameOwnerChanged", name);
        }
    }
    ~signals_t() {
        for (const uint32_t id : ids_)
            g_dbus_connection_signal_unsubscribe(connection_, id);
        g_signal_handler_disconnect(connection_, closed_);
    }
    signals_t(const signals_t&) = delete;
    signals_t& operator=(const signals_t&) = delete;

private:
    static void on_closed(signals_t* self) { self->changed_.set(); }
    static void on_signal(GDBusConnection* /*connection*/, const char* /*sender*/, const char* /*path*/,
                          const char* /*interface*/, const char* /*name*/, GVariant* /*arguments*/,
                          void* self) {
        static_cast<signals_t*>(self)->changed_.set();
    }
    void subscribe(const char* sender, const char* signal, const char* first_argument) {
        ids_.push_back(g_dbus_connection_signal_subscribe(connection_,
                                                          sender,
                                                          nullptr,
                                                          signal,
                                                          nullptr,
                                                          first_argument,
                                                          G_DBUS_SIGNAL_FLAGS_NONE,
                                                          on_signal,
                                                          this,
                                                          nullptr));
    }

    GDBusConnection* const connection_;
    bus_event_t& changed_;
    const gulong closed_;
    std::vector<uint32_t> ids_;
};

// Sets its event when a bus may have come where there was none: something has changed in the folder of its
// socket, or in the nearest one above that is there.
class bus_arrival_t {
public:
    explicit bus_arrival_t(bus_thread_t& bus) : event(bus) {
        char* const address = g_dbus_address_get_for_bus_sync(G_BUS_TYPE_SYSTEM, bus.end(), nullptr);
        std::filesystem::path place = path_in(address ? address : "");
        g_free(address);
        while (place.has_relative_path() && !folder_.set_path(place.parent_path().c_str()))
            place = place.parent_path();
        if (folder_.fd() < 0)
            return;
        source_ = g_unix_fd_source_new(folder_.fd(), G_IO_IN);
        const GUnixFDSourceFunc tell = [](int /*fd*/, GIOCondition /*condition*/, void* self) -> gboolean {
            static_cast<bus_arrival_t*>(self)->event.set();
            return G_SOURCE_REMOVE;
        };
        g_source_set_callback(source_, G_SOURCE_FUNC(tell), this, nullptr);
        g_source_attach(source_, g_main_context_get_thread_default());
    }
    ~bus_arrival_t() {
        if (source_) {
            g_source_destroy(source_);
            g_source_unref(source_);
        }
    }
    bus_arrival_t(const bus_arrival_t&) = delete;
    bus_arrival_t& operator=(const bus_arrival_t&) = delete;

    bus_event_t event;

private:
    // As in "unix:path=/run/dbus/system_bus_socket,guid=0". Empty for other kinds of addresses.
    static std::filesystem::path path_in(std::string_view address) {
        constexpr std::string_view key = "path=";
        const size_t found = address.find(key);
        if (found == address.npos)
            return {};
        address.remove_prefix(found + key.size());
        address = address.substr(0, address.find_first_of(",;"));
        char* const path = g_uri_unescape_segment(address.data(), address.data() + address.size(), nullptr);
        std::filesystem::path result(path ? path : "");
        g_free(path);
        return result;
    }

    dir_watch_t folder_;
    GSource* source_ = nullptr;
};

// The login manager that would restart the computer.
struct restarter_t {
    const bus_object_t* manager; // null where none would
    bool is_late = false;        // one hasn't answered yet
};
bus_task_t<restarter_t> find_restarter(bus_thread_t& bus, GDBusConnection* connection, uint32_t limit_ms) {
    bool is_late = false;
    for (const bus_object_t* manager : {&logind, &consolekit}) {
        const bus_reply_t allowed =
            co_await call(bus, connection, {*manager, "CanReboot", nullptr, limit_ms});
        is_late |= allowed.is_late;
        if (!allowed.has("(s)"))
            continue;
        const char* text = nullptr;
        g_variant_get(allowed.value.get(), "(&s)", &text);
        const string_t answer = ascii_to_lower(text);
        // "challenge": the user will be asked for a password, for as long as that takes.
        if (answer == "yes" || answer == "true" || (answer == "challenge" && manager == &logind))
            co_return restarter_t{manager};
    }
    co_return restarter_t{nullptr, is_late};
}

bus_errand_t follow(bus_thread_t& bus, std::shared_ptr<semaphore_t> known) {
    bus_event_t changed(bus);
    connection_ptr_t connection;
    std::optional<signals_t> signals;
    std::optional<bus_arrival_t> arrival; // while there is no connection
    uint32_t pause_ms = retry_ms;
    bool was_there = false;
    uint64_t unrest_since = 0;

    for (;;) {
        bool is_bus_late = false;
        if (!connection || g_dbus_connection_is_closed(connection.get())) {
            signals.reset();
            arrival.emplace(bus); // first, so that nothing falls between
            connection = co_await connect(bus, G_BUS_TYPE_SYSTEM, &is_bus_late);
            if (connection) {
                arrival.reset();
                pause_ms = retry_ms;
                signals.emplace(connection.get(), changed);
            }
        }
        changed.reset();
        login_list_t list{login_list_t::silent};
        if (!is_bus_late)
            list = co_await list_logins(bus, connection.get());
        if (g_cancellable_is_cancelled(bus.end()))
            co_return;

        // Signals come in order with the answers. So without one, all answers describe the same moment.
        const uint64_t now = monotonic_ms();
        if (!changed.is_set())
            unrest_since = 0;
        else if (unrest_since == 0)
            unrest_since = now;
        if (unrest_since != 0 && now - unrest_since < longest_unrest_ms)
            continue;
        unrest_since = 0;

        bool is_silent = list.state == login_list_t::silent;
        if (is_silent) {
            log_write_l5(log(), "The login manager doesn't answer");
        } else {
            // One that is restarted lists the same sessions afterwards: until then nothing has changed.
            is_login_manager_there = list.state == login_list_t::listed;
            was_there |= is_login_manager_there;
            if (is_login_manager_there)
                login_session_set(list.active ? std::optional(list.active->session) : std::nullopt);
            else if (!was_there)
                login_session_set(own_login_session());
            known->post();
            restarter_t restarter{nullptr};
            if (is_login_manager_there)
                restarter = co_await find_restarter(bus, connection.get(), call_limit_ms);
            is_silent = restarter.is_late;
            if (!is_silent)
                is_restart_possible = restarter.manager != nullptr;
        }
        if (connection) {
            co_await changed.within(is_silent ? retry_ms : no_limit);
            continue;
        }
        co_await arrival->event.within(pause_ms);
        const bool has_come = arrival->event.is_set();
        pause_ms = has_come || is_bus_late ? retry_ms : std::min(2 * pause_ms, longest_retry_ms);
        if (has_come) // a socket is there before somebody listens, and the folder may be a busy one
            co_await changed.within(retry_ms);
    }
}

bus_errand_t restart(bus_thread_t& bus, callable_t<void(bool)> report) {
    const connection_ptr_t connection = co_await connect(bus, G_BUS_TYPE_SYSTEM);
    restarter_t restarter{nullptr};
    if (connection)
        restarter = co_await find_restarter(bus, connection.get(), restart_limit_ms);
    bool will_restart = false;
    if (restarter.manager) {
        const bus_reply_t reply = co_await call(
            bus, connection.get(), {*restarter.manager, "Reboot", g_variant_new("(b)", TRUE), no_limit});
        will_restart = static_cast<bool>(reply);
    }
    report(will_restart);
}

} // namespace

void follow_login_sessions(bus_thread_t& bus) {
    login_session_set({});
    const auto known = std::make_shared<semaphore_t>();
    bus.post([&bus, known] { follow(bus, known); });
    known->timed_wait(call_limit_ms);
}

bool has_login_manager() {
    return is_login_manager_there;
}

bool can_restart_computer() {
    return is_restart_possible;
}

void restart_computer(bus_thread_t& bus, callable_t<void(bool)> report) {
    bus.post([&bus, report = std::move(report)] { restart(bus, report); });
}

} // namespace app
