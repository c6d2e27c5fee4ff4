/*
 * Draws with GL's fixed pipeline: begin() sets up coordinates in pixels, fill() draws a gradient,
 * and each kept painting owns one texture, drawn as a quad. An image is uploaded when it is kept.
 * A remote picture is uploaded by draw(), which binds the texture first, since upload() writes to
 * whichever is bound. Blending and texturing are on only within draw(), and fill() counts on that.
 */
#include "display/gl_painter.h"

#include <epoxy/gl.h>

#include "base/errors/exception.h"
#include "base/errors/log.h"
#include "base/text/format.h"
#include "display/block_map.h"

namespace app {

namespace {

const log_source_t log("gl");

// The corners of a quad, from the top left one clockwise.
void for_each_corner(const rect_t& area, auto&& corner) {
    corner(area.left, area.top, 0, 0);
    corner(area.right, area.top, 1, 0);
    corner(area.right, area.bottom, 1, 1);
    corner(area.left, area.bottom, 0, 1);
}

} // namespace

void gl_painter_t::begin(extent_t area) {
    if (!unused_.empty()) {
        glDeleteTextures(static_cast<GLsizei>(unused_.size()), unused_.data());
        unused_.clear();
    }
    glViewport(0, 0, area.width, area.height);
    glMatrixMode(GL_PROJECTION);
    // glOrtho multiplies the matrix that is there, so each frame starts from the identity.
    glLoadIdentity();
    glOrtho(0, area.width, area.height, 0, -1, 1); // GL itself counts from the bottom
}

void gl_painter_t::fill(const rect_t& area, color_t top, color_t bottom) {
    glBegin(GL_QUADS);
    for_each_corner(area, [&](int x, int y, int /*s*/, int t) {
        // GL interpolates between the corners' colors, which makes a gradient from top to bottom.
        const color_t color = t ? bottom : top;
        glColor4ub(color.red, color.green, color.blue, color.alpha);
        glVertex2i(x, y);
    });
    glEnd();
}

// A picture in a GL context.
class gl_painter_t::texture_t final : public painting_t {
public:
    texture_t(gl_painter_t& painter, extent_t size);
    texture_t(gl_painter_t& painter, const ref_ptr<remote_picture_t>& picture)
        : texture_t(painter, picture->size()) {
        picture_ = picture;
        picture_->read_anew();
    }
    texture_t(gl_painter_t& painter, const surface_t& image) : texture_t(painter, image.size()) {
        const rect_t whole(size_);
        upload(image, {&whole, 1});
    }
    // No GL call here, as the context needn't be current. The next begin() deletes the texture.
    ~texture_t() override { static_cast<gl_painter_t&>(*painter_).unused_.push_back(number_); }

    void draw(const rect_t& place) override;

private:
    void upload(const surface_t& from, std::span<const rect_t> parts);

    ref_ptr<remote_picture_t> picture_; // none for an image, which doesn't change
    uint32_t number_ = 0;
    extent_t size_;
    bool has_smaller_ones_ = false; // for places less than half as large
};

std::unique_ptr<painting_t> gl_painter_t::keep(const ref_ptr<remote_picture_t>& picture) {
    return std::make_unique<texture_t>(*this, picture);
}

std::unique_ptr<painting_t> gl_painter_t::keep(const surface_t& image) {
    return std::make_unique<texture_t>(*this, image);
}

gl_painter_t::texture_t::texture_t(gl_painter_t& painter, extent_t size) : painting_t(painter), size_(size) {
    GLint largest = 0;
    glGetIntegerv(GL_MAX_TEXTURE_SIZE, &largest);
    if (size.width > largest || size.height > largest) // on old graphics cards
        throw construct_exception_t(
            log, string_format("a texture of %i x %i is too large for GL", size.width, size.height));
    glGenTextures(1, &number_);
    glBindTexture(GL_TEXTURE_2D, number_);
    // GL repeats a texture by default, and linear filtering would then mix the opposite edge into
    // the border.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, size.width, size.height, 0, GL_BGRA, GL_UNSIGNED_BYTE, nullptr);
}

void gl_painter_t::texture_t::upload(const surface_t& from, std::span<const rect_t> parts) {
    if (parts.empty())
        return;
    // The row length counts pixels of 4 bytes. It lets GL step from row to row of the whole
    // surface while it takes a part that is narrower.
    glPixelStorei(GL_UNPACK_ROW_LENGTH, from.stride() / 4);
    for (const rect_t& part : parts) {
        glTexSubImage2D(GL_TEXTURE_2D,
                        0,
                        part.left,
                        part.top,
                        part.width(),
                        part.height(),
                        GL_BGRA,
                        GL_UNSIGNED_BYTE,
                        from.pixel(part.left, part.top));
    }
    glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    // Smaller levels made earlier show the old pixels now, so the next draw() that needs them
    // makes them again.
    has_smaller_ones_ = false;
}

void gl_painter_t::texture_t::draw(const rect_t& place) {
    glBindTexture(GL_TEXTURE_2D, number_);
    if (picture_)
        picture_->read([this](const surface_t& picture, const block_map_t& changed) {
            upload(picture, marked_rects(changed));
        });
    // The same size goes pixel for pixel. A texture 1920 wide drawn 900 wide takes the smaller
    // levels, as 1800 < 1920; at 960 it stays with linear filtering.
    GLint filter = GL_LINEAR;
    if (place.extent() == size_) {
        filter = GL_NEAREST;
    } else if (place.width() * 2 < size_.width && epoxy_gl_version() >= 30) {
        // Each pixel is mixed from 2x2 of the texture, so thin lines would vanish without smaller ones. The
        // bias keeps the larger one as long as nothing does.
        filter = GL_LINEAR_MIPMAP_NEAREST;
        glTexParameterf(GL_TEXTURE_2D, GL_TEXTURE_LOD_BIAS, -0.5F);
        if (!has_smaller_ones_)
            glGenerateMipmap(GL_TEXTURE_2D);
        has_smaller_ones_ = true;
    }
    // Set each time: GL's default filter takes smaller levels, and without them the texture would
    // be incomplete.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, filter);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, filter == GL_NEAREST ? GL_NEAREST : GL_LINEAR);

    // Otherwise the color that fill() left would tint the texture.
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
    glEnable(GL_TEXTURE_2D);
    // The factors expect colors already multiplied by alpha: 128 with alpha 128 over 255 gives 128
    // + 127 = 255.
    if (!picture_) {
        glEnable(GL_BLEND);
        glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    }
    glBegin(GL_QUADS);
    for_each_corner(place, [](int x, int y, int s, int t) {
        glTexCoord2i(s, t);
        glVertex2i(x, y);
    });
    glEnd();
    glDisable(GL_BLEND);
    glDisable(GL_TEXTURE_2D);
}

} // namespace app
