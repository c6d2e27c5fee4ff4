#pragma once

#include <atomic>
#include <thread>

#include "base/names.h"
#include "base/threads/msg_port.h"

using GSource = struct _GSource;

namespace app {

// The thread on which GTK and all widgets live, as a dispatcher:
//
//   gtk_thread_t ui;           // first; the thread that constructs it is the one
//   main_window_t window(ui);
//   ui.run();                  // until quit()
//
// Other threads post, through the port of the window that is meant; so a window may close at any time. They
// send only for an answer, and hold no lock then.
class gtk_thread_t : public dispatcher_t {
public:
    gtk_thread_t(); // starts GTK; raises gdk_exception_t without a display
    ~gtk_thread_t() override;

    void run();
    void quit();         // from any thread
    void flush();        // until the X server has heard of all changes
    void show_changes(); // before work that keeps this thread from doing so
    bool is_current() const override { return std::this_thread::get_id() == thread_; }

private:
    void wake(bool was_empty) override;

    const std::thread::id thread_ = std::this_thread::get_id();
    GSource* source_;
};

} // namespace app
