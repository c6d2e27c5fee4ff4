// gl_area_helper LOG: a window with a GL area, for tests of what happens where GL is missing.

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
    view.show_picture(0, make_ref<remote_picture_t>(extent_t{64, 64}));
    window_t window({.title = "view", .size = {500, 300}}, area);
    view.on_drawn([&] { window.set_title("drawn"); });
    window.show();
    thread.run();
}
