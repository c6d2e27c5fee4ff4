/*
 * Sets up the two ends of a link, and reads and writes the single bytes on its socket. The service
 * creates the shared memory and sends its descriptor along with a link byte; the process opens
 * what it receives. Once a first link stands, link_give_new() sends the socket and the memory of a
 * further one over it, and link_read_bytes() picks them up at the other end. A set-up that fails
 * gives an empty link_end_t.
 */
#include "ipc/link_end.h"

#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstring>
#include <span>

#include "ipc/link_memory.h"

namespace app {

namespace {

constexpr size_t most_descriptors = 2;

bool send_descriptors(const fd_handle_t& socket, link_byte_t byte, std::span<const int> descriptors) {
    // A stream socket carries descriptors only along with at least one byte of data.
    iovec data{&byte, 1};
    alignas(cmsghdr) std::array<char, CMSG_SPACE(most_descriptors * sizeof(int))> control{};
    msghdr message{};
    message.msg_iov = &data;
    message.msg_iovlen = 1;
    message.msg_control = control.data();
    // On 64-bit Linux one descriptor takes 24 bytes here, with padding, but 20 in cmsg_len, which
    // must tell the length without it.
    message.msg_controllen = CMSG_SPACE(descriptors.size_bytes());
    cmsghdr* const header = CMSG_FIRSTHDR(&message);
    header->cmsg_level = SOL_SOCKET;
    header->cmsg_type = SCM_RIGHTS;
    header->cmsg_len = CMSG_LEN(descriptors.size_bytes());
    std::memcpy(CMSG_DATA(header), descriptors.data(), descriptors.size_bytes());
    // A full or closed socket makes this fail at once, without blocking or SIGPIPE.
    return sendmsg(socket.fd(), &message, MSG_DONTWAIT | MSG_NOSIGNAL) == 1;
}

struct received_t {
    ssize_t size = 0; // as recv() returns it
    std::array<fd_handle_t, most_descriptors> descriptors = {fd_handle_t(), fd_handle_t()};
};

received_t receive_descriptors(const fd_handle_t& socket, std::span<link_byte_t> bytes, int flags) {
    iovec data{bytes.data(), bytes.size()};
    alignas(cmsghdr) std::array<char, CMSG_SPACE(most_descriptors * sizeof(int))> control{};
    msghdr message{};
    message.msg_iov = &data;
    message.msg_iovlen = 1;
    message.msg_control = control.data();
    message.msg_controllen = control.size();
    received_t received;
    received.size = recvmsg(socket.fd(), &message, flags | MSG_CMSG_CLOEXEC);
    if (received.size <= 0)
        return received;
    const cmsghdr* const header = CMSG_FIRSTHDR(&message);
    if (header && header->cmsg_level == SOL_SOCKET && header->cmsg_type == SCM_RIGHTS) {
        // For two descriptors on 64-bit Linux this is (24 - 16) / 4 = 2.
        const size_t count = (header->cmsg_len - CMSG_LEN(0)) / sizeof(int);
        for (size_t i = 0; i < std::min(count, most_descriptors); ++i) {
            int descriptor;
            std::memcpy(&descriptor, CMSG_DATA(header) + i * sizeof(int), sizeof(int));
            received.descriptors[i].reset(descriptor);
        }
    }
    return received;
}

link_end_t with_memory(fd_handle_t socket, const fd_handle_t& descriptor) {
    link_end_t end{.socket = std::move(socket)};
    // link_t casts the memory to link_memory_t, so it would reach beyond the end of a smaller
    // block.
    if (!end.memory.open(descriptor) || end.memory.size() != sizeof(link_memory_t))
        return {};
    return end;
}

} // namespace

link_end_t link_give_memory(fd_handle_t connection) {
    link_end_t end{.socket = std::move(connection), .is_service = true};
    const fd_handle_t memory = link_memory_t::create(end.memory);
    if (!memory.is_valid() || !send_descriptors(end.socket, link_byte_t::link, std::array{memory.fd()}))
        return {};
    return end;
}

link_end_t link_take_memory(fd_handle_t connection) {
    for (;;) {
        link_byte_t byte{};
        const received_t received = receive_descriptors(connection, {&byte, 1}, 0);
        if (received.size == 1)
            return with_memory(std::move(connection), received.descriptors[0]);
        // Only an interrupted call is tried again; a closed socket or another error gives up.
        if (received.size == 0 || errno != EINTR)
            return {};
    }
}

link_end_t link_give_new(const fd_handle_t& first) {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        return {};
    link_end_t own{.socket = fd_handle_t(ends[0]), .is_service = true};
    const fd_handle_t other(ends[1]);
    const fd_handle_t memory = link_memory_t::create(own.memory);
    // The order matters: link_read_bytes() takes the first descriptor as the socket and the second
    // as the memory.
    if (!memory.is_valid() ||
        !send_descriptors(first, link_byte_t::link, std::array{other.fd(), memory.fd()}))
        return {};
    return own;
}

bool link_read_bytes(const fd_handle_t& socket, link_bytes_t& out) {
    std::array<link_byte_t, 64> bytes;
    received_t received;
    // The service passes no new_links; with its plain recv() the kernel discards any descriptors
    // sent along.
    if (out.new_links)
        received = receive_descriptors(socket, bytes, MSG_DONTWAIT);
    else
        received.size = recv(socket.fd(), bytes.data(), bytes.size(), MSG_DONTWAIT);
    // Nothing to read for now still counts as open, while 0 bytes mean that the other end has
    // closed.
    if (received.size <= 0)
        return received.size < 0 && (errno == EAGAIN || errno == EINTR);

    for (const link_byte_t byte : std::span(bytes).first(static_cast<size_t>(received.size)))
        out.taken += byte == link_byte_t::taken;
    // Descriptors are filled in order, so a valid second one means that both came, which happens
    // only with new_links set.
    if (received.descriptors[1].is_valid()) {
        link_end_t end = with_memory(std::move(received.descriptors[0]), received.descriptors[1]);
        if (end.is_valid())
            out.new_links->push_back(std::move(end));
    }
    return true;
}

void link_write_byte(const fd_handle_t& socket, link_byte_t byte) {
    // A wake may get lost when the socket is full, since the unread bytes there wake the other end
    // anyway.
    send(socket.fd(), &byte, 1, MSG_DONTWAIT | MSG_NOSIGNAL);
}

} // namespace app
