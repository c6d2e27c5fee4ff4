#pragma once

#include <grp.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <random>
#include <utility>

#include "base/bytes/reader.h"
#include "base/files/test_support.h"
#include "base/threads/test_support.h"
#include "ipc/link.h"
#include "ipc/records.h"
#include "ipc/service_socket.h"
#include "protocol/registry.h"

// For tests only.
namespace app {

struct sample_t : packet_class_t<sample_t, 200, 0> {
    uint32_t number = 0;
    blob_t content;

    void fields(record_io_t& io) override { io.u32(number).blob(content); }

    // Its bytes follow from its number, so the receiver can tell whether they are right.
    sample_t() = default;
    sample_t(uint32_t its_number, uint32_t size) : number(its_number), content(blob_alloc(size)) {
        std::minstd_rand random(number + 1);
        for (uint32_t i = 0; i < size; i += 997)
            content.writable()[i] = static_cast<uint8_t>(random());
    }
    bool is_right() const {
        std::minstd_rand random(number + 1);
        for (uint32_t i = 0; i < content.size(); i += 997) {
            if (content.data()[i] != static_cast<uint8_t>(random()))
                return false;
        }
        return true;
    }
};

inline void log_nowhere() {
    if (log_file_path().is_empty())
        log_set_file_path("/dev/null");
}

inline std::pair<link_end_t, link_end_t> make_link() { // the service's end is the first
    log_nowhere();
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
    link_end_t service = link_give_memory(fd_handle_t(ends[0]));
    return {std::move(service), link_take_memory(fd_handle_t(ends[1]))};
}

// One end of a link with no thread but the caller's.
class test_client_t {
public:
    explicit test_client_t(link_end_t end) : is_connected_(end.is_valid()) {
        if (is_connected_)
            link_.emplace(std::move(end));
        records_.add<sample_t>();
        records_.add<ipc::settings_page_t>();
    }
    // Waits until there is a service.
    explicit test_client_t(const string_t& folder) : test_client_t(connect(folder)) {}

    static link_end_t connect(const string_t& folder) {
        log_nowhere();
        link_end_t end = connect_to_service(folder);
        for (int i = 0; i < 3000 && !end.is_valid(); ++i) {
            usleep(10000);
            end = connect_to_service(folder);
        }
        return end;
    }

    bool is_connected() const { return is_connected_; }
    link_t& link() { return *link_; }
    prot_registry_t& records() { return records_; } // that it can read
    void send(const packet_t& record) { link_->send(record); }
    void hello(ipc::role_t role, uint32_t login_session = UINT32_MAX) {
        ipc::hello_t hello;
        hello.role = role;
        hello.login_session = login_session;
        send(hello);
    }

    // Empty when the link has ended, or at once when there is none yet and it shall not wait.
    ref_ptr<packet_t> receive(bool waits = true) {
        for (;;) {
            const bool was_last = !is_connected_;
            const auto bytes = link_->receive();
            if (!bytes.empty()) {
                byte_reader_be_t reader(bytes);
                return records_.read(reader);
            }
            if (was_last)
                return nullptr;
            if (link_->prepare_sleep() && !wait(waits) && !waits)
                return nullptr;
        }
    }
    // Looks after the socket: what has to wait leaves only here.
    bool wait(bool waits = true) {
        pollfd state{.fd = link_->socket().fd(), .events = POLLIN, .revents = 0};
        if (::poll(&state, 1, waits ? -1 : 0) <= 0)
            return false;
        is_connected_ = !link_->on_wakeup().has_ended;
        return true;
    }
    void send_all() {
        while (is_connected_ && link_->pending_output() > 0)
            wait();
    }

private:
    bool is_connected_;
    std::optional<link_t> link_;
    prot_registry_t records_;
};

inline void become_user(uint32_t user) {
    if (getuid() != user && (setgroups(0, nullptr) != 0 || setgid(user) != 0 || setuid(user) != 0))
        _exit(99);
}

} // namespace app
