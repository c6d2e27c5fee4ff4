#include "channels/files/remote_files.h"

#include <algorithm>

namespace app {

using peer::file_notice_t;
using peer::file_request_t;

namespace {

constexpr size_t most_listed = 1 << 20;  // some 500 MB of rows: the host decides how many he tells
constexpr uint32_t longest_path = 32767; // of any system

// What a record costs the window, in names: whether it has those that are said to have gone isn't known here.
size_t count_names(std::initializer_list<const peer::file_infos_t*> lists) {
    constexpr size_t longest = 256; // of those that cost no more than others
    size_t count = 1;
    for (const peer::file_infos_t* const infos : lists) {
        for (const peer::file_info_t& info : *infos)
            count += 1 + info.path.length() / longest;
    }
    return count;
}

} // namespace

remote_files_t::remote_files_t(feature_session_t& session, std::atomic<uint32_t>& next_request)
    : next_request_(next_request), ui_(std::make_shared<msg_port_t>(session.process().ui)),
      port_(session.strand()) {
    ui_->open();
    port_.open();
}

remote_files_t::~remote_files_t() {
    ui_->close();
    port_.close();
}

// --- The windows' calls

file_call_t remote_files_t::open(const string_t& path, on_folder_t then) {
    const auto request = make_ref<file_request_t>(op_t::open);
    request->path = path;
    return open_with(request, std::move(then));
}

file_call_t remote_files_t::open_place(file_place_t place, on_folder_t then) {
    const auto request = make_ref<file_request_t>(op_t::open_place);
    request->place = static_cast<uint32_t>(place);
    return open_with(request, std::move(then));
}

file_call_t remote_files_t::open_with(const request_ptr_t& request, on_folder_t then) {
    const auto call = std::make_shared<on_folder_t>(std::move(then));
    is_opening_ = true;
    ask(request, [this, number = ++opened_, weak = std::weak_ptr(call)](const file_request_t& answer) {
        const bool is_endless = answer.path.length() > longest_path;
        const auto result = is_endless ? io_filename_too_long : static_cast<io_result_t>(answer.result);
        if (result == io_ok)
            listing_.reset(); // that of the folder before
        ui_->post([this, number, weak, result, path = is_endless ? string_t() : answer.path] {
            on_opened(number, weak, result, path);
        });
    });
    return call;
}

void remote_files_t::on_opened(uint32_t number, const std::weak_ptr<on_folder_t>& then, io_result_t result,
                               const string_t& path) {
    const auto wanted = then.lock();
    if (number == opened_ && !wanted && result == io_ok && path != folder_ && !folder_.is_empty()) {
        const auto back = make_ref<file_request_t>(op_t::open); // the window still shows the old one
        back->path = folder_;
        return ask(back, [this, number](const file_request_t& answer) {
            ui_->post([this, number, at = answer.path] {
                is_opening_ = is_opening_ && (number != opened_ || at != folder_);
            });
        });
    }
    if (number == opened_) {
        is_opening_ = false;
        if (result == io_ok || !path.is_empty()) // the drives of other systems lie in one without a path
            folder_ = path;
    }
    if (wanted)
        (*wanted)(number == opened_ ? result : io_file_busy, folder_);
}

file_call_t remote_files_t::list(const string_t& pattern, on_news_t tell) {
    const auto call = std::make_shared<on_news_t>(std::move(tell));
    const listing_t listing{{ui_, call}, name_filter_t(pattern)};
    ask(make_ref<file_request_t>(op_t::list),
        [this, listing, is_first = std::make_shared<bool>(true)](const file_request_t& answer) {
            if (std::exchange(*is_first, false)) {
                listed_ = 0;
                if (line_) {
                    listing_ = listing;
                    listing_->request = answer.request;
                    line_->send(file_notice_t(file_notice_t::op_t::watch));
                }
            }
            if (listed_ > most_listed)
                return;
            folder_news_t news;
            news.result = static_cast<io_result_t>(answer.result);
            listed_ += count_names({&answer.infos});
            if (listed_ > most_listed)
                return listing.answer(folder_news_t{.result = io_internal_error});
            std::ranges::copy_if(answer.infos, std::back_inserter(news.added), [&](const auto& info) {
                return listing.filter.takes(info);
            });
            listing.answer(news);
        });
    return call;
}

file_call_t remote_files_t::make_folder(const string_t& name, on_result_t then) {
    const auto request = make_ref<file_request_t>(op_t::make_folder);
    request->path = name;
    return ask_result(request, std::move(then));
}

file_call_t remote_files_t::rename(const string_t& old_name, const string_t& new_name, on_result_t then) {
    const auto request = make_ref<file_request_t>(op_t::rename);
    request->path = old_name;
    request->new_name = new_name;
    return ask_result(request, std::move(then));
}

file_call_t remote_files_t::ask_result(const request_ptr_t& request, on_result_t then) {
    const auto call = std::make_shared<on_result_t>(std::move(then));
    const file_answer_t<io_result_t> answer(ui_, call);
    const bool is_allowed =
        is_plain_name(request->path) && (request->op != op_t::rename || is_plain_name(request->new_name));
    if (!is_allowed)
        answer(io_invalid_parameter);
    else if (is_opening_)
        answer(io_file_busy);
    else
        ask(request, [answer](const file_request_t& its) { answer(static_cast<io_result_t>(its.result)); });
    return call;
}

file_call_t remote_files_t::measure(const array_t<string_t>& names, on_sum_t tell) {
    const auto call = std::make_shared<on_sum_t>(std::move(tell));
    const file_answer_t<const files_sum_t&> answer(ui_, call);
    if (is_opening_) {
        answer(files_sum_t{.result = io_file_busy});
        return call;
    }
    const auto request = make_ref<file_request_t>(op_t::walk);
    request->names = names;
    ask(request, [this, answer, sum = std::make_shared<files_sum_t>()](const file_request_t& part) {
        for (const peer::file_info_t& info : part.infos) {
            ++(info.is_folder() ? sum->folders : sum->files);
            sum->bytes += info.is_folder() ? 0 : info.size; // other programs tell one for folders, too
        }
        sum->result = static_cast<io_result_t>(part.result);
        answer(*sum);
        if (line_ && (sum->result != io_async_operation || !answer.is_wanted()))
            line_->send(file_request_t(op_t::cancel, part.request)); // nobody will read these files
    });
    return call;
}

void remote_files_t::ask(const request_ptr_t& request, take_t take) {
    request->request = next_request_++;
    port_.post([this, asked = asked_t{request, std::move(take)}] { send(asked); });
}

// --- On the strand

void remote_files_t::send(const asked_t& asked) {
    const bool waits = asked.request->op == op_t::open || asked.request->op == op_t::open_place;
    if (line_ && (waits || has_folder_) && line_->send(std::move(*asked.request)))
        asked_[asked.request->request] = asked;
    else if (waits && !has_ended_)
        waiting_.push_back(asked);
    else
        fail(asked);
}

void remote_files_t::fail(const asked_t& asked) {
    file_request_t answer(asked.request->op, asked.request->request, io_unknown_error);
    asked.take(answer);
}

void remote_files_t::set_line(file_line_ptr_t line) {
    line_ = std::move(line);
    has_folder_ = false; // a new process there begins in the home folder
    for (const auto& [number, asked] : std::exchange(asked_, {}))
        fail(asked);
    if (const auto listing = std::exchange(listing_, {}))
        listing->answer(folder_news_t{.result = io_unknown_error});
    if (!line_)
        return;
    has_ended_ = false;
    for (const asked_t& asked : std::exchange(waiting_, {}))
        send(asked);
}

void remote_files_t::end_session() {
    has_ended_ = true;
    for (const asked_t& asked : std::exchange(waiting_, {}))
        fail(asked);
}

bool remote_files_t::take(const file_request_t& answer) {
    const auto found = asked_.find(answer.request);
    if (found == asked_.end()) {
        const bool is_end = listing_ && answer.request == listing_->request; // the open folder has gone
        if (is_end)
            std::exchange(listing_, {})
                ->answer(folder_news_t{.result = static_cast<io_result_t>(answer.result)});
        return is_end;
    }
    has_folder_ |= answer.op == op_t::opened && answer.result == io_ok;
    const bool is_last = answer.result != io_async_operation;
    const take_t take = found->second.take;
    if (is_last)
        asked_.erase(found);
    take(answer);
    return true;
}

void remote_files_t::take(const file_notice_t& news) {
    if (!listing_ || listed_ > most_listed)
        return;
    listed_ += count_names({&news.added, &news.removed, &news.changed});
    if (listed_ > most_listed)
        return listing_->answer(folder_news_t{.result = io_internal_error});
    if (!listing_->answer.is_wanted()) {
        listing_.reset();
        line_->send(file_notice_t(file_notice_t::op_t::unwatch));
        return;
    }
    folder_news_t told;
    const auto add = [&](const peer::file_infos_t& from, peer::file_infos_t& to) {
        std::ranges::copy_if(
            from, std::back_inserter(to), [&](const auto& info) { return listing_->filter.takes(info); });
    };
    add(news.added, told.added);
    add(news.removed, told.removed);
    add(news.changed, told.changed);
    listing_->answer(told);
}

} // namespace app
