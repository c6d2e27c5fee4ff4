#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <utility>

#include "base/text/string.h"

// For tests only.
namespace base {

// A directory of the test's own, which goes with everything in it.
class scratch_dir_t {
public:
    scratch_dir_t() {
        std::string name = std::filesystem::canonical(std::filesystem::temp_directory_path()) / "test_XXXXXX";
        path_ = mkdtemp(name.data());
    }
    ~scratch_dir_t() { std::filesystem::remove_all(path_); }
    scratch_dir_t(const scratch_dir_t&) = delete;
    scratch_dir_t& operator=(const scratch_dir_t&) = delete;

    string_t operator/(const char* name) const { return (path_ / name).string(); }
    string_t path() const { return path_.string(); }

private:
    std::filesystem::path path_;
};

inline void write_file(const string_t& path, const std::string& text) {
    std::ofstream(path.c_str(), std::ios::binary) << text;
}

inline std::string read_file(const string_t& path) {
    std::ifstream file(path.c_str(), std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(file), {});
}

// Runs the call in a process of its own, whose exit status is the result.
class child_process_t {
public:
    explicit child_process_t(const std::function<int()>& run) : pid_(fork()) {
        if (pid_ == 0)
            _exit(run());
    }
    child_process_t(child_process_t&& other) noexcept : pid_(std::exchange(other.pid_, 0)) {}
    ~child_process_t() { kill(); }

    int pid() const { return pid_; }
    int wait() { // 128 and more for one that was ended by a signal
        int status = 0;
        if (pid_ <= 0 || waitpid(std::exchange(pid_, 0), &status, 0) < 0)
            return -1;
        return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    }
    void kill() {
        if (pid_ > 0)
            ::kill(pid_, SIGKILL);
        wait();
    }

private:
    int pid_;
};

} // namespace base
