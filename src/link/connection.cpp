#include "link/connection.h"

#include "link/connection_worker.h"
#include "link/node.h"

namespace vorlix {

connection_t::connection_t(vorlix_node& node) : worker_(make_ref<connection_worker_t>(node.lines(), *this)) {}

connection_t::~connection_t() {
    worker_->let_go();
}

void connection_t::connect(const endpoint_t& who, bool only_through_relay, const blob_t& token) {
    worker_->connect(who, only_through_relay, token);
}

void connection_t::accept(uint32_t call) {
    worker_->accept(call);
}

void connection_t::report_refusal(refusal_t reason) {
    worker_->tell_relay(connection_flags_packet_t::is_refused, static_cast<uint16_t>(reason));
}

const remote_t& connection_t::remote() const {
    return worker_->remote();
}

bool connection_t::is_silent() const {
    return worker_->is_silent();
}

uint32_t connection_t::raw_write(std::span<const uint8_t> bytes) {
    return worker_->write(bytes);
}

uint32_t connection_t::raw_read(std::span<uint8_t> buffer) {
    return worker_->read(buffer);
}

void connection_t::raw_request_send() {
    worker_->request_room();
}

} // namespace vorlix
