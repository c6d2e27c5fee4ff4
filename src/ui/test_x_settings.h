/*
 * Acts as a desktop's settings manager: it packs the names and values into one block of bytes,
 * stores that as a property of a tiny unmapped window and makes this window the owner of the
 * selection by which programs find the settings. The X server drops window and selection along
 * with the connection, so the caller has to keep what it gets.
 */
#pragma once

#include <X11/Xlib.h>

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

// For tests only.
namespace app {

// What a desktop has set for all programs, such as {"Gtk/FontName", "Sans 12"}. It holds until the connection
// that this returns is closed.
inline Display* set_x_settings(const std::string& display,
                               const std::vector<std::pair<std::string, std::string>>& settings) {
    // The first byte, 0, announces numbers with the lowest byte first, and three unused ones
    // follow. add_number() copies numbers as they lie in memory, so this needs a little-endian
    // machine.
    std::string text(4, '\0');
    const auto add_number = [&text](uint32_t value, size_t size) {
        text.append(reinterpret_cast<const char*>(&value), size);
    };
    // Fills up to a multiple of 4: "Sans 12" has 7 bytes and gets one zero, "Gtk/FontName" has 12
    // and gets none. The length written before it doesn't count these zeros.
    const auto add_text = [&](const std::string& value) {
        text += value + std::string((4 - value.size() % 4) % 4, '\0');
    };
    add_number(1, 4);
    add_number(static_cast<uint32_t>(settings.size()), 4);
    for (const auto& [name, value] : settings) {
        add_number(1, 2); // a text
        add_number(static_cast<uint32_t>(name.size()), 2);
        add_text(name);
        add_number(1, 4);
        add_number(static_cast<uint32_t>(value.size()), 4);
        add_text(value);
    }
    Display* const server = XOpenDisplay(display.c_str());
    const Window root = DefaultRootWindow(server);
    const Window window = XCreateSimpleWindow(server, root, 0, 0, 1, 1, 0, 0, 0);
    const Atom property = XInternAtom(server, "_XSETTINGS_SETTINGS", False);
    const Atom selection = XInternAtom(server, "_XSETTINGS_S0", False);
    XChangeProperty(server,
                    window,
                    property,
                    property,
                    8,
                    PropModeReplace,
                    reinterpret_cast<const unsigned char*>(text.data()),
                    static_cast<int>(text.size()));
    // Only after the property is there, as programs may read it as soon as the selection has an
    // owner.
    XSetSelectionOwner(server, selection, window, CurrentTime);
    XEvent news{}; // for those who run already
    news.xclient.type = ClientMessage;
    news.xclient.window = root;
    news.xclient.message_type = XInternAtom(server, "MANAGER", False);
    news.xclient.format = 32;
    news.xclient.data.l[1] = static_cast<long>(selection);
    news.xclient.data.l[2] = static_cast<long>(window);
    XSendEvent(server, root, False, StructureNotifyMask, &news);
    XSync(server, False);
    return server;
}

} // namespace app
