#include "display/screen_receiver.h"

#include <algorithm>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "base/errors/log.h"
#include "display/picture_decoder.h"

namespace app {

namespace {

// What a peer may have memory made for, in bytes: pictures, samples, streams of videos, and what has come of
// a frame. Beside three monitors of 4K, 50 000 tiles find room in it: 25 full screens. A record on its way,
// of 64 MiB at most, comes on top: altogether this process stays below 500 MB.
constexpr uint64_t usual_memory = 450'000'000;
// A video that fills a larger monitor than one of 4K takes more, 720 MB at 5K, or a part of it would stand
// still. So that gets more in proportion, up to an eighth of this computer's memory.
constexpr uint64_t usual_pixels = 3840 * 2160;
// The largest picture leaves room for the samples of a whole frame; one of 8K even for those at 4:4:4.
constexpr uint64_t most_pixels = 45'000'000;

uint64_t pixels_of(extent_t size) {
    return static_cast<uint64_t>(size.width) * static_cast<uint64_t>(size.height);
}
// Each picture has two surfaces while it is being sent, and one while it rests.
uint64_t memory_of(extent_t size) {
    return pixels_of(size) * 4;
}

} // namespace

struct screen_receiver_t::state_t {
    state_t(worker_pool_t* pool, screen_receiver_listener_t& l, bool c, uint64_t r)
        : listener(l), can_reset(c), ram(r), decoder(pool) {}

    // Whether the record comes next in the stream. If not, something is missing, and the caller has nothing
    // else to do with the record.
    bool takes(uint8_t number) {
        if (is_waiting)
            return false;
        const bool is_next = !can_reset || !next_number || number == *next_number;
        if (!is_next || !gathered.empty()) {
            log_write_l4(log, "a part of the stream is missing before number %u", number);
            refuse();
            if (is_waiting)
                return false;
        }
        next_number = static_cast<uint8_t>(number + 1);
        return true;
    }

    // Something can't be read, so what follows can't be either.
    void refuse() {
        gathered.clear();
        if (!can_reset)
            return;
        is_waiting = true;
        if (std::exchange(is_tried, true)) {
            log_write_l4(log, "the picture can't be read after a reset, either");
            return listener.on_broken();
        }
        log_write_l4(log, "asking for a reset");
        listener.request_reset();
    }

    // Whether there is room for the picture that is being sent, and for so many other bytes. Those that have
    // been replaced make room first, then those of other monitors: they come anew when the user looks there.
    bool make_room(extent_t size, uint64_t bytes);
    void replace(ref_ptr<remote_picture_t>& picture); // by none, at first
    bool has_room_for_frame();
    void show_frame();

    const log_source_t log{"screen receiver"};
    screen_receiver_listener_t& listener;
    const bool can_reset;
    const uint64_t ram;
    uint64_t most_memory = usual_memory;
    picture_decoder_t decoder;
    cursor_receiver_cache_t pointers;

    std::optional<uint8_t> next_number;
    bool is_waiting = false; // for a reset
    bool is_tried = false;   // there was one, and no whole frame since
    bool tells_shown = false;

