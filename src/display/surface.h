#pragma once

#include <cstdint>

#include "base/containers/ref_ptr.h"
#include "base/names.h"
#include "base/system/geometry.h"
#include "display/pixel_format.h"

namespace app {

class block_map_t;

// A picture: its size, its format, and a counted reference to its pixels. Copies refer to the same pixels and
// cost no copy, so whoever made a surface fills it before anyone else gets it; from then on it is only read.
//
//   surface_t picture({1920, 1080}, pixel_format_t::x8r8g8b8);        pixels of its own, not cleared
//   surface_t image({w, h}, format, stride, address, segment);        memory that `segment` frees with itself
class surface_t {
public:
    surface_t() = default;
    surface_t(extent_t size, pixel_format_t format); // raises out_of_memory_exception_t
    surface_t(extent_t size, pixel_format_t format, int32_t stride, uint8_t* pixels,
              ref_ptr<ref_object_t> owner);

    extent_t size() const { return size_; }
    int32_t width() const { return size_.width; }
    int32_t height() const { return size_.height; }
    pixel_format_t format() const { return format_; }
    int32_t stride() const { return stride_; } // bytes from one row to the next
    bool has_pixels() const { return pixels_ != nullptr; }
    bool has_shape_of(const surface_t& other) const {
        return size_ == other.size_ && format_ == other.format_;
    }

    // Another surface refers to the same pixels. Once nobody does, whoever still has them may write again.
    bool is_shared() const { return owner_ && !owner_.is_only_reference(); }

    const uint8_t* row(int32_t y) const { return pixels_ + int64_t{y} * stride_; }
    uint8_t* row(int32_t y) { return pixels_ + int64_t{y} * stride_; }
    const uint8_t* pixel(int32_t x, int32_t y) const { return row(y) + offset_of(x); }
    uint8_t* pixel(int32_t x, int32_t y) { return row(y) + offset_of(x); }

    // Copy pixels from a surface of the same format, and do nothing where the formats differ. Parts of a
    // rectangle or block outside either surface are left out.
    void copy_pixels(const surface_t& from); // the whole picture, of the same size only
    void copy_rect(const surface_t& from, const rect_t& rect) { copy_rect(from, rect, rect.top_left()); }
    void copy_rect(const surface_t& from, const rect_t& rect, point_t to);
    void copy_blocks(const surface_t& from, const block_map_t& blocks);

    uint32_t hash() const; // XXH32 of the pixels with seed 19, whatever the stride

private:
    int64_t offset_of(int32_t x) const { return int64_t{x} * bytes_per_pixel(format_); }

    extent_t size_;
    pixel_format_t format_ = pixel_format_t::undefined;
    int32_t stride_ = 0;
    uint8_t* pixels_ = nullptr;
    ref_ptr<ref_object_t> owner_;
};

} // namespace app
