#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "base/bytes/fifo.h"
#include "base/names.h"

struct vpx_codec_ctx;

namespace app {

// VP8 for a single tile, which has a stream of its own. Its samples are those of pixel_mode_t(9) at 4:2:0: 64
// rows of luma, 32 of Cg and 32 of Co.

class vp8_tile_encoder_t {
public:
    explicit vp8_tile_encoder_t(uint32_t quality); // 0 to 63
    ~vp8_tile_encoder_t();

    void set_quality(uint32_t quality);
    // Appends the next frame of the stream. Nothing when it has none, or when the viewer still sees the one
    // before (`is_seen`), and this one is hardly different, or a little for the first time.
    void encode(const uint8_t* luma, const uint8_t* chroma, byte_fifo_t& out, bool is_seen = false);

private:
    struct state_t;
    const std::unique_ptr<state_t> state_;
};

class vp8_tile_decoder_t {
public:
    vp8_tile_decoder_t();
    ~vp8_tile_decoder_t();

    // False when it isn't the next frame of a tile's stream; then the samples stay as they were.
    [[nodiscard]] bool decode(std::span<const uint8_t> frame, uint8_t* luma, uint8_t* chroma);

private:
    const std::unique_ptr<vpx_codec_ctx> codec_;
};

} // namespace app
