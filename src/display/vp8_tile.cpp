#include "display/vp8_tile.h"

#include <vpx/vp8cx.h>
#include <vpx/vp8dx.h>
#include <vpx/vpx_decoder.h>
#include <vpx/vpx_encoder.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "base/errors/exception.h"
#include "base/errors/log.h"
#include "display/tile_coding.h"

namespace app {

namespace {

constexpr uint32_t worst_quantizer = 63;
// Of its own accord VP8 takes a third more time, and saves nothing.
constexpr int speed = -6;
// Older frames than the last one are hardly ever like the new one, and cost time to look at.
constexpr vpx_enc_frame_flags_t only_last_frame = VP8_EFLAG_NO_REF_GF | VP8_EFLAG_NO_REF_ARF;
constexpr plane_shape_t chroma_plane = chroma_shape(subsampling_t::yuv420);

const log_source_t& log() {
    static const log_source_t source("vp8");
    return source;
}

// Whether nowhere in a plane a block of 8x8 samples has changed by more than `most` in all.
bool is_similar(const uint8_t* a, const uint8_t* b, plane_shape_t shape, uint32_t most) {
    constexpr uint32_t side = 8;
    for (uint32_t y = 0; y < shape.rows; y += side) {
        for (uint32_t x = 0; x < shape.row_bytes; x += side) {
            uint32_t sum = 0;
            for (uint32_t i = y * shape.row_bytes + x, row = 0; row < side; ++row, i += shape.row_bytes)
                for (uint32_t column = 0; column < side; ++column)
                    sum += static_cast<uint32_t>(std::abs(a[i + column] - b[i + column]));
            if (sum > most)
                return false;
        }
    }
    return true;
}

void check_created(vpx_codec_err_t error) {
    if (error == VPX_CODEC_MEM_ERROR)
        throw out_of_memory_exception_t();
    if (error != VPX_CODEC_OK)
        throw construct_exception_t(log(), vpx_codec_err_to_string(error));
}

} // namespace

struct vp8_tile_encoder_t::state_t {
    vpx_codec_ctx_t codec = {};
    vpx_codec_enc_cfg_t config = {};
    vpx_codec_pts_t frames = 0;

    // What was coded last, at this quality
    bool has_coded = false;
    std::array<uint8_t, luma_shape.size()> luma;
    std::array<uint8_t, 2 * chroma_plane.size()> chroma;
    bool is_waiting = false; // the frame behind it was left out

