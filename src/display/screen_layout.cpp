#include "display/screen_layout.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/extensions/Xrandr.h>

#include <algorithm>
#include <span>
#include <utility>

#include "base/errors/call_logged.h"
#include "base/errors/exception.h"
#include "base/text/format.h"

namespace app {

screen_layout_t::screen_layout_t(std::vector<monitor_t> monitors) : monitors_(std::move(monitors)) {
    if (monitors_.empty())
        throw invalid_argument_exception_t("monitors");
    if (std::ranges::none_of(monitors_, &monitor_t::is_primary))
        monitors_.front().is_primary = true;
    // Those above each other change places with every comparison. Other computers know monitors by this
    // order.
    for (size_t pass = monitors_.size() - 1; pass > 0; --pass) {
        for (size_t i = 0; i < pass; ++i) {
            if (monitors_[i].rect.left >= monitors_[i + 1].rect.left)
                std::swap(monitors_[i], monitors_[i + 1]);
        }
    }
}

const monitor_t* screen_layout_t::find(const string_t& name) const {
    const auto found = std::ranges::find_if(monitors_, [&](const monitor_t& monitor) {
        return name.is_empty() ? monitor.is_primary : monitor.name == name;
    });
    return found != monitors_.end() ? &*found : nullptr;
}

uint32_t screen_layout_t::index_of(const string_t& name) const {
    const monitor_t* monitor = find(name);
    return monitor ? static_cast<uint32_t>(monitor - monitors_.data()) : 0;
}

const monitor_t* screen_layout_t::at(uint32_t index) const {
    return index < monitors_.size() ? &monitors_[index] : nullptr;
}

namespace {

// What the server answers, freed at the end. Empty when it didn't answer.
template <class T, auto free>
using answer_t = std::unique_ptr<T, decltype([](T* answer) { free(answer); })>;
using resources_t = answer_t<XRRScreenResources, XRRFreeScreenResources>;
using output_t = answer_t<XRROutputInfo, XRRFreeOutputInfo>;
using crtc_t = answer_t<XRRCrtcInfo, XRRFreeCrtcInfo>;

struct randr_t {
    explicit randr_t(x_dispatcher_t& x11)
        : display(x11.display()), root(x11.root_window()),
          resources(XRRGetScreenResourcesCurrent(display, root)) {}

    output_t output(RROutput id) const {
        return output_t(resources ? XRRGetOutputInfo(display, resources.get(), id) : nullptr);
    }
    crtc_t crtc(RRCrtc id) const {
        return crtc_t(id ? XRRGetCrtcInfo(display, resources.get(), id) : nullptr);
    }
    const XRRModeInfo* mode(RRMode id) const {
        const std::span modes(resources->modes, resources->nmode);
        const auto found = std::ranges::find(modes, id, &XRRModeInfo::id);
        return found != modes.end() ? &*found : nullptr;
    }

