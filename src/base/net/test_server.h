#pragma once

#include <arpa/inet.h>
#include <fcntl.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

namespace base {

// A real server for a test to talk to. It has a folder of its own, runs as an ordinary user, and ends with
// this object:
//
//   test_server_t proxy;
//   proxy.write_file("conf", "Listen " + proxy.address() + "\nPort " + std::to_string(proxy.port()));
//   ASSERT_TRUE(proxy.start({"/usr/bin/tinyproxy", "-d", "-c", "conf"}));
//
// Each process has its own loopback address, so tests may run side by side.
class test_server_t {
public:
    test_server_t() {
        std::string name = std::filesystem::temp_directory_path() / "test_server_XXXXXX";
        folder_ = mkdtemp(name.data());

        address_.sin_family = AF_INET;
        address_.sin_addr.s_addr = htonl((INADDR_LOOPBACK & 0xFF000000) | static_cast<uint32_t>(getpid()));
        const int probe = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        socklen_t size = sizeof(address_);
        EXPECT_EQ(bind(probe, reinterpret_cast<sockaddr*>(&address_), size), 0);
        EXPECT_EQ(getsockname(probe, reinterpret_cast<sockaddr*>(&address_), &size), 0); // the free port
        close(probe);
    }
    ~test_server_t() {
        if (process_ > 0) {
            kill(-process_, SIGKILL);
            waitpid(process_, nullptr, 0);
        }
        std::filesystem::remove_all(folder_);
    }
    test_server_t(const test_server_t&) = delete;
    test_server_t& operator=(const test_server_t&) = delete;

    std::string address() const { return inet_ntoa(address_.sin_addr); }
    uint16_t port() const { return ntohs(address_.sin_port); }
    void write_file(const std::string& name, const std::string& text) const {
        std::ofstream(folder_ / name) << text;
    }

    // Runs a command in the folder, by its full path, and waits until it takes connections.
    testing::AssertionResult start(std::vector<std::string> command) {
        std::vector<char*> arguments(command.size() + 1); // with a null at the end
        std::transform(command.begin(), command.end(), arguments.begin(), [](auto& a) { return a.data(); });

        process_ = fork();
        if (process_ == 0) {
            run(arguments.data());
            _exit(127);
        }
        const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(60);
        while (std::chrono::steady_clock::now() < deadline) {
            if (waitpid(process_, nullptr, WNOHANG) != 0) {
                process_ = 0;
                break;
            }
            if (const int connection = connect(); connection >= 0) {
                close(connection);
                return testing::AssertionSuccess();
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        }
        std::stringstream output;
        output << std::ifstream(folder_ / "output").rdbuf();
        return testing::AssertionFailure() << command[0] << " doesn't answer:\n" << output.str();
    }

    // A squid with these lines in its configuration. Several would meet in shared memory, so it has a name.
    testing::AssertionResult start_squid(const std::string& rules) {
        write_file("conf", "http_port " + address() + ":" + std::to_string(port()) + R"(
pid_filename none
access_log none
cache_log stdio:cache.log
cache deny all
cache_mem 1 MB
max_filedescriptors 256
pinger_enable off
visible_hostname proxy.test
)" + rules);
        const std::string name = "test" + std::to_string(getpid()) + "p" + std::to_string(port());
        const auto result = start({"/usr/sbin/squid", "-N", "-n", name, "-f", "conf"});
        for (const char* memory : {"metadata", "queues", "readers"}) // which it would leave behind
            std::filesystem::remove("/dev/shm/" + name + "-cf__" + memory + ".shm");
        return result;
    }

    int connect() const { // a socket for the caller to close, or -1
        const int connection = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        if (::connect(connection, reinterpret_cast<const sockaddr*>(&address_), sizeof(address_)) == 0)
            return connection;
        close(connection);
        return -1;
    }

private:
    void run(char** arguments) const { // in the child
        constexpr uid_t nobody = 65534;
        const int output = open((folder_ / "output").c_str(), O_CREAT | O_WRONLY, 0666);
        dup2(output, STDOUT_FILENO);
        dup2(output, STDERR_FILENO);
        setpgid(0, 0);
        if (getuid() == 0 && (chown(folder_.c_str(), nobody, nobody) != 0 || setgroups(0, nullptr) != 0 ||
                              setgid(nobody) != 0 || setuid(nobody) != 0))
            return;
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        if (chdir(folder_.c_str()) == 0)
            execv(arguments[0], arguments);
    }

    std::filesystem::path folder_;
    sockaddr_in address_{};
    pid_t process_ = 0;
};

} // namespace base
