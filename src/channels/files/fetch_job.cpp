#include "channels/files/fetch_job.h"

#include <algorithm>

#include "base/bytes/reader.h"
#include "base/bytes/writer.h"
#include "base/crypto/digest.h"
#include "base/files/paths.h"

namespace app {

using peer::file_info_t;
using peer::file_request_t;
using op_t = file_request_t::op_t;

namespace {

constexpr uint32_t rewind_size = 1 << 20; // the longest block
constexpr uint64_t request_cost = 512; // beside the content: or thousands of empty files would be asked for
constexpr uint64_t least_ahead = 256 << 10;
constexpr uint64_t most_ahead = 8 << 20;
constexpr uint32_t most_tries = 3; // of a file that is being written
// An earlier copy still has its files until its host notices that the line has broken, after half a minute.
constexpr uint32_t longest_wait_ms = 40'000; // in the whole job
// Files grow while they are copied, as logs do. One without end would fill the disk.
constexpr uint64_t most_grown = 16 << 20; // beside as much again as was told

} // namespace

// --- What is to come

found_files_t::found_files_t(const peer::file_infos_t& infos) {
    byte_fifo_t all;
    byte_writer_be_t writer(all);
    for (const file_info_t& info : infos) {
        record_write(writer, info);
        if (!info.is_folder() && !info.is_file() && !(info.kind & file_info_t::link))
            continue; // devices and sockets can't be copied
        ++(info.is_folder() ? folders : files);
        bytes += info.is_folder() ? 0 : info.size; // other programs tell one for folders, too
        (first ? last : first) = info;
    }
    packed = blob_t(all.unread());
}

const file_info_t* info_queue_t::front() {
    while (!front_ && !parts_.empty()) {
        const blob_t& packed = parts_.front()->packed;
        if (position_ == packed.size()) { // a part can be empty: the last one of a thousand files is
            parts_.pop_front();
            position_ = 0;
            continue;
        }
        byte_reader_be_t reader(packed);
        reader.set_position(position_);
        record_io_t io(reader);
        front_.emplace().fields(io);
        position_ = reader.position();
    }
    return front_ ? &*front_ : nullptr;
}

void ask_ahead_t::note(uint64_t bytes, uint64_t now_ms) {
    const uint64_t second = now_ms / 1000;
    if (second != second_) {
        last_ = second == second_ + 1 ? now_ : 0;
        now_ = 0;
        second_ = second;
    }
    now_ += bytes;
}

uint64_t ask_ahead_t::limit() const {
    return std::clamp(std::max(now_, last_), least_ahead, most_ahead);
}

// --- The job

uint64_t fetch_job_t::cost_of(const file_info_t& info) {
    return std::min<uint64_t>(info.size, block_of(info)) + request_cost;
}

fetch_job_t::fetch_job_t(uint32_t id, order_t order, on_change_t on_change)
    : file_job_t(id, peer::transfer_t::kind_t::receive, std::move(on_change)), order_(std::move(order)) {
    transfer_.destination = order_.to.path;
}

void fetch_job_t::begin() {
    set_state(state_t::walking);
    fd_handle_t folder;
    if (const io_result_t result = open_folder(order_.to, folder); result != io_ok)
        return finish(result);
    files_.emplace(std::move(folder));
}

void fetch_job_t::take(const ref_ptr<file_request_t>& answer) {
    if (answer->op == op_t::walked) {
        const auto found = std::make_shared<found_files_t>(answer->infos);
        if (!found->memory.take(found->packed.size()))
            return stop();
        post([this, found, result = static_cast<io_result_t>(answer->result)](file_job_t&) {
            on_found(found, result);
        });
    } else if (awaited_ == 0 || answer->data.size() > large_block) {
        log_write_l5(log_, "a block that nobody wants");
    } else {
        --awaited_;
        post([this, answer](file_job_t&) { on_block(*answer); });
    }
}

void fetch_job_t::clean_up(bool is_cancelled) {
    for (auto& [id, file] : coming_) {
        if (is_cancelled || fatal_ != io_ok) // a full disk needs the room
            file.file.discard();
    }
    coming_.clear();
    if (files_)
        files_->finish();
    order_.line->send(file_request_t(op_t::cancel, order_.request)); // what it has found can be forgotten
}

void fetch_job_t::on_found(const info_queue_t::part_t& part, io_result_t result) {
    const found_files_t& found = *part;
    if (is_walked_ || !files_ || !is_wanted())
        return;
    transfer_.files += found.files;
    transfer_.folders += found.folders;
    transfer_.total_bytes += found.bytes;
    if (found.first)
        (transfer_.first ? transfer_.last : transfer_.first) = found.first;
    if (found.last)
        transfer_.last = found.last;
    found_.push(part);
    if (result != io_async_operation) {
        is_walked_ = true;
        walk_result_ =
            result == io_ok && transfer_.files + transfer_.folders == 0 ? io_file_not_found : result;
    }
    if (transfer_.state == state_t::walking && found.first)
        set_state(state_t::running);
    proceed();
}

void fetch_job_t::proceed() {
    while (transfer_.state != state_t::asking && ahead_ < speed_.limit() && is_wanted() && fatal_ == io_ok) {
        if (asking_.empty()) {
            if (!begin_next())
                break;
            continue;
        }
        const auto file = coming_.find(asking_.front());
        if (file == coming_.end() || file->second.state != coming_t::comes || is_asked(file->second))
            asking_.pop_front();
        else
            ask_for(file->second);
    }
    if (fatal_ != io_ok)
        return finish(fatal_);
    report_progress();
    if (transfer_.state != state_t::asking && is_walked_ && coming_.empty() && !found_.front())
        finish(walk_result_);
}

bool fetch_job_t::begin_next() {
    const file_info_t* const info = found_.front();
    if (!info)
        return false;
    const bool is_skipped = !skipped_.empty() && info->path.starts_with(skipped_);
    bool goes_on = true;
    if (is_skipped && is_skipped_done_)
        skip(*info);
    else if (is_skipped || info->kind & file_info_t::link || !is_chosen(*info))
        ++transfer_.failed_items;
    else if (info->is_folder())
        goes_on = begin_folder(*info);
    else if (info->is_file())
        goes_on = begin_file(*info);
    if (goes_on) {
        found_.pop();
        answer_.reset(); // what it was asked about may have gone meanwhile: it isn't for another one
    }
    return goes_on;
}

// The other computer could put any file beside those that are wanted, as one that is run at the next login.
// What lies deeper needs a folder that was chosen.
bool fetch_job_t::is_chosen(const file_info_t& info) const {
    return info.path.find("/") != string_t::not_found || std::ranges::binary_search(order_.names, info.path);
}

void fetch_job_t::skip(const file_info_t& info) {
    ++transfer_.done_items;
    transfer_.done_bytes += info.is_folder() ? 0 : info.size;
}

// A disk that is full or write-protected ends the job; else only this item fails, with all that is in it.
bool fetch_job_t::has_begun(const file_info_t& info, io_result_t result) {
    if (result == io_ok)
        return true;
    log_write_l5(log_, "\"%S\": %s", info.path, io_result_name(result));
    ++transfer_.failed_items;
    if (info.is_folder()) {
        skipped_ = info.path.view();
        skipped_ += '/';
        is_skipped_done_ = false;
    }
    if (result == io_access_denied || result == io_disk_full || result == io_unknown_error)
        fatal_ = result;
    return false;
}

bool fetch_job_t::begin_folder(const file_info_t& info) {
    io_result_t result = files_->make_folder(info);
    if (result == io_already_exists) {
        const auto choice = folder_choice_ ? folder_choice_ : answer_;
        file_info_t there;
        if (!choice && files_->find(info.path, there) == io_ok) {
            ask_about(info, there);
            return false;
        }
        if (choice == file_choice_t::skip) {
            skip(info);
            skipped_ = info.path.view();
            skipped_ += '/';
            is_skipped_done_ = true;
            return true;
        }
        result = files_->enter_folder(info);
    }
    if (has_begun(info, result))
        ++transfer_.done_items;
    return true;
}

bool fetch_job_t::begin_file(const file_info_t& info) {
    file_info_t there;
    const io_result_t found = files_->find(info.path, there);
    bool replaces = false;
    if (found == io_ok && !there.is_folder()) {
        const auto choice = file_choice_ ? file_choice_ : answer_;
        if (!choice) {
            ask_about(info, there);
            return false;
        }
        if (choice == file_choice_t::skip) {
            skip(info);
            return true;
        }
        replaces = true;
    }
    const io_result_t result = found == io_file_not_found    ? io_ok
                               : found == io_ok && !replaces ? io_already_exists
                                                             : found;
    if (!has_begun(info, result))
        return true;
    const auto [file, is_new] = coming_.try_emplace(info.id, *files_, info, replaces);
    if (!is_new || info.id == file_info_t::no_id) { // another one has the same number
        ++transfer_.failed_items;
        return true;
    }
    coming_t& coming = file->second;
    coming.is_there = replaces && there.is_file() && there.size == info.size && there.mtime == info.mtime;
    coming.kept = coming.is_there ? UINT64_MAX : coming.file.kept() / coming.block * coming.block;
    asking_.push_back(info.id);
    return true;
}

// Its whole path tells the user whether he is in the folder that he means.
void fetch_job_t::ask_about(const file_info_t& info, file_info_t there) {
    there.path = path_append(order_.to.path, info.path);
    ask(info, there);
}

void fetch_job_t::go_on(uint32_t /*item*/, file_choice_t choice, bool for_all) {
    if (!for_all)
        answer_ = choice;
    else if (const file_info_t* const info = found_.front())
        (info->is_folder() ? folder_choice_ : file_choice_) = choice;
    proceed();
}

// --- One file

// The last block is shorter than it was asked for: so a file ends.
bool fetch_job_t::is_asked(const coming_t& file) const {
    return file.asked > std::max(file.info.size, file.come);
}

void fetch_job_t::ask_for(coming_t& file) {
    file_request_t read(op_t::read, order_.request);
    read.file = file.info.id;
    read.length = file.length;
    read.flags = file.asked < file.kept ? file_request_t::digest : 0;
    ++awaited_;
    order_.line->send(std::move(read));
    file.asked += file.block;
    ++file.unanswered;
    ahead_ += cost_of(file.info);
}

void fetch_job_t::on_block(const file_request_t& answer) {
    const auto found = coming_.find(answer.file);
    if (!is_wanted() || found == coming_.end() || found->second.unanswered == 0)
        return log_write_l5(log_, "a block of %u, which nobody wants", answer.file);
    coming_t& file = found->second;
    --file.unanswered;
    ahead_ -= cost_of(file.info);
    const auto result = static_cast<io_result_t>(answer.result);
    const uint64_t begins_at = std::exchange(file.position, answer.offset);
    if (result != io_ok || answer.offset < begins_at + file.length)
        file.position = 0; // it has come to the end, and closed it

    if (file.state == coming_t::comes) {
        const io_result_t taken = result == io_ok ? take_block(file, answer) : result;
        const bool is_written_there = taken == io_file_busy && file.tries < most_tries;
        if (taken == io_end_of_file)
            end_file(file, file.file.finish(file.replaces));
        else if (taken == io_async_operation || is_written_there)
            begin_anew(file);
        else if (taken != io_ok)
            end_file(file, taken);
        else if (file.unanswered == 0 && !is_asked(file) &&
                 (asking_.empty() || asking_.front() != answer.file))
            asking_.push_front(answer.file); // it has grown
    }
    if (file.state == coming_t::begins_anew && file.unanswered == 0)
        rewind(file);
    if (file.state == coming_t::is_over && file.unanswered == 0)
        coming_.erase(found);
    proceed();
}

// io_end_of_file: that was the last one. io_async_operation: what was kept is of another file.
io_result_t fetch_job_t::take_block(coming_t& file, const file_request_t& answer) {
    if (file.is_there && !file.file.is_open() && file.file.open_old() != io_ok)
        return io_async_operation;
    if (!file.file.is_open()) {
        if (const io_result_t result = open_when_free(file.file); result != io_ok) {
            if (result == io_access_denied || result == io_disk_full)
                fatal_ = result; // so it is with all others
            return result;
        }
        if (const io_result_t result = file.file.cut(file.kept); result != io_ok)
            return result;
    }
    const bool is_digest = file.come < file.kept;
    const uint64_t size = answer.offset - file.come;
    if (is_digest) {
        const bool is_last = file.is_there && answer.offset == file.info.size;
        if (size > file.block || (size < file.block && !is_last))
            return io_async_operation;
        std::vector<uint8_t> own(size);
        if (file.file.read(file.come, own) != io_ok || md5_blob(own) != answer.data)
            return io_async_operation;
    } else {
        if (size != answer.data.size() || size > file.block)
            return io_internal_error;
        if (const io_result_t result = file.file.write(answer.data); result != io_ok) {
            if (result != io_invalid_parameter) // which is one file's: it is too large for a stick
                fatal_ = result;
            return result;
        }
    }
    file.come += size;
    transfer_.done_bytes += size;
    if (transfer_.done_bytes > 2 * transfer_.total_bytes + most_grown) {
        transfer_.done_bytes -= file.come;
        return io_internal_error;
    }
    speed_.note(size + request_cost, monotonic_ms());
    return size < file.block ? io_end_of_file : io_ok;
}

io_result_t fetch_job_t::open_when_free(arriving_file_t& file) {
    constexpr uint32_t pause_ms = 100;
    io_result_t result = file.open();
    while (result == io_file_busy && waited_ms_ < longest_wait_ms && is_wanted()) {
        sleep_ms(pause_ms);
        waited_ms_ += pause_ms;
        result = file.open();
    }
    return result;
}

void fetch_job_t::begin_anew(coming_t& file) {
    ++file.tries;
    if (std::exchange(file.is_there, false))
        file.file.discard();
    transfer_.done_bytes -= file.come;
    file.come = file.kept = file.asked = 0;
    file.state = coming_t::begins_anew;
}

// Each read goes on where the last one has ended, until it comes to the end. Of what lies between, digests
// cost the line nothing.
void fetch_job_t::rewind(coming_t& file) {
    if (file.position == 0) {
        if (const io_result_t result = file.file.cut(0); result != io_ok)
            return end_file(file, result);
        file.state = coming_t::comes;
        file.length = file.block;
        asking_.push_front(file.info.id);
        return;
    }
    file_request_t read(op_t::read, order_.request);
    read.file = file.info.id;
    read.length = file.length = rewind_size;
    read.flags = file_request_t::digest;
    ++awaited_;
    order_.line->send(std::move(read));
    ++file.unanswered;
    ahead_ += cost_of(file.info);
}

void fetch_job_t::end_file(coming_t& file, io_result_t result) {
    file.state = coming_t::is_over;
    ++(result == io_ok ? transfer_.done_items : transfer_.failed_items);
    if (result != io_ok) {
        log_write_l5(log_, "\"%S\": %s", file.info.path, io_result_name(result));
        file.file.discard();
    }
}

} // namespace app
