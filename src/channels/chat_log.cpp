#include "channels/chat_log.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <deque>
#include <mutex>

#include "base/bytes/blob.h"
#include "base/files/directories.h"
#include "base/files/file.h"
#include "base/files/file_system.h"
#include "base/files/paths.h"
#include "base/text/display_text.h"
#include "base/text/utf8.h"
#include "base/threads/disk_thread.h"

namespace app {

namespace {

enum class place_t : uint32_t { none = 0, documents = 1, folder = 2 };

constexpr size_t most_waiting = 8 << 20; // bytes, while a disk doesn't answer
// Who talks without end doesn't fill the disk: not in one log, and not in many, since a direct caller has
// another one with each certificate.
constexpr uint64_t longest_log = 100 << 20, most_in_all = 500 << 20;

uint64_t size_of_logs(const string_t& folder) {
    constexpr char_view_t digits = "0123456789abcdef", ending = ".txt";
    constexpr uint64_t least_on_disk = 4096;
    uint64_t size = 0;
    for (const string_t& name : dir_list(folder)) { // the user may have other texts there
        const char_view_t computer = name.view().substr(0, name.view().find(ending));
        struct stat about = {};
        if (name == string_t(computer) + ending && computer.find_first_not_of(digits) == char_view_t::npos &&
            stat(path_join(folder, name).c_str(), &about) == 0)
            size += std::max(static_cast<uint64_t>(about.st_size), least_on_disk);
    }
    return size;
}

// Lines that belong to what somebody has said are indented. Else he could write others that look like the
// log's own, and put words into the user's mouth.
string_t indented(char_view_t text) {
    std::string lines;
    for (size_t at = 0; at < text.size();) {
        const char32_t c = utf8_decode(text, at);
        const bool is_break = (c >= '\n' && c <= '\r') || c == 0x85 || c == 0x2028 || c == 0x2029;
        if (c == '\r' && at < text.size() && text[at] == '\n')
            continue;
        is_break ? lines += "\n    " : (utf8_append(lines, c), lines);
    }
    return lines;
}

} // namespace

// What waits for the disk, in order.
class chat_log_t::writer_t : public std::enable_shared_from_this<writer_t> {
public:
    struct job_t {
        string_t folder; // "" is the usual one
        string_t computer;
        string_t text;
        callable_t<void(const string_t& path)> opener = {};
    };

    void add(const job_t& job) {
        {
            const std::lock_guard guard(mutex_);
            if (waiting_ + job.text.length() > most_waiting)
                return log_write_l5(log_, "the disk is too slow for a message");
            waiting_ += job.text.length();
            const bool joins = !jobs_.empty() && !jobs_.back().opener && !job.opener &&
                               jobs_.back().folder == job.folder && jobs_.back().computer == job.computer;
            if (joins)
                jobs_.back().text += job.text;
            else
                jobs_.push_back(job);
            if (std::exchange(is_busy_, true))
                return;
        }
        if (disk_thread_t::run([self = shared_from_this()] { self->work(); }))
            return;
        const std::lock_guard guard(mutex_);
        is_busy_ = false; // the next message tries again
    }

private:
    void work() {
        for (;;) {
            job_t job;
            {
                const std::lock_guard guard(mutex_);
                is_busy_ = !jobs_.empty();
                if (!is_busy_)
                    return;
                job = std::move(jobs_.front());
                jobs_.pop_front();
                waiting_ -= job.text.length();
            }
            const string_t path = write(job);
            if (job.opener && !path.is_empty())
                job.opener(path);
        }
    }

    // Others may write there, too: what is written at once stays together. Returns the path, if there is one.
    string_t write(const job_t& job) {
        string_t folder = job.folder;
        if (folder.is_empty()) {
            folder = documents_product_path("chat");
            if (folder.is_empty() || !make_dir(folder))
                return {};
        }
        const string_t path = path_join(folder, job.computer + ".txt");
        const bool may_grow = job.text.is_empty() || has_room(folder, job.text.length(), !path_exists(path));
        const int how = O_WRONLY | O_APPEND | O_CLOEXEC | (may_grow ? O_CREAT : 0);
        const fd_handle_t file(::open(path.c_str(), how, 0600));
        struct stat about = {};
        const bool is_long = file.fd() >= 0 && fstat(file.fd(), &about) == 0 &&
                             static_cast<uint64_t>(about.st_size) > longest_log;
        if (!may_grow || is_long)
            log_write_l5(log_, "%S is full", path);
        else if (file.fd() < 0 || write_fully(file.fd(), bytes_of(job.text)) != job.text.length())
            log_write_l5(log_, "can't write to %S: %s", path, io_result_name(errno_to_io_result(errno)));
        return file.fd() < 0 ? string_t() : path;
    }

    // All logs are measured now and then: other processes write there, too.
    bool has_room(const string_t& folder, uint64_t size, bool is_new) {
        constexpr uint64_t little = 1 << 20;
        added_ += size;
        if (is_new || folder != measured_ || added_ > little) {
            measured_ = folder;
            used_ = size_of_logs(folder);
            added_ = size;
        }
        return used_ + added_ <= most_in_all;
    }

    const log_source_t log_{"chat log"};
    string_t measured_;             // the folder; these three are only for who writes
    uint64_t used_ = 0, added_ = 0; // there, and since then
    std::mutex mutex_;              // guards what follows
    std::deque<job_t> jobs_;
    size_t waiting_ = 0;
    bool is_busy_ = false;
};

chat_log_t::chat_log_t(config_store_t& settings)
    : place_(settings, layer_id_t::none, "kl.privacy.chat.path_cfg"),
      folder_(settings, layer_id_t::none, "kl.privacy.chat.path"), writer_(std::make_shared<writer_t>()) {}

bool chat_log_t::is_kept() const {
    const place_t place{place_.get()};
    return place == place_t::documents || (place == place_t::folder && !folder_.get().is_empty());
}

string_t chat_log_t::folder() const {
    return place_t{place_.get()} == place_t::folder ? folder_.get() : string_t();
}

void chat_log_t::add(const string_t& computer, const string_t& author, const string_t& text) {
    if (!is_kept() || computer.is_empty())
        return;
    const string_t head =
        has_begun_.exchange(true) ? string_t() : string_format("\n------ %S ------\n", local_time_stamp());
    writer_->add({.folder = folder(),
                  .computer = computer,
                  .text = head + string_format("%S: %S\n", indented(author), indented(text))});
}

void chat_log_t::open(const string_t& computer, callable_t<void(const string_t&)> opener) {
    if (is_kept() && !computer.is_empty())
        writer_->add({.folder = folder(), .computer = computer, .text = {}, .opener = std::move(opener)});
}

} // namespace app
