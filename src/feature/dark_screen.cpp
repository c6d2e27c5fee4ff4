#include "feature/dark_screen.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/extensions/Xrandr.h>

#include <algorithm>
#include <memory>

#include "base/system/platform.h"

namespace app {

namespace {

constexpr uint64_t look_us = 1'000'000;
constexpr uint32_t most_repairs = 5;

using resources_t = std::unique_ptr<XRRScreenResources, decltype(&XRRFreeScreenResources)>;
using gamma_t = std::unique_ptr<XRRCrtcGamma, decltype(&XRRFreeGamma)>;

resources_t resources_of(x_dispatcher_t& x11) {
    return {XRRGetScreenResourcesCurrent(x11.display(), x11.root_window()), XRRFreeScreenResources};
}

gamma_t gamma_of(x_dispatcher_t& x11, RRCrtc crtc) {
    return {XRRGetCrtcGamma(x11.display(), crtc), XRRFreeGamma};
}

std::vector<RRCrtc> crtcs_of(x_dispatcher_t& x11) {
    const resources_t resources = resources_of(x11);
    return resources ? std::vector<RRCrtc>(resources->crtcs, resources->crtcs + resources->ncrtc)
                     : std::vector<RRCrtc>();
}

// A ramp has 16 bits for each step; red, green and blue lie one after the other, as XRandR allocates them.
std::vector<uint16_t> values_of(const XRRCrtcGamma& gamma) {
    std::vector<uint16_t> values;
    for (const unsigned short* const ramp : {gamma.red, gamma.green, gamma.blue})
        values.insert(values.end(), ramp, ramp + gamma.size);
    return values;
}

void set_gamma(x_dispatcher_t& x11, RRCrtc crtc, const std::vector<uint16_t>& values) {
    const int size = static_cast<int>(values.size() / 3);
    const gamma_t gamma(XRRAllocGamma(size), XRRFreeGamma);
    if (size == 0 || !gamma || XRRGetCrtcGammaSize(x11.display(), crtc) != size)
        return;
    std::copy_n(values.begin(), size, gamma->red);
    std::copy_n(values.begin() + size, size, gamma->green);
    std::copy_n(values.begin() + 2 * size, size, gamma->blue);
    XRRSetCrtcGamma(x11.display(), crtc, gamma.get());
}

// The old ramps of one monitor lie in the root window's property of its own name.
Atom property_of(x_dispatcher_t& x11, RRCrtc crtc) {
    return XInternAtom(
        x11.display(), string_format("_KELVANE_LIGHT_%u", static_cast<uint32_t>(crtc)).c_str(), False);
}

std::vector<uint16_t> read_saved(x_dispatcher_t& x11, RRCrtc crtc) {
    const std::vector<unsigned long> values = x11.root_property(property_of(x11, crtc), XA_CARDINAL);
    return std::vector<uint16_t>(values.begin(), values.end());
}

bool is_dark(const std::vector<uint16_t>& values) {
    return std::ranges::all_of(values, [](uint16_t value) { return value == 0; });
}

} // namespace

void light_screen(x_dispatcher_t& x11) {
    x11.send([&] {
        for (const RRCrtc crtc : crtcs_of(x11)) {
            const std::vector<uint16_t> saved = read_saved(x11, crtc);
            if (saved.empty())
                continue;
            set_gamma(x11, crtc, saved);
            XDeleteProperty(x11.display(), x11.root_window(), property_of(x11, crtc));
        }
        XSync(x11.display(), False);
    });
}

bool dark_screen_t::is_useful() {
    return !system_has_hypervisor();
}

dark_screen_t::dark_screen_t(screen_t& screen, listener_t listener, bool is_allowed)
    : screen_(screen), x11_(screen.x11()), listener_(std::move(listener)) {
    light_screen(x11_); // a killed predecessor's
    x11_.send([&] {
        const std::vector<RRCrtc> crtcs = crtcs_of(x11_);
        is_available_ = is_allowed && !crtcs.empty() && std::ranges::all_of(crtcs, [&](RRCrtc crtc) {
                            return XRRGetCrtcGammaSize(x11_.display(), crtc) > 0;
                        });
    });
    x11_.watch_add(timer_, {this, &dark_screen_t::watch});
    screen_.add_listener({this, [this](const screen_layout_t&) {
                              if (!viewers_.empty())
                                  darken(); // a new monitor
                          }});
}

dark_screen_t::~dark_screen_t() {
    screen_.remove_listener(this);
    x11_.watch_remove(timer_);
    x11_.send([this] {
        if (!viewers_.empty())
            light();
    });
}

bool dark_screen_t::begin(const void* viewer, callable_t<void()> on_lost) {
    if (!is_available_)
        return false;
    x11_.send([&] {
        viewers_.push_back({viewer, std::move(on_lost)});
        if (viewers_.size() > 1)
            return;
        listener_(true);
        repairs_ = 0;
        darken();
        timer_.schedule(look_us);
    });
    return true;
}

void dark_screen_t::end(const void* viewer) {
    x11_.send([&] {
        if (std::erase_if(viewers_, [&](const viewer_t& other) { return other.viewer == viewer; }) > 0 &&
            viewers_.empty())
            light();
    });
}

void dark_screen_t::prolong(const void* holder) {
    x11_.send([&] {
        if (!viewers_.empty())
            viewers_.push_back({holder, [] {}});
    });
}

// Whether one of them was light.
bool dark_screen_t::darken() {
    bool was_light = false;
    for (const RRCrtc crtc : crtcs_of(x11_)) {
        const gamma_t gamma = gamma_of(x11_, crtc);
        if (!gamma || is_dark(values_of(*gamma)))
            continue;
        was_light = true;
        std::vector<uint16_t> values = values_of(*gamma); // what was set last, perhaps while it was dark
        XChangeProperty(x11_.display(),
                        x11_.root_window(),
                        property_of(x11_, crtc),
                        XA_CARDINAL,
                        16,
                        PropModeReplace,
                        reinterpret_cast<const unsigned char*>(values.data()),
                        static_cast<int>(values.size()));
        std::ranges::fill(values, uint16_t{0});
        set_gamma(x11_, crtc, values);
    }
    XSync(x11_.display(), False);
    return was_light;
}

// Programs that adapt the colours to the time of day, for instance, set the ramps, too.
void dark_screen_t::watch() {
    if (viewers_.empty())
        return;
    if (darken() && ++repairs_ > most_repairs)
        return give_up();
    timer_.schedule(look_us);
}

void dark_screen_t::give_up() {
    log_write_l4(log_, "another program keeps the monitors light");
    const std::vector<viewer_t> viewers = std::exchange(viewers_, {});
    light();
    for (const viewer_t& viewer : viewers)
        viewer.on_lost();
}

void dark_screen_t::light() {
    timer_.cancel();
    light_screen(x11_);
    listener_(false);
}

} // namespace app
