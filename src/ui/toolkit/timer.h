#pragma once

#include "base/containers/callable.h"
#include "base/names.h"

namespace app {

// Calls on the GTK thread, again and again, for as long as it exists. The call may delete it.
//
//   ui_timer_t blink_{500, {this, &panel_t::blink}};
class ui_timer_t {
public:
    ui_timer_t(uint32_t interval_ms, callable_t<void()> expired) : expired_(std::move(expired)) {
        start(interval_ms);
    }
    explicit ui_timer_t(callable_t<void()> expired) : expired_(std::move(expired)) {}
    ~ui_timer_t() { stop(); }
    ui_timer_t(const ui_timer_t&) = delete;
    ui_timer_t& operator=(const ui_timer_t&) = delete;

    void start(uint32_t interval_ms); // also anew; the first call comes after one interval
    void stop();

private:
    const callable_t<void()> expired_;
    uint32_t source_ = 0;
};

} // namespace app
