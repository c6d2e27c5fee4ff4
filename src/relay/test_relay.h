#pragma once

#include <arpa/inet.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/files/test_support.h"
#include "base/names.h"
#include "base/threads/waitable.h"

// For tests only. The build tells them where TOOLS are.
namespace vorlix {

// A relay in a process of its own, which ends with this object, and its commands.
class relay_process_t {
public:
    explicit relay_process_t(const string_t& folder, std::vector<std::string> addresses = {new_address()}) {
        int input[2], output[2];
        EXPECT_EQ(pipe2(input, O_CLOEXEC) | pipe2(output, O_CLOEXEC), 0);
        input_.reset(input[1]);
        output_.reset(fdopen(output[0], "r"));
        process_ = fork();
        if (process_ == 0) {
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            dup2(input[0], STDIN_FILENO);
            dup2(output[1], STDOUT_FILENO);
            std::vector<char*> arguments = {const_cast<char*>("relay_server"),
                                            const_cast<char*>(folder.c_str())};
            for (std::string& address : addresses)
                arguments.push_back(address.data());
            arguments.push_back(nullptr);
            execv(TOOLS "/relay_server", arguments.data());
            _exit(127);
        }
        close(input[0]);
        close(output[1]);
        for (std::string line = read_line(); !line.empty(); line = read_line())
            settings_ += line + "\n";
    }
    ~relay_process_t() { kill(); }
    relay_process_t(const relay_process_t&) = delete;
    relay_process_t& operator=(const relay_process_t&) = delete;

    int pid() const { return process_; }
    const std::string& settings() const { return settings_; } // lines for system.conf
    std::string address() const {                             // of the first relay
        const size_t start = settings_.find("boot_addrs=") + 11;
        return settings_.substr(start, settings_.find_first_of(";\n", start) - start);
    }
    std::string command(const std::string& line) { // returns the answer
        EXPECT_EQ(write(input_.fd(), (line + "\n").data(), line.size() + 1),
                  static_cast<ssize_t>(line.size() + 1));
        return read_line();
    }
    void kill() {
        if (process_ > 0) {
            ::kill(process_, SIGKILL);
            waitpid(std::exchange(process_, 0), nullptr, 0);
        }
    }

    // Each process has its own, with ports below those that the system chooses for somebody who may listen
    // at all addresses. So a relay finds its port free when it is started again.
    static std::string new_address() {
        static uint16_t port = 20000;
        const in_addr own{htonl((INADDR_LOOPBACK & 0xFF000000) | static_cast<uint32_t>(getpid()))};
        return inet_ntoa(own) + (":" + std::to_string(++port));
    }

private:
    std::string read_line() {
        std::string line;
        for (int c = 0; (c = std::fgetc(output_.get())) != EOF && c != '\n';)
            line += static_cast<char>(c);
        return line;
    }
    struct close_t {
        void operator()(FILE* file) const { std::fclose(file); }
    };

    fd_handle_t input_;
    std::unique_ptr<FILE, close_t> output_;
    pid_t process_ = 0;
    std::string settings_;
};

} // namespace vorlix
