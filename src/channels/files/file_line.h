#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>

#include "channels/files/name_memory.h"
#include "channels/files/records.h"
#include "feature/session_feature.h"

namespace app {

// The way to the other computer for threads that wait for disks, and so may outlive the session.
class file_line_t {
public:
    explicit file_line_t(feature_session_t& session) : session_(&session) {}

    // False when it is closed.
    bool send(peer::file_request_t&& record);
    bool send(peer::file_notice_t&& record);
    // Waits for room first. False also when the caller's work isn't wanted any more: then wake() follows.
    bool send_when_room(peer::file_request_t&& record, const callable_t<bool()>& is_wanted);
    // Those that aren't of the file manager.
    bool send_unnumbered(const peer::record_t& record);
    bool send_unnumbered_when_room(const peer::record_t& record);
    bool has_room(uint32_t channel) const; // false when it is closed, too
    void wake();                           // the line has changed

    void close(); // nothing is sent any more when it returns, and nobody waits
    bool is_open() const;

    // The other end takes long lists in parts.
    void set_takes_parts();
    bool takes_parts() const;

private:
    template <class Record>
    bool send_locked(Record& record) {
        if (!session_)
            return false;
        record.sequence = sequence_++;
        session_->send(record);
        return true;
    }

    mutable std::mutex mutex_; // guards what follows
    std::condition_variable has_news_;
    feature_session_t* session_; // null once closed
    uint8_t sequence_ = 0;
    bool has_asked_ = false;
    bool takes_parts_ = false;
};
using file_line_ptr_t = std::shared_ptr<file_line_t>;

// Answers with a list. A long one goes in parts, to those who take them.
class list_answer_t {
public:
    using op_t = peer::file_request_t::op_t;

    list_answer_t(file_line_ptr_t line, op_t op, uint32_t request)
        : line_(std::move(line)), op_(op), request_(request) {}

    bool add(peer::file_info_t info, const callable_t<bool()>& is_wanted); // false when nobody wants more
    void finish(io_result_t result, const callable_t<bool()>& is_wanted);

private:
    const file_line_ptr_t line_;
    const op_t op_;
    const uint32_t request_;
    peer::file_infos_t infos_;
    name_memory_t memory_; // of those that don't go in parts
    size_t size_ = 0;      // on the wire, about
    uint64_t last_ms_ = 0;
    bool is_too_long_ = false;
};

} // namespace app
