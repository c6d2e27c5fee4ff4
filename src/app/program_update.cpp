#include "app/program_update.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>

#include "app/end_signal.h"
#include "base/files/file_system.h"
#include "base/processes/command.h"
#include "base/system/clocks.h"
#include "services/updater.h"

namespace app {

namespace {

constexpr uint32_t end_ms = 10000;
constexpr uint32_t step_ms = 100;

const log_source_t& log() {
    static const log_source_t source("update");
    return source;
}

bool is_to_end() { // somebody stops the service
    pollfd signal{end_signal().fd(), POLLIN, 0};
    return poll(&signal, 1, 0) > 0;
}

// A program in the role of the service, or one that asks it.
string_array_t command(const string_t& program, process_mode_t mode, const installation_t& installation) {
    string_array_t arguments = {program, option_of(mode)};
    arguments.append_all(installation.arguments());
    return arguments;
}

enum class trial_t { works, fails, finds_no_relay, is_late };

// Only the new program itself can talk to its service.
trial_t try_program(const string_t& program, const installation_t& installation) {
    const process_handle_t trial =
        process_start({.arguments = command(program, mode::service, installation), .ends_with_parent = true});
    const uint64_t end = monotonic_ms() + update_trial_ms;
    int status = 0;
    bool has_ended = !trial.is_set();
    trial_t result = trial_t::is_late;
    while (!has_ended && result != trial_t::works && monotonic_ms() < end && !is_to_end()) {
        sleep_ms(step_ms);
        const auto answer =
            run_command(command(program, mode::get_status, installation), update_trial_ms / 4);
        if (answer.status == 0 && answer.output == "online")
            result = trial_t::works;
        else if (answer.status == 0 && answer.output == "offline")
            result = trial_t::finds_no_relay;
        has_ended = waitpid(trial.pid, &status, WNOHANG) != 0;
    }
    if (has_ended)
        return trial_t::fails;
    trial.terminate();
    for (uint32_t waited = 0; waited < end_ms && waitpid(trial.pid, &status, WNOHANG) == 0; waited += step_ms)
        sleep_ms(step_ms);
    kill(trial.pid, SIGKILL); // if it is still there
    waitpid(trial.pid, &status, 0);
    return result;
}

// At every moment there is a whole program, which users may run: also after a loss of power.
bool put_in_place(const string_t& next, const exe_location_t& program) {
    if (fsync(fd_handle_t(open(next.c_str(), O_RDONLY | O_CLOEXEC)).fd()) != 0) {
        log_write_l4(log(), "%S doesn't reach the disk (%i)", next, errno);
        return false;
    }
    const string_t previous = program.directory + "/previous-version";
    (void)file_remove(previous);
    if (link(program.path.c_str(), previous.c_str()) != 0)
        log_write_l4(log(), "%S can't be kept (%i)", program.path, errno);
    if (std::rename(next.c_str(), program.path.c_str()) == 0)
        return true;
    log_write_l4(log(), "%S can't be replaced (%i)", program.path, errno);
    return false;
}

} // namespace

int finish_update(const process_start_t& start, const role_t& role, const program_update_t& update) {
    const exe_location_t program = exe_location();
    log_write_l6(log(), "build %u shows whether it works", update.build);
    const trial_t trial = try_program(update.path, start.installation);
    const bool is_in_place = is_running_program(program.path); // somebody may have installed another one
    const bool is_good = trial == trial_t::works && is_in_place && put_in_place(update.path, program);
    if (is_to_end())
        return 0;
    if (!is_good)
        log_write_l4(log(),
                     "build %u %s",
                     update.build,
                     !is_in_place                       ? "comes too late: another program has been installed"
                     : trial == trial_t::finds_no_relay ? "finds no relay, and the one before goes on"
                     : trial == trial_t::is_late        ? "doesn't answer in time, and the one before goes on"
                                                        : "doesn't work here, and the one before goes on");
    {
        config_store_t settings;
        if (is_in_place && start.installation.load_settings(role.mode, role.settings, settings)) {
            using enum updater_t::state_t;
            const bool may_work_later = trial == trial_t::finds_no_relay || trial == trial_t::is_late;
            settings.write(
                layer_id_t::system, "kl.vorlix.last_auto_update", string_format("%u", update.build));
            settings.write(layer_id_t::system,
                           "kl.vorlix.last_auto_update_offline",
                           string_format("%u", may_work_later ? wall_clock_us() / 1'000'000 : 0));
            settings.write(layer_id_t::system,
                           "kl.vorlix.update_state",
                           string_format("%u", static_cast<uint32_t>(is_good ? up_to_date : failed)));
        }
    }
    while (waitpid(-1, nullptr, WNOHANG) > 0) { // the next program wouldn't know them
    }
    process_replace({.arguments = command(program.path, mode::service, start.installation)});
    return 1;
}

} // namespace app
