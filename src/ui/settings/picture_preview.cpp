#include "ui/settings/picture_preview.h"

#include "desktop/picture.h"
#include "ui/toolkit/scale.h"

namespace app {

namespace {

constexpr extent_t room = {152, 152};

} // namespace

picture_preview_t::picture_preview_t(application_t& application)
    : column_t({.border = 5, .size = {room.width + 10, -1}}), ui_(application.surroundings().ui),
      workers_(application.surroundings().pool.workers()) {
    add(centered(image_));
    show_nothing();
    ui_.open();
    workers_.open();
}

picture_preview_t::~picture_preview_t() {
    workers_.close();
    ui_.close();
}

void picture_preview_t::show_nothing() {
    ++last_;
    image_.set(drawing_t{"monitor", 96, disabled_grey});
}

void picture_preview_t::show(callable_t<string_t()> find) {
    workers_.post([this, find = std::move(find), number = ++last_] {
        const string_t path = find();
        const picture_t picture = path.is_empty() ? picture_t() : load_picture(path).fitted(room);
        ui_.post([this, picture, number] {
            if (number != last_)
                return;
            if (picture.is_set())
                image_.set(picture);
            else
                show_nothing();
        });
    });
}

} // namespace app
