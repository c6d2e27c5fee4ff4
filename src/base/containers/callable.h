#pragma once

#include <functional>
#include <type_traits>
#include <utility>

#include "base/containers/ref_ptr.h"
#include "base/errors/exception.h"

namespace base {

// A call that can be stored, copied and posted to another thread:
//
//   callable_t<void()>([...] { ... })                         a function or lambda
//   callable_t<void(int)>(this, &window_t::resize)            a member of an object that outlives the call
//   callable_t<void(int)>(reference, &window_t::resize)       the same, keeping the object alive
//   callable_t<void()>(this, [this] { ... })                  a lambda that belongs to an object
//
// All but the first know their bound object, by which queued calls are cancelled.
template <class Signature>
class callable_t;

template <class R, class... Args>
class callable_t<R(Args...)> {
public:
    callable_t() = default;
    callable_t(std::nullptr_t) {}

    template <class F>
    requires(!std::is_same_v<std::decay_t<F>, callable_t> && std::is_invocable_r_v<R, F&, Args...>)
        callable_t(F&& function)
        : function_(std::forward<F>(function)) {}

    template <class T, class F>
    requires std::is_invocable_r_v<R, F&, Args...> callable_t(const T* object, F function)
        : function_(std::move(function)), bound_object_(object) {}

    template <class T, class M>
    requires std::is_member_function_pointer_v<M> callable_t(T* object, M member)
        : function_([object, member](Args... args) -> R {
              return std::invoke(member, object, std::forward<Args>(args)...);
          }),
          bound_object_(object) {}

    template <class T, class M>
    requires std::is_member_function_pointer_v<M> callable_t(ref_ptr<T> object, M member)
        : function_([object, member](Args... args) -> R {
              return std::invoke(member, object.get(), std::forward<Args>(args)...);
          }),
          bound_object_(object.get()) {}

    explicit operator bool() const { return static_cast<bool>(function_); }
    const void* bound_object() const { return bound_object_; }

    R operator()(Args... args) const {
        if (!function_)
            throw null_pointer_exception_t();
        return function_(std::forward<Args>(args)...);
    }

private:
    std::function<R(Args...)> function_;
    const void* bound_object_ = nullptr;
};

} // namespace base
