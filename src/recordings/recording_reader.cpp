#include "recordings/recording_reader.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "base/errors/log.h"
#include "net/framing.h"

namespace app {

namespace {

constexpr size_t buffer_size = 256 << 10;
constexpr uint32_t longest_header = 64 << 10;
constexpr uint32_t longest_record = vorlix::frame_reader_t::default_max_size; // that a session carries

} // namespace

result_t recording_reader_t::open(const string_t& path) {
    static const log_source_t log("recording");
    file_.reset(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)); // it may be a fifo
    struct stat found;
    if (file_.fd() < 0 || fstat(file_.fd(), &found) != 0 || !S_ISREG(found.st_mode))
        return playback_file_not_found;
    size_ = static_cast<uint64_t>(found.st_size);
    const result_t result = read_header();
    if (!result.is_success()) {
        log_write_l4(log, "%S: %S", path, result.to_string());
        return result;
    }
    start_ = position_;
    const bool is_cut = header_.bytes > size_; // as a copy for which there was no room
    if (header_.duration_ms == 0 || is_cut) {  // or its computer has crashed meanwhile
        header_.duration_ms = 0;
        while (const auto head = next_head()) {
            header_.duration_ms = std::max(header_.duration_ms, head->time_ms);
            skip(head->size);
        }
        rewind();
    }
    log_write_l6(log,
                 "%S, version %u: %llu ms, %S (%u), %S (%u)",
                 path,
                 header_.version,
                 header_.duration_ms,
                 header_.remote_name,
                 header_.remote_id,
                 header_.local_name,
                 header_.local_id);
    return result_success;
}

result_t recording_reader_t::read_header() {
    constexpr uint16_t last_version = 2;
    uint8_t magic[sizeof(recording_magic)] = {};
    if (!read(magic))
        return playback_file_damaged;
    if (!std::ranges::equal(magic, recording_magic))
        return playback_file_invalid;
    byte_reader_be_t size_reader(look(4));
    uint32_t size = 0;
    size_reader.read_u32(size);
    if (size_reader.failed() || size > left() - 4 || size > longest_header)
        return playback_file_damaged;
    skip(4);
    byte_reader_be_t reader(look(size));
    record_io_t(reader).record(header_);
    skip(size);
    const bool is_known = header_.version >= 1 && header_.version <= last_version &&
                          header_.flags <= recording_header_t::full_chroma;
    if (!is_known)
        return playback_file_invalid;
    return reader.failed() ? result_t(playback_file_damaged) : result_success;
}

void recording_reader_t::rewind() {
    position_ = start_;
    is_damaged_ = false;
}

std::optional<recorded_t> recording_reader_t::next_head() {
    const auto bytes = look(2 + recorded_t::longest);
    uint32_t used = 0;
    const auto head = recorded_t::read(bytes, used);
    // The last record may be half there: then the film ends before it.
    is_damaged_ |= !head && bytes.size() == 2 + recorded_t::longest;
    if (!head || head->size > left() - used)
        return {};
    if (head->size > longest_record) {
        is_damaged_ = true;
        return {};
    }
    skip(used);
    return head;
}

std::optional<recording_reader_t::record_t> recording_reader_t::next() {
    const auto head = next_head();
    if (!head)
        return {};
    record_t record{*head, blob_alloc(head->size)};
    if (!read({record.bytes.writable(), head->size}))
        return {};
    return record;
}

void recording_reader_t::skip(uint64_t count) {
    position_ += std::min(count, left());
}

std::span<const uint8_t> recording_reader_t::look(size_t count) {
    count = std::min<uint64_t>(count, left());
    if (position_ < buffer_at_ || position_ + count > buffer_at_ + buffer_.size()) {
        buffer_.resize(std::max(count, buffer_size));
        const ssize_t got = pread(file_.fd(), buffer_.data(), buffer_.size(), static_cast<off_t>(position_));
        is_damaged_ |= got <= 0 && count > 0; // a broken disk, or somebody has cut it
        buffer_.resize(got > 0 ? static_cast<size_t>(got) : 0);
        buffer_at_ = position_;
    }
    const size_t at = position_ - buffer_at_;
    return std::span(buffer_).subspan(at, std::min(count, buffer_.size() - at));
}

bool recording_reader_t::read(std::span<uint8_t> to) {
    while (!to.empty()) {
        const auto bytes = look(std::min(to.size(), buffer_size));
        if (bytes.empty())
            return false;
        std::ranges::copy(bytes, to.begin());
        skip(bytes.size());
        to = to.subspan(bytes.size());
    }
    return true;
}

} // namespace app
