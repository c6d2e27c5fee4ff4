/* Two computers whose only way to each other is a relay, beside two plain TLS connections that a program
joins by copying:

    a ── relay ── b        each with a network of its own

What a sends comes back from b, so both directions are busy. Needs root for the networks, and the program
relay_server in the same build. */

#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <netinet/tcp.h>
#include <openssl/obj_mac.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <sched.h>
#include <sys/prctl.h>
#include <sys/socket.h>

#include <array>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <vector>

#include "actor/scheduler.h"
#include "actor/wait.h"
#include "base/files/test_support.h"
#include "base/threads/waitable.h"
#include "net/tcp_socket.h"
#include "net/tls_stream.h"
#include "relay/handshake.h"
#include "relay/packet_client.h"
#include "relay/packets/all.h"

namespace {

using namespace vorlix;

constexpr size_t volume = 32 << 20; // each way
// 1024 writes make up the volume exactly, which plain needs when it compares received with volume.
constexpr size_t write_size = 32 << 10;
constexpr ipv4_t relay_address(10, 0, 0, 1);
constexpr uint16_t relay_port = 6568, plain_port = 1000;

void must(bool is_done, const char* what) {
    if (!is_done) {
        std::perror(what);
        std::exit(1);
    }
}
void must(result_t result, const char* what) {
    must(result.is_success(), what);
}

ref_ptr<tls_credentials_t> make_credentials() {
    auto made = make_ref<tls_credentials_t>();
    made->private_key = make_ref<private_key_t>();
    made->certificate = make_ref<certificate_t>();
    made->accept_self_signed = true;
    must(made->private_key->generate_ec(NID_X9_62_prime256v1), "key");
    must(made->certificate->issue_self_signed(*made->private_key, "Kelvane Client"), "certificate");
    return made;
}

// Ours

class client_t final : public packet_client_t, public packet_client_t::user_t {
public:
    client_t(receivers_t& receivers, const tls_credentials_t& credentials, uint16_t own_number)
        : packet_client_t(receivers, other_end_t::relay, "client"), credentials_(credentials),
          own_number_(own_number) {
        // The client is its own user, so on_message below is called on it. The calling fiber
        // becomes an observer before start; otherwise the connect message could pass before anyone
        // listens. The constructor returns once the connection stands.
        set_user(this);
        add_observer(ref_ptr(&fiber::calling_fiber()));
        start();
        must(fiber::fiber_wait_for<connect_msg_t>(*this).message != nullptr, "connection");
    }
    // Stops here and not in a base class, because run belongs to this class and uses its members,
    // which are gone by the time the bases are destroyed.
    ~client_t() override { stop(); }

    void call(uint32_t id) {
        const auto request = make_ref<punch_request_t>();
        request->peer_id = id;
        request->tag = own_number_;
        ref_ptr<punch_response_t> response;
        must(request_wait(request, response), "call");
    }

private:
    // Builds the connection from the bottom up: TCP, TLS, packet stream, packet channel. The
    // packet classes are registered before the first record is read. The server's greeting follows
    // the handshake, and its id is what another client passes to call.
    void run() override {
        const auto socket = make_ref<tcp_socket_t>();
        must(socket->connect(relay_address, relay_port, {}), "connect");
        const auto tls = make_ref<tls_stream_t>(credentials_);
        tls->set_base(socket);
        must(tls->start(true, {}), "TLS");
        packet_line_t line{make_ref<packet_channel_t>(make_ref<packet_stream_t>(tls))};
        vorlix_channel_register_packets(line.channel->records());
        must(handshake_connect(*line.channel, {2, 3}, line.version, hello_packet_t::is_main, "", "", {}),
             "handshake");
        ref_ptr<packet_t> greeting;
        must(line.channel->receive_record(greeting), "greeting");
        line.greeting = packet_cast<server_hello_packet_t>(greeting);
        (void)serve(line);
    }
    // Accepts each offer, handing back its value and adding this client's number as the tag.
    // Returning false marks the other messages as not handled here.
    bool on_message(const fiber::msg_t& message) override {
        const auto offer = record_cast<punch_offer_t>(message, *line().channel);
        if (!offer)
            return false;
        punch_offer_response_t response;
        response.value = offer->value;
        response.result = vorlix_success;
        response.tag = own_number_;
        must(send_packet(response), "answer");
        return true;
    }

