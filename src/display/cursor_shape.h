#pragma once

#include <cstdint>
#include <list>

#include "base/bytes/blob.h"
#include "base/names.h"
#include "display/surface.h"
#include "protocol/peer/records.h"

// The shape of the mouse pointer on the screen that is seen.

namespace peer {

struct cursor_t : record_class_t<cursor_t, 12, 3> {
    enum flags_t : uint32_t { has_image = 2, is_unknown = 4, has_mask = 8 };

    uint32_t flags = 0;
    int16_t hotspot_x = 0, hotspot_y = 0;
    uint16_t width = 0, height = 0;
    uint32_t id = 0;
    blob_t image; // zlib; none where the viewer has the shape under its ID
    uint8_t number = 0;
    uint16_t mask_width = 0, mask_height = 0;
    blob_t mask; // zlib, a byte a pixel; no X pointer has one, and nothing here draws it

    void fields(record_io_t& io) override;
    uint8_t* sub_id_field() override { return &number; }
};

} // namespace peer

namespace app {

class x_dispatcher_t;

struct cursor_shape_t : ref_object_t { // once made, it isn't changed any more
    uint32_t id = 0;                   // the hash of the image
    point_t hotspot;                   // in pixels from the top left corner
    surface_t image; // 0xAARRGGBB, the colours multiplied by alpha; none where the pointer can't be seen
};

// The pointer's present shape, asked of the X server on its thread. Without an image when it can't be had.
ref_ptr<cursor_shape_t> capture_pointer(x_dispatcher_t& x11);

// Both ends remember the last 64 shapes, each by its ID, so an image travels only once. They must see the
// same shapes in the same order, and belong to one thread at a time.
class cursor_sender_cache_t {
public:
    ref_ptr<peer::cursor_t> pack(const cursor_shape_t& shape); // all but the record's number
    void clear() { ids_.clear(); }

private:
    std::list<uint32_t> ids_; // the last used in front
};

class cursor_receiver_cache_t {
public:
    // Null where the record refers to a shape that isn't known, or is malformed: the pointer stays as it is.
    ref_ptr<cursor_shape_t> unpack(const peer::cursor_t& record);
    void clear() { shapes_.clear(); }

private:
    std::list<ref_ptr<cursor_shape_t>> shapes_; // the last used in front
};

} // namespace app
