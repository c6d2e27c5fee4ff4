#include "channels/files/file_line.h"

#include "base/system/clocks.h"

namespace app {

namespace {

constexpr size_t most_in_part = 1000;     // some 60 KB
constexpr uint64_t part_pause_ms = 200;   // who waits for a slow disk sees what has been found
constexpr size_t longest_list = 60 << 20; // a record of 64 MB would end the session
constexpr size_t info_size = 40;          // without its path

} // namespace

bool file_line_t::send(peer::file_request_t&& record) {
    const std::lock_guard guard(mutex_);
    if (!send_locked(record))
        return false;
    if (!std::exchange(has_asked_, true)) {
        peer::file_notice_t notice(peer::file_notice_t::op_t::takes_parts);
        send_locked(notice);
    }
    return true;
}

bool file_line_t::send(peer::file_notice_t&& record) {
    const std::lock_guard guard(mutex_);
    return send_locked(record);
}

bool file_line_t::send_when_room(peer::file_request_t&& record, const callable_t<bool()>& is_wanted) {
    std::unique_lock lock(mutex_);
    has_news_.wait(lock, [&] { return !session_ || !is_wanted() || session_->has_room(record.channel()); });
    return is_wanted() && send_locked(record);
}

bool file_line_t::send_unnumbered(const peer::record_t& record) {
    const std::lock_guard guard(mutex_);
    if (session_)
        session_->send(record);
    return session_ != nullptr;
}

bool file_line_t::send_unnumbered_when_room(const peer::record_t& record) {
    {
        std::unique_lock lock(mutex_);
        has_news_.wait(lock, [&] { return !session_ || session_->has_room(record.channel()); });
    }
    return send_unnumbered(record);
}

bool file_line_t::has_room(uint32_t channel) const {
    const std::lock_guard guard(mutex_);
    return session_ && session_->has_room(channel);
}

void file_line_t::wake() {
    const std::lock_guard guard(mutex_); // or who has just looked, and begins to wait, would miss it
    has_news_.notify_all();
}

void file_line_t::close() {
    {
        const std::lock_guard guard(mutex_);
        session_ = nullptr;
    }
    wake();
}

bool file_line_t::is_open() const {
    const std::lock_guard guard(mutex_);
    return session_ != nullptr;
}

void file_line_t::set_takes_parts() {
    const std::lock_guard guard(mutex_);
    takes_parts_ = true;
}

bool file_line_t::takes_parts() const {
    const std::lock_guard guard(mutex_);
    return takes_parts_;
}

bool list_answer_t::add(peer::file_info_t info, const callable_t<bool()>& is_wanted) {
    size_ += info_size + info.path.length();
    is_too_long_ |= size_ > longest_list ||
                    (infos_.size() >= most_in_part && !memory_.take(sizeof(info) + info.path.length()));
    if (is_too_long_)
        infos_.clear();
    else
        infos_.push_back(std::move(info));
    const uint64_t now = monotonic_ms();
    last_ms_ = last_ms_ ? last_ms_ : now;
    if (infos_.size() < most_in_part && now - last_ms_ < part_pause_ms)
        return is_wanted();
    last_ms_ = now;
    if (!line_->takes_parts())
        return is_wanted();
    peer::file_request_t answer(op_, request_, io_async_operation);
    answer.infos = std::exchange(infos_, {});
    size_ = 0;
    return line_->send_when_room(std::move(answer), is_wanted);
}

void list_answer_t::finish(io_result_t result, const callable_t<bool()>& is_wanted) {
    peer::file_request_t answer(op_, request_, is_too_long_ ? io_internal_error : result);
    answer.infos = std::move(infos_);
    line_->send_when_room(std::move(answer), is_wanted);
}

} // namespace app
