#pragma once

#include <atomic>

#include "actor/fiber.h"
#include "feature/service_feature.h"
#include "feature/service_subject.h"
#include "feature/session_feature.h"

// The relay numbers the sessions that begin through it, and keeps what a viewer wants to remember of one.

namespace local {

struct session_number_t : packet_class_t<session_number_t, 35, 0> { // to the viewer's window, once he is in
    uint64_t number = 0;

    void fields(record_io_t& io) override { io.u64(number); }
};

} // namespace local

namespace ipc {

using namespace base;

struct session_comment_t : packet_class_t<session_comment_t, 35, 0> {
    uint64_t session = 0;
    string_t text;

    void fields(record_io_t& io) override { io.u64(session).string(text); }
};

} // namespace ipc

namespace app {

// In the viewer's process.
class session_number_t final : public session_feature_t {
public:
    explicit session_number_t(feature_session_t& session) : session_(session) {}

    // For a comment; 0 where the relay doesn't know the session, or the user doesn't want to be asked. On any
    // thread.
    uint64_t get() const;
    uint64_t take(); // the same, but once: the next call may not get that far

private:
    std::vector<record_handler_t> service_handlers() override {
        return {
            record_handler<local::session_number_t>([this](const auto& told) { number_ = told->number; })};
    }

    feature_session_t& session_;
    std::atomic<uint64_t> number_ = 0;
};

// In his service, from the relay to the window.
class session_number_source_t final : public service_feature_t {
public:
    explicit session_number_source_t(service_line_t& line) : line_(line) {}

private:
    void on_rights_changed() override;

    service_line_t& line_;
    bool is_told_ = false;
};

// And from the window to the relay, which gets it whenever it can be reached.
class session_comments_t final : public service_subject_t {
public:
    session_comments_t(service_process_t& process, ipc_record_table_t& table);
    ~session_comments_t() override { fiber_->quit(); }

private:
    FIBER_MSG(comment_msg_t, (uint64_t, session), (string_t, text));
    void run();

    const log_source_t log_{"session comments"};
    const ref_ptr<vorlix::vorlix_client> relay_;
    const ref_ptr<fiber::fiber_t> fiber_;
};

} // namespace app