    // The coarser the quality, the less of a change would be left. A small one may wait for the next frame:
    // most of a frame's time goes into its form, however little it says.
    bool is_similar_to(const uint8_t* new_luma, const uint8_t* new_chroma) const {
        const uint32_t most = config.rc_min_quantizer * (is_waiting ? 4 : 8);
        return has_coded && is_similar(new_luma, luma.data(), luma_shape, most) &&
               is_similar(new_chroma, chroma.data(), chroma_plane, most) &&
               is_similar(new_chroma + chroma_plane.size(), &chroma[chroma_plane.size()], chroma_plane, most);
    }
};

vp8_tile_encoder_t::vp8_tile_encoder_t(uint32_t quality) : state_(new state_t) {
    vpx_codec_enc_cfg_t& config = state_->config;
    check_created(vpx_codec_enc_config_default(vpx_codec_vp8_cx(), &config, 0));
    config.g_w = tile_size;
    config.g_h = tile_size;
    // The first frame is a key frame, and nothing gets lost. Others would come for all tiles of a video at
    // once, and hold up a thin line.
    config.kf_mode = VPX_KF_DISABLED;
    config.rc_min_quantizer = worst_quantizer - std::min(quality, worst_quantizer);
    check_created(vpx_codec_enc_init(&state_->codec, vpx_codec_vp8_cx(), &config, 0));
    vpx_codec_control(&state_->codec, VP8E_SET_CPUUSED, speed);
}

vp8_tile_encoder_t::~vp8_tile_encoder_t() {
    vpx_codec_destroy(&state_->codec);
}

void vp8_tile_encoder_t::set_quality(uint32_t quality) {
    const uint32_t quantizer = worst_quantizer - std::min(quality, worst_quantizer);
    if (std::exchange(state_->config.rc_min_quantizer, quantizer) == quantizer)
        return;
    state_->has_coded = false;
    if (const auto error = vpx_codec_enc_config_set(&state_->codec, &state_->config))
        log_write_l4(log(), "the quality isn't set (%i)", static_cast<int>(error));
}

void vp8_tile_encoder_t::encode(const uint8_t* luma, const uint8_t* chroma, byte_fifo_t& out, bool is_seen) {
    state_->is_waiting = is_seen && state_->is_similar_to(luma, chroma);
    if (state_->is_waiting)
        return;

    vpx_image_t image;
    vpx_img_wrap(&image, VPX_IMG_FMT_I420, tile_size, tile_size, 1, const_cast<uint8_t*>(luma));
    image.planes[VPX_PLANE_U] = const_cast<uint8_t*>(chroma);
    image.planes[VPX_PLANE_V] = const_cast<uint8_t*>(chroma) + chroma_plane.size();

    if (const auto error =
            vpx_codec_encode(&state_->codec, &image, state_->frames++, 1, only_last_frame, VPX_DL_REALTIME)) {
        log_write_l4(log(), "a tile isn't coded (%i)", static_cast<int>(error));
        return;
    }
    std::memcpy(state_->luma.data(), luma, state_->luma.size());
    std::memcpy(state_->chroma.data(), chroma, state_->chroma.size());
    state_->has_coded = true;

    vpx_codec_iter_t position = nullptr;
    while (const vpx_codec_cx_pkt_t* packet = vpx_codec_get_cx_data(&state_->codec, &position)) {
        if (packet->kind == VPX_CODEC_CX_FRAME_PKT) {
            out.append({static_cast<const uint8_t*>(packet->data.frame.buf), packet->data.frame.sz});
            return;
        }
    }
}

vp8_tile_decoder_t::vp8_tile_decoder_t() : codec_(new vpx_codec_ctx_t{}) {
    check_created(vpx_codec_dec_init(codec_.get(), vpx_codec_vp8_dx(), nullptr, 0));
}

vp8_tile_decoder_t::~vp8_tile_decoder_t() {
    vpx_codec_destroy(codec_.get());
}

bool vp8_tile_decoder_t::decode(std::span<const uint8_t> frame, uint8_t* luma, uint8_t* chroma) {
    // A key frame names its size, for which the decoder would make room. Other frames keep it.
    constexpr size_t key_frame_header = 10;
    if (frame.empty())
        return false;
    const bool is_key_frame = !(frame[0] & 1);
    if (is_key_frame) {
        vpx_codec_stream_info_t info = {};
        info.sz = sizeof(info);
        if (frame.size() < key_frame_header ||
            vpx_codec_peek_stream_info(
                vpx_codec_vp8_dx(), frame.data(), static_cast<unsigned>(frame.size()), &info) ||
            !info.is_kf || info.w != tile_size || info.h != tile_size)
            return false;
    }
    if (vpx_codec_decode(codec_.get(), frame.data(), static_cast<unsigned>(frame.size()), nullptr, 0))
        return false;
    vpx_codec_iter_t position = nullptr;
    const vpx_image_t* image = vpx_codec_get_frame(codec_.get(), &position);
    if (!image || image->d_w != tile_size || image->d_h != tile_size)
        return false;
    const auto copy = [&](int plane, plane_shape_t shape, uint8_t* to) {
        for (uint32_t y = 0; y < shape.rows; ++y)
            std::memcpy(to + y * shape.row_bytes,
                        image->planes[plane] + static_cast<int64_t>(y) * image->stride[plane],
                        shape.row_bytes);
    };
    copy(VPX_PLANE_Y, luma_shape, luma);
    copy(VPX_PLANE_U, chroma_plane, chroma);
    copy(VPX_PLANE_V, chroma_plane, chroma + chroma_plane.size());
    return true;
}

} // namespace app
