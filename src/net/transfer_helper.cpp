/* A large transfer between two computers, or two networks of this one, with small records beside it:

    transfer_helper receive ADDRESS PORT
    transfer_helper send ADDRESS PORT MEGABYTES

The receiver tells what has come, how it ended, and how long the small records took.
*/

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "actor/scheduler.h"
#include "base/errors/log.h"
#include "base/system/memory.h"
#include "net/tcp_socket.h"
#include "net/test_transfer.h"

using namespace vorlix;

namespace {

// A failed connect skips the transfer, so what is printed and returned is the result of the last
// step that ran; main makes the exit status from it.
result_t send(ipv4_t address, uint16_t port, uint64_t bytes) {
    const auto socket = make_ref<tcp_socket_t>();
    result_t result = socket->connect(address, port, 30000);
    if (result.is_success())
        result = send_transfer(socket, bytes);
    std::printf("sent: %s\n", result.to_string().c_str());
    return result;
}

// Each step runs only when the one before it succeeded. A failure falls through to the print with
// a transfer that holds nothing but the result.
result_t receive(ipv4_t address, uint16_t port) {
    const auto listener = make_ref<tcp_socket_t>(), socket = make_ref<tcp_socket_t>();
    transfer_t transfer;
    transfer.result = listener->listen(address, port);
    // The wait comes before accept and gives a sender 60 seconds to connect; without one the
    // helper ends with a failure.
    if (transfer.result.is_success())
        transfer.result = stream_wait_for<accept_msg_t>(*listener, 60000);
    if (transfer.result.is_success())
        transfer.result = socket->accept(*listener);
    if (transfer.result.is_success())
        transfer = receive_transfer(socket);
    // These are megabytes of 1,000,000 bytes, while main counts in units of 2^20: sending 100
    // shows up here as 104.9 MB.
    std::printf("received: %s, %.1f MB; %zu small records took %.2f ms (median), %.2f ms (99 %%), %.2f ms "
                "(longest)\n",
                transfer.result.to_string().c_str(),
                static_cast<double>(transfer.bytes) / 1e6,
                transfer.delays.size(),
                transfer.delay(0.5),
                transfer.delay(0.99),
                transfer.delay(1));
    return transfer.result;
}

} // namespace

int main(int count, char** arguments) {
    const bool sends = count == 5 && std::strcmp(arguments[1], "send") == 0;
    ipv4_t address;
    // The count is judged first, so arguments[2] is read only when it exists.
    if ((!sends && count != 4) || !ipv4_parse(arguments[2], address)) {
        std::fputs("receive ADDRESS PORT, or send ADDRESS PORT MEGABYTES\n", stderr);
        return 2;
    }
    const auto port = static_cast<uint16_t>(std::atoi(arguments[3]));
    base::keep_freed_memory();
    base::log_set_file_path("/dev/null");

    fiber::scheduler_t scheduler;
    fiber::fiber_create(scheduler, [&] {
        // The shift turns megabytes into bytes: 3 becomes 3145728.
        const result_t result = sends ? send(address, port, std::strtoull(arguments[4], nullptr, 10) << 20)
                                      : receive(address, port);
        // A failed transfer gives 1, which keeps it apart from the 2 for wrong arguments.
        scheduler.set_quit_code(result.is_success() ? 0 : 1);
    });
    return static_cast<int>(scheduler.run());
}
