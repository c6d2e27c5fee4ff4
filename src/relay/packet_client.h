#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <span>
#include <vector>

#include "actor/fiber.h"
#include "net/packet_channel.h"
#include "relay/packets/greeting.h"
#include "relay/receivers.h"

namespace vorlix {

// A new connection, after its handshake.
struct packet_line_t {
    ref_ptr<packet_channel_t> channel;            // of a packet stream
    uint16_t version = 0;                         // of the protocol
    ref_ptr<server_hello_packet_t> greeting = {}; // of a relay; another computer sends none
};

// The base of every connection that speaks the relay network's packets: to the relay, to other relays, and to
// computers. A derived class connects, on the client's own fiber, and hands over each line that it gets:
//
//   void run() override {
//       while (connect(line))
//           result = serve(line);            // until that line's end
//   }
//   ~my_client_t() { stop(); }
//
// Everybody else uses the client from other fibers of the same thread:
//
//   const auto request = make_ref<alias_request_t>();
//   request->alias = "alice";
//   ref_ptr<alias_response_t> answer;
//   if (const result_t result = client->request_wait(request, answer); result.is_success())
//       show(answer->alias);
class packet_client_t : public ref_object_t, public fiber::sender_t {
public:
    static constexpr uint32_t request_time = 57500; // ms

    // For the observers:
    FIBER_NOTICE(connect_msg_t);
    FIBER_NOTICE(disconnect_msg_t, (result_t, result)); // it may connect again
    FIBER_NOTICE(close_msg_t, (result_t, result));      // it won't by itself
    // For whoever asked:
    FIBER_NOTICE(request_success_msg_t, (uint32_t, id), (ref_ptr<packet_t>, response));
    FIBER_NOTICE(request_error_msg_t, (uint32_t, id), (result_t, result));
    FIBER_NOTICE(send_ntf_msg_t);
    // For the receiver with this number. Any computer may send to any number, so look who the sender is.
    FIBER_NOTICE(recv_msg_t, (uint16_t, number), (blob_t, bytes));

    enum class state_t { initial, connected, disconnected, closed };

    // What lies above a connection and knows packets that the connection itself doesn't.
    class user_t {
    public:
        virtual ~user_t() = default;
        virtual bool on_message(const fiber::msg_t& message) = 0; // false when it doesn't know it either
        virtual void before_request(packet_t& /*request*/) {}     // it is sent now
    };

    ~packet_client_t() override; // the derived class has called stop()

    void start(); // nothing when it runs
    void stop();  // ends its fiber, and so the connection. Waits
    bool is_running() const;

    state_t state() const { return state_; }
    result_t close_result() const { return close_result_; }
    const packet_line_t& line() const { return line_; } // empty without a connection
    endpoint_t local_endpoint() const;                  // both name nobody without one
    endpoint_t remote_endpoint() const;                 // of the proxy, where there is one
    bool is_silent() const;                             // as tcp_socket_t::is_silent()

    // The fiber hears at once of a client that is connected or closed.
    void add_observer(ref_ptr<fiber::fiber_t> fiber);
    void remove_observer(const fiber::fiber_t& fiber);
    void set_user(user_t* user) { user_ = user; } // null before the user goes

    // A request goes out now or with the next connection. The token is that of the signed-in account: only a
    // relay gets it, and only with requests that take one.
    template <class Request, class Response>
    result_t request_wait(const ref_ptr<Request>& request, ref_ptr<Response>& response,
                          deadline_t deadline = request_time, const blob_t& token = {}) {
        static_assert(Response::packet_info.type == Request::packet_info.type + 1);
        ref_ptr<packet_t> answer;
        const result_t result = request_any(request, answer, deadline, token);
        response = packet_cast<Response>(answer);
        return answer && !response ? result_protocol_error : result;
    }
    // The calling fiber gets one of the two messages with the number that this returns. Whether a request
    // can be sent at all, it hears at once, connected or not.
    uint32_t post_request(ref_ptr<packet_t> request, const blob_t& token = {});
    void drop_request(uint32_t id); // nobody waits for its answer any more

    // What needs no answer. A packet that is too long gives result_limit_exceeded, and none leaves without a
    // connection: result_closed.
    result_t send_packet(const packet_t& packet, const blob_t& token = {});

    // Data of a session, at most max_data bytes at once. Who finds it full asks to be told when all has left,
    // by one send_ntf_msg_t, which doesn't come when the connection ends before.
    static constexpr uint32_t max_data = UINT16_MAX - sizeof(uint16_t);
    result_t send_blob(uint16_t number, std::span<const uint8_t> bytes);
    bool is_full() const;
    void request_send();

