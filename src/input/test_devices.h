/*
 * Feeds key, button, pointer and touch events to an input device of a test X server, over the Unix
 * socket of its inputtest driver. Each operation fills in one event and hands it to play(), which
 * checks with xinput that the device is on, sends the event and a request to sync, and blocks
 * until the answer is there. The connection is opened at the first event, kept for later ones, and
 * opened anew when an exchange fails.
 */
#pragma once

#include <X11/extensions/XI2.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>
#include <xorg/xf86-input-inputtest-protocol.h>

#include <string>

#include "base/names.h"
#include "base/test_desktop.h"
#include "base/threads/waitable.h"

namespace app {

// For tests only: the hand on a real mouse or keyboard of a test_desktop_t::server_t::devices. Each operation
// returns when the X server has taken it; a device that is switched off does nothing.
class real_device_t {
public:
    real_device_t(const test_desktop_t& desktop, const char* name) : desktop_(desktop), name_(name) {}

    bool is_on() const {
        const std::string properties = desktop_.run({"xinput", "list-props", name_});
        // The value has to stand close behind the property's name, as in "Device Enabled
        // (153):\t1", where it is found at 20. A 1 further on belongs to another property, and
        // where there is none, npos isn't below 30 either.
        return properties.substr(properties.find("Device Enabled")).find(":\t1") < 30;
    }

    void key(int keycode, bool is_down) const {
        xf86ITEventKey event{};
        event.key_code = keycode;
        event.is_press = is_down;
        play(event, XF86IT_EVENT_KEY);
    }
    void button(int number, bool is_down) const {
        xf86ITEventButton event{};
        event.button = number;
        event.is_press = is_down;
        play(event, XF86IT_EVENT_BUTTON);
    }
    void move(int right, int down) const {
        xf86ITEventMotion event{};
        // Bits 0 and 1: just the first two valuators carry a value.
        event.valuators.mask[0] = 3;
        event.valuators.valuators[0] = right;
        event.valuators.valuators[1] = down;
        play(event, XF86IT_EVENT_MOTION);
    }

    void touch(point_t at) const { // and lets go
        // Both events have the same touchid, so that the second ends the touch which the first
        // began.
        for (const int type : {XI_TouchBegin, XI_TouchEnd}) {
            xf86ITEventTouch event{};
            event.touchid = 1;
            event.touch_type = static_cast<uint32_t>(type);
            event.valuators.mask[0] = 3;
            event.valuators.valuators[0] = at.x;
            event.valuators.valuators[1] = at.y;
            play(event, XF86IT_EVENT_TOUCH);
        }
    }

private:
    template <class Event>
    void play(Event& event, xf86ITEventType type) const {
        if (!is_on()) // it would never answer
            return;
        xf86ITEventWaitForSync sync{};
        xf86ITResponseSyncFinished finished;
        // One connection for as long as it is on: its driver doesn't bear others.
        for (int attempt = 0; attempt < 2; ++attempt) {
            // The first event finds no connection, connects and is sent in the second round. The
            // same happens after a failure on an old connection. After two failures the event is
            // dropped without a word.
            if (connection_.is_valid() && send(connection_, event, type) &&
                send(connection_, sync, XF86IT_EVENT_WAIT_FOR_SYNC) && receive(connection_, finished))
                return;
            connect();
        }
    }
    void connect() const {
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        // The path is cut to leave at least one of the zeros at the end.
        desktop_.path(name_).copy(address.sun_path, sizeof(address.sun_path) - 1);
        connection_.reset(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
        xf86ITEventClientVersion version{};
        version.major = XF86IT_PROTOCOL_VERSION_MAJOR;
        version.minor = XF86IT_PROTOCOL_VERSION_MINOR;
        xf86ITResponseServerVersion server;
        // The versions have to be exchanged before any event. If that fails, the handle is closed
        // again.
        if (::connect(connection_.fd(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0 ||
            !send(connection_, version, XF86IT_EVENT_CLIENT_VERSION) || !receive(connection_, server))
            connection_.close();
    }
    template <class Event>
    static bool send(const fd_handle_t& connection, Event& event, xf86ITEventType type) {
        event.header = {sizeof(event), type};
        // Without MSG_NOSIGNAL a server that has gone would end the test with SIGPIPE instead of
        // an error here.
        return ::send(connection.fd(), &event, sizeof(event), MSG_NOSIGNAL) == sizeof(event);
    }
    template <class Response>
    static bool receive(const fd_handle_t& connection, Response& response) {
        // Waits for the whole response; an end of the stream or an error gives another size, thus
        // false.
        return recv(connection.fd(), &response, sizeof(response), MSG_WAITALL) == sizeof(response);
    }

    const test_desktop_t& desktop_;
    // Names both the device for xinput and its socket. Only the pointer is kept.
    const char* const name_;
    // Mutable, since the const operations connect when they need to.
    mutable fd_handle_t connection_;
};

} // namespace app
