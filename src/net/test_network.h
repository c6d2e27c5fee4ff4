#pragma once

#include <arpa/inet.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <functional>
#include <optional>
#include <stdexcept>
#include <string>
#include <utility>

#include "base/files/test_support.h"
#include "base/names.h"
#include "base/test_desktop.h"
#include "net/endpoint.h"

// For tests only.
namespace vorlix {

// What a process does that runs a part of the test.
inline int run_test(const std::function<void()>& test) {
    try {
        if (!testing::Test::HasFailure())
            test();
    } catch (const std::exception& exception) { // it would run the other tests in this process too
        ADD_FAILURE() << exception.what();
    }
    std::fflush(nullptr);
    return testing::Test::HasFailure() ? 1 : 0;
}

// Runs a test in a process that has a network of its own, as the shell commands lay it out, and nothing in
// /etc but the address of a name server. As the last thing of a test: without root that is skipped.
inline void run_in_network(const std::string& name_server, const std::string& commands,
                           const std::function<void()>& test) {
    if (getuid() != 0)
        GTEST_SKIP() << "needs root";
    std::fflush(nullptr);
    base::child_process_t process([&] {
        const std::string setup = "echo 'hosts: dns' >/etc/nsswitch.conf && echo 'nameserver " + name_server +
                                  "\noptions timeout:30 attempts:1' >/etc/resolv.conf && ip link set lo up " +
                                  commands;
        EXPECT_EQ(unshare(CLONE_NEWNET | CLONE_NEWNS), 0);
        EXPECT_EQ(mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr), 0);
        if (testing::Test::HasFailure())
            return 1;
        EXPECT_EQ(mount("none", "/etc", "tmpfs", 0, nullptr), 0);
        EXPECT_EQ(std::system(setup.c_str()), 0);
        return run_test(test);
    });
    EXPECT_EQ(process.wait(), 0);
}

// A whole computer: network, processes, folders and users of its own. What the test starts there ends with
// it.
//
//   test_machine_t office, home; // they need root: see machines_test_t
//   test_machine_t::join(office, "10.0.0.1", home, "10.0.0.2"); // by a cable between both
//   const auto service = office.start({.arguments = {PROGRAM, "--service"}});
//   const auto window = home.start({.arguments = {"xterm"}, .user_id = home.anna});
//   EXPECT_EQ(office.output("ip -br address"), ...);
//
// Two people have a home there. Programs and libraries are those of the test's own computer.
class test_machine_t {
public:
    static constexpr uint32_t anna = 1001, ben = 1002;

    test_machine_t();

    // Both with the first 24 bits in common. There may be several cables.
    static void join(const test_machine_t& one, const std::string& one_address, const test_machine_t& other,
                     const std::string& other_address);

    // The desktop, one of the test's own, is on this machine's screen.
    void connect_screen(const base::test_desktop_t& desktop) const;

    base::child_process_t start(base::test_program_t program) const; // as root, unless it says who
    // A part of the test itself, with the threads that this starts. Its status is 0 when it doesn't fail.
    base::child_process_t run(const std::function<void()>& test) const;
    std::string output(const std::string& command, uint32_t user = 0) const; // of the shell
    // The same file as the test's own computer sees it: those in /etc, /home, /root, /run, /tmp and /var/log.
    std::string file(const std::string& path) const { return folder_.path().c_str() + path; }

private:
    template <class Start>
    static base::child_process_t start_among(int processes, Start start);
    template <class Start>
    base::child_process_t start_here(Start start) const;
    int lay_out(int ready) const;

    const base::scratch_dir_t folder_;
    std::optional<base::child_process_t> first_; // its process 1
};

class machines_test_t : public testing::Test {
protected:
    void SetUp() override {
        if (getuid() != 0)
            GTEST_SKIP() << "needs root";
    }
};

// The children that this thread starts meanwhile belong to those processes: a descriptor of their namespace,
// or -1 for new ones.
template <class Start>
base::child_process_t test_machine_t::start_among(int processes, Start start) {
    const int own = open("/proc/self/ns/pid", O_RDONLY | O_CLOEXEC);
    if ((processes < 0 ? unshare(CLONE_NEWPID) : setns(processes, CLONE_NEWPID)) != 0)
        throw std::runtime_error("no processes of its own for a test machine");
    base::child_process_t child = start();
    EXPECT_EQ(setns(own, CLONE_NEWPID), 0);
    close(own);
    return child;
}

