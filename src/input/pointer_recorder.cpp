#include "input/pointer_recorder.h"

#include <X11/Xlib.h>
#include <X11/Xproto.h>
#include <X11/extensions/record.h>

#include <utility>

namespace app {

static void on_record(XPointer on_move, XRecordInterceptData* data) {
    if (data->category == XRecordFromServer)
        (*reinterpret_cast<callable_t<void()>*>(on_move))();
    XRecordFreeData(data);
}

pointer_recorder_t::pointer_recorder_t(x_dispatcher_t& x11, callable_t<void()> on_move)
    : x11_(x11), on_move_(std::move(on_move)) {
    int major = 0, minor = 0;
    if (!XRecordQueryVersion(x11_.display(), &major, &minor))
        return;
    connection_ = XOpenDisplay(DisplayString(x11_.display()));
    if (!connection_)
        return;
    XRecordRange* const range = XRecordAllocRange();
    range->device_events.first = range->device_events.last = MotionNotify;
    XRecordClientSpec clients = XRecordAllClients;
    XRecordRange* ranges[] = {range};
    context_ = XRecordCreateContext(x11_.display(), 0, &clients, 1, ranges, 1);
    XFree(range);
    XSync(x11_.display(), False); // the other connection may use it now
    XRecordEnableContextAsync(connection_, context_, on_record, reinterpret_cast<XPointer>(&on_move_));
    XFlush(connection_);
    readable_.set_fd(ConnectionNumber(connection_));
    x11_.watch_add(readable_, [this] { XRecordProcessReplies(connection_); });
}

pointer_recorder_t::~pointer_recorder_t() {
    if (!connection_)
        return;
    x11_.watch_remove(readable_);
    XRecordDisableContext(x11_.display(), context_);
    XRecordFreeContext(x11_.display(), context_);
    XSync(x11_.display(), False);
    XCloseDisplay(connection_);
}

} // namespace app
