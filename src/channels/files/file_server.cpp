#include "channels/files/file_server.h"

#include <climits>

#include "channels/files/folder_reader.h"

namespace app {

using peer::file_notice_t;
using peer::file_request_t;

namespace {

constexpr size_t most_waiting = 1000; // of what a viewer may ask without waiting for answers

void add_all(const peer::file_infos_t& from, peer::file_infos_t& to) {
    to.insert(to.end(), from.begin(), from.end());
}

} // namespace

// First the answer to `list`, then changes. They are kept until the viewer watches: he says so after the
// list.
struct file_server_t::listing_t {
    listing_t(const file_line_ptr_t& its_line, uint32_t its_request)
        : line(its_line), request(its_request), answer(its_line, op_t::listed, its_request) {}

    bool tell(const folder_news_t& news) { // on a thread that may wait
        if (!is_listed) {
            for (const peer::file_info_t& info : news.added) {
                if (!answer.add(info, is_wanted))
                    return false;
            }
            if (news.result == io_async_operation)
                return true;
            answer.finish(news.result, is_wanted);
            is_listed = true;
            return !is_over;
        }
        const std::lock_guard guard(mutex);
        if (is_held_full)
            return true;
        add_all(news.added, held.added);
        add_all(news.removed, held.removed);
        add_all(news.changed, held.changed);
        if (is_watched)
            tell_held();
        is_held_full = held.added.size() + held.removed.size() + held.changed.size() > most_held;
        if (news.result != io_ok) // the folder itself has gone
            line->send(peer::file_request_t(op_t::listed, request, news.result));
        return !is_over;
    }
    void watch(bool on) {
        const std::lock_guard guard(mutex);
        is_watched = on;
        if (on)
            tell_held();
    }
    void tell_held() {
        if (held.added.empty() && held.removed.empty() && held.changed.empty())
            return;
        file_notice_t told(file_notice_t::op_t::changed);
        told.added.swap(held.added);
        told.removed.swap(held.removed);
        told.changed.swap(held.changed);
        line->send(std::move(told));
    }
    void end() {
        is_over = true;
        line->wake();
    }

    static constexpr size_t most_held = 100'000;

    const file_line_ptr_t line;
    const uint32_t request;
    list_answer_t answer;
    std::atomic<bool> is_over = false;
    const callable_t<bool()> is_wanted = [this] { return !is_over; };
    std::atomic<bool> is_listed = false;
    std::mutex mutex; // guards what follows
    bool is_watched = false;
    bool is_held_full = false; // nobody has watched for long
    folder_news_t held;
    file_call_t reading; // only for the strand
};

file_server_t::file_server_t(strand_t& strand, file_line_ptr_t line, file_source_t& source,
                             on_transfer_t on_transfer)
    : line_(std::move(line)), source_(source), on_transfer_(std::move(on_transfer)), files_(strand) {}

file_server_t::~file_server_t() {
    if (listing_)
        listing_->end();
}

void file_server_t::take(const request_ptr_t& request) {
    if (request->path.length() >= PATH_MAX || request->new_name.length() >= PATH_MAX) { // no disk has those
        if (request->op == op_t::open)
            answer(op_t::opened, request->request, io_filename_too_long, files_.folder().path);
        return log_write_l5(log_, "a path is too long");
    }
    switch (request->op) {
    case op_t::open:
    case op_t::open_place:
        return open(request);
    case op_t::read:
        return source_.read(*request);
    case op_t::cancel:
        if (!is_opening_ || request->request != opening_) // others wait for the folder
            calls_.erase(request->request);
        source_.cancel(request->request);
        return;
    default:
        if (!is_opening_)
            return serve(request);
        waiting_.emplace_back(request);
        if (waiting_.size() <= most_waiting && waiting_.back().memory.take(request->names))
            return;
        waiting_.pop_back();
        log_write_l5(log_, "too many requests: %u is dropped", request->request);
    }
}

void file_server_t::open(const request_ptr_t& request) {
    constexpr uint32_t places[] = {0, 1, 2, 3, 1, 1}; // by their numbers between computers
    if (request->op == op_t::open_place && request->place >= std::size(places))
        return; // never answered
    is_opening_ = true;
    opening_ = request->request;
    const auto then = [this, number = request->request](io_result_t result, const string_t& folder) {
        const file_call_t call = std::move(calls_[number]); // this one: it goes last
        calls_.erase(number);
        answer(op_t::opened, number, result, folder);
        if (number != opening_)
            return;
        is_opening_ = false;
        if (result == io_ok && listing_) {
            listing_->end();
            listing_ = nullptr;
        }
        while (!waiting_.empty() && !is_opening_) {
            const request_ptr_t next = waiting_.front().request;
            waiting_.pop_front();
            serve(next);
        }
    };
    calls_[request->request] =
        request->op == op_t::open
            ? files_.open(request->path, then)
            : files_.open_place(file_place_t{static_cast<uint8_t>(places[request->place])}, then);
}

void file_server_t::serve(const request_ptr_t& request) {
    const uint32_t number = request->request;
    const auto tell = [this, number](op_t op) {
        return [this, number, op](io_result_t result) {
            answer(op, number, result);
            const file_call_t call = std::move(calls_[number]);
            calls_.erase(number);
        };
    };
    switch (request->op) {
    case op_t::list:
        return list(number);
    case op_t::where:
        return answer(op_t::is_at, number, io_ok, files_.folder().path);
    case op_t::walk:
        return source_.walk(files_.folder(), request->names, number);
    case op_t::make_folder:
        calls_[number] = files_.make_folder(request->path, tell(op_t::folder_made));
        return;
    case op_t::rename:
        calls_[number] = files_.rename(request->path, request->new_name, tell(op_t::renamed));
        return;
    case op_t::copy:
    case op_t::remove:
        return on_transfer_(*request, files_.folder());
    default:
        log_write_l5(log_, "knows no request %u", static_cast<uint32_t>(request->op));
    }
}

void file_server_t::list(uint32_t request) {
    if (listing_) {
        if (!listing_->is_listed)
            log_write_l6(log_, "a list is asked for before the last one has come");
        listing_->end();
    }
    listing_ = std::make_shared<listing_t>(line_, request);
    listing_->reading =
        read_folder(files_.folder(), {}, [listing = std::weak_ptr(listing_)](const folder_news_t& news) {
            const auto wanted = listing.lock();
            return wanted && wanted->tell(news);
        });
    if (!listing_->reading)
        answer(op_t::listed, request, io_file_busy);
}

void file_server_t::watch(bool on) {
    if (listing_)
        listing_->watch(on);
}

void file_server_t::answer(op_t op, uint32_t request, io_result_t result, const string_t& path) {
    file_request_t record(op, request, result);
    record.path = path;
    line_->send(std::move(record));
}

} // namespace app
