/* A tunnel between two computers, beside `ssh -L` and a bare TLS socket: how long a program waits for a
download, and for answers to small questions. ssh runs here with its server, each as a process of its own; the
two services share this one, each on a thread. */

#include <benchmark/benchmark.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fstream>

#include "actor/test_run.h"
#include "app/test_tunnels.h"
#include "base/files/test_support.h"
#include "base/system/memory.h"
#include "net/tls_credentials.h"

namespace {

using namespace app;

constexpr size_t volume = 256 << 20;
constexpr int questions = 2000;
constexpr size_t question_size = 50;

void must(bool is_done, const char* what) {
    if (!is_done) {
        std::perror(what);
        std::exit(1);
    }
}

// Answers each question, the first byte of which says what is wanted.
void serve(plain_socket_t& socket) {
    const int on = 1;
    setsockopt(socket.fd(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
    std::vector<uint8_t> question(question_size);
    const std::vector<uint8_t> part(64 << 10);
    while (::recv(socket.fd(), question.data(), question.size(), MSG_WAITALL) ==
           static_cast<ssize_t>(question.size())) {
        if (question[0] == 0)
            socket.write(question);
        for (size_t sent = 0; question[0] != 0 && sent < volume; sent += part.size())
            socket.write(part);
    }
}

server_t& server() {
    static server_t server([](plain_socket_t& socket) { serve(socket); });
    return server;
}

// Both services end with the process.
uint16_t our_tunnel() {
    static const uint16_t port = free_port();
    static std::atomic<const vorlix::endpoint_t*> host = nullptr;
    static std::atomic<bool> is_ready = false;
    static const bool is_begun = [] {
        log_set_switch(false);
        keep_freed_memory();
        std::thread([] {
            fiber::run_in_fiber([] {
                tunnel_host_t computer;
                const vorlix::endpoint_t address = computer.service.address();
                host = &address;
                const test_process_ptr_t backend = computer.service.next_process();
                admit(*backend);
                while (fiber::fiber_receive())
                    ;
            });
        }).detach();
        std::thread([] {
            while (!host)
                std::this_thread::yield();
            fiber::run_in_fiber([] {
                const tunnel_viewer_t computer(*host);
                must(computer.frontend->receive<local::session_start_t>() != nullptr, "session");
                computer.set_rules({rule(port, server().port)});
                must(computer.ports() != nullptr, "tunnel");
                is_ready = true;
                while (fiber::fiber_receive())
                    ;
            });
        }).detach();
        return true;
    }();
    while (!is_begun || !is_ready)
        std::this_thread::yield();
    return port;
}

// What is started here ends with this process.
struct program_t {
    explicit program_t(const std::string& command) : pid(fork()) {
        if (pid == 0) {
            execl("/bin/sh", "sh", "-c", ("exec " + command).c_str(), nullptr);
            _exit(127);
        }
    }
    ~program_t() { kill(pid, SIGTERM); }
    const pid_t pid;
};

uint16_t ssh_tunnel() {
    static const scratch_dir_t folder;
    static const std::string at = (folder / "").c_str();
    static const uint16_t daemon_port = free_port(), port = free_port();
    static const bool is_set_up = [] {
        const std::string set_up =
            "mkdir -p /run/sshd; cd " + at + " && ssh-keygen -q -t ed25519 -N '' -f key && cp key.pub known";
        std::ofstream(at + "conf") << "Port " << daemon_port << "\nListenAddress 127.0.0.1\nHostKey " << at
                                   << "key\nAuthorizedKeysFile " << at
                                   << "known\nStrictModes no\nUsePAM no\nPermitRootLogin yes\n";
        return std::system(set_up.c_str()) == 0;
    }();
    must(is_set_up, "ssh-keygen");
    const auto wait_for = [](uint16_t its_port) {
        while (!plain_socket_t().connect(its_port))
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    };
    static const program_t daemon("$(command -v sshd || echo /usr/sbin/sshd) -D -f " + at + "conf");
    wait_for(daemon_port);
    static const program_t client("ssh -N -i " + at + "key -p " + std::to_string(daemon_port) +
                                  " -o StrictHostKeyChecking=no -o UserKnownHostsFile=/dev/null -o "
                                  "LogLevel=ERROR -L " +
                                  std::to_string(port) + ":127.0.0.1:" + std::to_string(server().port) +
                                  " 127.0.0.1");
    wait_for(port);
    return port;
}

void ask(const plain_socket_t& socket, bool wants_download) {
    std::vector<uint8_t> buffer(64 << 10);
    buffer[0] = wants_download;
    must(socket.write({buffer.data(), question_size}), "question");
    for (size_t left = wants_download ? volume : question_size; left > 0;) {
        const ssize_t n = ::recv(socket.fd(), buffer.data(), std::min(left, buffer.size()), 0);
        must(n > 0, "answer");
        left -= static_cast<size_t>(n);
    }
}

template <uint16_t (*tunnel)()>
void download(benchmark::State& state) {
    const plain_socket_t socket;
    must(socket.connect(tunnel()), "connect");
    for (auto _ : state)
        ask(socket, true);
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * volume));
}

template <uint16_t (*tunnel)()>
void round_trips(benchmark::State& state) {
    const plain_socket_t socket;
    must(socket.connect(tunnel()), "connect");
    const int on = 1;
    setsockopt(socket.fd(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
    for (auto _ : state) {
        for (int i = 0; i < questions; ++i)
            ask(socket, false);
    }
}

void tls_download(benchmark::State& state) {
    const auto credentials = make_ref<vorlix::tls_credentials_t>();
    credentials->private_key = make_ref<private_key_t>();
    credentials->certificate = make_ref<certificate_t>();
    credentials->accept_self_signed = true;
    must(credentials->private_key->generate_rsa(2048), "key");
    must(credentials->certificate->issue_self_signed(*credentials->private_key, "plain"), "certificate");
    const ssl_ctx_handle_t context = credentials->make_context();
    std::vector<uint8_t> part(64 << 10);
    const server_t secure([&context, part](plain_socket_t& socket) {
        const ssl_handle_t session(context);
        SSL_set_fd(session.get(), socket.fd());
        must(SSL_accept(session.get()) == 1, "TLS");
        uint8_t question = 0;
        size_t count = 0;
        while (SSL_read_ex(session.get(), &question, 1, &count)) {
            for (size_t sent = 0; sent < volume; sent += count)
                must(SSL_write_ex(session.get(), part.data(), part.size(), &count), "write");
        }
    });
    const plain_socket_t socket;
    must(socket.connect(secure.port), "connect");
    const ssl_handle_t session(context);
    SSL_set_fd(session.get(), socket.fd());
    must(SSL_connect(session.get()) == 1, "TLS");
    for (auto _ : state) {
        size_t count = 0;
        must(SSL_write_ex(session.get(), part.data(), 1, &count), "question");
        for (size_t received = 0; received < volume; received += count)
            must(SSL_read_ex(session.get(), part.data(), part.size(), &count), "read");
    }
    socket.stop();
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * volume));
}

void add(const char* name, void (*call)(benchmark::State&)) {
    benchmark::RegisterBenchmark(name, call)->UseRealTime()->Unit(benchmark::kMillisecond)->Iterations(1);
}

const bool are_added = [] {
    add("a download beside ssh/ours", download<our_tunnel>);
    add("a download beside ssh/plain", download<ssh_tunnel>);
    add("a download beside TLS/ours", download<our_tunnel>);
    add("a download beside TLS/plain", tls_download);
    add("small answers beside ssh/ours", round_trips<our_tunnel>);
    add("small answers beside ssh/plain", round_trips<ssh_tunnel>);
    return true;
}();

} // namespace
