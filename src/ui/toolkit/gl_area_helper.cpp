// gl_area_helper LOG: a window with a GL area, for tests of what happens where GL is missing.

#include <algorithm>

#include "display/view_port.h"
#include "ui/toolkit/gl_area.h"
#include "ui/toolkit/gtk_thread.h"
#include "ui/toolkit/window.h"

int main(int /*count*/, char** arguments) {
    using namespace app;
    log_set_file_path(arguments[1]);
    gtk_thread_t thread;
    gl_area_t area;
    view_port_t view(area);
    const auto picture = make_ref<remote_picture_t>(extent_t{64, 64});
    surface_t& pixels = picture->hidden();
    for (int32_t y = 0; y < pixels.height(); ++y)
        std::fill_n(reinterpret_cast<uint32_t*>(pixels.row(y)), pixels.width(), 0x123456);
    block_map_t drawn(picture->size());
    drawn.fill();
    picture->show(drawn);
    view.show_picture(0, picture);
    window_t window({.title = "view", .size = {500, 300}}, area);
    view.on_drawn([&] { window.set_title("drawn"); });
    window.show();
    thread.run();
}
