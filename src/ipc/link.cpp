/*
 * Carries records between two processes through two rings in shared memory, each record behind its
 * length in four bytes. A sender writes into its ring what has room and keeps the rest in output_,
 * which on_wakeup() flushes once the reader has made room. The reader copies from the other ring
 * into a buffer or a large block, and cuts the records out there. Each side publishes its position
 * first and then looks whether the other sleeps, while a sleeper first says so and then looks at
 * the position; this order keeps wakeups from getting lost.
 */
#include "ipc/link.h"

#include <linux/futex.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/bytes/reader.h"
#include "base/bytes/writer.h"
#include "base/errors/exception.h"
#include "ipc/link_memory.h"
#include "ipc/records.h"

namespace app {

namespace {

constexpr uint32_t length_size = sizeof(uint32_t);
constexpr uint32_t buffer_size = 16 << 10;
constexpr uint32_t copied_at_once = 64 << 10;   // so the other end goes on while this one still copies
constexpr uint32_t first_large_block = 4 << 20; // beyond it, memory grows with the bytes that come
constexpr uint32_t large_turn = 256 << 10;      // of a large record, before others have their turn
constexpr uint32_t max_links_waiting = 32;
constexpr timespec longest_nap{.tv_sec = 0, .tv_nsec = 200'000};

// Forwarded session records aren't addressed to the other process itself. Both ends must count
// alike, or has_unheard() goes wrong.
bool is_word(uint8_t type) {
    return type != local::session_forward_t::packet_info.type;
}

} // namespace

link_t::link_t(link_end_t end)
    : is_service_(end.is_service), socket_(std::move(end.socket)), memory_(std::move(end.memory)),
      out_(is_service_ ? static_cast<link_memory_t*>(memory_.data())->from_service
                       : static_cast<link_memory_t*>(memory_.data())->to_service),
      in_(is_service_ ? static_cast<link_memory_t*>(memory_.data())->to_service
                      : static_cast<link_memory_t*>(memory_.data())->from_service),
      buffer_(std::make_unique_for_overwrite<uint8_t[]>(buffer_size)) {}

void link_t::send(const packet_t& record) {
    const std::lock_guard guard(send_mutex_);
    if (has_ended_)
        return;
    out_.words += is_word(record.type());
    if (output_.size() >= max_output)
        return break_off("the other end doesn't read");

    record_out_.consume(record_out_.size());
    std::vector<byte_writer_t::noted_t> large;
    byte_writer_be_t writer(record_out_);
    writer.note_blobs(large);
    writer.write_u32(0);
    const uint32_t size = prot_write_typed(record, writer);
    if (size > max_record)
        return log_write_l4(log_, "a record of type %u has %u bytes, which is too much", record.type(), size);
    writer.set_size(0);
    writer.write_u32(size);
    writer.set_size(length_size + size);

    // Once something waits in the output, all later bytes must queue behind it, or they would
    // overtake it in the ring.
    const auto write = [&](const auto& bytes, const auto& from) {
        const uint32_t done = output_.is_empty() ? write_ring(bytes) : 0;
        if (done < bytes.size())
            output_.append(from(done));
    };
    uint32_t position = 0;
    // Large blobs are written from their own memory. The offsets count them, though record_out_
    // lacks them: with blobs of 5000 bytes at 10 and 5020, the loop writes 10 bytes, the first
    // blob, 5020 - 5010 = 10 bytes and the second blob.
    for (const auto& [begin, blob] : large) {
        const auto before = record_out_.unread().first(begin - position);
        write(before, [&](uint32_t done) { return before.subspan(done); });
        write(blob, [&](uint32_t done) { return blob.slice_from(done); });
        record_out_.consume(begin - position);
        position = begin + blob.size();
    }
    const auto rest = record_out_.unread();
    write(rest, [&](uint32_t done) { return rest.subspan(done); });
}

// True when nothing is left.
bool link_t::flush() {
    while (const uint32_t done = write_ring(output_.front()))
        output_.consume(done);
    return output_.is_empty();
}

// Returns how many bytes had room. A wakeup comes when there is some for the others.
uint32_t link_t::write_ring(std::span<const uint8_t> bytes) {
    size_t done = 0;
    for (bool has_napped = false, is_announced = false; done < bytes.size();) {
        // Positions only grow, and wrap at 2^32, so their difference is the number of unread
        // bytes. The shared one is read again only when the known room is too small.
        if (link_ring_t::size - (written_ - out_read_) < bytes.size() - done)
            out_read_ = out_.read;
        const uint32_t used = written_ - out_read_;
        // The other end can store anything there. A position ahead of written_ is caught too, as
        // the unsigned difference becomes huge.
        if (used > link_ring_t::size) {
            break_off("the reader's position is wrong");
            break;
        }
        if (used == link_ring_t::size) {
            // Only the process naps, once in a call; a slow reader doesn't hold up the service
            // here.
            if (!is_service_ && !is_waiting_ && !std::exchange(has_napped, true)) {
                nap(out_.writer_sleeps, out_.read, out_read_);
                continue;
            }
            is_waiting_ = true;
            if (is_announced)
                break;
            out_.writer_sleeps = until_byte; // and look again: the reader may not have seen it
            is_announced = true;
            continue;
        }
        const uint32_t place = written_ % link_ring_t::size;
        // With a ring of 1 MiB, written_ at 1,048,600 and 448,600 bytes unread, 100,000 bytes go
        // to place 24 in two rounds, of 65,536 and 34,464. At the ring's end a round stops short,
        // and the next begins at place 0.
        const size_t count = std::min<size_t>(
            {bytes.size() - done, link_ring_t::size - used, link_ring_t::size - place, copied_at_once});
        std::memcpy(out_.bytes.data() + place, bytes.data() + done, count);
        done += count;
        written_ += static_cast<uint32_t>(count);
        // Only after the copy: the reader takes whatever lies before this position as complete.
        out_.written = written_;
        wake(out_.reader_sleeps);
    }
    return static_cast<uint32_t>(done);
}

uint32_t link_t::pending_output() const {
    const std::lock_guard guard(send_mutex_);
    return output_.size();
}

void link_t::wake(std::atomic<uint32_t>& sleeps) {
    if (sleeps == awake)
        return;
    // The exchange takes the note away, so one sleep gets one wakeup, and it reads the value just
    // once, since the other process may change it.
    const uint32_t how = sleeps.exchange(awake);
    if (how == until_wake)
        syscall(SYS_futex, &sleeps, FUTEX_WAKE, 1, nullptr, nullptr, 0);
    else if (how != awake)
        link_write_byte(socket_, link_byte_t::wake);
}

// Until the other end moves its position on.
void link_t::nap(std::atomic<uint32_t>& sleeps, const std::atomic<uint32_t>& position, uint32_t known) {
    sleeps = until_wake;
    // A position that moved before the note was set is found here. A wake after this look changes
    // the word, and then the kernel doesn't let the thread sleep.
    if (position == known)
        syscall(SYS_futex, &sleeps, FUTEX_WAIT, until_wake, &longest_nap, nullptr, 0);
    sleeps = awake;
}

void link_t::nap() {
    if (buffer_start_ == buffer_end_ && !has_ended_)
        nap(in_.reader_sleeps, in_.written, read_);
}

void link_t::end() {
    has_ended_ = true;
    // Makes the socket readable at both ends, so that both watchers wake. The rings stay mapped,
    // and what is in them can still be read.
    shutdown(socket_.fd(), SHUT_RDWR);
}

void link_t::break_off(const char* reason) {
    log_write_l4(log_, "a link is broken off: %s", reason);
    end();
}

link_t::news_t link_t::on_wakeup() {
    news_t news;
    std::deque<link_end_t> links;
    link_bytes_t bytes;
    if (!is_service_)
        bytes.new_links = &links;
    news.has_ended = !link_read_bytes(socket_, bytes);
    news.has_links = !links.empty();
    {
        const std::lock_guard guard(links_mutex_);
        // The other end may send more of these bytes than it got links, and the count mustn't wrap
        // below zero.
        links_waiting_ -= std::min(links_waiting_, bytes.taken);
        std::ranges::move(links, std::back_inserter(new_links_));
    }
    const std::lock_guard guard(send_mutex_);
    if (news.has_ended) {
        // Set under the send mutex, so no send() can fill the output again after it is cleared.
        has_ended_ = true;
        output_.clear();
    } else if (is_waiting_ && flush()) {
        is_waiting_ = false;
        news.has_room = true;
    }
    return news;
}

ref_ptr<packet_t> link_t::read(const prot_registry_t& records) const {
    byte_reader_be_t reader(received_);
    if (received_.data() == large_.data())
        reader.share(large_);
    try {
        return records.read(reader);
    } catch (const exception_t& exception) { // a class may raise more than the registry catches
        log_write_l4(log_, "a record can't be read: %S", exception.message());
        return nullptr;
    }
}

blob_t link_t::received() const {
    return received_.data() == large_.data() ? large_ : blob_t(received_);
}

std::span<const uint8_t> link_t::receive() {
    received_ = next_record();
    heard_ += !received_.empty() && is_word(received_.front());
    return received_;
}

bool link_t::has_unheard() const {
    // The signed difference survives a wrap: words at 1 and heard_ at 4,294,967,295 give 2, so
    // something is unheard.
    return static_cast<int32_t>(in_.words - heard_) > 0;
}

std::span<const uint8_t> link_t::next_record() {
    if (large_size_ && large_filled_ == large_size_) { // it was returned the last time
        large_.reset();
        large_size_ = large_filled_ = 0;
    }
    while (!is_broken_) {
        if (large_size_)
            return fill_large() ? large_.bytes() : std::span<const uint8_t>();

        const std::span<const uint8_t> bytes(buffer_.get() + buffer_start_, buffer_end_ - buffer_start_);
        if (bytes.size() >= length_size) {
            uint32_t size = 0;
            byte_reader_be_t(bytes).read_u32(size);
            // The length comes from the private buffer, so the other end can't change it after
            // this check. 0 is refused because receive() looks at the type code of each record.
            if (size == 0 || size > max_record) {
                is_broken_ = true;
                break_off("no record has such a length");
                return {};
            }
            const auto record = bytes.subspan(length_size);
            if (record.size() >= size) {
                buffer_start_ += length_size + size;
                return record.first(size);
            }
            // From 16,381 bytes on, a record doesn't fit into the buffer behind its length. All
            // that is buffered after the length belongs to it, so the buffer is empty afterwards.
            if (size > buffer_size - length_size) {
                large_ = blob_alloc(std::min(size, first_large_block));
                std::ranges::copy(record, large_.writable());
                large_size_ = size;
                large_filled_ = static_cast<uint32_t>(record.size());
                buffer_start_ = buffer_end_ = 0;
                continue;
            }
        }
        if (!fill_buffer())
            return {};
    }
    return {};
}

bool link_t::fill_buffer() {
    // Moves a begun record to the front. It is smaller than the buffer, so there is room to read
    // into, and a count of 0 means an empty ring or a broken link.
    std::memmove(buffer_.get(), buffer_.get() + buffer_start_, buffer_end_ - buffer_start_);
    buffer_end_ -= std::exchange(buffer_start_, 0);
    const uint32_t count = read_ring({buffer_.get() + buffer_end_, buffer_size - buffer_end_});
    buffer_end_ += count;
    return count > 0;
}

// A process that always has more would hold up all other links. What one has left behind comes at once.
bool link_t::fill_large() {
    for (uint32_t copied = 0; large_filled_ < large_size_;) {
        // More may already lie in the ring; prepare_sleep() then returns false, so the caller
        // knows to come back.
        if (copied >= large_turn && !has_ended_)
            return false;
        if (large_filled_ == large_.size()) {
            // A record of 10 MiB gets blocks of 4, 8 and 10 MiB, each only when the last one is
            // full.
            blob_t larger = blob_alloc(std::min(large_size_, 2 * large_filled_));
            std::ranges::copy(large_.bytes(), larger.writable());
            large_ = std::move(larger);
        }
        const uint32_t count = read_ring({large_.writable() + large_filled_, large_.size() - large_filled_});
        if (count == 0)
            return false;
        large_filled_ += count;
        copied += count;
    }
    return true;
}

uint32_t link_t::read_ring(std::span<uint8_t> to) {
    if (in_written_ == read_ && !is_rest_) {
        // Read before the position, so that all that was written before the end is included. From
        // then on the position is final, or a writer that goes on could keep the reader busy
        // forever.
        is_rest_ = has_ended_; // who has left may still write
        in_written_ = in_.written;
    }
    const uint32_t unread = in_written_ - read_;
    if (unread > link_ring_t::size) {
        is_broken_ = true;
        break_off("the writer's position is wrong");
        return 0;
    }
    const uint32_t place = read_ % link_ring_t::size;
    const auto count = static_cast<uint32_t>(
        std::min<size_t>({to.size(), unread, link_ring_t::size - place, copied_at_once}));
    if (count == 0)
        return 0;
    std::memcpy(to.data(), in_.bytes.data() + place, count);
    read_ += count;
    in_.read = read_;
    // With a ring of 1 MiB, a sleeping writer is woken once no more than 512 KiB are unread.
    if (in_written_ - read_ <= link_ring_t::size / 2) // or the two would take turns with every few bytes
        wake(in_.writer_sleeps);
    return count;
}

bool link_t::prepare_sleep() {
    in_.reader_sleeps = until_byte;
    // A broken link may sleep although bytes remain: nothing will read them, and the caller would
    // spin.
    if (is_broken_ || in_.written == read_)
        return true;
    in_.reader_sleeps = awake;
    return false;
}

link_end_t link_t::open_link() {
    const std::lock_guard guard(links_mutex_);
    if (links_waiting_ == max_links_waiting)
        return {};
    link_end_t end = link_give_new(socket_);
    links_waiting_ += end.is_valid();
    return end;
}

link_end_t link_t::accept_link() {
    const std::lock_guard guard(links_mutex_);
    if (new_links_.empty())
        return {};
    link_end_t end = std::move(new_links_.front());
    new_links_.pop_front();
    link_write_byte(socket_, link_byte_t::taken);
    return end;
}

bool link_t::is_other_gone() const {
    // With no events asked for, poll() still reports a hang-up or an error, but not bytes that
    // wait to be read.
    pollfd state{.fd = socket_.fd(), .events = 0, .revents = 0};
    return ::poll(&state, 1, 0) > 0;
}

} // namespace app
