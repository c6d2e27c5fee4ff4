#include "channels/clipboard_taker.h"

#include <glib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/files/directories.h"
#include "base/system/dates.h"

namespace app {

using peer::copied_file_request_t;
using peer::copied_file_t;
using peer::copied_files_t;

namespace {

// One after the other, a thousand small files would take a thousand times the way there and back.
constexpr uint64_t most_ahead = 8 << 20;
constexpr uint64_t request_cost = 512;
constexpr uint64_t most_unwritten = 32 << 20; // nobody sends more who waits to hear what is written

peer::file_info_t describe(const copied_files_t::item_t& item) {
    constexpr uint32_t program_mode = 0755;
    peer::file_info_t info;
    info.path = item.path;
    info.kind = item.is_folder() ? uint32_t{peer::file_info_t::folder} : 0;
    info.size = item.is_folder() ? 0 : item.size;
    info.atime = item.atime;
    info.mtime = item.mtime;
    if (item.flags & copied_files_t::item_t::executable)
        info.set_mode(program_mode);
    return info;
}

} // namespace

clipboard_taker_t::clipboard_taker_t(uint32_t id, file_line_ptr_t line, uint64_t number,
                                     on_change_t on_change)
    : file_job_t(id, peer::transfer_t::kind_t::clipboard, std::move(on_change)), line_(std::move(line)),
      number_(number) {}

void clipboard_taker_t::begin() {
    set_state(state_t::walking);
    is_list_wanted_ = true;
    copied_files_t ask(copied_files_t::ask, number_);
    ask.in_parts = true;
    line_->send_unnumbered(ask);
}

void clipboard_taker_t::take(const ref_ptr<copied_files_t>& list) {
    if (!is_list_wanted_)
        return;
    is_list_wanted_ = list->in_parts;
    const auto part = std::make_shared<part_t>(list);
    uint64_t size = 0;
    for (const copied_files_t::item_t& item : list->items)
        size += sizeof(item) + item.path.length();
    if (!part->memory.take(size))
        return stop();
    post([this, part](file_job_t&) { on_list(part); });
}

void clipboard_taker_t::take(const ref_ptr<copied_file_t>& block) {
    const uint64_t cost = block->bytes.size() + request_cost;
    if ((unwritten_ += cost) > most_unwritten)
        return stop();
    post([this, block, cost](file_job_t&) {
        unwritten_ -= cost;
        on_block(*block);
    });
}

void clipboard_taker_t::on_list(const std::shared_ptr<const part_t>& part) {
    if (!is_wanted())
        return;
    if (!files_) {
        if (part->list->items.is_empty())
            return finish(io_file_not_found);
        if (const io_result_t result = make_folder(); result != io_ok)
            return finish(result);
    }
    for (const copied_files_t::item_t& item : part->list->items) {
        count(describe(item));
        if (item.path.find("/") == string_t::not_found &&
            memory_.take(sizeof(item.path) + item.path.length()))
            tops_.push_back(item.path);
    }
    is_listed_ = !part->list->in_parts;
    list_.push_back(part);
    if (transfer_.state == state_t::walking)
        set_state(state_t::running);
    proceed();
}

const copied_files_t::item_t* clipboard_taker_t::next_item() {
    while (!list_.empty() && next_ == list_.front()->list->items.count()) {
        list_.pop_front();
        next_ = 0;
    }
    return list_.empty() ? nullptr : &list_.front()->list->items.at(next_);
}

io_result_t clipboard_taker_t::make_folder() {
    string_t path;
    do {
        string_t name = time_stamp_ms();
        name.replace_char(':', '-'); // disks of other systems take no colon
        path = download_path("Kelvane", name);
        if (path.is_empty())
            return io_no_such_directory;
    } while (mkdir(path.c_str(), 0700) != 0 && errno == EEXIST); // of the same millisecond
    fd_handle_t folder;
    const io_result_t result = open_folder({.path = path}, folder);
    if (result == io_ok) {
        transfer_.destination = path;
        files_.emplace(std::move(folder));
    }
    return result;
}

void clipboard_taker_t::proceed() {
    const copied_files_t::item_t* item = nullptr;
    while (ahead_ < most_ahead && is_wanted() && fatal_ == io_ok && (item = next_item())) {
        if (const io_result_t result = begin_item(*item, next_index_); result != io_ok) {
            log_write_l5(log_, "\"%S\": %s", item->path, io_result_name(result));
            ++transfer_.failed_items;
        }
        ++next_;
        ++next_index_;
    }
    if (fatal_ != io_ok)
        return finish(fatal_);
    report_progress();
    if (is_listed_ && !next_item() && coming_.empty())
        finish();
}

io_result_t clipboard_taker_t::begin_item(const copied_files_t::item_t& item, uint32_t index) {
    const peer::file_info_t info = describe(item);
    if (info.is_folder()) {
        const io_result_t result = files_->make_folder(info);
        transfer_.done_items += result == io_ok;
        return result;
    }
    if (info.size > uint64_t{INT64_MAX})
        return io_invalid_parameter; // no disk has such a file, and with others it would add up to nothing
    peer::file_info_t there;
    if (const io_result_t found = files_->find(info.path, there); found != io_file_not_found)
        return found == io_ok ? io_already_exists : found;
    coming_.try_emplace(index, *files_, info);
    ahead_ += info.size + request_cost;
    copied_file_request_t request;
    request.number = number_;
    request.index = request.key = index;
    line_->send_unnumbered(request);
    return io_ok;
}

void clipboard_taker_t::on_block(const copied_file_t& block) {
    const auto coming = coming_.find(block.key);
    if (!is_wanted() || coming == coming_.end())
        return log_write_l5(log_, "a block of %u, which nobody wants", block.key);
    const io_result_t result =
        block.op == copied_file_t::error ? io_unknown_error : write(coming->second, block);
    if (result != io_async_operation) {
        // After an error, too: other programs send no more files until they hear something.
        if (result != io_ok)
            line_->send_unnumbered(copied_file_t(copied_file_t::cancel, number_, block.key));
        end_file(block.key, result);
    }
    proceed();
}

// io_async_operation: there is more to come.
io_result_t clipboard_taker_t::write(coming_t& coming, const copied_file_t& block) {
    arriving_file_t& file = coming.file;
    if (block.block != coming.blocks)
        return io_internal_error;
    if (!file.is_open()) {
        if (const io_result_t result = file.open(); result != io_ok)
            return result;
    }
    const auto count = std::min<uint64_t>(block.bytes.size(), coming.size - file.size());
    if (const io_result_t result = file.write({block.bytes.data(), count}); result != io_ok)
        return fatal_ = result; // the disk is full
    ahead_ -= count;
    transfer_.done_bytes += count;
    line_->send_unnumbered(copied_file_t(copied_file_t::written, number_, block.key, ++coming.blocks));
    return file.size() == coming.size ? file.finish(false) : io_async_operation;
}

void clipboard_taker_t::end_file(uint32_t key, io_result_t result) {
    const auto coming = coming_.find(key);
    arriving_file_t& file = coming->second.file;
    ahead_ -= coming->second.size - file.size() + request_cost;
    ++(result == io_ok ? transfer_.done_items : transfer_.failed_items);
    if (result != io_ok) {
        log_write_l5(log_, "file %u: %s", key, io_result_name(result));
        file.discard();
    }
    coming_.erase(coming);
}

void clipboard_taker_t::clean_up(bool /*is_cancelled*/) {
    for (auto& [key, coming] : coming_) {
        line_->send_unnumbered(copied_file_t(copied_file_t::cancel, number_, key));
        coming.file.discard();
    }
    coming_.clear();
    if (!files_)
        return;
    files_->finish();
    for (const string_t& top : tops_) {
        peer::file_info_t there;
        if (files_->find(top, there) != io_ok)
            continue;
        if (gchar* const uri =
                g_filename_to_uri((transfer_.destination + "/" + top).c_str(), nullptr, nullptr)) {
            uris_ += uri;
            uris_ += "\r\n";
            g_free(uri);
        }
    }
    if (uris_.empty())
        rmdir(transfer_.destination.c_str());
}

} // namespace app
