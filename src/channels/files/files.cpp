#include "channels/files/files.h"

#include <algorithm>

#include "base/system/user.h"
#include "channels/files/delete_job.h"

namespace app {

using peer::file_notice_t;
using peer::file_request_t;
using op_t = file_request_t::op_t;
using kind_t = peer::transfer_t::kind_t;
using state_t = peer::transfer_t::state_t;

namespace {

constexpr size_t most_transfers = 1000; // that are remembered; also what a hostile end can fill
constexpr size_t most_jobs = 30;        // that a viewer may run here at once
constexpr size_t most_uploads = 100;    // that a host may leave alone

bool has_file_manager(feature_session_t& session) {
    return session.process().settings.read_bool("kl.features.file_manager").value_or(true);
}

// By which other programs know what to do with a transfer.
uint8_t event_of(const peer::transfer_t& transfer) {
    struct events_t {
        uint8_t walking, running, asking, done, failed;
    };
    constexpr events_t copy{1, 3, 5, 2, 4}, remove{6, 8, 9, 7, 7};
    const events_t& events = transfer.kind == kind_t::remove ? remove : copy;
    switch (transfer.state) {
    case state_t::walking:
        return events.walking;
    case state_t::asking:
        return events.asking;
    case state_t::done:
        return events.done;
    case state_t::failed:
        return events.failed;
    default:
        return transfer.is_over() ? events.done : events.running;
    }
}

// Names would mean what lies in a folder that nobody here has opened.
bool is_elsewhere(const file_line_ptr_t& line, const remote_files_t& there) {
    return line && !there.has_folder();
}

array_t<string_t> as_sent(array_t<string_t> names) { // see peer::file_request_t
    for (string_t& name : names)
        name.replace_char('\\', '/');
    return names;
}

array_t<string_t> sorted(array_t<string_t> names) {
    std::ranges::sort(names);
    return names;
}

// The same names can be in two folders, as on the cards of two cameras: their first items tell them apart.
bool are_of_one_folder(const peer::transfer_t& a, const peer::transfer_t& b) {
    return a.first && b.first && a.first->size == b.first->size && a.first->ctime == b.first->ctime &&
           a.first->mtime == b.first->mtime;
}

// What goes first when there are too many: the oldest that is over.
void forget_old(std::map<uint32_t, peer::transfer_t>& transfers) {
    if (transfers.size() <= most_transfers)
        return;
    const auto old =
        std::ranges::find_if(transfers, [](const auto& known) { return known.second.is_over(); });
    transfers.erase(old == transfers.end() ? transfers.begin() : old);
}

} // namespace

files_t::files_t(feature_session_t& session)
    : session_feature_t({permission_id_t::file_manager}), session_(session),
      is_viewer_(session.side() == session_side_t::viewer), lets_upload_(has_file_manager(session)),
      port_(std::make_shared<msg_port_t>(session.strand())), ui_(session.process().ui) {
    if (is_viewer_) {
        here_ = std::make_unique<local_files_t>(session.process().ui);
        there_ = std::make_unique<remote_files_t>(session, next_request_);
        here_memory_.emplace(session.choices(), true);
        there_memory_.emplace(session.choices(), false);
    }
    port_->open();
    ui_.open();
}

files_t::~files_t() {
    ui_.close();
    port_->close();
    if (line_)
        line_->close();
}

std::unique_ptr<session_feature_t> make_host_files(feature_session_t& session) {
    const bool is_offered = has_file_manager(session) && !is_system_user();
    return is_offered ? std::make_unique<files_t>(session) : nullptr;
}

// --- For the windows

void files_t::copy(const file_system_t& from, const array_t<string_t>& names) {
    const bool is_upload = &from == here_.get();
    port_->post([this, is_upload, names, here = here_->folder(), is_opening = there_->is_opening()] {
        const kind_t kind = is_upload ? kind_t::send : kind_t::receive;
        const bool is_moving = is_opening || is_elsewhere(line_, *there_);
        if (!line_ || is_moving || (is_upload && !lets_upload_))
            return refuse(kind,
                          names,
                          is_moving ? io_file_busy
                          : line_   ? io_not_implemented
                                    : io_connection_lost);
        if (!is_upload && fetching_.size() >= most_jobs) // for one more, the host would drop the first
            return refuse(kind, names, io_file_busy);
        if (!is_upload)
            return fetch(next_request_++, here, names);
        if (uploads_.size() == most_uploads)
            uploads_.erase(uploads_.begin());
        file_request_t request(op_t::copy, next_request_++);
        request.names = names;
        uploads_.push_back({request.request, here, names});
        line_->send(std::move(request));
    });
}

void files_t::remove(const file_system_t& in, const array_t<string_t>& names) {
    const bool is_here = &in == here_.get();
    port_->post([this, is_here, names, here = here_->folder(), is_opening = there_->is_opening()] {
        if (is_here)
            return remove_here(here, names);
        const bool is_moving = is_opening || is_elsewhere(line_, *there_);
        if (!line_ || is_moving)
            return refuse(kind_t::remove, names, is_moving ? io_file_busy : io_connection_lost);
        file_request_t request(op_t::remove, next_request_++);
        request.names = names;
        line_->send(std::move(request));
    });
}

void files_t::answer(uint32_t transfer, uint32_t item, file_choice_t choice, bool for_all) {
    port_->post([this, transfer, item, choice, for_all] { answer_job(transfer, item, choice, for_all); });
}

void files_t::cancel(uint32_t transfer) {
    port_->post([this, transfer] { cancel_job(transfer); });
}

bool files_t::is_copying() const {
    return std::ranges::any_of(shown_, [](const auto& known) {
        return !known.second.is_over() && known.second.kind != kind_t::remove;
    });
}

file_call_t files_t::transfers(on_transfer_t tell) {
    const auto call = std::make_shared<on_transfer_t>(std::move(tell));
    std::erase_if(listeners_, [](const auto& listener) { return listener.expired(); });
    listeners_.push_back(call);
    ui_.post([this, weak = std::weak_ptr(call)] {
        for (const auto& [id, transfer] : std::map(shown_)) {
            if (const auto wanted = weak.lock())
                (*wanted)(transfer);
        }
    });
    return call;
}

void files_t::show_news() {
    std::map<uint32_t, transfer_t> news;
    {
        const std::lock_guard guard(mutex_);
        news.swap(news_);
    }
    for (const auto& [id, transfer] : news) {
        shown_[id] = transfer;
        forget_old(shown_);
        for (const auto& listener : std::vector(listeners_)) {
            if (const auto wanted = listener.lock())
                (*wanted)(transfer);
        }
    }
}

// --- The session

void files_t::set_active(bool on) {
    if (on) {
        line_ = std::make_shared<file_line_t>(session_);
        source_.set_line(line_);
        if (!transfers_.empty()) // a new process there counts from 0 again
            first_remote_id_ = std::max(first_remote_id_, transfers_.rbegin()->first + 1);
        if (is_viewer_)
            return there_->set_line(line_);
        server_.emplace(
            session_.strand(), line_, source_, [this](const file_request_t& request, const folder_t& folder) {
                if (jobs_.size() >= most_jobs)
                    refuse(request.op == op_t::copy ? kind_t::receive : kind_t::remove,
                           request.names,
                           io_file_busy);
                else if (request.op == op_t::copy)
                    fetch(request.request, folder, request.names);
                else
                    remove_here(folder, request.names);
            });
        return;
    }
    if (!line_)
        return;
    const bool is_allowed = session_.permission_state(permission_id_t::file_manager).is_allowed();
    const file_line_ptr_t line = std::exchange(line_, nullptr); // the other end sees that itself
    end_all(is_allowed ? io_connection_lost : io_access_denied);
    line->close();
    server_.reset();
    source_.set_line(nullptr);
    if (is_viewer_)
        there_->set_line(nullptr);
}

// The disks may take their time: it is over now.
void files_t::end_all(io_result_t why) {
    for (const auto& [id, job] : std::exchange(jobs_, {}))
        job->stop();
    fetching_.clear();
    uploads_.clear();
    for (const auto& [id, transfer] : std::map(transfers_)) {
        if (!transfer.is_over()) // a host's user can't try again
            end_transfer(transfer, state_t::failed, is_viewer_ ? why : io_unknown_error);
    }
}

void files_t::on_line_changed() {
    line_->wake();
}

void files_t::on_stage(stage_t stage, result_t /*reason*/) {
    if (stage != stage_t::ended || !is_viewer_)
        return;
    end_all(io_connection_lost);
    there_->end_session();
}

std::vector<record_handler_t> files_t::peer_handlers() {
    return {record_handler<file_request_t>(this, &files_t::on_request),
            record_handler<file_notice_t>(this, &files_t::on_notice)};
}

void files_t::on_request(const ref_ptr<file_request_t>& request) {
    session_.note_activity();
    if (request->op == op_t::walked || request->op == op_t::block) {
        const auto job = fetching_.find(request->request);
        if (job != fetching_.end())
            return job->second->take(request);
    }
    // Both computers count their requests from the same number: only `op` tells a question from an answer.
    const bool is_asked =
        request->op == op_t::walk || request->op == op_t::read || request->op == op_t::cancel;
    if (!is_viewer_)
        server_->take(request);
    else if (is_asked || !there_->take(*request))
        serve_upload(*request);
}

// The host gets what he has been offered, and nothing else of this disk.
void files_t::serve_upload(const file_request_t& request) {
    if (request.op == op_t::read)
        return source_.read(request);
    if (request.op == op_t::cancel)
        return void(source_.cancel(request.request));
    if (request.op != op_t::walk)
        return log_write_l5(log_, "the host asks for %u", static_cast<uint32_t>(request.op));
    // Other programs have numbers of their own. With them it is the newest: an older one was refused there.
    auto upload = uploads_.end();
    for (auto known = uploads_.begin(); known != uploads_.end(); ++known) {
        if (as_sent(known->names) != request.names)
            continue;
        upload = known;
        if (known->request == request.request)
            break;
    }
    if (upload == uploads_.end()) {
        log_write_l4(log_, "the host asks for files that he isn't offered");
        return void(line_->send(file_request_t(op_t::walked, request.request, io_access_denied)));
    }
    source_.walk(upload->folder, upload->names, request.request);
    uploads_.erase(upload);
}

void files_t::on_notice(const ref_ptr<file_notice_t>& notice) {
    using notice_op_t = file_notice_t::op_t;
    session_.note_activity();
    switch (notice->op) {
    case notice_op_t::takes_parts:
        return line_->set_takes_parts();
    case notice_op_t::transfer: {
        transfer_t transfer = notice->transfer;
        if (transfer.id >= UINT32_MAX - first_remote_id_)
            return;
        transfer.id += first_remote_id_;
        transfer.cut_paths();
        if (transfer.state == state_t::done && transfer.failed_items != 0)
            transfer.state = state_t::failed; // other programs only say that it is over
        return change(transfer);
    }
    case notice_op_t::changed:
        return is_viewer_ ? there_->take(*notice) : void();
    default:
        break;
    }
    if (is_viewer_)
        return log_write_l5(log_, "the host says %u", static_cast<uint32_t>(notice->op));
    switch (notice->op) {
    case notice_op_t::watch:
    case notice_op_t::unwatch:
        return server_->watch(notice->op == notice_op_t::watch);
    case notice_op_t::answer:
        return answer_job(notice->id, notice->item, file_choice_t{notice->choice}, notice->for_all);
    case notice_op_t::decide:
        return answer_job(
            notice->id, peer::file_info_t::no_id, file_choice_t{notice->choice}, notice->for_all);
    case notice_op_t::cancel:
        return cancel_job(notice->id);
    default:
        log_write_l5(log_, "the viewer says %u", static_cast<uint32_t>(notice->op));
    }
}

// --- Transfers

void files_t::fetch(uint32_t request, const folder_t& to, const array_t<string_t>& names) {
    const uint32_t id = next_job_++;
    const auto job = std::make_shared<fetch_job_t>(
        id,
        fetch_job_t::order_t{.line = line_, .request = request, .to = to, .names = sorted(names)},
        reporter());
    if (!job->has_memory(names))
        return refuse(kind_t::receive, names, io_file_busy);
    fetching_[request] = job;
    // Now, and not once the disk here has answered: the other computer may be in another folder by then.
    file_request_t walk(op_t::walk, request);
    walk.names = names;
    line_->send(std::move(walk));
    start(id, kind_t::receive, job);
}

void files_t::remove_here(const folder_t& in, const array_t<string_t>& names) {
    const uint32_t id = next_job_++;
    const auto job = std::make_shared<delete_job_t>(id, in, names, reporter());
    if (!job->has_memory(names))
        return refuse(kind_t::remove, names, io_file_busy);
    start(id, kind_t::remove, job);
}

void files_t::refuse(kind_t kind, const array_t<string_t>& names, io_result_t why) {
    transfer_t refused;
    refused.id = next_job_++;
    refused.kind = kind;
    refused.state = state_t::failed;
    refused.error = why;
    if (!names.is_empty())
        refused.first.emplace().path = names.first(); // nothing more is known of them
    if (names.count() > 1)
        refused.last.emplace().path = names.last();
    change(refused);
}

file_job_t::on_change_t files_t::reporter() {
    return [this, port = port_](const transfer_t& transfer) {
        port->post([this, transfer] { on_job(transfer); });
    };
}

void files_t::start(uint32_t id, kind_t kind, std::shared_ptr<file_job_t> job) {
    // Known at once: if the line is lost before the job has said a word, that has failed, too.
    transfer_t begun;
    begun.id = id;
    begun.kind = kind;
    begun.state = state_t::walking;
    jobs_[id] = job;
    change(begun);
    job->start();
}

void files_t::on_job(const transfer_t& transfer) {
    const auto job = jobs_.find(transfer.id);
    if (job == jobs_.end())
        return; // it is over for everybody, but not for a slow disk
    session_.note_activity();
    if (transfer.is_over()) {
        std::erase_if(fetching_, [&](const auto& known) { return known.second == job->second; });
        jobs_.erase(job);
    }
    change(transfer);
}

void files_t::end_transfer(transfer_t transfer, state_t state, io_result_t error) {
    transfer.state = state;
    transfer.error = error;
    transfer.question.reset();
    transfer.target.reset();
    change(transfer);
}

void files_t::change(const transfer_t& transfer) {
    transfers_[transfer.id] = transfer;
    forget_old(transfers_);
    bool is_first = false;
    {
        const std::lock_guard guard(mutex_);
        is_first = news_.empty();
        news_[transfer.id] = transfer;
        forget_old(news_);
    }
    if (is_first)
        ui_.post({this, &files_t::show_news});
    const bool concerns_other = !is_viewer_ || transfer.kind != kind_t::remove;
    if (transfer.id >= first_remote_id_ || !concerns_other || !line_)
        return;
    file_notice_t notice(file_notice_t::op_t::transfer);
    notice.event = event_of(transfer);
    notice.transfer = transfer;
    if (is_viewer_)
        notice.transfer.target.reset(); // where that lies is no business of the host's
    line_->send(std::move(notice));
}

void files_t::answer_job(uint32_t id, uint32_t item, file_choice_t choice, bool for_all) {
    const auto known = transfers_.find(id);
    if (known == transfers_.end())
        return log_write_l5(log_, "no transfer %u asks anything", id);
    if (id >= first_remote_id_) {
        const bool is_deletion = known->second.kind == kind_t::remove;
        file_notice_t notice(is_deletion ? file_notice_t::op_t::decide : file_notice_t::op_t::answer,
                             id - first_remote_id_);
        notice.item = item;
        notice.choice = static_cast<uint32_t>(choice);
        notice.for_all = for_all;
        return line_ ? void(line_->send(std::move(notice))) : void();
    }
    const auto job = jobs_.find(id);
    if (job == jobs_.end())
        return;
    job->second->answer(item, choice, for_all);

    // Whoever has begun the same copy twice is asked only once.
    const auto* const fetch = dynamic_cast<const fetch_job_t*>(job->second.get());
    if (!fetch || choice != file_choice_t::go_on)
        return;
    std::vector<uint32_t> same;
    for (const auto& [request, other] : fetching_) {
        const auto its = transfers_.find(other->id());
        if (other != job->second && other->order().to.path == fetch->order().to.path &&
            other->order().names == fetch->order().names && its != transfers_.end() &&
            are_of_one_folder(its->second, known->second))
            same.push_back(other->id());
    }
    for (const uint32_t other : same)
        cancel_job(other);
}

void files_t::cancel_job(uint32_t id) {
    if (id >= first_remote_id_)
        return line_ ? void(line_->send(file_notice_t(file_notice_t::op_t::cancel, id - first_remote_id_)))
                     : void();
    const auto job = jobs_.find(id);
    if (job == jobs_.end())
        return;
    job->second->cancel();
    std::erase_if(fetching_, [&](const auto& known) { return known.second == job->second; });
    jobs_.erase(job);
    if (const auto known = transfers_.find(id); known != transfers_.end())
        end_transfer(known->second, state_t::cancelled, io_ok);
}

} // namespace app
