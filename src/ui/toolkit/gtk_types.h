#pragma once

// The types of GTK that our headers name, so that windows need not include GTK.
using GtkWidget = struct _GtkWidget;
using GtkRequisition = struct _GtkRequisition;
using GdkRectangle = struct _GdkRectangle;
using GdkEvent = union _GdkEvent;
using GdkEventExpose = struct _GdkEventExpose;
using GdkEventButton = struct _GdkEventButton;
using GdkEventCrossing = struct _GdkEventCrossing;
using GdkEventFocus = struct _GdkEventFocus;
using GdkEventKey = struct _GdkEventKey;
using GdkEventConfigure = struct _GdkEventConfigure;
using GdkEventWindowState = struct _GdkEventWindowState;
using GdkEventMotion = struct _GdkEventMotion;
using GdkEventScroll = struct _GdkEventScroll;
using GdkEventVisibility = struct _GdkEventVisibility;
using cairo_t = struct _cairo;
using PangoLayout = struct _PangoLayout;

namespace app {

// The first parameter of a handler that serves several of GTK's objects.
struct emitter_t {
    void* object;
};

} // namespace app
