#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <mutex>
#include <utility>

#include "base/containers/spinlock.h"

namespace base {

// An object with several owners. It is made by make_ref, held by ref_ptr, and deleted by whichever thread
// lets go of it last.
class ref_object_t {
public:
    ref_object_t() = default;
    ref_object_t(const ref_object_t&) = delete;
    ref_object_t& operator=(const ref_object_t&) = delete;
    virtual ~ref_object_t() = default;

private:
    template <class T>
    friend class ref_ptr;
    std::atomic<int32_t> references_ = 1;
};

// The one shared reference. Several threads may copy and replace the same ref_ptr at once; its spin lock
// keeps them apart. To use the object while others may replace the reference, copy the reference first.
template <class T>
class ref_ptr {
public:
    ref_ptr() = default;
    ref_ptr(std::nullptr_t) {}
    explicit ref_ptr(T* object) : object_(object) { add_reference(object); } // one more owner, as for "this"
    ref_ptr(const ref_ptr& other) : object_(other.share()) {}
    ref_ptr(ref_ptr&& other) noexcept : object_(other.exchange(nullptr)) {}
    template <std::derived_from<T> U>
    ref_ptr(const ref_ptr<U>& other) : object_(other.share()) {}
    template <std::derived_from<T> U>
    ref_ptr(ref_ptr<U>&& other) noexcept : object_(other.exchange(nullptr)) {}
    ~ref_ptr() { release(object_); }

    ref_ptr& operator=(ref_ptr other) noexcept {
        release(exchange(other.exchange(nullptr)));
        return *this;
    }

    T* get() const { return object_; }
    T* operator->() const { return object_; }
    T& operator*() const { return *object_; }
    explicit operator bool() const { return object_ != nullptr; }
    // True only when nobody else has the object and all that others did with it is done.
    bool is_only_reference() const {
        return object_ && object_->ref_object_t::references_.load(std::memory_order_acquire) == 1;
    }

    friend bool operator==(const ref_ptr& a, const ref_ptr& b) { return a.object_ == b.object_; }
    friend bool operator==(const ref_ptr& a, const T* b) { return a.object_ == b; }

private:
    template <class U>
    friend class ref_ptr;
    template <class U, class... Args>
    friend ref_ptr<U> make_ref(Args&&... args);

    static void add_reference(T* object) {
        if (object)
            object->ref_object_t::references_.fetch_add(1, std::memory_order_relaxed);
    }
    static void release(T* object) {
        if (object && object->ref_object_t::references_.fetch_sub(1, std::memory_order_acq_rel) == 1)
            delete object;
    }
    T* share() const {
        const std::lock_guard guard(lock_);
        add_reference(object_);
        return object_;
    }
    T* exchange(T* object) {
        const std::lock_guard guard(lock_);
        return std::exchange(object_, object);
    }

    T* object_ = nullptr;
    mutable spinlock_t lock_;
};

template <class T, class... Args>
ref_ptr<T> make_ref(Args&&... args) {
    ref_ptr<T> reference;
    reference.object_ = new T(std::forward<Args>(args)...);
    return reference;
}

} // namespace base
