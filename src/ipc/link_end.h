#pragma once

#include <cstdint>
#include <deque>

#include "base/files/shared_memory.h"
#include "base/names.h"
#include "base/threads/waitable.h"

namespace app {

// What a process holds of a link to another: a socket that leads there, and the memory that both share. The
// service makes both, and takes descriptors from nobody.
struct link_end_t {
    fd_handle_t socket = fd_handle_t();
    shared_memory_t memory = {};
    bool is_service = false; // whose end it is

    bool is_valid() const { return socket.is_valid() && memory.is_valid(); }
};

// The service gives somebody who has connected the memory for his link, and he takes it. Invalid when that
// fails.
link_end_t link_give_memory(fd_handle_t connection);
link_end_t link_take_memory(fd_handle_t connection); // waits as long as the socket does

// Over a link that stands, it gives the other process the end of a new one, and keeps the other end.
link_end_t link_give_new(const fd_handle_t& first);

// The bytes that a link's socket carries.
enum class link_byte_t : uint8_t {
    wake = 'w', // look at the memory
    link = 'l', // a new link comes with it
    taken = 't' // one that came has been accepted
};

// Reads what a link's socket has now. False when the other end is gone. New links are only for those who ask
// for them; others drop all descriptors unseen.
struct link_bytes_t {
    uint32_t taken = 0;
    std::deque<link_end_t>* new_links = nullptr;
};
bool link_read_bytes(const fd_handle_t& socket, link_bytes_t& out);
void link_write_byte(const fd_handle_t& socket,
                     link_byte_t byte); // one that doesn't read has enough to wake up for

} // namespace app
