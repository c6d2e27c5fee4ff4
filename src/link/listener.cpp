#include "link/listener.h"

#include <cerrno>
#include <utility>

#include "actor/timer.h"
#include "base/errors/call_logged.h"

namespace vorlix {

namespace {

constexpr uint32_t memory_pause_ms = 1000; // for who comes while there is none

} // namespace

listener_t::listener_t(uint16_t port, uint16_t attempts, accepted_t on_accept,
                       callable_t<void(uint16_t)> on_port, uint32_t retry_ms)
    : on_accept_(std::move(on_accept)), on_port_(std::move(on_port)),
      fiber_(fiber::fiber_create(*fiber::thread_scheduler_get(),
                                 fiber::lasting([=, this] { run(port, attempts, retry_ms); }))) {}

listener_t::listener_t(uint16_t shared_port, accepted_t on_accept)
    : on_accept_(std::move(on_accept)),
      fiber_(fiber::fiber_create(*fiber::thread_scheduler_get(),
                                 fiber::lasting([=, this] { run(shared_port, 1, 0); }))) {}

listener_t::~listener_t() {
    fiber_->quit();
}

void listener_t::run(uint16_t wanted, uint16_t attempts, uint32_t retry_ms) {
    ref_ptr<tcp_socket_t> socket = open(wanted, attempts, retry_ms == 0);
    fiber::timer_t retry;
    if (port_ != wanted && retry_ms)
        retry.start(retry_ms);
    while (const auto message = fiber::fiber_receive()) {
        if (socket && msg_cast<accept_msg_t>(*message, *socket)) {
            // The socket tells of nobody else before this caller is accepted.
            while (!call_logged(log_, [&] { accept(*socket); }) && fiber::fiber_sleep(memory_pause_ms))
                ;
        } else if (msg_cast<fiber::timer_t::expired_msg_t>(*message, retry)) {
            if (auto usual = open(wanted, 1, false))
                socket = std::move(usual);
            else
                retry.start(retry_ms);
        }
    }
    set_port(0);
}

ref_ptr<tcp_socket_t> listener_t::open(uint16_t port, uint16_t attempts, bool is_shared) {
    auto socket = make_ref<tcp_socket_t>();
    socket->set_reuse(is_shared);
    result_t result = result_timeout;
    for (; attempts > 0; --attempts, ++port) {
        result = socket->listen(ipv4_t(), port);
        if (result != errno_to_result(EADDRINUSE))
            break;
        log_write_l6(log_, "port %u is taken", port);
    }
    if (result.is_success())
        set_port(port);
    else if (port_ == 0)
        log_write_l4(log_, "no port: %S", result.to_string());
    return result.is_success() ? socket : nullptr;
}

void listener_t::set_port(uint16_t port) {
    log_write_l6(log_, "port %u", port);
    if (std::exchange(port_, port) != port && on_port_)
        on_port_(port);
}

void listener_t::accept(tcp_socket_t& socket) {
    auto accepted = make_ref<tcp_socket_t>();
    const result_t result = accepted->accept(socket);
    if (!result.is_success() && last_result_ != result) // which may go on every second
        log_write_l4(log_, "not accepted: %S", result.to_string());
    last_result_ = result;
    if (!result.is_success())
        return;
    accepted->unbind_loop();
    fiber::fiber_spawn([this, accepted]() mutable {
        accepted->bind_current_loop();
        on_accept_(std::exchange(accepted, nullptr));
    });
}

} // namespace vorlix
