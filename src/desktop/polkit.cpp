#include "desktop/polkit.h"

#include <unistd.h>

#include <algorithm>

#include "base/errors/log.h"
#include "base/files/paths.h"
#include "desktop/bus_call.h"

namespace app {

namespace {

constexpr bus_object_t authority{"org.freedesktop.PolicyKit1",
                                 "/org/freedesktop/PolicyKit1/Authority",
                                 "org.freedesktop.PolicyKit1.Authority"};
constexpr uint32_t start_limit_ms = 30000; // the first question starts it

const log_source_t& log() {
    static const log_source_t source("polkit");
    return source;
}

// Whether the user's desktop has a program that can ask for a password.
bool has_agent(uint32_t user_id) {
    constexpr const char* names[] = {"polkit-gnome-authentication-agent-1",
                                     "polkit-kde-authentication-agent-1",
                                     "polkit-mate-authentication-agent-1",
                                     "lxpolkit",
                                     "lxqt-policykit-agent",
                                     "gnome-shell",
                                     "gnome-flashback"};
    return std::ranges::any_of(list_processes(user_id), [&](const process_info_t& process) {
        const auto has = [&process](const char* text) {
            return process.command_line.find(text) != string_t::not_found;
        };
        return std::ranges::find(names, path_file_name(process.program)) != std::end(names) ||
               (has("polkit") && has("auth"));
    });
}

// The action whose description names the program, else the one for all programs. Nothing without polkit.
bus_task_t<string_t> find_action(bus_thread_t& bus, GDBusConnection* connection, const string_t& program) {
    const bus_reply_t reply = co_await call(
        bus, connection, {authority, "EnumerateActions", g_variant_new("(s)", ""), start_limit_ms});
    if (!reply.has("(a(ssssssuuua{ss}))")) {
        log_write_l4(log(), "There are no actions: %s", reply.error ? reply.error->message : "malformed");
        co_return string_t();
    }
    string_t found = "org.freedesktop.policykit.exec";
    const variant_ptr_t actions(g_variant_get_child_value(reply.value.get(), 0));
    for (size_t i = 0; i < g_variant_n_children(actions.get()); ++i) {
        const variant_ptr_t action(g_variant_get_child_value(actions.get(), i));
        const variant_ptr_t notes(g_variant_get_child_value(action.get(), 9));
        const char* path = "";
        if (g_variant_lookup(notes.get(), "org.freedesktop.policykit.exec.path", "&s", &path) &&
            program == path) {
            const char* name = nullptr;
            g_variant_get_child(action.get(), 0, "&s", &name);
            found = name;
        }
    }
    co_return found;
}

// What this service has started belongs to the service, and for polkit to no login session: who sits at the
// screen would have no rights there, and nobody could ask him for a password. So another program of his
// stands for it, one that his session has started.
process_info_t subject_for(const process_info_t& process) {
    const auto screen = active_login_session();
    if (!screen || screen->id.is_empty() || screen->user_id != process.user_id ||
        control_group(process.pid) != control_group(getpid()))
        return process;
    const string_t session = "/session-" + screen->id + ".scope";
    for (const process_info_t& other : list_processes(process.user_id)) {
        if (control_group(other.pid).find(session) != string_t::not_found)
            return other;
    }
    return process;
}

bus_task_t<polkit_answer_t> check(bus_thread_t& bus, GDBusConnection* connection,
                                  const process_info_t& asking, const string_t& action) {
    const process_info_t process = subject_for(asking);
    GVariantBuilder subject;
    g_variant_builder_init(&subject, G_VARIANT_TYPE("a{sv}"));
    g_variant_builder_add(&subject, "{sv}", "pid", g_variant_new_uint32(process.pid));
    g_variant_builder_add(&subject, "{sv}", "start-time", g_variant_new_uint64(process.start_time));
    g_variant_builder_add(&subject, "{sv}", "uid", g_variant_new_int32(process.user_id));
    constexpr uint32_t may_ask_the_user = 1;
    GVariant* const question = g_variant_new(
        "((sa{sv})sa{ss}us)", "unix-process", &subject, action.c_str(), nullptr, may_ask_the_user, "");
    const bus_reply_t reply =
        co_await call(bus, connection, {authority, "CheckAuthorization", question, no_limit});
    gboolean is_allowed = FALSE;
    if (reply.has("((bba{ss}))"))
        g_variant_get(reply.value.get(), "((bba{ss}))", &is_allowed, nullptr, nullptr);
    log_write_l6(log(), "%S for process %i: %s", action, process.pid, is_allowed ? "allowed" : "refused");
    co_return is_allowed ? polkit_answer_t::allowed : polkit_answer_t::refused;
}

bus_task_t<polkit_answer_t> decide(bus_thread_t& bus, const process_info_t& process,
                                   const string_t& program) {
    const connection_ptr_t connection = co_await connect(bus, G_BUS_TYPE_SYSTEM);
    if (!connection)
        co_return polkit_answer_t::missing;
    const string_t action = co_await find_action(bus, connection.get(), program);
    if (action.is_empty())
        co_return polkit_answer_t::missing;
    if (!has_agent(process.user_id)) {
        log_write_l6(log(), "User %u has nothing that could ask for a password", process.user_id);
        co_return polkit_answer_t::missing;
    }
    co_return co_await check(bus, connection.get(), process, action);
}

bus_errand_t ask_about(bus_thread_t& bus, process_info_t process, string_t action,
                       callable_t<void(polkit_answer_t)> report) {
    const connection_ptr_t connection = co_await connect(bus, G_BUS_TYPE_SYSTEM);
    polkit_answer_t answer = polkit_answer_t::missing;
    if (connection)
        answer = co_await check(bus, connection.get(), process, action);
    report(g_cancellable_is_cancelled(bus.end()) ? polkit_answer_t::refused : answer);
}

bus_errand_t ask(bus_thread_t& bus, process_info_t process, string_t program,
                 callable_t<void(polkit_answer_t)> report) {
    const polkit_answer_t answer = co_await decide(bus, process, program);
    report(g_cancellable_is_cancelled(bus.end()) ? polkit_answer_t::refused : answer);
}

} // namespace

void ask_polkit(bus_thread_t& bus, const process_info_t& process, const string_t& program,
                callable_t<void(polkit_answer_t)> report) {
    bus.post([&bus, process, program, report = std::move(report)] { ask(bus, process, program, report); });
}

void ask_polkit_about(bus_thread_t& bus, const process_info_t& process, const string_t& action,
                      callable_t<void(polkit_answer_t)> report) {
    bus.post(
        [&bus, process, action, report = std::move(report)] { ask_about(bus, process, action, report); });
}

} // namespace app
