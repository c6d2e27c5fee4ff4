/*
 * Queues records by channel and cuts the queues into packets when the framed stream says it can
 * take more: write_block() asks for a turn, handle() passes it to send_next(), divide() shares out
 * the packet and move_part() fills it. In the other direction, handle() puts arriving chunks
 * together into messages for the owner. sent_ counts the bytes taken from the queues, and turns
 * and marks are both measured by it. Whatever changes a queue calls update_room() afterwards, so
 * that the owner hears who may go on.
 */
#include "net/channel_stream.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "actor/wait.h"
#include "base/bytes/writer.h"
#include "base/errors/call_logged.h"
#include "base/text/format.h"
#include "net/socket_exception.h"

namespace vorlix {

namespace {

using std::chrono::milliseconds;

constexpr std::chrono::seconds second{1};
constexpr milliseconds packet_time{50}; // the longest that one packet takes where the rate is limited

// Who minds room() comes nowhere near it. Others cost this process no more memory. The largest record that is
// leaving comes on top: one picture that somebody copies must not hold up his keys for minutes.
constexpr size_t max_queued = 16 << 20;

constexpr uint8_t answer_key = 255; // a newer one tells all that an older one does

} // namespace

channel_stream_t::channel_stream_t(ref_ptr<framed_stream_t> frames, bool start_now)
    : frames_(std::move(frames)) {
    if (start_now)
        start();
}

channel_stream_t::~channel_stream_t() {
    stop();
    call_logged(log_, [this] { flush(); });
}

void channel_stream_t::write_packet(const packet_t& record, uint8_t channel, uint8_t key) {
    byte_fifo_t bytes;
    byte_writer_be_t writer(bytes);
    prot_write_typed(record, writer);
    write_block(bytes.unread(), channel, key);
}

void channel_stream_t::write_block(std::span<const uint8_t> record, uint8_t number, uint8_t key) {
    if (number >= channel_count)
        throw invalid_argument_exception_t("channel");
    if (record.size() > frame_reader_t::default_max_size)
        throw socket_exception_t(string_format("Maximum packet size exceeded (%u).", record.size()));

    // Both checks come before this, so a refused record leaves the queues as they were.
    channel_t& channel = channels_[number];
    // Only a channel that was empty gets a new turn here; one that waits already keeps its own.
    // With 8200 bytes in channel 2 and nothing sent, a first record for channel 7 has its turn at
    // 8200, whatever joins channel 2 later.
    if (channel.queue.empty())
        channel.turn = turn_after(number);
    queued_t& queued = place_for(channel, key);
    channel.size -= queued.bytes.size();
    // Five bytes are the most that a varint of 32 bits takes.
    queued.bytes = byte_fifo_t(static_cast<uint32_t>(record.size() + 5));
    frame_write(queued.bytes, framing_t::varint, record);
    channel.size += queued.bytes.size();
    frames_->request_send();
    update_room();
}

// The newest record of a key takes the place of an older one, or a steady flow of them would never get to the
// front. It doesn't overtake records without a key, though: they may depend on what was sent before them.
channel_stream_t::queued_t& channel_stream_t::place_for(channel_t& channel, uint8_t key) {
    // Goes from the newest record to the oldest and steps over other keys. A record that has begun
    // can't be replaced: its length has left already, and the other end would take the new bytes
    // for the rest of the old ones.
    for (auto queued = channel.queue.rbegin(); key != 0 && queued != channel.queue.rend(); ++queued) {
        if (queued->key == 0 || queued->has_begun)
            break;
        if (queued->key == key)
            return *queued;
    }
    return channel.queue.emplace_back(queued_t{key, byte_fifo_t(0)});
}

void channel_stream_t::flush() {
    while (send_packet(window_.block_size()) > 0)
        ;
}

size_t channel_stream_t::queued_below(uint32_t number) const {
    size_t size = 0;
    for (uint32_t i = 0; i < number; ++i)
        size += channels_[i].size;
    return size;
}

// When all that is in front of this channel now has left.
uint64_t channel_stream_t::turn_after(uint32_t number) const {
    // Channels for bulk count just what is before channel 6, as they don't wait for each other.
    return sent_ + queued_below(std::min<uint32_t>(number, first_bulk_channel));
}

void channel_stream_t::send_next() {
    const auto now = clock_t::now();
    if (rate_limit_ > 0 && now < next_send_) {
        timer_.bind();
        // Rounded up, or the timer could expire before next_send_ and be started again with 0 ms.
        return timer_.start(static_cast<uint32_t>(std::chrono::ceil<milliseconds>(next_send_ - now).count()));
    }
    if (on_the_way_ && on_the_way_->wants_mark(sent_)) {
        way_mark_t mark;
        mark.sent = sent_;
        // The mark waits in channel 0 like a record, and so it can leave even while the way is
        // full.
        on_the_way_->add_mark(sent_, now);
        write_packet(mark, 0);
    }
    uint32_t most = window_.block_size();
    // While the way is full, a packet gets no larger than what channels 0 to 2 have queued. If
    // that is nothing, sending stops here without a new request, and on_mark() makes one when an
    // answer comes.
    if (on_the_way_ && on_the_way_->is_full(sent_))
        most = std::min(most, static_cast<uint32_t>(queued_below(first_large_channel)));
    if (most == 0)
        return; // until more has arrived
    if (rate_limit_ > 0)
        most = static_cast<uint32_t>(std::min<uint64_t>(most, rate_limit_ * packet_time / second));
    const uint32_t sent = send_packet(most);
    if (rate_limit_ > 0) // what a late timer has cost is made up for
        next_send_ = std::max(next_send_, now - packet_time) + sent * clock_t::duration(second) / rate_limit_;
    if (window_.add_sent(sent, now))
        tell_window();
    if (queued_below(channel_count) > 0)
        frames_->request_send();
}

// Returns the bytes taken from the queues, without the chunk headers. The packet's exact size has
// to be known before it is filled: parts of 2 and 5 bytes, each with a byte for the channel and
// one for the size, make 11.
uint32_t channel_stream_t::send_packet(uint32_t most) {
    const auto parts = divide(most);
    const uint32_t sent = std::accumulate(parts.begin(), parts.end(), 0u);
    if (sent > 0) {
        uint32_t size = sent;
        for (const uint32_t part : parts)
            size += part > 0 ? 1 + varint32_size(part) : 0;
        frames_->write_packet(size, [&](byte_fifo_t& packet) {
            for (uint32_t i = 0; i < channel_count; ++i)
                move_part(i, parts[i], packet);
        });
    }
    update_room();
    return sent;
}

// How much of each channel goes into the next packet. Those whose turn has come get a share, however much
// there is in front of them.
std::array<uint32_t, channel_count> channel_stream_t::divide(uint32_t most) {
    // Three passes: a share for each channel whose turn has come, then channels 0 to 5 in order
    // for as much as they have, then the rest in equal shares for bulk. add() takes no more than
    // is left or queued, so the sum can't exceed most.
    std::array<uint32_t, channel_count> parts = {};
    uint32_t left = most;
    const auto missing = [&](uint32_t number) { return channels_[number].size - parts[number]; };
    const auto add = [&](uint32_t number, uint32_t share) {
        const auto more = static_cast<uint32_t>(std::min<size_t>(missing(number), std::min(share, left)));
        parts[number] += more;
        left -= more;
    };
    for (uint32_t i = 0; i < channel_count; ++i) {
        if (channels_[i].size > 0 && sent_ >= channels_[i].turn) {
            add(i, most / channel_count);
            // The next share comes when all that is in front of the channel now has left, and not
            // with the next packet.
            channels_[i].turn = turn_after(i);
        }
    }
    for (uint32_t i = 0; i < first_bulk_channel; ++i)
        add(i, left);
    while (left > 0) { // what one doesn't need of its share is for the others
        uint32_t sharers = 0;
        for (uint32_t i = first_bulk_channel; i < channel_count; ++i)
            sharers += missing(i) > 0;
        if (sharers == 0)
            break;
        // Rounded up, so each round gives out at least one byte and the loop ends. With 12 left
        // and 2, 100 and 100 missing, the first round gives 2, 4 and 4, the second 1 and 1.
        const uint32_t share = (left + sharers - 1) / sharers;
        for (uint32_t i = first_bulk_channel; i < channel_count; ++i)
            add(i, share);
    }
    return parts;
}

void channel_stream_t::move_part(uint32_t number, uint32_t size, byte_fifo_t& packet) {
    if (size == 0)
        return;
    byte_writer_be_t writer(packet);
    writer.write_u8(static_cast<uint8_t>(number));
    writer.write_varint32(size);
    // A chunk may hold several records and end in the middle of one. The size must not exceed what
    // the channel has queued, which divide() sees to; otherwise front() would be called on an
    // empty queue.
    channel_t& channel = channels_[number];
    channel.size -= size;
    sent_ += size;
    while (size > 0) {
        queued_t& queued = channel.queue.front();
        const uint32_t count = std::min(size, queued.bytes.size());
        writer.write_bytes(queued.bytes.unread().first(count));
        queued.bytes.consume(count);
        queued.has_begun = true;
        size -= count;
        if (queued.bytes.is_empty())
            channel.queue.pop_front();
    }
}

uint32_t channel_stream_t::set_window_level(int32_t level) {
    const uint32_t old = window_.set_level(level);
    tell_window();
    return old;
}

void channel_stream_t::tell_window() {
    log_write_l6(
        log_, "level %u: window %u, block %u", window_.level(), window_.size(), window_.block_size());
    update_room();
}

void channel_stream_t::control_congestion() {
    // A second call forgets what was measured. The request matters even with empty queues, because
    // marks are made in send_next().
    on_the_way_.emplace();
    frames_->request_send();
}

void channel_stream_t::on_mark(const way_mark_t& mark) {
    if (!mark.is_answer) {
        way_mark_t answer;
        answer.is_answer = true;
        answer.sent = mark.sent;
        write_packet(answer, 0, answer_key);
    } else if (on_the_way_) {
        // Answers are of use only to who controls congestion. The request afterwards wakes a
        // sender that stopped because the way was full.
        on_the_way_->set_arrived(mark.sent, sent_, queued_below(channel_count) > 0, clock_t::now());
        window_.set_measured(on_the_way_->wanted_reserve(), on_the_way_->rate());
        frames_->request_send();
    }
}

void channel_stream_t::apply_window() {
    has_marks_ = true;
    update_room();
}

// Between the two marks each channel stays as it is.
void channel_stream_t::update_room() {
    // Without marks, every channel has room, however much is queued.
    const bool has_marks = has_marks_ || rate_limit_ > 0;
    channel_set_t room = room_;
    size_t in_front = frames_->pending_output(), all = in_front, largest = 0;
    for (uint32_t i = 0; i < channel_count; ++i) {
        const size_t queued = in_front + channels_[i].size;
        if (!has_marks || queued <= window_.lower_mark())
            room.set(i);
        else if (queued > window_.upper_mark())
            room.reset(i);
        // What waits in channels 0 to 5 counts for all behind them, what waits in one for bulk
        // only for itself. With an upper mark of 10922, 12002 bytes in channel 6 stop that one,
        // but the same in channel 3 stop 3 to 10.
        if (i < first_bulk_channel)
            in_front = queued;
        all += channels_[i].size;
        if (!channels_[i].queue.empty())
            largest = std::max<size_t>(largest, channels_[i].queue.front().bytes.size());
    }
    // Set at 16 MiB and cleared below 8, or it would change with each packet near the limit.
    const bool is_overfull = all - largest >= (is_overfull_ ? max_queued / 2 : max_queued);
    const bool has_changed = room != room_ || is_overfull != is_overfull_;
    room_ = room;
    is_overfull_ = is_overfull;
    // The number may be the same as last time: room_ can also change behind the first channel that
    // is stopped.
    if (has_changed)
        port_actor_t::send<block_limit_msg_t>(block_limit());
}

uint32_t channel_stream_t::block_limit() const {
    uint32_t number = 0;
    while (number < channel_count && room_[number])
        ++number;
    return number;
}

void channel_stream_t::set_rate_limit(uint32_t kib_per_second) {
    rate_limit_ = kib_per_second < 10 ? 0 : uint64_t{kib_per_second} * 1024;
    // The new rate owes nothing to the old one. A timer that is running still expires and asks for
    // a turn.
    next_send_ = {};
}

// Returns what the owner should get: null for what is dealt with here, and the message itself if
// it belongs to somebody else.
ref_ptr<fiber::msg_t> channel_stream_t::handle(ref_ptr<fiber::msg_t> message) {
    if (msg_cast<framed_stream_t::send_ntf_msg_t>(*message, *frames_)) {
        send_next();
        return nullptr;
    }
    if (msg_cast<fiber::timer_t::expired_msg_t>(*message, timer_)) {
        frames_->request_send();
        return nullptr;
    }
    const auto* const data = msg_cast<framed_stream_t::data_msg_t>(*message, *frames_);
    if (!data)
        return message;

    messages_t messages;
    const auto on_record = [&](uint8_t channel, blob_t record) {
        add_record(channel, std::move(record), messages);
    };
    // After an error nothing more is read, but records completed earlier in the same packet still
    // reach the owner.
    if (!is_broken_ && !reader_.read(data->packet, on_record)) {
        is_broken_ = true;
        frames_->post_close(result_protocol_error);
    }
    if (messages.empty())
        return nullptr;
    fiber::mailbox_t others;
    // Only one message can be returned, so the others are posted, in their order.
    for (size_t i = 1; i < messages.size(); ++i)
        others.post(std::move(messages[i]));
    return std::move(messages.front());
}

// The first byte of a record is its type. An empty record has none, and one that can't be read as
// its class yields no object: both go on as blobs. Marks end here and never reach the owner.
void channel_stream_t::add_record(uint8_t channel, blob_t record, messages_t& messages) {
    ref_ptr<packet_t> read;
    if (!record.is_empty() && records().has(*record.data()))
        read = read_record(record);
    if (const auto mark = packet_cast<way_mark_t>(read))
        return on_mark(*mark);
    // Without an object the first byte isn't looked at, as the record may be empty.
    const bool is_blob = !read || also_as_blob_[*record.data()];
    if (read)
        messages.push_back(make_ref<record_msg_t>(this, std::move(read), uint16_t{0}, uint16_t{channel}));
    if (is_blob)
        messages.push_back(make_ref<blob_msg_t>(this, std::move(record), uint16_t{0}, uint16_t{channel}));
}

} // namespace vorlix
