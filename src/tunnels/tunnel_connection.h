#pragma once

#include <optional>

#include "base/bytes/fifo.h"
#include "feature/service_feature.h"
#include "net/tcp_socket.h"
#include "tunnels/tunnel_records.h"

namespace app {

// One program's connection, carried to the other computer, where another object like this has the other half.
//
//   program  ── socket ──  this  ── 52 ──  the other one  ── socket ──  program
//
// Neither half holds more than a window of what its program doesn't read, and the two directions end one by
// one, as they do without a tunnel. All on the session's fiber.
class tunnel_connection_t {
public:
    // What may be under way in one direction.
    static constexpr uint32_t window = 1 << 20;
    static constexpr size_t most_unwritten = 256 << 20; // of all connections of a session together

    // The peer's window where he counts, too. The last is what all connections hold.
    tunnel_connection_t(service_line_t& line, uint64_t number, std::optional<uint32_t> peer_window,
                        size_t& unwritten_in_all);
    ~tunnel_connection_t();
    tunnel_connection_t(const tunnel_connection_t&) = delete;
    tunnel_connection_t& operator=(const tunnel_connection_t&) = delete;

    void set_socket(ref_ptr<vorlix::tcp_socket_t> socket); // connected; or null, when that has failed
    const vorlix::tcp_socket_t* socket() const { return socket_.get(); }

    void on_data(const peer::tunnel_data_t& record);
    void on_credit(uint32_t bytes);
    void on_close();                              // by the peer
    void on_message(const fiber::msg_t& message); // of the socket
    void on_second();

    // Once for each time when it has more to send than the line takes: then call send_more() later.
    bool begins_to_wait() { return std::exchange(waits_for_line_, false); }
    void send_more();
    bool is_over() const; // nothing is left to do, and the object may go

private:
    void send(const blob_t& data);
    void end_input(result_t result);
    void write();
    void drop_output();
    void give_up(); // both directions, and the peer hears so

    service_line_t& line_;
    const uint64_t number_;
    const bool peer_counts_;
    ref_ptr<vorlix::tcp_socket_t> socket_;

    // From the program to the peer
    uint64_t credit_; // bytes that he takes
    uint32_t next_number_ = 0;
    bool waits_for_line_ = false;
    bool is_input_over_ = false;

    // From the peer to the program
    byte_fifo_t unwritten_{0};
    size_t& unwritten_in_all_;
    uint64_t expected_bytes_ = window; // that the peer may still send
    uint32_t written_ = 0;             // since he was told last
    uint32_t expected_number_ = 0;
    bool is_output_over_ = false; // nothing more comes
    bool is_output_told_ = false; // the program knows
    bool is_output_lost_ = false; // the program takes nothing any more

    bool is_closed_ = false; // the peer knows of this connection no more
    bool is_broken_ = false; // something is missing, and the program must not take it for the end
    uint32_t quiet_seconds_ = 0;
};

} // namespace app
