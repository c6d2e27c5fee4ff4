#pragma once

#include <bitset>
#include <functional>
#include <map>
#include <memory>
#include <unordered_map>

#include "computers.h"
#include "faults.h"
#include "line.h"
#include "loop.h"
#include "shelf.h"

namespace relay_server {

class relay_t;
class subject_t;

// An address where the relay can be found. Several are as many relays of one network: a session goes through
// the one where the called computer has its main connection.
struct place_t final : loop_t::source_t {
    place_t(relay_t& server, base::fd_handle_t listener, endpoint_t own_address)
        : relay(server), socket(std::move(listener)), address(std::move(own_address)) {}
    void on_events(uint32_t events) override;

    relay_t& relay;
    const base::fd_handle_t socket;
    const endpoint_t address;
};

// A connected computer. It may have several connections: the main one, and others to call from.
struct client_t final : loop_t::source_t {
    enum class state_t { handshake, hello, open, silent, finishing, finished, gone };
    struct session_t {
        client_t* other;
        uint16_t tag; // by which the other one knows it
    };

    client_t(relay_t& server, const place_t& at, uint64_t own_number, base::fd_handle_t socket, SSL_CTX* tls)
        : relay(server), place(at), number(own_number), line(std::move(socket), tls) {}
    void on_events(uint32_t events) override;
    bool is_present() const { return id != 0 && (state == state_t::open || state == state_t::silent); }

    relay_t& relay;
    const place_t& place;
    const uint64_t number;
    line_t line;
    state_t state = state_t::handshake;
    blob_t fingerprint;
    uint32_t id = 0;
    blob_t token; // of the account that the packet in hand is about; empty without one
    std::unordered_map<uint16_t, session_t> sessions; // by the computer's own tag
    std::vector<uint64_t> waiting;                    // whose frames have to wait until this line is free
    bool is_queued = false;                           // to be served
};

class relay_t {
public:
    relay_t(loop_t& loop, const string_t& folder, SSL_CTX* tls, string_t network_id);
    ~relay_t();

    endpoint_t listen(const endpoint_t& address); // raises; port 0 becomes a free one

    // A line of the standard input, which main.cpp explains. Returns what is wrong with it, or "".
    string_t command(char_view_t line);

    void accept(const place_t& place);
    void queue(client_t& client);

    // For the subjects: see subject.h.
    struct service_t {
        std::function<ref_ptr<answer_packet_t>()> make_answer;
        std::function<std::optional<result_t>(client_t&, const packet_t&, answer_packet_t&)> serve;
    };
    void add_service(uint8_t request_type, service_t service); // raises when the type has one

    loop_t& loop() { return loop_; }
    const string_t& folder() const { return folder_; }
    computers_t& computers() { return computers_; }
    const shelf_t& shelf() const { return shelf_; }
    client_t* find(uint64_t number); // null when it is gone
    client_t* main_connection(uint32_t id);
    array_t<client_t*> wakers(const computer_t& computer);

    // Whose token that is: a name for his belongings, or "" where it has ended. Nothing where no account has
    // it.
    std::function<std::optional<string_t>(const blob_t& token)> find_account;

    void send(client_t& client, const packet_t& packet);
    // With the fault that is ordered for the type that is answered.
    void answer(client_t& client, uint32_t asked, const packet_t& packet);

private:
    struct call_t { // a punch_request_t without an answer yet
        uint64_t caller, called;
        uint32_t request;
        uint16_t tag;
        uint32_t flags;
        uint64_t end_ms;
    };

    void serve_queued();
    void serve(client_t& client);
    // All three return false when something has to wait. It stays in the line, and the client is served
    // again.
    bool take_frame(client_t& client, std::span<const uint8_t> frame);
    bool take_packet(client_t& client, const packet_t& packet);
    bool call(client_t& client, const punch_request_t& request);
    bool must_wait(client_t& sender, client_t& receiver, uint32_t limit);

    void dismiss(client_t& client, const refusal_t& refusal);
    void drop(client_t& client);
    void leave(client_t& client);

    void send_record(client_t& client, std::span<const uint8_t> record);
    // By a subject, or a refusal on demand.
    void serve_request(client_t& client, const packet_t& request, const refusal_t* refusal);

    void greet(client_t& client, const hello_packet_t& hello);
    void take_call(client_t& client, const punch_offer_response_t& response);
    void fail_call(uint32_t number, result_t result);
    void end_old_calls();
    void end_session(client_t& client, uint16_t tag, result_t reason);
    void tell_end(client_t& client, uint16_t tag, result_t reason);

    string_t order(client_t& client, words_t words);
    string_t set_sessions(words_t words);

    loop_t& loop_;
    SSL_CTX* const tls_;
    const string_t folder_;
    const string_t network_id_;
    computers_t computers_;
    shelf_t shelf_;
    prot_registry_t records_;
    std::map<uint8_t, service_t> services_; // by the type of the request
    std::vector<std::unique_ptr<subject_t>> subjects_;

    std::vector<std::unique_ptr<place_t>> places_;
    uint64_t last_number_ = 0;
    std::unordered_map<uint64_t, std::shared_ptr<client_t>> clients_;
    std::unordered_map<uint32_t, client_t*> online_; // the main connections, by ID
    std::vector<uint64_t> queue_;
    uint32_t last_call_ = 0;
    std::map<uint32_t, call_t> calls_; // the oldest first

    static constexpr uint32_t at_connect = 256; // before any packet
    std::map<uint32_t, fault_t> faults_;        // by the type that is answered; 0 is the offer
    std::bitset<256> heard_;                    // the types that have come
    version_offer_packet_t offer_;
    uint32_t session_flags_ = 0; // as punch_response_t has them
    uint64_t first_time_ = 0, second_time_ = 0;
};

} // namespace relay_server
