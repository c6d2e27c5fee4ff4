/*
 * Creates memory, hands its descriptor to the X server and has the server write parts of windows
 * into it. A request only sends the question and keeps its cookie; the pixels may be read once
 * wait() has collected the replies. The memory belongs to the surface, so it stays mapped for
 * whoever still holds a copy of that surface after the image has gone.
 */
#include "display/shm_image.h"

#include <cstdlib>
#include <utility>

#include "base/errors/exception.h"
#include "base/files/shared_memory.h"

namespace app {

namespace {

// The server pads each row to 4 bytes.
int32_t stride_of(int32_t width, pixel_format_t format) {
    // For 5 pixels of 3 bytes: 15 + 3 = 18, and without the two lowest bits 16.
    return static_cast<int32_t>((static_cast<uint32_t>(width) * bytes_per_pixel(format) + 3) & ~3u);
}

// Owner of the surface's pixels: the mapping lasts as long as the last surface that refers to it.
struct segment_t : ref_object_t {
    explicit segment_t(shared_memory_t m) : memory(std::move(m)) {}
    const shared_memory_t memory;
};

} // namespace

shm_image_t::shm_image_t(xcb_connection_t* connection, extent_t size, pixel_format_t format)
    : connection_(connection) {
    const int32_t stride = stride_of(size.width, format);
    shared_memory_t memory;
    fd_handle_t descriptor = memory.create(size_t{static_cast<uint32_t>(stride)} * size.height);
    if (!memory.is_valid())
        throw out_of_memory_exception_t();
    // Read in a statement of its own, since the next one moves `memory`, and the order in which
    // arguments are evaluated isn't fixed.
    auto* const pixels = static_cast<uint8_t*>(memory.data());
    surface_ = surface_t(size, format, stride, pixels, make_ref<segment_t>(std::move(memory)));

    segment_ = xcb_generate_id(connection);
    const auto attached =
        xcb_shm_attach_fd_checked(connection, segment_, descriptor.release(), false); // closes it
    // Waits for the server's answer. If this throws, the destructor doesn't run, so a segment that
    // was never attached isn't detached.
    if (xcb_generic_error_t* error = xcb_request_check(connection, attached)) {
        std::free(error);
        throw x11_exception_t("The X server doesn't take shared memory.");
    }
}

shm_image_t::~shm_image_t() {
    xcb_shm_detach(connection_, segment_);
}

void shm_image_t::request(xcb_window_t window, const rect_t& area, uint32_t offset) {
    requests_.push_back(xcb_shm_get_image(connection_,
                                          window,
                                          static_cast<int16_t>(area.left),
                                          static_cast<int16_t>(area.top),
                                          static_cast<uint16_t>(area.width()),
                                          static_cast<uint16_t>(area.height()),
                                          ~0u,
                                          XCB_IMAGE_FORMAT_Z_PIXMAP,
                                          segment_,
                                          offset));
}

// Only part.top decides the place in memory: with a stride of 7680, a part from row 100 on starts
// at byte 768000.
void shm_image_t::request(xcb_window_t window, point_t corner, const rect_t& part) {
    rect_t area = part;
    area.offset_point(corner);
    request(window, area, static_cast<uint32_t>(surface_.row(part.top) - surface_.row(0)));
}

surface_t shm_image_t::request_packed(xcb_window_t window, point_t corner, const rect_t& part) {
    const int32_t stride = stride_of(part.width(), surface_.format());
    const uint32_t length = static_cast<uint32_t>(stride) * static_cast<uint32_t>(part.height());
    const uint32_t size = static_cast<uint32_t>(surface_.stride()) * static_cast<uint32_t>(surface_.height());
    // Must come before the next check, where size - length would wrap around for a part that is
    // too long.
    if (length > size)
        throw invalid_argument_exception_t("part");
    if (packed_end_ > size - length) // behind requests that failed, for which nobody waits any more
        packed_end_ = 0;
    rect_t area = part;
    area.offset_point(corner);
    // Parts lie one behind the other: of two with 100x50 pixels of 4 bytes, the first starts at 0
    // and the second at 20000.
    request(window, area, packed_end_);
    uint8_t* const pixels = surface_.row(0) + packed_end_;
    packed_end_ += length;
    // Without an owner, this surface doesn't keep the memory alive. It must not be used once the
    // image's own surface and its copies are gone.
    return {part.extent(), surface_.format(), stride, pixels, nullptr};
}

void shm_image_t::wait() {
    packed_end_ = 0;
    bool is_complete = true;
    // The list is emptied first and each reply is fetched even after a failure. So no answer is
    // left behind, and the next wait() doesn't meet old cookies when this one throws.
    for (const auto& request : std::exchange(requests_, {})) {
        xcb_generic_error_t* error = nullptr;
        xcb_shm_get_image_reply_t* const reply = xcb_shm_get_image_reply(connection_, request, &error);
        is_complete = reply && is_complete;
        std::free(reply);
        std::free(error);
    }
    if (!is_complete)
        throw x11_exception_t("Could not get the back buffer.");
}

} // namespace app
