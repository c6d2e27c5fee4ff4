#include "link/listener.h"

#include <cerrno>
#include <utility>

namespace vorlix {

listener_t::listener_t(uint16_t port, uint16_t attempts, accepted_t on_accept,
                       callable_t<void(uint16_t)> on_port)
    : on_accept_(std::move(on_accept)), on_port_(std::move(on_port)),
      fiber_(fiber::fiber_create(*fiber::thread_scheduler_get(), [=, this] { run(port, attempts, false); })) {
}

listener_t::listener_t(uint16_t shared_port, accepted_t on_accept)
    : on_accept_(std::move(on_accept)),
      fiber_(fiber::fiber_create(*fiber::thread_scheduler_get(), [=, this] { run(shared_port, 1, true); })) {}

listener_t::~listener_t() {
    fiber_->quit();
}

void listener_t::run(uint16_t port, uint16_t attempts, bool is_shared) {
    const auto socket = make_ref<tcp_socket_t>();
    socket->set_reuse(is_shared);
    result_t result = result_timeout;
    for (; attempts > 0; --attempts, ++port) {
        result = socket->listen(ipv4_t(), port);
        if (result != errno_to_result(EADDRINUSE))
            break;
        log_write_l4(log_, "port %u is taken", port);
    }
    if (!result.is_success())
        return log_write_l4(log_, "no port: %S", result.to_string());
    log_write_l6(log_, "port %u", port);

    const auto set_port = [this](uint16_t now) {
        port_ = now;
        if (on_port_)
            on_port_(now);
    };
    set_port(port);
    while (const auto message = fiber::fiber_receive()) {
        if (!msg_cast<accept_msg_t>(*message, *socket))
            continue;
        auto accepted = make_ref<tcp_socket_t>();
        if (const result_t accepting = accepted->accept(*socket); !accepting.is_success()) {
            log_write_l4(log_, "not accepted: %S", accepting.to_string());
            continue;
        }
        accepted->unbind_loop();
        fiber::fiber_spawn([this, accepted]() mutable {
            accepted->bind_current_loop();
            on_accept_(std::exchange(accepted, nullptr));
        });
    }
    set_port(0);
}

} // namespace vorlix
