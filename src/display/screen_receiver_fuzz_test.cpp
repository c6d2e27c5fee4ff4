// Whatever the other computer sends in the place of its screen: the test tries random changes of a real
// stream for a moment. The preset "fuzz" makes a fuzzer of this file.

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "base/bytes/reader.h"
#include "display/picture_coder.h"
#include "display/screen_receiver.h"
#include "display/test_pictures.h"
#include "protocol/registry.h"

namespace app {
namespace {

using bytes_t = std::vector<uint8_t>;

// Takes each call of the receiver and answers none, so a stream runs on even where the receiver
// asks for a reset. The count of whole pictures is kept as proof that something was decoded.
class silent_listener_t : public screen_receiver_listener_t {
public:
    uint32_t pictures = 0;

private:
    void on_monitors(const peer::monitors_t& /*monitors*/) override {}
    void on_monitor(uint8_t /*monitor*/, const ref_ptr<remote_picture_t>& /*picture*/) override {}
    void on_picture(uint8_t /*monitor*/) override { ++pictures; }
    void on_paused(bool /*is_paused*/) override {}
    void on_pointer(const ref_ptr<cursor_shape_t>& /*shape*/) override {}
    void request_reset() override {}
    void on_broken() override {}
};

// Each record stands behind its length, in two bytes.
uint32_t receive(std::span<const uint8_t> stream, bool can_reset) {
    if (log_file_path().is_empty())
        log_set_file_path("/dev/null");
    prot_registry_t records;
    records.set<peer::monitors_t>();
    records.set<peer::format_t>();
    records.set<peer::batch_t>();
    records.set<peer::cursor_t>();
    records.set<peer::stream_control_t>();
    silent_listener_t listener;
    screen_receiver_t receiver(nullptr, listener, can_reset);
    while (stream.size() > 2) {
        // A prefix of 01 2C stands for 300 bytes. Where fewer are left, the rest is taken as the
        // record. The loop's condition keeps the subtraction from wrapping, and each pass takes at
        // least the two bytes of the prefix, so the loop comes to an end.
        const size_t length = std::min<size_t>(stream[0] << 8 | stream[1], stream.size() - 2);
        byte_reader_be_t reader(stream.subspan(2, length));
        // Goes on by the stated length and not by what the reader has used, so a record that is
        // read wrongly doesn't shift those behind it.
        stream = stream.subspan(2 + length);
        const ref_ptr<packet_t> record = records.read(reader);
        if (const auto format = packet_cast<peer::format_t>(record)) {
            // Larger ones are as good, but the search would do nothing else than clear them.
            if (uint64_t{format->width} * format->height < 1u << 18)
                receiver.handle(format);
        } else if (const auto batch = packet_cast<peer::batch_t>(record)) {
            receiver.handle(batch);
        } else if (const auto monitors = packet_cast<peer::monitors_t>(record)) {
            receiver.handle(monitors);
        } else if (const auto cursor = packet_cast<peer::cursor_t>(record)) {
            receiver.handle(cursor);
        } else if (const auto control = packet_cast<peer::stream_control_t>(record)) {
            receiver.handle(control);
        }
    }
    return listener.pictures;
}

class stream_t { // a short one, with everything in it
public:
    explicit stream_t(subsampling_t subsampling) {
        coding_settings_t settings;
        settings.mode = pixel_mode_t(7, subsampling);
        const extent_t size = {150, 100};
        surface_t frame(size, pixel_format_t::x8r8g8b8);
        std::mt19937 random(1);
        for (int32_t y = 0; y < size.height; ++y)
            std::memset(frame.row(y), 200, static_cast<size_t>(frame.stride()));
        peer::format_t format;
        format.width = static_cast<uint32_t>(size.width);
        format.height = static_cast<uint32_t>(size.height);
        add(format);

        picture_coder_t coder;
        change_rate_map_t rates(size, 0);
        block_map_t all(size);
        all.fill();
        const block_map_t none(size);
        // Codes one frame as the sender does: all its batches bear the same number, and the next
        // frame gets the next one. One coder serves all calls, so a later frame can build on
        // earlier ones.
        const auto code = [&](const block_map_t& changed, const block_map_t& moved, uint64_t now_ms) {
            coder.begin(frame, settings);
            for (const auto& batch : coder.code({frame, changed, moved, {0, 16}, rates}, now_ms)) {
                batch->number = number_;
                add(*batch);
            }
            ++number_;
        };
        code(all, none, 1000);
        draw_noise(frame, {20, 20, 40, 30}, random);
        code(all, none, 1100);
        // Moves the picture down by 16 rows: rows 0 to 79 land on 16 to 95, which fits the
        // displacement given to the coder. The copy keeps source and target apart, since the two
        // areas overlap.
        surface_t lower = copy_of(frame);
        lower.copy_rect(frame, {0, 0, 150, 80}, {0, 16});
        frame = lower;
        block_map_t moved(size);
        for (uint32_t x = 1; x < 8; ++x)
            moved.row(2)[x] = moved.row(3)[x] = 1;
        code(all, moved, 1200);
        for (int i = 0; i < 40; ++i)
            rates.count(all, 500);
        rates.end_period(1000);
        code(all, none, 9000); // as VP8, since it changes so often
        code(all, none, 9033);

        cursor_sender_cache_t pointers;
        cursor_shape_t shape;
        shape.image = noise_surface({8, 8});
        add(*pointers.pack(shape));
        add(*pointers.pack(shape));
    }

    bytes_t bytes;

private:
    // The record is written to a buffer of its own first, because its length has to stand before
    // it. The prefix holds at most 65,535, so a record must not be longer.
    void add(const packet_t& record) {
        byte_fifo_t record_bytes;
        byte_writer_be_t writer(record_bytes);
        const uint32_t length = prot_write_typed(record, writer);
        bytes.push_back(static_cast<uint8_t>(length >> 8));
        bytes.push_back(static_cast<uint8_t>(length));
        bytes.insert(bytes.end(), record_bytes.unread().begin(), record_bytes.unread().end());
    }
    uint8_t number_ = 1;
};

TEST(screen_receiver, survives_any_stream) {
    pixel_kernels_init();
    for (const auto subsampling : {subsampling_t::yuv420, subsampling_t::yuv444}) {
        const bytes_t stream = stream_t(subsampling).bytes;
        // If the unchanged stream gave too few pictures, the changed ones would try little of the
        // decoder, so the test stops here.
        ASSERT_GE(receive(stream, true), 3u);
        std::mt19937 random(1);
        for (int life = 0; life < 500; ++life) {
            bytes_t changed = stream;
            // One to four bytes are overwritten. They may belong to a prefix too, and then what
            // comes behind it is cut at other places.
            for (uint32_t changes = 1 + random() % 4; changes > 0; --changes)
                changed[random() % changed.size()] = static_cast<uint8_t>(random());
            // The result doesn't count, only that the call returns. Even lives are without the
            // reset, odd ones have it.
            receive(changed, life % 2);
        }
    }
}

} // namespace
} // namespace app

// The entry point that libFuzzer calls for each input. The lowest bit of the first byte becomes
// can_reset and the rest is the stream, so a saved stream needs one byte put before it.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    app::pixel_kernels_init();
    if (size > 0)
        app::receive({data + 1, size - 1}, data[0] & 1);
    return 0;
}
