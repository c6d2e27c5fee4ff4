// Hosts that are not like ours. Some are hostile: they know all that makes a viewer remember something, and
// need few bytes for it.

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <vector>

#include "base/bytes/compression.h"
#include "base/bytes/writer.h"
#include "display/screen_receiver.h"
#include "display/vp8_tile.h"

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
extern "C" size_t __sanitizer_get_current_allocated_bytes(); // GCC comes without its header
#else
#include <malloc.h>
#endif

namespace app {
namespace {

constexpr uint64_t megabyte = 1'000'000;

// Bytes in use on the heap of this process. The sanitizers bring their own allocator, of which
// mallinfo2 knows nothing. glibc counts large blocks, which it maps one by one, in hblkhd and not
// in uordblks, so both are needed.
uint64_t allocated() {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    return __sanitizer_get_current_allocated_bytes();
#else
    const auto info = mallinfo2();
    return info.uordblks + info.hblkhd;
#endif
}

// Plays the other computer and the listener at once: the public methods hand records to a real
// receiver, and the callbacks note what it answers. The memory in use is looked at after a record
// has been handled, so most() is the peak between records, not within one.
class test_host_t : screen_receiver_listener_t {
public:
    explicit test_host_t(bool can_reset, uint64_t ram = 0) : receiver_(nullptr, *this, can_reset, ram) {}

    void list(int32_t monitors) {
        const auto list = make_ref<peer::monitors_t>();
        for (int32_t i = 0; i < monitors; ++i)
            list->monitors.push({.is_primary = i == 0, .x = 128 * i, .width = 128, .height = 64});
        list->number = number_++;
        receiver_.handle(list);
    }
    // Both packers are made anew along with the format, so the first samples after it don't refer
    // to bytes of an earlier stream. Monitor and size are kept, since send() fills that picture
    // and repeats this call after a reset.
    void announce(uint8_t monitor, extent_t size) {
        monitor_ = monitor;
        size_ = size;
        luma_ = std::make_unique<stream_t>();
        chroma_ = std::make_unique<stream_t>();
        const auto format = make_ref<peer::format_t>();
        format->monitor = monitor;
        format->width = static_cast<uint32_t>(size.width);
        format->height = static_cast<uint32_t>(size.height);
        format->number = number_++;
        receiver_.handle(format);
        look();
    }
    // A frame in which each tile is new, and is to be remembered under the next number.
    void send_samples(subsampling_t subsampling) {
        send([&](peer::batch_t& batch) {
            batch.mode = pixel_mode_t(9, subsampling);
            for (peer::tile_t& tile : batch.tiles)
                tile.luma_id = tile.chroma_id = next_id++;
            const auto count = static_cast<uint32_t>(batch.tiles.size());
            batch.luma = luma_->pack(count * luma_shape.size());
            batch.chroma = chroma_->pack(count * chroma_size(subsampling));
        });
    }
    void send_known(uint16_t id) { // every tile looks like that one
        send([&](peer::batch_t& batch) {
            for (peer::tile_t& tile : batch.tiles) {
                tile.flags = peer::tile_t::luma_is_known | peer::tile_t::chroma_is_known;
                tile.luma_id = tile.chroma_id = id;
            }
        });
    }
    void send_video() { // each tile needs a decoder
        const std::vector<uint8_t> grey(luma_shape.size() + chroma_size(subsampling_t::yuv420), 128);
        byte_fifo_t frame;
        vp8_tile_encoder_t(0).encode(grey.data(), grey.data() + luma_shape.size(), frame);
        send([&](peer::batch_t& batch) {
            byte_fifo_t frames;
            byte_writer_be_t writer(frames);
            for (peer::tile_t& tile : batch.tiles) {
                tile.flags = peer::tile_t::is_vp8;
                // Each tile's frame stands behind its length in four bytes, in the order of the
                // tiles.
                writer.write_u32(frame.size());
                writer.write_bytes(frame.unread());
            }
            batch.vp8 = blob_t(frames.unread());
        });
    }
    void send_pointer(uint32_t id) {
        const auto pointer = make_ref<peer::cursor_t>();
        pointer->flags = peer::cursor_t::has_image;
        pointer->width = pointer->height = 1024;
        pointer->id = id;
        // 1024 x 1024 pixels of four bytes are 4 MiB, the 4 << 20 zeros packed here. That is done
        // once for all pointers, which differ only in their id.
        static const blob_t image = stream_t().pack(4 << 20);
        pointer->image = image;
        receiver_.handle(pointer);
        look();
    }

