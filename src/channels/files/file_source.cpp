#include "channels/files/file_source.h"

#include <algorithm>
#include <map>

#include "base/crypto/digest.h"
#include "base/threads/disk_thread.h"
#include "channels/files/file_walk.h"
#include "channels/files/leaving_file.h"

namespace app {

using peer::file_request_t;
using op_t = file_request_t::op_t;

namespace {

// What somebody can ask for, who may mean harm.
constexpr uint32_t most_files = 1 << 22;   // in a walk; so each has its own range of numbers
constexpr size_t most_walks = 32;          // others never cancel them: then the least recently used goes
constexpr uint32_t most_waiting = 1 << 16; // requests for blocks
constexpr size_t most_open = 64;           // files that have been read in part
constexpr uint32_t longest_block = 1 << 20;

} // namespace

// The walk has one thread and the reading another: so files travel before all are found.
class file_source_t::walked_t : public std::enable_shared_from_this<walked_t> {
public:
    walked_t(file_line_ptr_t line, uint32_t request, uint32_t first)
        : line_(std::move(line)), request_(request), first_(first) {}
    [[nodiscard]] bool choose(const array_t<string_t>& names) {
        if (!memory_.take(names))
            return false;
        for (const string_t& name : names)
            names_.emplace_back(name.view());
        return true;
    }

    uint32_t request() const { return request_; }
    bool has(uint32_t file) const { return file - first_ < most_files; }

    void cancel() {
        is_cancelled_ = true;
        line_->wake();
    }

    void walk(const folder_t& folder) {
        list_answer_t answer(line_, op_t::walked, request_);
        const auto base = std::make_shared<fd_handle_t>();
        const io_result_t result = open_folder(folder, *base);
        if (result != io_ok)
            return answer.finish(result, is_wanted_);
        {
            const std::lock_guard guard(mutex_);
            base_ = base;
        }
        bool is_too_much = false;
        const bool is_whole =
            walk_files(*base, std::move(names_), links_t::follow, [&](const peer::file_info_t& info, int) {
                peer::file_info_t told = info;
                {
                    const std::lock_guard guard(mutex_);
                    is_too_much = paths_.count() == most_files || !paths_.add(info.path);
                    if (is_too_much)
                        return false;
                    told.set_id(first_ + paths_.count() - 1);
                }
                // On the way "a\b" would become "a/b", which is another file. This one is refused there.
                told.path.replace_char_with_text('\\', "//");
                return answer.add(std::move(told), is_wanted_);
            });
        answer.finish(is_whole ? io_ok : is_too_much ? io_internal_error : io_file_busy, is_wanted_);
    }

    bool read_later(const file_request_t& request) {
        if (waiting_ >= most_waiting)
            return false;
        ++waiting_;
        return disk_.post([self = shared_from_this(),
                           number = request.request,
                           file = request.file,
                           length = request.length,
                           flags = request.flags] {
            --self->waiting_;
            file_request_t block(op_t::block, number);
            block.file = file;
            block.flags = flags;
            if (!self->is_cancelled_)
                block.result = self->read(block, length);
            if (block.result != io_ok) {
                self->open_.erase(file);
                block.offset = 0;
                block.data = blob_alloc(0);
            }
            self->line_->send_when_room(std::move(block), self->is_wanted_);
        });
    }

private:
    struct open_file_t {
        leaving_file_t file;
        uint64_t position = 0;
        uint64_t last_read = 0; // counted
    };

    io_result_t open(uint32_t number, leaving_file_t& file) {
        std::string path;
        std::shared_ptr<fd_handle_t> base;
        {
            const std::lock_guard guard(mutex_);
            if (number - first_ >= paths_.count())
                return io_invalid_handle;
            path = paths_.path(number - first_);
            base = base_;
        }
        if (!is_plain_path(path)) // it was told, but only as one that can't be had
            return io_invalid_path;
        fd_handle_t parent;
        const io_result_t result = open_parent(base->fd(), path, links_t::follow, parent);
        return result == io_ok ? file.open(parent, std::string(last_name(path))) : result;
    }

