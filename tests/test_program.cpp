// The program as it is, but with small processes in place of the windows. Tests start it as TEST_PROGRAM.

#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <vector>

#include "actor/wait.h"
#include "app/program.h"
#include "app/service_client.h"
#include "base/system/clocks.h"
#include "base/threads/thread.h"
#include "config/setting.h"

namespace app {
namespace {

// The backend has told its service all that it had to.
struct has_told_t : packet_class_t<has_told_t, 250, 0> {
    void fields(record_io_t&) override {}
};

constexpr const char* setting_of_user = "kl.ui.comment_session";

// Finds the service, tells by which identity and at which port others know it, and stays until its input
// ends. Each byte of that is a change of the user's settings.
int run_window(const process_start_t& start, const role_t& role) {
    link_end_t end = find_service(start.installation);
    config_store_t store;
    if (!end.is_valid() || !start.installation.load_settings(role.mode, role.settings, store))
        return 1;
    event_t has_port;
    std::atomic<uint16_t> port = 0;
    worker_pool_t pool(1);
    pool.start();
    service_client_t service(start.installation, pool, std::move(end), store, ipc::role_t::frontend);
    service.channel().add_handler(record_handler<ipc::network_state_t>([&](const auto& state) {
        port = state->port;
        if (port)
            has_port.signal();
    }));
    if (!service.start() || has_port.wait_for(30000) != wait_result_t::signalled)
        return 2;
    const setting_t<string_t> identity(store, layer_id_t::none, "kl.vorlix.fpr");
    while (identity.get().is_empty()) { // it may be younger than what we have read, and not yet saved
        usleep(10000);
        store.reload();
    }
    std::printf("%s %u\n", identity.get().c_str(), port.load());
    std::fflush(stdout);
    const config_observer_t changes(store, {setting_of_user}, [&] {
        std::printf("%s\n", store.read(setting_of_user)->text.c_str());
        std::fflush(stdout);
    });
    for (uint8_t next = 0; service.channel().is_connected() && read(STDIN_FILENO, &next, 1) == 1;)
        store.write(layer_id_t::user, setting_of_user, string_format("%u", next));
    return 0;
}

// By how much somebody who wants to wake every 10 ms was ever late.
template <class Sleep>
uint32_t longest_delay(Sleep sleep) {
    uint64_t longest = 0;
    for (uint64_t before = monotonic_ms(); sleep();) {
        const uint64_t now = monotonic_ms();
        longest = std::max(longest, now - before - 10);
        before = now;
    }
    return static_cast<uint32_t>(longest);
}

// Has the service change settings and start programs without a pause. Notes how late a fiber was meanwhile,
// and a thread that nothing but the machine can hold up, and the last setting.
void keep_busy(app_controller_t& service, const char* notes) {
    fiber::fiber_spawn([&] {
        while (fiber::fiber_sleep(1))
            service.open_window(own_login_session(), false, 1000);
    });
    std::atomic<bool> is_over = false;
    uint32_t of_thread = 0;
    thread_t thread([&] { of_thread = longest_delay([&] { return sleep_ms(10), !is_over; }); });
    thread.start("reference");
    uint32_t count = 0;
    const uint32_t of_fiber = longest_delay([&] {
        service.settings().write(layer_id_t::system, "kl.ui.debug", string_format("%u", ++count));
        return fiber::fiber_sleep(10);
    });
    is_over = true;
    thread.join();
    if (FILE* const file = std::fopen(notes, "w")) {
        std::fprintf(file, "%u %u %u", of_fiber, of_thread, count);
        std::fclose(file);
    }
}

// Writes down what a process was started with.
void note(const char* path, const string_t& text) {
    if (FILE* const file = std::fopen(path, "a")) {
        std::fputs((text + "\n").c_str(), file);
        std::fclose(file);
    }
}

// Stays until the service is gone, or has no more links for it.
int run_backend(const process_start_t& start, const role_t& role) {
    note(
        "/tmp/backends",
        string_format(
            "%u %s %s %s", getuid(), std::getenv("HOME"), std::getenv("DISPLAY"), std::getenv("XAUTHORITY")));
    link_end_t end = find_running_service(start.installation);
    config_store_t store;
    if (!end.is_valid() || !start.installation.load_settings(role.mode, role.settings, store))
        return 1;
    event_t ended;
    worker_pool_t pool(1);
    pool.start();
    service_client_t service(start.installation, pool, std::move(end), store, ipc::role_t::backend);
    std::vector<link_end_t> sessions;
    service.channel().set_connect_handler([&] { sessions.push_back(service.channel().accept()); });
    if (!service.start())
        return 2;
    ipc::blocked_devices_t blocked;
    blocked.devices = {7, 9};
    service.channel().send(blocked);
    service.channel().send(has_told_t()); // a sign for try_backends()
    while (service.channel().is_connected())
        sleep_ms(10);
    return 0;
}

int note_unblocked(const process_start_t& start, const role_t& /*role*/) {
    string_t devices;
    for (const int32_t device : start.arguments.unblock_numbers)
        devices += string_format(" %i", device);
    note("/tmp/unblocked",
         string_format("%u", getuid()) + devices + " " + start.installation.given_folders().user);
    return 0;
}

// Two sessions at anna's screen begin at the same moment; then her backend dies.
void try_backends(app_controller_t& service) {
    const auto has_told = std::make_shared<bool>(false); // what it blocks; the next one tells it, too
    service.table().serve<has_told_t>(
        ipc_sender_t::anybody, [has_told](ipc_port_t& /*from*/, const has_told_t&) { *has_told = true; });
    const login_session_t screen{5, 1001, ":5"};
    std::array<ref_ptr<ipc_port_t>, 2> links;
    const auto first = fiber::fiber_spawn([&] { links[0] = service.open_backend(screen, 30000); });
    links[1] = service.open_backend(screen, 30000);
    while (first->state() != fiber::fiber_t::state_t::finished && fiber::fiber_sleep(1)) {
    }
    if (!links[0] || !links[1] || links[0]->process().handle != links[1]->process().handle)
        return note("/tmp/sessions", "no common backend");
    const process_handle_t backend = links[0]->process().handle;
    while (!*has_told && fiber::fiber_sleep(1)) {
    }
    kill(backend.pid, SIGKILL);
    links[0]->start();
    fiber::fiber_wait_for<vorlix::close_msg_t>(*links[0]);
    const ref_ptr<ipc_port_t> next = service.open_backend(screen, 30000);
    note("/tmp/sessions", next && next->process().handle != backend ? "a new backend" : "no new backend");
}

int run_test_service(const process_start_t& start, const role_t& role) {
    const char* const notes = std::getenv("KEEP_BUSY");
    return run_service_with(start, role, [&](app_controller_t& service) {
        if (notes)
            keep_busy(service, notes);
        else if (std::getenv("TRY_BACKENDS"))
            try_backends(service);
    });
}

using enum layer_id_t;

const role_t roles[] = {
    {mode::frontend, "frontend", {.written = {user}, .only_read = {layer_id_t::system}}, false, run_window},
    {mode::backend, "backend", {.written = {user}, .only_read = {layer_id_t::system}}, false, run_backend},
    {mode::unblock_input, "unblock", {}, false, note_unblocked},
    {mode::local_service, "local_svc", {.written = {layer_id_t::system, service}}, false, run_test_service},
    {mode::service, "service", {.written = {layer_id_t::system, service}}, false, run_test_service},
};

} // namespace
} // namespace app

int main(int argc, char** argv) {
    return app::run_program(argc, argv, app::roles);
}
