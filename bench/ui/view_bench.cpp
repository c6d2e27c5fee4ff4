// A 4K picture of which a line of text or everything has changed: the processor time until its window shows
// it, ours and the X server's. Beside it stand plain cairo, which paints the same pixels on a plain X window,
// and plain GL calls, which upload them and draw the same quad. GL is left out where the X server has none.

#include <benchmark/benchmark.h>
#include <gdk/gdk.h>

#include <chrono>
#include <cstring>
#include <ctime>
#include <functional>
#include <thread>

#include "base/test_desktop.h"
#include "display/view_port.h"
#include "ui/toolkit/gl_area.h"
#include "ui/toolkit/gtk_thread.h"
#include "ui/toolkit/window.h"

#include <cairo-xlib.h> // Xlib's macros come after all else
#include <epoxy/gl.h>
#include <epoxy/glx.h>

namespace {

using namespace app;

constexpr extent_t size = {3840, 2160};
constexpr rect_t text_line(300, 402, 900, 418);
constexpr rect_t whole_screen(size);

struct windows_t {
    test_desktop_t desktop{size};
    gtk_thread_t thread;
};
windows_t& windows() {
    static windows_t windows;
    return windows;
}

double processor_time() { // of both processes, in seconds: other programs don't disturb it
    double sum = 0;
    clockid_t server = 0;
    clock_getcpuclockid(windows().desktop.server_pid(), &server);
    for (const clockid_t clock : {static_cast<clockid_t>(CLOCK_PROCESS_CPUTIME_ID), server}) {
        timespec time = {};
        clock_gettime(clock, &time);
        sum += static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
    }
    return sum;
}

void paint(surface_t& surface, const rect_t& rect) { // each time in another colour
    static uint8_t color = 0;
    ++color;
    for (int32_t y = rect.top; y < rect.bottom; ++y)
        std::memset(surface.pixel(rect.left, y), color, static_cast<size_t>(rect.width()) * 4);
}

void measure(benchmark::State& state, const std::function<void()>& prepare,
             const std::function<void()>& show) {
    for (int i = 0; i < 5; ++i) {
        prepare();
        show();
    }
    for (auto _ : state) {
        prepare();
        const double before = processor_time();
        show();
        state.SetIterationTime(processor_time() - before);
    }
}

bool has_gl() {
    Display* const display = XOpenDisplay(windows().desktop.display().c_str());
    int unused = 0;
    const bool has_glx = glXQueryExtension(display, &unused, &unused);
    XCloseDisplay(display);
    return has_glx;
}

void draw_view(benchmark::State& state, gl_area_t::drawn_by_t by, const rect_t& changing) {
    gtk_thread_t& thread = windows().thread;
    if (by == gl_area_t::drawn_by_t::gl && !has_gl())
        return state.SkipWithError("no GLX");
    gl_area_t area(by);
    view_port_t view(area);
    window_t window({.title = "view", .size = size, .has_border = false}, area);
    bool is_drawn = false;
    view.on_drawn([&] { is_drawn = true; });
    const auto picture = make_ref<remote_picture_t>(size);
    view.show_picture(0, picture);
    window.show();
    while (!is_drawn || area.size() != size)
        thread.show_changes();

    const auto prepare = [&] {
        paint(picture->hidden(), changing);
        block_map_t drawn(size);
        for (int32_t y = changing.top / block_size; y * block_size < changing.bottom; ++y)
            for (int32_t x = changing.left / block_size; x * block_size < changing.right; ++x)
                drawn.row(static_cast<uint32_t>(y))[x] = 255;
        picture->show(drawn);
        thread.show_changes();
        std::this_thread::sleep_for(std::chrono::milliseconds(17)); // as the area leaves between two pictures
        is_drawn = false;
    };
    measure(state, prepare, [&] {
        area.request_draw();
        while (!is_drawn)
            thread.show_changes();
        gdk_flush(); // until the X server has done it, too
    });
}

void call_cairo(benchmark::State& state, const rect_t& changing) {
    Display* const display = XOpenDisplay(windows().desktop.display().c_str());
    XSetWindowAttributes attributes = {};
    attributes.override_redirect = True;
    const Window window = XCreateWindow(display,
                                        DefaultRootWindow(display),
                                        0,
                                        0,
                                        size.width,
                                        size.height,
                                        0,
                                        CopyFromParent,
                                        InputOutput,
                                        CopyFromParent,
                                        CWOverrideRedirect,
                                        &attributes);
    XMapWindow(display, window);
    cairo_surface_t* const target = cairo_xlib_surface_create(
        display, window, DefaultVisual(display, DefaultScreen(display)), size.width, size.height);
    cairo_t* const cairo = cairo_create(target);
    surface_t picture(size, pixel_format_t::x8r8g8b8);
    paint(picture, whole_screen);
    cairo_surface_t* const source = cairo_image_surface_create_for_data(
        picture.row(0), CAIRO_FORMAT_RGB24, size.width, size.height, picture.stride());
    cairo_set_source_surface(cairo, source, 0, 0);
    measure(
        state,
        [&] { paint(picture, changing); },
        [&] {
            cairo_surface_mark_dirty(source);
            cairo_rectangle(cairo, changing.left, changing.top, changing.width(), changing.height());
            cairo_fill(cairo);
            cairo_surface_flush(target);
            XSync(display, False);
        });
    cairo_destroy(cairo);
    cairo_surface_destroy(source);
    cairo_surface_destroy(target);
    XCloseDisplay(display);
}

void call_gl(benchmark::State& state, const rect_t& changing) {
    if (!has_gl())
        return state.SkipWithError("no GLX");
    Display* const display = XOpenDisplay(windows().desktop.display().c_str());
    int wanted[] = {GLX_RGBA, GLX_DOUBLEBUFFER, GLX_RED_SIZE, 8, GLX_GREEN_SIZE, 8, GLX_BLUE_SIZE, 8, None};
    XVisualInfo* const visual = glXChooseVisual(display, 0, wanted);
    XSetWindowAttributes attributes = {};
    attributes.colormap = XCreateColormap(display, DefaultRootWindow(display), visual->visual, AllocNone);
    attributes.override_redirect = True;
    const Window window = XCreateWindow(display,
                                        DefaultRootWindow(display),
                                        0,
                                        0,
                                        size.width,
                                        size.height,
                                        0,
                                        visual->depth,
                                        InputOutput,
                                        visual->visual,
                                        CWColormap | CWOverrideRedirect | CWBorderPixel,
                                        &attributes);
    XMapWindow(display, window);
    XSync(display, False);
    const GLXContext context = glXCreateContext(display, visual, nullptr, True);
    glXMakeCurrent(display, window, context);

    GLuint texture;
    glGenTextures(1, &texture);
    glBindTexture(GL_TEXTURE_2D, texture);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, size.width, size.height, 0, GL_BGRA, GL_UNSIGNED_BYTE, nullptr);
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
    glEnable(GL_TEXTURE_2D);
    glPixelStorei(GL_UNPACK_ROW_LENGTH, size.width);