    const tls_credentials_t& credentials_;
    const uint16_t own_number_;
};

void run_in_fiber(callable_t<void()> work) {
    fiber::scheduler_t scheduler;
    fiber::fiber_create(scheduler, std::move(work));
    scheduler.run();
}

// The id goes into the pipe after the client's constructor has returned, so whoever reads it finds
// b connected. The loop has no end; the process is killed with its parent.
void echo_by_client(const tls_credentials_t& credentials, int id_pipe) {
    run_in_fiber([&] {
        receivers_t receivers;
        const receivers_t::entry_t own(receivers);
        const auto client = make_ref<client_t>(receivers, credentials, own.number());
        const uint32_t id = client->line().greeting->id;
        must(write(id_pipe, &id, sizeof(id)) == sizeof(id), "pipe");
        while (true) {
            const auto got = fiber::fiber_wait_for<packet_client_t::recv_msg_t>(*client);
            must(client->send_blob(own.number(), got.as<packet_client_t::recv_msg_t>()->bytes), "send");
            // When sending lags, b stops reading until there is room again. Without this, blobs
            // could pile up in b faster than they leave.
            if (client->is_full()) {
                client->hold_reading();
                client->request_send();
                fiber::fiber_wait_for<packet_client_t::send_ntf_msg_t>(*client);
                client->resume_reading();
            }
        }
    });
}

// Plain

struct plain_end_t {
    plain_end_t(int descriptor, const ssl_ctx_handle_t& context, bool is_client)
        : socket(descriptor), session(context) {
        const int no_delay = 1;
        must(setsockopt(socket.fd(), IPPROTO_TCP, TCP_NODELAY, &no_delay, sizeof(no_delay)) == 0,
             "TCP_NODELAY");
        SSL_set_fd(session.get(), socket.fd());
        must((is_client ? SSL_connect(session.get()) : SSL_accept(session.get())) == 1, "plain TLS");
        // Nonblocking only from here on: the handshake above is a single call, and must would end
        // the process if it returned halfway.
        fcntl(socket.fd(), F_SETFL, O_NONBLOCK);
    }

