#include "desktop/picture.h"

#include <gdk-pixbuf/gdk-pixbuf.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "base/errors/exception.h"
#include "base/errors/log.h"

namespace app {

namespace {

const log_source_t log_source("picture");

constexpr uint64_t most_drawn = 256 << 20; // pixels, in all scans of a picture

struct limits_t {
    int32_t side;
    uint64_t pixels;
};

// Each one can draw the whole picture anew, and ten bytes are enough for it.
uint64_t count_scans(char_view_t jpeg) {
    constexpr char_view_t marker = "\xff\xda";
    uint64_t count = 0;
    for (size_t at = 0; (at = jpeg.find(marker, at)) != jpeg.npos; at += marker.size())
        ++count;
    return count;
}

// A picture that can't be read or written is nobody's mistake.
void log_failure(GError* error) {
    log_write_l5(log_source, "%s", error ? error->message : "unknown error");
    g_clear_error(&error);
}

} // namespace

picture_t::picture_t(GdkPixbuf* made) {
    if (made)
        pixbuf_.reset(made, g_object_unref);
}

picture_t::picture_t(extent_t size, const uint8_t* rgba, int32_t stride)
    : picture_t(gdk_pixbuf_new(GDK_COLORSPACE_RGB, TRUE, 8, size.width, size.height)) {
    if (!is_set())
        throw construct_exception_t("Could not create bitmap");
    for (int32_t y = 0; y < size.height; ++y) {
        std::memcpy(gdk_pixbuf_get_pixels(pixbuf()) +
                        static_cast<size_t>(y) * gdk_pixbuf_get_rowstride(pixbuf()),
                    rgba + static_cast<ptrdiff_t>(y) * stride,
                    static_cast<size_t>(size.width) * 4);
    }
}

extent_t picture_t::size() const {
    return is_set() ? extent_t{gdk_pixbuf_get_width(pixbuf()), gdk_pixbuf_get_height(pixbuf())} : extent_t();
}

picture_t picture_t::scaled(extent_t size) const {
    if (!is_set() || size == this->size())
        return *this;
    return picture_t(gdk_pixbuf_scale_simple(
        pixbuf(), std::max(size.width, 1), std::max(size.height, 1), GDK_INTERP_BILINEAR));
}

picture_t picture_t::fitted(extent_t room) const {
    if (!is_set())
        return {};
    const extent_t own = size();
    return scaled(own.scale_rounded(std::min(static_cast<double>(room.width) / own.width,
                                             static_cast<double>(room.height) / own.height)));
}

picture_t picture_t::squared() const {
    if (!is_set())
        return {};
    const extent_t own = size();
    const int32_t side = std::min(own.width, own.height);
    return picture_t(
        gdk_pixbuf_new_subpixbuf(pixbuf(), (own.width - side) / 2, (own.height - side) / 2, side, side));
}

blob_t picture_t::to_png() const {
    gchar* bytes = nullptr;
    gsize size = 0;
    GError* error = nullptr;
    if (!is_set() || !gdk_pixbuf_save_to_buffer(pixbuf(), &bytes, &size, "png", &error, nullptr)) {
        log_failure(error);
        return {};
    }
    blob_t png({reinterpret_cast<const uint8_t*>(bytes), size});
    g_free(bytes);
    return png;
}

bool picture_t::save_png(const string_t& path) const {
    GError* error = nullptr;
    if (is_set() && gdk_pixbuf_save(pixbuf(), path.c_str(), "png", &error, nullptr))
        return true;
    log_failure(error);
    return false;
}

picture_t decode_picture(std::span<const uint8_t> bytes, int32_t max_side) {
    const char_view_t start = text_of(bytes.first(std::min<size_t>(bytes.size(), 8)));
    const char* const type = start == "\x89PNG\r\n\x1a\n"        ? "png"
                             : start.starts_with("\xff\xd8\xff") ? "jpeg"
                                                                 : nullptr;
    if (!type)
        return {};

    GdkPixbufLoader* const loader = gdk_pixbuf_loader_new_with_type(type, nullptr);
    const uint64_t scans = char_view_t(type) == "jpeg" ? count_scans(text_of(bytes)) : 1;
    limits_t limits{max_side, most_drawn / std::max<uint64_t>(scans, 1)};
    // A size of 0 makes the loader fail before it reserves memory for the pixels.
    const auto check_size = +[](GdkPixbufLoader* self, int width, int height, void* data) {
        const limits_t& most = *static_cast<const limits_t*>(data);
        if (std::max(width, height) > most.side || static_cast<uint64_t>(width) * height > most.pixels)
            gdk_pixbuf_loader_set_size(self, 0, 0);
    };
    g_signal_connect(loader, "size-prepared", G_CALLBACK(check_size), &limits);
    // What a cut file doesn't fill would show memory of this process.
    const auto clear =
        +[](GdkPixbufLoader* self, void*) { gdk_pixbuf_fill(gdk_pixbuf_loader_get_pixbuf(self), 0); };
    g_signal_connect(loader, "area-prepared", G_CALLBACK(clear), nullptr);

    GError* error = nullptr;
    const bool is_written = gdk_pixbuf_loader_write(loader, bytes.data(), bytes.size(), &error);
    const bool is_whole = gdk_pixbuf_loader_close(loader, is_written ? &error : nullptr);
    picture_t picture;
    if (is_written && is_whole) {
        GdkPixbuf* const decoded = gdk_pixbuf_loader_get_pixbuf(loader);
        picture = picture_t(decoded ? GDK_PIXBUF(g_object_ref(decoded)) : nullptr);
    } else {
        log_failure(error);
    }
    g_object_unref(loader);
    return picture;
}

picture_t load_picture(const string_t& path) {
    GError* error = nullptr;
    const picture_t stored(gdk_pixbuf_new_from_file(path.c_str(), &error));
    if (!stored.is_set()) {
        log_failure(error);
        return stored;
    }
    // Cameras that were held upright store it lying, and say so.
    return picture_t(gdk_pixbuf_apply_embedded_orientation(stored.pixbuf()));
}

} // namespace app
