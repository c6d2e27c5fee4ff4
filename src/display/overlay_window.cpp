#include "display/overlay_window.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/Xfixes.h>
#include <X11/extensions/Xrender.h>
#include <cairo.h>

#include <algorithm>
#include <bit>
#include <limits>

#include "base/errors/exception.h"

namespace app {

namespace {

XRectangle x_rectangle(const rect_t& rect) {
    return {static_cast<short>(rect.left),
            static_cast<short>(rect.top),
            static_cast<unsigned short>(rect.width()),
            static_cast<unsigned short>(rect.height())};
}

XserverRegion make_region(Display* display, const std::vector<rect_t>& parts) {
    std::vector<XRectangle> rectangles;
    std::ranges::transform(parts, std::back_inserter(rectangles), x_rectangle);
    return XFixesCreateRegion(display, rectangles.data(), static_cast<int>(rectangles.size()));
}

void set_property(Display* display, Window window, const char* name, Atom type, std::vector<long> values) {
    XChangeProperty(display,
                    window,
                    XInternAtom(display, name, False),
                    type,
                    32,
                    PropModeReplace,
                    reinterpret_cast<const unsigned char*>(values.data()),
                    static_cast<int>(values.size()));
}

} // namespace

overlay_window_t::overlay_window_t(overlay_screen_t& screen, const look_t& look, const rect_t& place)
    : screen_(screen), x11_(screen.x11()), level_(look.level), place_(place) {
    Display* const display = x11_.display();
    const int screen_number = DefaultScreen(display);
    int opcode = 0, event_base = 0, error_base = 0;
    if (!XQueryExtension(display, "SHAPE", &opcode, &event_base, &error_base) ||
        !XFixesQueryExtension(display, &event_base, &error_base))
        throw x11_exception_t("The X server has no windows with shapes.");
    XVisualInfo with_alpha;
    if (look.has_alpha && !XMatchVisualInfo(display, screen_number, 32, TrueColor, &with_alpha))
        throw x11_exception_t("The X server has no transparent windows.");
    depth_ = look.has_alpha ? 32 : DefaultDepth(display, screen_number);
    visual_ = look.has_alpha ? with_alpha.visual : DefaultVisual(display, screen_number);
    if (look.has_alpha)
        colormap_ = XCreateColormap(display, x11_.root_window(), with_alpha.visual, AllocNone);

    XSetWindowAttributes attributes{};
    attributes.override_redirect = True;
    attributes.colormap = look.has_alpha ? colormap_ : DefaultColormap(display, screen_number);
    window_ = XCreateWindow(display,
                            x11_.root_window(),
                            place.left,
                            place.top,
                            static_cast<unsigned>(std::max(place.width(), 1)),
                            static_cast<unsigned>(std::max(place.height(), 1)),
                            0,
                            depth_,
                            InputOutput,
                            static_cast<Visual*>(visual_),
                            CWBackPixel | CWBorderPixel | CWOverrideRedirect | CWColormap,
                            &attributes);
    XStoreName(display, window_, look.name);
    XSetIconName(display, window_, look.name);

    // Window managers leave it alone; compositing managers look at these.
    const auto atom = [&](const char* name) { return static_cast<long>(XInternAtom(display, name, False)); };
    set_property(display, window_, "_NET_WM_WINDOW_TYPE", XA_ATOM, {atom("_NET_WM_WINDOW_TYPE_DND")});
    set_property(display, window_, "_NET_WM_STATE", XA_ATOM, {atom("_NET_WM_STATE_ABOVE")});
    const Atom hints = XInternAtom(display, "_MOTIF_WM_HINTS", False);
    set_property(display, window_, "_MOTIF_WM_HINTS", hints, {2, 0, 0, 0, 0});     // no border
    set_property(display, window_, "_NET_WM_BYPASS_COMPOSITOR", XA_CARDINAL, {2}); // never
    set_property(display, window_, "_COMPTON_SHADOW", XA_CARDINAL, {0});           // picom's
    const uint64_t opacity = uint64_t{std::numeric_limits<uint32_t>::max()} * look.opacity_percent / 100;
    set_property(display, window_, "_NET_WM_WINDOW_OPACITY", XA_CARDINAL, {static_cast<long>(opacity)});

    const XserverRegion nothing = make_region(display, {});
    XFixesSetWindowShapeRegion(display, window_, 2 /* ShapeInput */, 0, 0, nothing);
    XFixesDestroyRegion(display, nothing);
    apply_shape();
}

overlay_window_t::~overlay_window_t() {
    show(false);
    free_picture();
    XDestroyWindow(x11_.display(), window_);
    if (colormap_)
        XFreeColormap(x11_.display(), colormap_);
    XFlush(x11_.display());
}

void overlay_window_t::show(bool on) {
    if (std::exchange(is_shown_, on) == on)
        return;
    if (on) {
        screen_.add(*this);
        apply_shape();
        XMapRaised(x11_.display(), window_);
        for (const overlay_window_t* const other : screen_.shown_) {
            if (other->level_ > level_)
                XRaiseWindow(x11_.display(), other->window_);
        }
    } else {
        screen_.remove(*this);
        XUnmapWindow(x11_.display(), window_);
    }
    XFlush(x11_.display());
}

void overlay_window_t::set_place(const rect_t& place) {
    if (place == place_)
        return;
    place_ = place;
    XMoveResizeWindow(x11_.display(),
                      window_,
                      place.left,
                      place.top,
                      static_cast<unsigned>(std::max(place.width(), 1)),
                      static_cast<unsigned>(std::max(place.height(), 1)));
    if (!screen_.clear_places_.empty())
        apply_shape();
    XFlush(x11_.display());
}

void overlay_window_t::set_shape(std::vector<rect_t> parts) {
    if (parts == shape_)
        return;
    shape_ = std::move(parts);
    apply_shape();
    XFlush(x11_.display());
}

void overlay_window_t::apply_shape() {
    Display* const display = x11_.display();
    const XserverRegion region = make_region(display, shape_);
    if (!screen_.clear_places_.empty()) {
        const XserverRegion clear = make_region(display, screen_.clear_places_);
        XFixesTranslateRegion(display, clear, -place_.left, -place_.top);
        XFixesSubtractRegion(display, region, region, clear);
        XFixesDestroyRegion(display, clear);
    }
    XFixesSetWindowShapeRegion(display, window_, 0 /* ShapeBounding */, 0, 0, region);
    XFixesDestroyRegion(display, region);
}

void overlay_window_t::free_picture() {
    if (!pixmap_)
        return;
    if (context_)
        XFreeGC(x11_.display(), std::exchange(context_, nullptr));
    XRenderFreePicture(x11_.display(), picture_);
    XFreePixmap(x11_.display(), pixmap_);
}

void overlay_window_t::set_picture_size(extent_t size) {
    free_picture();
    Display* const display = x11_.display();
    picture_size_ = size;
    pixmap_ = XCreatePixmap(display,
                            window_,
                            static_cast<unsigned>(size.width),
                            static_cast<unsigned>(size.height),
                            static_cast<unsigned>(depth_));
    picture_ = XRenderCreatePicture(
        display, pixmap_, XRenderFindVisualFormat(display, static_cast<Visual*>(visual_)), 0, nullptr);
    const XRenderColor nothing{};
    XRenderFillRectangle(display,
                         PictOpSrc,
                         picture_,
                         &nothing,
                         0,
                         0,
                         static_cast<unsigned>(size.width),
                         static_cast<unsigned>(size.height));
    if (depth_ == 32)
        context_ = XCreateGC(display, pixmap_, 0, nullptr);
    XSetWindowBackgroundPixmap(display, window_, pixmap_);
    XClearWindow(display, window_);
}

// The X server makes the pixels fit for the window.
void overlay_window_t::paint(cairo_surface_t* surface, point_t at) {
    Display* const display = x11_.display();
    cairo_surface_flush(surface);
    XImage image{};
    image.width = cairo_image_surface_get_width(surface);
    image.height = cairo_image_surface_get_height(surface);
    image.format = ZPixmap;
    image.data = reinterpret_cast<char*>(cairo_image_surface_get_data(surface));
    image.byte_order = image.bitmap_bit_order =
        std::endian::native == std::endian::little ? LSBFirst : MSBFirst;
    image.bitmap_unit = image.bitmap_pad = image.depth = image.bits_per_pixel = 32;
    image.bytes_per_line = cairo_image_surface_get_stride(surface);
    XInitImage(&image);
    const auto width = static_cast<unsigned>(image.width), height = static_cast<unsigned>(image.height);

    if (context_) {
        XPutImage(display, pixmap_, context_, &image, 0, 0, at.x, at.y, width, height);
    } else {
        const Pixmap pixmap = XCreatePixmap(display, window_, width, height, 32);
        const GC context = XCreateGC(display, pixmap, 0, nullptr);
        XPutImage(display, pixmap, context, &image, 0, 0, 0, 0, width, height);
        const Picture source = XRenderCreatePicture(
            display, pixmap, XRenderFindStandardFormat(display, PictStandardARGB32), 0, nullptr);
        XRenderComposite(display, PictOpSrc, source, 0, picture_, 0, 0, 0, 0, at.x, at.y, width, height);
        XRenderFreePicture(display, source);
        XFreeGC(display, context);
        XFreePixmap(display, pixmap);
    }

    const bool is_repeated = picture_size_.width < place_.width() || picture_size_.height < place_.height();
    if (is_repeated)
        XClearWindow(display, window_);
    else
        XClearArea(display, window_, at.x, at.y, width, height, False);
    XFlush(display);
}

void overlay_window_t::wait_until_painted() const {
    XSync(x11_.display(), False);
}

std::vector<rect_t> opaque_parts(cairo_surface_t* image) {
    std::vector<rect_t> parts;
    const int width = cairo_image_surface_get_width(image);
    const int height = cairo_image_surface_get_height(image);
    cairo_surface_flush(image);
    for (int y = 0; y < height; ++y) {
        const auto* const row = reinterpret_cast<const uint32_t*>(cairo_image_surface_get_data(image) +
                                                                  y * cairo_image_surface_get_stride(image));
        for (int x = 0; x < width; ++x) {
            const int left = x;
            while (x < width && row[x] >> 31)
                ++x;
            if (x > left)
                parts.emplace_back(left, y, x, y + 1);
        }
    }
    return parts;
}

} // namespace app