    uint16_t next_id = 0;

    uint64_t most() const { return most_ / megabyte; }
    bool was_refused() const { return was_refused_; }
    bool has_picture(uint8_t monitor) { return pictures_[monitor]; }
    // Looks at the upper left pixel of each tile and takes 0 for one that nothing was painted on;
    // the grey of send_video() can't be mistaken for that. The last call of on_monitor must have
    // brought a picture, not null.
    uint32_t black_tiles() const { // of the last picture
        const surface_t& shown = seen_.back()->shown();
        uint32_t count = 0;
        for (int32_t y = 0; y < shown.height(); y += tile_size) {
            for (int32_t x = 0; x < shown.width(); x += tile_size)
                count += *shown.pixel(x, y) == 0;
        }
        return count;
    }

private:
    struct stream_t {
        // Deflate makes zeros about a thousand times smaller, so 4 MiB travel as some 4 KB. The
        // flush brings out all that was written without ending the stream, and the next call goes
        // on with the same one.
        blob_t pack(uint32_t zeros) {
            const std::vector<uint8_t> bytes(zeros);
            packer.write(bytes);
            packer.flush();
            blob_t packed(out.unread());
            out.consume(out.size());
            return packed;
        }
        byte_fifo_t out;
        deflate_stream_t packer{out};
    };

    void send(const std::function<void(peer::batch_t&)>& fill) {
        if (is_broken_)
            return;
        // The flag is cleared first, so a request that comes while these records are handled is
        // kept for the next frame. After the reset, announce() gives the format again and makes
        // fresh packers.
        if (wants_reset_) { // so he starts anew
            wants_reset_ = false;
            const auto reset = make_ref<peer::stream_control_t>();
            reset->number = number_++;
            reset->flags = peer::stream_control_t::reset;
            receiver_.handle(reset);
            announce(monitor_, size_);
        }
        const auto batch = make_ref<peer::batch_t>();
        batch->mode = pixel_mode_t(9);
        batch->monitor = monitor_;
        batch->number = number_++;
        for (int32_t y = 0; y * tile_size < size_.height; ++y) {
            for (int32_t x = 0; x * tile_size < size_.width; ++x) {
                peer::tile_t& tile = batch->tiles.emplace_back();
                tile.column = static_cast<uint16_t>(x);
                tile.row = static_cast<uint16_t>(y);
            }
        }
        fill(*batch);
        receiver_.handle(batch);
        look();
    }
    // Less may be in use than at the start. Then the smaller value is taken away, and the
    // difference is 0 instead of wrapping to a huge number.
    void look() { most_ = std::max(most_, allocated() - std::min(allocated(), before_)); }

    void on_monitors(const peer::monitors_t& /*monitors*/) override {}
    void on_monitor(uint8_t monitor, const ref_ptr<remote_picture_t>& picture) override {
        pictures_[monitor] = static_cast<bool>(picture);
        seen_.push_back(picture); // a window that is busy lets none of them go
    }
    void on_picture(uint8_t /*monitor*/) override {}
    void on_paused(bool /*is_paused*/) override {}
    void on_pointer(const ref_ptr<cursor_shape_t>& /*shape*/) override {}
    void request_reset() override { was_refused_ = wants_reset_ = true; }
    void on_broken() override { is_broken_ = true; }

