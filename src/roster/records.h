#pragma once

#include "protocol/packet.h"
#include "relay/packets/computers.h"
#include "relay/packets/roster.h"

// What windows ask the service about address books, and about who is online.
namespace ipc {

using namespace base;

// For the relay, which gets them in their order, or refuses what it can't do. The service adds nothing.
struct book_request_t : packet_class_t<book_request_t, 31, 0> {
    uint32_t number = 0; // the window's own, which the answer has, too
    blob_t token;        // of the account whose books they are; without one they are the computer's
    ref_ptr<vorlix::roster_request_t> request = make_ref<vorlix::roster_request_t>();

    void fields(record_io_t& io) override;
};
struct book_answer_t : packet_class_t<book_answer_t, 32, 0> {
    uint32_t number = 0;
    // The relay's, or why there is no answer: result_relay_offline, result_limit_exceeded and result_disabled
    // where the relay hasn't got the request; result_closed and result_timeout where nobody knows whether it
    // has.
    result_t result;
    ref_ptr<vorlix::roster_response_t> response = make_ref<vorlix::roster_response_t>();

    void fields(record_io_t& io) override;
};

// Somebody else has changed these books. None: ask for all anew.
struct books_changed_t : packet_class_t<books_changed_t, 55, 0> {
    array_t<uint64_t> books;

    void fields(record_io_t& io) override { io.list(books); }
};

// From now on, a window shows these computers. None: it does no longer.
struct watch_states_t : packet_class_t<watch_states_t, 38, 0> {
    uint32_t number = 0; // of the window's list
    array_t<uint32_t> ids;

    void fields(record_io_t& io) override { io.u32(number).list(ids); }
};
// Whenever the relay has told how they are, news or not.
struct online_states_t : packet_class_t<online_states_t, 39, 0> {
    uint32_t number = 0;
    result_t result = result_success;
    array_t<vorlix::online_state_t> states; // one for each ID, in their order

    void fields(record_io_t& io) override { io.u32(number).result(result).list(states); }
};

} // namespace ipc
