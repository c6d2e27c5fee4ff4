#include "display/view_texture.h"

#include <algorithm>
#include <functional>

namespace app {

std::vector<rect_t> marked_rects(block_map_t blocks) {
    std::vector<rect_t> rects;
    for (uint32_t top = 0; top < blocks.rows(); ++top) {
        uint8_t* const row = blocks.row(top);
        uint8_t* const end = row + blocks.columns();
        for (uint8_t *left = row, *right = row; (left = std::find_if(right, end, std::identity())) != end;) {
            right = std::find(left, end, 0);
            uint32_t bottom = top + 1;
            for (; bottom < blocks.rows(); ++bottom) { // as far down as it is marked from left to right
                uint8_t* const below = blocks.row(bottom);
                uint8_t* const first = below + (left - row);
                uint8_t* const last = below + (right - row);
                if (std::find(first, last, 0) != last)
                    break;
                std::fill(first, last, 0);
            }
            const auto edge = [](auto block, int32_t limit) {
                return std::min(static_cast<int32_t>(block) * block_size, limit);
            };
            const extent_t size = blocks.size();
            rects.emplace_back(edge(left - row, size.width),
                               edge(top, size.height),
                               edge(right - row, size.width),
                               edge(bottom, size.height));
        }
    }
    return rects;
}

void view_texture_t::draw(gl_painter_t& painter, const rect_t& place) {
    if (!texture_.belongs_to(painter)) { // the first time, or in another window
        texture_ = gl_texture_t(ref_ptr<gl_painter_t>(&painter), size());
        picture_->read_anew();
    }
    picture_->read([this](const surface_t& picture, const block_map_t& changed) {
        texture_.upload(picture, marked_rects(changed));
    });
    texture_.draw(place, gl_texture_t::alpha_t::ignored);
}

} // namespace app
