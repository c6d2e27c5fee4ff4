#pragma once

#include "net/endpoint.h"
#include "relay/packets/computers.h"

// What windows ask the service about one computer, and about those of the local network.
namespace ipc {

using namespace base;

// Whom does an ID or an alias name, and is he there? A computer that isn't can be switched on.
struct address_question_t : packet_class_t<address_question_t, 27, 0> {
    enum class wish_t : uint8_t { look_up, wake, nothing_more };

    uint32_t number = 0; // the window's own, which the answer has, too
    wish_t wish = wish_t::look_up;
    vorlix::endpoint_t address; // not with the last

    void fields(record_io_t& io) override;
};
// One for each question: with `wake`, once the computer is there or can't be switched on.
struct address_answer_t : packet_class_t<address_answer_t, 28, 0> {
    uint32_t number = 0;
    result_t result;
    vorlix::connect_target_t who;

    void fields(record_io_t& io) override;
};

// How the user who sits here shows himself to the computers of the local network.
struct own_identity_t : packet_class_t<own_identity_t, 37, 0> {
    string_t name;
    blob_t picture; // a small one

    void fields(record_io_t& io) override { io.string(name).blob(picture); }
};

// From now on, a window shows the computers of the local network, or it does no longer.
struct watch_neighbours_t : packet_class_t<watch_neighbours_t, 64, 0> {
    bool is_on = false;

    void fields(record_io_t& io) override { io.boolean(is_on); }
};
struct neighbour_t { // as it describes itself
    uint32_t id = 0;
    string_t alias, user, computer;
    uint8_t system = 0; // for os_name()
    blob_t picture;     // of the user; nobody has decoded it yet

    void fields(record_io_t& io) { io.u32(id).string(alias, user, computer).u8(system).blob(picture); }
    friend bool operator==(const neighbour_t&, const neighbour_t&) = default;
};
// At first all, in several records where they are many, and then whatever changes.
struct neighbour_news_t : packet_class_t<neighbour_news_t, 65, 0> {
    bool is_on = false;  // there is a search; without one there are no neighbours, either
    bool is_new = false; // forget those that have been told before
    array_t<neighbour_t> found;
    array_t<uint32_t> gone;

    void fields(record_io_t& io) override { io.boolean(is_on, is_new).list(found).list(gone); }
};

// Who may switch on this computer where not everybody may: the wake group. These leave it and join it.
struct change_wake_group_t : packet_class_t<change_wake_group_t, 75, 0> {
    array_t<uint32_t> removed, added;

    void fields(record_io_t& io) override { io.list(removed).list(added); }
};
struct wake_group_changed_t : packet_class_t<wake_group_changed_t, 76, 0> { // the answer
    result_t result; // the relay's; a failure has changed nothing

    void fields(record_io_t& io) override { io.result(result); }
};

} // namespace ipc