    const fd_handle_t socket;
    const ssl_handle_t session;
};

sockaddr_in plain_address() {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(relay_address.value());
    address.sin_port = htons(plain_port);
    return address;
}

std::unique_ptr<plain_end_t> connect_plainly(const ssl_ctx_handle_t& context) {
    const int descriptor = socket(AF_INET, SOCK_STREAM, 0);
    const sockaddr_in address = plain_address();
    must(connect(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0,
         "plain connect");
    return std::make_unique<plain_end_t>(descriptor, context, true);
}

struct copy_t { // from one end to another, or back to the same one
    plain_end_t &from, &to;
    std::vector<uint8_t> buffer = std::vector<uint8_t>(64 << 10);
    // The bytes from start up to end have been read and not yet written. Reading 40 KB sets end to
    // 40,960; a write that takes it all moves start there too, and both go back to 0.
    size_t start = 0, end = 0;

    bool go_on() {
        bool has_moved = false;
        size_t count = 0;
        // Reads until the session has nothing more to give or the buffer is full. Decrypted bytes
        // left inside the session would be invisible to poll.
        while (end < buffer.size() &&
               SSL_read_ex(from.session.get(), buffer.data() + end, buffer.size() - end, &count)) {
            end += count;
            has_moved = true;
        }
        // A write that could not go on has to be repeated with the same bytes at the same address.
        // They stay at start, and further reads just add behind end.
        if (start < end && SSL_write_ex(to.session.get(), buffer.data() + start, end - start, &count)) {
            start += count;
            has_moved = true;
        }
        if (start == end)
            start = end = 0;
        return has_moved;
    }
    // Asks just for what can bring progress. POLLOUT with no bytes waiting would wake poll at
    // once, and the loop would spin. In b's echo, one end is both from and to and gets both
    // wishes.
    pollfd wish(const plain_end_t& one) const {
        const bool reads = &one == &from && end < buffer.size(), writes = &one == &to && start < end;
        return {one.socket.fd(), static_cast<short>((reads ? POLLIN : 0) | (writes ? POLLOUT : 0)), 0};
    }
};

// Waits after a round in which no copy moved a byte, since progress in one may let another go on.
// The copies hold references, so the ends must outlive them.
void copy_forever(std::vector<copy_t> copies) {
    while (true) {
        bool has_moved = false;
        for (copy_t& copy : copies)
            has_moved |= copy.go_on();
        if (has_moved)
            continue;
        std::vector<pollfd> wishes;
        for (const copy_t& copy : copies) {
            wishes.push_back(copy.wish(copy.from));
            wishes.push_back(copy.wish(copy.to));
        }
        must(poll(wishes.data(), wishes.size(), -1) > 0, "poll");
    }
}

// The handshakes run one after the other. b connects while the networks are being built and
// becomes first; second is a, which comes with the first run of plain. Each direction has a buffer
// of its own.
void join_plainly(int listener, const ssl_ctx_handle_t& context) {
    plain_end_t first(accept(listener, nullptr, nullptr), context, false);
    plain_end_t second(accept(listener, nullptr, nullptr), context, false);
    copy_forever({{first, second}, {second, first}});
}

// The networks, and who is there

class networks_t {
public:
    networks_t() {
        log_set_switch(false);
        // The open descriptor keeps each network alive after the process has moved on to the next,
        // and lets children enter it. a_ comes last, so the benchmarks themselves run as a.
        for (int* network : {&relay_, &b_, &a_}) { // this process stays in the last one
            must(unshare(CLONE_NEWNET) == 0, "unshare");
            *network = open("/proc/self/ns/net", O_RDONLY);
        }
        const std::string relay = "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(relay_);
        const auto join = [&](int network, const std::string& name, const std::string& address) {
            shell(network,
                  "ip link set lo up && ip link add " + name + " type veth peer name r" + name + " netns " +
                      relay + " && ip addr add " + address + "/32 dev " + name + " && ip link set " + name +
                      " up && ip route add 10.0.0.1 dev " + name + " src " + address);
            shell(relay_, "ip link set r" + name + " up && ip route add " + address + " dev r" + name);
        };
        // The relay's address sits on its loopback device, so it is the same one from both cables,
        // and it exists before the servers bind to it.
        shell(relay_, "ip link set lo up && ip addr add 10.0.0.1/32 dev lo");
        join(a_, "veth_a", "10.1.0.1");
        join(b_, "veth_b", "10.2.0.1");
        start_relay();
        start_plain();

        int id[2];
        must(pipe(id) == 0, "pipe");
        // b needs a running relay, and a needs b's id: the read below waits until b is connected.
        start(b_, [&] { echo_by_client(*b_credentials_, id[1]); });
        must(read(id[0], &b_id, sizeof(b_id)) == sizeof(b_id), "ID");
    }

    const ref_ptr<tls_credentials_t> credentials = make_credentials();
    const ssl_ctx_handle_t context = credentials->make_context();
    uint32_t b_id = 0;

private:
    void start(int network, const std::function<void()>& work) {
        processes_.emplace_back([&] {
            // The servers and echoes loop without end, so the kernel is told to kill a child when
            // its parent goes.
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            must(setns(network, CLONE_NEWNET) == 0, "setns");
            work();
            return 0;
        });
    }
    // Waits for its child and removes it, so processes_ keeps just the long-running ones. The
    // commands are joined by &&, so a failure in the middle shows in the exit status.
    void shell(int network, const std::string& commands) {
        start(network, [&] { must(std::system(commands.c_str()) == 0, commands.c_str()); });
        must(processes_.back().wait() == 0, "shell");
        processes_.pop_back();
    }
    void start_relay() {
        const auto program =
            std::filesystem::read_symlink("/proc/self/exe").parent_path() / "../tools/relay_server";
        int input[2], output[2];
        must(pipe(input) == 0 && pipe(output) == 0, "pipe");
        start(relay_, [&] {
            dup2(input[0], STDIN_FILENO);
            dup2(output[1], STDOUT_FILENO);
            close(input[1]);
            execl(program.c_str(), "relay_server", folder_.path().c_str(), "10.0.0.1", nullptr);
            must(false, program.c_str());
        });
        // While this process held the writing end, read could not report that the relay had quit
        // early, and the loop below would go on waiting.
        close(output[1]);
        char settings[2] = {};
        while (settings[0] != '\n' || settings[1] != '\n') { // an empty line tells that it is ready
            settings[0] = settings[1];
            must(read(output[0], &settings[1], 1) == 1, "relay_server");
        }
    }
    void start_plain() {
        int ready[2];
        must(pipe(ready) == 0, "pipe");
        start(relay_, [&] {
            const int listener = socket(AF_INET, SOCK_STREAM, 0);
            const sockaddr_in address = plain_address();
            must(bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0, "bind");
            // The byte goes out after listen, so b's connection below cannot come too early.
            must(listen(listener, 2) == 0 && write(ready[1], "", 1) == 1, "listen");
            join_plainly(listener, context);
        });
        char byte = 0;
        must(read(ready[0], &byte, 1) == 1, "plain relay");
        start(b_, [&] {
            const auto end = connect_plainly(context);
            copy_forever({{*end, *end}});
        });
    }

    const scratch_dir_t folder_;
    const ref_ptr<tls_credentials_t> b_credentials_ = make_credentials();
    int relay_ = -1, a_ = -1, b_ = -1;
    // Declared last and so destroyed first, while the folder given to the relay still exists.
    std::vector<child_process_t> processes_;
};

// Built on first use, after the caller's check for root, and shared by both benchmarks.
networks_t& networks() {
    static networks_t made;
    return made;
}

void ours(benchmark::State& state) {
    if (getuid() != 0)
        return state.SkipWithError("needs root");
    networks();
    run_in_fiber([&] {
        receivers_t receivers;
        const receivers_t::entry_t own(receivers);
        const auto client = make_ref<client_t>(receivers, *networks().credentials, own.number());
        client->call(networks().b_id);
        const std::vector<uint8_t> bytes(write_size);
        for (auto _ : state) {
            bool has_asked = false;
            // Sends until the client is full, then handles one message and tries again, so the
            // echo is taken in while the rest is still going out.
            for (size_t sent = 0, received = 0; received < volume;) {
                for (; sent < volume && !client->is_full(); sent += write_size)
                    must(client->send_blob(own.number(), bytes), "send");
                // Asks once and not again while has_asked is set; the notice that there is room
                // clears it.
                if (sent < volume && !std::exchange(has_asked, true))
                    client->request_send();
                const auto message = fiber::fiber_receive();
                if (const auto* const data = msg_cast<packet_client_t::recv_msg_t>(*message, *client))
                    received += data->bytes.size();
                else if (msg_cast<packet_client_t::send_ntf_msg_t>(*message, *client))
                    has_asked = false;
                else
                    must(false, message->type_name());
            }
        }
    });
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * volume * 2));
}

