#pragma once

#include <gtest/gtest.h>

#include "display/picture_coder.h"
#include "display/test_pictures.h"
#include "protocol/registry.h"
#include "recordings/recording_writer.h"

// For tests and benchmarks.
namespace app {

// The records of a picture of which the viewer has nothing yet.
inline void tell_new_picture(extent_t size, const callable_t<void(const peer::record_t&)>& tell) {
    peer::format_t format;
    format.width = static_cast<uint32_t>(size.width);
    format.height = static_cast<uint32_t>(size.height);
    tell(format);
    block_map_t all(size);
    all.fill();
    const surface_t picture = noise_surface(size);
    picture_coder_t coder;
    coder.begin(picture, coding_settings_t());
    for (const auto& batch :
         coder.code({picture, all, block_map_t(size), {}, change_rate_map_t(size, 0)}, 1000)) {
        batch->number = 1;
        tell(*batch);
    }
}

// A recording of whatever the test wants: "film 0.kelvane" in that folder.
class film_writer_t {
public:
    explicit film_writer_t(const string_t& folder) { EXPECT_TRUE(writer_.open(folder, "film", {})); }
    ~film_writer_t() {
        EXPECT_TRUE(writer_.write(bytes_));
        writer_.finish();
    }
    void add(uint64_t time_ms, const peer::record_t& record, bool is_from_viewer = false) {
        byte_fifo_t body;
        byte_writer_be_t writer(body);
        prot_write_typed(record, writer);
        uint8_t head[recorded_t::longest_written];
        bytes_.insert(
            bytes_.end(), head, head + recorded_t{is_from_viewer, time_ms, body.size()}.write(head));
        bytes_.insert(bytes_.end(), body.unread().begin(), body.unread().end());
    }
    void add_picture(uint64_t time_ms, extent_t size) {
        tell_new_picture(size, [&](const peer::record_t& record) { add(time_ms, record); });
    }

private:
    recording_writer_t writer_;
    std::vector<uint8_t> bytes_;
};

} // namespace app
