#include "base/processes/command.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>

#include "base/processes/process.h"
#include "base/system/clocks.h"
#include "base/threads/waitable.h"

namespace base {

namespace {

constexpr uint32_t max_output = 1 << 20;

class command_t {
public:
    explicit command_t(const string_array_t& arguments) {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0)
            return;
        output_.reset(ends[0]);
        fcntl(ends[0], F_SETFL, O_NONBLOCK);
        const fd_handle_t input(ends[1]);
        process_ = process_start(
            {.arguments = arguments, .output = ends[1], .is_new_session = true, .ends_with_parent = true});
        if (!process_.is_set())
            output_.close();
    }

    int fd() const { return output_.fd(); } // -1 at its end
    void read(command_result_t& result) {
        char part[4096];
        for (;;) {
            const ssize_t size = ::read(output_.fd(), part, sizeof(part));
            if (size > 0 && result.output.length() < max_output)
                result.output.append({part, static_cast<size_t>(size)});
            else if (size == 0)
                return output_.close();
            else if (size < 0 && errno != EINTR)
                return;
        }
    }
    void finish(command_result_t& result, uint64_t end_ms) {
        if (!process_.is_set())
            return;
        int status = 0;
        while (waitpid(process_.pid, &status, WNOHANG) == 0) {
            if (monotonic_ms() >= end_ms)
                kill(-process_.pid, SIGKILL); // and whatever it has started
            sleep_ms(1);
        }
        result.status = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    }

private:
    fd_handle_t output_;
    process_handle_t process_;
};

} // namespace

std::vector<command_result_t> run_commands(std::span<const string_array_t> commands, uint32_t patience_ms) {
    const uint64_t end_ms = monotonic_ms() + patience_ms;
    std::vector<command_result_t> results(commands.size());
    std::vector<command_t> all;
    all.reserve(commands.size());
    for (const string_array_t& command : commands)
        all.emplace_back(command);
    std::vector<pollfd> outputs(all.size());
    for (;;) {
        std::ranges::transform(all, outputs.begin(), [](const command_t& each) {
            return pollfd{each.fd(), POLLIN, 0};
        });
        const uint64_t now = monotonic_ms();
        const bool is_any = std::ranges::any_of(outputs, [](const pollfd& each) { return each.fd >= 0; });
        if (!is_any || now >= end_ms)
            break;
        poll(outputs.data(), outputs.size(), static_cast<int>(end_ms - now));
        for (size_t i = 0; i < all.size(); ++i) {
            if (outputs[i].revents != 0)
                all[i].read(results[i]);
        }
    }
    for (size_t i = 0; i < all.size(); ++i)
        all[i].finish(results[i], end_ms);
    return results;
}

} // namespace base
