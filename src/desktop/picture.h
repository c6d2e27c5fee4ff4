#pragma once

#include <memory>
#include <span>

#include "base/bytes/blob.h"
#include "base/names.h"
#include "base/system/geometry.h"

using GdkPixbuf = struct _GdkPixbuf;

namespace app {

// A picture: a photo, an icon, a screenshot. Copies share the pixels, which never change.
class picture_t {
public:
    picture_t() = default;               // none
    explicit picture_t(GdkPixbuf* made); // takes over the reference; a null pointer gives none
    picture_t(extent_t size, const uint8_t* rgba,
              int32_t stride); // from rows of 4 bytes a pixel, which it copies

    bool is_set() const { return pixbuf_ != nullptr; }
    extent_t size() const;
    GdkPixbuf* pixbuf() const { return pixbuf_.get(); }
    friend bool operator==(const picture_t&, const picture_t&) = default; // they share the pixels

    picture_t scaled(extent_t size) const;
    picture_t fitted(extent_t room) const; // as large as fits, in its own proportions

    picture_t squared() const; // the largest square in its middle

    blob_t to_png() const;
    [[nodiscard]] bool save_png(const string_t& path) const;

private:
    std::shared_ptr<GdkPixbuf> pixbuf_;
};

// From a peer, the network or a message: a PNG or a JPEG of at most so many pixels a side. Anything else
// gives none.
picture_t decode_picture(std::span<const uint8_t> bytes, int32_t max_side = 4096);

// A file of this computer, in any format that the system knows. None where it can't be read.
picture_t load_picture(const string_t& path);

} // namespace app
