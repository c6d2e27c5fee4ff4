#pragma once

#include "ui/toolkit/layout.h"

namespace app {

// Shows a drawing, or a picture that came from somewhere, with a pixel of it for each pixel at 96 dpi.
class image_t : public widget_t {
public:
    explicit image_t(const drawing_t& drawing = {});
    explicit image_t(const picture_t& picture);
    void set(const drawing_t& drawing);
    void set(const picture_t& picture);
    void set(const picture_t& picture, const drawing_t& otherwise); // fitted into the same room

private:
    bool on_expose(GdkEventExpose* event);

    drawing_t drawing_;
};
inline std::unique_ptr<image_t> image(const drawing_t& drawing) {
    return std::make_unique<image_t>(drawing);
}
inline std::unique_ptr<image_t> image(const picture_t& picture) {
    return std::make_unique<image_t>(picture);
}

} // namespace app
