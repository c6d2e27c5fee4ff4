#include "ui/toolkit/gl_library.h"

#include <epoxy/glx.h>
#include <gdk/gdkx.h>
#include <gtk/gtk.h>

#include "base/system/dynlib.h"

namespace app {

namespace {

constexpr int double_buffered = 2; // else half a picture could be seen

// Mesa tells it. Other drivers come with their cards.
bool is_without_card() {
    Display* const display = gdk_x11_get_default_xdisplay();
    const int screen = gdk_x11_get_default_screen();
    unsigned is_accelerated = 1;
    return epoxy_has_glx_extension(display, screen, "GLX_MESA_query_renderer") &&
           glXQueryRendererIntegerMESA(display, screen, 0, GLX_RENDERER_ACCELERATED_MESA, &is_accelerated) &&
           !is_accelerated;
}

gl_library_t load() {
    gl_library_t gl = {};
    const dynlib_t library{
        "libgtkglext-x11-1.0.so", "libgtkglext-x11-1.0.so.0", "libgtkglext-x11-1.0.so.0.0.0"};
    bool is_whole = library.is_loaded();
    const auto find = [&]<class T>(T*& function, const char* name) {
        function = library.symbol<T>(name);
        is_whole = is_whole && function;
    };
    int (*start)(int*, char***) =
        nullptr; // the plain gtk_gl_init ends the process where the server has no GL
    gl_library_t::config_t* (*make_config)(int mode) = nullptr;
    find(start, "gtk_gl_init_check");
    find(make_config, "gdk_gl_config_new_by_mode");
    find(gl.set_capability, "gtk_widget_set_gl_capability");
    find(gl.context_of, "gtk_widget_get_gl_context");
    find(gl.is_direct, "gdk_gl_context_is_direct");
    find(gl.drawable_of, "gtk_widget_get_gl_window");
    find(gl.begin, "gdk_gl_drawable_gl_begin");
    find(gl.end, "gdk_gl_drawable_gl_end");
    find(gl.swap_buffers, "gdk_gl_drawable_swap_buffers");

    if (!is_whole)
        gl.error = "libgtkglext-x11-1.0.so.0 is missing.";
    else if (!start(nullptr, nullptr))
        gl.error = "The X server has no GLX.";
    else if (!(gl.config = make_config(double_buffered)))
        gl.error = "The X server has no double-buffered GL mode.";
    else
        gl.is_software = is_without_card();
    return gl;
}

} // namespace

const gl_library_t& gl_library() {
    static const gl_library_t library = load();
    return library;
}

} // namespace app
