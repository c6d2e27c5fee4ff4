#include "display/shm_image.h"

#include <cstdlib>
#include <utility>

#include "base/errors/exception.h"
#include "base/files/shared_memory.h"

namespace app {

namespace {

struct segment_t : ref_object_t {
    explicit segment_t(shared_memory_t m) : memory(std::move(m)) {}
    const shared_memory_t memory;
};

} // namespace

shm_image_t::shm_image_t(xcb_connection_t* connection, extent_t size, pixel_format_t format)
    : connection_(connection) {
    const auto stride = static_cast<int32_t>(size.width * bytes_per_pixel(format));
    shared_memory_t memory;
    fd_handle_t descriptor = memory.create(size_t{static_cast<uint32_t>(stride)} * size.height);
    if (!memory.is_valid())
        throw out_of_memory_exception_t();
    auto* const pixels = static_cast<uint8_t*>(memory.data());
    surface_ = surface_t(size, format, stride, pixels, make_ref<segment_t>(std::move(memory)));

    segment_ = xcb_generate_id(connection);
    const auto attached =
        xcb_shm_attach_fd_checked(connection, segment_, descriptor.release(), false); // closes it
    if (xcb_generic_error_t* error = xcb_request_check(connection, attached)) {
        std::free(error);
        throw x11_exception_t("The X server doesn't take shared memory.");
    }
}

shm_image_t::~shm_image_t() {
    xcb_shm_detach(connection_, segment_);
}

void shm_image_t::request(xcb_window_t window, point_t corner, const rect_t& part) {
    requests_.push_back(xcb_shm_get_image(connection_,
                                          window,
                                          static_cast<int16_t>(corner.x + part.left),
                                          static_cast<int16_t>(corner.y + part.top),
                                          static_cast<uint16_t>(part.width()),
                                          static_cast<uint16_t>(part.height()),
                                          ~0u,
                                          XCB_IMAGE_FORMAT_Z_PIXMAP,
                                          segment_,
                                          static_cast<uint32_t>(surface_.row(part.top) - surface_.row(0))));
}

surface_t shm_image_t::packed(const rect_t& part) {
    const auto stride = static_cast<int32_t>(part.width() * bytes_per_pixel(surface_.format()));
    return {part.extent(), surface_.format(), stride, surface_.row(part.top), nullptr};
}

void shm_image_t::wait() {
    bool is_complete = true;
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
