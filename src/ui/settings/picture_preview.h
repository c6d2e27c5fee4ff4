#pragma once

#include "ui/application.h"
#include "ui/toolkit/image.h"

namespace app {

// A small picture of a file, which is read in the background. Until then, and where there is none, it is a
// plain screen.
class picture_preview_t final : public column_t {
public:
    explicit picture_preview_t(application_t& application);
    ~picture_preview_t() override;

    void show(callable_t<string_t()> find); // by its path; on another thread
    void show_nothing();

private:
    uint32_t last_ = 0; // what was asked for
    image_t image_;
    msg_port_t ui_, workers_;
};

} // namespace app