    Display* const display;
    const Window root;
    const resources_t resources;
};

} // namespace

static std::vector<monitor_t> connected_monitors(x_dispatcher_t& x11) {
    std::vector<monitor_t> monitors;
    const randr_t randr(x11);
    if (!randr.resources)
        return monitors;
    const RROutput primary = XRRGetOutputPrimary(randr.display, randr.root);
    for (const RROutput id : std::span(randr.resources->outputs, randr.resources->noutput)) {
        const output_t output = randr.output(id);
        if (!output || output->connection != RR_Connected)
            continue;
        const crtc_t crtc = randr.crtc(output->crtc);
        if (!crtc || !crtc->width || !crtc->height)
            continue;
        monitors.push_back(
            {.name = string_format("crtc_%i", static_cast<uint32_t>(id)),
             .rect = {point_t{crtc->x, crtc->y},
                      extent_t{static_cast<int32_t>(crtc->width), static_cast<int32_t>(crtc->height)}},
             .is_primary = id == primary,
             .output_id = id,
             .crtc_id = output->crtc});
    }
    return monitors;
}

static monitor_t whole_screen(x_dispatcher_t& x11) {
    XWindowAttributes root = {};
    XGetWindowAttributes(x11.display(), x11.root_window(), &root);
    return {.name = "crtc_0", .rect = rect_t(extent_t{root.width, root.height}), .is_primary = true};
}

static extent_t size_of(const XRRModeInfo& mode, Rotation rotation) {
    const extent_t size{static_cast<int32_t>(mode.width), static_cast<int32_t>(mode.height)};
    return rotation & (RR_Rotate_90 | RR_Rotate_270) ? extent_t{size.height, size.width} : size;
}

// The X screen grows with the monitor where it must: the server refuses a mode that doesn't fit in.
static bool set_mode(const randr_t& randr, const XRRCrtcInfo& crtc, RRCrtc crtc_id, RRMode mode_id) {
    const XRRModeInfo* mode = randr.mode(mode_id);
    XWindowAttributes root;
    if (!mode || !XGetWindowAttributes(randr.display, randr.root, &root))
        return false;
    const extent_t size = size_of(*mode, crtc.rotation);
    const int width = std::max(root.width, crtc.x + size.width);
    const int height = std::max(root.height, crtc.y + size.height);
    if (width > root.width || height > root.height) {
        const int width_mm = WidthMMOfScreen(root.screen) * width / root.width;
        const int height_mm = HeightMMOfScreen(root.screen) * height / root.height;
        XRRSetScreenSize(randr.display, randr.root, width, height, width_mm, height_mm);
    }
    return XRRSetCrtcConfig(randr.display,
                            randr.resources.get(),
                            crtc_id,
                            CurrentTime,
                            crtc.x,
                            crtc.y,
                            mode_id,
                            crtc.rotation,
                            crtc.outputs,
                            crtc.noutput) == RRSetConfigSuccess;
}

static bool set_old_mode(x_dispatcher_t& x11, RROutput output_id, RRMode mode) {
    const randr_t randr(x11);
    const output_t output = randr.output(output_id);
    const crtc_t crtc = randr.crtc(output ? output->crtc : None);
    return crtc && set_mode(randr, *crtc, output->crtc, mode);
}

static RRMode current_mode(const randr_t& randr, RROutput output_id) { // none while it is off
    const output_t output = randr.output(output_id);
    const crtc_t crtc = randr.crtc(output ? output->crtc : None);
    return crtc ? crtc->mode : None;
}

// It outlives this process: each output with its old mode and the fitted one.
static Atom old_modes_property(x_dispatcher_t& x11) {
    return XInternAtom(x11.display(), "_KELVANE_OLD_MODES", False);
}

void undo_fit_mode(x_dispatcher_t& x11) {
    x11.send([&] {
        const std::vector<unsigned long> modes =
            x11.root_property(old_modes_property(x11), XA_CARDINAL, true);
        for (size_t i = 0; i + 2 < modes.size(); i += 3) {
            if (current_mode(randr_t(x11), modes[i]) == modes[i + 2]) // else its user has chosen another
                set_old_mode(x11, modes[i], modes[i + 1]);
        }
    });
}

screen_t::screen_t(x_dispatcher_t& x11) : x11_(x11) {
    x11_.send([this] {
        Display* const display = x11_.display();
        int error_base = 0, major = 0, minor = 0;
        if (!XRRQueryExtension(display, &randr_event_base_, &error_base) ||
            !XRRQueryVersion(display, &major, &minor) || std::pair(major, minor) < std::pair(1, 3)) {
            log_write_l5(log_, "the X server has no RandR 1.3");
            randr_event_base_ = -1;
        } else {
            for (const int event : {RRScreenChangeNotify, RRNotify})
                x11_.add_handler(randr_event_base_ + event, {this, &screen_t::read_soon});
            XRRSelectInput(display,
                           x11_.root_window(),
                           RRScreenChangeNotifyMask | RRCrtcChangeNotifyMask | RROutputChangeNotifyMask);
        }
        read();
    });
}

screen_t::~screen_t() {
    x11_.send([this] {
        for (const int event : {RRScreenChangeNotify, RRNotify})
            x11_.remove_handler(randr_event_base_ + event, this);
        x11_.cancel(this);
    });
    restore_modes();
}

screen_layout_t screen_t::layout() const {
    const std::lock_guard guard(mutex_);
    return *layout_;
}

void screen_t::add_listener(listener_t listener) {
    x11_.send([&] {
        listeners_.push_back(listener);
        listener(layout());
    });
}

void screen_t::remove_listener(const void* bound_object) {
    x11_.send([&] {
        std::erase_if(listeners_, [&](const listener_t& l) { return l.bound_object() == bound_object; });
    });
}

void screen_t::read_soon(XEvent& event) {
    XRRUpdateConfiguration(&event);
    if (!std::exchange(is_reading_soon_, true)) // one change makes many events
        x11_.post({this, &screen_t::read});
}

void screen_t::read() {
    is_reading_soon_ = false;
    forget_replaced_modes();
    std::vector<monitor_t> monitors;
    if (randr_event_base_ >= 0)
        monitors = connected_monitors(x11_);
    if (monitors.empty())
        monitors.push_back(whole_screen(x11_));
    const screen_layout_t layout(std::move(monitors));
    {
        const std::lock_guard guard(mutex_);
        if (layout_ && *layout_ == layout)
            return;
        layout_ = std::make_unique<screen_layout_t>(layout);
    }
    for (const monitor_t& monitor : layout.monitors())
        log_write_l6(log_,
                     "monitor %S: %i x %i at %i, %i",
                     monitor.name,
                     monitor.rect.width(),
                     monitor.rect.height(),
                     monitor.rect.left,
                     monitor.rect.top);
    const auto listeners = listeners_; // one may remove itself, or others
    for (const listener_t& listener : listeners) {
        if (std::ranges::find(listeners_, listener.bound_object(), &listener_t::bound_object) !=
            listeners_.end())
            call_logged(log_, [&] { listener(layout); });
    }
}

bool screen_t::fit_mode(const string_t& name, extent_t size) {
    constexpr extent_t least_size = {640, 480}; // programs need that
    bool is_done = false;
    x11_.send([&] {
        const screen_layout_t now = layout();
        const monitor_t* monitor = now.find(name);
        if (!monitor || !monitor->output_id)
            return;
        const randr_t randr(x11_);
        const output_t output = randr.output(monitor->output_id);
        const crtc_t crtc = randr.crtc(output ? output->crtc : None);
        if (!crtc)
            return;
        const XRRModeInfo* best = nullptr;
        int64_t best_area = 0;
        for (const RRMode id :
             std::span(output->modes, output->nmode)) { // the server refuses those of others
            const XRRModeInfo* mode = randr.mode(id);
            const extent_t fitted = mode ? size_of(*mode, crtc->rotation) : extent_t();
            const int64_t area = int64_t{fitted.width} * fitted.height;
            const bool is_usable = fitted.width >= least_size.width && fitted.height >= least_size.height;
            if (is_usable && fitted.width <= size.width && fitted.height <= size.height && area > best_area) {
                best = mode;
                best_area = area;
            }
        }
        is_done = !best || best->id == crtc->mode;
        if (is_done)
            return;
        const auto before = fitted_;
        fitted_.try_emplace(monitor->output_id, modes_t{crtc->mode}).first->second.fitted = best->id;
        note_old_modes();
        is_done = set_mode(randr, *crtc, output->crtc, best->id);
        if (!is_done) {
            fitted_ = before;
            note_old_modes();
        }
    });
    return is_done;
}

bool screen_t::restore_mode(const string_t& name) {
    bool is_done = false;
    x11_.send([&] {
        const screen_layout_t now = layout();
        const monitor_t* const monitor = now.find(name);
        const auto known = monitor ? fitted_.find(monitor->output_id) : fitted_.end();
        is_done = monitor && (known == fitted_.end() || set_old_mode(x11_, known->first, known->second.old));
        if (is_done && known != fitted_.end()) {
            fitted_.erase(known);
            note_old_modes();
        }
    });
    return is_done;
}

// The user may have turned to a projector since then. A monitor that is off for a moment has no mode.
void screen_t::forget_replaced_modes() {
    if (fitted_.empty())
        return;
    const randr_t randr(x11_);
    const size_t replaced = std::erase_if(fitted_, [&](const auto& known) {
        const RRMode mode = current_mode(randr, known.first);
        return mode && mode != known.second.fitted;
    });
    if (replaced > 0)
        note_old_modes();
}

void screen_t::note_old_modes() {
    std::vector<unsigned long> modes;
    for (const auto& [output, known] : fitted_)
        modes.insert(modes.end(), {output, known.old, known.fitted});
    XChangeProperty(x11_.display(),
                    x11_.root_window(),
                    old_modes_property(x11_),
                    XA_CARDINAL,
                    32,
                    PropModeReplace,
                    reinterpret_cast<const unsigned char*>(modes.data()),
                    static_cast<int>(modes.size()));
}

void screen_t::restore_modes() {
    x11_.send([this] {
        if (fitted_.empty())
            return;
        std::erase_if(fitted_, [this](const auto& known) {
            const bool is_done = set_old_mode(x11_, known.first, known.second.old);
            if (!is_done)
                log_write_l5(log_, "a monitor's old mode couldn't be restored");
            return is_done;
        });
        note_old_modes();
    });
}

} // namespace app