    // Until as many calls of the second, nothing is read, so that the other end can't send more.
    void hold_reading();
    void resume_reading();

protected:
    enum class other_end_t { relay, computer };

    packet_client_t(receivers_t& receivers, other_end_t other_end, const char* name);

    virtual void run() = 0;

    // Returns when the line has ended, or the fiber is to end. The line's stream and channel belong to nobody
    // yet, or to the client's fiber.
    result_t serve(packet_line_t line);
    void hang_up(result_t result);            // ends it
    void post(ref_ptr<fiber::msg_t> message); // to the client's own fiber, if it runs
    // On a fiber beside serve(), for a line to a relay: ends it once the relay has stopped in its tracks. The
    // system only notices a computer that is gone. The pause is that between two questions.
    void watch_line(const ref_ptr<server_hello_packet_t>& greeting, const callable_t<uint32_t()>& pause_ms);
    // The line has ended, or there won't be one: all who wait get the result.
    void on_closed(result_t result, bool is_final);
    void on_reopened();                                               // it tries again, after it was closed
    virtual bool is_final(result_t /*result*/) const { return true; } // else the client connects again

    // Offers what the base doesn't know, and answers before they go to whoever asked.
    virtual bool on_message(const fiber::msg_t& message) { return user_ && user_->on_message(message); }
    virtual void before_request(packet_t& request) {
        if (user_)
            user_->before_request(request);
    }
    virtual result_t check_request(packet_t& /*request*/) {
        return result_success;
    } // a failure is the answer
    // For the receiver with this number; false when there is none. He may be busy with his call for a minute,
    // so the line isn't read while he leaves 1 MiB waiting.
    template <class Notice, class... Args>
    bool tell_receiver(uint16_t number, size_t size, const Args&... args) {
        const auto receiver = receivers_.find(number);
        if (receiver)
            receiver->post(make_ref<counted_t<Notice>>(*this, size, args...));
        return static_cast<bool>(receiver);
    }
    // Strangers may send more useless packets than the log can take: a few are noted for each line.
    bool is_noted() { return useless_ < max_noted && ++useless_; }
    // By which the relay ended the last line, if it did.
    const ref_ptr<login_result_packet_t>& farewell() const { return farewell_; }

    log_source_t log_;

private:
    FIBER_NOTICE(hang_up_msg_t, (result_t, result));

    static constexpr uint32_t max_noted = 10;

    // What waits with the receivers. Its messages may outlive the client.
    struct unread_t {
        packet_client_t* client;
        int64_t bytes = 0;
        bool is_held = false;

        void add(int64_t change);
    };
    template <class Notice>
    struct counted_t final : Notice {
        template <class... Args>
        counted_t(packet_client_t& client, size_t size, const Args&... args)
            : Notice(&client, args...), unread(client.unread_), bytes(static_cast<int64_t>(size + overhead)) {
            unread->add(bytes);
        }
        ~counted_t() override { unread->add(-bytes); }

        static constexpr size_t overhead = 256; // of memory, for the message
        const std::shared_ptr<unread_t> unread;
        const int64_t bytes;
    };

    struct request_t {
        uint32_t id;
        ref_ptr<fiber::fiber_t> caller;
        ref_ptr<packet_t> packet;
        blob_t token;
        bool is_sent = false;
    };

    result_t request_any(const ref_ptr<packet_t>& request, ref_ptr<packet_t>& response, deadline_t deadline,
                         const blob_t& token);
    blob_t token_for(const packet_t& packet, const blob_t& token) const;
    result_t check_length(const packet_t& packet, const blob_t& token) const;
    void send_requests();
    void on_connected();
    result_t handle(const fiber::msg_t& message); // a failure ends the line
    void on_response(const ref_ptr<packet_t>& response);

    template <class Notice, class... Args>
    void tell_observers(const Args&... args);

    receivers_t& receivers_;
    const other_end_t other_end_;
    user_t* user_ = nullptr;
    ref_ptr<fiber::fiber_t> fiber_;

    state_t state_ = state_t::initial;
    packet_line_t line_;
    result_t close_result_;
    ref_ptr<login_result_packet_t> farewell_;
    uint32_t holders_ = 0; // of the reading
    const std::shared_ptr<unread_t> unread_;
    uint32_t useless_ = 0;
    bool has_echoed_ = false; // the relay, on this line

    std::vector<ref_ptr<fiber::fiber_t>> observers_;
    std::vector<ref_ptr<fiber::fiber_t>> senders_; // who wait for room
    uint32_t next_id_ = 0;
    std::list<request_t> requests_;
};

} // namespace vorlix
