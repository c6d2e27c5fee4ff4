#include "recordings/recording_writer.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstring>
#include <filesystem>

#include "base/bytes/xxh32.h"
#include "base/files/file.h"
#include "base/files/user_rights.h"
#include "base/system/clocks.h"
#include "base/text/format.h"
#include "base/threads/disk_thread.h"

namespace app {

namespace {

constexpr uint32_t digest_seed = 19;
constexpr uint32_t most_numbers = 1'000'000;
constexpr uint64_t sync_ms = 5000; // so much a power cut takes

byte_fifo_t beginning(const recording_header_t& header) {
    byte_fifo_t body, all;
    byte_writer_be_t body_writer(body), writer(all);
    record_write(body_writer, header);
    writer.write_bytes(recording_magic);
    writer.write_blob(body.unread());
    return all;
}

constexpr std::string_view file_ending = ".kelvane";

// The first free one of "PATH 0.kelvane", "PATH 1.kelvane" and so on. Makes only system calls, the folders,
// too: behind the given path, which ends with the space, is room for the rest.
int open_new(std::span<char> path, size_t length) {
    for (char* slash = std::strchr(&path[1], '/'); slash; slash = std::strchr(slash + 1, '/')) {
        *slash = 0;
        mkdir(path.data(), 0700);
        *slash = '/';
    }
    int file = -1;
    errno = EEXIST;
    for (uint32_t number = 0; number < most_numbers && file < 0 && errno == EEXIST; ++number) {
        char* const end = std::to_chars(&path[length], &path.back(), number).ptr;
        *std::ranges::copy(file_ending, end).out = 0;
        file = ::open(path.data(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    }
    return file;
}

// Whether a disk has lost what it had taken. Some file systems only have nothing to wait for, and say so.
bool is_loss(int error) {
    return error == EIO || error == ENOSPC || error == EDQUOT;
}

string_t path_of(const fd_handle_t& file) {
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file.fd()), error).string();
}

} // namespace

bool recording_writer_t::open(const string_t& folder, const string_t& name, recording_header_t header) {
    constexpr size_t longest_number = 10;
    std::string path = string_format("%S/%S ", folder, name).c_str();
    const size_t length = path.size();
    path.resize(length + longest_number + file_ending.size() + 1);
    file_.reset(open_new(path, length));
    if (file_.fd() < 0 && errno == EACCES && geteuid() != getuid())
        file_ = open_wholly_as_user([&] { return open_new(path, length); });
    if (file_.fd() < 0) {
        log_write_l4(log_, "there can't be a file in %S: %s", folder, std::strerror(errno));
        return false;
    }
    header_ = std::move(header);
    header_.start_us = wall_clock_us();
    const byte_fifo_t first = beginning(header_);
    const bool is_written = write_fully(file_.fd(), first.unread()) == first.size();
    const int error = errno;
    const string_t file = path_of(file_);
    if (!is_written) {
        log_write_l4(log_, "%S can't be written: %s", file, std::strerror(error));
        unlink(file.c_str());
        file_.close();
        return false;
    }
    log_write_l6(log_, "begins: %S", file);
    header_.digest = xxh32(first.unread().subspan(sizeof(recording_magic) + 4), digest_seed);
    header_.bytes = first.size();
    return true;
}

bool recording_writer_t::write(std::span<const uint8_t> records) {
    if (const int lost = sync_->error) {
        log_write_l4(log_, "the disk has lost a part: %s", std::strerror(lost));
        return false;
    }
    const size_t written = write_fully(file_.fd(), records);
    const int error = errno;
    auto rest = records.first(written);
    uint32_t used = 0;
    for (auto record = recorded_t::read(rest, used); record && rest.size() - used >= record->size;
         record = recorded_t::read(rest, used)) {
        ++(record->is_from_viewer ? header_.viewer_records : header_.host_records);
        header_.duration_ms = record->time_ms;
        header_.bytes += used + record->size;
        rest = rest.subspan(used + record->size);
    }
    if (written < records.size()) {
        log_write_l4(log_, "ends after %llu bytes: %s", header_.bytes, std::strerror(error));
        return false;
    }
    if (monotonic_ms() - last_sync_ms_ >= sync_ms)
        sync();
    return true;
}

// A busy disk takes seconds for it. What is written meanwhile outlives this process; what waited would not.
void recording_writer_t::sync() {
    if (sync_->is_running.exchange(true))
        return;
    last_sync_ms_ = monotonic_ms();
    const auto file = std::make_shared<fd_handle_t>(fcntl(file_.fd(), F_DUPFD_CLOEXEC, 0));
    const bool has_thread = disk_thread_t::run([file, state = sync_] {
        if (fdatasync(file->fd()) != 0 && is_loss(errno))
            state->error = errno;
        state->is_running = false;
    });
    if (!has_thread)
        sync_->is_running = false;
}

void recording_writer_t::finish(uint64_t flags) {
    if (file_.fd() < 0)
        return;
    header_.flags = flags;
    header_.version = flags ? 2 : 1;
    const byte_fifo_t last = beginning(header_);
    // Readers skip half a record at the end, too: what a user has mounted himself may refuse this.
    [[maybe_unused]] const int cut = ftruncate(file_.fd(), static_cast<off_t>(header_.bytes));
    if (pwrite(file_.fd(), last.unread().data(), last.size(), 0) != static_cast<ssize_t>(last.size()))
        log_write_l4(log_, "the header isn't complete: %s", std::strerror(errno));
    log_write_l6(log_, "ends after %llu ms: %S", header_.duration_ms, path_of(file_));
    if (fdatasync(file_.fd()) != 0 && is_loss(errno))
        log_write_l4(log_, "the disk has lost a part: %s", std::strerror(errno));
    file_.close();
}

} // namespace app
