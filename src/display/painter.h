#pragma once

#include <memory>
#include <utility>

#include "base/containers/ref_ptr.h"
#include "base/names.h"
#include "base/system/color.h"
#include "base/system/geometry.h"
#include "display/remote_picture.h"
#include "display/surface.h"

namespace app {

class painting_t;

// Draws what a view port shows, from back to front. There is one that uses GL and one that uses the
// processor. Points are counted from the top left corner, in pixels.
class painter_t : public ref_object_t {
public:
    virtual void begin(extent_t area) = 0; // a new frame
    void fill(const rect_t& area, color_t color) { fill(area, color, color); }
    virtual void fill(const rect_t& area, color_t top, color_t bottom) = 0; // from one colour to the other

    // What is kept from frame to frame: a picture as it is when it is drawn, or an image with colours that
    // are multiplied by their alpha. Raises an exception where this painter can't draw it.
    virtual std::unique_ptr<painting_t> keep(const ref_ptr<remote_picture_t>& picture) = 0;
    virtual std::unique_ptr<painting_t> keep(const surface_t& image) = 0;
};

class painting_t { // it may go at any time, also after its painter has been given up
public:
    explicit painting_t(painter_t& painter) : painter_(&painter) {}
    virtual ~painting_t() = default;

    virtual void draw(const rect_t& place) = 0; // as large as that
    bool belongs_to(const painter_t& painter) const { return painter_ == &painter; }

protected:
    const ref_ptr<painter_t> painter_;
};

// Draws the same again and again, whichever painter there is.
template <class Kept>
void draw_kept(std::unique_ptr<painting_t>& painting, painter_t& painter, const Kept& kept,
               const rect_t& place) {
    if (!painting || !painting->belongs_to(painter)) // the first time, or in another window
        painting = painter.keep(kept);
    painting->draw(place);
}

} // namespace app
