#pragma once

#include <cstdint>

#include "base/bytes/blob.h"
#include "base/containers/callable.h"
#include "base/names.h"
#include "ui/toolkit/timer.h"

using GdkWindow = struct _GdkDrawable;
union _XEvent;

namespace app {

// Asks the program that owns the desktop's clipboard for what it holds, a form ("target") after the other.
// Its answers come as events, at any time or never, so nobody waits for it. GTK can do the same, but takes
// whatever comes: here it stops at a limit.
class selection_read_t {
public:
    explicit selection_read_t(uint32_t limit); // in bytes
    ~selection_read_t(); // while an answer is on its way, this may end the other program: see drop()
    selection_read_t(const selection_read_t&) = delete;
    selection_read_t& operator=(const selection_read_t&) = delete;

    // One at a time. The call gets no block where there is no such form, or too much of it. It may ask for
    // the next one.
    using then_t = callable_t<void(const blob_t& answer)>;
    void ask(const char* target, then_t then);

    void drop() { // what still comes isn't wanted: it is only let run out
        then_ = {};
        answer_.reset();
    }
    bool is_over() const { return !is_asking_; }

private:
    void on_event(const _XEvent& event);
    void take(bool is_first);
    void append(std::span<const uint8_t> part);
    void ask_for_more();
    void finish(bool has_answer);

    const uint32_t limit_;
    GdkWindow* const window_;
    const unsigned long property_;
    then_t then_;
    blob_t answer_;
    uint32_t size_ = 0; // of it has come
    int64_t busy_us_ = 0;
    bool is_asking_ = false;
    bool is_in_parts_ = false; // INCR
    bool is_too_large_ = false;
    ui_timer_t pause_{{this, &selection_read_t::ask_for_more}};
};

} // namespace app