    io_result_t read(file_request_t& block, uint32_t length) {
        if (length == 0 || length > longest_block)
            return io_invalid_parameter;
        auto found = open_.find(block.file);
        if (found == open_.end()) {
            open_file_t opened;
            if (const io_result_t result = open(block.file, opened.file); result != io_ok)
                return result;
            if (open_.size() == most_open) // nobody reads on who couldn't store the beginning
                open_.erase(std::ranges::min_element(
                    open_, {}, [](const auto& known) { return known.second.last_read; }));
            found = open_.emplace(block.file, std::move(opened)).first;
        }
        open_file_t& from = found->second;
        from.last_read = ++reads_;
        blob_t bytes;
        if (const io_result_t result = from.file.read(length, bytes); result != io_ok)
            return result;
        const uint32_t count = bytes.size();
        from.position += count;
        block.offset = from.position;
        block.data = block.flags & file_request_t::digest ? md5_blob(bytes) : bytes;
        if (count < length) // asked for again, it begins anew
            open_.erase(found);
        return io_ok;
    }

    const file_line_ptr_t line_;
    const uint32_t request_;
    const uint32_t first_;
    name_memory_t memory_; // of the next one
    std::vector<std::string> names_;
    std::atomic<bool> is_cancelled_ = false;
    const callable_t<bool()> is_wanted_ = [this] { return !is_cancelled_; };
    std::atomic<uint32_t> waiting_ = 0;

    std::mutex mutex_; // guards these two
    path_tree_t paths_;
    std::shared_ptr<fd_handle_t> base_;

    std::map<uint32_t, open_file_t> open_; // only for the thread that reads, as the next one
    uint64_t reads_ = 0;
    disk_thread_t disk_{disk_thread_t::rest_t::ends_thread};
};

void file_source_t::set_line(file_line_ptr_t line) {
    for (const auto& walk : walks_)
        walk->cancel();
    walks_.clear();
    line_ = std::move(line);
}

void file_source_t::walk(const folder_t& folder, const array_t<string_t>& names, uint32_t request) {
    if (walks_.size() == most_walks) {
        log_write_l5(log_, "%u walks are open: the oldest ends", static_cast<uint32_t>(most_walks));
        walks_.front()->cancel();
        walks_.erase(walks_.begin());
    }
    const bool is_known =
        std::exchange(told_, folder.path) == folder.path; // each file of it may be asked for
    log_write_level(log_, is_known ? 7 : 6, "is asked for %u names in \"%S\"", names.count(), folder.path);
    const auto walk = std::make_shared<walked_t>(line_, request, next_range_ * most_files);
    if (!walk->choose(names) || !disk_thread_t::run([walk, folder] { walk->walk(folder); }))
        return void(line_->send(file_request_t(op_t::walked, request, io_file_busy)));
    walks_.push_back(walk);
    const auto is_taken = [this] { // by a copy that takes days
        return std::ranges::any_of(
            walks_, [this](const auto& known) { return known->has(next_range_ * most_files); });
    };
    do {
        next_range_ = next_range_ == UINT32_MAX / most_files ? 1 : next_range_ + 1;
    } while (is_taken());
}

void file_source_t::read(const file_request_t& request) {
    const auto walk =
        std::ranges::find_if(walks_, [&](const auto& known) { return known->has(request.file); });
    const bool is_known = walk != walks_.end();
    if (is_known)
        std::rotate(walk, walk + 1, walks_.end());
    if (is_known && walks_.back()->read_later(request))
        return;
    file_request_t answer(op_t::block, request.request, is_known ? io_file_busy : io_invalid_handle);
    answer.file = request.file;
    answer.flags = request.flags;
    answer.data = blob_alloc(0);
    line_->send(std::move(answer));
}

bool file_source_t::cancel(uint32_t request) {
    const auto walk =
        std::ranges::find_if(walks_, [&](const auto& known) { return known->request() == request; });
    if (walk == walks_.end())
        return false;
    (*walk)->cancel();
    walks_.erase(walk);
    return true;
}

} // namespace app
