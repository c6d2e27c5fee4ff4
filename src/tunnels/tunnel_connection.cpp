#include "tunnels/tunnel_connection.h"

#include <algorithm>

namespace app {

namespace {

constexpr uint32_t most_bytes = 20000; // of a record
constexpr uint32_t data_channel = 6;
constexpr uint32_t news_bytes = tunnel_connection_t::window / 4; // written, until the peer is told

// Of a peer who doesn't count, and so can't be held back without holding all others back, too.
constexpr uint32_t most_uncounted = 64 << 20;

// For a program that has got all, and doesn't close its end of a connection that the other side has closed.
constexpr uint32_t farewell_seconds = 30;

} // namespace

tunnel_connection_t::tunnel_connection_t(service_line_t& line, uint64_t number,
                                         std::optional<uint32_t> peer_window, size_t& unwritten_in_all)
    : line_(line), number_(number), peer_counts_(peer_window.has_value()),
      credit_(peer_window.value_or(UINT32_MAX)), unwritten_in_all_(unwritten_in_all) {}

tunnel_connection_t::~tunnel_connection_t() {
    unwritten_in_all_ -= unwritten_.size();
    if (socket_ && (!is_output_told_ || is_broken_))
        socket_->abort();
}

void tunnel_connection_t::set_socket(ref_ptr<vorlix::tcp_socket_t> socket) {
    if (!socket)
        return give_up();
    socket_ = std::move(socket);
    socket_->set_may_stall(true);
    socket_->set_abort_on_close(true); // until the program has got all
    socket_->set_send_buffer(window / 4);
    socket_->request_readable();
    write();
}

void tunnel_connection_t::on_message(const fiber::msg_t& message) {
    if (msg_cast<vorlix::readable_msg_t>(message))
        send_more();
    else if (msg_cast<vorlix::writable_msg_t>(message))
        write();
    else if (msg_cast<vorlix::error_msg_t>(message))
        give_up();
}

// --- From the program to the peer

// One record, and then it is the turn of others.
void tunnel_connection_t::send_more() {
    if (!socket_ || is_input_over_ || (credit_ == 0 && !is_closed_))
        return;
    if (!is_closed_ && !line_.has_room(data_channel)) {
        waits_for_line_ = true;
        return;
    }
    const uint64_t most = is_closed_ ? most_bytes : std::min<uint64_t>(most_bytes, credit_);
    blob_t data = blob_alloc(static_cast<uint32_t>(most));
    uint32_t count = 0;
    if (const result_t result = socket_->read({data.writable(), data.size()}, count); !result.is_success())
        return end_input(result);
    // Also read where nobody wants it any more: closed with unread input, a socket loses its output.
    if (count > 0 && !is_closed_)
        send(data.slice(0, count));
    socket_->request_readable();
}

void tunnel_connection_t::send(const blob_t& data) {
    peer::tunnel_data_t record;
    record.number = next_number_++;
    record.connection = number_;
    record.data = data;
    line_.tell_peer(record);
    if (peer_counts_)
        credit_ -= data.size();
}

void tunnel_connection_t::end_input(result_t result) {
    is_input_over_ = true;
    if (is_closed_)
        return;
    if (result != result_closed || is_output_lost_)
        return give_up();
    if (peer_counts_)
        return send(blob_alloc(0));
    peer::tunnel_close_t close;
    close.connection = number_;
    line_.tell_peer(close);
    on_close();
}

void tunnel_connection_t::on_credit(uint32_t bytes) {
    if (!peer_counts_)
        return;
    const bool was_empty = credit_ == 0;
    credit_ = std::min<uint64_t>(credit_ + bytes, UINT32_MAX);
    if (was_empty)
        send_more();
}

// --- From the peer to the program

void tunnel_connection_t::on_data(const peer::tunnel_data_t& record) {
    if (is_closed_ || is_output_over_)
        return;
    const uint32_t size = record.data.size();
    const bool is_in_order = record.number == expected_number_ || expected_number_ == 0;
    const bool is_too_much =
        peer_counts_ ? size > expected_bytes_ : unwritten_.size() + size > most_uncounted;
    if (!is_in_order || is_too_much || unwritten_in_all_ + size > most_unwritten)
        return give_up();
    expected_number_ = record.number + 1;
    if (size == 0)
        is_output_over_ = peer_counts_;
    if (!is_output_lost_) {
        expected_bytes_ -= peer_counts_ ? size : 0;
        unwritten_.append(record.data);
        unwritten_in_all_ += size;
    }
    write();
}

void tunnel_connection_t::write() {
    if (!socket_ || is_output_told_ || is_output_lost_)
        return;
    if (!unwritten_.is_empty()) {
        const uint32_t before = unwritten_.size();
        const result_t result = vorlix::stream_write_from_fifo(*socket_, unwritten_);
        const uint32_t count = before - unwritten_.size();
        unwritten_in_all_ -= count;
        written_ += count;
        if (!result.is_success()) { // what the program has said before is still worth reading
            drop_output();
            return is_input_over_ ? give_up() : send_more();
        }
        if (written_ >= news_bytes && peer_counts_ && !is_output_over_) {
            peer::tunnel_credit_t credit;
            credit.connection = number_;
            credit.bytes = std::exchange(written_, 0);
            expected_bytes_ += credit.bytes;
            line_.tell_peer(credit);
        }
        if (!unwritten_.is_empty())
            return socket_->request_writable();
        if (before > most_bytes)
            unwritten_ = byte_fifo_t(0); // an idle connection holds no memory
    }
    if (is_output_over_) {
        is_output_told_ = true;
        if (!is_broken_) {
            socket_->set_abort_on_close(false);
            socket_->end_output();
        }
    }
}

void tunnel_connection_t::drop_output() {
    is_output_lost_ = true;
    unwritten_in_all_ -= unwritten_.size();
    unwritten_ = byte_fifo_t(0);
}

void tunnel_connection_t::on_close() {
    if (is_closed_)
        return;
    is_closed_ = true;
    is_broken_ = peer_counts_ && !is_output_over_;
    is_output_over_ = true;
    write();
    send_more();
}

// --- The end

void tunnel_connection_t::give_up() {
    if (!is_closed_) {
        peer::tunnel_close_t close;
        close.connection = number_;
        line_.tell_peer(close);
    }
    is_closed_ = is_input_over_ = is_output_over_ = is_broken_ = true;
    drop_output();
}

void tunnel_connection_t::on_second() {
    const bool has_all = socket_ && is_closed_ && is_output_told_ && !socket_->has_bytes_under_way();
    quiet_seconds_ = has_all ? quiet_seconds_ + 1 : 0;
}

bool tunnel_connection_t::is_over() const {
    if (!socket_)
        return is_closed_ && unwritten_.is_empty(); // else it is still being connected, and will get it
    if (is_output_lost_ && is_input_over_)
        return true;
    const bool has_ended = is_input_over_ || is_broken_ || quiet_seconds_ >= farewell_seconds;
    return is_output_told_ && has_ended && !socket_->has_bytes_under_way();
}

} // namespace app
