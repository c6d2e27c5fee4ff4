/*
 * Takes the pointer's shape from the X server and carries it between two peers. The sender's
 * pack() leaves out an image whose ID it has sent lately, and the receiver's unpack() then finds
 * it among the shapes it kept. Both move a used shape to the front of their list and drop from its
 * end, so records must be unpacked in the order in which they were packed.
 */
#include "display/cursor_shape.h"

#include <X11/extensions/Xfixes.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/bytes/compression.h"
#include "base/errors/log.h"
#include "display/x_dispatcher.h"

namespace peer {

// The order of the calls is the layout of the record. The flags come first, as they decide whether
// the fields of the image and the mask are there at all.
void cursor_t::fields(record_io_t& io) {
    io.u32(flags).u16(hotspot_x, hotspot_y);
    if (flags & has_image)
        io.u16(width, height).u32(id).optional_blob(image);
    io.u8(number);
    if (!(flags & has_mask))
        return;
    bool follows = mask.is_set();
    io.boolean(follows);
    if (follows)
        io.u16(mask_width, mask_height);
    // A mask without width or height has no bytes after its size.
    if (follows && mask_width && mask_height)
        io.blob(mask);
}

} // namespace peer

namespace app {

namespace {

constexpr size_t most_shapes = 64;
// 16 MiB in all, as much as 64 shapes of 256 by 256 pixels take.
constexpr int64_t most_shape_bytes = most_shapes * 256 * 256 * 4; // of a viewer: larger ones are rare
constexpr int32_t largest_side = 1024;                            // what a peer may have memory made for

const log_source_t& log() {
    static const log_source_t source("pointer");
    return source;
}

// All rows go through one stream, with only row_bytes taken of each. Without the flush, the end of
// the data could still be inside the stream when the result is taken.
blob_t pack_rows(const uint8_t* rows, int64_t stride, size_t row_bytes, int32_t height) {
    byte_fifo_t packed;
    deflate_stream_t stream(packed);
    for (int32_t y = 0; y < height; ++y)
        stream.write({rows + y * stride, row_bytes});
    stream.flush();
    return blob_t(packed.unread());
}

// Asked before a surface is made, so a size from a record can't claim more than 1024 by 1024
// pixels.
bool is_sound(int32_t width, int32_t height) {
    return width > 0 && height > 0 && width <= largest_side && height <= largest_side;
}

bool unpack(const blob_t& packed, std::span<uint8_t> out) {
    byte_fifo_t input(0);
    input.append(packed);
    return inflate_stream_t(input).read(out) == out.size();
}

} // namespace

ref_ptr<cursor_shape_t> capture_pointer(x_dispatcher_t& x11) {
    const auto shape = make_ref<cursor_shape_t>();
    // The function works on shape by reference, so send() mustn't return before it has run. If it
    // gives up early, shape has no image, and pack() marks it as unknown.
    x11.send([&] {
        const std::unique_ptr<XFixesCursorImage, int (*)(void*)> cursor(XFixesGetCursorImage(x11.display()),
                                                                        XFree);
        if (!cursor || !is_sound(cursor->width, cursor->height)) {
            log_write_l4(log(), "the X server doesn't tell the pointer's image");
            return;
        }
        shape->hotspot = {cursor->xhot, cursor->yhot};
        shape->image = surface_t({cursor->width, cursor->height}, pixel_format_t::x8r8g8b8);
        // Where a long has 64 bits, the pixels lie twice as far apart as in the surface, so they
        // are narrowed one by one.
        const unsigned long* pixels = cursor->pixels; // 32 bits each, in a long
        for (int32_t y = 0; y < shape->image.height(); ++y) {
            for (int32_t x = 0; x < shape->image.width(); ++x) {
                const auto pixel = static_cast<uint32_t>(*pixels++);
                std::memcpy(shape->image.pixel(x, y), &pixel, sizeof(pixel));
            }
        }
        // Made from the pixels, so a shape that comes back gets the ID it had before.
        shape->id = shape->image.hash();
    });
    return shape;
}

ref_ptr<peer::cursor_t> cursor_sender_cache_t::pack(const cursor_shape_t& shape) {
    const auto record = make_ref<peer::cursor_t>();
    record->hotspot_x = static_cast<int16_t>(shape.hotspot.x);
    record->hotspot_y = static_cast<int16_t>(shape.hotspot.y);
    if (!shape.image.has_pixels()) {
        record->flags = peer::cursor_t::is_unknown;
        return record;
    }
    record->flags = peer::cursor_t::has_image;
    record->width = static_cast<uint16_t>(shape.image.width());
    record->height = static_cast<uint16_t>(shape.image.height());
    record->id = shape.id;
    // The peer was sent this image before: the ID is enough, and the shape becomes the last used
    // again.
    if (const auto known = std::find(ids_.begin(), ids_.end(), shape.id); known != ids_.end()) {
        ids_.splice(ids_.begin(), ids_, known);
        return record;
    }
    ids_.push_front(shape.id);
    if (ids_.size() > most_shapes)
        ids_.pop_back();
    record->image = pack_rows(shape.image.row(0),
                              shape.image.stride(),
                              static_cast<size_t>(shape.image.width()) * sizeof(uint32_t),
                              shape.image.height());
    return record;
}

ref_ptr<cursor_shape_t> cursor_receiver_cache_t::unpack(const peer::cursor_t& record) {
    const auto shape = make_ref<cursor_shape_t>();
    shape->hotspot = {record.hotspot_x, record.hotspot_y};
    // A shape without an image isn't null: it tells the caller that the pointer can't be seen. The
    // list stays as it was.
    if (!(record.flags & peer::cursor_t::has_image) || record.flags & peer::cursor_t::is_unknown)
        return shape;

    shape->id = record.id;
    const auto known = std::find_if(
        shapes_.begin(), shapes_.end(), [&](const auto& other) { return other->id == record.id; });
    if (!record.image.is_set()) {
        if (known == shapes_.end()) {
            log_write_l4(log(), "shape %u isn't known", record.id);
            return nullptr;
        }
        // The kept image goes into a new shape, as the hotspot comes from this record and shapes
        // already given out mustn't change.
        shape->image = (*known)->image;
    } else {
        if (!is_sound(record.width, record.height)) {
            log_write_l4(log(), "a shape of %ux%u pixels", record.width, record.height);
            return nullptr;
        }
        shape->image = surface_t({record.width, record.height}, pixel_format_t::x8r8g8b8);
        const auto size = static_cast<size_t>(shape->image.stride()) * record.height;
        // Fewer bytes than the surface holds mean damage. The shape isn't in the list yet, so
        // nothing of it is kept.
        if (!app::unpack(record.image, {shape->image.row(0), size})) {
            log_write_l4(log(), "shape %u is damaged", record.id);
            return nullptr;
        }
    }
    // The older entry goes first, so an ID is in the list only once, and always in front after its
    // use.
    if (known != shapes_.end())
        shapes_.erase(known);
    shapes_.push_front(shape);
    int64_t bytes = 0;
    // Adds up sizes from the last used on. The shape that exceeds the limit goes, with all older
    // ones. Four shapes of 1024 by 1024 pixels take just 16 MiB and stay; a fifth goes.
    const auto last = std::find_if(shapes_.begin(), shapes_.end(), [&](const auto& other) {
        return (bytes += int64_t{other->image.stride()} * other->image.height()) > most_shape_bytes;
    });
    shapes_.erase(last, shapes_.end());
    if (shapes_.size() > most_shapes)
        shapes_.pop_back();
    return shape;
}

} // namespace app
