#include "desktop/login_manager.h"

#include <atomic>
#include <vector>

#include "base/processes/login_session.h"
#include "base/system/clocks.h"
#include "desktop/bus_call.h"
#include "desktop/login_list.h"

namespace app {

namespace {

constexpr uint32_t retry_ms = 500;         // until a silent login manager, or a missing bus, is tried again
constexpr uint32_t longest_unrest_ms = 50; // then an answer counts although something has changed meanwhile

const log_source_t& log() {
    static const log_source_t source("login manager");
    return source;
}

std::atomic<bool> is_login_manager_there = false;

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

bus_errand_t follow(bus_thread_t& bus, std::shared_ptr<semaphore_t> known) {
    bus_event_t changed(bus);
    connection_ptr_t connection;
    std::optional<signals_t> signals;
    bool was_there = false;
    uint64_t unrest_since = 0;

    for (;;) {
        bool is_bus_late = false;
        if (!connection || g_dbus_connection_is_closed(connection.get())) {
            signals.reset();
            connection = co_await connect(bus, G_BUS_TYPE_SYSTEM, &is_bus_late);
            if (connection)
                signals.emplace(connection.get(), changed);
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

        if (list.state == login_list_t::silent) {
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
        }
        const bool is_known = connection && list.state != login_list_t::silent;
        co_await changed.within(is_known ? no_limit : retry_ms);
    }
}

bus_errand_t restart(bus_thread_t& bus, callable_t<void(bool)> report) {
    const connection_ptr_t connection = co_await connect(bus, G_BUS_TYPE_SYSTEM);
    bool will_restart = false;
    for (const bus_object_t* manager : {&logind, &consolekit}) {
        if (!connection || will_restart)
            break;
        const bus_reply_t allowed = co_await call(bus, connection.get(), {*manager, "CanReboot"});
        if (!allowed.has("(s)"))
            continue;
        const char* text = nullptr;
        g_variant_get(allowed.value.get(), "(&s)", &text);
        string_t answer(text);
        answer.to_lower();
        // "challenge": the user will be asked for a password, for as long as that takes.
        if (answer == "yes" || answer == "true" || (answer == "challenge" && manager == &logind)) {
            const bus_reply_t reply = co_await call(
                bus, connection.get(), {*manager, "Reboot", g_variant_new("(b)", TRUE), no_limit});
            will_restart = static_cast<bool>(reply);
        }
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

void restart_computer(bus_thread_t& bus, callable_t<void(bool)> report) {
    bus.post([&bus, report = std::move(report)] { restart(bus, report); });
}

} // namespace app
