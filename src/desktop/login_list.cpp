#include "desktop/login_list.h"

#include <algorithm>
#include <vector>

#include "base/bytes/xxh32.h"

namespace app {

namespace {

constexpr const char* logind_session = "org.freedesktop.login1.Session";
constexpr const char* consolekit_session = "org.freedesktop.ConsoleKit.Session";

// Whether somebody is there who should have answered. Any other failure means that nobody can tell who is
// logged in, as on a computer without a login manager.
bool is_silent(const bus_reply_t& reply) {
    if (reply.is_late || g_error_matches(reply.error.get(), G_IO_ERROR, G_IO_ERROR_CANCELLED) ||
        g_error_matches(reply.error.get(), G_IO_ERROR, G_IO_ERROR_CLOSED))
        return true;
    for (const GDBusError code : {G_DBUS_ERROR_NO_REPLY,
                                  G_DBUS_ERROR_TIMEOUT,
                                  G_DBUS_ERROR_TIMED_OUT,
                                  G_DBUS_ERROR_DISCONNECTED,
                                  G_DBUS_ERROR_LIMITS_EXCEEDED}) {
        if (g_error_matches(reply.error.get(), G_DBUS_ERROR, code))
            return true;
    }
    return false;
}

uint32_t number_of(const string_t& path) {
    return xxh32({reinterpret_cast<const uint8_t*>(path.c_str()), path.length()}, 19);
}

// Somebody who works at this computer itself, be it on a text console. A session that doesn't tell its user
// is nobody's: an unknown one must not become number 0, which is root.
std::optional<login_session_t> read_logind_session(const string_t& path, GVariant* properties) {
    gboolean is_active = FALSE;
    gboolean is_remote = TRUE;
    const char* seat = "";
    const char* service = "su"; // a session that doesn't tell it counts as one of these
    const char* terminal = "";
    login_session_t session{number_of(path), 0};
    if (!g_variant_lookup(properties, "User", "(u&o)", &session.user_id, nullptr))
        return {};
    g_variant_lookup(properties, "Active", "b", &is_active);
    g_variant_lookup(properties, "Remote", "b", &is_remote);
    g_variant_lookup(properties, "Seat", "(&s&o)", &seat, nullptr);
    g_variant_lookup(properties, "Service", "&s", &service);
    g_variant_lookup(properties, "TTY", "&s", &terminal);
    session.seat = seat;

    const string_t name(service);
    const string_t tty(terminal);
    if (!is_active || is_remote || session.seat.is_empty() || name == "su" || name == "sudo" ||
        !(tty.is_empty() || tty.starts_with("tty") || tty.starts_with("/dev/tty")))
        return {};

    const auto text = [properties](const char* key) {
        const char* found = "";
        g_variant_lookup(properties, key, "&s", &found);
        return string_t(found);
    };
    session.display = text("Display");
    session.id = text("Id");
    session.user_name = text("Name");
    session.is_x11 = text("Type") == "x11";
    session.is_login_screen = text("Class").find("greeter") != string_t::not_found;
    return session;
}

// Of several, the last one listed counts, in every process.
bus_task_t<login_list_t> list_logind(bus_thread_t& bus, GDBusConnection* connection) {
    const bus_reply_t reply = co_await call(bus, connection, {logind, "ListSessions"});
    if (!reply.has("(a(susso))"))
        co_return login_list_t{is_silent(reply) ? login_list_t::silent : login_list_t::absent};

    const variant_ptr_t sessions(g_variant_get_child_value(reply.value.get(), 0));
    std::vector<bus_call_t> questions;
    for (size_t i = 0; i < g_variant_n_children(sessions.get()); ++i) {
        const char* seat = nullptr;
        const char* path = nullptr;
        g_variant_get_child(sessions.get(), i, "(&su&s&s&o)", nullptr, nullptr, nullptr, &seat, &path);
        if (*seat != '\0') // the others aren't at this computer, and there may be hundreds
            questions.push_back({{logind.name, path, "org.freedesktop.DBus.Properties"},
                                 "GetAll",
                                 g_variant_new("(s)", logind_session)});
    }
    const std::vector<bus_reply_t> replies = co_await call_all(bus, connection, questions);
    if (std::ranges::any_of(replies, is_silent))
        co_return login_list_t{login_list_t::silent};

    login_list_t list{login_list_t::listed};
    for (size_t i = 0; i < replies.size(); ++i) {
        if (!replies[i].has("(a{sv})")) // it has just ended
            continue;
        const string_t path = questions[i].object.path;
        const variant_ptr_t properties(g_variant_get_child_value(replies[i].value.get(), 0));
        if (const auto session = read_logind_session(path, properties.get()))
            list.active = {*session, logind.name, path, logind_session};
    }
    co_return list;
}

// The first local session that is active at an X display.
bus_task_t<login_list_t> list_consolekit(bus_thread_t& bus, GDBusConnection* connection) {
    const bus_reply_t reply = co_await call(bus, connection, {consolekit, "GetSeats"});
    if (!reply.has("(ao)"))
        co_return login_list_t{is_silent(reply) ? login_list_t::silent : login_list_t::absent};

    login_list_t list{login_list_t::listed};
    const variant_ptr_t seats(g_variant_get_child_value(reply.value.get(), 0));
    for (size_t i = 0; i < g_variant_n_children(seats.get()); ++i) {
        const char* seat = nullptr;
        g_variant_get_child(seats.get(), i, "&o", &seat);
        const bus_object_t seat_object{consolekit.name, seat, "org.freedesktop.ConsoleKit.Seat"};
        const bus_reply_t told = co_await call(bus, connection, {seat_object, "GetSessions"});
        if (!told.has("(ao)")) // the seat has just gone, or the login manager
            co_return login_list_t{login_list_t::silent};

        const variant_ptr_t sessions(g_variant_get_child_value(told.value.get(), 0));
        std::vector<bus_call_t> questions;
        for (size_t j = 0; j < g_variant_n_children(sessions.get()); ++j) {
            const char* path = nullptr;
            g_variant_get_child(sessions.get(), j, "&o", &path);
            for (const char* question : {"IsActive", "IsLocal", "GetX11Display", "GetUnixUser"})
                questions.push_back({{consolekit.name, path, consolekit_session}, question});
        }
        const std::vector<bus_reply_t> replies = co_await call_all(bus, connection, questions);
        if (std::ranges::any_of(replies, is_silent))
            co_return login_list_t{login_list_t::silent};
        for (size_t j = 0; j < replies.size(); j += 4) {
            gboolean is_active = FALSE;
            gboolean is_local = FALSE;
            const char* display = "";
            uint32_t user_id = 0;
            if (!replies[j].has("(b)") || !replies[j + 1].has("(b)") || !replies[j + 2].has("(s)") ||
                !replies[j + 3].has("(u)"))
                continue;
            g_variant_get(replies[j].value.get(), "(b)", &is_active);
            g_variant_get(replies[j + 1].value.get(), "(b)", &is_local);
            g_variant_get(replies[j + 2].value.get(), "(&s)", &display);
            g_variant_get(replies[j + 3].value.get(), "(u)", &user_id);
            if (!is_active || !is_local || *display == '\0')
                continue;
            const string_t path = questions[j].object.path;
            list.active = {{number_of(path), user_id, display}, consolekit.name, path, consolekit_session};
            co_return list;
        }
    }
    co_return list;
}

} // namespace

bus_task_t<login_list_t> list_logins(bus_thread_t& bus, GDBusConnection* connection) {
    if (!connection)
        co_return login_list_t{login_list_t::absent};
    login_list_t list = co_await list_logind(bus, connection);
    if (list.state == login_list_t::absent)
        list = co_await list_consolekit(bus, connection);
    co_return list;
}

} // namespace app
