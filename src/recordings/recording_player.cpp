#include "recordings/recording_player.h"

#include <algorithm>
#include <cmath>
#include <condition_variable>
#include <mutex>

#include "base/system/clocks.h"
#include "base/threads/disk_thread.h"
#include "base/threads/msg_port.h"
#include "channels/sound_record.h"
#include "display/tile_coding.h"
#include "ipc/records.h"
#include "protocol/record_bytes.h"
#include "recordings/recording_reader.h"

namespace app {

namespace {

constexpr uint64_t near_ms = 1000;      // a seek to there counts for nothing
constexpr uint64_t most_late_ms = 1000; // then the film waits for its screen

// Read ahead while the ones before are decoded. A new aim waits for them.
constexpr size_t most_records = 32;
constexpr size_t most_bytes = 256 << 10;

using records_t = std::vector<blob_t>;

// The viewer's pointer was seen like that of the host's user.
blob_t place_of(const blob_t& moved) {
    peer::pointer_t pointer;
    byte_reader_be_t reader(moved.bytes().subspan(1));
    pointer.read_body(reader);
    peer::pointer_place_t place;
    place.x = pointer.x;
    place.y = pointer.y;
    return record_bytes(place);
}

} // namespace

class recording_player_t::film_t : public std::enable_shared_from_this<film_t> {
public:
    film_t(string_t path, dispatcher_t& handlers, screen_t screen)
        : path_(std::move(path)), screen_(std::move(screen)), port_(handlers) {}

    void start();
    void close();
    template <class Change>
    void change(Change change) {
        const std::lock_guard guard(mutex_);
        change(*this);
        has_news_.notify_one();
    }
    status_t status() const;
    void seek(uint64_t to_ms);

    record_receiver_t receiver;

    // With the lock
    scaled_clock_t clock{true}; // of the film
    bool is_rewinding = false;
    std::optional<uint64_t> aim_ms;

private:
    struct step_t {
        enum kind_t : uint8_t { closes, fails, rewinds, arrives, plays } kind;
        bool is_on_way = false; // to an aim
        uint64_t until_ms = 0;  // all that is due
        bool with_sound = false;
    };

    void run();
    step_t next_step(); // waits for it
    bool take(const step_t& step);
    void hold(bool on);
    records_t read_until(uint64_t time_ms, bool with_sound);
    void deliver(const records_t& records) const;
    uint64_t position_ms() const { return aim_ms ? reached_ms_ : std::min(clock.now_ms(), length_ms_); }

    const string_t path_;
    const screen_t screen_;
    msg_port_t port_;

    mutable std::mutex mutex_; // guards what is above, too
    std::condition_variable has_news_;
    bool is_closed_ = false;
    uint64_t length_ms_ = 0;
    uint64_t reached_ms_ = 0; // on the way to the aim

