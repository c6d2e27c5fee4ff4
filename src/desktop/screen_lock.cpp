#include "desktop/screen_lock.h"

#include <cstdlib>

#include "base/errors/log.h"
#include "desktop/bus_call.h"
#include "desktop/desktop_kind.h"
#include "desktop/login_list.h"

namespace app {

namespace {

struct screen_saver_t {
    bus_object_t object;
    bool takes_message = false;
    bool tells_lock = true;      // whether the screen is locked can be found out
    bool is_late_fine = false;   // it may lock the screen before it answers
    bool needs_activity = false; // without simulated activity nothing can be found out
};

constexpr screen_saver_t mate{
    .object = {"org.mate.ScreenSaver", "/org/mate/ScreenSaver", "org.mate.ScreenSaver"},
    .is_late_fine = true,
    .needs_activity = true};
constexpr screen_saver_t cinnamon{
    .object = {"org.cinnamon.ScreenSaver", "/org/cinnamon/ScreenSaver", "org.cinnamon.ScreenSaver"},
    .takes_message = true};
constexpr screen_saver_t gnome{
    .object = {"org.gnome.ScreenSaver", "/org/gnome/ScreenSaver", "org.gnome.ScreenSaver"},
    .tells_lock = false,
    .is_late_fine = true};
constexpr screen_saver_t freedesktop{
    .object = {"org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver", "org.freedesktop.ScreenSaver"}};

const screen_saver_t* screen_saver_of(desktop_kind_t desktop) {
    switch (desktop) {
    case desktop_kind_t::mate:
        return &mate;
    case desktop_kind_t::cinnamon:
        return &cinnamon;
    case desktop_kind_t::gnome:
    case desktop_kind_t::gnome_deprecated:
    case desktop_kind_t::unity:
        return &gnome;
    case desktop_kind_t::kde:
        return &freedesktop;
    default:
        return nullptr;
    }
}

// What GetActive answers; nothing where it fails, and late_answer where it takes too long.
bus_task_t<std::optional<bool>> is_active(bus_thread_t& bus, GDBusConnection* connection, bus_object_t saver,
                                          std::optional<bool> late_answer) {
    const bus_reply_t reply = co_await call(bus, connection, {saver, "GetActive"});
    if (!reply.has("(b)"))
        co_return reply.is_late ? late_answer : std::nullopt;
    gboolean active = FALSE;
    g_variant_get(reply.value.get(), "(b)", &active);
    co_return active != FALSE;
}

// A locked one stays active although the user moves.
bus_task_t<bool> is_locked(bus_thread_t& bus, GDBusConnection* connection, const screen_saver_t& saver) {
    if (!saver.tells_lock)
        co_return false;
    const std::optional<bool> before = co_await is_active(bus, connection, saver.object, {});
    if (!before.value_or(false))
        co_return false;
    const bus_reply_t moved = co_await call(bus, connection, {saver.object, "SimulateUserActivity"});
    if (!moved && saver.needs_activity && !moved.is_late)
        co_return false;
    const std::optional<bool> late_answer = saver.is_late_fine ? before : std::nullopt;
    const std::optional<bool> after = co_await is_active(bus, connection, saver.object, late_answer);
    co_return after.value_or(false);
}

bus_task_t<bool> lock_by_screen_saver(bus_thread_t& bus, const screen_saver_t& saver) {
    const connection_ptr_t connection = co_await connect(bus, G_BUS_TYPE_SESSION);
    if (!connection)
        co_return false;
    const std::optional<bool> is_there = co_await is_active(bus, connection.get(), saver.object, {});
    if (!is_there)
        co_return false;
    const bool is_locked_already = co_await is_locked(bus, connection.get(), saver);
    if (is_locked_already)
        co_return true;
    GVariant* const message = saver.takes_message ? g_variant_new("(s)", "") : nullptr;
    const bus_reply_t reply = co_await call(bus, connection.get(), {saver.object, "Lock", message});
    if (reply || (reply.is_late && saver.is_late_fine))
        co_return true;
    const bool is_locked_now = co_await is_locked(bus, connection.get(), saver);
    co_return is_locked_now;
}

bus_task_t<bool> lock_by_command(bus_thread_t& bus) {
    const auto quiet =
        static_cast<GSubprocessFlags>(G_SUBPROCESS_FLAGS_STDOUT_SILENCE | G_SUBPROCESS_FLAGS_STDERR_SILENCE);
    const std::unique_ptr<GSubprocess, released_by_t<g_object_unref>> command(
        g_subprocess_new(quiet, nullptr, "xscreensaver-command", "-lock", nullptr));
    if (!command) // it isn't installed
        co_return false;
    gio_wait_t ended(bus, call_limit_ms, [&](GCancellable* cancel, GAsyncReadyCallback done, void* data) {
        g_subprocess_wait_check_async(command.get(), cancel, done, data);
    });
    GAsyncResult* const result = co_await ended;
    const bool is_done = g_subprocess_wait_check_finish(command.get(), result, nullptr);
    if (!is_done)
        g_subprocess_force_exit(command.get());
    co_return is_done;
}

bus_task_t<bool> lock_by_login_manager(bus_thread_t& bus) {
    const connection_ptr_t connection = co_await connect(bus, G_BUS_TYPE_SYSTEM);
    const login_list_t list = co_await list_logins(bus, connection.get());
    if (!list.active)
        co_return false;
    const bus_reply_t reply = co_await call(bus, connection.get(), {list.active->object(), "Lock"});
    if (!reply)
        co_return false;
    // It only tells the desktop's own program, which has still to cover the screen.
    constexpr uint32_t cover_ms = 1000;
    bus_event_t covered(bus); // nobody tells
    co_await covered.within(cover_ms);
    co_return true;
}

constexpr int most_tries = 5; // a busy computer answers late, and its screen mustn't stay open

bus_errand_t lock(bus_thread_t& bus, callable_t<void(bool)> report) {
    const bus_thread_t::duty_t duty(bus);
    const desktop_kind_t desktop = detect_desktop_environment();
    bool is_locked = false;
    if (const screen_saver_t* const saver = screen_saver_of(desktop))
        is_locked = co_await lock_by_screen_saver(bus, *saver);
    else // also of LXQt and plain window managers, where nobody may listen to the login manager
        is_locked = co_await lock_by_command(bus);
    for (int tries = 0; !is_locked && tries < most_tries; ++tries)
        is_locked = co_await lock_by_login_manager(bus);
    report(is_locked);
}

bus_errand_t hold(bus_thread_t& bus, std::shared_ptr<bus_event_t> is_over) {
    const connection_ptr_t connection = co_await connect(bus, G_BUS_TYPE_SESSION);
    if (!connection)
        co_return;
    constexpr uint32_t limit_ms = 30000; // nobody waits for it, and a busy desktop answers late
    // A viewer who has just logged in from afar is there before most of the desktop.
    constexpr uint32_t retry_ms = 2000, most_questions = 90;
    for (uint32_t asked = 0; asked < most_questions && !is_over->is_set(); ++asked) {
        GVariant* const asker = g_variant_new("(ss)", "Kelvane", "remote session");
        const bus_reply_t reply =
            co_await call(bus, connection.get(), {freedesktop.object, "Inhibit", asker, limit_ms});
        if (reply.is_late || g_cancellable_is_cancelled(bus.end()))
            co_return;
        co_await is_over->within(reply ? no_limit : retry_ms);
        if (reply)
            co_return;
    }
}

} // namespace

callable_t<void()> hold_screen_saver(bus_thread_t& bus) {
    if (!std::getenv("DBUS_SESSION_BUS_ADDRESS")) // GLib would start a bus
        return [] {};
    const auto is_over = std::make_shared<bus_event_t>(bus);
    bus.post([&bus, is_over] { hold(bus, is_over); });
    return [&bus, is_over] { bus.post([is_over] { is_over->set(); }); };
}

void lock_screen(bus_thread_t& bus, callable_t<void(bool)> report) {
    bus.post([&bus, report = std::move(report)] { lock(bus, report); });
}

} // namespace app
