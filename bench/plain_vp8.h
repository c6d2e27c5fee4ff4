/*
 * Measures how many bytes libvpx needs for whole frames in VP8. A frame's pixels are converted
 * into three 4:2:0 planes, which are reused from frame to frame; the encoder reads them in place,
 * and the packets it yields are counted and dropped. The codec context carries the stream from one
 * call to the next, so frames go in by order, with rising numbers. The extent is fixed at
 * construction, and its height must be even, since rows are taken in pairs.
 */
#pragma once

#include <vpx/vp8cx.h>
#include <vpx/vpx_encoder.h>

#include <vector>

#include "display/pixel_kernels.h"
#include "display/surface.h"

namespace app {

struct frame_planes_t { // of a whole frame, as VP8 takes them
    // The sizes build on members declared earlier: extent, then luma, then cg. For 1280 x 720 that
    // is 921,600 bytes of luma and 230,400 in each of the others.
    explicit frame_planes_t(extent_t e)
        : extent(e), luma(width() * static_cast<size_t>(e.height)), cg(luma.size() / 4), co(cg.size()) {}

    size_t width() const { return static_cast<size_t>(extent.width); }
    void take(const surface_t& frame, point_t corner = {}) {
        const pixel_mode_t mode(9);
        // The kernel writes chroma as 16-bit values, and the copies below narrow them to bytes,
        // keeping the low eight bits. Rows 10 and 11 fill chroma row 5, at offset 3200 for a width
        // of 1280.
        std::vector<uint16_t> wide_cg(width() / 2);
        std::vector<uint16_t> wide_co(width() / 2);
        for (int32_t y = 0; y < extent.height; y += 2) {
            const auto row = static_cast<size_t>(y);
            pixel_kernels.to_ycocg420[frame.format()](frame.pixel(corner.x, corner.y + y),
                                                      frame.pixel(corner.x, corner.y + y + 1),
                                                      &luma[width() * row],
                                                      &luma[width() * (row + 1)],
                                                      wide_cg.data(),
                                                      wide_co.data(),
                                                      mode.luma_shift(),
                                                      mode.chroma_shift(),
                                                      static_cast<uint32_t>(extent.width) / 4);
            std::copy(wide_cg.begin(), wide_cg.end(), &cg[width() / 2 * (row / 2)]);
            std::copy(wide_co.begin(), wide_co.end(), &co[width() / 2 * (row / 2)]);
        }
    }

    const extent_t extent;
    std::vector<uint8_t> luma;
    std::vector<uint8_t> cg;
    std::vector<uint8_t> co;
};

// One VP8 stream of whole frames: the plain way to send a film.
class plain_vp8_t {
public:
    plain_vp8_t(extent_t extent, uint32_t quantizer) : planes(extent) {
        vpx_codec_enc_cfg_t config;
        vpx_codec_enc_config_default(vpx_codec_vp8_cx(), &config, 0);
        config.g_w = static_cast<unsigned>(extent.width);
        config.g_h = static_cast<unsigned>(extent.height);
        config.rc_min_quantizer = config.rc_max_quantizer = quantizer;
        config.rc_target_bitrate = 1'000'000; // the quantizer decides
        // The encoder places no key frames by itself: after the first frame, the others build on
        // what came before.
        config.kf_mode = VPX_KF_DISABLED;
        vpx_codec_enc_init(&codec, vpx_codec_vp8_cx(), &config, 0);
        // The effort that it takes on a fast machine. By itself it would change with the load, and the bytes
        // of a scrolled page fivefold.
        vpx_codec_control(&codec, VP8E_SET_CPUUSED, -4);
    }
    ~plain_vp8_t() { vpx_codec_destroy(&codec); }
    plain_vp8_t(const plain_vp8_t&) = delete;
    plain_vp8_t& operator=(const plain_vp8_t&) = delete;

    size_t encode(const surface_t& frame, vpx_codec_pts_t number, point_t corner = {}) { // returns the bytes
        planes.take(frame, corner);
        vpx_image_t image;
        vpx_img_wrap(&image,
                     VPX_IMG_FMT_I420,
                     static_cast<unsigned>(planes.extent.width),
                     static_cast<unsigned>(planes.extent.height),
                     1,
                     planes.luma.data());
        // vpx_img_wrap expects the chroma right behind the luma. Here it lies in vectors of its
        // own, so both pointers are replaced.
        image.planes[VPX_PLANE_U] = planes.cg.data();
        image.planes[VPX_PLANE_V] = planes.co.data();
        vpx_codec_encode(&codec, &image, number, 1, 0, VPX_DL_REALTIME);
        vpx_codec_iter_t position = nullptr;
        size_t bytes = 0;
        while (const vpx_codec_cx_pkt_t* packet = vpx_codec_get_cx_data(&codec, &position))
            bytes += packet->kind == VPX_CODEC_CX_FRAME_PKT ? packet->data.frame.sz : 0;
        return bytes;
    }

    frame_planes_t planes;
    vpx_codec_ctx_t codec = {};
};

} // namespace app