void plain(benchmark::State& state) {
    if (getuid() != 0)
        return state.SkipWithError("needs root");
    // Static, because the library may call this function several times, while join_plainly accepts
    // just one connection from a.
    static const auto end = connect_plainly(networks().context);
    SSL* const session = end->session.get();
    std::vector<uint8_t> bytes(write_size), buffer(64 << 10);
    for (auto _ : state) {
        for (size_t sent = 0, received = 0; received < volume;) {
            size_t count = 0;
            bool has_moved = false;
            if (sent < volume && SSL_write_ex(session, bytes.data(), bytes.size(), &count)) {
                sent += count;
                has_moved = true;
            }
            while (SSL_read_ex(session, buffer.data(), buffer.size(), &count)) {
                received += count;
                has_moved = true;
            }
            pollfd wish = {end->socket.fd(), static_cast<short>(POLLIN | (sent < volume ? POLLOUT : 0)), 0};
            // Polls when nothing has moved and bytes are still due. Once received reaches
            // 33,554,432 the echo is complete, and poll would wait for bytes that do not come.
            must(has_moved || received == volume || poll(&wish, 1, -1) > 0, "poll");
        }
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * volume * 2));
}

// Real time, since b and the relay work in processes of their own.
BENCHMARK(ours)->Name("a relay between two computers/ours")->UseRealTime();
BENCHMARK(plain)->Name("a relay between two computers/plain")->UseRealTime();

} // namespace
