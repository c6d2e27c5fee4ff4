/*
 * Gives away the files of one offer: it lists what was copied, with all that lies in its folders,
 * and sends the files in blocks to whoever asks. The calls from outside only post work to the disk
 * thread, which alone touches the tables of names, sizes and wanted files. The list has to come
 * first, since a request names a file by its index in it. Blocks leave while the line has room and
 * the other end keeps up with writing; an answer from there or go_on() starts them again.
 */
#include "channels/clipboard_giver.h"

#include <algorithm>

namespace app {

using peer::copied_file_t;
using peer::copied_files_t;
using item_t = copied_files_t::item_t;

namespace {

// A file of 600000 bytes goes as 256005, 256005 and 87990.
constexpr uint32_t longest_block = 256'005;
constexpr uint32_t most_ahead = 10; // blocks that aren't written there yet
constexpr uint8_t data_channel = 8;

// What somebody can ask for, who may mean harm.
constexpr uint32_t most_waiting = 1 << 16;
constexpr size_t longest_list = 60 << 20; // a record of 64 MB would end the session
constexpr size_t longest_part = 1 << 16;
// Sizes of lists are reckoned with this and not measured.
constexpr size_t item_size = 40; // without its path

// "letter.txt", "letter (2).txt" ...: things from several folders may have the same name.
std::string free_name(const std::string& name, const auto& is_taken) {
    // The number goes before the last dot, so "a.tar.gz" becomes "a.tar (2).gz". A dot at the
    // beginning starts no ending: ".profile" becomes ".profile (2)". Without a dot, min() makes
    // the position the length, and the number goes to the end.
    const size_t dot = std::min(name.rfind('.') == 0 ? name.npos : name.rfind('.'), name.size());
    std::string found = name;
    for (int number = 2; is_taken(found); ++number)
        found = name.substr(0, dot) + " (" + std::to_string(number) + ")" + name.substr(dot);
    return found;
}

// The folder in which something lies that was copied.
io_result_t open_parent_of(const std::string& path, fd_handle_t& parent) {
    const std::string folder = path.substr(0, path.rfind('/'));
    return open_folder({.path = folder.empty() ? "/" : folder.c_str()}, parent);
}

} // namespace

clipboard_giver_t::clipboard_giver_t(file_line_ptr_t line, uint64_t number, std::vector<std::string> paths)
    : line_(std::move(line)), number_(number), copied_(std::move(paths)) {}

// Runs the call on the disk thread unless the line has closed by then. The shared pointer keeps
// this object alive until it has run. False means that it won't run, and the caller has to answer
// by itself.
template <class Call>
bool clipboard_giver_t::post(Call call) {
    if (waiting_ >= most_waiting)
        return false;
    // Counted before it is posted, as the call may run at once and take its one off again.
    ++waiting_;
    return disk_.post([self = shared_from_this(), call] {
        --self->waiting_;
        if (self->line_->is_open())
            call(*self);
    });
}

// Several questions before the walk begins get one list. The walk clears the flag first, so a
// later question gets a new one.
void clipboard_giver_t::list(bool in_parts) {
    if (is_listing_.exchange(true))
        return;
    if (!post([in_parts](clipboard_giver_t& self) { self.walk(in_parts); }))
        line_->send_unnumbered(copied_files_t(copied_files_t::list, number_));
}

void clipboard_giver_t::take(const peer::copied_file_request_t& request) {
    // Set before the post, so that a go_on() in the meantime isn't dropped.
    is_busy_ = true;
    const bool is_taken = post([key = request.key, index = request.index](clipboard_giver_t& self) {
        // Before the first list, and after one that was too long, sizes_ is empty and each index
        // is refused.
        if (index < self.sizes_.size() && self.wanted_.size() < most_waiting) {
            self.wanted_.push_back({key, self.paths_->path(index), self.sizes_[index]});
        } else {
            log_write_l4(self.log_, "item %u can't be had", index);
            self.line_->send_unnumbered(copied_file_t(copied_file_t::error, self.number_, key));
        }
        // Also after a refusal, since it clears is_busy_ again when nothing is wanted.
        self.send_blocks();
    });
    if (!is_taken)
        line_->send_unnumbered(copied_file_t(copied_file_t::error, number_, request.key));
}

void clipboard_giver_t::take(const copied_file_t& answer) {
    (void)post([op = answer.op, key = answer.key, blocks = answer.block](clipboard_giver_t& self) {
        // The count is held to what was sent, or a wrong one would let too much go ahead: with 3
        // blocks sent and 50 reported, written becomes 3, and 10 more may follow.
        const auto wanted = std::ranges::find(self.wanted_, key, &wanted_t::key);
        if (wanted == self.wanted_.end())
            return; // all of it has left
        if (op == copied_file_t::cancel)
            self.wanted_.erase(wanted);
        else
            wanted->written = std::min(blocks, wanted->sent);
        self.send_blocks();
    });
}

void clipboard_giver_t::go_on() {
    if (is_busy_) // the line changes many times a second, and each call needs a thread
        (void)post([](clipboard_giver_t& self) { self.send_blocks(); });
}

// --- The list

void clipboard_giver_t::walk(bool in_parts) {
    is_listing_ = false;
    is_in_parts_ = in_parts;
    copied_files_t list(copied_files_t::list, number_);
    // A new walk starts from nothing. Requests that wait already have their own path and size.
    tops_.clear();
    sizes_.clear();
    paths_ = std::make_unique<path_tree_t>();
    list_size_ = 0;
    const bool is_whole = std::ranges::all_of(copied_, [&](const std::string& path) {
        const std::string name = free_name(std::string(last_name(path)), [this](const std::string& taken) {
            return std::ranges::find(tops_, taken, &top_t::name) != tops_.end();
        });
        fd_handle_t parent;
        peer::file_info_t info;
        if (open_parent_of(path, parent) != io_ok ||
            describe(parent.fd(), std::string(last_name(path)), info) != io_ok)
            info.kind = peer::file_info_t::link; // it is gone
        // Entered before the content, whose paths begin with the name found here. The path is the
        // one on the disk.
        tops_.push_back({path, name, info.is_folder()});
        return add(list, name, info) && (!info.is_folder() || add_content(list, tops_.back()));
    });
    if (!is_whole) {
        log_write_l4(log_, "%u files are too many", static_cast<uint32_t>(sizes_.size()));
        // An empty list is enough if nothing has gone yet. In parts, some of it may be there
        // already, so the last part has to hold something that fails.
        list.items.clear();
        if (in_parts)
            list.items.push({}); // which can't be had: so it isn't taken for a whole list
        sizes_.clear();
    }
    line_->send_unnumbered_when_room(list);
}

// Links to files are files. Those to folders are empty ones: else somebody who copies a folder would give
// away what isn't in it.
bool clipboard_giver_t::add_content(copied_files_t& list, const top_t& top) {
    fd_handle_t folder;
    std::vector<std::string> names;
    if (open_folder({.path = top.path.c_str()}, folder) != io_ok || read_names(folder.fd(), names) != io_ok) {
        peer::file_info_t unreadable;
        unreadable.kind = peer::file_info_t::link;
        return add(list, top.name, unreadable);
    }
    return walk_files(folder, names, links_t::refuse, [&](const peer::file_info_t& info, int parent) {
        peer::file_info_t target = info;
        // The walk reports links as such. This looks at what the link leads to, so that a link to
        // a file gets that file's size and kind.
        if (info.kind & peer::file_info_t::link && info.present)
            (void)describe(parent, std::string(last_name(info.path)), target);
        return add(list, top.name + "/" + info.path.c_str(), target);
    });
}

// What can't be read is listed as a link: who asks for it hears so.
bool clipboard_giver_t::add(copied_files_t& list, const std::string& path, const peer::file_info_t& info) {
    constexpr uint32_t links = peer::file_info_t::link;
    // Left out without ending the walk. It gets no entry in sizes_ either, so the indexes still
    // fit the list.
    if (!info.is_folder() && !info.is_file() && !(info.kind & links))
        return line_->is_open(); // devices and sockets can't be copied
    constexpr uint32_t any_execute = 0111;
    item_t item{
        .path = path, .size = info.size, .ctime = info.ctime, .atime = info.atime, .mtime = info.mtime};
    const auto flag = [&](bool is_set, item_t::flags_t bit) { item.flags |= is_set ? bit : 0U; };
    flag(info.is_folder(), item_t::folder);
    flag(info.is_hidden(), item_t::hidden);
    // Any of the three bits is enough: 0700 counts. A mode that isn't known counts as none.
    flag(info.is_file() && info.mode().value_or(0) & any_execute, item_t::executable);
    list_size_ += item_size + path.size();
    // A path of 100 bytes counts as 140. If that would pass 65536, what is there goes first, and
    // the next part starts at 140. The indexes count on through all parts.
    if (is_in_parts_ && list_size_ > longest_part) {
        list.in_parts = true;
        line_->send_unnumbered_when_room(list);
        list.in_parts = false;
        list.items.clear();
        list_size_ = item_size + path.size();
    }
    if (list_size_ > longest_list || !paths_->add(path))
        return false;
    // paths_, sizes_ and the items grow together, so one index means the same file in each.
    sizes_.push_back(info.size);
    list.items.push(std::move(item));
    return line_->is_open();
}

// --- The files

io_result_t clipboard_giver_t::open(wanted_t& wanted) const {
    // The first name is the one from the list, which may differ from that on the disk: for "sub
    // (2)/run" it finds the real folder of "sub (2)" and opens run in it.
    const size_t slash = wanted.path.find('/');
    const auto top = std::ranges::find(tops_, wanted.path.substr(0, slash), &top_t::name);
    if (top == tops_.end())
        return io_invalid_handle;
    fd_handle_t folder, parent;
    const bool is_top = slash == wanted.path.npos;
    io_result_t result =
        is_top ? open_parent_of(top->path, parent) : open_folder({.path = top->path.c_str()}, folder);
    if (result == io_ok && !is_top)
        result = open_parent(folder.fd(), wanted.path.substr(slash + 1), links_t::refuse, parent);
    if (result == io_ok)
        result = wanted.file.open(parent, std::string(last_name(is_top ? top->path : wanted.path)));
    // The other end expects the listed size, so a file that has changed it since is refused.
    return result == io_ok && wanted.file.size() != wanted.size ? io_file_busy : result;
}

io_result_t clipboard_giver_t::read(wanted_t& wanted, blob_t& bytes) const {
    if (!wanted.file.is_open()) {
        if (const io_result_t result = open(wanted); result != io_ok)
            return result;
    }
    const auto length =
        static_cast<uint32_t>(std::min<uint64_t>(longest_block, wanted.size - wanted.position));
    if (const io_result_t result = wanted.file.read(length, bytes); result != io_ok)
        return result;
    wanted.position += bytes.size();
    // Fewer bytes than asked for mean that the file has become shorter while it was read.
    return bytes.size() == length ? io_ok : io_end_of_file;
}

void clipboard_giver_t::send_blocks() {
    is_busy_ = !wanted_.empty(); // before it looks at the line, or go_on() might do nothing
    while (!wanted_.empty() && line_->has_room(data_channel)) {
        wanted_t& next = wanted_.front();
        // Too far ahead of the writing there. is_busy_ stays set, and the next answer goes on from
        // here.
        if (next.sent >= next.written + most_ahead)
            return;
        copied_file_t block(copied_file_t::data, number_, next.key, next.sent++);
        const io_result_t result = read(next, block.bytes);
        if (result != io_ok) {
            log_write_l5(log_, "\"%s\": %s", next.path.c_str(), io_result_name(result));
            // An error ends this file only, and the loop goes on with the next.
            block.op = copied_file_t::error;
        }
        const bool is_over = result != io_ok || next.position == next.size;
        line_->send_unnumbered(block);
        // The reference next is gone after this, so all that is needed from it was taken before.
        if (is_over)
            wanted_.pop_front();
    }
    is_busy_ = !wanted_.empty();
}

} // namespace app
