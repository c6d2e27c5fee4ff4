#include "link/node.h"

#include <algorithm>
#include <utility>

#include "link/lines.h"
#include "link/listener.h"

namespace vorlix {

namespace {

FIBER_MSG(listen_settings_msg_t);

constexpr uint16_t ports_to_try = 10;
constexpr uint32_t farewell_time = 1000; // ms

} // namespace

vorlix_node::vorlix_node(config_store_t& store, ref_ptr<identity_t> identity)
    : identity_(std::move(identity)),
      lines_(std::make_unique<lines_t>(store, [this](uint32_t call) { return on_call(call); })),
      fiber_(fiber::fiber_create(*fiber::thread_scheduler_get(), fiber::lasting([this] { run(); }))),
      // Observers run on any thread.
      listen_port_(store, layer_id_t::none, "kl.vorlix.listen_port",
                   [fiber = fiber_] { fiber->post(make_ref<listen_settings_msg_t>()); }),
      listen_socket_(store, layer_id_t::none, "kl.vorlix.listen_socket",
                     [fiber = fiber_] { fiber->post(make_ref<listen_settings_msg_t>()); }) {}

vorlix_node::~vorlix_node() {
    fiber_->quit();
    lines_->say_goodbye(farewell_time);
    suspend();
}

void vorlix_node::run() {
    while (const auto message = fiber::fiber_receive()) {
        if (msg_cast<listen_settings_msg_t>(*message))
            listen();
    }
}

void vorlix_node::start() {
    if (lines_->is_open())
        return;
    lines_->open(identity_);
    listen();
}

void vorlix_node::suspend() {
    const auto listener = std::exchange(listener_, nullptr);
    lines_->close();
}

const ref_ptr<vorlix_client>& vorlix_node::client() const {
    return lines_->client();
}

// The listener

void vorlix_node::listen() {
    std::exchange(listener_, nullptr).reset(); // waits for its end, and anything may have happened then
    if (listener_ || !lines_->is_open() || !lines_->may_listen())
        return;
    const uint16_t port = listen_port_.get();
    listener_ = std::make_unique<listener_t>(
        port ? port : usual_port,
        ports_to_try,
        [this](ref_ptr<tcp_socket_t> socket) { lines_->accept(std::move(socket), false); },
        [this](uint16_t now) { on_port(now); });
}

void vorlix_node::on_port(uint16_t port) {
    lines_->set_listen_port(port);
    for (const auto& observer : port_observers_)
        observer->post(make_ref<port_msg_t>(this, port));
}

uint16_t vorlix_node::listen_port() const {
    return lines_->listen_port();
}

void vorlix_node::add_port_observer(ref_ptr<fiber::fiber_t> fiber) {
    fiber->post(make_ref<port_msg_t>(this, listen_port()));
    port_observers_.push_back(std::move(fiber));
}

void vorlix_node::remove_port_observer(const fiber::fiber_t& fiber) {
    std::erase_if(port_observers_, [&](const auto& observer) { return observer == &fiber; });
}

// Calls

void vorlix_node::take_calls() {
    call_taker_ = ref_ptr(&fiber::calling_fiber());
}

bool vorlix_node::on_call(uint32_t call) {
    if (!call_taker_ || call_taker_->state() == fiber::fiber_t::state_t::finished)
        return false;
    call_taker_->post(make_ref<call_msg_t>(this, call, lines_->caller(call)));
    return true;
}

void vorlix_node::refuse(uint32_t call) {
    if (const auto refused = lines_->take_call(call))
        refused->refuse(vorlix_overload);
}

} // namespace vorlix
