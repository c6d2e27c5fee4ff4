// Finding the display of a session among a thousand processes, beside reading the same files and nothing
// else.

#include <benchmark/benchmark.h>
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string>
#include <vector>

#include "base/test_desktop.h"
#include "desktop/process_table.h"

namespace app {
namespace {

// Two users with two displays each, among a thousand processes.
class crowd_t {
public:
    crowd_t() {
        for (int i = 0; i < 1000; ++i) {
            std::vector<std::string> environment{"XDG_SEAT=seat0",
                                                 "XDG_SESSION_ID=" + std::to_string(i % 4),
                                                 "DISPLAY=:" + std::to_string(i % 4),
                                                 "XAUTHORITY=/run/user/" + std::to_string(i % 4) +
                                                     "/Xauthority"};
            for (int j = 0; j < 30; ++j)
                environment.push_back("VARIABLE_" + std::to_string(j) + "=" + std::string(40, 'x'));
            processes_.push_back(start_program(
                {.arguments = {"sleep", "600"}, .environment = environment, .user_id = 61001 + i % 2}));
        }
        sleep(1);
    }

private:
    std::vector<child_process_t> processes_;
};

const login_session_t& session() {
    static const crowd_t crowd;
    static const login_session_t session{1, 61001, "", "seat0", "2"};
    return session;
}

void find_environment(benchmark::State& state) {
    const login_session_t& wanted = session();
    for (auto _ : state) {
        if (login_session_environment(wanted)["DISPLAY"] != ":2")
            state.SkipWithError("wrong display");
    }
}
BENCHMARK(find_environment)->Name("environment of a session/ours")->Unit(benchmark::kMillisecond);

// Only reads the same files.
void read_environments(benchmark::State& state) {
    const login_session_t& wanted = session();
    std::vector<char> buffer(1 << 16);
    for (auto _ : state) {
        DIR* const proc = opendir("/proc");
        while (const dirent* const entry = readdir(proc)) {
            struct stat about {};
            const std::string path = "/proc/" + std::string(entry->d_name) + "/environ";
            if (stat(path.c_str(), &about) != 0 || about.st_uid != wanted.user_id)
                continue;
            const int file = open(path.c_str(), O_RDONLY);
            while (read(file, buffer.data(), buffer.size()) > 0) {
            }
            close(file);
        }
        closedir(proc);
    }
}
BENCHMARK(read_environments)->Name("environment of a session/plain")->Unit(benchmark::kMillisecond);

} // namespace
} // namespace app
