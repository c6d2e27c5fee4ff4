#include "recordings/recorder.h"

#include <algorithm>

#include "actor/timer.h"
#include "actor/wait.h"
#include "base/net/host.h"
#include "base/system/clocks.h"
#include "base/system/user.h"
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "channels/sound_record.h"
#include "display/cursor_shape.h"
#include "display/tile_coding.h"
#include "ipc/records.h"
#include "protocol/peer/session_command.h"
#include "protocol/record_bytes.h"
#include "recordings/recording_queue.h"
#include "recordings/recording_records.h"

namespace app {

using local::recording_state_t;
using peer::stream_control_t;

namespace {

constexpr uint64_t little_waiting = 1 << 20;
constexpr uint32_t longest_gathered_ms = 500; // so much is lost when this process dies
constexpr uint32_t farewell_ms = 2000;        // for the last bytes, unless the disk hangs
constexpr size_t longest_name = 200;          // of a file, without its number

// The records that are kept, and where each has the number that it bears in its stream.
struct kept_t {
    enum stream_t : uint8_t { screen, sound, none };

    uint8_t type;
    stream_t stream = none;
    uint32_t number_at = 0;
};
constexpr kept_t kept_records[] = {
    {peer::monitors_t::packet_info.type, kept_t::screen, 1},
    {peer::format_t::packet_info.type, kept_t::screen, 10},
    {peer::batch_t::packet_info.type, kept_t::screen, 1},
    {stream_control_t::packet_info.type, kept_t::screen, 2}, // or of the sound
    {peer::sound_t::packet_info.type, kept_t::sound, 1},
    {peer::cursor_t::packet_info.type},
    {peer::pointer_place_t::packet_info.type},
};

constexpr size_t mode_at = 9; // in a batch of tiles. That of pictures at 4:2:0 begins with their bits

string_t name_of(uint32_t id, const string_t& alias, const string_t& otherwise) {
    const string_t number = id ? string_format("%u", id) : otherwise;
    return alias.is_empty() ? number : string_format("%S (%S)", alias, number);
}

// The other computer has chosen a part of it.
string_t file_name(const string_t& wanted) {
    std::string name;
    for (const char c : wanted.view()) {
        if (static_cast<unsigned char>(c) >= ' ' && c != 127)
            name += std::string_view(":/\\<>|\"*?").find(c) == std::string_view::npos ? c : '-';
    }
    return utf8_cut(name, longest_name);
}

bool records_anything(service_line_t& line) {
    return line.process().settings().read_bool("kl.features.sess_record").value_or(true);
}

// The viewer's service gives none: it has to be allowed by the host.
std::vector<permission_id_t> rights_by(service_line_t& line) {
    const bool is_offered = line.side() == session_side_t::host && records_anything(line);
    return is_offered ? std::vector{permission_id_t::record_session} : std::vector<permission_id_t>();
}

class recorder_t final : public service_feature_t {
public:
    explicit recorder_t(service_line_t& line) : service_feature_t(rights_by(line)), line_(line) {}

private:
    FIBER_NOTICE(end_msg_t); // all is written, or it has failed

    // The numbers in a film count on, whatever is left out between two records.
    class numbering_t {
    public:
        uint8_t map(uint8_t number) {
            if (!shift_)
                shift_ = static_cast<uint8_t>(next_ - number);
            const auto mapped = static_cast<uint8_t>(number + *shift_);
            next_ = static_cast<uint8_t>(mapped + 1);
            return mapped;
        }
        void go_on() { shift_.reset(); } // with whatever number comes next

    private:
        uint8_t next_ = 0;
        std::optional<uint8_t> shift_;
    };

    enum class state_t : uint8_t {
        off,
        waits_for_disk,
        waits_for_reset,
        records,
    };

    std::vector<service_route_t> routes() override { return {from_local(this, &recorder_t::on_order)}; }
    void on_rights_changed() override;
    void on_line_changed() override;
    bool handle(const fiber::msg_t& message) override;
    bool watches() const override { return is_stream_new_ || state_ != state_t::off; }
    void on_passing(std::span<const uint8_t> record, service_route_t::source_t from) override;
    void finish() override;

    void on_order(const local::recording_order_t& order);
    bool may_record() const;
    void begin();
    void stop(recording_state_t::state_t why);
    void tell_state(recording_state_t::state_t state);
    void request_reset();