    // Only for the film's thread
    recording_reader_t reader_;
    std::optional<recording_reader_t::record_t> next_;
    uint64_t read_ms_ = 0; // when the one before it was recorded, which the screen gets
    bool is_held_ = false;
    bool has_picture_ = false;
};

void recording_player_t::film_t::start() {
    port_.open();
    if (!disk_thread_t::run([film = shared_from_this()] { film->run(); }))
        port_.post([this] { screen_.on_end(playback_file_not_found); });
}

void recording_player_t::film_t::close() {
    change([](film_t& film) { film.is_closed_ = true; });
    port_.close();
}

recording_player_t::status_t recording_player_t::film_t::status() const {
    const std::lock_guard guard(mutex_);
    return {.position_ms = position_ms(),
            .length_ms = length_ms_,
            .aim_ms = aim_ms,
            .is_paused = clock.is_paused()};
}

void recording_player_t::film_t::seek(uint64_t to_ms) {
    const std::lock_guard guard(mutex_);
    const uint64_t now = position_ms();
    to_ms = std::min(to_ms, length_ms_);
    if (!aim_ms && std::max(now, to_ms) - std::min(now, to_ms) < near_ms)
        return;
    reached_ms_ = now;
    aim_ms = to_ms;
    has_news_.notify_one();
}

// --- On its thread

void recording_player_t::film_t::run() {
    const result_t result = reader_.open(path_);
    if (!result.is_success())
        return port_.post([this, result] { screen_.on_end(result); });
    change([](film_t& film) {
        film.length_ms_ = film.reader_.header().duration_ms;
        film.clock.reset();
    });
    port_.post([this, header = reader_.header()] { screen_.on_open(header); });
    next_ = reader_.next();
    while (take(next_step())) {
    }
}

recording_player_t::film_t::step_t recording_player_t::film_t::next_step() {
    constexpr double longest_wait_ms = 1e6;
    std::unique_lock lock(mutex_);
    for (;;) {
        if (is_closed_)
            return {step_t::closes};
        const bool is_behind = aim_ms && *aim_ms < read_ms_;
        if (std::exchange(is_rewinding, false) || is_behind) {
            reached_ms_ = read_ms_ = 0;
            return {step_t::rewinds, aim_ms.has_value()};
        }
        const uint64_t now = aim_ms.value_or(clock.now_ms());
        if (next_ && next_->head.time_ms <= now) {
            reached_ms_ = next_->head.time_ms;
            if (!aim_ms && now - reached_ms_ > most_late_ms)
                clock.set_time(reached_ms_);
            return {step_t::plays, aim_ms.has_value(), now, !aim_ms && clock.rate() == 1};
        }
        if (aim_ms) {
            clock.set_time(*std::exchange(aim_ms, {}));
            return {step_t::arrives};
        }
        const bool shows_nothing = // the power went in its first second
            !next_ && !has_picture_ && reader_.header().bytes == 0;
        if (reader_.is_damaged() || shows_nothing)
            return {step_t::fails};
        if (!next_ || clock.is_paused()) {
            has_news_.wait(lock);
        } else {
            const double wait_ms = static_cast<double>(next_->head.time_ms - now) / clock.rate();
            has_news_.wait_for(lock,
                               std::chrono::duration<double, std::milli>(std::min(wait_ms, longest_wait_ms)));
        }
    }
}

bool recording_player_t::film_t::take(const step_t& step) {
    switch (step.kind) {
    case step_t::closes:
        return false;
    case step_t::fails:
        port_.post([this] { screen_.on_end(playback_file_damaged); });
        return false;
    case step_t::rewinds:
        reader_.rewind();
        next_ = reader_.next();
        port_.post(screen_.on_rewind);
        break;
    case step_t::arrives:
        break;
    case step_t::plays: {
        hold(step.is_on_way);
        const records_t records = read_until(step.until_ms, step.with_sound);
        port_.send([] {}); // those before have been decoded
        port_.post([this, records] { deliver(records); });
        break;
    }
    }
    hold(step.is_on_way);
    return true;
}

void recording_player_t::film_t::hold(bool on) {
    if (std::exchange(is_held_, on) != on)
        port_.post([this, on] { screen_.hold(on); });
}

records_t recording_player_t::film_t::read_until(uint64_t time_ms, bool with_sound) {
    records_t records;
    size_t bytes = 0;
    for (; next_ && next_->head.time_ms <= time_ms && records.size() < most_records && bytes < most_bytes;
         next_ = reader_.next()) {
        read_ms_ = next_->head.time_ms;
        if (next_->bytes.is_empty())
            continue;
        const uint8_t type = next_->bytes.data()[0];
        bytes += next_->bytes.size();
        has_picture_ |= type == peer::batch_t::packet_info.type;
        if (!next_->head.is_from_viewer && (with_sound || type != peer::sound_t::packet_info.type))
            records.push_back(next_->bytes);
        else if (next_->head.is_from_viewer && type == peer::pointer_t::packet_info.type)
            records.push_back(place_of(next_->bytes));
    }
    return records;
}

void recording_player_t::film_t::deliver(const records_t& records) const {
    for (const blob_t& record : records) {
        auto forward = make_ref<local::session_forward_t>();
        forward->record = record;
        receiver.deliver([&](const prot_registry_t&) { return ref_ptr<packet_t>(forward); });
    }
}

// --- For its owner

recording_player_t::recording_player_t(const string_t& path, dispatcher_t& handlers, screen_t screen)
    : film_(std::make_shared<film_t>(path, handlers, std::move(screen))) {}
recording_player_t::~recording_player_t() {
    stop();
}

void recording_player_t::start() {
    film_->start();
}
void recording_player_t::stop() {
    film_->close();
}

recording_player_t::status_t recording_player_t::status() const {
    return film_->status();
}

void recording_player_t::set_paused(bool on) {
    film_->change([on](film_t& film) { film.clock.set_paused(on); });
}

void recording_player_t::set_speed(double factor) {
    if (std::isfinite(factor) && factor > 0)
        film_->change([factor](film_t& film) { film.clock.set_rate(factor); });
}

void recording_player_t::seek(uint64_t to_ms) {
    film_->seek(to_ms);
}

void recording_player_t::restart() {
    film_->change([](film_t& film) {
        film.aim_ms.reset();
        film.is_rewinding = true;
        film.clock.reset();
    });
}

void recording_player_t::add_handler(record_handler_t handler) {
    film_->receiver.add_handler(std::move(handler));
}
void recording_player_t::remove_handler(uint8_t type) {
    film_->receiver.remove_handler(type);
}

} // namespace app
