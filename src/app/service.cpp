#include <fcntl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstddef>
#include <cstdlib>

#include "actor/scheduler.h"
#include "app/administrator.h"
#include "app/end_signal.h"
#include "app/program.h"
#include "app/program_update.h"
#include "base/processes/file_limit.h"
#include "base/system/memory.h"
#include "base/system/platform.h"
#include "base/threads/worker_pool.h"
#include "desktop/bus_thread.h"
#include "desktop/login_manager.h"
#include "desktop/tray_autostart.h"
#include "security/two_factor.h"

namespace app {

namespace {

constexpr uint32_t worker_count = 4;

// A window starts it, and whoever waits for that window's output shall not wait for the service, too.
void let_go_of_output() {
    const fd_handle_t nowhere(open("/dev/null", O_RDWR | O_CLOEXEC));
    for (const int standard : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        dup2(nowhere.fd(), standard);
}

// systemd waits for it: whoever has started the service can ask it something at once.
void tell_ready() {
    const char_view_t path = std::getenv("NOTIFY_SOCKET") ? std::getenv("NOTIFY_SOCKET") : "";
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    if (path.empty() || path.size() >= sizeof(address.sun_path))
        return;
    path.copy(address.sun_path, path.size());
    if (path[0] == '@') // a name without a file
        address.sun_path[0] = '\0';
    constexpr char_view_t message = "READY=1";
    const fd_handle_t socket(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    sendto(socket.fd(),
           message.data(),
           message.size(),
           MSG_NOSIGNAL,
           reinterpret_cast<const sockaddr*>(&address),
           offsetof(sockaddr_un, sun_path) + path.size());
}

// Whoever looks for the service finds it when it has its settings, and waits for the rest. It ends in the
// reverse order.
int serve(const process_start_t& start, const role_t& role, const callable_t<void(app_controller_t&)>& beside,
          std::optional<program_update_t>& update) {
    installation_t& installation = start.installation;
    installation.is_system_wide = role.mode == mode::service;
    if (!installation.is_system_wide)
        let_go_of_output();
    keep_freed_memory();
    raise_file_limit(); // each link and line takes some
    waitable_t& end = end_signal();
    bus_thread_t bus;
    if (installation.is_system_wide)
        follow_login_sessions(bus);

    service_socket_t socket(installation.service_folder(installation.is_system_wide),
                            installation.is_system_wide);
    const service_socket_t::lock_t lock = socket.lock();
    if (lock != service_socket_t::lock_t::held)
        return lock == service_socket_t::lock_t::other_is_running ? 0 : 1;

    msg_loop_t disk;
    disk.start("conf");
    worker_pool_t pool(worker_count);
    pool.start();
    pool.workers().post(
        [] { log_write_l6("service", "%S", distribution_description()); }); // asks other programs
    config_store_t settings;
    if (!installation.load_settings(role.mode, role.settings, settings))
        return 1;
    if (!installation.is_system_wide) // only now: the settings would be those of whoever is at the screen
        follow_login_sessions(bus);
    two_factor_key_migrate(settings);
    // That of a service that was killed: whoever asks as soon as this one answers is told what the file says.
    constexpr const char* relay_state = "kl.vorlix.relay.state";
    if (settings.read_uint32(relay_state) != 0u)
        settings.write(layer_id_t::system, relay_state, "0");
    settings.save_on(disk);
    if (!socket.open())
        return 1;
    tell_ready();

    fiber::scheduler_t scheduler;
    fiber::fiber_create(
        scheduler, fiber::lasting([&] {
            scheduler.watch_add(end, poll_read, [&](uint32_t) {
                scheduler.watch_remove(end);
                scheduler.quit();
            });
            const auto identity = vorlix::identity_setup(settings, disk);
            if (!identity)
                return;
            vorlix::vorlix_node node(settings, identity);
            node.start();
            app_controller_t controller(
                installation, {.disk = disk, .workers = pool.workers(), .bus = bus}, settings, socket, node);
            serve_administrator(controller, installation, bus);
            if (beside)
                fiber::fiber_spawn([&] { beside(controller); });
            controller.run();
            update = controller.next_program();
        }));
    const bool is_usual = installation.is_system_wide && installation.given_folders().system.is_empty();
    if (is_usual)
        tray_autostart_update(true);
    const uint32_t status = scheduler.run();
    if (is_usual)
        tray_autostart_update(false);
    return static_cast<int>(status);
}

} // namespace

int run_service(const process_start_t& start, const role_t& role) {
    return run_service_with(start, role, {});
}

int run_service_with(const process_start_t& start, const role_t& role,
                     const callable_t<void(app_controller_t&)>& beside) {
    std::optional<program_update_t> update;
    const int status = serve(start, role, beside, update);
    return update ? finish_update(start, role, *update) : status;
}

} // namespace app
