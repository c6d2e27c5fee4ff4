#pragma once

#include <deque>
#include <memory>
#include <string>

#include "base/threads/worker_pool.h"
#include "config/access_password.h"
#include "ipc/test_client.h"
#include "link/test_node.h"
#include "net/channel_stream.h"
#include "session/records.h"
#include "session/service/service_restart.h"
#include "session/service/sessions.h"

// For tests only.
namespace app {

using vorlix::enough_time;

// What stands in for a frontend or a backend: the process's end of a session's link, on a fiber of the test.
class test_process_t {
public:
    explicit test_process_t(link_end_t end, std::optional<login_session_t> its_screen = {})
        : screen(std::move(its_screen)), port_(make_ref<ipc_port_t>(std::move(end))) {
        prot_registry_t& records = port_->records();
        records.set<local::host_t>();
        records.set<local::login_question_t>();
        records.set<local::keep_token_t>();
        records.set<local::session_start_t>();
        records.set<local::notice_t>();
        records.set<local::restart_t>();
        records.set<local::visitor_t>();
        records.set<local::admission_t>();
        records.set<local::permissions_t>();
        records.set<local::line_t>();
        records.set<local::line_rate_t>();
        records.set<local::route_t>();
        records.set<local::end_t>();
        records.set<local::session_forward_t>();
        port_->start();
    }

    const std::optional<login_session_t> screen; // at which it was started

    void send(const packet_t& record) { port_->send(record); }
    ipc_port_t& port() { return *port_; }

    // The next record of this class; others stay for later. Empty when none comes.
    template <class Record>
    ref_ptr<Record> receive(uint32_t ms = enough_time) {
        const auto got = fiber::fiber_wait_if(
            [this](const fiber::msg_t& message) {
                return vorlix::record_cast<Record>(message, *port_) ||
                       msg_cast<vorlix::close_msg_t>(message, *port_);
            },
            ms);
        return got.message ? vorlix::record_cast<Record>(*got.message, *port_) : nullptr;
    }
    // How the session has ended for its user.
    std::string result(uint32_t ms = enough_time) {
        const auto end = receive<local::end_t>(ms);
        return end ? std::string(end->result.to_string().view()) : "nothing";
    }

private:
    const ref_ptr<ipc_port_t> port_;
};
using test_process_ptr_t = std::unique_ptr<test_process_t>;

// A computer with its service, in this process. Whoever sits there is the test.
class test_service_t final : public service_process_t {
public:
    explicit test_service_t(const std::string& more_settings = {})
        : node_("kl.security.interactive_access=0\n" + more_settings) {
        settings().add_text_layer(layer_id_t::fixed, embedded_resource("fixed.txt"));
        EXPECT_EQ(socket_.lock(), service_socket_t::lock_t::held);
        EXPECT_TRUE(socket_.open());
        processes_.emplace(socket_);
        pool_.start();
        sessions_.emplace(*this);
    }
    ~test_service_t() override { end_sessions(); }

    // An address is typed.
    test_process_ptr_t call(const test_service_t& other) { return call(other.address()); }
    test_process_ptr_t call(const vorlix::endpoint_t& address, uint32_t channels = 61) {
        auto [service, process] = make_link();
        const auto screen = active_login_session();
        const auto link = make_ref<ipc_port_t>(std::move(service),
                                               ipc_process_t{.user_id = screen ? screen->user_id : getuid()});
        calls_.push_back(fiber::fiber_spawn([this, link, address, channels] {
            ipc::session_request_t request;
            request.address = address;
            request.name = "Alice";
            request.channel_mask = channels;
            sessions_->open(link, request);
        }));
        return std::make_unique<test_process_t>(std::move(process));
    }
    // The next backend, or window, that the service starts for a session. Null when it starts none.
    test_process_ptr_t next_process(uint32_t ms = enough_time) {
        const fiber::deadline_t deadline(ms);
        while (started_.empty()) {
            if (deadline.left() == 0 || !fiber::fiber_sleep(2))
                return nullptr;
        }
        auto [end, screen] = std::move(started_.front());
        started_.pop_front();
        return std::make_unique<test_process_t>(std::move(end), std::move(screen));
    }

    void end_sessions() {
        started_.clear();
        for (const auto& fiber : calls_)
            fiber->quit();
        sessions_.reset();
    }

    bool is_system_wide() const override { return true; }
    config_store_t& settings() override { return node_.computer.store; }
    vorlix::vorlix_node& node() override { return node_.node; }
    ipc_service_t& processes() override { return *processes_; }
    dispatcher_t& disk() override { return node_.computer.disk; }
    dispatcher_t& workers() override { return pool_.workers(); }
    const service_feature_list_t& features() override { return feature_makers; }
    ref_ptr<ipc_port_t> open_backend(const login_session_t& screen, fiber::deadline_t deadline) override {
        ++wanted_backends;
        if (is_slow) {
            (void)fiber::fiber_sleep(deadline.left());
            return nullptr;
        }
        return dead_backends > 0 && dead_backends-- ? nullptr : open(screen);
    }
    ref_ptr<ipc_port_t> open_window(const login_session_t& screen, bool is_asked_for,
                                    fiber::deadline_t) override {
        is_window_asked_for = is_asked_for;
        return open(screen);
    }
    void start_program(const login_session_t& /*screen*/, const string_array_t& /*arguments*/) override {}
    void replace_program(const program_update_t& /*update*/) override {}
    void restart_computer(const std::optional<ipc_process_t>& asking,
                          callable_t<void(bool)> report) override {
        restarted_for = asking ? std::optional(asking->user_id) : std::nullopt;
        if (on_restart)
            on_restart(std::move(report));
        else
            report(can_restart);
    }

    service_feature_list_t feature_makers = basic_service_features();
    vorlix::endpoint_t address() const { return node_.address(); }
    string_t folder() const { return node_.folder / "run"; } // of its socket
    uint32_t patience_ms() const override { return patience; }
    uint32_t patience = service_process_t::patience_ms();
    int32_t backend_pid = 0;      // of those that are started
    uint32_t dead_backends = 0;   // so many of the next ones die before they have said a word
    uint32_t wanted_backends = 0; // so far
    bool is_slow = false;         // no backend starts in time
    bool can_restart = true;
    std::optional<uint32_t> restarted_for;               // on whose word
    bool is_window_asked_for = false;                    // the newest one
    callable_t<void(callable_t<void(bool)>)> on_restart; // in place of the answer

private:
    ref_ptr<ipc_port_t> open(const login_session_t& screen) {
        auto [service, process] = make_link();
        started_.emplace_back(std::move(process), screen);
        return make_ref<ipc_port_t>(std::move(service),
                                    ipc_process_t{.handle = {.pid = backend_pid}, .user_id = screen.user_id});
    }

    vorlix::test_node_t node_;
    service_socket_t socket_{folder(), true};
    std::optional<ipc_service_t> processes_;
    worker_pool_t pool_{2};
    std::deque<std::pair<link_end_t, login_session_t>> started_;
    std::vector<ref_ptr<fiber::fiber_t>> calls_;
    std::optional<sessions_t> sessions_;
};

} // namespace app