    surface_t picture(size, pixel_format_t::x8r8g8b8);
    paint(picture, whole_screen);
    measure(
        state,
        [&] { paint(picture, changing); },
        [&] {
            glTexSubImage2D(GL_TEXTURE_2D,
                            0,
                            changing.left,
                            changing.top,
                            changing.width(),
                            changing.height(),
                            GL_BGRA,
                            GL_UNSIGNED_BYTE,
                            picture.pixel(changing.left, changing.top));
            glBegin(GL_QUADS);
            for (const auto& [x, y] : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}}) {
                glTexCoord2i(x, 1 - y);
                glVertex2i(x * 2 - 1, y * 2 - 1);
            }
            glEnd();
            glXSwapBuffers(display, window);
        });
    glXMakeCurrent(display, None, nullptr);
    glXDestroyContext(display, context);
    XFree(visual);
    XCloseDisplay(display);
}

using by = gl_area_t::drawn_by_t;
#define SHOW(function, name, ...)                                                                            \
    BENCHMARK_CAPTURE(function, name, __VA_ARGS__)->Name(name)->Iterations(60)->UseManualTime()
SHOW(draw_view, "changed_line/ours", by::cairo, text_line);
SHOW(call_cairo, "changed_line/plain", text_line);
SHOW(draw_view, "changed_screen/ours", by::cairo, whole_screen);
SHOW(call_cairo, "changed_screen/plain", whole_screen);
SHOW(draw_view, "changed_line_with_gl/ours", by::gl, text_line);
SHOW(call_gl, "changed_line_with_gl/plain", text_line);
SHOW(draw_view, "changed_screen_with_gl/ours", by::gl, whole_screen);
SHOW(call_gl, "changed_screen_with_gl/plain", whole_screen);

} // namespace