    array_t<peer::monitor_info_t> monitors;
    std::map<uint8_t, ref_ptr<remote_picture_t>> pictures;
    std::vector<ref_ptr<remote_picture_t>> replaced; // a window shows them until it has something new
    std::optional<uint8_t> monitor;                  // that frames are of
    std::optional<uint8_t> renumbered;               // perhaps: that was seen when the list changed
    std::vector<ref_ptr<peer::batch_t>> gathered;    // of a frame that isn't whole yet
};

bool screen_receiver_t::state_t::make_room(extent_t size, uint64_t bytes) {
    bytes += 2 * memory_of(size);
    std::erase_if(replaced, [](const auto& picture) { return picture.is_only_reference(); });
    for (const auto& picture : replaced)
        bytes += memory_of(picture->size());
    for (const auto& [index, other] : pictures)
        bytes += other && index != monitor ? memory_of(other->size()) : 0;

    while (bytes > most_memory && !replaced.empty()) {
        bytes -= memory_of(replaced.back()->size());
        replaced.back()->give_up();
        replaced.pop_back();
    }
    for (auto& [index, other] : pictures) {
        if (bytes <= most_memory || !other || index == monitor)
            continue;
        bytes -= memory_of(other->size());
        std::exchange(other, nullptr)->give_up();
        listener.on_monitor(index, nullptr);
    }
    return bytes <= most_memory;
}

void screen_receiver_t::state_t::replace(ref_ptr<remote_picture_t>& picture) {
    if (!picture)
        return;
    picture->rest();
    replaced.push_back(std::exchange(picture, nullptr));
}

screen_receiver_t::screen_receiver_t(worker_pool_t* pool, screen_receiver_listener_t& listener,
                                     bool can_reset, uint64_t ram)
    : state_(new state_t(pool, listener, can_reset, ram)) {}
screen_receiver_t::~screen_receiver_t() = default;

void screen_receiver_t::handle(const ref_ptr<peer::stream_control_t>& record) {
    constexpr uint8_t last_screen_stream = 1;
    state_t& state = *state_;
    if (record->stream > last_screen_stream)
        return;
    if (record->flags & peer::stream_control_t::reset) {
        state.decoder.reset();
        state.pointers.clear();
        state.gathered.clear();
        state.monitor = {};
        state.is_waiting = false;
        state.next_number = static_cast<uint8_t>(record->number + 1);
    } else if (!state.takes(record->number)) {
        return;
    }
    state.tells_shown |= (record->flags & peer::stream_control_t::shown) != 0;
    if (record->flags & (peer::stream_control_t::disable | peer::stream_control_t::enable))
        state.listener.on_paused(record->flags & peer::stream_control_t::disable);
}

void screen_receiver_t::handle(const ref_ptr<peer::monitors_t>& record) {
    state_t& state = *state_;
    if (!state.takes(record->number))
        return;
    // The others may have got other indices.
    if (!(state.monitors == record->monitors)) {
        state.renumbered = state.monitor;
        for (auto it = state.pictures.begin(); it != state.pictures.end();) {
            const uint8_t index = it->first;
            if (index == state.monitor) {
                ++it;
                continue;
            }
            state.replace(it->second);
            it = state.pictures.erase(it);
            state.listener.on_monitor(index, nullptr);
        }
    }
    state.monitors = record->monitors;
    state.listener.on_monitors(*record);
}

void screen_receiver_t::handle(const ref_ptr<peer::format_t>& record) {
    state_t& state = *state_;
    if (!state.takes(record->number))
        return;
    if (record->width == 0 || record->height == 0 || record->width > max_picture_side ||
        record->height > max_picture_side || uint64_t{record->width} * record->height > most_pixels) {
        log_write_l4(state.log, "a picture of %ux%u pixels", record->width, record->height);
        return state.refuse();
    }
    const extent_t size = {static_cast<int32_t>(record->width), static_cast<int32_t>(record->height)};
    for (const auto& [index, other] : state.pictures) {
        if (other && index != record->monitor)
            other->rest();
    }
    state.monitor = record->monitor;
    state.most_memory =
        std::max(state.most_memory, std::min(usual_memory * pixels_of(size) / usual_pixels, state.ram / 8));
    state.decoder.restart(size, state.most_memory - 2 * memory_of(size));
    auto& picture = state.pictures[record->monitor];
    if (picture && picture->size() == size)
        return;
    state.replace(picture);
    if (!state.make_room(size, state.decoder.memory_with({})))
        state.decoder.forget_samples(); // and when the coder refers to them, it is asked for a reset
    state.monitor = {};                 // none while there is no memory for it
    picture = make_ref<remote_picture_t>(size);
    state.monitor = record->monitor;
    state.listener.on_monitor(record->monitor, picture);
}

void screen_receiver_t::handle(const ref_ptr<peer::batch_t>& record) {
    state_t& state = *state_;
    const bool is_first = state.gathered.empty() || state.gathered.front()->number != record->number;
    if (is_first && !state.takes(record->number))
        return;
    if (record->count == 0 || record->count > max_batches || state.monitor != record->monitor ||
        (!is_first && state.gathered.front()->count != record->count)) {
        log_write_l4(state.log, "batch %u of frame %u belongs to no picture", record->index, record->number);
        return state.refuse();
    }
    state.gathered.push_back(record);
    if (!state.has_room_for_frame())
        return state.refuse();
    if (state.gathered.size() == record->count)
        state.show_frame();
}

bool screen_receiver_t::state_t::has_room_for_frame() {
    uint64_t bytes = 0;
    for (const auto& batch : gathered)
        bytes += batch->luma.size() + batch->chroma.size() + batch->vp8.size() +
                 batch->tiles.size() * sizeof(peer::tile_t);
    const extent_t size = pictures[*monitor]->size();
    if (make_room(size, bytes + decoder.memory_with(gathered)))
        return true;
    log_write_l5(log, "there is no room for more of this picture");
    if (can_reset)
        return false;
    decoder.forget_samples();
    return make_room(size, bytes + decoder.memory_with(gathered));
}

void screen_receiver_t::state_t::show_frame() {
    const auto batches = std::exchange(gathered, {});
    remote_picture_t& picture = *pictures[*monitor];
    block_map_t drawn(picture.size());
    if (!decoder.decode(batches, picture.shown(), picture.hidden(), drawn, !can_reset)) {
        log_write_l4(log, "frame %u can't be read", batches.front()->number);
        picture.discard(drawn);
        return refuse();
    }
    picture.show(drawn);
    is_tried = false;
    listener.on_picture(*monitor);
    if (const auto old = std::exchange(renumbered, {}); old && old != monitor) {
        replace(pictures[*old]); // that is another monitor's number now
        pictures.erase(*old);
        listener.on_monitor(*old, nullptr);
    }
    listener.on_frame(picture.size(), batches);
    if (tells_shown)
        listener.on_shown(batches.front()->number);
}

void screen_receiver_t::handle(const ref_ptr<peer::cursor_t>& record) {
    if (const auto shape = state_->pointers.unpack(*record))
        state_->listener.on_pointer(shape);
}

} // namespace app