    // Stands before the receiver, so that what the receiver allocates when it is built counts as
    // well.
    const uint64_t before_ = allocated();
    uint64_t most_ = 0;
    // It gets the listener before the members below are built, so its constructor must not call
    // back.
    screen_receiver_t receiver_;
    std::vector<ref_ptr<remote_picture_t>> seen_;
    std::map<uint8_t, bool> pictures_;
    bool wants_reset_ = false;
    bool was_refused_ = false;
    bool is_broken_ = false;
    uint8_t number_ = 1;
    uint8_t monitor_ = 0;
    extent_t size_;
    std::unique_ptr<stream_t> luma_, chroma_;
};

TEST(screen_receiver, has_a_limit_for_what_a_host_can_have_it_remember) {
    constexpr extent_t huge = {7680, 4320};
    struct {
        const char* name;
        bool can_reset;
        std::function<void(test_host_t&)> act;
    } const lives[] = {
        {"a video, then ever new tiles",
         false,
         [](test_host_t& host) {
             host.send_video();
             for (int i = 0; i < 3; ++i)
                 host.send_samples(subsampling_t::yuv420);
         }},
        {"ever new tiles with all their colours",
         true,
         [](test_host_t& host) {
             for (int i = 0; i < 2; ++i)
                 host.send_samples(subsampling_t::yuv444);
         }},
        {"pictures of ever new sizes",
         true,
         [&](test_host_t& host) {
             // After the first, each size is new: widths go from 7680 down to 7674, over monitors
             // 0 to 4 and then 0 and 1. At four bytes for a pixel one picture takes about 133 MB,
             // so four at once would go beyond the limit.
             for (int32_t i = 0; i < 7; ++i)
                 host.announce(static_cast<uint8_t>(i % 5), {huge.width - i, huge.height});
         }},
        {"large pointers",
         true,
         [](test_host_t& host) {
             for (uint32_t i = 0; i < 70; ++i)
                 host.send_pointer(i);
         }},
    };
    pixel_kernels_init();
    log_set_file_path("/dev/null");
    for (const auto& [name, can_reset, act] : lives) {
        test_host_t host(can_reset);
        host.announce(0, huge);
        act(host);
        EXPECT_LT(host.most(), 500u) << name;
    }
}

// A host with three monitors of 4K needn't start anew because one of them shows a video.
TEST(screen_receiver, has_room_for_a_video_on_a_large_monitor) {
    test_host_t host(true);
    constexpr extent_t large = {3840, 2160};
    for (const uint8_t monitor : {0, 1, 2})
        host.announce(monitor, large);
    // Frames go to the monitor announced last, so these and the video are all for monitor 2.
    for (int i = 0; i < 3; ++i)
        host.send_samples(subsampling_t::yuv420);
    host.send_video();
    EXPECT_FALSE(host.was_refused());
}

// Each of its tiles needs a decoder.
TEST(screen_receiver, shows_every_part_of_a_video_on_a_wider_one) {
    pixel_kernels_init();
    // With this much memory a picture of 5120 x 2160, a third more pixels than 3840 x 2160, must
    // get all its tiles decoded without a refusal.
    constexpr uint64_t ram = 8'000'000'000;
    test_host_t host(true, ram);
    host.announce(0, {5120, 2160});
    host.send_video();
    EXPECT_FALSE(host.was_refused());
    EXPECT_EQ(host.black_tiles(), 0u);
}

// One that is plugged in on the left gets the number of the one that is seen.
TEST(screen_receiver, shows_no_picture_under_the_number_of_another_monitor) {
    test_host_t host(true);
    host.list(1);
    host.announce(0, {128, 64});
    host.send_samples(subsampling_t::yuv420);
    // The new list alone must not take the picture away. It has to be gone only after monitor 1
    // has got its format and a frame.
    host.list(2);
    EXPECT_TRUE(host.has_picture(0)) << "there is no other yet";
    host.announce(1, {128, 64});
    host.send_samples(subsampling_t::yuv420);
    EXPECT_TRUE(host.has_picture(1));
    EXPECT_FALSE(host.has_picture(0));
}

// Our coder gives the last number to samples that nobody needs again. Others use it like any other.
TEST(screen_receiver, remembers_samples_under_each_number) {
    pixel_kernels_init();
    test_host_t host(true);
    host.announce(0, {128, 64});
    // The picture is two tiles wide, so they get 0xFFFE and 0xFFFF, and 0 is left unused.
    host.next_id = 0xFFFE;
    host.send_samples(subsampling_t::yuv420);
    for (const uint16_t id : {0xFFFE, 0xFFFF}) {
        host.send_known(id);
        EXPECT_FALSE(host.was_refused()) << id;
    }
    // Nothing was sent under 0, so here the receiver must ask for a reset. That shows that the two
    // numbers before were really remembered and not just let through.
    host.send_known(0);
    EXPECT_TRUE(host.was_refused());
}

} // namespace
} // namespace app
