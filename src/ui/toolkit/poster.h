#pragma once

#include "desktop/picture.h"
#include "ui/toolkit/control.h"

namespace app {

// A link that is a whole area, with a colour or a picture behind its content.
class poster_t : public control_t {
public:
    poster_t(child_t content, callable_t<void()> clicked);
    void set_background(color_t color);
    void set_background(const picture_t& picture); // over all of it, whatever its proportions
    spoken_role_t role() const override { return spoken_role_t::link; }

private:
    void draw(cairo_t* to, extent_t size) override;

    color_t color_ = white;
    picture_t picture_;
    picture_t fitted_; // into the size of the last time
};

// The cross by which something goes, in its corner. It takes the focus, but never by a click.
class closing_cross_t : public control_t {
public:
    explicit closing_cross_t(callable_t<void()> clicked);

private:
    void draw(cairo_t* to, extent_t size) override;
};

} // namespace app