    void on_pointer(std::span<const uint8_t> record);
    void keep(std::span<const uint8_t> record, const kept_t& kept, bool is_from_viewer = false);
    void keep_resets();
    recording_queue_t::order_t new_film() const;

    log_source_t log_{"recorder"};
    service_line_t& line_;
    bool is_wanted_ = false;
    string_t folder_;
    state_t state_ = state_t::off;
    recording_state_t::state_t told_ = recording_state_t::off;
    bool is_stream_new_ = true; // nothing of the screen has passed yet

    struct film_t {
        film_t() {}
        std::shared_ptr<fiber::sender_t> end; // of its end_msg_t
        std::optional<recording_queue_t> queue;
        fiber::timer_t gathering; // from the first record that hasn't been passed on
        bool is_gathering = false;
        uint32_t user_id = 0;
        std::optional<uint64_t> start_ms; // of the first picture
        numbering_t numbers[2];           // of screen and sound
    };
    std::optional<film_t> film_; // from the first record on
};

} // namespace

// --- When

void recorder_t::on_order(const local::recording_order_t& order) {
    const bool has_new_user = film_ && film_->user_id != line_.process_here().user_id;
    is_wanted_ = order.is_on;
    folder_ = order.folder;
    is_stream_new_ |= order.is_new_stream;
    if (!order.is_on || has_new_user) // nobody gets the screen of another user
        stop(recording_state_t::off);
    if (order.is_new_stream && state_ > state_t::waits_for_disk) {
        state_ = state_t::records;
        keep_resets();
    }
    begin();
}

bool recorder_t::may_record() const {
    return line_.side() == session_side_t::host ||
           line_.rights().state(permission_id_t::record_session).is_allowed();
}

void recorder_t::on_rights_changed() {
    if (may_record())
        return begin();
    if (state_ == state_t::off)
        return; // it begins with the right
    is_wanted_ = false;
    stop(recording_state_t::off);
}

void recorder_t::begin() {
    if (!is_wanted_ || state_ != state_t::off || !may_record() || !records_anything(line_))
        return;
    state_ = is_stream_new_ ? state_t::records : state_t::waits_for_reset;
    if (state_ == state_t::waits_for_reset)
        request_reset();
    tell_state(recording_state_t::on);
}

void recorder_t::stop(recording_state_t::state_t why) {
    state_ = state_t::off;
    film_.reset();
    tell_state(why);
}

void recorder_t::tell_state(recording_state_t::state_t state) {
    if (std::exchange(told_, state) != state)
        line_.tell_local(recording_state_t(state));
}

void recorder_t::request_reset() {
    peer::command_t reset;
    reset.command = static_cast<uint8_t>(peer::session_command_t::reset);
    if (line_.side() == session_side_t::viewer)
        return line_.tell_peer(reset);
    local::session_forward_t forward;
    forward.record = record_bytes(reset);
    forward.channel = reset.channel();
    line_.tell_local(forward);
}

void recorder_t::on_line_changed() {
    if (film_ && state_ == state_t::waits_for_disk && film_->queue->waiting() < little_waiting) {
        state_ = state_t::waits_for_reset;
        request_reset();
    }
}

bool recorder_t::handle(const fiber::msg_t& message) {
    if (film_ && msg_cast<fiber::timer_t::expired_msg_t>(message, film_->gathering)) {
        film_->is_gathering = false;
        film_->queue->pass_on();
        return true;
    }
    const auto* const end = msg_cast<end_msg_t>(message);
    if (!end)
        return false;
    if (film_ && end->sender == film_->end.get()) {
        is_wanted_ = false;
        stop(recording_state_t::failed);
    }
    return true;
}

void recorder_t::finish() {
    if (!film_)
        return;
    film_->queue.reset();
    (void)fiber::fiber_wait_for<end_msg_t>(*film_->end, farewell_ms);
    film_.reset();
}

// --- What

void recorder_t::on_passing(std::span<const uint8_t> record, service_route_t::source_t from) {
    const bool is_from_viewer =
        (from == service_route_t::source_t::local) == (line_.side() == session_side_t::viewer);
    if (is_from_viewer)
        return record.front() == peer::pointer_t::packet_info.type ? on_pointer(record) : void();
    const auto* const found = std::ranges::find(kept_records, record.front(), &kept_t::type);
    if (found == std::end(kept_records) || record.size() <= found->number_at)
        return;

    kept_t kept = *found;
    if (kept.type == stream_control_t::packet_info.type) {
        stream_control_t control;
        byte_reader_be_t reader(record.subspan(1));
        control.read_body(reader);
        if (control.stream == stream_control_t::sound)
            kept.stream = kept_t::sound;
        else if (state_ == state_t::waits_for_reset && (control.flags & stream_control_t::reset)) {
            state_ = state_t::records;
            if (!film_)
                return; // it begins behind that
            film_->numbers[kept_t::screen].go_on();
        }
    }
    if (kept.stream == kept_t::screen)
        is_stream_new_ = false;
    keep(record, kept);
}

// Where he points, and not what he does there.
void recorder_t::on_pointer(std::span<const uint8_t> record) {
    constexpr size_t bytes_of_place = 5;
    if (record.size() >= bytes_of_place)
        keep(record.first(bytes_of_place), {.type = record.front()}, true);
}

void recorder_t::keep(std::span<const uint8_t> record, const kept_t& kept, bool is_from_viewer) {
    if (state_ != state_t::records || (!film_ && kept.stream != kept_t::screen))
        return;
    if (!film_) {
        film_.emplace();
        film_->end = std::make_shared<fiber::sender_t>();
        film_->user_id = line_.process_here().user_id;
        film_->queue.emplace(new_film(), [fiber = line_.fiber(), end = film_->end] {
            fiber->post(make_ref<end_msg_t>(end.get()));
        });
    }
    const uint64_t now = monotonic_ms();
    if (!film_->start_ms && kept.type == peer::batch_t::packet_info.type)
        film_->start_ms = now;
    if (!film_->start_ms && kept.stream == kept_t::sound)
        return; // it would all sound at once
    uint8_t* const copy = film_->queue->add({.is_from_viewer = is_from_viewer,
                                             .time_ms = now - film_->start_ms.value_or(now),
                                             .size = static_cast<uint32_t>(record.size())},
                                            record);
    if (!copy) {
        log_write_l5(log_, "the disk is too slow: the recording has a gap");
        state_ = state_t::waits_for_disk;
        film_->numbers[kept_t::sound].go_on();
        return;
    }
    if (!std::exchange(film_->is_gathering, true))
        film_->gathering.start(longest_gathered_ms);
    if (kept.type == peer::batch_t::packet_info.type && record.size() > mode_at && record[mode_at] == 0)
        film_->queue->set_flags(recording_header_t::full_chroma);
    if (kept.stream != kept_t::none)
        copy[kept.number_at] = film_->numbers[kept.stream].map(copy[kept.number_at]);
}

// The next records are those of another backend, whose numbers begin anew.
void recorder_t::keep_resets() {
    if (!film_)
        return;
    for (const uint8_t stream : {stream_control_t::screen, stream_control_t::sound}) {
        stream_control_t reset;
        reset.stream = stream;
        reset.flags = stream_control_t::reset;
        numbering_t& numbers = film_->numbers[stream == stream_control_t::sound];
        numbers.go_on();
        keep(record_bytes(reset).bytes(),
             {.type = reset.type(), .stream = stream ? kept_t::sound : kept_t::screen, .number_at = 2});
        numbers.go_on();
    }
}

recording_queue_t::order_t recorder_t::new_film() const {
    const auto client = line_.process().node().client();
    const vorlix::remote_t& remote = line_.remote();
    const uint32_t user_id = line_.process_here().user_id;
    const bool is_host = line_.side() == session_side_t::host;
    const string_t name = string_format("%s %S-%S",
                                        is_host ? "incoming" : "outgoing",
                                        name_of(remote.id, remote.alias, remote.address.host_text()),
                                        name_of(client->id(), client->alias(), host_name_short()));
    recording_header_t header;
    header.remote_name = remote.alias;
    header.remote_id = remote.id;
    header.local_id = client->id();
    const bool is_at_login = is_host && is_system_user(user_id); // a display manager's
    return {.user_id = is_at_login ? 0 : user_id,
            .folder = is_at_login ? string_t() : folder_,
            .name = file_name(name),
            .header = std::move(header)};
}

std::unique_ptr<service_feature_t> recorder(service_line_t& line) {
    return std::make_unique<recorder_t>(line);
}

} // namespace app
