#pragma once

#include <gtk/gtk.h>

#include "base/errors/call_logged.h"
#include "ui/toolkit/widget.h"

// For the widgets of this folder only.
namespace app {

// Calls a handler, if there is one. It is a copy: the call may delete the widget that has it.
template <class R, class... Args, class... Given>
R call_handler(callable_t<R(Args...)> handler, const Given&... given) {
    return handler ? handler(given...) : R();
}

// How GTK calls a member. No exception can fly through its C code. The widget may be gone when the member
// returns, so nothing of it is touched then.
template <auto Member, class T, class R, class... Args>
R call_member(void* widget, Args... args) {
    static const log_source_t log("widget");
    T* const self = static_cast<T*>(static_cast<widget_t*>(widget));
    if constexpr (std::is_void_v<R>) {
        call_logged(log, [&] { (self->*Member)(args...); });
    } else {
        R result{};
        call_logged(log, [&] { result = (self->*Member)(args...); });
        return result;
    }
}

template <auto Member, class Type = decltype(Member)>
struct signal_call_t;

template <auto Member, class T, class R, class... Args>
struct signal_call_t<Member, R (T::*)(Args...)> {
    using result_t = std::conditional_t<std::is_void_v<R>, void, gboolean>;
    static result_t run(void* /*emitter*/, Args... args, void* widget) {
        return call_member<Member, T, R, Args...>(widget, args...);
    }
};
template <auto Member, class T, class R, class... Args>
struct signal_call_t<Member, R (T::*)(emitter_t, Args...)> {
    using result_t = std::conditional_t<std::is_void_v<R>, void, gboolean>;
    static result_t run(void* emitter, Args... args, void* widget) {
        return call_member<Member, T, R, emitter_t, Args...>(widget, {emitter}, args...);
    }
};

// Has members called for signals, until the widget goes:
//
//   signals_t(this, entry_).connect<&entry_t::on_changed>("changed");
class signals_t {
public:
    signals_t(widget_t* widget, void* emitter) : widget_(widget), emitter_(emitter) {}
    template <auto Member>
    signals_t& connect(const char* signal, bool after = false) {
        return connect_raw(signal, reinterpret_cast<GCallback>(&signal_call_t<Member>::run), after);
    }

private:
    signals_t& connect_raw(const char* signal, GCallback call, bool after);
    widget_t* const widget_;
    void* const emitter_;
};

} // namespace app