template <class Start>
base::child_process_t test_machine_t::start_here(Start start) const {
    const std::string path = "/proc/" + std::to_string(first_->pid()) + "/ns/pid";
    const int processes = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    base::child_process_t child = start_among(processes, start);
    close(processes);
    return child;
}

inline void test_machine_t::connect_screen(const base::test_desktop_t& desktop) const {
    const std::string socket = "/tmp/.X11-unix/X" + desktop.display().substr(1);
    output("mkdir -m 1777 /tmp/.X11-unix", anna);
    std::filesystem::create_hard_link(socket, file(socket));
}

inline test_machine_t::test_machine_t() {
    int ends[2];
    EXPECT_EQ(pipe2(ends, O_CLOEXEC), 0);
    first_.emplace(start_among(-1, [&] { return base::child_process_t([&] { return lay_out(ends[1]); }); }));
    close(ends[1]);
    char ready = 0;
    const bool is_ready = read(ends[0], &ready, 1) == 1;
    close(ends[0]);
    if (!is_ready)
        throw std::runtime_error("a test machine doesn't start");
}

// What process 1 does: it makes the folders, and then only takes note of the others' ends.
inline int test_machine_t::lay_out(int ready) const {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    const std::string script = "cd " + file("") + R"(
        mount --make-rprivate / && mount -t proc proc /proc && mount -t sysfs sysfs /sys || exit 1
        ip link set lo up && hostname machine || exit 1
        mkdir -p etc home/anna home/ben root run/user/1001 tmp/etc var/log var/lib/xkb
        mount --rbind /etc tmp/etc && ln -s $(ls -d /etc/* | sed s,^,/tmp,) etc || exit 1
        rm -f etc/passwd etc/group etc/resolv.conf etc/kelvane etc/xdg
        mkdir -p etc/xdg/autostart || exit 1
        (echo "anna:x:1001:1001::/home/anna:/bin/sh"; echo "ben:x:1002:1002::/home/ben:/bin/sh"; cat /etc/passwd) >etc/passwd
        (echo "anna:x:1001:"; echo "ben:x:1002:"; cat /etc/group) >etc/group
        touch etc/resolv.conf
        chmod 755 . && chmod 1777 tmp && chmod 700 home/* root run/user/*
        chown 1001:1001 home/anna run/user/1001 && chown 1002:1002 home/ben
        # The programs that the test starts, if they lie in one of these folders.
        build=$(readlink /proc/$PPID/exe)
        until [ -e "$build/CMakeCache.txt" ] || [ -z "$build" ]; do build=${build%/*}; done
        if [ "$build" ]; then mkdir -p ".$build" && mount --bind "$build" ".$build" || exit 1; fi
        # In var/lib/xkb, X servers write their keymaps by the numbers of their displays.
        for folder in var/log var/lib/xkb run root home etc tmp; do mount --rbind $folder /$folder || exit 1; done)";
    if (unshare(CLONE_NEWNET | CLONE_NEWNS | CLONE_NEWIPC | CLONE_NEWUTS) != 0 ||
        std::system(script.c_str()) != 0 || write(ready, "", 1) != 1)
        return 1;
    close(ready);
    signal(SIGCHLD, SIG_IGN); // so nobody has to wait for the orphans
    for (;;)
        pause();
}

inline base::child_process_t test_machine_t::start(base::test_program_t program) const {
    const uint32_t user = program.user_id.value_or(0);
    const std::string number = std::to_string(user);
    const std::string name = user == anna ? "anna" : user == ben ? "ben" : "root";
    program.arguments.insert(program.arguments.begin(),
                             {"nsenter",
                              "-t",
                              std::to_string(first_->pid()),
                              "-m",
                              "-n",
                              "-i",
                              "-u",
                              "-S",
                              number,
                              "-G",
                              number,
                              "--"});
    program.environment.push_back("USER=" + name);
    program.environment.push_back("HOME=" + (user == 0 ? "/root" : "/home/" + name));
    program.user_id.reset();
    return start_here([&] { return base::start_program(program); });
}

inline base::child_process_t test_machine_t::run(const std::function<void()>& test) const {
    std::fflush(nullptr);
    const int machine = static_cast<int>(syscall(SYS_pidfd_open, first_->pid(), 0));
    base::child_process_t child = start_here([&] {
        return base::child_process_t([&] {
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            EXPECT_EQ(setns(machine, CLONE_NEWNS | CLONE_NEWNET | CLONE_NEWIPC | CLONE_NEWUTS), 0);
            return run_test(test);
        });
    });
    close(machine);
    return child;
}

inline std::string test_machine_t::output(const std::string& command, uint32_t user) const {
    int ends[2];
    EXPECT_EQ(pipe2(ends, O_CLOEXEC), 0);
    base::child_process_t shell = start(
        {.arguments = {"sh", "-c", "(" + command + ") >&3 3>&-"}, .user_id = user, .descriptor = ends[1]});
    close(ends[1]);
    std::string written;
    char buffer[4096];
    for (ssize_t count = 0; (count = read(ends[0], buffer, sizeof(buffer))) > 0;)
        written.append(buffer, count);
    close(ends[0]);
    shell.wait();
    return written;
}

inline void test_machine_t::join(const test_machine_t& one, const std::string& one_address,
                                 const test_machine_t& other, const std::string& other_address) {
    static int count = 0;
    const std::string name = "cable" + std::to_string(++count);
    EXPECT_EQ(std::system(("ip link add " + name + " netns " + std::to_string(one.first_->pid()) +
                           " type veth peer name " + name + " netns " + std::to_string(other.first_->pid()))
                              .c_str()),
              0);
    for (const auto& [machine, address] : {std::pair(&one, &one_address), std::pair(&other, &other_address)})
        EXPECT_EQ(machine->output("ip address add " + *address + "/24 dev " + name + " && ip link set " +
                                  name + " up"),
                  "");
}

// Another program's socket, at any free port unless one is given.
class test_peer_t {
public:
    explicit test_peer_t(const char* address = "127.0.0.1", uint16_t port = 0) {
        const sockaddr_in own = to_system(address, port);
        const timeval patience = {.tv_sec = 30, .tv_usec = 0};
        EXPECT_EQ(bind(socket_, reinterpret_cast<const sockaddr*>(&own), sizeof(own)), 0) << address;
        EXPECT_EQ(setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof(patience)), 0);
    }
    ~test_peer_t() { close(socket_); }
    test_peer_t(const test_peer_t&) = delete;
    test_peer_t& operator=(const test_peer_t&) = delete;

    int fd() const { return socket_; }
    endpoint_t endpoint() const {
        sockaddr_in own{};
        socklen_t size = sizeof(own);
        getsockname(socket_, reinterpret_cast<sockaddr*>(&own), &size);
        return from_system(own);
    }

    std::string receive() { // waits for a datagram; "nothing" when none comes
        std::string bytes(65536, 0);
        socklen_t size = sizeof(other_);
        const ssize_t count =
            recvfrom(socket_, bytes.data(), bytes.size(), 0, reinterpret_cast<sockaddr*>(&other_), &size);
        return count < 0 ? "nothing" : bytes.substr(0, count);
    }
    endpoint_t sender() const { return from_system(other_); } // of what was received last

    void send(const endpoint_t& receiver, const std::string& bytes) const {
        const sockaddr_in to = to_system(receiver.host_text().c_str(), receiver.first_port());
        EXPECT_EQ(
            sendto(
                socket_, bytes.data(), bytes.size(), 0, reinterpret_cast<const sockaddr*>(&to), sizeof(to)),
            static_cast<ssize_t>(bytes.size()));
    }

private:
    static sockaddr_in to_system(const char* address, uint16_t port) {
        sockaddr_in made{};
        made.sin_family = AF_INET;
        made.sin_port = htons(port);
        inet_pton(AF_INET, address, &made.sin_addr);
        return made;
    }
    static endpoint_t from_system(const sockaddr_in& address) {
        return {ipv4_t(ntohl(address.sin_addr.s_addr)), ntohs(address.sin_port)};
    }

    const int socket_ = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_in other_{};
};

} // namespace vorlix
