#pragma once

#include <vector>

#include "base/names.h"
#include "display/gl_painter.h"
#include "display/remote_picture.h"

namespace app {

// A monitor of the other computer as a texture: it gets what has changed whenever it is drawn.
class view_texture_t {
public:
    explicit view_texture_t(ref_ptr<remote_picture_t> picture) : picture_(std::move(picture)) {}
    const ref_ptr<remote_picture_t>& picture() const { return picture_; }
    extent_t size() const { return picture_->size(); }

    void draw(gl_painter_t& painter, const rect_t& place);

private:
    ref_ptr<remote_picture_t> picture_;
    gl_texture_t texture_;
};

// The marked blocks as few rectangles: many small uploads take several times as long as one.
std::vector<rect_t> marked_rects(block_map_t blocks);

} // namespace app
