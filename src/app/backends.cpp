#include "app/backends.h"

#include "actor/wait.h"
#include "app/command_line.h"

namespace app {

namespace {

// So long a backend may be silent, also before its first word; a session waits a little longer for it. While
// it keeps the local user from his desktop, he can do nothing but wait.
constexpr uint32_t most_silence_ms = 50000, most_silence_of_taker_ms = 10000;

} // namespace

backends_t::backends_t(const installation_t& installation, dispatcher_t& workers, ipc_service_t& processes)
    : processes_(processes), launcher_(installation, workers, processes, {this, &backends_t::on_end}) {}

backends_t::~backends_t() = default;

void backends_t::on_sign(const ipc_process_t& from, const ipc::blocked_devices_t& blocked) {
    for (auto& [number, backend] : backends_) {
        if (backend.process != from.handle)
            continue;
        backend.blocked_devices = blocked.devices;
        backend.has_taken_any = blocked.has_any();
        backend.silent_ms = 0;
    }
}

bool backends_t::handle(const fiber::msg_t& message) {
    return msg_cast<changed_msg_t>(message) != nullptr;
}

void backends_t::on_end(int32_t pid, int status) {
    for (auto& [number, backend] : backends_) {
        if (backend.process.pid == pid && backend.state == backend_t::state_t::runs && status != 0)
            backend.state = backend_t::state_t::has_crashed;
    }
    tell_change();
}

void backends_t::on_processes_changed() {
    for (auto next = backends_.begin(); next != backends_.end();) {
        const auto current = next++;
        backend_t& backend = current->second;
        if (!backend.process.is_set() || launcher_.has(backend.process))
            continue;
        if (backend.state == backend_t::state_t::has_crashed)
            clean_up_after(backend);
        else
            backends_.erase(current);
    }
    if (!backends_.empty() && !std::exchange(is_watching_, true))
        fiber::fiber_spawn(fiber::lasting([this] { watch(); }));
    for (const auto& fiber : std::exchange(waiting_, {}))
        fiber->post(make_ref<changed_msg_t>());
}

// The process that does so has the place of the killed one until it ends: another backend would lose what it
// has just taken.
void backends_t::clean_up_after(backend_t& backend) {
    const string_array_t arguments = unblock_arguments(backend.blocked_devices);
    backend = {.screen = backend.screen, .state = backend_t::state_t::is_cleaned_up_after};
    fiber::fiber_spawn([this, &backend, arguments] { // nobody removes it before it has a process
        backend.process = launcher_.start(backend.screen, arguments);
        if (!backend.process.is_set())
            backends_.erase(backend.screen.number);
        tell_change();
    });
}

// Steps are counted, not the time: when this process or the whole computer has stood still, nobody else
// hangs.
void backends_t::watch() {
    constexpr uint32_t step_ms = 1000;
    while (!backends_.empty() && fiber::fiber_sleep(step_ms)) {
        for (auto& [number, backend] : backends_) {
            backend.silent_ms += step_ms;
            if (backend.silent_ms < (backend.has_taken_any ? most_silence_of_taker_ms : most_silence_ms))
                continue;
            launcher_.kill(backend.process);
            backend.silent_ms = 0;
        }
    }
    is_watching_ = false;
}

ref_ptr<ipc_port_t> backends_t::open(const login_session_t& screen, fiber::deadline_t deadline) {
    for (;;) {
        const auto [backend, is_new] = backends_.try_emplace(screen.number, backend_t{.screen = screen});
        if (is_new) { // nobody removes it before it has a process
            backend->second.process = launcher_.start(screen, {option_of(mode::backend)});
            tell_change();
            if (!backend->second.process.is_set()) {
                backends_.erase(backend);
                return {};
            }
        }
        const process_handle_t process = backend->second.process;
        if (process.is_set()) {
            auto link = open_link(process, deadline);
            if (link || is_new)
                return link;
        }
        // Somebody else is just starting it, or it is dying.
        const auto is_as_before = [&] {
            const auto now = backends_.find(screen.number);
            return now != backends_.end() && now->second.process == process;
        };
        while (is_as_before()) {
            if (!wait_for_processes(deadline))
                return {};
        }
    }
}

ref_ptr<ipc_port_t> backends_t::open_window(const login_session_t& screen, bool is_asked_for,
                                            fiber::deadline_t deadline) {
    const process_handle_t window =
        is_asked_for ? launcher_.start(screen, {option_of(mode::accept)}) : start_uninvited(screen);
    auto link = open_link(window, deadline);
    if (!link && launcher_.is_alive(window)) // its session is over, and it would stay empty
        window.terminate();
    return link;
}

// Each stays until its user closes it, so a viewer who switches sides and hangs up, again and again, would
// fill the screen and the memory.
process_handle_t backends_t::start_uninvited(const login_session_t& screen) {
    constexpr size_t most_uninvited = 3;
    std::erase_if(uninvited_, [this](const process_handle_t& window) { return !launcher_.is_alive(window); });
    if (uninvited_.size() + starting_ >= most_uninvited) {
        log_write_l5("backends", "no further window opens that nobody has asked for");
        return {};
    }
    struct start_t {
        explicit start_t(uint32_t& its_count) : count(its_count) { ++count; }
        ~start_t() { --count; }
        uint32_t& count;
    } const start(starting_); // others may come while it waits
    uninvited_.push_back(launcher_.start(screen, {option_of(mode::accept), "--silent"}));
    return uninvited_.back();
}

ref_ptr<ipc_port_t> backends_t::open_link(process_handle_t process, fiber::deadline_t deadline) {
    while (launcher_.is_alive(process)) {
        if (ipc_port_t* const link = processes_.find(process))
            return link->open_link();
        if (!wait_for_processes(deadline))
            break;
    }
    return {};
}

bool backends_t::wait_for_processes(fiber::deadline_t deadline) {
    const ref_ptr<fiber::fiber_t> self(&fiber::calling_fiber());
    waiting_.push_back(self);
    const bool have_changed = static_cast<bool>(fiber::fiber_wait_for<changed_msg_t>(deadline).message);
    std::erase(waiting_, self);
    return have_changed;
}

} // namespace app
